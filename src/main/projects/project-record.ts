import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import path from "node:path";
import { fieldsOf, firstUnits, textOf } from "../../shared/values/index.ts";
import { isFolderOrInside, realPathOf } from "../base/index.ts";
import { isPackaged, PROJECT_ROOT } from "../config/index.ts";

/** A workspace: a named folder in which the agent works. Fields that only other versions know live on. */
export interface ProjectRecord {
  id: string;
  name: string;
  /** As it was given; two texts that name one folder make two workspaces. */
  path: string;
  [field: string]: unknown;
}

export const NAME_MAX = 60;
const PACKED_ARCHIVE_SUFFIX = ".asar";

export function createProject(folder: string): ProjectRecord {
  return { id: randomUUID(), name: folderName(folder), path: folder };
}

export function cutName(name: string, longest = NAME_MAX): string {
  return firstUnits(name, longest);
}

/** The last component, or the whole path for the root of a drive. */
export function folderName(folder: string): string {
  return path.basename(folder) || folder;
}

/** Whether the agent may work there now. The folder of a drive that is not plugged in is not usable. */
export function isUsableFolder(folder: unknown): folder is string {
  return typeof folder === "string" && isFolder(folder) && !liesInsideApplication(folder);
}

/** An update replaces the installed application with all that lies in it. */
const liesInsideApplication = (folder: string): boolean =>
  isPackaged() && isFolderOrInside(realPathOf(PROJECT_ROOT), realPathOf(folder));

function isFolder(folder: string): boolean {
  try {
    return statSync(folder).isDirectory();
  } catch {
    return false;
  }
}

/** Earlier builds kept their default folder inside the application. People have folders of such names, too. */
function wentWithEarlierBuild(folder: string): boolean {
  const plain = folder.replaceAll("\\", "/").toLowerCase();
  return (plain.includes(PACKED_ARCHIVE_SUFFIX) || plain.includes("/resources/app/")) && !isFolder(folder);
}

export interface RestoredProject {
  project: ProjectRecord;
  /** The stored path, when the workspace had to get the default folder in its place. */
  movedFrom: string | null;
}

/**
 * A stored entry as a complete record. A folder that is merely missing keeps its path: pointing the workspace
 * elsewhere would let waiting messages run in a folder that nobody chose.
 */
export function restoreProject(entry: unknown, defaultPath: string): RestoredProject {
  const { pinned: _retired, ...fields } = fieldsOf(entry);
  const storedPath = textOf(fields.path);
  const storedName = textOf(fields.name);
  const moved = storedPath === "" || wentWithEarlierBuild(storedPath) || liesInsideApplication(storedPath);
  const folder = moved ? defaultPath : storedPath;
  const nameOfPackage = moved && (storedName === "resources" || storedName.includes(PACKED_ARCHIVE_SUFFIX));
  const project = {
    ...fields,
    id: typeof fields.id === "string" && fields.id !== "" ? fields.id : randomUUID(),
    name: storedName === "" || nameOfPackage ? folderName(folder) : storedName,
    path: folder,
  };
  return { project, movedFrom: moved ? storedPath : null };
}
