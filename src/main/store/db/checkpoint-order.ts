/* What the thread that copies a database's log and the owner of the database share. */

export interface CheckpointOrder {
  readonly filePath: string;
  /** Holds one of the numbers below. */
  readonly state: Int32Array<SharedArrayBuffer>;
}

/**
 * What the thread is told to do: copy a "part" and leave the newest writes in the log, or copy all and begin the log
 * anew. That locks the writer out for an instant, so it is done in a "quiet" moment, or when the log has grown "long".
 */
export type CheckpointOccasion = "part" | "quiet" | "long";

export const RESTING = 0;
export const COPYING = 1;
export const FORBIDDEN = 2;
