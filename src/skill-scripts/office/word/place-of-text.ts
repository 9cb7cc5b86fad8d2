/* Where in a document a new text comes, and what it takes the place of. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { emptySectionBelow } from "../templates/room-for-answers.ts";
import { type Manuscript, type Place, plainText } from "../text/manuscript.ts";
import { childrenOf, joined, piecesOf, shortened, textOf } from "./blocks.ts";
import { CAPTION, captionIn, isPicture, isSequence, isThing, NO_PICTURE, OLD_PICTURE } from "./captions.ts";
import { fieldsIn } from "./fields.ts";
import { unitFinder, unitsOf } from "./figure-units.ts";
import { breakAtEnd, hasBreak, sectionIn } from "./kept-sections.ts";
import { isTableOfOldPictures } from "./old-pictures.ts";
import { phraseFinder } from "./phrase-finder.ts";
import { bare, picturesIn } from "./pictures.ts";
import { turnsAcross } from "./turned-pages.ts";

/** Enough to find a paragraph by. */
const MAX_PHRASE = 30;

export const headingLeftAlone = ({ after, before }: Place) =>
  `All text between the headings "${after}" and "${before}" would be replaced, and the first would stand there without any. ` +
  `To add a chapter between them, name the last paragraph above "${before}" as "after". ` +
  `To replace that text, begin the new one with the heading "${after}", and name the paragraph above it as "after".`;

const ofPictures = (block: Manuscript["blocks"][number]): boolean =>
  block.kind === "picture" ||
  (block.kind === "paragraph" && [OLD_PICTURE, NO_PICTURE].includes(plainText(block.spans).trim())) ||
  (block.kind === "table" && block.rows.flat(2).some((span) => span.picture || span.oldPicture));

/** Pictures, their captions and what is written beside them, with the text on one side of them named. */
export function isFigureAtOnePlace({ after, before, title, blocks }: Manuscript): boolean {
  const isOfFigure = (block: Manuscript["blocks"][number]) => {
    if (block.kind !== "paragraph") return ofPictures(block);
    const words = plainText(block.spans);
    return Boolean(CAPTION.exec(words)?.[2]) || !/\p{STerm}\s*$/u.test(words);
  };
  return Boolean(after) !== Boolean(before) && !title && blocks.some(ofPictures) && blocks.every(isOfFigure);
}

export const figureAtOnePlace = ({ after, before }: Place) =>
  refusal(
    "OTHER_TEXT_THERE",
    `Nothing was written, since all text ${before ? `above "${before}"` : `below "${after}"`} would go. ` +
      'Name the lines right above and right below the figure as "after" and "before". ' +
      "Where all of that text is to go, take it out first, in a run without a new text.",
  );

/** A request without any text that would take nothing out is told how to name what it means. */
export function nothingThere(
  body: Element,
  [above, below]: readonly (Element | undefined)[],
  unitOf: (block: Element | undefined) => readonly Element[],
  { after, before }: Place,
) {
  const all = childrenOf(body);
  const placeOf = (block: Element | undefined) => (block ? all.indexOf(block) : -1);
  const ways = [
    { name: "before", line: before, unit: unitOf(below), others: all },
    { name: "after", line: after, unit: unitOf(above), others: all.toReversed() },
  ].flatMap(({ name, line, unit, others }) => {
    if (!unit.length) return [];
    const last = Math.max(...unit.map((one) => others.indexOf(one)));
    const next = others.slice(last + 1).find((one) => textOf(one).trim());
    const words = next && textOf(next).trim().slice(0, MAX_PHRASE);
    return `"${line}" belongs to a figure or a table, which stays. To take that out, ${words ? `name "${words}" as "${name}"` : `leave "${name}" out`}.`;
  });
  const pictures = [...unitOf(below), ...all.slice(placeOf(above) + 1, placeOf(below))].flatMap(picturesIn);
  const isAlone = !unitOf(below).length && pictures.length > 0;
  const place = [after && `below "${after}"`, before && `above "${before}"`].filter(Boolean).join(" and ");
  const usual =
    'Name the paragraph right above what is to go as "after", and the one right below it as "before".';
  return refusal(
    "NOTHING_CHANGED",
    [
      `Nothing was taken out ${place}.`,
      ...(ways.length || isAlone ? ways : [usual]),
      ...(isAlone || new Set(pictures).size > 1
        ? [
            `For a picture alone, write "${NO_PICTURE}" in its place, and "${OLD_PICTURE}" for one beside it that stays.`,
          ]
        : []),
    ].join(" "),
  );
}

