import { realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import type { Attachment } from "../../shared/records/index.ts";
import { isInsideFolder, WORK_FOLDER } from "../base/index.ts";
import { extractDocumentMentionCandidates, type Mention } from "./mention-candidates.ts";
import { sizeOfFile } from "./sources.ts";

const DEFAULT_MAX_SCANNED_FILES = 10_000;
const DEFAULT_MAX_DEPTH = 8;
const DEFAULT_IGNORES = new Set([
  ...[".cache", ".git", ".github", WORK_FOLDER, "__pycache__", "bundles", "build", "dist"],
  ...["generated-assets", "node_modules", "release", "release-keys"],
]);
const SEPARATORS = /[/\\]+/;

export type MentionDiagnostic =
  | { readonly type: "no-root" }
  | { readonly type: "direct-not-found"; readonly candidate: string }
  | { readonly type: "search-truncated"; readonly scanned: number }
  | { readonly type: "basename-not-found"; readonly basename: string }
  | { readonly type: "ambiguous-basename"; readonly basename: string; readonly count: number };

export interface MentionedFiles {
  readonly files: readonly Attachment[];
  readonly diagnostics: readonly MentionDiagnostic[];
}

/**
 * The documents of the workspace that a message names and that are not attached yet; those with a path first. Only one
 * that was chosen from the composer's list is handed over. The others are pointed to: the message may as well say that
 * nobody is to read them.
 */
export async function resolveMentionedDocumentFiles(
  text: string,
  projectPath: string,
  existingFiles: readonly Attachment[],
  { maxScannedFiles = DEFAULT_MAX_SCANNED_FILES } = {},
): Promise<MentionedFiles> {
  const root = realPathOf(projectPath);
  if (!root) return { files: [], diagnostics: [{ type: "no-root" }] };
  const mentions = extractDocumentMentionCandidates(text);
  const found = new Map<string, Attachment>();
  const diagnostics: MentionDiagnostic[] = [];

  const isPath = ({ name }: Mention) => SEPARATORS.test(name);
  for (const { name } of mentions.filter(isPath)) {
    const file = documentAt(path.resolve(root, name.split(SEPARATORS).join(path.sep)), root);
    if (file) found.set(name, file);
    else diagnostics.push({ type: "direct-not-found", candidate: name });
  }
  const names = mentions.filter((mention) => !isPath(mention)).map(({ name }) => name);
  const search = await findBasenameMatches(root, names, maxScannedFiles);
  if (search.isTruncated) diagnostics.push({ type: "search-truncated", scanned: maxScannedFiles });
  for (const [basename, paths] of search.matches) {
    const [file, ...more] = paths.flatMap((match) => documentAt(match, root) ?? []);
    if (file && more.length === 0) found.set(basename, file);
    else if (!file) diagnostics.push({ type: "basename-not-found", basename });
    else diagnostics.push({ type: "ambiguous-basename", basename, count: more.length + 1 });
  }
  for (const { name, within, isChosen } of mentions) {
    const file = found.get(name);
    if (within && found.has(within)) found.delete(name);
    else if (file && !isChosen) found.set(name, { ...file, pathOnly: true });
  }
  return { files: newAmong([...found.values()], existingFiles), diagnostics };
}

export const mergeMentionedDocumentFiles = (
  files: readonly Attachment[],
  mentionedFiles: readonly Attachment[],
): Attachment[] => [...files, ...newAmong(mentionedFiles, files)];

/** An attachment is known by its original too: its `path` is often a copy. */
function newAmong(files: readonly Attachment[], attached: readonly Attachment[]): Attachment[] {
  if (files.length === 0) return [];
  const known = new Set(attached.flatMap((file) => [file.path, file.sourcePath].map(realPathOf)));
  return files.filter((file) => {
    const realPath = realPathOf(file.path);
    const isNew = realPath !== "" && !known.has(realPath);
    known.add(realPath);
    return isNew;
  });
}

function realPathOf(filePath: string | undefined): string {
  try {
    return filePath ? realpathSync.native(filePath) : "";
  } catch {
    return "";
  }
}

function documentAt(filePath: string, root: string): Attachment | null {
  const realPath = realPathOf(filePath);
  const size = realPath && isInsideFolder(root, realPath) ? sizeOfFile(realPath) : null;
  if (size === null) return null;
  const name = path.basename(realPath);
  return {
    path: realPath,
    name,
    ...(size > 0 && { size }),
    isImage: false,
    source: "workspace-document-mention",
  };
}

/** One walk for all names. Links are neither followed nor counted. */
async function findBasenameMatches(root: string, names: readonly string[], maxScannedFiles: number) {
  const search = {
    matches: new Map(names.map((name): [string, string[]] => [name, []])),
    isTruncated: false,
  };
  let scanned = 0;
  const walk = async (folder: string, depth: number) => {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      search.isTruncated = scanned >= maxScannedFiles;
      if (search.isTruncated) return;
      if (entry.isFile()) {
        scanned++;
        search.matches.get(entry.name)?.push(path.join(folder, entry.name));
      } else if (entry.isDirectory() && depth < DEFAULT_MAX_DEPTH && !DEFAULT_IGNORES.has(entry.name))
        await walk(path.join(folder, entry.name), depth + 1);
    }
  };
  if (names.length > 0) await walk(root, 0);
  return search;
}
