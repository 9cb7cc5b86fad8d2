/*
 * Decides whether a request is broad research, and if so returns a prompt text of two headings and
 * a list of rules for the engine. The turn's policy is asked first, and the words of the request
 * only if the policy does not settle it. The thresholds below go into the rules as plain numbers,
 * so the engine reads them but no code here measures or enforces them. Nothing is kept between
 * calls.
 */
import { requestEdges, Vocabulary } from "../../words/index.ts";
import WORDS from "./isolation-words.json" with { type: "json" };

export interface IsolationInput {
  /** The user's own words. */
  readonly text: string;
  readonly turnPolicy: {
    readonly rigor: string;
  } | null;
}

/**
 * Changing a number here changes the wording of several rules at once: 20 files and 3 subsystems
 * are both the upper bound for work in the main agent and the point from which sub-agents are
 * allowed.
 */
const MAIN_FIRST_DISPATCH_THRESHOLDS = {
  initialDiscoveryMs: 6000,
  candidateFiles: 20,
  subsystems: 3,
  subagentTargetSeconds: 60,
} as const;

/**
 * A request must hold a word from each of the two vocabularies, in English or Chinese. "Audit and
 * review the code" does, while "全面" alone gets no hint.
 */
const BREADTH = new Vocabulary(WORDS.en.breadth, WORDS.zh.breadth);
const RESEARCH = new Vocabulary(WORDS.en.research, WORDS.zh.research);

/** Tells the engine how to divide broad research between itself and sub-agents; "" for any other request. */
export function buildSubagentIsolationHint(input: IsolationInput): string {
  if (!shouldUseSubagentIsolation(input)) return "";
  return [
    "Subagent Context Isolation:",
    "Main-First Dispatch Gate:",
    ...dispatchRules().map((rule) => `- ${rule}`),
  ].join("\n");
}

function shouldUseSubagentIsolation({ text, turnPolicy }: IsolationInput): boolean {
  // Coverage settles it without a look at the text, so even an empty text gets the hint. A null
  // policy falls through to the words.
  if (turnPolicy?.rigor === "coverage") return true;
  const request = requestEdges(text);
  return BREADTH.occursIn(request) && RESEARCH.occursIn(request);
}

function dispatchRules(): string[] {
  const { initialDiscoveryMs, candidateFiles, subsystems, subagentTargetSeconds } =
    MAIN_FIRST_DISPATCH_THRESHOLDS;
  return [
    `First run deterministic local tools and discovery yourself (rg, glob or list, file search, the workspace index) for up to ${initialDiscoveryMs}ms, or until you have a candidate map. Do not start Task before this candidate map exists.`,
    `Keep in the main agent: pure keyword search, TODO/FIXME search, symbol lookup, top-level directory listing, one-subsystem reference checks, and small searches (<${candidateFiles} candidate files and <${subsystems} subsystems).`,
    `Use Tovix subagents/task agents only when the candidate map exceeds ${candidateFiles} files, spans ${subsystems}+ independent subsystems, or holds independent hypotheses that can be examined in parallel.`,
    "While a subagent runs, go on with other deterministic work where there is some, instead of waiting idly.",
    `Each subagent targets under ${subagentTargetSeconds} seconds, returns partial evidence when the scope is bigger, and avoids open-ended exploration.`,
    "Give each subagent one subsystem, directory or hypothesis. Do not stream full file contents back into the main context.",
    "Every Task prompt names the exact directory, subsystem or hypothesis, which files are already known, the evidence to collect, the output schema and the time budget.",
    "Subagents cannot start Task subagents of their own: the engine caps nesting at one level. A child that finds more independent shards than its own scope returns them as leads in its handoff, for the main agent to dispatch; it must not attempt a nested Task.",
    "The main context receives only a compact handoff: files inspected, evidence found, decisions, risks and remaining open questions.",
    "Treat subagent output as leads, not proof; verify decisive claims with direct file or tool evidence before the final answer.",
  ];
}
