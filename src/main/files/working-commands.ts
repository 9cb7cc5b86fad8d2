/*
 * Whose a working file is. Programs work out names that stand in no call and in no output, so the commands tell that ran as it was written.
 */
import path from "node:path";
import { z } from "zod";
import { isPathIn, WORKING_COMMANDS_FILE } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument, realPathOf, statOrNull, WORK_FOLDER } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { knowsPrivate } from "./conversations-work.ts";
import { findJobs } from "./written-by-jobs.ts";

const unseenWork = z.object({ sessionId: z.string(), workspace: z.string(), since: z.number() });

interface StartingCommand {
  readonly sessionId: string;
  readonly workspace: string;
  /** Whether it speaks of a file, or of its folder in the work folder. */
  readonly names: (file: string) => boolean;
}
export interface Command extends StartingCommand {
  readonly startedAt: number;
  /** Infinite while it runs. */
  endedAt: number;
  /** Until then somebody has looked for what it writes. */
  seenUntil: number;
}

/** File systems keep times less exactly than clocks. */
const TOLERANCE_MS = 10;
/** One that is stopped writes until its process is gone. */
const STOPS_WITHIN_MS = 2000;
/** Each is kept with its words. */
const MOST_COMMANDS = 200;

/** For the next start of the application: what those have left that nobody has seen. */
const document = new JsonDocument<readonly z.output<typeof unseenWork>[]>({
  file: () => userDataPath(WORKING_COMMANDS_FILE),
  parse: (content) => z.array(unseenWork).safeParse(content).data,
  isExpendable: true,
});

/** The latest, of all conversations. */
let commands: readonly Command[] | undefined;
const unseen = new Set<Command>();
/** The files that tools have written, which name each. */
const byTools = new Map<string, { readonly sessionId: string; readonly writtenAt: number }>();

/** With those that an earlier run of the application has left. */
function allCommands(): readonly Command[] {
  if (commands) return commands;
  commands = document.readOr([]).map(({ since, ...command }) => ({
    ...{ ...command, names: () => false },
    ...{ startedAt: since, endedAt: Number.POSITIVE_INFINITY, seenUntil: since },
  }));
  for (const command of commands) {
    unseen.add(command);
    left.add(command);
  }
  return commands;
}

function noteUnseen(): void {
  try {
    document.write(
      [...unseen].map(({ sessionId, workspace, seenUntil: since }) => ({ sessionId, workspace, since })),
    );
  } catch (error) {
    getLogger("files").warn("commands at work are not kept: %s", errorMessage(error));
  }
}

const isRunning = ({ endedAt }: Command): boolean => endedAt === Number.POSITIVE_INFINITY;

/** Before a command runs that may write. Answers what ends it. */
export function beginCommand(starting: StartingCommand): () => void {
  const workspace = realPathOf(starting.workspace);
  const now = Date.now();
  const command = {
    ...{ ...starting, workspace },
    ...{ startedAt: now, endedAt: Number.POSITIVE_INFINITY, seenUntil: now },
  };
  commands = distinct([...allCommands().filter(isRunning), ...allCommands().slice(-MOST_COMMANDS), command]);
  return () => {
    command.endedAt = Date.now();
  };
}

/** Those that may be background jobs, since their conversation's turn has ended without them. */
const left = new Set<Command>();

/** As the conversation's turn has ended. */
export function endCommandsOf(sessionId: string): void {
  for (const command of allCommands())
    if (command.sessionId === sessionId && isRunning(command)) left.add(command);
  endLeft();
}

/** Nobody tells the end of a command that was stopped, or of a job. */
function endLeft(): void {
  if (left.size === 0) return;
  const endedAt = Date.now() + STOPS_WITHIN_MS;
  const atWork = findJobs().map(({ sessionId }) => sessionId);
  for (const command of left) {
    if (atWork.includes(command.sessionId) && knowsPrivate(command.sessionId)) continue;
    command.endedAt = Math.min(command.endedAt, endedAt);
    left.delete(command);
  }
}

