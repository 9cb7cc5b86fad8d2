/* A wide sheet that says nothing of how it is to be printed would become pages with some of its columns each. */
import { elementsIn, type OfficePackage } from "./office-package.ts";
import { SHEET_PAPERS, sidesOfSheet, usualPaper } from "./paper.ts";
import { reachOfDrawings, WITH_OTHER_DIGITS, widthBefore } from "./sheets/page-width.ts";
import {
  attributeOf,
  columnNumber,
  edited,
  type SheetElement,
  scanSheet,
  sheetParts,
} from "./sheets/sheet-text.ts";

const CM_PER_INCH = 2.54;
const USUAL_MARGIN_INCHES = 0.7;
/** Widths in characters say it only nearly. */
const TOLERANCE = 1.05;
/** Rows that are little wider than the page get smaller letters, and others the sheet turned. */
const LITTLE_SMALLER = 0.85;
/** Letters of the usual size have six points then. */
const SMALLEST = 0.55;

/** Sets such sheets on one page's width, for LibreOffice alone. `tooWide` are those that nobody could read so. */
export async function keepRowsWhole(
  workbook: OfficePackage,
): Promise<{ isChanged: boolean; tooWide: string[] }> {
  const book = await workbook.part("xl/workbook.xml");
  const sheets = elementsIn(book, "sheet");
  const tooWide: string[] = [];
  let isChanged = false;
  for (const [name, part] of await sheetParts(workbook)) {
    const index = sheets.findIndex((sheet) => sheet.getAttribute("name") === name);
    const settingOf = (kind: string) =>
      elementsIn(book, "definedName").find(
        (one) =>
          one.getAttribute("name") === `_xlnm.Print_${kind}` &&
          one.getAttribute("localSheetId") === String(index),
      )?.textContent ?? "";
    const [area, titles] = [settingOf("Area"), settingOf("Titles")];
    const xml = await workbook.text(part);
    const sheet = readSheet(xml);
    // Whoever has columns repeated on each page, or prints several areas, wants it parted.
    const isParted = sheet.isParted || /\$[A-Z]+:\$[A-Z]+/.test(titles) || area.includes(",");
    if (isParted || /hidden/i.test(sheets[index]?.getAttribute("state") ?? "")) continue;
    const [, from = "A", to] = /\$([A-Z]+)(?:\$\d+)?:\$([A-Z]+)(?:\$\d+)?$/.exec(area) ?? [];
    const width = to
      ? widthBefore(xml, columnNumber(to) + 1) - widthBefore(xml, columnNumber(from))
      : Math.max(widthBefore(xml, sheet.lastColumn + 1), (await reachOfDrawings(workbook, part)).across);
    // On one page's width nothing changes where it fits, but for a scale or page breaks of its own.
    const most = sheet.isSetUp ? TOLERANCE : TOLERANCE * WITH_OTHER_DIGITS;
    if (most * width * sheet.scale <= sheet.room) continue;
    if (SMALLEST * width > sheet.roomTurned) {
      tooWide.push(name);
      continue;
    }
    workbook.write(part, sheet.fitted(LITTLE_SMALLER * width > sheet.room));
    isChanged = true;
  }
  return { isChanged, tooWide };
}

function readSheet(xml: string) {
  const found = new Map<string, SheetElement>();
  let lastColumn = 0;
  scanSheet(xml, {
    cell: ({ column, isBlank }) => {
      if (!isBlank) lastColumn = Math.max(lastColumn, column);
    },
    other: (kind, element) => {
      // Each saved view of a sheet has a page of its own.
      if (kind === "customSheetViews")
        for (const one of ["pageSetup", "pageMargins", "colBreaks"]) found.delete(one);
      found.set(kind, element);
    },
  });
  const settingIn = (kind: string, name: string) => {
    const element = found.get(kind);
    return element && attributeOf(element, name);
  };
  const ownPaper = settingIn("pageSetup", "paperSize");
  const paper = ownPaper ?? SHEET_PAPERS[usualPaper()];
  const [short, long] = sidesOfSheet(paper);
  const sides = ["left", "right"].map((side) =>
    Number(settingIn("pageMargins", side) ?? USUAL_MARGIN_INCHES),
  );
  const margins = CM_PER_INCH * sides.reduce((sum, one) => sum + one, 0);
  const isTurned = settingIn("pageSetup", "orientation") === "landscape";
  const scale = Number(settingIn("pageSetup", "scale") ?? 100) / 100;
  return {
    lastColumn,
    scale,
    isSetUp: scale !== 1 || found.has("rowBreaks"),
    isParted: found.has("colBreaks") || /^(?:1|true)$/.test(settingIn("pageSetUpPr", "fitToPage") ?? ""),
    room: (isTurned ? long : short) - margins,
    roomTurned: long - margins,
    /** LibreOffice does not mind their order. */
    fitted(isToTurn: boolean): string {
      const [worksheet, setup] = [found.get("worksheet"), found.get("pageSetup")];
      const prefix = worksheet?.tag.replace(/worksheet$/, "") ?? "";
      const kept = setup?.head.replace(/\s(?:scale|orientation|fitTo\w+)\s*=\s*(?:"[^"]*"|'[^']*')|\/$/g, "");
      const orientation = isTurned || isToTurn ? "landscape" : "portrait";
      // Without one, LibreOffice takes another than the widths are reckoned for.
      const onPaper = ownPaper ? "" : ` paperSize="${paper}"`;
      const text =
        `<${prefix}sheetPr><${prefix}pageSetUpPr fitToPage="1"/></${prefix}sheetPr>` +
        `<${prefix}pageSetup${kept ?? ""}${onPaper} orientation="${orientation}" fitToHeight="0"/>`;
      const start = worksheet?.contentStart ?? 0;
      const old = [found.get("sheetPr"), setup].flatMap((one) => one ?? []);
      return edited(xml, [
        { start, end: start, text },
        ...old.map(({ start, end }) => ({ start, end, text: "" })),
      ]);
    },
  };
}
