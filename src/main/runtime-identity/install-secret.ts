import { ensureSecretFile } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { RuntimeIdentityError } from "./errors.ts";

const SECRET_BYTES = 48;

/** The key of this installation's tokens. */
export function runtimeIdentityInstallSecret(options: { readonly filePath?: string } = {}): string {
  const { filePath = userDataPath("runtime-identity.secret") } = options;
  const secret = ensureSecretFile(filePath, SECRET_BYTES);
  if (!secret) throw new RuntimeIdentityError("RUNTIME_IDENTITY_SECRET_INVALID");
  return secret;
}

let processSecret: string | undefined;

/** Read once. After a failure the next call tries again. */
export function runtimeIdentityProcessSecret(): string {
  processSecret ??= runtimeIdentityInstallSecret();
  return processSecret;
}
