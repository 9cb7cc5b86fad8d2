import { existsSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside, isInsideFolder, statOrNull } from "../base/index.ts";
import type { Change } from "./file-change.ts";
import { digestOf } from "./file-content.ts";
import { placeInFolder } from "./made-folders.ts";
import {
  type Attempt,
  errorOf,
  READ_TOGETHER,
  type RevertedChange,
  type TakenBack,
  type TakingBack,
  takeBack,
  targetOf,
} from "./take-back.ts";
import type { MovedFolder } from "./versions/index.ts";

/** By which a trial tells the deed of a folder. */
export const folderKeyOf = ({ from, to }: MovedFolder): string => JSON.stringify([from, to]);

/** Those that a turn has moved with all that they hold. */
export function foldersMovedBy(changes: readonly Change[]): readonly MovedFolder[] {
  const all = changes.flatMap(({ entry }) => entry.movedFolders ?? []);
  const folders = new Map(all.map((folder) => [folderKeyOf(folder), folder]));
  return [...folders.values()];
}

/**
 * Those that a turn has made and filled from a single one, which is gone: it was copied and deleted, or stands on another disk.
 * `since` is when the turn began to work.
 */
export function foldersFilledBy(changes: readonly Change[], since = Number.POSITIVE_INFINITY) {
  const moved = changes.flatMap(({ location, entry }) =>
    entry.movedFrom && !entry.movedFolders ? { from: entry.movedFrom, to: location } : [],
  );
  const isBornSince = (folder: string) => (statOrNull(folder)?.birthtimeMs ?? 0) >= since;
  const filled = new Map<string, MovedFolder>();
  for (const file of moved) {
    let [from, to] = [path.dirname(file.from), path.dirname(file.to)];
    while ((!existsSync(from) || isBornSince(from)) && isBornSince(to) && !filled.has(to)) {
      const folder = { from, to };
      const isOnlySource = moved.every(
        (one) => placeInFolder(from, to, one.to) === one.from || !isFolderOrInside(to, one.to),
      );
      if (isOnlySource) filled.set(to, folder);
      if (path.basename(from) !== path.basename(to)) break;
      [from, to] = [path.dirname(from), path.dirname(to)];
    }
  }
  const isAround = ({ to }: MovedFolder) => !filled.has(path.dirname(to));
  return [...filled.values()].filter(isAround);
}

/** Whether the user leaves no file where the turn has moved it with this folder. */
export function isWhollyMeant(
  { to }: MovedFolder,
  all: readonly Change[],
  meant: readonly Change[],
): boolean {
  const places = new Set(meant.flatMap(({ location, entry }) => [location, entry.movedTo]));
  return all.every(
    ({ location, entry }) => !entry.movedFrom || !isFolderOrInside(to, location) || places.has(location),
  );
}

/**
 * Takes changes of one turn back. The folders that it has moved and that are `meant` go back whole: file by file, a project would
 * lose what no version has, such as its history. Of a `stuck` one nothing goes back.
 */
export async function takeFoldersBack(
  changes: readonly Change[],
  { meant, stuck }: { readonly meant: readonly MovedFolder[]; readonly stuck: readonly MovedFolder[] },
  options: TakingBack,
): Promise<TakenBack> {
  const isInWay = ({ location, entry }: Change) =>
    entry.status === "added" &&
    !entry.movedFrom &&
    meant.some(({ from }) => isFolderOrInside(from, location)) &&
    !meant.some(({ to }) => isFolderOrInside(to, location));
  // What the turn has put into the former place goes first.
  const inWay = changes.filter(isInWay);
  if (inWay.length > 0) {
    const first = await takeBack(inWay, options);
    const others = changes.filter((change) => !inWay.includes(change));
    const { attempts, reverted, ...rest } = await takeFoldersBack(others, { meant, stuck }, options);
    return {
      ...rest,
      attempts: [...first.attempts, ...attempts],
      reverted: [...first.reverted, ...reverted],
    };
  }
  const moved = await moveFoldersBack(changes, { meant, stuck }, options);
  return moved.back.length === 0 && moved.refused.length === 0
    ? takeBack(changes, options)
    : takeBackWithin(changes, moved, options);
}

