/* A department often is one merged cell beside its people, or above its columns. New ones at its edge belong to it, too. */
import { readRange } from "./growing-ranges.ts";
import { isTotalOf } from "./parts-of-tables.ts";
import type { Change } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  textOfCell,
  withBlankCells,
} from "./sheet-text.ts";

/** Its lines are the rows beside such a cell, or the columns below it. */
interface Group {
  readonly from: number;
  readonly to: number;
  /** Empty for a new line that names none. */
  readonly text: string;
  /** Some of its lines were there before, and some were not. */
  readonly hasOld: boolean;
  readonly hasNew: boolean;
}

interface Merged extends Pick<Group, "from" | "to"> {
  readonly cells: string;
  /** Its first and last column, or row. */
  readonly across: readonly [number, number];
}

interface Lines {
  /** How many cells of each are filled. */
  readonly counts: ReadonlyMap<number, number>;
  readonly totals: ReadonlySet<number>;
  readonly textAt: (line: number, across: number) => string;
}

type Told = readonly [cells: string, text: string][];

/**
 * A new row that names no group goes on with the one above it. A new column may as well begin another one, as April does
 * after the first quarter, so it has to name its group. `shared` are the texts that cells of the workbook have in common.
 */
export function withLinesInGroups(
  xml: string,
  newLines: ReadonlySet<number>,
  isColumn: boolean,
  shared: readonly string[],
): { readonly xml: string; readonly grown: Told; readonly without: Told } {
  const merges = newLines.size ? mergesIn(xml, isColumn) : [];
  const spans = new Map(
    merges.flatMap(({ from, to, across }) => (from < to ? [[across.join(), across] as const] : [])),
  );
  if (!spans.size) return { xml, grown: [], without: [] };
  const lines = linesIn(xml, isColumn, shared, new Set([...spans.values()].map(([first]) => first)));
  const nameOf = (line: number, across: number) =>
    isColumn ? cellName(line, across) : cellName(across, line);
  const [grown, without]: [[string, string][], [string, string][]] = [[], []];
  const changed: GrownGroup[] = [];
  // From the widest groups to those within them.
  const fromOuter = [...spans.values()].sort(([one], [other]) => one - other);
  for (const [begin, stop] of tablesWith(newLines, isColumn ? [] : merges, lines.counts)) {
    const outerBegin = new Set<number>();
    for (const [start, end] of fromOuter) {
      const groups = groupsIn([begin, stop], [start, end], merges, lines, newLines);
      const joined: Group[] = [];
      for (const group of groups) {
        const last = joined.at(-1);
        // Above all columns, also that of the names, stands a title.
        const isToName = isColumn && !(last && last.from < begin);
        // Two sites may have a team of one name each.
        const isNamesake = group.text && group.text === last?.text && outerBegin.has(group.from);
        if (last && !isNamesake && areOne(last, group, isToName))
          joined.splice(-1, 1, joinedGroup(last, group));
        else joined.push(group);
      }
      for (const [index, { from, to, text, hasNew }] of joined.entries()) {
        outerBegin.add(from);
        const beside = (joined[index - 1] ?? joined[index + 1])?.text;
        if (hasNew && !text && beside) without.push([nameOf(from, start), beside]);
        if (!hasNew || !text || from === to) continue;
        const range = `${nameOf(from, start)}:${nameOf(to, end)}`;
        const old = groups.find((one) => one.hasOld && one.from >= from && one.to <= to);
        const cells = Array.from({ length: to - from + 1 }, (_, place) => nameOf(from + place, start));
        changed.push({ cells, range, heir: nameOf(old?.from ?? from, start) });
        grown.push([range, text]);
      }
    }
  }
  return { xml: changed.length ? withMerged(xml, changed) : xml, grown, without };
}

