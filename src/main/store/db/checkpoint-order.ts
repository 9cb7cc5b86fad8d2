/* What the thread that copies a database's log and the owner of the database share. */

export interface CheckpointOrder {
  readonly filePath: string;
  /** Holds one of the numbers below. */
  readonly state: Int32Array<SharedArrayBuffer>;
}

export const RESTING = 0;
export const COPYING = 1;
export const FORBIDDEN = 2;
