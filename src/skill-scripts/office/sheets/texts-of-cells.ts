/*
 * Behind an Arabic word, office programs show a number in another order. An invisible sign would mend that, but then no
 * formula, filter or search finds the text: so the agent is told, and decides.
 */
import {
  asTyped,
  directionOfFirstWord,
  directionWithin,
  hasReversedWord,
  isReadFromRight,
  isSeries,
  numbersOfLine,
  turnsNumbers,
  withAmountsInOrder,
  withNumbersInPlace,
} from "../../../shared/text-direction/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { setting } from "../../base/index.ts";
import { hasReversedLetter } from "../look.ts";
import { isShownAgain } from "../made-files.ts";
import { type OfficeCall, refusal } from "../office-call.ts";
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import { listedCells } from "./listed-cells.ts";
import { type Change, isFormula, rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  type Edit,
  edited,
  isReversedSheet,
  type SheetCell,
  scanSheet,
  sharedTexts,
  sheetParts,
  wordsOf,
} from "./sheet-text.ts";

const SHARED = "xl/sharedStrings.xml";

/** Arabic and Hebrew letters and the signs, as some programs write them. */
const AS_NUMBERS = /&#(?:160|xa0|1[4-7]\d\d|820[67]|x0?[5-7][\da-f]{2}|x200[ef]);/i;
const mayHold = (xml: string, isFound: (text: string) => boolean) => isFound(xml) || AS_NUMBERS.test(xml);

/** Of most programs, which write each text once. */
export const textsOfCells = async (workbook: OfficePackage): Promise<string[]> =>
  workbook.has(SHARED) ? [...sharedTexts(await workbook.text(SHARED))] : [];

/** The cells that show such a text, by the parts of their sheets. */
async function cellsWith(
  workbook: OfficePackage,
  isMeant: (text: string) => boolean,
): Promise<Map<string, SheetCell[]>> {
  const found = new Map<string, SheetCell[]>();
  const shared = workbook.has(SHARED) ? await workbook.text(SHARED) : "";
  const areMeant = mayHold(shared, hasReversedLetter) ? [...sharedTexts(shared)].map(isMeant) : [];
  for (const part of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(part);
    if (!areMeant.includes(true) && !mayHold(xml, hasReversedLetter)) continue;
    const cells: SheetCell[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        const type = attributeOf(cell, "t");
        const isFound =
          type === "s"
            ? areMeant[Number(cell.value)]
            : (type === "str" && isMeant(cell.value)) ||
              (type === "inlineStr" && isMeant(wordsOf(xml.slice(cell.contentStart, cell.end))));
        if (isFound) cells.push(cell);
      },
    });
    if (cells.length) found.set(part, cells);
  }
  return found;
}

const HOW_TO_MEND =
  "Readers see these numbers turned, as room 1-2 in place of 2-1, since an Arabic word stands in the same cell. In a list that you make, give the number a text column of its own, with that word in its heading. In a heading, a remark or a line of a letter, write \\u200f\\u200e right before it, and before a °C that a word parts from it: no formula, filter or search finds a text with that sign. Arabic digits (٣-٢) turn even in a column of their own: write \\u200e on both sides of the dash or blank between them, or Western digits. Hours are clear only in words, as in من 9 إلى 3. Where an entry has to stay as it is, as in the user's own list, tell the user how its number shows.";

interface Written {
  readonly column: number;
  readonly row: number;
  readonly value: unknown;
}

/** What the agent is told of numbers that a reader sees in a wrong order, in all cells or in those just `written`. */
export async function numbersTurned(
  workbook: OfficePackage,
  written?: ReadonlyMap<string, { readonly changes: readonly Written[] }>,
) {
  const parts = await sheetParts(workbook);
  const sheets = await Promise.all([...parts.values()].map((part) => workbook.text(part)));
  const around = sheets.some(isReversedSheet) ? "rtl" : undefined;
  const isTurned = (text: string) => turnsNumbers(text, around, []) && !isNameWithAmount(text);
  const found = written ? null : await cellsWith(workbook, isTurned);
  const cells = [...parts].flatMap(([sheet, part]) => {
    const turned = found
      ? found.get(part)
      : written?.get(sheet)?.changes.filter(({ value }) => typeof value === "string" && isTurned(value));
    return rangesOf(turned ?? []).map((range) => `${sheet}!${range}`);
  });
  return cells.length > 0 && { numbersTurned: { cells: listedCells(cells), message: HOW_TO_MEND } };
}

/** Asked once for each file: a new list can have other columns, and what it holds may have to stay as it is. */
export function refuseNumbersTurned(
  turned: Awaited<ReturnType<typeof numbersTurned>>,
  file: string,
  { env }: OfficeCall,
): void {
  if (!turned || isShownAgain(file, setting(env, "TOVIX_SESSION_ID"), "numbersTurned")) return;
  const { cells, message } = turned.numbersTurned;
  throw refusal("NUMBERS_TURNED", `Nothing was written yet. ${message} Then run the same command again.`, {
    cells,
  });
}

/**
 * Excel reads a text from the side of its first letter, where LibreOffice reads each from the left and shows ":الهاتف".
 * Answers whether anything had to be changed for that.
 */
