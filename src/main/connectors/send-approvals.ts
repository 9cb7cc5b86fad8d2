import { fieldsOf } from "../../shared/values/index.ts";
import { stableStringify } from "../base/index.ts";

/** The tool runs at once after its card. Its approval is not to wait for a later caller. */
const APPROVAL_LIFE_MS = 60_000;

/**
 * The messages that the user has approved on a card, each good for one request to the bridge. A caller's own
 * `confirmed` proves nothing: every command of the agent holds the bridge's token.
 */
export class SendApprovals {
  #approved: { key: string; until: number }[] = [];

  /** `input` holds the sending tool's arguments, as its card showed them. */
  add(input: Readonly<Record<string, unknown>>): void {
    const { accountId, ...message } = input;
    this.#approved.push({ key: keyOf(accountId, message), until: Date.now() + APPROVAL_LIFE_MS });
  }

  /** Whether exactly this request was approved. Uses the approval up. */
  take(request: unknown): boolean {
    const { accountId, message } = fieldsOf(request);
    const key = keyOf(accountId, message);
    const living = this.#approved.filter(({ until }) => until > Date.now());
    const found = living.find((approval) => approval.key === key);
    this.#approved = living.filter((approval) => approval !== found);
    return found !== undefined;
  }
}

const keyOf = (accountId: unknown, message: unknown) => stableStringify([accountId ?? null, message ?? null]);
