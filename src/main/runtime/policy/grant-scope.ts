import { createHash } from "node:crypto";
import { existsSync, readFileSync, type Stats, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import type { GrantScope } from "../../../shared/records/index.ts";
import { readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, listOf, textOf } from "../../../shared/values/index.ts";
import { isFolderOrInside, isInsideFolder } from "../../base/index.ts";
import { gitFolderOf } from "../confinement/index.ts";
import { placesClosedTo, placesFreeToReach, readCall } from "./command-places.ts";
import { SHELL_TOOLS } from "./confirmed-actions.ts";
import { actionHostOf, hostsOf } from "./permission-policy.ts";
import { hasKnownFolder, UNKNOWN } from "./shell/expansion.ts";
import { gitHostsWanted, programsNamed } from "./shell/network-needs.ts";
import { readArguments } from "./shell/options.ts";
import type { CommandReading } from "./shell/read-command.ts";
import { removedPlaces } from "./shell/risks.ts";
import { INTERPRETERS, SHELLS } from "./shell/starters.ts";
import type { Judgement, PermissionContext } from "./types.ts";
import { isInAny, leavesWorkspace } from "./workspace-bounds.ts";

type Input = Readonly<Record<string, unknown>>;

/**
 * What an "always" answer to a request covers: as much as the user can judge by its name, else this very call. None for one that
 * deletes what only the running command knows: the next time, that may be something else.
 */
export function grantScopeOf(
  toolName: string,
  input: Input,
  { reason, reach }: Pick<Judgement, "reason" | "reach">,
  context: PermissionContext,
): GrantScope | undefined {
  const tool = toolName.toLowerCase();
  const { cwd = "", home = homedir() } = context;
  const command = SHELL_TOOLS.includes(tool) ? readCall(input, cwd, home) : null;
  const scripts = command ? scriptsOf(command) : [];
  const exact: GrantScope = { kind: "call", names: [digestOf(tool, input, scripts)] };
  const scope = (kind: GrantScope["kind"], names: readonly string[]): GrantScope =>
    names.length > 0 && names.every(Boolean) ? { kind, names: [...new Set(names)] } : exact;
  /** The home folder, or one around it, is too much to be given by the way. */
  const foldersOf = (files: readonly string[]) => {
    if (files.some((file) => path.dirname(file).includes(UNKNOWN))) return [];
    const folders = files.map((file) => folderOf(path.resolve(cwd, file)));
    if (folders.some((folder) => isFolderOrInside(folder, home))) return [];
    return folders.filter((folder) => !folders.some((other) => isInsideFolder(other, folder)));
  };

  const actionHost = actionHostOf(tool, input);
  if (reason === "opens_unnamed_address" || reason === "opens_local_page")
    return scope("site", actionHost ? [actionHost] : hostsOf(input));
  if (reason === "shows_secrets") return scope("secrets", ["all"]);
  if (reason === "acts_on_page") return scope("actions", [actionHost]);
  if (reason === "reads_outside") {
    // A page may get several at once.
    const chosen = listOf(input.paths).map(textOf);
    return scope("reading", foldersOf(chosen.length > 0 ? chosen : [readToolInput(input, "filePath")]));
  }
  if (SHELL_TOOLS.includes(tool)) {
    if (!command) return exact;
    const isOpen = (place: string) => hasKnownFolder(place) && openFolderAround(place, context);
    if (
      reason === "deletes" &&
      removedPlaces(command).some((place) => place.includes(UNKNOWN) && !isOpen(place))
    )
      return undefined;
    const gitHosts = reason === "needs_network" ? gitHostsWanted(command, cwd) : [];
    if (gitHosts.length > 0) return scope("git", gitHosts);
    if (reason === "needs_network" || reason === "wants_more_reach")
      return scope(
        "program",
        scripts.length === 0 && doesOnlyWhatItRuns(command, context) ? programsNamed(command) : [],
      );
    if (reason === "changes_outside") return scope("folder", foldersOf(placesClosedTo(command, context)));
    // All else that a confined command does would run unasked.
    if (reach !== "confined") return exact;
    if (reason === "deletes") return scope("folder", foldersEmptied(command, context));
    return reason ? exact : scope("folder", foldersOf([cwd]));
  }
  const written = writtenPaths(input);
  return written.length > 0 ? scope("folder", foldersOf(written)) : { kind: "tool", names: [tool] };
}

const folderOf = (file: string) =>
  !file.includes(UNKNOWN) && statSync(file, { throwIfNoEntry: false })?.isDirectory()
    ? file
    : path.dirname(file);

/**
 * Whether the names of its programs tell all that a command does. It runs free, so nothing would hold what it writes
 * beside them, elsewhere or where Git runs it. A script of another folder may have the same name.
 */
function doesOnlyWhatItRuns(command: CommandReading, context: PermissionContext): boolean {
  const { cwd = "" } = context;
  const { touched, entered } = command;
  const isHarmful = (file: string) => file.startsWith(UNKNOWN) || isInAny([gitFolderOf(cwd)], file, cwd);
  const staysIn = [...touched.slice(0, 1), ...entered].every((folder) => !leavesWorkspace(folder, cwd));
  return staysIn && !touched.some(isHarmful) && placesFreeToReach(command, context).length === 0;
}

/**
 * Where a command removes files. None when that is the whole workspace, and none elsewhere: nothing brings those back,
 * whatever else the user allows there.
 */
function foldersEmptied(command: CommandReading, context: PermissionContext): string[] {
  const { cwd = "" } = context;
  const folders = removedPlaces(command).map((place) => {
    const open = openFolderAround(place, context);
    if (open) return open;
    const isFile = /[*?[]/.test(place) || statSync(place, { throwIfNoEntry: false })?.isFile();
    return path.resolve(isFile ? path.dirname(place) : place);
  });
  return folders.every((folder) => isInsideFolder(cwd, folder)) ? folders : [];
}

const openFolderAround = (place: string, { cwd = "", openFolders = [] }: PermissionContext) =>
  openFolders.find((folder) => isInsideFolder(cwd, folder) && isFolderOrInside(folder, place));

/** More is a program, which nobody has written here. */
const MAX_SCRIPT_BYTES = 1024 * 1024;

/** What the scripts that a command runs hold: another text under the same name is another command. */
const scriptsOf = ({ calls }: CommandReading): string[] =>
  calls.flatMap(({ program, name, words, pathsOf }) => {
    const isRead = SHELLS.has(program) || INTERPRETERS.has(program);
    const given = isRead ? readArguments(words).operands[0] : undefined;
    return distinct([name, ...words]).flatMap((word) =>
      pathsOf(word).flatMap((file) => {
        const found = existsSync(file) ? statSync(file, { throwIfNoEntry: false }) : undefined;
        if (!found?.isFile() || found.size > MAX_SCRIPT_BYTES) return [];
        return word === given || found.mode & 0o111 ? textOrAge(file, found) : [];
      }),
    );
  });

/** Some programs, such as `sudo`, can be run and not read. */
function textOrAge(file: string, { mtimeMs }: Stats): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return String(mtimeMs);
  }
}

/** What the call says of itself changes nothing about it. */
function digestOf(
  tool: string,
  { description: _words, ...input }: Input,
  scripts: readonly string[],
): string {
  return createHash("sha256")
    .update(JSON.stringify([tool, input, ...scripts]))
    .digest("hex");
}
