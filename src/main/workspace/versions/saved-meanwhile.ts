import { type FSWatcher, watch } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, loopRounds, statOrNull } from "../../base/index.ts";
import { blobIdOf, contentOf, mapFew, writeBelow } from "./disk.ts";
import { type AsText, withDocumentTexts } from "./document-texts.ts";
import {
  COMPARED_BYTES,
  DOCUMENT_BYTES,
  isWorkLost,
  linesOfAll,
  readStored,
  type VersionListing,
} from "./lost-files.ts";
import { isPassedOver, piecesOf } from "./passed-over.ts";
import type { PastContent } from "./past-contents.ts";
import { CLOCK_STEP_MS } from "./policy.ts";
import type { StoredFiles, VersionStore } from "./store.ts";
import { examineFiles, type ProtectedFile } from "./walk.ts";

export interface SavedState {
  readonly content: Buffer;
  readonly changedAt: number;
  /** In bytes, all that jobs had written by then. */
  readonly jobsWrote: number;
}

interface SavedFile {
  /** What it held before; undefined where the version has that. */
  readonly before: Buffer | undefined;
  readonly version: string;
  readonly states: SavedState[];
}

/** What has been written over, with when it was saved. */
export interface LostContent extends PastContent {
  readonly changedAt: number;
  /** The digest of what stood there before that. */
  readonly from: string;
}

interface LookedAt {
  readonly since: number;
  /** Of what another conversation has written, its own commands are told. */
  readonly isOthers: (file: string) => boolean;
  /** Whether the command can have written what changed then. Never where only jobs are looked at. */
  readonly mayBeOfCommand: (changedAt: number) => boolean;
  /** Whether the assistant has written what a file held then, or git has for it. */
  readonly isOfTurn: (file: string, changedAt: number) => boolean;
}

interface PassedOver {
  readonly saved: SavedState;
  /** As the program had read it. */
  readonly from: Buffer;
}

/** How the folder stood before anything was saved in it. */
export interface FoundFolder extends Pick<StoredFiles, "stored">, Pick<VersionListing, "folders"> {
  readonly id: string;
  /** What differed from the version. */
  readonly texts: ReadonlyMap<string, Buffer>;
}

/** Programs write a file in several steps. */
const REST_MS = 200;
const MOST_FOLDERS = 1000;
/** What a program writes all the time is mostly its own. */
const MOST_STATES = 50;
/** A program may write a thousand files and more. */
const MOST_FILES = 2000;
const MOST_HELD_BYTES = 64 * 2 ** 20;
/** Nobody saves more in one moment. */
const MOST_AT_ONCE = 50;
const NAME = "saved meanwhile";

/**
 * What is saved in the user's files while a command or a background job runs. It may write there at any time, and until its end,
 * or between two messages, no version is made. It is only read meanwhile: what nothing has written over needs no copy.
 */
export class SavedMeanwhile {
  readonly #files = new Map<string, SavedFile>();
  /** When each new file had come to its place. Many editors put another one there later, which is born only then. */
  readonly #newFiles = new Map<string, number>();
  readonly #changed = new Set<string>();
  readonly #areCommandsRunning: () => boolean;
  /** Null where none has run since the last look at what was lost. */
  #areJobsAtWork: (() => boolean) | null = null;
  #countFromNow: (() => () => number) | undefined;
  #countSince: (() => number) | undefined;
  #jobsWrote = 0;
  #found: FoundFolder | null = null;
  #watchers = new Map<string, FSWatcher>();
  #timer: NodeJS.Timeout | undefined;
  #heldBytes = 0;
  #isFull = false;

  constructor(areCommandsRunning: () => boolean) {
    this.#areCommandsRunning = areCommandsRunning;
  }

  /** `countFromNow` answers what tells how many bytes the jobs have written since. */
  noteJobs(areAtWork: () => boolean, countFromNow?: () => () => number): void {
    this.#areJobsAtWork = areAtWork;
    this.#countFromNow = countFromNow;
  }

