/*
 * LibreOffice counts the pages of a sheet before it draws them, and measures headers and footers anew each time. Where one gets
 * a hair higher, fewer rows fit on a page than were counted, and the sheet's last ones are on none.
 */
import { hasTextFromTheRight } from "../../../shared/pdf-glyphs/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { textWidth } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { hasMarks, lettersOf } from "../pdf/text-left-out.ts";
import { printedAreas } from "./page-width.ts";
import {
  attributeOf,
  isText,
  type SheetElement,
  scanSheet,
  sheetParts,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";

const SHEETS = /^xl\/worksheets\/[^/]+\.xml$/;
const HEADS_AND_FOOTS = /(<(?:\w+:)?odd(?:Header|Footer)(?:\s[^>]*)?>)([^<]+)(?=<)/g;
const PARTS = ["L", "C", "R"];
/** In points. LibreOffice measures no text that is higher than its margins leave room for. */
const NO_ROOM = "&400\u00a0";

/** An unseen sign in a free part of each header and footer sets its height to what its margins leave. */
export async function fixHeadsAndFoots(workbook: OfficePackage): Promise<boolean> {
  let isChanged = false;
  for (const sheet of workbook.names(SHEETS)) {
    const xml = await workbook.text(sheet);
    const fixed = xml.replace(HEADS_AND_FOOTS, (all, tag: string, written: string) => {
      const codes = decodeXml(written).replace(/&&|&"[^"]*"/g, "");
      // What stands before the first part is in the middle.
      const used = `${/^&[LCR]/i.test(codes) ? "" : "&C"}${codes}`.toUpperCase();
      const free = PARTS.find((part) => !used.includes(`&${part}`));
      return free ? tag + written + escapeXml(`&${free}${NO_ROOM}`) : all;
    });
    if (fixed === xml) continue;
    workbook.write(sheet, fixed);
    isChanged = true;
  }
  return isChanged;
}

/** In inches. Much more than headers differ by, and too little to be seen. */
const LITTLE_HIGHER = 0.02;

/** Each page ends a little further up, and so behind another row, if that was the reason. */
export async function endPagesHigher(workbook: OfficePackage): Promise<void> {
  for (const sheet of workbook.names(SHEETS)) {
    const xml = await workbook.text(sheet);
    const higher = xml.replace(
      /(<(?:\w+:)?pageMargins\s[^>]*\bbottom=["'])([\d.]+)/g,
      (_, head: string, bottom: string) => `${head}${Number(bottom) + LITTLE_HIGHER}`,
    );
    workbook.write(sheet, higher);
  }
}

interface LastRow {
  readonly sheet: string;
  readonly texts: readonly string[];
  /** By the first letters of each text, how many printed cells of the workbook begin with them. */
  readonly counts: ReadonlyMap<string, number>;
  /** The letters of its texts that stand nowhere else in the workbook. */
  readonly alone: readonly string[];
}

/** A narrow column has room for them. LibreOffice leaves out what it cuts off. */
const WIDTH_OF_FIRST = 6;

function firstOf(letters: string): string {
  let first = "";
  for (const letter of letters) {
    if (textWidth(first + letter) > WIDTH_OF_FIRST) break;
    first += letter;
  }
  return first;
}

const timesIn = (letters: string, all: string) => all.split(letters).length - 1;

/** The last one with words of each printed sheet. A number may look otherwise in print, and so may Arabic or Hindi words. */
export async function lastRowsOf(workbook: OfficePackage): Promise<LastRow[]> {
  const book = await workbook.part("xl/workbook.xml");
  const hidden = elementsIn(book, "sheet").filter((one) => /hidden/i.test(one.getAttribute("state") ?? ""));
  const areas = await printedAreas(workbook);
  const shared = await textsInCommon(workbook);
  const printed: string[] = [];
  const rows: Pick<LastRow, "sheet" | "texts">[] = [];
  for (const [sheet, part] of await sheetParts(workbook)) {
    if (hidden.some((one) => one.getAttribute("name") === sheet)) continue;
    const own = areas.filter(({ name }) => name === sheet);
    const xml = await workbook.text(part);
    const unseen: { from: number; to: number }[] = [];
    let last: string[] = [];
    let texts: { column: number; text: string }[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        if (cell.isBlank || !isText(cell)) return;
        const { column, row } = cell;
        const isPrinted = ({ fromColumn, toColumn, fromRow, toRow }: (typeof own)[number]) =>
          fromColumn <= column && column <= toColumn && fromRow <= row && row <= toRow;
        if (own.length && !own.some(isPrinted)) return;
        texts.push({ column, text: textOfCell(cell, xml, shared) });
      },
      row: (row) => {
        const shown = isHidden(row)
          ? []
          : texts.filter(({ column }) => !unseen.some(({ from, to }) => from <= column && column <= to));
        const words = shown.map(({ text }) => text).filter((text) => lettersOf(text).length > 1);
        if (words.length) last = words;
        printed.push(...words.map(lettersOf));
        texts = [];
      },
      other: (kind, element) => {
        if (kind !== "col" || !isHidden(element)) return;
        const [from = 0, to = 0] = ["min", "max"].map((name) => Number(attributeOf(element, name)));
        unseen.push({ from, to });
      },
    });
    const plain = last.filter((text) => !hasTextFromTheRight(text) && !hasMarks(text));
    if (plain.length) rows.push({ sheet, texts: plain });
  }
  return rows.map((row) => {
    const letters = row.texts.map(lettersOf);
    const timesFirst = (first: string) => printed.filter((one) => one.startsWith(first)).length;
    return {
      ...row,
      counts: new Map(letters.map(firstOf).map((first) => [first, timesFirst(first)])),
      alone: letters.filter((own) => printed.filter((one) => one.includes(own)).length === 1),
    };
  });
}

const isHidden = (element: SheetElement) =>
  /^(?:1|true)$/.test(attributeOf(element, "hidden") ?? "") || Number(attributeOf(element, "ht") ?? 1) === 0;

const LEFT_OUT =
  "The PDF lacks these last rows of the workbook, and maybe some before them. Don't hand it over like that: look at its pages, and tell the user, who can print the file in Excel.";

/** From the last one, since a large workbook has its last row there, and reading all takes longer than printing them. */
export async function* textsOfPages(pdf: Buffer): AsyncGenerator<string> {
  const { document } = await openPdf(pdf);
  try {
    for (let number = document.numPages; number > 0; number -= 1) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      yield items.map((item) => ("str" in item ? item.str : "")).join("");
      page.cleanup();
    }
  } finally {
    await document.destroy();
  }
}

/**
 * A text that stands nowhere else tells that its row is there. Others may also be in headings, so most of them must be there too few
 * times.
 */
export async function rowsLeftOut(
  pages: AsyncIterable<string> | Iterable<string>,
  rows: readonly LastRow[],
): Promise<object> {
  const found = new Map<string, number>();
  let missing = [...rows];
  for await (const page of pages) {
    const all = lettersOf(page);
    for (const first of new Set(missing.flatMap(({ counts }) => [...counts.keys()])))
      found.set(first, (found.get(first) ?? 0) + timesIn(first, all));
    missing = missing.filter(({ counts, alone }) => {
      const few = [...counts].filter(([first, count]) => (found.get(first) ?? 0) < count);
      return !alone.some((own) => all.includes(own)) && 2 * few.length > counts.size;
    });
    if (!missing.length) return {};
  }
  const listed = missing.map(({ sheet, texts }) => `${sheet}: ${texts.join(" | ")}`);
  return missing.length ? { rowsLeftOut: { rows: listed, note: LEFT_OUT } } : {};
}
