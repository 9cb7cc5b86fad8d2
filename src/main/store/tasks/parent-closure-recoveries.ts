/*
 * Keeps one database row for each turn whose task was left open and moves it from prepared through
 * claimed to a final status. A caller prepares the recovery, claims it to get a token, sends the
 * continuation under the stored turn id, and then reports the outcome with that token. Each step
 * reads the row, decides and writes inside one transaction, so two claimers cannot both act on the
 * same state. Expected conflicts come back as frozen answers with a reason and, where a row was
 * found, its current record; database errors are thrown.
 */
import { randomUUID } from "node:crypto";
import { sha256Hex } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { factsFromJson, type JsonObject, objectToJson, timeOrNow } from "./columns.ts";

/**
 * Runs from prepared to claimed to one of the last two. A claimed recovery whose lease has ended
 * can be claimed again and stays in the same status with a new token.
 */
export type ParentClosureStatus = "prepared" | "claimed" | "dispatched" | "unavailable";

export interface ParentClosureIdentity {
  sessionId: string;
  ownerScope: string;
  /** The turn whose task was left open. */
  sourceTurnId: string;
  /** The closure decision; one continuation at most comes of it. */
  recoveryKey: string;
}

export interface ParentClosureRecoveryRecord extends Readonly<ParentClosureIdentity> {
  /** The turn id under which the continuation is sent, so that a repeated sending is noticed. */
  readonly recoveryTurnId: string;
  readonly status: ParentClosureStatus;
  readonly source: JsonObject;
  /**
   * Starts at 0 and grows by one with each granted claim; refused claims do not count.
   */
  readonly attemptCount: number;
  /**
   * Replaced by every new claim and left in place when the recovery is finished.
   */
  readonly claimToken: string | null;
  /**
   * The claim time plus the lease; null again once the recovery is finished.
   */
  readonly claimExpiresAt: number | null;
  readonly claimedAt: number | null;
  /**
   * Set by either outcome, so an unavailable recovery carries the time at which it was given up.
   */
  readonly dispatchedAt: number | null;
  readonly updatedAt: number;
  /**
   * Filled when the recovery becomes unavailable; claiming and dispatching set it to null.
   */
  readonly reason: string | null;
}

interface Refused<Reason extends string> {
  readonly ok: false;
  readonly reason: Reason;
  /**
   * The row that the refusal rests on, or null when the input was invalid or no row was found.
   */
  readonly recovery: ParentClosureRecoveryRecord | null;
}

export type ParentClosurePreparation =
  | {
      readonly ok: true;
      /**
       * The opposite of idempotent in an accepted answer: either this call wrote the row or an
       * earlier one had.
       */
      readonly created: boolean;
      readonly idempotent: boolean;
      readonly reason: null;
      readonly recovery: ParentClosureRecoveryRecord;
    }
  | (Refused<"INVALID_PARENT_CLOSURE" | "SOURCE_TOO_LARGE" | "PARENT_CLOSURE_IMMUTABLE"> & {
      readonly created: false;
      readonly idempotent: false;
    });

export type ParentClosureClaimRefusal =
  | "INVALID_PARENT_CLOSURE"
  | "NOT_FOUND"
  | "KEY_MISMATCH"
  | "ALREADY_DISPATCHED"
  | "ALREADY_UNAVAILABLE"
  | "ALREADY_CLAIMED";

export type ParentClosureClaim =
  | {
      readonly ok: true;
      readonly claimed: true;
      readonly reason: null;
      readonly claimToken: string;
      readonly recovery: ParentClosureRecoveryRecord;
    }
  | Refused<ParentClosureClaimRefusal>;

export type ParentClosureFinish =
  | {
      readonly ok: true;
      /**
       * True when the recovery already had this outcome and nothing was written.
       */
      readonly idempotent: boolean;
      readonly reason: null;
      readonly recovery: ParentClosureRecoveryRecord;
    }
  | (Refused<"INVALID_PARENT_CLOSURE" | "NOT_FOUND" | "CLAIM_TOKEN_MISMATCH"> & {
      readonly idempotent: false;
    });

/**
 * A row as COLUMNS selects it, with the source still as JSON text; toRecord makes the public
 * record of it.
 */
type ParentClosureRow = Omit<ParentClosureRecoveryRecord, "source"> & { readonly sourceJson: string };

/** How long a claimer that died keeps others out. */
export const CLAIM_LEASE_MS = 2 * 60 * 1000;
/**
 * 98,304 bytes, handed to objectToJson as the limit for the serialised source.
 */
const MAX_SOURCE_BYTES = 96 * 1024;
/**
 * Counted in UTF-8 bytes, not characters.
 */
