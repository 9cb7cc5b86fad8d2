/* What the thread that copies a database's log and the owner of the database share. */

export interface CheckpointOrder {
  readonly filePath: string;
  /** Holds one of the numbers below. */
  readonly state: Int32Array<SharedArrayBuffer>;
}

/**
 * What the thread is told to do: copy a "part" and leave the newest writes in the log, copy the "whole" log, or copy
 * it and begin it "anew". The last locks the writer out for an instant, and is for quiet moments.
 */
export type CheckpointExtent = "part" | "whole" | "anew";

export const RESTING = 0;
export const COPYING = 1;
export const FORBIDDEN = 2;
