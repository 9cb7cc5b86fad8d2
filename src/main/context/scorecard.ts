/*
 * Grades a finished turn from its archived record and the trace of what shaped its engine text.
 * Three groups of checks are built independently, each by a maker bound to its level, and then
 * joined in one list. Required checks alone decide the score and the overall verdict, and stretch
 * checks have a score of their own. Recommended checks show up only in the list and in the passed
 * and total counts. Nothing is stored or changed here.
 */
import type {
  ContextMemoryTrace,
  ContextScorecard,
  ScorecardCheck,
  TurnMeta,
  TurnRecord,
} from "../../shared/records/index.ts";

/** What shaped the turn's engine text. */
interface ScoredTrace {
  readonly contextMemory: ContextMemoryTrace | null;
  readonly subagentIsolation: { readonly enabled: boolean } | null;
}

/**
 * Kinds of memory that a fast turn may carry without failing its bound; one item of another kind
 * fails it.
 */
const CRITICAL_FAST_MEMORY_KINDS = ["evidence_gap", "compaction_state"];
const EXACT_TOKEN_SOURCES = ["runtime_usage", "provider_tokenizer"];

/**
 * Takes the level first, so that each group names it once. Callers pass counts, objects or
 * undefined as the outcome: 0, an empty text and a missing value all fail.
 */
const checkOf =
  (level: ScorecardCheck["level"]) =>
  (id: string, ok: unknown, detail: string): ScorecardCheck => ({ id, ok: Boolean(ok), level, detail });

/**
 * A turn without a policy is not a coverage turn, so the coverage checks among the required ones
 * pass for it.
 */
const isCoverageTurn = ({ turnPolicy }: TurnMeta): boolean =>
  turnPolicy?.rigor === "coverage" || turnPolicy?.requiresSourceCoverage === true;

export function evaluateContextOsScorecard(
  record: Pick<TurnRecord, "meta" | "usage">,
  trace: ScoredTrace | undefined,
): ContextScorecard {
  const required = requiredChecks(record, trace);
  const stretch = stretchChecks(record.meta, trace);
  const checks = [...required, ...recommendedChecks(record.meta), ...stretch];
  const passed = (some: readonly ScorecardCheck[]) => some.filter(({ ok }) => ok).length;
  // Five of six required checks give 83. The division needs a group that is not empty, which holds
  // because each group is a fixed list: a check that does not apply passes instead of being left
  // out.
  const percent = (some: readonly ScorecardCheck[]) => Math.round((100 * passed(some)) / some.length);
  const overall = required.every(({ ok }) => ok) ? "pass" : "attention";
  return {
    schemaVersion: 1,
    score: percent(required),
    stretchScore: percent(stretch),
    overall,
    maturity: { parity: overall, beat: stretch.every(({ ok }) => ok) ? "pass" : "incomplete" },
    passed: passed(checks),
    total: checks.length,
    checks,
  };
}

function requiredChecks({ meta, usage }: Pick<TurnRecord, "meta" | "usage">, trace: ScoredTrace | undefined) {
  const check = checkOf("required");
  // Without a memory trace both lists are empty, and the checks that go over them pass: no memory
  // was considered, so there is nothing to object to.
  const { items = [], skipped = [] } = trace?.contextMemory ?? {};
  // A missing policy or rigor is held to the strict rule for fast turns, not excused from it.
  const isFast = (meta.turnPolicy?.rigor ?? "fast") === "fast";
  const covers = isCoverageTurn(meta);
  const tokenSource = meta.engine?.estimatedPromptTokenSource;
  return [
    check(
      "runtime_boundary",
      meta.engine,
      "turn archive keeps runtime-owned raw history separate from Tovix engine augmentation trace",
    ),
    check(
      "token_budget_observable",
      tokenSource || usage,
      `token source: ${tokenSource || "runtime/unknown"}`,
    ),
    check(
      "fast_path_bounded",
      !isFast || items.every(({ kind }) => CRITICAL_FAST_MEMORY_KINDS.includes(kind)),
      "fast turns may carry only critical continuity memory, never ordinary workspace/project memory",
    ),
    check(
      "memory_retrieval_observable",
      [...items, ...skipped].every(({ semanticRelevance }) => Number.isFinite(semanticRelevance)),
      "memory candidates expose semanticRelevance diagnostics when memory was considered",
    ),
    check(
      "coverage_has_evidence",
      !covers || meta.evidenceSummary?.counts.events,
      "coverage turns need ledger evidence before strong conclusions",
    ),
    check(
      "coverage_has_isolation_contract",
      !covers || trace?.subagentIsolation?.enabled,
      "coverage turns should isolate broad research through Tovix subagents/task agents",
    ),
  ];
}

/**
 * Missing data counts differently here. A turn without an evidence graph, or with an empty one,
 * fails its check, while a turn without candidate skills or without subagents passes, and the
 * detail text says which case it was.
 */
function recommendedChecks({
  evidenceGraph,
  skillUsageAudit: audit,
  subagentTelemetry: subagents,
}: TurnMeta) {
  const check = checkOf("recommended");
  const named = (ids: readonly string[]) => ids.join(", ") || "none";
  return [
    check(
      "evidence_graph_available",
      evidenceGraph?.nodes.length,
      "archived turns should expose a compact evidence graph for replay/debugging",
    ),
    check(
      "skill_guide_usage_observable",
      !audit?.candidateCount || audit.ok,
      audit?.candidateCount
        ? `candidate skills: ${named(audit.candidates.map(({ id }) => id))}; missing guides: ${named(audit.missingGuideReads)}`
        : "turn did not strongly match an enabled skill",
    ),
    check(
      "subagent_latency_observable",
      !subagents?.verySlowCount,
      subagents?.count
        ? `subagents: ${subagents.count}; slow: ${subagents.slowCount}; very slow: ${subagents.verySlowCount}; total ${Math.round(subagents.totalDurationMs / 1000)}s`
        : "turn did not use subagents",
    ),
  ];
}

/**
 * These do not pass for want of a subject, unlike many required checks. A turn that is not a
 * coverage turn fails the subagent check even if its graph has a handoff node, so an ordinary turn
 * can have maturity "incomplete" while its overall verdict is "pass".
 */
function stretchChecks(meta: TurnMeta, trace: ScoredTrace | undefined) {
  const check = checkOf("stretch");
  // A missing source becomes an empty text, which is not among the exact sources, so the check
  // fails and its detail reads "missing".
  const tokenSource = meta.engine?.estimatedPromptTokenSource ?? "";
  return [
    check(
      "beat_exact_tokenizer",
      EXACT_TOKEN_SOURCES.includes(tokenSource),
      `exact token accounting source: ${tokenSource || "missing"}`,
    ),
    check(
      "beat_durable_semantic_index",
      trace?.contextMemory?.diagnostics?.semanticIndex === "durable",
      "semantic retrieval is durable/index-backed, not only per-turn local vector fallback",
    ),
    check(
      "beat_subagent_runtime_telemetry",
      isCoverageTurn(meta) && meta.evidenceGraph?.nodes.some(({ type }) => type === "subagent_handoff"),
      "coverage turns expose real subagent handoff telemetry as evidence graph nodes",
    ),
    check(
      "beat_evidence_replay_bundle",
      meta.evidenceReplayBundle?.items.length,
      "evidence replay can open original tool/file evidence, not only the compact graph",
    ),
  ];
}
