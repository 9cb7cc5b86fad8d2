import { OPEN_DATA } from "../data-folder/index.ts";
import { distinct, fieldsOf, listOf, parseJson, recordsOf, textOf } from "../values/index.ts";

/** Names, in the top folder of a workspace, what searches pass over: among it what the user keeps from the model. */
export const PASSED_OVER_LIST = ".ignore";

/** Shown in place of what lies in a private folder, and of the name of a private file. */
export const KEPT_PRIVATE_NAME = "kept-private-by-the-user";

/** In the application's data folder: its list of workspaces. */
export const PROJECTS_FILE = "projects.json";

/** In the data folder too: what the application has copied out of the user's files. */
export const COPIES_FILE = "copied-files.json";
/**
 * And by workspace and name what is private there. What the application has closed has the private file that says the same as its
 * `original`.
 */
export const PRIVATE_PLACES_FILE = "private-places.json";
/** And the commands that may be writing of something private, each with since when nobody has looked for that. */
export const WORKING_COMMANDS_FILE = "working-commands.json";
/** There as well, for the application alone: the files that are up for review, with their text. */
export const OPEN_CHANGES_FOLDER = "open-changes";

/** By their real paths. */
export interface CopiedFile {
  readonly copy: string;
  /** A list among them stands for all that it names: what has that for its original is closed as long as anything is private. */
  readonly originals: readonly string[];
  /** The conversation to which they were attached; empty for none. */
  readonly sessionId: string;
  /** It is the user's own, which the conversation has written. A line on their list closes it to all others, and nothing else does. */
  readonly isListed?: boolean;
  /**
   * The user lets the conversation read the first of the originals, also once they have changed that. By this the copy is known as the
   * application has written it last.
   */
  readonly leave?: string;
}

/** By their names in a workspace. */
export const SAVED_VERSIONS = ["vault.git", "index", "snapshots", "repositories", "ignored", "held"].map(
  (name) => `.tovix-work/version-${name}`,
);

/** In a workspace: the files that conversations have made, also under names that are gone. Only the application needs it. */
export const MADE_FILES_LIST = ".tovix-work/artifact-manifest.json";

const ATTACHMENT_FOLDERS = [OPEN_DATA.attachments, OPEN_DATA.phoneAttachments, OPEN_DATA.documents];

/** Editors of Windows put a mark before the first line, which counts as a space. */
const HEADING = /^\s*#\s*private\s*$/im;

/**
 * What a workspace's `.ignore` names below its line `# private`. Other lines there only keep searches away. "Deed [signed]" is
 * a name, and no pattern, and so are "!Letters" and "#Letters", which stand first in a folder. "../Downloads/pay.csv" lies outside, where
 * "/Downloads" is a folder of the workspace, as to all programs that read the list.
 */
