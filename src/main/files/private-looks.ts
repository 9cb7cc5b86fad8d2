/*
 * The looks at the user's files by which what is private stays so. They come one after the other: as a turn or a command begins, and when
 * something is saved or comes.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf } from "../base/index.ts";
import { dropCopies, noteCopies, noteCopy, noteListed, originalsOf, writtenCopies } from "../config/index.ts";
import {
  type ConversationsWork,
  copyForConversation,
  findAtWork,
  findRunning,
  findWorkOf,
  knowsPrivate,
  leaveToConversations,
  marksIfThere,
  renewCopies,
  unjudged,
  waiting,
  wasListed,
} from "./conversations-work.ts";
import {
  type GivenWork,
  givenTo,
  heldFiles,
  holdWritten,
  judgeWritten,
  keepWorkingFiles,
  keepWorkOfCommands,
  keepWrittenByTool,
  putWorkingFilesAway,
} from "./given-work.ts";
import { beginLook } from "./held-files.ts";
import { isAsBefore, isOpened, isReplaced, listedIn, noteReplaced, suspect } from "./judged-places.ts";
import { findOpenFiles } from "./live-path.ts";
import { moveBack, takeRemoved } from "./moved-by-turns.ts";
import { readPhrases, standsElsewhere } from "./moved-private-files.ts";
import { findOpenAgain, noteOpenBefore } from "./open-again.ts";
import { untilLate } from "./page-texts.ts";
import { keptOf } from "./phrases.ts";
import { PlaceWatch } from "./place-watch.ts";
import {
  closedPlaces,
  filesIn,
  forgetContents,
  forgetGone,
  isKnownAsOpen,
  keepAsBack,
  leaveOpen,
  type NamedPlace,
  noteClosedAgain,
  noteLikePrivate,
  noteOpenedAgain,
  originalOf,
  placeAbove,
} from "./private-contents.ts";
import { findCopiesElsewhere, findPrivateCopies, namedIn } from "./private-copies.ts";
import { addToList, linesIn, noteAdded, noteFresh, takeFresh, takeOffList } from "./private-lists.ts";
import {
  addKeptNews,
  isToldOf,
  keepNews,
  newlyListed,
  type PrivateNews,
  takeNews,
  tellAlike,
  tellClosed,
  tellWriters,
  tellWritten,
} from "./private-news.ts";
import { findPrivatePlaces, usersAmong } from "./private-places.ts";
import { whetherBack } from "./put-by-turns.ts";
import { findReadBefore, findReadByRunning } from "./read-before.ts";
import { foldersBeside, follow, forgetDeleted, noteSaves, SKIPPED_NAMES } from "./renamed-private-places.ts";
import { type ReadSuspicion, takeUnread } from "./saved-as.ts";
import { isClosing, type Sign } from "./suspicion.ts";
import { findTold, namesOfTelling, type ToldFile } from "./told-elsewhere.ts";
import { beginCommand, endCommandsOf, noteWrittenByTool } from "./working-commands.ts";
import { noteArrivals } from "./written-by-jobs.ts";

/** Of two at once, both would put it on the list. */
let latest: Promise<unknown> = Promise.resolve();

/**
 * Keeps from the model what was read of something before it became private. Called as a look begins, which looks for copies too if it
 * is a whole one. The answer is called at its end with what has become private, and whoever has asked for the look waits for it.
 */
export type PrivacyGuard = (isWhole: boolean) => Promise<(places: readonly string[]) => Promise<void>>;
const guards = new Set<PrivacyGuard>();
const saves = new PlaceWatch(() => void noticePrivatePlaces(latestWorkspace));
let latestWorkspace = "";

/** From the next look on, what is saved or moved in private places is noticed at once, and not only when a command begins. */
export function guardPrivatePlaces(guard: PrivacyGuard): () => void {
  guards.add(guard);
  return () => {
    guards.delete(guard);
    if (guards.size === 0) saves.watch([]);
  };
}

/** The look for which nobody waits: as the application starts, so that nothing new leaves a private folder unseen, and after each save. */
export async function noticePrivatePlaces(workspace: string): Promise<void> {
  noteSaves();
  await followPrivatePlaces(workspace);
  await readPhrases();
}

/**
 * Puts on the lists of all workspaces what has left its place since the last call, and closes it elsewhere in the user's folder. What a
 * command has written may have been closed before it ended, when nobody knew whose it is.
 */
