/* A mail is written from what its turn has read. While the user has not allowed it, somebody may correct that. */

import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isFileWritingTool, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, placesNamedIn } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";
import { isPicture } from "../../documents/index.ts";
import { PlaceWatch } from "../../files/index.ts";
import { filesChangedSince } from "../../mail/index.ts";
import { isNoWork } from "../../workspace/index.ts";
import { foldersOf, SENDING_TOOLS, textsOfScripts } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { attachedFiles, changedFilesOf, stampAll } from "./file-stamps.ts";
import { findBehind, lookAtContents, lookForMisplaced } from "./mail-looks.ts";
import type { RunningTurn } from "./running-turn.ts";
import { type TurnWork, turnBefore, workSoFar } from "./turn-before.ts";
import type { PendingPermission, PermissionSubject } from "./types.ts";

const MOST_FILES = 300;
const MOST_EARLIER = 150;
/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;
/** No stamp of a file. */
const CHANGED_BEFORE = "changed before its card was shown";

type Sources = NonNullable<PermissionSubject["sources"]>;

const NO_SOURCES: Sources = new Map();

/**
 * The user's files that the turn has read, as they stood when it wrote the mail that waits now. A list of the turn before may
 * be all that "send them" rests on, so what that has read belongs to them. What was read earlier is only held against the mail: most
 * of it is about something else, and may change.
 */
export function sourcesOfMail(
  run: RunningTurn,
): Promise<Pick<PermissionSubject, "sources" | "lateSources" | "earlierSources">> {
  const looking = lookForSources(run).catch((error) => {
    log.warn("the files behind a mail were not looked for: %s", failureText(error));
    return null;
  });
  const lateSources = looking.then((sources) => sources && [...sources.keys()]);
  const earlierSources = Promise.all([looking, filesReadSoFar(run)]).then(
    ([sources, read]) => read?.filter((file) => !sources?.has(file)) ?? null,
  );
  const late = { lateSources, earlierSources };
  const inTime = looking.then((sources) => (sources ? { sources, earlierSources } : late));
  return withinTime(inTime, LONGEST_LOOK_MS, () => late);
}

/** Read once in a turn, as far as that succeeds: what it reads itself is known. */
function filesReadSoFar({ turn, engine }: RunningTurn): Promise<readonly string[] | null> {
  const { view, cwd } = engine;
  if (!view) return Promise.resolve([]);
  turn.readSoFar ??= filesReadIn(view, cwd ?? "").catch((error) => {
    log.warn("what the conversation has read is not known: %s", failureText(error));
    turn.readSoFar = null;
    return null;
  });
  return turn.readSoFar;
}

async function filesReadIn(view: EngineSessionView, folder: string): Promise<string[]> {
  const work = await workSoFar(view);
  const scripts = work.flatMap(({ calls }) => calls).filter(({ name }) => isFileWritingTool(name));
  const files = new Set<string>();
  // One after the other, so that a long conversation does not hold up what else is done meanwhile.
  for (const part of work) {
    for (const [file] of await changesOf(await placesReadBy(part, scripts, folder), folder)) files.add(file);
    if (files.size >= MOST_EARLIER) break;
  }
  return [...files].slice(0, MOST_EARLIER);
}

async function lookForSources(run: RunningTurn): Promise<Sources> {
  const { turn, engine } = run;
  if (!engine.view) return NO_SOURCES;
  const folder = engine.cwd ?? "";
  const before = await turnBefore(run);
  const now: TurnWork = {
    calls: [...turn.endedCalls.values()],
    attached: turn.files.map((file) => file.sourcePath || file.path || ""),
    workedUntil: turn.workedUntil || turn.turnStartedAt,
  };
  const scripts = [...before.calls, ...now.calls].filter(({ name }) => isFileWritingTool(name));
  const [earlier, own] = await Promise.all([before, now].map((work) => placesReadBy(work, scripts, folder)));
  const known = new Set(own);
  const readUntil = new Map([
    ...(earlier ?? []).flatMap((place) => (known.has(place) ? [] : [[place, before.workedUntil] as const])),
    ...(own ?? []).map((place) => [place, now.workedUntil] as const),
  ]);
  const changes = await changesOf([...readUntil.keys()], folder);
  const files = [...changes.keys()].slice(0, MOST_FILES);
  const changedAt = (file: string) => changes.get(file) ?? 0;
  // A PDF that was made of the letter since, and read now, says what the letter says.
  const isReadAsPdf = (file: string) => {
    const { dir, name } = path.parse(file);
    const pdf = path.join(dir, `${name}.pdf`);
    return !known.has(file) && known.has(pdf) && changedAt(pdf) >= changedAt(file);
  };
  // A pattern, as in `ls *.png`, also fits what was made later, and shows the model no picture.
  const words = JSON.stringify([before, now]).replaceAll("\\", "");
  const isUnseen = (file: string) => !words.includes(path.basename(file)) && isPicture(file);
  const isNewer = (file: string) =>
    changedAt(file) > (readUntil.get(file) ?? 0) && !isReadAsPdf(file) && !isUnseen(file);
  const stamps = [...stampAll(files, folder)];
  return new Map(stamps.map(([file, stamp]) => [file, isNewer(file) ? CHANGED_BEFORE : stamp]));
}