  /** Where nobody knows, they may have written any file meanwhile. */
  #countJobWrites(): number {
    this.#jobsWrote += Math.min(this.#countSince?.() ?? DOCUMENT_BYTES, DOCUMENT_BYTES);
    this.#countSince = this.#countFromNow?.();
    return this.#jobsWrote;
  }

  /** What the user saves when nothing runs is no work that something could have cost. */
  isNeeded(): boolean {
    return this.#areCommandsRunning() || (this.#areJobsAtWork?.() ?? false);
  }

  /**
   * Reads what is saved as long as a command or job is at work. A job outlives the application, which then knows nothing of this:
   * beside one, `save` puts the files into a version.
   */
  async follow(
    root: string,
    found: FoundFolder,
    save: (id: string, files: readonly string[], name: string) => Promise<void>,
  ): Promise<void> {
    this.#found = found;
    // Beside a job that runs all day, the next command would find no room.
    if (this.#isFull || this.#watchers.size === 0) this.forget();
    const settle = async () => {
      const files = [...this.#changed];
      this.#changed.clear();
      if (!this.isNeeded()) return this.#stop();
      const saved = await this.read(root, files);
      if (saved.length > 0 && saved.length <= MOST_AT_ONCE && !this.#areCommandsRunning())
        await save(this.#found?.id ?? found.id, saved, NAME);
      this.#timer = this.#changed.size > 0 ? setTimeout(settle, REST_MS).unref() : undefined;
    };
    const note = (folder: string) => (_: string, name: string | null) => {
      if (!name) return;
      this.#changed.add(path.posix.join(folder, name));
      this.#timer ??= setTimeout(settle, REST_MS).unref();
    };
    const watchers = this.#watchers;
    // Beside a job that runs all day, folders come and go.
    await eachInRounds([...found.folders.keys()], (folder) => {
      if (this.#watchers !== watchers || watchers.has(folder) || watchers.size === MOST_FOLDERS) return;
      try {
        const watcher = watch(path.join(root, folder), { persistent: false }, note(folder));
        watchers.set(folder, watcher);
        watcher.on("error", () => {
          watcher.close();
          watchers.delete(folder);
        });
      } catch (error) {
        getLogger("workspace-version").info("%s is not watched: %s", folder, errorMessage(error));
      }
    });
  }

  /** What was saved in a file, the latest first. While commands run, no version has it. */
  statesOf(file: string): readonly SavedState[] {
    return (this.#files.get(file)?.states ?? []).toReversed();
  }

  /** What the files have held since then, each state in its order. */
  savedSince(time: number): ReadonlyMap<string, readonly SavedState[]> {
    const isSince = ({ changedAt }: SavedState) => changedAt >= time - CLOCK_STEP_MS;
    return new Map([...this.#files].map(([file, { states }]) => [file, states.filter(isSince)]));
  }

  /** When the new files had come to their places, as far as that was seen. */
  newFiles(): ReadonlyMap<string, number> {
    return new Map(this.#newFiles);
  }

  #noteNew(root: string, file: string): void {
    if (this.#newFiles.has(file) || this.#newFiles.size === MOST_FILES) return;
    const stats = statOrNull(path.join(root, file));
    if (stats?.isFile()) this.#newFiles.set(file, stats.ctimeMs);
  }

  /** Answers those of the files that hold something new. Never throws. */
  async read(root: string, changed: readonly string[]): Promise<readonly string[]> {
    const found = this.#found;
    if (!found) return [];
    const isKnown = (file: string) => found.stored.has(file) || found.texts.has(file);
    const known = changed.filter(isKnown);
    for (const file of changed) if (!isKnown(file)) this.#noteNew(root, file);
    const jobsWrote = known.length > 0 ? this.#countJobWrites() : 0;
    const reading = examineFiles(root, known).then((files) =>
      mapFew(files, async (file) => ((await this.#readOne(file, found, jobsWrote)) ? file.relative : [])),
    );
    const saved = await reading.catch((error) => {
      getLogger("workspace-version").warn("what was saved is not known: %s", errorMessage(error));
      return [];
    });
    return saved.flat();
  }

  async #readOne(file: ProtectedFile, { id, texts }: FoundFolder, jobsWrote: number): Promise<boolean> {
    const { relative, absolute, changedAt, size, isClosed } = file;
    if (size > DOCUMENT_BYTES || isClosed) return false;
    const known = this.#files.get(relative);
    const isFull = known ? known.states.length >= MOST_STATES : this.#files.size >= MOST_FILES;
    this.#isFull ||= isFull || this.#heldBytes + size > MOST_HELD_BYTES;
    if (isFull || this.#heldBytes + size > MOST_HELD_BYTES) return false;
    const content = await contentOf(absolute);
    const { before, version, states } = known ?? { before: texts.get(relative), version: id, states: [] };
    if (!content || (states.at(-1)?.content ?? before)?.equals(content)) return false;
    this.#heldBytes += content.length;
    this.#files.set(relative, { before, version, states: [...states, { content, changedAt, jobsWrote }] });
    return true;
  }

  /**
   * The files that a command which began at `since`, or a job, has written without what had been saved there, with a version that
   * has that. Each once: whether a program has done it or the user, its command tells.
   */
  async takeLost(store: VersionStore, root: string, command: LookedAt): Promise<readonly LostContent[]> {
    const lost =
      this.#files.size > 0 ? await this.#findLost(store, root, command) : new Map<string, PassedOver>();
    for (const file of lost.keys()) this.#files.delete(file);
    const { id } = this.#found ?? {};
    if (!this.isNeeded()) {
      this.#stop();
      this.forget();
      this.#areJobsAtWork = null;
    }
    if (!id || lost.size === 0) return [];
    const keep = (contentIn: (one: PassedOver) => Buffer) => {
      const contents = new Map([...lost].map(([file, one]) => [file, contentIn(one)]));
      return saveContents(store, id, contents, NAME);
    };
    // Whose lines these are is told by both.
    await keep(({ from }) => from);
    const version = await keep(({ saved }) => saved.content);
    const kept = await mapFew([...lost], async ([file, { saved, from }]) => {
      const { content, changedAt } = saved;
      const ids = { before: await blobIdOf(content), from: await blobIdOf(from) };
      return version ? { file, version, ...ids, changedAt } : [];
    });
    return kept.flat();
  }

  async #findLost(
    store: VersionStore,
    root: string,
    { since, isOthers, mayBeOfCommand, isOfTurn }: LookedAt,
  ): Promise<ReadonlyMap<string, PassedOver>> {
    const present = await examineFiles(root, [...this.#files.keys()]);
    // A program has mostly written them once, and nobody else.
    const rewritten = present.flatMap((one) => {
      const { relative: file, changedAt } = one;
      const saved = this.#files.get(file);
      const isSame = saved?.states.length === 1 && saved.states[0]?.changedAt === changedAt;
      return saved && !isSame && !isOthers(file) ? { ...saved, file, one } : [];
    });
    if (rewritten.length === 0) return new Map();
    const unread = rewritten.filter(({ before }) => !before);
    const read = await mapFew(distinct(unread.map(({ version }) => version)), async (id) => {
      const files = unread.flatMap(({ version, file }) => (version === id ? file : []));
      return [...(await readStored(store, id, files))];
    });
    const stored = new Map(read.flat());
    const jobsWrote = this.#countJobWrites();
    return withDocumentTexts(async (asText) => {
      const lost = await mapFew(rewritten, async ({ file, one, before, states }) => {
        const found = before ?? stored.get(file)?.content;
        const present = await contentOf(one.absolute);
        // A program that writes a file anew leaves its beginning there for a while, or nothing at all.
        const whole = states.filter(
          ({ content }, at) => !isBeginning(content, states[at + 1]?.content ?? present),
        );
        const all = found ? [{ content: found, changedAt: 0, jobsWrote: 0 }, ...whole] : [];
        const { at = -1, read = -1 } =
          (await this.#findPassedOver(all, present, {
            ...{ since, asText, isSave: ({ changedAt }) => !isOfTurn(file, changedAt) },
          })) ?? {};
        const [saved, from] = [all[at], all[read]?.content];
        if (!saved || !from) return [];
        const last = states.at(-1);
        const end = present && last?.content.equals(present) ? last.jobsWrote : jobsWrote;
        const written = (all[at + 1]?.jobsWrote ?? end) - saved.jobsWrote;
        const isOfProgram =
          mayBeOfCommand(one.changedAt) ||
          (mayBeOfJobs(one, saved.changedAt, written) && !isOfTurn(file, one.changedAt));
        return isOfProgram ? ([[file, { saved, from }]] as const) : [];
      });
      return new Map(lost.flat());
    });
  }

  /** The last of the states that was written over, and the one from which that has come. */
  async #findPassedOver(
    states: readonly SavedState[],
    present: Buffer | null,
    look: { readonly since: number; readonly asText: AsText; isSave(state: SavedState): boolean },
  ): Promise<{ readonly at: number; readonly read: number } | undefined> {
    const { since, asText, isSave } = look;
    const now = await asText(present, COMPARED_BYTES);
    if (!now) return undefined;
    const texts = await mapFew(states, ({ content }) => asText(content, COMPARED_BYTES));
    const begun = Math.max(
      states.findLastIndex(({ changedAt }) => changedAt < since - CLOCK_STEP_MS),
      0,
    );
    const pieces = texts.map((text) => text && piecesOf(text));
    const standing = piecesOf(now);
    for (const [at, saved] of [...pieces.entries()].slice(begun + 1).reverse()) {
      // It may have been read between two saves, too.
      const read = distinct([begun, at - 1]).find((index) => {
        const found = pieces[index];
        return (
          found &&
          saved &&
          [pieces[at + 1], standing].every((written = standing) => isPassedOver(found, saved, written))
        );
      });
      if (read !== undefined) return { at, read };
    }
    const saves = new Set(states.flatMap((state, at) => (isSave(state) ? at : [])));
    const at = this.#areJobsAtWork ? findSetBack(texts, now, saves) : -1;
    return at < 0 ? undefined : { at, read: at - 1 };
  }

  /** When the user has had an earlier version back. */
  forget(): void {
    this.#files.clear();
    this.#newFiles.clear();
    this.#heldBytes = 0;
    this.#isFull = false;
  }

  #stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const watchers = this.#watchers;
    this.#watchers = new Map();
    void eachInRounds([...watchers.values()], (watcher) => watcher.close());
  }
}

/**
 * Whether jobs that have written so many bytes since a time can have changed the file. A server mostly prints some lines, and then the
 * user has done it. A file that is older may have been moved there, for which nothing is written.
 */
export const mayBeOfJobs = (
  { size, writtenAt }: Pick<ProtectedFile, "size" | "writtenAt">,
  since: number,
  written: number,
): boolean => written >= size || writtenAt < since - CLOCK_STEP_MS;

/** Makes a version beside the others with what files no longer hold. */
export async function saveContents(
  store: VersionStore,
  id: string,
  contents: ReadonlyMap<string, Buffer>,
  name: string,
): Promise<string | undefined> {
  const scratch = await mkdtemp(path.join(tmpdir(), "tovix-version-"));
  try {
    await mapFew([...contents], ([file, content]) => writeBelow(scratch, file, content));
    return await store.saveBeside?.(id, [...contents.keys()], name, scratch);
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}

const isBeginning = (content: Buffer, next: Buffer | null): boolean =>
  next?.subarray(0, content.length).equals(content) ?? false;

/** To watch a thousand folders takes long enough for the page to wait. */
const eachInRounds = <Item>(items: readonly Item[], work: (item: Item) => void): Promise<void> =>
  loopRounds.run(async () => {
    for (const item of items) {
      await loopRounds.giveWay();
      work(item);
    }
  });

/**
 * The last state that a file has gone back from to an earlier one. -1 where something else stands there: in hours beside a job,
 * the user goes on with what they have saved. `saves` are the places of those that no turn has left there.
 */
function findSetBack(
  states: readonly (Buffer | undefined)[],
  now: Buffer,
  saves: ReadonlySet<number>,
): number {
  const isLost = (before: Buffer, present: Buffer | null, others: readonly (Buffer | undefined)[]) =>
    isWorkLost(
      { before, now: present, found: undefined, isOlder: false, isUsers: true },
      { committed: linesOfAll(others.flatMap((one) => one ?? [])), elsewhere: new Map() },
    );
  const others = states.filter((one) => !one?.equals(now));
  if (isLost(now, null, others)) return -1;
  return states.findLastIndex(
    (one, at) => at > 0 && one && saves.has(at) && isLost(one, now, states.slice(0, at)),
  );
}
