/* A mail is written from what its turn has read. While the user has not allowed it, somebody may correct that. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isFileWritingTool, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, placesNamedIn } from "../../../shared/values/index.ts";
import { isFolderOrInside, WORK_FOLDER } from "../../base/index.ts";
import { PlaceWatch } from "../../files/index.ts";
import { failureText, log } from "./background.ts";
import { changedFilesOf, stampAll } from "./file-stamps.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { CardFacts, PendingPermission, PermissionSubject } from "./types.ts";

const MOST_FILES = 300;
/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;
/** No stamp of a file. */
const CHANGED_BEFORE = "changed before its card was shown";

type Sources = NonNullable<PermissionSubject["sources"]>;

const NO_SOURCES: Sources = new Map();

/** The user's files that the turn has read, as they stood when it wrote the mail that waits now. */
export function sourcesOfMail(run: RunningTurn): Promise<Sources> {
  const looking = lookForSources(run).catch((error) => {
    log.warn("the files behind a mail were not looked for: %s", failureText(error));
    return NO_SOURCES;
  });
  return withinTime(looking, LONGEST_LOOK_MS, () => NO_SOURCES);
}

async function lookForSources({ turn, engine }: RunningTurn): Promise<Sources> {
  const folder = engine.cwd ?? "";
  const resolve = (name: string) => path.resolve(folder, name);
  const placesIn = (input: unknown) => placesNamedIn(input, MOST_FILES, { ...disk, resolve });
  const calls = [...turn.endedCalls.values()];
  const attached = turn.files.map((file) => file.sourcePath || file.path);
  const reading = calls.filter(({ name }) => !isFileWritingTool(name)).map(({ input }) => input);
  const named = distinct((await Promise.all([attached, ...reading].map(placesIn))).flat());
  // A script that the turn has written opens what it names.
  const scripts = calls.filter(
    ({ name, input }) =>
      isFileWritingTool(name) && writtenPaths(input).some((file) => named.includes(resolve(file))),
  );
  const byScripts = (await Promise.all(scripts.map(({ input }) => placesIn(input)))).flat();
  const { readableFolders: ownFolders = [] } = engine.spawnOptions ?? {};
  const places = distinct([...named, ...byScripts]).filter(
    (place) =>
      !place.split(path.sep).includes(WORK_FOLDER) && !ownFolders.some((own) => isFolderOrInside(own, place)),
  );
  const changes = new Map(
    await Promise.all(places.map(async (place) => [place, await changeOf(place)] as const)),
  );
  const files = places.filter((place) => changes.get(place)).slice(0, MOST_FILES);
  const isNewer = (file: string) => (changes.get(file) ?? 0) > turn.workedUntil;
  return new Map(
    [...stampAll(files, folder)].map(([file, stamp]) => [file, isNewer(file) ? CHANGED_BEFORE : stamp]),
  );
}

const disk = {
  separator: path.sep,
  namesIn: (folder: string) => readdir(folder).catch((): string[] => []),
};

/** As exact as our clock. Null for what is no file. */
const changeOf = (place: string): Promise<number | null> =>
  stat(place).then(
    (found) => (found.isFile() ? Math.floor(found.mtimeMs) : null),
    () => null,
  );

export function changedSources({ sources }: PermissionSubject): Pick<CardFacts, "changedSources"> {
  const changed = changedFilesOf(sources ?? NO_SOURCES).map((file) => path.basename(file));
  return changed.length > 0 ? { changedSources: distinct(changed) } : {};
}

/** Follows the files behind the mails whose cards are open. */
export function watchSources(run: RunningTurn): void {
  const { turn } = run;
  const subjects = [...turn.pendingPermissions.values()].map(({ subject }) => subject);
  const files = distinct(subjects.flatMap(({ sources = NO_SOURCES }) => [...sources.keys()]));
  if (files.length > 0) turn.sourceWatch ??= new PlaceWatch(() => renewCards(run));
  turn.sourceWatch?.watch(files);
}

function renewCards(run: RunningTurn): void {
  for (const requestId of [...run.turn.pendingPermissions.keys()]) renewCard(run, requestId);
}

/** Since the card was drawn, which the user has to see before they agree. */
export const haveSourcesChanged = ({ subject, facts }: PendingPermission): boolean =>
  String(changedSources(subject).changedSources) !== String(facts.changedSources);

/** Whether the card says more now. */
export function renewCard({ turn, ingest }: RunningTurn, requestId: string): boolean {
  const pending = turn.pendingPermissions.get(requestId);
  if (!pending || !haveSourcesChanged(pending)) return false;
  const news = changedSources(pending.subject);
  const facts = { ...pending.facts, ...news };
  const request = { ...pending.request, payload: { ...pending.request.payload, ...news } };
  turn.pendingPermissions.set(requestId, { ...pending, request, facts });
  ingest([request]);
  return true;
}
