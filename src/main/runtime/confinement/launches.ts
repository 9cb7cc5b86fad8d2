import { execFile } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { DOCUMENT_QUERY_FOLDER } from "../../../shared/document-query/index.ts";
import {
  ASK_VARIABLE,
  type CommandLaunch,
  type CommandReach,
  EARLIER_FOLDER,
  type PrivatePlaces as FoundPrivatePlaces,
  isInClosedData,
  isPathIn,
  MORE_REACH,
  PASSED_OVER_LIST,
  SAVED_VERSIONS,
  startWords,
} from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isInsideFolder,
  realPathOf,
  WORK_FOLDER,
  writeFileAtomic,
} from "../../base/index.ts";
import { opencodeSharedDir, userDataPath } from "../../config/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { settleBranches, watchGit } from "./branch-settings.ts";
import { dataToClose } from "./closed-data.ts";
import { type GitServers, isOfGitServers, openGitServers } from "./git-servers.ts";
import { LaterCovers, outermost } from "./later-covers.ts";
import { confinedWords, hasPrivate, openWords, type PrivatePlaces } from "./linux.ts";
import {
  cachesIn,
  engineTempFolder,
  foreignTempFiles,
  freePlacesOf,
  isRoot,
  listeningSockets,
  type MachinePrograms,
  OFFICE_PROFILE,
  systemProgram,
  tempFolders,
  writableDisks,
} from "./machine.ts";
import { openWordsOfMacos, sandboxExecWords } from "./macos.ts";
import type { RunConfined } from "./settings-file.ts";
import { openSharedSurroundings, type SharedSurroundings } from "./shared-surroundings.ts";

const log = getLogger("confinement");
const run = promisify(execFile);
const TRIAL_TIMEOUT_MS = 10_000;
const GIT_TIMEOUT_MS = 10_000;

/** Git runs what they name by itself, later and free. */
const RUN_BY_GIT = [".git/hooks", ".git/config"];
/** Opened as a whole: Git writes a new file beside its old settings. */
export const gitFolderOf = (workspace: string): string => path.join(workspace, ".git");

export const versionsIn = (workspace: string): string[] =>
  SAVED_VERSIONS.map((name) => path.join(workspace, name));
export const runByGitIn = (workspace: string): string[] =>
  RUN_BY_GIT.map((name) => path.join(workspace, name));

const FROM_REMOTES = ", but for what Git reads from the workspace's own remotes,";
const noteWith = (openFolders: readonly string[], temp: string, readsServers: boolean) =>
  `[Tovix: this command ran without network access${readsServers ? FROM_REMOTES : ""} and could change files only in ` +
  `${["the workspace", ...openFolders].join(", ")} and ${temp}. ` +
  `If it has to change other files, run it again with ${ASK_VARIABLE}='FOLDER' written before it; if it has to ` +
  `change \`.git/config\` or \`.git/hooks\`, with ${ASK_VARIABLE}=.git; if it needs the network, or programs that run ` +
  `outside it, with ${MORE_REACH}. The user is then asked.]`;
/** Whose a file there is, nobody remembers from one start of the application to the next. */
const SHARED_TEMP =
  "the temp folder. What other programs keep there, or commands had made before Tovix was last started, it could only read";
const NAMED_FILES = 5;
const noteAbout = (largeFiles: readonly string[]) => {
  if (largeFiles.length === 0) return "";
  const named = largeFiles.slice(0, NAMED_FILES).map((file) => JSON.stringify(file));
  const others = largeFiles.length > NAMED_FILES ? ` and ${largeFiles.length - NAMED_FILES} more` : "";
  return (
    `\n[Tovix: ${named.join(", ")}${others} could only be read, since no saved version holds files of that size. ` +
    "A command that does nothing but `mv` and `rm` can move or delete such a file. To change it, run the command again " +
    `with ${ASK_VARIABLE}='FILE' written before it.]`
  );
};
const closedNote = (workspace: string) =>
  "[Tovix: no saved version holds all of the files here, so nothing would bring back what a command changes there. This " +
  "one could therefore only read the workspace, and it had no network access. If it has to change files, run it again " +
  `with ${ASK_VARIABLE}='${workspace}' written before it; if it needs the network, with ${MORE_REACH}. The user is then ` +
  "asked. The tools that edit files need no question, since what they replace is kept.]";

