import { isUrl } from "../addresses/index.ts";
import { decodePercents } from "../values/index.ts";
import words from "./words.json" with { type: "json" };

const WRITE_WORDS = [...words.destructive, ...words.write];
const MUTATING_WORDS = [...WRITE_WORDS, ...words.writeAsWholeWord];
const opensNoForm = (word: string) => !words.opensForm.includes(word);
const NEVER_IN_LINKS = MUTATING_WORDS.filter(opensNoForm);
const NEVER_FIRST_IN_LINKS = words.writeAsFirstWord.filter(opensNoForm);

/** A shorter word begins too many others: "pay" in "payroll", "del" in "delivery". */
const SHORTEST_PREFIX = 6;

/** "orderDel.do" gives order, del and do. */
function tokensOf(name: string): string[] {
  const spaced = name.replace(/([a-z\d])([A-Z])/g, "$1 $2").toLowerCase();
  return spaced.match(/[a-z]+/g) ?? [];
}

/** "已完成" and "待审批" name a state, and order nothing. */
const ordersInOwnScript = (name: string, verb: string) =>
  name
    .split(verb)
    .some((before, at, pieces) => at < pieces.length - 1 && !words.states.includes(before.at(-1) ?? ""));

/** Whether a name orders what one of the verbs says: "deleteAll" and "deleteall" do, "deleted" and "createTime" do not. */
function namesAction(name: string, verbs: readonly string[]): boolean {
  const tokens = tokensOf(name);
  const isField = tokens.length === 2 && words.fieldEndings.includes(tokens[1] ?? "");
  const isVerb = (token: string, verb: string) =>
    token === verb ||
    (verb.length >= SHORTEST_PREFIX &&
      token.startsWith(verb) &&
      ![...words.endings, ...words.fieldEndings].includes(token.slice(verb.length)));
  return verbs.some((verb) =>
    /^[a-z]/.test(verb)
      ? !isField && tokens.some((token) => isVerb(token, verb))
      : ordersInOwnScript(name, verb),
  );
}

/** "Copy" and "Set" order something where they come first. In "Copy paper" and "Data set" they are nouns. */
function opensWithOrder(name: string, verbs: readonly string[]): boolean {
  const tokens = tokensOf(name);
  const isField = tokens.length === 2 && words.fieldEndings.includes(tokens[1] ?? "");
  return !isField && verbs.includes(tokens[0] ?? "");
}

/** Also when it is written as two words. */
function namesSignOut(name: string): boolean {
  const joined = name.replace(/\b(log|sign)[\s_-]?(out|off)/gi, (found) => tokensOf(found).join(""));
  return namesAction(joined, words.signOut) || /log(?:out|off)|signout/i.test(name);
}

/** Those of a route behind "#" too. */
function segmentsOf(url: string): string[] {
  const { pathname, hash } = new URL(url, "http://host");
  return `${pathname}/${hash.replace(/\?.*/, "")}`.split("/").filter(Boolean).map(decodePercents);
}

/** Those of a route behind "#" too. Some systems still part them by ";". */
export function queryPairsOf(url: string): [name: string, value: string][] {
  const { search, hash } = new URL(url, "http://host");
  const pairs = `${search}&${hash.replace(/^[^?]*/, "")}`.split(/[?&;]/).filter(Boolean);
  return pairs.map((pair) => {
    const [name = "", ...value] = pair.replaceAll("+", " ").split("=");
    return [decodePercents(name), decodePercents(value.join("="))];
  });
}

/** Path segments, query values but for a record's id, and query names of one word, as in "?delete=3". */
function namesIn(url: string): string[] {
  const pairs = queryPairsOf(url).map(([name, value]) => [name, namesId(name) ? "" : value] as const);
  const names = pairs.map(([name]) => name).filter((name) => tokensOf(name).length === 1);
  return [...segmentsOf(url), ...names, ...pairs.map(([, value]) => value)];
}

const isAddress = (url: string) => isUrl(url, "http://host");

/** Anywhere in the text. */
export function holdsDestructiveWord(text: string): boolean {
  return words.destructive.some((word) =>
    /^[a-z]/.test(word) ? text.toLowerCase().includes(word) : ordersInOwnScript(text, word),
  );
}

/** For the risk of a control: anywhere in its text, so "Payment history" counts too. */
export function holdsMutatingWord(text: string): boolean {
  return (
    holdsDestructiveWord(text) ||
    words.write.some((word) =>
      /^[a-z]/.test(word) ? text.toLowerCase().includes(word) : ordersInOwnScript(text, word),
    ) ||
    namesAction(text, words.writeAsWholeWord) ||
    opensWithOrder(text, words.writeAsFirstWord)
  );
}

/** The address may be relative. */
export function isSignOutUrl(url: string): boolean {
  return isAddress(url) && namesIn(url).some(namesSignOut);
}

export const isReadMethod = (method: string) => ["GET", "HEAD"].includes(method.toUpperCase());

/** "lines" and "orders", but not "status", "access" or "yes". */
const isPlural = (token: string) => /^[a-z]{3,}[^su]s$/.test(token);

/**
 * Whether a name says that it only reads, as "search", "getOrders" and "查询订单" do. A noun proves nothing: "list/edit"
 * and "price list" may stand for anything. `things` are words that the name may repeat from its surroundings, as
 * "orderList" does in "/order/orderList".
 */
