/* What stands below a list for those who sign the whole of it, such as who paid out, and when. */
import type ExcelJS from "exceljs";
import { directionOf, withNumbersInOrder } from "../../../shared/text-direction/index.ts";
import { textWidth } from "../look.ts";
import { LINE_HEIGHT } from "./row-heights.ts";

/** In characters on paper, behind a word. */
const LEAST_TO_SIGN = 10;
/** Of the row, for each line of words. */
const LINES_FOR_HAND = 2;

/** Writes it two rows below `last`, out of the table, which somebody may sort. Answers the height of both rows. */
export function writeRoomToSign(
  worksheet: ExcelJS.Worksheet,
  words: readonly string[],
  { last, columns, width, scale }: { last: number; columns: number; width: number; scale: number },
  font: Partial<ExcelJS.Font>,
): number {
  const room = (width - textWidth(words.join(""))) / words.length;
  const isOneLine = (room * scale) / 100 >= LEAST_TO_SIGN;
  // As wide as two letters. A plain blank has half a letter's width in one typeface, and less in another.
  const text = words.join(isOneLine ? "\u3000".repeat(Math.floor(room / 2)) : "\n\n");
  const isFromRight = directionOf(text) === "rtl";
  const row = last + 2;
  worksheet.mergeCells(row, 1, row, columns);
  const place = worksheet.getCell(row, 1);
  place.value = withNumbersInOrder(text);
  place.style = {
    font,
    alignment: {
      ...{ vertical: "middle", horizontal: isFromRight ? "right" : "left", wrapText: true },
      ...(isFromRight && { readingOrder: "rtl" }),
    },
  };
  const target = worksheet.getRow(row);
  target.height = LINES_FOR_HAND * LINE_HEIGHT * (isOneLine ? 1 : words.length);
  target.commit();
  return target.height + LINE_HEIGHT;
}
