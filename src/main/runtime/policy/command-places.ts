import { type Dirent, existsSync, lstatSync, readdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { distinct, escapeRegExp } from "../../../shared/values/index.ts";
import { isFolderOrInside, isInsideFolder, realPathOf, WORK_FOLDER } from "../../base/index.ts";
import { SKIPPED_NAMES } from "../../files/index.ts";
import { isReader, parseShellCommand } from "../../tools/index.ts";
import { holdsForeignTempFiles, keptInTemp, tempFolders } from "../confinement/index.ts";
import { commandLineOf } from "./command-line.ts";
import { findBesidePublishing } from "./shell/beside-publishing.ts";
import { isCleaning, isResetting, placesCleaned, placesReset } from "./shell/cleaned-places.ts";
import { hasKnownFolder, MADE_IN_TEMP, SOME_NAME, UNKNOWN } from "./shell/expansion.ts";
import { readsServers } from "./shell/network-needs.ts";
import { hasOption, readArguments } from "./shell/options.ts";
import { type CommandReading, type ProgramCall, readCommand } from "./shell/read-command.ts";
import {
  movedBy,
  type PushInCommand,
  readDeletions,
  readLosses,
  readPushes,
  removedBy,
  removedPlaces,
  replacedBy,
  risksOf,
  STREAMS,
  takenAwayBy,
} from "./shell/risks.ts";
import { INTERPRETERS, SHELLS } from "./shell/starters.ts";
import { isKnownWriter, linksMadeBy } from "./shell/written-files.ts";
import type { Judgement, PermissionContext, RiskReason } from "./types.ts";
import { leavesWorkspace } from "./workspace-bounds.ts";

type Input = Readonly<Record<string, unknown>>;

/** What a command pushes, where it is known from which folder. */
export const pushesOf = (input: Input, cwd: string): PushInCommand[] =>
  readPushes(readCall(input, cwd, homedir()) ?? { calls: [] }).filter(
    ({ place }) => !place.includes(UNKNOWN),
  );

/** What a command runs beside what it publishes, and what would be held in a command of its own. Null for nothing. */
export function callBesidePublishing(input: Input, cwd: string): string | null {
  const command = readCall(input, cwd, homedir());
  return command && findBesidePublishing(command);
}

/** What a command would take away on servers; null where it replaces and deletes nothing there. */
export const lossesOnServers = (input: Input, cwd: string): ReturnType<typeof readLosses> =>
  readLosses(readCall(input, cwd, homedir()) ?? { calls: [] });

/** The names of branches and tags that a command deletes on servers. */
export const deletedOnServers = (input: Input, cwd: string): string[] =>
  distinct(readDeletions(readCall(input, cwd, homedir()) ?? { calls: [] }));

/** Whether Git reads from servers in a command. */
export const readsGitServers = (input: Input, cwd: string): boolean =>
  readsServers(readCall(input, cwd, homedir()) ?? { calls: [] });

/** The processes that a command ends, also with their groups. None where it does anything else as well. */
export function processesEndedBy(input: Input, cwd: string): number[] {
  const calls = readCall(input, cwd, homedir())?.calls ?? [];
  // A file of that name may be any program.
  if (!calls.every(({ name }) => name === "kill")) return [];
  const isSignal = (word: string) => /^-(?:-|\d\d?|[A-Z]+)$/.test(word);
  return calls.flatMap(({ words }) =>
    words.flatMap((word) => (isSignal(word) ? [] : Math.abs(Number(word)))),
  );
}

/** Null when there is none to be read. */
export function readCall(input: Input, cwd: string, home: string): CommandReading | null {
  const command = commandLineOf(input);
  if (!command) return null;
  const given = input.workdir ?? input.cwd;
  const folder =
    typeof given === "string" && (cwd || path.isAbsolute(given)) ? path.resolve(cwd, given) : cwd;
  const reading = readCommand(command, { folder, home });
  if (reading.isUnreadable) return null;
  const start = folder ? [folder] : [];
  const touched = [...start, ...reading.touched, ...reading.calls.flatMap(placesLinked)];
  return { ...reading, touched, meant: [...start, ...reading.meant] };
}

/** Where the links lead that a call makes: the rest of a command that nothing holds may write through them. */
function placesLinked({ program, words, pathsOf }: ProgramCall): string[] {
  const { targets, place, isFromHere } = linksMadeBy(program, words);
  const isFolder = targets.length > 1 || pathsOf(place).some(isFolderThere);
  const folder = isFolder ? place : path.posix.dirname(place);
  return targets.flatMap((target) =>
    pathsOf(isFromHere || /^[/~$]/.test(target) ? target : `${folder}/${target}`),
  );
}

const isFolderThere = (place: string) =>
  !place.includes(UNKNOWN) && statSync(place, { throwIfNoEntry: false })?.isDirectory() === true;

/** Whether its words say that a command changes files of the workspace, or ask for that. Scratch files are none. */
export function changesWorkspace(input: Input, cwd: string): boolean {
  const command = readCall(input, cwd, homedir());
  if (!command) return true;
  const { touched, entered, asked } = command;
  const scratch = path.join(cwd, WORK_FOLDER);
  // The first is where it starts.
  const written = touched.slice(1).filter((file) => !entered.includes(file) && !STREAMS.test(file));
  return [...written, ...asked].some(
    (file) => file.startsWith(UNKNOWN) || (!leavesWorkspace(file, cwd) && !isFolderOrInside(scratch, file)),
  );
}

/**
 * Those of the files whose content may be lost, as far as its words say what a command changes or removes, or asks to
 * change. Those that are `held` outlive all but writing into them.
 */
export function filesEndangeredBy(
  input: Input,
  cwd: string,
  files: readonly string[],
  held: ReadonlySet<string>,
): string[] {
  const command = files.length > 0 ? readCall(input, cwd, homedir()) : null;
  if (!command) return [];
  const isWhole = onlyMoves(input, command);
  const removed = removedPlaces(command);
  const inside = isWhole ? removed : [...command.asked, ...removed];
  const places = isWhole ? [...removed, ...command.calls.flatMap(replacedBy)] : command.meant;
  const endangered = places.map((place) => placesLike(path.normalize(place)));
  return files.filter(
    (file) =>
      !(isWhole && held.has(file)) &&
      (endangered.some((isLike) => isLike(file)) || inside.some((place) => isFolderOrInside(place, file))),
  );
}

/** They change which file stands where, and what no file holds. */
const MOVERS = ["mv", "rm", "rmdir", "mkdir"];

/** Nothing in the command could write into a file that is there. */
function onlyMoves(input: Input, { calls }: CommandReading): boolean {
  const { pipelines, complete } = parseShellCommand(commandLineOf(input));
  const outputs = pipelines.flat().flatMap((call) => call.outputs);
  return (
    complete &&
    outputs.every((file) => STREAMS.test(file)) &&
    calls.every(({ program }) => MOVERS.includes(program) || isReader(program))
  );
}

/**
 * Whether a command does nothing but move files about in the workspace or remove them, which shows nothing of what they hold. What is
 * private stays so wherever it goes, but for folders in which nobody looks for it. From these a file may come: what is private there
 * stays covered.
 */
export function onlyMovesWithin(input: Input, cwd: string): boolean {
  const command = readCall(input, cwd, homedir());
  const isWithin = (place: string) => !place.includes(UNKNOWN) && !leavesWorkspace(place, cwd);
  const isSeen = (place: string) =>
    !path
      .relative(cwd, place)
      .split(path.sep)
      .some((name) => SKIPPED_NAMES.includes(name));
  const staysSeen = (call: ProgramCall) => {
    const taken = takenAwayBy(call);
    return movedBy(call).every((place) => isWithin(place) && (taken.includes(place) || isSeen(place)));
  };
  // A name may be made of what a file holds.
  const isNamed = ({ words, pathsOf }: ProgramCall) => words.flatMap(pathsOf).every(isWithin);
  return (
    command !== null &&
    onlyMoves(input, command) &&
    command.calls.some(({ program }) => program !== "mkdir") &&
    command.calls.every(
      (call) => MOVERS.includes(call.program) && isNamed(call) && staysSeen(call) && !listsRemoved(call),
    )
  );
}

/** It would print the names in a private folder. */
const listsRemoved = ({ program, words }: ProgramCall): boolean =>
  program === "rm" && hasOption(readArguments(words), "-v", "--verbose", "-i", "-I", "--interactive");

/** Whether a command removes one of these places, something in them or a folder around them, as far as its words say. */
export function removesAny(command: CommandReading, findPlaces: () => readonly string[]): boolean {
  const removed = patternsOf(removedPlaces(command)).map((place) => realPathOf(place).split(path.sep));
  if (removed.length === 0) return false;
  return findPlaces().some((place) => {
    const names = place.split(path.sep);
    return removed.some((one) =>
      one.every((name, depth) => depth >= names.length || placesLike(name)(names[depth] ?? "")),
    );
  });
}

/** Those of the files that have to stay as they are while the command runs, so that their content does. */
export function filesToProtect(
  input: Input,
  cwd: string,
  files: readonly string[],
  held: ReadonlySet<string>,
): readonly string[] {
  const command = files.length > 0 ? readCall(input, cwd, homedir()) : null;
  if (!command || !onlyMoves(input, command)) return files;
  const moved = filesMovedBy(input, cwd).map(placesLike);
  return files.filter((file) => !held.has(file) && !moved.some((isLike) => isLike(file)));
}

/** Tells whether a shell would put this path in for the given one, which may hold `*` and `?`. */
function placesLike(place: string): (file: string) => boolean {
  if (!/[*?]/.test(place)) return (file) => file === place;
  const anyName = escapeRegExp(place).replaceAll("\\*", "[^/]*").replaceAll("\\?", "[^/]");
  const pattern = new RegExp(`^${anyName}$`);
  return (file) => pattern.test(file);
}

/** What its words let a command move, and where to: it writes over what stands there. The paths may hold `*` and `?`. */
export const filesMovedBy = (input: Input, cwd: string): string[] =>
  patternsOf((readCall(input, cwd, homedir())?.calls ?? []).flatMap(movedBy));

/** The folders that a command makes in the workspace, without those whose names only the running command knows. */
export const foldersMadeIn = (cwd: string, { calls, meant }: CommandReading): string[] =>
  calls
    .filter(({ program }) => program === "mkdir")
    .flatMap(({ words, pathsOf }) => readArguments(words, ["-m", "--mode"]).operands.map(pathsOf))
    .flatMap((places) => (places.some((place) => place.includes(UNKNOWN)) ? [] : places))
    .filter((place) => meant.includes(place) && isInsideFolder(cwd, place));

/** What its words let a command remove or move away, wherever that lies. The paths may hold `*` and `?`. */
export const placesTakenAway = (input: Input, cwd: string): string[] =>
  patternsOf((readCall(input, cwd, homedir())?.calls ?? []).flatMap(takenAwayBy));

const patternsOf = (places: readonly string[]) =>
  distinct(
    places
      .filter((place) => path.isAbsolute(place))
      .map((place) => path.normalize(place.replace(/%?\0/g, "*").replace(/\[[^\]]*\]/g, "?"))),
  );

