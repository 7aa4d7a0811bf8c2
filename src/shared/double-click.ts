/** Unsteady hands take up to 0.7 s for the second press. */
export const DOUBLE_CLICK_MS = 800;
