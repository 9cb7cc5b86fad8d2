/*
 * Gathers what the skill cannot do into groups for the user, each with a count and some examples.
 * Contracts, pages, link candidates and warnings are sifted separately, and one item may stand in
 * several groups. Groups keep their fixed order, and empty ones drop out.
 */
import { isUrl } from "../../../../shared/addresses/index.ts";
import { type ApiContract, routeOf } from "../../../../shared/web-systems/index.ts";
import type { ScanDocument } from "../../model/index.ts";
import { urlPattern } from "../common/addresses.ts";
import { DOWNLOAD_URL } from "../scan/vocabulary.ts";

const MAX_EXAMPLES = 8;

export interface Gap {
  readonly what: string;
  readonly count: number;
  readonly examples: readonly string[];
}

const named = (contracts: readonly ApiContract[]) =>
  contracts.map(({ method, endpoint }) => `${method} ${endpoint}`);

/**
 * One other answer is enough to clear an operation: 401 and 403 count as denied, 200 and 403 do
 * not. The length is checked because every() is true of an empty list, which would make an
 * operation without answers a denied one.
 */
const wasDenied = ({ access, observedStatuses = [] }: ApiContract) =>
  access ||
  (observedStatuses.length > 0 && observedStatuses.every((status) => status === 401 || status === 403));

/** What the agent has to tell the user, so that a partial skill is not taken for the whole system. */
export function notLearned(
  scan: ScanDocument,
  contracts: readonly ApiContract[],
  leftOut: readonly ApiContract[],
): Gap[] {
  // Pages that failed are in here too, so they are reported as unreadable and not again as links
  // that were not opened.
  const opened = new Set(scan.pages.map(({ url }) => urlPattern(url)));
  const links = scan.pages.flatMap(({ links = [] }) => links).filter(({ url }) => !DOWNLOAD_URL.test(url));
  const unopened = links.map(({ url }) => urlPattern(url)).filter((pattern) => !opened.has(pattern));
  const visited = new Set(scan.pages.map(({ url }) => routeOf(url)));
  // Such a link often leads to an address that other links have opened, and only its parameters say what it orders.
  const refused = scan.actionCandidates.filter(
    ({ kind, riskHint, targetUrl = "" }) =>
      kind === "link" &&
      riskHint === "mutating" &&
      isUrl(targetUrl) &&
      !visited.has(routeOf(targetUrl)) &&
      opened.has(urlPattern(targetUrl)),
  );
  // Only an explicit false counts; a contract that says nothing about it is not listed. An item
  // reads "Save / Delete (Home)", with the address in place of a missing title.
  const scripted = scan.pages.flatMap(({ formContracts = [], title = "", url, filledBy }) =>
    formContracts.flatMap(({ apiContract: { verified }, submitButtons }) =>
      verified === false && !filledBy ? `${submitButtons.join(" / ")} (${title || url})` : [],
    ),
  );
  // The mark may come from withNumberedRecords, so the scan has to pass through that first.
  const recordForms = scan.pages
    .flatMap(({ formContracts = [] }) => formContracts)
    .flatMap(({ apiContract }) => (apiContract.oneRecord ? apiContract : []));
  const gaps: [what: string, items: string[]][] = [
    ["Operations that were learned, but for which the skill has no room", named(leftOut)],
    [
      "Operations that scripts name, but that were not tried",
      named(contracts.filter(({ source }) => source === "frontend-hint")),
    ],
    ["Operations that the system denied to this user", named(contracts.filter(wasDenied))],
    ["Forms that act on one record, such as those that edit or delete it", named(recordForms)],
    [
      "GraphQL operations, which no tool runs",
      contracts.flatMap((one) => (one.graphqlOperation ? (one.operationId ?? []) : [])),
    ],
    ["Pages that could not be read", scan.pages.filter(({ error }) => error).map(({ url }) => url)],
    [
      "Links that were not opened, for safety or for the page limit",
      [...unopened, ...refused.map(({ label, targetUrl = "" }) => `${label}: ${urlPattern(targetUrl)}`)],
    ],
    ["Forms that the page's scripts send, which no tool can send", scripted],
    [
      "Requests that were held back while learning",
      scan.warnings.flatMap(({ code, detail = "" }) => (code === "REQUEST_BLOCKED" ? detail : [])),
    ],
  ];
  // Repeats go before counting and the cut comes after it: 30 different items give a count of 30
  // with 8 examples.
  return gaps
    .map(([what, items]) => ({ what, items: [...new Set(items)] }))
    .filter(({ items }) => items.length > 0)
    .map(({ what, items }) => ({ what, count: items.length, examples: items.slice(0, MAX_EXAMPLES) }));
}
