import type { TerminalEventType } from "../../shared/records/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import {
  type AdmissionInput,
  type AdmissionResult,
  type DispatchClaim,
  type DispatchClaimResult,
  type ExternalIdentity,
  type Guest,
  latestGuest,
  type PromotionPatch,
  RevisionRows,
  type TaskCoreResult,
  type TerminalPatch,
  type TerminalResult,
  type TurnInput,
  type TurnInputStore,
  type TurnTerminalClaim,
} from "../store/index.ts";
import type { SessionContext } from "./session-context.ts";
import type { SessionRecord } from "./session-record.ts";

export type OwnerScopeAnswer =
  | { readonly ok: true; readonly error: null; readonly ownerScope: string }
  | {
      readonly ok: false;
      readonly error: "NO_SESSION" | "OWNER_SCOPE_UNAVAILABLE";
      readonly ownerScope: null;
    };

/** What the ledger answers, or the refusal of a call that never reached it. */
type Guarded<Answer, Reason extends string> =
  Answer | { readonly ok: false; readonly reason: Reason; readonly turn: null };

type LedgerRead<Answer> = (ledger: TurnInputStore, sessionId: string, ownerScope: string) => Answer;

const OWNER_UNAVAILABLE = "OWNER_SCOPE_UNAVAILABLE";

/**
 * The ledger of admitted messages, for callers that know a conversation by its id. Every row belongs to the
 * account or device that admitted it. Who that is comes from here and is asked afresh on every call, so rows
 * of before a sign-in or sign-out are out of sight at once.
 */
export class SessionTurnInputs {
  readonly #context: SessionContext;

  constructor(context: SessionContext) {
    this.#context = context;
  }

  resolveTurnOwnerScope(sessionId: string): OwnerScopeAnswer {
    const session = this.#context.catalogue.find(sessionId);
    if (!session) return Object.freeze({ ok: false, error: "NO_SESSION", ownerScope: null });
    const ownerScope = this.#context.ownerScopeOf(session);
    return Object.freeze(
      ownerScope
        ? { ok: true, error: null, ownerScope }
        : { ok: false, error: OWNER_UNAVAILABLE, ownerScope: null },
    );
  }

  /** Whether the conversation's next turn would be admitted with a character. */
  hasCharacter(sessionId: string): boolean {
    const { ownerScope } = this.resolveTurnOwnerScope(sessionId);
    return ownerScope !== null && this.#ledger().currentBinding(sessionId, ownerScope)?.mode === "character";
  }

  /** Who would answer now, who has answered in a turn, or the given character. Null for the plain assistant. */
  characterOf(
    sessionId: string,
    { turnId = "", characterId }: { turnId?: string | undefined; characterId?: string } = {},
  ): { readonly id: string; readonly name: string } | null {
    const { ownerScope } = this.resolveTurnOwnerScope(sessionId);
    if (!ownerScope) return null;
    const binding = turnId
      ? this.getTurnInputByTurnId(sessionId, turnId)?.metadata.characterWorlds
      : this.#ledger().currentBinding(sessionId, ownerScope, characterId);
    const characters = new RevisionRows(this.#context.stores().db, "character");
    const head = characters.head(ownerScope, binding?.characterRevisionId ?? "");
    return head ? { id: head.entity_id, name: head.display_name } : null;
  }

  /** The character of a scheduled task that has given the latest answer, though the user has chosen somebody else. */
  latestGuest(sessionId: string): Guest | null {
    const { ownerScope } = this.resolveTurnOwnerScope(sessionId);
    return ownerScope ? latestGuest(this.#context.stores().db, { sessionId, ownerScope }) : null;
  }

  /** It has no binding, no preview and no task's character to go on with. False when its owner is not known. */
  hasNeverHadCharacter(sessionId: string): boolean {
    const owner = this.resolveTurnOwnerScope(sessionId);
    return owner.ok && this.#ledger().currentBinding(sessionId, owner.ownerScope) === null;
  }

  /** Null for an unknown conversation; a refusal is thrown with its code. */
  admitTurnInput(sessionId: string, input: AdmissionInput): TurnInput | null {
    return this.#admit(sessionId, input, {});
  }

  /** The new row inherits the character binding of the turn that it continues. */
  admitTurnInputFromSource(
    sessionId: string,
    input: AdmissionInput,
    sourceTurnId?: string | null,
  ): TurnInput | null {
    return this.#admit(sessionId, input, { sourceTurnId: String(sourceTurnId ?? "") });
  }

  /** Answers a refusal instead of throwing it: a message that cannot be queued stays with its sender. */
  admitQueuedTurnInput(
    sessionId: string,
    input: AdmissionInput,
    queueRecoveryEnvelope?: unknown,
    sourceTurnId?: string | null,
  ): AdmissionResult | null {
    const session = this.#importedSession(sessionId);
    if (!session) return null;
    const ownerScope = this.#context.ownerScopeOf(session);
    if (!ownerScope)
      return Object.freeze({ ok: false, error: OWNER_UNAVAILABLE, inserted: false, turn: null });
    return this.#ledger().admitQueuedTurnInput(session.id, input, {
      ownerScope,
      queueRecoveryEnvelope: queueRecoveryEnvelope ?? null,
      ...(sourceTurnId && { sourceTurnId }),
    });
  }