interface FoldersMoved {
  /** In this order. */
  readonly back: readonly MovedFolder[];
  readonly refused: readonly (MovedFolder & { readonly error: string })[];
  /** Where something stands after that. */
  placeNow(location: string): string;
}

async function moveFoldersBack(
  changes: readonly Change[],
  { meant, stuck }: Parameters<typeof takeFoldersBack>[1],
  options: TakingBack,
): Promise<FoldersMoved> {
  const back: MovedFolder[] = [];
  const refused = stuck.map((folder) => ({ ...folder, error: "FOLDER_STAYS" }));
  const placeNow = (location: string) =>
    back.reduce((place, { from, to }) => placeInFolder(from, to, place), location);
  const move = (from: string, to: string): boolean => {
    const targetOfFolder = (place: string) => targetOf(place, options, { isMoved: true });
    if (isInsideFolder(from, to) || !options.files.moveToFree(targetOfFolder(from), targetOfFolder(to)))
      return false;
    back.push({ from: to, to: from });
    options.folders.noteRemoval(from);
    return true;
  };
  const blocked: MovedFolder[] = [];
  for (const { from, to } of meant) {
    const present = placeNow(to);
    const wouldOpen = ({ location }: Change) =>
      options.isPrivate?.(location) && !options.isPrivate(placeInFolder(from, present, placeNow(location)));
    if (changes.some(wouldOpen)) continue;
    const error = await errorOf(() => {
      if (!move(present, from)) blocked.push({ from, to });
    });
    if (error) refused.push({ from, to, error });
  }
  moveAround(blocked, { back, move, placeNow });
  return { back, refused, placeNow };
}

/** What the turn has done in its folders, as if these had never moved. */
async function takeBackWithin(
  changes: readonly Change[],
  { back, refused, placeNow }: FoldersMoved,
  options: TakingBack,
): Promise<TakenBack> {
  /** What the turn has made anew in the former place was never in the folder. */
  const refusalOf = ({ location, entry }: Change) =>
    refused.find(
      ({ from, to }) =>
        isFolderOrInside(to, location) || (entry.status !== "added" && isFolderOrInside(from, location)),
    )?.error;
  const attempts = new Map<Change, Attempt>();
  const standIns = new Map<Change, Change>();
  for (const change of changes) {
    const error = refusalOf(change);
    if (error) {
      attempts.set(change, { change, error });
      continue;
    }
    const { location, entry } = change;
    const place = placeNow(location);
    const movedTo = entry.movedTo && placeNow(entry.movedTo);
    const isOnlyMoved = entry.movedFrom === place && change.originalDigest === null;
    if (movedTo === location || isOnlyMoved) continue;
    const hasMoved = place !== location || movedTo !== entry.movedTo;
    standIns.set(hasMoved ? standingIn(change, place, movedTo) : change, change);
    if (place !== location) options.typed.noteMove(location, place);
  }
  const taken = await takeBack([...standIns.keys()], forStandIns(standIns, options));
  const changeOf = (standIn: Change) => standIns.get(standIn) ?? standIn;
  for (const attempt of taken.attempts) {
    const change = changeOf(attempt.change);
    attempts.set(change, { ...attempt, change });
  }
  const reverted = taken.reverted.map((one): RevertedChange => ({ ...one, change: changeOf(one.change) }));
  const byLocation = new Map(changes.map((change) => [change.location, change]));
  const rest = changes.filter((change) => !attempts.has(change));
  const edited = await findEdited(
    rest.filter(({ entry }) => entry.movedTo && !byLocation.has(entry.movedTo)),
    options,
  );
  for (const change of rest) {
    // One that was written to as well goes back with its other place, or not at all.
    const other = byLocation.get(change.entry.movedTo ?? "");
    const error = edited.has(change) ? "FILE_CHANGED_SINCE" : other && attempts.get(other)?.error;
    attempts.set(change, { change, ...(error && { error }) });
    if (!error) reverted.push({ change, removed: undefined });
  }
  const staged = await options.unstage(reverted, placeNow);
  return {
    attempts: changes.flatMap((change) => {
      const attempt = attempts.get(change);
      return attempt ? { ...attempt, ...(staged.has(change.location) && { isStaged: true }) } : [];
    }),
    reverted,
    foldersBack: back,
  };
}

