import { lstatSync, readdirSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside, isInsideFolder, realPathOf } from "../base/index.ts";
import type { Change } from "./file-change.ts";
import {
  areOnOneDisk,
  digestOf,
  type EarlierFile,
  type FileContent,
  type Files,
  onDisk,
  type PresentFile,
  readFileAsItIs,
  writtenAt,
} from "./file-content.ts";
import type { MovedFolder, StagedInTrial } from "./versions/index.ts";

const NOTHING: PresentFile = { content: null, digest: null };
/** What is longer is not merged, and there may be a thousand films. */
const MOST_KEPT_BYTES = 2 * 2 ** 20;

interface FolderInTrial extends MovedFolder {
  /** The places of what the turn has changed: only of these has the user a choice. */
  readonly changed: ReadonlySet<string>;
  /** They have asked for a single file of several. */
  readonly isForOneFile: boolean;
}

/** The files as they would stand after each step, of which none is done. */
export class TrialFiles implements Files {
  readonly staged: StagedInTrial = new Map();
  /** The changes of which nothing would be left, those of the latest turn first. */
  readonly taken = new Set<Change>();
  /** Those that turns have moved and that would not go back at once, by `folderKeyOf`. */
  readonly movedFolders = new Map<string, FolderInTrial>();
  /** The folders that are to go back with all that they hold, by `folderKeyOf`. */
  readonly wholeFolders = new Set<string>();
  /** The files that would go back to other places, by those where they stand. */
  readonly moves = new Map<string, string>();
  /** What would stand in a place: a content, or what stands on the disk there or elsewhere. */
  readonly #places = new Map<string, PresentFile | string>();
  /** Of what stands on the disk: each file is asked for several times, and there may be gigabytes. */
  readonly #digests = new Map<string, PresentFile["digest"]>();

  read(file: string): PresentFile {
    const found = this.#find(realPathOf(file));
    // The disk would refuse it too.
    if (typeof found !== "string") {
      if (found.digest === undefined) throw new Error("FILE_TOO_LARGE");
      return found;
    }
    const digest = this.#digests.get(found) ?? onDisk.read(found).digest;
    this.#digests.set(found, digest);
    return {
      digest,
      get content() {
        return readFileAsItIs(found).content;
      },
    };
  }

  /** Undefined for a file that cannot be read. */
  digestOf(file: string): PresentFile["digest"] {
    try {
      return this.read(file).digest;
    } catch {
      return undefined;
    }
  }

  bringBack(file: string, earlier: EarlierFile, expected: string | null | undefined): PresentFile {
    if (earlier.content === undefined) throw new Error("FILE_TOO_LARGE");
    const current = this.read(file);
    if (current.digest !== digestOf(earlier.content) && current.digest !== expected)
      throw new Error("FILE_CHANGED_SINCE");
    this.#put(file, earlier);
    return current;
  }

  #put(file: string, { content, writtenAt }: EarlierFile): void {
    const isKept = !content || content.length <= MOST_KEPT_BYTES;
    const kept = { content: isKept ? content : undefined, digest: digestOf(content), writtenAt };
    this.#places.set(realPathOf(file), kept);
  }

  writtenAt(file: string): number | undefined {
    const found = this.#find(realPathOf(file));
    return typeof found === "string" ? writtenAt(found) : found.writtenAt;
  }

  async bringLargeBack(file: string, earlier: EarlierFile, mayReplace: () => void): Promise<void> {
    mayReplace();
    this.#put(file, earlier);
  }

  removeLarge(file: string): void {
    this.#places.set(realPathOf(file), NOTHING);
  }

  moveToFree(...places: [from: string, to: string]): boolean {
    const [from = "", to = ""] = places.map(realPathOf);
    const found = this.#find(from);
    const isFree =
      typeof found === "string" && isFolder(found)
        ? !this.#holdsAny(to) && !this.#hasPutInto(to)
        : !isThere(this.#find(to));
    if (!isThere(found) || !isFree || !areOnOneDisk(from, to)) return false;
    for (const [place, content] of typeof found === "string" && isFolder(found) ? [...this.#places] : [])
      if (isInsideFolder(from, place)) {
        this.#places.delete(place);
        this.#places.set(path.join(to, path.relative(from, place)), content);
      }
    this.#places.set(to, found);
    this.#places.set(from, NOTHING);
    return true;
  }

  isThere(place: string): boolean {
    return isThere(this.#find(realPathOf(place)));
  }

  /** The names in a folder below which any file would stay, but for some. */
  leftIn(folder: string, but: ReadonlySet<string>): string[] {
    return this.#namesIn(folder)
      .sort()
      .filter((place) => this.#holdsAny(place, but));
  }

  #holdsAny(place: string, but: ReadonlySet<string> = new Set()): boolean {
    const found = this.#find(realPathOf(place));
    if (!isThere(found) || but.has(place)) return false;
    const isFile = typeof found !== "string" || !isFolder(found);
    return isFile || this.#namesIn(place).some((one) => this.#holdsAny(one, but));
  }

  #namesIn(folder: string): string[] {
    const found = this.#find(realPathOf(folder));
    return typeof found === "string" && isFolder(found)
      ? readdirSync(found).map((name) => path.join(folder, name))
      : [];
  }

  #hasPutInto(folder: string): boolean {
    return [...this.#places].some(([place, found]) => isInsideFolder(folder, place) && isThere(found));
  }

  /** What would become of the files, and all contents that would be written anew, as far as they are known. */
  outcome() {
    const contents = [...this.#places.values()];
    const moved = [...this.#places].flatMap(([to, from]) => (typeof from === "string" ? [{ from, to }] : []));
    /** Its folder may have moved with it, and something in it may have gone back then. */
    const placesOf = (place: string) =>
      moved.flatMap(({ from, to }) =>
        isFolderOrInside(from, place) ? path.join(to, path.relative(from, place)) : [],
      );
    /** "kept" where it stands as it is, be it in another place, and "unread" for what only the disk or a version holds. */
    const fateOf = (file: string): "kept" | "unread" | FileContent => {
      const place = realPathOf(file);
      const everywhere = [place, ...placesOf(place)].map((one) => this.#find(one));
      if (everywhere.includes(place)) return "kept";
      const found = everywhere.findLast(isThere) ?? NOTHING;
      const content = typeof found === "string" ? undefined : found.content;
      return content === undefined ? "unread" : content;
    };
    const written = contents.flatMap((content) =>
      typeof content === "string" ? [] : (content.content ?? []),
    );
    return { fateOf, written };
  }

  #find(place: string): PresentFile | string {
    const known = this.#places.get(place);
    const folder = path.dirname(place);
    if (known !== undefined || folder === place) return known ?? place;
    const around = this.#find(folder);
    return typeof around === "string" ? path.join(around, path.basename(place)) : NOTHING;
  }
}

const isFolder = (place: string): boolean =>
  lstatSync(place, { throwIfNoEntry: false })?.isDirectory() === true;

const isThere = (found: PresentFile | string): boolean =>
  typeof found === "string"
    ? lstatSync(found, { throwIfNoEntry: false }) !== undefined
    : found.content !== null;