const MAX_TEXT_BYTES = 512;

/**
 * The aliases have to match the members of ParentClosureRow. Rows are spread into records
 * unchecked, so a missing or misspelt alias would reach callers as undefined without a type error.
 */
const COLUMNS = `session_id AS sessionId, owner_scope AS ownerScope, source_turn_id AS sourceTurnId,
  recovery_key AS recoveryKey, recovery_turn_id AS recoveryTurnId, status, source_json AS sourceJson,
  attempt_count AS attemptCount, claim_token AS claimToken, claim_expires_at AS claimExpiresAt,
  claimed_at AS claimedAt, dispatched_at AS dispatchedAt, updated_at AS updatedAt, reason`;

/**
 * The same owner and key give the same id, which is what lets a repeated sending be recognised.
 * Session and source turn are not part of it. The line break keeps pairs such as "ab" with "c" and
 * "a" with "bc" apart. Changing the text or the cut to 32 digits makes existing rows fail the
 * comparison in prepareParentClosureRecovery.
 */
export function recoveryTurnIdFor(ownerScope: string, recoveryKey: string): string {
  const digest = sha256Hex(`${ownerScope}\n${recoveryKey}`);
  return `turn_parent_closure_${digest.slice(0, 32)}`;
}

/**
 * The continuation turns that finish tasks left open by their own turn: at most one for each such turn,
 * also across crashes. A recovery is prepared with all it needs, claimed under a lease, and finished with
 * the claim's token, as dispatched or as unavailable; both are final.
 */
