import { randomBytes } from "node:crypto";
import { linkSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { errorCode, OWNER_ONLY, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { RuntimeIdentityError } from "./errors.ts";
import { MIN_SECRET_BYTES } from "./token.ts";

const SECRET_BYTES = 48;
/** A short file that is younger may still be being written by another process. */
const ABANDONED_AFTER_MS = 10_000;

const isUsable = (secret: string) => Buffer.from(secret, "base64url").length >= MIN_SECRET_BYTES;

/** The key of this installation's tokens; made at the first call. Processes that ask at once get the same one. */
export function runtimeIdentityInstallSecret(options: { readonly filePath?: string } = {}): string {
  const { filePath = userDataPath("runtime-identity.secret") } = options;
  const read = () => readFileSync(filePath, "utf8").trim();
  const stored = statSync(filePath, { throwIfNoEntry: false });
  if (!stored) createOnce(filePath);
  else if (!isUsable(read()) && Date.now() - stored.mtimeMs > ABANDONED_AFTER_MS) {
    rmSync(filePath, { force: true });
    createOnce(filePath);
  }
  const secret = read();
  if (!isUsable(secret)) throw new RuntimeIdentityError("RUNTIME_IDENTITY_SECRET_INVALID");
  return secret;
}

/** A hard link gives the file its name whole, and only where the name is free. */
function createOnce(filePath: string): void {
  const text = `${randomBytes(SECRET_BYTES).toString("base64url")}\n`;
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

let processSecret: string | undefined;

/** Read once. After a failure the next call tries again. */
export function runtimeIdentityProcessSecret(): string {
  processSecret ??= runtimeIdentityInstallSecret();
  return processSecret;
}
