import type { MailFailureReason } from "../../shared/channels/index.ts";

/** A failure that the user can mend on the settings page, which has a sentence for each reason. */
export class MailError extends Error {
  readonly reason: MailFailureReason;

  constructor(reason: MailFailureReason, message: string) {
    super(message);
    this.reason = reason;
  }
}

/** The server was given the whole message and said neither yes nor no. */
export class UnconfirmedSendError extends Error {}

/** The system's codes for a server that was never reached. */
export const NO_CONNECTION = /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|E(?:HOST|NET)UNREACH/;
