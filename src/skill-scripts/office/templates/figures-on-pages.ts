/* A page may begin with a table or a picture, and begins with its caption where that stands above it. */
import type { Element } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { isThing } from "../word/captions.ts";
import { figuresIn, namedCaptions } from "../word/figure-units.ts";
import { blockOf, isNumbered, namesIn } from "./named-pictures.ts";
import type { NewPage } from "./new-pages.ts";
import { childrenOf } from "./paragraphs.ts";
import { isLineOf, isNoThing, thingsOn } from "./struck-figures.ts";

/** The first block of each, wherever it moves. To be called before the wording changes. */
export function figuresOnPages(
  pages: readonly NewPage[],
  bodies: readonly Element[],
): ReadonlyMap<NewPage, Element> {
  if (!pages.length) return new Map();
  const blocks = bodies.flatMap(childrenOf);
  const names = namesIn(bodies);
  const blocksSaying = (line = "") => (line ? blocks.filter((block) => isLineOf(line, block)) : []);
  for (const { below } of pages)
    if (!below.every(isNoThing))
      for (const caption of blocksSaying(below.find(isNoThing))) namedCaptions.add(caption);
  const figures = bodies.flatMap((body) => figuresIn(childrenOf(body))).filter((one) => one.some(isThing));
  const firstOf = ({ line, above, below }: NewPage): Element | undefined => {
    const numbered = names.get(line);
    if (numbered) return blockOf(numbered, bodies);
    const place = below.findIndex(isNoThing);
    const captions = blocksSaying(below[place]);
    const [figure, another] = figures.filter((one) => captions.some((caption) => one.includes(caption)));
    if (figure && !another) return figure[0];
    if (isNoThing(line)) return undefined;
    const beside = [
      ...blocksSaying(above.at(-1)).map((block) => thingsOn("nextSibling", block)[0]),
      ...captions.map((block) => thingsOn("previousSibling", block)[place - 1]),
    ].flatMap((one) => one ?? []);
    return new Set(beside).size === 1 ? beside[0] : undefined;
  };
  return new Map(
    pages
      .flatMap((page) => [[page, firstOf(page)] as const])
      .flatMap(([page, first]) => (first ? [[page, first] as const] : [])),
  );
}

/**
 * Whoever names a table or a picture with itself only begins a page there. Answers the changes with the lines beside it alone, and
 * the phrases that named it so.
 */
export function partStanding(
  changes: Readonly<Record<string, string>>,
  figures: ReadonlyMap<NewPage, Element>,
): { changes: Record<string, string>; standing: string[] } {
  const linesOf = (phrase: string) => phrase.split("\n").filter((line) => line.trim());
  const isText = (line: string) => isNoThing(line) && !isNumbered(line);
  const onPages = [...figures.keys()].map(({ phrase }) => phrase);
  const standing = distinct(onPages).filter(
    (phrase) => changes[phrase] === phrase && !linesOf(phrase).every(isText),
  );
  const left = Object.entries(changes).flatMap(([phrase, wording]) =>
    standing.includes(phrase)
      ? linesOf(phrase)
          .filter(isText)
          .map((line) => [line, line])
      : [[phrase, wording]],
  );
  return { changes: Object.fromEntries(left), standing };
}
