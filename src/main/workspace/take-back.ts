import { existsSync } from "node:fs";
import type { RevertedFile } from "../../shared/channels/index.ts";
import { errorMessage, storageFailureOf } from "../base/index.ts";
import { lastChangeOf } from "./changing-call.ts";
import { type Change, endsConflict, isEditedMove, withoutChange } from "./file-change.ts";
import {
  bringBack,
  digestOf,
  type EarlierFile,
  type FileContent,
  type Files,
  isSameContent,
  readFileAsItIs,
} from "./file-content.ts";
import type { MadeFolders } from "./made-folders.ts";
import { mergeTexts } from "./merge.ts";
import type { TypedInFiles } from "./typed-lines.ts";
import { byPlace } from "./undone-changes.ts";
import type { MovedFolder } from "./versions/index.ts";

export interface RevertOptions {
  /** Where to write for a path that a tool named; null for one that must not be touched. Throws why it cannot be now. */
  resolvePath(filePath: string): string | null;
  /** The same for a file that only moves from or to there, also outside of the workspace. */
  resolveMoved?(filePath: string): string | null;
  /** Whether the user has made this place private since the turn wrote or moved a file there. What it holds must not stand openly again. */
  isPrivate?(filePath: string): boolean;
  /** Removes new files. Those that it leaves there count as not taken back. */
  discard(files: readonly string[]): Promise<void>;
}

export interface TakingBack extends RevertOptions {
  readonly files: Files;
  readonly folders: MadeFolders;
  /** The files before the turn, without those that nobody holds. A trial may leave out what they held, unless that `isNeeded`. */
  originalsOf(
    changes: readonly Change[],
    needs?: { readonly isNeeded?: boolean },
  ): Promise<ReadonlyMap<Change, EarlierFile>>;
  /** Whether nothing but the assistant's work would go from this place. */
  mayChange(location: string): boolean;
  readonly typed: TypedInFiles;
  /** What a file is to be again, or throws why it stays. */
  earlierOf(change: Change, original: EarlierFile | undefined): EarlierFile | undefined;
  /**
   * Takes back what git has staged of them. Answers the places of those of which something may stay. `placeNow` tells where a
   * repository stands that has gone back with its folder.
   */
  unstage(
    reverted: readonly RevertedChange[],
    placeNow?: (location: string) => string,
  ): Promise<ReadonlySet<string>>;
}

export interface RevertedChange {
  readonly change: Change;
  /** What went, and what stands in its place. Nothing went of a file that was moved back. */
  readonly removed: { readonly file: EarlierFile; readonly left: FileContent | undefined } | undefined;
  /** Nobody had written there since the user had taken something back before. */
  readonly wasTakenBack?: boolean;
}

export interface Attempt {
  readonly change: Change;
  /** Undefined for a file that is as it was before. */
  readonly became?: RevertedFile["became"];
  readonly isStaged?: boolean;
  /** Nothing of the change was in the file any more. */
  readonly isGone?: boolean;
  /** Lines go that the user may have typed all the same. */
  readonly mayHoldTyped?: boolean;
  /** Why the file was left as it is. */
  readonly error?: string;
}

export interface TakenBack {
  readonly attempts: readonly Attempt[];
  readonly reverted: readonly RevertedChange[];
  /** Those that have gone back with all that they hold, in this order. */
  readonly foldersBack?: readonly MovedFolder[];
}

/** So many earlier contents are in memory at once. */
export const READ_TOGETHER = 20;

