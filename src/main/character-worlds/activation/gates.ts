/*
 * Decides whether one engaged entry becomes a candidate. makeCandidate takes the entry through
 * filters, decorators, timing and chance, and the first gate to object supplies the omission
 * reason. Verdicts, draws, delays and counters live on the shared run, so an entry that is judged
 * again meets the same filter verdict and, within one level, the same draw. keepsWaiting both
 * tests a delay and records it, so a call to it has an effect.
 */
import type { WorldBookEntry } from "../world-books/index.ts";
import type { ActivationCandidate, Engagement, OmissionReason, TraceCandidate } from "./records.ts";
import type { ActivationRun } from "./run.ts";

const MAX_TRACE_MATCHED_KEYS = 16;

export interface MatchedKeys {
  readonly primary: ReadonlySet<string>;
  readonly secondary: ReadonlySet<string>;
}

/** Null when the entry is already selected, or when a gate stops it, which is recorded as its omission. */
export function makeCandidate(
  run: ActivationRun,
  entry: WorldBookEntry,
  engagement: Engagement,
  keys?: MatchedKeys,
): ActivationCandidate | null {
  run.budget.charge();
  run.counters.candidatesEvaluated += 1;
  if (run.selection.has(entry)) return null;
  // The order matters. timedGate records a delay that is still running, so an entry stopped by a
  // filter or decorator does not have its wait carried on here, and an entry that is still waiting
  // uses up no draw.
  const reason =
    filtersGate(run, entry) ??
    decoratorGate(run, entry) ??
    timedGate(run, entry, engagement) ??
    probabilityGate(run, entry, engagement);
  if (reason) {
    run.omit(entry.id, reason);
    return null;
  }
  // A full trace only raises a count; the entry still becomes a candidate.
  if (run.traceCandidates.length < run.limits.maxTraceCandidates) {
    run.traceCandidates.push({ entryId: entry.id, ...engagement, ...(keys && tracedKeys(entry, keys)) });
  } else run.untracedCandidates += 1;
  const carriedStickyUntilSeq =
    engagement.route === "sticky" ? (run.stickyUntil.get(entry.id) ?? null) : null;
  return { entry, carriedStickyUntilSeq, ...engagement };
}

function tracedKeys(entry: WorldBookEntry, { primary, secondary }: MatchedKeys): Partial<TraceCandidate> {
  const firstOf = (keys: ReadonlySet<string>) => [...keys].sort().slice(0, MAX_TRACE_MATCHED_KEYS);
  // With 18 matched primary keys the trace shows 16 and reports 2 as truncated.
  const beyond = primary.size - MAX_TRACE_MATCHED_KEYS;
  return {
    matchedKeys: firstOf(primary),
    ...(beyond > 0 && { matchedKeysTruncated: beyond }),
    ...(entry.activation.selective && { matchedSecondaryKeys: firstOf(secondary) }),
  };
}

function filtersGate(run: ActivationRun, entry: WorldBookEntry): OmissionReason | null {
  // Null is a verdict too, so has() decides whether to judge. Testing the stored value would judge
  // a passing entry again on every call.
  if (!run.filterVerdicts.has(entry)) run.filterVerdicts.set(entry, judgeFilters(run, entry));
  return run.filterVerdicts.get(entry) ?? null;
}

function judgeFilters({ generation }: ActivationRun, { activation }: WorldBookEntry): OmissionReason | null {
  const { mode, characterNames, characterTags } = activation.characterFilter;
  if (characterNames.length > 0 || characterTags.length > 0) {
    const isListed =
      characterNames.some((name) => name === generation?.characterName) ||
      characterTags.some((tag) => generation?.characterTags?.includes(tag));
    // Include mode rejects the unlisted (false === false) and exclude mode the listed (true ===
    // true). Empty lists never get here, so they reject nobody in either mode.
    if (isListed === (mode === "exclude")) return "character_filter";
  }
  const triggers = activation.generationTriggers;
  return triggers.length > 0 && !triggers.some((kind) => kind === generation?.kind)
    ? "generation_filter"
    : null;
}

function decoratorGate(run: ActivationRun, { id, activation }: WorldBookEntry): OmissionReason | null {
  if (run.sequenceNow < activation.activateOnlyAfter) return "decorator_activate_only_after";
  const activeGreeting = run.generation?.greetingIndex;
  // An unknown greeting index passes. Only two known indexes that differ stop the entry.
  if (
    activation.greetingIndex !== null &&
    Number.isSafeInteger(activeGreeting) &&
    activeGreeting !== activation.greetingIndex
  ) {
    return "decorator_greeting_mismatch";
  }
  return activation.statefulMatch === "suppress" && run.matchedBefore.has(id) ? "stateful_suppressed" : null;
}

/** The entry passed its delay and its draw on the turn that first activated it. */
const isContinued = ({ route }: Engagement) => route === "sticky" || route === "stateful";

function timedGate(run: ActivationRun, entry: WorldBookEntry, engagement: Engagement): OmissionReason | null {
  // Cooldown is tested before continued entries are exempted, so it silences a sticky entry as
  // well.
  if (run.isRunning(run.cooldownUntil.get(entry.id))) return "cooldown_active";
  if (isContinued(engagement) || entry.activation.delayMessages === 0) return null;
  return keepsWaiting(run, entry) ? "delay_pending" : null;
}

/** Carries the entry's delay to the next turn unless it has come due. The first engagement starts the wait. */
export function keepsWaiting(run: ActivationRun, { id, activation }: WorldBookEntry): boolean {
  // With a delay of 2 and a first engagement at 10, the differences 0 and 1 keep it waiting at 10
  // and 11, and at 12 it is due.
  const since = run.delayedSince.get(id) ?? run.sequenceNow;
  const isWaiting = run.sequenceNow - since < activation.delayMessages;
  if (isWaiting) run.keepDelay(id, since);
  return isWaiting;
}

function probabilityGate(
  run: ActivationRun,
  entry: WorldBookEntry,
  engagement: Engagement,
): OmissionReason | null {
  const { probability } = entry.activation;
  if (isContinued(engagement) || probability >= 100) return null;
  if (probability <= 0) return "probability";
  run.counters.probabilityDraws += 1;
  // For 25 the bound is 1073741824, a quarter of all words. For 1e-9 it floors to 0, so a draw is
  // made but no word passes.
  return drawWord(run, entry, engagement.recursionLevel) < Math.floor((probability * 2 ** 32) / 100)
    ? null
    : "probability";
}

/** One word for each entry and level: a second route or a second sweep is no second chance. */
function drawWord(run: ActivationRun, entry: WorldBookEntry, level: number): number {
  // Only the latest level's word is kept for each entry; a draw at another level replaces it.
  const last = run.lastDraws.get(entry);
  if (last?.level === level) return last.word;
  const word = run.prngFor(`p:${entry.id}:${level}`).nextUInt32();
  run.lastDraws.set(entry, { level, word });
  return word;
}