  /** A turn that one principal admitted is never dispatched under another. */
  claimTurnInputDispatch(
    sessionId: string,
    turnId: string,
    claim: DispatchClaim,
  ): Guarded<DispatchClaimResult, "OWNER_SCOPE_UNAVAILABLE" | "OWNER_SCOPE_MISMATCH"> | null {
    const session = turnId ? this.#importedSession(sessionId) : null;
    if (!session) return null;
    const ownerScope = this.#context.ownerScopeOf(session);
    if (!ownerScope) return Object.freeze({ ok: false, reason: OWNER_UNAVAILABLE, turn: null });
    if (claim.ownerScope !== ownerScope) {
      return Object.freeze({ ok: false, reason: "OWNER_SCOPE_MISMATCH", turn: null });
    }
    return this.#ledger().claimTurnInputDispatch(session.id, turnId, claim);
  }

  markTurnInputPromoted(turnId: string, patch: PromotionPatch): TurnInput | null {
    return turnId ? this.#ledger().markTurnInputPromoted(turnId, patch) : null;
  }

  /** The claim's own owner decides: a dispatched turn gets its outcome also after a sign-in or sign-out. */
  markTurnInputTerminal(
    claim: TurnTerminalClaim,
    terminalType: TerminalEventType,
    patch?: TerminalPatch,
  ): TerminalResult {
    if (!claim.turnId || !this.#importedSession(claim.sessionId)) {
      return Object.freeze({ ok: false, reason: "NOT_FOUND", outcomeUnknown: false, turn: null });
    }
    return this.#ledger().markTurnInputTerminal(claim, terminalType, patch);
  }

