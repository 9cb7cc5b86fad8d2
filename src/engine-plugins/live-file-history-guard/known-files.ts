/* What the model knows of each file, held against what stands there: whoever changed it since, the model is told. */

import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import type { Message, Part, ToolPart, ToolStateCompleted, ToolStateError } from "@opencode-ai/sdk";
import {
  attachedPlaces,
  jobToolOf,
  type UnseenWorkbook,
  withoutTokens,
} from "../../shared/engine-plugins/index.ts";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { distinct, fieldsOf, firstNames, textOf } from "../../shared/values/index.ts";
import { linesOf } from "../file-lines.ts";
import { placeOf, targetPaths } from "../file-tools.ts";
import { liveConversation } from "../live-identity.ts";
import { filesGivenTo, privateFilesIn } from "../private-files.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { WORK_FOLDER } from "../work-folder.ts";
import { filesChanged, filesLike } from "./changed-files.ts";
import { HistoryMap } from "./history-map.ts";
import { digestOf, hasJustChanged, type LiveFile, liveFile, MOMENT_MS } from "./live-file.ts";
import { isAsMade, lastLeft, noteOwnChanges } from "./made-files.ts";
import { emptyPlacesIn, filesNamedIn, MOST_FILES } from "./opened-files.ts";
import { describeSetBack, hasUserTakenBack } from "./set-back.ts";
import { changesOfWorkbook, joined, leftOf, MAY_HAVE_MOVED, showsAreas } from "./workbook-changes.ts";
import { type ChangedLine, finderIn, linesChanged, linesUnread } from "./written-lines.ts";

export type Messages = readonly { readonly info: Message; readonly parts: readonly Part[] }[];
export type LiveFiles = ReadonlyMap<string, LiveFile>;

export interface CallIdentity {
  readonly sessionID: string;
  readonly callID: string;
  readonly tool: string;
}

export const COMMAND_TOOL = "bash";
/** Workbooks of which a note says what has moved in them. */
const MOST_MOVED = 5;
/** The office programs answer with the whole path, however the command has named it. */
const withResults = (args: unknown, output: string) => ({
  ...fieldsOf(args),
  results: output.match(/"output": ?"[^"]+"/g),
});
/** Of all that a command is told of them. With too much in its environment it would not start. */
const MAX_TOLD_LETTERS = 50_000;

interface KnownFile {
  /** As the model knows it. Undefined where the engine was started anew since: then only the times tell. */
  content?: string;
  /** So many of the changes that calls have made there are in that. */
  steps?: number;
  /** What others have changed in a workbook and no call has shown since: a note of that says little of what it holds. */
  readonly unseen?: UnseenWorkbook | undefined;
  /** What others have changed there by hand and no call has shown since. */
  readonly unread?: readonly ChangedLine[];
  /** What calls have made of it, until others change it. */
  own?: OwnStates | undefined;
  /** When it came up last. */
  readonly at: number;
  /** The model has been sent nothing since it came up. */
  isNew?: boolean;
  /** The model knows that it has changed. */
  readonly isTold?: boolean;
  readonly movedTo?: string | undefined;
  /** While the call ran in which it came up last: the call may have done it. */
  readonly hasChangedInCall?: boolean;
}

interface OwnStates {
  /** What it held before calls changed it, and after each. */
  readonly states: readonly string[];
  /** When the last of these calls ended. */
  readonly leftAt: number;
  /** The request for which calls have made the file. */
  readonly madeFor: string | undefined;
  /** So many of its first states were replaced within that request. Nobody had worked with them. */
  readonly drafts: number;
}

/** What a call has made of a file, and of what. Undefined for no file. */
interface CallsStep {
  readonly from: string | undefined;
  readonly to: string;
  /** By the steady clock: one call may end and the next begin within a millisecond. */
  readonly at: number;
}

const memories = new RecentlyUsed(128, () => ({
  files: new HistoryMap<KnownFile>(),
  /** Of all calls, in the order of their ends. They stay done when the user takes back the messages that tell of them. */
  steps: new Map<string, CallsStep[]>(),
  /** By call, what stood in the files as it began. */
  running: new Map<
    string,
    { readonly at: number; readonly stood: ReadonlyMap<string, string | undefined> }
  >(),
  /** The calls and messages whose files these are. */
  heard: new Set<string>(),
  /** What the model has written to each file: a script opens the files that it names. */
  writings: new Map<string, unknown[]>(),
  /** What started background jobs: they go on writing to the files that it names. */
  jobs: [] as string[],
  /** By the part below which they stand, so that they stand there in every later request too. */
  notes: new Map<string, string>(),
  /** Until then, the folders of its commands have been searched for what others have changed. */
  searchedUntil: 0,
  /** Whether a summary has taken the place of what the model was told. */
  hasLostNotes: false,
  /** The user's last message. */
  request: "",
}));

