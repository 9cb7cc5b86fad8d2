/** A failure that the command foresaw. It is told in its own words, where any other stands under a general heading. */
export class ScriptFailure extends Error {
  readonly detail: string;

  constructor(message: string, detail = "") {
    super(message);
    this.detail = detail;
  }
}

/** The HTTP client puts the connection's error into the cause of its own. */
const causesOf = (error: Error): Error[] => [error, ...(error.cause instanceof Error ? [error.cause] : [])];

const codeOf = (error: Error): string =>
  causesOf(error)
    .map((one) => ("code" in one ? String(one.code) : ""))
    .findLast(Boolean) ?? "";

export const isCertificateFailure = (error: unknown): boolean =>
  error instanceof Error && /CERT|UNABLE_TO_VERIFY/.test(codeOf(error));

/** What the codes of connections mean to somebody who decides how to go on. */
const CONNECTION_FAILURES: readonly (readonly [code: RegExp, meaning: string])[] = [
  [/^ENOTFOUND$/, "No server has this name"],
  [/^EAI_AGAIN$/, "The server's name could not be looked up, as without a network"],
  [/^ECONNREFUSED$/, "The server takes no connections there"],
  [/^(?:ECONNRESET|EPIPE|UND_ERR_SOCKET)$/, "The server broke the connection off"],
  [/^E(?:HOST|NET)UNREACH$/, "The server cannot be reached from this network"],
  [/TIMEDOUT|_TIMEOUT$/, "The server did not answer in time"],
  [/^(?:EPROTO|ERR_SSL_)/, "The server does not speak HTTPS there"],
];

/** Whether the server may have had the whole request before the connection failed. */
export function mayHaveArrived(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const wasConnected = causesOf(error).some(
    (one) => "syscall" in one && /^(?:read|write)$/.test(String(one.syscall)),
  );
  return wasConnected || error.name === "TimeoutError" || codeOf(error) === "UND_ERR_SOCKET";
}

/** With its cause, since the HTTP client itself only ever says "fetch failed". */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause instanceof Error ? error.cause.message : "";
  if (isCertificateFailure(error))
    return `The server's certificate is not trusted on this computer (${cause || error.message})`;
  if (error.name === "TimeoutError") return "The server did not answer in time";
  const code = codeOf(error);
  const meaning = CONNECTION_FAILURES.find(([pattern]) => pattern.test(code))?.[1];
  if (meaning) return `${meaning} (${cause || code})`;
  return cause && cause !== error.message ? `${error.message}: ${cause}` : error.message;
}
