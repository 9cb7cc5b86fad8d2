/* A translation may run from the other side than the text in whose place it stands. */
import type { Document, Element } from "@xmldom/xmldom";
import {
  blockDirections,
  type Direction,
  directionOf,
  directionOfLines,
  directionOfMost,
  directionWithin,
  hasReversedWord,
  isFigure,
  isReadFromRight,
  partsForRuns,
  partsOfLineInOrder,
  unclearRowsIn,
  withNumbersInPlace,
  withSignsInParts,
} from "../../../shared/text-direction/index.ts";
import { hasReversedLetter } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { isReversedSheet, sheetParts } from "../sheets/sheet-text.ts";
import { asRemark } from "../sheets/texts-of-cells.ts";
import { inheritedAlignment } from "../slides/alignment.ts";
import { settingsFor } from "../word/faces.ts";
import { watchLabels } from "./labels-of-answers.ts";
import { formatsFor } from "./new-paragraphs.ts";
import {
  childOf,
  childrenOf,
  formatArabic,
  formatAsArabic,
  formulaAround,
  linesOfParagraph,
  nearest,
  piecesAndBreaksOf,
  piecesOf,
  setText,
  textOfParagraph,
  textOfPiece,
} from "./paragraphs.ts";
import { markLike, runWith, type Tracking, trackFormat } from "./tracked-changes.ts";

/** Word wants its settings in order. These stand behind the one named. */
const AFTER_JC = ["textDirection", "textAlignment", "textboxTightWrap", "outlineLvl", "divId", "cnfStyle"];
/**
 * The lists are built from the back to the front: what may stand behind `jc` may also stand behind
 * `bidi`, so the shorter list is spread into the longer one.
 */
const AFTER_BIDI = [
  ...["adjustRightInd", "snapToGrid", "spacing", "ind", "contextualSpacing", "mirrorIndents"],
  ...["suppressOverlap", "jc", ...AFTER_JC, "rPr", "sectPr", "pPrChange"],
];
const AFTER_SIZE = [
  ...["highlight", "u", "effect", "bdr", "shd", "fitText", "vertAlign", "rtl", "cs", "em", "lang"],
  ...["eastAsianLayout", "specVanish", "oMath", "rPrChange"],
];
const AFTER_TYPEFACE = [
  ...["b", "bCs", "i", "iCs", "caps", "smallCaps", "strike", "dstrike", "outline", "shadow", "emboss"],
  ...["imprint", "noProof", "snapToGrid", "vanish", "webHidden", "color", "spacing", "w", "kern", "position"],
];
/**
 * For each setting that is written here, the names that have to follow it. `insertInOrder` puts a
 * new element before the first of these that it finds. With `spacing` and `jc` present, a new
 * `bidi` goes before `spacing`. A name left out of a list would let the new element land behind
 * it, out of order.
 */
const BEHIND = {
  pBdr: [
    ...["shd", "tabs", "suppressAutoHyphens", "kinsoku", "wordWrap", "overflowPunct", "topLinePunct"],
    ...["autoSpaceDE", "autoSpaceDN", "bidi", ...AFTER_BIDI],
  ],
  left: ["start", "bottom", "right", "end", "between", "bar"],
  right: ["end", "between", "bar"],
  bidi: AFTER_BIDI,
  jc: [...AFTER_JC, "rPr", "sectPr", "pPrChange"],
  rFonts: [...AFTER_TYPEFACE, "sz", "szCs", ...AFTER_SIZE],
  sz: ["szCs", ...AFTER_SIZE],
  szCs: AFTER_SIZE,
  rtl: ["cs", "em", "lang", "eastAsianLayout", "specVanish", "oMath", "rPrChange"],
  lang: ["eastAsianLayout", "specVanish", "oMath", "rPrChange"],
  bidiVisual: [
    ...["tblStyleRowBandSize", "tblStyleColBandSize", "tblW", "jc", "tblCellSpacing", "tblInd", "tblBorders"],
    ...["shd", "tblLayout", "tblCellMar", "tblLook", "tblCaption", "tblDescription", "tblPrChange"],
  ],
};

/**
 * The direction is the one that the paragraph is to get, not the one that it has.
 */
interface Turned {
  readonly paragraph: Element;
  readonly direction: Direction;
}

/**
 * Turns the paragraphs that have changed their direction, and their tables. `before` has the old texts. In tracked changes
 * the old words stay as they are.
 */