/** By file, what a call of any conversation has left there last, and of which one. */
const leftByCalls = new RecentlyUsed(5000, () => ({ content: "", conversation: "" }));
/** Also of a sub-agent. */
const conversationOf = (sessionID: string): string => liveConversation(sessionID) || sessionID;

/** By call. One that was stopped stays until it is forgotten. */
const running = new RecentlyUsed<{
  args?: unknown;
  /** What the call opens, as far as its words tell. */
  before: LiveFiles;
  /** What else is known. A name may stand in a variable, and a build names nothing that it makes. */
  others: LiveFiles;
}>(32, () => ({ before: new Map(), others: new Map() }));

/** Answers what the call opens. Without `args` for a command whose permission card has been answered: it begins then. */
export async function callBegins(
  call: CallIdentity,
  directory: string,
  args: unknown = running.use(call.callID).args,
): Promise<LiveFiles> {
  const before = await filesOpenedBy(call, directory, args);
  const { files, running: begun } = memories.use(call.sessionID);
  const known = isFileWritingTool(call.tool) ? [] : [...files.keys()].filter((file) => !before.has(file));
  const others = await liveFiles(known.slice(-MOST_FILES));
  Object.assign(running.use(call.callID), { args, before, others });
  const looked = [...before.keys(), ...known.slice(-MOST_FILES)];
  const stood = new Map(looked.map((file) => [file, (before.get(file) ?? others.get(file))?.content]));
  begun.set(call.callID, { at: performance.now(), stood });
  return before;
}

/** Notes what the files have become while a call ran, also one that was stopped: others have not done that, as far as anybody knows. */
async function noteSteps(sessionID: string, callID: string): Promise<void> {
  const { running: begun, steps } = memories.use(sessionID);
  const call = begun.get(callID);
  begun.delete(callID);
  for (const [file, stood] of call?.stood ?? []) {
    const to = (await liveFile(file))?.content;
    const known = steps.get(file) ?? [];
    // A call that ran beside it may have told of the same.
    const last = known.at(-1);
    const from = last && call && last.at >= call.at ? last.to : stood;
    if (to && to !== from) steps.set(file, [...known, { from, to, at: performance.now() }]);
  }
}

/** Calls that were stopped have no end of their own. */
export async function callsStop(sessionID: string): Promise<void> {
  for (const callID of [...memories.use(sessionID).running.keys()]) await noteSteps(sessionID, callID);
}

