/*
 * Runs one round of activation over a set of units. At level 0 it starts with the entries that
 * need no key, then adds those whose keys match, settles the inclusion groups and records the
 * winners in the run. Matching skips entries that are already in `run.selection`, so frontiers
 * must be evaluated one after another on the same run. Work is charged while scanning, and an
 * exhausted budget ends the evaluation with an error.
 */
import { codePointLength } from "../plain-data/index.ts";
import type { SelectiveLogic, WorldBookEntry } from "../world-books/index.ts";
import { budgetError } from "./budget.ts";
import { MATCHING_SOURCE_NAMES, type ScanUnit } from "./corpus.ts";
import { keepsWaiting, makeCandidate } from "./gates.ts";
import { resolveInclusionGroups } from "./groups.ts";
import { scanUnit } from "./key-index.ts";
import type { ActivationCandidate, Route, SourceScope } from "./records.ts";
import type { ActivationRun } from "./run.ts";

/** The matches of one entry in all units of a frontier. */
interface MatchAggregate {
  /**
   * Holds dedupe keys and not single hits, so a key found in three units counts once.
   */
  readonly primary: Set<string>;
  readonly secondary: Set<string>;
  readonly scopes: Set<ScanUnit["scope"]>;
}

/** Gathering and judging the matches of one entry takes about as long as this many operations. */
const AGGREGATE_WORK = 48;

type Candidates = Map<WorldBookEntry, ActivationCandidate>;

/** Matches are credited to the first of these in which they occurred. */
const SCOPE_RANKING = ["chat", ...MATCHING_SOURCE_NAMES] as const;

/**
 * With one of three secondary keys matched, `and_any` and `not_all` pass while `and_all` and
 * `not_any` fail.
 */
const SELECTIVE_TESTS: Record<SelectiveLogic, (matched: number, total: number) => boolean> = {
  and_any: (matched) => matched > 0,
  and_all: (matched, total) => matched >= total,
  not_any: (matched) => matched === 0,
  not_all: (matched, total) => matched < total,
};

/** One scan of the units: finds candidates, settles their groups, and admits and answers the winners. */
export function evaluateFrontier(
  run: ActivationRun,
  units: readonly ScanUnit[],
  level: number,
): ActivationCandidate[] {
  const candidates: Candidates = level === 0 ? carriedCandidates(run) : new Map();
  for (const [entry, matches] of scanUnits(run, units, level)) {
    // An entry that was carried in keeps its route. Its key matches are ignored, and selective
    // logic is not applied to it.
    const candidate = candidates.has(entry) ? null : keyCandidate(run, entry, matches, level);
    if (candidate) candidates.set(entry, candidate);
  }
  // The map keeps insertion order: carried candidates first, then the others by first match.
  return resolveFrontier(run, [...candidates.values()]);
}

/** The candidates that need no key match, each entry by the first route that it passes. */
function carriedCandidates(run: ActivationRun): Candidates {
  const candidates: Candidates = new Map();
  // When `makeCandidate` returns null nothing is stored, so a later route can still try the entry.
  const engage = (entry: WorldBookEntry, route: Route, sourceScope: SourceScope) => {
    const candidate = makeCandidate(run, entry, {
      route,
      sourceScope,
      matchedKeyCount: 0,
      recursionLevel: 0,
    });
    if (candidate) candidates.set(entry, candidate);
  };
  // Ids that are no longer matchable drop out here, as do entries already selected or engaged.
  const openEntries = (items: readonly { readonly entryId: string }[]) =>
    items
      .flatMap(({ entryId }) => run.matchable.get(entryId) ?? [])
      .filter((entry) => !run.selection.has(entry) && !candidates.has(entry));

  // The order of the four loops decides the route on record: a constant entry engaged here as
  // sticky is not tried again as constant.
  for (const entry of openEntries(run.checkpoint.sticky)) {
    if (run.isRunning(run.stickyUntil.get(entry.id))) engage(entry, "sticky", "sticky");
  }
  for (const entry of run.matchable.values()) {
    const isConstant = entry.activation.constant || entry.activation.forceState === "activate";
    // A constant entry delayed to recursion level 1 fails this gate at level 0 and is not engaged
    // by this route.
    if (isConstant && !candidates.has(entry) && recursionGate(entry, 0))
      engage(entry, "constant", "constant");
  }
  for (const entry of openEntries(run.checkpoint.delay)) {
    if (!keepsWaiting(run, entry)) engage(entry, "delay_due", "chat");
  }
  for (const entry of openEntries(run.checkpoint.matched)) {
    if (entry.activation.statefulMatch === "keep") engage(entry, "stateful", "stateful");
  }
  return candidates;
}

/**
 * A delayed entry is open at exactly its own level: with level 2 it is closed at 1 and also at 3.
 */
