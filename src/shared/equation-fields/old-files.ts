/* LibreOffice has no fields of formulas, and leaves them out. What it takes for another field keeps its instruction. */

import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";
import { latinOf } from "../charsets/index.ts";
import { KEPT_NAME } from "./equation-fields.ts";

const RICH_TEXT = "{\\rtf";
const COMPOUND_FILE = "\xd0\xcf\x11\xe0";
const NAME = "EQ";
/** The name in a field's instruction, behind the look of its letters. */
const RICH_TEXT_FORMULA = /(\\fldinst\b(?:[\s{}]|\\[a-z]+-?\d*)*)EQ\b/gi;
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer as ArrayBuffer, byteOffset, byteLength);

/** Kinds of fields in Word files up to 2003. The other one is none that LibreOffice knows. */
const [FORMULA, OTHER] = [49, 2];
const FIELD_BEGINS = 0x13;
/** Where the text begins by naming the places of its lists: of the fields in the body, headers, notes, comments and text boxes. */
const FIELD_LISTS = [16, 17, 18, 19, 48, 57, 59].map((index) => 0x9a + 8 * index);
const [FLAGS, USES_SECOND_TABLE] = [0x0a, 0x0200];
/** The file stores its parts in pieces of this size, or of a multiple. */
const PIECE = 64;

/** A copy for LibreOffice, from which `equationInField` reads the formulas later. Null where the file has none. */
export function withFormulasKept(bytes: Uint8Array): Uint8Array | null {
  const begin = latinOf(bytes.subarray(0, RICH_TEXT.length));
  if (begin === RICH_TEXT) return renamedInRichText(bytes);
  return begin.startsWith(COMPOUND_FILE) ? renamedInCompoundFile(bytes) : null;
}

function renamedInRichText(bytes: Uint8Array): Uint8Array | null {
  const names = [...latinOf(bytes).matchAll(RICH_TEXT_FORMULA)];
  if (names.length === 0) return null;
  const longer = KEPT_NAME.length - NAME.length;
  const kept = new Uint8Array(bytes.length + names.length * longer);
  let end = 0;
  for (const [count, { 0: match, index }] of names.entries()) {
    const place = index + match.length - NAME.length;
    kept.set(bytes.subarray(end, place), end + count * longer);
    kept.set(
      Array.from(KEPT_NAME, (letter) => letter.charCodeAt(0)),
      place + count * longer,
    );
    end = place + NAME.length;
  }
  kept.set(bytes.subarray(end), end + names.length * longer);
  return kept;
}

function renamedInCompoundFile(bytes: Uint8Array): Uint8Array | null {
  const reader = new Reader(viewOf(bytes));
  reader.parse();
  const folder = reader.rootFolder();
  const partNamed = (name: string) => Uint8Array.from(folder.readFile(name) ?? []);
  const text = viewOf(partNamed("WordDocument"));
  if (text.byteLength < Math.max(...FIELD_LISTS) + 8) return null;
  const table = partNamed(text.getUint16(FLAGS, true) & USES_SECOND_TABLE ? "1Table" : "0Table");
  const pieces = new Map<number, number[]>();
  for (const list of FIELD_LISTS)
    for (const place of formulasIn(table, text.getUint32(list, true), text.getUint32(list + 4, true))) {
      const piece = Math.floor(place / PIECE) * PIECE;
      pieces.set(piece, [...(pieces.get(piece) ?? []), place - piece]);
    }
  if (pieces.size === 0) return null;
  const [kept, letters] = [Uint8Array.from(bytes), latinOf(bytes)];
  for (const [start, places] of pieces) {
    const piece = latinOf(table.subarray(start, start + PIECE));
    let found = letters.indexOf(piece);
    while (found % PIECE > 0) found = letters.indexOf(piece, found + 1);
    if (found >= 0) for (const place of places) kept[found + place] = OTHER;
  }
  return kept;
}

/** Where their kind stands. A list has the places of its marks in the text, four bytes each, and then two bytes for each mark. */
function formulasIn(table: Uint8Array, start: number, length: number): number[] {
  // Word 95 has no such table, and other facts in these places.
  const count = start + length > table.length ? 0 : Math.max(0, Math.floor((length - 4) / 6));
  const marks = Array.from({ length: count }, (_, index) => start + 4 * (count + 1) + 2 * index);
  return marks.flatMap((mark) =>
    ((table[mark] ?? 0) & 0x1f) === FIELD_BEGINS && table[mark + 1] === FORMULA ? mark + 1 : [],
  );
}