/** Answers what has changed since the call began of what it opens. `output` is what the model is shown of it. */
export async function callEnds(
  call: CallIdentity,
  directory: string,
  args: unknown,
  output: string,
): Promise<LiveFiles> {
  const { before, others } = running.use(call.callID);
  const { files, steps, request } = memories.use(call.sessionID);
  const unseen = new Map<string, UnseenWorkbook>();
  const unread = new Map<string, readonly ChangedLine[]>();
  for (const [file, live] of before) {
    const lines = await linesUnseen(call.sessionID, file, live);
    if (lines.length > 0) unread.set(file, linesUnread(lines, (await linesOf(live.content)) ?? [], output));
    const changes = await changesUnseen(call.sessionID, file, live);
    if (changes && !(await showsAreas(output, live.content, changes.areas))) unseen.set(file, changes);
  }
  const countSteps = (file: string) => steps.get(file)?.length ?? 0;
  for (const [file, live] of others) {
    const known = files.get(file);
    // As `git diff` shows others' changes, of which the model has been told.
    if (!known?.isTold || !output.includes(path.basename(file))) continue;
    const lines = await linesUnseen(call.sessionID, file, live);
    const shown = {
      unseen: await changesUnseen(call.sessionID, file, live),
      unread: linesUnread(lines, (await linesOf(live.content)) ?? [], output),
    };
    files.set(file, { ...known, ...shown, content: live.content, steps: countSteps(file) });
  }
  await noteSteps(call.sessionID, call.callID);
  const opened = await takeUp(call, directory, withResults(args, output), (live, file) => {
    const mayBeNews = files.has(file) && !isFileWritingTool(call.tool) && !hasJustChanged(live);
    const { content } = (mayBeNews && before.get(file)) || live;
    const hasChangedInCall = content !== live.content;
    const own = statesLeft(files.get(file)?.own, before.get(file)?.content, live, request);
    const found = { unseen: unseen.get(file), unread: unread.get(file) ?? [], own };
    const known = { content, steps: countSteps(file) - Number(hasChangedInCall) };
    return { ...known, ...found, at: Date.now(), isNew: true, hasChangedInCall };
  });
  for (const file of before.keys()) {
    const known = files.get(file);
    if (!known || opened.has(file)) continue;
    if (await hasJustGone(file)) files.delete(file);
    else files.set(file, { ...known, hasChangedInCall: true });
  }
  for (const [file, { content }] of others) {
    const known = files.get(file);
    const now = (await liveFile(file))?.content;
    if (!known || opened.has(file) || now === content || now === known.content) continue;
    const begun = known.content ? {} : { content, steps: countSteps(file) - 1 };
    files.set(file, { ...known, ...begun, at: Date.now(), hasChangedInCall: true });
  }
  const changed = new Map([...opened].filter(([file, { content }]) => content !== before.get(file)?.content));
  // What changed long before the end may be the user's.
  const own = new Map([...changed].filter(([, live]) => hasJustChanged(live)));
  const conversation = conversationOf(call.sessionID);
  for (const [file, { content }] of own) Object.assign(leftByCalls.use(file), { content, conversation });
  await noteOwnChanges(before, own, directory);
  return changed;
}

/** Of a file that a call has changed, one more. What changed long before its end may be the user's. */
function statesLeft(
  known: KnownFile["own"],
  was: string | undefined,
  live: LiveFile,
  request: string,
): KnownFile["own"] {
  if (was === live.content || !hasJustChanged(live)) return known;
  const earlier = known?.states.at(-1) === was ? known : undefined;
  const states = [...(earlier?.states ?? (was ? [was] : [])), live.content];
  const madeFor = was ? earlier?.madeFor : request;
  const drafts = madeFor === request ? states.length - 1 : (earlier?.drafts ?? 0);
  return { states, leftAt: Date.now(), madeFor, drafts };
}

/** Whether others have changed a file since the model was last sent something. A background job of its own is none of them. */
export function isUnseen(sessionID: string, file: string, live: LiveFile): boolean {
  const known = memories.use(sessionID).files.get(file);
  return (
    Boolean(known?.content) && othersSteps(sessionID, file, live).length > 0 && !isOfJob(sessionID, file)
  );
}

/** What others have made of a file since the model knew it, and of what: all that was done between the calls. */
function othersSteps(
  sessionID: string,
  file: string,
  { content }: LiveFile,
): readonly { readonly was: string; readonly is: string }[] {
  const memory = memories.use(sessionID);
  const known = memory.files.get(file);
  const calls = memory.steps.get(file)?.slice(known?.steps ?? 0) ?? [];
  const ends = [...calls.map(({ from }) => from), content];
  return [known?.content, ...calls.map(({ to }) => to)].flatMap((was = "", index) => {
    const is = ends[index];
    return is && is !== was ? { was, is } : [];
  });
}

const isOfJob = (sessionID: string, file: string): boolean =>
  memories.use(sessionID).jobs.some((words) => words.includes(path.basename(file)));

/** The workbooks among these files that hold something else than a call has shown the model, by their digests. */
export async function unseenWorkbooks(
  sessionID: string,
  opened: LiveFiles,
): Promise<Record<string, UnseenWorkbook>> {
  const found: Record<string, UnseenWorkbook> = {};
  for (const [file, live] of opened) {
    const changes = isUsers(file) && (await changesUnseen(sessionID, file, live));
    if (!changes) continue;
    const digest = digestOf(await readFile(file));
    found[digest] = changes;
    if (JSON.stringify(found).length > MAX_TOLD_LETTERS) found[digest] = MAY_HAVE_MOVED;
  }
  return found;
}

/** What others have changed in a workbook, as far as no call that has ended has shown it. */
export const unseenIn = (sessionID: string, file: string): UnseenWorkbook | undefined =>
  memories.use(sessionID).files.get(file)?.unseen;

