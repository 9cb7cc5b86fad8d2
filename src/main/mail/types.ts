import type { MailProvider, PublicMailAccount } from "../../shared/channels/index.ts";

export type OAuthProvider = Exclude<MailProvider, "imap-smtp">;
export type PasswordAccount = Extract<PublicMailAccount, { authType: "password" }>;
export type OAuthAccount = Extract<PublicMailAccount, { authType: "oauth2" }>;

export interface OAuthTokenSet {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly tokenType: string;
  readonly scope: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
}

/** Stays in the main process. What cannot be unsealed now is empty. */
export type AccountWithSecret = PublicMailAccount & {
  readonly secret: string;
  readonly token: OAuthTokenSet | null;
};

export interface MailQuery {
  readonly limit: number;
  readonly mailbox: string;
  readonly unread: boolean;
  readonly since: Date | null;
  /** Each of these three is empty when it is not asked for. */
  readonly from: string;
  readonly subject: string;
  readonly text: string;
  readonly uid: string;
  readonly id: string;
}

export interface MailAttachment {
  readonly path: string;
  readonly filename: string;
  readonly size: number;
}

/** A message that has passed all checks. */
export interface OutgoingMail {
  readonly to: string[];
  readonly cc: string[];
  readonly bcc: string[];
  /** Entries of the three lists that are no addresses. */
  readonly rejected: string[];
  readonly subject: string;
  readonly text: string;
  readonly html: string;
  readonly attachments: MailAttachment[];
}

/** One account's way to its mail. Each call answers the fields of its result, or throws. */
export interface MailExecutor {
  test(): Promise<object>;
  search(query: MailQuery): Promise<object>;
  read(query: MailQuery): Promise<object>;
  /** `rejected` holds the recipients that the server refused while it took others. */
  send(mail: OutgoingMail): Promise<{ rejected?: string[]; [field: string]: unknown }>;
}

export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

/** How long a server may stay silent. */
export const MAIL_TIMEOUT_MS = 30_000;
