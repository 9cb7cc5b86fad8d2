import type { SendMailOptions } from "nodemailer";
import type { MailFailureReason } from "../../../shared/channels/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { errorCode, getLogger } from "../../base/index.ts";
import { composeMail, compositionOf } from "../composition.ts";
import { MailError, NO_CONNECTION, UnconfirmedSendError } from "../mail-error.ts";
import type { MailExecutor } from "../types.ts";
import { type ConnectionOptions, type Login, whyRefused } from "./connection.ts";
import type { SentCopy, UnfiledCopies } from "./unfiled-copies.ts";

/** Tried on code and message together: the SMTP library puts a code of its own over the system's. */
const REASONS: readonly [sign: RegExp, reason: MailFailureReason][] = [
  [NO_CONNECTION, "unreachable"],
  [/TIMED?OUT/i, "unreachable"],
  [/certificate/i, "certificate"],
  [/SSL routines|STARTTLS/, "tls"],
];

/** Each library is loaded by the first call that needs it. */
export function imapSmtpExecutor(
  login: Login & { readonly id: string },
  options: ConnectionOptions,
  unfiled: UnfiledCopies,
): MailExecutor {
  const imap = () => import("./imap.ts");
  const smtp = () => import("./smtp.ts");
  const explain = (error: unknown) => Promise.reject(failureOf(error, login.secret));

  /** The message has gone out, so a copy that cannot be kept is told beside that, and fails nothing. */
  async function keepCopy(composition: SendMailOptions & { messageId: string }) {
    try {
      const { messageId } = composition;
      const copy: SentCopy = { accountId: login.id, messageId, source: await composeMail(composition) };
      const sentFolder = await unfiled.during(copy, async () =>
        (await imap()).keepSentCopy(login, copy, options),
      );
      return sentFolder ? { sentFolder } : { sentCopy: "none: the account has no folder for sent mail" };
    } catch (error) {
      return { sentCopy: `none: ${failureOf(error, login.secret).message}` };
    }
  }

  async function markAnswered(repliesTo: { uid: string; mailbox: string }) {
    try {
      await (await imap()).markAsAnswered(login, repliesTo, options);
    } catch (error) {
      const { message } = failureOf(error, login.secret);
      getLogger("mail").warn("a message was not marked as answered: %s", message);
    }
  }

  return {
    async test() {
      const result = await (await imap()).testImapConnection(login, options).catch(explain);
      // Else a wrong outgoing server would pass, and fail only at the first mail.
      await (await smtp()).testSmtpConnection(login, options).catch(explain);
      return result;
    },
    search: async (query) => (await imap()).searchImapMessages(login, query, options).catch(explain),
    read: async (query) => (await imap()).readImapMessage(login, query, options).catch(explain),
    attachment: async (query) => (await imap()).fetchImapAttachment(login, query, options).catch(explain),
    source: async (query) => (await imap()).fetchImapSource(login, query, options).catch(explain),
    async fileLeftCopy(copy) {
      // Its provider has had all the time to do so.
      await (await imap()).keepSentCopy(login, copy, { ...options, filingMs: 0 }).catch(explain);
    },
    async send(mail, messageId, accepted) {
      const { repliesTo } = mail;
      const thread =
        repliesTo && (await (await imap()).findImapThread(login, repliesTo, options).catch(explain));
      const composition = {
        ...compositionOf({ name: login.senderName ?? "", address: login.account }, mail, thread),
        // The copy in the folder for sent mail is composed anew, and must be the same message.
        messageId,
        date: new Date(),
      };
      const sent = await (await smtp()).sendSmtpMessage(login, composition, options).catch(explain);
      accepted();
      const [copy] = await Promise.all([keepCopy(composition), repliesTo && markAnswered(repliesTo)]);
      return { ...sent, ...copy };
    },
  };
}

/** The server's words may repeat what it was sent. */
function failureOf(error: unknown, secret: string): Error {
  if (error instanceof UnconfirmedSendError) return error;
  const { authenticationFailed } = fieldsOf(error instanceof Error ? { ...error } : null);
  const code = errorCode(error);
  const message = whyRefused(error).replaceAll(secret, "[redacted]");
  if (authenticationFailed || code === "EAUTH") return new MailError("login", message);
  const [, reason] = REASONS.find(([sign]) => sign.test(`${code} ${message}`)) ?? [];
  return reason ? new MailError(reason, message) : new Error(message);
}
