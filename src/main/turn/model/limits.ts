/** Wait before a waiting message is tried again while the runner is busy. */
export const QUEUE_RETRY_DELAY_MS = 80;

/** So many such tries in a row, and a runner that stays busy without a turn is replaced. */
export const STALE_RUNNER_BUSY_DISPATCHES = 30;

/** How long a start waits for fresh model settings when the catalogue is stale. */
export const MANAGED_MODEL_CONFIG_SEND_TIMEOUT_MS = 90_000;

/** The longest text that is kept in an uploaded failure diagnostic. */
export const RUNTIME_DIAGNOSTIC_TEXT_LIMIT = 4000;
