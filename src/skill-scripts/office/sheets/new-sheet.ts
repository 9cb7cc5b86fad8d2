import type { Element } from "@xmldom/xmldom";
import { textWidth } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { addLink, declareType, freeNumber } from "../package-links.ts";
import { SHEET_PAPERS, usualPaper } from "../paper.ts";
import { CellStyles } from "./cell-styles.ts";
import { MIN_ROWS_TO_FILTER } from "./filters.ts";
import { totalLines } from "./growing-ranges.ts";
import { namesOfSheets, refuseUnfitName } from "./renamed-sheet.ts";
import { columnWidth, withOwnWidths } from "./row-heights.ts";
import { type Change, isFigure, isWordsOnly } from "./sheet-changes.ts";
import { attributeOf, cellName, isReversedSheet, scanSheet } from "./sheet-text.ts";

const FORMATS = "http://schemas.openxmlformats.org";
const LINKS = `${FORMATS}/officeDocument/2006/relationships`;

/** An empty one behind all others. Answers its part. */
export async function addSheet(workbook: OfficePackage, name: string): Promise<string> {
  const book = await workbook.part("xl/workbook.xml");
  refuseUnfitName(name, namesOfSheets(book));
  const number = freeNumber(workbook, "xl/worksheets/sheet");
  const part = `xl/worksheets/sheet${number}.xml`;
  const [first = ""] = workbook.names(/^xl\/worksheets\/[^/]+\.xml$/);
  const firstSheet = await workbook.text(first);
  const isFromRight = isReversedSheet(firstSheet);
  const views = `<sheetViews><sheetView ${isFromRight ? 'rightToLeft="1" ' : ""}workbookViewId="0"/></sheetViews>`;
  // Without one, LibreOffice's rows are too low for bold Chinese.
  const [, height = "15"] = /<(?:\w+:)?sheetFormatPr[^>]* defaultRowHeight="([\d.]+)"/.exec(firstSheet) ?? [];
  const [, paper = SHEET_PAPERS[usualPaper()]] =
    /<(?:\w+:)?pageSetup\b[^>]* paperSize="(\d+)"/.exec(firstSheet) ?? [];
  workbook.write(
    part,
    `<worksheet xmlns="${FORMATS}/spreadsheetml/2006/main"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>${views}<sheetFormatPr defaultRowHeight="${height}"/><sheetData/><pageSetup paperSize="${paper}" orientation="portrait" fitToHeight="0"/></worksheet>`,
  );
  await declareType(
    workbook,
    part,
    "application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml",
  );
  const target = `worksheets/sheet${number}.xml`;
  const id = await addLink(workbook, "xl/workbook.xml", { type: `${LINKS}/worksheet`, target });
  const sheets = elementsIn(book, "sheet");
  const last = sheets.at(-1) as Element;
  const added = elementLike(last, "sheet");
  added.setAttribute("name", name);
  const numbers = sheets.map((sheet) => Number(sheet.getAttribute("sheetId")));
  added.setAttribute("sheetId", String(Math.max(...numbers) + 1));
  added.setAttributeNS(LINKS, "r:id", id);
  last.parentNode?.appendChild(added);
  return part;
}

interface Header {
  readonly looks: readonly [first: string, next: string];
  /** Its last row. */
  readonly last: number;
}

/** A title and a line about it often stand above. */
const HEADER_ROWS = [1, 2, 3, 4, 5, 6];

/**
 * Gives the cells of a new sheet's largest table the look of those in another sheet, if one has a header: two cells side by
 * side that differ from those below them. They are still empty, and what is written there keeps its own number format.
 */
