import type { TaskContract } from "../../../shared/records/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import {
  COVERAGE_ACTION_TERMS,
  COVERAGE_PATTERNS,
  COVERAGE_TERMS,
  FRESHNESS_TERMS,
  SOURCE_SCOPE_TERMS,
} from "./turn-policy-terms.ts";

export type TurnRigor = "fast" | "grounded" | "coverage";

/** How thorough one turn must be, and what it may spend on that. */
export type TurnPolicy = {
  readonly schemaVersion: 1;
  taskType: string;
  readonly categories: readonly string[];
  rigor: TurnRigor;
  readonly requiresFreshness: boolean;
  readonly requiresWorkspaceGrounding: boolean;
  readonly requiresSourceCoverage: boolean;
  readonly allowedClaimStrength: "casual" | "bounded" | "verified";
  readonly evidenceBudget: {
    readonly maxPlanningMs: number;
    readonly maxSearchMs: number;
    readonly maxFilesToRead: number;
    readonly maxToolCallsBeforeAsk: number;
  };
  readonly memoryBudget: { readonly maxChars: number; readonly criticalMaxChars?: number };
  readonly finalAnswer: {
    readonly requireEvidenceSummary: boolean;
    readonly allowDowngrade: boolean;
    readonly allowAutoContinue: boolean;
  };
  readonly sourceCoverage: NonNullable<TaskContract["sourceCoveragePolicy"]> | null;
  readonly evidencePolicy: LooseRecord | null;
  readonly workspaceGroundingPolicy: LooseRecord | null;
};

type Budgets = Pick<TurnPolicy, "allowedClaimStrength" | "evidenceBudget" | "memoryBudget">;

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

const holdsOneOf = (text: string, terms: readonly string[]): boolean =>
  terms.some((term) => text.includes(term));

/** Whether a request asks for everything there is, not for one thing. */
export function hasBroadCoverageIntent(text: string): boolean {
  const lower = text.toLowerCase();
  return (
    COVERAGE_PATTERNS.some((pattern) => pattern.test(lower)) ||
    [COVERAGE_TERMS, COVERAGE_ACTION_TERMS, SOURCE_SCOPE_TERMS].every((terms) => holdsOneOf(lower, terms))
  );
}

export function buildTurnPolicy({
  text = "",
  taskContract,
}: {
  readonly text?: string;
  readonly taskContract?: TaskContract | null;
}): TurnPolicy {
  const lower = text.toLowerCase();
  const active = taskContract?.active === true;
  const requiresFreshness =
    taskContract?.externalFactPolicy?.requiresFreshness === true || holdsOneOf(lower, FRESHNESS_TERMS);
  const needsSources = taskContract?.sourceCoveragePolicy?.required === true;
  const needsWorkspace = taskContract?.workspaceGroundingPolicy?.required === true;
  const wantsCoverage = hasBroadCoverageIntent(text) || (active && holdsOneOf(lower, COVERAGE_TERMS));
  const wantsGrounds = active || wantsCoverage || requiresFreshness || needsSources || needsWorkspace;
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
