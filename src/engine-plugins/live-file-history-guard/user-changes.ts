/* What the user does to files that have come up in a conversation, for the model that goes on with what it took from them. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { Message, Part, ToolPart, ToolStateCompleted, ToolStateError } from "@opencode-ai/sdk";
import { ATTACHED_PLACE, jobToolOf } from "../../shared/engine-plugins/index.ts";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { distinct, escapeRegExp } from "../../shared/values/index.ts";
import { placeOf, targetPaths } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { WORK_FOLDER } from "../work-folder.ts";
import { contentOf, type LiveFile, liveFile } from "./live-file.ts";

type Messages = readonly { readonly info: Message; readonly parts: readonly Part[] }[];
type EndedCall = ToolPart & { readonly state: ToolStateCompleted | ToolStateError };

export const READ_TOOLS = ["read", "read_file"];
const MOST_FILES = 300;
const MOST_WORDS = 500;
const LONGEST_PATH = 400;
const NAMED_FILES = 20;
/** File systems take their times from a clock that ticks less often than the engine's. */
const TICK_MS = 20;
/** Network folders go by their server's clock, and some drives know only every other second. */
const CLOCKS_DIFFER_MS = 2000;

/**
 * Whoever saves a file that a command names hardly does so in the moment in which the command changes it. During a long
 * command, or while its permission card waits, that is likely.
 */
const SHORT_CALL_MS = 5000;
const RIGHT_AFTER_MS = 1000;

interface FileMemory {
  /** By call. */
  readonly named: Map<string, readonly string[]>;
  /** Each file as the model was last sent something. */
  readonly contents: Map<string, string>;
  /** The calls that had ended then. */
  calls: readonly EndedCall[];
  /** When each call since then began to run, and ended. */
  readonly runs: Map<string, { readonly start: number; end: number }>;
  readonly toldAt: Map<string, number>;
  /** By the part below which they stand, so that they stand there in every later request too. */
  readonly notes: Map<string, string>;
}

const memories = new RecentlyUsed<FileMemory>(128, () => ({
  named: new Map(),
  contents: new Map(),
  calls: [],
  runs: new Map(),
  toldAt: new Map(),
  notes: new Map(),
}));

/** So that what a tool of ours has written is nobody else's change, whatever the file system's clock says. */
export function rememberWritten(sessionID: string, file: string, live: LiveFile): void {
  memories.use(sessionID).contents.set(file, contentOf(live));
}

/** Tells of a changed file once, until the model has looked at it. Costs one look at each file. */
export async function tellUserChanges(sessionID: string, messages: Messages, directory: string) {
  const memory = memories.use(sessionID);
  const newest = messages.at(-1)?.parts.findLast((part) => part.type === "text" || isEnded(part));
  const note = newest ? describe(await findUserChanges(memory, messages, directory), directory) : "";
  if (newest && note) memory.notes.set(newest.id, note);
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const told = memory.notes.get(part.id);
    if (told) append(part, `\n\n${told}`);
  }
}

interface UserChange {
  readonly file: string;
  /** One of the assistant's calls ran just then, and may have done it. */
  readonly isDoubtful: boolean;
}

