import { setImmediate as nextRound } from "node:timers/promises";
import { decodeText, looksLikeText, statOrNull } from "../base/index.ts";
import { digestOf, type FileContent, type Files } from "./file-content.ts";
import { contentIfReadable } from "./found-files.ts";
import { merge, type Replacement, replacementsIn } from "./merge.ts";

/** Of each kind, the latest are known. */
const MOST_FILES = 200;
const MOST_KNOWN = 20_000;
const MOST_BYTES = 128 * 1024;

interface SeenFile {
  readonly location: string;
  /** What it had held when it was last seen. */
  readonly before: Buffer | undefined;
  readonly after: Buffer;
}

/** What is to become of a file that goes back. */
interface GoingBack {
  readonly location: string;
  /** Only such a file may have stood elsewhere when the user typed there. */
  readonly isNewThere: boolean;
  readonly present: FileContent | undefined;
  readonly back: FileContent;
}

/** As a reject needs it, for the files as they stand after each of its steps. */
export interface TypedInFiles {
  noteMove(from: string, to: string): void;
  /** What is to stand there, with the lines that may be the user's. Throws where these have no clear place in it. */
  keep(file: GoingBack): FileContent;
  /** Whether lines go that the user may have typed all the same. */
  mayTake(file: GoingBack): boolean;
}

/**
 * The lines that have come into files while the user could type there. Whatever has renamed or rewritten the files since, and whichever
 * change tells of that: no reject takes such a line away, unless a command has most likely written it, and then the question says so.
 */
export class TypedLines {
  /** By the place in which they came: whether they count as the user's. */
  readonly #lines = new Map<string, Map<string, boolean>>();
  /** The assistant's tools have written these. */
  readonly #ofTools = new Set<string>();
  /** By their digests, what calls have left in files while nobody else could write there. */
  readonly #states = new Set<string>();
  /** The files that are new since a turn began, as it was last known who had written them. */
  readonly #seen = new Map<string, { readonly content: Buffer; readonly changedAt: number | undefined }>();