const OWN_DATA_NOTE =
  "Of Tovix's own data folder, which may tell of that, commands find only the skills, the attached files and what else they work with. ";
const ASK_BY_READING =
  "For a file that the user has said you may read, or without which their request can't be answered, call `read` and ask nothing first: a card asks them. ";
const PRIVATE_NOTE =
  `[Tovix: what \`${PASSED_OVER_LIST}\` names below \`# private\` is closed to every command, and so are the user's trash and the saved versions: ` +
  `\`read\` \`${EARLIER_FOLDER}/PATH\` for what any other file held before, or for what has gone from a folder. ${OWN_DATA_NOTE}If the command failed for that, name the other files to it. What has gone through a whole folder has read all else. ` +
  "What it has copied or packed lacks the private files: tell the user, who can add them in their file manager. Git may show them as changed, " +
  "whether they are or not. `git add -A --ignore-errors` stages all else, and a commit keeps them as they were in the last one. " +
  `${ASK_BY_READING}A program that needs such a file runs only where the user ` +
  "starts it, in a terminal of their own: tell them so. To move or delete private files within the workspace, run a command that " +
  "does nothing but `mkdir`, `mv` and `rm` without `-v`: what it moves stays private. To add lines to one, run nothing but `printf '\\nTEXT' >> FILE`. Where a list was closed because something private had got into it, write a new one without that. To " +
  `rename a folder around such a place, take its line off \`${PASSED_OVER_LIST}\` with the tool that edits files, rename ` +
  "the folder, and write the new line at once. Commands can only read that list: to add a name, use the same tool, now. What " +
  "needs `sudo` the user runs.]";
const PRIVATE_ELSEWHERE_NOTE = `[Tovix: what the user keeps private in other workspaces is closed to every command, and so is their trash. ${OWN_DATA_NOTE}${ASK_BY_READING}What needs \`sudo\` the user runs.]`;

export interface LaunchRequest {
  readonly reach: CommandReach;
  readonly workspace: string;
  /** Folders elsewhere that it may change as well. */
  readonly openFolders?: readonly string[];
  /** Nothing there may be changed but the work folder. */
  readonly isWorkspaceClosed?: boolean | undefined;
  /** Files there that stay as they are. */
  readonly largeFiles?: readonly string[] | undefined;
  /** Beginnings of the names of variables with keys that it needs. */
  readonly keys?: readonly string[];
  /** The conversation: what was attached to it is open to its commands, and the guides' scripts answer from that. */
  readonly sessionId?: string | undefined;
  /** It does nothing but move or remove files of the workspace, or add lines to them, which shows nothing of what the private ones hold. */
  readonly readsNothing?: boolean | undefined;
  /** Git reads from a server in there. */
  readonly readsServers?: boolean | undefined;
}

/** Starts commands for one engine. */
export interface Launches {
  launchFor(request: LaunchRequest): CommandLaunch;
  /** Wait for it between the two: where something private has just been opened again, a command could not begin yet. */
  ready(): Promise<void>;
  /**
   * After a command: has Git write which branch follows which other one, where the command could not. Says in words for
   * the model what was written and what is missing. Never throws.
   */
  settleBranches(workspace: string): Promise<string>;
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
  const places = {
    workspace: "/tmp",
    openFolders: [],
    kept: [],
    keptFiles: [],
    privateFolders: [],
    privateFiles: [],
    aroundPrivate: [],
    privateLists: [],
    tempFolders: [],
  };
  if (process.platform === "darwin") {
    const words = sandboxExecWords(places);
    return (await runs([...words, "/usr/bin/true"])) ? { macos: true } : null;
  }
  const bwrap = process.platform === "linux" ? systemProgram("bwrap") : "";
  if (!bwrap) return null;
  const hold = [systemProgram("setpriv"), "--pdeathsig", "KILL"];
  const endWithParent = hold[0] && (await runs([...hold, "true"])) ? hold : [];
  const linux = { bwrap, nsenter: systemProgram("nsenter"), endWithParent, isRoot: isRoot() };
  const words = (caches: readonly string[]) => confinedWords({ ...linux, enter: [] }, { ...places, caches });
  // Where this works, as it mostly does, so does the other.
  if (await runs([...words(["/usr/share"]), "true"])) return { linux, hasOverlay: true };
  return (await runs([...words([]), "true"])) ? { linux, hasOverlay: false } : null;
}

