import type { MailEndpoint } from "../../../shared/channels/index.ts";
import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { proxyFor } from "../../service/index.ts";
import { NO_CONNECTION } from "../mail-error.ts";
import type { PasswordAccount } from "../types.ts";

export interface Login extends Pick<PasswordAccount, "account" | "imap" | "smtp"> {
  readonly secret: string;
  /** What recipients see beside the address. */
  readonly senderName?: string;
}

export interface ConnectionOptions {
  readonly timeoutMs: number;
  /** In place of the system's certificate authorities. */
  readonly ca?: string;
  readonly proxy?: string;
  /** In place of the usual wait for a provider that files sent mail itself. */
  readonly filingMs?: number;
}

/** A password crosses no network in the clear: without TLS from the first byte, STARTTLS is a must. */
export const needsUpgrade = ({ host, secure }: MailEndpoint): boolean =>
  !secure && !/^(?:localhost|127(?:\.\d{1,3}){3})$/i.test(host);

/** The codes of a failure that left no doubt: the server has not got a word. */
export const NOT_REACHED = new RegExp(`EPROXY|TIMED?_?OUT|${NO_CONNECTION.source}`);

/**
 * Runs `work` by the way that the environment names for requests. Many proxies lead to web servers only, and one may
 * be named that does not run, so the server is then tried without it.
 */
export async function throughProxy<Result>(
  { host, port }: MailEndpoint,
  options: ConnectionOptions,
  work: (options: ConnectionOptions) => Promise<Result>,
): Promise<Result> {
  const proxy = await proxyFor(`https://${host}:${port}`);
  if (!proxy) return work(options);
  return work({ ...options, proxy }).catch((error: unknown) => {
    if (!NOT_REACHED.test(errorCode(error))) throw error;
    return work(options);
  });
}

/** The IMAP library's own message is only "Command failed". */
export function whyRefused(error: unknown): string {
  const { responseText } = fieldsOf(error instanceof Error ? { ...error } : null);
  return firstText(responseText, errorMessage(error), errorCode(error));
}
