/*
 * "Put it back as it was" is mostly said of a column or a sentence, which the model alone can bring back. The saved versions hold what is
 * private too and are closed to it then, so it gets copies of what this one file has held.
 */
import { existsSync } from "node:fs";
import { chmod, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import {
  EARLIER_FOLDER,
  type GateVerdict,
  isPathIn,
  PASSED_OVER_LIST,
  privateNamesIn,
} from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { ensureWorkFolder } from "../../base/index.ts";
import { noteCopy } from "../../config/index.ts";
import { findPrivateAmong, findPrivatePlaces } from "../../files/index.ts";
import { blobIdOf, contentOf, mapFew } from "./disk.ts";
import type { IgnoredFiles } from "./ignored-files.ts";
import { readStored, withoutPrivate } from "./lost-files.ts";
import { staysInside } from "./policy.ts";
import type { SavedMeanwhile } from "./saved-meanwhile.ts";
import type { FoundContent, KeptFile, StoredFile, VersionStore } from "./store.ts";
import { dateBack } from "./written-time.ts";

/** The latest. The user finds older ones under "Versions". */
const MOST_COPIES = 40;
/** Of what has gone from a folder. */
const MOST_NAMES = 500;
/** So many of them were saved between two versions. */
const MOST_BESIDE = 20;

interface Place {
  readonly store: VersionStore;
  readonly ignored: IgnoredFiles;
  readonly saved: SavedMeanwhile;
  readonly root: string;
}

interface EarlierContent {
  readonly foundAt: number;
  /** The file was private then, or became so later. */
  readonly isClosed: boolean;
  readonly read: () => Promise<KeptFile | undefined>;
}

/** Fills the file's folder below `EARLIER_FOLDER`, and says what is missing there. What the file holds now is left out. */
export async function copyEarlier(
  place: Place,
  file: string,
): Promise<Pick<GateVerdict, "allow" | "message">> {
  const { root } = place;
  const isOpen = withoutPrivate(root, findPrivatePlaces(root).places, [file]).length > 0;
  const contents = isOpen && staysInside(file) ? await findContents(place, file) : [];
  const open = contents.filter(({ isClosed }) => !isClosed).slice(0, MOST_COPIES);
  if (open.length === 0) return { allow: false, message: await describeMissing(place, file) };
  const original = path.join(root, file);
  const names = [path.basename(EARLIER_FOLDER), ...file.split("/")];
  await rm(ensureWorkFolder(root, ...names), { recursive: true });
  const folder = ensureWorkFolder(root, ...names);
  let areCopied = false;
  try {
    for (const { read, foundAt } of open.reverse()) {
      const kept = await read();
      if (kept) await putCopy(original, folder, kept, kept.writtenAt || foundAt);
    }
    const closed = await findPrivateAmong(folder, root);
    for (const copy of closed) await rm(copy);
    areCopied = (await readdir(folder)).length > 0;
    if (!areCopied) return { allow: false, message: nothingEarlier(file) };
    // Once the file is private, these are too.
    noteCopy(folder, [original]);
    const isPart = closed.length > 0 || contents.some(({ isClosed }) => isClosed);
    return { allow: true, ...(isPart && { message: `[Tovix: not all is here. ${CLOSED}]` }) };
  } finally {
    if (!areCopied) await rm(folder, { recursive: true });
  }
}

/** The latest first. */
async function findContents(
  { store, ignored, saved }: Place,
  file: string,
): Promise<readonly EarlierContent[]> {
  const [latest] = await store.history(1);
  const paths = new Set([file, PASSED_OVER_LIST]);
  const all = latest && (await store.pastContents(paths, latest.id));
  const opened = await findOpening(store, all?.get(PASSED_OVER_LIST) ?? [], file);
  const past = all?.get(file) ?? [];
  // To list the files of each version would take seconds.
  const last = past[0] && (await store.filesOf(past[0].version)).stored.get(file);
  const reading = (id: string, known?: ReadonlyMap<string, StoredFile>) => async () => {
    const kept = (await readStored(store, id, [file], known)).get(file);
    // An earlier version tells when something else was written.
    return kept && { ...kept, writtenAt: (await store.writtenTimes(id, 1)).get(file) };
  };
  const readable = <Found extends Pick<FoundContent, "version" | "digest">>(one: Found) => ({
    ...one,
    read: reading(one.version, last && new Map([[file, { ...last, digest: one.digest }]])),
  });
  const known = new Set(past.map(({ digest }) => digest));
  const inMemory = await mapFew(saved.statesOf(file), async ({ content, changedAt }) => ({
    ...{ digest: await blobIdOf(content), size: content.length, foundAt: changedAt },
    read: async () => ({ content, mode: last?.mode, writtenAt: changedAt }),
  }));
  const beside = [...((await store.pastBeside?.(file)) ?? []).map(readable), ...inMemory];
  // A program may empty a file before it writes there.
  const fresh = beside.filter(({ digest, size }) => size > 0 && !known.has(digest));
  const contents = [
    ...[...pickBeside(fresh), ...past.map(readable)].map(({ digest, foundAt, read }) => ({
      foundAt,
      isClosed: foundAt <= opened.at && digest !== opened.digest,
      read,
    })),
    ...(await ignored.contentsOf(file)).map(({ revision, foundAt, until = Date.now() }) => ({
      foundAt,
      isClosed: until <= opened.at,
      read: async () => (await ignored.read(revision, [file]))?.get(file),
    })),
  ];
  return contents.toSorted((one, other) => other.foundAt - one.foundAt);
}

/** Whoever types beside a job saves many. So beside the latest, those are taken from which most has gone. */
function pickBeside<State extends Pick<FoundContent, "digest" | "foundAt"> & { readonly size: number }>(
  states: readonly State[],
): readonly State[] {
  const latestFirst = (one: State, other: State) => other.foundAt - one.foundAt;
  // Later versions have it from the first one.
  const first = new Map(states.toSorted(latestFirst).map((one) => [one.digest, one]));
  const all = [...first.values()].toSorted(latestFirst);
  const latest = all.slice(0, MOST_BESIDE / 2);
  const earlier = all.slice(latest.length).map((one, index) => {
    const next = all[latest.length + index - 1];
    return { one, gone: one.size - (next?.size ?? 0) };
  });
  const shrunk = earlier.toSorted((one, other) => other.gone - one.gone).slice(0, MOST_BESIDE / 2);
  return [...latest, ...shrunk.map(({ one }) => one)];
}

/** When a version first found the file open again that had been private, and what it held then. */
async function findOpening(
  store: VersionStore,
  lists: readonly FoundContent[],
  file: string,
): Promise<{ readonly at: number; readonly digest?: string | undefined }> {
  const last = (await readLists(store, lists)).findIndex((names) => isNamedBy(names, file));
  if (last < 0) return { at: 0 };
  const opening = lists[last - 1];
  if (!opening) return { at: Number.POSITIVE_INFINITY };
  const { stored } = await store.filesOf(opening.version);
  return { at: opening.foundAt, digest: stored.get(file)?.digest };
}

/** The names that each of these lists of private places has. */
async function readLists(
  store: VersionStore,
  lists: readonly FoundContent[],
): Promise<readonly (readonly string[])[]> {
  const texts = store.read
    ? await store.read(lists.map(({ digest }) => digest))
    : new Map(
        await mapFew(lists, async ({ version, digest }) => {
          const read = await readStored(store, version, [PASSED_OVER_LIST]);
          return [digest, read.get(PASSED_OVER_LIST)?.content] as const;
        }),
      );
  return lists.map(({ digest }) => privateNamesIn(String(texts.get(digest) ?? "")));
}

const isNamedBy = (names: readonly string[], file: string): boolean =>
  names.some((name) => isPathIn(name.normalize(), file.normalize()));

async function putCopy(
  original: string,
  folder: string,
  { content, mode, putAt }: KeptFile,
  writtenAt: number,
): Promise<void> {
  if (!putAt && (!content || (await contentOf(original))?.equals(content))) return;
  const time = wallClockOf(new Date(writtenAt)).replace("T", "_").replaceAll(":", ".");
  const sameSecond = (await readdir(folder)).filter((name) => name.startsWith(time));
  // A file that was put back has its old time again.
  for (const name of sameSecond)
    if (content && (await contentOf(path.join(folder, name)))?.equals(content)) return;
  const number = sameSecond.length > 0 ? `_${sameSecond.length + 1}` : "";
  const copy = path.join(folder, time + number + path.extname(original));
  if (putAt) await putAt(copy, () => undefined);
  else if (content) await writeFile(copy, content);
  if (mode) await chmod(copy, mode);
  dateBack(original, writtenAt, copy);
}

const CLOSED =
  'What is private, or was then, only the user brings back, under "Versions", the shield beside the name of the workspace.';

const nothingEarlier = (file: string): string =>
  `Of what ${JSON.stringify(file)} has held, nothing else is kept for you. Is this its path in the workspace? What was saved and ` +
  `deleted between two versions may be in none: git may have it, or "Undo" in the program where the user writes. ${CLOSED}`;

/** For a folder, what has gone from there: nobody else tells the model these names, and it needs them to bring the files back. */
async function describeMissing(place: Place, file: string): Promise<string> {
  const { gone, isPart } = staysInside(file) ? await findGone(place, file) : NOTHING_GONE;
  if (gone.length === 0) return nothingEarlier(file);
  const named = gone.slice(0, MOST_NAMES).map((name) => JSON.stringify(name));
  const more = gone.length > named.length ? `, and ${gone.length - named.length} more` : "";
  return (
    `${JSON.stringify(file)} is or was a folder. These files have gone from there and are kept: ${named.join(", ")}${more}. ` +
    `\`read\` \`${EARLIER_FOLDER}/PATH\` for each of those that the user wants, all in one step.${isPart ? ` Not all are named here. ${CLOSED}` : ""}`
  );
}

const NOTHING_GONE = { gone: [], isPart: false };

/** Without the files that are private, or were so in one of the versions: their names may tell something. */
async function findGone({ store, ignored, root }: Place, folder: string) {
  const [latest] = await store.history(1);
  const past = distinct([
    ...(latest ? await store.pastFiles(folder) : []),
    ...(await ignored.pastFiles(folder)),
  ]);
  const missing = past.filter((file) => !existsSync(path.join(root, file))).toSorted();
  if (!latest || missing.length === 0) return { gone: missing, isPart: false };
  const lists = await store.pastContents(new Set([PASSED_OVER_LIST]), latest.id);
  const names = (await readLists(store, lists.get(PASSED_OVER_LIST) ?? [])).flat();
  const open = missing.filter((file) => !isNamedBy(names, file));
  const gone = withoutPrivate(root, findPrivatePlaces(root).places, open);
  return { gone, isPart: gone.length < missing.length };
}
