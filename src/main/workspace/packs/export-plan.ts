/*
 * Decides which files of a folder go into a pack and sums them up for display. The app's manifest
 * gives the include and exclude paths, walk fills one shared record while it goes down the tree,
 * and groups, categories and totals are then derived from that record. For each entry the walk
 * asks about private places first, then about the export rules, and for files about access and
 * size last. The lists of what was skipped are cut to samples, so their full counts stand beside
 * them.
 */
import { constants } from "node:fs";
import { access, readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import type { ExportSummary, FileTotals } from "../../../shared/channels/index.ts";
import { isPathIn, type PrivatePlaces, withoutPrivateNames } from "../../../shared/engine-plugins/index.ts";
import { compareCodeUnits } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";
import { workspaceAppExportInfo } from "./app-manifest.ts";
import {
  classifyIncludedFile,
  exclusionForDir,
  exclusionForFile,
  type PathLists,
  SYSTEM_FILE,
} from "./export-rules.ts";
import { MAX_FILE_BYTES, MAX_TOTAL_FILES } from "./format.ts";
import { isUnderRelPath } from "./relative-paths.ts";

const MAX_SAMPLES = 50;
const MAX_NAMED_IN_FOLDER = 20;

export interface IncludedFile {
  readonly relPath: string;
  readonly fullPath: string;
  readonly size: number;
  readonly isExecutable: boolean;
  /** Travels in place of what stands in the file. */
  readonly text?: string;
}

/** What the user keeps private stays behind, and so do its names. */
type KeptPrivate = Pick<PrivatePlaces, "places" | "lists">;
const NOTHING_PRIVATE: KeptPrivate = { places: [], lists: [] };

export interface WorkspaceExportPlan extends ExportSummary {
  readonly files: readonly IncludedFile[];
}

type Walked = Pick<ExportSummary, "skippedFiles" | "skippedDirs" | "privatePaths" | "truncated"> & {
  files: IncludedFile[];
};

/** Which files of a folder travel. Links never do. Reads no content but the list of what is private, and never fails. */
export async function planWorkspaceExport(
  root: string,
  kept: KeptPrivate = NOTHING_PRIVATE,
): Promise<WorkspaceExportPlan> {
  const workspaceApp = workspaceAppExportInfo(root);
  const includePaths = workspaceApp?.dataPaths ?? [];
  const lists = { includePaths, excludePaths: workspaceApp?.excludePaths ?? [] };
  const { files, skippedFiles, skippedDirs, privatePaths, truncated } = await walk(root, lists, kept);
  // Groups go by the top folder: "docs/a/b.md" falls under "docs/" and is shown there as "a/b.md".
  // A file at the root, such as "notes.md", is a group of its own and names no files.
  const groups = grouped(files, ({ relPath }) => relPath.replace(/\/.*/s, "/"));
  const categories = grouped(files, ({ relPath }) => classifyIncludedFile(relPath, includePaths));
  return {
    files,
    ...totalsOf(files),
    groups: groups.map(([name, members]) => ({
      name,
      count: members.length,
      totalBytes: totalsOf(members).totalBytes,
      firstFiles: name.endsWith("/")
        ? members.slice(0, MAX_NAMED_IN_FOLDER).map(({ relPath }) => relPath.slice(name.length))
        : [],
    })),
    categorySummary: categories
      .map(([category, members]) => ({ category, ...totalsOf(members) }))
      .sort(
        (one, other) => other.fileCount - one.fileCount || compareCodeUnits(one.category, other.category),
      ),
    skippedFiles: skippedFiles.slice(0, MAX_SAMPLES),
    skippedDirs: skippedDirs.slice(0, MAX_SAMPLES),
    skippedFileCount: skippedFiles.length,
    skippedDirCount: skippedDirs.length,
    privatePaths,
    truncated,
    workspaceApp,
    appDataPaths: includePaths.map((included) => ({
      path: `${included}/`,
      ...totalsOf(files.filter(({ relPath }) => isUnderRelPath(relPath, included))),
    })),
    limits: { maxFileBytes: MAX_FILE_BYTES, maxTotalFiles: MAX_TOTAL_FILES },
  };
}

export const totalsOf = (files: readonly IncludedFile[]): FileTotals => ({
  fileCount: files.length,
  totalBytes: files.reduce((sum, { size }) => sum + size, 0),
});

async function walk(root: string, lists: PathLists, kept: KeptPrivate): Promise<Walked> {
  const walked: Walked = { files: [], skippedFiles: [], skippedDirs: [], privatePaths: [], truncated: false };
  // Private places are compared with paths below the real root. If the root is itself a link,
  // paths as given would miss a place that is named by its real path.
  const realRoot = realPathOf(root);

  async function takeFile(relPath: string): Promise<void> {
    const skip = (reason: string, size = 0) => void walked.skippedFiles.push({ relPath, reason, size });
    const reason = exclusionForFile(relPath, lists);
    if (reason) return reason === SYSTEM_FILE ? undefined : skip(reason);
    const fullPath = path.join(root, relPath);
    // A failed stat or a missing read permission leaves the array empty, so the file is noted as
    // unreadable and the walk goes on.
    const [stats] = await Promise.all([stat(fullPath), access(fullPath, constants.R_OK)]).catch(() => []);
    if (!stats) return skip("unreadable");
    if (stats.size > MAX_FILE_BYTES) return skip("too-large", stats.size);
    // The bit is the owner's right to execute: mode 0o755 has it, 0o644 does not.
    const file = { relPath, fullPath, size: stats.size, isExecutable: (stats.mode & 0o100) !== 0 };
    // A list of private things would itself tell their names, so its text is replaced before it
    // travels.
    const isList = kept.lists.some((list) => path.resolve(list) === path.join(realRoot, relPath));
    if (!isList) return void walked.files.push(file);
    const text = withoutPrivateNames(await readFile(fullPath, "utf8").catch(() => ""));
    // The size is that of the new text in bytes, so the totals fit what is packed. A list with
    // nothing left, or one that can't be read, stays out and is not noted among the skipped files.
    if (text.trim()) walked.files.push({ ...file, text, size: Buffer.byteLength(text) });
  }

  async function takeFolder(folder: string): Promise<void> {
    // The root comes in as an empty path, which is falsy, so the folder rules are not asked about
    // it.
    const reason = folder && exclusionForDir(folder, lists);
    if (reason) return void walked.skippedDirs.push({ relPath: `${folder}/`, reason });
    for (const entry of await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => [])) {
      // Checked before each entry, so the flag means that at least one more was there. With a
      // limit of 2, a folder of two files is whole; a third entry sets the flag and is not looked
      // at. The files never shrink, so the outer folders stop at their next entry too.
      walked.truncated = walked.files.length >= MAX_TOTAL_FILES;
      if (walked.truncated) return;
      const relPath = path.posix.join(folder, entry.name);
      // A private place is noted by its path and not entered. A link is neither a directory nor a
      // file to readdir, so it falls through both of the other branches.
      if (kept.places.some((place) => isPathIn(place, path.join(realRoot, relPath))))
        walked.privatePaths.push(relPath);
      else if (entry.isDirectory()) await takeFolder(relPath);
      else if (entry.isFile()) await takeFile(relPath);
    }
  }

  await takeFolder("");
  return walked;
}

/**
 * Groups keep the order in which their first member was met: keys a, b, a give a with two members,
 * then b with one.
 */
function grouped<Item>(items: readonly Item[], keyOf: (item: Item) => string): [string, Item[]][] {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    const members = groups.get(key) ?? [];
    members.push(item);
    groups.set(key, members);
  }
  return [...groups];
}
