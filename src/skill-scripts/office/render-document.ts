import path from "node:path";
import { PDFDocument } from "pdf-lib";
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { findWrongWeekdays, tellWrongWeekday } from "../../shared/calendar/index.ts";
import { writeWhole } from "../base/index.ts";
import { convertWithLibreOffice } from "./libre-office.ts";
import { extensionOf, officeCommand, pageNumbers } from "./office-call.ts";
import { OfficePackage } from "./office-package.ts";
import { settleComments } from "./pdf/comments.ts";
import { cutOffInText } from "./pdf/cut-off.ts";
import { readPdf } from "./pdf/existing-pdf.ts";
import { lettersToCheck, signsToCheck } from "./pdf/missing-letters.ts";
import { pdfOfPhoto } from "./pdf/photo-pages.ts";
import { folderOfPictures, openPdf } from "./pdf/shown-pages.ts";
import { noteWords } from "./pdf/words-on-page.ts";
import { readDocument } from "./read-document.ts";
import { isDelimitedTable, workbookOfTable } from "./sheets/delimited-table.ts";
import { listedCells } from "./sheets/listed-cells.ts";
import { cellsHiddenOnPaper } from "./sheets/room-on-paper.ts";
import { shortList } from "./short-list.ts";
import { numbersInText } from "./templates/numbers-turned.ts";
import { blocksOffPaper } from "./word/off-the-paper.ts";
import { oldPageNumbers } from "./word/old-page-numbers.ts";
import { pageFilled } from "./word/page-filled.ts";

/** Of a page to look at. The skills tell places in these pixels. */
const PIXELS_PER_POINT = 1.5;
const POINTS_PER_INCH = 72;
/** Of a longer document, so many pages are drawn: the first, the last, and others evenly between them. */
const MAX_PAGES = 12;
const MAX_SHEET_PAGES = 10_000;
/** A larger workbook may have thousands of pages, which take minutes. Only its first ones are drawn unasked. */
const LARGE_WORKBOOK_BYTES = 2 * 2 ** 20;
/** About a hundred pages. They may take little room in the file, since it is packed. */
const MANY_ROWS = 4000;
const FIRST_PAGES = Array.from({ length: MAX_PAGES }, (_, index) => index + 1);

const COARSER =
  "These pages are too large for as many dots an inch as you asked for. The names of their pictures say how many they have.";

const IN_TWO_LINES =
  "Whoever reads one of these numbers may take its second line for all of it. Give it a line of its own, or change the words before it.";

const SHOWN_AS_HASHES =
  "Figures or dates on these pages show as ###, since their columns are too narrow. Give them more room in the file that the PDF is made from, or tell the user.";

const EMPTY_PAGES =
  "Nothing stands on these pages. Unless that is meant, as before a chapter that begins on the right, take out some of the empty lines above, or the page break below them.";

const WRONG_WEEKDAYS =
  "These dates stand beside the wrong weekday. One without a year is taken for the nearest. Where the text is yours, find out which day is meant, and mend it.";

const TOO_NARROW =
  "On paper, nobody can read these cells whole: figures in figuresTooWide show as ### or as another number, and texts in textsCutOff lack their end. A PDF that convert_document.cjs makes of the workbook has wider columns. Where the workbook itself is handed over, widen them there, or tell the user whose it is.";

/** Piece by piece, with the ends of its lines. */
async function textsOn(page: PDFPageProxy): Promise<string[]> {
  const { items } = await page.getTextContent();
  return items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : ""));
}

const HYPHENS = /[-\u2010\u2011]/g;

/**
 * An office program ends a line at the hyphen of a telephone number or a date, and within one that has no place to end it. `source`
 * tells such a number from two that stand below each other.
 */
