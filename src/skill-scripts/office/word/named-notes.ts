/*
 * A new wording can say where a note of the file goes, by the mark that the extracted text shows: "It fell to 3,[^2] from 5[^1]."
 * A letter that no text has, nor a font of icons, holds the place until the words stand there.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childrenOf, nearest, textOfPiece, textPartsOf } from "../templates/paragraphs.ts";
import { runWith, type Tracking } from "../templates/tracked-changes.ts";
import { GONE, MAIN } from "./clause-numbers.ts";
import { putBack, takeAway, withBookmarks } from "./marks-apart.ts";

const KINDS = [
  { sign: "", name: "footnoteReference", first: 0x10_c000 },
  { sign: "e", name: "endnoteReference", first: 0x10_d000 },
] as const;
const MOST = 0xfff;
const PLACE = /[\u{10C000}-\u{10DFFF}]/u;

/** For "[^2]" and "[^e2]". Another mark stays as it is. */
export function letterFor(mark: string): string {
  const [, sign, number] = /^\[\^(e?)(\d+)\]$/.exec(mark) ?? [];
  const kind = KINDS.find((one) => one.sign === sign);
  return kind && Number(number) <= MOST ? String.fromCodePoint(kind.first + Number(number)) : mark;
}

function markFor(letter: string): string {
  const code = letter.codePointAt(0) ?? 0;
  const kind = KINDS.find(({ first }) => code >= first && code <= first + MOST);
  return kind ? `[^${kind.sign}${code - kind.first}]` : "";
}

/** To be called before a change, and its answer after that, which names the notes that have gone to their letters. */
export async function watchNamedNotes(file: OfficePackage) {
  const text = file.has(MAIN) ? await file.part(MAIN) : null;
  const known = new Map(
    KINDS.flatMap(({ name, first }) =>
      (text ? elementsIn(text, name) : []).map(
        (mark, index) => [String.fromCodePoint(first + index + 1), mark] as const,
      ),
    ),
  );
  for (const mark of known.values()) setApart(mark);
  return async (tracking: Tracking | null): Promise<ReadonlySet<Element>> => {
    const put = new Set<Element>();
    for (const part of await textPartsOf(file))
      for (let piece = placeIn(part); piece; piece = placeIn(part)) {
        const [letter = ""] = PLACE.exec(piece.textContent ?? "") ?? [];
        const mark = known.get(letter);
        if (!mark?.parentNode) piece.textContent = textOfPiece(piece).replaceAll(letter, markFor(letter));
        else if (part !== text) throw placeWithoutNotes(textOfPiece(piece).replace(letter, ""));
        else {
          const at = textOfPiece(piece).indexOf(letter);
          const run = runWith(piece, at, at + letter.length);
          const elements = isBeside(run, mark) ? [] : taken(mark, put.has(mark), tracking);
          putBack(elementsIn(run, "t")[0] ?? piece, letter, { elements, skipped: 0 }, tracking);
          put.add(mark);
        }
      }
    return put;
  };
}

const placeIn = (part: Document) =>
  elementsIn(part, "t").find(({ textContent }) => PLACE.test(textContent ?? ""));

/** In a run of its own, but for a sign that stands there in place of the number. */
function setApart(mark: Element): void {
  if (mark.getAttribute("w:customMarkFollows")) return;
  for (const one of childrenOf(mark.parentNode as Element))
    if (one.localName === "t") runWith(one, 0, textOfPiece(one).length);
}

/** A second place gets a copy, and so does that of a note which stays as struck out. */
function taken(mark: Element, isPut: boolean, tracking: Tracking | null): Element[] {
  const run = mark.parentNode as Element;
  if (isPut || nearest(run, GONE)) return [run.cloneNode(true) as Element];
  const elements = withBookmarks(run);
  for (const one of elements) takeAway(one, tracking);
  return elements;
}

function isBeside(run: Element, mark: Element): boolean {
  const paragraph = nearest(run, ["p"]);
  const all = paragraph ? elementsIn(paragraph, "*") : [];
  const [from = 0, to = 0] = [all.indexOf(run), all.indexOf(mark)].sort((one, other) => one - other);
  const between = all.slice(from, to).filter((one) => nearest(one, ["r"]) !== run);
  return (
    from >= 0 && between.every(({ localName }) => ["r", "rPr", "rStyle", "ins"].includes(localName ?? ""))
  );
}

export const placeWithoutNotes = (words: string) =>
  refusal(
    "NO_PLACE_FOR_NOTE",
    `Nothing was written. Only the text itself can have footnotes, and "${words}" stands in a header, a footer or a note.`,
  );
