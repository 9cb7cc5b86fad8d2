/*
 * A price may stand in many rows of a list. So a row can be named whole, as the extracted text shows it,
 * "| Salt | 1 kg | € 2 |", and what is changed in a table is told with its row.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { asTyped } from "../../../shared/text-direction/index.ts";
import { oneLine, shorten } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { OLD_PICTURE } from "../word/captions.ts";
import { holdsMore, takeOutRow } from "../word/emptied-rows.ts";
import { isNewPicture, NEW_PICTURE } from "../word/new-pictures.ts";
import { bare, MARKS, picturesIn } from "../word/pictures.ts";
import { SIGNS } from "./differences.ts";
import { withLettersAsFound } from "./letters-as-found.ts";
import {
  cellsOf,
  columnsOf,
  handOnGroups,
  type NewRows,
  type RowsThatMove,
  withRoomBelow,
} from "./new-rows.ts";
import { childOf, linesOfParagraph, linesWithTabs, nearest, paragraphsIn } from "./paragraphs.ts";
import { linesAbove, nameOfLine, watchRows } from "./rows-alike.ts";
import { markRemoved, type Tracking } from "./tracked-changes.ts";

/** Enough to know a row by. */
const MAX_CELL_CHARS = 24;

/** The place of a phrase with the other cells of its row. */
export function placeInRow(paragraph: Element, place: string, textOf: (paragraph: Element) => string) {
  const cell = nearest(paragraph, ["tc"]);
  const row = cell && nearest(cell, ["tr"]);
  const cells = row ? cellsOf(row) : [];
  if (cells.length < 2) return place;
  const shown = (one: Element) => shorten(paragraphsIn(one).map(textOf).join(" "), MAX_CELL_CHARS);
  return `| ${cells.map((one) => (one === cell ? place : shown(one))).join(" | ")} |`;
}

/** With the lines above it that tell which one is meant. */
export const ROW = /^(?:(.*)\n)?\s*\|(.*)\|\s*$/s;

const notAsRow = (phrase: string, cell: string) =>
  refusal(
    "ROW_NOT_CLEAR",
    "Nothing was written. In place of a table's row comes one with as many cells, and in Word also new rows above or below it, each on a line of its own. " +
      "An empty cell of a slide stays empty, and of several paragraphs in a cell only one changes. " +
      "Lines above it, which only tell the row that is meant, are the same in the new wording. " +
      "Write the table anew for more than that, which no tracked change shows, or fill its empty cells like those of a form.",
    { phrase, cell: cell.replace(SIGNS, "") },
  );

export const pictureStays = (phrase: string) =>
  refusal(
    "PICTURE_IN_ROW",
    'Nothing was written. The new wording of a row has each picture of the old one in the same cell and order: "[Picture]" for one that stays, "![](new.png)" for another in its place. { "[Picture 3]": "" } takes out the third one of the text, and { "D. [Picture 3]": "D. None" } puts words in its place.',
    { phrase },
  );

const rowInCell = (phrase: string, row: string) =>
  refusal(
    "ROW_IN_CELL",
    "Nothing was written. This would put a row, with its bars, into a cell of the table. In Word, a new row comes beside one that is named whole: " +
      '{ "| Salt | 1 kg |": "| Salt | 1 kg |\\n| Rice | 5 kg |" }.',
    { phrase, row },
  );

/** With its lines, which may end in `<br>` as in a table of Markdown. */
const cellNamed = (cell: string) =>
  withRoomBelow(
    asTyped(cell.replaceAll("\\|", "|"))
      .split(/<br\s*\/?>|\n/i)
      .map(oneLine)
      .join("\n"),
  );

/** Null for what is no row. */
function cellsNamed(text: string): string[] | null {
  const [, , inner] = ROW.exec(text) ?? [];
  return inner?.split(/(?<!\\)\|/).map(cellNamed) ?? null;
}

/** The extracted text has as many cells in each row as in the longest one. */
const keyOf = (cells: readonly string[]) =>
  cells
    .map((text) => bare(asTyped(text.replace(MARKS, ""))))
    .join("\n")
    .trimEnd();

