import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { keepContent } from "../file-lines.ts";
import { RecentlyUsed } from "../recently-used.ts";

const MAX_HASH_BYTES = 8 * 1024 * 1024;

export interface LiveFile {
  readonly size: number;
  /** Its digest. For a large file its time and size stand for it. */
  readonly content: string;
  /** No program can set this time back, as unpacking or copying does with that of the content. */
  readonly changedAt: number;
}

/**
 * A file that changes so shortly before a call on it ends was changed by that call, or by a program that goes on writing
 * to it. The clocks of file servers are mostly off by less.
 */
export const MOMENT_MS = 5000;

export const hasJustChanged = ({ changedAt }: Pick<LiveFile, "changedAt">) =>
  Date.now() - changedAt < MOMENT_MS;

/** By path. Every model call looks at every file that the conversation has written. */
const contents = new RecentlyUsed(5000, () => ({ stamp: "", content: "" }));

export const digestOf = (content: string | Buffer) => createHash("sha256").update(content).digest("hex");

/** Null for what is no regular file or cannot be read. */
export async function liveFile(file: string): Promise<LiveFile | null> {
  try {
    const found = await stat(file);
    if (!found.isFile()) return null;
    const { mtimeMs, ctimeMs, size, ino } = found;
    const stamp = `${mtimeMs}:${ctimeMs}:${size}:${ino}`;
    const known = contents.use(file);
    if (known.stamp !== stamp) {
      const bytes = size > MAX_HASH_BYTES ? null : await readFile(file);
      const content = bytes ? digestOf(bytes) : `${mtimeMs}:${size}`;
      if (bytes) await keepContent(content, bytes);
      Object.assign(known, { stamp, content });
    }
    return { size, content: known.content, changedAt: ctimeMs };
  } catch {
    return null;
  }
}
