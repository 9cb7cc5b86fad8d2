import path from "node:path";
import { WORK_FOLDER } from "../../base/index.ts";
import RULES from "./export-rules.json" with { type: "json" };
import { META_FOLDER } from "./format.ts";
import { isUnderAny, isUnderRelPath } from "./relative-paths.ts";

/** What a workspace app says must travel, and must not. */
export interface PathLists {
  readonly includePaths: readonly string[];
  readonly excludePaths: readonly string[];
}

const LEFT_OUT_FOLDERS = new Map(Object.entries(RULES.leftOutFolders));
/** They hold files that the user has deleted, and no import takes them. So no app can ask for them. */
const HISTORY_FOLDERS = [WORK_FOLDER, ".git"];
const ENVIRONMENT_TEMPLATE = /^\.env\.(?:example|sample|template|dist)$/i;
const CREDENTIAL_FILE =
  /^\.env|^id_(?:rsa|dsa|ecdsa|ed25519)|^\.(?:npmrc|pypirc|netrc|git-credentials)$|\.(?:key|pem|p12|pfx|crt|cer|keystore|jks)$/i;
/** A reader would take these for a separator and for a drive. */
const NO_ENTRY_NAME = /\\|^[a-z]:/i;

/** Left out without a word. */
export const SYSTEM_FILE = "system-file";
export const EXCLUDED_NAMES = [...LEFT_OUT_FOLDERS.keys(), ".DS_Store"];

/** Why a folder stays behind; null when it is walked. */
export function exclusionForDir(relPath: string, { includePaths, excludePaths }: PathLists): string | null {
  const isOnTheWay = includePaths.some((included) => isUnderRelPath(included, relPath));
  const segments = relPath.split("/");
  const mayBeAskedFor = relPath !== META_FOLDER && !segments.some((name) => HISTORY_FOLDERS.includes(name));
  if ((isOnTheWay || isUnderAny(relPath, includePaths)) && mayBeAskedFor) return null;
  if (isUnderAny(relPath, excludePaths)) return "app-exclude";
  if (segments.some((name) => RULES.cacheFolders.includes(name))) return "cache-dir";
  return segments.map((name) => LEFT_OUT_FOLDERS.get(name)).find(Boolean) ?? null;
}

/** Why a file of a walked folder stays behind; null when it travels. */
export function exclusionForFile(relPath: string, { includePaths, excludePaths }: PathLists): string | null {
  const name = path.posix.basename(relPath);
  if (NO_ENTRY_NAME.test(relPath)) return "invalid-path";
  if (isUnderAny(relPath, excludePaths)) return "app-exclude";
  if (name.toLowerCase() === ".ds_store") return SYSTEM_FILE;
  if (ENVIRONMENT_TEMPLATE.test(name)) return null;
  if (CREDENTIAL_FILE.test(name)) return "secret-file";
  const isScratch = relPath.split("/").some((segment) => LEFT_OUT_FOLDERS.get(segment) === "scratch-dir");
  return isScratch && !isUnderAny(relPath, includePaths) ? "scratch-file" : null;
}

export function classifyIncludedFile(relPath: string, includePaths: readonly string[]): string {
  const [top = ""] = relPath.split("/");
  if (isUnderAny(relPath, includePaths)) return "app-data";
  if (top === "output") return "user-output";
  if (RULES.userDataFolders.includes(top)) return "user-data";
  if (RULES.appCoreFolders.includes(top) || RULES.appCoreFiles.includes(relPath)) return "app-core";
  return relPath.startsWith(".") ? "workspace-config" : "workspace-file";
}