async function placesReadBy(
  { calls, attached }: TurnWork,
  scripts: TurnWork["calls"],
  folder: string,
): Promise<string[]> {
  const placesIn = async (input: unknown, folders: readonly string[]) => {
    const found = folders.map((from) =>
      placesNamedIn(input, MOST_FILES, { ...disk, resolve: (name) => path.resolve(from, name) }),
    );
    return (await Promise.all(found)).flat();
  };
  // What a mail brings is not read for that.
  const reading = calls
    .filter(({ name }) => !isFileWritingTool(name) && !SENDING_TOOLS.includes(name))
    .map(({ input }) => ({ input, folders: foldersOf(input, folder) }));
  const looks = [
    ...attached.map((file) => placesIn(file, [folder])),
    ...reading.map(({ input, folders }) => placesIn(input, folders)),
  ];
  const named = distinct((await Promise.all(looks)).flat());
  // A script opens what it names. One that the model has written may be gone by now, and one that stands there may be older than these turns.
  const written = scripts.filter(({ input }) =>
    writtenPaths(input).some((file) => named.includes(path.resolve(folder, file))),
  );
  const run = [
    ...written.map(({ input }) => input),
    ...distinct(reading.flatMap(({ input }) => textsOfScripts(input, folder))),
  ];
  const entered = distinct([folder, ...reading.flatMap(({ folders }) => folders)]);
  const byScripts = (await Promise.all(run.map((script) => placesIn(script, entered)))).flat();
  return distinct([...named, ...byScripts]);
}

const disk = {
  separator: path.sep,
  namesIn: (folder: string) => readdir(folder).catch((): string[] => []),
};

/** When those of the places that are files have changed, as exact as our clock. */
async function changesOf(places: readonly string[], folder: string): Promise<ReadonlyMap<string, number>> {
  // A mail takes nothing from the list of what searches pass over, which we write as well.
  const looks = places
    .filter((place) => !isNoWork(folder, place))
    .map(async (place) => ({ place, found: await stat(place).catch(() => null) }));
  const found = await Promise.all(looks);
  return new Map(
    found.flatMap(({ place, found }) => (found?.isFile() ? [[place, Math.floor(found.mtimeMs)]] : [])),
  );
}

/** What others have changed since the mail was written. */
function changedBehind(
  { collaborators, engine, turn }: RunningTurn,
  { sources = NO_SOURCES }: PermissionSubject,
): string[] {
  // The model knows what it has written itself, also by a command that it has called together with the mail.
  const isOwn = (file: string) =>
    collaborators.keeper?.hasTurnWritten(engine.cwd ?? "", turn.payload.turnId ?? "", file) ?? false;
  return changedFilesOf(sources).filter((file) => !isOwn(file));
}

/** What the card says of the files behind its mail, and those of which it may have to say something yet. */
export async function tellSources(
  run: RunningTurn,
  subject: PermissionSubject,
): Promise<Required<Pick<PermissionSubject, "sources" | "changedSources">>> {
  const { sources = NO_SOURCES, changedSources = [], outdated = [] } = subject;
  const changed = changedBehind(run, subject);
  const attached = placesSent(run, subject);
  const own = [...attached, ...(subject.madeFrom ?? [])].map(realPathOf);
  const { behindSentFiles } = run.turn;
  for (const file of own) behindSentFiles.add(file);
  const isOfOtherMail = (file: string) =>
    behindSentFiles.has(realPathOf(file)) && !own.includes(realPathOf(file));
  // The mail brings what an attached file says now, and of an attached one that is older than its source the card says just that.
  const open = changed.filter(
    (file) => !attached.includes(file) && !outdated.some(({ source }) => source === path.basename(file)),
  );
  const behind = await findBehind(run, subject, open, isOfOtherMail);
  return {
    sources: new Map([...sources].filter(([file]) => !changed.includes(file))),
    changedSources: distinct([...changedSources, ...behind.map((file) => path.basename(file))]),
  };
}

