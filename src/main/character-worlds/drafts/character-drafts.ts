import type { TurnRecord } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { Db, SessionAuthority } from "../../store/index.ts";
import { type CharacterWorldsPolicyDecision, readPolicy } from "../limits/rollout-policy.ts";
import { ReceiptActionBroker } from "./action-broker.ts";
import type { AuthoringIntent } from "./intent.ts";
import { CharacterWorldsReceiptStore } from "./receipt-store.ts";
import { changedCardOf, isOwnCharacter, type SpeakerChange, speakerChange } from "./speakers.ts";

/** What the tool broker is told, since only the main process can read the account and the signed configuration. */
export type CharacterWorldsBrokerBlock =
  { readonly enabled: true; readonly ownerScope: string } | { readonly enabled: false };

export interface CharacterDraftsNeeds {
  database(): Db;
  /** The feature's block of the signed configuration. */
  readRollout(): unknown;
  resolveOwnerScope(): string | null;
}

type ResultsOfTurn = Pick<TurnRecord, "resultBlocks" | "meta">;

interface CompletedTurn<Archived> {
  readonly record: Archived;
  readonly sessionId: string;
  readonly turnId: string;
  /** One item for each successful call of the draft tool. */
  readonly evidence: readonly unknown[];
}

/**
 * The main process's side of the agent's drafts: who may write them, their receipts, and the way back to revise one.
 * With it, what a turn's start must know of its character before the library is loaded.
 */
export class CharacterDrafts {
  readonly actions = new ReceiptActionBroker();
  readonly #needs: CharacterDraftsNeeds;

  constructor(needs: CharacterDraftsNeeds) {
    this.#needs = needs;
  }

  get receipts(): CharacterWorldsReceiptStore {
    return new CharacterWorldsReceiptStore(this.#needs.database());
  }

  policy(): CharacterWorldsPolicyDecision {
    return readPolicy(this.#needs.readRollout);
  }

  /** Part of the engine's configuration: after a sign-in or a change of policy the next turn gets another engine. */
  assembleCharacterWorldsBrokerBlock(): CharacterWorldsBrokerBlock {
    const ownerScope = this.policy().enabled && this.#needs.resolveOwnerScope();
    return ownerScope ? { enabled: true, ownerScope } : { enabled: false };
  }

  /** Never fails: a draft without a receipt is still in the library, and the answer must be stored. */
  attachDraftReceipts<Archived extends ResultsOfTurn>(turn: CompletedTurn<Archived>): Archived {
    const { record, sessionId, turnId, evidence } = turn;
    if (evidence.length === 0) return record;
    const blocks = evidence.flatMap((item) => this.#receiptBlock(sessionId, turnId, item) ?? []);
    const rejected = evidence.length - blocks.length;
    return {
      ...record,
      resultBlocks: [...record.resultBlocks, ...blocks],
      meta: { ...record.meta, ...(rejected > 0 && { characterWorldsReceiptRejected: rejected }) },
    };
  }

  /** What the handle of a receipt's "adjust" asks for. It stays good until the caller spends it. */
  resolveCharacterWorldsAdjustment(sessionId: string, handle: string): AuthoringIntent | null {
    const at = this.#authorityOf(sessionId);
    const receiptId = at && this.actions.receiptIdOf(handle, at, "authoring");
    const receipt = at && receiptId && this.receipts.get(at, receiptId);
    return receipt ? { kind: receipt.kind, targetReceiptId: receipt.id } : null;
  }

  isOwnCharacter(revisionId: string): boolean {
    const ownerScope = this.#needs.resolveOwnerScope();
    return ownerScope !== null && isOwnCharacter(this.#needs.database(), ownerScope, revisionId);
  }

  changedCardOf(revisionId: string): string | undefined {
    const ownerScope = this.#needs.resolveOwnerScope();
    return ownerScope ? changedCardOf(this.#needs.database(), ownerScope, revisionId) : undefined;
  }

  /** For the turn that the revision is to answer; null stands for the assistant itself. */
  speakerChange(sessionId: string, nextRevisionId: string | null): SpeakerChange | null {
    const at = this.#authorityOf(sessionId);
    return at && speakerChange(this.#needs.database(), at, nextRevisionId);
  }

  #receiptBlock(sessionId: string, turnId: string, evidence: unknown) {
    try {
      const at = this.#authorityOf(sessionId);
      return at && this.receipts.create(at, turnId, evidence);
    } catch (error) {
      getLogger("character-worlds").warn(
        "character worlds receipt validation failed: %s",
        errorMessage(error),
      );
      return null;
    }
  }

  #authorityOf(sessionId: string): SessionAuthority | null {
    const ownerScope = this.#needs.resolveOwnerScope();
    return ownerScope ? { sessionId, ownerScope } : null;
  }
}
