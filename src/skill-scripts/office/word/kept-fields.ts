/*
 * Much of a new text stood in the old one, as in a table that gets another column. There the citations that a program renews
 * and the comments of others stay with their words.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { COMMENT_MARKS } from "../templates/final-text.ts";
import {
  childOf,
  linesOfParagraph,
  nearest,
  piecesAndBreaksOf,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { runsAt } from "../templates/tracked-changes.ts";
import { isSequence } from "./captions.ts";
import { placeOfWords, putReference, referenceOf, runsOf, typedIn } from "./changed-fields.ts";
import { type Field, heldIn, isFormula } from "./fields.ts";
import { placeNamedBy, placesIn } from "./places.ts";

interface Texts {
  /** What has left the document. */
  readonly old: readonly Element[];
  readonly fresh: readonly Element[];
}

/** The comments of an old letter say nothing of a new one in its form, which is not the `isSameDocument`. */
export function keepFields(document: Document, texts: Texts, isSameDocument: boolean): void {
  const [old, fresh] = [texts.old, texts.fresh].map((blocks) =>
    blocks.flatMap((one) => (one.localName === "p" ? one : elementsIn(one, "p"))),
  ) as [Element[], Element[]];
  const places = placesIn([document]);
  const isKept = (field: Field) => {
    const place = placeNamedBy(field);
    return !isFormula(field) && !isSequence(field) && (!place || places.has(place));
  };
  const fields = old.flatMap((paragraph) =>
    heldIn(paragraph)
      .filter(isKept)
      .map((field) => ({ ...{ paragraph, field }, reference: referenceOf(paragraph, field) })),
  );
  const comments = commentsIn(texts.old);
  if (!fields.length && !comments.size) return;
  const twins = twinsOf(old, fresh);
  // Before the fields, or they would begin within one.
  for (const [id, marks] of comments) {
    const placed = marks.flatMap((one) => {
      const twin = one.paragraph && twins.get(one.paragraph);
      return twin ? { ...one, twin } : [];
    });
    if (isSameDocument && placed.length === marks.length) for (const one of placed.reverse()) putMark(one);
    else
      remove(
        ...COMMENT_MARKS.flatMap((name) => elementsIn(document, name)).filter((one) => idOf(one) === id),
      );
  }
  const homes = fresh.map((home) => ({ home, text: linesOfParagraph(home) }));
  const homeOf = ({ paragraph, field, reference }: (typeof fields)[number]) => {
    const { words, start } = reference;
    const twin = twins.get(paragraph);
    const same = new RegExp(`(?<=^[^]{${start}})${escapeRegExp(words)}`, "gu");
    const [place] = twin ? typedIn(twin, same) : [];
    if (twin && place) return { home: twin, index: place.index };
    // "Table 2" in another sentence may be another table.
    for (const { home, text } of placeNamedBy(field) ? [] : homes) {
      const other = text.includes(words) && placeOfWords(home, reference);
      if (other) return { home, index: other.index };
    }
    return null;
  };
  for (const one of fields) {
    const { words } = one.reference;
    const found = words ? homeOf(one) : null;
    if (found)
      putReference(found.home, runsAt(found.home, found.index, words.length), runsOf(one.field), null);
  }
}

/**
 * The paragraphs with the same words. In a table, where many cells have the same figure, they also stand below the same
 * heading in the same row.
 */
function twinsOf(old: readonly Element[], fresh: readonly Element[]): ReadonlyMap<Element, Element> {
  const now = groupedBy(fresh.filter(linesOfParagraph), placeAndWords);
  return new Map(
    [...groupedBy(old, placeAndWords)].flatMap(([key, all]) => {
      const same = now.get(key) ?? [];
      // With one more or less of them, nobody could tell which is which.
      return same.length === all.length
        ? all.map((one, index) => [one, same[index] as Element] as const)
        : [];
    }),
  );
}

function groupedBy<One, Key>(all: readonly One[], keyOf: (one: One) => Key): Map<Key, One[]> {
  const groups = new Map<Key, One[]>();
  for (const one of all) {
    const key = keyOf(one);
    const group = groups.get(key);
    if (group) group.push(one);
    else groups.set(key, [one]);
  }
  return groups;
}

const wordsOf = (block: Element | undefined) =>
  (block ? (block.localName === "p" ? [block] : elementsIn(block, "p")) : [])
    .map((one) => linesOfParagraph(one).replace(/\s/g, " ").trimEnd())
    .join("\n");

function placeAndWords(paragraph: Element): string {
  const [cell, row, table] = ["tc", "tr", "tbl"].map((name) => nearest(paragraph, [name]));
  if (!cell || !row || !table) return wordsOf(paragraph);
  const cellsOf = (one: Element | undefined) =>
    one ? elementsIn(one, "tc").filter((inner) => nearest(inner, ["tr"]) === one) : [];
  const cells = cellsOf(row);
  const headings = cellsOf(childOf(table, "tr"));
  const heading = headings[cells.indexOf(cell)];
  return JSON.stringify([heading, cells[0], paragraph].map(wordsOf));
}

interface CommentMark {
  readonly mark: Element;
  /** Undefined for one that stands between paragraphs. */
  readonly paragraph: Element | null;
  /** Its place in the words. */
  readonly at: number;
}

const idOf = (mark: Element) => mark.getAttribute("w:id");

function commentsIn(blocks: readonly Element[]): Map<string | null, CommentMark[]> {
  const isMark = ({ localName }: Element) => COMMENT_MARKS.includes(localName ?? "");
  const marks = blocks
    .flatMap((block) => [block, ...elementsIn(block, "*")])
    .filter(isMark)
    .map((mark) => {
      const paragraph = nearest(mark, ["p"]);
      const all = paragraph ? elementsIn(paragraph, "*") : [];
      const before = paragraph
        ? piecesAndBreaksOf(paragraph).filter((piece) => all.indexOf(piece) < all.indexOf(mark))
        : [];
      return { mark, paragraph, at: before.map(textOfPiece).join("").length };
    });
  return groupedBy(marks, ({ mark }) => idOf(mark));
}

/** Those of one comment are put from its end, since each comes right behind the words. */
function putMark({ mark, at, twin }: CommentMark & { readonly twin: Element }): void {
  const isStart = mark.localName === "commentRangeStart";
  const { length } = linesOfParagraph(twin);
  const next = isStart ? runsAt(twin, at, length - at)[0] : undefined;
  let place = next ?? runsAt(twin, 0, at).at(-1) ?? null;
  while (place && place.parentNode !== twin) place = place.parentNode as Element | null;
  const one = mark.localName === "commentReference" ? elementLike(twin, "r") : mark;
  if (one !== mark) one.appendChild(mark);
  twin.insertBefore(one, next ? place : (place?.nextSibling ?? null));
}
