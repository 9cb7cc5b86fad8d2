import { diffArrays } from "diff";
import type { DocumentChange } from "../../shared/records/index.ts";
import { shiftedFormula } from "../../shared/sheet-cells/index.ts";
import { distinct, shorten } from "../../shared/values/index.ts";
import type { CommentPart, DocumentPart, RowPart, TableCell } from "../documents/index.ts";
import { type DiffLine, MAX_EDIT_LENGTH } from "./line-diff.ts";

/** So many of a row's first cells tell which one it is. */
const NAMING_CELLS = 2;
const MAX_NAME = 40;
/** Of the words of two paragraphs, or the cells of two rows, where one has become the other. */
const COMMON_SHARE = 0.5;
/** To hold parts against each other by their words takes many times as long as to see whether they are the same. */
const MAX_ALIKE_EDITS = 300;
const BETWEEN_CELLS = " · ";

/** What has changed, as people would say it: a row by its cells, a paragraph by its words. */
export function compareParts(
  before: readonly DocumentPart[],
  after: readonly DocumentPart[],
): DocumentChange[] {
  const rows = [...before, ...after].filter(isRow);
  const hasSheets = distinct(rows.map(({ sheet }) => sheet)).length > 1;
  const columnsOf = columnFinder();
  const changeOf = ([old, now]: Pair<Compared>, showsSameResults: boolean): DocumentChange[] => {
    const [one, other] = [old?.part, now?.part];
    if (isRow(one) && isRow(other))
      return changedRow(one, other, columnsOf(one, other), { hasSheets, showsSameResults });
    if (typeof one === "string" && typeof other === "string") return [{ words: compareWords(one, other) }];
    return [
      ...(one === undefined ? [] : [whole("del", one, hasSheets)]),
      ...(other === undefined ? [] : [whole("add", other, hasSheets)]),
    ];
  };
  const pairs = align(forComparison(before, after), forComparison(after, before), TESTS);
  const changes = pairs.flatMap((pair) => changeOf(pair, false));
  return changes.length > 0 ? changes : pairs.flatMap((pair) => changeOf(pair, true));
}

const isRow = (part: DocumentPart | undefined): part is RowPart =>
  typeof part === "object" && "cells" in part;

interface Compared {
  readonly part: DocumentPart;
  readonly kind: string;
  /** Equal for what has not changed. */
  readonly key: string;
  /** The filled cells of a row, or the words of a text. */
  readonly pieces: ReadonlySet<string>;
  /** What no other row of its sheet says: all its words, and one cell. Empty where others say the same. */
  readonly names: readonly [words: string, cell: string];
  /** It stands elsewhere in the other document, and has not become what stands in its place. */
  readonly hasMoved: boolean;
}

function forComparison(parts: readonly DocumentPart[], others: readonly DocumentPart[]): Compared[] {
  const sheets = new Set(others.filter(isRow).map(({ sheet }) => sheet));
  const [nameOf, othersNameOf] = [namesIn(parts), namesIn(others)];
  const elsewhere = new Set(others.filter(isRow).map((row) => inSheet(row, othersNameOf(row)[0])));
  return parts.map((part) => {
    if (typeof part === "string")
      return { ...UNNAMED, part, kind: "text", key: part, pieces: new Set(wordsOf(part).filter(isTelling)) };
    if (!isRow(part))
      return {
        ...UNNAMED,
        part,
        kind: "comment",
        key: JSON.stringify(part),
        pieces: new Set([part.comment]),
      };
    const names = nameOf(part);
    return {
      part,
      // A sheet that the other document lacks may have got a new name, or be another one's copy.
      kind: sheets.has(part.sheet) ? `row of ${part.sheet}` : "row",
      // A number may have taken the place of the formula that gave it.
      key: JSON.stringify(part.cells.map(({ text, formula }) => [text, formula !== ""])),
      pieces: new Set(textsOf(part)),
      names,
      hasMoved: names[0] !== "" && elsewhere.has(inSheet(part, names[0])),
    };
  });
}

const UNNAMED = { names: ["", ""], hasMoved: false } as const;
const inSheet = ({ sheet }: RowPart, text: string) => `${sheet}\n${text}`;
const textsOf = ({ cells }: RowPart) => cells.flatMap(({ text }) => text || []);
const wordsIn = (row: RowPart) =>
  textsOf(row)
    .filter((text) => /\p{L}/u.test(text))
    .join(BETWEEN_CELLS);

