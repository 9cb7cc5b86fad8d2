const names = (list: string): Set<string> => new Set(list.split(" "));

/** Elements that need no end tag. */
const WITHOUT_END = names("br hr img input wbr col li dt dd tr td th");

/** The elements that an answer may write as markup. Any other tag is a word of the answer. */
const MARKUP = new Set([
  ...WITHOUT_END,
  ...names("a abbr b bdi bdo big cite code del dfn em font i ins kbd mark q rp rt ruby s samp small span"),
  ...names("strike strong sub sup time tt u var p div pre blockquote center h1 h2 h3 h4 h5 h6 ul ol dl"),
  ...names("table caption colgroup thead tbody tfoot details summary figure figcaption"),
  ...names("address article aside footer header section svg math"),
]);

/** Markup only within `svg` or `math`: elsewhere `<path>` or `<text>` stands for something to fill in. */
const DRAWING_PARTS = new Set([
  ...names("g path rect circle ellipse line polyline polygon text tspan title desc defs marker stop"),
  ...names("lineargradient radialgradient clippath mask pattern"),
  ...names("mi mn mo ms mtext mrow mfrac msqrt mroot msub msup msubsup munder mover munderover"),
  ...names("mtable mtr mtd mspace mstyle"),
]);

const TAG_START = /<(\/?)([a-z][a-z\d-]*(?=[\s/>]|$))?/gi;
const FIRST_TAG = /^ {0,3}<(\/?)([a-z][a-z\d-]*)/i;

/** The name of an element. A word with a capital stands for something to fill in: `<Address>`. */
const elementName = (written = ""): string =>
  /^[A-Z][a-z]{2}/.test(written) ? written : written.toLowerCase();

/** Stands on each element that an answer wrote itself, until the sanitizer has seen it. */
export const WRITTEN_MARK = "data-written";

/** Whether what the parser would take for a block of markup is one. */
export function beginsMarkupBlock(source: string): boolean {
  const name = elementName(FIRST_TAG.exec(source)?.[2]);
  return name ? MARKUP.has(name) || DRAWING_PARTS.has(name) : /^ {0,3}<!--/.test(source);
}

/** A tag in a sentence that nothing closes is spoken of, not used: "put it into a <table>". */
export function isNeverClosed(source: string): boolean {
  const [, slash, written] = FIRST_TAG.exec(source) ?? [];
  const name = elementName(written);
  if (slash || !MARKUP.has(name) || WITHOUT_END.has(name)) return false;
  return !new RegExp(`</${name}\\s*>`, "i").test(source);
}

/**
 * Is given the raw markup of a text piece by piece, and answers it with all other tags as text. This keeps words from
 * being lost; what is safe is the sanitizer's decision.
 */
export function createTagFilter(): (markup: string) => string {
  let drawings = 0;
  return (markup) =>
    markup.replace(TAG_START, (start, slash: string, written: string | undefined, index: number) => {
      const name = elementName(written);
      if (name === "svg" || name === "math") drawings = Math.max(0, drawings + (slash ? -1 : 1));
      const isMarkup =
        name === "input"
          ? /^[^<>]*checkbox/i.test(markup.slice(index + 1))
          : MARKUP.has(name) || (drawings > 0 && DRAWING_PARTS.has(name));
      if (isMarkup) return slash ? start : `${start} ${WRITTEN_MARK}="" `;
      // A comment without an end would take the rest of the answer with it.
      const isComment = markup.startsWith("<!--", index) && markup.lastIndexOf("-->") > index;
      return isComment ? start : `&lt;${start.slice(1)}`;
    });
}

/** How many more elements raw markup opens than it closes. */
export function countOpened(markup: string): number {
  let opened = 0;
  for (const [, slash, written = ""] of markup.matchAll(TAG_START)) {
    const name = elementName(written);
    if (MARKUP.has(name) && !WITHOUT_END.has(name) && name !== "p") opened += slash ? -1 : 1;
  }
  return opened;
}