/** Whoever is asked about a stand-in knows only the change itself, and its place. */
function forStandIns(standIns: ReadonlyMap<Change, Change>, options: TakingBack): TakingBack {
  const changeOf = (standIn: Change) => standIns.get(standIn) ?? standIn;
  const places = new Map([...standIns].map(([standIn, change]) => [standIn.location, change.location]));
  const placeBefore = (location: string) => places.get(location) ?? location;
  return {
    ...options,
    ...(options.isPrivate && {
      isPrivate: (file: string) => options.isPrivate?.(placeBefore(file)) === true,
    }),
    mayChange: (location) => options.mayChange(placeBefore(location)),
    earlierOf: (standIn, original) => options.earlierOf(changeOf(standIn), original),
    async originalsOf(some, needs) {
      const found = await options.originalsOf(some.map(changeOf), needs);
      return new Map(
        some.flatMap((standIn) => {
          const original = found.get(changeOf(standIn));
          return original ? [[standIn, original] as const] : [];
        }),
      );
    },
    unstage: async () => new Set(),
  };
}

/** Of files that come back from outside of the workspace, where nobody has recorded what was written to them. */
async function findEdited(
  changes: readonly Change[],
  { files, originalsOf }: TakingBack,
): Promise<ReadonlySet<Change>> {
  const edited = new Set<Change>();
  for (let start = 0; start < changes.length; start += READ_TOGETHER) {
    const some = changes.slice(start, start + READ_TOGETHER);
    for (const [change, original] of await originalsOf(some, { isNeeded: true })) {
      const digest = digestOf(original?.content);
      const isSame = await errorOf(() => {
        if (digest && files.read(change.location).digest !== digest) throw new Error("FILE_CHANGED_SINCE");
      });
      if (isSame !== null) edited.add(change);
    }
  }
  return edited;
}

/** Folders that have changed places are in each other's way, and one may stand within its own former place. */
function moveAround(
  blocked: readonly MovedFolder[],
  {
    back,
    move,
    placeNow,
  }: {
    readonly back: MovedFolder[];
    move(from: string, to: string): boolean;
    placeNow(place: string): string;
  },
): void {
  const steps = back.length;
  /** None must stay aside because another could not move. */
  const tryMove = (from: string, to: string) => {
    try {
      return move(from, to);
    } catch {
      return false;
    }
  };
  const aside = blocked.flatMap(({ from, to }, index) => {
    const [present, place] = [placeNow(to), `${blocked[0]?.from}.${index}`];
    return tryMove(present, place) ? { from, present, place } : [];
  });
  const stuck = aside.filter(({ from, place }) => !tryMove(place, from));
  for (const { present, place } of stuck.toReversed()) tryMove(place, present);
  if (stuck.length === aside.length) back.splice(steps);
}

function standingIn(change: Change, location: string, movedTo: string | undefined): Change {
  const { movedFrom, movedTo: _, ...entry } = change.entry;
  const moves = {
    ...(movedFrom && movedFrom !== location && { movedFrom }),
    ...(movedTo && { movedTo }),
  };
  return {
    ...change,
    location,
    entry: { ...entry, ...moves, filePath: location, fileName: path.basename(location) },
  };
}