/** A new line within a group may name it, too. Its place is hidden in the merged cell, and stays empty. */
export function withoutNamesOfGroups(xml: string, changes: Change[], shared: readonly string[]): Change[] {
  const merges = mergesIn(xml, false);
  const hidden = new Map(
    changes.flatMap((change) => {
      const { column, row, value } = change;
      const merged = merges.find(
        ({ from, to, across: [left, right] }) =>
          from <= row && row <= to && left <= column && column <= right && (from < row || left < column),
      );
      return merged && typeof value === "string" ? [[change, merged.cells.replace(/:.*/, "")] as const] : [];
    }),
  );
  if (!hidden.size) return changes;
  const first = new Set(hidden.values());
  const texts = new Map<string, string>();
  scanSheet(xml, {
    cell: (cell) => {
      const name = cellName(cell.column, cell.row);
      if (first.has(name)) texts.set(name, textOfCell(cell, xml, shared).trim());
    },
  });
  return changes.map((change) => {
    const isName = hidden.has(change) && texts.get(hidden.get(change) ?? "") === String(change.value).trim();
    return isName ? { ...change, value: null } : change;
  });
}

const LETTER = /\p{L}/u;

/** A subtotal may stand between them. An amount of their own may be as high as that of a group. */
function areOne(one: Group, other: Group, isToName: boolean): boolean {
  if (one.to !== other.from - 1 || (one.hasOld && other.hasOld)) return false;
  if (one.text === other.text && LETTER.test(one.text)) return true;
  return !isToName && (!other.text || (!one.text && other.hasOld));
}

const joinedGroup = (one: Group, other: Group): Group => ({
  from: one.from,
  to: other.to,
  text: one.text || other.text,
  hasOld: one.hasOld || other.hasOld,
  hasNew: one.hasNew || other.hasNew,
});

type Table = readonly [begin: number, stop: number];

/** Each once. */
function tablesWith(
  newLines: ReadonlySet<number>,
  merges: readonly Merged[],
  counts: Lines["counts"],
): Table[] {
  const found: Table[] = [];
  for (const line of [...newLines].sort((one, other) => one - other)) {
    const [, last = 0] = found.at(-1) ?? [];
    if (line > last && counts.has(line)) found.push(entriesAround(line, merges, counts));
  }
  return found;
}

/** Its merged cells, and each line beside none. Nothing where the cells there are no groups. */
function groupsIn(
  [begin, stop]: Table,
  [start, end]: Merged["across"],
  merges: readonly Merged[],
  { totals, textAt }: Lines,
  newLines: ReadonlySet<number>,
): Group[] {
  const touching = merges.filter(({ across }) => across[0] <= end && across[1] >= start);
  const mergedAt = new Map(
    touching.flatMap((one) =>
      Array.from({ length: one.to - one.from + 1 }, (_, index) => [one.from + index, one] as const),
    ),
  );
  const groups: Group[] = [];
  for (let line = begin; line <= stop; line += 1) {
    if (totals.has(line)) continue;
    const merged = mergedAt.get(line);
    const isOther = merged && (merged.across[0] !== start || merged.across[1] !== end);
    const { from, to } = merged ?? { from: line, to: line };
    const isNew = !merged && newLines.has(line);
    groups.push({ from, to, text: isOther ? "" : textAt(from, start), hasOld: !isNew, hasNew: isNew });
    line = Math.max(line, to);
  }
  // Cells of remarks may be merged, too. Who has none is in nobody's.
  const isFilled = groups.every(({ text, hasOld }) => text || !hasOld);
  return isFilled && groups.some(({ from, to }) => from < to) ? groups : [];
}

