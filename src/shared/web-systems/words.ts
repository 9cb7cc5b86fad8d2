import { decodePercents } from "../values/index.ts";
import words from "./words.json" with { type: "json" };

const WRITE_WORDS = [...words.destructive, ...words.write];
const MUTATING_WORDS = [...WRITE_WORDS, ...words.writeAsWholeWord];
const NEVER_IN_LINKS = MUTATING_WORDS.filter((word) => !words.opensForm.includes(word));

/** A shorter word begins too many others: "pay" in "payroll", "del" in "delivery". */
const SHORTEST_PREFIX = 6;

/** "orderDel.do" gives order, del and do. */
function tokensOf(name: string): string[] {
  const spaced = name.replace(/([a-z\d])([A-Z])/g, "$1 $2").toLowerCase();
  return spaced.match(/[a-z]+/g) ?? [];
}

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
    /^[a-z]/.test(verb) ? !isField && tokens.some((token) => isVerb(token, verb)) : name.includes(verb),
  );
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

/** Path segments, query values, and query names of one word, as in "?delete=3". */
function namesIn(url: string): string[] {
  const { search, hash } = new URL(url, "http://host");
  const pairs = `${search}&${hash.replace(/^[^?]*/, "")}`.split(/[?&]/).map((pair) => pair.split("="));
  const names = pairs.map(([name = ""]) => name).filter((name) => tokensOf(name).length === 1);
  return [...segmentsOf(url), ...[...names, ...pairs.flatMap((pair) => pair.slice(1))].map(decodePercents)];
}

const isAddress = (url: string) => URL.canParse(url, "http://host");

const holdsAny = (text: string, list: readonly string[]) =>
  list.some((word) => text.toLowerCase().includes(word));

/** Anywhere in the text. */
export function holdsDestructiveWord(text: string): boolean {
  return holdsAny(text, words.destructive);
}

/** For the risk of a control: anywhere in its text, so "Payment history" counts too. */
export function holdsMutatingWord(text: string): boolean {
  return holdsAny(text, WRITE_WORDS) || namesAction(text, words.writeAsWholeWord);
}

/** The address may be relative. */
export function isSignOutUrl(url: string): boolean {
  return isAddress(url) && namesIn(url).some(namesSignOut);
}

export interface LearningTarget {
  /** Absolute or relative. */
  readonly url?: string | undefined;
  /** What the control says. */
  readonly text?: string | undefined;
  /** A page that is only opened. It may lead to a form that creates or uploads; a click or a request may not. */
  readonly isLink?: boolean;
}

/** False for whatever might sign the user out or change the system. The allow-list is a test of its own. */
export function mayOpenWhileLearning({ url = "", text = "", isLink = false }: LearningTarget): boolean {
  if (!isAddress(url)) return false;
  const verbs = isLink ? NEVER_IN_LINKS : MUTATING_WORDS;
  return ![text, ...namesIn(url)].some((name) => namesSignOut(name) || namesAction(name, verbs));
}

export const isReadMethod = (method: string) => ["GET", "HEAD"].includes(method.toUpperCase());

/** Many systems send a filtered list by POST, and a few by PUT. The address may be relative. */
export function isReadLikeRequest(method: string, url: string): boolean {
  const upperMethod = method.toUpperCase();
  if (isReadMethod(method)) return true;
  if (!["POST", "PUT"].includes(upperMethod) || !isAddress(url)) return false;
  const segments = segmentsOf(url);
  const last = segments.at(-1) ?? "";
  const isReadWord = (segment: string) => words.readSegments.includes(segment.toLowerCase());
  if (isReadWord(last)) return true;
  return upperMethod === "POST" && segments.some(isReadWord) && !namesAction(last, MUTATING_WORDS);
}

/** Its name begins like that of a read, as "getOrders" and "listByUser" do. */
export function isNamedLikeRead(url: string): boolean {
  const [verb = ""] = tokensOf(segmentsOf(url).at(-1) ?? "");
  return [...words.readVerbs, ...words.readSegments].includes(verb);
}

/** A number, a UUID, or the place for one. */
const RECORD_ID = /^(?:[\da-f-]*\d[\da-f-]*|\{.+\}|:\w+)$/i;

const ordersChange = (name: string) => namesSignOut(name) || namesAction(name, NEVER_IN_LINKS);

/** As "/order/del?id=3" and "/order/delete/3" do. */
export function endsInAction(url: string): boolean {
  const segments = segmentsOf(url.replace(/#.*/s, ""));
  return ordersChange(segments.findLast((segment) => !RECORD_ID.test(segment)) ?? "");
}

/** As "action=delete" does. Any other parameter may hold such a word as a search text. */
export function choosesAction(name: string, value: string): boolean {
  return words.actionParameters.includes(name.toLowerCase()) && ordersChange(value);
}