export function noteWrittenByTool(sessionId: string, files: readonly string[]): void {
  for (const file of files)
    if (file.split(path.sep).includes(WORK_FOLDER))
      byTools.set(file, { sessionId, writtenAt: statOrNull(file)?.ctimeMs ?? 0 });
}

/**
 * Whether a command has made this file of the user's, by when that came and was written last. It has to speak of the file or its folder: the user
 * and other conversations put files there too, and need them.
 */
export function hasMade(
  { sessionId, startedAt }: Command,
  file: string,
  { bornAt, writtenAt }: Readonly<Record<"bornAt" | "writtenAt", number>>,
): boolean {
  if (bornAt < startedAt - TOLERANCE_MS) return false;
  const naming = allCommands().filter(
    (command) => hasRunAt(command, writtenAt) && isPathIn(command.workspace, file) && command.names(file),
  );
  return naming.length > 0 && naming.every((command) => command.sessionId === sessionId);
}

/** Calls `look` for each command whose conversation knows something private. True until that was done for all after their end. */
export async function lookAfterCommands(
  look: (command: Command, hasRunAt: (time: number) => boolean) => Promise<void>,
): Promise<boolean> {
  allCommands();
  endLeft();
  // The user may have called private what the conversation of one has read.
  const toFollow = allCommands().filter(
    (command) => isRunning(command) && !unseen.has(command) && knowsPrivate(command.sessionId),
  );
  for (const command of toFollow) unseen.add(command);
  if (toFollow.length > 0) noteUnseen();
  for (const command of unseen) {
    const begunAt = Date.now();
    await look(command, (time) => hasRunAt(command, time));
    command.seenUntil = begunAt;
    if (command.endedAt < begunAt) unseen.delete(command);
    noteUnseen();
  }
  return unseen.size > 0;
}

/**
 * Since when nobody has looked for what is written in a workspace by commands whose conversations know something private. Infinite where none
 * may have written there.
 */
export function unseenSince(workspace: string): number {
  allCommands();
  const place = realPathOf(workspace);
  const mayWrite = (command: Command) =>
    isPathIn(place, command.workspace) || isPathIn(command.workspace, place);
  const times = [...unseen].flatMap((command) => (mayWrite(command) ? command.seenUntil : []));
  return Math.min(...times) - TOLERANCE_MS;
}

const hasRunAt = ({ startedAt, endedAt }: Command, time: number): boolean =>
  time >= startedAt - TOLERANCE_MS && time < endedAt + 1;

/** The results of calls tell of these, and another conversation's call may have left them there while a command ran. */
const TOLD_BY_RESULTS = ["lost-files", "tool-output"];

/**
 * The conversations that go on with a working file if a command of this one may have written it last, since others may have done that as well.
 * Which names it says more than which has run, and never that it is of others alone. Null where none ran then, and only the words of calls can
 * tell.
 */
export function readersOf(file: string, writtenAt: number, sessionId: string): readonly string[] | null {
  const tool = byTools.get(file);
  if (tool?.writtenAt === writtenAt) return [tool.sessionId].filter((writer) => writer === sessionId);
  const ran = allCommands().filter((command) => {
    if (!hasRunAt(command, writtenAt)) return false;
    const folder = path.join(command.workspace, WORK_FOLDER);
    return isPathIn(folder, file) && !TOLD_BY_RESULTS.some((name) => isPathIn(path.join(folder, name), file));
  });
  if (ran.length === 0) return null;
  const writersAmong = (some: readonly Command[]) => distinct(some.map((command) => command.sessionId));
  const [all, naming] = [writersAmong(ran), writersAmong(ran.filter(({ names }) => names(file)))];
  if (!all.includes(sessionId)) return [];
  if (naming.includes(sessionId)) return naming;
  // Programs that choose names themselves mostly have a folder of their own there.
  const isOnTop = path.basename(path.dirname(file)) === WORK_FOLDER;
  return isOnTop ? [sessionId, ...naming] : all;
}