export async function turnText(
  file: OfficePackage,
  paragraphs: readonly Element[],
  before: ReadonlyMap<Element, string>,
  tracking: Tracking | null,
): Promise<void> {
  const compared = compare(paragraphs, before);
  // Places that held no letter or digit and now do, such as "____" that became "Lina Khan". A
  // paragraph that `before` doesn't know is no answer.
  const answers = new Set(
    paragraphs.filter((one) => isPlaceAlone(before.get(one)) && !isPlaceAlone(textOfParagraph(one))),
  );
  // Answers are left to `turnAnswers`, which also looks at the labels around them. Turned here as
  // well, they would lose the side chosen there.
  const turned = compared.flatMap(turnedIn).filter(({ paragraph }) => !answers.has(paragraph));
  const styles = file.has("word/styles.xml") ? await file.part("word/styles.xml") : null;
  const slides = await slidesIn(file);
  // Comes before the loop that turns the other paragraphs, so the labels still have the settings
  // of the file when their side is read.
  const answered = await turnAnswers(file, paragraphs, { answers, styles, tracking });
  for (const one of turned) {
    const slide = slides.get(one.paragraph.ownerDocument);
    // The prefix "a" marks text of drawings and slides, which keeps its direction in attributes.
    // Where such text stands in no slide part, `slide` is undefined and the paragraph stays as it
    // is.
    if (one.paragraph.prefix !== "a")
      trackFormat(one.paragraph, "pPr", { tracking, change: () => turnInWord(one, styles, tracking) });
    // A slide's number stays where it is.
    else if (slide && elementsIn(one.paragraph, "fld").length === 0) await turnOnSlide(file, slide, one);
  }
  // A line with Arabic words may have got a telephone number.
  const fromRight = new Set([
    ...answered,
    ...turned.filter(({ direction }) => direction === "rtl").map(({ paragraph }) => paragraph),
  ]);
  for (const { paragraph, direction, old, text } of compared.flat()) {
    // Those from the right have had their numbers put in order while they were turned. A paragraph
    // turned to the left does come through here and has its numbers seen to now.
    if (text === before.get(paragraph) || fromRight.has(paragraph)) continue;
    // It has no letter by which it could be compared.
    const isFromRight = isReadFromRight(text) && directionSet(paragraph, styles) === "rtl";
    // A paragraph that was "ltr" and was not turned counts as "ltr" even if its words alone say
    // "rtl", because its settings still run from the left.
    const now = isFromRight ? "rtl" : old === "rtl" ? direction : "ltr";
    // With tracked changes, `isNew` lets the signs go into inserted pieces alone. Without them,
    // the rows that were not in the old text are named too.
    if (!tracking) keepNumbers(paragraph, now, styles, newRowsIn(text, before.get(paragraph)));
    else if (now === "ltr") keepNumbersInPlace(paragraph, isNew);
  }
  if (file.has("xl/workbook.xml")) await turnSheets(file, before);
  const inTables = turned.map(({ paragraph }) => nearest(paragraph, ["tbl"]));
  for (const table of new Set(inTables)) {
    // A table turns once at least half of its paragraphs have turned: of four, two are enough and
    // one is not. The first turned paragraph in it gives the direction.
    const count = inTables.filter((one) => one === table).length;
    const direction = turned[inTables.indexOf(table)]?.direction;
    if (table && direction && 2 * count >= elementsIn(table, "p").length)
      trackFormat(table, "tblPr", { tracking, change: () => turnTable(table, direction) });
  }
  // Text outside the inserted marks keeps its format, so that rejecting the changes gives back the
  // old look.
  if (tracking)
    for (const { paragraph } of turned)
      for (const mark of elementsIn(paragraph, "ins")) elementsIn(mark, "rPr").forEach(formatArabic);
  else if (turned.length && file.has("word/document.xml")) {
    // Counts whole texts that have a reversed letter. The document is taken for a translation into
    // Arabic if its turned paragraphs hold more of such text than all the old texts did. Then the
    // parts directly under `word/`, styles included, get the Arabic format, and otherwise just the
    // turned paragraphs.
    const lengthOf = (texts: readonly string[]) => texts.filter(hasReversedLetter).join("").length;
    // What was Arabic before keeps the look that its readers know.
    const isTranslated =
      lengthOf(turned.map(({ paragraph }) => textOfParagraph(paragraph))) > lengthOf([...before.values()]);
    const all = isTranslated
      ? await Promise.all(file.names(/^word\/\w+\.xml$/).map((name) => file.part(name)))
      : turned.map(({ paragraph }) => paragraph);
    for (const one of all) elementsIn(one, "rPr").forEach(formatArabic);
  }
}

/**
 * Keyed by the document, so that a paragraph finds its slide through `ownerDocument`. This works
 * as long as `file.part` hands out the same object that the paragraphs belong to.
 */
async function slidesIn(file: OfficePackage): Promise<ReadonlyMap<Document | null, string>> {
  const slides = new Map<Document | null, string>();
  for (const name of file.names(/^ppt\/slides\/[\w-]+\.xml$/)) slides.set(await file.part(name), name);
  return slides;
}

/** What stood there before, as the fees of last year's letter, stays as its readers know it. */
export const newRowsIn = (text: string, before = ""): string[] =>
  unclearRowsIn(text).filter((row) => !before.includes(row));

/**
 * `direction` and `old` come from the words, now and before, not from the settings in the file.
 * `isKept` can be written because it depends on the next paragraph, which is not there yet when
 * the entry is made.
 */
interface Compared extends Turned {
  readonly old: Direction;
  readonly text: string;
  readonly lines: string;
  readonly isNew: boolean;
  /** It stays as it is, with its translation in a new paragraph below. */
  isKept: boolean;
}

