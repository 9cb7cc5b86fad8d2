/* Arabic words turn a number behind them, as in "فاتورة 003-2027". Our scripts prevent that, other programs do not. */
import type { Document, Element } from "@xmldom/xmldom";
import {
  askWhetherOne,
  asTyped,
  directionOfLines,
  partsInOrder,
  turnsNumbers,
  unclearRowsIn,
  withDigitsInOrder,
  withTypedToLookRight,
} from "../../../shared/text-direction/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { keepSidesOfRuns } from "../word/printed-runs.ts";
import {
  formulaAround,
  linesOfParagraph,
  nearest,
  paragraphsIn,
  piecesAndBreaksOf,
  setText,
  textOfParagraph,
  textOfPiece,
  textPartsOf,
} from "./paragraphs.ts";
import { markLike, markRemoved, runsAt, type Tracking } from "./tracked-changes.ts";
import { addSign, directionSet, isNew, keepNumbers, runFromLeft } from "./turned-text.ts";

const HOW_TO_MEND =
  'Readers see numbers turned here, as in 003-2027, since an Arabic word stands before them. Where the text is yours, name each number again with replace_text.cjs: {"2027-003": "2027-003"}.';

/** Whoever wrote those has mended them. */
const withoutTypedToLookRight = (line: string): string =>
  withTypedToLookRight([line], "rtl", ({ text }) => "0".repeat(text.length)).join("");

/** What the agent is told of them in a letter or on slides. A workbook's cells may be data. */
export async function numbersInText(content: Uint8Array, name: string) {
  const file = await OfficePackage.open(content, name);
  await keepSidesOfRuns(file);
  const paragraphs = (await textPartsOf(file)).flatMap(paragraphsIn);
  const lines = paragraphs.flatMap((paragraph) => linesOfParagraph(paragraph).split("\n"));
  const seen = distinct(lines).map((line) => ({ line, read: withoutTypedToLookRight(line) }));
  const found = seen.filter(({ read }) => turnsNumbers(read));
  const turned = found.filter(({ read }) => turnsNumbers(read, undefined, []));
  const texts = distinct(turned.map(({ line }) => asTyped(line)));
  const numbersUnclear = askWhetherOne(found.map(({ read }) => read).join("\n"), SEEN_AS_SEVERAL);
  const isAnyFound = texts.length > 0 || numbersUnclear !== "";
  return (
    isAnyFound && {
      ...(texts.length > 0 && { numbersTurned: { texts: shortList(texts, 20), message: HOW_TO_MEND } }),
      ...(numbersUnclear && { numbersUnclear }),
    }
  );
}

const SEEN_AS_SEVERAL =
  'Several are right as they are. Readers see one number turned: where the text is yours, name it again with replace_text.cjs, as {"966 55 123 4567": "966 55 123 4567"}.';

const AS_WRITTEN =
  "Where they are several, write them again with `،` between them: readers would begin with the last. One is right as it is, but in a workbook, where it needs a cell of its own.";

/**
 * What the agent is told of numbers that it has just written with blanks alone between them. `around` is the text in which they stand, if
 * they are a part of one.
 */
export async function numbersWithBlanks(
  written: readonly string[],
  around: () => readonly string[] | Promise<readonly string[]> = () => written,
) {
  const numbersUnclear = askWhetherOne(written.join("\n"), AS_WRITTEN);
  const isAsked = numbersUnclear !== "" && directionOfLines((await around()).join("\n")) === "rtl";
  return isAsked && { numbersUnclear };
}

const HOURS = "(?:[01]?\\d|2[0-4])";
const RANGE = new RegExp(
  `(?<![\\p{L}\\p{N}.,:/–-])(${HOURS})[–-](${HOURS})(?![.,:/]?\\p{N}|[\\p{L}%°–-]|\\)? ?[=≈×÷])`,
  "gu",
);

/** Nobody works from 3 to 2: that is a class. */
const EARLIEST_HOUR = 5;

/**
 * What the agent is told of ranges that may be hours: any other would rise, and is understood from either side. The class 5-1
 * stands in a list with 4-1.
 */
export function rangesThatFall(text: string) {
  const ranges = Array.from(text.matchAll(RANGE), ([range, from, to]) => {
    return { range, from: Number(from), to: Number(to) };
  });
  const falling = ranges.flatMap(({ range, from, to }) => {
    const isInRow = ranges.some((other) => other.from === from - 1 && other.to === to);
    return from >= EARLIEST_HOUR && from > to && !isInRow ? range : [];
  });
  return (
    falling.length > 0 &&
    directionOfLines(text) === "rtl" && {
      hoursUnclear: {
        texts: shortList(distinct(falling), 20),
        message:
          "Classes and the like are right as they are. Hours are clear in words, as in من 9 إلى 3: from the right, 9–3 may be read as 3–9.",
      },
    }
  );
}

