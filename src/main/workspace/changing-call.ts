import { readFileSync } from "node:fs";
import path from "node:path";
import { jobToolOf } from "../../shared/engine-plugins/index.ts";
import { generatedMediaPaths } from "../../shared/generated-media/index.ts";
import type { FileChange, ToolRecord } from "../../shared/records/index.ts";
import { isFileWritingTool, writtenPaths } from "../../shared/turn/index.ts";
import { distinct, escapeRegExp, fieldsOf, textOf } from "../../shared/values/index.ts";
import { isInsideFolder, statOrNull, WORK_FOLDER, wasOpenInEditor } from "../base/index.ts";
import { isReader, mayWriteFiles, parseShellCommand, type ShellCall } from "../tools/index.ts";
import { isOfficeFile } from "./document-lines.ts";
import type { FileContent } from "./file-content.ts";
import { linesOfAll, MAX_FILE_BYTES, MOMENT_MS } from "./versions/index.ts";

/** A tool call that may have changed files which it does not name, and when it ran. */
export interface ChangingCall {
  readonly id: string;
  readonly startedAt: number;
  readonly endedAt: number;
  /** What the call was given: a command mostly names the file that it makes. */
  readonly input?: unknown;
  /** What it has said of the files that it has made. */
  readonly saying?: () => string;
  /** It has started a background job, such as one that waits all day for files of the user's. */
  readonly startsJob?: boolean | undefined;
  /** It may still wait, as for an answer of the user's: from when on it runs, only `Makers` knows. */
  readonly isCommand?: boolean | undefined;
}

/** What ran in a folder while a turn was at work there. */
export interface FolderWork {
  readonly calls: readonly ChangingCall[];
  /** Of conversations that are at work in the same folder. */
  readonly othersCalls?: readonly ChangingCall[] | undefined;
}

interface OfCalls {
  readonly endOfRunning?: number;
  /** By the end of the application, which may have come before what the writing tools had done was kept. */
  readonly isBrokenOff?: boolean | undefined;
}

/** The calls that may have changed files which they do not name, or which were not read before and after, as large ones. */
export const changingCalls = (
  tools: Iterable<ToolRecord>,
  { endOfRunning = Date.now(), isBrokenOff = false }: OfCalls = {},
): ChangingCall[] =>
  [...tools].flatMap(({ id, name = "", startedAt, endedAt, input, result }) =>
    startedAt &&
    (!isFileWritingTool(name) || isBrokenOff || writtenPaths(input).some(isLarge)) &&
    mayWriteFiles(name, input)
      ? [
          {
            ...{ id, startedAt, endedAt: endedAt ?? endOfRunning, input, startsJob: isJobStart(name) },
            isCommand: name.toLowerCase() === "bash" || isJobStart(name),
            saying: () =>
              printsAnything(name) ? generatedMediaPaths(printed(result)).join("\n") : printed(result),
          },
        ]
      : [],
  );

/** Also the names of files that others have made. */
export const printsAnything = (tool: string): boolean =>
  ["bash", "task"].includes(tool.toLowerCase()) || jobToolOf(tool) !== undefined;

/** Of a long text the page gets a shortened copy beside the whole. */
function printed(result: unknown): string {
  const { fullText, content } = fieldsOf(result);
  return textOf(fullText) || textOf(content) || textOf(result);
}

const isJobStart = (tool: string): boolean => jobToolOf(tool) === "job_start";

const isLarge = (file: string): boolean => (statOrNull(file)?.size ?? 0) > MAX_FILE_BYTES;

/** The engine tells of a call's start a little late, and file systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;
/** A clock's milliseconds are rounded down, and a file's time is not. */
const TICK_MS = 1;

/**
 * The turn's call during which the file last changed; undefined when none ran then: it was somebody else, mostly the
 * user. Null where nobody knows whose it is. Of a file that is gone the folder tells, and that others have often changed
 * since.
 */
export const callThatChanged = (location: string, { calls, othersCalls }: FolderWork) =>
  callAt(lastChangeOf(location), { calls, ...(statOrNull(location) && { othersCalls }) }, location);

export function lastChangeOf(location: string): number {
  // Unpacking and copying set the time of the content back.
  return statOrNull(location)?.ctimeMs ?? folderChangedAt(path.dirname(location));
}