/** The model is told that a call has written over some of that, and may put it back. */
export function noteWritten(sessionID: string, file: string, written: UnseenWorkbook | null): void {
  const { files } = memories.use(sessionID);
  const known = files.get(file);
  if (known?.unseen) files.set(file, { ...known, unseen: leftOf(known.unseen, written) });
}

/** What others have changed in a file by hand, as far as no call that has ended has shown it. */
export async function linesUnseen(
  sessionID: string,
  file: string,
  live: LiveFile,
): Promise<readonly ChangedLine[]> {
  const known = memories.use(sessionID).files.get(file);
  if (!known || isOfJob(sessionID, file)) return [];
  return isUnseen(sessionID, file, live) ? linesUnreadIn(sessionID, file, live) : (known.unread ?? []);
}

/** After others have changed it. */
async function linesUnreadIn(
  sessionID: string,
  file: string,
  live: LiveFile,
): Promise<readonly ChangedLine[]> {
  const { unread = [], own } = memories.use(sessionID).files.get(file) ?? {};
  // To reject what calls have done is no work by hand.
  if (own?.states.includes(live.content)) return unread;
  const changes = othersSteps(sessionID, file, live).map(async ({ was, is }) => {
    const now = await linesOf(is);
    return now ? linesChanged(await linesOf(was), now) : [];
  });
  return [...unread, ...(await Promise.all(changes)).flat()];
}

/** Whether another conversation has left a file so. */
export function isOthersTask(sessionID: string, file: string, { content }: LiveFile): boolean {
  const left = leftByCalls.use(file);
  return left.content === content && left.conversation !== conversationOf(sessionID);
}

/**
 * What calls have made of a file, until others have changed it. None where the user has taken that back, or another conversation was
 * the last to write there: that was its task.
 */
export function statesOf(
  sessionID: string,
  file: string,
  { content }: LiveFile,
): readonly string[] | undefined {
  const { own } = memories.use(sessionID).files.get(file) ?? {};
  const isTask = leftByCalls.use(file).content === content;
  return own && !isTask && !hasUserTakenBack(file, own.leftAt) ? own.states.slice(own.drafts) : undefined;
}

async function changesUnseen(
  sessionID: string,
  file: string,
  live: LiveFile,
): Promise<UnseenWorkbook | undefined> {
  const { unseen, content = "" } = memories.use(sessionID).files.get(file) ?? {};
  if (!isUnseen(sessionID, file, live)) return unseen;
  return joined(unseen, await changesOfWorkbook(file, content, live.content));
}

/** What the model knew from there on is in its history no more. */
export function forgetFrom(sessionID: string, message: string): void {
  const memory = memories.use(sessionID);
  memory.files.takeBack(message);
  memory.searchedUntil = 0;
}

/** Tells of a changed file once, until it comes up again. Costs one look at each file. */
export async function tellChanges(
  sessionID: string,
  messages: Messages,
  directory: string,
  isForSummary: boolean,
): Promise<void> {
  const memory = memories.use(sessionID);
  const { files, heard, notes } = memory;
  await callsStop(sessionID);
  const gone = new Map<string, GoneFile>();
  for (const { info, parts } of messages) {
    files.newest = info.id;
    if (info.role === "user") memory.request = info.id;
    for (const part of parts) {
      if (part.type === "text" && info.role === "user" && !heard.has(part.id)) {
        heard.add(part.id);
        // The message may only name it, and says nothing then of what has changed there since.
        for (const file of attachedPlaces(part.text).map(placeOf))
          files.set(file, files.get(file) ?? { at: info.time.created });
      }
      if (part.type !== "tool" || part.state.status !== "completed" || heard.has(part.callID)) continue;
      const { input, time } = part.state;
      const output = textOf(part.state.output);
      const words = withResults(input, output);
      await takeUp({ ...part, sessionID }, directory, words, () => ({ at: time.end }));
      const empty = isFileWritingTool(part.tool)
        ? targetPaths(input, directory).filter((file) => !existsSync(file))
        : await takeUpGone(sessionID, directory, words, time.end);
      for (const file of empty) {
        const { texts = [] } = gone.get(file) ?? {};
        gone.set(file, { at: time.end, texts: [...texts, ...Object.values(input).map(textOf), output] });
      }
    }
  }
  if (!newestPartAt(Date.now(), messages)) return;
  await takeUpMoved(sessionID, directory, gone, messages);
  await takeUpShown(sessionID, directory, messages);
  await noteEarlierSteps(sessionID, messages);
  if (isForSummary) memories.use(sessionID).hasLostNotes = true;
  else await noteNews(sessionID, messages, directory);
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const note = notes.get(part.id);
    if (note) append(part, `\n\n${note}`);
  }
}

