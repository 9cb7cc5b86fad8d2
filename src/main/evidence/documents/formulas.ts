import { stat } from "node:fs/promises";
import { withZipArchive, type ZipArchive, type ZipEntry } from "../../base/index.ts";
import { MAX_DEEP_CHECK_BYTES } from "./structure.ts";

/* A small workbook may unpack to gigabytes. The zip reader holds each part to the size that it declares. */
const MAX_PART_BYTES = 64 * 1024 * 1024;
const MAX_INFLATED_BYTES = 256 * 1024 * 1024;
const MAX_PARTS = 100_000;

const WORKSHEET = /^xl\/worksheets\/[^/]+\.xml$/i;
/** Longer than any cell with a formula. */
const OVERLAP_CHARS = 20_000;
/** A cell with a formula and no result: whatever shows the workbook without working it out leaves it blank. */
const UNSOLVED =
  /<c(?![^>]*\st="str")(?:\s[^>]*)?>\s*<f(?:\s[^>]*)?(?:\/>|>[^<]*<\/f>)\s*(?:<\/c>|<v\s*\/>|<v>\s*<\/v>)/;

/** False also for a workbook that cannot be read or is too large; a part of that kind decides nothing. */
export async function lacksFormulaResults(file: string): Promise<boolean> {
  try {
    const { size } = await stat(file);
    return size <= MAX_DEEP_CHECK_BYTES && (await withZipArchive(file, MAX_PARTS, hasUnsolvedSheet));
  } catch {
    return false;
  }
}

async function hasUnsolvedSheet(workbook: ZipArchive): Promise<boolean> {
  let inflatedBytes = 0;
  for (const part of workbook.values()) {
    if (!WORKSHEET.test(part.name) || part.declaredBytes > MAX_PART_BYTES) continue;
    inflatedBytes += part.declaredBytes;
    if (inflatedBytes > MAX_INFLATED_BYTES) return false;
    if (await isUnsolved(part).catch(() => false)) return true;
  }
  return false;
}

async function isUnsolved(sheet: ZipEntry): Promise<boolean> {
  let previousEnd = "";
  for await (const piece of sheet.pieces()) {
    const text = previousEnd + piece.toString("latin1");
    if (UNSOLVED.test(text)) return true;
    previousEnd = text.slice(-OVERLAP_CHARS);
  }
  return false;
}