/** Of the table that a line stands in, without its title and its headings, which may be merged over several lines. */
function entriesAround(line: number, merges: readonly Merged[], counts: Lines["counts"]): Table {
  let [head, stop] = [line, line];
  while (counts.has(head - 1)) head -= 1;
  while (counts.has(stop + 1)) stop += 1;
  while (counts.get(head) === 1 && head < line) head += 1;
  const atHead = merges.filter(({ from, to }) => from === head && from < to);
  const headings = atHead.filter(
    (one) =>
      atHead.some((other) => other !== one && other.to === one.to) ||
      merges.some(({ from, to, across }) => across[0] < across[1] && from >= one.from && to <= one.to),
  );
  // A list without headings begins with a group.
  if (atHead.length && !headings.length) return [head, stop];
  return [Math.max(head, ...headings.map(({ to }) => to)) + 1, stop];
}

function mergesIn(xml: string, isColumn: boolean): Merged[] {
  const found: Merged[] = [];
  scanSheet(xml.replace(/<((?:[\w.-]+:)?sheetData)\b.*<\/\1>/s, ""), {
    other: (kind, element) => {
      const cells = (kind === "mergeCell" && attributeOf(element, "ref")) || "";
      const range = readRange(cells);
      if (!range) return;
      const { fromRow, toRow, fromColumn, toColumn } = range;
      found.push(
        isColumn
          ? { cells, from: fromColumn, to: toColumn, across: [fromRow, toRow] }
          : { cells, from: fromRow, to: toRow, across: [fromColumn, toColumn] },
      );
    },
  });
  return found;
}

/** The texts are those of the columns, or rows, that are asked for. */
function linesIn(
  xml: string,
  isColumn: boolean,
  shared: readonly string[],
  asked: ReadonlySet<number>,
): Lines {
  const counts = new Map<number, number>();
  const totals = new Set<number>();
  const texts = new Map<string, string>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank) return;
      const [line, across] = isColumn ? [cell.column, cell.row] : [cell.row, cell.column];
      counts.set(line, (counts.get(line) ?? 0) + 1);
      if (cell.formula && isTotalOf(cell, isColumn)) totals.add(line);
      if (asked.has(across)) texts.set(`${line} ${across}`, textOfCell(cell, xml, shared).trim());
    },
  });
  return { counts, totals, textAt: (line, across) => texts.get(`${line} ${across}`) ?? "" };
}

interface GrownGroup {
  readonly range: string;
  /** The first of each line. */
  readonly cells: readonly string[];
  /** The one that had the text until now. */
  readonly heir: string;
}

/** Only the first of merged cells is shown, so it gets the text, with its look. */
function withMerged(written: string, groups: readonly GrownGroup[]): string {
  const xml = withBlankCells(
    written,
    groups.flatMap(({ cells }) => cells.slice(0, 1)),
  );
  const isWithin = new Set(groups.flatMap(({ cells }) => cells));
  const named = new Map<string, SheetCell>();
  const edits: Edit[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      const name = cellName(cell.column, cell.row);
      if (isWithin.has(name)) named.set(name, cell);
    },
    other: (kind, element) => {
      const { start, contentStart, end, tag } = element;
      const merged = groups.map(({ range }) => `<${tag.replace(/s$/, "")} ref="${range}"/>`);
      if (kind === "mergeCells") edits.push({ start, end: contentStart, text: `<${tag}>${merged.join("")}` });
      const old = kind === "mergeCell" && readRange(attributeOf(element, "ref") ?? "");
      if (old && isWithin.has(cellName(old.fromColumn, old.fromRow))) edits.push({ start, end, text: "" });
    },
  });
  for (const { cells, heir } of groups) {
    const [first = "", ...others] = cells;
    const [place, model] = [named.get(first), named.get(heir)];
    if (place && model && heir !== first) {
      const text = xml.slice(model.start, model.end).replace(/(\sr=["'])[^"']*/, `$1${first}`);
      edits.push({ start: place.start, end: place.end, text });
    }
    for (const cell of others.flatMap((name) => named.get(name) ?? []))
      if (!cell.isBlank) edits.push({ start: cell.start, end: cell.end, text: cellText(cell, "", "") });
  }
  return edited(xml, edits);
}