/** A table of contents or of figures names headings and captions that stand elsewhere. */
export function wordsOfContents(body: Element): Set<Element> {
  const words = new Set<Element>();
  const fields: string[] = [];
  for (const one of elementsIn(body, "*")) {
    const mark = one.localName === "fldChar" && one.getAttribute("w:fldCharType");
    if (mark === "begin") fields.push("");
    else if (mark === "end") fields.pop();
    else if (one.localName === "instrText") fields.push((fields.pop() ?? "") + one.textContent);
    else if (one.localName === "t" && fields.some((field) => /^\s*TOC\s/.test(field))) words.add(one);
  }
  return words;
}

/** The places of the blocks beside the new text, -1 for a side that is not named. */
export function neighboursIn(
  body: Element,
  blocks: readonly Element[],
  { after, before }: Place,
): [number, number] {
  const contents = wordsOfContents(body);
  const wordsIn = (part: Element) => piecesOf(part).filter((piece) => !contents.has(piece));
  const pieces = blocks.map(wordsIn);
  const find = phraseFinder(pieces);
  /** Where the lines of a table are blocks of their own, a phrase may be a whole row of them, or several. */
  const placesInTables = (phrase: string, end: "first" | "last") => {
    for (const name of ["tr", "tbl"]) {
      const parts = elementsIn(body, name);
      const found = phraseFinder(parts.map(wordsIn))(phrase).map((index) => parts[index] as Element);
      const places = found.map((part) =>
        blocks.indexOf(elementsIn(part, "p").at(end === "first" ? 0 : -1) as Element),
      );
      if (places.length) return places;
    }
    return [];
  };
  const placesOf = (phrase: string, end: "first" | "last") => {
    if (!phrase) return [-1];
    const inBlocks = find(phrase);
    const places = inBlocks.length ? inBlocks : placesInTables(phrase, end);
    if (places.length) return places;
    throw refusal(
      "TEXT_NOT_FOUND",
      `The template has no paragraph with "${phrase}". Its table of contents does not count (to make that anew, name the paragraph above its heading), nor do numbers that Word sets itself.`,
    );
  };
  const [above, below] = [placesOf(after, "last"), placesOf(before, "first")];
  const pairs = above.flatMap((one) =>
    below.filter((other) => !before || one < other).map((other): [number, number] => [one, other]),
  );
  const [shared] = above.filter((one) => below.includes(one)).flatMap((one) => blocks[one] ?? []);
  if (!pairs.length && shared)
    throw refusal(
      "WITHIN_ONE",
      `"${after}" and "${before}" stand in one ${shared.localName === "tbl" ? "table" : "paragraph"}. A picture right there is exchanged by "![](new.png)" as the whole text, and taken out by "${NO_PICTURE}". ` +
        "All else is changed with replace_text.cjs, in a table by its whole rows as the extracted text shows them: " +
        '{ "| Sun | [Picture] hot |": "| Sun | ![](new.png) warm |" }.',
    );
  if (!pairs.length)
    throw refusal("WRONG_ORDER", `No paragraph with "${before}" stands below one with "${after}".`);
  const isCertain = above.length === 1 && below.length === 1;
  const isGap = ([one, other]: [number, number]) =>
    after && before && pieces.slice(one + 1, other).every((some) => !bare(joined(some)));
  const [found, ...others] = isCertain ? pairs : pairs.filter(isGap);
  if (found && !others.length) return found;
  const [phrase, places] = above.length > 1 ? [after, above] : [before, below];
  throw refusal(
    "SEVERAL_PLACES",
    `${places.length} paragraphs have "${phrase}", so the place is not certain. Name more words of the one that is meant, or as "after" and "before" the two paragraphs right above and right below the new text.`,
    {
      paragraphs: [...new Set(places.map((index) => shortened(textOf(blocks[index] as Element))))].slice(
        0,
        10,
      ),
    },
  );
}

