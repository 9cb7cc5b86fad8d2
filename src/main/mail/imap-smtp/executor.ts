import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { MailError } from "../mail-error.ts";
import type { MailExecutor } from "../types.ts";
import type { ConnectionOptions, Login } from "./connection.ts";

const UNREACHABLE = /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|E(?:HOST|NET)UNREACH)$|TIMED?OUT/i;

/** Each library is loaded by the first call that needs it. */
export function imapSmtpExecutor(login: Login, options: ConnectionOptions): MailExecutor {
  const imap = () => import("./imap.ts");
  const smtp = () => import("./smtp.ts");
  const explain = (error: unknown) => Promise.reject(failureOf(error, login.secret));
  return {
    test: async () => (await imap()).testImapConnection(login, options).catch(explain),
    search: async (query) => (await imap()).searchImapMessages(login, query, options).catch(explain),
    read: async (query) => (await imap()).readImapMessage(login, query, options).catch(explain),
    send: async (mail) => (await smtp()).sendSmtpMessage(login, mail, options).catch(explain),
  };
}

/** The IMAP library's own message is only "Command failed". The server's words may repeat what it was sent. */
function failureOf(error: unknown, secret: string): Error {
  const { responseText, authenticationFailed } = fieldsOf(error instanceof Error ? { ...error } : null);
  const code = errorCode(error);
  const message = firstText(responseText, errorMessage(error), code).replaceAll(secret, "[redacted]");
  if (authenticationFailed || code === "EAUTH") return new MailError("login", message);
  return UNREACHABLE.test(code) ? new MailError("unreachable", message) : new Error(message);
}
