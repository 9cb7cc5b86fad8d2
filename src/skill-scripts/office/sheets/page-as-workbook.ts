/*
 * Many systems export a table as a web page with the ending .xls. LibreOffice takes for a number there what looks like one,
 * whatever the page says: an identity number would lose its last digits, and a card's number its zeros.
 */
import { latinOf } from "../../../shared/charsets/index.ts";
import { CODE } from "./delimited-table.ts";

const IS_PAGE = /^(?:\xef\xbb\xbf)?\s*</;
const BEFORE_CELLS = /(?=<\/?t(?:[dhr]|able)\b)/i;
const CELL = /^<t[dh]\b(?:"[^"]*"|'[^']*'|[^'">])*>/i;
/** LibreOffice's own mark of a cell's format. */
const FORMAT = "sdnum=";
/** A room or a size, and no 300000. */
const WITH_LETTER = /^\d+E\d+$/i;

/** Marks the cells that must stay texts. A real workbook stays as it is. */
export function withCodesAsTexts(content: Uint8Array): Uint8Array {
  if (!IS_PAGE.test(latinOf(content.subarray(0, 1024)))) return content;
  // One sign for each byte, so that the page keeps its encoding.
  const pieces = latinOf(content).split(BEFORE_CELLS);
  const marked = pieces.map((piece) => {
    const [tag] = CELL.exec(piece) ?? [];
    if (!tag || tag.includes(FORMAT)) return piece;
    const text = piece.slice(tag.length).replace(/<[^>]*>|&nbsp;|\s/g, "");
    const isCode = CODE.test(text) || WITH_LETTER.test(text);
    return isCode ? `${piece.slice(0, 3)} ${FORMAT}"1033;0;@"${piece.slice(3)}` : piece;
  });
  return Buffer.from(marked.join(""), "latin1");
}
