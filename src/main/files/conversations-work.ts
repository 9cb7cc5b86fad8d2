/*
 * What the assistant makes of private files with the user's leave, such as a list of payments, says the same as they do. Its model knows
 * that already, so in that conversation the list stays open, and from all others it is held until it has been judged (`given-work.ts`).
 */
import { randomUUID } from "node:crypto";
import { copyFile, lstat, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, statOrNull, WORK_FOLDER } from "../base/index.ts";
import {
  filesGivenTo,
  noteCopies,
  noteCopy,
  noteLeave,
  type ReadingLeave,
  readingLeaves,
  writtenCopies,
} from "../config/index.ts";
import { keptEntries } from "./kept-entries.ts";
import { findOpenFiles } from "./live-path.ts";
import { noteMoves } from "./moved-by-turns.ts";
import { untilLate } from "./page-texts.ts";
import { type Marks, marksIn, numbersIn, type SaidMarks, saysSameAs, tellsFigures } from "./phrases.ts";
import { forgetContents, isOnlyThere, type NamedPlace, Reader, readContents } from "./private-contents.ts";
import { linesIn, noteFresh, takeOffList } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { notePut } from "./put-by-turns.ts";
import { marksOfFile } from "./secret-marks.ts";
import { isClosing, type Suspicion } from "./suspicion.ts";
import { findJobs } from "./written-by-jobs.ts";

/** In the work folder, where each conversation sees the names of all others. */
export const GIVEN_FOLDER = "given";

type KnownMarks = SaidMarks & Pick<Marks, "figures">;

export interface ChangedFile {
  readonly place: string;
  readonly isNew: boolean;
  /** Where it stood before, for one that was moved. */
  readonly movedFrom?: string | undefined;
  /** What it held before the turn. Null where nobody knows. */
  readBefore?(): Promise<Uint8Array | null>;
}

export interface ConversationsWork {
  readonly sessionId: string;
  /** The user's files that it has changed, by their real paths. */
  readonly files: readonly ChangedFile[];
  /** Those that it has deleted. */
  readonly deleted?: readonly string[];
  /** Whether its turn has written a file, by the real path of that. */
  hasWritten(file: string): boolean;
  /** Whether there was no such file before the conversation, in whichever turn. */
  hasMade(file: string): boolean;
  /** What was said in the turn, by the user and in the calls of its model. */
  readonly words: readonly string[];
  /** What the tools had answered in this conversation until then, be it only to calls that name a file. */
  answersBefore(time: number, file?: string): readonly string[];
}

let workAtHand: () => readonly ConversationsWork[] = () => [];
/** Of the turns that run. Each look asks for it: a list is read, sorted and added to in the turn that has made it. */
export function askForWork(work: () => readonly ConversationsWork[]): void {
  workAtHand = work;
}

export const findRunning = (): readonly ConversationsWork[] => workAtHand();

/** What a conversation had read before the user called it private. The files may say more by now, so it's known by the answers. */
export interface ReadBefore {
  readonly files: readonly string[];
  /** Those of them that it has surely read: a call has named them, and got something of them. Open files may say some of the same. */
  readonly opened: readonly string[];
  readonly answers: readonly string[];
}
export const NOTHING_READ: ReadBefore = { files: [], opened: [], answers: [] };

/** By conversation, as somebody has found it last. */
const readBefore = new Map<string, ReadBefore>();
export const noteReadBefore = (sessionId: string, read: ReadBefore): void =>
  void readBefore.set(sessionId, read);
export const readBeforeBy = (sessionId: string): ReadBefore => readBefore.get(sessionId) ?? NOTHING_READ;

/** Whether it may tell of private files: the user has let it read some, or it had read them before. */
export const knowsPrivate = (sessionId: string): boolean =>
  filesGivenTo(sessionId).length + readBeforeBy(sessionId).files.length > 0;

export const findWorkOf = (sessionId: string): ConversationsWork | undefined =>
  workAtHand().find((work) => work.sessionId === sessionId);

