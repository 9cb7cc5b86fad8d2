import type { ApiContract } from "../../../../shared/web-systems/index.ts";
import type { ActionCandidate, BusinessObject, ScanDocument } from "../../model/index.ts";
import { firstOfEach } from "../common/texts.ts";
import { coverageRatio, readablePages } from "../scan/scan-document.ts";

const evidenceKey = (...parts: (string | undefined)[]) => parts.filter(Boolean).join("\0");

const pageKey = ({ url, fingerprint, title }: ScanDocument["pages"][number]) =>
  evidenceKey(url, fingerprint || title);
const actionKey = ({ kind, label, sourceUrl, targetUrl }: ActionCandidate) =>
  evidenceKey(kind, label, sourceUrl || targetUrl);
const apiKey = ({ method, endpoint, id }: ApiContract) => evidenceKey(method, endpoint, id);
const objectKey = ({ id, name, sourceUrl }: BusinessObject) => evidenceKey(id, name, sourceUrl);

/** Equal for two documents with the same evidence, in whatever order and however often they hold it. */
export function scanSignature({ pages, actionCandidates, apiContracts }: ScanDocument): string {
  const keys = new Set([
    ...pages.map((page) => `p:${pageKey(page)}`),
    ...actionCandidates.map((candidate) => `a:${actionKey(candidate)}`),
    ...apiContracts.map((contract) => `api:${apiKey(contract)}`),
  ]);
  return [...keys].sort().join("\n");
}

/** The first document, with the evidence that the second adds. */
export function mergeScans(first: ScanDocument, second: ScanDocument): ScanDocument {
  const pages = firstOfEach([...first.pages, ...second.pages], pageKey);
  const actionCandidates = firstOfEach([...first.actionCandidates, ...second.actionCandidates], actionKey);
  const businessObjects = firstOfEach([...first.businessObjects, ...second.businessObjects], objectKey);
  const apiContracts = firstOfEach([...first.apiContracts, ...second.apiContracts], apiKey);
  const warnings = [...first.warnings, ...second.warnings];
  const pageCount = readablePages(pages).length;
  const maxPages = Math.max(first.coverage.maxPages, second.maxPages);
  const coverage = {
    ...first.coverage,
    pageCount,
    errorCount: pages.length - pageCount,
    actionCandidateCount: actionCandidates.length,
    businessObjectCount: businessObjects.length,
    apiContractCount: apiContracts.length,
    warningCount: warnings.length,
    maxPages,
    coverageRatio: coverageRatio(pageCount, maxPages),
  };
  return { ...first, pages, actionCandidates, businessObjects, apiContracts, warnings, coverage };
}
