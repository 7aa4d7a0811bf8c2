/** Lines stay short enough to read, however large the panel is made. */
export const READING_COLUMN = "mx-auto w-full max-w-3xl";
