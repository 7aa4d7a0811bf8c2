export const RECENT_REQUEST_COUNT = 4;
