/*
 * Collects the starting points for a file dialog: home, the user's usual folders and the roots of
 * the disks. Candidates are gathered first without regard to whether they exist, then checked on
 * disk and freed of duplicates.
 */
import { readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { Place } from "./dialog-protocol.ts";

type UserFolder = "desktop" | "documents" | "pictures" | "downloads";

/**
 * Each xdgName serves twice: as an environment variable and as a key in the desktop's own file.
 */
const USER_FOLDERS: { kind: UserFolder; xdgName: string; folderName: string }[] = [
  { kind: "desktop", xdgName: "XDG_DESKTOP_DIR", folderName: "Desktop" },
  { kind: "documents", xdgName: "XDG_DOCUMENTS_DIR", folderName: "Documents" },
  { kind: "pictures", xdgName: "XDG_PICTURES_DIR", folderName: "Pictures" },
  { kind: "downloads", xdgName: "XDG_DOWNLOAD_DIR", folderName: "Downloads" },
];

/** The folders that a file dialog offers beside its list: those of them that exist. */
export async function listPlaces(): Promise<Place[]> {
  const home = homedir();
  const named = await readUserFolders(home);
  // Home comes first because the filter below keeps the first of equal paths. For a user folder
  // the environment wins over the file, and the file over the default name; an empty value counts
  // as unset.
  const places: Place[] = [
    { kind: "home", path: home },
    ...USER_FOLDERS.map(({ kind, xdgName, folderName }) => ({
      kind,
      path: process.env[xdgName] || named.get(xdgName) || path.join(home, folderName),
    })),
    ...diskRoots(process.platform),
  ];
  const present = await Promise.all(places.map((place) => isFolder(place.path)));
  // A user folder that is switched off points to the home folder.
  return places.filter(
    (place, index) =>
      present[index] && places.findIndex((other) => samePath(other.path, place.path)) === index,
  );
}

export async function isFolder(filePath: string): Promise<boolean> {
  // A path that is missing or may not be read counts as no folder, so one bad candidate cannot
  // fail the whole list.
  return stat(filePath).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

/** Linux desktops translate these folders and keep their names in a small shell file. */
async function readUserFolders(home: string): Promise<Map<string, string>> {
  if (process.platform !== "linux") return new Map();
  const configHome = process.env.XDG_CONFIG_HOME || path.join(home, ".config");
  // Without a readable file the map stays empty and the default names apply.
  const text = await readFile(path.join(configHome, "user-dirs.dirs"), "utf8").catch(() => "");
  return parseUserFolders(text, home);
}

export function parseUserFolders(text: string, home: string): Map<string, string> {
  const lines = text.matchAll(/^\s*(XDG_\w+_DIR)="(.*)"\s*$/gm);
  // With home "/home/ada", "$HOME/Bilder" becomes "/home/ada/Bilder", while "$HOMEWORK/x" stays as
  // it is and is dropped below as not absolute. The replacement is a function so that a "$" in the
  // home path is taken literally.
  const folders = [...lines].map(([, name = "", value = ""]): [string, string] => [
    name,
    value.replace(/^\$HOME(?=\/|$)/, () => home).replace(/\\(.)/g, "$1"),
  ]);
  return new Map(folders.filter(([, folder]) => path.isAbsolute(folder)));
}

function diskRoots(platform: NodeJS.Platform): Place[] {
  if (platform !== "win32") return [{ kind: "computer", path: "/" }];
  // Letters without a drive drop out in the folder check of listPlaces.
  return [..."CDEFGHIJKLMNOPQRSTUVWXYZ"].map((letter) => ({ kind: "drive", path: `${letter}:\\` }));
}

function samePath(one: string, other: string): boolean {
  // Resolving drops a trailing slash, so "/home/ada/" equals "/home/ada".
  return path.resolve(one) === path.resolve(other);
}
