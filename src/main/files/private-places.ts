import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { type PrivatePlaces, privatePlacesFor } from "../../shared/engine-plugins/index.ts";
import { realPathOf, WORK_FOLDER } from "../base/index.ts";
import { copiesMade, userDataPath } from "../config/index.ts";

/** Mostly there is none, and one that cannot be read must not stop the work in all workspaces. */
export function readTextIfAny(file: string): string {
  try {
    // An error costs five times as much as a look, and each turn asks for dozens.
    return existsSync(file) ? readFileSync(file, "utf8") : "";
  } catch {
    return "";
  }
}

/** In place of a workspace, where none is meant. */
export const EVERYWHERE = path.parse(process.cwd()).root;

/** By their real paths. */
export const findPrivatePlaces = (workspace: string, sessionId?: string): PrivatePlaces =>
  privatePlacesFor(
    workspace,
    userDataPath(),
    { read: readTextIfAny, pathsOf: (place) => [realPathOf(place)], variables: process.env },
    sessionId,
  );

/** Those that the user knows: none of the copies that conversations have, and of the working files, also where they have been. */
export function usersAmong(files: readonly string[]): readonly string[] {
  const copies = copiesMade();
  return files.filter((file) => !copies.has(file) && !file.split(path.sep).includes(WORK_FOLDER));
}