/** A number may be a running one, which passes to the next row when its own is taken out. */
function namesIn(parts: readonly DocumentPart[]): (row: RowPart) => Compared["names"] {
  const times = new Map<string, number>();
  for (const row of parts.filter(isRow))
    for (const text of new Set([...textsOf(row), wordsIn(row)]))
      times.set(inSheet(row, text), (times.get(inSheet(row, text)) ?? 0) + 1);
  return (row) => {
    const isOwn = (text: string) => times.get(inSheet(row, text)) === 1;
    const cell = textsOf(row).find((text) => !/^\p{N}+\.?$/u.test(text) && isOwn(text));
    return [isOwn(wordsIn(row)) ? wordsIn(row) : "", cell ?? ""];
  };
}

const isSame = (one: Compared, other: Compared) => one.kind === other.kind && one.key === other.key;

const hasSameName = (by: 0 | 1) => (one: Compared, other: Compared) =>
  one.kind === other.kind && one.names[by] !== "" && one.names[by] === other.names[by];

function isAlike(one: Compared, other: Compared): boolean {
  if (one.kind !== other.kind || one.hasMoved || other.hasMoved) return false;
  const [[first], [othersFirst]] = [one.pieces, other.pieces];
  if (isRow(one.part) && first === othersFirst) return true;
  const common = [...one.pieces].filter((piece) => other.pieces.has(piece)).length;
  return common > 0 && common >= COMMON_SHARE * Math.max(one.pieces.size, other.pieces.size);
}

const TESTS = [isSame, hasSameName(0), hasSameName(1), isAlike];

type Pair<Item> = readonly [before: Item | undefined, after: Item | undefined];

/**
 * What has become what, without those that are the same by the first test. Between two that belong together, the next test finds
 * others. What is left has changed wholly, in its place.
 */
function align(
  before: readonly Compared[],
  after: readonly Compared[],
  [test, ...further]: readonly ((one: Compared, other: Compared) => boolean)[],
): Pair<Compared>[] {
  const alone: Pair<Compared>[] = [
    ...before.map((one): Pair<Compared> => [one, undefined]),
    ...after.map((one): Pair<Compared> => [undefined, one]),
  ];
  if (before.length === 0 || after.length === 0) return alone;
  if (!test) {
    const isInPlace =
      before.length === after.length &&
      before.every(({ kind }, index) => kind === after[index]?.kind) &&
      ![...before, ...after].some(({ hasMoved }) => hasMoved);
    return isInPlace ? before.map((one, index) => [one, after[index]]) : alone;
  }
  const steps = diffArrays([...before], [...after], {
    comparator: test,
    maxEditLength: test === isSame ? MAX_EDIT_LENGTH : MAX_ALIKE_EDITS,
  });
  if (!steps) return align(before, after, further);
  const pairs: Pair<Compared>[] = [];
  const gap = { before: [] as Compared[], after: [] as Compared[] };
  const closeGap = () => pairs.push(...align(gap.before.splice(0), gap.after.splice(0), further));
  let [old, now] = [0, 0];
  for (const { added, removed, value } of steps) {
    if (removed) gap.before.push(...before.slice(old, old + value.length));
    else if (added) gap.after.push(...after.slice(now, now + value.length));
    else {
      closeGap();
      if (test !== isSame)
        pairs.push(...value.map((_, index): Pair<Compared> => [before[old + index], after[now + index]]));
    }
    if (!added) old += value.length;
    if (!removed) now += value.length;
  }
  closeGap();
  return pairs;
}

type Columns = readonly (readonly [before: number, after: number])[];

/** A column may have been put in or taken out. -1 for the side that lacks it. */
function columnFinder(): (before: RowPart, after: RowPart) => Columns {
  const known = new Map<string, Columns>();
  return (before, after) => {
    const width = Math.max(before.cells.length, after.cells.length);
    const names = [before.headings, after.headings].map((headings) =>
      Array.from({ length: width }, (_, column) => headings[column] ?? ""),
    );
    const key = JSON.stringify(names);
    const columns = known.get(key) ?? pairColumns(names[0] ?? [], names[1] ?? []);
    known.set(key, columns);
    return columns;
  };
}

function pairColumns(before: readonly string[], after: readonly string[]): Columns {
  let [old, now] = [0, 0];
  const steps = diffArrays([...before], [...after]);
  return steps.flatMap(({ added, removed, value }, index) => {
    const isRenamed = removed && steps[index + 1]?.added && steps[index + 1]?.value.length === value.length;
    const wasRenamed = added && steps[index - 1]?.removed && steps[index - 1]?.value.length === value.length;
    if (wasRenamed) return [];
    return value.map((): readonly [number, number] => [
      added ? -1 : old++,
      removed && !isRenamed ? -1 : now++,
    ]);
  });
}

