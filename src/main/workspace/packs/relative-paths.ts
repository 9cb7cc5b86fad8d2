import path from "node:path";
import { listOf, plainText } from "../../../shared/values/index.ts";

/** With "/" between its segments and never leading upward. Empty for what can be no such path. */
export function normalizeRelPath(value: unknown): string {
  const text = plainText(value).trim().replaceAll("\\", "/");
  if (!text || text.includes("\0") || path.isAbsolute(text)) return "";
  const segments = path.posix.normalize(text).split("/").filter(Boolean);
  return segments[0] === "." || segments[0] === ".." ? "" : segments.join("/");
}

export const normalizePathList = (...lists: unknown[]): string[] => [
  ...new Set(lists.flatMap(listOf).map(normalizeRelPath).filter(Boolean)),
];

/** Takes normalized paths. A path lies under itself. */
export const isUnderRelPath = (relPath: string, parent: string): boolean =>
  relPath === parent || relPath.startsWith(`${parent}/`);

export const isUnderAny = (relPath: string, parents: readonly string[]): boolean =>
  parents.some((parent) => isUnderRelPath(relPath, parent));
