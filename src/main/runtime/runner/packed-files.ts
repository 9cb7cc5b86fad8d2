/*
 * Whoever gets a copy of a workspace would get the work folder and the passwords too, if the model does not leave them out, and nothing
 * of what the user keeps private. Of that, many programs say nothing.
 */

import { existsSync, readdirSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { isPathIn, PASSED_OVER_LIST } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct, fieldsOf, textOf } from "../../../shared/values/index.ts";
import { realPathOf, WORK_FOLDER, withZipArchive } from "../../base/index.ts";
import { findPrivatePlaces, isArchiveFilePath } from "../../files/index.ts";
import { CLOCK_STEP_MS, findWithSecrets, listArchive, readArchiveEntry } from "../../workspace/index.ts";
import { filesNamedIn, placesNamedIn } from "../policy/index.ts";

/** An archive's listing takes no longer, but for a huge one. */
const LOOK_WAIT_MS = 3000;
/** Only says which files of a full folder are worth a look: `zip -r all .` writes "all.zip". */
const MAY_BE_ARCHIVE = /\.(?:zip|7z|tar|t?[gx]z|tbz2?|bz2|zst)$/i;

interface EndedCommand {
  readonly input: Readonly<Record<string, unknown>>;
  readonly cwd: string;
  /** Outside of the workspace. */
  readonly openFolders: readonly string[];
  readonly since: number;
  /** The conversation, to which some of what is private is open. */
  readonly sessionId?: string;
}

/** What a copy of everything lacks, as the user is told it. */
export interface Lacking {
  readonly places: readonly string[];
  readonly names: readonly string[];
}

/**
 * What the model is told after a command that has packed files, or copied the whole workspace; mostly nothing. The names of what is
 * private are for the user alone.
 */
export async function tellOfPacked(
  command: EndedCommand,
  tellUser: (lacking: Lacking) => void,
): Promise<string> {
  const archives = await withinTime(newArchives(command), LOOK_WAIT_MS, () => []);
  const copies = await withinTime(copiesOfAll(command), LOOK_WAIT_MS, () => []);
  const looks = await Promise.all(archives.map(lookInto));
  const listed = looks.map(({ files }) => files);
  const holding = [...archives.filter((_, index) => listed[index]?.some(isOfWorkFolder)), ...copies];
  const lacks = [...archives, ...copies].map((place, index) => ({
    place,
    names: missingIn(place, listed[index] ?? null, archives, command),
  }));
  const lacking = {
    places: lacks.flatMap(({ place, names }) => (names.length > 0 ? place : [])),
    names: distinct(lacks.flatMap(({ names }) => names)),
  };
  if (lacking.names.length > 0) tellUser(lacking);
  const list = path.join(realPathOf(command.cwd), PASSED_OVER_LIST);
  const naming = archives.filter((_, index) => listed[index]?.some(isList));
  return [
    holding.length > 0 && noteOnWorkFolder(holding),
    ...archives.map((file, index) => noteOnOpening(file, looks[index]?.opening ?? [])),
    naming.length > 0 && findPrivatePlaces(command.cwd).lists.includes(list) && noteOnList(naming),
    lacking.names.length > 0 && noteOnMissing(lacking),
  ]
    .filter(Boolean)
    .join("\n");
}

const MOST_NAMED = 20;

const quoted = (names: readonly string[]) =>
  names
    .slice(0, MOST_NAMED)
    .map((name) => JSON.stringify(name))
    .join(", ") + (names.length > MOST_NAMED ? ` and ${names.length - MOST_NAMED} more` : "");

const noteOnMissing = ({ places, names }: Lacking) =>
  `[Tovix: no command can read what the user keeps private, so ${quoted(places)} lacks some of their files and folders (${names.length}). ` +
  "Below your answer they are told which. Don't call it complete.]";

/** By archive, what commands have named so far: a later one may only bring a part of it up to date. */
const namedFor = new Map<string, readonly string[]>();

/**
 * By their names in the workspace, what is missing among the files of an archive. Nobody expects others in there where it holds less
 * than half of what lies beside, nor where commands name one by one what they pack of that. Without `files` it is a copy of
 * everything, or too large for less.
 */
