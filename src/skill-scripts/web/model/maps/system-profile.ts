/*
 * Summarises what is known of a system: its identity, the kinds and number of its actions, how
 * much the scan and the source map covered, and the names of the related files. The two coverage
 * helpers prefer the totals recorded in their input and otherwise count its lists. They run only
 * when their input exists, and the names of the two archive files are empty strings without it.
 */
import { isHighRisk } from "./action-texts.ts";
import type { Evidence, LearnedScan, LearnedSourceMap } from "./evidence.ts";

/**
 * A recorded total of 0 is kept, since `??` falls back only on null or undefined: with `pageCount`
 * 0 and three pages the result is 0, without `pageCount` it is 3.
 */
function learningCoverage(scan: LearnedScan) {
  const { mode, learningMode, testEnvironment, allowMutatingLearning, coverage, pages } = scan;
  // Form contracts and interactive pages are counted from `pages` in every case, even where the
  // coverage has its own number.
  return {
    ...{ mode, learningMode, testEnvironment, allowMutatingLearning },
    pageCount: coverage.pageCount ?? pages.length,
    errorCount: coverage.errorCount ?? 0,
    warningCount: coverage.warningCount ?? scan.warnings.length,
    actionCandidateCount: coverage.actionCandidateCount ?? scan.actionCandidates.length,
    businessObjectCount: coverage.businessObjectCount ?? scan.businessObjects.length,
    formContractCount: pages.flatMap(({ formContracts = [] }) => formContracts).length,
    apiContractCount: coverage.apiContractCount ?? scan.apiContracts.length,
    interactivePageCount: pages.filter(({ source }) => source === "interactive-readonly").length,
    fingerprint: coverage.fingerprint ?? "",
    limitations: coverage.limitations ?? [],
  };
}

/**
 * Unlike the scan's warnings, which are only counted, these are passed on in full.
 */
function frontendSourceCoverage({ coverage, assets, routeHints, apiHints, warnings }: LearnedSourceMap) {
  return {
    assetCount: coverage.assetCount ?? assets.length,
    routeHintCount: coverage.routeHintCount ?? routeHints.length,
    apiHintCount: coverage.apiHintCount ?? apiHints.length,
    truncatedAssetCount: coverage.truncatedAssetCount ?? assets.filter(({ truncated }) => truncated).length,
    warnings,
  };
}

/** `system-profile.json`. */
export function buildSystemProfile({ spec, scan, sourceMap, at }: Evidence) {
  const { id, systemName, name: displayName, summary, baseUrl, allowedDomains, actions } = spec;
  // `supportedCapabilities` holds each risk once, in the order of first appearance: read, submit,
  // read gives read, submit.
  return {
    schemaVersion: 1,
    ...{ id, systemName, displayName, summary, baseUrl, allowedDomains },
    learningState: "draft",
    generatedAt: at,
    credentialPolicy: {
      login: "interactive-browser-session",
      chatSecrets: false,
      storedSecrets: false,
      notes:
        "Users sign in through an interactive browser/profile. Passwords, cookies, tokens, and one-time codes must never be written to chat, logs, prompts, or generated files.",
    },
    supportedCapabilities: [...new Set(actions.map(({ risk }) => risk))],
    actionCount: actions.length,
    highRiskActionCount: actions.filter(isHighRisk).length,
    learningCoverage: scan && learningCoverage(scan),
    frontendSourceCoverage: sourceMap && frontendSourceCoverage(sourceMap),
    files: {
      capabilityMap: "capability-map.json",
      apiMap: "api-map.json",
      health: "health.json",
      pageMap: "page-map.json",
      domainModel: "domain-model.json",
      actionPlaybook: "web-system-playbook.json",
      riskPolicy: "risk-policy.json",
      examples: "examples.jsonl",
      changeLog: "change-log.json",
      scanArchive: scan ? "web-system-scan.json" : "",
      frontendSourceMap: sourceMap ? "frontend-source-map.json" : "",
    },
  };
}