/** What it is known by where its number changes. */
const wordsOf = (cells: readonly string[]) => keyOf(cells).replace(/\p{N}+/gu, "");

const namesAbove = (phrase: string) => linesAbove(ROW.exec(phrase)?.[1] ?? "").map(nameOfLine);

/** What is to stand in place of the row, without the lines above it. Null where these would change. */
function wordingOfRow(text: string, above: readonly string[]): string | null {
  if (!above.length) return text;
  const lines = linesAbove(text);
  return above.every((name, index) => nameOfLine(lines[index] ?? "") === name)
    ? lines.slice(above.length).join("\n")
    : null;
}

const BETWEEN_ROWS = /(?<=\|\s*)\n(?=\s*\|)/;

/** What the row becomes, which is the likest of them, and those that come beside it. Null for a text that is no row. */
function rowsOf(
  text: string,
  old: readonly string[],
): ({ readonly own: readonly string[] } & NewRows) | null {
  const lines = text.trim().split(BETWEEN_ROWS);
  const rows = lines
    .filter((line) => linesAbove(line).length)
    .map((line) => (line.trimStart().startsWith("|") ? cellsNamed(line) : null));
  if (!rows.every((row) => row !== null)) return null;
  const countSame = (row: readonly string[], textOf: typeof keyOf) =>
    row.filter((cell, column) => textOf([cell]) === textOf([old[column] ?? ""])).length;
  const likeness = rows.map((row) => countSame(row, keyOf) + countSame(row, wordsOf));
  const place = Math.max(0, likeness.indexOf(Math.max(...likeness)));
  return { own: rows[place] ?? [], above: rows.slice(0, place), below: rows.slice(place + 1) };
}

/** Whoever wants a row more may write it below the words of a cell, where it would only be a text with bars. */
export function refuseRowInCell(paragraph: Element, phrase: string, text: string): void {
  const row = nearest(paragraph, ["tr"]);
  const isRow = (line: string) => /^\s*\|/.test(line) && (cellsNamed(line)?.length ?? 0) > 1;
  const typed = text.includes("\n") && row && cellsOf(row).length > 1 && text.split("\n").find(isRow);
  if (typed && !phrase.split("\n").some(isRow)) throw rowInCell(phrase, typed);
}

const textOfCell = (cell: Element | null) =>
  cell ? oneLine(paragraphsIn(cell).map(linesOfParagraph).join(" ")) : "";

/** New words for a line of Word, or for a row beside it, by its own letters for what both say. */
const asStored = (words: string, line: string): string =>
  withLettersAsFound(words, oneLine(asTyped(line)), line.trim());

const marksIn = (text = "") => text.match(MARKS)?.length ?? 0;

/** The mark of one that is there, also with its number, and the letter of a new one. */
export const ANY_PICTURE = new RegExp(`\\[Picture \\d+\\]|${MARKS.source}|${NEW_PICTURE.source}`, "gu");

/** New pictures in the places of old ones, where the wording has as many as the cell. */
function exchangedIn(cell: Element | null, old: string | undefined, wording: string): [Element, string][] {
  const [pictures, marks] = [cell ? picturesIn(cell) : [], wording.match(ANY_PICTURE) ?? []];
  if (marks.length !== pictures.length || marksIn(old) !== pictures.length) return [];
  return pictures.flatMap((picture, index): [Element, string][] =>
    isNewPicture(marks[index] ?? "") ? [[picture, marks[index] ?? ""]] : [],
  );
}

/** Whether the new text has a cell's pictures as the phrase or the file has them. */
const keepsPictures = (cell: Element | null, old: string | undefined, fresh: string) =>
  [marksIn(old), cell ? picturesIn(cell).length : 0].includes(marksIn(fresh));

interface Rewording {
  readonly paragraph: Element;
  readonly old: string;
  readonly fresh: string;
}

const asPhrase = (cells: readonly string[]) =>
  `| ${cells.map((text) => text.replaceAll("|", "\\|")).join(" | ")} |`;