export async function followPrivatePlaces(workspace: string): Promise<void> {
  await untilReadIsKnown(workspace);
  await inOrder(false, async () => {
    await followIn(workspace, false);
    await leaveToConversations(findPrivatePlaces(workspace).workspaces, []);
    await holdRunning(workspace);
  });
  // Last, since a command that runs may write all the time.
  await keepWork();
}

/** What a turn has read may become private while it runs, and others could open what it writes of that until it ends. */
const untilReadIsKnown = (workspace: string): Promise<void> =>
  withinTime(findReadByRunning(workspace), MOST_WAITING_MS, () => undefined);

/** For whoever reads next. */
async function holdRunning(workspace: string): Promise<void> {
  for (const work of findRunning()) await holdWritten(workspace, work);
}

/**
 * The same as soon as a command of this conversation has ended, or a tool that has `written` these: others may read that next. Doesn't wait
 * for the looks, which may take seconds.
 */
export async function holdNewWork(
  workspace: string,
  sessionId: string,
  written?: readonly string[],
): Promise<void> {
  const places = written?.filter(existsSync).map(realPathOf);
  // Also of who knows nothing private: another one's command may run meanwhile.
  noteWrittenByTool(sessionId, places ?? []);
  await untilReadIsKnown(workspace);
  if (!knowsPrivate(sessionId)) return;
  try {
    await (places ? keepWrittenByTool(workspace, sessionId, places) : keepWork());
    const files = places?.map((place) => ({ place, isNew: false }));
    await holdWritten(workspace, { sessionId, files: files ?? findWorkOf(sessionId)?.files ?? [] });
  } catch (error) {
    getLogger("files").warn("what %s has written is not held: %s", sessionId, errorMessage(error));
  }
}

/** Before a command runs that may write. Answers what ends it. */
export function followCommand(command: Parameters<typeof beginCommand>[0]): () => void {
  const end = beginCommand(command);
  void keepWork();
  return end;
}

const LOOK_AGAIN_MS = 1000;
let isFollowing = false;

/** In a large folder a look takes long, and must leave the machine to others. */
const REST_SHARE = 4;

/** Goes on with that as long as commands may write: others may read it meanwhile. */
async function keepWork(): Promise<void> {
  const begunAt = Date.now();
  const areAtWork = await keepWorkOfCommands().catch((error) => {
    getLogger("files").warn("what commands write is not kept from others: %s", errorMessage(error));
    return false;
  });
  if (!areAtWork || isFollowing) return;
  isFollowing = true;
  const goOn = () => {
    isFollowing = false;
    void keepWork();
  };
  setTimeout(goOn, Math.max(LOOK_AGAIN_MS, REST_SHARE * (Date.now() - begunAt))).unref();
}

async function followIn(workspace: string, forgets: boolean): Promise<NamedPlace[]> {
  latestWorkspace = workspace;
  const gone = await follow(workspace, forgets, (places) => {
    if (guards.size > 0) saves.watch(places);
  });
  await openTakenBack(workspace);
  return gone;
}

/** What the user has taken back of what a conversation had written, or had put into a private place. */
async function openTakenBack(workspace: string): Promise<void> {
  try {
    const lines = linesIn(findPrivatePlaces(workspace).workspaces);
    const [isUnchanged, isBack] = [isAsBefore(), whetherBack()];
    const taken = lines.filter((line) => isUnchanged(line) || isBack(path.join(line.folder, line.name)));
    for (const { folder, name } of taken) await openAgain(workspace, path.join(folder, name));
  } catch (error) {
    getLogger("files").warn("what was taken back stays closed: %s", errorMessage(error));
  }
}

/** The same as a conversation's turn begins, and with copies, for which all files are looked at. */
export async function lookForPrivatePlaces(workspace: string, sessionId = ""): Promise<PrivateNews> {
  await untilHeld(sessionId);
  return inOrder(true, async () => {
    await keepWork();
    putWorkingFilesAway(workspace, sessionId);
    const gone = await followIn(workspace, true);
    await settleHeld(workspace);
    await closeCopies(workspace);
    await holdRunning(workspace);
    await renewCopies(workspace, sessionId);
    const folders = findPrivatePlaces(workspace).workspaces;
    addKeptNews(new Set(linesIn(folders).map(({ name }) => name)));
    const isFound = (place: string) => standsElsewhere(place) || isToldOf(place);
    const lost = gone.filter(({ folder, name }) => !isFound(path.join(folder, name)));
    forgetGone(closedPlaces(linesIn(folders)));
    return { lost: lost.map(({ name }) => name), ...takeNews(folders, sessionId) };
  });
}