const NO_CELL: TableCell = { text: "", formula: "" };

interface Shown {
  readonly hasSheets: boolean;
  /** Whether a formula is shown in the place of the number that it gives. Among other changes, a column of them hides those. */
  readonly showsSameResults: boolean;
}

function changedRow(
  before: RowPart,
  after: RowPart,
  columns: Columns,
  { hasSheets, showsSameResults }: Shown,
): DocumentChange[] {
  const cells = columns.map(([old, now]) => {
    const [one, other] = [before.cells[old] ?? NO_CELL, after.cells[now] ?? NO_CELL];
    const isSameResult = !one.formula && other.formula !== "" && one.text === other.text;
    const [was, is] =
      isSameResult && !showsSameResults
        ? [one.text, other.text]
        : shownOf(one, other, now - old, after.number - before.number);
    const heading = after.headings[now] ?? before.headings[old] ?? "";
    return { heading: after.isBelowHeadings ? heading : "", before: was, after: is };
  });
  const changed = cells.filter((cell) => cell.before !== cell.after);
  if (changed.length === 0) return [];
  const same = cells.flatMap((cell) => (cell.before === cell.after && cell.after) || []);
  // A price says little of what it is for, and a formula nothing.
  const names = same.filter((text) => /^(?!=).*\p{L}/su.test(text));
  const name = shorten(
    (names.length > 0 ? names : same).slice(0, NAMING_CELLS).join(BETWEEN_CELLS),
    MAX_NAME,
  );
  return [{ ...placeOf(after, hasSheets, name), name, cells: changed }];
}

/**
 * Both cells as the user is to see them. Of a formula that is the result, and where only that is new, another cell tells why. The
 * formula itself is shown where a number has taken its place, or nobody has worked it out.
 */
function shownOf(one: TableCell, other: TableCell, columns: number, rows: number): [string, string] {
  if (one.formula && other.formula) {
    const isUnsolved = [one, other].some(({ text }) => text.startsWith("="));
    if (shiftedFormula(one.formula, columns, rows) === other.formula) return [other.text, other.text];
    return isUnsolved ? [one.formula, other.formula] : [one.text, other.text];
  }
  return [
    other.text ? one.formula || one.text : one.text,
    one.text ? other.formula || other.text : other.text,
  ];
}

/** A workbook shows numbers beside its rows, a letter doesn't. */
const placeOf = ({ sheet, number }: RowPart, hasSheets: boolean, name: string) => ({
  ...(hasSheets && sheet && { sheet }),
  ...((sheet || !name) && { row: number }),
});

function whole(type: "add" | "del", part: DocumentPart, hasSheets: boolean): DocumentChange {
  if (typeof part === "string") return { words: [{ type, content: part }] };
  if (!isRow(part)) return wholeComment(type, part);
  const content = part.cells.flatMap(({ text }) => text || []).join(BETWEEN_CELLS);
  return { ...placeOf(part, hasSheets, content), words: [{ type, content }] };
}

const wholeComment = (type: "add" | "del", { comment, author = "", about }: CommentPart): DocumentChange => ({
  ...{ commentBy: author, name: shorten(about, MAX_NAME), words: [{ type, content: comment }] },
});

const wordsOf = (text: string): string[] =>
  Array.from(new Intl.Segmenter(undefined, { granularity: "word" }).segment(text), ({ segment }) => segment);
const isTelling = (word: string) => /[\p{L}\p{N}]/u.test(word);

/** The whole paragraph. Changed words that only a space parts are one change. */
function compareWords(before: string, after: string): DiffLine[] {
  const steps = diffArrays(wordsOf(before), wordsOf(after), { maxEditLength: MAX_EDIT_LENGTH }) ?? [
    { removed: true, added: false, value: [before] },
    { removed: false, added: true, value: [after] },
  ];
  const words: DiffLine[] = [];
  const open = { del: "", add: "" };
  const close = () => {
    for (const type of ["del", "add"] as const) if (open[type]) words.push({ type, content: open[type] });
    Object.assign(open, { del: "", add: "" });
  };
  steps.forEach(({ added, removed, value }, index) => {
    const content = value.join("");
    const isBetween = index > 0 && index < steps.length - 1 && !isTelling(content);
    if (added || removed || isBetween) {
      if (!added) open.del += content;
      if (!removed) open.add += content;
    } else {
      close();
      words.push({ type: "ctx", content });
    }
  });
  close();
  return words;
}
