import { existsSync, lstatSync, readdirSync, rmdirSync } from "node:fs";
import path from "node:path";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  isInsideFolder,
  realPathOf,
  statOrNull,
} from "../base/index.ts";
import type { MovedFolder } from "./versions/index.ts";

/** The folders that a turn has worked in, and made: none of these stays behind empty when its files are taken back. */
export class MadeFolders {
  readonly #workspace: string;
  #since = Number.POSITIVE_INFINITY;
  readonly #renamed = new Set<string>();
  readonly #emptied = new Set<string>();
  /** Where its commands may have put something outside of the workspace, with what had stood there before. */
  readonly outside = new Map<string, readonly string[]>();

  /** Those that its commands have moved with all that they hold: where each had stood before the turn, and where it stands now. */
  #moved: readonly MovedFolder[] = [];

  constructor(workspace: string) {
    this.#workspace = workspace;
  }

  /** Undefined as long as nothing is known of it. */
  get workedSince(): number | undefined {
    return Number.isFinite(this.#since) ? this.#since : undefined;
  }

  /** The turn was at work then. The earliest time counts. */
  noteWork(time: number): void {
    this.#since = Math.min(this.#since, time);
  }

  /** Before a command that may put something into a place outside of the workspace, be it a folder or a new name. */
  noteOutside(place: string): void {
    const folder = realPathOf(statOrNull(place)?.isDirectory() ? place : path.dirname(place));
    if (this.outside.has(folder)) return;
    try {
      const files = readdirSync(folder).map((name) => path.join(folder, name));
      this.outside.set(folder, files);
    } catch {
      // The command makes it, or may not look there either.
    }
  }

  /** What one command has moved. A later one may move a folder on, or back. */
  noteMovedFolders(moved: readonly MovedFolder[]): void {
    const innermost = (folders: readonly MovedFolder[], side: "from" | "to", place: string) =>
      folders
        .filter((folder) => isFolderOrInside(folder[side], place))
        .toSorted((one, other) => other[side].length - one[side].length)[0];
    const placeNow = (place: string) => {
      const { from, to } = innermost(moved, "from", place) ?? { from: place, to: place };
      return placeInFolder(to, from, place);
    };
    const placeThen = (place: string) => {
      const { from, to } = innermost(this.#moved, "to", place) ?? { from: place, to: place };
      return placeInFolder(from, to, place);
    };
    const known = this.#moved.map((folder) => ({ ...folder, to: placeNow(folder.to) }));
    // One that the turn has made has stood nowhere before.
    const older = moved.filter(({ to }) => (statOrNull(to)?.birthtimeMs ?? 0) < this.#since);
    const news = older.map((folder) => ({ ...folder, from: placeThen(folder.from) }));
    const all = new Map([...known, ...news].map((folder) => [folder.to, folder]));
    this.#moved = [...all.values()].filter(({ from, to }) => from !== to);
  }

  /** Those in which something stands, or has stood before the turn. */
  movedAround(location: string): readonly MovedFolder[] {
    return this.#moved.filter(({ from, to }) => [from, to].some((one) => isFolderOrInside(one, location)));
  }

  get movedFolders(): readonly MovedFolder[] {
    return this.#moved;
  }

  /** Before a file goes back: a folder that went along with its files is older than the turn. */
  noteMove(from: string, to: string): void {
    let [before, after] = [path.dirname(from), path.dirname(to)];
    while (this.#workspace && isInsideFolder(this.#workspace, before) && !existsSync(before)) {
      this.#renamed.add(after);
      [before, after] = [path.dirname(before), path.dirname(after)];
    }
  }

  noteRemoval(file: string): void {
    this.#emptied.add(path.dirname(file));
  }

  /** Never throws: the files are back. */
  removeEmpty(): void {
    for (const folder of this.#emptied) {
      let top = "";
      for (let one = folder; this.#isMade(one); one = path.dirname(one)) top = one;
      try {
        if (top) removeIfEmpty(top);
      } catch (error) {
        getLogger("file-changes").warn("an empty folder stays: %s", errorMessage(error));
      }
    }
    this.#emptied.clear();
  }

  #isMade(folder: string): boolean {
    if (!this.#workspace || isFolderOrInside(folder, this.#workspace)) return false;
    const stats = lstatSync(folder, { throwIfNoEntry: false });
    // One that is gone already, with the folder around it still there.
    if (!stats) return true;
    const isNew = this.#renamed.has(folder) || stats.birthtimeMs >= this.#since;
    // An older one can only have been moved into a new one.
    const mayHaveCome = isInsideFolder(this.#workspace, folder);
    return stats.isDirectory() && (isNew || (mayHaveCome && this.#isMade(path.dirname(folder))));
  }
}

function removeIfEmpty(folder: string): void {
  if (!existsSync(folder)) return;
  for (const entry of readdirSync(folder, { withFileTypes: true }))
    if (entry.isDirectory()) removeIfEmpty(path.join(folder, entry.name));
  if (readdirSync(folder).length === 0) rmdirSync(folder);
}

/** Where something stands once the folder around it has moved there. Elsewhere nothing changes. */
export const placeInFolder = (now: string, before: string, location: string): string =>
  isFolderOrInside(before, location) ? path.join(now, path.relative(before, location)) : location;