const numbersGivenAgain = (changes: Readonly<Record<string, string>>) =>
  Object.keys(changes).filter((phrase) => changes[phrase] === phrase && /\p{Nd}/u.test(phrase));

/** Words around one keep their own order. */
const isNumber = (phrase: string) => !/\p{L}/u.test(phrase);

/** Mends those that the `changes` replace by themselves. */
export function mendNumbersGivenAgain(
  paragraphs: readonly Element[],
  changes: Readonly<Record<string, string>>,
  styles: Document | null,
): void {
  const again = numbersGivenAgain(changes);
  for (const paragraph of again.length ? paragraphs : []) {
    const text = textOfParagraph(paragraph);
    if (paragraph.localName === "p" && again.some((phrase) => text.includes(phrase)))
      keepNumbers(paragraph, directionSet(paragraph, styles), styles, again.filter(isNumber));
  }
}

/** The same in tracked changes, with the numbers that have something new in them. */
export function mendTrackedNumbers(
  paragraphs: readonly Element[],
  changes: Readonly<Record<string, string>>,
  { before, styles, tracking }: Tracked,
): void {
  const again = numbersGivenAgain(changes);
  for (const paragraph of paragraphs) {
    const text = textOfParagraph(paragraph);
    const lines = linesOfParagraph(paragraph);
    const named = again.filter((phrase) => lines.includes(phrase));
    const isReversed = directionSet(paragraph, styles) === "rtl";
    const turned = named.length && (isReversed || turnsNumbers(text)) ? named : [];
    if (text === before.get(paragraph) && !turned.length) continue;
    if (isReversed) writeNumbersAgain(paragraph, turned, { styles, tracking });
    else
      for (const phrase of turned) {
        const [run] = runsAt(paragraph, linesOfParagraph(paragraph).indexOf(phrase), phrase.length);
        if (run && !formulaAround(run)) addSign(run, tracking);
      }
  }
}

interface Tracked {
  readonly before: ReadonlyMap<Element, string>;
  readonly styles: Document | null;
  readonly tracking: Tracking;
}

function writeNumbersAgain(
  paragraph: Element,
  again: readonly string[],
  how: Pick<Tracked, "styles" | "tracking">,
): void {
  const pieces = piecesAndBreaksOf(paragraph).map((piece) => {
    const text = textOfPiece(piece);
    return { text: formulaAround(piece) ? "\n".repeat(text.length) : text, isFresh: isNew(piece) };
  });
  const fresh = pieces.flatMap(({ text, isFresh }) => Array.from({ length: text.length }, () => isFresh));
  const line = pieces.map(({ text }) => text).join("");
  const parts = partsInOrder(line, [...again.filter(isNumber), ...unclearRowsIn(line)]);
  let at = fresh.length;
  // From the end, so that the others keep their places.
  for (let index = parts.length - 1; index > 0; index -= 1) {
    const [between = "", number = ""] = parts.slice(index - 1);
    at -= number.length;
    if (index % 2 === 0 || between.endsWith("\u200e")) continue;
    const isMeant =
      fresh.slice(at, at + number.length).includes(true) ||
      again.some((phrase) => phrase.includes(number) || number.includes(phrase));
    if (isMeant) writeAgain(runsAt(paragraph, at, number.length), index > 1 ? between : `أ${between}`, how);
  }
}

/** As a whole: Word goes by the run that each part of a number stands in, and an old one stays as it is. */
function writeAgain(
  runs: readonly Element[],
  between: string | undefined,
  { styles, tracking }: Pick<Tracked, "styles" | "tracking">,
): void {
  const written = runs.map((run) => {
    if (isNew(run)) return run;
    const copy = run.cloneNode(true) as Element;
    const mark = markLike(run, "ins", tracking);
    run.parentNode?.insertBefore(mark, run.nextSibling);
    mark.appendChild(copy);
    markRemoved(run, tracking);
    return copy;
  });
  const marks = written.map((run) => nearest(run, ["ins"]) as Element);
  for (const [index, run] of written.entries()) {
    const [text] = elementsIn(run, "t");
    if (text) setText(text, withDigitsInOrder(text.textContent ?? "", index ? undefined : between));
    runFromLeft(run, styles);
  }
  // The old number is read before the new one, and not between its parts.
  const first = marks[0] ?? null;
  const beside = [...(first?.parentNode?.childNodes ?? [])];
  const [start, end] = [marks[0], marks.at(-1)].map((mark) => beside.indexOf(mark as Element));
  for (const [index, mark] of beside.entries())
    if (mark.localName === "del" && index > (start ?? 0) && index < (end ?? 0))
      first?.parentNode?.insertBefore(mark, first);
}