export function privateNamesIn(list: string): string[] {
  const heading = HEADING.exec(list);
  if (!heading) return [];
  return (
    list
      .slice(heading.index + heading[0].length)
      .split(/\r?\n/)
      // "diary/**" is all that is in there.
      .map((line) => line.trim().replace(/(?:\/\*+)+$/, ""))
      .filter((line) => !/^#+(?:\s|$)/.test(line))
      // Before a letter it is a part of the name, or of a path on Windows.
      .map((line) => line.replace(/\\([^\p{L}\p{N}])/gu, "$1").replace(/^\/+|\/+$/g, ""))
      .filter((line) => /[^./]/.test(line))
  );
}

/** The same list for others, to whom the names alone may tell something. */
export function withoutPrivateNames(list: string): string {
  return list.slice(0, HEADING.exec(list)?.index);
}

export interface FileReader {
  /** Empty where there is none. */
  read(file: string): string;
  /** The paths by which a place is compared with others. */
  pathsOf(place: string): string[];
  /** Of the user's programs. */
  readonly variables: Readonly<Record<string, string | undefined>>;
}

/** Where file managers put what the user deletes, with notes that name it. Private files are among it. */
export const trashFolders = ({ HOME, XDG_DATA_HOME }: FileReader["variables"]): string[] =>
  HOME ? [`${XDG_DATA_HOME || `${HOME}/.local/share`}/Trash`, `${HOME}/.Trash`] : [];

export interface PrivatePlaces {
  readonly workspaces: readonly string[];
  /** The files that name something. */
  readonly lists: readonly string[];
  readonly places: readonly string[];
  /** Those of the places that are private for the sake of other files: copies, and what conversations have written. */
  readonly copies: readonly string[];
  /** Of these, what the application has made of attached files. A message that names one has it attached. */
  readonly attachments: readonly string[];
  /** Copies of what was attached to the conversation, which it may read. */
  readonly ownCopies: readonly string[];
  /** Null as long as nothing is private. */
  readonly data: ClosedData | null;
}

/** The application's data folder, closed but for a few places. What is private in one of these is among the others. */
export interface ClosedData {
  /** By each of its paths. */
  readonly folders: readonly string[];
  readonly open: readonly string[];
}

export const isInClosedData = (data: ClosedData | null, file: string): boolean =>
  data?.folders.some((folder) => isPathIn(folder, file)) === true &&
  !data.open.some((place) => isPathIn(place, file));

/**
 * All that the user keeps private, in whichever workspace: from each of them the assistant reaches the others. What lies
 * around `workspace` is left out, since the user has let the assistant work in there, and so are copies of what was
 * attached to the conversation `sessionId`.
 */
export function privatePlacesFor(
  workspace: string,
  userData: string,
  { read, pathsOf, variables }: FileReader,
  sessionId = "",
): PrivatePlaces {
  const projects = fieldsOf(parseJson(read(`${userData}/${PROJECTS_FILE}`))).projects;
  const known = recordsOf(projects).map(({ path }) => textOf(path));
  const here = pathsOf(workspace);
  const workspaces = distinct([...here, ...known.filter(Boolean).flatMap(pathsOf)]);
  const lists = workspaces.map((folder) => {
    const file = `${folder}/${PASSED_OVER_LIST}`;
    // A Mac writes "ö" as two characters, which look the same.
    const names = privateNamesIn(read(file)).flatMap((name) => [name.normalize(), name.normalize("NFD")]);
    return { file, places: distinct(names).flatMap((name) => pathsOf(`${folder}/${name}`)) };
  });
  const named = lists.flatMap(({ places }) => places);
  // These tell of all that lies in a workspace, or has.
  const versions = workspaces
    .filter((folder) => named.some((place) => isPathIn(folder, place)))
    .flatMap((folder) => [...SAVED_VERSIONS, MADE_FILES_LIST].map((name) => `${folder}/${name}`));
  const others = [`${userData}/${OPEN_CHANGES_FOLDER}`, ...(named.length > 0 ? trashFolders(variables) : [])];
  const data = named.length > 0 && userData ? closedData(userData, workspaces, pathsOf) : null;
  const isAround = (place: string) => here.some((folder) => isPathIn(place, folder));
  const closed = named.filter((place) => !isAround(place));
  const copied = closed.length > 0 ? read(`${userData}/${COPIES_FILE}`) : "";
  const naming = lists.flatMap(({ file, places }) => (places.length > 0 ? pathsOf(file) : []));
  const { copies, ownCopies } = copiesOf([...closed, ...naming], copied, sessionId);
  const own = new Set(ownCopies.map((copy) => copy.normalize()));
  const attachmentFolders =
    copies.length > 0 ? ATTACHMENT_FOLDERS.flatMap((name) => pathsOf(`${userData}/${name}`)) : [];
  return {
    workspaces,
    lists: lists.flatMap(({ file, places }) => (places.length > 0 ? file : [])),
    places: distinct([
      ...closed.filter((place) => !own.has(place.normalize())),
      ...[...versions, ...others].flatMap(pathsOf).filter((place) => !isAround(place)),
      ...copies,
    ]),
    copies,
    attachments: copies.filter((copy) => attachmentFolders.some((folder) => isPathIn(folder, copy))),
    ownCopies,
    data,
  };
}

function closedData(
  userData: string,
  workspaces: readonly string[],
  pathsOf: FileReader["pathsOf"],
): ClosedData {
  const folders = distinct(pathsOf(userData));
  const open = Object.values(OPEN_DATA).flatMap((name) => pathsOf(`${userData}/${name}`));
  const inside = workspaces.filter((workspace) => folders.some((folder) => isPathIn(folder, workspace)));
  return { folders, open: distinct([...open, ...inside]) };
}

function copiesOf(
  places: readonly string[],
  list: string,
  sessionId: string,
): Pick<PrivatePlaces, "copies" | "ownCopies"> {
  const files = recordsOf(fieldsOf(parseJson(list)).files);
  const own = new Set(
    files.filter((file) => sessionId && file.sessionId === sessionId).map(({ copy }) => textOf(copy)),
  );
  const closed = new Set<string>();
  const isClosed = (file: string) => closed.has(file) || places.some((place) => isPathIn(place, file));
  // Of a copy there may be others, which come later.
  for (const { copy, originals, isListed } of files)
    if (!isListed && listOf(originals).some((file) => isClosed(textOf(file)))) closed.add(textOf(copy));
  return { copies: [...closed].filter((copy) => !own.has(copy)), ownCopies: [...own] };
}

/** The folder itself counts too. */
export const isPathIn = (folder: string, place: string): boolean =>
  place === folder || (place.startsWith(folder) && /[/\\]/.test(place.charAt(folder.length)));