export interface EndedWork extends ConversationsWork, GivenWork {}

/** What a conversation's turns have done to these files, as far as its history tells. */
type FindEarlierWork = (sessionId: string, files: readonly string[]) => readonly EndedWork[];
let findEarlierWork: FindEarlierWork = () => [];
/** For what nobody had judged when the application ended. */
export function askForEarlierWork(find: FindEarlierWork): void {
  findEarlierWork = find;
}

/** As a turn has `ended`, and whenever something comes while a job runs. */
export async function lookForPrivateCopies(workspace: string, ...ended: EndedWork[]): Promise<void> {
  await judgeEnded(workspace, ended);
  await readPhrases();
}

/** Of conversations that know something private, until others can't read what their turns have left. */
const unheld = new Map<Promise<unknown>, string>();

/**
 * The same for a turn that could not wait until it was known what its commands had changed, as when the user stops it, or the application
 * has died. Until that is held, no turn of another conversation begins.
 */
export async function lookOnceFound(
  workspace: string,
  sessionId: string,
  finding: Promise<EndedWork>,
): Promise<void> {
  endCommandsOf(sessionId);
  const holding = finding.then(async (work) => {
    await holdWritten(workspace, work);
    // Not waited for here: it may take a minute.
    return { judging: lookForPrivateCopies(workspace, work) };
  });
  if (knowsPrivate(sessionId)) unheld.set(holding, sessionId);
  try {
    await (await holding).judging;
  } catch (error) {
    getLogger("files").warn("what %s has left was not looked at: %s", sessionId, errorMessage(error));
  } finally {
    unheld.delete(holding);
  }
}

async function untilHeld(sessionId = ""): Promise<void> {
  const others = [...unheld].flatMap(([holding, writer]) => (writer === sessionId ? [] : holding));
  if (others.length > 0) await withinTime(Promise.allSettled(others), MOST_WAITING_MS, () => undefined);
}

function judgeEnded(workspace: string, ended: readonly EndedWork[]): Promise<void> {
  for (const { sessionId } of ended) endCommandsOf(sessionId);
  return judgeAll(workspace, ended);
}

/** What is still to be judged, since its model didn't answer or the application has ended, with the workspace. */
const postponed = new Map<EndedWork, string>();

function judgeAll(workspace: string, ended: readonly EndedWork[]): Promise<void> {
  const judging: Promise<void> = Promise.resolve()
    .then(() => judgeInOrder(workspace, ended))
    .finally(() => {
      // Some may be judged again by now.
      for (const work of ended)
        if (unjudged.get(work) === judging && !postponed.has(work)) unjudged.delete(work);
    });
  for (const work of ended) unjudged.set(work, judging);
  return judging;
}

/** The look that asks for it doesn't wait, but whoever wants to read one of these files does. */
function judgePostponed(): void {
  const all = [...postponed];
  postponed.clear();
  for (const folder of distinct(all.map(([, workspace]) => workspace))) {
    const ended = all.flatMap(([work, workspace]) => (workspace === folder ? work : []));
    judgeAll(folder, ended).catch((error) =>
      getLogger("files").warn("what was left to judge is not judged: %s", errorMessage(error)),
    );
  }
}

async function judgeInOrder(workspace: string, ended: readonly EndedWork[]): Promise<void> {
  // A turn without calls has written nothing.
  const working = ended.filter((work) => work.describeCalls() !== "");
  await Promise.all(working.map((work) => findReadBefore(workspace, work)));
  await inOrder(true, async () => {
    await followIn(workspace, false);
    for (const { sessionId, deleted = [] } of ended)
      forgetDeleted(workspace, [...deleted, ...takeRemoved(sessionId)]);
    await closeCopies(workspace, ended);
  });
  for (const work of ended) await keepFromOthers(workspace, work);
}

/** A verdict mostly takes seconds. The user is asked about what still has none then. */
const MOST_WAITING_MS = 10_000;

