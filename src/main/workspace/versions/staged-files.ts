import { existsSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import { devNull } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { distinct, parseJson, recordsOf } from "../../../shared/values/index.ts";
import {
  ensureWorkFolder,
  errorMessage,
  getLogger,
  repositoriesIn,
  WORK_FOLDER,
  writeFileAtomic,
} from "../../base/index.ts";
import { examine, mapFew, unlessMissing } from "./disk.ts";
import type { GitFinder } from "./find-git.ts";
import { COPIES, idsOf, lastMoveIn, type Made, type ReturnedStash } from "./repository.ts";
import { type Conflict, findUnfinished } from "./unfinished.ts";

/** A file that is staged, in the form in which git takes it back: a line for each entry, and none for no file. */
interface Staged {
  /** As the last commit has it. */
  readonly head: string;
  readonly index: string;
}

type State = Staged | null;

interface Index {
  /** The last commit; empty before the first one. */
  readonly commit: string;
  /** The latest of git's moves from one commit to another. */
  readonly move: string;
  /** By their place in the workspace. */
  readonly staged: ReadonlyMap<string, Staged>;
  /** What git has begun there and not finished: that is staged for its commit. */
  readonly open: OpenMerge | null;
  /** The files that git has staged itself, since a stash came back with a conflict in another. */
  readonly ofGit: readonly string[];
}

interface OpenMerge {
  /** The tree that git has put together for it; empty where it has not. */
  readonly merged: string;
  /** The files in which somebody else has to settle it, or has. */
  readonly conflicts: ReadonlySet<string>;
  /** Where nobody knows these two: the commits that have what git brings. */
  readonly coming: readonly string[];
}

/** What one command has done to the index for one file. */
interface Staging {
  readonly turnId: string;
  /** When its command has ended, which it shares with all else that was staged there. */
  readonly at: number;
  readonly file: string;
  /** The last commit before that. */
  readonly commit: string;
  readonly before: State;
  readonly after: State;
  /** Whether that was before the commit of something that git had begun. */
  readonly isForOpen?: boolean;
}

/** The repositories as a command finds them, by their place in the workspace. Null stands for one that cannot be read. */
export type Indexes = ReadonlyMap<string, Index | null>;

/** By the places of their repositories. */
export type ReturnedStashes = ReadonlyMap<string, readonly ReturnedStash[]>;

/** A file of a turn that goes back. */
export interface FileGoingBack {
  /** As git names it. */
  readonly file: string;
  /** The name by which it was staged, where its repository has gone back to its former place since. */
  readonly stagedAs?: string;
  /** Undefined for a content that is not known. */
  becomes(): Promise<Buffer | null | undefined>;
  /** What goes; undefined where others have written there since, whose work stays. */
  was(): Buffer | null | undefined;
}

/** A repository in which a command has committed. */
export interface Committed {
  /** Its place in the workspace. */
  readonly folder: string;
  /** The last commit before that; empty where it was the first. */
  readonly former: string;
  /** The latest move by then. */
  readonly move: string;
  /** The last commit after that: the same again where the command has come back from another branch. */
  readonly now: string;
  /** What the commit has ended, as in `git merge`. */
  readonly open: OpenMerge | null;
  /** Git is in the middle of one after that. */
  readonly isOpen: boolean;
  /** What others had staged, by its place in the workspace. */
  readonly staged: ReadonlyMap<string, Made>;
  /** The ids of all that was staged as the turn began. */
  readonly stagedThen: ReadonlyMap<string, string>;
}

/** In a repository, all by their places in the workspace. */
export interface StagedByGit {
  readonly folder: string;
  readonly files: readonly string[];
}

/** What others had staged in a file before a command. */
export interface FormerlyStaged {
  /** Its place in the workspace, and that of its repository. */
  readonly file: string;
  readonly folder: string;
  /** The ids of its content there, and in the last commit by then; empty for no file. */
  readonly staged: string;
  readonly committed: string;
  readonly mode?: string;
  /** The id of what is staged there now; undefined where that is as the last commit has it. */
  readonly now: string | undefined;
}

type RunGit = (command: readonly string[], input?: string) => Promise<string>;

/** What would be staged after each step of a trial. */
export type StagedInTrial = Map<string, State>;

const NO_INDEX: Index = { commit: "", move: "", staged: new Map(), open: null, ofGit: [] };
/** It is closed to commands. */
const RECORD = "staged.json";
const MOST_KEPT = 10_000;
const MOST_STASHES = 10;
const TIMEOUT_MS = 10_000;
/** An editor that shows what has changed holds the lock for moments, and a commit whose text is being written for minutes. */
const LOCK_WAIT_MS = 1500;
const LOCK_STEP_MS = 50;
/** Whether this was only announced (`git add -N`) no entry tells, and an empty file would be committed. */
const ANNOUNCED = "announced";
const COMPARE = ["diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", "--relative"];
const ADDABLE = ["ls-files", "-z", "--cached", "--others", "--exclude-standard"];
/** Of an open merge, pick, rebase or revert: the commits whose contents it brings. */
const COMING = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REBASE_HEAD", "REVERT_HEAD^1"];
const DROPPED = ["--objects", "--no-object-names", "--ignore-missing", "--max-count=200"];
const KEPT = ["--not", "--branches", "--remotes", "--tags", "HEAD"];
const SETTINGS = { "core.fsmonitor": "", "core.hooksPath": devNull, "safe.directory": "*" };

/** What commands stage in the user's own repositories, so that it goes back with the files. */
export class StagedFiles {
  readonly #finder: GitFinder;
  readonly #root: string;
  /** Most commands leave the index alone. */
  readonly #read = new Map<string, { readonly stamp: string; readonly index: Index }>();
  #stagings: Promise<Staging[]> | undefined;
  /** What commands have unstaged whose end no model has heard of, with the index as they have left it. */
  #untold: readonly { readonly one: FormerlyStaged; readonly index: Index | null }[] = [];
  /** When a model was last told of a file. */
  readonly #toldAt = new Map<string, number>();

  constructor(finder: GitFinder, root: string) {
    this.#finder = finder;
    this.#root = root;
  }

  /** Before a command. The workspace may be a repository or stand in one, or hold some: `deeper` are further ones. */
  async look(deeper: Iterable<string> = []): Promise<Indexes> {
    const folders = ["", ...(await this.findProjects(deeper))];
    return new Map(await mapFew(folders, async (folder) => [folder, await this.#indexOf(folder)] as const));
  }

  /** The folders with a repository of their own, as far as these are known or stand right in the workspace. */
  async findProjects(deeper: Iterable<string> = []): Promise<readonly string[]> {
    const entries = await readdir(this.#root, { withFileTypes: true });
    const inside = entries.flatMap((entry) => (entry.isDirectory() ? entry.name : []));
    const folders = distinct([...inside, ...(await this.#submodules()), ...deeper]);
    const found = await mapFew(folders, async (folder) =>
      (await examine(path.join(this.#root, folder, ".git"))) ? folder : [],
    );
    return found.flat();
  }

  /** They may stand deeper. */
  async #submodules(): Promise<string[]> {
    const list = (await unlessMissing(readFile(path.join(this.#root, ".gitmodules"), "utf8"))) ?? "";
    const places = [...list.matchAll(/^\s*path\s*=\s*(.+?)\s*$/gm)].map(([, place = ""]) => place);
    return places.map((place) => path.posix.join("/", place).slice(1));
  }

  /**
   * After it, with the stashes that have `returned` since, by their repository: of what was staged in them, nobody else may know
   * that it is the user's. Never throws.
   */
  async note(turnId: string, earlier: Indexes, returned: ReturnedStashes = new Map()): Promise<void> {
    const stagings = this.#recall();
    const at = Date.now();
    const noting = this.look(earlier.keys()).then(async (indexes) => {
      const found = [...indexes].flatMap(([folder, now]) => {
        const known = earlier.has(folder) ? earlier.get(folder) : NO_INDEX;
        if (!known || !now || known === now) return [];
        return distinct([...known.staged.keys(), ...now.staged.keys()]).flatMap((file) => {
          const [before, after] = [known.staged.get(file) ?? null, now.staged.get(file) ?? null];
          const { commit, open } = known;
          return isSame(before, after)
            ? []
            : { turnId, at, file, commit, before, after, isForOpen: open !== null };
        });
      });
      const all = await stagings;
      const ofGit = [...earlier.values()].flatMap((known) =>
        (known?.ofGit ?? []).flatMap((file): Staging[] => {
          const after = known?.staged.get(file) ?? null;
          const isKnown = after && all.some((one) => [one.before, one.after].some(holds(idIn(after.index))));
          return isKnown ? [] : [{ turnId: "", at, file, commit: "", before: null, after }];
        }),
      );
      const inStashes = [...returned].flatMap(([folder, stashes]) =>
        stagedIn(folder, stashes).flatMap(({ file, staged, committed }): Staging[] => {
          const isKnown = all.some((one) => one.file === file && [one.before, one.after].some(holds(staged)));
          const before = { head: entryOf("100644", committed), index: entryOf("100644", staged) };
          return isKnown ? [] : [{ turnId: "", at, file, commit: "", before, after: null }];
        }),
      );
      if (found.length + inStashes.length + ofGit.length === 0) return all;
      const kept = [...all, ...ofGit, ...inStashes, ...found].slice(-MOST_KEPT);
      writeFileAtomic(this.#record(true), JSON.stringify(kept), { isExpendable: true });
      return kept;
    });
    this.#stagings = noting.catch((error) => {
      getLogger("workspace-version").warn("what a command has staged is not kept: %s", errorMessage(error));
      return stagings;
    });
    await this.#stagings;
  }

  /**
   * After `note`: the repositories in which the command may have committed, be it on another branch, with what others had staged there
   * and is staged no more. `begun` is how the turn has found them.
   */
  async findCommitted(earlier: Indexes, begun: Indexes): Promise<readonly Committed[]> {
    const all = await this.#recall();
    const found = await mapFew([...earlier], async ([folder, known]) => {
      if (!known) return [];
      const now = await this.#indexOf(folder);
      if (!now || (now.commit === known.commit && now.move === known.move)) return [];
      // A merge has to be committed with all that is staged.
      const mayBeTheirs = known.open ? [] : [...known.staged];
      const staged = mayBeTheirs.flatMap(([file, state]): [string, Made][] => {
        if (state.index === ANNOUNCED || isSame(now.staged.get(file) ?? null, state)) return [];
        const theirs = stagedByOthers(all, file, [state, begun.get(folder)?.staged.get(file)]);
        return theirs ? [[file, [idIn(theirs.head), idIn(theirs.index)]]] : [];
      });
      const then = [...(begun.get(folder)?.staged ?? [])].map(
        ([file, { index }]) => [file, idIn(index)] as const,
      );
      const found = { staged: new Map(staged), stagedThen: new Map(then) };
      const { commit: former, move, open } = known;
      return { folder, former, move, now: now.commit, open, isOpen: now.open !== null, ...found };
    });
    return found.flat();
  }

  /** After a command: what git has staged itself meanwhile, since a stash came back with a conflict in another file. */
  async findStagedByGit(earlier: Indexes): Promise<readonly StagedByGit[]> {
    return mapFew([...earlier], async ([folder, known]) => {
      const now = await this.#indexOf(folder);
      return { folder, files: (now?.ofGit ?? []).filter((file) => !known?.staged.has(file)) };
    });
  }

  /**
   * What others have staged in the repository of a folder, and its next commit takes in. None while git is merging, whose commit
   * needs all of it.
   */
  async findOthers(folder: string, begun: Indexes | undefined): Promise<readonly string[]> {
    const place = this.repositoryOf(folder);
    const [all, now] = [await this.#recall(), await this.#indexOf(place)];
    if (!now || now.open) return [];
    const found = begun?.get(place);
    const earlier = found?.commit === now.commit ? found.staged : undefined;
    return [...now.staged].flatMap(([file, state]) =>
      state.index !== ANNOUNCED && stagedByOthers(all, file, [state, earlier?.get(file)]) ? file : [],
    );
  }

  /** What a commit of all would have, by its place in the workspace. */
  async findAddable(folder: string): Promise<readonly string[]> {
    const { output } = await this.#run(folder, [...ADDABLE]);
    return output.split("\0").flatMap((name) => (name ? path.posix.join(folder, name) : []));
  }

  /**
   * After `note`: what others had staged, and git kept as a command began: in the index, in the stashes that have `returned`
   * since, or in a commit that no branch has any more. Not what is staged now, or of which a model was told meanwhile.
   */
  async findReplaced(
    { earlier, begun }: { readonly earlier: Indexes; readonly begun: number },
    returned: ReturnedStashes,
  ): Promise<readonly FormerlyStaged[]> {
    const all = await this.#recall();
    const found = await mapFew([...earlier], async ([folder, known]) => {
      const now = await this.#indexOf(folder);
      if (!known || !now) return [];
      // A merge has staged what it needs for its commit.
      const inIndex = [...(known === now || known.open ? [] : known.staged)].flatMap(([file, state]) => {
        return state.index === ANNOUNCED ? [] : [{ file, ...formerly(state) }];
      });
      // Where the user has staged or committed something since, they have seen it.
      const untold = this.#untold.flatMap(({ one, index }) => {
        const [then, before] = [index, known].map((state) => state?.staged.get(one.file) ?? null);
        return one.folder === folder && index?.commit === known.commit && isSame(then ?? null, before ?? null)
          ? one
          : [];
      });
      const dropped = known.commit === now.commit ? [] : await this.#findDropped(folder, known.commit, all);
      const inStashes = stagedIn(folder, returned.get(folder) ?? []);
      const replaced = [...dropped, ...untold, ...inStashes, ...inIndex].filter((one) => {
        const isTold = (this.#toldAt.get(one.file) ?? 0) > begun;
        return !isTold && !holds(one.staged)(now.staged.get(one.file) ?? null);
      });
      const others = replaced.filter(({ file, staged }) => !isOfCommand(all, file, staged));
      return [...new Map(others.map((one) => [one.file, one])).values()].map((one): FormerlyStaged => {
        const state = now.staged.get(one.file);
        return { ...one, folder, now: state && idIn(state.index) };
      });
    });
    return found.flat();
  }

  /** What others had staged last in each file, and only commits have that went with this one from all branches. */
  async #findDropped(folder: string, commit: string, all: readonly Staging[]) {
    if (!commit || all.length === 0) return [];
    const { output } = await this.#run(folder, ["rev-list", ...DROPPED, commit, ...KEPT]);
    const dropped = new Set(output.split("\n").filter(Boolean));
    const stagings = new Map<string, Staging[]>();
    for (const one of dropped.size > 0 ? all : []) {
      const known = stagings.get(one.file);
      if (known) known.push(one);
      else stagings.set(one.file, [one]);
    }
    return [...stagings].flatMap(([file, own]) => {
      const latest = own.findLast(({ before, isForOpen }) => {
        const isStaged = before && before.index !== ANNOUNCED && !isForOpen;
        return isStaged && !isOfCommand(own, file, idIn(before.index));
      })?.before;
      const isDropped = latest && dropped.has(idIn(latest.index)) && this.#repositoryOf(file) === folder;
      return isDropped ? { file, ...formerly(latest) } : [];
    });
  }

  /** For a command that was stopped: the next one tells of it, in whichever conversation. */
  async keepUntold(replaced: readonly FormerlyStaged[]): Promise<void> {
    this.#untold = await mapFew(replaced, async (one) => ({ one, index: await this.#indexOf(one.folder) }));
  }

  /** A model knows now what has become of what others had staged there. */
  noteTold(files: readonly string[]): void {
    for (const file of files) this.#toldAt.set(file, Date.now());
  }

  /**
   * Takes back what commands have staged of these files, be it in a later turn, as far as nobody has staged anything else since.
   * Whatever else is staged stays, as does a merge that is open. Answers the files of which something stays staged that may be
   * the turn's work. With `trial` nothing changes.
   */
  async takeBack(
    turnId: string,
    files: readonly FileGoingBack[],
    trial?: StagedInTrial,
  ): Promise<ReadonlySet<string>> {
    const stagings = new Map<string, Staging[]>();
    const going = new Map(files.map((one) => [one.stagedAs ?? one.file, one]));
    for (const one of await this.#recall()) {
      const file = going.get(one.file);
      if (file && (one.turnId === turnId || (one.after && (await isContent(one.after, whatWent(file))))))
        stagings.set(file.file, [one, ...(stagings.get(file.file) ?? [])]);
    }
    const staying = new Set<string>();
    for (const [folder, own] of this.#byRepository(files)) {
      const index = await this.#indexOf(folder);
      if (!index) for (const { file } of own) staying.add(file);
      if (!index) continue;
      const conflicts = (await this.#unfinishedIn(folder)) ? await this.#conflictsIn(folder) : null;
      const changes = new Map<string, { readonly now: State; readonly earlier: State }>();
      for (const { file, becomes } of own) {
        const now = trial?.has(file) ? (trial.get(file) ?? null) : (index.staged.get(file) ?? null);
        // Git begins only where nothing is staged: its next commit must not take in what was before.
        const known = (stagings.get(file) ?? []).map((one) =>
          conflicts && !one.isForOpen ? { ...one, before: null } : one,
        );
        const state = { now, commit: index.commit };
        const { earlier, isWhole } = conflicts
          ? await this.#beforeInMerge(folder, state, known, await becomes(), conflicts.get(file))
          : await this.#before(folder, state, known);
        if (!isSame(now, earlier)) changes.set(file, { now, earlier });
        const isOpen = earlier !== null && !isWhole && earlier.index !== ANNOUNCED;
        if (isOpen && !(await isContent(earlier, await becomes()))) staying.add(file);
      }
      const isDone =
        changes.size === 0 ||
        (await (trial ? this.#isFree(folder) : this.#write(folder, changes, index.commit.length)));
      for (const [file, { earlier }] of changes)
        if (isDone) trial?.set(file, earlier);
        else staying.add(file);
    }
    return staying;
  }

  /** By their files, what git has begun where these lie and not finished, as in `git merge`. */
  async findOpen(files: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const open = new Map<string, string>();
    for (const [folder, own] of this.#byRepository(files.map((file) => ({ file })))) {
      const operation = await this.#unfinishedIn(folder);
      for (const { file } of operation ? own : []) open.set(file, operation ?? "");
    }
    return open;
  }

  /**
   * Takes back what else was staged by the commands that had staged these files, which go back: nobody would think of it at the next
   * commit. Where any of it `isWork` of the assistant's, only the former name of a renamed file goes back, since the rest is still
   * meant, and none while git is merging, whose commit needs it. Answers the files that stay staged. With `isTrial` nothing changes.
   */
  async takeRestBack(
    files: readonly string[],
    isWork: (file: string) => boolean,
    { isTrial = false } = {},
  ): Promise<readonly string[]> {
    const all = await this.#recall();
    const going = new Set(files);
    const staying: string[] = [];
    for (const [folder] of this.#byRepository(files.map((file) => ({ file })))) {
      const index = (await this.#unfinishedIn(folder)) ? null : await this.#indexOf(folder);
      const recent = all.filter(({ commit }) => commit === index?.commit);
      const own = recent.filter(({ file }) => going.has(file));
      const commands = new Set(own.map(({ at }) => at));
      // No work is left where a file stands that is gone to git, or the other way round.
      const isLeft = ({ file, after }: Staging) =>
        (after?.index !== "") === existsSync(path.join(this.#root, file));
      const beside = recent.filter(
        (one) => commands.has(one.at) && one.after && (!going.has(one.file) || (!isTrial && !isLeft(one))),
      );
      for (const one of beside)
        if (commands.has(one.at) && isLeft(one) && isWork(one.file)) commands.delete(one.at);
      const meant = beside.filter(
        (one) =>
          (commands.has(one.at) ||
            own.some(({ at, after }) => at === one.at && isRenamed(one.after, after))) &&
          // What others had staged before, a command may only have brought back from a stash.
          isOfCommand(all, one.file, idIn(one.after?.index ?? "")),
      );
      const changes = new Map<string, { readonly now: State; readonly earlier: State }>();
      for (const file of distinct(meant.map((one) => one.file))) {
        const now = index?.staged.get(file) ?? null;
        const stagings = meant.filter((one) => one.file === file).reverse();
        const { earlier } = await this.#before(folder, { now, commit: index?.commit ?? "" }, stagings);
        if (!isSame(now, earlier)) changes.set(file, { now, earlier });
      }
      const isDone =
        changes.size === 0 ||
        (await (isTrial ? this.#isFree(folder) : this.#write(folder, changes, index?.commit.length ?? 0)));
      if (!isDone) staying.push(...changes.keys());
    }
    return staying;
  }

  #byRepository<One extends { readonly file: string }>(files: readonly One[]): ReadonlyMap<string, One[]> {
    const folders = new Map<string, One[]>();
    for (const one of files) {
      const folder = this.#repositoryOf(one.file);
      folders.set(folder, [...(folders.get(folder) ?? []), one]);
    }
    return folders;
  }

  /** As in `git merge`. */
  async #unfinishedIn(folder: string): Promise<string | undefined> {
    const store = this.#storeOf(folder);
    return store && (await findUnfinished(store))?.operation;
  }

  /** Those of what is being merged, also the resolved ones: git keeps their sides until that is over. */
  async #conflictsIn(folder: string): Promise<ReadonlyMap<string, string>> {
    const conflicts = new Map<string, string>();
    for (const kind of ["--resolve-undo", "--unmerged"])
      for (const [file, entries] of await this.#entriesOf(folder, kind))
        conflicts.set(path.posix.join(folder, file), entries);
    return conflicts;
  }

  /** By their places in the repository. The resolved ones too, as long as git knows of them. */
  async findConflicts(folder: string): Promise<ReadonlyMap<string, Conflict>> {
    const open = await this.#entriesOf(folder, "--unmerged");
    const resolved = await this.#entriesOf(folder, "--resolve-undo");
    return new Map(
      [...resolved, ...open].map(([file, sides]) => [file, { sides, isOpen: open.has(file) }] as const),
    );
  }

  async #entriesOf(folder: string, kind: string): Promise<ReadonlyMap<string, string>> {
    const { output } = await this.#run(folder, ["ls-files", kind, "-z"]);
    const entries = new Map<string, string>();
    for (const record of output.split("\0").filter(Boolean)) {
      const [entry = "", file = ""] = record.split("\t");
      entries.set(file, [entries.get(file), entry].filter(Boolean).join("\n"));
    }
    return entries;
  }

  /** What was staged before the turn. Not `isWhole` where somebody else has staged something in between, or the turn nothing. */
  async #before(
    folder: string,
    { now, commit }: { readonly now: State; readonly commit: string },
    latestFirst: readonly Staging[] = [],
  ): Promise<{ earlier: State; isWhole: boolean }> {
    const other = latestFirst.findIndex(({ before, after }, index) => {
      const later = latestFirst[index - 1];
      // Of two commands that have run together, each has seen the same.
      if (later && isSame(before, later.before) && isSame(after, later.after)) return false;
      return !isSame(after, later ? later.before : now);
    });
    const own = other < 0 ? latestFirst : latestFirst.slice(0, other);
    const first = own.at(-1);
    const isWhole = other < 0 && first !== undefined;
    if (!first?.before || first.commit === commit) return { earlier: first ? first.before : now, isWhole };
    // What has been committed since stays, and a merge is over with its commit.
    const file = first.file;
    const head = now ? now.head : await this.#committed(folder, file);
    const isStillOpen = head === first.before.head && !/ [123]$/m.test(first.before.index);
    return { earlier: isStillOpen ? first.before : null, isWhole };
  }

  /** The same while git is merging, which brings what nobody here has written: the commit must not lack that. */
  async #beforeInMerge(
    folder: string,
    state: { readonly now: State; readonly commit: string },
    known: readonly Staging[],
    content: Buffer | null | undefined,
    conflict: string | undefined,
  ): Promise<{ earlier: State; isWhole: boolean }> {
    const { now } = state;
    const before = await this.#before(folder, state, await sinceItWas(content, now, known));
    const [latest] = known;
    if (before.earlier || !latest) return before;
    const head = now ? now.head : await this.#committed(folder, latest.file);
    if (conflict) return { earlier: { head, index: conflict }, isWhole: true };
    return (await isContent({ head, index: head }, content)) ? before : { earlier: now, isWhole: false };
  }

  async #committed(folder: string, file: string): Promise<string> {
    const { output } = await this.#run(folder, [
      "ls-tree",
      "-z",
      "HEAD",
      "--",
      path.posix.relative(folder, file),
    ]);
    const [mode = "", , id = ""] = output.split("\t")[0]?.split(" ") ?? [];
    return entryOf(mode, id);
  }

  /** False while git is at work there. */
  async #write(
    folder: string,
    changes: ReadonlyMap<string, { readonly now: State; readonly earlier: State }>,
    idLength: number,
  ): Promise<boolean> {
    // Unlike all others, this command takes names as the whole repository has them.
    const prefix = (await this.#run(folder, ["rev-parse", "--show-prefix"])).output.replace(/\n$/, "");
    const gone: string[] = [];
    const put: string[] = [];
    const announced: string[] = [];
    for (const [file, { now, earlier }] of changes) {
      const name = path.posix.relative(folder, file);
      gone.push(`0 ${"0".repeat(idLength || 40)}\t${prefix}${name}\0`);
      if (earlier?.index === ANNOUNCED) announced.push(name);
      else
        for (const entry of (earlier ? earlier.index : (now?.head ?? "")).split("\n"))
          if (entry) put.push(`${entry}\t${prefix}${name}\0`);
    }
    const until = Date.now() + LOCK_WAIT_MS;
    for (;;) {
      const input = [...gone, ...put].join("");
      const { failure, said } = await this.#run(folder, ["update-index", "-z", "--index-info"], input);
      if (!failure && announced.length === 0) return true;
      if (!failure)
        return !(await this.#run(folder, ["add", "--force", "--intent-to-add", "--", ...announced])).failure;
      if (!said.includes(".lock") || Date.now() > until) {
        getLogger("workspace-version").warn("rejected changes stay staged: %s", said || failure);
        return false;
      }
      await pause(LOCK_STEP_MS);
    }
  }

  async #isFree(folder: string): Promise<boolean> {
    const lock = path.join(this.#storeOf(folder) ?? "", "index.lock");
    for (const until = Date.now() + LOCK_WAIT_MS; existsSync(lock); await pause(LOCK_STEP_MS))
      if (Date.now() > until) return false;
    return true;
  }

  /** The place of the repository in which a folder lies. */
  repositoryOf(folder: string): string {
    return this.#repositoryOf(path.posix.join(folder, "any"));
  }

  #repositoryOf(file: string): string {
    const folder = path.posix.dirname(file);
    if (folder === "." || folder.startsWith("..")) return "";
    return existsSync(path.join(this.#root, folder, ".git")) ? folder : this.#repositoryOf(folder);
  }

  /** Where git keeps the state of a folder. One around the workspace may be the repository. */
  #storeOf(folder: string): string | undefined {
    const repositoryOf = repositoriesIn(path.parse(this.#root).root);
    return repositoryOf(path.join(this.#root, folder, ".git"))?.store;
  }

  /** Null for one that cannot be read. */
  async #indexOf(folder: string): Promise<Index | null> {
    const store = this.#storeOf(folder);
    if (!store || !(await this.#finder.present())) return NO_INDEX;
    const marks = await mapFew(["index", "HEAD", "logs/HEAD"], (name) => examine(path.join(store, name)));
    const stamp = marks[1]
      ? marks.map((stats) => `${stats?.ino}:${stats?.ctimeMs}:${stats?.size}`).join()
      : "";
    const known = this.#read.get(folder);
    if (stamp && known?.stamp === stamp) return known.index;
    const index = await this.#readIndex(folder);
    if (index && stamp) this.#read.set(folder, { stamp, index });
    return index;
  }

  async #readIndex(folder: string): Promise<Index | null> {
    const commit = (await this.#run(folder, ["rev-parse", "--quiet", "--verify", "HEAD"])).output.trim();
    const tree = commit || (await this.#run(folder, ["hash-object", "-t", "tree", "--stdin"])).output.trim();
    const compared = await this.#run(folder, [...COMPARE, tree]);
    if (compared.failure) return null;
    const staged = new Map<string, Staged>();
    const kinds = new Map<string, string>();
    const records = compared.output.split("\0");
    for (const [index, record] of records.entries()) {
      const file = records[index + 1];
      const [, headMode, mode, headId, id, kind] = /^:(\d+) (\d+) (\w+) (\w+) (\w)/.exec(record) ?? [];
      if (index % 2 === 1 || !file || !headMode || !mode || !headId || !id || !kind) continue;
      kinds.set(file, kind);
      staged.set(file, { head: entryOf(headMode, headId), index: entryOf(mode, id) });
    }
    const put = (file: string, entry: string) =>
      staged.set(file, { head: staged.get(file)?.head ?? "", index: entry });
    if ([...kinds.values()].includes("A")) {
      const { output } = await this.#run(folder, [...COMPARE, "--ita-invisible-in-index", tree]);
      const whole = new Set(output.split("\0"));
      for (const [file, kind] of kinds) if (kind === "A" && !whole.has(file)) put(file, ANNOUNCED);
    }
    if ([...kinds.values()].includes("U"))
      for (const [file, entries] of await this.#entriesOf(folder, "--unmerged")) put(file, entries);
    const isOpen = staged.size > 0 && (await this.#unfinishedIn(folder));
    const isByGit = !isOpen && [...kinds.values()].includes("U") && (await this.#hasStashConflict(folder));
    const users = isByGit ? await this.#stagedInStashes(folder) : new Set();
    const ofGit = isByGit
      ? [...staged].flatMap(([file, { index }]) =>
          kinds.get(file) === "U" || users.has(idIn(index)) ? [] : path.posix.join(folder, file),
        )
      : [];
    return {
      commit,
      move: await lastMoveIn(this.#storeOf(folder) ?? ""),
      staged: new Map([...staged].map(([file, one]) => [path.posix.join(folder, file), one])),
      open: isOpen ? await this.#openIn(folder) : null,
      ofGit,
    };
  }

  /**
   * Whether a stash has left the conflict. Git writes down in the same place what it has put together for a squashed merge or a pick that is
   * not to be committed, and then a message for their commit, which needs all that is staged.
   */
  async #hasStashConflict(folder: string): Promise<boolean> {
    const store = this.#storeOf(folder) ?? "";
    const [merged, message] = await mapFew(["AUTO_MERGE", "MERGE_MSG"], (name) =>
      examine(path.join(store, name)),
    );
    return merged ? !message || message.mtimeMs < merged.mtimeMs : false;
  }

  /** The ids of what was staged as the stashes were made. */
  async #stagedInStashes(folder: string): Promise<ReadonlySet<string>> {
    const { output } = await this.#run(folder, ["log", "--walk-reflogs", "--format=%P", "refs/stash", "--"]);
    const stashes = output.split("\n").filter(Boolean).slice(0, MOST_STASHES);
    const found = await mapFew(stashes, async (parents) => {
      const [base = "", index = ""] = parents.split(" ");
      const changed = await this.#run(folder, ["diff-tree", "-r", "-z", "--no-renames", base, index]);
      const records = changed.output.matchAll(/:\d+ (\d+) \w+ (\w+) \w\0/g);
      return [...records].map(([, mode = "", id = ""]) => idIn(entryOf(mode, id)));
    });
    return new Set(found.flat());
  }

  async #openIn(folder: string): Promise<OpenMerge> {
    const idOf = async (name: string) =>
      (await this.#run(folder, ["rev-parse", "--quiet", "--verify", name])).output.trim();
    const store = this.#storeOf(folder) ?? "";
    const [merged, begun] = [await examine(path.join(store, "AUTO_MERGE")), await findUnfinished(store)];
    // Then a stash has come back since, and git has put its work together with the rest in the same place.
    if (merged && begun && merged.mtimeMs > begun.at)
      return { merged: "", conflicts: new Set(), coming: (await mapFew(COMING, idOf)).filter(Boolean) };
    const conflicts = new Set((await this.#conflictsIn(folder)).keys());
    return { merged: await idOf("AUTO_MERGE"), conflicts, coming: [] };
  }

  /**
   * Makes the same commit anew with other contents of some files, null for none. Answers its id; empty where that has failed.
   * Nothing leads to it until somebody takes it for the old one.
   */
  commitWith(folder: string, commit: string, contents: ReadonlyMap<string, Buffer | null>): Promise<string> {
    return this.#makeWith(folder, commit, contents, async (tree, run) => {
      const [, head = "", message = ""] =
        /^tree \w+\n(.*?)\n\n(.*)$/s.exec(await run(["cat-file", "commit", commit])) ?? [];
      // Its signature is for the old one.
      const unsigned = `${head}\n`.replace(/^gpgsig\S* .*\n(?: .*\n)*/gm, "");
      const made = `tree ${tree}\n${unsigned}\n${message}`;
      return (await run(["hash-object", "-t", "commit", "-w", "--stdin"], made)).trim();
    });
  }

  /** The same for the files of the last commit alone, from which they can be staged. They have these `modes`. */
  async treeWith(
    folder: string,
    contents: ReadonlyMap<string, Buffer | null>,
    modes: ReadonlyMap<string, string>,
  ): Promise<string> {
    const commit = (await this.#indexOf(folder))?.commit;
    if (!commit) return "";
    // Whichever command stages it again, it is the user's.
    const staged = await mapFew([...contents], async ([name, content]): Promise<Staging> => {
      const [id = ""] = await idsOf(content);
      const before = { head: "", index: entryOf("100644", id) };
      return {
        turnId: "",
        at: Date.now(),
        file: path.posix.join(folder, name),
        commit: "",
        before,
        after: null,
      };
    });
    const known = await this.#recall();
    this.#stagings = Promise.resolve([...known, ...staged]);
    return this.#makeWith(folder, commit, contents, async (tree) => tree, modes);
  }

  async #makeWith(
    folder: string,
    commit: string,
    contents: ReadonlyMap<string, Buffer | null>,
    make: (tree: string, run: RunGit) => Promise<string>,
    ownModes?: ReadonlyMap<string, string>,
  ): Promise<string> {
    ensureWorkFolder(this.#root, COPIES);
    const index = path.join(this.#root, WORK_FOLDER, COPIES, `index-${commit}`);
    const run: RunGit = async (command, input) => {
      const { output, failure } = await this.#run(folder, command, input, { GIT_INDEX_FILE: index });
      if (failure) throw new Error(failure);
      return output;
    };
    try {
      await run(["read-tree", commit]);
      // The commit may lack a file that comes back.
      const listed = await mapFew([`${commit}~`, commit], (one) =>
        this.#run(folder, ["ls-tree", "-r", "-z", one]),
      );
      const modes = new Map(
        listed.flatMap(({ output }) =>
          output.split("\0").map((entry) => {
            const [mode = "", name = ""] = entry.split(/ .*?\t/s);
            return [name, mode] as const;
          }),
        ),
      );
      const entries = await mapFew([...contents], async ([name, content]) => {
        if (!content) return `0 ${"0".repeat(commit.length)}\t${name}\0`;
        const [id = ""] = await idsOf(content);
        const isThere = !(await this.#run(folder, ["cat-file", "-e", id])).failure;
        const kept = isThere ? id : (await run(["hash-object", "-w", "--stdin"], content.toString())).trim();
        // Only text is handed over as it is.
        if (kept !== id) throw new Error("another encoding");
        return `${ownModes?.get(name) ?? modes.get(name) ?? "100644"} ${id}\t${name}\0`;
      });
      await run(["update-index", "-z", "--index-info"], entries.join(""));
      return await make((await run(["write-tree"])).trim(), run);
    } catch (error) {
      getLogger("workspace-version").warn("no way back for the user's work in git: %s", errorMessage(error));
      return "";
    } finally {
      await rm(index, { force: true });
    }
  }

  async #run(
    folder: string,
    command: readonly string[],
    input = "",
    more: Readonly<Record<string, string>> = {},
  ) {
    const git = await this.#finder.present();
    if (!git) return { output: "", said: "", failure: "no git" };
    const settings = Object.entries(SETTINGS).flatMap(([key, value], index) => [
      [`GIT_CONFIG_KEY_${index}`, key],
      [`GIT_CONFIG_VALUE_${index}`, value],
    ]);
    const env = {
      ...git.env,
      ...Object.fromEntries(settings),
      GIT_CONFIG_COUNT: String(Object.keys(SETTINGS).length),
      // A stranger's settings may name a program that fetches what is missing.
      GIT_ALLOW_PROTOCOL: "none",
      GIT_LITERAL_PATHSPECS: "1",
      GIT_NO_LAZY_FETCH: "1",
      GIT_OPTIONAL_LOCKS: "0",
      LC_ALL: "C",
      ...more,
    };
    const cwd = path.join(this.#root, folder);
    return git.run({ executable: git.executable, command, input, env, cwd, timeout: TIMEOUT_MS });
  }

  #record(isWritten = false): string {
    if (isWritten) ensureWorkFolder(this.#root, COPIES);
    return path.join(this.#root, WORK_FOLDER, COPIES, RECORD);
  }

  #recall(): Promise<Staging[]> {
    this.#stagings ??= unlessMissing(readFile(this.#record(), "utf8")).then(
      (text) => recordsOf(parseJson(text)) as unknown as Staging[],
      () => [],
    );
    return this.#stagings;
  }
}

/** Some are too large to be read. */
function whatWent(file: FileGoingBack): Buffer | null | undefined {
  try {
    return file.was();
  } catch {
    return undefined;
  }
}

/** What was staged on top of the content, where that was staged itself: a merge brings what nobody here has written. */
async function sinceItWas(
  content: Buffer | null | undefined,
  now: State,
  latestFirst: readonly Staging[],
): Promise<readonly Staging[]> {
  const states = [now, ...latestFirst.map(({ before }) => before)];
  for (const [count, state] of states.entries())
    if (state && (await isContent(state, content))) return latestFirst.slice(0, count);
  return latestFirst;
}

const entryOf = (mode: string, id: string): string => (!id || /^0+$/.test(mode) ? "" : `${mode} ${id} 0`);

const idIn = (entry: string): string => entry.split(" ")[1] ?? "";

const formerly = ({ head, index }: Staged) => {
  const [mode = "", staged = ""] = index.split(" ");
  return { mode, staged, committed: idIn(head) };
};

const holds =
  (id: string) =>
  (state: State): boolean =>
    state !== null && idIn(state.index) === id;

/** Whether a command was the first to stage this content there. */
function isOfCommand(all: readonly Staging[], file: string, id: string): boolean {
  const first = all.find((one) => one.file === file && [one.before, one.after].some(holds(id)));
  return first !== undefined && !holds(id)(first.before);
}

/** Where a command has merged into what they had staged, an earlier state has that. */
const stagedByOthers = (all: readonly Staging[], file: string, states: readonly (Staged | undefined)[]) =>
  states.find((state) => state && state.index !== ANNOUNCED && !isOfCommand(all, file, idIn(state.index)));

const stagedIn = (folder: string, stashes: readonly ReturnedStash[]) =>
  stashes.flatMap((stash) =>
    [...stash.staged].map(([name, [committed, staged]]) => {
      return { file: path.posix.join(folder, name), staged, committed };
    }),
  );

const isSame = (one: State, other: State): boolean => one?.index === other?.index;

/** Whether git has given the one file the other's name. */
const isRenamed = (gone: State, added: State): boolean =>
  gone?.index === "" && idIn(gone.head) === idIn(added?.index ?? "");

const isContent = async ({ index }: Staged, content: Buffer | null | undefined): Promise<boolean> =>
  index !== ANNOUNCED && (await idsOf(content)).includes(idIn(index));
