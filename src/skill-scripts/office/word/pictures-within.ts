/* Pictures that a table's cell, or a single paragraph, has between its own words, where a new text names these as its place. */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementsIn } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { type Manuscript, plainText } from "../text/manuscript.ts";
import { joined } from "./blocks.ts";
import { NO_PICTURE } from "./captions.ts";
import { floats } from "./floating-frames.ts";
import { phraseFinder } from "./phrase-finder.ts";
import { bare, linesIn, MARKS, picturesIn } from "./pictures.ts";

/** A picture, or the words up to the next one or to the end of their line. */
interface Part {
  readonly line: Element;
  readonly pieces: Element[];
  readonly picture?: Element;
}

function partsOf(line: Element): Part[] {
  const pictures = new Set(picturesIn(line));
  const parts: Part[] = [{ line, pieces: [] }];
  const floating: Part[] = [];
  const partWith = (picture: Element): Part => ({ line, pieces: [], picture });
  for (const one of elementsIn(line, "*").filter((each) => nearest(each, ["p"]) === line)) {
    if (one.localName === "t") parts.at(-1)?.pieces.push(one);
    else if (one.localName === "br") parts.push(...floating.splice(0), { line, pieces: [] });
    // It hangs beside the words of its line, wherever among them it is stored.
    else if (pictures.has(one) && floats(one)) floating.push(partWith(one));
    else if (pictures.has(one)) parts.push(partWith(one), { line, pieces: [] });
  }
  return [...parts, ...floating];
}

const cellOf = (line: Element) => nearest(line, ["tc"]) ?? line;
const blockOf = (line: Element) => nearest(line, ["tbl"]) ?? line;

const isOfPictures = (block: Manuscript["blocks"][number]) =>
  block.kind === "picture" ||
  (block.kind === "paragraph" && !bare(plainText(block.spans).replace(MARKS, "").replaceAll(NO_PICTURE, "")));

/** Null where none stand right there, or in several places, and for a text that has more than pictures. */
export function picturesWithin(
  body: Element,
  { after, before, title, blocks }: Pick<Manuscript, "after" | "before" | "title" | "blocks">,
): Element[] | null {
  if (!(after || before) || title || !blocks.length || !blocks.every(isOfPictures)) return null;
  const parts = linesIn(body).flatMap(partsOf);
  const find = phraseFinder(parts.map(({ pieces }) => pieces));
  const hasWords = ({ pieces }: Part) => bare(joined(pieces)) !== "";
  const letters = parts.flatMap(({ pieces }, index) =>
    bare(joined(pieces))
      .split("")
      .map(() => index),
  );
  const text = parts.map(({ pieces }) => bare(joined(pieces))).join("");
  const placesOf = (phrase: string, end: "first" | "last") => {
    const words = phrase.replace(MARKS, "");
    const places = bare(words) ? find(words) : [];
    if (places.length || !bare(words)) return places;
    // The extracted text has the lines of a cell on one.
    const found = text.matchAll(new RegExp(escapeRegExp(bare(words)), "g"));
    return Array.from(
      found,
      ({ 0: { length }, index }) => letters[end === "first" ? index : index + length - 1] ?? -1,
    );
  };
  const [above, below] = [placesOf(after, "last"), placesOf(before, "first")];
  const gaps = after
    ? above.map(
        (start) => [start, parts.findIndex((part, index) => index > start && hasWords(part))] as const,
      )
    : below.map((end) => [parts.slice(0, end).findLastIndex(hasWords), end] as const);
  const found = gaps.flatMap(([start, end]) => {
    const [first, last] = [parts[start]?.line, parts[end]?.line];
    const between = parts.slice(start + 1, end < 0 ? undefined : end);
    const named = after ? first : last;
    const isBetween =
      after && before && below.includes(end) && first && last && blockOf(first) === blockOf(last);
    const own = between.filter(({ line }) => named && cellOf(line) === cellOf(named));
    const pictures = (after && before ? (isBetween ? between : []) : own).flatMap(
      ({ picture }) => picture ?? [],
    );
    return pictures.length ? [pictures] : [];
  });
  return found.length === 1 ? (found[0] ?? null) : null;
}