async function runs([program = "", ...args]: readonly string[]): Promise<boolean> {
  try {
    await run(program, args, { timeout: TRIAL_TIMEOUT_MS });
    return true;
  } catch (error) {
    log.warn("%s cannot hold commands: %s", path.basename(program), errorMessage(error));
    return false;
  }
}

export async function openLaunches(): Promise<Launches> {
  await tryConfinement();
  const shared = support && "linux" in support ? await openSharedSurroundings(support.linux) : null;
  const laterCovers = shared && new LaterCovers(shared);
  const gitServers = shared && (await openGitServers());
  const shell = process.platform === "win32" ? "" : systemProgram("bash") || "/bin/sh";
  const launchFor: Launches["launchFor"] = (request) => {
    const { reach, keys = [], sessionId, readsNothing } = request;
    const variables: CommandLaunch["variables"] = sessionId ? { TOVIX_SESSION_ID: sessionId } : {};
    const plain = { shell, keys, through: [], enterNetwork: [], variables };
    if (!support) return plain;
    const place = realPathOf(request.workspace);
    const known = findPrivatePlaces(place, sessionId);
    const found = laterCovers?.followFor(place, known) ?? known;
    const closed = readsNothing ? withoutFilesOf(place, found) : found;
    const held = (reach === "confined" ? confine : keepOpen)(request, closed, support, shared, gitServers);
    return { ...plain, ...held, variables: { ...held.variables, ...variables } };
  };
  const ready = async () => shared?.ready();
  return {
    launchFor,
    ready,
    settleBranches: async (workspace) =>
      support
        ? settleBranches(workspace, async (program, { folder, openFolders = [], env }) => {
            const launch = launchFor({ reach: "confined", workspace, openFolders });
            await ready();
            return runAs(launch, program, { folder, env });
          })
        : "",
    close() {
      gitServers?.close();
      laterCovers?.close();
      shared?.close();
    },
  };
}

async function runAs(
  launch: CommandLaunch,
  [program = "", ...args]: readonly string[],
  { folder, env }: Pick<Parameters<RunConfined>[1], "folder" | "env">,
): Promise<string> {
  const [first = "", ...words] = startWords(launch, [systemProgram(program), ...args]);
  const { PATH, HOME } = process.env;
  const { stdout } = await run(first, words, {
    cwd: folder,
    env: { PATH, HOME, LC_ALL: "C", ...env },
    timeout: GIT_TIMEOUT_MS,
  });
  return stdout;
}

/** Each file is named twice to the system, which takes no more than 128 KB of text at once, for two folders. */
const MOST_TEMP_TEXT = 50_000;
const lengthToName = (files: readonly string[]) =>
  files.reduce((sum, file) => sum + 2 * Buffer.byteLength(file) + 24, 0);

type Confinement = Pick<
  CommandLaunch,
  | "through"
  | "sockets"
  | "endWithParent"
  | "enterNetwork"
  | "variables"
  | "note"
  | "privateNote"
  | "isOffline"
  | "staysInWorkspace"
  | "endsAll"
  | "unseenPorts"
>;