/** The header and footer of a letterhead stay as they are when the letter is translated. */
function compare(paragraphs: readonly Element[], before: ReadonlyMap<Element, string>): Compared[][] {
  const parts = new Map<unknown, { paragraph: Element; former: string }[]>();
  // Starts with the first old text, so that a new paragraph at the very top has something to be
  // compared with.
  let [last = ""] = before.values();
  for (const paragraph of paragraphs) {
    if (paragraph.localName !== "p") continue;
    // A new one has the format of that above it.
    last = before.get(paragraph) ?? last;
    const root = paragraph.ownerDocument?.documentElement;
    // A header or footer is judged by itself. Everything else shares the key null and is judged
    // together.
    const part = /^(?:hdr|ftr)$/.test(root?.localName ?? "") ? root : null;
    const own = parts.get(part) ?? [];
    own.push({ paragraph, former: last });
    parts.set(part, own);
  }
  return [...parts.values()].map((own) => {
    const old = directionsAmongEachOther(own.map(({ former }) => former));
    const lines = own.map(({ paragraph }) => linesOfParagraph(paragraph));
    const all = directionsAmongEachOther(lines).map((direction, index): Compared => {
      const { paragraph } = own[index] as (typeof own)[number];
      const isNew = !before.has(paragraph);
      const text = textOfParagraph(paragraph);
      return {
        paragraph,
        direction,
        old: old[index] ?? "ltr",
        text,
        lines: lines[index] ?? "",
        isNew,
        isKept: false,
      };
    });
    // An unchanged paragraph with a new one right below it is the original above its translation.
    // The last one has nothing below it and is not kept.
    for (const [index, above] of all.entries())
      if (all[index + 1]?.isNew) above.isKept = above.text === before.get(above.paragraph);
    return all;
  });
}

/** Names turn a line only in a text that runs from their side. */
function directionsAmongEachOther(texts: readonly string[]): Direction[] {
  const around = directionOfLines(texts.join("\n"));
  // In a text from the left, `around` decides where the words of a line leave it open. Otherwise
  // each line is judged on its own.
  return texts.map((text) => (around === "ltr" ? directionOf(text, around) : directionOfLines(text)));
}

function turnedIn(all: readonly Compared[]): Turned[] {
  const changed = all.filter(({ direction, old }) => direction !== old);
  const lengthOf = (some: typeof all) => some.reduce((sum, { text }) => sum + text.length, 0);
  // The first changed paragraph gives the direction for the whole text, if more than half of its
  // characters stand in changed paragraphs. With 50 of 100 characters changed, single paragraphs
  // are turned; with 51, the text is treated as a whole.
  const around = changed[0]?.direction;
  if (!around || 2 * lengthOf(changed) <= lengthOf(all)) {
    const prevailing = directionOfLines(all.map(({ lines }) => lines).join("\n"));
    // An English name in an Arabic letter stays on its side.
    return changed.filter(({ lines, direction }) => directionWithin(prevailing, lines) === direction);
  }
  // Names, figures and empty lines go with a text that was translated as a whole, or with a foreign sentence beside them.
  const directions = blockDirections(
    around,
    all.map(({ lines }) => lines),
  );
  // Those that already had the new direction by their words are returned too, since their settings
  // may not say so yet. A kept original goes with its old direction.
  return all
    .map((one, index) => ({ ...one, direction: one.isKept ? one.old : (directions[index] ?? around) }))
    .filter(({ direction, old }) => direction !== old || direction === around);
}

/**
 * Whether it stands in a tracked insertion. Unlike the field of the same name, it tells nothing
 * about the paragraph.
 */
export const isNew = (piece: Element) => nearest(piece, ["ins"]) !== null;

function turnInWord(
  { paragraph, direction }: Turned,
  styles: Document | null,
  tracking: Tracking | null,
): void {
  // Sets `bidi` on the paragraph and `rtl` on its runs, because Word needs both. A figure alone is
  // just moved to the right, as its digits read from the left in any text. With a list number it
  // is turned after all, so that the number changes sides too.
  const settings = settingsOf(paragraph, "pPr");
  const isReversed = direction === "rtl";
  if (isReversed && isFigure(textOfParagraph(paragraph)) && !childOf(settings, "numPr")) {
    if (/^(?:left|start)?$/.test(childOf(settings, "jc")?.getAttribute("w:val") ?? ""))
      set(settings, "jc", "right");
    return;
  }
  // Has to stand before `bidi` is written, since `directionSet` reads it. A paragraph that already
  // runs this way keeps its borders; swapping them again would put them on the wrong side.
  if (directionSet(paragraph, styles) !== direction) turnBorders(paragraph, styles);
  // The "0" is written out, because a missing element would let a style's `bidi` through.
  set(settings, "bidi", isReversed ? "1" : "0");
  // A heading stays above its figures, which do not turn.
  const isAbove = nearest(paragraph, ["tc"]) && childOf(settings, "jc")?.getAttribute("w:val") === "right";
  // The "left" set here is taken away again just below. So a heading in a cell that had "right"
  // ends without an alignment of its own, and as a reversed paragraph it starts on the right.
  if (isReversed && isAbove) set(settings, "jc", "left");
  // Office programs disagree on what left means in a reversed paragraph.
  const alignment = childOf(settings, "jc");
  if (isReversed && alignment?.getAttribute("w:val") === "left") settings.removeChild(alignment);
  // Comes before the loop, because it splits runs. The loop then meets the new pieces and gives
  // "0" to the runs that hold numbers.
  const groups = isReversed ? keepDigitsInOrder(paragraph, tracking) : new Set();
  for (const piece of piecesOf(paragraph)) {
    const run = nearest(piece, ["r"]);
    if (run && (!tracking || isNew(run)))
      set(settingsOf(run, "rPr"), "rtl", isReversed && !groups.has(run) ? "1" : "0");
  }
}

