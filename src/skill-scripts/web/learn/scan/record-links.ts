import { isUrl } from "../../../../shared/addresses/index.ts";
import { decodePercents } from "../../../../shared/values/index.ts";
import {
  choosesUnknownAction,
  holdsDestructiveWord,
  isRecordNumber,
  labelSaysItReads,
  namesId,
  queryPairsOf,
  showsRecord,
} from "../../../../shared/web-systems/index.ts";
import { isRecordId, namesRecord } from "../common/addresses.ts";
import { mayOpen } from "../common/scope.ts";
import { PAGING_NAME } from "./vocabulary.ts";

interface Way {
  readonly url: string;
  readonly text: string;
  /** It stands in a row of a list, in a dialog, or on the page of a record. */
  readonly isOnRecord: boolean;
}

export interface Guess {
  /** Whether learning follows the link when nobody has read its words. */
  readonly opens: boolean;
  /** False where only somebody who understands the words can tell. */
  readonly isSure: boolean;
}

/** The route behind "#" is the path of a single-page application. */
function partsOf(address: string) {
  const { origin, pathname, hash } = new URL(address);
  const route = /^#!?(\/[^?]*)/.exec(hash)?.[1];
  const folder = origin + (route ? pathname : "");
  return { folder, segments: (route ?? pathname).split("/"), query: queryPairsOf(address) };
}

/** Some parameter holds a record's number, whatever the parameter is called, unless it turns the pages of a list. */
const holdsNumber = (address: string) =>
  queryPairsOf(address).some(([name, value]) => isRecordNumber(value) && !PAGING_NAME.test(name));

/** The address of one record, or of something that belongs to it or is done to it. */
export const concernsRecord = (address: string) =>
  isUrl(address) && (namesRecord(address) || holdsNumber(address));

/** The same for the links of one column: without the ids, or without the last segment where there is none. */
function shapeOf(address: string): string {
  const { folder, segments, query } = partsOf(address);
  const hasId = segments.some(isRecordId);
  const isVarying = (segment: string, place: number) =>
    isRecordId(segment) || (!hasId && query.length === 0 && place === segments.length - 1);
  const names = segments.map((segment, place) => (isVarying(segment, place) ? "*" : segment));
  return `${folder}${names.join("/")}?${query.map(([name]) => name)}`;
}

const idCount = (address: string) => {
  const { segments, query } = partsOf(address);
  return [...segments, ...query.map(([, value]) => value)].filter(isRecordId).length;
};

/** Whether nothing but the record is named: "&status=open" beside an id may set it. */
function namesOnlyRecord(address: string): boolean {
  const { query } = partsOf(address);
  return query.every(([name, value]) => namesId(name) || (query.length === 1 && isRecordNumber(value)));
}

/** As "/projects/alpha" with the text "Alpha" is. In "/orders/A1/refund" the parent is no list. */
function isNamedInList(address: string, text: string): boolean {
  const [, list = "", last = ""] = /\/([^/?#\d]+)\/([^/?#]+)$/.exec(address) ?? [];
  const lettersOf = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");
  return last !== "" && lettersOf(decodePercents(last)) === lettersOf(text) && showsRecord(`/${list}`);
}

/** "Refund order 17" says the same as "Refund order 18". */
const withoutNumbers = (text: string) => text.replace(/\s*\S*\d\S*(?=\s|$)/g, "").trim() || text.trim();

/** The names by which the links of one shape call what they lead to. A name that two addresses share says nothing. */
function namesByShape(ways: readonly Way[]): Map<string, number> {
  const shapes = new Map<string, Map<string, string>>();
  for (const { url, text } of ways) {
    const urls = shapes.get(shapeOf(url)) ?? new Map<string, string>();
    const name = withoutNumbers(text);
    shapes.set(shapeOf(url), urls.set(name, urls.has(name) && urls.get(name) !== url ? "" : url));
  }
  return new Map(
    [...shapes].map(([shape, urls]) => [shape, [...urls.values()].every(Boolean) ? urls.size : 0]),
  );
}

/**
 * Tells links that show something from those that carry something out, which many systems do at a mere GET. Words
 * alone cannot tell: an action says the same in each row, where a record's link says what that record is called.
 */
export function linkJudge(ways: readonly Way[], baseUrl: string): (way: Way) => Guess {
  const addresses = new Set(ways.map(({ url }) => url.replace(/[?#]?$/, "")));
  // Each entry of a menu has a name of its own too.
  const nameCounts = namesByShape(
    ways.filter(({ url, isOnRecord }) => isUrl(url) && (isOnRecord || concernsRecord(url))),
  );
  const isBelowItsList = (url: string) => {
    const [, list = "", last = ""] = /^(.*)\/([^/?#]+)$/.exec(url) ?? [];
    return isRecordId(last) && addresses.has(list);
  };

  /** Where nothing here says that it only shows something, only somebody who understands its words can tell. */
  function showsItsRecord({ url, text }: Way): Guess {
    const judged = (opens: boolean) => ({ opens, isSure: opens });
    if (choosesUnknownAction(url)) return judged(false);
    if (labelSaysItReads(text)) return judged(true);
    // Without an id it is the list of what the row counts.
    if (showsRecord(url)) return judged(namesOnlyRecord(url) || !namesRecord(url));
    if (!namesOnlyRecord(url)) return judged(false);
    const nameCount = idCount(url) <= 1 ? (nameCounts.get(shapeOf(url)) ?? 0) : 0;
    // Two rows may also say "Lock" and "Unlock".
    return judged(nameCount > 2 || isBelowItsList(url) || isNamedInList(url, text));
  }

  /**
   * A record's page may lie at "/users/3/change", and "Change" may lead to the list of users: there the link's text and
   * its address speak of different things.
   */
  function saysOrderTwice({ url, text }: Way): boolean {
    const mayBeShown = mayOpen(baseUrl, { url, isLink: true })
      ? !concernsRecord(url) || (showsRecord(url) && namesOnlyRecord(url))
      : mayOpen(baseUrl, { url: "", text, isLink: true });
    return holdsDestructiveWord(`${text} ${decodePercents(url)}`) || !mayBeShown;
  }

  return (way) => {
    const { url, text, isOnRecord } = way;
    if (!isUrl(url)) return { opens: true, isSure: true };
    const isAllowed = mayOpen(baseUrl, { url, text, isLink: true });
    if (!isOnRecord && !concernsRecord(url))
      return { opens: isAllowed, isSure: isAllowed ? labelSaysItReads(text) : holdsDestructiveWord(text) };
    return isAllowed ? showsItsRecord(way) : { opens: false, isSure: saysOrderTwice(way) };
  };
}