/** For a conversation that wants to read files while they are held for another: most turn out to be nothing private. */
export async function untilJudged(
  workspace: string,
  files: readonly string[],
  sessionId: string,
): Promise<void> {
  await untilHeld(sessionId);
  if (unjudged.size === 0) return;
  const isOpen = findOpenFiles(workspace, sessionId);
  const held = new Set(files.filter((file) => !isOpen(file)).map(realPathOf));
  const isWanted = (work: ConversationsWork) => work.files.some(({ place }) => held.has(place));
  // Whoever asks has a model that answers, so there is a network by now.
  if ([...postponed.keys()].some(isWanted)) judgePostponed();
  const judging = [...unjudged].flatMap(([work, judged]) => (isWanted(work) ? judged : []));
  if (judging.length > 0) await withinTime(Promise.allSettled(judging), MOST_WAITING_MS, () => undefined);
}

/** Asks the model, for which no other look waits. */
async function keepFromOthers(workspace: string, work: EndedWork): Promise<void> {
  const { sessionId } = work;
  try {
    const { telling, unclear, harmless, ordered, asked } = await judgeWritten(workspace, work);
    const cleared = await findOpenAgain(workspace, work);
    if (telling.length + harmless.length + cleared.length === 0) return;
    await inOrder(false, async () => {
      const { given: known } = givenTo(workspace, sessionId);
      for (const file of telling) {
        const sign = unclear.includes(file) ? "unjudged" : "told";
        await closeToOthers(workspace, file, known, [sessionId], sign);
        const changed = asked.find(({ place }) => place === file);
        if (changed) await noteOpenBefore(changed);
      }
      // What these were made from says the same.
      if (telling.length > 0) await keepWorkingFiles(workspace, work);
      for (const file of cleared) await openAgain(workspace, file);
      dropCopies(harmless);
      for (const file of harmless) {
        const hasSame = !waiting.delete(file);
        if (ordered.includes(file)) tellOrdered(workspace, file, known, sessionId);
        if (hasSame || ordered.includes(file)) await keepOpen(file);
      }
    });
  } catch (error) {
    getLogger("files").warn("what %s has written is judged later: %s", sessionId, errorMessage(error));
    postponed.set(work, workspace);
  }
}

/** By a line on the user's list, which they can take off for all. The conversations that have written the file go on with it. */
async function closeToOthers(
  workspace: string,
  file: string,
  given: readonly string[],
  sessionIds: readonly string[],
  sign: Sign,
): Promise<void> {
  waiting.delete(file);
  const own = originalsOf([file]);
  const originals = own.length > 0 ? own : distinct([...given, ...originalsOf(given)]);
  const { workspaces } = findPrivatePlaces(workspace);
  const { folder, name } = namedIn(workspaces, file);
  if (!folder) {
    noteCopies([file], originals, ["", ...sessionIds]);
    noteFresh(file);
    return;
  }
  const original = (await sourceOf(file, usersAmong(originals))) ?? originals[0] ?? "";
  if (addToList(folder, name, true, original))
    tellWritten(
      workspaces,
      { place: file, name, original: sureSourceOf(workspace, originals, sessionIds), sign },
      sessionIds,
    );
  noteListed(file, originals, sessionIds);
  await noteLikePrivate(file, await keptOfFile(file));
}

/** Takes off the list what the application has put there. What the user calls private themselves stays so. */
async function openAgain(workspace: string, place: string): Promise<void> {
  const { workspaces } = findPrivatePlaces(workspace);
  const { folder, name } = namedIn(workspaces, place);
  const line = linesIn([folder]).find((one) => one.isOwn && one.name === name);
  if (!line) return;
  const written = writtenCopies().flatMap(({ copy, sessionId }) => (copy === place ? sessionId : []));
  const writers = distinct(written);
  noteOpenedAgain(place, { original: line.original, originals: originalsOf([place]), writers });
  forgetContents(place);
  takeOffList(line);
  await keepOpen(place);
  if (findPrivatePlaces(workspace).places.some((closed) => isPathIn(closed, place))) return;
  tellWritten(workspaces, { place, name, original: "", sign: "again" }, writers);
}

/**
 * The user has read there what a conversation has written, and opens it to all. Of these files, what the application has closed for that leaves
 * the list as if they had taken it off themselves. False where some stay closed: what was `changedSince` may tell by now of private files that
 * the conversation has read.
 */
