import type { MailEndpoint } from "../../../shared/channels/index.ts";
import type { PasswordAccount } from "../types.ts";

export interface Login extends Pick<PasswordAccount, "account" | "imap" | "smtp"> {
  readonly secret: string;
}

export interface ConnectionOptions {
  readonly timeoutMs: number;
  /** In place of the system's certificate authorities. */
  readonly ca?: string;
}

/** A password crosses no network in the clear: without TLS from the first byte, STARTTLS is a must. */
export const needsUpgrade = ({ host, secure }: MailEndpoint): boolean =>
  !secure && !/^(?:localhost|127(?:\.\d{1,3}){3})$/i.test(host);
