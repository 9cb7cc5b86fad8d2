import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { RecentlyUsed } from "../recently-used.ts";

const MAX_HASH_BYTES = 8 * 1024 * 1024;

export interface LiveFile {
  readonly size: number;
  readonly fingerprint: string;
  /** Empty for a large file, which is judged by time and size alone. */
  readonly digest: string;
  readonly modifiedAt: number;
  /** No program can set this time back, as unpacking or copying does with the other. */
  readonly changedAt: number;
}

/** By path. Every model call looks at every file that the conversation has written. */
const digests = new RecentlyUsed(5000, () => ({ stamp: "", digest: "" }));

export const digestOf = (content: string | Buffer) => createHash("sha256").update(content).digest("hex");

export const contentOf = ({ digest, fingerprint }: LiveFile): string => digest || fingerprint;

/** Null for what is no regular file or cannot be read. */
export async function liveFile(file: string): Promise<LiveFile | null> {
  try {
    const found = await stat(file);
    if (!found.isFile()) return null;
    const { mtimeMs, ctimeMs, size, ino } = found;
    const stamp = `${mtimeMs}:${ctimeMs}:${size}:${ino}`;
    const known = digests.use(file);
    if (known.stamp !== stamp)
      Object.assign(known, { stamp, digest: size > MAX_HASH_BYTES ? "" : digestOf(await readFile(file)) });
    const { digest } = known;
    const fingerprint = `${Math.floor(mtimeMs)}:${size}:${digest}`;
    return { size, fingerprint, digest, modifiedAt: mtimeMs, changedAt: ctimeMs };
  } catch {
    return null;
  }
}
