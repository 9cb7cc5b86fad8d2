import { setImmediate as nextRound } from "node:timers/promises";
import { decodeText, errorMessage, getLogger, looksLikeText } from "../base/index.ts";
import { hasConflictOf, withoutConflicts, wouldLose } from "./earlier-lines.ts";
import { type FileContent, isSameContent } from "./file-content.ts";
import { compareContents, countChangedLines } from "./line-diff.ts";
import { mergeTexts, replacementsIn } from "./merge.ts";
import type { TouchedFile, WorkspaceVersionService } from "./versions/index.ts";

interface ChangedFile {
  /** As the turn has found it. */
  readonly stood: FileContent | undefined;
  readonly after: FileContent | undefined;
}

/** What others had made of a file, be it in part. Without a content where nobody can tell whose the file's is. */
interface OthersWork {
  readonly content: Buffer | undefined;
  readonly revision?: string | undefined;
}

/**
 * Each line belongs to whoever had it first: what others had made of a file before the turn, and git or somebody else has
 * brought into it since, is theirs, and whatever was done on top of that goes back to it. Undefined where the file has none of
 * it.
 */
export async function othersWorkIn(
  versions: Pick<WorkspaceVersionService, "readFiles">,
  folder: string,
  file: TouchedFile,
  { stood, after }: ChangedFile,
): Promise<OthersWork | undefined> {
  const work = await findWork(versions, folder, file, { stood, after });
  return after ? withStashed(file, work, { stood, after }) : work;
}

/**
 * With what a stash held that is gone from the list: nothing but the file may have that. Without a content where only some of it
 * stands there, since nobody can tell then whose the rest is.
 */
async function withStashed(
  { path, readTakenOut }: TouchedFile,
  work: OthersWork | undefined,
  { stood, after }: { readonly stood: FileContent | undefined; readonly after: Buffer },
): Promise<OthersWork | undefined> {
  const begun = work ? work.content : stood;
  const stashed = (begun && (await readTakenOut?.().catch(notRead(path)))) || [];
  let content = begun;
  for (const { before, after: held } of stashed) {
    if (!content) break;
    await nextRound();
    const merged = mergeTexts(before, content, held);
    const gain = countChangedWords(content, after) - countChangedWords(merged ?? held, after);
    if (!(gain > 0)) continue;
    content = merged && gain >= countChangedWords(content, merged) ? merged : undefined;
  }
  return content === begun ? work : { content: content ?? undefined };
}

async function findWork(
  versions: Pick<WorkspaceVersionService, "readFiles">,
  folder: string,
  file: TouchedFile,
  { stood: found, after }: ChangedFile,
): Promise<OthersWork | undefined> {
  const { path, usersIn, inGit, readMade, movedTo } = file;
  if (movedTo || !after || found === undefined) return undefined;
  if (inGit === "brought") return { content: after };
  // It has lines of both sides, and one of them may be the assistant's.
  if (inGit === "conflict") return { content: undefined };
  const stood = found && withoutConflicts(found, after);
  if (found && !stood) return { content: undefined };
  if (inGit && stood) return stood === found ? undefined : { content: stood };
  const saved = stood && (await findSaved(file, stood, after));
  if (saved) return { content: saved };
  const files = usersIn && (await versions.readFiles(folder, usersIn, [path]).catch(notRead(path)));
  const users = files ? files.get(path)?.content : undefined;
  const brought = (await readMade?.().catch(notRead(path))) ?? [];
  const isCloser = (one: FileContent, other: FileContent) => distance(one, after) < distance(other, after);
  const hasMoreWords = (one: Buffer, other: FileContent) =>
    other !== null && countChangedWords(one, after) < countChangedWords(other, after);
  const withBrought = (begun: FileContent): FileContent =>
    brought.reduce<FileContent>((content, { before, after: made, isPulled }) => {
      const merged = before ? content && mergeTexts(before, content, made) : (content ?? made);
      // Where the assistant has written to most lines since, only their words tell.
      const isIn = merged && (isCloser(merged, content) || (isPulled && hasMoreWords(merged, content)));
      if (!isIn) return content;
      // Blank lines and brackets are in every text: of what may not have come in at all, most has to be there.
      const gain = distance(content, after) - distance(merged, after);
      return isPulled || 2 * gain >= distance(content, merged) ? merged : content;
    }, begun);
  const [fromFound, fromUsers] = [withBrought(stood), users ? withBrought(users) : null];
  const content = fromUsers && isCloser(fromUsers, fromFound) ? fromUsers : fromFound;
  if (!content) return undefined;
  const sides = [content, ...brought.map((one) => one.after)];
  // Without its marks nobody could tell the sides apart.
  if (hasConflictOf(after, sides) && !hasConflictOf(content, sides)) return { content: undefined };
  const isMixed = brought.some(
    ({ before, after: made, isPulled }) =>
      isPulled && stood && before && isCloser(made, before) && !mergeTexts(before, stood, made),
  );
  // Both have written to the same lines, and somebody has put something else together.
  if (isMixed && !isSameContent(content, after)) return { content: undefined };
  // The version that holds it knows its date too.
  if (isSameContent(content, found)) return undefined;
  return { content, revision: content === users ? usersIn : undefined };
}