/** Of turns that have ended, until their models have said what tells of something private. That may take until there is a network. */
export const unjudged = new Map<ConversationsWork, Promise<void>>();

const keptWaiting = keptEntries<string>("unjudged-files.json", 10_000);

/** Kept over restarts: the application may end before the verdict. */
class WaitingFiles {
  #files: Set<string> | undefined;

  all(): ReadonlySet<string> {
    return this.#read();
  }

  has(file: string): boolean {
    return this.#read().has(file);
  }

  add(files: readonly string[]): void {
    for (const file of files) this.#read().add(file);
    keptWaiting.write([...this.#read()]);
  }

  /** False for one that was not among them. */
  delete(file: string): boolean {
    const wasThere = this.#read().delete(file);
    if (wasThere) keptWaiting.write([...this.#read()]);
    return wasThere;
  }

  #read(): Set<string> {
    if (!this.#files) {
      // The application may have died before it had closed one, or once that was open again.
      const closed = new Set(writtenCopies().flatMap(({ copy, isListed }) => (isListed ? [] : copy)));
      this.#files = new Set(keptWaiting.read().filter((file) => closed.has(file)));
    }
    return this.#files;
  }
}

/**
 * What is closed to others only because its writer knows something private. For all else it counts as open: a mail may carry it, and it is
 * still compared with what is private.
 */
export const waiting = new WaitingFiles();

/** What its conversation has written while it was on a list: nobody else could read what stood there before. */
export const wasListed = new Set<string>();

/** Tells what a conversation has written that may know something private: it is open only until that is judged. */
export function whetherUnjudged(): (file: string) => boolean {
  const all = [...workAtHand(), ...unjudged.keys()];
  return (file) => all.some((work) => work.hasWritten(file));
}

/** The conversations that need their files where they are, for themselves or for a job. */
export const findAtWork = (): readonly string[] =>
  [...workAtHand(), ...findJobs()].map(({ sessionId }) => sessionId);

/**
 * Answers the others of those that are about to be closed, or asked about. What a turn has only fetched, as with a mail, is as new to the
 * model as to anybody. The turns that run count, and the one that has just `ended`.
 */
export async function leaveToConversations<File extends NamedPlace & Suspicion>(
  folders: readonly string[],
  similar: readonly File[],
  ended: readonly ConversationsWork[] = [],
): Promise<readonly File[]> {
  let others = similar;
  for (const work of [...workAtHand(), ...ended]) others = await leaveToConversation(folders, others, work);
  return others;
}

async function leaveToConversation<File extends NamedPlace & Suspicion>(
  folders: readonly string[],
  similar: readonly File[],
  { sessionId, hasWritten, words }: ConversationsWork,
): Promise<readonly File[]> {
  const placeOf = ({ folder, name }: NamedPlace) => path.join(folder, name);
  // A look during the turn has closed some already. What was judged stays as it is.
  const judged = new Set(writtenCopies().flatMap(({ copy, isListed }) => (isListed ? copy : [])));
  const listed = linesIn(folders).flatMap((line) =>
    line.isOwn && line.original && !judged.has(placeOf(line)) ? { ...line, original: line.original } : [],
  );
  const isByContent = (file: Suspicion) => isClosing(file) || file.sign === "shared";
  // No list of changes names yet what a command makes that still runs.
  const held = writtenCopies().flatMap(({ copy, sessionId: writer }) => (writer === sessionId ? copy : []));
  const isOwn = (place: string) => hasWritten(place) || (waiting.has(place) && held.includes(place));
  const own = [...similar.filter(isByContent), ...listed].filter((file) => isOwn(placeOf(file)));
  if (own.length === 0) return similar;
  const given = [marksIn(words.join("\n")), ...(await marksGivenTo(sessionId, folders[0] ?? ""))];
  const left = new Set<string>();
  for (const file of own) {
    const place = placeOf(file);
    const marks = await marksIfThere(place);
    if (!marks) continue;
    // Of all that was said in a turn the file may have little, and yet nothing else.
    const isOf = (one: KnownMarks) =>
      saysSameAs(one, marks, new Set()) ||
      saysSameAs(marks, one, new Set()) ||
      tellsFigures(one.figures, marks);
    if (!given.some(isOf)) continue;
    if (listed.some((line) => line === file)) wasListed.add(place);
    forgetContents(place);
    takeOffList({ ...file, isOwn: true });
    waiting.delete(place);
    // The second line goes with its conversation.
    noteCopies([place], [file.original], ["", sessionId]);
    noteFresh(place);
    left.add(place);
  }
  return similar.filter((file) => !left.has(placeOf(file)));
}

interface GivenCopy {
  readonly copy: string;
  readonly copyText?: string;
}

type ReadDocument = (copy: string) => Promise<string>;

const withoutText: ReadDocument = async () => "";

/**
 * Gives a conversation a private file that the user lets it read, as if they had attached that. From then on it may read what they write
 * there too. Answers where the copy is, and the text of it if `readDocument` finds one.
 */
export const copyForConversation = (
  workspace: string,
  file: string,
  sessionId = "",
  readDocument = withoutText,
): Promise<GivenCopy> => giveCopy(workspace, file, sessionId, { readDocument, isLasting: true });

async function giveCopy(
  workspace: string,
  file: string,
  sessionId: string,
  { readDocument = withoutText, isLasting = false } = {},
): Promise<GivenCopy> {
  const folder = path.join(workspace, WORK_FOLDER, GIVEN_FOLDER);
  const keep = async (place: string) => {
    // Before it holds anything: other conversations are at work.
    await writeFile(place, "");
    noteCopy(place, [file], sessionId);
  };
  const leave = findLeave(file, sessionId);
  // The model goes on with the copy that it knows, unless it has written there itself.
  const isAsGiven = leave !== undefined && (await contentAt(leave.copy)) === leave.digest;
  const known = isAsGiven ? leave.copy : await findKnownCopy(workspace, file, sessionId);
  const isGiven = isPathIn(realPathOf(folder), known);
  const name = isGiven
    ? path.relative(realPathOf(folder), known)
    : // Its name may tell as much as it does. Programs go by the ending.
      `${randomUUID().slice(0, 8)}${path.extname(file)}`;
  const copy = path.join(folder, name);
  if (!isGiven) {
    await mkdir(folder, { recursive: true });
    await keep(copy);
  }
  if ((await contentAt(copy)) !== (await contentAt(file))) {
    await copyFile(file, copy);
    // What the next reader would find there is the text of before.
    await rm(`${copy}.txt`, { force: true });
  }
  if (sessionId && (isLasting || leave))
    noteLeave({
      file: realPathOf(file),
      sessionId,
      copy: realPathOf(copy),
      digest: await contentAt(copy),
    });
  const text = await readDocument(copy);
  if (!text) return { copy };
  const copyText = `${copy}.txt`;
  await keep(copyText);
  await writeFile(copyText, text);
  return { copy, copyText };
}

/** The same without a question. Null for what the conversation neither knows nor may read as the user changes it. */
export const copyIfKnown = async (
  workspace: string,
  file: string,
  sessionId: string,
  readDocument: ReadDocument,
): Promise<GivenCopy | null> =>
  (await isKnownTo(workspace, file, sessionId))
    ? giveCopy(workspace, file, sessionId, { readDocument })
    : null;

/** Whether the conversation gets a private file without a question. */
export const isKnownTo = async (workspace: string, file: string, sessionId: string): Promise<boolean> =>
  (await mayStillRead(file, sessionId)) || (await findKnownCopy(workspace, file, sessionId)) !== "";

/** As a turn begins, whose model may go on with the copies that it knows. */
export async function renewCopies(workspace: string, sessionId: string): Promise<void> {
  try {
    for (const { file, digest } of readingLeaves().filter((leave) => leave.sessionId === sessionId))
      if ((await contentAt(file)) !== digest && (await mayStillRead(file, sessionId)))
        await giveCopy(workspace, file, sessionId);
  } catch (error) {
    getLogger("files").warn("copies of private files are not renewed: %s", errorMessage(error));
  }
}

const findLeave = (file: string, sessionId: string): ReadingLeave | undefined =>
  readingLeaves().find((leave) => leave.sessionId === sessionId && leave.file === realPathOf(file));

/**
 * Whether the user lets the conversation read the file, whatever they have written there since. What another conversation may have put into
 * it they have to allow anew, and so another private file that has got its name.
 */
async function mayStillRead(file: string, sessionId: string): Promise<boolean> {
  const place = findLeave(file, sessionId)?.file;
  if (!place) return false;
  return !isWrittenByOthers(place, sessionId) && (await isOnlyThere(place));
}

/** Whether another conversation that knows something private has written the file. */
export const isWrittenByOthers = (file: string, sessionId: string): boolean =>
  writtenCopies().some((made) => made.copy === realPathOf(file) && made.sessionId !== sessionId);

/** What the conversation may read, and holds the same as the file. Empty if there is none. */
async function findKnownCopy(workspace: string, file: string, sessionId: string): Promise<string> {
  const content = sessionId && (await contentAt(file));
  if (!content) return "";
  const size = statOrNull(file)?.size;
  for (const copy of findPrivatePlaces(workspace, sessionId).ownCopies)
    if (statOrNull(copy)?.size === size && (await contentAt(copy)) === content) return copy;
  return "";
}

/** Empty for what is no file, or can't be read. */
async function contentAt(place: string): Promise<string> {
  const stats = await lstat(place).catch(() => null);
  return stats?.isFile() ? new Reader().digestOf(place, stats) : "";
}

/**
 * To be called before a command moves these files. What a conversation could read before, and has put into a private folder or in the place of
 * a file that the user lets it read, it may read there too: the answer sees to that afterwards. For all others the leave to read that file ends.
 */
export async function beforeMove(
  workspace: string,
  files: readonly string[],
  sessionId = "",
): Promise<() => Promise<void>> {
  const { places } = findPrivatePlaces(workspace, sessionId);
  const open = files.filter((file) => !places.some((place) => isPathIn(place, realPathOf(file))));
  const openToAll = open.filter(findOpenFiles(workspace));
  const contents = sessionId ? await Promise.all(open.map(contentAt)) : [];
  const leaves = readingLeaves();
  const before = await Promise.all(leaves.map(({ file }) => contentAt(file)));
  const afterMoves = await noteMoves(workspace, sessionId);
  return async () => {
    await afterMoves();
    const closed = files.filter((file) => !open.includes(file));
    const put: Parameters<typeof notePut>[1][number][] = [];
    for (const file of contents.some(Boolean) ? distinct([...filesGivenTo(sessionId), ...closed]) : []) {
      const content = await contentAt(file);
      if (!content || !contents.includes(content)) continue;
      await giveCopy(workspace, file, sessionId);
      const from = open[contents.indexOf(content)] ?? "";
      if (closed.includes(file)) put.push({ place: file, from: openToAll.includes(from) ? from : "" });
    }
    notePut(sessionId, put);
    for (const [index, { file, sessionId: reader }] of leaves.entries()) {
      const content = await contentAt(file);
      const isKnown = reader === sessionId && contents.includes(content);
      if (content && content !== before[index] && !isKnown) noteLeave({ file, sessionId: reader });
    }
  };
}

/** Of each file that the user has attached to the conversation, or opened to all. */
async function marksGivenTo(sessionId: string, workspace: string): Promise<readonly KnownMarks[]> {
  const { ownCopies } = findPrivatePlaces(workspace, sessionId);
  const late = untilLate();
  const attached = await Promise.all(ownCopies.map((copy) => marksIfThere(copy, late)));
  const opened = Object.values(readContents().opened).map(({ marks }) => numbersIn(marks));
  return [
    ...attached.filter((marks) => marks !== null),
    ...opened.map((all) => ({ rows: all, telling: all, sentences: all, figures: new Set<number>() })),
  ];
}

export async function marksIfThere(place: string, late = untilLate()): Promise<Marks | null> {
  const stats = await lstat(place).catch(() => null);
  return stats?.isFile() ? marksOfFile({ place, stats }, late) : null;
}