export function saysItReads(name: string, things: readonly string[] = [], verbs = words.readVerbs): boolean {
  const isInOwnScript = verbs.some((verb) => !/^[a-z]/.test(verb) && name.trim().startsWith(verb));
  if (isInOwnScript) return !namesAction(name, MUTATING_WORDS);
  const [operation = ""] = tokensOf(name).join(" ").split(/ by\b/);
  return operation.split(/\b(?:and|or|then)\b/).every((part) => {
    const tokens = part.split(" ").filter(Boolean);
    const isEmpty = (token: string) =>
      words.emptyPrefixes.includes(token) || things.some((thing) => [token, `${token}s`].includes(thing));
    const first = tokens.find((token) => verbs.includes(token) || !isEmpty(token)) ?? "";
    return verbs.includes(first) || (tokens.length > 1 && tokens.at(-1) === "get");
  });
}

/** Of a button or a menu entry. A single noun in the plural is the name of a page. */
export function labelSaysItReads(text: string): boolean {
  const [first = "", ...more] = tokensOf(text);
  return (
    saysItReads(text, [], [...words.readVerbs, ...words.readLabels]) ||
    (more.length === 0 && isPlural(first)) ||
    (words.pageEndings.some((ending) => text.trim().endsWith(ending)) && !namesAction(text, MUTATING_WORDS))
  );
}

/** A number, a UUID, or the place for one. */
const RECORD_ID = /^(?:[\da-f-]*\d[\da-f-]*|\{.+\}|:\w+)$/i;
const isId = (segment: string) => RECORD_ID.test(segment);
/** Of a parameter. */
export const namesId = (name: string) => /^id$|[_-]id$|[a-z]I[dD]$/.test(name);

/** Without an extension, as in "getList.do". */
const nameOf = (segment: string) => segment.replace(/\.\w+$/, "");

function pathOf(url: string): { names: string[]; last: string; endsInId: boolean; namesRecord: boolean } {
  const segments = segmentsOf(url);
  const names = segments.filter((segment) => !isId(segment)).map(nameOf);
  const hasId = queryPairsOf(url).some(([name, value]) => namesId(name) && value !== "");
  const isVersion = (at: number) => /^(?:api|rest|v|version)$/i.test(segments[at - 1] ?? "api");
  return {
    names,
    last: names.at(-1) ?? "",
    endsInId: isId(segments.at(-1) ?? ""),
    namesRecord: hasId || segments.some((segment, at) => isId(segment) && !isVersion(at)),
  };
}

/** The last part of the path that is no record's id says that it reads. */
export function isNamedLikeRead(url: string): boolean {
  const { names, last } = pathOf(url);
  return saysItReads(last, names.slice(0, -1).flatMap(tokensOf));
}

/** The address itself shows a record or a part of it, as "/orders/3", "/orders/3/lines" and "/order/view?id=3" do. */
export function showsRecord(url: string): boolean {
  const { last } = pathOf(url);
  const [only = "", ...more] = tokensOf(last);
  // No verb has a single letter.
  const isNoun =
    more.length === 0 && (only.length === 1 || isPlural(only) || words.recordParts.includes(only));
  return isNoun || saysItReads(last, [], [...words.readVerbs, ...words.readLabels]);
}

export const isActionParameter = (name: string) => words.actionParameters.includes(name.toLowerCase());

/** As "action=take" does. */
export function choosesUnknownAction(url: string): boolean {
  const verbs = [...words.readVerbs, ...words.readLabels];
  return queryPairsOf(url).some(
    ([name, value]) => isActionParameter(name) && value !== "" && !saysItReads(value, [], verbs),
  );
}

/**
 * It names one record, and something that may be done to it, as "/orders/3/refund", "/refund?id=3" and
 * "/display?id=3&action=take" do.
 */
export function actsOnRecord(url: string): boolean {
  const { namesRecord, endsInId } = pathOf(url);
  return namesRecord && (choosesUnknownAction(url) || (!endsInId && !showsRecord(url)));
}

export interface LearningTarget {
  /** Absolute or relative. */
  readonly url?: string | undefined;
  /** What the control says. */
  readonly text?: string | undefined;
  /** A page that is only opened. It may lead to a form that creates or uploads; a click or a request may not. */
  readonly isLink?: boolean;
}

/** False for whatever is known to sign the user out or to change the system. The allow-list is a test of its own. */
export function mayOpenWhileLearning({ url = "", text = "", isLink = false }: LearningTarget): boolean {
  if (!isAddress(url)) return false;
  const [anywhere, first] = isLink
    ? [NEVER_IN_LINKS, NEVER_FIRST_IN_LINKS]
    : [MUTATING_WORDS, words.writeAsFirstWord];
  return ![text, ...namesIn(url)].some(
    (name) => namesSignOut(name) || namesAction(name, anywhere) || opensWithOrder(name, first),
  );
}

const ordersChange = (name: string) =>
  namesSignOut(name) || namesAction(name, NEVER_IN_LINKS) || opensWithOrder(name, NEVER_FIRST_IN_LINKS);

/** As "/order/del?id=3" and "/order/delete/3" do. */
export function endsInAction(url: string): boolean {
  return ordersChange(pathOf(url.replace(/#.*/s, "")).last);
}

/** As "action=delete" does. Any other parameter may hold such a word as a search text. */
export function choosesAction(name: string, value: string): boolean {
  return isActionParameter(name) && ordersChange(value);
}

/** As "action=getOrders" and "method=order.list" do. */
export function choosesRead(name: string, value: string): boolean {
  return isActionParameter(name) && saysItReads(value.split(/[./:#]+/).at(-1) ?? "");
}