export class ParentClosureRecoveryStore {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /**
   * Writes the recovery once. A repeated call with the same key gets the stored record back, with
   * the source of the first call even if another is given now; a different key for the same turn
   * is refused with the stored record.
   */
  prepareParentClosureRecovery(
    input: ParentClosureIdentity & { source: unknown; now?: number },
  ): ParentClosurePreparation {
    if (!isValidIdentity(input) || typeof input.source !== "object" || input.source === null)
      return refusedPreparation("INVALID_PARENT_CLOSURE");
    const sourceJson = objectToJson(input.source, MAX_SOURCE_BYTES);
    // A source without members serialises to "{}" and is refused with the same reason as one over
    // the limit.
    if (sourceJson === null || sourceJson === "{}") return refusedPreparation("SOURCE_TOO_LARGE");
    const recoveryTurnId = recoveryTurnIdFor(input.ownerScope, input.recoveryKey);
    // The transaction call returns a function, which the parentheses at the end run at once.
    // Lookup and insert belong together, or two callers could both find no row.
    return this.#db.transaction((): ParentClosurePreparation => {
      const stored = this.#row(input);
      if (stored) {
        const same = stored.recoveryKey === input.recoveryKey && stored.recoveryTurnId === recoveryTurnId;
        if (!same) return refusedPreparation("PARENT_CLOSURE_IMMUTABLE", stored);
        return Object.freeze({
          ok: true,
          created: false,
          idempotent: true,
          reason: null,
          recovery: toRecord(stored),
        });
      }
      // The claim columns are left out, as nobody holds the recovery yet. A turn id already taken
      // by another source turn violates a UNIQUE constraint, and that error goes to the caller.
      this.#db.run(
        `INSERT INTO parent_closure_recoveries (session_id, owner_scope, source_turn_id, recovery_key,
           recovery_turn_id, status, source_json, attempt_count, updated_at)
         VALUES (?, ?, ?, ?, ?, 'prepared', ?, 0, ?)`,
        input.sessionId,
        input.ownerScope,
        input.sourceTurnId,
        input.recoveryKey,
        recoveryTurnId,
        sourceJson,
        timeOrNow(input.now),
      );
      return Object.freeze({
        ok: true,
        created: true,
        idempotent: false,
        reason: null,
        recovery: toRecord(this.#writtenRow(input)),
      });
    })();
  }

  /** At the very end of another claim's lease the recovery can be claimed again. */
  claimParentClosureRecovery(input: ParentClosureIdentity & { now?: number }): ParentClosureClaim {
    if (!isValidIdentity(input)) return refused("INVALID_PARENT_CLOSURE");
    // Read once, so that the test of the old lease and the start of the new one use the same
    // moment.
    const now = timeOrNow(input.now);
    return this.#db.transaction((): ParentClosureClaim => {
      const stored = this.#row(input);
      if (!stored) return refused("NOT_FOUND");
      const refusal = refuseClaim(stored, input.recoveryKey, now);
      if (refusal) return refused(refusal, stored);
      // A fresh token for each claim shuts out the previous claimer: once the row holds the new
      // one, the old token no longer matches when finishing.
      const claimToken = randomUUID();
      // A claim at 10 is stored with an expiry of 120010.
      this.#db.run(
        `UPDATE parent_closure_recoveries SET status = 'claimed', attempt_count = attempt_count + 1,
           claim_token = ?, claim_expires_at = ?, claimed_at = ?, updated_at = ?, reason = NULL
         WHERE session_id = ? AND source_turn_id = ? AND owner_scope = ?`,
        claimToken,
        now + CLAIM_LEASE_MS,
        now,
        now,
        input.sessionId,
        input.sourceTurnId,
        input.ownerScope,
      );
      const recovery = toRecord(this.#writtenRow(input));
      return Object.freeze({ ok: true, claimed: true, reason: null, claimToken, recovery });
    })();
  }

  markParentClosureRecoveryDispatched(
    input: ParentClosureIdentity & { recoveryTurnId: string; claimToken: string; now?: number },
  ): ParentClosureFinish {
    // The turn id goes along to be compared with the stored one, so a continuation sent under
    // another id cannot be recorded.
    return this.#finishParentClosureRecovery(input, "dispatched", null, input.recoveryTurnId);
  }

  markParentClosureRecoveryUnavailable(
    input: ParentClosureIdentity & { claimToken: string; reason?: string; now?: number },
  ): ParentClosureFinish {
    // An empty reason is replaced as well as a missing one. The null stands for the turn id, which
    // is not compared for this outcome.
    return this.#finishParentClosureRecovery(input, "unavailable", input.reason || "DISPATCH_FAILED", null);
  }

  /**
   * Without an owner, or with an empty one, COALESCE compares the column with itself and so
   * matches any owner.
   */
  getParentClosureRecovery(
    sessionId: string,
    sourceTurnId: string,
    ownerScope: string | null = null,
  ): ParentClosureRecoveryRecord | null {
    if (!sessionId || !sourceTurnId) return null;
    const row = this.#db.get<ParentClosureRow>(
      `SELECT ${COLUMNS} FROM parent_closure_recoveries
       WHERE session_id = ? AND source_turn_id = ? AND owner_scope = COALESCE(?, owner_scope)`,
      sessionId,
      sourceTurnId,
      ownerScope || null,
    );
    return row ? toRecord(row) : null;
  }

  /** What a restart has to take up again: recoveries that nobody holds and nobody finished. */
  listPendingParentClosureRecoveries(
    sessionId: string,
    ownerScope: string | null = null,
    now?: number,
  ): ParentClosureRecoveryRecord[] {
    if (!sessionId) return [];
    // The lease test here must stay the counterpart of the one in refuseClaim, so that what is
    // listed at a given time can also be claimed at that time. The longest untouched recoveries
    // come first, and the source turn id settles ties.
    return this.#db
      .all<ParentClosureRow>(
        `SELECT ${COLUMNS} FROM parent_closure_recoveries
         WHERE session_id = ? AND owner_scope = COALESCE(?, owner_scope)
           AND (status = 'prepared' OR (status = 'claimed' AND claim_expires_at <= ?))
         ORDER BY updated_at, source_turn_id`,
        sessionId,
        ownerScope || null,
        timeOrNow(now),
      )
      .map(toRecord);
  }

  /** The conversations with a recovery that is not finished, whoever holds it. */
  sessionsWithOpenParentClosures(): string[] {
    return this.#db
      .all<{ sessionId: string }>(
        `SELECT DISTINCT session_id AS sessionId FROM parent_closure_recoveries
         WHERE status IN ('prepared', 'claimed')`,
      )
      .map(({ sessionId }) => sessionId);
  }

  /** The holder of a lapsed lease may still finish, as long as nobody else has claimed since. */
  #finishParentClosureRecovery(
    input: ParentClosureIdentity & { claimToken: string; now?: number },
    status: "dispatched" | "unavailable",
    reason: string | null,
    recoveryTurnId: string | null,
  ): ParentClosureFinish {
    if (!isValidIdentity(input) || !isBoundedText(input.claimToken))
      return refusedFinish("INVALID_PARENT_CLOSURE");
    return this.#db.transaction((): ParentClosureFinish => {
      const stored = this.#row(input);
      if (!stored) return refusedFinish("NOT_FOUND");
      // Has to come before the claim check, which demands the claimed status and would refuse a
      // caller that repeats its report after losing the first answer.
      if (stored.status === status) return finished(stored, true);
      // The lease time is left out on purpose of the rule above: a takeover shows in the changed
      // token. A recovery that already has the other outcome fails on its status.
      const holdsClaim =
        stored.status === "claimed" &&
        stored.claimToken === input.claimToken &&
        stored.recoveryKey === input.recoveryKey &&
        (status === "unavailable" || stored.recoveryTurnId === recoveryTurnId);
      if (!holdsClaim) return refusedFinish("CLAIM_TOKEN_MISMATCH", stored);
      const now = timeOrNow(input.now);
      // Clears the expiry because a finished recovery has no lease; the token stays on the row.
      this.#db.run(
        `UPDATE parent_closure_recoveries
         SET status = ?, dispatched_at = ?, claim_expires_at = NULL, updated_at = ?, reason = ?
         WHERE session_id = ? AND source_turn_id = ? AND owner_scope = ?`,
        status,
        now,
        now,
        reason,
        input.sessionId,
        input.sourceTurnId,
        input.ownerScope,
      );
      return finished(this.#writtenRow(input), false);
    })();
  }

  /**
   * Matches the owner exactly, unlike the public getter, so that every write decides on the row it
   * will update.
   */
  #row({ sessionId, sourceTurnId, ownerScope }: ParentClosureIdentity): ParentClosureRow | undefined {
    return this.#db.get<ParentClosureRow>(
      `SELECT ${COLUMNS} FROM parent_closure_recoveries
       WHERE session_id = ? AND source_turn_id = ? AND owner_scope = ?`,
      sessionId,
      sourceTurnId,
      ownerScope,
    );
  }

  /**
   * Reads back inside the writing transaction, so answers show the columns as stored, including
   * those the statement did not set. A missing row is an internal error and not a refusal.
   */
  #writtenRow(identity: ParentClosureIdentity): ParentClosureRow {
    const row = this.#row(identity);
    if (!row) throw new Error("A parent closure recovery that was just written cannot be read back.");
    return row;
  }
}

