/** Larger files are attached where they lie. Copying, hashing and showing them would take too long. */
export const COPY_INTO_STAGING_MAX_BYTES = 20 * 1024 * 1024;

/** Pasted data has no file of its own to lie in, so more than this cannot be attached. */
export const MAX_PATHLESS_BUFFER_BYTES = 20 * 1024 * 1024;