/**
 * Whether a new file is older than the turn's work, which has then only moved it here. A move from another disk, or out of a
 * confined command, makes it anew and keeps the time of its content, as unpacking does too. With `mayBeWritten` they may
 * have written into it as well.
 */
export function isOlderThan(
  workedSince: number,
  location: string,
  { hasMoved, mayBeWritten }: { readonly hasMoved: boolean; readonly mayBeWritten: boolean },
): boolean {
  const stats = statOrNull(location);
  const begun = workedSince - TOLERANCE_MS;
  if (!stats || (stats.mtimeMs >= begun && !mayBeWritten)) return false;
  return (hasMoved && stats.mtimeMs < begun) || (stats.birthtimeMs > 0 && stats.birthtimeMs < begun);
}

/** The call that moved a folder here with the file in it, of which only the folder tells. */
export function callThatBrought(
  location: string,
  workspace: string,
  work: FolderWork,
): ChangingCall | null | undefined {
  const folder = path.dirname(location);
  if (!isInsideFolder(workspace, folder)) return undefined;
  const call = callAt(statOrNull(folder)?.ctimeMs ?? 0, work, folder);
  return call === undefined ? callThatBrought(folder, workspace, work) : call;
}

/**
 * Of several that ran then, it was one that names the file, else one that had begun. Null where that may be another
 * conversation's as well: nobody knows whose the file is, and to take it back in the wrong one would undo another's work.
 */
export function callAt(
  time: number,
  { calls, othersCalls = [] }: FolderWork,
  location = "",
): ChangingCall | null | undefined {
  const near = [...calls, ...othersCalls].filter(
    (call) =>
      time >= call.startedAt - TOLERANCE_MS && time < call.endedAt + TICK_MS && mayHaveMade(call, location),
  );
  if (near.length < 2) return near.find((call) => calls.includes(call));
  const running = near.filter(({ startedAt }) => startedAt <= time);
  const naming = location ? near.filter((call) => namesFile(call, location)) : [];
  const [likely = []] = [naming, running, near].filter(({ length }) => length > 0);
  const ours = likely.filter((call) => calls.includes(call));
  if (ours.length > 0 && ours.length < likely.length) return null;
  // In between most only work.
  const distanceOf = ({ startedAt, endedAt }: ChangingCall) => Math.min(time - startedAt, endedAt - time);
  return ours.toSorted((one, other) => distanceOf(one) - distanceOf(other))[0];
}

/** Written out once for each call: it may have changed thousands of files. */
const wordsOf = new WeakMap<object, string>();

export const namesFile = (call: Pick<ChangingCall, "input" | "saying">, location: string): boolean =>
  wordsIn(call).includes(JSON.stringify(path.basename(location)).slice(1, -1));

/** Nobody can tell what else a job writes from what the user saves beside it, and that is the user's. */
export const mayHaveMade = (call: Pick<ChangingCall, "input" | "startsJob">, location: string): boolean =>
  !call.startsJob || (location !== "" && namesFile(call, location));

/** All that it was given, and has said. */
export function wordsIn(call: Pick<ChangingCall, "input" | "saying">): string {
  const words = wordsOf.get(call) ?? JSON.stringify([call.input, call.saying?.()]);
  wordsOf.set(call, words);
  return words;
}

const foldersNamed = new WeakMap<object, Map<string, boolean>>();

/** As a word of its own, since "out" is a part of many. The workspace itself tells nothing: each command may name it. */
export function namesFolderOf(
  call: Pick<ChangingCall, "input"> & { readonly folder: string },
  location: string,
): boolean {
  const folder = path.dirname(location);
  const known = foldersNamed.get(call) ?? new Map<string, boolean>();
  foldersNamed.set(call, known);
  const name = escapeRegExp(JSON.stringify(path.basename(folder)).slice(1, -1));
  const word = String.raw`(?<=\\[nrt]|[^\p{L}\p{N}_.-])${name}(?![\p{L}\p{N}_.-])`;
  const isNamed =
    known.get(folder) ?? (isInsideFolder(call.folder, folder) && new RegExp(word, "u").test(wordsIn(call)));
  known.set(folder, isNamed);
  return isNamed;
}