/** A path that the command makes up as it runs may lie anywhere; a made-up name in a known folder stays in it. */
export function placesOutside(
  { touched }: CommandReading,
  { cwd = "", openFolders = [] }: PermissionContext,
): string[] {
  if (!cwd) return [];
  return [...new Set(touched)].filter(
    (file) => file.startsWith(UNKNOWN) || (!STREAMS.test(file) && isOutsideOf([cwd, ...openFolders], file)),
  );
}

interface PlacesAskedAbout {
  readonly deletes: string[];
  /** What else is written or moved. */
  readonly changes: string[];
}

/**
 * For the card: the files and folders that the user is asked about, as seen from the workspace. For names that only the
 * running command knows stands their folder, with a slash at its end. Null where not even that is known, or where the
 * command may do more than that once it is allowed.
 */
export function placesAskedAbout(
  input: Input,
  { reason, reach }: Judgement,
  context: PermissionContext,
): PlacesAskedAbout | null {
  const { cwd = "", home = homedir(), canConfine = false } = context;
  const command = readCall(input, cwd, home);
  if (!command || (canConfine && reach !== "confined")) return null;
  const isScratch = canConfine ? isScratchOf(cwd, { isConfined: true }) : () => false;
  const isUsers = (place: string) => !isFolderOrInside(MADE_IN_TEMP, place) && !isScratch(place);
  const removed = reason === "deletes" ? placesGoing(command).filter(isUsers) : [];
  if (removed.length === 0 && reason !== "changes_outside") return null;
  // Which of the files there are meant, as by a search, the command itself says best.
  if (removed.some((place) => place.includes(SOME_NAME))) return null;
  const outside = canConfine ? placesClosedTo(command, context) : placesOutside(command, context);
  // Where it does nothing but remove them, the folder that it asks for stays.
  const isAll =
    removed.length > 0 && command.calls.every((call) => call.program === "rm" || throwsAway(call));
  const others = isAll ? [] : outside.filter((place) => isUsers(place) && !removed.includes(place));
  if ([...removed, ...others].some((place) => place.startsWith(UNKNOWN))) return null;
  return { deletes: seenFrom(cwd, withoutInner(removed)), changes: seenFrom(cwd, withoutInner(others)) };
}