export async function readFromFirstLetter(workbook: OfficePackage): Promise<boolean> {
  const words = await cellsWith(workbook, (text) => directionOfFirstWord(text) === "rtl");
  const sizes = await cellsWith(workbook, isReadFromRight);
  const styles = await CellStyles.of(workbook);
  let isChanged = [styles.readUnitsFromRight(), styles.keepFiguresOffLines()].includes(true);
  for (const part of new Set([...words.keys(), ...sizes.keys()])) {
    const xml = await workbook.text(part);
    const edits = (words.get(part) ?? []).flatMap((cell) =>
      restyled(cell, styles.fromRight(attributeOf(cell, "s"))),
    );
    for (const cell of (isReversedSheet(xml) && sizes.get(part)) || [])
      edits.push(...restyled(cell, styles.figuresFromRight(attributeOf(cell, "s"))));
    workbook.write(part, edited(xml, edits));
    isChanged = true;
  }
  return isChanged;
}

function restyled(cell: SheetCell, style: string | undefined): Edit[] {
  if (style === attributeOf(cell, "s")) return [];
  const [start, end] = [cell.start + 1 + cell.tag.length, cell.contentStart];
  const head = cell.head.replace(/\ss\s*=\s*(?:"[^"]*"|'[^']*')/, "");
  return [{ start, end, text: ` s="${style}"${head}>` }];
}

const AMOUNT = /\p{Sc}|\d[.,]\d\d(?!\d)/u;

/**
 * A remark in a sheet from the left, where each of several Arabic names would stand beside the amount of another. Nothing
 * is compared with such a sentence, so it may have the sign.
 */
export const asRemark = (text: string): string =>
  hasReversedLetter(text) &&
  AMOUNT.test(text) &&
  directionWithin("ltr", text) === "ltr" &&
  numbersOfLine(text).length > (isSentence(text) ? 0 : 1)
    ? withNumbersInPlace([text]).join("")
    : text;

/**
 * As "Eltroxin 50mcg 1 حبة", whose 1 would stand before the name in a text from the right. It may be a product that is looked
 * for, and is in order from the left without a sign.
 */
export const isNameWithAmount = (text: string): boolean =>
  !/[:،]/.test(text) &&
  withAmountsInOrder(text) !== text &&
  directionOfFirstWord(text) === "ltr" &&
  !/[\p{sc=Arabic}\p{sc=Hebrew}].*[\p{N}\p{sc=Latin}]/su.test(text);

/** As "Panadol 120mg/5ml: 6 مل كل 6 ساعات" in a sheet from the right. */
export const asRemarkFromRight = (text: string): string =>
  /[:،]/.test(text) ? withAmountsInOrder(text) : text;

/** As "مخبز كريم 200,00 € am 12.12.", while "شاي 500 g" may be looked for. */
const isSentence = (text: string): boolean =>
  /(?<!\p{L})\p{Ll}{2}/u.test(text) && (text.match(/\p{Nd}+(?:[.,]\p{Nd}+)*/gu) ?? []).length > 1;

/** Excel would read it from the right, since it begins with an Arabic name, and cut it off at the cell before it. */
export const isToReadFromLeft = (text: string): boolean =>
  directionOfFirstWord(text) === "rtl" &&
  directionWithin("ltr", text) === "ltr" &&
  (isSentence(text) || withNumbersInPlace([text])[0] === text);

/** Each remark among the `changes` from the side from which it is in order. */
export function readRemarksInOrder(xml: string, changes: readonly Change[], styles: CellStyles): string {
  const isReversed = isReversedSheet(xml);
  const readAs = (text: string) => {
    if (!isReversed) return isToReadFromLeft(text) && styles.fromLeft;
    if (isReadFromRight(text) || asTyped(text) !== text) return styles.fromRightAnyway;
    if (isNameWithAmount(text) || isSeries(text)) return styles.fromLeftOnRight;
    // Figures may have stood where a sentence does now, and the other way round.
    const isFromRight = hasReversedWord(text) && directionWithin("rtl", text) === "rtl";
    return isFromRight ? styles.notFromLeft : styles.notFromRight;
  };
  const remarks = new Map(
    changes.flatMap(({ column, row, value }) => {
      const read = typeof value === "string" && !isFormula(value) && readAs(value);
      return read ? [[cellName(column, row), read] as const] : [];
    }),
  );
  if (!remarks.size) return xml;
  const edits: Edit[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      const read = remarks.get(cellName(cell.column, cell.row));
      if (read) edits.push(...restyled(cell, read(attributeOf(cell, "s"))));
    },
  });
  return edited(xml, edits);
}

const TEXT_PARTS = /^xl\/(?:sharedStrings|(?:worksheets|tables)\/[^/]+)\.xml$/;
const ENDS_OF_TEXTS = /([<>"]|&quot;)/;

/**
 * Earlier versions wrote the invisible sign into cells, and pasted texts have hard blanks. Where the new `texts` stand
 * elsewhere, in cells, formulas and choices, they lose it, so that they are the same there.
 */
export async function writeAsTyped(workbook: OfficePackage, texts: Iterable<unknown>): Promise<void> {
  const wanted = new Set<string>();
  for (const text of texts)
    if (typeof text === "string" && hasReversedLetter(text))
      // A formula names them in quotes.
      for (const one of text.startsWith("=") ? text.split('"') : [text]) wanted.add(one.toLowerCase());
  const mend = (written: string): string => {
    const text = decodeXml(written);
    const plain = asTyped(text).replaceAll("\u00a0", " ");
    if (plain === text) return written;
    if (wanted.has(plain.toLowerCase())) return escapeXml(plain);
    // The choices of a list.
    return written.includes(",") ? written.split(",").map(mend).join() : written;
  };
  for (const name of wanted.size ? workbook.names(TEXT_PARTS) : []) {
    const xml = await workbook.text(name);
    if (!mayHold(xml, (text) => /[\u00a0\u200e\u200f]/.test(text))) continue;
    const mended = xml.split(ENDS_OF_TEXTS).map(mend).join("");
    if (mended !== xml) workbook.write(name, mended);
  }
}