/** What the office programs have made before the engine was started anew, and is gone by now. */
async function takeUpGone(
  sessionID: string,
  directory: string,
  words: unknown,
  at: number,
): Promise<readonly string[]> {
  const { files } = memories.use(sessionID);
  const empty = await emptyPlacesIn(words, directory);
  for (const file of empty) {
    const content = await lastLeft(file, directory);
    // The call itself may have taken it away.
    if (content && (await lastChangeAround(file)) > at + MOMENT_MS) files.set(file, { content, at });
    else if (files.has(file)) files.delete(file);
  }
  return empty;
}

/** From before the engine was started anew. */
interface GoneFile {
  /** When a call last named it. */
  readonly at: number;
  /** What such calls were given and have answered. */
  readonly texts: readonly string[];
}

/** Texts of which nobody has noted what they held: one that stands elsewhere since then has nothing but lines that calls have shown. */
async function takeUpMoved(
  sessionID: string,
  directory: string,
  gone: ReadonlyMap<string, GoneFile>,
  messages: Messages,
): Promise<void> {
  const ranAt = commandsIn(messages);
  const { files } = memories.use(sessionID);
  const since = Math.min(...[...gone.values()].map(({ at }) => at));
  const found = new Map<string, Promise<LiveFiles>>();
  const taken = new Set<string>();
  for (const [file, { at, texts }] of [...gone].slice(-MOST_FILES)) {
    const kind = path.extname(file);
    // As "Workbench/a.txt" of "/home/li/Tovix Workbench/a.txt".
    const end = ` ${path.relative(directory, file)}`;
    if ([...files.keys()].some((known) => known.endsWith(end) && existsSync(known))) continue;
    if (!kind || files.has(file) || (await lastChangeAround(file)) <= at + MOMENT_MS) continue;
    const alike = found.get(kind) ?? filesLike(file, directory, since).then(liveFiles);
    found.set(kind, alike);
    for (const [one, { content, changedAt }] of await alike) {
      // Of a name with blanks, a part may look like another file. The whole name comes first.
      // What a command has put there, as out of an archive, nobody has moved.
      const isOther = files.has(one) || taken.has(one) || changedAt <= at || ranAt(changedAt);
      const lines = isOther ? [] : ((await linesOf(content)) ?? []);
      const isShown = (line: string) => texts.some((text) => text.includes(line.trim()));
      if (lines.length === 0 || !lines.every(isShown)) continue;
      files.set(file, { content, at });
      taken.add(one);
      break;
    }
  }
}

/**
 * What others have changed of the files that commands have read without naming them: a loop puts names together, and a script lists
 * a folder. What was printed tells, since most lines of a file outlast a change.
 */
async function takeUpShown(sessionID: string, directory: string, messages: Messages): Promise<void> {
  const [commands, ranAt] = [endedCommands(messages), commandsIn(messages)];
  const [first] = commands;
  if (!first) return;
  const memory = memories.use(sessionID);
  const { files } = memory;
  const since = Math.max(memory.searchedUntil, first.time.end);
  memory.searchedUntil = Date.now() - MOMENT_MS;
  const folders = distinct(commands.map(({ input }) => path.resolve(directory, textOf(input.workdir))));
  const isOthers = (time: number) => time > since && !ranAt(time);
  const changed = await Promise.all(folders.map((folder) => filesChanged(folder, isOthers)));
  const lastShowing = finderIn(commands.map((state) => textOf(fieldsOf(state).output)));
  for (const file of distinct(changed.flat())) {
    const known = files.get(file);
    // What is known of it tells more.
    if (known && !known.isTold) continue;
    const live = await liveFile(file);
    const lines = live && (await linesOf(live.content));
    const at = commands[lastShowing(lines ?? [])]?.time.end ?? 0;
    if (live && at > (known?.at ?? 0) && at < live.changedAt)
      files.set(file, { ...known, at, hasChangedInCall: false, isTold: false });
  }
}

