/* What others have open in files since the last commit, where turns may have changed these too. */
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct } from "../../../shared/values/index.ts";
import { type FileState, ownWorkOn } from "../own-lines.ts";
import { readPlace } from "./moved-folders.ts";
import type { RepositoryCopies } from "./repository.ts";

/** What a turn has made of a file. */
export interface TurnsWork {
  /** Of the conversation that is asked about. */
  readonly isOwn: boolean;
  /** What others had made of the file, or the version that has that; null for no file, and undefined where nobody knows. */
  readonly found: Buffer | null | { readonly revision: string } | undefined;
  /** What they had made of the turn's own lines meanwhile. */
  readonly between?: Buffer | undefined;
  /** Undefined where the turn's record does not have it. */
  readLeft(): Buffer | undefined;
  isLeft(content: Buffer): boolean;
  /** It may be the user's. */
  readonly isUnclear: boolean;
}

/** Of the turns before the present one, by the file's place in the workspace, in the order of their time. */
export type FindTurnsWork = () => ReadonlyMap<string, readonly TurnsWork[]>;

export interface OpenFile {
  /** Its place in the workspace. */
  readonly file: string;
  /** The id of a content, and of what the last commit had before that; empty for no file. */
  readonly made: string;
  readonly committed: string;
}

/** What others have made of a text. */
export interface OthersChange {
  readonly made: Buffer;
  readonly from: Buffer;
  /** Nobody knows whether it is others'. */
  readonly isUnclear?: boolean;
}

/** What others have changed in a file since the last commit. */
interface OpenWork extends OpenFile {
  /** The content without that; undefined for what the commit has, and null where the lines don't tell. */
  readonly from: Buffer | null | undefined;
  /** One after the other. Some may be the conversation's. */
  readonly changes?: readonly OthersChange[];
  /** Turns of other conversations have made all of it. Undefined where the lines don't tell. */
  readonly isTurns: boolean | undefined;
  /** What the commit has, with the work of all conversations alone. Undefined where there is none, or the lines don't tell. */
  readonly withTurns?: Buffer | undefined;
}

export interface TurnsSources {
  readonly findTurnsWork: FindTurnsWork;
  /** Contents of versions, by their ids. */
  read(ids: readonly string[]): Promise<ReadonlyMap<string, Buffer>>;
  /** The ids of what versions have in some places, as in "VERSION:notes.md"; empty for nothing. */
  idsAt(names: readonly string[]): Promise<readonly string[]>;
}

/** The ids of what the last commit has in these places of the workspace; empty for nothing. */
type FindCommitted = (places: readonly string[]) => Promise<readonly string[]>;

/** So many turns are looked at for each file. What others had open before, nobody knows then. */
const MOST_TURNS = 20;

/** Where no version tells how a turn has found the files. */
export const NO_TURNS: TurnsSources = {
  findTurnsWork: () => new Map(),
  read: async () => new Map(),
  idsAt: async () => [],
};

