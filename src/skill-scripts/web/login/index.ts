export { keepAllowed } from "./captured-state.ts";
export { saveRenewedSession } from "./renewed-state.ts";
export { signInWithSavedLogin } from "./saved-login.ts";
export {
  claimSharedFolder,
  readSessionFile,
  sessionStorePath,
  writeSessionFileSecure,
} from "./session-file.ts";
export { secretsOf, withoutSecrets } from "./session-secrets.ts";