async function noteNews(sessionID: string, messages: Messages, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  const { files, notes } = memory;
  const known = [...files].filter(([file]) => isUsers(file) && !isOfGit(file)).slice(-MOST_FILES);
  const looks = await Promise.all(known.map(([file, one]) => newsOf(sessionID, file, one, directory)));
  const fresh = looks.flat();
  const lost = memory.hasLostNotes ? known.flatMap(([file, one]) => newsToldOf(file, one)) : [];
  memory.hasLostNotes = false;
  const found = [...fresh, ...lost.filter(({ file }) => !fresh.some((one) => one.file === file))];
  const sessionId = liveConversation(sessionID);
  // Of what the user keeps private by now, the names alone may tell something to a conversation that has not read it.
  const isPrivate = found.length > 0 ? privateFilesIn(directory, { sessionId }) : () => false;
  const given = found.some(({ file }) => isPrivate(file)) ? filesGivenTo(sessionId) : [];
  const isGiven = (name: string) => given.some(({ file }) => file === name);
  const newPlaces = new Set(found.map(({ movedTo }) => movedTo));
  const news = found
    .filter(({ file }) => (!isPrivate(file) || isGiven(file)) && !newPlaces.has(file))
    .map((one) => (one.movedTo && isPrivate(one.movedTo) ? { ...one, movedTo: undefined } : one))
    // What another conversation has written there, the user may not want this one to read.
    .map((one) => (isPrivate(one.file) ? { ...one, moved: undefined, hasCopy: true } : one));
  const places = distinct(news.map(({ changedAt }) => newestPartAt(changedAt, messages)));
  for (const place of places) {
    const told = news.filter(({ changedAt }) => newestPartAt(changedAt, messages) === place);
    if (place) notes.set(place.id, describe(told, directory));
  }
}

const endedCommands = (messages: Messages) =>
  messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (isEnded(part) && part.tool === COMMAND_TOOL ? part.state : [])),
  );

/** Tells whether a command of the conversation ran at a time. */
function commandsIn(messages: Messages): (time: number) => boolean {
  const ran = endedCommands(messages);
  return (time) => ran.some(({ time: { start, end } }) => start <= time && time <= end);
}

/**
 * Where the engine was started anew, only the times tell: what has changed while a command of the conversation ran, that may have
 * done, however little it says of the file.
 */
async function noteEarlierSteps(sessionID: string, messages: Messages): Promise<void> {
  const { files, steps } = memories.use(sessionID);
  const ranAt = commandsIn(messages);
  for (const [file, known] of files) {
    const live = known.content || steps.has(file) ? null : await liveFile(file);
    if (!live || !ranAt(live.changedAt)) continue;
    steps.set(file, [{ from: undefined, to: live.content, at: live.changedAt }]);
    Object.assign(known, { at: live.changedAt });
  }
}

interface News {
  readonly file: string;
  readonly isGone?: boolean;
  /** Where the same stands now. */
  readonly movedTo?: string | undefined;
  readonly changedAt: number;
  readonly isFromCall: boolean;
  /** Another conversation has left it so. */
  readonly isTask?: boolean;
  /** What stands in another place of a workbook. */
  readonly moved?: string | undefined;
  /** It is private, and the model has read a copy. */
  readonly hasCopy?: boolean;
}

/** Empty, or what the model has to be told of a file. */
async function newsOf(sessionID: string, file: string, known: KnownFile, directory: string): Promise<News[]> {
  const { files, steps: calls } = memories.use(sessionID);
  const live = await liveFile(file);
  if (!live) return newsOfGone(files, file, known, directory);
  // A clock's milliseconds are rounded down, and a file's time is not.
  const isFromCall = known.hasChangedInCall === true && Math.floor(live.changedAt) <= known.at;
  const changedAt = known.content ? Date.now() : live.changedAt;
  const isOther = known.content ? known.content !== live.content : live.changedAt > known.at + MOMENT_MS;
  // Beside the look at a log it is no news that the log has grown.
  const isOwn = isOther && isFromCall && (await isAsMade(file, live.content, directory));
  const isNews = isOther && !isOwn && !(known.isNew && hasJustChanged(live));
  known.isNew = false;
  // What a call may have done itself says nothing of the user's next change.
  const isOthers = isNews && !isFromCall;
  const changes = isOthers ? await changesOfWorkbook(file, known.content ?? "", live.content) : null;
  const hasMovedAgain = changes?.moved && !known.unseen?.moved.includes(changes.moved);
  const isOwnState = known.own?.states.includes(live.content) === true;
  const setBack = isOwnState ? "" : await describeSetBack(statesOf(sessionID, file, live), live.content);
  if (!isOwnState) known.own = undefined;
  if (known.isTold && !hasMovedAgain && !setBack) return [];
  const { unread = [] } = known;
  const steps = calls.get(file)?.length ?? 0;
  const now = {
    content: live.content,
    steps,
    unseen: joined(known.unseen, changes),
    unread: isOthers ? await linesUnreadIn(sessionID, file, live) : unread,
    isTold: isOthers,
  };
  if (isNews || isOwn || setBack) files.set(file, { ...known, ...now });
  else if (!isOther) Object.assign(known, { content: live.content, steps });
  if (!isNews && !setBack) return [];
  const moved = [changes?.moved, setBack].filter(Boolean).join(", and ");
  const isTask = isOthersTask(sessionID, file, live);
  return [{ file, changedAt, isFromCall, isTask, moved }];
}

