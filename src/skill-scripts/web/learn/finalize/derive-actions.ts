import { isUrl } from "../../../../shared/addresses/index.ts";
import { fieldsOf, uniqueStrings } from "../../../../shared/values/index.ts";
import {
  type ApiContract,
  isReadMethod,
  RECORD_NAME,
  routeOf,
} from "../../../../shared/web-systems/index.ts";
import {
  type ActionCandidate,
  isReadLikeContract,
  type ScanDocument,
  type ScanPageRecord,
  type SpecAction,
} from "../../model/index.ts";
import { stripQuery, urlPattern } from "../common/addresses.ts";
import { slug } from "../common/slug.ts";
import { compactText, firstOfEach } from "../common/texts.ts";
import { concernsRecord } from "../scan/record-links.ts";
import { readablePages } from "../scan/scan-document.ts";
import { MAX_ACTIONS } from "./choose-operations.ts";

const MAX_CANDIDATES = 20;
const MAX_PAGES = 12;

const READ = { risk: "read", confirmation: "none" } as const;
const SUBMIT = { risk: "submit", confirmation: "explicit" } as const;

const labelOf = (text = "") => compactText(text, 80);
const examples = (label: string, ...verbs: string[]) => verbs.map((verb) => verb + label);
const withoutNumbers = (text = "") =>
  text
    .replace(/[\w-]*\d[\w-]*/g, "")
    .replace(/\s+/g, " ")
    .trim();
const idOf = (prefix: string, value: string) => slug(`${prefix}-${value}`);

function routeLabel(url: string): string {
  if (!isUrl(url)) return compactText(url, 60) || "page";
  const { pathname, hostname } = new URL(url);
  const segments = pathname
    .replace(/%7B(\w+)%7D/gi, "{$1}")
    .split("/")
    .filter(Boolean);
  // "{id} lines" would not say of what.
  const count = segments.at(-2)?.startsWith("{") ? 3 : 2;
  return compactText(segments.slice(-count).join(" ") || hostname, 60);
}

/**
 * What pages call themselves, which tells people more than an address does: by the address of the page, by that of the
 * request which fills it, and by the id of each form on it. What other pages say too names the system. Of a record's page only that counts which it shares
 * with those of other records, since the rest is what the record is called.
 */
function pageNames(scan: ScanDocument): Map<string, string> {
  const pages = readablePages(scan.pages).map(
    ({ url, headings = [], title, formContracts = [], filledBy, tables = [] }) => ({
      columns: tables.flatMap(({ headers }) => headers).join(),
      isOfRecord: concernsRecord(url),
      address: urlPattern(stripQuery(url)),
      filledBy,
      kind: concernsRecord(url) ? routeOf(url) : stripQuery(url),
      forms: formContracts.map(({ apiContract }) => apiContract),
      // The main heading may stand behind those of the menus. A lower one on a record's page names a part of the record.
      texts: [
        ...headings
          .filter(({ level }) => level !== "h3" || !concernsRecord(url))
          .toSorted((one, other) => one.level.localeCompare(other.level))
          .map(({ text }) => text),
        title,
      ]
        // "Change order PO-7" is what each such page says, but for the number.
        .flatMap((text, _, all) =>
          concernsRecord(url) && text === all.at(-1) ? [text, withoutNumbers(text)] : text,
        )
        .map(labelOf)
        .filter(Boolean),
    }),
  );
  const nameOf = ({ kind, texts, isOfRecord, columns }: (typeof pages)[number]) => {
    if (isOfRecord && pages.filter((other) => other.kind === kind).length < 2) return "";
    // Many systems have their first list under two addresses. In others each page has the same title.
    const isSame = (other: (typeof pages)[number]) =>
      other.kind === kind || (columns !== "" && other.columns === columns && `${other.texts}` === `${texts}`);
    return texts.find((text) => pages.every((other) => other.texts.includes(text) === isSame(other)));
  };
  /** The search for everything stands on every page, and is none of them. */
  const isOnOthers = ({ endpoint, method }: ApiContract, { texts }: (typeof pages)[number]) =>
    pages.some(
      (other) =>
        `${other.texts}` !== `${texts}` &&
        other.forms.some((form) => form.endpoint === endpoint && form.method === method),
    );
  return new Map(
    pages.flatMap((page) => {
      const name = nameOf(page);
      // Some systems have one address for all their pages.
      const sharesAddress = pages.some(({ address, kind }) => address === page.address && kind !== page.kind);
      const keys = [
        page.isOfRecord && sharesAddress ? "" : page.address,
        page.filledBy && urlPattern(page.filledBy),
        ...page.forms.flatMap((form) => (isReadLikeContract(form) && isOnOthers(form, page) ? [] : form.id)),
      ];
      return keys.flatMap((key): [string, string][] => (key && name ? [[key, name]] : []));
    }),
  );
}

