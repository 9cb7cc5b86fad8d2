/** A failure of the connection has no `code`. */
export type PairingFailure = { ok: false; code?: string };

export const isSwitchedOff = (failure: PairingFailure): boolean => failure.code === "MOBILE_COMMAND_DISABLED";

export const asksForSignIn = (failure: PairingFailure | null): boolean =>
  failure?.code === "ACCOUNT_LOGIN_REQUIRED";
