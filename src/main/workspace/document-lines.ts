import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { FileComparison } from "../../shared/records/index.ts";
import { documentFormatOf, readParts } from "../documents/index.ts";
import { compareParts } from "./document-changes.ts";
import type { FileContent } from "./file-content.ts";
import { compareContents } from "./line-diff.ts";

/** Pages and pictures may take minutes to read. */
const QUICK = new Set<string | null>(["office", "openDocument", "compound"]);

export const NOTHING_COMPARED: FileComparison = { diff: [], changes: [] };

/** False for one that cannot be read. */
export function isOfficeFile(file: string): boolean {
  try {
    return QUICK.has(documentFormatOf(file));
  } catch {
    return false;
  }
}

/** The lines of texts, or else what a workbook or a letter says: its bytes tell nothing to whoever judges a change. */
export async function compareFiles(before: FileContent, after: FileContent): Promise<FileComparison> {
  const diff = compareContents(before, after);
  if (diff.length > 0) return { diff, changes: [] };
  const contents = [before, after].flatMap((content) => content ?? []);
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-compared-"));
  try {
    const files = contents.map((_, index) => path.join(folder, `${index}`));
    for (const [index, file] of files.entries()) await writeFile(file, contents[index] ?? "");
    if (!files.every(isOfficeFile)) return NOTHING_COMPARED;
    const documents = await readParts(files);
    if (documents.length < files.length || documents.some(({ length }) => length === 0))
      return NOTHING_COMPARED;
    const changes = compareParts(before ? (documents[0] ?? []) : [], after ? (documents.at(-1) ?? []) : []);
    return { diff: [], changes };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
