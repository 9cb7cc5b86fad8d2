import type { MailFailureReason } from "../../shared/channels/index.ts";

/** A failure that the user can mend on the settings page, which has a sentence for each reason. */
export class MailError extends Error {
  readonly reason: MailFailureReason;

  constructor(reason: MailFailureReason, message: string) {
    super(message);
    this.reason = reason;
  }
}