/** And each sign beside them. */
const WORD = /[\p{L}\p{M}\p{N}]+|\S/gu;

/** Where nobody can tell whose a text is, that is said, unless one of its beginnings explains all of it. In lines. */
const UNCLEAR = 0.5;

/**
 * The same for a file that the assistant has worked on in between: others' work may have come into any of these contents.
 * Undefined where the first of them is as close.
 */
export async function closestWork(
  versions: Pick<WorkspaceVersionService, "readFiles">,
  folder: string,
  file: TouchedFile,
  { begun, after }: { readonly begun: readonly FileContent[]; readonly after: Buffer },
): Promise<OthersWork | undefined> {
  const [first = null] = begun;
  const saved = first && (await findSaved(file, first, after));
  if (saved) return { content: saved };
  let closest: OthersWork | undefined;
  let least = distance(first, after);
  for (const stood of begun) {
    const work = await findWork(versions, folder, file, { stood, after });
    const away = work?.content ? distance(work.content, after) : UNCLEAR;
    if (!work || away >= least) continue;
    closest = work;
    least = away;
  }
  const content = file.readTakenOut && (closest ? closest.content : first);
  // Somebody has put lines of the stash and of what stood there before it together.
  if (content && begun.some((stood) => stood && wouldLose(content, after, stood)))
    return { content: undefined };
  return withStashed(file, closest, { stood: first, after });
}

/**
 * What the user had saved while a program wrote over it, where somebody has put that back, alone or beside what had stood there: their
 * change may be a single sign in a line that the program has changed too, so each word counts.
 */
async function findSaved(
  { path, readPassedOver }: TouchedFile,
  stood: Buffer,
  after: Buffer,
): Promise<Buffer | undefined> {
  const passedOver = (await readPassedOver?.().catch(notRead(path))) ?? [];
  const saved = passedOver.flatMap((one) => [one.saved, mergeTexts(one.from, stood, one.saved) ?? one.saved]);
  const least = saved.length > 0 ? countChangedWords(stood, after) : 0;
  const counts = saved.map((text) => countChangedWords(text, after));
  const closest = Math.min(...counts);
  return closest < least ? saved[counts.indexOf(closest)] : undefined;
}

function countChangedWords(before: Buffer, after: Buffer): number {
  if (isSameContent(before, after)) return 0;
  const texts = [before, after].map(decodeText);
  if (!texts.every(looksLikeText)) return Number.POSITIVE_INFINITY;
  const [earlier = [], later = []] = texts.map((text) => text.match(WORD) ?? []);
  const changes = replacementsIn(earlier, later);
  return (
    changes?.reduce((count, { from, to, lines }) => count + to - from + lines.length, 0) ??
    Number.POSITIVE_INFINITY
  );
}

const notRead = (file: string) => (error: unknown) => {
  getLogger("file-changes").warn("what others had in %s is not read: %s", file, errorMessage(error));
  return undefined;
};

/** In lines, and between contents that have none, all or nothing. */
function distance(before: FileContent, after: FileContent): number {
  if (isSameContent(before, after)) return 0;
  const { adds, dels } = countChangedLines(compareContents(before, after));
  return adds + dels || Number.POSITIVE_INFINITY;
}