export const openWritten = (
  workspace: string,
  sessionId: string,
  files: readonly string[],
  changedSince: readonly string[],
): Promise<boolean> =>
  inOrder(false, async () => {
    const running = findWorkOf(sessionId);
    const isChanged = files.some((file) => changedSince.includes(file) || running?.hasWritten(file));
    if (isChanged && givenTo(workspace, sessionId).read.length > 0) return false;
    const copies = writtenCopies().flatMap((made) => (made.sessionId === sessionId ? made.copy : []));
    const own = files.filter((file) => copies.includes(file));
    const { workspaces } = findPrivatePlaces(workspace);
    for (const line of linesIn(workspaces)) {
      const place = path.join(line.folder, line.name);
      if (!line.isOwn || !own.includes(place)) continue;
      takeOffList(line);
      // What is taken off as gone stays private where it comes back.
      keepAsBack(place);
    }
    const { places } = findPrivatePlaces(workspace);
    return !own.some((file) => places.some((place) => isPathIn(place, file)));
  });

/** Once for each file: that others can read there what the user has ordered. */
function tellOrdered(workspace: string, file: string, known: readonly string[], sessionId: string): void {
  if (isKnownAsOpen(file)) return;
  const { workspaces } = findPrivatePlaces(workspace);
  const original = sureSourceOf(workspace, [...known, ...originalsOf(known)], [sessionId]);
  const { name } = namedIn(workspaces, file);
  tellWritten(workspaces, { place: file, name, original, sign: "ordered" }, [sessionId]);
}

/**
 * The private file that its details come from, for the user to read. Empty where that isn't sure: of several it may be any, and what they have
 * dictated comes from none, though it may have a greeting in common with one.
 */
function sureSourceOf(
  workspace: string,
  originals: readonly string[],
  sessionIds: readonly string[],
): string {
  const [only = "", another] = distinct(usersAmong(originals));
  const isRead = sessionIds.some((sessionId) => givenTo(workspace, sessionId).read.includes(only));
  return isRead && !another ? only : "";
}

/** The private file that has most in common with this one. */
async function sourceOf(file: string, originals: readonly string[]): Promise<string | undefined> {
  if (originals.length < 2) return originals[0];
  const late = untilLate();
  const saidIn = async (place: string) => {
    const { phrases = [], figures = [] } = (await marksIfThere(place, late)) ?? {};
    return [...phrases, ...figures];
  };
  const said = new Set(await saidIn(file));
  const shared = await Promise.all(
    originals.map(async (place) => {
      const count = (await saidIn(place)).filter((mark) => said.has(mark)).length;
      return { place, count };
    }),
  );
  return shared.toSorted((one, other) => other.count - one.count)[0]?.place;
}

const keptOfFile = async (file: string) => {
  const marks = await marksIfThere(file);
  return marks && keptOf(marks);
};
const keepOpen = async (file: string) => leaveOpen(file, await keptOfFile(file));

/** As the application starts, so that it is judged before the user needs it elsewhere. */
export async function settleUnjudged(workspace: string): Promise<void> {
  await untilHeld();
  await inOrder(false, async () => {
    await keepWork();
    await settleHeld(workspace);
  });
}

/**
 * What nobody has judged, since the application has ended before, is left to its conversation's model, and closed where nobody knows any more
 * how it came about. What the user has taken off their list needs no note any more.
 */
async function settleHeld(workspace: string): Promise<void> {
  const folders = findPrivatePlaces(workspace).workspaces;
  const closed = closedPlaces(linesIn(folders));
  const opened = writtenCopies().filter(({ copy, isListed }) => isListed && !placeAbove(closed, copy));
  // The user may give its name to something else.
  const gone = [...waiting.all()].filter((file) => !existsSync(file));
  for (const file of gone) waiting.delete(file);
  if (opened.length + gone.length > 0) dropCopies([...opened.map(({ copy }) => copy), ...gone]);
  const busy = [...findAtWork(), ...[...unjudged.keys()].map(({ sessionId }) => sessionId)];
  const held = heldFiles(folders);
  const left = distinct(held.map(({ copy }) => copy)).flatMap((file) => {
    const writers = held.flatMap(({ copy, sessionId }) => (copy === file ? sessionId : []));
    return writers.some((writer) => busy.includes(writer)) ? [] : { file, writers };
  });
  const found = distinct(left.flatMap(({ writers }) => writers)).flatMap((writer) =>
    findEarlierWork(
      writer,
      left.flatMap(({ file, writers }) => (writers.includes(writer) ? file : [])),
    ),
  );
  for (const { file, writers } of left) {
    const isKnown = found.some(({ files }) => files.some(({ place }) => place === file));
    if (!isKnown) await closeToOthers(workspace, file, [], writers, "unjudged");
    // Nobody knows any more whether others could read what stood there before.
    else if (!waiting.has(file)) wasListed.add(file);
  }
  for (const work of found) postponed.set(work, namedIn(folders, work.files[0]?.place ?? "").folder);
  judgePostponed();
}

