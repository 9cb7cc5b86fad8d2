import { lstatSync } from "node:fs";
import path from "node:path";
import { isInsideFolder, realPathOf } from "../base/index.ts";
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
import type { StagedInTrial } from "./versions/index.ts";

const NOTHING: PresentFile = { content: null, digest: null };
/** What is longer is not merged, and there may be a thousand films. */
const MOST_KEPT_BYTES = 2 * 2 ** 20;

/** The files as they would stand after each step, of which none is done. */
export class TrialFiles implements Files {
  readonly staged: StagedInTrial = new Map();
  /** The changes of which nothing would be left, those of the latest turn first. */
  readonly taken = new Set<Change>();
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
    if (!isThere(found) || isThere(this.#find(to)) || !areOnOneDisk(from, to)) return false;
    for (const [place, content] of typeof found === "string" && isFolder(found) ? [...this.#places] : [])
      if (isInsideFolder(from, place)) this.#places.set(path.join(to, path.relative(from, place)), content);
    this.#places.set(to, found);
    this.#places.set(from, NOTHING);
    return true;
  }

  /** What would become of the files, and all contents that would be written anew, as far as they are known. */
  outcome() {
    const contents = [...this.#places.values()];
    const standing = new Set(contents.filter((content) => typeof content === "string"));
    const stands = (place: string): boolean =>
      standing.has(place) || (path.dirname(place) !== place && stands(path.dirname(place)));
    /** "kept" where it stands as it is, be it in another place, and "unread" for what only the disk or a version holds. */
    const fateOf = (file: string): "kept" | "unread" | FileContent => {
      const place = realPathOf(file);
      const found = this.#find(place);
      if (found === place || stands(place)) return "kept";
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
