import {
  holdsDestructiveWord,
  isSignOutUrl,
  isUrlAllowed,
  labelSaysItReads,
  type ShownCall,
  shownCallOf,
} from "../../../../shared/web-systems/index.ts";
import type { PageSnapshot } from "../../in-page/page-snapshot.ts";
import type {
  FieldRecord,
  FormRecord,
  InteractionCandidate,
  NetworkContract,
  ScanPageRecord,
} from "../../model/index.ts";
import { normalizeUrl, resolveReference, urlPattern } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { withoutSecrets, withoutTokens } from "../common/secrets.ts";
import { compactText, firstOfEach, recordId, stableHash } from "../common/texts.ts";
import { fieldRecords, formContract, formRecord } from "./form-records.ts";
import { buttonRisk, collectActionCandidates, inferBusinessObjects, riskHint } from "./page-meaning.ts";
import { concernsRecord, linkJudge } from "./record-links.ts";
import type { LearningPolicy } from "./scan-config.ts";
import { SAFE_INTERACTION_WORD } from "./vocabulary.ts";

const MAX_LISTED = 80;

/** What the browser showed at one moment. */
export interface SeenPage {
  readonly url: string;
  readonly snapshot: PageSnapshot;
  readonly accessibilityTree: string;
  readonly networkContracts: readonly NetworkContract[];
  /** The document as the system sent it, before its scripts ran. */
  readonly html?: string;
  readonly filledBy?: string | undefined;
  readonly shownCalls?: readonly ShownCall[];
}

/** The record, and beside it what only the crawl needs. */
export interface ReadPage {
  readonly record: ScanPageRecord;
  /** As the page has them, so they may hold a key of the user. */
  readonly followUpUrls: readonly string[];
  readonly safeClicks: readonly InteractionCandidate[];
  readonly showsPasswordField: boolean;
}

type Control = PageSnapshot["controls"][number];

/** A page may show the user's own API key. */
const shownText = (text: string, maxLength?: number) => compactText(withoutTokens(text), maxLength);
const hasText = ({ text }: { text: string }) => text !== "";

/** The library's outline gives each link's address and what each field holds. */
function outlineOf(tree: string): string {
  const withoutValues = tree
    .replace(/^\s*- \/url:.*\n?/gm, "")
    .replace(
      /^(\s*- '?(?:textbox|searchbox|spinbutton|combobox)(?: "(?:[^"\\]|\\.)*")?(?: \[[^\]]*\])*'?): .+$/gm,
      "$1",
    );
  return withoutTokens(withoutValues).slice(0, 8000);
}

function interactionReason({ role, tag, ariaExpanded, text, route, isInNavigation }: Control): string {
  if (["tab", "menuitem", "treeitem"].includes(role.toLowerCase())) return role.toLowerCase();
  if (tag === "summary") return "summary";
  if (ariaExpanded === "false") return "collapsed";
  if (isInNavigation && !route && text) return "navigation";
  return SAFE_INTERACTION_WORD.test(text) ? "safe-text" : "";
}

function interactionCandidate(control: Control, url: string): InteractionCandidate {
  const { scanId, text, tag, role, type, insideForm } = control;
  return {
    scanId,
    text: shownText(text),
    tag,
    role: compactText(role),
    type: compactText(type),
    ariaExpanded: compactText(control.ariaExpanded, 16),
    ariaControls: compactText(control.ariaControls, 80),
    url: withoutSecrets(url),
    insideForm,
    riskHint: riskHint(text),
    reason: interactionReason(control),
  };
}

/** By its kind or its words. */
function saysItOpensPart({ tag, role, ariaExpanded, text }: Control): boolean {
  const isOpener = tag === "summary" || ["tab", "treeitem"].includes(role) || ariaExpanded === "false";
  return isOpener || labelSaysItReads(text);
}

/** Also by its place. Any other control may order something. */
const opensPart = (control: Control) =>
  saysItOpensPart(control) || (control.isInNavigation && !control.isOnRecord);

/** A link or a menu entry that only somebody who understands its words can judge. */
export interface Doubt {
  /** Empty for a control without an address. */
  readonly url: string;
  readonly texts: readonly string[];
  /** Whether learning uses it when nobody has judged it. */
  readonly opens: boolean;
}

/** The verdict on a doubt, else undefined. */
export type Verdicts = (doubt: Pick<Doubt, "url" | "texts">) => boolean | undefined;

