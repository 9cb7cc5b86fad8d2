import type { Dirent } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { FileFilter } from "../types.ts";
import type { Answered, FolderEntry, FolderListing, Problem } from "./dialog-protocol.ts";
import { withEnding } from "./file-filter.ts";
import { isFolder } from "./places.ts";

/** More than anyone scrolls through; what lies beyond is reached by typing its path. */
const LISTED_ENTRIES = 5_000;

/** Lists a folder, or the folder around a file. `typed` may be relative to `base` or begin with `~`. */
export async function listFolder(base: string, typed: string): Promise<Answered<FolderListing>> {
  const target = path.resolve(
    base,
    typed.replace(/^~(?=$|[/\\])/, () => homedir()),
  );
  try {
    const isFile = !(await stat(target)).isDirectory();
    const folder = isFile ? path.dirname(target) : target;
    const parent = path.dirname(folder);
    const selected = isFile ? target : null;
    const { entries, cut } = await readEntries(folder, selected);
    return { ok: true, value: { folder, parent: parent === folder ? null : parent, entries, cut, selected } };
  } catch (error) {
    return { ok: false, problem: problemOf(error) };
  }
}

export async function createFolder(parent: string, name: string): Promise<Answered<string>> {
  const trimmed = name.trim();
  if (!isPlainName(trimmed)) return { ok: false, problem: "bad-name" };
  const folder = path.join(parent, trimmed);
  try {
    await mkdir(folder);
    return { ok: true, value: folder };
  } catch (error) {
    return { ok: false, problem: problemOf(error) };
  }
}

/** Where to save: the filter's ending is added to a name without it, and an existing file needs `replace`. */
export async function saveTarget(
  folder: string,
  name: string,
  filter: FileFilter | undefined,
  replace: boolean,
): Promise<Answered<string>> {
  const fullName = withEnding(name, filter);
  if (!isPlainName(fullName)) return { ok: false, problem: "bad-name" };
  if (!(await isFolder(folder))) return { ok: false, problem: "missing" };
  const target = path.join(folder, fullName);
  const existing = await stat(target).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
  if (existing?.isDirectory()) return { ok: false, problem: "is-folder" };
  if (existing && !replace) return { ok: false, problem: "exists" };
  return { ok: true, value: target };
}

export function problemOf(error: unknown): Problem {
  switch ((error as NodeJS.ErrnoException).code) {
    case "ENOENT":
      return "missing";
    case "EACCES":
    case "EPERM":
    case "EROFS":
      return "denied";
    case "EEXIST":
      return "exists";
    case "ENOTDIR":
      return "not-folder";
    case "ENAMETOOLONG":
    case "EINVAL":
      return "bad-name";
    default:
      return "failed";
  }
}

/** Hidden entries are left out, save the one that was asked for by name. */
async function readEntries(
  folder: string,
  named: string | null,
): Promise<{ entries: FolderEntry[]; cut: boolean }> {
  const isNamed = (entry: Dirent) => path.join(folder, entry.name) === named;
  const rank = (entry: Dirent) => (isNamed(entry) ? 0 : entry.isDirectory() ? 1 : 2);
  const found = await readdir(folder, { withFileTypes: true });
  const visible = found
    .filter((entry) => !entry.name.startsWith(".") || isNamed(entry))
    .sort((one, other) => rank(one) - rank(other) || (one.name < other.name ? -1 : 1));
  const entries = await Promise.all(
    visible.slice(0, LISTED_ENTRIES).map(async (entry): Promise<FolderEntry> => {
      const entryPath = path.join(folder, entry.name);
      // Follows links: a link to a folder opens like one. A dead link stays as a file that cannot be chosen.
      const facts = await stat(entryPath).catch(() => null);
      const isFolderEntry = facts?.isDirectory() ?? entry.isDirectory();
      return { name: entry.name, path: entryPath, isFolder: isFolderEntry, modified: facts?.mtimeMs ?? null };
    }),
  );
  return { entries, cut: visible.length > LISTED_ENTRIES };
}

/** One component of a path that every system in use can store. */
function isPlainName(name: string): boolean {
  if (!name || name === "." || name === "..") return false;
  const forbidden = process.platform === "win32" ? /[\\/:*?"<>|]|[. ]$/ : /\//;
  return !forbidden.test(name) && !name.includes("\0");
}