/** Of a file that has not come up since the model was told of its change. */
function newsToldOf(file: string, { isTold, unseen, movedTo }: KnownFile): News[] {
  if (!isTold) return [];
  const isGone = !existsSync(file);
  return [{ file, isGone, movedTo, changedAt: Date.now(), isFromCall: false, moved: unseen?.moved }];
}

async function newsOfGone(
  files: Map<string, KnownFile>,
  file: string,
  known: KnownFile,
  directory: string,
): Promise<News[]> {
  // Of others from before the engine was started anew nobody knows when they went.
  if (!known.content || known.isTold || existsSync(file)) return [];
  const alike = await liveFiles(await filesLike(file, directory, known.at));
  const [movedTo] = [...alike].find(([, { content }]) => content === known.content) ?? [];
  files.set(file, { ...known, isTold: true, movedTo });
  const { hasChangedInCall: isFromCall = false } = known;
  return [{ file, isGone: true, movedTo, changedAt: Date.now(), isFromCall }];
}

/**
 * Beside it the model was told of what had changed by then, or is told now. An engine that was started anew puts the note
 * where it stood, since there it is no news.
 */
export function newestPartAt(time: number, messages: Messages): Part | undefined {
  const next = messages.findIndex(({ info }) => info.role === "assistant" && info.time.created > time);
  const latest = messages.at(next < 0 ? -1 : next - 1);
  return latest?.parts.findLast((part) => part.type === "text" || isEnded(part));
}

const hasJustGone = async (file: string) => hasJustChanged({ changedAt: await lastChangeAround(file) });

/** Of a file that is gone its folder tells. */
async function lastChangeAround(file: string): Promise<number> {
  const folder = path.dirname(file);
  const found = await stat(folder).catch(() => null);
  return found ? found.ctimeMs : lastChangeAround(folder);
}

/** Notes the files that a call has opened. Answers them. */
async function takeUp(
  call: CallIdentity,
  directory: string,
  given: unknown,
  knownAs: (live: LiveFile, file: string) => KnownFile,
): Promise<LiveFiles> {
  // How a job is confined names much that it never opens.
  const args = withoutTokens(given);
  const { files, heard, jobs, writings } = memories.use(call.sessionID);
  heard.add(call.callID);
  const opened = await filesOpenedBy(call, directory, args);
  if (jobToolOf(call.tool) === "job_start")
    jobs.push(JSON.stringify([args, ...[...opened.keys()].map((script) => writings.get(script))]));
  for (const [file, live] of opened) {
    if (isFileWritingTool(call.tool)) writings.set(file, [...(writings.get(file) ?? []), args]);
    files.set(file, knownAs(live, file));
  }
  return opened;
}

async function filesOpenedBy(
  { sessionID, tool }: CallIdentity,
  directory: string,
  args: unknown,
): Promise<LiveFiles> {
  const { writings } = memories.use(sessionID);
  const isWriting = isFileWritingTool(tool);
  const named = isWriting ? targetPaths(args, directory) : await filesNamedIn(args, directory);
  const scripts = isWriting
    ? []
    : [...named.flatMap((file) => writings.get(file) ?? []), ...(await scratchTexts(named))];
  const opened = distinct([...named, ...(await filesNamedIn(scripts, directory))]);
  return await liveFiles(distinct([...opened, ...(await privateFilesReadIn(sessionID, opened))]));
}