/** Takes changes of one turn back. One file that fails does not stop the others. */
export async function takeBack(changes: readonly Change[], options: TakingBack): Promise<TakenBack> {
  const { files, folders, typed, originalsOf, earlierOf } = options;
  const attempts = new Map<Change, Attempt>();
  const reverted: RevertedChange[] = [];
  const end = (
    change: Change,
    removed?: RevertedChange["removed"],
    more: Pick<Attempt, "became" | "isGone" | "mayHoldTyped"> = {},
  ) => {
    attempts.set(change, { change, ...more });
    reverted.push({ change, removed });
  };
  const places = byPlace(changes);
  const mayLeave = (from: string, to: string) => {
    if (options.isPrivate?.(from) && !options.isPrivate(to)) throw new Error("FILE_CHANGED_SINCE");
  };
  const refuseOthersWork = ({ location }: Change) => {
    if (!options.mayChange(location)) throw new Error("HOLDS_OTHERS_WORK");
  };
  /** Without what the turn has written to it. False where the place is taken. `origin` is the change that took it from there. */
  const moveBack = async (change: Change, to: string, origin?: Change): Promise<boolean> => {
    mayLeave(change.location, to);
    refuseOthersWork(change);
    const isEdited = isEditedMove(change);
    const placeOf = (place: string) => targetOf(place, options, { isMoved: !isEdited });
    const [from, target] = [placeOf(change.entry.filePath), placeOf(to)];
    const edit = isEdited ? await readEdit(change, from) : undefined;
    if (!files.moveToFree(from, target)) return false;
    if (edit) files.bringBack(target, edit.earlier, edit.file.digest);
    folders.noteRemoval(change.location);
    if (origin) end(origin);
    typed.noteMove(change.location, to);
    end(change, edit && { file: edit.file, left: edit.earlier.content }, edit?.more);
    return true;
  };
  /** Whatever the record says: what the user may have typed stays, or the question names the file. */
  const keepTyped = (
    { location, entry }: Change,
    present: FileContent | undefined,
    back: FileContent | undefined,
  ): Pick<EarlierFile, "content"> & { readonly more: Pick<Attempt, "mayHoldTyped"> } => {
    if (back === undefined) return { content: back, more: {} };
    const file = { location, isNewThere: entry.status === "added" || entry.movedFrom !== undefined, present };
    const content = typed.keep({ ...file, back });
    const mayHoldTyped = typed.mayTake({ ...file, back: content });
    return { content, more: mayHoldTyped ? { mayHoldTyped } : {} };
  };
  const readEdit = async (change: Change, from: string) => {
    const earlier = earlierOf(change, (await originalsOf([change], { isNeeded: true })).get(change));
    if (!earlier?.content) throw new Error("EARLIER_CONTENT_UNKNOWN");
    const file = files.read(from);
    const isAsLeft = file.digest === change.entry.digest;
    const back = isAsLeft ? earlier.content : withoutChange(change.entry, file.content, earlier.content);
    if (!back) throw new Error("FILE_CHANGED_SINCE");
    const { content, more } = keepTyped(change, file.content, back);
    const isSame = content === earlier.content;
    return { file, earlier: isSame ? earlier : { ...earlier, content, writtenAt: undefined }, more };
  };
  for (const change of changes) {
    const there = places.get(change.entry.movedTo ?? "") ?? [];
    const target = there.find(({ entry }) => entry.movedFrom === change.location);
    if (!target) continue;
    folders.noteMove(change.location, target.location);
    const error = await errorOf(() => moveBack(target, change.entry.filePath, change));
    if (error) for (const one of [change, target]) attempts.set(one, { change: one, error });
  }
  for (const change of changes) {
    const { movedFrom } = change.entry;
    if (!movedFrom || attempts.has(change)) continue;
    if (places.get(movedFrom)?.some(({ entry }) => entry.movedTo === change.location)) continue;
    // Nobody knows any more what it left there. As a new file, the only copy would go.
    const error = await errorOf(async () => {
      if (!(await moveBack(change, movedFrom))) throw new Error("EARLIER_CONTENT_UNKNOWN");
    });
    if (error) attempts.set(change, { change, error });
  }
  /** Where files stand that could not be brought back to where they were moved from. */
  const needed = new Set<string>();
  // A new file or folder may stand where an older one belongs.
  const isLater = ({ entry }: Change) => (entry.movedTo ? 0 : entry.status === "added" ? 1 : 2);
  const rest = changes
    .filter((change) => !attempts.has(change))
    .sort((one, other) => isLater(one) - isLater(other));
  const contents = await contentsNeeded(rest, options);
  const removals = new Map<string, Change>();
  const removeNew = async () => {
    const going = [...removals];
    removals.clear();
    if (going.length > 0) await options.discard(going.map(([target]) => target));
    for (const [target, change] of going)
      if (existsSync(target)) attempts.set(change, { change, error: "FILE_NOT_REMOVED" });
    folders.removeEmpty();
  };
  while (rest.length > 0) {
    const next = rest.splice(0, READ_TOGETHER);
    const originals = await originalsOf(next);
    for (const change of next) {
      const { filePath, digest, leftAt, movedTo } = change.entry;
      if (removals.size > 0 && isLater(change) === 2) await removeNew();
      const error = await errorOf(async () => {
        refuseOthersWork(change);
        const target = targetOf(filePath, options);
        const earlier = earlierOf(change, originals.get(change));
        if (endsConflict(change.entry) || (!earlier && change.entry.hasOthersLines))
          throw new Error("HOLDS_OTHERS_WORK");
        if (!earlier || needed.has(change.location) || contents.has(digest))
          throw new Error("EARLIER_CONTENT_UNKNOWN");
        // The user has made it so, or has copied it from there meanwhile.
        if (earlier.content === null && options.isPrivate?.(change.location))
          throw new Error("FILE_CHANGED_SINCE");
        if (movedTo) mayLeave(movedTo, change.location);
        if (movedTo) folders.noteMove(change.location, movedTo);
        const isLarge = leftAt !== undefined;
        const mayReplace = () => {
          if (!isAsLeft(change, target, files)) throw new Error("FILE_CHANGED_SINCE");
        };
        if (isLarge && earlier.content === null) {
          mayReplace();
          files.removeLarge(target, () => removals.set(target, change));
          folders.noteRemoval(change.location);
          end(change, { file: { content: undefined }, left: null }, { became: "removed" });
          return;
        }
        if (isLarge || earlier.putAt) {
          mayReplace();
          const file = isLarge ? { content: undefined } : files.read(target);
          await files.bringLargeBack(target, earlier, mayReplace);
          end(change, { file, left: earlier.content });
          return;
        }
        const now = files.read(target);
        const merged =
          now.digest === digest ? null : withoutChange(change.entry, now.content, earlier.content);
        const back = merged ?? earlier.content;
        const { content, more } = keepTyped(change, now.content, back);
        const kept = content === back ? merged : content;
        const expected = kept ? now.digest : digest;
        const remove = () => removals.set(target, change);
        const writtenAt = kept ? undefined : earlier.writtenAt;
        const file = files.bringBack(target, { ...earlier, content, writtenAt }, expected, remove);
        if (!content) folders.noteRemoval(change.location);
        const isMerged = kept && earlier.content && !isSameContent(kept, earlier.content);
        const became = !content ? "removed" : isMerged ? "merged" : undefined;
        const isGone = isMerged && now.content && isSameContent(kept, now.content);
        end(
          change,
          { file, left: content },
          { ...more, ...(became && { became }), ...(isGone && { isGone }) },
        );
      });
      if (error) attempts.set(change, { change, error });
      if (error && movedTo) needed.add(movedTo);
    }
  }
  await removeNew();
  const done = reverted.filter(({ change }) => !attempts.get(change)?.error);
  const staged = await options.unstage(done);
  return {
    attempts: changes.flatMap((change) => {
      const attempt = attempts.get(change);
      return attempt ? { ...attempt, ...(staged.has(change.location) && { isStaged: true }) } : [];
    }),
    reverted: done,
  };
}

