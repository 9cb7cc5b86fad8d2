import type { TerminalEventType } from "../../../shared/records/index.ts";
import type { Db } from "../db/index.ts";
import {
  type AdmissionContext,
  type AdmissionInput,
  type AdmissionResult,
  type CurrentSnapshot,
  TurnAdmission,
} from "./admission.ts";
import {
  type AdmissionKeyColumn,
  type ExternalIdentity,
  isAdmissionKey,
  rowOfAdmissionKey,
  rowOfExternalIdentity,
} from "./admission-keys.ts";
import {
  claimDispatch,
  type DispatchClaim,
  type DispatchClaimResult,
  markInterruptedDispatches,
  type PromotionPatch,
  pendingTurns,
  promoteDispatch,
  sessionsWithOpenTurns,
  turnsInDoubt,
  undispatchedTurns,
} from "./dispatch.ts";
import { firstAttemptOf, hydrateTurnInput, ownedRow, type TurnKey } from "./rows.ts";
import { type TaskCoreResult, workspaceOf, writeTaskCore } from "./task-core.ts";
import { endTurn, type TerminalPatch, type TerminalResult, type TurnTerminalClaim } from "./terminal.ts";
import type { TurnInput } from "./turn-input.ts";

export class TurnAdmissionError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.name = "TurnAdmissionError";
    this.code = code;
  }
}

/**
 * The ledger of user messages. Each one that becomes a turn is a row here before anything else happens to it,
 * and moves to exactly one end: admitted, dispatched at most once, ended. Each step is one transaction that
 * changes the row only while it is still what was read, so neither a second caller nor a second process can
 * take the same step again.
 */
export class TurnInputStore {
  readonly #db: Db;
  readonly #admission: TurnAdmission;
  /** The character that a conversation has now, or the given one; null when it has none. */
  readonly currentBinding: (
    sessionId: string,
    ownerScope: string,
    characterId?: string,
  ) => ReturnType<CurrentSnapshot>;

  constructor(db: Db, { currentSnapshot }: { currentSnapshot: CurrentSnapshot }) {
    this.#db = db;
    this.#admission = new TurnAdmission(db, currentSnapshot);
    this.currentBinding = (...asked) => currentSnapshot(db, ...asked);
  }

  /** The admitted turn, or the one that this message became before. A refusal is thrown, with its code. */
  admitTurnInput(sessionId: string, input: AdmissionInput, context: AdmissionContext): TurnInput {
    const result = this.#admission.admit(sessionId, input, context, { needsEnvelope: false });
    if (!result.ok) throw new TurnAdmissionError(result.error);
    return result.turn;
  }

  /** Admits a message that waits, which must bring all that a restart needs to run it. */
  admitQueuedTurnInput(sessionId: string, input: AdmissionInput, context: AdmissionContext): AdmissionResult {
    return this.#admission.admit(sessionId, input, context, { needsEnvelope: true });
  }

  findTurnInputByAdmissionKey(
    sessionId: string,
    ownerScope: string | null,
    column: AdmissionKeyColumn,
    value: string,
  ): TurnInput | null {
    if (!sessionId || !isAdmissionKey(ownerScope) || !isAdmissionKey(value)) return null;
    const row = rowOfAdmissionKey(this.#db, sessionId, ownerScope, column, value);
    return row ? hydrateTurnInput(row) : null;
  }

  /** The turn of a phone command, in whichever conversation; null when it is another owner's. */
  findTurnInputByExternalIdentity(
    ownerScope: string,
    { desktopDeviceId, mobileDeviceId, idempotencyKey }: ExternalIdentity,
  ): TurnInput | null {
    if (![ownerScope, desktopDeviceId, mobileDeviceId, idempotencyKey].every(isAdmissionKey)) return null;
    const row = rowOfExternalIdentity(this.#db, desktopDeviceId, mobileDeviceId, idempotencyKey);
    return row?.owner_scope === ownerScope ? hydrateTurnInput(row) : null;
  }

  getTurnInputByTurnId(turnId: string, ownerScope?: string | null): TurnInput | null {
    const row = ownedRow(this.#db, "turn_id = ?", turnId);
    return row && (!ownerScope || row.owner_scope === ownerScope) ? hydrateTurnInput(row) : null;
  }

  /** Must answer `ok` before the engine is given the turn: it does so once in the turn's life. */
  claimTurnInputDispatch(sessionId: string, turnId: string, claim: DispatchClaim): DispatchClaimResult {
    return claimDispatch(this.#db, sessionId, turnId, claim);
  }

  markTurnInputPromoted(turnId: string, patch: PromotionPatch): TurnInput | null {
    return promoteDispatch(this.#db, turnId, patch);
  }

  markTurnInputTerminal(
    claim: TurnTerminalClaim,
    terminalType: TerminalEventType,
    patch: TerminalPatch = {},
  ): TerminalResult {
    return endTurn(this.#db, claim, terminalType, patch);
  }

  persistTurnTaskCore(input: TurnKey & { taskCore: unknown }): TaskCoreResult {
    return writeTaskCore(this.#db, input);
  }

  pendingTurnInputs(sessionId: string, ownerScope?: string | null): TurnInput[] {
    return pendingTurns(this.#db, sessionId, ownerScope || null);
  }

  undispatchedTurnInputs(sessionId: string, ownerScope: string): TurnInput[] {
    return undispatchedTurns(this.#db, sessionId, ownerScope);
  }

  firstAttemptOf(turnId: string): string {
    return firstAttemptOf(this.#db, turnId);
  }

  /** The workspace of the conversation's latest turn. Null when no turn tells. */
  workspaceOf(sessionId: string): string | null {
    return workspaceOf(this.#db, sessionId);
  }

  sessionsWithOpenTurns(): string[] {
    return sessionsWithOpenTurns(this.#db);
  }

  outcomeUnknownTurnInputs(sessionId: string, ownerScope?: string | null): TurnInput[] {
    return turnsInDoubt(this.#db, sessionId, ownerScope || null);
  }

  /**
   * Puts the turns in doubt that were on their way to the engine when the application died. Only the main
   * process calls it, once, before it admits anything: in another process it would doubt living turns.
   */
  markInterruptedDispatches(): number {
    return markInterruptedDispatches(this.#db);
  }

  /**
   * Forgets what the messages of a deleted conversation said. The rows stay with their keys, so a scheduled
   * run or a phone command that comes again is still known.
   */
  eraseConversation(sessionId: string): void {
    this.#db.run(
      `UPDATE turn_inputs SET user_text = '', files_json = '[]', metadata_json = '{}',
         character_worlds_snapshot_json = NULL, task_core_json = NULL, task_core_fingerprint = NULL
       WHERE session_id = ?`,
      sessionId,
    );
  }
}