/** The one paragraph in which the new text of a cell differs, with its lines. Room below that belongs to the last one. */
function rewordingOf(cell: Element, given: string): Rewording | null {
  const text = given.trimEnd();
  const room = given.slice(text.length);
  const lines = paragraphsIn(cell).flatMap((paragraph) => {
    const own = linesWithTabs(paragraph).split("\n");
    return own.map((line, index) => ({ paragraph, own, index, line: oneLine(asTyped(line)) }));
  });
  const filled = lines.filter(({ line }) => line);
  const joined = (some: typeof lines) => some.map(({ line }) => `${line} `).join("");
  for (const [place, { paragraph, own, index }] of filled.entries()) {
    if (room && place < filled.length - 1) continue;
    const [before, after] = [joined(filled.slice(0, place)), joined(filled.slice(place + 1))];
    const whole = `${text} `;
    const inLine = whole.replaceAll("\n", " ");
    if (!inLine.startsWith(before) || !inLine.slice(before.length).endsWith(after)) continue;
    const typed = whole.slice(before.length, whole.length - after.length).trim();
    const fresh = paragraph.nodeName === "w:p" ? asStored(typed, own[index] ?? "") : typed;
    return { paragraph, old: own.join("\n").trim(), fresh: own.with(index, fresh).join("\n").trim() + room };
  }
  return null;
}

/** A line that stands there is named in bold by whoever has seen the page, and stays as it looks. */
function withLinesAsThere(cell: Element, text: string): string {
  const known = paragraphsIn(cell).flatMap((one) => linesOfParagraph(one).split("\n").map(oneLine));
  const plain = (line: string) => oneLine(line.replace(SIGNS, ""));
  return text
    .split("\n")
    .map((line) => (known.includes(plain(line)) ? plain(line) : line))
    .join("\n");
}

/** What goes on from the cell above shows nothing of its own. */
const isToFill = (cell: Element): boolean =>
  cell.nodeName === "w:tc" && !textOfCell(cell) && !elementsIn(cell, "vMerge").length;

export interface NamedRows {
  readonly places: ReadonlyMap<string, string[]>;
  /** All that stand in these rows, whose new text says of each cell what it is to be. */
  readonly paragraphs: ReadonlySet<Element>;
  /** The same price may become another one in each row, so these are replaced one after the other. */
  readonly rewordings: readonly { paragraphs: Element[]; changes: Record<string, string> }[];
  /** Those of Word that are to go, with the phrase that names each. */
  readonly leaving: ReadonlyMap<Element, string>;
  /** Those that come, each beside one that is there. */
  readonly coming: ReadonlyMap<Element, NewRows>;
  /** By the texts with which they come in elsewhere in their table. */
  readonly moving: RowsThatMove;
  /** Empty cells that get words or a picture. */
  readonly filling: ReadonlyMap<Element, string>;
  /** Pictures, each with the letter of the one that takes its place. */
  readonly exchanging: ReadonlyMap<Element, string>;
}

async function findRows(
  file: OfficePackage,
  parts: readonly Document[],
  changes: Readonly<Record<string, string>>,
  isForAll: boolean,
): Promise<ReadonlyMap<Element, string>> {
  const phrases = Object.keys(changes)
    .map((phrase) => ({ phrase, cells: cellsNamed(phrase) ?? [], above: namesAbove(phrase) }))
    .map((one) => ({ ...one, key: keyOf(one.cells) }))
    .filter(({ key }) => key)
    .sort((one, other) => other.above.length - one.above.length);
  const found = new Map<Element, string>();
  if (!phrases.length) return found;
  const known = await watchRows(file, (row) => asPhrase(columnsOf(row).map(textOfCell)));
  for (const row of parts.flatMap((part) => elementsIn(part, "tr"))) {
    const key = keyOf(columnsOf(row).map(textOfCell));
    const meant = phrases.find((one) => one.key === key && known.isBelow(row, one.above));
    if (meant) found.set(row, meant.phrase);
  }
  for (const { phrase } of isForAll ? [] : phrases) {
    const rows = [...found.keys()].filter((row) => found.get(row) === phrase);
    if (rows.length > 1 && changes[phrase] !== phrase) throw known.refuse(phrase, rows);
  }
  return found;
}

