import { decodePercents } from "../../../../shared/values/index.ts";
import {
  choosesUnknownAction,
  labelSaysItReads,
  namesId,
  queryPairsOf,
  showsRecord,
} from "../../../../shared/web-systems/index.ts";
import { isRecordId, namesRecord } from "../common/addresses.ts";

interface Way {
  readonly url: string;
  readonly text: string;
  /** It stands in a row of a list, or in a dialog. */
  readonly isOnRecord: boolean;
}

/** The route behind "#" is the path of a single-page application. */
function partsOf(address: string) {
  const { origin, pathname, hash } = new URL(address);
  const route = /^#!?(\/[^?]*)/.exec(hash)?.[1];
  const folder = origin + (route ? pathname : "");
  return { folder, segments: (route ?? pathname).split("/"), query: queryPairsOf(address) };
}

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
const namesOnlyRecord = (address: string) => partsOf(address).query.every(([name]) => namesId(name));

/** As "/projects/alpha" with the text "Alpha" is. In "/orders/A1/refund" the parent is no list. */
function isNamedInList(address: string, text: string): boolean {
  const [, list = "", last = ""] = /\/([^/?#\d]+)\/([^/?#]+)$/.exec(address) ?? [];
  const lettersOf = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");
  return last !== "" && lettersOf(decodePercents(last)) === lettersOf(text) && showsRecord(`/${list}`);
}

/**
 * Tells links that show a record from those that do something to it, which many systems carry out by a mere GET.
 * Words alone cannot tell: an action says the same in each row, where a record's link says what that record is called.
 */
export function recordLinkJudge(ways: readonly Way[]): (way: Way) => boolean {
  const addresses = new Set(ways.map(({ url }) => url.replace(/[?#]?$/, "")));
  const textsByShape = new Map<string, Map<string, string>>();
  for (const { url, text } of ways.filter(({ url }) => URL.canParse(url))) {
    const urls = textsByShape.get(shapeOf(url)) ?? new Map<string, string>();
    textsByShape.set(
      shapeOf(url),
      urls.set(text.trim(), urls.has(text.trim()) && urls.get(text.trim()) !== url ? "" : url),
    );
  }
  const isCalledByRecord = (url: string) => {
    const texts = textsByShape.get(shapeOf(url)) ?? new Map<string, string>();
    return texts.size > 1 && idCount(url) <= 1 && [...texts.values()].every(Boolean);
  };
  const isBelowItsList = (url: string) => {
    const [, list = "", last = ""] = /^(.*)\/([^/?#]+)$/.exec(url) ?? [];
    return isRecordId(last) && addresses.has(list);
  };

  return ({ url, text, isOnRecord }) => {
    if (!URL.canParse(url) || !(isOnRecord || namesRecord(url))) return true;
    if (labelSaysItReads(text)) return !choosesUnknownAction(url);
    if (choosesUnknownAction(url)) return false;
    // Without an id it is the list of what the row counts.
    if (showsRecord(url)) return namesOnlyRecord(url) || !namesRecord(url);
    return namesOnlyRecord(url) && (isCalledByRecord(url) || isBelowItsList(url) || isNamedInList(url, text));
  };
}
