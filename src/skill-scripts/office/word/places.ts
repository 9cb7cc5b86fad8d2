/* Bookmarks: the places in a Word text that its references lead to. */
import type { Document, Element } from "@xmldom/xmldom";
import type { Reading } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, childrenOf, nearest, textPartsOf } from "../templates/paragraphs.ts";
import { articlesOf, clauseNumbersIn, GONE, isThere, MAIN, textIn } from "./clause-numbers.ts";
import { type Field, fieldsIn, placeOfField } from "./fields.ts";

/** Their first marks, by their names. */
export type Places = ReadonlyMap<string, Element>;

export const REFERENCE = /^\s*(?:REF|NOTEREF|PAGEREF)\s+"?([^\s"\\]+)/i;
/** A field that gives a name to a text of its own. */
const SET = /^\s*SET\s+"?([^\s"\\]+)/i;
const CONTENTS = /^\s*TOC\s/i;

const LEADS_NOWHERE =
  'leads nowhere, and Word writes "Error: Reference source not found" there when it renews its fields: replace its words by the right ones, or by themselves';

export function placesIn(parts: readonly Document[]): Places {
  const places = new Map<string, Element>();
  for (const part of parts) {
    const ends = new Set(elementsIn(part, "bookmarkEnd").map((mark) => mark.getAttribute("w:id")));
    for (const mark of elementsIn(part, "bookmarkStart"))
      if (ends.has(mark.getAttribute("w:id")))
        places.set((mark.getAttribute("w:name") ?? "").toLowerCase(), mark);
  }
  return places;
}

/** Undefined for a field that is no reference. */
export const placeNamedBy = ({ instruction }: Pick<Field, "instruction">): string | undefined =>
  REFERENCE.exec(instruction)?.[1]?.toLowerCase();

/** The text between the marks of a place, once all tracked changes are accepted. */
export function textOfPlace(start: Element, textOf = ({ textContent }: Element) => textContent): string {
  const all = start.ownerDocument ? elementsIn(start.ownerDocument, "*") : [];
  const from = all.indexOf(start);
  const end = all.findIndex(
    (one, index) =>
      index > from &&
      one.localName === "bookmarkEnd" &&
      one.getAttribute("w:id") === start.getAttribute("w:id"),
  );
  return all
    .slice(from, Math.max(from, end))
    .filter((one) => one.localName === "t" && isThere(one, "all accepted"))
    .map(textOf)
    .join("");
}

/** Also those of a list of figures. */
export const linesOfContents = (fields: readonly Field[]): ReadonlySet<Element | null> =>
  new Set(
    fields
      .filter(({ instruction }) => CONTENTS.test(instruction))
      .flatMap(({ pieces }) => pieces.map((piece) => nearest(piece, ["p"]))),
  );

/** References whose place is gone, with the words around them. */
export async function deadReferences(file: OfficePackage): Promise<Record<string, string>> {
  const parts = await textPartsOf(file);
  const fields = parts.flatMap(fieldsIn);
  const known = new Set([
    ...placesIn(parts).keys(),
    ...fields.map(({ instruction }) => SET.exec(instruction)?.[1]?.toLowerCase()),
  ]);
  // A table of contents shows its pages as they are saved.
  const lines = linesOfContents(fields);
  const dead = fields.filter((field) => {
    const place = placeNamedBy(field);
    return place && !known.has(place) && !nearest(field.mark, GONE) && !lines.has(nearest(field.mark, ["p"]));
  });
  return Object.fromEntries(dead.map((field) => [placeOfField(field), LEADS_NOWHERE]));
}

const MARKS = { gone: GONE, added: ["ins", "moveTo"] };

/** What its author wrote or struck out there, without what others have changed in it since or before. */
function wordsOf(paragraph: Element, kind: keyof typeof MARKS): string {
  const authorOf = (one: Element | null | undefined) => one?.getAttribute("w:author") ?? "";
  const pieces = ["t", "delText"]
    .flatMap((name) => elementsIn(paragraph, name))
    .filter((piece) => nearest(piece, ["p"]) === paragraph)
    .map((piece) => ({ text: piece.textContent, author: authorOf(nearest(piece, [...MARKS[kind], "p"])) }));
  const format = childOf(paragraph, "pPr");
  const end = format && childOf(format, "rPr");
  const author = authorOf(
    end && childrenOf(end).find(({ localName }) => MARKS[kind].includes(localName ?? "")),
  );
  return pieces
    .filter((piece) => piece.author === (author || pieces.at(-1)?.author))
    .map(({ text }) => text)
    .join("")
    .trim();
}

/**
 * What somebody has moved in tracked changes stands there twice. By each copy that is struck out, the one that stays: that
 * with the same words, where no other paragraph has them, and for an article with a new name that with its clauses.
 */
export async function movedCopies(file: OfficePackage): Promise<ReadonlyMap<Element, Element>> {
  const copies = new Map<Element, Element>();
  const paragraphs = elementsIn(await file.part(MAIN), "p");
  const isIn = (reading: Reading) => (one: Element) => textIn(reading, one).trim() !== "";
  const [isLeft, isOld] = [isIn("all accepted"), isIn("all rejected")];
  const withWords = (all: readonly Element[], kind: keyof typeof MARKS) =>
    all.map((paragraph) => ({ paragraph, words: wordsOf(paragraph, kind) }));
  const struck = withWords(
    paragraphs.filter((one) => !isLeft(one)),
    "gone",
  ).filter(({ words }) => words);
  const fresh = withWords(
    paragraphs.filter((one) => isLeft(one) && !isOld(one)),
    "added",
  );
  for (const { paragraph, words } of fresh.length ? struck : []) {
    const [copy, another] = fresh.filter((one) => one.words === words);
    const isOnlyOne = struck.filter((one) => isOld(one.paragraph) && one.words === words).length < 2;
    if (copy && !another && isOnlyOne) copies.set(paragraph, copy.paragraph);
  }
  if (!copies.size) return copies;
  const articles = articlesOf(await clauseNumbersIn(file, "as it lies there"));
  const taken = new Set(copies.values());
  for (const [clause, copy] of [...copies]) {
    const [old, now] = [articles.get(clause), articles.get(copy)];
    if (!old || !now || copies.has(old) || taken.has(now) || isLeft(old) || !isLeft(now) || isOld(now))
      continue;
    copies.set(old, now);
    taken.add(now);
  }
  return copies;
}

/** To be called before the struck copies go: a place that holds the whole of one goes on in the copy that stays. */
export async function keepPlacesOfMoved(
  file: OfficePackage,
  isLeaving: (struck: Element) => boolean,
): Promise<void> {
  for (const [struck, copy] of file.has(MAIN) ? await movedCopies(file) : [])
    for (const start of isLeaving(struck) ? elementsIn(struck, "bookmarkStart") : []) {
      const end = elementsIn(struck, "bookmarkEnd").find(
        (one) => one.getAttribute("w:id") === start.getAttribute("w:id"),
      );
      const all = elementsIn(struck, "*");
      const isWhole = all.every(
        (one, index) =>
          !/^(?:t|delText)$/.test(one.localName ?? "") ||
          (index > all.indexOf(start) && end && index < all.indexOf(end)),
      );
      if (!end || !isWhole) continue;
      copy.insertBefore(start, childOf(copy, "pPr")?.nextSibling ?? copy.firstChild);
      copy.appendChild(end);
    }
}