  /** For a turn that ran. Null when the disk refuses its end, which is then stored when there is room. */
  markTurnInputTerminalOrKeep(
    claim: TurnTerminalClaim,
    terminalType: TerminalEventType,
    patch?: TerminalPatch,
  ): TerminalResult | null {
    let [attempted, stored]: (TerminalResult | undefined)[] = [];
    this.#context.stores().db.writeOrKeep(
      () => {
        attempted = this.markTurnInputTerminal(claim, terminalType, patch);
      },
      () => {
        stored = attempted;
      },
    );
    return stored ?? null;
  }

  persistTurnTaskCore(
    sessionId: string,
    turnId: string,
    taskCore: unknown,
  ): Guarded<TaskCoreResult, "NO_SESSION" | "OWNER_SCOPE_UNAVAILABLE"> {
    const session = turnId ? this.#importedSession(sessionId) : null;
    if (!session) return Object.freeze({ ok: false, reason: "NO_SESSION", turn: null });
    const ownerScope = this.#context.ownerScopeOf(session);
    if (!ownerScope) return Object.freeze({ ok: false, reason: OWNER_UNAVAILABLE, turn: null });
    return this.#ledger().persistTurnTaskCore({ sessionId: session.id, turnId, ownerScope, taskCore });
  }

  /** The conversations with a message that waits or has no end, found without a visit to any of them. */
  sessionsWithOpenTurns(): string[] {
    return this.#ledger()
      .sessionsWithOpenTurns()
      .filter((sessionId) => this.#context.catalogue.find(sessionId));
  }

  pendingTurnInputs(sessionId: string): readonly TurnInput[] {
    return this.#read(sessionId, (ledger, id, owner) => ledger.pendingTurnInputs(id, owner)) ?? [];
  }

  undispatchedTurnInputs(sessionId: string): readonly TurnInput[] {
    return this.#read(sessionId, (ledger, id, owner) => ledger.undispatchedTurnInputs(id, owner)) ?? [];
  }

  /** The turn in which this turn's request was first made, whoever is signed in: the transcript has no owner. */
  firstAttemptOf(turnId: string): string {
    return this.#ledger().firstAttemptOf(turnId);
  }

  /** The turn with the user's words that this one goes on with, also where the end of a background job has begun it. */
  requestBehind(sessionId: string, turnId: string): string {
    const first = this.firstAttemptOf(turnId);
    const { metadata } = this.getTurnInputByTurnId(sessionId, first) ?? {};
    const { queueOrigin, sourceTurnId } = fieldsOf(metadata?.queueRecovery?.options);
    const source = queueOrigin === "long_task" && textOf(sourceTurnId);
    return source ? this.requestBehind(sessionId, source) : first;
  }

  outcomeUnknownTurnInputs(sessionId: string): readonly TurnInput[] {
    return this.#read(sessionId, (ledger, id, owner) => ledger.outcomeUnknownTurnInputs(id, owner)) ?? [];
  }

  findTurnInputByScheduledRun(sessionId: string, runId: string): TurnInput | null {
    if (!runId) return null;
    return this.#read(sessionId, (ledger, id, owner) =>
      ledger.findTurnInputByAdmissionKey(id, owner, "scheduled_task_run_id", runId),
    );
  }

  findTurnInputByExternalCommand(sessionId: string, commandId: string): TurnInput | null {
    if (!commandId) return null;
    return this.#read(sessionId, (ledger, id, owner) =>
      ledger.findTurnInputByAdmissionKey(id, owner, "external_command_id", commandId),
    );
  }

  /** Finds the turn in any conversation of this owner, also in one that was deleted. */
  findTurnInputByExternalIdentity(identity: ExternalIdentity): TurnInput | null {
    const ownerScope = this.#context.ownerScopeOf();
    return ownerScope ? this.#ledger().findTurnInputByExternalIdentity(ownerScope, identity) : null;
  }

  getTurnInputByTurnId(sessionId: string, turnId: string): TurnInput | null {
    if (!turnId) return null;
    const turn = this.#read(sessionId, (ledger, _id, owner) => ledger.getTurnInputByTurnId(turnId, owner));
    return turn?.sessionId === sessionId ? turn : null;
  }

  #admit(sessionId: string, input: AdmissionInput, source: { sourceTurnId?: string }): TurnInput | null {
    const session = this.#importedSession(sessionId);
    if (!session) return null;
    const ownerScope = this.#context.ownerScopeOf(session);
    if (!ownerScope) throw Object.assign(new Error(OWNER_UNAVAILABLE), { code: OWNER_UNAVAILABLE });
    return this.#ledger().admitTurnInput(session.id, input, { ownerScope, ...source });
  }

  #read<Answer>(sessionId: string, read: LedgerRead<Answer>): Answer | null {
    const session = this.#importedSession(sessionId);
    const ownerScope = session && this.#context.ownerScopeOf(session);
    return ownerScope ? read(this.#ledger(), session.id, ownerScope) : null;
  }

  /** The conversation, with its old history in the database. */
  #importedSession(sessionId: string): SessionRecord | null {
    const session = this.#context.catalogue.find(sessionId);
    if (session) this.#context.ensureImported(session);
    return session;
  }

  #ledger(): TurnInputStore {
    return this.#context.stores().turnInputs;
  }
}
