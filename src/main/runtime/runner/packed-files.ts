/*
 * Whoever gets a copy of a workspace would get the work folder too, if the model does not leave it out, and nothing of what the user
 * keeps private. Of that, many programs say nothing.
 */

import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { realPathOf, WORK_FOLDER, withZipArchive } from "../../base/index.ts";
import { findPrivatePlaces, isArchiveFilePath } from "../../files/index.ts";
import { listArchive } from "../../workspace/index.ts";
import { filesNamedIn } from "../policy/index.ts";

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

/** What the model is told after a command that has packed files, or copied the whole workspace; mostly nothing. */
export async function tellOfPacked(command: EndedCommand): Promise<string> {
  const archives = await withinTime(newArchives(command), LOOK_WAIT_MS, () => []);
  const holding = await withinTime(findWithWorkFolder(command, archives), LOOK_WAIT_MS, () => []);
  const lacking = distinct([...archives, ...holding]);
  const missing = lacking.length > 0 ? privateIn(command) : [];
  return [
    holding.length > 0 && noteOnWorkFolder(holding),
    missing.length > 0 && noteOnMissing(lacking, missing),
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

const noteOnMissing = (places: readonly string[], missing: readonly string[]) =>
  `[Tovix: no command can read what the user keeps private, so nothing of ${quoted(missing)} is in ${quoted(places)}. ` +
  "If the user expects that in there, as in a backup or a copy of everything, tell them in your answer what is missing, and that " +
  "they can add it in their file manager.]";

/** By their names in the workspace. */
function privateIn({ cwd, sessionId }: EndedCommand): string[] {
  const workspace = realPathOf(cwd);
  return findPrivatePlaces(cwd, sessionId)
    .places.filter((place) => isPathIn(workspace, place) && existsSync(place))
    .map((place) => path.relative(workspace, place))
    .filter((name) => !isOfWorkFolder(name));
}

const noteOnWorkFolder = (places: readonly string[]) =>
  `[Tovix: ${quoted(places)} also holds \`${WORK_FOLDER}\`, the folder of ` +
  "your scratch files and of the user's saved versions, which hold deleted files too. If it is for anyone else, take that " +
  "folder out of it.]";

const isNew = async (place: string, since: number) =>
  ((await stat(place).catch(() => null))?.ctimeMs ?? 0) >= since;

async function newArchives({ input, cwd, since }: EndedCommand): Promise<string[]> {
  const inTop = (await namesIn(cwd)).filter((name) => MAY_BE_ARCHIVE.test(name));
  const archives = distinct([...inTop, ...filesNamedIn(input, cwd)].map((name) => path.resolve(cwd, name)));
  const found: string[] = [];
  for (const file of archives) if ((await isNew(file, since)) && isArchiveFilePath(file)) found.push(file);
  return found;
}

async function findWithWorkFolder(
  { openFolders, since }: EndedCommand,
  archives: readonly string[],
): Promise<string[]> {
  const found: string[] = [];
  for (const file of archives) if (await holdsWorkFolder(file)) found.push(file);
  for (const folder of openFolders)
    for (const name of ["", ...(await namesIn(folder))])
      if (await isNew(path.join(folder, name, WORK_FOLDER), since)) found.push(path.join(folder, name));
  return found;
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

const isOfWorkFolder = (name: string) => name.split(/[\\/]/).includes(WORK_FOLDER);

const holdsWorkFolder = (file: string): Promise<boolean> =>
  withZipArchive(file, Number.POSITIVE_INFINITY, async (zip) => [...zip.keys()].some(isOfWorkFolder)).catch(
    async () => {
      const listed = await listArchive({ path: file, maxEntries: Number.POSITIVE_INFINITY });
      return listed.ok && listed.entries.some((entry) => isOfWorkFolder(entry.path));
    },
  );
