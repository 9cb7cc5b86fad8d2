/*
 * Measures the free space on the volume of a path and compares it with a minimum, answering with a
 * result in place of an exception.
 */
import { statfsSync } from "node:fs";

const DEFAULT_MIN_FREE_BYTES = 256 * 1024 * 1024;

export type DiskSpace =
  | { readonly ok: true; readonly availableBytes: number | null }
  | {
      readonly ok: false;
      readonly error: "INSUFFICIENT_DISK_SPACE";
      readonly availableBytes: number;
      readonly minFreeBytes: number;
    };

/** Refuses a launch on a nearly full volume. One that cannot be measured refuses nothing. */
export function ensureLaunchDiskSpace(
  targetPath: string,
  { minFreeBytes = DEFAULT_MIN_FREE_BYTES } = {},
): DiskSpace {
  try {
    // `bavail` counts blocks, so it is multiplied by their size: 65,536 blocks of 4,096 bytes are
    // exactly the default minimum, which is still enough.
    const { bavail, bsize } = statfsSync(targetPath);
    const availableBytes = bavail * bsize;
    return availableBytes >= minFreeBytes
      ? { ok: true, availableBytes }
      : { ok: false, error: "INSUFFICIENT_DISK_SPACE", availableBytes, minFreeBytes };
  } catch {
    return { ok: true, availableBytes: null };
  }
}