function confine(
  {
    workspace,
    openFolders = [],
    isWorkspaceClosed,
    largeFiles = [],
    readsNothing,
    readsServers,
  }: LaunchRequest,
  found: FoundPrivatePlaces,
  system: Support,
  shared: SharedSurroundings | null,
  gitServers: GitServers | null,
): Confinement {
  const place = realPathOf(workspace);
  const toServers = readsServers ? gitServers?.wayFor(place) : null;
  const temp = tempFolders();
  const open = [...openFolders, ...engineTempFolder()].filter((folder) => existsSync(folder)).map(realPathOf);
  const mayChangeGit = open.includes(gitFolderOf(place));
  const kept = [...versionsIn(place), ...(mayChangeGit ? [] : runByGitIn(place))].filter((file) =>
    existsSync(file),
  );
  const onlyOpen = isWorkspaceClosed ? path.join(place, WORK_FOLDER) : undefined;
  const watched = !onlyOpen && kept.includes(path.join(gitFolderOf(place), "config")) ? watchGit(place) : {};
  const keptFiles = largeFiles.map((file) => path.join(place, path.relative(workspace, file)));
  const closed = privateFor(found, [place, ...open]);
  const places = { workspace: place, onlyOpen, openFolders: open, keptFiles, ...closed };
  const bounds = {
    isOffline: true,
    staysInWorkspace: openFolders.every((folder) => isInsideFolder(workspace, folder)),
  };
  const notesFor = (tempName: string) => ({
    note: onlyOpen
      ? closedNote(workspace)
      : noteWith(openFolders, tempName, Boolean(toServers)) + noteAbout(largeFiles),
    ...noteOfPrivate(closed, place),
  });
  if (!("linux" in system)) {
    const through = sandboxExecWords({ ...places, kept, tempFolders: temp });
    const variables = { ...WITHOUT_RETRIES, ...tempVariables(temp), ...watched };
    return { through, enterNetwork: [], variables, ...notesFor("the temp folder"), ...bounds };
  }
  const foreign = foreignTempFiles(temp, place);
  const filesIn = (folder: string) => foreign.filter((file) => path.dirname(file) === folder);
  // One that holds too many files to protect each of them can be read, and nothing in it can be changed.
  const changeable = temp.filter((folder) => lengthToName(filesIn(folder)) <= MOST_TEMP_TEXT);
  const isFull = !changeable.includes(temp[0] ?? "");
  const enterNetwork = shared?.enterNetwork ?? [];
  // A job outlives this moment, and what becomes private later is closed to it in there alone.
  const enterView = (!readsNothing && shared?.enterView(true)) || [];
  const through = confinedWords(
    { ...system.linux, enter: enterView.length > 0 ? enterView : enterNetwork },
    {
      ...places,
      kept: [...changeable.flatMap(filesIn), ...kept],
      tempFolders: changeable,
      caches: system.hasOverlay ? cachesIn(homedir()) : [],
    },
  );
  // Through them a command would get others to act for it. An empty folder stands in place of `/run`.
  const sockets = listeningSockets().filter(
    (socket) => !socket.startsWith("/run/") && !isInClosedData(found.data, socket) && !isOfGitServers(socket),
  );
  freePlacesOf(sockets);
  return {
    through,
    sockets,
    endWithParent: system.linux.endWithParent,
    enterNetwork,
    // In the shared one, folders that the user's own runs of a program have left can only be read: pytest could not begin.
    variables: {
      ...WITHOUT_RETRIES,
      ...tempVariables([...engineTempFolder(), ...changeable], true),
      ...watched,
      ...toServers?.variables,
    },
    ...notesFor(isFull ? "$TMPDIR" : foreign.length > 0 ? SHARED_TEMP : "the temp folder"),
    ...bounds,
    endsAll: true,
    unseenPorts: shared?.unseenPorts().filter((port) => !toServers?.ports.includes(port)) ?? [],
  };
}

function noteOfPrivate(closed: PrivatePlaces, workspace: string): Pick<CommandLaunch, "privateNote"> {
  if (!hasPrivate(closed)) return {};
  const isHere = closed.privateLists.some((list) => isInsideFolder(workspace, list));
  return { privateNote: isHere ? PRIVATE_NOTE : PRIVATE_ELSEWHERE_NOTE };
}

/** More would cost each command time, and in the end more text than the system takes: then none would start. */
const MOST_CLOSED_COPIES = 50;

/**
 * Where there are too many private copies to lay something over each, these folders of the application are closed whole.
 * They hold nothing but copies of what was attached, and the conversation keeps its own.
 */
