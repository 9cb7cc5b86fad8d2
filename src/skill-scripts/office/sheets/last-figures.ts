/*
 * What only Excel can compute, such as live rates, add-ins, data cubes and macros, has no other figure than the one that Excel
 * gave last. It holds until something changes that the formula reads, wherever rows, columns and sheets have moved.
 */
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { callsForeign } from "./foreign-functions.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { FEED, Inputs, mayNeedExcel, textOf } from "./inputs-of-formulas.ts";
import { textsOfPages } from "./last-rows.ts";
import {
  attributeOf,
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
  valueText,
} from "./sheet-text.ts";

const UNKNOWN_NAME = "#NAME?";
const FIGURES_MISSING =
  "These pages show #NAME? in place of figures that only Excel can compute, such as live rates, and of all that builds on them. Don't hand the PDF over like that: tell the user, who can print the file in Excel.";

const hasFigure = (cell: SheetCell) => cell.value !== "" && attributeOf(cell, "t") !== "e";

const withFigureOf = (cell: SheetCell, given: SheetCell): Edit => {
  const text = cellText(cell, attributeOf(given, "t") ?? "n", cell.formula + valueText(cell, given.value));
  return { start: cell.start, end: cell.end, text };
};

/** Whether a print may show errors, since the workbook has no figure for what LibreOffice may not know. */
export async function mayLackFigures(workbook: OfficePackage): Promise<boolean> {
  let isLacking = false;
  for (const part of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(part);
    scanSheet(mayNeedExcel(xml) ? xml : "", {
      cell: (cell) => {
        isLacking ||= cell.formula !== "" && !hasFigure(cell) && mayNeedExcel(cell.formula);
      },
    });
  }
  return isLacking;
}

export async function figuresLacking(pdf: Buffer): Promise<object> {
  const pages: boolean[] = [];
  for await (const text of textsOfPages(pdf)) pages.unshift(text.includes(UNKNOWN_NAME));
  const lacking = pages.flatMap((isLacking, index) => (isLacking ? [index + 1] : []));
  return lacking.length ? { figuresMissing: { pages: shortList(lacking), note: FIGURES_MISSING } } : {};
}

/** Gives the cells of a changed workbook their figures back where all that goes into them is as it was. */
export async function keepLastFigures(workbook: OfficePackage, name: string): Promise<void> {
  const parts = await sheetParts(workbook);
  const texts = await Promise.all([...parts.values()].map((part) => workbook.text(part)));
  if (!texts.some(mayNeedExcel)) return;
  const former = await OfficePackage.open(workbook.content, name);
  const before = await Inputs.of(former);
  const figures = new Map<string, SheetCell>();
  for (const sheet of (await sheetParts(former)).keys())
    for (const { cell, inputs } of before.ofSheet(sheet))
      if (inputs && hasFigure(cell)) figures.set(inputs, cell);
  const now = figures.size ? await Inputs.of(workbook) : null;
  for (const [sheet, part] of now ? parts : []) {
    const edits = (now?.ofSheet(sheet) ?? []).flatMap(({ cell, inputs }) => {
      const given = cell.value ? undefined : figures.get(inputs ?? "");
      return given ? withFigureOf(cell, given) : [];
    });
    if (edits.length) workbook.write(part, edited(await workbook.text(part), edits));
  }
}

function formulaCells(xml: string): SheetCell[] {
  const cells: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && cells.push(cell) });
  return cells;
}

/** For LibreOffice, which would compute anew what names the day, for example. */
function withTypedFigures(xml: string, figures: ReadonlyMap<string, SheetCell>): string {
  const cells = formulaCells(xml);
  const formulas = new SheetFormulas(cells);
  const edits = cells.flatMap((cell): Edit[] => {
    const given = figures.get(cellName(cell.column, cell.row));
    if (given) return [withFigureOf({ ...cell, formula: "" }, given)];
    const [own, name] = [isShared(cell) && formulas.textOf(cell), cell.tag.replace(/c$/, "f")];
    if (!own) return [];
    // The first of those that share it may have none any more.
    const formula = `<${name}>${escapeXml(own)}</${name}>`;
    if (cell.value) return [withFigureOf({ ...cell, formula }, cell)];
    const text = cellText(cell, "", formula);
    return [{ start: cell.start, end: cell.end, text }];
  });
  return edited(xml, edits);
}

/** Prints what other programs gave last, where LibreOffice would show an error. Answers whether there was any. */
export async function printLastFigures(workbook: OfficePackage): Promise<boolean> {
  let isChanged = false;
  for (const part of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(part);
    if (!FEED.test(xml)) continue;
    const cells = formulaCells(xml);
    const formulas = new SheetFormulas(cells);
    const given = cells.filter((cell) => hasFigure(cell) && FEED.test(textOf(formulas, cell)));
    if (!given.length) continue;
    const figures = new Map(given.map((cell) => [cellName(cell.column, cell.row), cell]));
    workbook.write(part, withTypedFigures(xml, figures));
    isChanged = true;
  }
  return isChanged;
}

/**
 * The copy for LibreOffice with the figures that `places` had in the workbook before, from which it computes what builds on them.
 * Null without any.
 */
export async function withLastFigures(
  copy: Uint8Array,
  workbook: OfficePackage,
  name: string,
  places: ReadonlySet<string>,
): Promise<{ content: Uint8Array; given: ReadonlySet<string>; isOnlyForeign: boolean } | null> {
  if (!places.size) return null;
  const [former, changed] = await Promise.all(
    [workbook.content, copy].map((one) => OfficePackage.open(one, name)),
  );
  if (!former || !changed) return null;
  const given = new Set<string>();
  let isOnlyForeign = true;
  for (const [sheet, part] of await sheetParts(former)) {
    const figures = new Map<string, SheetCell>();
    const cells = formulaCells(await former.text(part));
    const formulas = new SheetFormulas(cells);
    for (const cell of cells) {
      const place = cellName(cell.column, cell.row);
      if (!places.has(`${sheet}!${place}`) || !hasFigure(cell)) continue;
      figures.set(place, cell);
      given.add(`${sheet}!${place}`);
      isOnlyForeign &&= callsForeign(textOf(formulas, cell));
    }
    if (figures.size) changed.write(part, withTypedFigures(await changed.text(part), figures));
  }
  return given.size ? { content: await changed.save({ isPacked: false }), given, isOnlyForeign } : null;
}

/** Where a feed or an add-in is missing, computing all anew at the opening would leave errors in place of its figures. */
export async function askNotToCompute(workbook: OfficePackage): Promise<void> {
  for (const settings of elementsIn(await workbook.part("xl/workbook.xml"), "calcPr"))
    settings.removeAttribute("fullCalcOnLoad");
}
