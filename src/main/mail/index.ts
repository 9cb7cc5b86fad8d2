export { createMailAccountStore } from "./accounts/account-store.ts";
export { readRecipients } from "./addresses.ts";
export { knownAddressLike } from "./alike-addresses.ts";
export { type ApproveSend, createMail, describeMailFailure, type Mail, type MailAction } from "./mail.ts";
export { ReadMails } from "./read-mails.ts";
export { readRecipientList } from "./recipient-list.ts";
export {
  addressingOf,
  assertFilesUnchanged,
  canBeSent,
  filesChangedSince,
  sentFieldsOf,
} from "./requests.ts";
export { type MailEnd, type MailSender, type OwnMail, SentMails } from "./sent-mails.ts";
export type { OutgoingMail } from "./types.ts";
