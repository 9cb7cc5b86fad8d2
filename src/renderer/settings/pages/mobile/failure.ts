/** A failure of the connection has no `code`. */
export type PairingFailure = { ok: false; code?: string };

export const asksForSignIn = (failure: PairingFailure | null): boolean =>
  failure?.code === "ACCOUNT_LOGIN_REQUIRED";
