/*
 * Weighs the words of a request together with its task contract, and settles how much a turn may
 * spend and what its answer must show. Words and contract are reduced to a few yes-or-no wishes,
 * these to one rigor, and the rigor picks a row of budgets. The contract's own policies are passed
 * along beside the result, null where there are none. Nothing is kept between calls but the
 * vocabularies, which are built once when the module loads.
 */
import type {
  EvidencePolicy,
  SourceCoveragePolicy,
  TaskContract,
  WorkspaceGroundingPolicy,
} from "../../../shared/records/index.ts";
import { requestEdges, vocabulariesOf } from "../../words/index.ts";
import EN from "./policy-words/en.json" with { type: "json" };
import ZH from "./policy-words/zh.json" with { type: "json" };

export type TurnRigor = "fast" | "grounded" | "coverage";

/** How thorough one turn must be, and what it may spend on that. */
export type TurnPolicy = {
  readonly schemaVersion: 1;
  taskType: string;
  readonly categories: readonly string[];
  /**
   * Can be written later, but the budgets and flags were worked out from its first value and do
   * not follow a change.
   */
  rigor: TurnRigor;
  readonly requiresFreshness: boolean;
  readonly requiresWorkspaceGrounding: boolean;
  /**
   * Also true at the rigor "grounded", when the contract requires coverage and the words do not
   * ask for it.
   */
  readonly requiresSourceCoverage: boolean;
  readonly allowedClaimStrength: "casual" | "bounded" | "verified";
  readonly evidenceBudget: {
    readonly maxPlanningMs: number;
    readonly maxSearchMs: number;
    readonly maxFilesToRead: number;
    readonly maxToolCallsBeforeAsk: number;
  };
  /**
   * Only the "fast" row sets `criticalMaxChars`, so readers must expect it to be absent.
   */
  readonly memoryBudget: { readonly maxChars: number; readonly criticalMaxChars?: number };
  readonly finalAnswer: {
    readonly requireEvidenceSummary: boolean;
    readonly allowDowngrade: boolean;
    readonly allowAutoContinue: boolean;
  };
  readonly sourceCoverage: SourceCoveragePolicy | null;
  readonly evidencePolicy: EvidencePolicy | null;
  readonly workspaceGroundingPolicy: WorkspaceGroundingPolicy | null;
};

type Budgets = Pick<TurnPolicy, "allowedClaimStrength" | "evidenceBudget" | "memoryBudget">;

/**
 * Policies of the same rigor share these nested objects, since the spread below copies one level
 * only. Writing into one would change the budgets of every other.
 */
const BUDGETS: Readonly<Record<TurnRigor, Budgets>> = {
  fast: {
    allowedClaimStrength: "casual",
    evidenceBudget: { maxPlanningMs: 300, maxSearchMs: 0, maxFilesToRead: 4, maxToolCallsBeforeAsk: 12 },
    memoryBudget: { maxChars: 0, criticalMaxChars: 1200 },
  },
  grounded: {
    allowedClaimStrength: "bounded",
    evidenceBudget: {
      maxPlanningMs: 1200,
      maxSearchMs: 2500,
      maxFilesToRead: 20,
      maxToolCallsBeforeAsk: 25,
    },
    memoryBudget: { maxChars: 3000 },
  },
  coverage: {
    allowedClaimStrength: "verified",
    evidenceBudget: {
      maxPlanningMs: 2500,
      maxSearchMs: 6000,
      maxFilesToRead: 80,
      maxToolCallsBeforeAsk: 50,
    },
    memoryBudget: { maxChars: 5000 },
  },
};

const WORDS = vocabulariesOf(EN, ZH);

/** Whether a request asks for everything there is, not for one thing. */
function hasBroadCoverageIntent(text: string): boolean {
  const { coverage, everything, inspection, sources } = WORDS;
  // One word of `coverage` is enough by itself. The other three lists count only together:
  // something of each must occur.
  return coverage.occursIn(text) || [everything, inspection, sources].every((words) => words.occursIn(text));
}

export function buildTurnPolicy({
  text = "",
  taskContract,
}: {
  readonly text?: string;
  readonly taskContract?: TaskContract | null;
}): TurnPolicy {
  // The word matching below sees what `requestEdges` returns, not the raw text.
  const request = requestEdges(text);
  const active = taskContract?.active === true;
  const requiresFreshness =
    taskContract?.externalFactPolicy?.requiresFreshness === true || WORDS.freshness.occursIn(request);
  const needsSources = taskContract?.sourceCoveragePolicy?.required === true;
  const needsWorkspace = taskContract?.workspaceGroundingPolicy?.required === true;
  // An active contract lowers the bar: "translate all of it" is "coverage" with one and "fast"
  // without, as it names nothing to inspect.
  const wantsCoverage = hasBroadCoverageIntent(request) || (active && WORDS.everything.occursIn(request));
  // Includes `wantsCoverage`, because `requireEvidenceSummary` is read from here and must hold for
  // "coverage" too.
  const wantsGrounds = active || wantsCoverage || requiresFreshness || needsSources || needsWorkspace;
  // The stronger wish wins. "what is the latest release" without a contract wants freshness alone,
  // so it is "grounded": 20 files and 2500 ms of search.
  const rigor: TurnRigor = wantsCoverage ? "coverage" : wantsGrounds ? "grounded" : "fast";
  return {
    schemaVersion: 1,
    taskType: taskContract?.taskType ?? "chat",
    categories: [...(taskContract?.categories ?? [])],
    rigor,
    requiresFreshness,
    requiresWorkspaceGrounding: needsWorkspace,
    requiresSourceCoverage: needsSources || rigor === "coverage",
    ...BUDGETS[rigor],
    finalAnswer: {
      requireEvidenceSummary: wantsGrounds,
      allowDowngrade: true,
      allowAutoContinue: rigor === "coverage",
    },
    sourceCoverage: taskContract?.sourceCoveragePolicy ?? null,
    evidencePolicy: taskContract?.evidencePolicy ?? null,
    workspaceGroundingPolicy: taskContract?.workspaceGroundingPolicy ?? null,
  };
}