/** The page's links, menus, frames and controls, and which of them learning may use. */
function waysOnward(
  { url: pageUrl, snapshot }: SeenPage,
  { baseUrl, allowedDomains }: Scope,
  verdictOn: Verdicts,
) {
  const doubts: Doubt[] = [];
  const settled = (doubt: Doubt) => {
    doubts.push(doubt);
    return verdictOn(doubt) ?? doubt.opens;
  };
  // What only such a page shows belongs to its record. The menus are known from the pages before it.
  const isRecordPage = concernsRecord(pageUrl) && !concernsRecord(baseUrl);
  const resolved = <Item extends { route: string }>(items: readonly Item[]) =>
    items.map((item) => ({
      ...item,
      url: resolveReference(item.route.startsWith("#") ? pageUrl : snapshot.baseUri, item.route, baseUrl),
    }));
  const isInside = ({ url }: { url: string }) => isUrlAllowed(url, allowedDomains) && !isSignOutUrl(url);
  const links = resolved(snapshot.links).filter(isInside);
  const navItems = resolved(snapshot.navItems);
  const frames = resolved(
    snapshot.frames.map(({ title, src }) => ({
      text: title,
      route: src,
      sendsWrite: false,
      isOnRecord: false,
    })),
  );

  // A link that a script turns into another request says nothing about a GET to its address.
  const ways = [...links, ...navItems, ...frames].filter((way) => isInside(way) && !way.sendsWrite);
  const guess = linkJudge(ways, baseUrl);
  const mayFollow = (url: string) => {
    const sameWays = ways.filter((way) => way.url === url);
    const guesses = sameWays.map((way) => guess({ ...way, isOnRecord: way.isOnRecord || isRecordPage }));
    // One link that says "Delete" is enough, whatever another link to the same address says.
    if (guesses.some(({ opens, isSure }) => isSure && !opens)) return false;
    const texts = [...new Set(sameWays.map(({ text }) => shownText(text)).filter(Boolean))];
    return (
      guesses.some(({ isSure }) => isSure) ||
      settled({ url: withoutSecrets(url), texts, opens: guesses.every(({ opens }) => opens) })
    );
  };
  const addresses = new Set([...links, ...ways].map(({ url }) => url));
  const refused = new Set(
    [...addresses].filter((url) => !ways.some((way) => way.url === url) || !mayFollow(url)),
  );
  // The records of a list say more than the menus, of which some systems have more than a scan has pages.
  const recordsFirst = [...ways.filter(({ isOnRecord }) => isOnRecord), ...ways];
  const followUpUrls = [...new Set(recordsFirst.map(({ url }) => url))].filter((url) => !refused.has(url));

  const controls = resolved(snapshot.controls)
    .map((control) => ({ control, candidate: interactionCandidate(control, control.url) }))
    .filter(({ candidate }) => candidate.reason && !candidate.insideForm && candidate.riskHint === "read");
  const isSafeClick = (control: Control & { url: string }) => {
    const { url, text, tag, isClickable, sendsWrite } = control;
    if (!isClickable || sendsWrite || !opensPart(control)) return false;
    if (!url || url === normalizeUrl(pageUrl, baseUrl) || url === pageUrl.replace(/#.*/s, "")) {
      if (!mayOpen(baseUrl, { url: "", text })) return false;
      return saysItOpensPart(control) || settled({ url: "", texts: [shownText(text)], opens: !isRecordPage });
    }
    // Where a link leads is opened from the queue, in its turn.
    return tag !== "a" && isInside({ url }) && mayOpen(baseUrl, { url, text });
  };
  const stored = ({ text, url }: { text: string; url: string }) => ({
    text: shownText(text),
    url: withoutSecrets(url),
  });
  const storedLinks = links.map((link) => ({
    ...stored(link),
    ...(link.isOnRecord && { inRow: true as const }),
  }));
  return {
    links: firstOfEach(storedLinks, ({ url }) => url).slice(0, MAX_LISTED),
    navItems: navItems.map(stored).filter(hasText).slice(0, MAX_LISTED),
    iframes: frames.map(stored).map(({ text, url }) => ({ title: text, src: url })),
    interactionCandidates: controls.map(({ candidate }) => candidate).slice(0, MAX_LISTED),
    followUpUrls,
    refusedUrls: new Set([...refused].map(withoutSecrets)),
    doubts,
    safeClicks: controls.filter(({ control }) => isSafeClick(control)).map(({ candidate }) => candidate),
  };
}

function formsOf({ url, snapshot, html, filledBy }: SeenPage, { allowedDomains }: Scope): FormRecord[] {
  const page = { url, baseUri: snapshot.baseUri, html, forms: snapshot.forms, filledBy };
  return snapshot.forms.map((form) => formRecord(form, page, allowedDomains));
}

/** Many lists are searched by a form that is posted, as one that stores is. */
const doubtOfForm = ({ submitButtons, fields }: FormRecord, { title }: PageSnapshot) => ({
  url: "",
  texts: [
    `FORM ${submitButtons.join(" / ")} (${fields.flatMap(labelOfShown).join(", ")}) on ${shownText(title)}`,
  ],
});
const labelOfShown = ({ type, label }: FieldRecord) => (type === "hidden" ? [] : label);

/** No word of a model makes a search of a form with a button that deletes. */
const mayOnlySearch = ({ action, method, submitButtons }: FormRecord) =>
  action !== "" && method === "post" && submitButtons.length > 0 && !submitButtons.some(holdsDestructiveWord);

/** What the browser sends of it: each button may add a pair of its own. */
function callOfForm({ action, method, fields, pressed }: FormRecord): ShownCall {
  const names = [...fields.map(({ name }) => name), ...pressed.map(({ value }) => value.replace(/=.*/s, ""))];
  const body = new URLSearchParams(names.filter(Boolean).map((name): [string, string] => [name, ""]));
  return shownCallOf({ url: action, method, body: body.toString() });
}

function contentOf(seen: SeenPage, config: Scope & LearningPolicy, searches: (form: FormRecord) => boolean) {
  const { url, snapshot } = seen;
  const forms = formsOf(seen, config);
  return {
    buttons: snapshot.buttons
      .map(({ text, type }) => ({
        text: shownText(text),
        type: compactText(type),
        riskHint: buttonRisk(text),
      }))
      .filter(hasText)
      .slice(0, MAX_LISTED),
    inputs: fieldRecords(snapshot.inputs).slice(0, 120),
    forms,
    formContracts: forms.map((form) => {
      const contract = formContract({ url: withoutSecrets(url), forms }, form, config);
      const apiContract = { ...contract.apiContract, ...(searches(form) && { seenToRead: true as const }) };
      return { ...contract, apiContract };
    }),
    tables: snapshot.tables.map(({ caption, headers, rowCount }) => ({
      caption: shownText(caption),
      headers: headers.map((header) => shownText(header)),
      rowCount,
    })),
  };
}

/** What is to be judged before the page is read. */
export const doubtsOf = (seen: SeenPage, scope: Scope): Pick<Doubt, "url" | "texts">[] => [
  ...waysOnward(seen, scope, () => undefined).doubts,
  ...formsOf(seen, scope)
    .filter(mayOnlySearch)
    .map((form) => doubtOfForm(form, seen.snapshot)),
];

export function extractPage(
  seen: SeenPage,
  config: Scope & LearningPolicy,
  verdictOn: Verdicts = () => undefined,
): ReadPage {
  const { snapshot, networkContracts } = seen;
  const url = withoutSecrets(seen.url);
  const { links, navItems, iframes, interactionCandidates, followUpUrls, refusedUrls, safeClicks } =
    waysOnward(seen, config, verdictOn);
  const searches = (form: FormRecord) =>
    mayOnlySearch(form) && verdictOn(doubtOfForm(form, snapshot)) === true;
  const lists = { links, ...contentOf(seen, config, searches), iframes, interactionCandidates };
  const shownCalls = [...(seen.shownCalls ?? []), ...lists.forms.filter(searches).map(callOfForm)];
  const page = {
    id: recordId(url, snapshot.title, snapshot.headings),
    url,
    urlPattern: urlPattern(url),
    title: shownText(snapshot.title),
    language: compactText(snapshot.language, 32),
    textSample: shownText(snapshot.bodyText, 1200),
    headings: snapshot.headings.map(({ level, text }) => ({ level, text: shownText(text) })).filter(hasText),
    landmarks: snapshot.landmarks
      .map(({ role, text }) => ({ role, text: shownText(text, 240) }))
      .filter(hasText),
    navItems,
    ...lists,
  };
  const counted = { ...lists, apiContracts: lists.formContracts, networkContracts };
  const record: ScanPageRecord = {
    ...page,
    metrics: Object.fromEntries(Object.entries(counted).map(([name, list]) => [name, list.length])),
    accessibilityTree: outlineOf(seen.accessibilityTree),
    actionCandidates: collectActionCandidates(page, refusedUrls),
    businessObjects: inferBusinessObjects(page),
    fingerprint: stableHash({
      urlPattern: page.urlPattern,
      title: page.title,
      headings: page.headings.slice(0, 8),
      navItems: navItems.slice(0, 40),
      buttons: page.buttons.slice(0, 30).map(({ text }) => text),
      inputs: page.inputs.slice(0, 40).map(({ label, name }) => label || name),
      tables: page.tables.slice(0, 10),
    }),
    networkContracts,
    ...(seen.filledBy !== undefined && { filledBy: seen.filledBy }),
    ...(shownCalls.length > 0 && { shownCalls }),
  };
  return { record, followUpUrls, safeClicks, showsPasswordField: snapshot.showsPasswordField };
}
