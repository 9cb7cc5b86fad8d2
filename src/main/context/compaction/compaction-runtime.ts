import type { CompactionDecision, EngineNotice } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { estimateTokensForText } from "../../engine-text/index.ts";
import type { TurnBinding } from "../../store/index.ts";
import { characterWorldsSummarySection } from "../summary/character-section.ts";
import { markSessionCompactionFailed, noteCharacterSection } from "../summary/summary-marks.ts";
import { emptySummary } from "../summary/summary-record.ts";
import { readSessionSummary } from "../summary/summary-store.ts";
import {
  type CompactedModel,
  type CompactionQuestion,
  decideBackgroundCompaction,
  decidePreTurnCompaction,
  type EngineCapabilities,
} from "./decisions.ts";

/** A conversation's runner, as far as compactions need it. */
export interface CompactingRunner {
  readonly spawnOptions?: { readonly model?: CompactedModel | null | undefined } | null;
  isAlive(): boolean;
  isBusy(): boolean;
  /** Within its time limit. It marks a success in the summary itself, and a failure whose reason it knows. */
  compactContext?(request: {
    readonly providerID?: string;
    readonly modelID?: string;
    readonly auto: true;
    readonly reason: string;
  }): Promise<boolean>;
}

/** What the turns tell the compactions. */
export interface CompactionHost {
  emitDecision(sessionId: string, decision: CompactionDecision): void;
  /** In the turn that waits for the compaction, if there is one. */
  emitNotice(sessionId: string, notice: EngineNotice): void;
  findRunner(sessionId: string): CompactingRunner | null;
  /** No turn runs, starts or waits, and nobody changes the history. */
  isAtRest(sessionId: string): boolean;
}

export interface CompactionSettings {
  readonly capabilities: EngineCapabilities;
}

const NO_ADAPTER = { action: "skip", reason: "adapter_missing_compaction" } as const;

/** A notice without `params` would keep those of the one that it replaces. */
const BOUNDARY = { code: "compactBoundary", params: {}, panel: true } as const;
const WORDS = {
  beforeTurn: {
    progress: "Preparing to compact conversation context before this turn.",
    success: "Conversation context was compacted before this turn.",
  },
  background: {
    progress: "Preparing to compact conversation context.",
    success: "Conversation context was compacted.",
  },
};
const FAILURE_NOTICE: EngineNotice = {
  ...BOUNDARY,
  code: "compactFailed",
  level: "info",
  done: true,
  replace: true,
  replacesCode: BOUNDARY.code,
  detail: "Conversation memory maintenance was skipped after a runtime error. The current chat can continue.",
};

const log = getLogger("context-compaction");

/**
 * Has the engine summarize a conversation's context, before a turn that would not fit and between turns. At most one
 * compaction of a conversation runs at a time. A failure never stops a turn.
 */
export class ContextCompaction {
  readonly #host: CompactionHost;
  readonly #settings: CompactionSettings;
  readonly #running = new Map<string, Promise<boolean>>();

  constructor(host: CompactionHost, settings: CompactionSettings) {
    this.#host = host;
    this.#settings = settings;
  }

  isCompacting(sessionId: string): boolean {
    return this.#running.has(sessionId);
  }

  /** The engine has shortened its context since the last turn ended. */
  isFreshlyCompacted(sessionId: string): boolean {
    const summary = readSessionSummary(sessionId);
    return Boolean(summary?.compactionCount) && summary?.turnCountAtCompaction === summary?.turnCount;
  }

  /** Never rejects. */
  async maybeCompactBeforeTurn(
    sessionId: string,
    runner: CompactingRunner,
    prompt: { readonly text: string; readonly model: CompactedModel | null },
    characterSnapshot: TurnBinding | null,
  ): Promise<CompactionDecision> {
    if (!runner.compactContext) return NO_ADAPTER;
    try {
      await this.#running.get(sessionId);
      const model = prompt.model ?? runner.spawnOptions?.model ?? null;
      const names = { provider: model?.providerID ?? "", model: model?.modelID ?? "" };
      const state = { alive: runner.isAlive(), canStart: true, busy: runner.isBusy() };
      const question = this.#questionOf(sessionId, model, state);
      tryToNoteCharacter(question.summary, characterWorldsSummarySection(characterSnapshot));
      const decision = decidePreTurnCompaction(question, estimateTokensForText(prompt.text, names));
      return await this.#carryOut(sessionId, runner, question, decision);
    } catch (error) {
      log.warn("pre-turn context compaction failed open: %s", errorMessage(error));
      return { action: "skip", reason: "pre_turn_compaction_exception", error: errorMessage(error) };
    }
  }

