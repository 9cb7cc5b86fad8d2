import { randomBytes } from "node:crypto";
import type { SessionAuthority } from "../../store/index.ts";

const TOKEN_LIFE_MS = 15 * 60 * 1000;
const MAX_TOKENS = 512;

/** "authoring" is the handle that goes with the message which adjusts a draft. */
export type ReceiptActionName = "preview" | "activate" | "adjust" | "view" | "authoring";

interface ReceiptActionGrant extends SessionAuthority {
  readonly receiptId: string;
  readonly action: ReceiptActionName;
  readonly expiresAt: number;
}

/** The tokens with which the page acts on a receipt. They live in memory: after a restart the page asks for new ones. */
export class ReceiptActionBroker {
  /** The oldest first. */
  readonly #grants = new Map<string, ReceiptActionGrant>();

  issue({ ownerScope, sessionId }: SessionAuthority, receiptId: string, action: ReceiptActionName): string {
    const now = Date.now();
    for (const [token, { expiresAt }] of this.#grants)
      if (expiresAt <= now || this.#grants.size >= MAX_TOKENS) this.#grants.delete(token);
    const token = randomBytes(32).toString("base64url");
    this.#grants.set(token, { ownerScope, sessionId, receiptId, action, expiresAt: now + TOKEN_LIFE_MS });
    return token;
  }

  /** Spends a token that fits, except one for viewing. One that does not fit stays good for its own purpose. */
  consume(token: string, at: SessionAuthority, receiptId: string, action: ReceiptActionName): boolean {
    if (this.receiptIdOf(token, at, action) !== receiptId) return false;
    if (action !== "view") this.spend(token);
    return true;
  }

  /** Only looks. Null unless the token is good for this action in this conversation. */
  receiptIdOf(token: string, at: SessionAuthority, action: ReceiptActionName): string | null {
    const grant = this.#grants.get(token);
    if (!grant || grant.expiresAt <= Date.now() || grant.action !== action) return null;
    return grant.ownerScope === at.ownerScope && grant.sessionId === at.sessionId ? grant.receiptId : null;
  }

  spend(token: string): void {
    this.#grants.delete(token);
  }
}
