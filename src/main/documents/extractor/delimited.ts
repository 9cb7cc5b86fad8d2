/* Plain texts, and tables as lines of text, as ticket shops and banks export them. */
import { readFile, stat } from "node:fs/promises";
import { mailAddressesIn } from "../../../shared/addresses/index.ts";
import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { decodeText, isPlainText } from "../../../shared/charsets/index.ts";
import { readTable } from "../../../shared/text-files/index.ts";
import { HEAD_ROWS } from "./table-head.ts";
import { belowHead } from "./workbook.ts";

/** Programs for tables open these, whatever they hold. */
const TABLES = /\.(?:csv|tsv|tab|xlsx?)$/i;
/** Whoever attaches a film does not wait until it is read. */
const MAX_OTHER_BYTES = 1024 * 1024;

/** Null for a file of which there is nothing to tell. */
export async function readPlain(filePath: string): Promise<FileContents | null> {
  const isTable = TABLES.test(filePath);
  if (!isTable && (await stat(filePath)).size > MAX_OTHER_BYTES) return null;
  const text = decodeText(await readFile(filePath)).replace(/^\uFEFF/, "");
  if (!isPlainText(text)) return null;
  const sheets = isTable ? tableIn(text) : [];
  const mailAddresses = mailAddressesIn(text);
  return sheets.length + mailAddresses.length > 0
    ? { ...(sheets.length > 0 && { sheets }), ...(mailAddresses.length > 0 && { mailAddresses }) }
    : null;
}

function tableIn(text: string): SheetContents[] {
  const first: string[][] = [];
  let count = 0;
  for (const row of readTable(text).rows) {
    if (!row.some((cell) => cell.trim())) continue;
    count += 1;
    if (first.length < HEAD_ROWS) first.push(row);
  }
  const { rows, columns } = belowHead(first, count);
  return columns.length > 0 ? [{ name: "", rows, columns }] : [];
}