  /** Returns at once. */
  scheduleBackgroundCompaction(sessionId: string): void {
    setTimeout(() => void this.runBackgroundCompaction(sessionId), 0).unref();
  }

  /** Never rejects. */
  async runBackgroundCompaction(sessionId: string): Promise<void> {
    // The next turn is on its way, and would find its runner taken. It decides for itself.
    if (!this.#host.isAtRest(sessionId)) return;
    try {
      const runner = this.#host.findRunner(sessionId);
      if (!runner?.compactContext) return this.#host.emitDecision(sessionId, NO_ADAPTER);
      const state = { alive: runner.isAlive(), canStart: false, busy: runner.isBusy() };
      const question = this.#questionOf(sessionId, runner.spawnOptions?.model ?? null, state);
      await this.#carryOut(sessionId, runner, question, decideBackgroundCompaction(question));
    } catch (error) {
      log.warn("background context compaction failed: %s", errorMessage(error));
    }
  }

  #questionOf(sessionId: string, model: CompactedModel | null, runner: CompactionQuestion["runner"]) {
    const summary = readSessionSummary(sessionId) ?? emptySummary(sessionId);
    return { capabilities: this.#settings.capabilities, model, runner, summary, now: Date.now() };
  }

  async #carryOut(
    sessionId: string,
    runner: CompactingRunner,
    question: CompactionQuestion,
    decision: CompactionDecision,
  ): Promise<CompactionDecision> {
    const tell = (notice: EngineNotice) => this.#host.emitNotice(sessionId, notice);
    this.#host.emitDecision(sessionId, decision);
    if (decision.action !== "compact") return decision;
    const words = decision.phase ? WORDS.beforeTurn : WORDS.background;
    tell({
      ...BOUNDARY,
      params: { cause: "compactRunning" },
      level: "progress",
      done: false,
      detail: words.progress,
    });
    const compaction = compact(sessionId, runner, question, decision);
    this.#running.set(sessionId, compaction);
    const compacted = await compaction;
    this.#running.delete(sessionId);
    tell(
      compacted
        ? { ...BOUNDARY, level: "info", done: true, replace: true, detail: words.success }
        : FAILURE_NOTICE,
    );
    return { ...decision, compacted };
  }
}

/** A summary that can't be written is no reason to leave a full context as it is. */
function tryToNoteCharacter(...section: Parameters<typeof noteCharacterSection>): void {
  try {
    noteCharacterSection(...section);
  } catch (error) {
    log.warn("character not noted in the summary: %s", errorMessage(error));
  }
}

/** Never rejects. Every failure is recorded once, which keeps the next turns from trying again at once. */
async function compact(
  sessionId: string,
  runner: CompactingRunner,
  { model, summary: before }: CompactionQuestion,
  { reason, phase }: CompactionDecision,
): Promise<boolean> {
  const { providerID = "", modelID = "" } = model ?? {};
  let failure = {
    reason: String(reason),
    code: "compact_returned_false",
    error: "Runtime compaction returned false.",
  };
  try {
    const named = providerID && modelID ? { providerID, modelID } : {};
    if (await runner.compactContext?.({ ...named, auto: true, reason })) return true;
  } catch (error) {
    log.warn("context compaction failed: %s", errorMessage(error));
    const code = error instanceof Error ? error.name : "exception";
    failure = { reason: `${phase ?? "background"}_compaction_exception`, code, error: errorMessage(error) };
  }
  try {
    if ((readSessionSummary(sessionId)?.lastCompactionFailedAt ?? "") === before.lastCompactionFailedAt)
      markSessionCompactionFailed(sessionId, {
        runtime: "opencode",
        mode: "native",
        providerID,
        modelID,
        ...failure,
      });
  } catch (error) {
    log.warn("compaction failure memory update failed: %s", errorMessage(error));
  }
  return false;
}
