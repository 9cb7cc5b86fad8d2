import { distinct, fieldsOf, parseJson, recordsOf, textOf } from "../values/index.ts";

/** Names, in the top folder of a workspace, what searches pass over: among it what the user keeps from the model. */
export const PASSED_OVER_LIST = ".ignore";

/** In the application's data folder: its list of workspaces, and its indexes, which hold the text of their files. */
export const PROJECTS_FILE = "projects.json";
export const INDEX_FOLDERS = { knowledge: "knowledge", single: "file-intelligence-indexes" };

/** By their names in a workspace. */
export const SAVED_VERSIONS = ["vault.git", "snapshots", "repositories", "ignored", "held"].map(
  (name) => `.tovix-work/version-${name}`,
);

/** Editors of Windows put a mark before the first line, which counts as a space. */
const HEADING = /^\s*#\s*private\s*$/im;

/** What a workspace's `.ignore` names below its line `# private`. Other lines there only keep searches away. */
export function privateNamesIn(list: string): string[] {
  const [, ...below] = list.split(HEADING);
  return (
    below
      .join("\n")
      .split(/\r?\n/)
      // "diary/**" is all that is in there.
      .map((line) => line.trim().replace(/(?:\/\*+)+$/, ""))
      .filter((line) => line && !/^[#!]|[*?[]|(?:^|\/)\.\.(?:\/|$)/.test(line))
      .map((line) => line.replace(/\\(.)/g, "$1").replace(/^\/+|\/+$/g, ""))
      .filter((line) => /[^./]/.test(line))
  );
}

export interface FileReader {
  /** Empty where there is none. */
  read(file: string): string;
  /** The paths by which a place is compared with others. */
  pathsOf(place: string): string[];
}

export interface PrivatePlaces {
  readonly workspaces: readonly string[];
  /** The files that name something. */
  readonly lists: readonly string[];
  readonly places: readonly string[];
}

/**
 * All that the user keeps private, in whichever workspace: from each of them the assistant reaches the others. What lies
 * around `workspace` is left out, since the user has let the assistant work in there.
 */
export function privatePlacesFor(
  workspace: string,
  userData: string,
  { read, pathsOf }: FileReader,
): PrivatePlaces {
  const projects = fieldsOf(parseJson(read(`${userData}/${PROJECTS_FILE}`))).projects;
  const known = recordsOf(projects).map(({ path }) => textOf(path));
  const own = pathsOf(workspace);
  const workspaces = distinct([...own, ...known.filter(Boolean).flatMap(pathsOf)]);
  const lists = workspaces.map((folder) => {
    const file = `${folder}/${PASSED_OVER_LIST}`;
    return { file, places: privateNamesIn(read(file)).flatMap((name) => pathsOf(`${folder}/${name}`)) };
  });
  const named = lists.flatMap(({ places }) => places);
  // The saved versions of a workspace hold what lies in it.
  const copies = workspaces
    .filter((folder) => named.some((place) => isPathIn(folder, place)))
    .flatMap((folder) => SAVED_VERSIONS.map((name) => `${folder}/${name}`));
  if (named.length > 0) copies.push(...Object.values(INDEX_FOLDERS).map((name) => `${userData}/${name}`));
  return {
    workspaces,
    lists: lists.flatMap(({ file, places }) => (places.length > 0 ? file : [])),
    places: distinct([...named, ...copies.flatMap(pathsOf)]).filter(
      (place) => !own.some((folder) => isPathIn(place, folder)),
    ),
  };
}

/** The folder itself counts too. */
export const isPathIn = (folder: string, place: string): boolean =>
  place === folder || (place.startsWith(folder) && /[/\\]/.test(place.charAt(folder.length)));
