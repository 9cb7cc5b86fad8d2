/* What some formulas of a workbook give in several states of it. Only computing tells, and that is LibreOffice's work. */
import { escapeXml } from "../../../shared/xml-text/index.ts";
import type { Environment } from "../../base/index.ts";
import { convertTogether, timeLimitMs } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { resultsIn } from "./computed-results.ts";
import { SheetFormulas } from "./formulas.ts";
import {
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
} from "./sheet-text.ts";

export const OF_THE_MOMENT = /\b(?:RAND(?:BETWEEN|ARRAY)?|NOW)\(/i;
/** Sums of the same figures in another order differ by less. */
const NOISE = 1e-9;

export interface State {
  readonly content: Uint8Array;
  /** The cells that are worked out, by sheet. */
  readonly asked: ReadonlyMap<string, { readonly has: (place: string) => boolean }>;
  /** Such as those of rows that go. */
  readonly isEmptied?: (sheet: string, cell: SheetCell) => boolean;
}

type ResultFinder = (sheet: string, place: string) => string | undefined;

/** One for each state. Null without LibreOffice, or where it takes too long. */
export async function resultsInEach(
  states: readonly State[],
  env: Environment,
): Promise<readonly ResultFinder[] | null> {
  const documents: Awaited<ReturnType<typeof toCompute>>[] = [];
  for (const state of states) documents.push(await toCompute(state));
  // The change itself is done, and has to be written within the time of its call, which may compute three times.
  const endsAt = Date.now() + timeLimitMs(env) / 4;
  const computed = await convertTogether(documents, { to: ".xlsx", endsAt }, env).catch(() => null);
  const finders: ResultFinder[] = [];
  for (const one of computed?.made ?? []) {
    if (!one) return null;
    const { results } = await resultsIn(await OfficePackage.open(one, "copy"));
    finders.push((sheet, place) => results.get(sheet)?.get(place)?.value);
  }
  return finders.length ? finders : null;
}

/** Only these formulas are worked out. The others have their results, and a long sheet of them would take a minute. */
async function toCompute({ content, asked, isEmptied }: State) {
  const workbook = await OfficePackage.open(content, "copy");
  for (const [sheet, part] of await sheetParts(workbook)) {
    const xml = await workbook.text(part);
    const edits: Edit[] = [];
    const withFormula: SheetCell[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        if (isEmptied?.(sheet, cell)) edits.push({ start: cell.start, end: cell.end, text: "" });
        else if (cell.formula) withFormula.push(cell);
      },
    });
    const formulas = new SheetFormulas(withFormula);
    for (const cell of withFormula) {
      const { start, end, contentStart, formula, column, row, tag } = cell;
      const isAsked = asked.get(sheet)?.has(cellName(column, row)) === true;
      const own = isAsked ? formulas.textOf(cell) : null;
      const name = tag.replace(/c$/, "f");
      if (own) edits.push({ start, end, text: cellText(cell, "", `<${name}>${escapeXml(own)}</${name}>`) });
      else if (cell.value) {
        const at = xml.indexOf(formula, contentStart);
        edits.push({ start: at, end: at + formula.length, text: "" });
      }
    }
    workbook.write(part, edited(xml, edits));
  }
  return { content: await workbook.save({ isPacked: false }), from: ".xlsx" };
}

export function isAlike(before: string, now: string): boolean {
  const [one, other] = [Number(before), Number(now)];
  return before === now || Math.abs(one - other) <= NOISE * Math.max(Math.abs(one), Math.abs(other));
}

export const shownChange = (before: string, now: string) => `${before || "(empty)"} → ${now || "(empty)"}`;
