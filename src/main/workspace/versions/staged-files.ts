import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { devNull } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { distinct, parseJson, recordsOf } from "../../../shared/values/index.ts";
import { ensureWorkFolder, errorMessage, getLogger, WORK_FOLDER, writeFileAtomic } from "../../base/index.ts";
import { examine, mapFew, unlessMissing } from "./disk.ts";
import type { GitFinder } from "./find-git.ts";
import { COPIES, idsOf } from "./repository.ts";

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
  /** By their place in the workspace. */
  readonly staged: ReadonlyMap<string, Staged>;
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
}

/** The repositories as a command finds them, by their place in the workspace. Null stands for one that cannot be read. */
type Indexes = ReadonlyMap<string, Index | null>;

/** A file of a turn that goes back. */
export interface FileGoingBack {
  /** As git names it. */
  readonly file: string;
  /** Undefined for a content that is not known. */
  becomes(): Promise<Buffer | null | undefined>;
  /** What goes; undefined where others have written there since, whose work stays. */
  was(): Buffer | null | undefined;
}

/** The files of a turn that go back, and what tells whether a file has work of the assistant's that stays. */
export interface GoingBack {
  readonly files: readonly FileGoingBack[];
  keepsWork(file: string): boolean;
}

/** What would be staged after each step of a trial. */
export type StagedInTrial = Map<string, State>;

const NO_INDEX: Index = { commit: "", staged: new Map() };
/** It is closed to commands. */
const RECORD = "staged.json";
const MOST_KEPT = 10_000;
const TIMEOUT_MS = 10_000;
/** An editor that shows what has changed holds the lock for moments, and a commit whose text is being written for minutes. */
const LOCK_WAIT_MS = 1500;
const LOCK_STEP_MS = 50;
/** Whether this was only announced (`git add -N`) no entry tells, and an empty file would be committed. */
const ANNOUNCED = "announced";
const COMPARE = ["diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", "--relative"];
const SETTINGS = { "core.fsmonitor": "", "core.hooksPath": devNull, "safe.directory": "*" };

/** What commands stage in the user's own repositories, so that it goes back with the files. */
export class StagedFiles {
  readonly #finder: GitFinder;
  readonly #root: string;
  /** Most commands leave the index alone. */
  readonly #read = new Map<string, { readonly stamp: string; readonly index: Index }>();
  #stagings: Promise<Staging[]> | undefined;

  constructor(finder: GitFinder, root: string) {
    this.#finder = finder;
    this.#root = root;
  }

