/*
 * Weighs the claims of an old turn, the scheduled runs found for it and the owner of its character
 * revision, and returns one verdict for the caller to store. `scheduledResolution` first judges
 * the runs alone. `resolveMigration` then takes the cases in order of severity, so a conflict wins
 * over an unresolved run, and an unresolved run over any owner. Reordering these returns would
 * change who gets a turn.
 */
import type { LegacyAdmissionFacts } from "./metadata.ts";
import {
  LEGACY_AMBIGUOUS_OWNER_SCOPE,
  TURN_INPUT_MIGRATION_AMBIGUOUS,
  TURN_INPUT_MIGRATION_CONFLICT,
  TURN_INPUT_MIGRATION_OWNED,
  type TurnInputMigrationStatus,
} from "./ownership.ts";
import type { ScheduledLookup } from "./scheduled-evidence.ts";

export interface MigrationResolution {
  ownerScope: string;
  status: TurnInputMigrationStatus;
  reason: string;
  /**
   * Kept even without a proven owner, so that the run id stays taken.
   */
  scheduledTaskRunId: string | null;
  /** Blocks new scheduled turns of the conversation, since one of them may be this one again. */
  scheduledSessionBarrier: 0 | 1;
}

/** What the scheduled runs say about one turn. */
interface ScheduledVerdict {
  /**
   * `none` still lets a character revision decide, while `unresolved` rules that out.
   */
  kind: "none" | "owner" | "unresolved" | "conflict";
  reason: string;
  ownerScope: string | null;
  runId: string | null;
  scheduled: boolean;
}

/**
 * Decides who owns an old turn input. It fails closed: only a scheduled run or a character revision that
 * names exactly one owner proves anything, and whatever stays unproven is kept but never read again.
 */
export function resolveMigration(
  row: { turnId: string; delivery: string },
  facts: LegacyAdmissionFacts,
  lookup: ScheduledLookup,
  revisionOwner: string | null,
): MigrationResolution {
  const verdict = scheduledResolution(row.turnId, facts, lookup);
  const conflict = facts.identityConflict || verdict.kind === "conflict";
  // A known run id blocks its own run, so the wider barrier is for turns whose run is missing or
  // in doubt. A queued turn with only the origin `scheduled_task` gets 1; the same turn with
  // delivery `direct` gets 0.
  const withoutRun = verdict.runId === null || conflict;
  const unowned = {
    ownerScope: LEGACY_AMBIGUOUS_OWNER_SCOPE,
    scheduledTaskRunId: verdict.runId,
    scheduledSessionBarrier: row.delivery === "queue" && verdict.scheduled && withoutRun ? 1 : 0,
  } as const;

  if (conflict) {
    const reason = facts.identityConflict ? "metadata_identity_conflict" : verdict.reason;
    return { ...unowned, status: TURN_INPUT_MIGRATION_CONFLICT, reason };
  }
  // Returns before the revision is looked at: a character cannot stand in for a scheduled run
  // whose owner is unknown.
  if (verdict.kind === "unresolved")
    return { ...unowned, status: TURN_INPUT_MIGRATION_AMBIGUOUS, reason: verdict.reason };
  if (verdict.ownerScope && revisionOwner && verdict.ownerScope !== revisionOwner) {
    return { ...unowned, status: TURN_INPUT_MIGRATION_CONFLICT, reason: "owner_evidence_conflict" };
  }
  // If both sources name the same owner, the reason below is that of the run.
  const ownerScope = verdict.ownerScope ?? revisionOwner;
  if (ownerScope) {
    return {
      ownerScope,
      status: TURN_INPUT_MIGRATION_OWNED,
      reason: verdict.ownerScope ? verdict.reason : "character_revision_verified",
      scheduledTaskRunId: verdict.runId,
      scheduledSessionBarrier: 0,
    };
  }
  return { ...unowned, status: TURN_INPUT_MIGRATION_AMBIGUOUS, reason: unprovenReason(facts, verdict) };
}

function scheduledResolution(
  turnId: string,
  facts: LegacyAdmissionFacts,
  { rows, turnMatchCount, lookupFailed }: ScheduledLookup,
): ScheduledVerdict {
  // What the metadata claims, used as long as no run confirms or corrects it.
  const claimed = { ownerScope: null, runId: facts.scheduledTaskRunId, scheduled: facts.scheduledHint };
  // A failed lookup counts only against a turn that points to a schedule. With no hint and no rows
  // the verdict is `none`, and the character may still decide.
  if (lookupFailed && facts.scheduledHint) {
    return { ...claimed, kind: "unresolved", reason: "scheduled_evidence_unavailable" };
  }
  const [run] = rows;
  if (!run) return { ...claimed, kind: "none", reason: "" };
  // With several candidates no run id can be singled out, so it is dropped. Two runs that name one
  // queued turn thus end with a null run id and barrier 1.
  if (rows.length > 1 || turnMatchCount > 1) {
    const reason = "scheduled_evidence_conflict";
    return { kind: "conflict", reason, ownerScope: null, runId: null, scheduled: true };
  }
  const found = { ownerScope: run.ownerScope, runId: run.id, scheduled: true };
  // A run without a turn id contradicts nothing; one that names another turn is a conflict,
  // whoever owns it.
  if (run.turnId !== null && run.turnId !== turnId) {
    return { ...found, kind: "conflict", reason: "scheduled_turn_mismatch" };
  }
  if (run.ownerScope === null) return { ...found, kind: "unresolved", reason: "scheduled_owner_unresolved" };
  // Tells a run that names this turn from one that was matched by its run id alone.
  const reason = turnMatchCount === 1 ? "scheduled_turn_verified" : "scheduled_run_verified";
  return { ...found, kind: "owner", reason };
}

function unprovenReason(facts: LegacyAdmissionFacts, verdict: ScheduledVerdict): string {
  // The most specific reason comes first. Metadata that failed its checks gives no hints, so
  // without a run its failure status is what the last line returns.
  if (verdict.scheduled) return verdict.runId ? "scheduled_identity_unverified" : "scheduled_hint_unresolved";
  if (facts.externalHint) return "external_identity_unverified";
  return facts.metadataStatus === "ok" ? "no_authoritative_owner" : facts.metadataStatus;
}
