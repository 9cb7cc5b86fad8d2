import { execFileSync } from "node:child_process";
import {
  accessSync,
  chmodSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { lstat, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { KEPT_PRIVATE_NAME } from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";

/** What the system brings to hold a command. */
export interface MachinePrograms {
  readonly bwrap: string;
  /** Empty when the system lacks it. */
  readonly nsenter: string;
  /** Ends a program with whoever started it. Missing on older systems. */
  readonly endWithParent?: readonly string[];
  readonly isRoot: boolean;
}

/** Never taken from the search path, on which a folder of the user's may stand. */
const SYSTEM_FOLDERS = ["/usr/bin", "/bin", "/usr/local/bin", "/run/current-system/sw/bin"];

export const systemProgram = (name: string): string =>
  SYSTEM_FOLDERS.map((folder) => path.join(folder, name)).find((file) => existsSync(file)) ?? "";

export const isRoot = (): boolean => process.getuid?.() === 0;

/** Without those that are gone: another program may take its socket away at any moment. */
const realPlaces = (places: readonly string[]) => distinct(places.flatMap(realPlace));

function realPlace(place: string): string[] {
  try {
    return [realpathSync(place)];
  } catch {
    return [];
  }
}

export const tempFolders = (): string[] => realPlaces(["/tmp", "/var/tmp", tmpdir()]);

/** Whether a confined command can only read what others keep there. */
export const holdsForeignTempFiles = process.platform === "linux";

/**
 * The engine makes this folder, and its shell tells the model that it may write there unasked. None when it is a link or
 * another user's, who could lead it anywhere.
 */
export function engineTempFolder(): string[] {
  const folder = path.join(tmpdir(), "opencode");
  const found = lstatSync(folder, { throwIfNoEntry: false });
  return found?.isDirectory() && (process.getuid?.() ?? found.uid) === found.uid ? [folder] : [];
}

/** Caches that everyday tools insist on writing. */
const CACHES = [".cache", ".npm", ".cargo", ".gradle", ".m2", ".yarn", ".nuget"];

export const cachesIn = (home: string): string[] =>
  realPlaces(CACHES.map((name) => path.join(home, name))).filter((folder) => statSync(folder).isDirectory());

/** By workspace. */
const madeInTemp = new Map<string, Set<string>>();

/** What the commands of a workspace have left in the temp folders, later ones may change. */
export function noteMadeInTemp(workspace: string, files: readonly string[]): void {
  const place = realPathOf(workspace);
  madeInTemp.set(place, new Set([...(madeInTemp.get(place) ?? []), ...files]));
}

/** The office suite's own folder, which all its runs share. */
export const OFFICE_PROFILE = `tovix-office-${process.getuid?.() ?? 0}`;

/**
 * Tells of what lies directly in a temp folder whether a confined command of this workspace can only read it, since others
 * keep it there. Other users' files are safe already.
 */
export function keptInTemp(workspace: string): (file: string) => boolean {
  const made = madeInTemp.get(realPathOf(workspace));
  const ofEngine = engineTempFolder();
  return (file) =>
    holdsForeignTempFiles &&
    !made?.has(file) &&
    path.basename(file) !== OFFICE_PROFILE &&
    !ofEngine.includes(file) &&
    isOurs(file);
}

export const foreignTempFiles = (folders: readonly string[], workspace: string): string[] =>
  folders
    .flatMap((folder) => readdirSync(folder).map((name) => path.join(folder, name)))
    .filter((file) => !folders.includes(file))
    .filter(keptInTemp(workspace));

function isOurs(file: string): boolean {
  try {
    const found = lstatSync(file);
    return (found.isFile() || found.isDirectory()) && (isRoot() || found.uid === process.getuid?.());
  } catch {
    // It has just gone.
    return false;
  }
}

/**
 * Stands in place of each private file. Archives and copies pass over a device without a word, and take an empty file without
 * opening it; over this one they fail aloud.
 */
export function unreadableFile(): string {
  const file = path.join(tmpdir(), `tovix-closed-${process.getuid?.() ?? 0}`);
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (found?.isFile() && found.size > 0 && (found.mode & 0o777) === 0) return file;
  rmSync(file, { force: true });
  writeFileSync(file, "The user keeps this private.\n", { mode: 0o000, flag: "wx" });
  return file;
}

/**
 * Stands in place of each private folder. Many programs pass over one that they can't list, so it has a name in it, over which copies
 * stumble. A list of names doesn't, since that is no folder, and nor does Git, which takes no pipe. For Git nothing is gone either, since no
 * name can be looked up there.
 */
export function closedFolder(): string {
  const folder = path.join(tmpdir(), `tovix-closed-folder-${process.getuid?.() ?? 0}`);
  const found = lstatSync(folder, { throwIfNoEntry: false });
  const isClosed = found?.isDirectory() && (found.mode & 0o777) === 0o444;
  if (isClosed && readdirSync(folder).includes(KEPT_PRIVATE_NAME)) return folder;
  if (found?.isDirectory()) chmodSync(folder, 0o700);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  execFileSync(systemProgram("mkfifo"), [path.join(folder, KEPT_PRIVATE_NAME)]);
  chmodSync(folder, 0o444);
  return folder;
}

const LISTENS = "00010000";
/** On a busy machine a command begins late. */
const FREED_AFTER_MS = [1000, 10_000];

/** Where other programs listen for local connections, by the system's own list. */
export function listeningSockets(list = readText("/proc/net/unix")): string[] {
  const named = list.split("\n").flatMap((line) => {
    const [, , , flags, , , , ...name] = line.trim().split(" ");
    const place = name.join(" ");
    return flags === LISTENS && place.startsWith("/") ? [place] : [];
  });
  return realPlaces(named);
}

/** Where programs listen for connections of the network, as this process finds them. */
export function listeningPorts(process: number | "self"): number[] {
  const lines = ["tcp", "tcp6"].flatMap((table) => readText(`/proc/${process}/net/${table}`).split("\n"));
  const ports = lines.flatMap((line) => {
    const [, local = "", , state] = line.trim().split(/\s+/);
    return state === "0A" ? Number.parseInt(local.split(":").at(-1) ?? "", 16) : [];
  });
  // The system gives high ones to whoever asks for none.
  return distinct(ports).sort((one, other) => one - other);
}

/**
 * Where a socket goes just as a command begins, `bwrap` leaves an empty file. That has to go too: LibreOffice, the user's
 * own as well, could not listen there, and would never start again.
 */
export function freePlacesOf(sockets: readonly string[]): void {
  const free = async (place: string) => {
    const found = await lstat(place);
    if (found.isFile() && found.size === 0) await rm(place);
  };
  const freeAll = () => void Promise.allSettled(sockets.map(free));
  for (const pause of FREED_AFTER_MS) setTimeout(freeAll, pause).unref();
}

/** The disks that this user could write to past all files. */
export function writableDisks(): string[] {
  const names = existsSync("/sys/class/block") ? readdirSync("/sys/class/block") : [];
  return names
    .map((name) => path.join("/dev", name.replaceAll("!", "/")))
    .filter((device) => {
      try {
        accessSync(device, constants.W_OK);
        return true;
      } catch {
        return false;
      }
    });
}

function readText(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}
