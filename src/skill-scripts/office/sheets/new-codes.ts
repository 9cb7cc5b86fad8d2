/*
 * A summary that adds up a list by the codes in its rows, one line a code, knows nothing of a new code: neither a range that
 * ends too early nor a subtotal tells it. The codes that the list had before do.
 */
import type { OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { namedAreas } from "./counted-places.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { type IsNew, lastRowOf } from "./growing-ranges.ts";
import { type Area, areasIn, TOKENS } from "./moved-cells.ts";
import { isTotalOf, YEAR } from "./parts-of-tables.ts";
import { type Change, isFigure } from "./sheet-changes.ts";
import { attributeOf, cellName, type SheetCell, scanSheet, textsInCommon, wordsOf } from "./sheet-text.ts";

/** Texts of sheets by their names. */
type Sheets = ReadonlyMap<string, string>;

type Place = Pick<SheetCell, "column" | "row">;

/** The cells of one sheet that add up the same list by the same column. */
export interface Summary {
  readonly sheet: string;
  /** Those that a total may add up: below each other, or side by side. */
  readonly lines: readonly (readonly Place[])[];
  /** The new codes that none asks for, though all others have one. */
  readonly lacking: readonly string[];
}

export const ADDING = /\bSUM(?:IFS?|PRODUCT)\(/i;
/** A name for cells, or a table's column. Texts and sheets in quotes are none. */
export const NAMED =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|[\p{L}_\\][\p{L}\p{N}_.\\]*(?:\[[^[\]]*\])?(?![\p{L}\p{N}_.\\[(!])/gu;
/** It asks for more than one code, or for what is none. */
const PATTERN = /^[<>=]|[*?~]/;
/** Such as the result of a formula that has none yet. */
const UNKNOWN = "*";

interface Question {
  readonly list: Area;
  /** The cell with the code, or the code itself. */
  readonly asked: Area | string;
}

/** As in `SUMIF(Bill!A:A,A4,Bill!G:G)` and `SUMPRODUCT((Bill!A2:A90="K")*Bill!G2:G90)`. */
export function questionsIn(formula: string, own: string): Question[] {
  const tokens = [...formula.matchAll(TOKENS)];
  return tokens.flatMap((token, index): Question[] => {
    const [next, following] = [tokens[index + 1], tokens[index + 2]];
    const [list] = token[2]?.includes(":") ? areasIn(token[0], own) : [];
    if (!list || list.fromColumn !== list.toColumn || !next) return [];
    const between = formula.slice(token.index + token[0].length, next.index);
    if (!/^\s*[,=]\s*$/.test(between) || next[2]?.includes(":")) return [];
    const behind = formula.slice(next.index + next[0].length, following?.index);
    // It may be put together from several pieces.
    if (!/^\s*[,)]/.test(behind)) return [{ list, asked: UNKNOWN }];
    return [{ list, asked: areasIn(next[0], own)[0] ?? next[0].replace(/^"(.*)"$/s, "$1") }];
  });
}

interface Entries {
  /** The codes by their rows. */
  readonly codes: ReadonlyMap<number, string>;
  /** The rows with figures of their own, unlike a header, a remark or a total. */
  readonly rows: ReadonlySet<number>;
}

/** The summaries that got a new line, or lack one. `before` has the sheets as they were, with the results of formulas. */
export async function summariesByCode(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: Sheets,
  changes: ReadonlyMap<string, readonly Change[]>,
  isWritten: IsNew,
): Promise<Summary[]> {
  const after = new Map<string, string>();
  for (const [sheet, part] of changes.size ? parts : []) after.set(sheet, await workbook.text(part));
  const found = new Map<string, { sheet: string; list: Area; lines: (Place & Pick<Question, "asked">)[] }>();
  const areas = await namedAreas(workbook, parts);
  /** Those with codes, by their sheets. Each sheet is read once for all of them. */
  const columns = new Map<string, Set<number>>();
  const note = ({ sheet, fromColumn }: Area) =>
    columns.set(sheet, (columns.get(sheet) ?? new Set()).add(fromColumn));
  for (const [sheet, xml] of after) {
    if (!ADDING.test(xml)) continue;
    const withFormula: SheetCell[] = [];
    scanSheet(xml, {
      cell: (cell) => (ADDING.test(cell.formula) || isShared(cell)) && withFormula.push(cell),
    });
    const formulas = new SheetFormulas(withFormula);
    for (const { column, row } of withFormula) {
      const written = formulas.textOf({ column, row }) ?? "";
      if (!ADDING.test(written)) continue;
      const text = written.replace(NAMED, (name) => areas.get(name.toLowerCase()) ?? name);
      for (const { list, asked } of questionsIn(text, sheet)) {
        // Each row of a list may count those like it.
        if (typeof asked !== "string" && asked.sheet === list.sheet && asked.fromColumn === list.fromColumn)
          continue;
        const key = `${sheet}!${list.sheet}!${list.fromColumn}`;
        const summary = found.get(key) ?? { sheet, list, lines: [] };
        found.set(key, summary);
        summary.lines.push({ column, row, asked });
        note(list);
        if (typeof asked !== "string") note(asked);
      }
    }
  }
  if (!found.size) return [];
  const shared = await textsInCommon(workbook);
  const known = new Map<string, ReadonlyMap<number, Entries>>();
  const entriesOf = (sheets: Sheets, written: string, column: number): Entries | undefined => {
    const key = `${sheets === before} ${written}`;
    const present = known.get(key);
    if (present) return present.get(column);
    const sheet = [...after.keys()].find((one) => one.toLowerCase() === written) ?? "";
    const entries = entriesIn(sheets.get(sheet) ?? "", columns.get(written) ?? new Set(), shared);
    known.set(key, entries);
    return entries.get(column);
  };
  return [...found.values()].flatMap(({ sheet, list, lines }): Summary[] => {
    const column = list.fromColumn;
    const [name, ofList] = [...changes].find(([one]) => one.toLowerCase() === list.sheet) ?? ["", []];
    const given = ofList.filter((one) => one.column === column && one.value !== null);
    const hasNewLine = lines.some((one) => isWritten(sheet, one.column, one.row));
    if (!given.length && !hasNewLine) return [];
    const asked = lines.map((line) => {
      if (typeof line.asked === "string") return { ...line, code: line.asked.toLowerCase() };
      const { sheet: at, fromColumn, fromRow } = line.asked;
      // A formula has no result now, but most had one before. An empty line is kept for later.
      const [now = "", then = UNKNOWN] = [after, before].map((one) =>
        entriesOf(one, at, fromColumn)?.codes.get(fromRow),
      );
      return { ...line, code: (now === UNKNOWN ? then : now).toLowerCase() };
    });
    const codes = new Set(asked.map(({ code }) => code));
    const summary = { sheet, lines: runsOf(asked, "column") ?? runsOf(asked, "row") ?? [], lacking: [] };
    if ([...codes].some((code) => PATTERN.test(code))) return hasNewLine ? [summary] : [];
    const last = lastRowOf({ ...list, prefix: "", name }, name, isWritten);
    const codeIn = (sheets: Sheets, row: number) => {
      const entries = entriesOf(sheets, list.sheet, column);
      const isEntry = row >= list.fromRow && row <= last && entries?.rows.has(row);
      return isEntry ? entries?.codes.get(row)?.toLowerCase() : undefined;
    };
    const old = new Set(
      [...(entriesOf(before, list.sheet, column)?.codes.keys() ?? [])].flatMap(
        (row) => codeIn(before, row) ?? [],
      ),
    );
    const isWhole = old.size > 1 && [...old].every((code) => codes.has(code));
    const added = given.filter(({ row }) => {
      const code = isWhole && codeIn(after, row);
      return code && code !== UNKNOWN && !codes.has(code);
    });
    const lacking = shortList([...new Set(added.map(({ value }) => String(value)))]);
    return hasNewLine || lacking.length ? [{ ...summary, lacking }] : [];
  });
}

/** Null where each asks for one code only, such as the columns of a table by months. */
function runsOf<One extends Place & { readonly code: string }>(lines: readonly One[], by: "column" | "row") {
  const runs = new Map<number, One[]>();
  for (const line of lines) {
    const run = runs.get(line[by]);
    if (run) run.push(line);
    else runs.set(line[by], [line]);
  }
  const found = [...runs.values()].filter((run) => new Set(run.map(({ code }) => code)).size > 1);
  return found.length ? found : null;
}

/** By their columns. */
function entriesIn(xml: string, columns: ReadonlySet<number>, shared: readonly string[]) {
  const entries = new Map(
    [...columns].map((column) => [column, { codes: new Map<number, string>(), rows: new Set<number>() }]),
  );
  let [figures, isTotal]: [number[], boolean] = [[], false];
  scanSheet(xml, {
    cell: (cell) => {
      const own = entries.get(cell.column);
      if (own) {
        const type = attributeOf(cell, "t");
        const words = type === "inlineStr" ? wordsOf(xml.slice(cell.contentStart, cell.end)) : cell.value;
        // A blank at its end makes no other code.
        const code = (type === "s" ? (shared[Number(cell.value)] ?? "") : words).trim();
        if (code || cell.formula) own.codes.set(cell.row, code || UNKNOWN);
      }
      if (isFigure(cell) && !YEAR.test(cell.value)) figures.push(cell.column);
      isTotal ||= isTotalOf(cell, false) || /\bSUBTOTAL\(/i.test(cell.formula);
    },
    row: ({ row }) => {
      for (const [column, { rows }] of entries)
        if (!isTotal && figures.some((one) => one !== column)) rows.add(row);
      [figures, isTotal] = [[], false];
    },
  });
  return entries;
}

/** As `["Summary!C4:C9", "K"]`. */
export const codesLacking = (summaries: readonly Summary[]): [place: string, codes: string][] =>
  summaries.flatMap(({ sheet, lines: [line], lacking }) => {
    const ends = line && lacking.length ? [line[0], line.at(-1)] : [];
    const place = ends.map((one) => one && cellName(one.column, one.row)).join(":");
    return place ? [[`${sheet}!${place}`, lacking.join(", ")]] : [];
  });
