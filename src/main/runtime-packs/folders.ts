/* Looking for folders and programs. What is missing or cannot be read is simply not found. */

import { existsSync, readdirSync, realpathSync } from "node:fs";
import path from "node:path";

export const isWindows = process.platform === "win32";

export const programFile = (name: string) => (isWindows ? `${name}.exe` : name);

/** Those of the relative paths that exist in the folder, as absolute ones. */
export const existingIn = (folder: string, relatives: readonly string[]): string[] =>
  relatives.map((relative) => path.join(folder, relative)).filter((candidate) => existsSync(candidate));

export const holding = (name: string) => (folder: string) => existsSync(path.join(folder, programFile(name)));

export function subfolderNames(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => !entry.isFile())
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

export function realPathOr(place: string): string {
  try {
    return realpathSync(place);
  } catch {
    return place;
  }
}

/** Of several paths to one folder, the first. */
export function distinctFolders(folders: readonly string[]): string[] {
  const real = folders.map(realPathOr);
  return folders.filter((folder, position) => real.indexOf(realPathOr(folder)) === position);
}

/** In the first of the folders that has it; empty when none does. */
export function findProgram(folders: readonly string[], name: string): string {
  const names = isWindows ? [".exe", ".cmd", ".bat", ".com", ""].map((ending) => name + ending) : [name];
  const candidates = folders.flatMap((folder) => names.map((one) => path.join(folder, one)));
  return candidates.find((candidate) => existsSync(candidate)) ?? "";
}

export const joinSearchPath = (folders: readonly (string | undefined)[]): string =>
  folders.filter(Boolean).join(path.delimiter);
