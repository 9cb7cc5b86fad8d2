/** A failure that the command foresaw. It is told in its own words, where any other stands under a general heading. */
export class ScriptFailure extends Error {
  readonly detail: string;

  constructor(message: string, detail = "") {
    super(message);
    this.detail = detail;
  }
}

/** The HTTP client puts the connection's error into the cause of its own. */
export const isCertificateFailure = (error: unknown): boolean =>
  error instanceof Error &&
  [error, error.cause].some(
    (one) => one instanceof Error && "code" in one && /CERT|UNABLE_TO_VERIFY/.test(String(one.code)),
  );

/** With its cause, since the HTTP client itself only ever says "fetch failed". */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause instanceof Error ? error.cause.message : "";
  if (isCertificateFailure(error))
    return `The server's certificate is not trusted on this computer (${cause || error.message})`;
  return cause && cause !== error.message ? `${error.message}: ${cause}` : error.message;
}
