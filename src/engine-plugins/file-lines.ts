/* What files hold, in lines that can be compared: the paragraphs of a document, the rows of a workbook, the lines of a text. */

import JSZip from "jszip";
import { decodeText, looksLikeText } from "../shared/charsets/index.ts";
import {
  attributeOf,
  partsOfSheets,
  type SheetCell,
  scanSheet,
  sharedTexts,
  textOfCell,
  wordsOf,
} from "../shared/sheet-cells/index.ts";
import type { Lines } from "./live-file-history-guard/moved-lines.ts";

/** The engine does nothing else while it compares two of them. */
const MAX_BYTES = 200 * 1024;
/** Of all contents. */
const MAX_KEPT_BYTES = 32 * 1024 * 1024;
/** With its pictures. */
const MAX_DOCUMENT_BYTES = 8 * 1024 * 1024;
/** Where a document has its words. */
const WORDS_OF = /^(?:word|ppt\/slides|ppt\/notesSlides)\/[^/]+\.xml$|^content\.xml$/;
/** They hold no words as people read them. */
const MARKED_UP = /^(?:%PDF-|\{\\rtf)/;
const PARAGRAPH_END = /<\/(?:[\w.-]+:)?[ph]>/;
const GAP = /<(?:[\w.-]+:)?(?:br|cr|tab|line-break)(?:\s[^>]*)?\/?>/g;
/** Results change with other cells, and the places in a formula with new lines. */
export const FORMULA = "=";

/** By their digests, as they were read. Most never change unseen, so they are unpacked when they do. */
const contents = new Map<string, Buffer>();
let keptBytes = 0;

/** Of a document with pictures, its words. */
export async function keepContent(content: string, bytes: Buffer): Promise<void> {
  const kept = bytes.length > MAX_BYTES && isZip(bytes) ? await wordsAlone(bytes) : bytes;
  if (kept.length > MAX_BYTES || contents.has(content)) return;
  contents.set(content, kept);
  keptBytes += kept.length;
  for (const [oldest, { length }] of contents) {
    if (keptBytes <= MAX_KEPT_BYTES) return;
    contents.delete(oldest);
    keptBytes -= length;
  }
}

const wordsAlone = async (bytes: Buffer): Promise<Buffer> => Buffer.from((await linesIn(bytes)).join("\n"));

/** The rows of each sheet. Null where the content is not known any more, too long or damaged. */
export async function sheetsOf(content: string): Promise<Map<string, Lines> | null> {
  const bytes = contents.get(content);
  return bytes && isZip(bytes)
    ? await JSZip.loadAsync(bytes)
        .then(readSheets)
        .catch(() => null)
    : null;
}

/** Empty for what is no text. Null where the content is not known any more, as after a restart of the engine. */
export async function linesOf(content: string): Promise<readonly string[] | null> {
  const bytes = contents.get(content);
  return bytes ? linesIn(bytes) : null;
}

/** Empty for what is no text. */
export async function linesIn(bytes: Buffer): Promise<readonly string[]> {
  if (isZip(bytes)) return bytes.length <= MAX_DOCUMENT_BYTES ? linesOfPackage(bytes).catch(() => []) : [];
  const text = bytes.length <= MAX_BYTES ? decodeText(bytes) : "";
  return looksLikeText(text) && !MARKED_UP.test(text) ? text.split(/[\r\n]+/).filter(Boolean) : [];
}

const isZip = (bytes: Buffer): boolean => bytes.subarray(0, 4).equals(Buffer.from("PK\x03\x04"));

async function linesOfPackage(bytes: Buffer): Promise<string[]> {
  const zip = await JSZip.loadAsync(bytes);
  if (zip.file("xl/workbook.xml")) {
    if (bytes.length > MAX_BYTES) return [];
    return [...(await readSheets(zip)).values()].flatMap((rows) =>
      Array.from(rows.values(), (row) => [...row.values()].filter((text) => text !== FORMULA).join(" ")),
    );
  }
  const parts = await Promise.all(zip.file(WORDS_OF).map((part) => part.async("string")));
  return parts.flatMap((xml) =>
    xml
      .split(PARAGRAPH_END)
      .slice(0, -1)
      .map((paragraph) => wordsOf(paragraph.replace(GAP, " ")).trim()),
  );
}

async function readSheets(zip: JSZip): Promise<Map<string, Lines>> {
  const read = async (part: string) => new TextDecoder().decode(await zip.file(part)?.async("uint8array"));
  const names = partsOfSheets(await read("xl/workbook.xml"), await read("xl/_rels/workbook.xml.rels"));
  const shared = [...sharedTexts(await read("xl/sharedStrings.xml"))];
  const sheets = new Map<string, Lines>();
  for (const [name, part] of names) sheets.set(name, rowsOf(await read(part), shared));
  return sheets;
}

function rowsOf(xml: string, shared: readonly string[]): Lines {
  const rows = new Map<number, Map<number, string>>();
  scanSheet(xml, {
    cell: (cell) => {
      const text = cell.formula
        ? FORMULA
        : isNumber(cell)
          ? plain(cell.value)
          : textOfCell(cell, xml, shared);
      if (!text.trim()) return;
      const row = rows.get(cell.row) ?? new Map<number, string>();
      rows.set(cell.row, row.set(cell.column, text.trim()));
    },
  });
  return rows;
}

const isNumber = (cell: SheetCell): boolean => cell.value !== "" && (attributeOf(cell, "t") ?? "n") === "n";

/** Excel writes 8.8 as 8.8000000000000007. */
const plain = (value: string): string => String(Number(value));
