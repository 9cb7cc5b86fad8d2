/*
 * The documents of the earlier phases, as the skill keeps them. Only their top is checked: a deeper member of another
 * kind than its type says ends the run with an error, before anything is written.
 */
import { fieldsOf, recordOf, recordsOf, textOf, uniqueStrings } from "../../../shared/values/index.ts";
import {
  isHostAllowed,
  isUrlAllowed,
  joinUrl,
  normalizeAllowList,
} from "../../../shared/web-systems/index.ts";
import type { ContractsDocument, FrontendSourceMap, ScanDocument, WebSystemSpec } from "../model/index.ts";
import type { Sparse } from "../model/maps/index.ts";

/**
 * Both comparisons are strict, so a schemaVersion of "1" as a text is refused.
 */
const isSuccess = (given: unknown) => fieldsOf(given).ok === true && fieldsOf(given).schemaVersion === 1;

/** A document that was learned on another system must not lend this one its pages. */
function containedDomains(given: unknown, { allowedDomains }: WebSystemSpec, documentName: string): string[] {
  // A document that names no domains passes, and yields an empty list.
  const domains = normalizeAllowList(uniqueStrings(fieldsOf(given).allowedDomains));
  // Related goes both ways. With example.com in the spec, erp.example.com passes as a host below
  // it, and com passes because example.com lies below that. The test's other.test is neither, and
  // ends the run.
  const isRelated = (domain: string) =>
    isHostAllowed(domain, allowedDomains) || allowedDomains.some((own) => isHostAllowed(own, [domain]));
  const foreign = domains.find((domain) => !isRelated(domain));
  if (foreign) throw new Error(`${documentName} allowed domain is outside spec allowedDomains: ${foreign}`);
  return domains;
}

export function normalizeScan(given: unknown, spec: WebSystemSpec) {
  if (!isSuccess(given)) throw new Error("scan must be a successful schemaVersion 1 scan payload");
  // The cast checks nothing at run time, which is why the members below get a default where they
  // may be missing.
  const scan = given as Sparse<ScanDocument>;
  const coverage = scan.coverage ?? {};
  // Where a member may stand at the top or in coverage, the top wins; mutating learning counts as
  // allowed when either says so. A maxPages of "3" becomes 3, and one that is no number becomes 0.
  // Pages that carry an error are left out, so they count neither as scanned nor as a source of
  // contracts.
  return {
    schemaVersion: 1,
    mode: scan.mode || "read-only-scan",
    learningMode: scan.learningMode || coverage.learningMode || "read-only",
    testEnvironment: scan.testEnvironment || coverage.testEnvironment || "",
    allowMutatingLearning: Boolean(scan.allowMutatingLearning || coverage.allowMutatingLearning),
    baseUrl: scan.baseUrl || spec.baseUrl,
    allowedDomains: containedDomains(given, spec, "scan"),
    coverage,
    status: scan.status ?? "",
    maxPages: Number(scan.maxPages || coverage.maxPages) || 0,
    coverageClosure: recordOf(scan.coverageClosure),
    siteMap: scan.siteMap ?? { nodes: [], edges: [] },
    pages: (scan.pages ?? []).filter((page) => page && !page.error).map(({ error: _none, ...page }) => page),
    actionCandidates: scan.actionCandidates ?? [],
    businessObjects: scan.businessObjects ?? [],
    apiContracts: scan.apiContracts ?? [],
    warnings: scan.warnings ?? [],
  };
}

/** Contracts on other hosts are dropped, so that a stale or foreign file never widens the allowed domains. */
export function normalizeDiscovered(given: unknown, { baseUrl, allowedDomains }: WebSystemSpec) {
  // An empty contracts list is accepted, a missing one is not, whereas a scan may lack its lists.
  if (!isSuccess(given) || !Array.isArray(fieldsOf(given).contracts))
    throw new Error("Invalid --contracts file (expected discover_contracts output)");
  const { sources = [], contracts, dataSchemas = {}, coverage = {} } = given as Partial<ContractsDocument>;
  const allowed = recordsOf(contracts)
    .filter(({ endpoint }) => textOf(endpoint).trim())
    .map((contract) => ({ ...contract, endpoint: joinUrl(baseUrl, textOf(contract.endpoint)) }))
    .filter(({ endpoint }) => isUrlAllowed(endpoint, allowedDomains));
  return { schemaVersion: 1, sources, contracts: allowed, dataSchemas, coverage };
}

export function normalizeFrontendSource(given: unknown, spec: WebSystemSpec) {
  // The kind tells this document from a scan, which has the same ok and schemaVersion and would
  // otherwise pass with empty hints.
  if (!isSuccess(given) || fieldsOf(given).kind !== "frontend-source-map")
    throw new Error("Invalid --frontend-source file (expected frontend_source_intelligence output)");
  const {
    kind,
    baseUrl,
    assets = [],
    routeHints = [],
    apiHints = [],
    warnings = [],
    coverage = {},
  } = given as Sparse<FrontendSourceMap>;
  // Unlike the contracts, hints are not filtered one by one: a foreign domain in the document's
  // own list refuses it as a whole.
  return {
    schemaVersion: 1,
    kind,
    baseUrl: baseUrl || spec.baseUrl,
    allowedDomains: containedDomains(given, spec, "frontend-source"),
    ...{ assets, routeHints, apiHints, warnings, coverage },
  };
}