function missingIn(
  packedAs: string,
  files: readonly string[] | null,
  archives: readonly string[],
  { input, cwd, sessionId }: EndedCommand,
): string[] {
  const workspace = realPathOf(cwd);
  const { places } = findPrivatePlaces(cwd, sessionId);
  const names = new Set(files?.flatMap((file) => file.split(/[\\/]/)));
  const apart = [...places, ...archives.map(realPathOf)];
  const named = distinct([...(namedFor.get(packedAs) ?? []), ...placesNamedIn(input, cwd).map(realPathOf)]);
  if (files) namedFor.set(packedAs, named);
  const missing = places.filter(
    (place) => isPathIn(workspace, place) && existsSync(place) && !names.has(path.basename(place)),
  );
  const asked = missing
    .filter((place) => named.some((one) => isPathIn(one, place)))
    .map((place) => path.dirname(place));
  const isPacked = (folder: string, isAsked = asked.includes(folder)): boolean => {
    const beside = readdirSync(folder)
      .filter((name) => !name.startsWith("."))
      .filter((name) => !apart.some((place) => isPathIn(place, path.join(folder, name))));
    if (beside.length === 0 && folder !== workspace) return isPacked(path.dirname(folder), isAsked);
    const packed = beside.filter((name) => names.has(name));
    const areChosen = !isAsked && packed.every((name) => named.includes(path.join(folder, name)));
    return !areChosen && packed.length * 2 >= beside.length;
  };
  const folders = distinct(missing.map((place) => path.dirname(place))).filter(
    (one) => !files || isPacked(one),
  );
  return missing
    .filter((place) => folders.includes(path.dirname(place)))
    .map((place) => path.relative(workspace, place))
    .filter((name) => !isOfWorkFolder(name));
}

const noteOnWorkFolder = (places: readonly string[]) =>
  `[Tovix: ${quoted(places)} also holds \`${WORK_FOLDER}\`, the folder of ` +
  "your scratch files and of the user's saved versions, which hold deleted files too. If it is for anyone else, take that " +
  "folder out of it.]";

const noteOnOpening = (archive: string, files: readonly string[]) =>
  files.length > 0 &&
  `[Tovix: ${quoted([archive])} also holds what looks like passwords or keys, in ${quoted(files)}. If it is for anyone else, ` +
    "make it anew without them, and say so in your answer.]";

const noteOnList = (places: readonly string[]) =>
  `[Tovix: ${quoted(places)} also holds \`${PASSED_OVER_LIST}\`, which names what the user keeps private. If it is for anyone else, take ` +
  "that file out of it.]";

/** What changes in a workspace makes its work folder no new one. */
const isNew = async (place: string, since: number, time: "ctimeMs" | "birthtimeMs" = "ctimeMs") =>
  ((await stat(place).catch(() => null))?.[time] ?? 0) >= since - CLOCK_STEP_MS;

async function newArchives({ input, cwd, since }: EndedCommand): Promise<string[]> {
  const inTop = (await namesIn(cwd)).filter((name) => MAY_BE_ARCHIVE.test(name));
  const archives = distinct([...inTop, ...filesNamedIn(input, cwd)].map((name) => path.resolve(cwd, name)));
  const found: string[] = [];
  for (const file of archives) if ((await isNew(file, since)) && isArchiveFilePath(file)) found.push(file);
  return found;
}

async function copiesOfAll({ openFolders, since }: EndedCommand): Promise<string[]> {
  const found: string[] = [];
  for (const folder of openFolders)
    for (const name of ["", ...(await namesIn(folder))])
      if (await isNew(path.join(folder, name, WORK_FOLDER), since, "birthtimeMs"))
        found.push(path.join(folder, name));
  return found;
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

const isOfWorkFolder = (name: string) => name.split(/[\\/]/).includes(WORK_FOLDER);

const isList = (name: string) => name.split(/[\\/]/).at(-1) === PASSED_OVER_LIST;

interface Look {
  /** Null where nothing can be listed. */
  readonly files: readonly string[] | null;
  /** Those that hold passwords or keys. */
  readonly opening: readonly string[];
}

/** As far as there is time. To list an archive may take seconds, so it is listed once. */
async function lookInto(archive: string): Promise<Look> {
  let found: Look = { files: null, opening: [] };
  const until = Date.now() + LOOK_WAIT_MS;
  const find = async (
    files: readonly (readonly [name: string, size: number])[],
    read: (name: string) => Promise<Buffer | null | undefined>,
  ) => {
    const listed = { files: files.map(([name]) => name), opening: [] };
    found = listed;
    const own = new Map(files.filter(([name]) => !isOfWorkFolder(name)));
    found = { ...listed, opening: await findWithSecrets(own, read, until) };
  };
  const looking = withZipArchive(archive, Number.POSITIVE_INFINITY, (zip) =>
    find(
      [...zip.values()].map(({ name, declaredBytes }) => [name, declaredBytes]),
      async (name) =>
        zip
          .get(name)
          ?.read()
          .catch(() => null),
    ),
  ).catch(async () => {
    const listed = await listArchive({ path: archive, maxEntries: Number.POSITIVE_INFINITY });
    if (!listed.ok) return;
    const files = listed.entries.filter(({ kind }) => kind === "file");
    await find(
      files.map((entry) => [entry.path, entry.size]),
      async (entryPath) => {
        const { text } = fieldsOf(await readArchiveEntry({ path: archive, entryPath }));
        return Buffer.from(textOf(text));
      },
    );
  });
  await withinTime(looking, 2 * LOOK_WAIT_MS, () => undefined);
  return found;
}
