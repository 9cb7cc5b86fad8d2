/*
 * Builds the JSON document of a scan from the configuration and what the crawl has found, for
 * checkpoints and the final result alike. Pages that failed stay in the page list and the error
 * count, while the site map, candidates, objects and contracts are gathered from readable pages.
 * It changes nothing in the findings, so it can be called again and again during a crawl, but the
 * document shares their `pages` and `warnings` arrays until the caller copies it.
 */
import type { FailedPageRecord, ScanDocument, ScanPageRecord, ScanWarning } from "../../model/index.ts";
import { stableHash } from "../common/texts.ts";
import type { ScanConfig } from "./scan-config.ts";
import { whyNothingLearned } from "./sign-in-wall.ts";

const LIMITATIONS = [
  "Read-only mode follows same-domain links and does not submit forms.",
  "Test-lab mode may learn real submit flows only when explicitly enabled for a non-production environment.",
  "Expandable menus, authenticated-only routes, iframes, shadow DOM, and SPA routes may need interactive learning passes.",
  "Action candidates are hypotheses and require user/model review before execution.",
];

/**
 * Merged last into a document whose status is `auth_blocked`. Its `code` is what makes `runScan`
 * report a stopped scan instead of a finished one.
 */
const STOPPED_AT_WALL = {
  code: "AUTH_NOT_RESTORED",
  message:
    "Saved browser session was not restored; the scanner stopped before treating the login page as application coverage.",
  relearnRecommended: true,
} as const;

/** What a crawl has found so far. */
export interface Findings {
  /**
   * `readonly` fixes the array, not its contents: entries are added while the crawl runs.
   */
  readonly pages: (ScanPageRecord | FailedPageRecord)[];
  readonly warnings: ScanWarning[];
  seedUrlCount: number;
}

export const readablePages = (pages: ScanDocument["pages"]) =>
  pages.filter((page): page is ScanPageRecord => !page.error);

/**
 * A share of the page limit, not of the system: 7 pages of 30 give 0.2333. The configuration keeps
 * `maxPages` at 1 or more, so it never divides by zero.
 */
export const coverageRatio = (pageCount: number, maxPages: number) =>
  Number((pageCount / maxPages).toFixed(4));

export function scanDocument(
  config: ScanConfig,
  findings: Findings,
  status: ScanDocument["status"],
): ScanDocument {
  const { learningMode, testEnvironment, allowMutatingLearning, maxPages } = config;
  const { pages, warnings } = findings;
  const readable = readablePages(pages);
  const actionCandidates = readable.flatMap((page) => page.actionCandidates);
  const businessObjects = readable.flatMap((page) => page.businessObjects);
  const apiContracts = readable.flatMap((page) => [
    ...page.formContracts.map(({ apiContract }) => apiContract),
    ...page.networkContracts,
  ]);
  // An edge may lead to an address without a node, because nodes stand only for pages that were
  // read.
  const edges = readable.flatMap((page) =>
    page.links.map(({ url, text }) => ({ from: page.url, to: url, label: text })),
  );
  const policy = { learningMode, testEnvironment, allowMutatingLearning };
  const seeds = {
    frontendSourceRouteHintCount: config.routeHintCount,
    frontendSourceSeedUrlCount: findings.seedUrlCount,
  };
  // Asked only of a complete crawl with a readable page; otherwise this is false, and spreading
  // false adds no member.
  const nothingLearned = status === "complete" && readable.length > 0 && whyNothingLearned(readable);
  // `checkpoint` is true for every status but `complete`, whereas `ok` is false only at a sign-in
  // wall. The coverage counts are taken before the lists are cut: 620 action candidates are
  // counted as 620, though the document holds the first 500.
  return {
    ok: status !== "auth_blocked",
    schemaVersion: 1,
    mode: "read-only-scan",
    status,
    checkpoint: status !== "complete",
    ...policy,
    interactiveReadonly: config.interactiveReadonly,
    baseUrl: config.baseUrl,
    allowedDomains: config.allowedDomains,
    maxPages,
    harPath: config.harFile || null,
    frontendSourcePath: config.sourceMapFile,
    ...seeds,
    pages,
    coverage: {
      pageCount: readable.length,
      errorCount: pages.length - readable.length,
      warningCount: warnings.length,
      maxPages,
      coverageRatio: coverageRatio(readable.length, maxPages),
      actionCandidateCount: actionCandidates.length,
      businessObjectCount: businessObjects.length,
      apiContractCount: apiContracts.length,
      interactivePageCount: readable.filter(({ source }) => source).length,
      ...seeds,
      ...policy,
      fingerprint: stableHash(readable.map(({ fingerprint }) => fingerprint)),
      limitations: LIMITATIONS,
    },
    siteMap: {
      nodes: readable.map(({ id, url, title, urlPattern, fingerprint }) => ({
        id,
        url,
        title,
        urlPattern,
        fingerprint,
      })),
      edges: edges.slice(0, 500),
    },
    actionCandidates: actionCandidates.slice(0, 500),
    businessObjects: businessObjects.slice(0, 300),
    apiContracts: apiContracts.slice(0, 300),
    warnings,
    ...(nothingLearned && { nothingLearned }),
    ...(status === "auth_blocked" && STOPPED_AT_WALL),
  };
}
