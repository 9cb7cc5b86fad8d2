import { createReadStream, existsSync, statSync } from "node:fs";
import path from "node:path";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, readJsonFile } from "../base/index.ts";
import { type LegalArticle, LegalArticleRows, openDatabase } from "../store/index.ts";
import { tokenize } from "../words/index.ts";
import { ARTICLES_FILE, MANIFEST_FILE, type ReportProgress } from "./contract.ts";

const ARTICLES_PER_TRANSACTION = 500;

export const searchDatabasePath = (packPath: string): string => path.join(packPath, "legal.sqlite");

/** No connection outlives its use: the main process may replace the folder under the tool broker at any time. */
export async function withArticles<Result>(
  packPath: string,
  work: (rows: LegalArticleRows) => Result | Promise<Result>,
): Promise<Result> {
  const db = openDatabase(searchDatabasePath(packPath));
  try {
    return await work(new LegalArticleRows(db));
  } finally {
    db.close();
  }
}

/** Empty when the manifest cannot be read. */
export function readPackVersion(packPath: string): string {
  const read = readJsonFile(path.join(packPath, MANIFEST_FILE));
  return read.state === "ok" ? textOf(fieldsOf(read.value).contentVersion) : "";
}

export async function isSearchable(packPath: string): Promise<boolean> {
  if (!readPackVersion(packPath) || !existsSync(searchDatabasePath(packPath))) return false;
  try {
    return await withArticles(packPath, (rows) => rows.isBuilt());
  } catch (error) {
    getLogger("legal-kb").warn("the search database cannot be read: %s", errorMessage(error));
    return false;
  }
}

/** Takes seconds to minutes, so the main process runs it in a worker. After a throw the next build starts anew. */
export async function buildSearchDatabase(packPath: string, onProgress: ReportProgress): Promise<void> {
  const file = path.join(packPath, ARTICLES_FILE);
  if (!readPackVersion(packPath)) throw new Error("LEGAL_KB_MANIFEST_INVALID");
  const totalBytes = statSync(file, { throwIfNoEntry: false })?.size;
  if (!totalBytes) throw new Error("LEGAL_KB_ARTICLES_MISSING");
  await withArticles(packPath, async (rows) => {
    rows.clear();
    const batch: LegalArticle[] = [];
    let writtenBytes = 0;
    let hasLawText = false;
    for await (const line of linesOf(file)) {
      writtenBytes += Buffer.byteLength(line) + 1;
      if (line.trim()) batch.push(articleOf(line));
      hasLawText ||= Boolean(batch.at(-1)?.text.trim());
      if (batch.length < ARTICLES_PER_TRANSACTION) continue;
      rows.add(batch.splice(0), searchTextOf);
      onProgress({ phase: "indexing", writtenBytes, totalBytes });
    }
    // Else every search would answer that no law says so.
    if (!hasLawText) throw new Error("LEGAL_KB_ARTICLES_MISSING");
    rows.add(batch, searchTextOf);
    rows.markBuilt();
  });
}

/** Only a line feed ends a line: the separators of Unicode may stand inside a JSON text. */
async function* linesOf(file: string): AsyncIterable<string> {
  let rest = "";
  for await (const piece of createReadStream(file, "utf8")) {
    const lines = `${rest}${piece}`.split("\n");
    rest = lines.pop() ?? "";
    yield* lines;
  }
  yield rest;
}

function articleOf(line: string): LegalArticle {
  const fields = fieldsOf(JSON.parse(line));
  return {
    id: textOf(fields.id),
    title: textOf(fields.title),
    article: textOf(fields.article),
    text: textOf(fields.text),
    sourcePath: textOf(fields.sourcePath),
    category: textOf(fields.category),
    verified: textOf(fields.verified) || "UNVERIFIED",
    verifiedNote: textOf(fields.verifiedNote),
    authority: textOf(fields.authority),
    promulgatedAt: textOf(fields.promulgatedAt),
    effectiveAt: textOf(fields.effectiveAt),
  };
}

const searchTextOf = ({ title, article, text, category, authority }: LegalArticle): string =>
  tokenize([title, article, text, category, authority].join(" ")).join(" ");