/** The private files of which these are copies, as long as both hold the same. */
async function privateFilesReadIn(sessionID: string, files: readonly string[]): Promise<string[]> {
  const copies = files.filter((file) => !isUsers(file));
  if (copies.length === 0) return [];
  const given = filesGivenTo(liveConversation(sessionID)).filter(({ copy }) =>
    // Beside a document lies its text.
    copies.some((file) => file === copy || file === `${copy}.txt`),
  );
  const isSame = async ({ file, copy }: (typeof given)[number]) => {
    const live = await liveFile(file);
    return live !== null && live.content === (await liveFile(copy))?.content;
  };
  return (await Promise.all(given.map(async (one) => ((await isSame(one)) ? one.file : [])))).flat();
}

/** Commands write scripts too. Nobody else changes these, so they name what the next run of them opens. */
async function scratchTexts(files: readonly string[]): Promise<string[]> {
  const scratch = files.filter((file) => file.split(path.sep).includes(WORK_FOLDER));
  const texts = await Promise.all(
    [...(await liveFiles(scratch)).values()].map(({ content }) => linesOf(content)),
  );
  return texts.map((lines) => (lines ?? []).join("\n"));
}

/** Those that are there. */
async function liveFiles(files: readonly string[]): Promise<LiveFiles> {
  const found = await Promise.all(files.map(async (file) => [file, await liveFile(file)] as const));
  return new Map(found.flatMap(([file, live]) => (live ? [[file, live]] : [])));
}

/**
 * The application renews the files in its own folder, SQLite an index of what was just written with each use of a database, and nobody
 * else changes the assistant's scratch files.
 */
export const isUsers = (file: string): boolean =>
  !file.split(path.sep).includes(WORK_FOLDER) &&
  !file.endsWith("-shm") &&
  !(process.env.TOVIX_USER_DATA_DIR && file.startsWith(process.env.TOVIX_USER_DATA_DIR + path.sep));

/** Git renews its own files with every command. */
const isOfGit = (file: string): boolean => file.split(path.sep).includes(".git");

function describe(news: readonly News[], directory: string): string {
  const nameAt = (file: string) => {
    const relative = path.relative(directory, file);
    return JSON.stringify(relative.startsWith("..") ? file : relative);
  };
  const nameOf = ({ file, isGone, movedTo }: News) =>
    isGone && movedTo ? `${nameAt(file)} to ${nameAt(movedTo)}` : nameAt(file);
  const namesOf = (files: readonly News[]) => firstNames(files.map(nameOf));
  const whatBecame = (some: readonly News[]) => {
    const changed = some.filter(({ isGone }) => !isGone);
    const moved = some.filter(({ isGone, movedTo }) => isGone && movedTo);
    const gone = some.filter(({ isGone, movedTo }) => isGone && !movedTo);
    const told = [
      changed.length && `changed ${namesOf(changed)}`,
      moved.length && `moved ${namesOf(moved)}`,
      gone.length && `taken away ${namesOf(gone)}`,
    ];
    return told.filter(Boolean).join(" and ");
  };
  const copied = news.some(({ hasCopy }) => hasCopy)
    ? " Your copy of a private one may be older: call `read` with its own path."
    : "";
  const fromCall = whatBecame(news.filter(({ isFromCall }) => isFromCall));
  const byOthers = whatBecame(news.filter(({ isFromCall, isTask }) => !isFromCall && !isTask));
  const byTasks = whatBecame(news.filter(({ isFromCall, isTask }) => !isFromCall && isTask));
  const others = [
    byOthers && `the user or something that ran has ${byOthers}`,
    byTasks && `another conversation has ${byTasks}`,
  ]
    .filter(Boolean)
    .join(", and ");
  const moved = news
    .flatMap((one) => (one.moved ? ` In ${nameOf(one)}, ${one.moved}.` : []))
    .slice(0, MOST_MOVED);
  const notes = [
    fromCall &&
      `[Tovix: while this ran, it or the user has ${fromCall}. Where that was not its own work, go by ` +
        "what stands there now.]",
    others &&
      `[Tovix: since you last looked, ${others}. What you took from ` +
        `there before may no longer hold: go by what stands there now.${copied}${moved.join("")}]`,
  ];
  return notes.filter(Boolean).join("\n");
}

const isEnded = (part: Part): part is ToolPart & { readonly state: ToolStateCompleted | ToolStateError } =>
  part.type === "tool" && (part.state.status === "completed" || part.state.status === "error");

export function append(part: Part, note: string): void {
  if (part.type === "text") part.text += note;
  else if (part.type === "tool" && part.state.status === "completed") part.state.output += note;
  else if (part.type === "tool" && part.state.status === "error") part.state.error += note;
}