/**
 * After the assistant has written a workspace's list: the user's open files that say some of what is newly on that. What the conversation
 * and others have written of it in the work folder is closed. Each file is named once, however often the list is written in that turn.
 */
export async function findToldOfListed(workspace: string, sessionId: string): Promise<readonly ToldFile[]> {
  await followPrivatePlaces(workspace);
  return inOrder(false, async () => {
    const listed = newlyListed(workspace);
    const writer = `${sessionId} ${workspace}`;
    // What is newly listed stays so until the turn ends.
    const isSameTurn = lastTold.writer === writer && lastTold.listed.some((name) => listed.includes(name));
    const before = isSameTurn ? lastTold : NOTHING_TOLD;
    const unseen = listed.filter((name) => !before.listed.includes(name));
    const told = await findTold(workspace, unseen, sessionId);
    lastTold = { writer, listed, names: [...before.names, ...told.map(({ name }) => name)] };
    return told.filter(({ name }) => !before.names.includes(name));
  });
}
/** What a model was named, and for the sake of what. */
interface ToldBefore {
  readonly writer: string;
  readonly listed: readonly string[];
  readonly names: readonly string[];
}
const NOTHING_TOLD: ToldBefore = { writer: "", listed: [], names: [] };
let lastTold = NOTHING_TOLD;

/** The same as the turn ends, for what the user is told then: of what it has written itself, some may be closed first. */
export async function findToldOf(
  workspace: string,
  listed: readonly string[],
  work: EndedWork,
): Promise<readonly string[]> {
  try {
    await judgeEnded(workspace, [work]);
    const told = await inOrder(false, async () => {
      await leaveToMaker(workspace, listed, work);
      await keepWorkingFiles(workspace, work);
      return findTold(workspace, listed, work.sessionId);
    });
    return await namesOfTelling(told, work);
  } catch (error) {
    getLogger("files").warn("what tells of new private files was not looked for: %s", errorMessage(error));
    return [];
  }
}

/** Of what it has made in a folder, as copies. */
const MOST_LEFT = 100;

/**
 * A conversation goes on with what it has made, as with what the application closes itself. What it has only copied from another private
 * file it may never have read.
 */
async function leaveToMaker(
  workspace: string,
  listed: readonly string[],
  { sessionId, hasMade }: ConversationsWork,
): Promise<void> {
  for (const name of listed) {
    const place = realPathOf(path.join(workspace, name));
    const inFolder = await filesIn([place], { skipped: SKIPPED_NAMES });
    const made = inFolder.filter((file) => file.place !== place && hasMade(file.place));
    for (const file of made.slice(-MOST_LEFT))
      await copyForConversation(workspace, file.place, sessionId).catch((error) =>
        getLogger("files").warn("%s is closed to its own writer: %s", file.place, errorMessage(error)),
      );
    if (!hasMade(place) || existsSync(originalOf(place))) continue;
    const writers = writtenCopies().flatMap((made) => (made.copy === place ? made.sessionId : []));
    waiting.delete(place);
    noteListed(place, distinct([place, ...originalsOf([place])]), distinct([...writers, sessionId]));
  }
}

/** What of this the conversation has surely read before it became private. Its model goes on getting that. */
export async function findReadOf(
  workspace: string,
  listed: readonly string[],
  work: ConversationsWork,
): Promise<readonly string[]> {
  const { opened } = await findReadBefore(workspace, work);
  return listed.filter((name) => {
    const place = realPathOf(path.join(workspace, name));
    return opened.some((file) => isPathIn(place, file));
  });
}

/** In the user's own folders too, where there may be very many files, so no turn waits for this. */
export async function closeCopiesElsewhere(workspace: string): Promise<void> {
  try {
    const { folders, isLeftOut } = foldersBeside(findPrivatePlaces(workspace).workspaces);
    const copies = await findCopiesElsewhere(folders, { skipped: SKIPPED_NAMES, isLeftOut });
    const { places } = findPrivatePlaces(workspace);
    const isOpen = (file: string) => !places.some((place) => isPathIn(place, realPathOf(file)));
    for (const { place, original } of copies.filter((copy) => isOpen(copy.place))) {
      noteCopy(place, [original]);
      tellClosed(place);
      noteFresh(place);
    }
  } catch (error) {
    getLogger("files").warn("copies of private files elsewhere were not looked for: %s", errorMessage(error));
  }
}

