import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { documentFormatOf, extractTexts } from "../documents/index.ts";
import type { FileContent } from "./file-content.ts";
import { compareContents, type DiffLine, diffLines } from "./line-diff.ts";

/** Pages and pictures may take minutes to read. */
const QUICK = new Set<string | null>(["office", "openDocument", "compound"]);

/** The lines of texts, or else what a workbook or a letter says: its bytes tell nothing to whoever judges a change. */
export async function compareFiles(before: FileContent, after: FileContent): Promise<DiffLine[]> {
  const lines = compareContents(before, after);
  if (lines.length > 0) return lines;
  const contents = [before, after].flatMap((content) => content ?? []);
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-compared-"));
  try {
    const files = contents.map((_, index) => path.join(folder, `${index}`));
    for (const [index, file] of files.entries()) await writeFile(file, contents[index] ?? "");
    if (!files.every((file) => QUICK.has(documentFormatOf(file)))) return [];
    const texts: string[] = [];
    for await (const text of extractTexts(files)) texts.push(text);
    if (texts.length < files.length || !texts.every(Boolean)) return [];
    return diffLines(before ? (texts[0] ?? "") : "", after ? (texts.at(-1) ?? "") : "");
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
