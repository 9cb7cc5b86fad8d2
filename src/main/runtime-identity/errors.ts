/**
 * Pairs a failure code with its message: `code` stays apart for comparison, and the message starts
 * with it, repeated when no text is given.
 */
export type RuntimeIdentityErrorCode = `RUNTIME_IDENTITY_${
  | "MALFORMED"
  | "SECRET_INVALID"
  | "INVALID_SIGNATURE"
  | "VERSION_UNSUPPORTED"
  | "FIELD_INVALID"
  | "AUDIENCE_MISMATCH"
  | "EXPIRED"
  | "NOT_YET_VALID"
  | "SCOPE_MISMATCH"
  | "REVOKED"
  | "REGISTRY_INVALID"}`;

export class RuntimeIdentityError extends Error {
  readonly code: RuntimeIdentityErrorCode;

  constructor(code: RuntimeIdentityErrorCode, text: string = code) {
    super(`${code}: ${text}`);
    this.code = code;
  }
}
