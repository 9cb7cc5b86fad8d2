import { parseUrl } from "../../../shared/addresses/index.ts";
import { distinct } from "../../../shared/values/index.ts";

/** Prose and markdown set these directly behind a link. Answers and evidence are read by the same rule. */
const LINK =
  /https?:\/\/(?:[^\s<>"'`|\\()\]};*“”‘’…،؛؟\u3000-\u303f\u3400-\u9fff\uff00-\uffef]|(?<=&amp);|\*(?!\*))+/giu;
/** The same, read on through the brackets and Chinese words that an address may hold. */
const LONG_LINK =
  /https?:\/\/(?:[^\s<>"'`|\\()\]};*“”‘’…،؛؟\u3000-\u303f\uff00-\uffef]|(?<=&amp);|\*(?!\*)|\([^\s()]{1,200}\))+/giu;
const SENTENCE_MARKS = ".,:!?*";

/** A link as it stands in a text. */
export interface WrittenLink {
  readonly start: number;
  readonly end: number;
  /** Its canonical form. */
  readonly url: string;
  /** The same with the brackets or Chinese words that follow it, which may or may not belong to it. */
  readonly longUrl: string;
  readonly longEnd: number;
}

export function findLinks(text: string): WrittenLink[] {
  return [...text.matchAll(LONG_LINK)].flatMap(({ 0: run, index: start }) => {
    const long = withoutSentenceMarks(run);
    const short = withoutSentenceMarks(run.match(LINK)?.[0] ?? run);
    const url = normalizeHttpUrl(short);
    const longUrl = long === short ? url : normalizeHttpUrl(long);
    return url ? [{ start, end: start + short.length, url, longUrl, longEnd: start + long.length }] : [];
  });
}

function withoutSentenceMarks(link: string): string {
  let end = link.length;
  while (end > 0 && SENTENCE_MARKS.includes(link.charAt(end - 1))) end -= 1;
  return link.slice(0, end);
}

/** Without credentials, fragment and closing slashes. Empty for what is no address. */
function normalizeHttpUrl(written: string): string {
  const text = written.replace(/&amp;/gi, "&");
  const url = parseUrl(text);
  if (!url) return "";
  const { protocol, host, pathname, search } = url;
  return `${protocol}//${host}${pathname.replace(/(?<!\/)\/+$/, "") || "/"}${search}`;
}

/** The canonical links of a text, each once, in order. */
export const extractHttpUrls = (text: string): string[] => distinct(findLinks(text).map(({ url }) => url));

export const withoutLinks = (text: string): string => text.replace(LINK, " ");
