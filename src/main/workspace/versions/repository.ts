import type { Stats } from "node:fs";
import { copyFile, link, mkdir, readdir, rm, utimes } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { GIT_AUTOSTASHES } from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { ensureWorkFolder, renameWithRetry, WORK_FOLDER } from "../../base/index.ts";
import { mergeTexts } from "../merge.ts";
import { blobIdOf, contentOf, examine, mapFew, unlessMissing } from "./disk.ts";
import type { GitProgram } from "./find-git.ts";
import { KnownMoves } from "./known-moves.ts";
import { linesOfAll } from "./lost-files.ts";
import { RENAMES, renamesIn } from "./moved-files.ts";
import { CLOCK_STEP_MS } from "./policy.ts";
import type { CommandTimes } from "./rewritten-settings.ts";
import {
  type Conflict,
  findUnfinished,
  gitIn,
  printStash,
  type UnfinishedWork,
  wordInShell,
} from "./unfinished.ts";

/** Below the work folder. */
export const COPIES = "version-repositories";
const TIMEOUT_MS = 60_000;
const RECORDS = [
  "-z",
  "-m",
  "--format=",
  "--raw",
  "--no-abbrev",
  "--no-renames",
  "--max-count=200",
  "--ignore-missing",
  // The settings may name the program that checks them, and a command may have written those.
  "--no-show-signature",
];
/** Of all branches, but not of what is stashed. */
const RECENT = [...RECORDS, "--branches", "--remotes", "HEAD", "--"];

const COMPARE_COMMITS = ["diff-tree", "--stdin", "--root", "-r", "-z", "--no-abbrev"];
const COMPARE_TREES = ["diff-tree", "-r", "-z", "--no-abbrev", "--no-renames"];
/** Of a merge, what is in none of its sides. */
const TOUCHED_BY_COMMITS = [
  ...["diff-tree", "--stdin", "--root", "-r", "-c", "-z"],
  ...["--no-renames", "--no-commit-id", "--name-only"],
];
/** How git notes a commit that was made in this repository, beside those that it only checked out. */
const MADE_HERE = /^(?:(?:commit|cherry-pick|revert|am)\b|.*\((?:pick|continue|squash|fixup|reword|edit)\))/;

/** Those into which something may come that stood in the files: what git picks by itself, it makes of commits alone. */
const MADE_OF_FILES = /^(?:commit|am)\b/;
/** So may it where a rebase has waited for somebody. */
const GOES_ON = /\(continue\)/;
/** Those with nothing of others' commits in them. */
const MADE_ANEW = /^commit(?: \((?:initial|amend)\))?:/;

/** What git writes around the two sides of a conflict. */
const CONFLICT_MARK = /^(?:<{7} .*|\|{7}(?: .*)?|={7}|>{7} .*)$/;
/** A text that has both still holds a conflict. */
const BOTH_ENDS = ["-e", "^<<<<<<< ", "-e", "^>>>>>>> "];
/** Windows takes no command of more than 32,767 letters. */
const NAMED_LETTERS = 20_000;
/** So many states of a file are read. */
const COMPARED_STATES = 50;
/** So many changes of a file are tried out. */
const MOST_MADE = 10;
/** One command may switch branches a few times. */
const LATEST_TIPS = 10;
/** So many commits of a push are looked at. */
const MOST_SENT = 1000;
/** What a push may be told to send instead of single branches. */
const ALL_OF = ["--branches", "--tags"];

const LOCK = ".lock";
/** A branch may be called "objects/new". */
const OF_BRANCHES = /(?:^|[\\/])(?:refs|logs)[\\/]/;
/**
 * Git writes an object once and never changes it, so a second name for the file keeps it without taking space. There
 * may be a hundred thousand: a folder whose copy has the same time is not looked into. It gets that time when it
 * holds no other folder and has been at rest for longer than the disk's clock takes for a step.
 */
const REST_SECONDS = 3;

type Kind = "file" | "folder";

/** Undefined stands for what was not read, null for no file. */
type Content = Buffer | null | undefined;

/** What git has done to a file. */
export interface Brought {
  /**
   * It stands as the last commit has it, or as the two sides of a conflict that is to be resolved. "brought" where it went from
   * one commit to the other without anybody's writing, as by a pull or on another branch, or git has it ready for the next one,
   * or where it came or went as a stash has it that the turn has found.
   */
  readonly inGit?: "committed" | "conflict" | "brought";
  /** What may have come into it, each as others had found the file and left it. Of what was pulled, the last commit tells. */
  readonly readMade?: () => Promise<
    readonly { readonly before: Buffer | null; readonly after: Buffer; readonly isPulled: boolean }[]
  >;
  /** What stashes held of it that the turn has found, and that are in the list no more. */
  readonly readTakenOut?: () => Promise<readonly { readonly before: Buffer; readonly after: Buffer }[]>;
}

/** A file that differs from how a turn has found it. */
interface DifferingContent extends PresentContent {
  /** Its name then, when git has given it another one since. */
  readonly heldAs?: string | undefined;
  /** As it stands, though git has put some of it aside. */
  readonly standing: Content;
  /** Whether the turn has found the first of these contents there, and the other one stands there now. */
  hasGone(from: string, to: string): Promise<boolean>;
}

/** The ids of a content before a change and after it. An empty one stands for no file. */
export type Made = readonly [before: string, after: string];

/** "away" when the file lacks the change, as after a stash, or somebody has written over it and committed that. */
export type Standing = "open" | "committed" | "away";

/** How a change stood when it was looked up last, and with which states of the file and of the commit. */
export interface LastLook {
  states?: string;
  standing?: Standing;
}

/** A change of a file. */
export interface HeldContent {
  /** As git names it. */
  readonly file: string;
  /** When the work on it began. */
  readonly since: number;
  /** The file as the change has left it. */
  read(): Buffer | null;
  /** Whether a commit has any of its lines. Absent where it has none. */
  isPartlyIn?(committed: Buffer): boolean;
}

export interface Stash {
  readonly id: string;
  /** Empty for what git has put aside itself. */
  readonly message: string;
}

/** How git keeps one: what was not followed yet is in a commit of its own. */
interface StashCommit {
  /** In seconds. */
  readonly at: number;
  readonly base: string;
  readonly index: string;
  readonly untracked: string | undefined;
}

/** One that is gone, and its work is back. */
export interface ReturnedStash extends Stash {
  /** When it was made, in seconds. */
  readonly at: number;
  /** The commit with what git did not follow yet. */
  readonly untracked: string | undefined;
  readonly files: readonly string[];
  /** Those of them that lack some of it all the same: something has written over that. */
  readonly lacking: readonly string[];
  /** What was staged in it. */
  readonly staged: ReadonlyMap<string, Made>;
}

/** What has gone to a server, as git notes it beside its copy of the branch there. */
export interface Push {
  /** As in "origin/main". */
  readonly branch: string;
  /** What the server had before and has now, by the commits; zeros for nothing. */
  readonly from: string;
  readonly to: string;
  /** In seconds. */
  readonly at: number;
}

/** A file as it is now. */
export interface PresentContent {
  /** As git names it. */
  readonly file: string;
  read(): Content;
}

/** What a file lacks for now. */
interface MissingContent {
  /** As git names it. */
  readonly file: string;
  /** The file with that; null where it has taken the file away. */
  read(): Promise<Buffer | null>;
  /** It has come back into the file, with a conflict. */
  readonly conflict?: Conflict;
}

/** A change of a file that is up for review, or was before git had it. */
export interface ChangedContent extends PresentContent {
  /** When it became that. */
  readonly changedAt: number | null;
  /** Its own lines count, whatever else somebody has in the file. `committed` is what the last commit has there. */
  standingIn(committed: Content, present: Buffer | null): Standing;
  readonly hasLines: boolean;
  /** What the changes of the file began with, as far as that was nobody's but the user's. */
  readBefore(): Promise<readonly Content[]>;
  /** When its turn began to work. */
  readonly since: number;
  readonly lastLook: LastLook;
  /** It was found in git before. */
  readonly wasSettled: boolean;
}

/** A content by its id. */
export interface KnownContent {
  readonly file: string;
  readonly content: string;
  readonly time?: number;
}

/** A file that was rewritten. Both contents are named by their ids. */
export interface RewrittenContent {
  readonly file: string;
  readonly now: string;
  readonly before: string;
}

export interface SavedContent extends Pick<RewrittenContent, "file" | "before"> {
  readonly changedAt: number;
}

/** A file, named as its own repository names it. */
export type Asked<Given> = Given & { readonly given: Given };

/** Asks for each file the repository that it lies in, which knows it by its place there. */
export type AskRepositories = <Given extends { readonly file: string }>(
  files: readonly Given[],
  ask: (repository: RepositoryCopies, own: readonly Asked<Given>[]) => Promise<readonly Asked<Given>[]>,
) => Promise<Given[]>;

/**
 * Copies of the user's own repository. Commands must be free to change `.git`, and versions leave it out, so a script
 * that deletes it would take the whole history along. Each copy follows the repository until that has lost commits;
 * then a new one begins.
 */
export class RepositoryCopies {
  readonly #git: GitProgram;
  readonly #root: string;
  readonly #live: string;
  readonly #folder: string;
  readonly #moves: KnownMoves;
  #all: Promise<Map<string, Set<string>>> | undefined;
  #asked: string[] | undefined;
  #reading: ReturnType<RepositoryCopies["read"]> | undefined;

  constructor(git: GitProgram, root: string, live = path.join(root, ".git"), moves = new KnownMoves()) {
    this.#git = git;
    this.#root = root;
    this.#live = live;
    this.#folder = path.join(root, WORK_FOLDER, COPIES);
    this.#moves = moves;
  }

