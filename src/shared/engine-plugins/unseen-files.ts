/**
 * Names to a command the files that have changed since the model was last sent something, by their digests: what it says
 * of places in them may hold no more.
 */
export const UNSEEN_FILES_VARIABLE = "TOVIX_UNSEEN_FILES";