/** A phrase names one row, or with `isForAll` each that says the same. */
export async function rowsNamed(
  file: OfficePackage,
  parts: readonly Document[],
  changes: Readonly<Record<string, string>>,
  isForAll: boolean,
  isTracked: boolean,
): Promise<NamedRows> {
  const places = new Map<string, string[]>();
  const paragraphs = new Set<Element>();
  const rewordings: { paragraphs: Element[]; changes: Record<string, string> }[] = [];
  const leaving = new Map<Element, string>();
  const coming = new Map<Element, NewRows>();
  const filling = new Map<Element, string>();
  const exchanging = new Map<Element, string>();
  const reword = (paragraph: Element, old: string, fresh: string) => {
    if (!old) return;
    const group = rewordings.find((one) => (one.changes[old] ?? fresh) === fresh);
    group?.paragraphs.push(paragraph);
    if (group) group.changes[old] = fresh;
    else rewordings.push({ paragraphs: [paragraph], changes: { [old]: fresh } });
  };
  const rewordCells = (row: Element, phrase: string, texts: readonly string[]) => {
    const [columns, named] = [columnsOf(row), cellsNamed(phrase) ?? []];
    for (const [column, given] of texts.entries()) {
      const cell = columns[column] ?? null;
      const exchanged = exchangedIn(cell, named[column], given);
      for (const [picture, letter] of exchanged) exchanging.set(picture, letter);
      const wording = exchanged.length ? given.replace(ANY_PICTURE, OLD_PICTURE) : given;
      if (!keepsPictures(cell, named[column], wording)) throw pictureStays(phrase);
      const isParted = wording.includes("\n");
      if (!isParted && keyOf([wording]) === keyOf([textOfCell(cell)])) continue;
      const words = withRoomBelow(wording.replace(MARKS, ""));
      if (cell && !words) {
        for (const one of paragraphsIn(cell)) reword(one, linesOfParagraph(one).trim(), "");
        continue;
      }
      const change = cell && (rewordingOf(cell, words) ?? rewordingOf(cell, withLinesAsThere(cell, words)));
      if (change) reword(change.paragraph, change.old, change.fresh);
      else if (cell && (isNewPicture(words) || isToFill(cell))) filling.set(cell, words);
      else throw notAsRow(phrase, wording);
    }
  };
  for (const [row, phrase] of await findRows(file, parts, changes, isForAll)) {
    const columns = columnsOf(row);
    places.set(phrase, [...(places.get(phrase) ?? []), `[${phrase}]`]);
    for (const paragraph of paragraphsIn(row)) paragraphs.add(paragraph);
    const text = wordingOfRow(changes[phrase] ?? "", namesAbove(phrase));
    const named = cellsNamed(phrase) ?? [];
    const fresh = text === null ? null : rowsOf(text, named);
    if (!fresh) throw notAsRow(phrase, changes[phrase] ?? "");
    const added = [...fresh.above, ...fresh.below];
    // One with empty cells in its place is to be filled in anew.
    if (row.nodeName === "w:tr" && !fresh.own.length) {
      leaving.set(row, phrase);
      continue;
    }
    // A cell that goes over several columns has its text in the first.
    const isFitting = (cells: readonly string[]) =>
      cells.length === named.length && cells.every((cell, column) => !cell || columns[column]);
    if (
      fresh.own.length !== named.length ||
      (added.length && row.nodeName !== "w:tr") ||
      !added.every(isFitting)
    )
      throw notAsRow(phrase, text ?? "");
    if (added.length) {
      const there = columns.map((cell) => (cell ? paragraphsIn(cell).map(linesOfParagraph).join(" ") : ""));
      const asInRow = (cells: readonly string[]) =>
        cells.map((words, column) => asStored(words, there[column] ?? ""));
      coming.set(row, { above: fresh.above.map(asInRow), below: fresh.below.map(asInRow) });
    }
    rewordCells(row, phrase, fresh.own);
  }
  const moving = rowsThatMove(leaving, coming);
  for (const [texts, row] of moving) {
    rewordCells(row, leaving.get(row) ?? "", texts);
    leaving.delete(row);
  }
  // Nobody could decide about a merged cell.
  if (!isTracked) handOnGroups([...leaving.keys()]);
  for (const paragraph of [...leaving.keys()].flatMap(paragraphsIn))
    reword(paragraph, linesOfParagraph(paragraph).trim(), "");
  return { places, paragraphs, rewordings, leaving, coming, moving, filling, exchanging };
}