export async function dressLike(
  workbook: OfficePackage,
  part: string,
  values: readonly Change[],
  others: readonly string[],
): Promise<void> {
  const [model] = others.flatMap((xml) =>
    HEADER_ROWS.flatMap((row) => {
      const header = headerLook(xml, row);
      return header ? { xml, header } : [];
    }),
  );
  const { first, end, width, valuesIn } = largestTable(values);
  if (!model || !width) return;
  const styles = await CellStyles.of(workbook);
  const lookOf = looksBelow(model.xml, model.header.last, styles);
  const isFromRight = isReversedSheet(model.xml);
  const ofFigures = new Set(
    values.flatMap(({ column, row, value }) =>
      row > first && row < end && value !== null && !isWordsOnly(value) ? column : [],
    ),
  );
  const dressed = Array.from({ length: end - first }, (_, index) => {
    const row = first + index;
    const cells = Array.from({ length: width }, (_, before) => {
      const value = valuesIn(row).find(({ column }) => column === before + 1)?.value ?? "";
      const like = row === first ? model.header.looks[before ? 1 : 0] : lookOf(!isWordsOnly(value));
      // A heading, or a word such as "absent", stands above or among the figures that it belongs to.
      const forWords = styles.forWords(like);
      const besideWords = ofFigures.has(before + 1)
        ? styles.onSideOf(like, lookOf(true))
        : ofFigures.has(before)
          ? styles.apartFromFigure(forWords)
          : forWords;
      const look = isFromRight ? like : besideWords;
      return look ? `<c r="${cellName(before + 1, row)}" s="${look}"/>` : "";
    });
    return `<row r="${row}">${cells.join("")}</row>`;
  });
  const xml = await workbook.text(part);
  workbook.write(part, xml.replace("<sheetData/>", `<sheetData>${dressed.join("")}</sheetData>`));
}

/** `end` is the row behind its last one. */
function largestTable(values: readonly Change[]) {
  const rows = new Map<number, Change[]>();
  for (const one of values) rows.set(one.row, [...(rows.get(one.row) ?? []), one]);
  const valuesIn = (row: number) => rows.get(row)?.filter(({ value }) => value !== null) ?? [];
  const first = headerOf([...rows.keys()].map((row) => [row, valuesIn(row).length]));
  const width = Math.max(0, ...valuesIn(first).map(({ column }) => column));
  let end = first + 1;
  while (valuesIn(end).length) end++;
  while (end > first + 1 && width > 1 && rows.get(end - 1)?.length === 1) end--;
  const isAnotherBelow = [...rows.keys()].filter((row) => row >= end && valuesIn(row).length > 1).length > 1;
  return { first, end, width, valuesIn, isAnotherBelow };
}

/**
 * As in a workbook that we make: the header of a new sheet's table stays in sight and stands on each page, and a long list has a
 * filter. To be called once its values are written.
 */
export async function holdHeader(
  workbook: OfficePackage,
  part: string,
  name: string,
  values: readonly Change[],
): Promise<void> {
  const { first, end, width, valuesIn, isAnotherBelow } = largestTable(values);
  // Above another table, the header of the first would be wrong.
  if (width < 2 || first > HEADER_ROWS.length || isAnotherBelow) return;
  await printOnEachPage(workbook, name, first);
  const pane = `<pane ySplit="${first}" topLeftCell="A${first + 1}" activePane="bottomLeft" state="frozen"/><selection pane="bottomLeft"/>`;
  const xml = (await workbook.text(part)).replace(/(<sheetView [^>]*)\/>/, `$1>${pane}</sheetView>`);
  const totals = totalLines(values).rows;
  const last = totals.has(end - 1) ? end - 2 : end - 1;
  const isEntry = (row: number) => valuesIn(row).length > 1 && !totals.has(row);
  const rows = Array.from({ length: last - first }, (_, index) => first + 1 + index);
  const headings = valuesIn(first).flatMap(({ value }) => (isWordsOnly(value) ? value : []));
  // Who sorts by it tears sections apart.
  const hasFilter = rows.length >= MIN_ROWS_TO_FILTER && rows.every(isEntry) && headings.length === width;
  workbook.write(
    part,
    hasFilter ? withFilter(xml, { first, last, headings }, await CellStyles.of(workbook)) : xml,
  );
}