  /** `nextOf` answers the name that a file got after this one. */
  followRenamed(nextOf: (location: string) => string | undefined): void {
    const nextOfGone = (location: string) => (statOrNull(location) ? undefined : nextOf(location));
    for (const [location, one] of [...this.#seen]) {
      const next = nextOfGone(location);
      if (!next || this.#seen.has(next)) continue;
      this.#seen.delete(location);
      this.#seen.set(next, one);
    }
    for (const location of [...this.#lines.keys()]) {
      const [next, lines = []] = [nextOfGone(location), this.#lines.get(location)];
      if (!next) continue;
      this.#lines.delete(location);
      // It may be back where the user had typed before.
      this.#lines.set(next, new Map([...(this.#lines.get(next) ?? []), ...lines]));
    }
  }

  /** New files as a command has left them, but for those that have not changed since they were last seen. */
  async see(locations: readonly string[]): Promise<readonly SeenFile[]> {
    const seen: SeenFile[] = [];
    for (const location of locations.slice(0, MOST_FILES)) {
      const { size = 0, ctimeMs } = statOrNull(location) ?? {};
      const known = this.#seen.get(location);
      if (size > MOST_BYTES || (known && known.changedAt === ctimeMs)) continue;
      await nextRound();
      const after = contentIfReadable(location);
      this.#see(location, after);
      if (after) seen.push({ location, before: known?.content, after });
    }
    return seen;
  }

  /** At a turn's end. To the next one they are no new files. */
  endSeen(locations: readonly string[]): void {
    const ended = new Set(locations);
    for (const location of [...this.#seen.keys()])
      if (ended.has(location) || !statOrNull(location)) this.#seen.delete(location);
  }

  #see(location: string, content: FileContent | undefined): void {
    this.#seen.delete(location);
    if (!content || content.length > MOST_BYTES) return;
    this.#seen.set(location, { content, changedAt: statOrNull(location)?.ctimeMs });
    dropFirst(this.#seen, MOST_FILES);
  }

  /** Nobody but the user has written there since the file was seen, or since a turn has `left` it so. */
  noteSaved(location: string, left: FileContent | undefined, present?: FileContent): void {
    const known = this.#seen.get(location);
    const before = known?.content ?? left;
    // Of most files nothing is known, and a film among them would be read for nothing.
    if (!before) return;
    const content = present === undefined ? contentIfReadable(location) : present;
    if (!content) return;
    this.note(location, before, content);
    if (known) this.#see(location, content);
  }

  noteTool(location: string, before: FileContent, after: FileContent): void {
    this.noteSaved(location, null, before);
    for (const line of newIn(before, after)) this.#ofTools.add(line);
    dropFirst(this.#ofTools, MOST_KNOWN);
    if (after && (before === null || this.isOfAssistant(before))) this.noteState(after);
    if (this.#seen.has(location)) this.#see(location, after);
  }

  /** Until somebody knows better, the user has typed what is new in `after`. */
  note(
    location: string,
    before: FileContent | undefined,
    after: FileContent | undefined,
    isUsers = true,
  ): void {
    const lines = new Map(this.#lines.get(location));
    for (const line of newIn(before, after)) if (!this.#ofTools.has(line)) lines.set(line, isUsers);
    this.#keep(location, lines);
  }

  /** A command has most likely written these lines, and the user could have done so as well. */
  noteUnsure(location: string, added: Buffer): void {
    const lines = new Map(this.#lines.get(location));
    for (const line of linesIn(added))
      if (isTelling(line) && !lines.has(line) && !this.#ofTools.has(line)) lines.set(line, false);
    this.#keep(location, lines);
  }

  #keep(location: string, lines: Map<string, boolean>): void {
    dropFirst(lines, MOST_KNOWN);
    this.#lines.delete(location);
    if (lines.size > 0) this.#lines.set(location, lines);
    dropFirst(this.#lines, MOST_FILES);
  }

  /** A call has left a file so, and nobody could type there meanwhile. */
  noteState(content: Buffer): void {
    const lines = linesIn(content);
    if ([...this.#lines.values()].some((typed) => lines.some((line) => typed.has(line)))) return;
    this.#states.add(digestOf(content) ?? "");
    dropFirst(this.#states, MOST_KNOWN);
  }

  isOfAssistant(content: FileContent | undefined): boolean {
    return content ? this.#states.has(digestOf(content) ?? "") : false;
  }

  /** Whether what goes of this file has to be compared with what is known here. */
  mayBeIn(location: string): boolean {
    if (this.#lines.size === 0) return false;
    const lines = linesIn(contentIfReadable(location));
    return [...this.#lines.values()].some((typed) => lines.some((line) => typed.has(line)));
  }

  during(files: Pick<Files, "read">, moves: Map<string, string>): TypedInFiles {
    const placeOf = (place: string): string => {
      const to = moves.get(place);
      return to ? placeOf(to) : place;
    };
    const linesAt = (place: string): ReadonlySet<string> => {
      try {
        return new Set(linesIn(files.read(place).content));
      } catch {
        return new Set();
      }
    };
    const typedIn = ({ location, isNewThere, present, back }: GoingBack, isMeant: boolean) => {
      if (this.isOfAssistant(present)) return [];
      const known = [...this.#lines].map(([place, lines]) => ({ place: placeOf(place), lines }));
      // Each file is read once, however many lines are sought there.
      const standing = new Map<string, ReadonlySet<string>>();
      const holds = (place: string, line: string) => {
        const lines = standing.get(place) ?? linesAt(place);
        standing.set(place, lines);
        return lines.has(line);
      };
      /** A line that still stands where it was typed is another one than its like elsewhere. */
      const isUsers = (line: string): boolean | undefined => {
        const typed = known.filter(({ lines }) => lines.has(line));
        const here = typed.find(({ place }) => place === location);
        const isGone = ({ place }: (typeof known)[number]) => isNewThere && !holds(place, line);
        return (here ?? typed.find(isGone))?.lines.get(line);
      };
      return newIn(back, present).filter((line) => isUsers(line) === isMeant);
    };
    return {
      noteMove: (from, to) => {
        moves.delete(to);
        moves.set(from, to);
      },
      keep: (file) => {
        const { present, back } = file;
        const lost = new Set(typedIn(file, true));
        if (lost.size === 0) return back;
        const standing = linesIn(back);
        const changes = back && replacementsIn(standing, linesIn(present));
        const own = changes?.flatMap((change) =>
          change.lines.some((line) => lost.has(line)) ? typedPartOf(change, standing, lost) : [],
        );
        const kept = own && merge(standing, own, []);
        if (!kept) throw new Error("HOLDS_OTHERS_WORK");
        return Buffer.from(kept.join("\n"), "latin1");
      },
      mayTake: (file) => typedIn(file, false).length > 0,
    };
  }
}

/** Blank lines and brackets stand in every text. */
const isTelling = (line: string): boolean => /[\p{L}\p{N}]/u.test(line);

/** One character for each byte: whatever the encoding is, it stays. */
const linesIn = (content: FileContent | undefined): string[] =>
  content && looksLikeText(decodeText(content)) ? content.toString("latin1").split("\n") : [];

function newIn(before: FileContent | undefined, after: FileContent | undefined): string[] {
  const known = new Set(linesIn(before));
  return linesIn(after).filter((line) => isTelling(line) && !known.has(line));
}

/** Without the lines that a program has written, in whose place those stand again that it has found. */
function typedPartOf(
  { from, to, lines }: Replacement,
  standing: readonly string[],
  typed: ReadonlySet<string>,
): Replacement {
  const found = standing.slice(from, to);
  const others = lines.filter((line) => isTelling(line) && !typed.has(line));
  if (found.length > 0 && others.length !== found.length) throw new Error("HOLDS_OTHERS_WORK");
  return { from, to, lines: lines.flatMap((line) => (others.includes(line) ? (found.shift() ?? []) : line)) };
}

function dropFirst(all: Map<string, unknown> | Set<string>, most: number): void {
  for (const one of all.keys()) {
    if (all.size <= most) return;
    all.delete(one);
  }
}