  /** As a turn or a command begins: from then on, it is known which commits and branches were there before. */
  async noteMoves(): Promise<void> {
    const logs = path.join(this.#live, "logs", "refs", "heads");
    const branches = (await unlessMissing(readdir(logs, { recursive: true }))) ?? [];
    const names = branches.map((name) => name.split(path.sep).join("/"));
    this.#moves.note(this.#live, await lastMoveIn(this.#live), names);
  }

  async keep(): Promise<void> {
    // Also without a repository: only a folder that is there can be closed to commands.
    ensureWorkFolder(this.#root, COPIES);
    if (!(await examine(this.#live))?.isDirectory() || !(await this.#tipsOf(this.#live))) return;
    const newest = (await this.#begun()).at(-1);
    const isFollowed = newest !== undefined && !(await this.#isLost(newest));
    // Within one second, a repository that was begun anew would take the former one's copy.
    const copy = isFollowed ? newest : Math.max(Math.floor(Date.now() / 1000), (newest ?? 0) + 1);
    const gone = await mirror(this.#live, this.#copy(copy));
    // A command that runs on from an earlier turn may be deleting the repository right now.
    if (gone.length > 0 && !(await this.#isLost(copy)))
      await mapFew(gone, (one) => rm(one, { recursive: true, force: true }));
  }

  /** The copy of that time, when the repository lacks commits that it has. */
  async lostSince(timestamp: number): Promise<number | null> {
    const begun = await this.#begun();
    const copy = begun.findLast((seconds) => seconds * 1000 <= timestamp) ?? begun[0];
    return copy !== undefined && (await this.#isLost(copy)) ? copy : null;
  }

  /** Those of the files that a stash from then on has put aside: they stand as they did before the work that it holds. */
  async putAside<Present extends PresentContent>(
    files: readonly Present[],
    since: number,
  ): Promise<Present[]> {
    const stashed = await this.#stashedSince(since);
    const isAside = await mapFew(files, async ({ file, read }) => {
      const known = stashed.get(file);
      return known !== undefined && (await idsOf(read())).some((id) => known.flat().includes(id));
    });
    return files.filter((_, index) => isAside[index]);
  }

  /**
   * What git has begun or gone on with since then and not finished, with the files whose open changes it has put aside for that.
   * The way back lacks its first word.
   */
  async unfinishedSince(since: number): Promise<Omit<UnfinishedWork, "project"> | null> {
    const { operation, at = 0 } = (await findUnfinished(this.#live)) ?? {};
    if (!operation || at < since - CLOCK_STEP_MS) return this.#leftBranchSince(since);
    const aside = [...(await this.#autostashedSince(0)).keys()];
    return { operation, aside, wayBack: `${operation} --abort` };
  }

  /** What has to be over before a stash from then on can come back: what git has open, or a look at another commit. */
  async openBeforeStash(since: number): Promise<Omit<UnfinishedWork, "project" | "aside"> | null> {
    const { operation } = (await findUnfinished(this.#live)) ?? {};
    return operation ? { operation, wayBack: `${operation} --abort` } : this.#leftBranchSince(since);
  }

  /** A bisect, or whoever tries out an older state, leaves the branch. */
  async #leftBranchSince(since: number): Promise<Omit<UnfinishedWork, "project"> | null> {
    const head = await examine(path.join(this.#live, "HEAD"));
    if (!head || head.mtimeMs < since - CLOCK_STEP_MS) return null;
    if (await this.#run(this.#live, ["symbolic-ref", "--quiet", "HEAD"]).catch(() => "")) return null;
    const moves = (await this.#tips()).filter(({ at }) => at >= Math.floor(since / 1000));
    const places = moves.flatMap(({ work }) => /^checkout: moving from (\S+) to /.exec(work)?.[1] ?? []);
    const names = await this.#run(this.#live, ["for-each-ref", "--format=%(refname)", "refs/heads/"]);
    const branches = new Set(names.split("\n"));
    // It may have begun on a single commit, and gone from one to the next.
    const branch = places.find((place) => branches.has(`refs/heads/${place}`));
    if (!branch) return null;
    const isBisect = (await examine(path.join(this.#live, "BISECT_START"))) !== null;
    return isBisect
      ? { operation: "bisect", branch, aside: [], wayBack: "bisect reset" }
      : { operation: "checkout", branch, aside: [], wayBack: `checkout ${wordInShell(branch)}` };
  }

  /** The further ones that it has beside its own. Each has a store with its state, below that of the repository. */
  async workingTrees(): Promise<{ readonly place: string; readonly repository: RepositoryCopies }[]> {
    const stores = path.join(this.#live, "worktrees");
    const names = (await unlessMissing(readdir(stores))) ?? [];
    const found = await mapFew(names, async (name) => {
      const link = await contentOf(path.join(stores, name, "gitdir"));
      const place = link && path.dirname(link.toString().trim());
      if (!place || !(await examine(place))) return [];
      return {
        place,
        repository: new RepositoryCopies(this.#git, place, path.join(stores, name), this.#moves),
      };
    });
    return found.flat();
  }

  /** The files that lack what a stash from then on has put aside, each with that, whatever was pulled into them meanwhile. */
  async stashedSince(
    since: number,
    findConflicts?: () => Promise<ReadonlyMap<string, Conflict>>,
  ): Promise<MissingContent[]> {
    const stash = await examine(path.join(this.#live, "refs", "stash"));
    if (!stash || stash.mtimeMs < since) return [];
    const stashes = await this.#stashesSince(since, this.#live);
    const [aside, staged] = await mapFew(
      [stashes.flatMap(({ commits }) => commits), stashes.map((one) => `${one.staged} ${one.base}`)],
      (commits) => this.#changesOf(commits, { renames: "--no-renames" }),
    );
    return this.#missing(aside ?? new Map(), since, await findConflicts?.(), staged);
  }

  /** The same with what git itself has put aside, and brings back when its rebase or merge is over. */
  async missingSince(since: number): Promise<MissingContent[]> {
    const aside = await this.#missing(await this.#autostashedSince(since), since);
    return [...(await this.stashedSince(since)), ...aside];
  }

  /** The files that lack what is put aside. Where git itself has written what stands there now, that is all of it. */
  async #missing(
    aside: ReadonlyMap<string, readonly Made[]>,
    since: number,
    conflicts?: ReadonlyMap<string, Conflict>,
    staged?: ReadonlyMap<string, readonly Made[]>,
  ): Promise<MissingContent[]> {
    if (aside.size === 0) return [];
    const names = [...aside.keys()];
    const met = await this.#conflicts();
    const [ids, merged, touched] = await Promise.all([
      this.idsAt(names.map((file) => `HEAD:${file}`)),
      this.#mergedContents(names, met),
      // One of these may have settled a conflict with it, and git keeps the stash then.
      this.#tipsAround(since).then(({ later }) => this.#touchedBy(madeHere(later))),
    ]);
    const committed = new Map(names.map((file, index) => [file, ids[index] ?? ""]));
    const missing = await mapFew([...aside], async ([file, [[before, after] = ["", ""]]]) => {
      const conflict = conflicts?.get(file);
      if (after && conflict?.sides.includes(after))
        return { file, conflict, read: async () => this.#contentOf(after) };
      // A project of its own has a folder there.
      const present = await contentOf(path.join(this.#root, file)).catch(() => undefined);
      const standing = await idsOf(present);
      const read = async () => (after ? this.#contentOf(after) : null);
      if (standing.includes(before)) return { file, read };
      if (present === undefined || standing.includes(after)) return [];
      // The commit that is checked out may not have the file.
      if (present === null) return after && !committed.get(file) ? { file, read } : [];
      const whole =
        before && after
          ? mergeTexts(await this.#contentOf(before), present, await this.#contentOf(after))
          : null;
      if (whole?.equals(present)) return [];
      const isGits = standing.includes(merged.get(file) ?? committed.get(file) ?? "");
      if (isGits && !met.has(file) && !touched.has(file)) return { file, read };
      if (whole) return { file, read: async () => whole };
      // Nothing can be merged into the conflict of a pull, and it lacks what is put aside all the same.
      const isKnown = conflicts && before && after;
      const wasStaged = staged?.get(file)?.some(([, to]) => to === after) ?? false;
      return isKnown && (await this.#lacks(present, [before, after], touched.has(file), wasStaged))
        ? { file, read }
        : [];
    });
    return missing.flat();
  }

  /**
   * Whether a text has not all of a change, or nothing of it where somebody may have settled a conflict with that. A stash of
   * other files has a copy of what was staged, and there the lines that are gone count as well: it may never have been aside.
   */
  async #lacks(text: Buffer, made: Made, maySettle: boolean, wasStaged: boolean): Promise<boolean> {
    const contents = [text, ...(await Promise.all(made.map((id) => this.#contentOf(id))))];
    const [present, before, after] = contents.map((content) => new Set(linesOf(content.toString("latin1"))));
    if (!present || !before || !after) return false;
    const changed = [...before, ...after].filter((line) => before.has(line) !== after.has(line));
    const isLacking = (line: string) => present.has(line) !== after.has(line);
    if (!maySettle) return changed.some(isLacking);
    const added = wasStaged ? [] : changed.filter((line) => after.has(line));
    return changed.some(isLacking) && (added.length > 0 ? added : changed).every(isLacking);
  }

  /**
   * What others had made of these files by then, and the last commit lacked: it may have come in since, by a pull, a stash or
   * from a branch. Of the stashes that are `known` from then, some may be gone, or of other repositories.
   */
  async brought<Differing extends DifferingContent>(
    files: readonly Differing[],
    since: number,
    known: readonly Stash[],
  ) {
    // Git tells whole seconds.
    const then = Math.floor(since / 1000) - 1;
    const { tips, former, later } = await this.#tipsAround(since);
    const own = madeHere(later);
    const found = former?.id ?? "HEAD";
    // Before the names, or git refuses a repository without a commit.
    const earlier = ["--ignore-missing", "--reverse", `--until=${then}`, `^${found}`];
    // Also of a branch that is gone by now, but not of what others have on theirs.
    const latest = distinct(tips.slice(0, LATEST_TIPS).map(({ id }) => id));
    const newest = await this.#newest();
    const isCopied = await examine(newest);
    const [commits, fetched, stashes, takenOut, autostashes, moved, kept] = await Promise.all([
      this.#run(this.#live, ["log", ...earlier, ...RECORDS, "--branches", "HEAD", ...latest, "--"]).then(
        changesIn,
      ),
      this.#fetchedSince(found, own),
      // Only the repository of the workspace itself is copied.
      isCopied ? this.#stashedSince(0, newest) : this.#putInto(known),
      this.#takenOut(known),
      this.#autostashedSince(0, newest),
      this.#movedFrom(former?.id, tips[0]?.id, own),
      this.#keptOf(own),
    ]);
    const names = files.flatMap(({ file, heldAs = file }) => [
      ...[found, moved.kept].map((commit) => `${commit}:${heldAs}`),
      `HEAD:${file}`,
    ]);
    const heads = await this.#contentsIn(this.#live, names);
    const elsewhere = await this.#ofMissing(fetched);
    const conflicts = await this.#openConflicts();
    const merged = await this.#mergedContents(
      files.map(({ file }) => file),
      conflicts,
    );
    return mapFew([...files.entries()], async ([index, one]): Promise<{ one: Differing } & Brought> => {
      const [former = "", unlost = "", last = ""] = heads.slice(3 * index, 3 * index + 3);
      const { file, heldAs, standing } = one;
      const places = distinct([file, heldAs ?? file]);
      const mayBeGits =
        (former !== last || heldAs) && former === unlost && !places.some((place) => moved.touched.has(place));
      if (mayBeGits && (await one.hasGone(former, last))) return { one, inGit: "brought" };
      const next = merged.get(file) ?? last;
      if (next !== last && (await one.hasGone(former, next))) return { one, inGit: "brought" };
      // The turn has committed it, and switched to a branch without that.
      for (const [, from] of kept.get(file) ?? [])
        if (await one.hasGone(from, last)) return { one, inGit: "brought" };
      // No lines would tell whose such a change is.
      for (const [from, to] of [autostashes, stashes].flatMap((changes) => changes.get(file) ?? []))
        if (!(from && to) && (await one.hasGone(from, to))) return { one, inGit: "brought" };
      const present = one.read();
      const madeIn = (changes: ReadonlyMap<string, readonly Made[]>) =>
        places.flatMap((place) => changes.get(place) ?? []);
      // Only lines tell what came from another place, and an empty file has none.
      const made = [...(present?.length ? elsewhere : []), ...[commits, fetched].flatMap(madeIn)];
      const isCommitted = (await idsOf(present)).includes(last);
      if (isCommitted && made.length === 0) return { one, inGit: "committed" };
      if (standing?.includes("<<<<<<< ")) {
        const all = await this.#allContents();
        const known = new Set(places.flatMap((place) => [...(all.get(place) ?? [])]));
        if (await this.#isConflictOf(known, standing)) return { one, inGit: "conflict" };
      }
      // With some lines of the other side, it would be neither what it was nor the conflict.
      if (conflicts.has(file)) return { one };
      // Whichever of the two commits is older: a bisect goes back.
      const isPulled = mayBeGits || next !== last || made.some(([, after]) => after === last);
      const pulled: Made[] = isPulled ? [[former, next]] : [];
      const stashed = isCommitted ? [] : [autostashes, stashes].flatMap(madeIn);
      const texts = [...pulled, ...stashed.slice(0, MOST_MADE), ...made.slice(-MOST_MADE)];
      const readMade = async () => {
        const contents = await this.read(distinct(texts.flat()).filter(Boolean));
        return texts.flatMap((one, index) => {
          const [from, to] = one;
          const isFirst = isPulled && index === 0;
          const before = !from && (isFirst || elsewhere.includes(one)) ? null : contents.get(from);
          const after = contents.get(to);
          return before !== undefined && after ? { before, after, isPulled: isFirst } : [];
        });
      };
      const held = isCommitted ? [] : madeIn(takenOut).slice(0, MOST_MADE);
      const readTakenOut = async () => {
        const contents = await this.read(distinct(held.flat()).filter(Boolean));
        return held.flatMap(([from, to]) => {
          const [before, after] = [contents.get(from), contents.get(to)];
          return before && after ? { before, after } : [];
        });
      };
      return {
        one,
        ...(texts.length > 0 && { readMade }),
        ...(held.length > 0 && { readTakenOut }),
      };
    });
  }

  /**
   * What git itself has made of these files for a merge, pick, revert or rebase that is open: the commit to come will have that,
   * as if it were there already. Not of conflicts, which somebody else settles.
   */
  async #mergedContents(
    files: readonly string[],
    conflicts: ReadonlySet<string>,
  ): Promise<ReadonlyMap<string, string>> {
    if (!(await findUnfinished(this.#live)) || !(await examine(path.join(this.#live, "AUTO_MERGE"))))
      return new Map();
    const merged = files.filter((file) => !conflicts.has(file));
    const ids = await this.#contentsIn(
      this.#live,
      merged.map((file) => `AUTO_MERGE:${file}`),
    );
    return new Map(merged.map((file, index) => [file, ids[index] ?? ""]));
  }

  /** The files of which both sides wait for somebody's commit, settled ones too. */
  async #openConflicts(): Promise<ReadonlySet<string>> {
    return (await findUnfinished(this.#live)) ? this.#conflicts() : new Set();
  }

  /** Also of a stash that has come back. */
  async #conflicts(): Promise<ReadonlySet<string>> {
    const listed = await mapFew(["--unmerged", "--resolve-undo"], (kind) =>
      this.#run(this.#live, ["ls-files", kind, "-z"]),
    );
    return new Set(
      listed.flatMap((entries) => entries.split("\0").map((entry) => entry.split("\t")[1] ?? "")),
    );
  }

  /**
   * Changes of files that stand there no more: where somebody has renamed one here, git brings them to its new name, and only
   * the text tells which that is.
   */
  async #ofMissing(
    changes: ReadonlyMap<string, readonly Made[]>,
    stands = (_location: string) => false,
  ): Promise<Made[]> {
    const missing = await mapFew([...changes], async ([file, made]) => {
      const location = path.join(this.#root, file);
      return stands(location) || (await examine(location)) ? [] : made.filter(([, after]) => after);
    });
    return missing.flat();
  }

  /**
   * The files to which git has given other names since, by the old ones: others' commits have, and a pull or a switch has
   * brought that here.
   */
  async renamedSince(since: number): Promise<ReadonlyMap<string, string>> {
    const { tips, former, later } = await this.#tipsAround(since);
    const [last] = tips;
    if (!former || !last || former.id === last.id) return new Map();
    const [renames, gone] = await Promise.all([
      this.#run(this.#live, ["diff-tree", ...RENAMES, former.id, last.id]).then(renamesIn),
      this.#touchedBy(madeHere(later), "--diff-filter=D"),
    ]);
    return new Map([...renames].filter(([from]) => !gone.has(from)));
  }

  /** The files that have other names than in the last commit, as after `git mv`, by the old ones. */
  async renamedInIndex(): Promise<ReadonlyMap<string, string>> {
    return renamesIn(await this.#run(this.#live, ["diff-index", "--cached", ...RENAMES, "HEAD", "--"]));
  }

  /** Those of the files into which others' commits have brought some of the lines within a time, or what has none. */
  async broughtInto<Losing extends { readonly file: string; readonly lines: ReadonlySet<string> }>(
    files: readonly Losing[],
    {
      since,
      until,
      stands,
    }: { readonly since: number; readonly until: number; stands(location: string): boolean },
  ): Promise<Losing[]> {
    const { tips, former, later } = await this.#tipsAround(since);
    const last = tips.find(({ at }) => at <= until / 1000) ?? tips.at(-1);
    if (!former || !last || former.id === last.id) return [];
    const own = madeHere(later);
    const listed = ["rev-list", "--max-count=200", last.id, `^${former.id}`, "--"];
    const commits = (await this.#run(this.#live, listed)).split("\n").filter(Boolean);
    const changes = await this.#changesOf(commits.filter((id) => !own.includes(id)));
    // Of a file that stands nowhere else, all lines count.
    const elsewhere = (await this.#ofMissing(changes, stands)).map(([, after]): Made => ["", after]);
    const madeIn = files.map(({ file }) => [...(changes.get(file) ?? []), ...elsewhere]);
    const contents = await this.read(distinct(madeIn.flat(2)).filter(Boolean));
    const linesIn = (id: string) => linesOfAll([contents.get(id) ?? []].flat());
    return files.filter(({ file, lines }, index) => {
      if (lines.size === 0) return changes.get(file)?.some(([from, to]) => !from && to);
      return madeIn[index]?.some(([from, to]) => {
        const before = linesIn(from);
        return [...linesIn(to).keys()].some((line) => lines.has(line) && !before.has(line));
      });
    });
  }

  /** The commits that were checked out, `after` such a move, the latest first, each with when that was, in seconds, and what had led there. */
  async #tips(after = ""): Promise<Tip[]> {
    const entries = await movesIn(this.#live);
    const known = entries.indexOf(after);
    return entries.slice(0, known < 0 ? undefined : known).flatMap((entry) => {
      const [, id, at, work = ""] = /^\w+ (\w+) .*?> (\d+) \S+(?:\t(.*))?/.exec(entry) ?? [];
      return id && !/^0+$/.test(id) ? { id, at: Number(at), work, move: entry } : [];
    });
  }

  /**
   * The commits that were made here after this move, the latest first, with their files. `open` is what the first of them has
   * ended, with the tree that git had put together for it; empty for none.
   */
  async committedHere(
    move: string,
    open: { readonly merged: string } | null,
  ): Promise<{
    readonly files: ReadonlySet<string>;
    /** Those in which they may have more than git has made of other commits. */
    readonly written: ReadonlySet<string>;
    readonly last: string;
    /** Each with the commit that was the last one then; empty for none. */
    readonly made: ReadonlyMap<string, string>;
    /** Git has made some of them, or a part of them, from other commits. */
    readonly areReplayed: boolean;
  }> {
    const tips = await this.#tips();
    const later = await this.#tips(move);
    const made = madeHere(later);
    const works = later.filter(({ id }) => made.includes(id));
    const mayHaveMore = ({ id, work }: Tip) =>
      MADE_OF_FILES.test(work) || (open !== null && id === made.at(-1) && GOES_ON.test(work));
    const [first = "", ...others] = works.flatMap((one) => (mayHaveMore(one) ? one.id : [])).reverse();
    const merged = first === made.at(-1) ? open?.merged : "";
    // Of a commit that was the last one several times, the earliest time counts.
    const parents = new Map(tips.map(({ id }, index) => [id, tips[index + 1]?.id ?? ""]));
    const [inFirst, inOthers] = await mapFew([first ? [first] : [], others], (ids) => this.#touchedBy(ids));
    const beside = merged
      ? changesIn(await this.#run(this.#live, [...COMPARE_TREES, merged, first]))
      : inFirst;
    return {
      files: await this.#touchedBy(made),
      written: new Set([...(inOthers ?? []), ...[...(inFirst ?? [])].filter((file) => beside?.has(file))]),
      last: made[0] ?? "",
      made: new Map(made.map((id) => [id, parents.get(id) ?? ""])),
      areReplayed: !works.every(({ work }) => MADE_ANEW.test(work)),
    };
  }

  /** Whether a branch that goes back from one commit to the other leaves none but these. */
  async hasOnly(made: Pick<Map<string, string>, "has">, { from, to }: { from: string; to: string }) {
    if (!to) return false;
    const left = await this.#run(this.#live, ["rev-list", "--max-count=200", from, `^${to}`, "--"]);
    return left.split("\n").every((id) => !id || made.has(id));
  }

  /** Those of the commits that have changed some of these files, each with those. */
  async changing(
    commits: readonly string[],
    files: ReadonlySet<string>,
  ): Promise<{ readonly id: string; readonly files: ReadonlySet<string> }[]> {
    const changed = await mapFew(commits, async (id) => {
      const own = [...(await this.#touchedBy([id]))].filter((file) => files.has(file));
      return own.length > 0 ? { id, files: new Set(own) } : [];
    });
    return changed.flat();
  }

  /** What has been pushed from here since then. */
  async pushedSince(since: number): Promise<readonly Push[]> {
    const logs = path.join(this.#live, "logs", "refs", "remotes");
    const names = (await unlessMissing(readdir(logs, { recursive: true }))) ?? [];
    const pushes = await mapFew(names, async (name): Promise<Push[]> => {
      const log = path.join(logs, name);
      const stats = await examine(log);
      if (!stats?.isFile() || stats.mtimeMs < since - CLOCK_STEP_MS) return [];
      const entries = `${await contentOf(log)}`.matchAll(/^(\w+) (\w+) .*> (\d+) \S+\tupdate by push$/gm);
      const branch = name.split(path.sep).join("/");
      return [...entries].map(([, from = "", to = "", at]) => ({ branch, from, to, at: Number(at) }));
    });
    return pushes.flat().filter(({ at }) => at >= Math.floor(since / 1000));
  }

  /** The commits that these pushes have sent. */
  sentBy(pushes: readonly Push[]): Promise<readonly string[]> {
    const former = pushes.flatMap(({ from }) => (/^0+$/.test(from) ? [] : from));
    const others = pushes.map(({ branch }) => `--exclude=${branch}`);
    return this.#missingFrom(distinct(pushes.map(({ to }) => to)), [...former, ...others, "--remotes"]);
  }

  /** The commits that a push of these would send: as far as git knows, no server has them. What it can't tell is the last commit. */
  async unsent(pushed: readonly string[]): Promise<readonly string[]> {
    const tips = await mapFew(pushed, async (name) => {
      if (ALL_OF.includes(name)) return name;
      const asked = ["rev-parse", "--quiet", "--verify", "--end-of-options", `${name}^{commit}`];
      return (await this.#run(this.#live, asked).catch(() => "")).trim() || "HEAD";
    });
    return this.#missingFrom(distinct(tips), ["--remotes"]);
  }

  /** Those that only these led to, and no branch or server has. */
  dropped(...former: readonly string[]): Promise<readonly string[]> {
    return this.#missingFrom(former, ["HEAD", "--branches", "--remotes"]);
  }

  /** Those to which a branch or `former` leads, and not the earlier one, which is empty before the first. */
  commitsSince(begun: string, former: string): Promise<readonly string[]> {
    return this.#missingFrom(["--branches", ...(former ? [former] : [])], begun ? [begun] : []);
  }

  async #missingFrom(tips: readonly string[], known: readonly string[]): Promise<readonly string[]> {
    const listed = [
      "rev-list",
      `--max-count=${MOST_SENT}`,
      "--ignore-missing",
      ...tips,
      "--not",
      ...known,
      "--",
    ];
    return (await this.#run(this.#live, listed)).split("\n").filter(Boolean);
  }

  /**
   * Those of the commits that are the user's own, where none of these was seen as a command made it: not what somebody else has written,
   * nor what a command has committed elsewhere, as in another working tree, or merged.
   */
  async usersOwn(
    commits: readonly string[],
    times: Pick<CommandTimes, "include">,
  ): Promise<readonly string[]> {
    if (commits.length === 0) return [];
    const listed = [
      "log",
      "--no-walk=unsorted",
      "--no-show-signature",
      "--format=%H %at %ae%n%ce",
      "--stdin",
    ];
    const lines = (await this.#run(this.#live, listed, `${commits.join("\n")}\n`)).split("\n");
    // In a working tree of the assistant's own, nobody else commits.
    const isUsers = !this.#root.split(path.sep).includes(WORK_FOLDER);
    const own = new Set(isUsers ? madeHere(await this.#tips()) : []);
    return lines.flatMap((line, index) => {
      const [, id = "", seconds, author] = /^(\w{40,64}) (\d+) (.*)$/.exec(line) ?? [];
      if (!id || author !== lines[index + 1]) return [];
      const at = Number(seconds) * 1000;
      return own.has(id) || !times.include(at, at + 999) ? id : [];
    });
  }

  /** The files that these commits have changed. */
  async changedBy(commits: readonly string[]): Promise<readonly string[]> {
    return [...(await this.#touchedBy(commits))];
  }

  /** Those of the files in which this commit still has both sides of a conflict, and the one before had none. */
  async withConflicts(files: Iterable<string>, commit: string, before: string): Promise<readonly string[]> {
    const find = async (id: string, names: readonly string[]) => {
      if (names.length === 0) return [];
      // To search a whole project may take seconds.
      const places = names.join(" ").length < NAMED_LETTERS ? names : [];
      const search = ["grep", "-lzI", "--all-match", ...BOTH_ENDS, id, "--", ...places];
      // It also fails where there is none.
      const found = await this.#run(this.#live, ["--literal-pathspecs", ...search]).catch(() => "");
      const marked = found.split("\0").map((name) => name.slice(id.length + 1));
      return marked.filter((name) => names.includes(name));
    };
    const marked = await find(commit, [...files]);
    const known = before ? await find(before, marked) : [];
    return marked.filter((name) => !known.includes(name));
  }

  /** The files that these commits have changed, each with its contents before and after. */
  madeBy(commits: readonly string[]): Promise<ReadonlyMap<string, readonly Made[]>> {
    return this.#changesOf(commits);
  }

  /** What this commit and the recent ones before it have changed, the latest first. */
  async changesUpTo(commit: string): Promise<ReadonlyMap<string, readonly Made[]>> {
    return changesIn(await this.#run(this.#live, ["log", ...RECORDS, commit, "--"]));
  }

  /** The ids of all files of a commit, by their names. None before the first one. */
  async committedAt(commit = "HEAD"): Promise<ReadonlyMap<string, string>> {
    const listed = await this.#run(this.#live, ["ls-tree", "-r", "-z", commit]).catch(() => "");
    return new Map(
      [...listed.matchAll(/\w+ \w+ (\w+)\t([^\0]+)\0/g)].map(([, id = "", name = ""]) => [name, id]),
    );
  }

  /** The ids of contents by their names, as in "HEAD:notes.md"; empty for one that is not there. */
  idsAt(names: readonly string[]): Promise<string[]> {
    return this.#contentsIn(this.#live, names);
  }

  /**
   * What tells whether git alone has led a file from one commit to the other: those that were made here have `touched` others,
   * and of the first commit, `kept` has what is not lost.
   */
  async #movedFrom(former = "HEAD", last = "HEAD", own: readonly string[] = []) {
    if (former === last) return { kept: "HEAD", touched: new Set<string>() };
    const [base, touched] = await Promise.all([
      this.#run(this.#live, ["merge-base", former, last]).catch(() => ""),
      this.#touchedBy(own),
    ]);
    const isWhole =
      base.trim() === former ||
      (await this.#run(this.#live, ["for-each-ref", "--count=1", `--contains=${former}`])) !== "";
    return { kept: isWhole ? former : base.trim() || last, touched };
  }

  async #touchedBy(commits: readonly string[], ...options: readonly string[]): Promise<ReadonlySet<string>> {
    if (commits.length === 0) return new Set();
    const command = [...TOUCHED_BY_COMMITS, ...options];
    const names = await this.#run(this.#live, command, `${commits.join("\n")}\n`);
    return new Set(names.split("\0").filter(Boolean));
  }

  /** What others have committed and servers have, whenever that was: a colleague may push while the assistant is at work. */
  async #fetchedSince(former: string, own: readonly string[]): Promise<ReadonlyMap<string, readonly Made[]>> {
    const listed = ["rev-list", "--reverse", "--max-count=200", "--ignore-missing"];
    const commits = await this.#run(this.#live, [...listed, "--remotes", "FETCH_HEAD", `^${former}`, "--"]);
    // It may have pushed its own.
    return this.#changesOf(commits.split("\n").filter((id) => id && !own.includes(id)));
  }

  /** What those of these commits have changed that a branch or a server still has. */
  async #keptOf(commits: readonly string[]): Promise<ReadonlyMap<string, readonly Made[]>> {
    const gone = commits.length > 0 ? await this.dropped(...commits) : [];
    return this.#changesOf(commits.filter((id) => !gone.includes(id)));
  }

  /** What these commits have changed. Two in one line are compared with each other. */
  async #changesOf(
    commits: readonly string[],
    { repository = this.#live, renames = "-M" } = {},
  ): Promise<ReadonlyMap<string, readonly Made[]>> {
    if (commits.length === 0) return new Map();
    return changesIn(await this.#run(repository, [...COMPARE_COMMITS, renames], `${commits.join("\n")}\n`));
  }

  /** What stashes from then on have put aside, the latest first. */
  async #stashedSince(since: number, repository = this.#live): Promise<ReadonlyMap<string, readonly Made[]>> {
    const commits = (await this.#stashesSince(since, repository)).flatMap((stash) => stash.commits);
    return this.#changesOf(commits, { repository, renames: "--no-renames" });
  }

  /** The latest first, each with its place: git knows it by that, and a shell may read "stash@{1}" as something else. */
  async #stashesSince(since: number, repository: string) {
    if (!(await examine(path.join(repository, "logs", "refs", "stash")))) return [];
    const listed = ["log", "-g", "--no-show-signature", "--format=%ct %H %P", "refs/stash", "--"];
    const stashes = (await this.#run(repository, listed)).trim().split("\n");
    return stashes.flatMap((stash, index) => {
      const [seconds, id = "", base = "", staged = "", untracked] = stash.split(" ");
      if (Number(seconds) < Math.floor(since / 1000)) return [];
      // What git does not follow yet is in a commit of its own.
      const commits = [`${id} ${base}`, ...(untracked ? [untracked] : [])];
      return { place: index, id, untracked, base, staged, commits };
    });
  }

  /** The commands that bring back what stashes from then on hold of these files, in an order in which their places stay right. */
  async bringingBack(files: readonly string[], since: number, project: string): Promise<readonly string[]> {
    const missing = new Set(files);
    const commands: string[] = [];
    // As the files will stand then, git may have no trouble with them.
    const isLater = files.length > 0 && (await this.openBeforeStash(since)) !== null;
    for (const { place, commits, base, staged, ...stash } of await this.#stashesSince(since, this.#live)) {
      if (missing.size === 0) break;
      const held = [...(await this.#changesOf(commits, { renames: "--no-renames" })).keys()];
      if (!held.some((file) => missing.has(file))) continue;
      for (const file of held) missing.delete(file);
      // One of a single file also holds all that was staged. What has become of that since, it would meet again.
      if (!held.every((file) => files.includes(file))) {
        const lacking = held.filter((file) => files.includes(file));
        commands.unshift(`${printStash(project, stash, lacking)} | ${gitIn(project, "apply")}`);
        continue;
      }
      const git = (command: string) => gitIn(project, command);
      const pop = (option: string) => git(`stash pop${option}${place ? ` ${place}` : ""}`);
      const open = (isLater ? [] : await this.#findChanged(held)).map(wordInShell).join(" ");
      // Git takes nothing out into a file with open changes, unless these are staged for that moment.
      if (open) commands.unshift(git(`add -- ${open}`), pop(""), git(`restore --staged -- ${open}`));
      else commands.unshift(pop(isLater || (await this.#canStage(base, staged)) ? " --index" : ""));
    }
    return commands;
  }

  /** Those of the files that git follows and that differ from what is staged. */
  async #findChanged(files: readonly string[]): Promise<string[]> {
    const ids = await this.idsAt(files.map((file) => `:${file}`));
    const changed = await mapFew([...files.entries()], async ([index, file]) => {
      const id = ids[index];
      if (!id) return [];
      return (await idsOf(await contentOf(path.join(this.#root, file)))).includes(id) ? [] : file;
    });
    return changed.flat();
  }

  /** Whether git can stage again what a stash has taken out of the index, whatever was committed since. */
  async #canStage(base: string, staged: string): Promise<boolean> {
    const patch = await this.#run(this.#live, ["diff-tree", "-p", "--binary", base, staged]);
    if (!patch) return true;
    return this.#run(this.#live, ["apply", "--cached", "--check"], patch).then(
      () => true,
      () => false,
    );
  }

  /** Those of the files that hold what the repository had, be it in a stash, when it was last copied. */
  async heldFiles<Present extends PresentContent>(files: readonly Present[]): Promise<Present[]> {
    const ids = await mapFew(files, async ({ read }) => (await idsOf(read())).filter(Boolean));
    const isHeld = await this.#contentsIn(await this.#newest(), ids.flat());
    const held = new Set(ids.flat().filter((_, index) => isHeld[index]));
    return files.filter((_, index) => ids[index]?.some((id) => held.has(id)));
  }

  /** Which of these changes the last commit has, be it in part. */
  async committed<Held extends HeldContent>(contents: readonly Held[]): Promise<Held[]> {
    const idsIn = (commit: string) =>
      this.#contentsIn(
        this.#live,
        contents.map(({ file }) => `${commit}:${file}`),
      );
    const ids = await idsIn("HEAD");
    const { former } = await this.#tipsAround(Math.min(...contents.map(({ since }) => since)));
    const idsBefore = former ? await idsIn(former.id) : [];
    const isHeld = await mapFew([...contents.entries()], async ([index, held]) => {
      const id = ids[index];
      // What a change has taken out was in no commit where none has been made of the file since.
      if (!id || id === idsBefore[index]) return false;
      const content = held.read();
      // Without lines of its own, it may have changed only their ends.
      const same = content ? (await idsOf(content)).slice(0, held.isPartlyIn ? 2 : 1) : [];
      return same.includes(id) || (held.isPartlyIn?.(await this.#contentOf(id)) ?? false);
    });
    return contents.filter((_, index) => isHeld[index]);
  }

  /** Whether a stash held something of the file that the turn has found, and that is in the list no more. */
  async hasTakenOut(file: string, known: readonly Stash[]): Promise<boolean> {
    return (await this.#takenOut(known)).has(file);
  }

  /** What the last commit had of a file by then and has of it now, where that differs. */
  async committedSince(file: string, since: number) {
    const [ids = []] = await this.#idsSince([{ file }], since);
    const contents = await this.read(distinct(ids).filter(Boolean));
    const [before, now] = ids.map((id) => contents.get(id));
    return before && now && before !== now ? { before, now } : null;
  }

  /** Of each file, the id of what the last commit had of it by then, and of what it has now. None where it is still the same commit. */
  async #idsSince(
    files: readonly { readonly file: string }[],
    since: number,
  ): Promise<readonly (readonly string[])[]> {
    const { former, later } = await this.#tipsAround(since);
    // What is to be merged is in no commit yet.
    if (!former || later.length === 0 || (await findUnfinished(this.#live))) return [];
    const names = files.flatMap(({ file }) => [`${former.id}:${file}`, `HEAD:${file}`]);
    const ids = await this.#contentsIn(this.#live, names);
    return files.map((_, index) => ids.slice(2 * index, 2 * index + 2));
  }

  /**
   * The changes of which nothing is open in git: the last commit has them, or the file lacks them for now. Not one that has
   * set the file back to the last commit: what the user had done there is in none.
   */
  async settled<Changed extends ChangedContent>(changed: readonly Changed[]): Promise<Changed[]> {
    const files = changed.map(({ file }) => file);
    const committed = await this.#contentsIn(
      this.#live,
      files.map((file) => `HEAD:${file}`),
    );
    // None without a repository.
    if (committed.length === 0) return [];
    const merged = await this.#mergedContents(files, await this.#openConflicts());
    const ids = files.map((file, index) => merged.get(file) ?? committed[index] ?? "");
    const lately: { contents?: Promise<Map<string, Set<string>>> } = {};
    const isSettled = await mapFew([...changed.entries()], async ([index, one]) => {
      const id = ids[index] ?? "";
      const states = `${id} ${one.changedAt}`;
      if (one.lastLook.states !== states)
        Object.assign(one.lastLook, { states, standing: await this.#standingOf(one, id) });
      const { standing } = one.lastLook;
      if (standing !== "committed" || one.wasSettled) return standing !== "open";
      lately.contents ??= this.#recentContents();
      return !(await this.#hasSetBack(one, id, (await lately.contents).get(one.file) ?? new Set()));
    });
    return changed.filter((_, index) => isSettled[index]);
  }

  async #standingOf(change: ChangedContent, id: string): Promise<Standing> {
    // To compare the lines of a thousand files would hold up the main process.
    await nextRound();
    const present = change.read();
    if (present === undefined) return "open";
    const [own, plain] = await idsOf(present);
    if (own === id) return change.standingIn(present, present);
    if (!id) return change.standingIn(null, present);
    const isRead = change.hasLines || plain === id;
    return change.standingIn(isRead ? await this.#contentOf(id) : undefined, present);
  }

  /** Whether the last commit had its content before the change, and what the user had made of that is in none. */
  async #hasSetBack(
    { file, since, readBefore }: ChangedContent,
    id: string,
    known: ReadonlySet<string>,
  ): Promise<boolean> {
    // Git has this file from a conflict to the commit that ends it.
    const isMerging = (await examine(path.join(this.#live, "MERGE_MSG"))) !== null;
    const unheld = await mapFew(await readBefore(), async (content) => {
      // Of what nobody knows any more, nothing can go back to it.
      if (content === undefined || (await idsOf(content)).some((one) => known.has(one))) return false;
      return isMerging || !content || !(await this.#isConflictOf(known, content));
    });
    if (!unheld.some(Boolean)) return false;
    const earlier = await this.#recentContents([`--until=${Math.floor(since / 1000)}`]);
    return isMerging || known.size === 0 || (earlier.get(file)?.has(id) ?? false);
  }

  /**
   * Those of the files that hold now what the repository had in their place before then, be it staged only. A commit from
   * then on may be of the same command that has written the file.
   */
  async hadBefore<Rewritten extends Pick<RewrittenContent, "file" | "now">>(
    files: readonly Rewritten[],
    since: number,
  ): Promise<Rewritten[]> {
    const copy = await this.#newest();
    const isCopied = await examine(copy);
    const names = files.map(({ file }) => `:${file}`);
    const [staged, earlier] = await Promise.all([
      this.#contentsIn(copy, names),
      isCopied
        ? this.#recentContents([], copy)
        : // A commit tells its time in whole seconds.
          this.#recentContents([`--until=${Math.floor(since / 1000) - 1}`]),
    ]);
    return files.filter(({ file, now }, index) => now === staged[index] || earlier.get(file)?.has(now));
  }

  /** Those of the contents that were checked out in the place of their file by a time, or without one, that git keeps at all. */
  async known<Known extends KnownContent>(contents: readonly Known[]): Promise<Known[]> {
    // Several commits may have been checked out within the second that git tells, so the last one doesn't decide.
    const times = distinct(contents.flatMap(({ time }) => time ?? []));
    const tips = new Map(await mapFew(times, async (time) => [time, await this.#latestTips(time)] as const));
    const namesOf = ({ file, content, time }: KnownContent) =>
      time === undefined ? [content] : (tips.get(time) ?? []).map((tip) => `${tip}:${file}`);
    const names = distinct(contents.flatMap(namesOf));
    const ids = await this.#contentsIn(this.#live, names);
    const found = new Map(names.map((name, index) => [name, ids[index]]));
    return contents.filter((one) => namesOf(one).some((name) => found.get(name) === one.content));
  }

  /** Those of the files whose former content has gone with a stash or a branch, though git may still have it for a while. */
  async letGo<Rewritten extends Pick<RewrittenContent, "file" | "before">>(
    files: readonly Rewritten[],
    since: number,
  ): Promise<Rewritten[]> {
    // Git locks what it has packed, in its own folder, before it deletes a branch.
    const folders = [this.#live, path.join(this.#live, "logs", "refs")];
    const looked = await mapFew(folders, examine);
    if (!looked.some((folder) => folder && folder.mtimeMs >= since - CLOCK_STEP_MS)) return [];
    const [held, unreached] = [await this.committedBefore(files), await this.#goneWithBranches(since)];
    return files.filter((one) => !held.includes(one) || unreached.has(one.before));
  }

  /**
   * The contents of branches that were checked out and have gone since then, as far as no branch, tag or stash reaches them. What a
   * branch lacked itself by the end, as after an amend or a rebase, has not gone with it.
   */
  async #goneWithBranches(since: number): Promise<ReadonlySet<string>> {
    const moves = await this.#tips();
    const known = this.#moves.latestBy(this.#live, since)?.branches;
    const branches = await this.#run(this.#live, [
      "for-each-ref",
      "--format=%(refname:lstrip=2)",
      "refs/heads",
    ]);
    const present = new Set(branches.split("\n"));
    const tips = new Map<string, string>();
    for (const [index, { work, at }] of moves.entries()) {
      const [, left] = /^checkout: moving from (\S+) to /.exec(work) ?? [];
      const tip = moves[index + 1]?.id;
      if (!left || !tip || present.has(left) || tips.has(left)) continue;
      // The user may have deleted it before.
      const wasThere = !known || known.has(left) || at >= Math.floor(since / 1000);
      if (wasThere) tips.set(left, tip);
    }
    if (tips.size === 0) return new Set();
    const reached = idsIn(await this.#reachedContents());
    const gone = idsIn(await this.#recentContents(distinct(tips.values()).slice(0, LATEST_TIPS)));
    return new Set([...gone].filter((id) => !reached.has(id)));
  }

  /** With a time, also what was checked out from then on: a commit that has gone only since then was there to keep its work. */
  async #reachedContents(since?: number): Promise<Map<string, Set<string>>> {
    const listed = ["log", "-g", "--no-show-signature", "--format=%H", "refs/stash", "--"];
    const stashes = (await this.#run(this.#live, listed).catch(() => "")).split("\n").filter(Boolean);
    const tips = since === undefined ? [] : await this.#tipsFrom(since);
    // A new branch may have no commit yet.
    const named = ["--ignore-missing", "--tags", ...tips, ...stashes];
    return this.#recentContents([...named, ...(await this.#autostashes())]);
  }

  /**
   * Those of the files whose former content a commit or a stash has. With the time at which a command began, a commit that had been
   * taken back by then keeps nothing: what it had taken in was open again.
   */
  async committedBefore<Rewritten extends Pick<RewrittenContent, "file" | "before">>(
    files: readonly Rewritten[],
    since?: number,
  ): Promise<Rewritten[]> {
    if (files.length === 0) return [];
    const isAny = since === undefined;
    const held = idsIn(await (isAny ? this.#allContents() : this.#reachedContents(since)));
    const open = () => files.filter(({ before }) => !held.has(before));
    // Most files of a repository were committed long ago.
    const findTips = () => (isAny ? this.#latestTips() : this.#tipsFrom(since));
    for (const tip of open().length > 0 ? await findTips() : []) {
      const names = open().map(({ file }) => `${tip}:${file}`);
      for (const id of await this.#contentsIn(this.#live, names)) held.add(id);
    }
    return files.filter(({ before }) => held.has(before));
  }

  /** Those of the files that held a conflict in which nobody had written yet. `contents` has them by their ids. */
  async hadConflicts<Rewritten extends Pick<RewrittenContent, "file" | "before">>(
    files: readonly Rewritten[],
    contents: ReadonlyMap<string, Buffer>,
  ): Promise<Rewritten[]> {
    const all = files.length > 0 ? await this.#allContents() : new Map<string, Set<string>>();
    const isConflict = await mapFew(files, async ({ file, before }) => {
      const content = contents.get(before);
      return content !== undefined && (await this.#isConflictOf(all.get(file) ?? new Set(), content));
    });
    return files.filter((_, index) => isConflict[index]);
  }

  /** Those of the files whose former content is not lost: a commit or a stash has it, or the file still has what was open there. */
  async keepsFormer<
    Former extends Pick<RewrittenContent, "file" | "before"> & { readBefore(): Promise<Buffer | null> },
  >(files: readonly Former[], since: number): Promise<Former[]> {
    const held = await this.committedBefore(files, since);
    const open = files.filter((one) => !held.includes(one));
    return [...held, ...(await this.hasTakenAlong(open, since))];
  }

  /**
   * Those of the files in which all that was open by then still stands, on top of what git has brought since: it has pulled, or
   * switched the branch.
   */
  async hasTakenAlong<Former extends { readonly file: string; readBefore(): Promise<Buffer | null> }>(
    files: readonly Former[],
    since: number,
  ): Promise<Former[]> {
    const ids = files.length > 0 ? await this.#idsSince(files, since) : [];
    const isThere = await mapFew([...files.entries()], async ([index, one]) => {
      const [before, now] = ids[index] ?? [];
      if (!before || !now || before === now) return false;
      const present = await contentOf(path.join(this.#root, one.file));
      const former = present && (await one.readBefore());
      return former && mergeTexts(await this.#contentOf(before), present, former)?.equals(present);
    });
    return files.filter((_, index) => isThere[index]);
  }

  /** Whether branches, tags and stashes have all of these contents, and not only git's logs. */
  async hasAll(ids: readonly string[]): Promise<boolean> {
    const reached = ids.length > 0 ? idsIn(await this.#reachedContents()) : new Set();
    return ids.every((id) => reached.has(id));
  }

  /**
   * Those of the contents that git has had since they were saved: in a commit, in a stash, or since it checked them out itself.
   * That an older commit has one too says nothing: whoever deletes what came later has it again. Each with the id by which git
   * knows it, which is another one where somebody had gone on with it first (`isIn`).
   */
  async hadSince<Saved extends SavedContent>(
    files: readonly Saved[],
    isIn: (one: Saved, later: Buffer) => boolean,
  ): Promise<ReadonlyMap<Saved, string>> {
    if (files.length === 0) return new Map();
    const since = Math.floor(Math.min(...files.map(({ changedAt }) => changedAt)) / 1000);
    const made = await this.#recentContents(["--reflog", `--since=${since}`, ...(await this.#autostashes())]);
    const held = idsIn(made);
    const tips = distinct((await this.#tips()).flatMap(({ id, at }) => (at >= since ? id : [])));
    const names = tips.slice(0, LATEST_TIPS).flatMap((tip) => files.map(({ file }) => `${tip}:${file}`));
    for (const id of await this.#contentsIn(this.#live, names)) held.add(id);
    const laterOf = ({ file, before }: Saved) =>
      held.has(before) ? [] : [...(made.get(file) ?? [])].slice(0, COMPARED_STATES);
    const later = await this.read(distinct(files.flatMap(laterOf)));
    const known = files.map((one) => {
      const isLater = (id: string) => isIn(one, later.get(id) ?? Buffer.alloc(0));
      return [one, held.has(one.before) ? one.before : laterOf(one).find(isLater)] as const;
    });
    return new Map(known.flatMap(([one, id]) => (id ? [[one, id] as const] : [])));
  }

  /**
   * Those of the files that git itself has taken away: a commit has them. Not what the last one has as well, in a place where
   * nothing stands, since somebody here has moved or deleted that.
   */
  async takenAway<Gone extends Pick<RewrittenContent, "file" | "before">>(
    files: readonly Gone[],
  ): Promise<Gone[]> {
    const committed = await this.committedBefore(files);
    if (committed.length === 0) return [];
    const ids = new Set(committed.map(({ before }) => before));
    const records = (await this.#run(this.#live, ["ls-tree", "-r", "-z", "HEAD"])).split("\0");
    const last = records.flatMap((record) => {
      const [, id = "", file = ""] = /^\d+ blob (\w+)\t(.*)$/s.exec(record) ?? [];
      return ids.has(id) ? { id, file } : [];
    });
    const missing = await mapFew(last, async ({ id, file }) =>
      (await examine(path.join(this.#root, file))) ? [] : id,
    );
    const areMissing = new Set(missing.flat());
    return committed.filter(({ before }) => !areMissing.has(before));
  }

  /**
   * All that commits and stashes have lately had in the place of these files; `isReached` leaves out what only git's logs name, or with
   * `since` what only they named by then.
   */
  async committedContents(
    files: readonly Pick<RewrittenContent, "file">[],
    { isReached = false, since }: { readonly isReached?: boolean; readonly since?: number } = {},
  ): Promise<Buffer[]> {
    const all = await (isReached ? this.#reachedContents(since) : this.#allContents());
    const names = files.map(({ file }) => `HEAD:${file}`);
    const last = await this.#contentsIn(this.#live, names);
    const lately = files.flatMap(({ file }) => [...(all.get(file) ?? [])].slice(0, COMPARED_STATES));
    return [...(await this.read(distinct([...last, ...lately]).filter(Boolean))).values()];
  }

  /** Contents by their ids. */
  async read(ids: readonly string[]): Promise<ReadonlyMap<string, Buffer>> {
    if (ids.length === 0) return new Map();
    return blobsIn(await this.#run(this.#live, ["cat-file", "--batch"], `${ids.join("\n")}\n`, "latin1"));
  }

  /** In bytes. */
  async sizesOf(ids: readonly string[]): Promise<ReadonlyMap<string, number>> {
    if (ids.length === 0) return new Map();
    const command = ["cat-file", "--batch-check=%(objectname) %(objectsize)"];
    const sizes = await this.#run(this.#live, command, `${ids.join("\n")}\n`);
    return new Map([...sizes.matchAll(/^(\w+) (\d+)$/gm)].map(([, id = "", size]) => [id, Number(size)]));
  }

  /** Also of what no branch has any more, and of what git puts aside itself until a rebase or a merge is through. */
  #allContents(): Promise<Map<string, Set<string>>> {
    this.#all ??= this.#readAllContents();
    return this.#all;
  }

  async #readAllContents(): Promise<Map<string, Set<string>>> {
    return this.#recentContents(["--reflog", ...(await this.#autostashes())]);
  }

  async #autostashes(since = 0, repository = this.#live): Promise<string[]> {
    const aside = await mapFew(GIT_AUTOSTASHES, async (name) => {
      const file = path.join(repository, name);
      const isRecent = ((await examine(file))?.mtimeMs ?? 0) >= since - CLOCK_STEP_MS;
      return isRecent ? contentOf(file) : null;
    });
    return aside.map((content) => content?.toString().trim() ?? "").filter((id) => /^[0-9a-f]+$/.test(id));
  }

  async #autostashedSince(
    since: number,
    repository = this.#live,
  ): Promise<ReadonlyMap<string, readonly Made[]>> {
    const changes = await mapFew(await this.#autostashes(since, repository), async (id) =>
      changesIn(await this.#run(repository, [...COMPARE_TREES, `${id}^`, id])),
    );
    return new Map(changes.flatMap((files) => [...files]));
  }

  /** All that is stashed, and what git has put aside itself. Starts no program: each command asks for it. */
  async stashes(): Promise<readonly Stash[]> {
    const log = (await contentOf(path.join(this.#live, "logs", "refs", "stash")))?.toString() ?? "";
    const stashes = log.split("\n").flatMap((entry) => {
      const [, id = "", message = ""] = /^\w+ (\w+) [^\t]*(?:\t(.*))?$/.exec(entry) ?? [];
      return id ? { id, message } : [];
    });
    return [...stashes, ...(await this.#autostashes()).map((id) => ({ id, message: "" }))];
  }

  /** Those of the stashes that were made from then on. One that was put back keeps its time. */
  async stashedFrom(stashes: readonly Stash[], since: number): Promise<readonly Stash[]> {
    const commits = await this.#stashCommits(stashes);
    return stashes.filter(({ id }) => (commits.get(id)?.at ?? 0) >= Math.floor(since / 1000));
  }

  /**
   * Those of the stashes that are gone, and whose work has come into the files since then. What stood there before, or stands there as
   * the last commit has it, has not come out of a stash.
   */
  async returned(stashes: readonly Stash[], since: number): Promise<readonly ReturnedStash[]> {
    const present = new Set((await this.stashes()).map(({ id }) => id));
    const gone = stashes.filter(({ id }) => !present.has(id)).slice(0, MOST_MADE);
    const commits = await this.#stashCommits(gone);
    const returned = await mapFew(gone, async (stash) => {
      const { at = 0, base = "", index = "", untracked } = commits.get(stash.id) ?? {};
      const changed = (...compared: readonly string[]) =>
        this.#changesOf(compared, { renames: "--no-renames" });
      const work = await changed(`${stash.id} ${base}`, ...(untracked ? [untracked] : []));
      const missing = new Set((await this.#missing(work, 1000 * at)).map(({ file }) => file));
      const files = await this.#openSince(
        [...work.keys()].filter((file) => !missing.has(file)),
        since,
      );
      // Whoever has dropped a stash wants nothing of it staged.
      if (work.size > 0 && files.length === 0) return [];
      const staged = [...(await changed(`${index} ${base}`))].flatMap(([file, [made]]) =>
        made ? [[file, made] as const] : [],
      );
      const lacking = await this.#lackingIn(files, work);
      return { ...stash, at, untracked, files, lacking, staged: new Map(staged) };
    });
    return returned.flat();
  }

  /** Those of the files that lack something which a change had brought. */
  async #lackingIn(
    files: readonly string[],
    changes: ReadonlyMap<string, readonly Made[]>,
  ): Promise<readonly string[]> {
    const lacking = await mapFew(files, async (file) => {
      const [[before, after] = ["", ""]] = changes.get(file) ?? [];
      // A project of its own has a folder there.
      const present = await contentOf(path.join(this.#root, file)).catch(() => undefined);
      if (!after || !present || (await idsOf(present)).includes(after)) return [];
      const known = linesOfAll([present, ...(before ? [await this.#contentOf(before)] : [])]);
      const made = await this.#contentOf(after);
      const brought = [...linesOfAll([made]).keys()];
      // A photo or a letter has no lines.
      const isIn = brought.length > 0 ? brought.every((line) => known.has(line)) : made.length === 0;
      return isIn ? [] : file;
    });
    return lacking.flat();
  }

  /** Those of the files that were written since then, and don't stand as the last commit has them. */
  async #openSince(files: readonly string[], since: number): Promise<string[]> {
    const committed = await this.idsAt(files.map((file) => `HEAD:${file}`));
    const open = await mapFew([...files.entries()], async ([index, file]) => {
      const location = path.join(this.#root, file);
      const { mtimeMs = since } = (await examine(location)) ?? {};
      // A project of its own has a folder there.
      const present = await contentOf(location).catch(() => undefined);
      const isCommitted = (await idsOf(present)).includes(committed[index] ?? "");
      return mtimeMs < since - CLOCK_STEP_MS || isCommitted ? [] : file;
    });
    return open.flat();
  }

  /** What the stashes held that the turn has found, and that are in the list no more. */
  async #takenOut(known: readonly Stash[]): Promise<ReadonlyMap<string, readonly Made[]>> {
    const newest = await this.#newest();
    // The latest first: of many, only those are read.
    const found = (await examine(newest)) ? await this.#stashesSince(0, newest) : known.toReversed();
    const left = new Set((await this.#stashesSince(0, this.#live)).map(({ id }) => id));
    return this.#putInto(found.filter(({ id }) => !left.has(id)));
  }

  /** What these have put aside, by the file. */
  async #putInto(stashes: readonly Pick<Stash, "id">[]): Promise<ReadonlyMap<string, readonly Made[]>> {
    const commits = await this.#stashCommits(stashes);
    const compared = stashes.flatMap(({ id }) => {
      const { base, untracked } = commits.get(id) ?? {};
      return [...(base ? [`${id} ${base}`] : []), ...(untracked ? [untracked] : [])];
    });
    return this.#changesOf(compared, { renames: "--no-renames" });
  }

  async #stashCommits(stashes: readonly Pick<Stash, "id">[]) {
    if (stashes.length === 0) return new Map<string, StashCommit>();
    const listed = [
      "log",
      "--ignore-missing",
      "--no-walk=unsorted",
      "--no-show-signature",
      "--format=%H %ct %P",
    ];
    const commits = await this.#run(this.#live, [...listed, ...stashes.map(({ id }) => id), "--"]);
    return new Map(
      commits.split("\n").map((commit): [string, StashCommit] => {
        const [id = "", seconds, base = "", index = "", untracked] = commit.split(" ");
        return [id, { at: Number(seconds), base, index, untracked }];
      }),
    );
  }

  /** What was checked out lately, or by a time, the last commit first. */
  async #latestTips(until?: number): Promise<string[]> {
    if (!(await examine(this.#live))?.isDirectory()) return [];
    const seconds = until && Math.floor(until / 1000);
    const tips = (await this.#tips()).filter(({ at }) => !seconds || at <= seconds).slice(0, LATEST_TIPS);
    // Git's log may begin later.
    return distinct([seconds ? `HEAD@{${seconds}}` : "HEAD", ...tips.map(({ id }) => id)]);
  }

  /** The last commit, and what was checked out at a time and from then on, the earliest first. */
  async #tipsFrom(time: number): Promise<string[]> {
    if (!(await examine(this.#live))?.isDirectory()) return [];
    const { former, later } = await this.#tipsAround(time);
    const since = [...later, ...(former ? [former] : [])].reverse();
    return distinct(["HEAD", ...since.slice(0, LATEST_TIPS).map(({ id }) => id)]);
  }

  /** What was checked out at a time, and from then on, the latest first. */
  async #tipsAround(time: number) {
    const tips = await this.#tips();
    const known = this.#moves.latestBy(this.#live, time)?.move;
    const isEarlier = ({ at, move }: Tip) => at < Math.floor(time / 1000) || move === known;
    const former = tips.findIndex(isEarlier);
    // Git's log may begin later.
    return { tips, former: tips.at(former), later: former < 0 ? tips : tips.slice(0, former) };
  }

  /** Whether git has put a content together from these, which it does anew: nobody else has written a line of it. */
  async #isConflictOf(ids: ReadonlySet<string>, content: Buffer): Promise<boolean> {
    const lines = linesOf(content.toString());
    const own = lines.filter((line) => !CONFLICT_MARK.test(line));
    if (own.length === lines.length) return false;
    const input = [...ids].filter(Boolean).slice(0, COMPARED_STATES).join("\n");
    const committed = new Set(linesOf(await this.#run(this.#live, ["cat-file", "--batch"], `${input}\n`)));
    return own.every((line) => committed.has(line));
  }

  /** What recent commits have put in each place, or taken from it. */
  async #recentContents(
    options: readonly string[] = [],
    repository = this.#live,
  ): Promise<Map<string, Set<string>>> {
    if (!(await examine(repository))?.isDirectory()) return new Map();
    return contentsIn(await this.#run(repository, ["log", ...options, ...RECENT]));
  }

  async #newest(): Promise<string> {
    return this.#copy((await this.#begun()).at(-1) ?? 0);
  }

  /** What is asked for at the same time starts one program. */
  async #contentOf(id: string): Promise<Buffer> {
    this.#asked ??= [];
    const asked = this.#asked;
    asked.push(id);
    this.#reading ??= nextRound().then(() => {
      this.#asked = this.#reading = undefined;
      return this.read(distinct(asked));
    });
    const content = (await this.#reading).get(id);
    if (!content) throw new Error(`no content ${id}`);
    return content;
  }

  /** The id of each content; empty for one that is not there. */
  async #contentsIn(repository: string, names: readonly string[]): Promise<string[]> {
    // Only a repository with a commit has been copied.
    if (names.length === 0 || !(await examine(repository))) return [];
    const found = await this.#run(repository, ["cat-file", "--batch-check"], `${names.join("\n")}\n`);
    return found.split("\n").map((line) => /^(\w+) blob /.exec(line)?.[1] ?? "");
  }

  /** What is in its place stays beside the copies: a repository that our git cannot read is in none of them. */
  async bringBack(copy: number): Promise<void> {
    await this.keep();
    const aside = path.join(this.#folder, `replaced-${Date.now()}`);
    const isThere = (await examine(this.#live)) !== null;
    if (isThere) await renameWithRetry(this.#live, aside);
    try {
      await mirror(this.#copy(copy), this.#live);
    } catch (error) {
      await rm(this.#live, { recursive: true, force: true });
      if (isThere) await renameWithRetry(aside, this.#live);
      throw error;
    }
  }

  #copy(seconds: number): string {
    return path.join(this.#folder, String(seconds));
  }

  /** When each copy was begun, in seconds, the oldest first. */
  async #begun(): Promise<number[]> {
    const names = (await unlessMissing(readdir(this.#folder))) ?? [];
    return names
      .filter((name) => /^\d+$/.test(name))
      .map(Number)
      .sort((left, right) => left - right);
  }

  async #isLost(copy: number): Promise<boolean> {
    const tips = await this.#tipsOf(this.#copy(copy));
    if (!tips) return false;
    const found = await this.#run(this.#live, ["cat-file", "--batch-check"], tips).catch(() => "missing");
    return /missing$/m.test(found);
  }

  /** The ids at which its branches and tags end; empty without a commit, and for what is no repository. */
  #tipsOf(repository: string): Promise<string> {
    return this.#run(repository, ["for-each-ref", "--format=%(objectname)"]).catch(() => "");
  }

  async #run(
    repository: string,
    command: readonly string[],
    input = "",
    encoding?: "latin1",
  ): Promise<string> {
    const { executable, env: plain, run } = this.#git;
    const env = {
      ...plain,
      LC_ALL: "C",
      GIT_DIR: repository,
      // What is missing must not be fetched from where the repository came from.
      GIT_NO_LAZY_FETCH: "1",
      GIT_ALLOW_PROTOCOL: "none",
    };
    const { output, failure } = await run({ executable, command, input, env, encoding, timeout: TIMEOUT_MS });
    if (failure) throw new Error(failure);
    return output;
  }
}

/** The contents by their ids that git has written one after the other, with one character for each byte. */
export function blobsIn(output: string): ReadonlyMap<string, Buffer> {
  const contents = new Map<string, Buffer>();
  for (let from = 0, start = 1; start > 0 && from < output.length; ) {
    start = output.indexOf("\n", from) + 1;
    // A project of its own has no content here.
    const [, id = "", size = -1] = /^(\w+) blob (\d+)$/.exec(output.slice(from, start - 1)) ?? [];
    const end = start + Number(size);
    if (id) contents.set(id, Buffer.from(output.slice(start, end), "latin1"));
    from = end + 1;
  }
  return contents;
}

/**
 * Brings a copy up to date, and answers what it holds beyond the original. Objects come last, so that they are there for
 * every branch that was copied.
 */
async function mirror(from: string, to: string): Promise<string[]> {
  const stores: string[] = [];
  const gone: string[] = [];

  async function follow(folder: string, isStore: boolean): Promise<void> {
    const [source, target] = [path.join(from, folder), path.join(to, folder)];
    const [original, copy] = [await examine(source), await examine(target)];
    if (!original || (isStore && copy && changedAt(copy) === changedAt(original))) return;
    const isAtRest = Date.now() / 1000 - changedAt(original) > REST_SECONDS;
    const entries = await entriesOf(source);
    const copies = await entriesOf(target);
    if (!copy) await mkdir(target);
    for (const [name, kind] of copies) {
      if (!entries.has(name)) gone.push(path.join(target, name));
      // A branch may have the name of a former folder of branches.
      else if (entries.get(name) !== kind) await rm(path.join(target, name), { recursive: true });
    }
    const named = (wanted: Kind) => [...entries].flatMap(([name, kind]) => (kind === wanted ? name : []));
    // What git tidies away meanwhile is not missed.
    await mapFew(named("file"), async (name) => {
      const [one, other] = [path.join(source, name), path.join(target, name)];
      if (!isStore) await unlessMissing(copyFile(one, other));
      else if (!copies.has(name)) await unlessMissing(linkOrCopy(one, other));
    });
    await mapFew(named("folder"), async (name) => {
      const inner = path.join(folder, name);
      if (name === "objects" && !OF_BRANCHES.test(inner)) stores.push(inner);
      else await follow(inner, isStore);
    });
    if (!isStore) return;
    const isWhole = isAtRest && named("folder").length === 0;
    await utimes(target, original.atime, changedAt(original) - (isWhole ? 0 : REST_SECONDS));
  }

  await follow("", false);
  for (const folder of stores) await follow(folder, true);
  return gone;
}

/** How git notes each time that another commit was checked out, the latest first. */
async function movesIn(store: string): Promise<string[]> {
  const log = `${(await contentOf(path.join(store, "logs", "HEAD"))) ?? ""}`;
  return log.split("\n").filter(Boolean).reverse();
}

/** Empty for none. Copied, since a part of git's log keeps all of that in memory. */
export async function lastMoveIn(store: string): Promise<string> {
  const [move = ""] = await movesIn(store);
  return Buffer.from(move).toString();
}

/** A commit that was checked out. */
interface Tip {
  readonly id: string;
  /** In seconds. */
  readonly at: number;
  readonly work: string;
  /** As git has noted it. */
  readonly move: string;
}

const madeHere = (tips: readonly Tip[]): string[] =>
  tips.flatMap(({ id, work }) => (MADE_HERE.test(work) ? id : []));

/** By which git may know a content. */
export async function idsOf(content: Buffer | null | undefined): Promise<string[]> {
  if (!content) return content === null ? [""] : [];
  // It may keep a text with other line ends than the disk has.
  const plain = Buffer.from(content.toString("latin1").replaceAll("\r\n", "\n"), "latin1");
  return [await blobIdOf(content), await blobIdOf(plain)];
}

/** The changes in git's raw records of commits, by their place. A renamed file was there before, and is gone from its old place. */
function changesIn(output: string): ReadonlyMap<string, readonly Made[]> {
  const changes = new Map<string, Made[]>();
  const records = output.split("\0");
  const idOf = (id: string) => (/^0+$/.test(id) ? "" : id);
  const note = (file: string, made: Made) => {
    const known = changes.get(file) ?? [];
    known.push(made);
    changes.set(file, known);
  };
  for (const [index, record] of records.entries()) {
    const [, , before = "", after = "", status] = record.startsWith(":") ? record.split(" ") : [];
    const [file, renamed] = records.slice(index + 1, index + 3);
    if (!before || !file) continue;
    const isRenamed = status?.startsWith("R") && renamed;
    note(file, [idOf(before), isRenamed ? "" : idOf(after)]);
    if (isRenamed) note(renamed, [idOf(before), idOf(after)]);
  }
  return changes;
}

const contentsIn = (output: string): Map<string, Set<string>> =>
  new Map([...changesIn(output)].map(([file, changes]) => [file, new Set(changes.flat())]));

const idsIn = (contents: ReadonlyMap<string, ReadonlySet<string>>): Set<string> =>
  new Set([...contents.values()].flatMap((ids) => [...ids]));

const linesOf = (text: string): string[] => text.split(/\r?\n/);

/** Some disks know only one name for a file. */
const linkOrCopy = (source: string, target: string) =>
  link(source, target).catch(() => copyFile(source, target));

const changedAt = ({ mtimeMs }: Stats): number => Math.floor(mtimeMs / 1000);

async function entriesOf(folder: string): Promise<Map<string, Kind>> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? [];
  return new Map(
    entries
      .filter((entry) => (entry.isFile() || entry.isDirectory()) && !entry.name.endsWith(LOCK))
      .map((entry) => [entry.name, entry.isFile() ? "file" : "folder"]),
  );
}