  /** Before a command. The workspace may be a repository or stand in one, or hold some: `deeper` are further ones. */
  async look(deeper: Iterable<string> = []): Promise<Indexes> {
    const entries = await readdir(this.#root, { withFileTypes: true });
    const inside = entries.flatMap((entry) => (entry.isDirectory() ? entry.name : []));
    const folders = distinct(["", ...inside, ...(await this.#submodules()), ...deeper]);
    const found = await mapFew(folders, async (folder): Promise<[string, Index | null][]> => {
      const isOwn = !folder || (await examine(path.join(this.#root, folder, ".git")));
      return isOwn ? [[folder, await this.#indexOf(folder)]] : [];
    });
    return new Map(found.flat());
  }

  /** They may stand deeper. */
  async #submodules(): Promise<string[]> {
    const list = (await unlessMissing(readFile(path.join(this.#root, ".gitmodules"), "utf8"))) ?? "";
    const places = [...list.matchAll(/^\s*path\s*=\s*(.+?)\s*$/gm)].map(([, place = ""]) => place);
    return places.map((place) => path.posix.join("/", place).slice(1));
  }

  /** After it. Never throws. */
  async note(turnId: string, earlier: Indexes): Promise<void> {
    const stagings = this.#recall();
    const at = Date.now();
    const noting = this.look(earlier.keys()).then(async (indexes) => {
      const found = [...indexes].flatMap(([folder, now]) => {
        const known = earlier.has(folder) ? earlier.get(folder) : NO_INDEX;
        if (!known || !now || known === now) return [];
        return distinct([...known.staged.keys(), ...now.staged.keys()]).flatMap((file) => {
          const [before, after] = [known.staged.get(file) ?? null, now.staged.get(file) ?? null];
          return isSame(before, after) ? [] : { turnId, at, file, commit: known.commit, before, after };
        });
      });
      const all = await stagings;
      if (found.length === 0) return all;
      const kept = [...all, ...found].slice(-MOST_KEPT);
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
   * Takes back what commands have staged of a turn's work, be it in a later turn, as far as nobody has staged anything else
   * since. Answers the files of which something stays staged that may be the turn's work. With `trial` nothing changes.
   */
  async takeBack(
    turnId: string,
    { files: given, keepsWork }: GoingBack,
    trial?: StagedInTrial,
  ): Promise<ReadonlySet<string>> {
    const all = await this.#recall();
    const stagings = new Map<string, Staging[]>();
    const add = (one: Staging) => stagings.set(one.file, [one, ...(stagings.get(one.file) ?? [])]);
    const going = new Map(given.map((one) => [one.file, one]));
    for (const one of all) {
      const file = going.get(one.file);
      if (file && (one.turnId === turnId || (one.after && (await isContent(one.after, whatWent(file))))))
        add(one);
    }
    // `git add --all` takes along what the user has kept from the next commit.
    const commands = new Set([...stagings.values()].flat().map(({ at }) => at));
    const others = all.filter(({ at, file }) => commands.has(at) && !going.has(file));
    for (const { at, file } of others) if (keepsWork(file)) commands.delete(at);
    const beside = others.filter(({ at }) => commands.has(at));
    for (const one of beside) add(one);
    const files = [
      ...given,
      ...distinct(beside.map(({ file }) => file)).map((file) => ({ file, becomes: async () => undefined })),
    ];
    const folders = new Map<string, Pick<FileGoingBack, "file" | "becomes">[]>();
    for (const one of files) {
      const folder = this.#repositoryOf(one.file);
      folders.set(folder, [...(folders.get(folder) ?? []), one]);
    }
    const staying = new Set<string>();
    for (const [folder, own] of folders) {
      const index = await this.#indexOf(folder);
      if (!index) for (const { file } of own) staying.add(file);
      if (!index) continue;
      const changes = new Map<string, { readonly now: State; readonly earlier: State }>();
      for (const { file, becomes } of own) {
        const now = trial?.has(file) ? (trial.get(file) ?? null) : (index.staged.get(file) ?? null);
        const { earlier, isWhole } = await this.#before(
          folder,
          { now, commit: index.commit },
          stagings.get(file),
        );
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
    const { output } = await this.#run(folder, ["rev-parse", "--git-path", "index.lock"]);
    const lock = path.resolve(this.#root, folder, output.trim());
    for (const until = Date.now() + LOCK_WAIT_MS; existsSync(lock); await pause(LOCK_STEP_MS))
      if (Date.now() > until) return false;
    return true;
  }

  #repositoryOf(file: string): string {
    const folder = path.posix.dirname(file);
    if (folder === "." || folder.startsWith("..")) return "";
    return existsSync(path.join(this.#root, folder, ".git")) ? folder : this.#repositoryOf(folder);
  }

  /** Null for one that cannot be read. */
  async #indexOf(folder: string): Promise<Index | null> {
    const own = path.join(this.#root, folder, ".git");
    // A submodule, and a second working folder, names there where it has them.
    const link = (await examine(own))?.isFile() ? await readFile(own, "utf8") : "";
    const store = path.resolve(path.dirname(own), /^gitdir: (.+)/.exec(link)?.[1] ?? ".git");
    const marks = await mapFew(["index", "HEAD", "logs/HEAD"], (name) => examine(path.join(store, name)));
    // In a part of a repository they stand above.
    const stamp = marks[1]
      ? marks.map((stats) => `${stats?.ino}:${stats?.ctimeMs}:${stats?.size}`).join()
      : "";
    if ((!stamp && !isInRepository(own)) || !(await this.#finder.present())) return NO_INDEX;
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
    if ([...kinds.values()].includes("U")) {
      const { output } = await this.#run(folder, ["ls-files", "--unmerged", "-z"]);
      for (const record of output.split("\0").filter(Boolean)) {
        const [entry = "", file = ""] = record.split("\t");
        put(file, [staged.get(file)?.index, entry].filter(Boolean).join("\n"));
      }
    }
    return {
      commit,
      staged: new Map([...staged].map(([file, one]) => [path.posix.join(folder, file), one])),
    };
  }

  async #run(folder: string, command: readonly string[], input = "") {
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

/** One that a folder around may hold as well. */
function isInRepository(own: string): boolean {
  const above = path.join(path.dirname(path.dirname(own)), ".git");
  return existsSync(own) || (above !== own && isInRepository(above));
}

/** Some are too large to be read. */
function whatWent(file: FileGoingBack): Buffer | null | undefined {
  try {
    return file.was();
  } catch {
    return undefined;
  }
}

const entryOf = (mode: string, id: string): string => (/^0+$/.test(mode) ? "" : `${mode} ${id} 0`);

const isSame = (one: State, other: State): boolean => one?.index === other?.index;

const isContent = async ({ index }: Staged, content: Buffer | null | undefined): Promise<boolean> =>
  (await idsOf(content)).includes(index.split(" ")[1] ?? "");
