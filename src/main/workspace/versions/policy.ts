import path from "node:path";
import { isFolderOrInside, realPathOf } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import UNVERSIONED from "./unversioned.json" with { type: "json" };

const MIB = 1024 * 1024;

/** The system's clock for files may be a tick behind. */
export const CLOCK_STEP_MS = 10;
/** Nobody types a line and saves it in less. */
export const MOMENT_MS = 1000;
export const MAX_FILE_BYTES = 25 * MIB;
export const MAX_FILES = 10_000;
const MAX_TOTAL_BYTES = 200 * MIB;
const MAX_GIT_FILES = 100_000;
const MAX_GIT_TOTAL_BYTES = 2048 * MIB;

/** So many versions are listed unless more are asked for, and so many snapshots kept. */
export const LISTED_VERSIONS = 50;
/** So far back a version can be listed and restored. Two a task, that is a few months of daily work. */
export const HISTORY_LIMIT = 2000;

export interface Budget {
  readonly maxFiles: number;
  readonly maxTotalBytes: number;
}

export const SNAPSHOT_BUDGET: Budget = { maxFiles: MAX_FILES, maxTotalBytes: MAX_TOTAL_BYTES };
export const GIT_BUDGET: Budget = { maxFiles: MAX_GIT_FILES, maxTotalBytes: MAX_GIT_TOTAL_BYTES };

const NO_NAMES = new Set(["", ".", ".."]);
const IGNORED_DIRECTORY_NAMES = new Set(UNVERSIONED.folders);
const LITTER = new Set(UNVERSIONED.litter.map((name) => name.toLowerCase()));

/** Fewer than git leaves out: `createExcludeFile` has wider patterns for keys, and "*.local". */
const NAME_WITH_SECRETS = new RegExp(
  `^(?:${[
    ...UNVERSIONED.names.map((name) => name.replaceAll(".", "\\.").replace("*", ".+")),
    `.*\\.(?:${UNVERSIONED.suffixes.join("|")})`,
    `(?:${UNVERSIONED.keyFiles.join("|")})(?:\\..*)?`,
    `(?:${UNVERSIONED.accountFiles.join("|")})(?:\\..*)?\\.json`,
  ].join("|")})$`,
  "is",
);

/** Secrets, dependencies and build output are never versioned. */
export const isIgnoredName = (name: string): boolean =>
  IGNORED_DIRECTORY_NAMES.has(name) || LITTER.has(name.toLowerCase()) || NAME_WITH_SECRETS.test(name);

/** Versions leave such a file out, and nobody can tell from them whose it is. */
export const mayHoldSecrets = (file: string): boolean => NAME_WITH_SECRETS.test(path.posix.basename(file));

/** Whether a path, which is written with forward slashes, stays where it begins. */
export function staysInside(relative: string): boolean {
  if (relative.includes("\0") || (path.sep === "\\" && /[\\:]/.test(relative))) return false;
  return relative.split("/").every((name) => !NO_NAMES.has(name));
}

/** Whether a version may read or write this path. */
export const isSafeRelativePath = (relative: string): boolean =>
  staysInside(relative) && !relative.split("/").some(isIgnoredName);

/**
 * Tells the paths of a workspace that belong to the application's own data: a restore would put old conversations in
 * the place of the present ones, and a version would keep the models' keys.
 */
export function ownDataIn(root: string): (relative: string) => boolean {
  const folder = ownFolderIn(root);
  if (folder === null) return () => false;
  return (relative) => folder === "" || relative === folder || relative.startsWith(`${folder}/`);
}

/** The data folder as a version would name it: empty for the workspace itself, null when it lies elsewhere. */
function ownFolderIn(root: string): string | null {
  const [workspace, data] = [realPathOf(root), realPathOf(userDataPath())];
  return isFolderOrInside(workspace, data) ? path.relative(workspace, data).replaceAll(path.sep, "/") : null;
}

/** Spares git the walk into what is never versioned. */
export function createExcludeFile(root: string): string {
  const ownFolder = ownFolderIn(root);
  const { folders, litter, names, suffixes, keyFiles, accountFiles } = UNVERSIONED;
  const patterns = [
    ...folders.map((name) => `${name}/`),
    ...litter,
    ...names,
    ...["local", ...suffixes].map((suffix) => `*.${suffix}`),
    ...keyFiles.map((name) => `${name}*`),
    ...accountFiles.map((name) => `${name}*.json`),
    ...(ownFolder === null ? [] : [`/${ownFolder.replace(/[\\*?[]/g, "\\$&")}`]),
  ];
  return `${patterns.join("\n")}\n`;
}
