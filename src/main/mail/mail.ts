/*
 * Runs the actions on a mail account and turns their outcome, good or bad, into a plain result. An
 * action finds the account, builds the executor that fits its way of logging in, and calls it.
 * What comes back is noted in the stores of read and sent mails, and then cut down to what the
 * asking conversation may see. Sending takes a longer path of its own: checks, the user's
 * approval, a record in `sentMails`, and only then the executor. Sends under way are held in one
 * set, so that the application can wait for them.
 */
import { randomUUID } from "node:crypto";
import { tellEntry } from "../../shared/calendar/index.ts";
import type { MailAutoconfig, MailFailureReason, PublicMailAccount } from "../../shared/channels/index.ts";
import { unconfirmedSend } from "../../shared/connector-bridge/index.ts";
import { fieldsOf, plainText, recordsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { wordsOfMail } from "../base/mail-words.ts";
import { KeyStoreUnavailableError } from "../secrets/index.ts";
import type { MailAccountStore } from "./accounts/account-store.ts";
import { autodiscover } from "./autoconfig/autodiscover.ts";
import { type AskReader, CLOSED_MAIL, CUT_MAIL, withOwnWords, withoutClosed } from "./closed-mails.ts";
import { inWrittenOrder } from "./composition.ts";
import type { ConnectionOptions } from "./imap-smtp/connection.ts";
import { imapSmtpExecutor } from "./imap-smtp/executor.ts";
import { UnfiledCopies } from "./imap-smtp/unfiled-copies.ts";
import { MailError, UnconfirmedSendError } from "./mail-error.ts";
import { messageAsFile } from "./message-file.ts";
import { createAccessTokens } from "./oauth/access-tokens.ts";
import { gmailExecutor } from "./oauth/gmail.ts";
import { graphExecutor } from "./oauth/graph.ts";
import { type LoopbackOptions, startOAuthLoopback } from "./oauth/loopback.ts";
import { apiCaller, apiDownloader } from "./oauth/request.ts";
import { othersWith, type ReadMails } from "./read-mails.ts";
import { assertNotTooLarge, readOutgoingMail, readQuery } from "./requests.ts";
import type { MailSender, SentMails } from "./sent-mails.ts";
import {
  MAIL_TIMEOUT_MS,
  type MailExecutor,
  type MailQuery,
  type OAuthAccount,
  type OutgoingMail,
} from "./types.ts";

/**
 * The two left out cannot be asked for by name. `source` serves an attachment request without a
 * filename, and `fileLeftCopy` serves `fileLeftCopies`.
 */
export type MailAction = Exclude<keyof MailExecutor, "fileLeftCopy" | "source">;

export interface MailFailure {
  readonly message: string;
  readonly reason?: MailFailureReason;
}

/**
 * The details of a failure are partial because an unknown account is answered with the `error`
 * code alone.
 */
export type MailResult =
  { ok: true; [field: string]: unknown } | ({ ok: false; error: string } & Partial<MailFailure>);

/** Whether the user agrees to this very message. Asked when nothing else stands in the way of sending it. */
export type ApproveSend = (account: PublicMailAccount, mail: OutgoingMail) => Promise<boolean>;

export interface Mail {
  readonly accounts: MailAccountStore;
  autodiscover(address: string): Promise<MailAutoconfig | null>;
  /** Asks for the user's consent in the browser, and stores the token. */
  authorize(account: OAuthAccount): Promise<PublicMailAccount>;
  /**
   * `request` holds `accountId` or `id`, and `query`, or `message` and `confirmed`. `reader` is the conversation that reads, and
   * `withPrivate` says that the user lets it read what another one has told there of something private. Never throws. `hangUp` tells
   * when nobody waits for the answer any more, and `sender` which turn the user has allowed to send.
   */
  runMailAction(
    action: MailAction,
    request: unknown,
    approve: ApproveSend,
    hangUp?: AbortSignal,
    sender?: MailSender | null,
  ): Promise<MailResult>;
  /** Files the copies of sent mails that the end of the application has cut off. Never throws. */
  fileLeftCopies(): Promise<void>;
  /** Settles when no mail is on its way. */
  settled(): Promise<unknown>;
}

export interface MailOptions extends LoopbackOptions {
  readonly accounts: MailAccountStore;
  readonly sentMails: SentMails;
  readonly readMails: ReadMails;
  readonly unfiled?: UnfiledCopies;
  readonly connection?: ConnectionOptions;
  /** Without it, answers to closed mails stay closed as a whole. */
  readonly askReader?: AskReader;
}

const SEALED = "the system's key store does not open the secret";
/** Only the model knows how else a word may be written. */
const AS_WRITTEN =
  "Many mail servers compare letter by letter. The words may stand there with or without their accents or hamzas, as in José or إدارة, so search for the other spelling too.";
const hasWords = ({ from, subject, text }: MailQuery) =>
  [from, subject, text].some((words) => /(?!\p{sc=Han})\p{L}/u.test(words) && !words.includes("@"));
const UNCONFIRMED = "Sending mail requires explicit confirmation";

export function createMail(options: MailOptions): Mail {
  const { accounts, sentMails, readMails, fetch, connection = { timeoutMs: MAIL_TIMEOUT_MS } } = options;
  const { unfiled = new UnfiledCopies() } = options;
  const accessTokenOf = createAccessTokens(accounts, fetch);
  // Holds a send from its start until it succeeds or fails. `settled` waits for those that are in
  // it at the time of the call, and does not reject when one of them fails.
  const onTheirWay = new Set<Promise<unknown>>();

  async function executorOf(account: PublicMailAccount): Promise<MailExecutor> {
    if (account.authType === "password") {
      // An account that is not found and one whose secret cannot be had both end up as an empty
      // string, and stop here before any connection is tried.
      const secret = (await accounts.getAccountWithSecret(account.id))?.secret ?? "";
      if (!secret) throw new MailError("keyStore", `IMAP host, account and secret are required: ${SEALED}`);
      return imapSmtpExecutor({ ...account, secret }, connection, unfiled);
    }
    const { id, provider, status } = account;
    const accessToken = () => accessTokenOf(id);
    const call = apiCaller(fetch, accessToken);
    const api =
      provider === "gmail"
        ? gmailExecutor({ name: account.senderName, address: account.account }, call)
        : graphExecutor(provider, call, fetch, apiDownloader(fetch, accessToken));
    return { ...api, test: async () => ({ provider, status }) };
  }

  /** The account's state on the settings page. The outcome holds, whether or not it can be written down. */
  function noteLogin(account: PublicMailAccount, status: "connected" | "failed"): void {
    try {
      accounts.saveLoginOutcome(account, status);
    } catch (error) {
      getLogger("mail").warn("the state of an account is not kept: %s", errorMessage(error));
    }
  }

  // Takes down that a mail was read, and that both it and the mail it answers have arrived. The
  // returned note serves two callers: a read derives from it who else to copy in, and `send` tells
  // from it which message was named.
  function noteRead({ id }: PublicMailAccount, place: { uid: string; mailbox: string }, result: object) {
    const { message } = fieldsOf(result);
    const { messageId, inReplyTo } = fieldsOf(message);
    sentMails.noteArrival([messageId, inReplyTo].map(textOf));
    return readMails.note(id, place, message);
  }

  /** What an answer to a mail that is closed to the conversation says itself. Null for any other, and where that tells something private. */
  async function cutForReader(found: unknown, reader: string) {
    // Null sends the caller on to `withoutClosed`, which treats the mail by the general rule. That
    // happens without a reader or a way to ask it, for a mail that is not closed, and when nothing
    // quotable is found.
    const { askReader } = options;
    if (!reader || !askReader || !sentMails.closedTo(reader)?.(found)) return null;
    const quoted = sentMails.quotedIn(found, reader);
    return quoted && withOwnWords(fieldsOf(found), quoted, (question) => askReader(reader, question));
  }

  // The order matters. Whatever can refuse the mail without the user comes first, then the
  // approval, then the record, and last the executor. Up to `begin` nothing is recorded as sent,
  // so an error before it leaves no trace of a send.
  async function send(
    account: PublicMailAccount,
    request: unknown,
    approve: ApproveSend,
    hangUp?: AbortSignal,
    sender?: MailSender | null,
  ): Promise<object> {
    const { confirmed, message } = fieldsOf(request);
    // Compared strictly, so the string "true" or a 1 does not count as a confirmation.
    if (confirmed !== true) throw new Error(UNCONFIRMED);
    const mail = await readOutgoingMail(message);
    assertNotTooLarge(account, mail);
    const executor = await executorOf(account);
    const { repliesTo } = mail;
    const answered = readMails.answeredBy(account, mail);
    // The named message is fetched and noted, but the mail is refused all the same, with the
    // subject, sender and date of that message. As the note now exists, the same call can pass the
    // next time if the message was the right one.
    if (repliesTo && !answered) {
      const read = await executor.read(readQuery(repliesTo));
      const { subject, from, date } = noteRead(account, repliesTo, read);
      throw new Error(
        `not sent yet, since replyToUid names a message that was not read: ${repliesTo.uid} in ${repliesTo.mailbox} of ${account.account} is "${subject}" from ${from}, ${date}. If that is the one to answer, call again. Else give the account and mailbox in which the right one was found`,
      );
    }
    const calendarEntries = mail.attachments.flatMap(({ filename, calendar }) =>
      (calendar?.entries ?? []).map((entry) => {
        // An answer takes precedence over a cancellation, and an entry with neither gets no
        // prefix. A canceled entry in invite.ics is told as "invite.ics: CANCELED · " followed by
        // the entry itself.
        const kind = entry.answer ?? (entry.isCanceled && "CANCELED");
        return `${filename}: ${kind ? `${kind} · ` : ""}${tellEntry(entry, "en")}`;
      }),
    );
    const readHtml = async (html: string) => (await import("./strip-html.ts")).stripHtml(html);
    const text = await wordsOfMail(mail.text, mail.html, readHtml);
    if (!(await approve(account, mail)))
      throw new Error(`${UNCONFIRMED}: the user has not approved this message`);
    const written = await inWrittenOrder(mail);
    // Asked after the approval, since the user may stop the turn while the question is open.
    // Nothing is awaited between this check and `begin`, so no stop can slip in between them.
    if (!sentMails.mayBegin(sender)) throw new Error("not sent, since the user has stopped the turn before");
    const messageId = `<${randomUUID()}@${account.account.split("@").at(-1)}>`;
    const note = sentMails.begin(message, sender, { messageId, answered, text });
    // Until its answer has come back, the turn knows nothing of it: the application may be closed before.
    const sending = executor
      .send(written, messageId, () => note("late"))
      .catch((error: unknown) => {
        // After an unconfirmed send the mail may have gone out, so it is not noted as failed. The
        // error goes on to the caller either way.
        if (!(error instanceof UnconfirmedSendError)) note("failed");
        throw error;
      });
    onTheirWay.add(sending);
    const { rejected: refused = [], ...sent } = await sending.finally(() => onTheirWay.delete(sending));
    // When the caller has hung up, nobody there receives this answer, so the mail is noted as late
    // instead of sent.
    note(hangUp?.aborted ? "late" : "sent");
    // Joins the addresses dropped while the mail was read with those the server refused. The send
    // still counts as done.
    const rejected = [...mail.rejected, ...refused];
    const calendarsNotChanged = sentMails.untoldOf(message);
    return {
      ...sent,
      ...(rejected.length > 0 && { rejected }),
      ...(answered?.notAnswered && { hadMailButNotThisAnswer: answered.notAnswered }),
      ...(calendarEntries.length > 0 && { calendarEntries }),
      ...(calendarsNotChanged.length > 0 && { calendarsNotChanged }),
    };
  }

  return {
    accounts,
    autodiscover: (address) => autodiscover(address, fetch),
    async authorize(account) {
      const clientSecret = (await accounts.getAccountWithSecret(account.id))?.clientSecret ?? "";
      // The token is stored once the browser flow has delivered one. Unlike `runMailAction`, a
      // failure here rejects.
      const token = await startOAuthLoopback({ ...account, clientSecret }, options);
      return accounts.saveOAuthToken(account.id, token);
    },
    async runMailAction(action, request, approve, hangUp, sender) {
      const { accountId, id, query, withPrivate, ...given } = fieldsOf(request);
      const reader = textOf(given.reader);
      const account = accounts.getAccount(plainText(accountId ?? id));
      if (!account) return { ok: false, error: "ACCOUNT_NOT_FOUND" };
      // Whatever fails from here on becomes a result with `ok: false` or an unconfirmed send,
      // which is how the promise not to throw is kept.
      try {
        if (action === "send") {
          const sent = await send(account, request, approve, hangUp, sender);
          noteLogin(account, "connected");
          return { ok: true, ...sent };
        }
        const asked = readQuery(query);
        const executor = await executorOf(account);
        if (action === "attachment") {
          const isClosed = sentMails.closedTo(reader);
          // A closed mail must not give away its files either, so it is read and judged before
          // they are fetched. The optional call skips its argument too: without a rule for this
          // reader, the extra read does not take place.
          if (isClosed?.(fieldsOf(await executor.read(asked)).message)) throw new Error(CLOSED_MAIL);
        }
        // An attachment request without a filename means the whole mail, which is handed over as a
        // file.
        const isWhole = action === "attachment" && !asked.filename;
        const result = isWhole
          ? await messageAsFile(await executor.source(asked))
          : await executor[action](asked);
        if (action === "read") {
          const place = { uid: asked.id || asked.uid, mailbox: asked.mailbox };
          const ccForAll = othersWith(account, noteRead(account, place, result)).join(", ");
          const found = { ...(ccForAll && { ccForAll }), ...fieldsOf(fieldsOf(result).message) };
          // Has to come before the two checks below, since both ask `sentMails` what is closed to
          // this reader.
          if (withPrivate === true && reader) sentMails.letRead(reader, found);
          const message = await cutForReader(found, reader);
          if (message) return { ok: true, ...result, message, aboutClosed: CUT_MAIL };
          return { ok: true, ...withoutClosed({ ...result, message: found }, sentMails.closedTo(reader)) };
        }
        if (action === "search") {
          const messages = recordsOf(fieldsOf(result).messages);
          // Noted from the full list, before `withoutClosed` cuts it for the reader.
          sentMails.noteArrival(messages.map(({ messageId }) => textOf(messageId)));
          readMails.noteListed(account.id, asked.mailbox, messages);
          // The hint about spelling comes only with an empty result, and only for words that could
          // be written in another way.
          if (messages.length === 0 && hasWords(asked))
            return { ok: true, ...result, nothingFound: AS_WRITTEN };
        }
        if (action === "test") noteLogin(account, "connected");
        return { ok: true, ...withoutClosed(result, sentMails.closedTo(reader)) };
      } catch (error) {
        // A failed test or a refused login marks the account as failed. A timeout during a read or
        // search leaves its state as it was.
        const isRefused = error instanceof MailError && error.reason === "login";
        if (action === "test" || isRefused) noteLogin(account, "failed");
        // Has to come before the general case, which would report a mail that may have gone out as
        // SEND_FAILED.
        if (error instanceof UnconfirmedSendError) return unconfirmedSend(error.message);
        return { ok: false, error: `${action.toUpperCase()}_FAILED`, ...describeMailFailure(error) };
      }
    },
    async fileLeftCopies() {
      // A copy has a `try` of its own, so one that fails does not hold up the others. It is
      // removed after it has been filed, and also when its account no longer exists. An error
      // skips the removal, and the copy stays on the disk.
      for (const copy of unfiled.left())
        try {
          const account = accounts.getAccount(copy.accountId);
          if (account) await (await executorOf(account)).fileLeftCopy?.(unfiled.read(copy));
          unfiled.remove(copy);
        } catch (error) {
          getLogger("mail").warn("a copy waits for the next start: %s", errorMessage(error));
        }
    },
    settled: () => Promise.allSettled(onTheirWay),
  };
}

/**
 * An error of neither known kind gets a message without a reason, so the settings page has no
 * sentence of its own for it.
 */
export function describeMailFailure(error: unknown): MailFailure {
  const message = errorMessage(error);
  if (error instanceof KeyStoreUnavailableError) return { message, reason: "keyStore" };
  return error instanceof MailError ? { message, reason: error.reason } : { message };
}