/** Whether a paragraph is there to be filled in, and has no direction by its words. */
export const isPlaceAlone = (text: string | undefined): boolean =>
  text !== undefined && !/[\p{L}\p{N}]/u.test(text);

/**
 * Slides write "l" and "r", Word "left" and "right" or "start" and "end". What matches neither,
 * such as centred or justified text, is treated apart.
 */
const IS_LEFT = /^(?:l|left|start)$/;
const IS_RIGHT = /^(?:r|right|end)$/;
/**
 * Limits the labels whose alignment is looked up. The language is still taken from the texts of
 * all labels.
 */
const MOST_LABELS = 40;

interface Around {
  readonly language: Direction;
  /** Undefined where as many labels stand on the one side as on the other. */
  readonly side: "left" | "right" | undefined;
  /** As they are set for single labels. */
  readonly alignments: ReadonlySet<string>;
}

/**
 * The words of an answer tell how it runs. On which side it stands, its place tells, or else what stands around it. Answers those
 * that run from the right now, with their numbers in order.
 */
export async function turnAnswers(
  file: OfficePackage,
  paragraphs: readonly Element[],
  {
    answers,
    styles,
    tracking = null,
  }: { answers: ReadonlySet<Element>; styles: Document | null; tracking?: Tracking | null },
): Promise<Element[]> {
  const fromRight: Element[] = [];
  const labelsOf = watchLabels(paragraphs, answers);
  const slides = await slidesIn(file);
  // Answers that get the same list of labels share one result. The key is the list itself, not its
  // contents.
  const known = new Map<readonly Element[], Around>();
  for (const paragraph of answers) {
    if (paragraph.localName !== "p") continue;
    const labels = labelsOf(paragraph);
    const around = known.get(labels) ?? aroundOf(labels, answers, styles);
    known.set(labels, around);
    const text = linesOfParagraph(paragraph);
    const direction = directionWithin(around.language, text);
    // A text with a letter but no reversed word, or a figure, reads rightly from the left even in
    // an Arabic form. "Lina Khan" and "050 123 4567" therefore get at most an alignment, while "4
    // سبورات (ضروري)" is reversed.
    const hasOwnOrder = !hasReversedWord(text) && (/\p{L}/u.test(text) || isFigure(text));
    const isReversed = direction === "rtl" && !hasOwnOrder;
    const slide = slides.get(paragraph.ownerDocument);
    if (slide && direction === "rtl") await turnAnswerOnSlide(file, slide, { paragraph, around });
    if (paragraph.prefix !== "w") continue;
    const change = () => {
      // Read before anything is changed, since `turnAnswer` rewrites the very settings that tell
      // the side.
      const side = sideOfAnswer(paragraph, around, styles);
      if (isReversed) turnAnswer(paragraph, { side, styles, tracking });
      else if (side === "right" && around.language === "rtl" && (direction === "rtl" || isInCell(paragraph)))
        set(settingsOf(paragraph, "pPr"), "jc", "right");
    };
    trackFormat(paragraph, "pPr", { tracking, change });
    // Answers on slides are not among those returned; `turnText` goes on to look at their numbers
    // itself.
    if (isReversed) fromRight.push(paragraph);
  }
  return fromRight;
}

const isInCell = (paragraph: Element) => nearest(paragraph, ["tc"]) !== null;

function aroundOf(
  labels: readonly Element[],
  answers: ReadonlySet<Element>,
  styles: Document | null,
): Around {
  const texts = labels.map(linesOfParagraph);
  // Labels that are answers themselves are left out here, as their alignment may already have been
  // changed.
  const some = labels.filter((one) => !answers.has(one)).slice(0, MOST_LABELS);
  // Above zero if more labels stand on the right. Three of five give 1 and "right", one of five
  // gives -3 and "left", two of four give 0 and leave the side undefined.
  const lead = 2 * some.filter((one) => standsRight(one, styles)).length - some.length;
  return {
    // Of a template that holds nothing but places, names alone tell no language.
    language: some.length ? directionOfLines(texts.join("\n")) : (directionOfMost(texts) ?? "ltr"),
    side: lead ? (lead > 0 ? "right" : "left") : undefined,
    alignments: new Set(some.map(ownAlignment)),
  };
}

function standsRight(paragraph: Element, styles: Document | null): boolean {
  const [alignment, isReversed] = [alignmentOf(paragraph, styles), directionSet(paragraph, styles) === "rtl"];
  // On a slide, "r" means the right of the page. In Word, the alignment turns with the paragraph:
  // a reversed one without alignment stands on the right, and with "right" it stands on the left.
  // Centred text counts for the side from which it runs.
  if (paragraph.prefix === "a" && alignment !== "ctr") return IS_RIGHT.test(alignment);
  return isReversed !== IS_RIGHT.test(alignment);
}

/**
 * Word keeps it in a `jc` element, a slide in the `algn` attribute. It is "" if the paragraph
 * itself sets none.
 */
