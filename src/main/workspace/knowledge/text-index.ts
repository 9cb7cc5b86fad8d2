/* A plain search over the names of a workspace's source files and the text of the small ones. */

import { readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { decodeText } from "../../base/index.ts";
import { extensionOf, readPassedOver } from "../../files/index.ts";
import NAMES from "./text-index.json" with { type: "json" };

const DEFAULT_IGNORES = new Set(NAMES.ignoredFolders);
const DEFAULT_EXTENSIONS = new Set(NAMES.extensions);
const MAX_FILES = 5000;
/** A turn waits for the walk, and a workspace may be a whole home folder with few source files in it. */
const MAX_FOLDERS = 5000;
const MAX_INDEXED_TEXT_BYTES = 64 * 1024;
const DEFAULT_MAX_TOTAL_TEXT_BYTES = 2 * 1024 * 1024;
const MAX_AGE_MS = 5 * 60_000;

export interface WorkspaceFile {
  readonly path: string;
  /** With "/" on every system. */
  readonly relativePath: string;
}

interface IndexedFile {
  readonly file: WorkspaceFile;
  /** Its relative path and its text, in lower case. */
  readonly searchText: string;
}

/** An index is built at the first search of its folder, and answers for five minutes. */
export class TextIndexes {
  readonly #byRoot = new Map<
    string,
    { readonly createdAt: number; readonly files: Promise<IndexedFile[]> }
  >();

  /** The files that hold any of the terms, in the order of the walk. */
  async search(root: string, terms: readonly string[], limit: number): Promise<WorkspaceFile[]> {
    const needles = terms.map((term) => term.trim().toLowerCase()).filter(Boolean);
    if (needles.length === 0) return [];
    const passedOver = readPassedOver(root);
    return (await this.#getWorkspaceIndex(path.resolve(root)))
      .filter(({ searchText }) => needles.some((needle) => searchText.includes(needle)))
      .filter(({ file }) => !passedOver.has(file.relativePath))
      .slice(0, limit)
      .map(({ file }) => file);
  }

  #getWorkspaceIndex(root: string): Promise<IndexedFile[]> {
    const now = Date.now();
    for (const [key, { createdAt }] of this.#byRoot)
      if (now - createdAt > MAX_AGE_MS) this.#byRoot.delete(key);
    const index = this.#byRoot.get(root) ?? { createdAt: now, files: buildIndex(root) };
    this.#byRoot.set(root, index);
    return index.files;
  }
}

async function buildIndex(root: string): Promise<IndexedFile[]> {
  const files: IndexedFile[] = [];
  let room = DEFAULT_MAX_TOTAL_TEXT_BYTES;
  for await (const filePath of sourceFilesIn(root, { foldersLeft: MAX_FOLDERS })) {
    const text = await readUpTo(filePath, Math.min(room, MAX_INDEXED_TEXT_BYTES));
    room -= Buffer.byteLength(text);
    const relativePath = path.relative(root, filePath).split(path.sep).join("/");
    files.push({
      file: { path: filePath, relativePath },
      searchText: `${relativePath}\n${text}`.toLowerCase(),
    });
    if (files.length >= MAX_FILES) break;
  }
  return files;
}

async function* sourceFilesIn(folder: string, budget: { foldersLeft: number }): AsyncGenerator<string> {
  if (budget.foldersLeft-- <= 0) return;
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const entryPath = path.join(folder, entry.name);
    if (entry.isDirectory() && !DEFAULT_IGNORES.has(entry.name)) yield* sourceFilesIn(entryPath, budget);
    else if (entry.isFile() && DEFAULT_EXTENSIONS.has(extensionOf(entry.name))) yield entryPath;
  }
}

/** Empty for a file that is larger, or cannot be read: it is then found by its name. */
async function readUpTo(filePath: string, maxBytes: number): Promise<string> {
  try {
    return (await stat(filePath)).size > maxBytes ? "" : decodeText(await readFile(filePath));
  } catch {
    return "";
  }
}
