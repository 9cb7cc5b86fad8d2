/** The browser's idle detector speaks up after this time without input, its smallest. */
export const IDLE_THRESHOLD_SECONDS = 60;