async function findUserChanges(
  memory: FileMemory,
  messages: Messages,
  directory: string,
): Promise<UserChange[]> {
  const cameUpAt = new Map<string, number>();
  const note = (file: string, time: number) => {
    cameUpAt.delete(file);
    if (isUsers(file)) cameUpAt.set(file, time);
  };
  const calls: EndedCall[] = [];
  for (const { info, parts } of messages)
    for (const part of parts) {
      if (part.type === "text" && info.role === "user")
        for (const file of attachedFiles(part.text)) note(file, info.time.created);
      if (!isEnded(part)) continue;
      for (const file of await filesOf(memory, part, calls, directory)) note(file, part.state.time.end);
      calls.push(part);
    }
  memory.calls = calls;
  memory.runs.clear();
  const changes = [...cameUpAt].slice(-MOST_FILES).map(async ([file, time]): Promise<UserChange[]> => {
    const live = await liveFile(file);
    if (!live) return [];
    const content = contentOf(live);
    const known = memory.contents.get(file);
    memory.contents.set(file, content);
    const hasChanged = known === undefined ? live.modifiedAt > time : known !== content;
    if (!hasChanged || time < (memory.toldAt.get(file) ?? 0)) return [];
    const running = calls.filter((call) => mayHaveRunAt(call, live.changedAt));
    const isOwn = (call: EndedCall) =>
      isJob(call)
        ? // A file that changes right after each look is one that the job goes on writing.
          Math.abs(live.changedAt - time) < RIGHT_AFTER_MS
        : ranAt(call, live.changedAt, TICK_MS) &&
          call.state.time.end - live.changedAt < SHORT_CALL_MS &&
          memory.named.get(call.callID)?.includes(file);
    if (running.some(isOwn)) return [];
    // Who has looked at it since has the new content, and is to hear of the next change.
    if (time < live.changedAt) memory.toldAt.set(file, Date.now());
    return [{ file, isDoubtful: running.length > 0 }];
  });
  return (await Promise.all(changes)).flat();
}

export function callBegins(sessionID: string, callID: string): void {
  memories.use(sessionID).runs.set(callID, { start: Date.now(), end: Number.POSITIVE_INFINITY });
}

export function callEnds(sessionID: string, callID: string): void {
  const run = memories.use(sessionID).runs.get(callID);
  if (run) run.end = Date.now();
}

/** The files that a command opens. */
export async function filesOfCommand(sessionID: string, args: unknown, directory: string): Promise<string[]> {
  const { calls, named } = memories.use(sessionID);
  return (await filesOpenedBy(args, calls, named, directory)).filter(isUsers);
}

/** Whether the user has saved a file since the model was last sent something. */
export function isSavedUnseen(sessionID: string, file: string, live: LiveFile): boolean {
  const { contents, calls, runs, named } = memories.use(sessionID);
  const known = contents.get(file);
  if (known === undefined || known === contentOf(live)) return false;
  const time = live.changedAt;
  return (
    ![...runs.values()].some(({ start, end }) => time >= start - TICK_MS && time <= end + TICK_MS) &&
    !calls.some((call) => isJob(call) && named.get(call.callID)?.includes(file))
  );
}

const isEnded = (part: Part): part is EndedCall =>
  part.type === "tool" && (part.state.status === "completed" || part.state.status === "error");

/** A background job goes on after the call that started it. */
const isJob = ({ tool }: EndedCall) => jobToolOf(tool) === "job_start";

const ranAt = ({ state }: EndedCall, time: number, toleranceMs: number) =>
  time >= state.time.start - toleranceMs && time <= state.time.end + toleranceMs;

const mayHaveRunAt = (call: EndedCall, time: number) =>
  isJob(call)
    ? time >= call.state.time.start - CLOCKS_DIFFER_MS
    : !READ_TOOLS.includes(call.tool.toLowerCase()) && ranAt(call, time, CLOCKS_DIFFER_MS);

async function filesOf(
  { named }: FileMemory,
  { callID, tool, state }: EndedCall,
  earlier: readonly EndedCall[],
  directory: string,
): Promise<readonly string[]> {
  const known = named.get(callID);
  if (known) return known;
  const files = isFileWritingTool(tool)
    ? targetPaths(state.input, directory)
    : await filesOpenedBy(state.input, earlier, named, directory);
  named.set(callID, files);
  return files;
}

/** A script that runs opens the files that it names, so these come up with it. */
async function filesOpenedBy(
  input: unknown,
  earlier: readonly EndedCall[],
  named: FileMemory["named"],
  directory: string,
): Promise<string[]> {
  const files = await filesNamedIn(input, directory);
  const writing = earlier.filter(({ tool }) => isFileWritingTool(tool));
  const scripts = files.flatMap(
    (file) => writing.findLast(({ callID }) => named.get(callID)?.includes(file)) ?? [],
  );
  const opened = await Promise.all(scripts.map((script) => filesNamedIn(script.state.input, directory)));
  return distinct([...files, ...opened.flat()]);
}