function ownAlignment(paragraph: Element): string {
  const settings = childOf(paragraph, "pPr");
  return (settings && childOf(settings, "jc")?.getAttribute("w:val")) ?? settings?.getAttribute("algn") ?? "";
}

/**
 * What the paragraph says itself goes first, then the first of its formats that has a `jc`.
 */
const alignmentOf = (paragraph: Element, styles: Document | null): string =>
  ownAlignment(paragraph) ||
  (formatsFor(paragraph, styles).flatMap((format) => childOf(format, "jc")?.getAttribute("w:val") ?? [])[0] ??
    "");

/** Null where it stays as it is set, since its place runs from the right already, is justified or stands in the middle. */
function sideOfAnswer(
  paragraph: Element,
  { side, alignments }: Around,
  styles: Document | null,
): Around["side"] | null {
  const [own, alignment] = [ownAlignment(paragraph), alignmentOf(paragraph, styles)];
  // The order of these checks matters: a direction or alignment of the place's own goes before the
  // labels, and these are asked last. A "left" that the labels have as well tells nothing and is
  // passed over.
  if (directionSet(paragraph, styles) === "rtl") return null;
  if (IS_RIGHT.test(alignment)) return "right";
  if (alignment && !IS_LEFT.test(alignment)) return null;
  // Some programs write "left" into each paragraph.
  if (IS_LEFT.test(own) && !alignments.has(own)) return "left";
  return isArabicSentence(paragraph) ? "right" : side;
}

/**
 * A short answer such as "4 سبورات (ضروري)" does not count as one, so in an English form it stays
 * on the side of the labels.
 */
const isArabicSentence = (paragraph: Element) => directionOfMost([linesOfParagraph(paragraph)]) === "rtl";

function turnAnswer(
  paragraph: Element,
  {
    side,
    styles,
    tracking,
  }: { side: Around["side"] | null; styles: Document | null; tracking: Tracking | null },
): void {
  // Kept before `turnInWord`, which may change or remove it, so that it can be put back where
  // `side` is null.
  const own = ownAlignment(paragraph);
  turnInWord({ paragraph, direction: "rtl" }, styles, tracking);
  for (const fresh of tracking ? elementsIn(paragraph, "ins") : [paragraph])
    elementsIn(fresh, "rPr").forEach(formatArabic);
  const settings = settingsOf(paragraph, "pPr");
  // By now the paragraph has no alignment of its own, so `alignmentOf` gives that of its style. A
  // "right" from there would mean the left in a reversed paragraph, and an explicit "start"
  // overrules it.
  remove(...childrenOf(settings).filter(({ localName }) => localName === "jc"));
  // In a reversed paragraph, lines start on the right.
  const inherited = IS_RIGHT.test(alignmentOf(paragraph, styles)) ? "start" : "";
  // Null puts back what was there, "left" becomes "end", and the right side needs nothing unless
  // the style gets in the way.
  const alignment = side === null ? own : side === "left" ? "end" : inherited;
  if (alignment) set(settings, "jc", alignment);
}

async function turnAnswerOnSlide(
  file: OfficePackage,
  slide: string,
  { paragraph, around }: { paragraph: Element; around: Around },
): Promise<void> {
  const settings = settingsOf(paragraph, "pPr");
  // A direction that is set already, even "0", is respected.
  if (settings.hasAttribute("rtl")) return;
  // `turnOnSlide` turns "l" into "r", so the old value is kept here and written back where the
  // labels stand on the left and the answer is no sentence.
  const alignment = ownAlignment(paragraph);
  await turnOnSlide(file, slide, { paragraph, direction: "rtl" });
  if (IS_LEFT.test(alignment) && around.side === "left" && !isArabicSentence(paragraph))
    settings.setAttribute("algn", alignment);
}

/** They stay on their side of the page, so the bar beside a quotation would stand where its lines end. */
function turnBorders(paragraph: Element, styles: Document | null): void {
  const formats = formatsFor(paragraph, styles).flatMap((format) => childOf(format, "pBdr") ?? []);
  // Each side takes the border of the first format that has one. They are copied before anything
  // is written, or else the second side would get back what the first has just received.
  const [left, right] = ["left", "right"].map((side) => {
    const [border] = formats.flatMap((one) => childOf(one, side) ?? []);
    return border?.cloneNode() as Element | undefined;
  });
  if (!left && !right) return;
  const settings = settingsOf(paragraph, "pPr");
  const own = childOf(settings, "pBdr") ?? insertInOrder(settings, "pBdr");
  for (const [side, border] of [
    ["left", right],
    ["right", left],
  ] as const) {
    const turned = childOf(own, side) ?? insertInOrder(own, side);
    // Goes through a copy, because removing an attribute shortens the live list.
    for (const { name } of [...turned.attributes]) turned.removeAttribute(name);
    // With no border on the other side, this "none" stays and hides the one from the style. A bar
    // on the left alone thus moves to the right and leaves nothing behind.
    turned.setAttribute("w:val", "none");
    for (const { name, value } of border?.attributes ?? []) turned.setAttribute(name, value);
  }
}

