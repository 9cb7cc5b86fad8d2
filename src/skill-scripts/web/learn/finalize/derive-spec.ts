/*
 * Turns a stored scan and stored contracts, both unknown data at first, into the spec of a skill
 * and the gaps that it leaves. The two checks throw on a wrong head, so what follows can rely on
 * types. Records are numbered before anything is derived, since operations, actions and gaps have
 * to see the same addresses. What finds no room among the chosen operations goes on to the gaps.
 */
import { fieldsOf, listOf, recordsOf, textOf, uniqueStrings } from "../../../../shared/values/index.ts";
import {
  type ApiContract,
  normalizeAllowList,
  normalizeDomain,
} from "../../../../shared/web-systems/index.ts";
import type { ScanDocument, WebSystemSpec } from "../../model/index.ts";
import { systemIdFrom } from "../common/slug.ts";
import { compactText } from "../common/texts.ts";
import { isContract } from "../traffic/merge-contracts.ts";
import { chooseOperations } from "./choose-operations.ts";
import { deriveActions } from "./derive-actions.ts";
import { type Gap, notLearned } from "./not-learned.ts";
import { withNumberedRecords } from "./numbered-records.ts";

/** The scanner wrote it, so only its head is checked; a list that it lacks is empty. */
export function checkedScan(stored: unknown): ScanDocument {
  const scan = fieldsOf(stored);
  if (scan.ok !== true || scan.schemaVersion !== 1) throw new Error("Invalid --scan file");
  const baseUrl = textOf(scan.baseUrl).trim();
  if (!/^https?:\/\//i.test(baseUrl)) throw new Error("scan.baseUrl must be http(s)");
  // A scan without this list is held to the domain of its base URL. A list that is there but
  // yields nothing is an error, not a reason to fall back.
  const allowedDomains = normalizeAllowList(
    Array.isArray(scan.allowedDomains) ? uniqueStrings(scan.allowedDomains) : [baseUrl],
  );
  if (allowedDomains.length === 0) throw new Error("scan.allowedDomains is empty");
  // The page is spread last, so its own lists replace the empty ones.
  const pages: object[] = recordsOf(scan.pages).map((page) => ({
    links: [],
    tables: [],
    formContracts: [],
    networkContracts: [],
    ...page,
  }));
  const lists: object = { apiContracts: [], actionCandidates: [], warnings: [], ...scan, pages };
  return { ...(lists as ScanDocument), baseUrl, allowedDomains };
}

export function checkedContracts(stored: unknown): ApiContract[] {
  const { ok, contracts } = fieldsOf(stored);
  if (ok !== true || !Array.isArray(contracts)) throw new Error("Invalid --contracts file");
  // Entries that are no contract are dropped in silence; only a wrong head stops the run.
  return listOf(contracts).filter(isContract);
}

export function deriveSpec(
  given: ScanDocument,
  contracts: readonly ApiContract[],
  wanted: { readonly systemId: string; readonly name: string },
): { spec: WebSystemSpec; gaps: Gap[] } {
  const scan = withNumberedRecords(given);
  const { baseUrl, allowedDomains, pages, coverage } = scan;
  const names = [wanted.name, ...pages.map(({ title = "" }) => title), normalizeDomain(baseUrl)];
  // The first text that is not blank wins: the wanted name, then page titles in scan order, then
  // the domain.
  const name = names.map((text) => compactText(text, 80)).find(Boolean) ?? "Learned Web System";
  const { pageCount = pages.length, apiContractCount = scan.apiContracts.length } = { ...coverage };
  const { chosen, leftOut } = chooseOperations(scan, contracts);
  const spec = {
    id: systemIdFrom([wanted.systemId, name], baseUrl) || "learned-web-system",
    name,
    systemName: name,
    baseUrl,
    allowedDomains,
    summary: `${name} learned from authenticated read-only scan. Coverage: ${pageCount} page(s), ${apiContractCount} API contract(s).`,
    actions: deriveActions(scan, chosen),
  };
  return { spec, gaps: notLearned(scan, contracts, leftOut) };
}