/** Its buttons stand at the right ends of the headings, which get room for them. */
function withFilter(
  xml: string,
  { first, last, headings }: { first: number; last: number; headings: readonly string[] },
  styles: CellStyles,
): string {
  const widths = new Map(headings.map((text, index) => [index + 1, columnWidth(textWidth(text))]));
  const isFromRight = isReversedSheet(xml);
  return withOwnWidths(xml, widths)
    .replace(new RegExp(`(<c r="[A-Z]+${first}" s=")(\\d+)`, "g"), (_, head: string, style: string) =>
      isFromRight ? head + style : head + styles.besideButton(style),
    )
    .replace("<pageSetup ", `<autoFilter ref="A${first}:${cellName(headings.length, last)}"/>$&`);
}

async function printOnEachPage(workbook: OfficePackage, name: string, row: number): Promise<void> {
  const book = await workbook.part("xl/workbook.xml");
  const sheets = elementsIn(book, "sheet");
  let [names] = elementsIn(book, "definedNames");
  if (!names) {
    const [before] = ["externalReferences", "functionGroups", "sheets"].flatMap((one) =>
      elementsIn(book, one),
    );
    names = elementLike(before as Element, "definedNames");
    before?.parentNode?.insertBefore(names, before.nextSibling);
  }
  const printed = elementLike(names, "definedName");
  names.appendChild(printed);
  printed.setAttribute("name", "_xlnm.Print_Titles");
  printed.setAttribute("localSheetId", String(sheets.findIndex((one) => one.getAttribute("name") === name)));
  printed.textContent = `'${name.replaceAll("'", "''")}'!$${row}:$${row}`;
}

/**
 * The row in which that table begins: a cell to choose in, with its label, often stands above. A title has nothing beside it, and a
 * remark below the table neither.
 */
function headerOf(filled: readonly (readonly [row: number, cells: number])[]): number {
  const tables: { readonly first: number; cells: number }[] = [];
  let end = 0;
  for (const [row, cells] of filled.filter(([, count]) => count > 0)) {
    if (row === end) end += 1;
    else if (cells > 1) {
      tables.push({ first: row, cells: 0 });
      end = row + 1;
    }
    const table = tables.at(-1);
    if (table && end > row) table.cells += cells;
  }
  return tables.sort((one, other) => other.cells - one.cells)[0]?.first ?? 1;
}

/** As most words and most figures look there: a single one may be marked. */
function looksBelow(xml: string, header: number, styles: CellStyles) {
  const counts = [new Map<string, number>(), new Map<string, number>()] as const;
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.row <= header || cell.isBlank) return;
      const [count, style] = [counts[isFigure(cell) ? 1 : 0], attributeOf(cell, "s") ?? "0"];
      count.set(style, (count.get(style) ?? 0) + 1);
    },
  });
  const [words, figures] = counts.map((count) => {
    const [usual] = [...count].sort(([, one], [, other]) => other - one)[0] ?? [];
    return Number(usual ?? 0) ? styles.filled(styles.withFormatOf(usual), null) : undefined;
  });
  return (isOfFigure: boolean) => (isOfFigure ? (figures ?? words) : (words ?? figures));
}

/** In one of two lines, names that go over both stand in the first, and what is left empty below them looks the same. */
function headerLook(sheet: string, row: number): Header | null {
  const cellAt = (letter: string, at: number) => {
    const cell = new RegExp(`<c (?=[^>]*r="${letter}${at}")([^>]*?)(/>|></c>|>)`).exec(sheet);
    return { look: / s="(\d+)"/.exec(` ${cell?.[1]}`)?.[1], isFilled: cell?.[2] === ">" };
  };
  // What only belongs to a wide title is empty.
  const lookOf = (letter: string, at: number) => {
    const { look, isFilled } = cellAt(letter, at);
    return isFilled ? look : undefined;
  };
  const isBelowName = (at: number) => {
    const { look, isFilled } = cellAt("A", at);
    return !isFilled && look !== undefined && look === lookOf("A", row);
  };
  let last = row;
  while (last < HEADER_ROWS.length && isBelowName(last + 1)) last += 1;
  const [first, next] = ["A", "B"].map((letter) => {
    const look = lookOf(letter, row);
    return look === lookOf(letter, last + 1) ? undefined : look;
  });
  return first && next ? { looks: [first, next], last } : null;
}
