/*
 * Look-ups that are not exact, such as `VLOOKUP(A4,Staff!A:B,2)`, are meant for steps, such as those of a tax. For a name that is
 * missing, or stands out of order, they give somebody else's row, and no error shows it.
 */
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { argumentsIn } from "./counted-places.ts";
import { SheetFormulas } from "./formulas.ts";
import { cellName, type Edit, edited, type SheetCell, scanSheet } from "./sheet-text.ts";

const LOOKING_UP = /\b([VH]?LOOKUP|MATCH)\(/gi;
const EXACT = /^(?:0|FALSE(?:\(\))?)?$/i;
const CELLS = /\$?\b[A-Z]{1,3}\$?\d+\b/g;
const BETWEEN = "\u241f";
const LAST_COLUMN = 16384;
/** Of a long list, its ends: each look-up takes LibreOffice as long as one of the sheet's own. */
const MOST_AT_END = 5000;
/** They would take in the cells below. */
const WHOLE_ROWS = /<(?:[\w.-]+:)?f[^<]*[>(,!=+*/&-]\$?\d+:\$?\d+|:\$?XF[A-D]\b/;

/** Of each look-up that is not exact: the text for which it looks, and the one that it finds. */
const probesFor = (formula: string): string[] =>
  [...formula.matchAll(LOOKING_UP)].flatMap(({ 0: call, 1: name = "", index }) => {
    const [key, list, third, fourth] = argumentsIn(formula.slice(index + call.length));
    const kind = name.toUpperCase();
    const match = { MATCH: third, LOOKUP: undefined }[kind] ?? fourth;
    if (!key || !list || (match !== undefined && EXACT.test(match))) return [];
    const names = { VLOOKUP: `INDEX(${list},0,1)`, HLOOKUP: `INDEX(${list},1,0)` }[kind] ?? list;
    const place = `MATCH(${key},${names},${kind === "MATCH" ? (match ?? 1) : 1})`;
    return `IF(ISTEXT(${key}),${key}&"${BETWEEN}"&INDEX(${names},${place}),"")`;
  });

interface Probe {
  readonly place: string;
  readonly cell: SheetCell;
  readonly formula: string;
}

/** A copy of the sheet that works this out in its last columns. */
export function withProbes(xml: string, cells: readonly SheetCell[]): { xml: string; probes: Probe[] } {
  const probes: Probe[] = [];
  if (xml.search(LOOKING_UP) < 0) return { xml, probes };
  const formulas = new SheetFormulas(cells);
  const ofRows = new Map<number, string>();
  let [row, column] = [0, LAST_COLUMN];
  for (const [index, cell] of [...cells].reverse().entries()) {
    const isAtEnd = index < MOST_AT_END || cells.length - index <= MOST_AT_END;
    const formula = (isAtEnd && formulas.textOf(cell)) || "";
    for (const probe of probesFor(formula)) {
      column = cell.row === row ? column - 1 : LAST_COLUMN;
      row = cell.row;
      const [place, prefix] = [cellName(column, row), cell.tag.replace(/c$/, "")];
      const text = `<${prefix}c r="${place}"><${prefix}f>${escapeXml(probe)}</${prefix}f></${prefix}c>`;
      ofRows.set(row, text + (ofRows.get(row) ?? ""));
      probes.push({ place, cell, formula });
    }
  }
  const edits: Edit[] = [];
  scanSheet(xml, {
    row: ({ row: number, end }) => {
      const at = xml.lastIndexOf("</", end - 1);
      const text = ofRows.get(number);
      if (text) edits.push({ start: at, end: at, text });
    },
  });
  return { xml: edited(xml, edits), probes };
}

export const mayHaveProbes = (sheets: readonly string[]): boolean =>
  !sheets.some((xml) => WHOLE_ROWS.test(xml));

/**
 * The look-ups that give the row of another name. Where none of their kind finds its own, they are meant so, as those by the
 * first letter, and "B+" is meant to find "B".
 */
export function otherNamesFound(
  sheet: string,
  probes: readonly Probe[],
  resultIn: (place: string) => string | undefined,
): string[] {
  const exact = new Set<string>();
  const others: { kind: string; text: string }[] = [];
  for (const { place, cell, formula } of probes) {
    const [key, found] = (resultIn(place) ?? "").split(BETWEEN).map((text) => text.trim());
    if (!key || !found) continue;
    const kind = formula.replace(CELLS, "");
    if (key.toLowerCase() === found.toLowerCase()) exact.add(kind);
    else if (!key.toLowerCase().startsWith(found.toLowerCase()))
      others.push({
        kind,
        text: `${sheet}!${cellName(cell.column, cell.row)} =${formula}: "${key}" → "${found}"`,
      });
  }
  return others.reverse().flatMap(({ kind, text }) => (exact.has(kind) ? text : []));
}
