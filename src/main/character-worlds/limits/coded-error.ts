type ErrorDetails = Readonly<Record<string, unknown>>;

/**
 * The feature's error. Details stand beside `code`, and never hold text of a card. An error without a code is a
 * broken precondition of the caller.
 */
export type CodedError = Error & { readonly code: string } & ErrorDetails;

export function codedError(code: string, message: string, details: ErrorDetails = {}): CodedError {
  return Object.assign(new Error(message), details, { code });
}

export function isCodedError(error: unknown): error is CodedError {
  return error instanceof Error && "code" in error && typeof error.code === "string";
}

const DOMAIN_CODE = /^(?=[A-Z0-9_]{2,72}$)(CHARACTER|IMPORT|EXPORT|CARD|PNG|WORLD_BOOK|PERSONA)_/;

/** Whether a code is the feature's own, and may be told to the page or the model. "SQLITE_BUSY" is not. */
export const isDomainCode = (code: string): boolean => DOMAIN_CODE.test(code);

/** The keys in a JSON Pointer are text of the card, so of `path` only its depth is kept, as `pathDepth`. */
export function cardError(
  code: string,
  message: string,
  { path = "", ...details }: { readonly path?: string } & ErrorDetails = {},
): CodedError {
  return codedError(code, message, { ...details, pathDepth: path.split("/").length - 1 });
}

export function limitError(limit: string, maximum: number, actual: number, path = ""): CodedError {
  const details = { limit, maximum, actual, path };
  return cardError("CARD_LIMIT_EXCEEDED", "Character card data exceeds a parser limit", details);
}
