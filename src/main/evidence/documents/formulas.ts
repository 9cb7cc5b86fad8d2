import type { Entry, ZipFile } from "yauzl";
import { MAX_DEEP_CHECK_BYTES } from "./structure.ts";

/* A small workbook may unpack to gigabytes. The zip reader holds each part to the size that it declares. */
const MAX_PART_BYTES = 64 * 1024 * 1024;
const MAX_INFLATED_BYTES = 256 * 1024 * 1024;

const WORKSHEET = /^xl\/worksheets\/[^/]+\.xml$/i;
const FORMULA = /<f[\s>]/;

/** False also for a workbook that cannot be read or is too large; a part of that kind decides nothing. */
export async function xlsxContainsFormulas(file: string): Promise<boolean> {
  const { openPromise } = await import("yauzl");
  const zip = await openPromise(file, { autoClose: false }).catch(() => null);
  if (!zip) return false;
  const found = zip.fileSize <= MAX_DEEP_CHECK_BYTES && (await hasFormulaInAnySheet(zip).catch(() => false));
  zip.close();
  return found;
}

async function hasFormulaInAnySheet(zip: ZipFile): Promise<boolean> {
  let inflatedBytes = 0;
  for await (const entry of zip.eachEntry()) {
    if (!WORKSHEET.test(entry.fileName) || entry.uncompressedSize > MAX_PART_BYTES) continue;
    inflatedBytes += entry.uncompressedSize;
    if (inflatedBytes > MAX_INFLATED_BYTES) return false;
    if (await hasFormula(zip, entry).catch(() => false)) return true;
  }
  return false;
}

async function hasFormula(zip: ZipFile, sheet: Entry): Promise<boolean> {
  const stream = await zip.openReadStreamPromise(sheet);
  let previousEnd = "";
  for await (const piece of stream.setEncoding("latin1")) {
    const text = `${previousEnd}${piece}`;
    if (FORMULA.test(text)) return true;
    previousEnd = text.slice(-2);
  }
  return false;
}