function numbersParted(text: string, source: string): string[] {
  const parted = text.replace(HYPHENS, "-").match(/(?<![\d-]|\d[.,])\d[\d-]*\n\d[\d-]*/g) ?? [];
  return parted
    .filter((number) => {
      const digits = number.replace(/\D/g, "");
      // Fewer digits are mostly those of a date, or of two years.
      const isLong = digits.length > 8 || /^0/.test(number);
      return isLong && (number.includes("-\n") || new RegExp(`(?<!\\d)${digits}(?!\\d)`).test(source));
    })
    .map((number) => number.replace("\n", " / "));
}

/** The text of a Word file without the hyphens in its numbers. The figures of "v₀²" stand above each other, and are none. */
const textOfNumbers = async (word: OfficePackage) =>
  (await word.text("word/document.xml"))
    .replace(/<m:oMath>.*?<\/m:oMath>/gs, "\n")
    .replace(/<w:(?:br|cr|tab|vertAlign)\b[^>]*>|<\/w:p>/g, "\n")
    .replace(/<[^>]*>/g, "")
    .replace(HYPHENS, "");

/** Draws a document's pages as pictures, for the agent to look at before it hands the document over. */
export const renderDocument = officeCommand(["FILE [--pages 1,4-6] [--dpi 220]"], async (call) => {
  const source = call.input();
  const extension = extensionOf(source);
  const read = await (extension === ".pdf" ? readPdf(source, call.env) : readDocument(source));
  const isTable = isDelimitedTable(extension, read);
  const from = isTable ? ".xlsx" : extension;
  const content = isTable ? Buffer.from((await workbookOfTable(source, read)).content) : read;
  const wanted = call.options.pages;
  // How many there are is then unknown.
  const sheetPages = from.startsWith(".xls") ? await sheetPagesOf(content, wanted) : undefined;
  const pdf =
    from === ".pdf"
      ? content
      : ((await pdfOfPhoto(source, call.cwd)) ??
        (await convertWithLibreOffice(
          content,
          { from, to: ".pdf", sheetPages, hasPlaces: from === ".docx" },
          call.env,
        )));
  const { document, library, paint, missingSigns } = await openPdf(pdf);
  try {
    const { numPages: pages } = document;
    const folder = folderOfPictures(content, call.cwd);
    const images: string[] = [];
    const parted: string[] = [];
    const wrongWeekdays: string[] = [];
    const withHashes: number[] = [];
    const coarser: number[] = [];
    const word = from === ".docx" && (await OfficePackage.open(content, source).catch(() => null));
    const ofSource = word ? await textOfNumbers(word).catch(() => "") : "";
    const empty: number[] = [];
    // Tells how much a text has to lose that should have a page less.
    let lastPageFilled = "";
    const numbers = !sheetPages && wanted ? pageNumbers(wanted, pages) : spreadOver(pages);
    for (const number of numbers) {
      const page = await document.getPage(number);
      const texts = await textsOn(page);
      if (from !== ".pdf") parted.push(...numbersParted(texts.join(""), ofSource));
      wrongWeekdays.push(...findWrongWeekdays(texts.join("")).map(tellWrongWeekday));
      if (texts.some((text) => /^#{3,}\s*$/.test(text))) withHashes.push(number);
      const wantedScale = call.dpi ? call.dpi / POINTS_PER_INCH : PIXELS_PER_POINT;
      const painting = await paint(page, wantedScale, call.dpi !== undefined);
      const isCoarser = call.dpi !== undefined && painting.scale < wantedScale;
      if (isCoarser) coarser.push(number);
      const dpi = isCoarser ? Math.floor(painting.scale * POINTS_PER_INCH) : call.dpi;
      const name = `page-${sheetPages?.[number - 1] ?? number}${dpi ? `-${dpi}dpi` : ""}.png`;
      const image = path.join(folder, name);
      const png = await painting.canvas.encode("png");
      await writeWhole(image, png);
      await noteWords(image, png, page, library);
      const filled = word && pages > 1 ? await pageFilled(word, page, painting).catch(() => "") : "";
      if (number === pages) lastPageFilled = filled;
      else if (filled === "0%") empty.push(number);
      images.push(image);
    }
    const note = sheetPages === FIRST_PAGES &&
      pages === MAX_PAGES && {
        note: `Only the first ${pages} pages were drawn. For others, add --pages 40-45.`,
      };
    const letters =
      from === ".pdf" ? signsToCheck(missingSigns) : await lettersToCheck(pdf).catch(() => ({}));
    const turned = [".docx", ".pptx"].includes(from) && (await numbersInText(content, source));
    // These are only hints, and the pictures are there.
    const numbered = word && (await oldPageNumbers(word, pdf).catch(() => ({})));
    const hidden = !isTable && [".xlsx", ".xlsm"].includes(from) ? await hiddenOnPaper(content, source) : {};
    const cutOff = word && (await cutOffInText(pdf).catch(() => ({})));
    const offPaper = word && (await blocksOffPaper(word).catch(() => ({})));
    const comments = from === ".pdf" && (await commentsBeside(content).catch(() => ({})));
    return {
      source,
      ...(!sheetPages && { pages }),
      ...(lastPageFilled && { lastPageFilled }),
      ...(empty.length > 0 && { emptyPages: { note: EMPTY_PAGES, pages: empty } }),
      ...note,
      ...(coarser.length > 0 && { coarser: { note: COARSER, pages: coarser } }),
      ...letters,
      ...(parted.length > 0 && { numbersInTwoLines: { note: IN_TWO_LINES, numbers: shortList(parted) } }),
      ...(wrongWeekdays.length > 0 && {
        wrongWeekdays: { note: WRONG_WEEKDAYS, dates: shortList(wrongWeekdays) },
      }),
      ...hidden,
      ...(withHashes.length > 0 &&
        !("tooNarrow" in hidden) && { shownAsHashes: { note: SHOWN_AS_HASHES, pages: withHashes } }),
      ...turned,
      ...numbered,
      ...offPaper,
      ...cutOff,
      ...comments,
      images,
    };
  } finally {
    await document.destroy();
  }
});

const commentsBeside = async (pdf: Buffer) =>
  settleComments(await PDFDocument.load(pdf, { updateMetadata: false }));

/** This is only a hint too. */
async function hiddenOnPaper(content: Buffer, source: string) {
  const workbook = await OfficePackage.open(content, source).catch(() => null);
  const hidden = workbook && (await cellsHiddenOnPaper(workbook).catch(() => null));
  const lists = Object.entries(hidden ?? {}).filter(([, cells]) => cells.length);
  if (!lists.length) return {};
  const told = Object.fromEntries(lists.map(([name, cells]) => [name, listedCells(cells)]));
  return { tooNarrow: { ...told, note: TOO_NARROW } };
}

async function sheetPagesOf(
  content: Buffer,
  wanted: string | undefined,
): Promise<readonly number[] | undefined> {
  if (!wanted) return (await isLargeWorkbook(content)) ? FIRST_PAGES : undefined;
  return [...new Set(pageNumbers(wanted, MAX_SHEET_PAGES))].sort((one, other) => one - other);
}

async function isLargeWorkbook(content: Buffer): Promise<boolean> {
  if (content.length > LARGE_WORKBOOK_BYTES) return true;
  const workbook = await OfficePackage.open(content, "workbook.xlsx").catch(() => null);
  let rows = 0;
  for (const sheet of workbook?.names(/^xl\/worksheets\/[^/]+\.xml$/) ?? [])
    rows += (await workbook?.text(sheet))?.match(/<(?:\w+:)?row[\s>]/g)?.length ?? 0;
  return rows > MANY_ROWS;
}

function spreadOver(pages: number): number[] {
  const length = Math.min(pages, MAX_PAGES);
  return Array.from(
    { length },
    (_, index) => 1 + Math.round((index * (pages - 1)) / Math.max(1, length - 1)),
  );
}
