/* LibreOffice has no fields of formulas, and leaves them out. What it takes for another field keeps its instruction. */

import { readFile, writeFile } from "node:fs/promises";
import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";
import { KEPT_NAME } from "./equation-fields.ts";

const RICH_TEXT = "{\\rtf";
const COMPOUND_FILE = "\xd0\xcf\x11\xe0";
/** The name in a field's instruction, behind the look of its letters. */
const RICH_TEXT_FORMULA = /(\\fldinst\b(?:[\s{}]|\\[a-z]+-?\d*)*)EQ\b/gi;

/** Kinds of fields in Word files up to 2003. The other one is none that LibreOffice knows. */
const [FORMULA, OTHER] = [49, 2];
const FIELD_BEGINS = 0x13;
/** Where the text begins by naming the places of its lists: of the fields in the body, headers, notes, comments and text boxes. */
const FIELD_LISTS = [16, 17, 18, 19, 48, 57, 59].map((index) => 0x9a + 8 * index);
const [FLAGS, USES_SECOND_TABLE] = [0x0a, 0x0200];
/** The file stores its parts in pieces of this size, or of a multiple. */
const PIECE = 64;

/** Changes a copy that LibreOffice is about to read. */
export async function keepFormulas(filePath: string): Promise<void> {
  const bytes = await readFile(filePath);
  const beginsWith = (text: string) => bytes.toString("latin1", 0, text.length) === text;
  if (beginsWith(RICH_TEXT)) {
    const text = bytes.toString("latin1").replace(RICH_TEXT_FORMULA, `$1${KEPT_NAME}`);
    await writeFile(filePath, text, "latin1");
  } else if (beginsWith(COMPOUND_FILE) && renameFormulas(bytes)) await writeFile(filePath, bytes);
}

/** Whether the file holds any. */
function renameFormulas(bytes: Buffer): boolean {
  const reader = new Reader(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  reader.parse();
  const folder = reader.rootFolder();
  const partNamed = (name: string) => Buffer.from(folder.readFile(name) ?? []);
  const text = partNamed("WordDocument");
  if (text.length < Math.max(...FIELD_LISTS) + 8) return false;
  const table = partNamed(text.readUInt16LE(FLAGS) & USES_SECOND_TABLE ? "1Table" : "0Table");
  const pieces = new Map<number, number[]>();
  for (const list of FIELD_LISTS)
    for (const place of formulasIn(table, text.readUInt32LE(list), text.readUInt32LE(list + 4))) {
      const piece = Math.floor(place / PIECE) * PIECE;
      pieces.set(piece, [...(pieces.get(piece) ?? []), place - piece]);
    }
  for (const [start, places] of pieces) {
    const piece = table.subarray(start, start + PIECE);
    let found = bytes.indexOf(piece);
    while (found % PIECE > 0) found = bytes.indexOf(piece, found + 1);
    if (found >= 0) for (const place of places) bytes[found + place] = OTHER;
  }
  return pieces.size > 0;
}

/** Where their kind stands. A list has the places of its marks in the text, four bytes each, and then two bytes for each mark. */
function formulasIn(table: Buffer, start: number, length: number): number[] {
  // Word 95 has no such table, and other facts in these places.
  const count = start + length > table.length ? 0 : Math.max(0, Math.floor((length - 4) / 6));
  const marks = Array.from({ length: count }, (_, index) => start + 4 * (count + 1) + 2 * index);
  return marks.flatMap((mark) =>
    ((table[mark] ?? 0) & 0x1f) === FIELD_BEGINS && table[mark + 1] === FORMULA ? mark + 1 : [],
  );
}
