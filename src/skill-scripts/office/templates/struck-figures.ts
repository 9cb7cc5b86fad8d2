/*
 * A figure or a table that goes, moves or takes the place of another as a whole is named as the extracted text shows it:
 * "[Picture]", and its captions.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import {
  beside,
  CAPTION,
  captionWordsOf,
  isEmptyLine,
  isPicture,
  isThing,
  type Side,
} from "../word/captions.ts";
import { isStanding } from "../word/changed-figures.ts";
import { MAIN } from "../word/clause-numbers.ts";
import { figuresIn, namedCaptions } from "../word/figure-units.ts";
import { bare, hasText, linesIn, picturesIn, textOf } from "../word/pictures.ts";
import { mendBookmarks, removeEmptied } from "./clauses.ts";
import { exchangeTexts, putBlocks, withLinesApart } from "./exchanged-texts.ts";
import { blocksBeside, lineCounter, lineOfSeveral } from "./lines-beside.ts";
import { strikeBlock } from "./moved-blocks.ts";
import { type InQuestion, putNamed, strikeNamed, thingsAround } from "./named-pictures.ts";
import { childrenOf, linesOfParagraph, textOfParagraph, textPartsOf } from "./paragraphs.ts";
import { PicturesInLines } from "./pictures-in-lines.ts";
import type { Tracking } from "./tracked-changes.ts";

/**
 * A line counts as a thing where nothing but marks stands in it: "[Picture]", "[Table: Prices]",
 * or several in a row. "[Picture 3]" matches neither this nor MARK_OF_THING, so numbered names
 * must have gone through strikeNamed before these tests are used.
 */
const THINGS = /^\s*(?:\[(?:Picture|Table)(?:: [^\n]*)?\]\s*)+$/;
const MARK_OF_THING = /\[(?:Picture|Table|No picture)(?:: [^\]\n]*)?\]/;
export const isNoThing = (line: string) => !THINGS.test(line);
/**
 * Blank lines are dropped because THINGS needs at least one mark: a blank line would pass
 * isNoThing and be taken for a caption.
 */
const linesOf = (text: string) => text.split("\n").filter((line) => line.trim());
/**
 * One line made of marks alone is enough. Empty text has no lines, `every` holds, and the answer
 * is false.
 */
const hasThings = (text: string) => !linesOf(text).every(isNoThing);
const captionsOf = (text: string) => linesOf(text).filter(isNoThing);

const pictureInWording = (wording: string) =>
  refusal(
    "PICTURE_IN_WORDING",
    'Nothing was written. A new wording brings no picture or table. A picture comes out of another line by its number, { "B. 5 m": "B. [Picture 3]" }. Else one moves along with its caption or the line right beside it, which goes out as a phrase and comes in at the new place with the same words: { "The prices:\\n[Table]": "", "5. Law": "The prices:\\n[Table]\\n5. Law" }. A new one is added with make_docx.cjs. Plain words stand there without such brackets.',
    { wording },
  );

const noSuchFigure = (phrase: string) =>
  refusal(
    "FIGURE_NOT_FOUND",
    'Nothing was written. No figure or table, or more than one, has all of these lines. Name it by "[Picture]" or "[Table]" and its whole caption alone. Other text beside it goes out as a phrase of its own.',
    { phrase },
  );

const notCertain = (phrase: string, inQuestion: readonly InQuestion[]) =>
  refusal(
    "FIGURE_NOT_CERTAIN",
    'Nothing was written. Which picture or table belongs to this caption is not certain. "inQuestion" has those that may, each with its size and the words above and below it: see on the page which is meant, and name that itself with the lines that go along, { "[Picture 3]\\nFigure 2. Lakes": "" }. To move it, write all of these lines at the new place too, "[Picture 3]" among them.',
    { phrase, inQuestion },
  );

