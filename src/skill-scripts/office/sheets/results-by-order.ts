/*
 * What depends on the order of rows gives something else once they are sorted: the latest entry, the first of several with one
 * name, the step of a scale. Whether it does, only computing tells.
 */
import { escapeXml } from "../../../shared/xml-text/index.ts";
import type { Environment } from "../../base/index.ts";
import { convertTogether, timeLimitMs } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { resultsIn } from "./computed-results.ts";
import { SheetFormulas } from "./formulas.ts";
import type { SortedRows } from "./paired-lists.ts";
import {
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
} from "./sheet-text.ts";
import { areaReader } from "./unknown-results.ts";

/** Whatever the order is. A formula with no other function is not worth the seconds that computing takes. */
const ALIKE_IN_ANY_ORDER =
  /^(?:SUM(?:IFS?|PRODUCT|SQ)?|COUNT(?:A|BLANK|IFS?)?|AVERAGE(?:A|IFS?)?|(?:MIN|MAX)(?:A|IFS)?|MEDIAN|LARGE|SMALL|RANK(?:\.EQ|\.AVG)?|STDEV(?:\.[SP])?|SUBTOTAL|ROUND(?:UP|DOWN)?|ABS|INT|IF|IFERROR|AND|OR|NOT|ROWS?|COLUMNS?|YEAR|MONTH|DAY|DATE|TODAY)$/i;
const FUNCTIONS = /([\p{L}_][\p{L}\p{N}_.]*)\(/gu;
const OF_THE_MOMENT = /\b(?:RAND(?:BETWEEN|ARRAY)?|NOW)\(/i;
/** Sums of the same figures in another order differ by less. */
const NOISE = 1e-9;

/** By sheet and cell. */
type Formulas = ReadonlyMap<string, ReadonlyMap<string, string>>;

/** `content` is the workbook before that, and `workbook` has its results still. Without LibreOffice nothing is answered. */
export async function resultsOfOtherOrder(
  content: Uint8Array,
  workbook: OfficePackage,
  sorted: readonly SortedRows[],
  env: Environment,
): Promise<[place: string, change: string][]> {
  const asked = await formulasThatMayDiffer(workbook, sorted);
  if (!asked.size) return [];
  const after = await workbook.save({ isPacked: false });
  const documents = [await toCompute(content, asked), await toCompute(after, asked)];
  // The sorting itself is done, and has to be written within the time of its call.
  const endsAt = Date.now() + timeLimitMs(env) / 2;
  const computed = await convertTogether(documents, { to: ".xlsx", endsAt }, env).catch(() => null);
  const [former, present] = await Promise.all(
    (computed?.made ?? []).map(async (one) => one && resultsIn(await OfficePackage.open(one, "copy"))),
  );
  if (!former || !present) return [];
  return [...asked].flatMap(([sheet, formulas]) =>
    [...formulas].flatMap(([place, formula]): [string, string][] => {
      const [before, now] = [former, present].map(({ results }) => results.get(sheet)?.get(place)?.value);
      if (before === undefined || now === undefined || isAlike(before, now)) return [];
      return [[`${sheet}!${place}`, `=${formula}: ${before || "(empty)"} → ${now || "(empty)"}`]];
    }),
  );
}

/** Only these formulas are worked out. The others have their results, and a long sheet of them would take a minute. */
async function toCompute(content: Uint8Array, asked: Formulas) {
  const workbook = await OfficePackage.open(content, "copy");
  for (const [sheet, part] of await sheetParts(workbook)) {
    const xml = await workbook.text(part);
    const edits: Edit[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        if (!cell.formula) return;
        const { start, end, contentStart, formula, column, row, tag } = cell;
        const own = asked.get(sheet)?.get(cellName(column, row));
        const name = tag.replace(/c$/, "f");
        if (own) edits.push({ start, end, text: cellText(cell, "", `<${name}>${escapeXml(own)}</${name}>`) });
        else if (cell.value) {
          const at = xml.indexOf(formula, contentStart);
          edits.push({ start: at, end: at + formula.length, text: "" });
        }
      },
    });
    workbook.write(part, edited(xml, edits));
  }
  return { content: await workbook.save({ isPacked: false }), from: ".xlsx" };
}

/** Those among the sorted rows go along with their own. */
async function formulasThatMayDiffer(
  workbook: OfficePackage,
  sorted: readonly SortedRows[],
): Promise<Formulas> {
  const parts = await sheetParts(workbook);
  const areasIn = await areaReader(workbook, parts);
  const found = new Map<string, Map<string, string>>();
  for (const [sheet, part] of parts) {
    const withFormula: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const ofSheet = new Map<string, string>();
    for (const cell of withFormula) {
      const { column, row } = cell;
      const own = { sheet: sheet.toLowerCase(), columns: [column, column], rows: [row, row] } as const;
      const formula = formulas.textOf(cell);
      if (!formula || sorted.some((rows) => isCrossing(own, rows))) continue;
      const functions = [...formula.matchAll(FUNCTIONS)].map(([, name = ""]) => name);
      if (functions.every((name) => ALIKE_IN_ANY_ORDER.test(name)) || OF_THE_MOMENT.test(formula)) continue;
      const areas = areasIn(formula, sheet);
      const isReading = !areas || areas.some((area) => sorted.some((rows) => isCrossing(area, rows)));
      if (isReading) ofSheet.set(cellName(column, row), formula);
    }
    if (ofSheet.size) found.set(sheet, ofSheet);
  }
  return found;
}

type Areas = NonNullable<ReturnType<Awaited<ReturnType<typeof areaReader>>>>;

const isCrossing = ({ sheet, columns, rows }: Areas[number], sorted: SortedRows) =>
  sheet === sorted.sheet &&
  rows[0] <= sorted.toRow &&
  rows[1] >= sorted.fromRow &&
  columns[0] <= sorted.toColumn &&
  columns[1] >= sorted.fromColumn;

function isAlike(before: string, now: string): boolean {
  const [one, other] = [Number(before), Number(now)];
  return before === now || Math.abs(one - other) <= NOISE * Math.max(Math.abs(one), Math.abs(other));
}