/** What turns have moved, each in its own time, once the user has taken back all else that they have done. */
export async function movePrivateBack(
  workspace: string,
  sessionId: string,
  turns: readonly Parameters<typeof moveBack>[1][],
): Promise<void> {
  const hasMoved = await inOrder(
    false,
    async () => turns.filter((turn) => moveBack(sessionId, turn)).length > 0,
  );
  if (hasMoved) await followPrivatePlaces(workspace);
}

/** Before files get back what they held while they were private, by their names in the workspace: somebody may have opened them since. */
export async function closeAgain(workspace: string, names: readonly string[]): Promise<void> {
  const folder = realPathOf(workspace);
  await inOrder(false, async () => {
    const { places } = findPrivatePlaces(folder);
    for (const name of names) {
      const place = path.join(folder, name);
      if (places.some((one) => isPathIn(one, realPathOf(place)))) continue;
      const closedFor = noteClosedAgain(place);
      if (!addToList(folder, name, true, closedFor?.original)) continue;
      if (closedFor) noteListed(place, closedFor.originals, closedFor.writers);
      keepAsBack(place);
      tellClosed(name);
    }
  });
}

async function closeCopies(workspace: string, ended: readonly EndedWork[] = []): Promise<void> {
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    await noteReplaced(folders);
    const { copies, similar, lookedAt } = await findPrivateCopies(folders, listedIn(folders), SKIPPED_NAMES);
    // They may have come from a command that still runs.
    await keepWork();
    const asPrivate = copies.map((copy) => {
      const original = originalOf(path.join(copy.folder, copy.name));
      return { ...copy, original, sign: "words" as const };
    });
    for (const { folder, name } of await leaveToConversations(folders, asPrivate, ended))
      if (addToList(folder, name)) tellClosed(name);
    const closed = await leaveToConversations(folders, similar, ended);
    for (const { folder, name, original, sign } of closed) {
      const place = path.join(folder, name);
      // Nobody but its conversation can read that before it is judged, so it isn't open to all.
      if (sign === "shared" && waiting.has(place)) continue;
      suspect(folder, name, { original, sign }, true);
      if (sign === "shared") await keepOpen(place);
    }
    for (const work of ended) {
      await keepWorkingFiles(workspace, work);
      await holdWritten(workspace, work);
    }
    for (const [place, reading] of takeUnread())
      void reading.then((found) => settle(namedIn(folders, place), found, lookedAt));
    const lines = linesIn(folders);
    for (const line of [...lines.filter(isReplaced()), ...lines.filter(isOpened(lines))]) takeOffList(line);
  } catch (error) {
    getLogger("files").warn("copies of private files were not looked for: %s", errorMessage(error));
  }
}

/** Of what had not been read in time, and has come since somebody `lookedAt` its place. */
async function settle(
  { folder, name }: NamedPlace,
  found: ReadSuspicion | null,
  lookedAt: number,
): Promise<void> {
  try {
    await inOrder(false, async () => {
      if (found && isClosing(found)) {
        addToList(folder, name, true, found.original);
        await noteLikePrivate(path.join(folder, name), found.marks);
        tellAlike({ name, original: found.original, sign: found.sign });
        await noteArrivals([{ place: path.join(folder, name) }], lookedAt);
        return;
      }
      if (linesIn([folder]).some((line) => line.isOwn && line.name === name)) {
        forgetContents(path.join(folder, name));
        takeOffList({ folder, name, isOwn: true });
      }
      if (found) suspect(folder, name, found);
    });
  } catch (error) {
    getLogger("files").warn("%s stays closed: %s", name, errorMessage(error));
  }
}

function inOrder<Result>(isWhole: boolean, work: () => Promise<Result>): Promise<Result> {
  const result = latest.then(async () => {
    const endLook = await beginLook();
    try {
      const ends = await Promise.all([...guards].map((guard) => guard(isWhole)));
      const found = await work();
      await noteAdded();
      const places = takeFresh();
      await Promise.all(ends.map((end) => end(places)));
      keepNews();
      tellWriters();
      return found;
    } finally {
      endLook();
    }
  });
  // Each command waits for this, and one that failed must not stop all others.
  latest = result.catch(() => undefined);
  return result;
}