/** An equation has an order of its own. */
const partsOfPieces = (pieces: readonly Element[], named?: readonly string[]): string[][] =>
  partsOfLineInOrder(
    pieces.map((piece) => {
      const text = textOfPiece(piece);
      // Line breaks of the same length stand in for the equation, so its text takes no part in the
      // ordering while the offsets stay right.
      return formulaAround(piece) ? "\n".repeat(text.length) : text;
    }),
    named,
  );

/** Word goes by the run that a number stands in, so each expression gets a run of its own. */
function keepDigitsInOrder(
  paragraph: Element,
  tracking: Tracking | null = null,
  named?: readonly string[],
): Set<Element> {
  // Gives back the runs that have to run from the left. In a piece's parts, words stand at even
  // places and expressions at odd ones. From "ab ", "9", " cd ", "10", the first run is cut at 3
  // to 4. `start` then goes back to 0, as the count begins anew in what is left, and the second is
  // cut at 4 to 6.
  const runs = new Set<Element>();
  const pieces = piecesAndBreaksOf(paragraph);
  const line = partsOfPieces(pieces, named);
  const signed = withSignsInParts(line);
  for (const [index, written] of line.entries()) {
    let rest = pieces[index];
    let start = 0;
    const isOwn = rest && (!tracking || isNew(rest));
    const inOrder = signed[index] ?? [];
    // Signs go into the words at once. The expressions stay as written until their runs are cut,
    // so that the offsets fit the text in the piece.
    const typed = written.map((part, place) => (isOwn && place % 2 === 0 && inOrder[place]) || part);
    if (rest && typed.join("") !== written.join("")) rest.textContent = typed.join("");
    const [parts, shown] = isOwn ? [partsForRuns(typed), partsForRuns(inOrder)] : [typed, inOrder];
    for (let place = 1; rest && place < parts.length; place += 2) {
      const [before = "", expression = ""] = parts.slice(place - 1);
      start += before.length;
      // A left-to-right mark beside it holds the number already, so it needs no run of its own and
      // is just counted.
      if (before.endsWith("\u200e") || expression.startsWith("\u200e")) {
        start += expression.length;
        continue;
      }
      const run = runWith(rest, start, start + expression.length);
      start = 0;
      const [own] = elementsIn(run, "t");
      // An old number may not be rewritten in tracked changes, so it gets its sign as an insertion
      // in front.
      if (tracking && !isNew(run)) addSign(run, tracking);
      else if (own) setText(own, shown[place] ?? expression);
      runs.add(run);
      rest = run.nextSibling ? elementsIn(run.nextSibling as Element, "t")[0] : undefined;
    }
  }
  return runs;
}

/** Before a number that nobody has written anew. */
export function addSign(run: Element, tracking: Tracking): void {
  // A copy of the run, so that the sign has the same format as the number. It stands in a mark of
  // its own and can be rejected without touching the number.
  const sign = run.cloneNode(true) as Element;
  for (const text of elementsIn(sign, "t")) setText(text, "\u200e");
  const mark = markLike(run, "ins", tracking);
  run.parentNode?.insertBefore(mark, run);
  mark.appendChild(sign);
}

async function turnOnSlide(
  file: OfficePackage,
  slide: string,
  { paragraph, direction }: Turned,
): Promise<void> {
  const settings = settingsOf(paragraph, "pPr");
  const shape = nearest(paragraph, ["sp"]);
  const level = Number(settings.getAttribute("lvl") ?? 0);
  // Its own alignment, or else the inherited one. Text outside a shape, as in the cells of a
  // table, counts as "l".
  const alignment =
    settings.getAttribute("algn") || (shape ? await inheritedAlignment(file, slide, { shape, level }) : "l");
  const [from, to] = direction === "rtl" ? ["l", "r"] : ["r", "l"];
  // Just the side where lines used to start is changed, so centred text stays in the middle.
  if (alignment === from) settings.setAttribute("algn", to);
  // A bullet would stay on the left if its paragraph were not reversed. So a figure that may have
  // one is turned like a text, and another keeps running from the left but is still aligned to the
  // right.
  const mayHaveBullet =
    Number(settings.getAttribute("marL")) > 0 || (shape && elementsIn(shape, "ph").length > 0);
  const isFigureAlone = !mayHaveBullet && isFigure(textOfParagraph(paragraph));
  const isReversed = direction === "rtl" && !isFigureAlone;
  settings.setAttribute("rtl", isReversed ? "1" : "0");
  if (isReversed) keepNumbersInOrder(paragraph);
}

function keepNumbersInOrder(paragraph: Element, styles: Document | null = null, named?: readonly string[]) {
  if (paragraph.prefix === "w") {
    // In Word, numbers get runs of their own; on slides, further down, signs in the text have to
    // do.
    const fromLeft = keepDigitsInOrder(paragraph, null, named);
    for (const run of fromLeft) runFromLeft(run, styles);
    // Word sets each run from the left that doesn't say otherwise, and here no letter speaks against it.
    const isFromRight = isReadFromRight(textOfParagraph(paragraph));
    for (const piece of isFromRight ? piecesOf(paragraph) : []) {
      const run = nearest(piece, ["r"]);
      if (!run || fromLeft.has(run)) continue;
      const settings = settingsOf(run, "rPr");
      set(settings, "rtl", "1");
      formatArabic(settings);
    }
    return;
  }
  const pieces = piecesAndBreaksOf(paragraph);
  // There is one list of parts for each piece, so the index leads back to it. Pieces that don't
  // change and equations are not written.
  for (const [index, parts] of withSignsInParts(partsOfPieces(pieces, named)).entries()) {
    const piece = pieces[index];
    if (piece && !formulaAround(piece) && parts.join("") !== textOfPiece(piece))
      setText(piece, parts.join(""));
  }
}

