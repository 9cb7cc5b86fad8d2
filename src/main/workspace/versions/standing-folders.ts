import { readdir } from "node:fs/promises";
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { isFolderOrInside, isInsideFolder, statOrNull, WORK_FOLDER } from "../../base/index.ts";
import { examineBorn, mapFew, unlessClosed, unlessMissing } from "./disk.ts";
import { isIgnoredName, ownDataIn } from "./policy.ts";

/** Each command waits for a look at them. */
const MOST_FOLDERS = 400;

/** A folder that has got another name or place with all that it holds. */
export interface MovedFolder {
  readonly from: string;
  readonly to: string;
  /** By which it is known wherever it stands. */
  readonly id?: string;
}

/** Where the folders of a workspace stand, by what stays the same whatever they are called and hold. */
export type StandingFolders = ReadonlyMap<string, string>;

interface Places {
  /** Where the words of a command may lead. */
  readonly named?: readonly string[];
  /** Folders out of the workspace, from or to which it may move one, with what had stood there before. */
  readonly outside?: ReadonlyMap<string, readonly string[]>;
}

/** Those that are `named` and what they hold come first, and then the outer ones. */
export async function findFolders(
  root: string,
  { named = [], outside = new Map() }: Places = {},
): Promise<StandingFolders> {
  const found = new Map<string, string>();
  const isOwnData = ownDataIn(root);
  const isMeant = (folder: string) =>
    isInsideFolder(root, folder)
      ? !isOwnData(path.relative(root, folder).replaceAll(path.sep, "/"))
      : [folder, path.dirname(folder)].some((one) => outside.has(one));
  const seen = new Set<string>();
  let most = MOST_FOLDERS;
  const note = async (folders: readonly string[]) => {
    const fresh = folders.filter((folder) => isMeant(folder) && !seen.has(folder));
    const some = distinct(fresh).slice(0, most - seen.size);
    for (const folder of some) seen.add(folder);
    const standing = await mapFew(some, async (folder) => {
      const { id = null } = (await examineBorn(folder)) ?? {};
      if (id) found.set(id, folder);
      return id ? folder : [];
    });
    return standing.flat();
  };
  const foldersIn = async (folder: string) => {
    const entries = await unlessMissing(unlessClosed(readdir(folder, { withFileTypes: true })));
    return (entries ?? []).flatMap((entry) =>
      entry.isDirectory() && entry.name !== WORK_FOLDER ? path.join(folder, entry.name) : [],
    );
  };
  const around = named.flatMap((place) => [place, path.dirname(place)]);
  let folders: readonly string[] = [
    ...(await note(around.filter((place) => statOrNull(place)?.isDirectory()))),
    root,
  ].filter((folder) => isFolderOrInside(root, folder));
  const older = new Set([...outside.values()].flat());
  const inOutside = (await mapFew([...outside.keys()], foldersIn)).flat();
  const [known, fresh] = [
    inOutside.filter((one) => older.has(one)),
    inOutside.filter((one) => !older.has(one)),
  ];
  most = seen.size + MOST_FOLDERS;
  await note([...outside.keys(), ...fresh, ...known]);
  most = seen.size + MOST_FOLDERS;
  while (folders.length > 0) {
    // Packages and git's own files have thousands.
    const inner = await mapFew(folders, async (folder) =>
      folder !== root && isIgnoredName(path.basename(folder)) ? [] : foldersIn(folder),
    );
    folders = await note(inner.flat());
  }
  return found;
}

/** Those that stand elsewhere now, the outer ones first, without those that have only gone along. */
export async function findMovedFolders(
  root: string,
  before: StandingFolders,
  places: Places = {},
): Promise<readonly MovedFolder[]> {
  const gone = await mapFew([...before], async ([id, folder]) =>
    (await examineBorn(folder))?.id === id ? [] : [[id, folder] as const],
  );
  if (gone.flat().length === 0) return [];
  const present = await findFolders(root, places);
  const moved = new Map(
    gone.flat().flatMap(([id, from]) => {
      const to = present.get(id);
      return to && [from, to].some((one) => isInsideFolder(root, one)) ? [[from, { to, id }] as const] : [];
    }),
  );
  const hasGoneAlong = (from: string, to: string) =>
    path.basename(from) === path.basename(to) && moved.get(path.dirname(from))?.to === path.dirname(to);
  // A build gives its last output another name, and nobody cares.
  const isOutput = (from: string, to: string) =>
    isIgnoredName(path.basename(from)) && path.basename(from) !== path.basename(to);
  return [...moved].flatMap(([from, { to, id }]) =>
    hasGoneAlong(from, to) || isOutput(from, to) ? [] : { from, to, id },
  );
}