/** A folder that the question is about stands for all that lies deeper. */
function withoutInner(places: readonly string[]): string[] {
  return places.filter((place) => !places.some((other) => isInsideFolder(other, knownPartOf(place))));
}

/** The folder of a name that only the running command knows. */
const knownPartOf = (place: string): string =>
  place.includes(UNKNOWN) ? path.dirname(place.slice(0, place.indexOf(UNKNOWN) + 1)) : place;

const throwsAway = (call: ProgramCall) => isCleaning(call) || isResetting(call);

/**
 * Also what git removes, such as settings that it ignores, and the files whose changes it throws away. None where the command
 * throws away more than has a name.
 */
function placesGoing(command: CommandReading): string[] {
  const calls = command.calls.filter(throwsAway);
  if (calls.length === 0) return removedPlaces(command);
  const others = { ...command, calls: command.calls.filter((call) => !calls.includes(call)) };
  const named = removedPlaces(others);
  if (named.length === 0 && risksOf(others).length > 0) return [];
  const going = calls.map((call) => (isCleaning(call) ? placesCleaned(call) : placesReset(call)));
  return going.includes(null) ? [] : [...named, ...going.flatMap((places) => places ?? [])];
}

/** For the card: what a command does that the user would lose or give away, the gravest first. */
export function risksIn(input: Input, { cwd = "" }: PermissionContext): RiskReason[] {
  const command = readCall(input, cwd, homedir());
  return command ? risksOf(command, isScratchOf(cwd, { isConfined: false })) : [];
}

