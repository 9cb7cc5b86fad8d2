import { ensureSecretFile, isUsableSecret, MIN_SECRET_BYTES } from "../base/index.ts";
import { longTaskSecretPath } from "../config/index.ts";

/** The key that signs scope tokens. Throws when there is none and none can be made. */
export function ensureLongTaskSecret(
  options: { readonly envSecret?: string; readonly filePath?: string } = {},
): string {
  const { envSecret = process.env.TOVIX_PROCESS_JOBS_SCOPE_SECRET ?? "", filePath } = options;
  if (isUsableSecret(envSecret)) return envSecret;
  const secret = ensureSecretFile(filePath ?? longTaskSecretPath(), MIN_SECRET_BYTES);
  if (!secret) throw new Error("LONG_TASK_SECRET_INVALID");
  return secret;
}