/**
 * What a file that changed while the call ran may hold of the user's, who could have saved it meanwhile. No system tells who has
 * written a file, so one of which the call does not speak may be theirs altogether, if anything else speaks for that. What they had saved before is told apart as
 * a call begins.
 */
export function usersPartIn(
  call: ChangingCall,
  location: string,
  isNamed = namesFile(call, location),
): FileChange["userWork"] {
  const until = isNamed ? Math.min(lastChangeOf(location), call.endedAt) : call.endedAt;
  if (until - call.startedAt < MOMENT_MS) return undefined;
  if (!isNamed) return "unclear";
  // Whoever writes in a letter or table has it open, and their program shows that.
  return isOfficeFile(location) && !wasOpenInEditor(location) ? undefined : "perhaps";
}

const lettersOf = new WeakMap<object, string>();

/** Whether the call itself spells out all that stands there now and did not before: then nobody else has written that. */
export function spellsOut(
  call: Pick<ChangingCall, "input" | "saying">,
  { before, after }: { readonly before: FileContent | undefined; readonly after: FileContent | undefined },
): boolean {
  if (before === undefined || !after) return false;
  const known = linesOfAll(before ? [before] : []);
  const fresh = [...linesOfAll([after]).keys()].filter((letters) => !known.has(letters));
  if (fresh.length === 0) return false;
  const words = lettersOf.get(call) ?? [...linesOfAll([Buffer.from(wordsIn(call))]).keys()].join("");
  lettersOf.set(call, words);
  return fresh.every((letters) => words.includes(letters));
}

const MAX_SCRIPT_BYTES = 100_000;
const MOST_SCRIPTS = 20;

const EXTRACTION = /^node \$\{?TOVIX_EXTRACT_SCRIPT\}? --text /;

export interface CommandReading {
  /** What it is given, with the scripts that it runs: mostly these name the file that it changes. */
  readonly input: readonly unknown[];
  /** Those that are words of the command. */
  readonly files: readonly string[];
  /** Where its words may lead, be there anything or not. */
  readonly places: readonly string[];
  readonly onlyReads: boolean;
}

export function readCommand(input: object, folder: string): CommandReading {
  const { pipelines, complete } = parseShellCommand(textOf(fieldsOf(input).command));
  const calls = pipelines.flat();
  const words = distinct(calls.flatMap((call) => call.words)).slice(0, MOST_SCRIPTS);
  const places = words.map((word) => path.resolve(folder, word));
  const files = places.filter((file) => statOrNull(file)?.isFile());
  const scripts = files.flatMap((file) => {
    const size = statOrNull(file)?.size ?? 0;
    // To read one of the system's own, which have no size, may take for ever.
    if (size === 0 || size > MAX_SCRIPT_BYTES) return [];
    try {
      return readFileSync(file, "utf8");
    } catch {
      return [];
    }
  });
  const onlyReads = ({ words, outputs }: ShellCall) =>
    outputs.every((file) => file === "/dev/null") &&
    (isReader(words[0] ?? "") || EXTRACTION.test(words.join(" ")));
  return {
    input: [input, ...scripts],
    ...{ files, places },
    onlyReads: complete && calls.length > 0 && calls.every(onlyReads),
  };
}

/** Tells the files that a job works with, by what it has said of itself and by its scripts. */
export function filesOfJob(job: {
  readonly command: string;
  readonly cwd: string;
  readonly outputFiles: readonly string[];
}): (file: string) => boolean {
  const call = readCommand(job, job.cwd);
  return (file) => job.outputFiles.includes(file) || namesFile(call, file);
}

/** The same for a command, which may speak of the folder alone, but for the work folder. Null for one that only reads. */
export function filesOfCommand(input: object, folder: string): ((file: string) => boolean) | null {
  const { onlyReads, ...reading } = readCommand(input, folder);
  const call = { ...reading, folder };
  const namesFolder = (file: string) =>
    path.basename(path.dirname(file)) !== WORK_FOLDER && namesFolderOf(call, file);
  return onlyReads ? null : (file) => namesFile(call, file) || namesFolder(file);
}

/** Also when another folder took this name, which changes nothing in it. */
function folderChangedAt(folder: string): number {
  const stats = statOrNull(folder);
  return stats || folder === path.dirname(folder)
    ? (stats?.ctimeMs ?? 0)
    : folderChangedAt(path.dirname(folder));
}
