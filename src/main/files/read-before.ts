import { setImmediate as nextRound } from "node:timers/promises";
import { errorMessage, getLogger, realPathOf, sha256Hex } from "../base/index.ts";
import {
  type ConversationsWork,
  findRunning,
  noteReadBefore,
  type ReadBefore,
  readBeforeBy,
} from "./conversations-work.ts";
import {
  cellsOfRows,
  columnsToldIn,
  type Marks,
  marksIn,
  saysSameAs,
  signsOf,
  tellsFigures,
  wordsIn,
} from "./phrases.ts";
import { closedPlaces, filesIn, placeAbove } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { type ReadFile, readAll } from "./told-elsewhere.ts";

/** By the digests of a private file's text and of an answer: a long conversation has thousands, which stay as they are. */
const known = new Map<string, boolean>();
const MOST_KNOWN = 50_000;

/** What the user has called private, with when they did. */
export const findCalledPrivate = (workspace: string): ReadonlyMap<string, number> =>
  closedPlaces(linesIn(findPrivatePlaces(workspace).workspaces).filter(({ isOwn }) => !isOwn));

export const isCalledPrivate = (workspace: string, file: string): boolean =>
  placeAbove(findCalledPrivate(workspace), realPathOf(file)) !== "";

/** By what its tools had answered until then, in whatever form. From then on it counts among what the conversation knows. */
export async function findReadBefore(
  workspace: string,
  { sessionId, answersBefore }: Pick<ConversationsWork, "sessionId" | "answersBefore">,
): Promise<ReadBefore> {
  try {
    const secrets: Secret[] = [];
    const all = new Set<string>();
    for (const [place, since] of findCalledPrivate(workspace)) {
      const answers = new Set(answersBefore(since));
      if (answers.size === 0) continue;
      for (const answer of answers) all.add(answer);
      const found = await readAll(await filesIn([place], { skipped: SKIPPED_NAMES }));
      secrets.push(...found.map((file) => secretOf(file, answers, () => answersBefore(since, file.place))));
    }
    const told = new Set<Secret>();
    const opened = new Set<string>();
    const answers: string[] = [];
    // The marks of an answer take longest, so it's held against all files at once.
    for (const answer of all) {
      const found = await findTold(answer, secrets);
      for (const secret of found) {
        told.add(secret);
        if (secret.answersToNaming().includes(answer)) opened.add(secret.place);
      }
      if (found.length > 0) answers.push(answer);
    }
    const files = secrets.filter((secret) => told.has(secret)).map(({ place }) => place);
    noteReadBefore(sessionId, { files, opened: [...opened], answers });
  } catch (error) {
    getLogger("files").warn("what %s had read was not looked for: %s", sessionId, errorMessage(error));
  }
  return readBeforeBy(sessionId);
}

/** For which private places each conversation's answers were looked through last, and when. */
const looks = new Map<string, { readonly places: string; readonly begunAt: number }>();
/** What was read of a file just before it became private may take so long to arrive. */
const ARRIVES_WITHIN_MS = 60_000;

/** The same of the turns that run. There may be thousands of answers, so it takes something new on a list to look through them. */
export async function findReadByRunning(workspace: string): Promise<void> {
  const called = findCalledPrivate(workspace);
  if (called.size === 0) return;
  const places = JSON.stringify([...called]);
  const settledAt = Math.max(...called.values()) + ARRIVES_WITHIN_MS;
  for (const work of findRunning()) {
    const last = looks.get(work.sessionId);
    if (last?.places === places && last.begunAt > settledAt) continue;
    const begunAt = Date.now();
    await findReadBefore(workspace, work);
    looks.set(work.sessionId, { places, begunAt });
  }
}

interface Secret extends ReadFile {
  readonly digest: string;
  /** What tools had answered before it became private. */
  readonly answers: ReadonlySet<string>;
  /** Those to calls that name it. */
  readonly answersToNaming: () => readonly string[];
  readonly said: () => { readonly marks: Marks; readonly cells: ReturnType<typeof cellsOfRows> };
}

function secretOf(file: ReadFile, answers: ReadonlySet<string>, findNaming: () => readonly string[]): Secret {
  const { text } = file;
  let said: ReturnType<Secret["said"]> | undefined;
  let naming: readonly string[] | undefined;
  return {
    ...{ ...file, answers, digest: sha256Hex(text) },
    answersToNaming: () => (naming ??= findNaming()),
    said: () => (said ??= { marks: marksIn(text), cells: cellsOfRows(text) }),
  };
}

async function findTold(answer: string, secrets: readonly Secret[]): Promise<Secret[]> {
  const digest = sha256Hex(answer);
  let read: { readonly marks: Marks; readonly words: readonly string[] } | undefined;
  const told: Secret[] = [];
  for (const secret of secrets) {
    if (!secret.answers.has(answer)) continue;
    const key = secret.digest + digest;
    let isTold = known.get(key);
    if (isTold === undefined) {
      if (!read) {
        await nextRound();
        read = { marks: marksIn(answer), words: wordsIn(answer) };
      }
      const { marks: own, cells } = secret.said();
      isTold = tells(answer, read.marks, own, secret.text) || columnsToldIn(read.words, cells).length > 0;
      if (known.size >= MOST_KNOWN) known.clear();
      known.set(key, isTold);
    }
    if (isTold) told.push(secret);
  }
  return told;
}

function tells(answer: string, marks: Marks, secret: Marks, text: string): boolean {
  if (saysSameAs(secret, marks, new Set())) return true;
  if (!tellsFigures(marks.figures, secret)) return false;
  if (secret.figures.size > 1) return true;
  // Another file may have a single one by chance, such as an area code, but not what stands around it.
  const isAround = (line: string) => marksIn(line).figures.size > 0;
  return text.split(/[\n\f]/).some((line) => isAround(line) && signsOf(answer).includes(signsOf(line)));
}