function actionFromContract(contract: ApiContract, names: ReadonlyMap<string, string>): SpecAction {
  const { id, method, endpoint, summary, operationId, formPage } = contract;
  const route = routeLabel(endpoint);
  const pageName =
    names.get(id) ||
    ((isReadMethod(method) || isReadLikeContract(contract)) && names.get(urlPattern(endpoint)));
  const label = labelOf(summary) || labelOf(operationId) || pageName || route;
  const firstStep = `Use learned API contract ${id || `${method} ${endpoint}`}.`;
  if (isReadLikeContract(contract))
    return {
      id: idOf("query", operationId || route),
      name: `Query ${label}`,
      intentExamples: examples(label, "查询", "查看"),
      ...READ,
      entry: endpoint,
      steps: [firstStep, "Return the response as a concise business result."],
    };
  // Every form is a POST, so only its button tells the user whether it saves or deletes.
  const button = uniqueStrings(fieldsOf(contract).submitButtons).slice(0, 3).join(" / ");
  // The user reads the record's id in the address.
  const thing = formPage ? label.replace(/ ?\{\w+\}/g, "") : label;
  const hasFields = contract.requestFields?.some(
    ({ type, fromPage, choosesRecord }) => type !== RECORD_NAME && !fromPage && !choosesRecord,
  );
  const isBareButton = formPage && !hasFields;
  const verb = formPage ? "Change" : `Run ${method.toUpperCase()}`;
  return {
    id: idOf("submit", operationId || `${method}-${route}`),
    // The user reads it in the question before it is sent, so the system's own words come first.
    name:
      button && (isBareButton || !formPage)
        ? `${labelOf(button)} (${thing})`
        : `${verb} ${thing}${button && ` (${labelOf(button)})`}`,
    intentExamples: isBareButton
      ? [labelOf(button)]
      : examples(thing, ...(formPage ? ["修改", "更新"] : ["提交", "处理"])),
    ...SUBMIT,
    entry: endpoint,
    steps: [
      firstStep,
      formPage
        ? "Give only the fields that change: the others keep the record's values."
        : "Validate fields and show final values before execution.",
    ],
  };
}

/** A link's entry is where it leads: the page that it stands on would be another request. */
function actionFromCandidate({ label: text, riskHint, sourceUrl, targetUrl }: ActionCandidate): SpecAction {
  const label = labelOf(text);
  const entry = targetUrl || sourceUrl || "";
  const start = sourceUrl ? `Start from ${sourceUrl}.` : "Start from the learned page map.";
  if (riskHint === "read")
    return {
      id: idOf("open", label),
      name: `Open ${label}`,
      intentExamples: examples(label, "查看", "打开"),
      ...READ,
      entry,
      steps: [start, "Open/read the learned page or control and return visible results."],
    };
  return {
    id: idOf("submit", label),
    name: `Handle ${label}`,
    intentExamples: examples(label, "处理", "提交"),
    ...SUBMIT,
    entry,
    steps: [start, "Stop for explicit confirmation before submit."],
  };
}

function actionFromPage({ title, url }: ScanPageRecord): SpecAction {
  const label = labelOf(title) || routeLabel(url);
  return {
    id: idOf("view", label),
    name: `View ${label}`,
    intentExamples: examples(label, "查看", "打开"),
    ...READ,
    entry: url,
    steps: ["Open the learned page.", "Extract the visible headings, tables, forms, and key fields."],
  };
}

const overviewAction = (baseUrl: string): SpecAction => ({
  id: "view-overview",
  name: "View system overview",
  intentExamples: ["查看系统概览", "学习这个系统有什么页面"],
  ...READ,
  entry: baseUrl,
  steps: ["Open the base URL.", "Summarize visible navigation, pages, and safe read-only actions."],
});

const takesNothing = ({ method, requestFields = [] }: ApiContract) =>
  isReadMethod(method) && requestFields.length === 0;

function withUniqueIds(actions: readonly SpecAction[]): SpecAction[] {
  const used = new Set<string>();
  return actions.map((action) => {
    let { id } = action;
    for (let count = 2; used.has(id); count++) id = `${action.id}-${count}`;
    used.add(id);
    return { ...action, id };
  });
}

export function deriveActions(scan: ScanDocument, operations: readonly ApiContract[]): SpecAction[] {
  // The same menu stands on every page.
  const candidates = firstOfEach(scan.actionCandidates, ({ kind, label }) => `${kind} ${label}`);
  const names = pageNames(scan);
  const pageAt = (address: string) => names.get(urlPattern(address)) ?? "";
  // What a page shows when it is opened, its search shows too. Two tools of one name would only be a riddle.
  const searched = operations
    .filter((contract) => isReadLikeContract(contract) && !takesNothing(contract))
    .map(({ endpoint }) => pageAt(endpoint));
  const isOnlyOpened = (address: string) => pageAt(address) !== "" && searched.includes(pageAt(address));
  const actions = [
    ...operations
      .filter((contract) => !takesNothing(contract) || !isOnlyOpened(contract.endpoint))
      .map((contract) => actionFromContract(contract, names)),
    ...candidates
      .slice(0, MAX_CANDIDATES)
      // A record is no action of the system, nor is one behind "#".
      .filter(({ label, targetUrl = "" }) => labelOf(label) && !concernsRecord(targetUrl.replace(/#!?/, "")))
      .map(actionFromCandidate),
    ...readablePages(scan.pages)
      .filter(({ url }) => !concernsRecord(url) && !isOnlyOpened(url))
      .slice(0, MAX_PAGES)
      .map(actionFromPage),
  ];
  return actions.length > 0 ? withUniqueIds(actions.slice(0, MAX_ACTIONS)) : [overviewAction(scan.baseUrl)];
}
