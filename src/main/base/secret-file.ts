import { randomBytes } from "node:crypto";
import { linkSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { OWNER_ONLY, writeFileAtomic } from "./files.ts";
import { errorCode } from "./records.ts";

export const MIN_SECRET_BYTES = 32;
/** A short file that is younger may still be being written by another process. */
const ABANDONED_AFTER_MS = 10_000;

export const isUsableSecret = (secret: string): boolean =>
  Buffer.from(secret, "base64url").length >= MIN_SECRET_BYTES;

/**
 * A signing key of this installation as base64url text, made at the first call. Processes that ask at once get the
 * same one. Null while the file is new and too short.
 */
export function ensureSecretFile(filePath: string, newSecretBytes: number): string | null {
  const read = () => readFileSync(filePath, "utf8").trim();
  const stored = statSync(filePath, { throwIfNoEntry: false });
  if (!stored) createOnce(filePath, newSecretBytes);
  else if (!isUsableSecret(read()) && Date.now() - stored.mtimeMs > ABANDONED_AFTER_MS) {
    rmSync(filePath, { force: true });
    createOnce(filePath, newSecretBytes);
  }
  const secret = read();
  return isUsableSecret(secret) ? secret : null;
}

/** A hard link gives the file its name whole, and only where the name is free. */
function createOnce(filePath: string, secretBytes: number): void {
  const text = `${randomBytes(secretBytes).toString("base64url")}\n`;
  const draft = `${filePath}.${randomBytes(4).toString("hex")}.new`;
  writeFileAtomic(draft, text, { mode: OWNER_ONLY });
  try {
    linkSync(draft, filePath);
  } catch (error) {
    // Some file systems have no hard links.
    if (errorCode(error) !== "EEXIST") writeFileSync(filePath, text, { flag: "wx", mode: OWNER_ONLY });
  } finally {
    rmSync(draft, { force: true });
  }
}
