import { fieldsOf } from "../../shared/values/index.ts";
import { stableStringify } from "../base/index.ts";
import { type MailSender, sentFieldsOf } from "../mail/index.ts";

/** The tool runs at once after its card. Its approval is not to wait for a later caller. */
const APPROVAL_LIFE_MS = 60_000;

export interface SendApproval {
  /** When the card appeared. */
  readonly shownAt: number;
  readonly sender: MailSender;
}

/**
 * The messages that the user has approved on a card, each good for one request to the bridge. A caller's own
 * `confirmed` proves nothing: every command of the agent holds the bridge's token.
 */
export class SendApprovals {
  #approved: (SendApproval & { key: string; until: number })[] = [];

  /** `input` holds the sending tool's arguments, as its card has shown them since `shownAt`. */
  add(input: Readonly<Record<string, unknown>>, shownAt: number, sender: MailSender): void {
    this.#approved.push({
      key: keyOf(input.accountId, input),
      ...{ shownAt, sender },
      until: Date.now() + APPROVAL_LIFE_MS,
    });
  }

  /** Of exactly this request, else null. Uses the approval up. */
  take(request: unknown): SendApproval | null {
    const { accountId, message } = fieldsOf(request);
    const key = keyOf(accountId, message);
    const living = this.#approved.filter(({ until }) => until > Date.now());
    // An older one may be from a turn that was stopped before the message went.
    const found = living.findLast((approval) => approval.key === key);
    this.#approved = living.filter((approval) => approval !== found);
    return found ?? null;
  }
}

/** The tool server drops arguments that its tool does not have, so they are no part of it. */
const keyOf = (accountId: unknown, message: unknown) =>
  stableStringify([accountId ?? null, sentFieldsOf(message)]);