/** It still looks like the Arabic words around it, wherever these have that from. */
export function runFromLeft(run: Element, styles: Document | null): void {
  // Word takes typeface and size from `cs` and `szCs` for a run from the right, and from the plain
  // settings for others. So what is seen now is written into the run before `rtl` goes to "0". A
  // run that was not reversed needs none of this.
  const settings = settingsOf(run, "rPr");
  const reversed = childOf(settings, "rtl");
  if (reversed && isOn(reversed.getAttribute("w:val"))) {
    const [piece = run] = elementsIn(run, "t");
    const seen = settingsFor(styles)(piece);
    const [typeface, size] = [seen.get("cs"), seen.get("szCs")];
    if (typeface && typeface !== seen.get("ascii")) {
      const fonts = childOf(settings, "rFonts") ?? insertInOrder(settings, "rFonts");
      // A name such as "minorBidi" points into the theme and belongs in another attribute than the
      // name of a typeface.
      fonts.setAttribute(OF_THEME.test(typeface) ? "w:cstheme" : "w:cs", typeface);
    }
    if (size && (childOf(settings, "sz") || size !== seen.get("sz"))) set(settings, "szCs", size);
    formatAsArabic(settings);
  }
  set(settings, "rtl", "0");
}
const OF_THEME = /^(?:major|minor)[A-Z]/;

/** Those that Arabic words in the same line would turn, and the `named` ones. */
export function keepNumbers(
  paragraph: Element,
  direction: Direction,
  styles: Document | null = null,
  named?: readonly string[],
): void {
  if (direction === "ltr") keepNumbersInPlace(paragraph, undefined, named);
  else keepNumbersInOrder(paragraph, styles, named);
}

/** Of a workbook's cells. In an Arabic one, they run from the right. */
export async function keepAmountsOfRemarks(
  workbook: OfficePackage,
  texts: readonly Element[],
): Promise<void> {
  const remarks = texts
    .filter((one) => one.localName !== "p")
    .filter((one) => {
      // Only texts that `asRemark` would change are of interest here.
      const written = textOfParagraph(one);
      return asRemark(written) !== written;
    });
  if (!remarks.length) return;
  const parts = [...(await sheetParts(workbook)).values()];
  const sheets = await Promise.all(parts.map((part) => workbook.text(part)));
  // One sheet that runs from the right is enough to leave all remarks alone.
  if (!sheets.some(isReversedSheet)) for (const one of remarks) keepNumbersInPlace(one);
}

/** As the file has it, whatever the words. */
export function directionSet(paragraph: Element, styles: Document | null): Direction {
  if (paragraph.prefix === "a") {
    // Without the attribute, a slide's paragraph is judged by its words, "ltr" if these leave it
    // open. For Word, the words don't count.
    const own = childOf(paragraph, "pPr")?.getAttribute("rtl");
    return own ? (isOn(own) ? "rtl" : "ltr") : directionOf(textOfParagraph(paragraph), "ltr");
  }
  // The first format that has a `bidi` decides, even if it switches it off.
  const [bidi] = formatsFor(paragraph, styles).flatMap((format) => childOf(format, "bidi") ?? []);
  return bidi && isOn(bidi.getAttribute("w:val")) ? "rtl" : "ltr";
}

/**
 * Null gives true, since an element without a value is switched on.
 */
const isOn = (value: string | null) => !/^(?:0|false|off)$/.test(value ?? "");

function keepNumbersInPlace(
  paragraph: Element,
  isOwn: (piece: Element) => boolean = () => true,
  named?: readonly string[],
): void {
  const pieces = piecesOf(paragraph);
  // All pieces are passed on, as a number is judged by the words around it, but just those that
  // `isOwn` accepts are written.
  const texts = pieces.map((piece) => piece.textContent ?? "");
  for (const [index, text] of withNumbersInPlace(texts, named).entries()) {
    const piece = pieces[index];
    if (piece && text !== texts[index] && isOwn(piece)) piece.textContent = text;
  }
}