function copyFoldersToClose(workspaces: readonly string[], copies: readonly string[]): string[] {
  if (process.platform !== "linux" || copies.length <= MOST_CLOSED_COPIES) return [];
  const texts = workspaces.map((folder) => path.join(folder, WORK_FOLDER, "documents"));
  return distinct([userDataPath(DOCUMENT_QUERY_FOLDER), ...texts].map(realPathOf)).filter((folder) =>
    copies.some((copy) => isPathIn(folder, copy)),
  );
}

/** What covers a file keeps it in its place. The saved versions stay closed, from which `mv` would copy. */
const withoutFilesOf = (workspace: string, found: FoundPrivatePlaces): FoundPrivatePlaces => ({
  ...found,
  places: found.places.filter(
    (place) => !isPathIn(workspace, place) || isPathIn(path.join(workspace, WORK_FOLDER), place),
  ),
});

/** `changeable` are the folders in which the command may rename others; all workspaces if it is missing. */
function privateFor(
  { workspaces, lists, places, copies, ownCopies, data }: FoundPrivatePlaces,
  changeable?: readonly string[],
): PrivatePlaces {
  const copyFolders = copyFoldersToClose(workspaces, copies);
  const isCopyThere = (file: string) => copyFolders.some((folder) => isPathIn(folder, file));
  const isToClose = (place: string) => !isInClosedData(data, place) && existsSync(place);
  const outer = outermost(
    [...places.filter((place) => !isCopyThere(place)), ...copyFolders].filter(isToClose),
  );
  const isFolder = (place: string) => statSync(place).isDirectory();
  return {
    privateFolders: outer.filter(isFolder),
    privateFiles: outer.filter((place) => !isFolder(place)),
    aroundPrivate: (changeable ?? workspaces).flatMap((folder) =>
      outer.filter((place) => isPathIn(folder, place)).flatMap((place) => foldersBetween(folder, place)),
    ),
    privateLists: lists.map(realPathOf),
    data: data ? dataToClose(data) : undefined,
    openCopies: ownCopies.filter((copy) => isCopyThere(copy) && existsSync(copy)).slice(-MOST_CLOSED_COPIES),
  };
}

function foldersBetween(workspace: string, place: string): string[] {
  const folder = path.dirname(place);
  return isInsideFolder(workspace, folder) ? [folder, ...foldersBetween(workspace, folder)] : [];
}

/** The office suite wants to write to its profile, which lies in the home folder. */
const tempVariables = (
  [folder = "/tmp"]: readonly string[],
  isOther = false,
): CommandLaunch["variables"] => ({
  UserInstallation: pathToFileURL(path.join(folder, OFFICE_PROFILE)).href,
  ...(isOther && { TMPDIR: folder }),
});

/** Package managers wait for a minute and more until they believe that there is no network. */
const WITHOUT_RETRIES = { npm_config_fetch_retries: "0", PIP_RETRIES: "0", CARGO_NET_RETRY: "0" };

const SSH_SETTINGS = "/etc/ssh/ssh_config.d";

/** As it would run outside, but for what the user keeps private and, unless they have agreed to it, the disks. */
function keepOpen(
  { reach, workspace, readsNothing }: LaunchRequest,
  found: FoundPrivatePlaces,
  system: Support,
  shared: SharedSurroundings | null,
): Pick<CommandLaunch, "through" | "privateNote"> & Partial<Pick<CommandLaunch, "variables">> {
  const place = realPathOf(workspace);
  const closed = privateFor(found);
  const note = noteOfPrivate(closed, place);
  if (!("linux" in system)) return { through: openWordsOfMacos(closed), ...note };
  const foreignSettings = !system.linux.isRoot && existsSync(SSH_SETTINGS) ? [SSH_SETTINGS] : [];
  // None for a user who could not write to a disk anyway.
  const disks = reach === "free" ? [] : writableDisks();
  const enter = (hasPrivate(closed) && !readsNothing && shared?.enterView(false)) || [];
  return { through: openWords({ ...system.linux, enter }, { ...closed, disks, foreignSettings }), ...note };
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
