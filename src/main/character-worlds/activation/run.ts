import type { WorldBookActivationLimits } from "../limits/index.ts";
import { hashOfJson, sha256Hex, stableJson } from "../plain-data/index.ts";
import { type CounterPrng, createCounterPrng } from "../random/index.ts";
import type { WorldBookCanonical, WorldBookCheckpoint, WorldBookEntry } from "../world-books/index.ts";
import { resolveActivationLimits, WorkBudget } from "./budget.ts";
import type { ScanUnit } from "./corpus.ts";
import { SEED_SEPARATOR } from "./input.ts";
import { compileKeyIndex, type KeyIndex } from "./key-index.ts";
import type {
  ActivationCandidate,
  ActivationComplexity,
  GenerationContext,
  InclusionGroupDecision,
  OmissionReason,
  TraceCandidate,
  WorldBookActivationInput,
} from "./records.ts";
import { clampSeq, sanitizeCheckpoint } from "./timed.ts";

/** The two hashes behind a generator take about as long as this many operations. */
const GENERATOR_WORK = 64;

/** All that one activation knows and gathers. Nothing of it outlives the call. */
export class ActivationRun {
  readonly limits: WorldBookActivationLimits;
  readonly budget: WorkBudget;
  readonly revisionHash: string;
  readonly sequenceNow: number;
  readonly generation: GenerationContext | undefined;
  /** For each message of the corpus, how many newer ones it holds. */
  readonly messageAges: ReadonlyMap<ScanUnit, number>;
  /** The entries that can activate at all, by id, in book order. */
  readonly matchable = new Map<string, WorldBookEntry>();
  readonly index: KeyIndex;

  /** The previous turn's checkpoint, and its lists by entry id. */
  readonly checkpoint: WorldBookCheckpoint;
  readonly droppedCheckpointItems: number;
  readonly stickyUntil: ReadonlyMap<string, number>;
  readonly cooldownUntil: ReadonlyMap<string, number>;
  readonly delayedSince: ReadonlyMap<string, number>;
  readonly matchedBefore: ReadonlySet<string>;

  /** The winners of all frontiers, in the order of their admission. */
  readonly selection = new Map<WorldBookEntry, ActivationCandidate>();
  readonly claimedGroups = new Set<string>();
  readonly pendingDelays = new Map<string, number>();
  readonly omissions = new Map<string, OmissionReason>();
  readonly groupDecisions: InclusionGroupDecision[] = [];
  readonly traceCandidates: TraceCandidate[] = [];
  untracedCandidates = 0;
  /** Verdicts that later frontiers would only repeat, at the cost of a long list or a hash. */
  readonly filterVerdicts = new Map<WorldBookEntry, OmissionReason | null>();
  readonly lastDraws = new Map<WorldBookEntry, { readonly level: number; readonly word: number }>();
  readonly counters: Omit<ActivationComplexity, "keyBytes" | "automatonStates" | "operations"> = {
    unitsScanned: 0,
    scanChars: 0,
    matchEvents: 0,
    candidatesEvaluated: 0,
    probabilityDraws: 0,
    groupRounds: 0,
    recursionFrontiers: 0,
    sweeps: 0,
  };

  readonly #seedFields: readonly string[];

  constructor(input: WorldBookActivationInput, book: WorldBookCanonical) {
    const { ownerScope, sessionId, turnId } = input.seedIdentity;
    this.limits = resolveActivationLimits(input.budget);
    this.budget = new WorkBudget(this.limits.maxOperations);
    this.revisionHash = input.revisionHash || hashOfJson(stableJson(book));
    this.#seedFields = [ownerScope, sessionId, turnId, this.revisionHash];
    this.sequenceNow = clampSeq(input.corpus.stats.sequenceNow);
    this.generation = input.generationContext;
    const newestFirst = input.corpus.units.filter(({ kind }) => kind === "message").reverse();
    this.messageAges = new Map(newestFirst.map((unit, age) => [unit, age]));

    const { checkpoint, dropped } = sanitizeCheckpoint(input.checkpoint, this.limits.maxTimedEntries);
    this.checkpoint = checkpoint;
    this.droppedCheckpointItems = dropped;
    this.stickyUntil = new Map(checkpoint.sticky.map(({ entryId, untilSeq }) => [entryId, untilSeq]));
    this.cooldownUntil = new Map(checkpoint.cooldown.map(({ entryId, untilSeq }) => [entryId, untilSeq]));
    this.delayedSince = new Map(checkpoint.delay.map(({ entryId, matchedSeq }) => [entryId, matchedSeq]));
    this.matchedBefore = new Set(checkpoint.matched.map(({ entryId }) => entryId));

    const enabled = book.entries.filter((entry) => entry.enabled);
    for (const entry of enabled) {
      if (entry.activation.useRegex) this.omit(entry.id, "regex_inert");
      else if (entry.activation.forceState === "suppress") this.omit(entry.id, "decorator_suppressed");
      else this.matchable.set(entry.id, entry);
    }
    this.index = compileKeyIndex([...this.matchable.values()], this.limits);
    this.budget.charge(enabled.length);
  }

  /** An entry's first reason is the one that is kept. */
  omit(entryId: string, reason: OmissionReason): void {
    if (!this.omissions.has(entryId)) this.omissions.set(entryId, reason);
  }

  /** An entry's first sequence number is the one that is kept. */
  keepDelay(entryId: string, matchedSeq: number): void {
    if (!this.pendingDelays.has(entryId)) this.pendingDelays.set(entryId, matchedSeq);
  }

  /** Whether a sticky effect or a cooldown that ends at this sequence number still holds. */
  isRunning(untilSeq: number | undefined): boolean {
    return untilSeq !== undefined && untilSeq >= this.sequenceNow;
  }

  /** Each decision has a stream of its own, so that none depends on how many were drawn before it. */
  prngFor(phase: string): CounterPrng {
    this.budget.chargeSideWork(GENERATOR_WORK);
    return createCounterPrng(sha256Hex([...this.#seedFields, phase].join(SEED_SEPARATOR)), 0);
  }
}