/** A sheet whose texts have changed their direction begins on the other side, where its texts have room to go on. */
async function turnSheets(file: OfficePackage, before: ReadonlyMap<Element, string>): Promise<void> {
  const [sharedName] = file.names(/^xl\/sharedStrings\.xml$/);
  const shared = sharedName ? elementsIn(await file.part(sharedName), "si") : [];
  const parts = await Promise.all([...(await sheetParts(file)).values()].map((name) => file.part(name)));
  // Collects by number which cell formats are used for texts of either direction and which for
  // figures. One format may be in several sets.
  const formats = { rtl: new Set<string>(), ltr: new Set<string>(), figures: new Set<string>() };
  const directions = parts.map((part) => {
    const texts = elementsIn(part, "c").flatMap((cell) => {
      // For a cell of type "s", its value is a place in the shared strings; other texts stand in
      // the cell itself. "0" is a string and so counts as found. Cells with neither text nor value
      // are passed over.
      const index = cell.getAttribute("t") === "s" && elementsIn(cell, "v")[0]?.textContent;
      const text = index ? shared[Number(index)] : elementsIn(cell, "is")[0];
      const kind = text ? directionOf(textOfParagraph(text)) : "figures";
      if (text || elementsIn(cell, "v").length) formats[kind].add(cell.getAttribute("s") ?? "0");
      return text ?? [];
    });
    const direction = prevailingIn(texts.map(textOfParagraph));
    // Null marks a sheet whose texts run as before. One such sheet, or two that turned
    // differently, leaves the shared formats untouched further down.
    if (direction === prevailingIn(texts.map((one) => before.get(one) ?? ""))) return null;
    viewOf(part).setAttribute("rightToLeft", direction === "rtl" ? "1" : "0");
    return direction;
  });
  const [direction] = directions;
  // Sheets share their formats.
  if (!direction || directions.some((one) => one !== direction)) return;
  const [all] = elementsIn(await file.part("xl/styles.xml"), "cellXfs");
  for (const [index, format] of (all ? elementsIn(all, "xf") : []).entries()) {
    const isOf = (kind: keyof typeof formats) => formats[kind].has(`${index}`);
    // A format that figures use stays, or else they would move along with the texts.
    if (isOf("figures") || !(isOf("rtl") || isOf("ltr"))) continue;
    const alignment = settingsOf(format, "alignment");
    const [from, to] = direction === "rtl" ? ["left", "right"] : ["right", "left"];
    if (alignment.getAttribute("horizontal") === from) alignment.setAttribute("horizontal", to);
    // LibreOffice takes every text for one from the left.
    if (direction === "ltr") alignment.removeAttribute("readingOrder");
    else if (!isOf("ltr")) alignment.setAttribute("readingOrder", "2");
    format.setAttribute("applyAlignment", "1");
  }
}

function viewOf(sheet: Document): Element {
  const [view] = elementsIn(sheet, "sheetView");
  if (view) return view;
  // A new view has to stand before whichever of these comes first in the sheet, and it needs a
  // `workbookViewId`.
  const [next] = ["sheetFormatPr", "cols", "sheetData"].flatMap((name) => elementsIn(sheet, name));
  const [views, added] = [
    elementLike(next as Element, "sheetViews"),
    elementLike(next as Element, "sheetView"),
  ];
  added.setAttribute("workbookViewId", "0");
  next?.parentNode?.insertBefore(views, next);
  views.appendChild(added);
  return added;
}

function prevailingIn(texts: readonly string[]): Direction {
  const written = texts.filter((text) => /\p{L}/u.test(text));
  const fromRight = written.filter((text) => directionOf(text) === "rtl");
  // Texts without letters don't count, and a tie goes to "ltr": three of four from the right give
  // "rtl", two of four don't. No texts at all give "ltr".
  return 2 * fromRight.length > written.length ? "rtl" : "ltr";
}

function turnTable(table: Element, direction: Direction): void {
  const value = direction === "rtl" ? "1" : "0";
  const settings = settingsOf(table, "tblPr");
  // Word's tables have a setting for this. On a slide, the cells themselves change places,
  // together with the columns of the grid so that widths stay with their contents. Joined cells
  // rule that out, since a cell with `gridSpan` has to stay in front of those it covers.
  const isOnSlide = table.prefix === "a";
  if (!isOnSlide) set(settings, "bidiVisual", value);
  // LibreOffice shows the columns of a slide's table from the left, whatever the setting.
  else if (
    settings.hasAttribute("rtl") ||
    elementsIn(table, "tc").some((cell) => cell.hasAttribute("gridSpan"))
  )
    settings.setAttribute("rtl", value);
  else for (const row of [...elementsIn(table, "tr"), ...elementsIn(table, "tblGrid")]) reverseCells(row);
}

function reverseCells(row: Element): void {
  const cells = childrenOf(row).filter(({ localName }) => localName === "tc" || localName === "gridCol");
  // What follows the last cell stays behind the cells. Each one is moved before it, the last one
  // first, so a, b, c become c, b, a.
  const behind = cells.at(-1)?.nextSibling ?? null;
  for (const cell of cells.reverse()) row.insertBefore(cell, behind);
}

/**
 * Adds the element if it is missing, so even a look at the settings may change the file. It goes
 * in first, where Word wants `pPr`, `rPr` and `tblPr`.
 */
export const settingsOf = (element: Element, name: string): Element =>
  childOf(element, name) ?? (element.insertBefore(elementLike(element, name), element.firstChild) as Element);

export function set(settings: Element, name: keyof typeof BEHIND, value: string, attribute = "w:val"): void {
  (childOf(settings, name) ?? insertInOrder(settings, name)).setAttribute(attribute, value);
}

function insertInOrder(settings: Element, name: keyof typeof BEHIND): Element {
  // With none of the followers present, the new element goes to the end.
  const next = childrenOf(settings).find(({ localName }) => BEHIND[name].includes(localName ?? ""));
  return settings.insertBefore(elementLike(settings, name), next ?? null) as Element;
}
