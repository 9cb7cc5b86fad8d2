import { actionName, isHighRisk } from "./action-texts.ts";
import type { Evidence } from "./evidence.ts";
import type { Operations } from "./operations.ts";

/** The texts and records whose condition holds. */
const holding = <Item>(rows: readonly (readonly [holds: unknown, item: Item])[]) =>
  rows.flatMap(([holds, item]) => (holds ? [item] : []));

const gap = (code: string, severity: "low" | "medium", message: string, nextStep: string) => ({
  code,
  severity,
  message,
  nextStep,
});

function factsOf({ spec, scan, sourceMap }: Evidence, { actions }: Operations) {
  const pageCount = Number(scan?.coverage.pageCount ?? scan?.pages.length) || 0;
  const maxPages = scan?.maxPages ?? 0;
  const closure = scan?.coverageClosure;
  const unlearned = actions.flatMap(({ action, contract }) => (contract ? [] : actionName(action)));
  return {
    pageCount,
    maxPages,
    isBudgetSpent: maxPages > 0 && pageCount >= maxPages,
    isUnconverged: closure?.enabled && closure.status !== "converged",
    unlearned,
    apiFirstCount: actions.length - unlearned.length,
    hasHints: Boolean(sourceMap?.routeHints.length || sourceMap?.apiHints.length),
    hasWrites: spec.actions.some(({ risk }) => risk !== "read"),
  };
}

type Facts = ReturnType<typeof factsOf>;

function buildCoverageGaps({ scan, sourceMap }: Evidence, facts: Facts) {
  const truncated = sourceMap?.coverage.truncatedAssetCount ?? 0;
  return holding([
    [
      facts.isBudgetSpent,
      gap(
        "PAGE_BUDGET_EXHAUSTED",
        "medium",
        `The scan reached its page budget (${facts.pageCount}/${facts.maxPages}); more routes may remain undiscovered.`,
        "Continue learning with a higher --max-pages value or a narrower module scope.",
      ),
    ],
    [
      facts.isUnconverged,
      gap(
        "COVERAGE_CLOSURE_NOT_CONVERGED",
        "medium",
        `Coverage closure stopped before ${scan?.coverageClosure?.stablePassesRequired || 1} stable pass(es).`,
        "Run another foreground learning pass for the modules that still produce new pages, actions, or API contracts.",
      ),
    ],
    [
      !sourceMap,
      gap(
        "FRONTEND_SOURCE_MISSING",
        "low",
        "No frontend-source-map.json was available, so hidden SPA routes and client API hints may be missing.",
        "Run frontend source intelligence on the captured HAR, then rerun finalization.",
      ),
    ],
    [
      truncated > 0,
      gap(
        "FRONTEND_SOURCE_TRUNCATED",
        "low",
        `${truncated} JavaScript asset(s) were truncated during bounded analysis.`,
        "Increase --max-asset-bytes/--max-total-bytes only for trusted same-domain assets if deeper route discovery is needed.",
      ),
    ],
    [
      facts.apiFirstCount === 0,
      gap(
        "API_CONTRACTS_MISSING",
        "medium",
        "No capability has an executable learned API contract.",
        "Run published contract discovery and HAR contract inference for the most-used read/search actions.",
      ),
    ],
    [
      facts.hasWrites && scan?.learningMode !== "test-lab",
      gap(
        "WRITE_FLOWS_NOT_PROBED",
        "medium",
        "Write/submit flows were only modeled from forms/contracts because learning was not in test-lab mode.",
        "Use a confirmed test environment before probing real submit/update/delete flows.",
      ),
    ],
  ]);
}

function recommendedNextSteps({ scan }: Evidence, facts: Facts): string[] {
  return holding([
    [facts.isBudgetSpent, "Continue learning with a higher --max-pages value or split the system by module."],
    [
      facts.isUnconverged,
      "Run another foreground learning pass until two consecutive passes add no new evidence.",
    ],
    [facts.apiFirstCount === 0, "Run API discovery for frequently used read/search actions."],
    [!scan, "Run a read-only scan to increase page and selector coverage."],
    [
      !facts.hasHints,
      "Run frontend source intelligence on the captured HAR to discover SPA routes and API-client hints.",
    ],
    [facts.hasWrites, "Test mutating flows only in a confirmed test environment before production use."],
  ]);
}

/** `health.json`: what was learned and what was not. */
export function buildHealth(evidence: Evidence, operations: Operations) {
  const { spec, scan, sourceMap, at } = evidence;
  const facts = factsOf(evidence, operations);
  const gaps = buildCoverageGaps(evidence, facts);
  return {
    schemaVersion: 1,
    systemId: spec.id,
    status: scan?.warnings.length === 0 && gaps.length === 0 ? "ready-for-review" : "partial",
    generatedAt: at,
    coverage: {
      actionCount: spec.actions.length,
      capabilityCount: operations.actions.length,
      pageCount: scan?.pages.length ?? 0,
      apiContractCount: operations.contracts.length,
      apiFirstCount: facts.apiFirstCount,
      browserFallbackCount: facts.unlearned.length,
      highRiskActionCount: spec.actions.filter(isHighRisk).length,
      requiredParamCount: operations.actions.flatMap(({ params }) => params.required).length,
      frontendSourceAssetCount: sourceMap?.assets.length ?? 0,
      frontendSourceRouteHintCount: sourceMap?.routeHints.length ?? 0,
      frontendSourceApiHintCount: sourceMap?.apiHints.length ?? 0,
    },
    checks: {
      domainAllowlist: spec.allowedDomains.length > 0 ? "pass" : "fail",
      credentialPolicy: "pass",
      apiCoverage: facts.apiFirstCount > 0 ? "partial" : "missing",
      pageCoverage: scan?.pages.length ? "partial" : "spec-only",
      frontendSourceCoverage: facts.hasHints ? "partial" : "missing",
      coverageClosure: scan?.coverageClosure?.status ?? "not-run",
      riskPolicy: spec.actions.every(({ risk, confirmation }) => risk === "read" || confirmation !== "none")
        ? "pass"
        : "fail",
      reviewRequired: spec.actions.some(({ confirmation }) => confirmation !== "none") ? "yes" : "no",
    },
    coverageClosure: scan?.coverageClosure ?? null,
    gaps,
    actionsWithoutRequest: facts.unlearned,
    stale: [],
    warnings: scan?.warnings ?? [],
    recommendedNextSteps: recommendedNextSteps(evidence, facts),
  };
}