/** Follows the files behind the mails whose cards are open, those that they bring, and what these were made from. */
export function watchSources(run: RunningTurn): void {
  const { turn } = run;
  const subjects = [...turn.pendingPermissions.values()].map(({ subject }) => subject);
  const files = distinct(
    subjects.flatMap((subject) => [
      ...(subject.sources ?? NO_SOURCES).keys(),
      ...placesSent(run, subject),
      ...(subject.madeFrom ?? []),
    ]),
  );
  if (files.length > 0) turn.sourceWatch ??= new PlaceWatch(() => renewCards(run));
  turn.sourceWatch?.watch(files);
}

function renewCards(run: RunningTurn): void {
  for (const requestId of [...run.turn.pendingPermissions.keys()]) void renewCard(run, requestId);
}

/** Without those that are gone, of which the tool says so. */
const sentFiles = ({ toolName, input }: PermissionSubject): string[] =>
  SENDING_TOOLS.includes(toolName) ? attachedFiles(input).filter((file) => existsSync(file)) : [];

const placesSent = ({ engine }: RunningTurn, subject: PermissionSubject): string[] =>
  sentFiles(subject).map((file) => path.resolve(engine.cwd ?? "", file));

const changedAttachments = ({ subject, shownAt }: PendingPermission): string[] =>
  filesChangedSince(sentFiles(subject), shownAt);

const haveAttachmentsAged = ({ subject: { madeFrom = [] }, shownAt }: PendingPermission): boolean =>
  filesChangedSince(
    madeFrom.filter((file) => existsSync(file)),
    shownAt,
  ).length > 0;

/** Whether a mail has to be looked at again before it goes: its card may not say yet what somebody has changed. */
export const isCardOutdated = (run: RunningTurn, pending: PendingPermission): boolean =>
  changedBehind(run, pending.subject).length > 0 ||
  changedAttachments(pending).length > 0 ||
  haveAttachmentsAged(pending);

/** Shows the card again with what has changed. False where that is nothing to this mail. */
export async function renewCard(run: RunningTurn, requestId: string): Promise<boolean> {
  const { turn, ingest } = run;
  const pending = turn.pendingPermissions.get(requestId);
  if (!pending || !isCardOutdated(run, pending)) return false;
  const { facts } = pending;
  const at = Date.now();
  const renewed = changedAttachments(pending).map((file) => path.basename(file));
  const isLookedAt = renewed.length > 0 || haveAttachmentsAged(pending);
  const { madeFrom = pending.subject.madeFrom ?? [], ...contents } = isLookedAt
    ? await lookAtContents(run, pending.subject)
    : {};
  const looked = { ...pending.subject, ...contents, madeFrom };
  const subject = { ...looked, ...(await tellSources(run, looked)) };
  const latest = turn.pendingPermissions.get(requestId);
  // Answered meanwhile, or looked at already, perhaps before the latest change.
  if (latest !== pending) {
    const isShown = await renewCard(run, requestId);
    return isShown || latest?.facts.renewedAt !== facts.renewedAt || !latest;
  }
  const shownAt = isLookedAt ? at : pending.shownAt;
  const { changedSources } = subject;
  const isNews =
    renewed.length > 0 ||
    (isLookedAt && (subject.outdated ?? []).length > 0) ||
    changedSources.length > (facts.changedSources ?? []).length;
  if (!isNews) {
    turn.pendingPermissions.set(requestId, { ...pending, subject, shownAt });
    return false;
  }
  const news = {
    ...contents,
    ...(renewed.length > 0 && { misplaced: [] }),
    ...(changedSources.length > 0 && { changedSources }),
    renewedFiles: distinct([...(facts.renewedFiles ?? []), ...renewed]),
    renewedAt: at,
  };
  const request = { ...pending.request, payload: { ...pending.request.payload, ...news } };
  turn.pendingPermissions.set(requestId, {
    ...{ ...pending, request, shownAt, subject },
    facts: { ...facts, ...news },
  });
  watchSources(run);
  ingest([request]);
  if (renewed.length > 0) lookForMisplaced(run, requestId);
  return true;
}