/**
 * Measures the trimmed text, while callers go on using the text as given: "k" and " k " both pass
 * but remain different keys.
 */
function isBoundedText(text: unknown): boolean {
  if (typeof text !== "string") return false;
  const trimmed = text.trim();
  return trimmed !== "" && Buffer.byteLength(trimmed) <= MAX_TEXT_BYTES;
}

function isValidIdentity({
  sessionId,
  ownerScope,
  sourceTurnId,
  recoveryKey,
}: ParentClosureIdentity): boolean {
  return [sessionId, ownerScope, sourceTurnId, recoveryKey].every(isBoundedText);
}

/**
 * The order decides which reason is reported: a wrong key is named first, even when the recovery
 * is already finished.
 */
function refuseClaim(
  { recoveryKey, status, claimExpiresAt }: ParentClosureRow,
  givenKey: string,
  now: number,
): ParentClosureClaimRefusal | null {
  if (recoveryKey !== givenKey) return "KEY_MISMATCH";
  if (status === "dispatched") return "ALREADY_DISPATCHED";
  if (status === "unavailable") return "ALREADY_UNAVAILABLE";
  // Strictly greater, so a lease ending at 120010 still blocks at 120009 and no longer at 120010.
  if (status === "claimed" && claimExpiresAt !== null && claimExpiresAt > now) return "ALREADY_CLAIMED";
  return null;
}

/**
 * Takes the JSON text out of the row and puts the parsed source in its place. The freeze covers
 * the record's own members and does not reach into the source.
 */
function toRecord({ sourceJson, ...row }: ParentClosureRow): ParentClosureRecoveryRecord {
  return Object.freeze({ ...row, source: factsFromJson(sourceJson) });
}

function refused<Reason extends string>(reason: Reason, row?: ParentClosureRow): Refused<Reason> {
  return Object.freeze({ ok: false, reason, recovery: row ? toRecord(row) : null });
}

function refusedPreparation(
  reason: "INVALID_PARENT_CLOSURE" | "SOURCE_TOO_LARGE" | "PARENT_CLOSURE_IMMUTABLE",
  row?: ParentClosureRow,
): ParentClosurePreparation {
  // Spreading makes a new, unfrozen object, hence the second freeze.
  return Object.freeze({ ...refused(reason, row), created: false, idempotent: false });
}

function refusedFinish(
  reason: "INVALID_PARENT_CLOSURE" | "NOT_FOUND" | "CLAIM_TOKEN_MISMATCH",
  row?: ParentClosureRow,
): ParentClosureFinish {
  return Object.freeze({ ...refused(reason, row), idempotent: false });
}

function finished(row: ParentClosureRow, idempotent: boolean): ParentClosureFinish {
  return Object.freeze({ ok: true, idempotent, reason: null, recovery: toRecord(row) });
}
