import { execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import {
  ASK_VARIABLE,
  type CommandLaunch,
  type CommandReach,
  MORE_REACH,
} from "../../../shared/engine-plugins/index.ts";
import { errorMessage, getLogger, realPathOf, writeFileAtomic } from "../../base/index.ts";
import { opencodeSharedDir } from "../../config/index.ts";
import { confinedWords, withoutDisksWords } from "./linux.ts";
import {
  cachesIn,
  engineTempFolder,
  foreignTempFiles,
  isRoot,
  listeningSockets,
  type MachinePrograms,
  systemProgram,
  tempFolders,
  writableDisks,
} from "./machine.ts";
import { sandboxExecWords } from "./macos.ts";
import { openSharedLoopback, type SharedLoopback } from "./shared-loopback.ts";

const log = getLogger("confinement");
const run = promisify(execFile);
const TRIAL_TIMEOUT_MS = 10_000;

const VERSIONS = ["version-vault.git", "version-snapshots", "version-repositories"].map(
  (name) => `.tovix-work/${name}`,
);
/** What of a workspace no command may change unasked: the saved versions, and what git runs by itself, later and free. */
const KEPT = [...VERSIONS, ".git/hooks", ".git/config"];

export const versionsIn = (workspace: string): string[] => VERSIONS.map((name) => path.join(workspace, name));

const NOTE =
  "[Tovix: this command ran without network access and could change files only in the workspace and the temp folder. " +
  `If it has to change files elsewhere, run it again with ${ASK_VARIABLE}='FOLDER' written before it; ` +
  `if it needs the network, with ${MORE_REACH}. The user is then asked.]`;

export interface LaunchRequest {
  readonly reach: CommandReach;
  readonly workspace: string;
  /** Folders elsewhere that it may change as well. */
  readonly openFolders?: readonly string[];
  readonly madeTempFiles?: readonly string[];
  /** Beginnings of the names of variables with keys that it needs. */
  readonly keys?: readonly string[];
}

/** Starts commands for one engine. */
export interface Launches {
  launchFor(request: LaunchRequest): CommandLaunch;
  close(): void;
}

type Support = { readonly linux: MachinePrograms; readonly hasOverlay: boolean } | { readonly macos: true };

let trial: Promise<Support | null> | undefined;
let support: Support | null = null;

/** Whether commands can be confined here. Tried once; false until then. */
export const canConfine = (): boolean => support !== null;

export async function tryConfinement(): Promise<boolean> {
  trial ??= findSupport();
  support = await trial;
  return canConfine();
}

async function findSupport(): Promise<Support | null> {
  if (process.platform === "darwin") {
    const words = sandboxExecWords({ workspace: "/tmp", openFolders: [], kept: [], tempFolders: [] });
    return (await runs([...words, "/usr/bin/true"])) ? { macos: true } : null;
  }
  const bwrap = process.platform === "linux" ? systemProgram("bwrap") : "";
  if (!bwrap) return null;
  const linux = { bwrap, nsenter: systemProgram("nsenter"), isRoot: isRoot() };
  const places = {
    workspace: "/tmp",
    openFolders: [],
    kept: [],
    tempFolders: [],
    crowdedFolders: [],
    sockets: [],
    caches: [],
  };
  const words = (caches: readonly string[]) =>
    confinedWords({ ...linux, enterNetwork: [] }, { ...places, caches });
  if (!(await runs([...words([]), "true"]))) return null;
  return { linux, hasOverlay: await runs([...words(["/usr/share"]), "true"]) };
}

async function runs([program = "", ...args]: readonly string[]): Promise<boolean> {
  try {
    await run(program, args, { timeout: TRIAL_TIMEOUT_MS });
    return true;
  } catch (error) {
    log.warn("%s cannot confine commands: %s", path.basename(program), errorMessage(error));
    return false;
  }
}

export async function openLaunches(): Promise<Launches> {
  await tryConfinement();
  const loopback = support && "linux" in support ? await openSharedLoopback(support.linux) : null;
  const shell = process.platform === "win32" ? "" : systemProgram("bash") || "/bin/sh";
  return {
    launchFor(request) {
      const { reach, keys = [] } = request;
      const isConfined = reach === "confined" && canConfine();
      return {
        shell,
        keys,
        through: isConfined ? wordsToConfine(request, loopback) : reach === "free" ? [] : wordsToHideDisks(),
        enterNetwork: isConfined ? (loopback?.enter ?? []) : [],
        variables: isConfined ? officeProfile() : {},
        ...(isConfined && { note: NOTE }),
      };
    },
    close: () => loopback?.close(),
  };
}

const OFFICE_PROFILE = `tovix-office-${process.getuid?.() ?? 0}`;
/** Each file is named twice to the system, which takes no more than 128 KB of text at once, for two folders. */
const MOST_TEMP_TEXT = 50_000;
const lengthToName = (files: readonly string[]) =>
  files.reduce((sum, file) => sum + 2 * Buffer.byteLength(file) + 24, 0);

/** The office suite wants to write to its profile, which lies in the home folder. */
const officeProfile = (): CommandLaunch["variables"] => ({
  UserInstallation: pathToFileURL(path.join(tempFolders()[0] ?? "/tmp", OFFICE_PROFILE)).href,
});

function wordsToConfine(
  { workspace, openFolders = [], madeTempFiles = [] }: LaunchRequest,
  loopback: SharedLoopback | null,
): string[] {
  const place = realPathOf(workspace);
  const kept = KEPT.map((name) => path.join(place, name)).filter((file) => existsSync(file));
  const temp = tempFolders();
  const open = [...openFolders, ...engineTempFolder()].filter((folder) => existsSync(folder)).map(realPathOf);
  if (!support || !("linux" in support))
    return sandboxExecWords({ workspace: place, openFolders: open, kept, tempFolders: temp });
  const foreign = foreignTempFiles(temp, madeTempFiles).filter(
    (file) => path.basename(file) !== OFFICE_PROFILE,
  );
  const isIn = (folder: string) => (file: string) => path.dirname(file) === folder;
  const crowdedFolders = temp.filter((folder) => lengthToName(foreign.filter(isIn(folder))) > MOST_TEMP_TEXT);
  return confinedWords(
    { ...support.linux, enterNetwork: loopback?.enter ?? [] },
    {
      workspace: place,
      openFolders: open,
      kept: [...foreign.filter((file) => !crowdedFolders.includes(path.dirname(file))), ...kept],
      tempFolders: temp.filter((folder) => !crowdedFolders.includes(folder)),
      crowdedFolders,
      sockets: listeningSockets(),
      caches: support.hasOverlay ? cachesIn(homedir()) : [],
    },
  );
}

/** Nothing for a user who could not write to a disk anyway. */
function wordsToHideDisks(): string[] {
  const disks = support && "linux" in support ? writableDisks() : [];
  return support && "linux" in support && disks.length ? withoutDisksWords(support.linux.bwrap, disks) : [];
}

const LAUNCHER = `#!/bin/sh
# The assistant's commands are started by this file, in the way that Tovix has decided on for each of them.
launch=$TOVIX_COMMAND_LAUNCH
unset TOVIX_COMMAND_LAUNCH
if [ -z "$launch" ]; then
  echo "The command was not run, because Tovix has not said how." >&2
  exit 126
fi
eval "$launch"
`;

/** The engine's shell. It goes by the name, and tells the model to write for this one. Empty where there is none. */
export function ensureCommandLauncher(): string {
  if (process.platform === "win32") return "";
  const file = path.join(opencodeSharedDir(), "launcher", "bash");
  if (!existsSync(file) || readFileSync(file, "utf8") !== LAUNCHER)
    writeFileAtomic(file, LAUNCHER, { mode: 0o755 });
  return file;
}