const attachedFiles = (message: string) =>
  message
    .split("\n")
    .flatMap((line) =>
      Object.values(ATTACHED_PLACE).flatMap((label) =>
        line.startsWith(label) ? line.slice(label.length) : [],
      ),
    )
    .filter((place) => path.isAbsolute(place))
    .map(placeOf);

/** The files that are there of those that the words of a call may name. */
async function filesNamedIn(input: unknown, directory: string): Promise<string[]> {
  const texts: string[] = [];
  JSON.stringify(input, (_name, value) => {
    if (typeof value === "string") texts.push(value);
    return value;
  });
  const words = texts.flatMap((text) => [
    text,
    ...text.split(/["'`\n]/),
    ...text.split(/(?<!\\)\s|["'`()<>|;,=]/).map((word) => word.replaceAll("\\ ", " ")),
  ]);
  const names = distinct(words).filter((word) => word.length <= LONGEST_PATH && /[/\\]|\.\w/.test(word));
  const found = names.slice(0, MOST_WORDS).map(async (name) => {
    const places = await placesLike(path.resolve(directory, name));
    const isThere = await Promise.all(places.map(hasContent));
    return places.filter((_, index) => isThere[index]).map(placeOf);
  });
  return distinct((await Promise.all(found)).flat()).slice(0, MOST_FILES);
}

/** What a shell puts in place of a name with `*` or `?`. Any other name stands for itself. */
async function placesLike(name: string): Promise<string[]> {
  if (!/[*?]/.test(name)) return [name];
  const { root } = path.parse(name);
  let places = [root];
  for (const part of name.slice(root.length).split(path.sep)) {
    if (!/[*?]/.test(part)) {
      places = places.map((place) => path.join(place, part));
      continue;
    }
    const anyName = escapeRegExp(part).replaceAll("\\*", ".*").replaceAll("\\?", ".");
    const pattern = new RegExp(`^(?!\\.)${anyName}$`);
    const found = places.map(async (place) => {
      const names = await readdir(place).catch((): string[] => []);
      return names.filter((each) => pattern.test(each)).map((each) => path.join(place, each));
    });
    places = (await Promise.all(found)).flat().slice(0, MOST_FILES);
  }
  return places;
}

/** The application renews the files in its own folder, and nobody else changes the assistant's scratch files. */
const isUsers = (file: string) =>
  !file.split(path.sep).includes(WORK_FOLDER) &&
  !(process.env.TOVIX_USER_DATA_DIR && file.startsWith(process.env.TOVIX_USER_DATA_DIR + path.sep));

/** Files of the system that are made up as they are read have no size. */
const hasContent = async (file: string) =>
  stat(file).then(
    (found) => found.isFile() && found.size > 0,
    () => false,
  );

function describe(changes: readonly UserChange[], directory: string): string {
  const name = (isDoubtful: boolean) => {
    const files = changes.filter((change) => change.isDoubtful === isDoubtful).map(({ file }) => file);
    const more = files.length > NAMED_FILES ? ` and ${files.length - NAMED_FILES} more` : "";
    const shown = files.slice(0, NAMED_FILES).map((file) => {
      const relative = path.relative(directory, file);
      return JSON.stringify(relative.startsWith("..") ? file : relative);
    });
    return shown.join(", ") + more;
  };
  const [certain, doubtful] = [name(false), name(true)];
  const told = [
    certain && `the user has changed ${certain} since it came up here`,
    doubtful && `${doubtful} changed while a call of yours ran, and if the call did not do it, the user did`,
  ].filter(Boolean);
  if (told.length === 0) return "";
  return `[Tovix: ${told.join("; ")}. What you took from it before may no longer hold: go by what it holds now.]`;
}

function append(part: Part, note: string): void {
  if (part.type === "text") part.text += note;
  else if (part.type === "tool" && part.state.status === "completed") part.state.output += note;
  else if (part.type === "tool" && part.state.status === "error") part.state.error += note;
}
