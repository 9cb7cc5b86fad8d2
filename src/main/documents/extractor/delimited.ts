/* Plain texts, and tables as lines of text, as ticket shops and banks export them. */
import { readFile, stat } from "node:fs/promises";
import { mailAddressesIn } from "../../../shared/addresses/index.ts";
import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { decodeText, isPlainText } from "../../../shared/charsets/index.ts";
import { HEAD_ROWS } from "./table-head.ts";
import { belowHead } from "./workbook.ts";

/** Programs for tables open these, whatever they hold. */
const TABLES = /\.(?:csv|tsv|tab|xlsx?)$/i;
const SEPARATORS = [",", ";", "\t", "|"];
const SAMPLED_ROWS = 50;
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
  for (const row of rowsOf(text, separatorOf(text))) {
    if (!row.some((cell) => cell.trim())) continue;
    count += 1;
    if (first.length < HEAD_ROWS) first.push(row);
  }
  const { rows, columns } = belowHead(first, count);
  return columns.length > 0 ? [{ name: "", rows, columns }] : [];
}

/** The one that parts most rows alike: a price has a comma, too. */
function separatorOf(text: string): string {
  const [best] = SEPARATORS.map((separator) => {
    const sizes = new Map<number, number>();
    let left = SAMPLED_ROWS;
    for (const { length } of rowsOf(text, separator)) {
      if (length > 1) sizes.set(length, (sizes.get(length) ?? 0) + 1);
      left -= 1;
      if (!left) break;
    }
    const [[size, alike] = [0, 0]] = [...sizes].sort(([, one], [, other]) => other - one);
    return { separator, size, alike };
  }).sort((one, other) => other.alike - one.alike || other.size - one.size);
  return best?.separator ?? ",";
}

/** A cell in quotes may hold separators, ends of lines and doubled quotes. */
function* rowsOf(text: string, separator: string): Generator<string[]> {
  const cell = new RegExp(
    `(?:"([^"]*(?:""[^"]*)*)"|([^\\${separator}\\r\\n]*))(\\${separator}|\\r\\n?|\\n|$)`,
    "y",
  );
  let row: string[] = [];
  while (cell.lastIndex < text.length) {
    const [, quoted, plain = "", end] = cell.exec(text) ?? [];
    row.push(quoted?.replaceAll('""', '"') ?? plain);
    if (end === separator) continue;
    yield row;
    row = [];
  }
  if (row.length) yield row;
}