/** More are many in any case, and the card waits for the count. */
const MOST_COUNTED = 1000;

/**
 * For the card: how many files a command removes outside the workspace, where no version brings them back. 0 where only the
 * running command knows, and null for none.
 */
export function countRemovedOutside(input: Input, { cwd = "" }: PermissionContext): number | null {
  const command = cwd ? readCall(input, cwd, homedir()) : null;
  const removed = (command?.calls.flatMap(removedBy) ?? []).filter((place) => !place.startsWith(UNKNOWN));
  const outside = removed.filter((place) => !isOpen(place, cwd));
  if (outside.some((place) => place.includes(UNKNOWN))) return 0;
  const places = patternsOf(outside).flatMap(placesMeantBy).filter(existsSync);
  return places.length > 0 ? countFiles(places) : null;
}

/** Each is looked for on the disk while the card waits. */
const MOST_NAMES = 500;
const LONGEST_NAME = 400;
const LARGEST_SCRIPT = 256 * 1024;

/**
 * What a command that nothing holds may change or remove outside the workspace, as far as it is named there or in the scripts that it
 * runs. Of a script, or of a program that is not known, nobody can tell which of the places that it names it only reads. The paths may
 * hold `*` and `?`.
 */
export function placesAtRiskOutside(
  input: Input,
  cwd: string,
  scriptsRead: readonly string[] = [],
): string[] {
  const command = cwd ? readCall(input, cwd, homedir()) : null;
  if (!command) return [];
  const atRisk = command.calls.flatMap(({ program, name, words, pathsOf }) => {
    const run = scriptsRunBy({ program, name, words });
    const isKnown = isReader(program) || isKnownWriter(program) || program === "cd";
    if (isKnown && run.length === 0) return [];
    const scripts = run.flatMap(pathsOf).filter((file) => !scriptsRead.includes(file));
    const texts = scripts.map(textOfScript);
    const inShell = texts.filter((text) => SHELLS.has(program) || /^#!.*sh\b/.test(text));
    const handedOn = INTERPRETERS.has(program) ? command.foreignScripts : [];
    const code = [...handedOn, ...texts.filter((text) => !inShell.includes(text))];
    const named = [...words, ...code.flatMap(pathsInCode)]
      .filter((name) => name.length <= LONGEST_NAME && !run.includes(name))
      .slice(0, MOST_NAMES)
      .flatMap(pathsOf);
    const there = patternsOf(named).filter((place) => placesMeantBy(place).some(existsSync));
    const known = [...scriptsRead, ...scripts];
    return [...there, ...inShell.flatMap((text) => placesAtRiskOutside({ command: text }, cwd, known))];
  });
  const written = patternsOf(placesFreeToReach(command, { cwd }));
  // A piece of a path, as ".." in code, is no place that is meant.
  const isMeant = (place: string) => !isOpen(place, cwd) && !isFolderOrInside(place, cwd);
  return withoutInner(distinct([...written, ...atRisk.filter(isMeant)]));
}

/** What stands by now in the scripts that a command runs. */
export const textsOfScripts = (input: Input, cwd: string): string[] =>
  (readCall(input, cwd, homedir())?.calls ?? []).flatMap((call) =>
    scriptsRunBy(call).flatMap(call.pathsOf).map(textOfScript).filter(Boolean),
  );

function scriptsRunBy({ program, name, words }: Pick<ProgramCall, "program" | "name" | "words">): string[] {
  const given = readArguments(words);
  // What a shell is handed as text is read as calls of its own.
  if (SHELLS.has(program) && hasOption(given, "-c")) return [];
  if (SHELLS.has(program) || INTERPRETERS.has(program)) return given.operands.slice(0, 1);
  return name.includes("/") && !isReader(program) && !isKnownWriter(program) ? [name] : [];
}

function textOfScript(file: string): string {
  try {
    const text = statSync(file).size <= LARGEST_SCRIPT ? readFileSync(file, "utf8") : "";
    return text.includes("\0") ? "" : text;
  } catch {
    // The command will fail on it, or makes it first.
    return "";
  }
}

/** Those that may lead out of the folder where it runs. */
const pathsInCode = (code: string) => code.split(/["'`\n]/).filter((text) => /^(?:~|\.\.)?\/./.test(text));

function countFiles(places: readonly string[]): number {
  const all = [...places];
  let count = 0;
  for (const place of all) {
    const isFolder = lstatSync(place, { throwIfNoEntry: false })?.isDirectory();
    const entries = isFolder ? entriesOf(place) : [];
    all.push(...entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(place, name)));
    count += isFolder ? entries.filter((entry) => !entry.isDirectory()).length : 1;
    if (count >= MOST_COUNTED) return MOST_COUNTED;
    if (all.length > MOST_COUNTED) return 0;
  }
  return count;
}

/** None of a folder that may not be read. */
function entriesOf(place: string): Dirent[] {
  try {
    return readdirSync(place, { withFileTypes: true });
  } catch {
    return [];
  }
}

function seenFrom(cwd: string, places: readonly string[]): string[] {
  const seen = (place: string) =>
    isInsideFolder(cwd, place) ? path.relative(cwd, place) : path.resolve(place);
  const folders = places.filter((place) => place.includes(UNKNOWN)).map(knownPartOf);
  const others = places.filter((place) => !folders.some((folder) => isFolderOrInside(folder, place)));
  return distinct([...folders.map((folder) => `${seen(folder)}/`), ...others.map(seen)]);
}

/** For the card: the files that a command's words name. The programs that it runs tell the user nothing. */
export function filesNamedIn(input: Input, cwd: string): string[] {
  const calls = readCall(input, cwd, homedir())?.calls ?? [];
  const run = calls.flatMap(({ program, words, pathsOf }) =>
    SHELLS.has(program) || INTERPRETERS.has(program)
      ? readArguments(words).operands.slice(0, 1).flatMap(pathsOf)
      : [],
  );
  const files = filesIn(calls).filter((place) => !run.includes(place));
  return seenFrom(cwd, files).filter((file) => !file.split(path.sep).includes(WORK_FOLDER));
}

/** The files and folders that a command's words name, without the folders that it only enters. */
export const placesNamedIn = (input: Input, cwd: string): string[] =>
  placesIn((readCall(input, cwd, homedir())?.calls ?? []).filter(({ program }) => program !== "cd"));

/** All that decide what a command does, with the scripts that it runs. */
export const filesReadBy = (input: Input, cwd: string): string[] =>
  filesIn(readCall(input, cwd, homedir())?.calls ?? []);

/** Where the words of a call name files from: a command may go elsewhere first. They may hold `*` and `?`. */
export function foldersOf(input: Input, cwd: string): string[] {
  const command = readCall(input, cwd, homedir());
  return command ? patternsOf([...command.touched.slice(0, 1), ...command.entered]) : [cwd];
}

const placesIn = (calls: CommandReading["calls"]): string[] =>
  patternsOf(calls.flatMap(({ words, pathsOf }) => words.flatMap(pathsOf)))
    .flatMap(placesMeantBy)
    .filter(existsSync);

const filesIn = (calls: CommandReading["calls"]): string[] =>
  placesIn(calls).filter((place) => statSync(place).isFile());

function placesMeantBy(pattern: string): string[] {
  if (!/[*?]/.test(pattern)) return [pattern];
  const folder = path.dirname(pattern);
  const names = existsSync(folder) && statSync(folder).isDirectory() ? readdirSync(folder) : [];
  return names.map((name) => path.join(folder, name)).filter(placesLike(pattern));
}

/** What it moves or removes. Of a folder, the one around it has to be open for that: an opened one can't be moved itself. */
export const placesTakenBy = ({ calls }: CommandReading): string[] => calls.flatMap(takenAwayBy);

/** Where a confined command would write in vain. */
export function placesClosedTo(
  command: CommandReading,
  { cwd = "", openFolders = [] }: PermissionContext,
): string[] {
  const { meant, entered, asked } = command;
  const taken = placesTakenBy(command);
  const openTo = (file: string) =>
    taken.includes(file) ? openFolders.filter((folder) => folder !== file) : openFolders;
  const isOnlyEntered = (file: string) => entered.includes(file) && !asked.includes(file);
  // The first is where it starts, which is as if it entered that.
  const written = meant.slice(1).filter((file) => !isOnlyEntered(file) && !file.startsWith(UNKNOWN));
  // What it asks for it didn't get, as in a temp folder that holds too much to be opened.
  return written.filter((file) =>
    asked.includes(file)
      ? cwd && isOutsideOf([cwd, ...openTo(file)], file)
      : isClosed(file, { cwd, openFolders: openTo(file) }),
  );
}

/** Whether a confined command can change nothing there. */
export const isClosed = (file: string, { cwd = "", openFolders = [] }: PermissionContext): boolean =>
  cwd !== "" && !isOpen(file, cwd) && isOutsideOf(openFolders, file);

/** The same for one that runs free: nothing holds it where a folder that it enters is not there. */
export const placesFreeToReach = (command: CommandReading, context: PermissionContext): string[] =>
  placesClosedTo({ ...command, meant: command.touched }, context);

const isOutsideOf = (folders: readonly string[], file: string) =>
  folders.every((folder) => leavesWorkspace(file, folder));

/** The temp folders are open, but for what others keep there: a workspace in one of them has neighbours. */
function isOpen(file: string, cwd: string): boolean {
  return STREAMS.test(file) || !leavesWorkspace(file, cwd) || isInTemp(file, cwd);
}

const isInTemp = (file: string, cwd: string): boolean =>
  tempFolders().some((folder) => {
    const entryOf = (place: string) => path.relative(folder, place).split(path.sep)[0] ?? "";
    const entry = entryOf(file);
    return (
      !leavesWorkspace(file, folder) &&
      entry !== entryOf(cwd) &&
      !(entry && keptInTemp(cwd)(path.join(folder, entry)))
    );
  });

/**
 * Tells of what a command removes whether it is the assistant's own. A confined one can only read what others keep in the
 * temp folders.
 */
export const isScratchOf =
  (cwd: string, { isConfined }: { readonly isConfined: boolean }) =>
  (target: string): boolean =>
    target === MADE_IN_TEMP ||
    (hasKnownFolder(target) &&
      (isInsideFolder(path.join(cwd, WORK_FOLDER), target) ||
        (isConfined && holdsForeignTempFiles && leavesWorkspace(target, cwd) && isInTemp(target, cwd))));