/** A picture that stands or floats in the paragraph of its caption. */
const hasOwnCaption = (block: Element): boolean =>
  picturesIn(block).length > 0 &&
  fieldsIn(block).some((field) => isSequence(field) && nearest(field.mark, ["p"]) === block);

/** The labels of a text that is nothing but a caption. */
function labelsOf(blocks: Manuscript["blocks"]): string[] {
  const lines = blocks.flatMap((one) => (one.kind === "paragraph" ? plainText(one.spans).split("\n") : ""));
  const labels = lines.map((line) => captionIn(line)?.[2] && captionIn(line)?.[1]);
  return labels.every((label) => label !== undefined) ? labels.flatMap((label) => label ?? []) : [];
}

/** What a new text has right beside the two lines around it. */
interface Ends {
  /** Else it is empty, or a page break alone. */
  readonly hasWords: boolean;
  /** Whether it ends with a page break, and so begins behind one that is there. */
  readonly endsPage: boolean;
  /** The labels of a new text that is nothing but a caption. */
  readonly captions: readonly string[];
  /** Whether it begins with a table or a picture that has no caption of its own. */
  readonly hasThingAtStart: boolean;
  /** What the table at its end holds, if that has no caption of its own. */
  readonly tableAtEnd: "old pictures" | "text" | null;
}

const isCaption = (block: Manuscript["blocks"][number] | undefined) =>
  block?.kind === "paragraph" && Boolean(captionIn(plainText(block.spans))?.[2]);

/**
 * Whether what stands first has none of the captions around it. All tables have theirs on one side, so one between two tables
 * belongs to the second where that has no other.
 */
function lacksCaption(blocks: Manuscript["blocks"]): boolean {
  const isBare = (block: Manuscript["blocks"][number]) =>
    block.kind === "table" || (block.kind === "picture" && !block.caption);
  const end = blocks.findIndex((block) => !isBare(block) && !isCaption(block));
  const row = blocks.slice(0, end < 0 ? undefined : end);
  return !isCaption(row[1]) || !isCaption(row.at(-1));
}

export function endsOf(blocks: Manuscript["blocks"]): Ends {
  const [first] = blocks;
  const last = blocks.at(-1);
  return {
    hasWords: blocks.some(({ kind }) => kind !== "pageBreak"),
    endsPage: last?.kind === "pageBreak",
    captions: labelsOf(blocks),
    hasThingAtStart:
      (first?.kind === "table" || (first?.kind === "picture" && !first.caption)) && lacksCaption(blocks),
    tableAtEnd:
      last?.kind !== "table" || !lacksCaption(blocks.toReversed())
        ? null
        : isTableOfOldPictures(last)
          ? "old pictures"
          : "text",
  };
}