const lineNotCertain = (phrase: string) =>
  refusal(
    "LINE_NOT_CERTAIN",
    'Nothing was written. This line stands in several places. To take out the one beside a picture or a table, name both in one phrase, as they stand there: { "[Table 2]\\nNote: in euros.": "" }. To take out all of them, name the line in a run of its own.',
    { phrase },
  );

const noSuchName = (phrase: string) =>
  refusal(
    "FIGURE_NOT_FOUND",
    'Nothing was written. A number such as in "[Picture 3]" names one that is there, to take it out, { "[Picture 3]": "" }, or to move it: then it also comes in once at another place, as a line of its own, { "[Picture 3]": "", "5. Law": "[Picture 3]\\n5. Law" }. Beside words, it is named with these, as they stand in one line: { "D. [Picture 3]": "D. None" }.',
    { phrase },
  );

const captionOfAnother = (phrase: string) =>
  refusal(
    "CAPTION_OF_ANOTHER",
    'Nothing was written. This would give a picture the caption of another one. Figures change places with their whole captions, and questions with all of their lines, as they are now, old numbers too, and no other text: { "[Picture]\\nFigure 2. Lakes": "[Picture]\\nFigure 3. Seas", "[Picture]\\nFigure 3. Seas": "[Picture]\\nFigure 2. Lakes" }. Where only captions are mixed up, name them without "[Picture]", each with the number that stays in its place: { "Figure 2. Lakes": "Figure 2. Seas", "Figure 3. Seas": "Figure 3. Lakes" }. Pictures within a table are exchanged with make_docx.cjs.',
    { phrase },
  );

const thingNotInWording = (phrase: string, inQuestion: readonly InQuestion[]) =>
  refusal(
    "FIGURE_NOT_IN_WORDING",
    'Nothing was written. The phrase names a picture or a table, and the new wording does not say what becomes of it. To keep it, write "[Picture]" or "[Table]" there too. ' +
      'To take it out, name it by its number and the line by itself: { "[Table 2]": "", "The prices:": "No prices." }. "inQuestion" has those beside that line, with their numbers.',
    { phrase, inQuestion },
  );

/**
 * Blocks from the top down: the first is where the search above starts, the last where the search
 * below does. It may be a picture without a caption, or captions without a picture, so both cases
 * are tested with isThing.
 */
type Figure = readonly Element[];