/** By the file. None for those that have nothing but the conversation's own work. */
export async function findOpenWork(
  { findTurnsWork, read, idsAt }: TurnsSources,
  repository: RepositoryCopies,
  files: readonly OpenFile[],
  findCommitted: FindCommitted,
): Promise<ReadonlyMap<string, OpenWork>> {
  const turns = files.length > 0 ? findTurnsWork() : new Map<string, readonly TurnsWork[]>();
  const changed = files.map((one) => ({ ...one, works: turns.get(one.file)?.slice(-MOST_TURNS) ?? [] }));
  const names = distinct(
    changed.flatMap(({ file, works }) => works.flatMap(({ found }) => placeOf(file, found) ?? [])),
  );
  const ids = await idsAt(names);
  const idOf = new Map(names.map((name, index) => [name, ids[index] || "unknown"]));
  const own = changed.flatMap(({ works, made, committed }) => (works.length > 0 ? [made, committed] : []));
  const formerPlaces = distinct(
    changed.flatMap(({ file, works }) => works.flatMap(({ found }) => formerPlaceOf(file, found) ?? [])),
  );
  const formerIds = formerPlaces.length > 0 ? await findCommitted(formerPlaces) : [];
  const formerIdOf = new Map(formerPlaces.map((place, index) => [place, formerIds[index]]));
  const asked = distinct([...own, ...ids, ...formerIds]).filter(Boolean);
  const contents = new Map([
    ["", Buffer.alloc(0)],
    ...(await read(asked)),
    ...(await repository.read(asked)),
  ]);
  const open = new Map<string, OpenWork>();
  for (const { works, ...one } of changed) {
    const { file } = one;
    const [made, committed] = [contents.get(one.made), contents.get(one.committed)];
    if (works.length === 0 || !made || !committed) {
      open.set(file, { ...one, from: undefined, isTurns: false });
      continue;
    }
    // To compare the lines of a thousand files would hold up the main process.
    await nextRound();
    const all = works.map((work) => {
      const { found } = work;
      const content =
        found && "revision" in found
          ? contents.get(idOf.get(placeOf(file, found) ?? "") ?? "unknown")
          : found;
      const before = content === null ? Buffer.alloc(0) : content;
      const formerPlace = formerPlaceOf(file, found);
      const formerId = formerPlace && formerIdOf.get(formerPlace);
      // Once the move is committed, so is what had come along.
      const moved = formerId ? contents.get(formerId) : formerPlace && one.committed ? before : undefined;
      return { ...work, before, moved };
    });
    const isWhole = works.length === turns.get(file)?.length;
    const own = all.filter(({ isOwn }) => isOwn);
    const states = statesOf(own, made, isWhole);
    const ownWork = ownWorkOn(committed, states);
    if (ownWork?.equals(made)) continue;
    const hasOthers = own.length < all.length;
    const withTurns = hasOthers ? ownWorkOn(committed, statesOf(all, made, isWhole)) : undefined;
    const isTurns = hasOthers ? withTurns?.equals(made) : false;
    const changes = changesOfOthers(committed, states);
    open.set(file, { ...one, from: ownWork ?? null, changes, isTurns, withTurns });
  }
  return open;
}

function changesOfOthers(committed: Buffer, states: readonly FileState[]): readonly OthersChange[] {
  const since = states.slice(states.findLastIndex(({ content }) => content.equals(committed)) + 1);
  const linesOf = (text?: Buffer) => text?.toString("latin1").split("\n") ?? [];
  const found = new Set(linesOf(since[0]?.content));
  // The commit may have lines that the conversation has written later: these were no part of what others had begun with.
  const later = new Set(
    since.flatMap(({ content, by }, index) => {
      const before = new Set(linesOf(since[index - 1]?.content));
      return by === "own" ? linesOf(content).filter((line) => !before.has(line) && !found.has(line)) : [];
    }),
  );
  const begun = linesOf(committed).filter((line) => !later.has(line));
  return since.flatMap(({ content, by }, index) => {
    const from = since[index - 1]?.content ?? Buffer.from(begun.join("\n"), "latin1");
    return by === "own" ? [] : { made: content, from, isUnclear: by === "unclear" };
  });
}

/** Where a version has what a turn had found. */
const placeOf = (file: string, found: TurnsWork["found"]): string | undefined => {
  if (!found || !("revision" in found)) return undefined;
  return found.revision.includes(":") ? found.revision : `${found.revision}:${file}`;
};

/** Where the file stood that a turn has moved here, and then written to. */
const formerPlaceOf = (file: string, found: TurnsWork["found"]): string | undefined => {
  const place = found && "revision" in found ? readPlace(found.revision).place : "";
  return place && place !== file ? place : undefined;
};

interface TurnsContents extends TurnsWork {
  readonly before: Buffer | undefined;
  /** What the turn has moved here and git had there, which is nobody's open work. */
  readonly moved: Buffer | undefined;
}

/** What stood in the file as each turn had found and left it, until it held this. */
function statesOf(turns: readonly TurnsContents[], made: Buffer, isWhole: boolean): readonly FileState[] {
  const states: FileState[] = [];
  let by: FileState["by"] = isWhole ? "others" : "unclear";
  for (const [index, { before, between, isUnclear, moved, ...turn }] of turns.entries()) {
    if (moved && states.length === 0) states.push({ content: moved, by: "own" });
    if (before) states.push({ content: before, by });
    if (between) states.push({ content: between, by: "unclear" });
    // Of what is no text, or too long, the record has nothing.
    const next = [turns[index + 1]?.before, made].find((content) => content && turn.isLeft(content));
    const left = turn.readLeft() ?? next;
    by = isUnclear || !before || !left ? "unclear" : "own";
    if (!left) continue;
    states.push({ content: left, by });
    by = "others";
  }
  const last = states.findLastIndex(({ content }) => content.equals(made));
  return last < 0 ? [...states, { content: made, by }] : states.slice(0, last + 1);
}
