/*
 * Describes the document that a scan produces: its settings, the pages it read or failed to read,
 * what was gathered from them, and how far it got. These are types only, so nothing here checks a
 * document that was read back from a file.
 */
import type {
  ActionCandidate,
  BusinessObject,
  FailedPageRecord,
  LearningMode,
  NetworkContract,
  ScanPageRecord,
  StaticFormApiContract,
} from "./scan-page.ts";

/**
 * The system profile takes several of these totals in preference to counting the lists, so a total
 * that disagrees with its list is what the profile shows.
 */
export interface ScanCoverage {
  readonly pageCount: number;
  readonly errorCount: number;
  readonly warningCount: number;
  readonly maxPages: number;
  readonly coverageRatio: number;
  readonly actionCandidateCount: number;
  readonly businessObjectCount: number;
  readonly apiContractCount: number;
  readonly interactivePageCount: number;
  readonly frontendSourceRouteHintCount: number;
  readonly frontendSourceSeedUrlCount: number;
  readonly learningMode: LearningMode;
  readonly testEnvironment: string;
  readonly allowMutatingLearning: boolean;
  readonly fingerprint: string;
  readonly limitations: readonly string[];
}

/** Whether further passes over the system still found anything new. */
export interface CoverageClosureRecord {
  readonly enabled: boolean;
  readonly status: "running" | "converged" | "not-converged";
  readonly passesRun: number;
  readonly maxPasses: number;
  readonly stablePassesRequired: number;
  readonly stablePassesObserved: number;
  readonly reason: string;
  readonly passes: readonly object[];
}

export interface ScanWarning {
  readonly url: string;
  readonly code: string;
  readonly detail?: string;
}

export interface ScanDocument {
  /** False only when the scan stopped at a sign-in wall. */
  readonly ok: boolean;
  readonly schemaVersion: 1;
  /**
   * Stays the same whatever the `learningMode`, so it cannot tell a test-lab scan from a read-only
   * one.
   */
  readonly mode: "read-only-scan";
  readonly status: "running" | "auth_blocked" | "complete";
  readonly checkpoint: boolean;
  readonly learningMode: LearningMode;
  readonly testEnvironment: string;
  readonly allowMutatingLearning: boolean;
  readonly interactiveReadonly: boolean;
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
  readonly maxPages: number;
  readonly harPath: string | null;
  readonly frontendSourcePath: string;
  readonly frontendSourceRouteHintCount: number;
  readonly frontendSourceSeedUrlCount: number;
  /**
   * Test `error` to tell the two apart: it is undefined on a page that was read. A failed page
   * guarantees only `url` and `error`, so its lists, such as `formContracts`, need a default.
   */
  readonly pages: readonly (ScanPageRecord | FailedPageRecord)[];
  readonly coverage: ScanCoverage;
  readonly siteMap: {
    /**
     * Picked from `ScanPageRecord`, so a change of type there carries over to the nodes.
     */
    readonly nodes: readonly Pick<ScanPageRecord, "id" | "url" | "title" | "urlPattern" | "fingerprint">[];
    readonly edges: readonly { readonly from: string; readonly to: string; readonly label: string }[];
  };
  readonly actionCandidates: readonly ActionCandidate[];
  readonly businessObjects: readonly BusinessObject[];
  /**
   * `source` tells the two kinds apart: "static-form" or "network-observed".
   */
  readonly apiContracts: readonly (StaticFormApiContract | NetworkContract)[];
  readonly warnings: readonly ScanWarning[];
  /** These three only after a sign-in wall. */
  /** Why nobody could work with what the scan has read: it saw only a sign-in page, or one bare page. */
  readonly nothingLearned?: string;
  /**
   * The same code that a failed page carries as its `error`.
   */
  readonly code?: "AUTH_NOT_RESTORED";
  readonly message?: string;
  readonly relearnRecommended?: true;
  /** Of the merged document of several passes. */
  readonly coverageClosure?: CoverageClosureRecord;
}