/** A table may be one of pictures. */
const hasNamed = (phrase: string, figure: Figure) =>
  figure.some((one) => one.localName === "tbl" || !/^\s*\[Table/m.test(phrase)) &&
  figure.some(
    (one) =>
      isPicture(one) ||
      (one.localName === "tbl" && (picturesIn(one).length > 0 || !/^\s*\[Picture/m.test(phrase))),
  );

/** Two captions may stand in one paragraph, which the extracted text shows as two lines. */
export const isLineOf = (line: string, block: Element) =>
  !isThing(block) && [textOf(block), ...linesOfParagraph(block).split("\n")].map(bare).includes(bare(line));
/**
 * The default lets callers pass a figure that was not found: no line is of it.
 */
const isOf = (line: string, figure: Figure = []) => figure.some((block) => isLineOf(line, block));
/**
 * A numbered caption goes before other text. The cast holds where some block is no picture or
 * table, as with the figures in `moving`, which got there by a matching line.
 */
const captionOf = (figure: Figure) =>
  (figure.find((one) => captionWordsOf(one)?.number) ?? figure.find((one) => !isThing(one))) as Element;
/**
 * Compares captions without the part that CAPTION matches, so that one with a new number can still
 * be known by its words. The result may be empty, which figuresFor must not take for a match.
 */
const wordsOf = (caption: string) => bare(caption.replace(CAPTION, ""));

/** A note below a table is no part of it, and goes out with it where a phrase names both. */
function withLinesNamed(
  figures: readonly Figure[],
  given: Readonly<Record<string, string>>,
  timesOf: (line: string) => number,
): Figure[] {
  // Only wordings with text can bring a line in again. isComing looks for the line anywhere within
  // them, so a line inside a longer one counts as well.
  const coming = Object.values(given).filter(Boolean);
  const isComing = (line: string) => coming.some((wording) => wording.includes(line));
  // What comes in elsewhere goes by its words, and those must stand in one place.
  const phrases = Object.keys(given).filter(
    (phrase) =>
      hasThings(phrase) &&
      !given[phrase] &&
      captionsOf(phrase).every((line) => timesOf(line) < 2 || !isComing(line)),
  );
  // Blocks of units that have a picture or table. A neighbour among them belongs to another figure
  // and must not be drawn in as a note.
  const taken = new Set(figures.filter((one) => one.some(isThing)).flat());
  const named = new Map<Figure, Figure>();
  for (const phrase of phrases) {
    const lines = linesOf(phrase);
    for (const figure of figures) {
      // Marks are own lines of whatever figure is tried. Phrases here have at least one mark, so
      // `first` and `last` are not -1. With "[Table]\nNote: in euros." and a table without a
      // caption, both are 0, `above` is empty and `below` holds the note.
      const isOwn = (line: string) => !isNoThing(line) || isOf(line, figure);
      const [first, last] = [lines.findIndex(isOwn), lines.findLastIndex(isOwn)];
      const [above, below] = [lines.slice(0, first), lines.slice(last + 1)];
      const captions = captionsOf(phrase);
      // A figure without captions has no words to be known by, so its neighbours decide, but not
      // where one of the phrase's lines comes in elsewhere. Otherwise one line of the phrase must
      // be its caption.
      const isMeant = figure.every(isThing)
        ? !captions.some(isComing)
        : captions.some((line) => isOf(line, figure));
      // Foreign text between the figure's own lines rules it out: extra lines may stand only above
      // or below them.
      const isWhole = lines.slice(first, last + 1).every(isOwn) && hasNamed(phrase, figure);
      if (!isMeant || !isWhole || above.length + below.length === 0) continue;
      const more = [
        blocksBeside(figure[0] as Element, "previousSibling", above).toReversed(),
        blocksBeside(figure.at(-1) as Element, "nextSibling", below),
      ] as const;
      const whole = [...more[0], ...figure, ...more[1]];
      // A neighbour with a numbered caption is left alone, too, as it may belong to a figure of
      // its own. The figure is widened only if all extra lines are then found in it; otherwise it
      // stays as it was.
      const isFree = more.flat().every((block) => !taken.has(block) && !captionWordsOf(block)?.number);
      if (isFree && [...above, ...below].every((line) => isOf(line, whole))) named.set(figure, whole);
    }
  }
  // A line drawn into one figure may have been a unit itself. That unit is dropped below, or the
  // line would have two owners and be unclear in strikeFigures.
  const inOthers = new Set(
    [...named].flatMap(([figure, whole]) => whole.filter((one) => !figure.includes(one))),
  );
  return figures
    .filter((figure) => !figure.every((one) => inOthers.has(one)))
    .map((figure) => named.get(figure) ?? figure);
}

/**
 * One phrase with its wording, and what was found for it. These are all made before anything is
 * decided, since an exchange can be understood only by looking at several together.
 */
interface Change {
  readonly phrase: string;
  readonly wording: string;
  /** The lines of both without their pictures. */
  readonly captions: readonly string[];
  readonly fresh: readonly string[];
  /** Whether the phrase has the picture, too. */
  readonly isNamed: boolean;
  /**
   * Undefined where no figure has all of the captions, where more than one has, or where the
   * phrase has no captions.
   */
  readonly figure: Figure | undefined;
}

/** Figures that will stand in the place of this one, which may be among them. None where it stays alone, with other words. */
function figuresFor(change: Change, all: readonly Change[], figures: readonly Figure[]): readonly Figure[] {
  const { phrase, captions, fresh, isNamed, figure } = change;
  // Captions alone can be checked against a known figure only line by line, so another number of
  // lines is left to be treated as plain text.
  if (!isNamed && !(figure && fresh.length === captions.length)) return [];
  const own = captions.map(wordsOf);
  const others = all
    .filter((one) => one.isNamed && one !== change)
    .flatMap((one) => one.captions.map(wordsOf));
  // A line is of another figure if it stands there now, or if a named phrase brings words that a
  // different named phrase has. With captions alone, the same words under another number are a
  // mere renumbering and pass: own words are in `own`, so the first test is skipped.
  const isOfAnother = (line: string) => {
    const words = wordsOf(line);
    const isRenamed = own.includes(words);
    return (
      !isOf(line, figure) &&
      ((!(isRenamed && !isNamed) && figures.some((one) => isOf(line, one))) ||
        (isNamed && !isRenamed && words !== "" && others.includes(words)))
    );
  };
  if (!fresh.some(isOfAnother)) return [];
  // For "[Picture]\nFigure 2. Lakes" with the wording "[Picture]\nFigure 3. Seas", the one new
  // line has one owner, the figure with the seas, and `meant` is that figure. A line with several
  // owners picks none, but is accepted if one of them was picked by another line.
  const owners = fresh.map((line) => figures.filter((one) => isOf(line, one)));
  const meant = [...new Set(owners.flatMap(([one, another]) => (one && !another ? [one] : [])))];
  if (!isNamed || !figure || !owners.every((some) => some.some((one) => meant.includes(one))))
    throw captionOfAnother(phrase);
  return meant;
}

/**
 * With tracking, paragraphs with text and the other blocks are struck in different ways. Without
 * it, a block that holds section settings loses only its runs: removing it whole would take the
 * layout of that section along.
 */
function strikeFigure(figure: Figure, tracking: Tracking | null): void {
  for (const block of figure.toReversed())
    if (tracking && !isThing(block) && hasText(block)) removeEmptied(block, false, tracking);
    else if (tracking) strikeBlock(block, tracking);
    else if (elementsIn(block, "sectPr").length) remove(...elementsIn(block, "r"));
    else remove(block);
}

/** Where a line has this caption, alone or beside others, it has a picture or a table, but nobody can tell which. */
function askWhich(phrase: string, captions: readonly string[], bodies: readonly Element[]): void {
  // The caption may share its line with others, hence `includes`. Where no picture or table is
  // around it, nothing is thrown, and the caller goes on to decide what the phrase is.
  for (const body of bodies) {
    const caption = linesIn(body).find(
      (line) =>
        captionWordsOf(line)?.number &&
        captions.some((one) => bare(linesOfParagraph(line)).includes(bare(one))),
    );
    const inQuestion = caption ? thingsAround(caption, body) : [];
    if (inQuestion.length) throw notCertain(phrase, inQuestion);
  }
}

/**
 * What a new wording names beside one of its lines, as it stood beside the same line before. Null where nothing did, or that line
 * stays.
 */
function thingsAlong(
  wording: string,
  bodies: readonly Element[],
  isGoing: (line: string) => boolean,
): Element[] | null {
  // A line above a mark has its picture behind it, a line below has it before it. In "The
  // prices:\n[Table]\n5. Law", where only "The prices:" goes out, the table behind that line is
  // taken. If both sides yield something, the line above wins. One mark without a match makes the
  // whole answer null.
  const lines = linesOf(wording);
  const found: Element[] = [];
  for (const [place, line] of lines.entries()) {
    if (isNoThing(line)) continue;
    const above = lines.slice(0, place).findLast(isNoThing);
    const below = lines.slice(place).find(isNoThing);
    const things = (
      [
        [above, "nextSibling"],
        [below, "previousSibling"],
      ] as const
    ).map(([own, side]) => {
      const all = own !== undefined && isGoing(own) ? bodies.flatMap(childrenOf) : [];
      const from = all.filter((block) => isLineOf(own ?? "", block) && isStanding(block));
      return from.flatMap((block) => thingsOn(side, block));
    });
    const some = things.find((one) => one.length);
    if (!some) return null;
    found.push(...some);
  }
  return found;
}

/**
 * Walks from the line over empty lines and over pictures and tables, and ends at the first other
 * block or at the edge. Those that fail isStanding are stepped over without ending the walk. The
 * nearest comes first.
 */
export function thingsOn(side: Side, line: Element): Element[] {
  const found: Element[] = [];
  for (
    let next = beside(line, side);
    isThing(next) || isEmptyLine(next);
    next = beside(next as Element, side)
  )
    if (next && isThing(next) && isStanding(next)) found.push(next);
  return found;
}

/**
 * Two captions can lie around the same picture, so a name is listed once for each body.
 */
const thingsBeside = (captions: readonly string[], bodies: readonly Element[]): InQuestion[] =>
  bodies.flatMap((body) => {
    const lines = linesIn(body).filter((one) => captions.some((caption) => isLineOf(caption, one)));
    const found = lines.flatMap((line) => thingsAround(line, body));
    return found.filter(({ name }, index) => found.findIndex((one) => one.name === name) === index);
  });

interface Struck {
  /** Tables and pictures that are to move with the line beside them. */
  readonly named: ReadonlySet<Element>;
  /** The phrases that are left. */
  readonly changes: Record<string, string>;
  /** The others, with the captions that went. */
  readonly places: ReadonlyMap<string, string[]>;
  /** To be called once the new wordings stand there, with all paragraphs. What comes in by its number takes its place there. */
  readonly putNumbered: (paragraphs: readonly Element[]) => readonly string[];
  /** To be called later, for the pictures within lines. */
  readonly putBack: (parts: readonly Document[]) => void;
}

/** With `tracking`, each is struck out as a whole until somebody accepts that. */
export async function strikeFigures(
  file: OfficePackage,
  phrases: Readonly<Record<string, string>>,
  tracking: Tracking | null,
): Promise<Struck> {
  // Whole figures are sought in the main part only. Without that part there are no bodies, and the
  // lists below stay empty.
  const bodies = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  // Each step hands on the phrases it has not dealt with: texts that change places first, then
  // things named by number. What reaches `given` has neither, and the tests for marks rely on
  // that.
  const { changes, exchanged } = exchangeTexts(bodies, phrases, tracking);
  const inLines = new PicturesInLines(await textPartsOf(file), bodies, changes);
  const {
    changes: given,
    struck,
    moving: numbered,
    missing,
    unclear,
  } = strikeNamed(bodies, inLines.name(withLinesApart(bodies, inLines.name(changes))), tracking);
  if (missing !== undefined) throw noSuchName(missing);
  if (unclear !== undefined) throw lineNotCertain(unclear);
  // Left to the caller, since the new wordings must stand in the paragraphs before a numbered
  // picture can find its place among them.
  const putNumbered = (paragraphs: readonly Element[]) => {
    const withoutPlace = putNamed(numbered, paragraphs, tracking);
    if (withoutPlace !== undefined) throw noSuchName(withoutPlace);
    return [...numbered.keys()];
  };
  for (const [phrase, wording] of Object.entries(given))
    if (
      !MARK_OF_THING.test(phrase) &&
      linesOf(wording).some((one) => isNoThing(one) && MARK_OF_THING.test(one))
    )
      throw pictureInWording(wording);
  // Phrases already dealt with are entered under their own words, so that they count as found.
  const places = new Map([...exchanged, ...struck].map((phrase) => [phrase, [phrase]]));
  const isAny = Object.keys(given).some((phrase) => hasThings(phrase) || CAPTION.test(phrase));
  const named = Object.keys(given).filter(hasThings).flatMap(captionsOf);
  // Text named together with a mark is noted as a caption even without a number. The set is shared
  // beyond this call and must be filled before figuresIn forms the units.
  for (const block of named.length ? bodies.flatMap(childrenOf) : [])
    if (named.some((line) => isLineOf(line, block))) namedCaptions.add(block);
  const units: Figure[] = isAny ? bodies.flatMap((body) => figuresIn(childrenOf(body))) : [];
  const timesOf = lineCounter(bodies);
  const figures = withLinesNamed(units, given, timesOf);
  // Taken from the units before they were widened. That is how linesWith tells a note drawn in by
  // a phrase from the figure's own captions.
  const ownBlocks = new Set(units.filter((one) => one.some(isThing)).flat());
  const linesWith = (figure: Figure) =>
    figure.some(isThing) ? figure.filter((one) => !ownBlocks.has(one) && hasText(one)) : [];
  // A figure is accepted only if it alone has all of the captions. A named phrase that fits one
  // figure badly, or none, is first put to askWhich, which may stop with a question.
  const all = Object.entries(given).map(([phrase, wording]): Change => {
    const [captions, fresh] = [captionsOf(phrase), captionsOf(wording)];
    const isNamed = hasThings(phrase) && captions.length > 0;
    const [figure, another] = captions.length
      ? figures.filter((one) => captions.every((line) => isOf(line, one)))
      : [];
    if (isNamed && !another && !(figure && hasNamed(phrase, figure))) askWhich(phrase, captions, bodies);
    return { phrase, wording, captions, fresh, isNamed, figure: another ? undefined : figure };
  });
  // Reads `arranged`, which is set just below, so it must not be called before that. A figure goes
  // if its wording is empty or if others take its place without it.
  const isGoing = (one: Change) =>
    one.isNamed && (!one.wording || (one.figure && arranged.get(one)?.includes(one.figure) === false));
  const arranged = new Map(
    all.flatMap((one) => {
      const incoming = one.wording ? figuresFor(one, all, figures) : [];
      return incoming.length ? [[one, incoming] as const] : [];
    }),
  );
  const severalLines = lineOfSeveral(
    given,
    all.flatMap((one) => (one.figure && isGoing(one) ? [one.figure] : [])),
    timesOf,
  );
  if (severalLines !== undefined) throw lineNotCertain(severalLines);
  const texts = all.filter((one) => !isGoing(one) && !arranged.has(one));
  // Notes from linesWith do not count: they travel as lines of their own and do not bring the
  // figure along.
  const comesInText = (figure: Figure) =>
    texts.some(({ fresh }) => fresh.some((line) => isOf(line, figure) && !isOf(line, linesWith(figure))));
  const incoming = [...arranged.values()].flat();
  // What takes another's place must leave its own, come in once, and not be brought by a text as
  // well. Otherwise it would stand in two places.
  for (const [{ phrase, figure }, some] of arranged)
    for (const one of some.filter((other) => other !== figure))
      if (
        !all.some((other) => other.figure === one && isGoing(other)) ||
        incoming.filter((other) => other === one).length > 1 ||
        comesInText(one)
      )
        throw captionOfAnother(phrase);

  // putBlocks runs for all places before any of the steps it returns. In an exchange each figure
  // is both a place and what fills one, so no place is prepared after another has been filled.
  const put = [...arranged].map(([{ figure = [] }, some]) => putBlocks(figure, some, tracking));
  for (const putThem of put) putThem();

  // One line stands for a figure that comes in within a text, and takes all of it along, but for the lines named with it.
  const moving = new Map(
    all.flatMap((one) =>
      one.figure && isGoing(one) && comesInText(one.figure)
        ? [[one.figure, textOfParagraph(captionOf(one.figure))] as const]
        : [],
    ),
  );
  const goingOut = new Set(
    all.filter((one) => !one.wording || isGoing(one)).flatMap(({ captions }) => captions.map(bare)),
  );
  // Marks are dropped, and a moving figure's own lines shrink to one. "[Picture]\nFigure 2.
  // Lakes\n5. Law" becomes "Figure 2. Lakes\n5. Law". Further lines of the same figure vanish;
  // notes named with it stay.
  const textWith = (lines: readonly string[]) => {
    const found = new Set<Figure>();
    return lines.filter(isNoThing).flatMap((line) => {
      const [figure, another] = [...moving.keys()].filter((one) => isOf(line, one));
      if (!figure || isOf(line, linesWith(figure))) return [line];
      if (another || found.has(figure)) return [];
      found.add(figure);
      return [moving.get(figure) ?? line];
    });
  };
  const along = new Set<Element>();
  // Not a mere test: it also fills `along`, which is handed out as `named`. Several marks may find
  // the same table, and the set keeps it once.
  const isWithin = (wording: string) => {
    const things = thingsAlong(wording, bodies, (line) => goingOut.has(bare(line)));
    for (const one of things ?? []) along.add(one);
    const isFigure = (one: Figure) => one.some((block) => isThing(block) && isStanding(block));
    return (
      things !== null ||
      captionsOf(wording).some((line) => figures.some((one) => isOf(line, one) && isFigure(one)))
    );
  };
  // The outgoing half of a move: the caption and the notes each get an empty wording, and the
  // texts from textWith bring them in again.
  const left = [...moving].flatMap(([figure, caption]) =>
    [caption, ...linesWith(figure).map(textOf)].map((line): [string, string] => [line, ""]),
  );
  const going = new Set(all.flatMap((one) => (one.figure && isGoing(one) ? [one.figure] : [])));
  for (const change of all) {
    const { phrase, wording, captions, fresh, isNamed, figure } = change;
    // Its lines are in `left` already; striking it here would take away what is to move.
    if (figure && moving.has(figure) && !wording) continue;
    // A line of a figure that goes as a whole.
    if (figure && !isNamed && !wording && going.has(figure)) {
      places.set(phrase, [phrase]);
      continue;
    }
    if (arranged.has(change) || (figure && isGoing(change) && incoming.includes(figure)))
      places.set(phrase, [phrase]);
    // Going figures are settled first. After that, "[Picture]\nFigure 2. Lakes" with
    // "[Picture]\nFigure 2. Ponds" has one line on both sides, so only the caption is changed and
    // the picture is not touched. With different numbers of lines, the phrase is handed on as
    // text.
    if (isGoing(change)) {
      if (figure && (moving.has(figure) || incoming.includes(figure))) continue;
      if (figure) {
        // The words are read before the figure is struck, as its blocks may be gone afterwards.
        places.set(phrase, figure.filter((one) => !isThing(one) && hasText(one)).map(textOf));
        strikeFigure(figure, tracking);
      } else if (texts.some((one) => one.fresh.some((line) => captions.map(bare).includes(bare(line)))))
        left.push(...captions.map((line): [string, string] => [line, ""]));
      else throw noSuchFigure(phrase);
    } else if (arranged.has(change)) continue;
    else if (isNamed && !hasThings(wording)) throw thingNotInWording(phrase, thingsBeside(captions, bodies));
    else if (isNamed && fresh.length === captions.length)
      // One with new words keeps its picture.
      left.push(...captions.map((line, index): [string, string] => [line, fresh[index] ?? ""]));
    else if (
      hasThings(wording) &&
      !isNamed &&
      !(fresh.some((line) => goingOut.has(bare(line))) && isWithin(wording))
    )
      throw pictureInWording(wording);
    else
      left.push([
        phrase,
        moving.size || hasThings(wording) ? textWith(wording.split("\n")).join("\n") : wording,
      ]);
  }
  // Needed only where blocks were put in other places.
  for (const { ownerDocument } of put.length ? bodies : []) if (ownerDocument) mendBookmarks(ownerDocument);
  inLines.open(tracking);
  // Of two entries in `left` with the same phrase, the later one stays.
  return {
    ...{ changes: Object.fromEntries(left), places, named: along, putNumbered },
    putBack: (parts) => inLines.close(parts),
  };
}
