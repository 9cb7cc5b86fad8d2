/* Whoever gets a copy of a workspace would get the work folder too, if the model does not leave it out. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { WORK_FOLDER, withZipArchive } from "../../base/index.ts";
import { isArchiveFilePath } from "../../files/index.ts";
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
}

/** What the model is told after a command that has packed or copied the work folder along; mostly nothing. */
export const tellOfPackedWorkFolder = (command: EndedCommand): Promise<string> =>
  withinTime(
    findPacked(command).then((places) => (places.length > 0 ? noteOn(places) : "")),
    LOOK_WAIT_MS,
    () => "",
  );

const noteOn = (places: readonly string[]) =>
  `[Tovix: ${places.map((place) => JSON.stringify(place)).join(", ")} also holds \`${WORK_FOLDER}\`, the folder of ` +
  "your scratch files and of the user's saved versions, which hold deleted files too. If it is for anyone else, take that " +
  "folder out of it.]";

async function findPacked({ input, cwd, openFolders, since }: EndedCommand): Promise<string[]> {
  const isNew = async (place: string) => ((await stat(place).catch(() => null))?.ctimeMs ?? 0) >= since;
  const inTop = (await namesIn(cwd)).filter((name) => MAY_BE_ARCHIVE.test(name));
  const archives = distinct([...inTop, ...filesNamedIn(input, cwd)].map((name) => path.resolve(cwd, name)));
  const found: string[] = [];
  for (const file of archives)
    if ((await isNew(file)) && isArchiveFilePath(file) && (await holdsWorkFolder(file))) found.push(file);
  for (const folder of openFolders)
    for (const name of ["", ...(await namesIn(folder))])
      if (await isNew(path.join(folder, name, WORK_FOLDER))) found.push(path.join(folder, name));
  return found;
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

const isOfWorkFolder = (name: string) => name.split("/").includes(WORK_FOLDER);

const holdsWorkFolder = (file: string): Promise<boolean> =>
  withZipArchive(file, Number.POSITIVE_INFINITY, async (zip) => [...zip.keys()].some(isOfWorkFolder)).catch(
    async () => {
      const listed = await listArchive({ path: file, maxEntries: Number.POSITIVE_INFINITY });
      return listed.ok && listed.entries.some((entry) => isOfWorkFolder(entry.path));
    },
  );