function recursionGate({ recursion }: WorldBookEntry, level: number): boolean {
  return !recursion.delayUntilRecursion || recursion.recursionLevel === level;
}

/** The entries stand in the order of their first match. */
function scanUnits(
  run: ActivationRun,
  units: readonly ScanUnit[],
  level: number,
): Map<WorldBookEntry, MatchAggregate> {
  const { budget, counters } = run;
  const aggregates = new Map<WorldBookEntry, MatchAggregate>();
  for (const unit of units) {
    budget.charge();
    counters.unitsScanned += 1;
    counters.scanChars += codePointLength(unit.matchTextCi);
    // Units without an age get 0. This matters only for messages, since `reads` ignores the age of
    // other kinds.
    const age = run.messageAges.get(unit) ?? 0;
    scanUnit(run.index, unit, budget, ({ entry, kind, dedupeKey }) => {
      counters.matchEvents += 1;
      // Charged before the filter below, so matches that are thrown away also count against the
      // budget.
      budget.charge();
      if (run.selection.has(entry) || !reads(entry, unit, age) || !recursionGate(entry, level)) return;
      let aggregate = aggregates.get(entry);
      if (!aggregate) {
        // Charged once for each entry in a frontier, at its first accepted match.
        budget.chargeSideWork(AGGREGATE_WORK);
        aggregate = { primary: new Set(), secondary: new Set(), scopes: new Set() };
        aggregates.set(entry, aggregate);
      }
      aggregate[kind].add(dedupeKey);
      aggregate.scopes.add(unit.scope);
    });
  }
  return aggregates;
}

/** Whether the entry's keys may match in this unit. `age` is the number of messages newer than it. */
function reads({ activation, recursion }: WorldBookEntry, { kind, scope }: ScanUnit, age: number): boolean {
  // Sources are read only if the entry names them, and recursion text unless the entry opts out.
  // For messages a depth of 0 sets no limit of its own, while a depth of 2 admits ages 0 and 1.
  if (kind === "source") return activation.matchSources.includes(scope);
  if (kind === "recursion") return !recursion.excludeFromRecursion;
  return activation.scanDepthMessages === 0 || age < activation.scanDepthMessages;
}

function keyCandidate(
  run: ActivationRun,
  entry: WorldBookEntry,
  matches: MatchAggregate,
  level: number,
): ActivationCandidate | null {
  // Secondary keys only narrow a match. Alone they make no candidate, and no omission is recorded.
  if (matches.primary.size === 0) return null;
  if (!passesSelectiveLogic(run, entry, matches.secondary.size)) {
    run.omit(entry.id, "selective_logic");
    return null;
  }
  // Matches in both `scenario` and `chat` are credited to `chat`. Recursion is missing from the
  // ranking, so it is credited only when nothing else matched.
  const sourceScope = SCOPE_RANKING.find((scope) => matches.scopes.has(scope)) ?? "recursion";
  return makeCandidate(
    run,
    entry,
    { route: "primary_key", sourceScope, matchedKeyCount: matches.primary.size, recursionLevel: level },
    matches,
  );
}

function passesSelectiveLogic(run: ActivationRun, entry: WorldBookEntry, matched: number): boolean {
  const { selective, selectiveLogic } = entry.activation;
  const total = run.index.secondaryKeyCounts.get(entry) ?? 0;
  // Cards mark entries as selective whether they have secondary keys or not. Without any there is no condition.
  return !selective || total === 0 || SELECTIVE_TESTS[selectiveLogic](matched, total);
}

function resolveFrontier(
  run: ActivationRun,
  candidates: readonly ActivationCandidate[],
): ActivationCandidate[] {
  const maximum = run.limits.maxCandidatesPerFrontier;
  // Exactly the maximum is still allowed. One more throws before any group is settled, so no
  // winner of this frontier is recorded.
  if (candidates.length > maximum) {
    throw budgetError("frontier candidate", {
      limit: "maxCandidatesPerFrontier",
      maximum,
      actual: candidates.length,
    });
  }
  const { winners, decisions, blocked } = resolveInclusionGroups(run, candidates);
  // Blocked candidates and those eliminated by a decision are reported with the same reason.
  for (const { entry } of blocked) run.omit(entry.id, "group_conflict");
  for (const decision of decisions) {
    run.groupDecisions.push(decision);
    for (const entryId of decision.eliminated) run.omit(entryId, "group_conflict");
  }
  for (const winner of winners) {
    // From here on `scanUnits` passes over the entry, so later frontiers do not match it again.
    run.selection.set(winner.entry, winner);
    for (const name of winner.entry.activation.inclusionGroups) run.claimedGroups.add(name);
  }
  return winners;
}
