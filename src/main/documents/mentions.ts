import { realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import type { Attachment } from "../../shared/records/index.ts";
import { isInsideFolder, WORK_FOLDER } from "../base/index.ts";
import { extractDocumentMentionCandidates, type Mention, mayNameDocument } from "./mention-candidates.ts";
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
  const present = mayNameDocument(text) ? await listFiles(root, maxScannedFiles) : NO_FILES;
  const mentions = extractDocumentMentionCandidates(text, present.files);
  const found = new Map<string, Attachment>();
  const diagnostics: MentionDiagnostic[] = [];

  const isPath = ({ name }: Mention) => SEPARATORS.test(name);
  for (const { name } of mentions.filter(isPath)) {
    const file = documentAt(path.resolve(root, name.split(SEPARATORS).join(path.sep)), root);
    if (file) found.set(name, file);
    else diagnostics.push({ type: "direct-not-found", candidate: name });
  }
  if (present.isTruncated) diagnostics.push({ type: "search-truncated", scanned: maxScannedFiles });
  for (const { name: basename } of mentions.filter((mention) => !isPath(mention))) {
    const paths = present.files.filter((one) => path.posix.basename(one) === basename);
    const [file, ...more] = paths.flatMap((match) => documentAt(path.join(root, match), root) ?? []);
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

const NO_FILES = { files: [] as readonly string[], isTruncated: false };

/** Their paths from the root, with slashes. Links are neither followed nor counted. */
async function listFiles(root: string, most: number): Promise<typeof NO_FILES> {
  const files: string[] = [];
  let isTruncated = false;
  const walk = async (folder: string, depth: number) => {
    for (const entry of await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => [])) {
      isTruncated = files.length >= most;
      if (isTruncated) return;
      const place = path.posix.join(folder, entry.name);
      if (entry.isFile()) files.push(place);
      else if (entry.isDirectory() && depth < DEFAULT_MAX_DEPTH && !DEFAULT_IGNORES.has(entry.name))
        await walk(place, depth + 1);
    }
  };
  await walk("", 0);
  return { files, isTruncated };
}