/**
 * Of a file that was too large to be read, and still is, the date tells. Times that are set are less exact, and earlier records
 * tell when the file had last changed in any way.
 */
function isAsLeft({ entry }: Change, target: string, files: Files): boolean {
  const { digest, leftAt } = entry;
  if (leftAt === undefined) return files.read(target).digest === digest;
  if (isReadable(target, files)) return false;
  return Math.abs((files.writtenAt(target) ?? 0) - leftAt) < 2 || lastChangeOf(target) === leftAt;
}

function isReadable(target: string, files: Files): boolean {
  try {
    files.read(target);
    return true;
  } catch {
    return false;
  }
}

/** Brings in again what went. Whatever somebody has written there since stays. */
export function bringAgain(target: string, { file, left }: NonNullable<RevertedChange["removed"]>): void {
  const now = readFileAsItIs(target).content;
  const merged = left && now && file.content ? mergeTexts(left, now, file.content) : null;
  if (merged) bringBack(target, { mode: file.mode, content: merged }, digestOf(now));
  else bringBack(target, file, digestOf(left));
}

/**
 * Where files have changed places, one to which the user has written since stays, and what belongs in its place must stay
 * too where it is: it has no other. Answers the digests of such contents.
 */
async function contentsNeeded(
  changes: readonly Change[],
  { files, originalsOf, earlierOf }: TakingBack,
): Promise<ReadonlySet<string | undefined | null>> {
  const needed = new Set<string | undefined | null>();
  const presentOf = ({ location }: Change) => {
    try {
      return files.read(location);
    } catch {
      return { content: null, digest: null };
    }
  };
  /** What the user has written since stays in it, and the rest goes back. */
  const canBeMerged = (change: Change, original: EarlierFile) => {
    try {
      const earlier = earlierOf(change, original);
      return withoutChange(change.entry, presentOf(change).content, earlier?.content) !== null;
    } catch {
      return false;
    }
  };
  const stands = (change: Change) =>
    change.entry.leftAt === undefined
      ? presentOf(change).digest === change.entry.digest
      : isAsLeft(change, change.location, files);
  const staying = new Set(changes.filter((change) => change.entry.status === "modified" && !stands(change)));
  const waiting = [...staying];
  while (waiting.length > 0) {
    for (const [change, original] of await originalsOf(waiting.splice(0, READ_TOGETHER), {
      isNeeded: true,
    })) {
      const { digest } = change.entry;
      const present = presentOf(change).digest;
      if (present !== digest && !needed.has(digest) && canBeMerged(change, original)) {
        staying.delete(change);
        continue;
      }
      // Of a large one there is a copy.
      const earlier = digestOf(original.content);
      if (earlier && earlier !== present) needed.add(earlier);
    }
    const more = changes.filter((change) => !staying.has(change) && needed.has(change.entry.digest));
    for (const change of more) staying.add(change);
    waiting.push(...more);
  }
  return needed;
}

export function targetOf(filePath: string, options: RevertOptions, { isMoved = false } = {}): string {
  const target = options.resolvePath(filePath) ?? (isMoved ? options.resolveMoved?.(filePath) : null);
  if (!target) throw new Error("PATH_OUTSIDE_PROJECT");
  return target;
}

/** Null when the work was done. */
export async function errorOf(work: () => unknown): Promise<string | null> {
  try {
    await work();
    return null;
  } catch (error) {
    return storageFailureOf(error) ?? errorMessage(error);
  }
}