/**
 * The text of a row doesn't tell where a paragraph ends, or which words are bold. So one that comes in again is the old one, also
 * with the number of its new place.
 */
function rowsThatMove(leaving: NamedRows["leaving"], coming: NamedRows["coming"]): RowsThatMove {
  const moving = new Map<readonly string[], Element>();
  const left = new Set([...leaving.keys()].filter((row) => !elementsIn(row, "vMerge").length));
  for (const [beside, { above, below }] of coming)
    for (const texts of [...above, ...below]) {
      const isSame = (row: Element) =>
        row.parentNode === beside.parentNode &&
        wordsOf(columnsOf(row).map(textOfCell)) === wordsOf(texts) &&
        picturesIn(row).length === marksIn(texts.join());
      const row = [...left].find(isSame);
      if (row) moving.set(texts, row);
      if (row) left.delete(row);
    }
  return moving;
}

/** To be called once their words have gone. Names those that stay. */
export function takeOutRows(rows: NamedRows["leaving"], tracking: Tracking | null) {
  const named = [...rows].flatMap(([row, phrase]) => (marksIn(phrase) ? picturesIn(row) : []));
  for (const run of new Set(named.flatMap((picture) => nearest(picture, ["r"]) ?? [])))
    if (tracking) markRemoved(run, tracking);
    else remove(run);
  const staying = [...rows].filter(([row]) => !takeOutRow(row, tracking)).map(([, phrase]) => phrase);
  const gone = rows.size - staying.length;
  return {
    ...(gone > 1 && { rowsTakenOut: ROWS_TAKEN_OUT(gone) }),
    ...(staying.length > 0 && { rowsNotTakenOut: { rows: staying, reason: HOLD_MORE } }),
  };
}

/** A single one is hardly a form that is made blank. */
const ROWS_TAKEN_OUT = (count: number) =>
  `Rows that went from tables: ${count}. If they are to be filled in anew, run this again from the old file with empty cells in place of each: { "| Salt | 1 kg |": "| | |" }`;

const HOLD_MORE =
  'Only their words have gone: such a row also holds a picture or a field, or a cell that goes on in the row below. A picture that the phrase names too, as "[Picture]", goes along.';

const MAX_ROWS_SHOWN = 5;

/** To be called before a change. Its answer after that names the rows of Word's tables that have lost their words, and stay. */
export function watchRowsLeftEmpty(parts: readonly Document[]): () => { rowsLeftEmpty?: string } {
  const cellsIn = (row: Element) => columnsOf(row).map(textOfCell);
  const before = parts
    .flatMap((part) => elementsIn(part, "tr"))
    .map((row) => ({ row, cells: cellsIn(row) }))
    .filter(({ row, cells }) => row.nodeName === "w:tr" && cells.some(Boolean));
  return () => {
    const isLeaving = (row: Element) => Boolean(childOf(childOf(row, "trPr") ?? row, "del"));
    const empty = before.filter(
      ({ row }) => !cellsIn(row).some(Boolean) && !isLeaving(row) && !holdsMore(row),
    );
    if (!empty.length) return {};
    const named = empty.slice(0, MAX_ROWS_SHOWN).map(({ cells }) => [asPhrase(cells), ""]);
    return { rowsLeftEmpty: ROWS_LEFT_EMPTY(empty.length, JSON.stringify(Object.fromEntries(named))) };
  };
}

const ROWS_LEFT_EMPTY = (count: number, changes: string) =>
  `Rows of tables without any words now: ${count}. They stay, to be filled in. To take such a row out, run this again from the old file and name it whole: ${changes}`;
