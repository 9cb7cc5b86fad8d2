import type { Correspondent } from "../../shared/addresses/index.ts";
import type { Calendar } from "../../shared/calendar/index.ts";
import type { MailProvider, PublicMailAccount } from "../../shared/channels/index.ts";
import { forFinding, holds } from "../../shared/values/index.ts";
import type { SentCopy } from "./imap-smtp/unfiled-copies.ts";

export type OAuthProvider = Exclude<MailProvider, "imap-smtp">;
export type PasswordAccount = Extract<PublicMailAccount, { authType: "password" }>;
export type OAuthAccount = Extract<PublicMailAccount, { authType: "oauth2" }>;

/** What authorizes an account, and renews its token. */
export type OAuthClient = Pick<OAuthAccount, "provider" | "oauth"> & { readonly clientSecret: string };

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
  /** Of the OAuth client, where its provider gave it one. */
  readonly clientSecret: string;
  readonly token: OAuthTokenSet | null;
};

export interface MailQuery {
  readonly limit: number;
  readonly mailbox: string;
  readonly unread: boolean;
  readonly since: Date | null;
  /** The first moment after what is searched. */
  readonly before: Date | null;
  /** Each of these three is empty when it is not asked for. */
  readonly from: string;
  readonly subject: string;
  readonly text: string;
  readonly uid: string;
  readonly id: string;
  /** The attachment to fetch, by the name that reading the message gives it. Empty for the message itself. */
  readonly filename: string;
}

/** An attachment as a read message lists it. */
export interface AttachmentEntry {
  /** No other attachment of the message has it. */
  readonly filename: string;
  readonly contentType: string;
  readonly size: number;
}

export interface FetchedAttachment extends AttachmentEntry {
  readonly content: Buffer;
}

export interface MailAttachment {
  readonly path: string;
  readonly filename: string;
  readonly size: number;
  /** Of a picture that the HTML shows. */
  readonly contentId?: string;
  /** What it puts into the calendars of its recipients. */
  readonly calendar?: Calendar;
  /** Goes out in place of what the file holds. */
  readonly content?: string;
}

/** A message that has passed all checks. */
export interface OutgoingMail {
  readonly to: Correspondent[];
  readonly cc: Correspondent[];
  readonly bcc: Correspondent[];
  /** Entries of the three lists that are no addresses. */
  readonly rejected: string[];
  readonly subject: string;
  readonly text: string;
  readonly html: string;
  readonly attachments: MailAttachment[];
  /** The message that this one answers. */
  readonly repliesTo: { readonly uid: string; readonly mailbox: string } | null;
}

/** What puts an answer into its thread. */
export interface Thread {
  readonly inReplyTo: string;
  readonly references: string[];
}

/** One account's way to its mail. Each call answers the fields of its result, or throws. */
export interface MailExecutor {
  test(): Promise<object>;
  search(query: MailQuery): Promise<object>;
  read(query: MailQuery): Promise<object>;
  attachment(query: MailQuery): Promise<FetchedAttachment>;
  /** The whole message, as it came. */
  source(query: MailQuery): Promise<Buffer>;
  /**
   * `rejected` holds the recipients that the server refused while it took others. Providers on the web choose an id of their own
   * for the message. `accepted` is called once it has gone out, where there is more to do after that.
   */
  send(
    mail: OutgoingMail,
    messageId: string,
    accepted: () => void,
  ): Promise<{ rejected?: string[]; [field: string]: unknown }>;
  /** Puts what an earlier run has sent into the folder for sent mail, unless it is there. Providers on the web do that themselves. */
  fileLeftCopy?(copy: SentCopy): Promise<void>;
}

export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

/** How long a server may stay silent. */
export const MAIL_TIMEOUT_MS = 30_000;

/** Whether one of the texts holds the words that are looked for, also where it spells them with other accents or hamzas. */
export const holdsWords = (words: string, ...texts: readonly string[]): boolean =>
  texts.some((text) => holds(forFinding(text), forFinding(words)));

/** A list that just ends reads as all there is. */
export const MORE_FOUND =
  "These are only the newest that were found. For the others raise limit (50 at most), or narrow the search by since, until, from, subject or text.";