/** Logos and empty lines above the first words stay: they keep the room that a letterhead needs. */
export function placeIn(
  body: Element,
  { after, before }: Place,
  { hasWords, endsPage, captions, hasThingAtStart, tableAtEnd }: Ends = endsOf([]),
  isChapterAbove: (below: Element) => boolean = () => false,
) {
  const blocks = childrenOf(body).filter(({ localName }) => localName !== "sectPr");
  const [above, below] = neighboursIn(body, blocks, { after, before });
  const firstText = blocks.findIndex((block) => textOf(block).trim());
  const lastLogo = blocks.findLastIndex((block) => elementsIn(block, "inline").length > 0);
  const start = firstText < 0 ? lastLogo + 1 : firstText;
  const units = unitsOf(blocks);
  const unitOf = (index: number) => units.find(({ places }) => places.includes(index))?.places ?? [];
  const areApart = unitOf(above) !== unitOf(below);
  // A caption names one table. That of a new text right beside it takes the place of the old one.
  const isExchangedAtEnd = (index: number) => {
    const block = blocks[index] as Element;
    return (
      index < below && (tableAtEnd === "text" ? block.localName === "tbl" : picturesIn(block).length > 0)
    );
  };
  const shown = tableAtEnd ? unitOf(below).findLast(isExchangedAtEnd) : undefined;
  const named = hasThingAtStart
    ? unitOf(above).find((index) => index > above && isThing(blocks[index] ?? null))
    : undefined;
  const [last, first] = areApart
    ? [unitOf(above).at(-1) ?? above, shown === undefined ? (unitOf(below)[0] ?? below) : shown + 1]
    : [above, below];
  // A new caption takes the place of the old one, though that belongs to the figure above.
  const isOld = (index: number) =>
    captions.includes(CAPTION.exec(textOf(blocks[index] as Element))?.[1] ?? "");
  const old = unitOf(above).filter((index) => index > above);
  const other = old.find((index) => !isOld(index)) ?? blocks.length;
  const exchanged = old.filter((index) => index < other);
  let from = after ? (exchanged[0] ?? named ?? last + 1) : start;
  let to = exchanged.length ? from + exchanged.length : Math.max(from, before ? first : blocks.length);
  // An empty line beside a paragraph that stays belongs to it. Where all are empty, they are the room for the text.
  // So does a signature above the name, or a logo, but no figure, which has a caption.
  const isFigure = (index: number) =>
    isPicture(blocks[index] ?? null) &&
    units.some(({ places, isCaptioned }) => isCaptioned && places.includes(index));
  const isEmpty = (index: number) => {
    const block = blocks[index];
    return block?.localName === "p" && !textOf(block).trim() && !isFigure(index);
  };
  const isRoom = blocks.slice(from, to).every((_, index) => isEmpty(from + index));
  const isPartOfRoom = (index: number) => isRoom && !isPicture(blocks[index] ?? null);
  const heading = blocks[above];
  const isAnswer = isRoom && heading !== undefined && emptySectionBelow(heading) === blocks[from];
  if (after && !isAnswer)
    while (from < to && isEmpty(from) && !(from > last + 1 && isPartOfRoom(from))) from += 1;
  if (before && !isAnswer)
    while (from < to && isEmpty(to - 1) && !(to < first && isPartOfRoom(to - 1))) to -= 1;
  // What is added behind a line stands on the same pages, which may end there. A chapter stands on those of the next one.
  const endsPages = (block: Element, index: number) =>
    sectionIn(block) !== undefined ||
    (!endsPage && (index === last ? breakAtEnd(block) !== undefined : hasBreak(block)));
  const endOfPages = blocks.findIndex(
    (block, index) => index >= last && index < first && endsPages(block, index),
  );
  const [lineOfEnd, next] = [blocks[endOfPages], blocks[below]];
  const isAdded = Boolean(after && before && hasWords && isRoom);
  const isOnPagesAbove =
    isAdded &&
    lineOfEnd &&
    next &&
    (!isChapterAbove(next) || (sectionIn(lineOfEnd) && turnsAcross(body, lineOfEnd)));
  if (isOnPagesAbove) {
    const most = Math.max(endOfPages, last + 1);
    [from, to] = [Math.min(from, most), Math.min(to, most)];
  }
  const end = childrenOf(body).find(({ localName }) => localName === "sectPr") ?? null;
  const figures = blocks.filter((block, index) => isFigure(index) || hasOwnCaption(block));
  return {
    place: blocks[to] ?? end,
    /** The line above, when the end of its pages has to come behind the new text. */
    lastOfPages: isOnPagesAbove && endOfPages === last ? lineOfEnd : undefined,
    replaced: blocks.slice(from, to),
    figures,
    /** All between the two lines. */
    pictures: blocks.slice(above + 1, below < 0 ? undefined : below).flatMap(picturesIn),
    neighbours: [blocks[above], blocks[below]],
    unitOf: unitFinder(blocks, units),
  };
}
