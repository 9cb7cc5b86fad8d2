import {
  DEFAULT_COMPATIBILITY_PROFILE,
  SUPPORTED_PROFILES,
  WORLD_BOOK_MATCHING_POLICY_VERSION,
} from "../limits/index.ts";
import { codePointLength, deepFreeze } from "../plain-data/index.ts";
import type { ScanPolicy, WorldBookCanonical, WorldBookCheckpoint } from "../world-books/index.ts";
import { makeUnit, type ScanUnit } from "./corpus.ts";
import { evaluateFrontier } from "./frontier.ts";
import { checkedBookOf } from "./input.ts";
import { selectWithinBudget, toInsertionPlan } from "./insertion.ts";
import type {
  ActivationCandidate,
  ActivationTrace,
  OmissionReason,
  WorldBookActivationInput,
  WorldBookActivationResult,
} from "./records.ts";
import { ActivationRun } from "./run.ts";
import { computeNextCheckpoint } from "./timed.ts";

/** A due delay that lost for one of these reasons may win on the next turn, so it stays pending. */
const DELAY_REPEND_REASONS: readonly OmissionReason[] = [
  "probability",
  "group_conflict",
  "budget_entries",
  "budget_tokens",
];

/**
 * Decides which entries of a book go into one turn, and where. Equal inputs give equal results in every process, so a
 * retried turn gets the same lore. Answers a whole result or throws a coded error.
 */
export function resolveWorldBookActivation(input: WorldBookActivationInput): WorldBookActivationResult {
  const book = checkedBookOf(input);
  const policy = book.scanPolicy;
  const { units, primaryMessageStart } = input.corpus;
  const run = new ActivationRun(input, book);

  omitPurelySemanticEntries(run);
  const winners = evaluateFrontier(run, units.slice(primaryMessageStart), 0);
  if (policy.minActivations > 0) sweepOlderMessages(run, units.slice(0, primaryMessageStart), policy);
  else if (policy.recursive) recurse(run, winners, policy);
  const chosen = selectWithinBudget([...run.selection.values()], {
    maxEntries: run.limits.maxEntries,
    tokenBudget: Math.min(policy.tokenBudget || Number.POSITIVE_INFINITY, run.limits.maxTokens),
    omit: (entryId, reason) => run.omit(entryId, reason),
  });

  const { keyBytes, automatonStates } = run.index;
  return deepFreeze({
    activated: toInsertionPlan(chosen),
    omitted: [...run.omissions]
      .slice(0, run.limits.maxOmitted)
      .map(([entryId, reason]) => ({ entryId, reason })),
    nextCheckpoint: nextCheckpointOf(run, chosen),
    trace: traceOf(run, input, book, chosen.length),
    complexity: { keyBytes, automatonStates, ...run.counters, operations: run.budget.operations },
  });
}

/** There is no retrieval by meaning, so an entry that has no other way in is reported. */
function omitPurelySemanticEntries(run: ActivationRun): void {
  for (const { id, activation } of run.matchable.values()) {
    if (!activation.vectorized || activation.constant || activation.primaryKeys.length > 0) continue;
    if (run.isRunning(run.stickyUntil.get(id)) || run.delayedSince.has(id)) continue;
    run.omit(id, "vectorized_semantic_unavailable");
  }
}

/** Scans ever older slices until the book has its minimum of entries. */
function sweepOlderMessages(run: ActivationRun, older: readonly ScanUnit[], policy: ScanPolicy): void {
  const depth = Math.max(1, policy.scanDepthMessages);
  for (let end = older.length; end > 0 && run.selection.size < policy.minActivations; end -= depth) {
    run.counters.sweeps += 1;
    evaluateFrontier(run, older.slice(Math.max(0, end - depth), end), 0);
  }
}

/** Scans the contents of each level's winners for the keys of further entries. */
function recurse(run: ActivationRun, firstWinners: readonly ActivationCandidate[], policy: ScanPolicy): void {
  let winners = firstWinners;
  for (
    let level = 1;
    level <= policy.maxRecursionSteps && run.selection.size < run.limits.maxEntries;
    level += 1
  ) {
    winners = evaluateFrontier(run, recursionUnits(winners, run.limits.maxCorpusChars), level);
    if (winners.length === 0) return;
    run.counters.recursionFrontiers += 1;
  }
}

function recursionUnits(winners: readonly ActivationCandidate[], maxChars: number): ScanUnit[] {
  const units: ScanUnit[] = [];
  let chars = 0;
  for (const { entry } of winners) {
    if (entry.recursion.preventFurtherRecursion) continue;
    chars += codePointLength(entry.content);
    if (chars > maxChars) break;
    units.push(makeUnit("recursion", entry.content));
  }
  return units;
}

function nextCheckpointOf(run: ActivationRun, chosen: readonly ActivationCandidate[]): WorldBookCheckpoint {
  // A failed fetch gives no messages and so the sequence number 0. Effects dated by it would be wrong on the next turn.
  if (run.messageAges.size === 0) return run.checkpoint;
  for (const { entryId, matchedSeq } of run.checkpoint.delay) {
    const reason = run.omissions.get(entryId);
    if (reason && DELAY_REPEND_REASONS.includes(reason)) run.keepDelay(entryId, matchedSeq);
  }
  return computeNextCheckpoint({
    previous: run.checkpoint,
    selected: chosen,
    pendingDelay: [...run.pendingDelays].map(([entryId, matchedSeq]) => ({ entryId, matchedSeq })),
    sequenceNow: run.sequenceNow,
    maxTimedEntries: run.limits.maxTimedEntries,
  });
}

function traceOf(
  run: ActivationRun,
  { seedIdentity, compatibilityProfile = "" }: WorldBookActivationInput,
  { entries, scanPolicy }: WorldBookCanonical,
  chosenCount: number,
): ActivationTrace {
  const { ownerScope, sessionId, turnId } = seedIdentity;
  const directives = entries.flatMap(({ decorators }) => decorators.directives);
  const applied = directives.filter((directive) => directive.applied).length;
  return {
    matchingPolicyVersion: WORLD_BOOK_MATCHING_POLICY_VERSION,
    unicodeVersion: process.versions.unicode ?? "unknown",
    revisionHash: run.revisionHash,
    seedIdentity: { ownerScope, sessionId, turnId },
    compatibilityProfile: SUPPORTED_PROFILES.has(compatibilityProfile)
      ? compatibilityProfile
      : DEFAULT_COMPATIBILITY_PROFILE,
    mode: scanPolicy.minActivations > 0 ? "min_activation" : "recursion",
    minActivationsUnmet: chosenCount < scanPolicy.minActivations,
    decorators: { applied, inert: directives.length - applied },
    candidates: run.traceCandidates,
    groups: run.groupDecisions,
    inert: {
      regex: entries.filter(({ enabled, activation }) => enabled && activation.useRegex).map(({ id }) => id),
      vectorized: [...run.matchable.values()]
        .filter(({ activation }) => activation.vectorized)
        .map(({ id }) => id),
    },
    truncated: {
      candidates: run.untracedCandidates,
      omitted: Math.max(0, run.omissions.size - run.limits.maxOmitted),
      checkpoint: run.droppedCheckpointItems,
    },
  };
}
