import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { VersionStatus } from "../../../shared/channels/index.ts";
import type { WorkspaceVersion } from "../../../shared/records/index.ts";
import { numberOf } from "../../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger, outsideRefilled, WORK_FOLDER } from "../../base/index.ts";
import { blobIdOf, contentOf } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import {
  describeFiles,
  describeTimes,
  filesLineOf,
  readLeftOut,
  readModes,
  readTimes,
} from "./file-modes.ts";
import { RENAMES, renamesIn } from "./moved-files.ts";
import { readLost, readOwners } from "./past-contents.ts";
import { GIT_BUDGET, HISTORY_LIMIT, isSafeRelativePath, ownDataIn } from "./policy.ts";
import { blobsIn } from "./repository.ts";
import {
  type Comparison,
  type DiskId,
  differences,
  type FoundContent,
  type SaveOptions,
  type SaveReason,
  type Standing,
  type StoredFile,
  type StoredFiles,
  type VersionStore,
} from "./store.ts";
import { VAULT, type Vault } from "./vault.ts";
import {
  examineFiles,
  listProtectedPaths,
  type ProtectedFile,
  pathsInside,
  type Selection,
  selectFitting,
  withoutSecondNames,
} from "./walk.ts";

const MESSAGES: Record<SaveReason, string> = {
  manual: "Workspace snapshot",
  before: "Snapshot before a task",
  task: "Task completed snapshot",
  reject: "Snapshot before a rejection",
  restore: "Restore point",
  restored: "Restore workspace version",
};

const LOST = "Content that was lost";
const STATUS = [
  "status",
  "--porcelain=v1",
  "-z",
  "--untracked-files=all",
  "--no-renames",
  "--ignore-submodules=all",
];
/** What versions have taken in: behind each version's id, time and subject, the contents with their ids, each before its path. */
const FOUND = [
  "log",
  "-z",
  "--format=%H %ct %s",
  "--raw",
  "--no-abbrev",
  "--no-renames",
  "--diff-filter=AM",
  `--max-count=${HISTORY_LIMIT}`,
];
/** Which versions lack files of the one before, which is named ahead of them. */
const GONE = [
  "log",
  "-z",
  "--format=%P",
  "--name-only",
  "--no-renames",
  "--diff-filter=D",
  `--max-count=${HISTORY_LIMIT}`,
];
/** The files that versions have taken in. */
const NAMED = [
  "log",
  "-z",
  "--format=",
  "--name-only",
  "--no-renames",
  "--diff-filter=A",
  `--max-count=${HISTORY_LIMIT}`,
];
const IGNORED = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
const STAGE_PRESENT = ["update-index", "--add", "--remove", "--replace"];
const FROM_INPUT = ["-z", "--stdin"];
/** No branch: what it names is in no history. Each has the one before it as its parent. */
const BESIDE = "refs/beside/latest";
const UNTRACKED = "??";
const PATHS_OF_A_COMMAND = 2000;
const MOST_KEPT_BYTES = 4 * 2 ** 20;
const MOST_KEPT_FINDS = 10_000;
/**
 * Git reads smaller files into memory before it looks at them, and larger ones once, into a pack of their own. It loses
 * that pack when it also gathers small files to write them out together.
 */
const READ_ONCE = ["-c", "core.bigFileThreshold=32k", "-c", "core.fsyncMethod=fsync"];
/** Between the subject of a version and the request that it belongs to. */
const REQUEST_MARK = ": ";

interface KnownPaths {
  /** The id of each file's content, by its path. */
  readonly tracked: ReadonlyMap<string, string>;
  readonly unsaved: ReadonlySet<string>;
}

type Unprotected = VersionStatus["unprotectedFiles"];

/** A content, and the fields of the version that was the first to have it in this place. */
interface Found {
  readonly path: string;
  readonly digest: string;
  readonly version: readonly string[];
}

/** What git has said last of a vault. What is named by an id never changes, and all else holds for one state of the index. */
export class LatestLook {
  readonly #contents = new Map<string, Buffer>();
  #found: {
    readonly id: string;
    readonly paths: ReadonlySet<string>;
    readonly all: readonly Found[];
  } | null = null;
  #index = "";
  #changed: { readonly askedAt: number; readonly files: Promise<Unprotected> } | undefined;
  readonly #saved = new Map<string, Promise<string[]>>();

  /** After each command of a turn, the same contents are compared with the files. */
  async read(
    digests: readonly string[],
    ask: (missing: readonly string[]) => Promise<ReadonlyMap<string, Buffer>>,
  ): Promise<ReadonlyMap<string, Buffer>> {
    const wanted = new Set(digests);
    const known = new Map([...this.#contents].filter(([digest]) => wanted.has(digest)));
    const missing = digests.filter((one) => !known.has(one));
    const read = missing.length > 0 ? new Map([...known, ...(await ask(missing))]) : known;
    for (const [digest, content] of read) {
      this.#contents.delete(digest);
      this.#contents.set(digest, content);
    }
    let left = MOST_KEPT_BYTES;
    for (const [digest, { length }] of [...this.#contents].reverse()) {
      left -= length;
      if (left < 0) this.#contents.delete(digest);
    }
    return read;
  }

  /** What the history up to this version has had in these places. */
  async found(
    id: string,
    paths: ReadonlySet<string>,
    ask: () => Promise<readonly Found[]>,
  ): Promise<readonly Found[]> {
    const known = this.#found;
    if (known?.id === id && [...paths].every((path) => known.paths.has(path)))
      return known.all.filter(({ path }) => paths.has(path));
    const all = await ask();
    if (all.length <= MOST_KEPT_FINDS) this.#found = { id, paths, all };
    return all;
  }

  /** The files that differ from the index, as they stood at `since` or later. */
  changed(index: string, since: number, ask: () => Promise<Unprotected>): Promise<Unprotected> {
    this.#follow(index);
    if (this.#changed && this.#changed.askedAt >= since) return this.#changed.files;
    const askedAt = performance.now();
    const files = ask();
    this.#changed = { askedAt, files };
    files.catch(() => {
      this.#changed = undefined;
    });
    return files;
  }

  /** The files that the index has in another way than a version. */
  saved(index: string, id: string, ask: () => Promise<string[]>): Promise<string[]> {
    this.#follow(index);
    const saved = this.#saved.get(id) ?? ask();
    this.#saved.set(id, saved);
    saved.catch(() => this.#saved.delete(id));
    return saved;
  }

  #follow(index: string): void {
    if (index === this.#index) return;
    this.#index = index;
    this.#changed = undefined;
    this.#saved.clear();
  }
}

/** Versions as commits of the workspace's vault. What git ignores is not versioned, and a restore leaves it alone. */
export class WorkspaceGit implements VersionStore {
  readonly mode = "git";
  readonly folder: string;
  readonly #root: string;
  readonly #vault: Vault;
  readonly #latest: LatestLook;
  readonly #since: number;

  /** Whoever asks what has changed is content with how the files stood at `since`, by the steady clock. */
  constructor(root: string, vault: Vault, latest: LatestLook, since: number) {
    this.#root = root;
    this.#vault = vault;
    this.#latest = latest;
    this.#since = since;
    this.folder = vault.folder;
  }

  async history(limit: number): Promise<WorkspaceVersion[]> {
    return (await this.#log(limit, "%H%x1f%ct%x1f%s")).map(versionOf);
  }

  async standing(): Promise<Standing | null> {
    const [newest] = await this.#log(1, "%H%x1f%ct%x1f%s%x1f%b");
    if (!newest) return null;
    const leftOut = readLeftOut(newest.at(-1) ?? "");
    const changed = await this.#status();
    const unprotectedFiles = changed.filter(({ path }) => !leftOut.includes(path));
    return { latest: versionOf(newest), unprotectedFiles, leftOut, truncated: false };
  }

  /** The fields of each version, newest first. */
  async #log(limit: number, format: string): Promise<string[][]> {
    if (!(await this.#vault.exists())) return [];
    const command = [
      "log",
      "-z",
      `--max-count=${limit}`,
      `--format=${format}`,
      "--ignore-missing",
      "HEAD",
      "--",
    ];
    const records = await this.#records(command);
    if (records.length === 0 && (await this.#vault.wasSavedTo()))
      throw new VersionFailure("VERSION_HISTORY_DAMAGED");
    return records.map((record) => record.split("\x1f"));
  }

  async countFiles(): Promise<number> {
    return (await this.#records(["ls-files", "-z"])).length;
  }

  /** A save that the user has asked for mends a damaged vault, and begins a new one when that is not enough. */
  async save(reason: SaveReason, options: SaveOptions = {}): Promise<WorkspaceVersion> {
    if (reason !== "manual") return this.#save(reason, options);
    const saveAndRead = async () => {
      const version = await this.#save(reason);
      const [{ stored }] = await Promise.all([this.filesOf(version.id), this.history(HISTORY_LIMIT)]);
      // Git lists a content that it cannot read, with a word in place of its size.
      if ([...stored.values()].some(({ size }) => Number.isNaN(size)))
        throw new VersionFailure("VERSION_HISTORY_DAMAGED");
      return version;
    };
    const againAfter = (repair: () => Promise<void>) => async (error: unknown) => {
      if (errorCode(error) !== "VERSION_HISTORY_DAMAGED") throw error;
      getLogger("workspace-version").warn("repairing the vault: %s", errorMessage(error));
      await repair();
      return saveAndRead();
    };
    return saveAndRead()
      .catch(againAfter(() => this.#vault.dropUnfinished()))
      .catch(againAfter(() => this.#vault.beginAnew()));
  }

  async #save(reason: SaveReason, { restoring, request = "" }: SaveOptions = {}): Promise<WorkspaceVersion> {
    const known = await this.#knownPaths(restoring ? (await this.filesOf(restoring)).stored : undefined);
    const { tracked, unsaved } = known;
    const { files, leftOut, overLimit } = await this.#select(known);
    if (overLimit) throw overLimit;
    const present = new Set(files.map(({ relative }) => relative));
    const gone = [...tracked.keys()].filter((one) => !present.has(one));
    await this.#runOver(gone, ["update-index", "--force-remove", ...FROM_INPUT]);
    await this.#add([...unsaved].filter((one) => present.has(one)));
    const subject = request ? MESSAGES[reason] + REQUEST_MARK + request : MESSAGES[reason];
    const times = describeTimes(files.filter((file) => unsaved.has(file.relative)));
    return this.#commit(subject, times, describeFiles(files, leftOut));
  }

  saveBeside(id: string, files: readonly string[], turnId: string, tree = this.#root): Promise<string> {
    const save = async (options: { readonly index: string }) => {
      const written = (await this.#vault.run(["write-tree"], options)).trim();
      const former = await this.#vault.run(["cat-file", "commit", id]);
      const known = readTimes(former);
      const since = known.since ? known : { written: {}, since: id };
      const times = describeTimes(await examineFiles(tree, files), since);
      const [latest] = await this.#besides(1);
      const parent = latest ? ["-p", latest.id] : [];
      const input = `${turnId}\n\n${times}\n${filesLineOf(former)}\n`;
      const made = (await this.#vault.run(["commit-tree", written, ...parent], { input })).trim();
      await this.#vault.run(["update-ref", BESIDE, made]);
      return made;
    };
    return this.#withStaged(id, files, save, tree);
  }

  async findRenamed(id: string, touched: readonly string[]): Promise<ReadonlyMap<string, string>> {
    return this.#withStaged(id, touched, async (options) =>
      renamesIn(await this.#vault.run(["diff-index", "--cached", ...RENAMES, id], options)),
    );
  }

  async diskIds(paths: readonly string[]): Promise<ReadonlyMap<string, DiskId>> {
    const places = paths.map((one) => `:(literal)${one}`);
    const listed = await this.#vault.run(["ls-files", "--debug", "-z", "--", ...places]);
    // Below each name stand five lines: the first tells when the file last changed, and the third its number.
    const entries = listed.matchAll(/([^\0]+)\0 *ctime: (\d+):(\d+)\n.*\n.*\tino: (\d+)\n.*\n.*\n/g);
    return new Map(
      [...entries].map(([, path = "", seconds, rest, number]) => {
        return [path, { number: Number(number), changedAt: Number(seconds) * 1000 + Number(rest) / 1e6 }];
      }),
    );
  }

  /** With an index that has a version, and of these files what stands in `tree` now. */
  async #withStaged<Result>(
    id: string,
    files: readonly string[],
    use: (options: { readonly index: string }) => Promise<Result>,
    tree = this.#root,
  ): Promise<Result> {
    const scratch = await mkdtemp(join(tmpdir(), "tovix-version-"));
    try {
      const options = { index: join(scratch, "index") };
      await this.#vault.run(["read-tree", id], options);
      await this.#runOver(files, [...STAGE_PRESENT, ...FROM_INPUT], { ...options, tree });
      return await use(options);
    } finally {
      await rm(scratch, { recursive: true, force: true });
    }
  }

  async savedBeside(turnId: string): Promise<string | null> {
    return (await this.#besides(HISTORY_LIMIT)).find((one) => one.turnId === turnId)?.id ?? null;
  }

  /** The newest first. */
  async #besides(limit: number) {
    const records = await this.#records([
      "log",
      "-z",
      `--max-count=${limit}`,
      "--format=%H %ct %s",
      "--ignore-missing",
      BESIDE,
      "--",
    ]);
    return records.map((record) => {
      const [id = "", seconds, ...turnId] = record.split(" ");
      return { id, timestamp: Number(seconds) * 1000, turnId: turnId.join(" ") };
    });
  }

  async withLost(): Promise<WorkspaceVersion[]> {
    const lost = await readLost(this);
    if (lost.size === 0) return [];
    return (await this.#besides(HISTORY_LIMIT)).flatMap(({ id, timestamp }) => {
      const files = lost.get(id);
      return files ? { id, timestamp, subject: LOST, files } : [];
    });
  }

  async pastBeside(path: string) {
    const besides = await this.#besides(HISTORY_LIMIT);
    const input = besides.map(({ id }) => `${id}:${path}\n`).join("");
    const found = (await this.#vault.run(["cat-file", "--batch-check"], { input })).split("\n");
    return besides.flatMap(({ id, timestamp }, index) => {
      const [, digest, size] = /^(\w+) blob (\d+)/.exec(found[index] ?? "") ?? [];
      return digest ? { digest, version: id, foundAt: timestamp, size: Number(size) } : [];
    });
  }

  async touchedSince(id: string): Promise<string[]> {
    const index = await this.#vault.indexState();
    const compare = ["diff-index", "--cached", "--name-only", "--no-renames", "-z", id];
    const [changed, saved] = await Promise.all([
      this.#latest.changed(index, this.#since, () => this.#status()),
      this.#latest.saved(index, id, () => this.#records(compare)),
    ]);
    const touched = [...new Set([...changed.map(({ path }) => path), ...saved.filter(isSafeRelativePath)])];
    return touched.filter(outsideRefilled(this.#root, touched));
  }

  async pastContents(paths: ReadonlySet<string>, id: string): Promise<Map<string, FoundContent[]>> {
    const contents = new Map<string, FoundContent[]>();
    const whoseIs = await readOwners(this);
    const all = await this.#latest.found(id, paths, () => this.#find(paths, id));
    for (const { path, digest, version } of all) {
      const [foundBy = "", seconds, ...subject] = version;
      const whose = whoseIs(path, digest, { isOfTask: subject.join(" ").startsWith(MESSAGES.task) });
      const found = { digest, ...whose, version: foundBy, foundAt: Number(seconds) * 1000 };
      contents.set(path, [...(contents.get(path) ?? []), found]);
    }
    return contents;
  }

  async #find(paths: ReadonlySet<string>, id: string): Promise<Found[]> {
    const found: Found[] = [];
    const records = await this.#records([...FOUND, id, "--"]);
    let version: readonly string[] = [];
    for (let index = 0; index < records.length; index += 1) {
      // A line break stands between the version and its files.
      const fields = (records[index] ?? "").trimStart().split(" ");
      if (!fields[0]?.startsWith(":")) {
        version = fields;
        continue;
      }
      index += 1;
      const path = records[index] ?? "";
      if (paths.has(path)) found.push({ path, digest: fields[3] ?? "", version });
    }
    return found;
  }

  pastFiles(folder: string): Promise<string[]> {
    return this.#records([...NAMED, "HEAD", "--", `:(literal)${folder}`]);
  }

  async lastHeld(paths: ReadonlySet<string>): Promise<Map<string, string[]>> {
    const held = new Map<string, string[]>();
    const found = new Set<string>();
    const records = await this.#records([...GONE, "HEAD", "--"]);
    let version = "";
    for (const [index, record] of records.entries()) {
      // A line break stands between the version and its files.
      if (records[index + 1]?.startsWith("\n")) version = record;
      const path = record.replace(/^\n/, "");
      if (!paths.has(path) || found.has(path)) continue;
      found.add(path);
      held.set(version, [...(held.get(version) ?? []), path]);
    }
    return held;
  }

  ignored(): Promise<string[]> {
    return this.#records(IGNORED);
  }

  async digestOfFile({ absolute }: ProtectedFile): Promise<string | null> {
    const content = await contentOf(absolute);
    return content && blobIdOf(content);
  }

  async compare(id: string): Promise<Comparison> {
    const { stored, leftOut: lackedByVersion } = await this.filesOf(id);
    const known = await this.#knownPaths(stored);
    const { tracked, unsaved } = known;
    const selection = await this.#select(known);
    const lacking = selection.files
      .map(({ relative }) => relative)
      .filter((relative) => !stored.has(relative));
    const ignored = await this.#ignoredBy(id, stored, lacking);
    const entries = await differences(selection, stored, [...ignored, ...lackedByVersion], async (file) =>
      unsaved.has(file.relative) ? this.digestOfFile(file) : (tracked.get(file.relative) ?? null),
    );
    const paths = entries.map((entry) => entry.path);
    const names = new Set(await withoutSecondNames(this.#root, paths, stored));
    return {
      entries: entries.filter((entry) => names.has(entry.path)),
      stored,
      leftOut: selection.leftOut,
      truncated: selection.overLimit !== null,
    };
  }

  read(digests: readonly string[]): Promise<ReadonlyMap<string, Buffer>> {
    return this.#latest.read(digests, async (missing) => {
      const options = { input: `${missing.join("\n")}\n`, encoding: "latin1" } as const;
      const contents = blobsIn(await this.#vault.run(["cat-file", "--batch"], options));
      if (missing.some((one) => !contents.has(one))) throw new VersionFailure("VERSION_HISTORY_DAMAGED");
      return contents;
    });
  }

  async unpack(id: string, paths: readonly string[], folder: string): Promise<void> {
    const index = `${folder}.index`;
    await this.#vault.run(["read-tree", id], { index });
    await this.#runOver(paths, ["checkout-index", `--prefix=${folder}/`, "-z", "--stdin"], { index });
  }

  archiveCommand(id: string, quotedPaths: string): string {
    return `git --literal-pathspecs --git-dir=${WORK_FOLDER}/${VAULT} --work-tree=. archive ${id} -- ${quotedPaths}`;
  }

  /** That a version lacks what its own ignore files name does not say that it was not there. */
  async #ignoredBy(id: string, stored: Comparison["stored"], paths: readonly string[]): Promise<Set<string>> {
    const rules = [...stored.keys()].filter((relative) => /(?:^|\/)\.gitignore$/.test(relative));
    if (rules.length === 0 || paths.length === 0) return new Set();
    const scratch = await mkdtemp(join(tmpdir(), "tovix-version-"));
    try {
      const tree = join(scratch, "tree");
      await this.unpack(id, rules, tree);
      // The command fails unless it finds one, and ".env" is always ignored. Behind "./" a colon is no pattern's mark.
      const input = asRecords([".env", ...paths].map((relative) => `./${relative}`));
      const found = await this.#vault.run(["check-ignore", "--no-index", "-z", "--stdin"], { input, tree });
      return new Set(found.split("\0").map((one) => one.slice("./".length)));
    } finally {
      await rm(scratch, { recursive: true, force: true });
    }
  }

  /** Judges only what belongs in a version: what git ignores may be of any size. */
  async #select({ tracked, unsaved }: KnownPaths): Promise<Selection> {
    const isOwnData = ownDataIn(this.#root);
    const all = [...new Set([...tracked.keys(), ...unsaved])].filter((one) => !isOwnData(one));
    const known = all.filter(outsideRefilled(this.#root, all));
    return selectFitting(await examineFiles(this.#root, await pathsInside(this.#root, known)), GIT_BUDGET);
  }

  async #records(command: readonly string[]): Promise<string[]> {
    return (await this.#vault.run(command)).split("\0").filter(Boolean);
  }

  /** `unsaved`: what the index may not hold as it is, and what a version holds although git ignores it by now. */
  async #knownPaths(version: ReadonlyMap<string, StoredFile> = new Map()): Promise<KnownPaths> {
    const [status, tracked] = await Promise.all([this.#status(), this.#trackedFiles()]);
    const untracked = [...version.keys()].filter((relative) => !tracked.has(relative));
    return { tracked, unsaved: new Set([...status.map(({ path }) => path), ...untracked]) };
  }

  async #status(): Promise<Unprotected> {
    const changed: Unprotected = [];
    const untracked: string[][] = [];
    const isOwnData = ownDataIn(this.#root);
    for (const record of await this.#records(STATUS)) {
      const [code, path] = [record.slice(0, 2), record.slice(3)];
      if (!isSafeRelativePath(path.replace(/\/$/, "")) || isOwnData(path)) continue;
      if (code !== UNTRACKED) changed.push({ path, code, kind: code.includes("D") ? "deleted" : "modified" });
      // Of a repository inside the workspace git names only the folder.
      else if (path.endsWith("/"))
        untracked.push(await listProtectedPaths(this.#root, GIT_BUDGET.maxFiles, path));
      else untracked.push([path]);
    }
    // Git lists links too.
    const all = untracked.flat();
    const files = await examineFiles(this.#root, all.filter(outsideRefilled(this.#root, all)));
    return [
      ...changed,
      ...files.map(({ relative }) => ({ path: relative, code: UNTRACKED, kind: "untracked" })),
    ];
  }

  /** The id of each file's content, by its path. */
  async #trackedFiles(): Promise<Map<string, string>> {
    const listed = listedFiles(await this.#records(["ls-files", "--stage", "-z"]));
    return new Map(listed.map(({ path, fields: [, id = ""] }) => [path, id]));
  }

  async filesOf(id: string): Promise<StoredFiles> {
    const [records, commit] = await Promise.all([
      this.#records(["ls-tree", "-r", "-z", "--long", id]),
      this.#vault.run(["cat-file", "commit", id]),
    ]);
    const modeOf = readModes(commit);
    const isOwnData = ownDataIn(this.#root);
    const listed = listedFiles(records);
    const paths = listed.map(({ path }) => path);
    const isKept = outsideRefilled(this.#root, paths);
    const own = listed.filter(({ path }) => !isOwnData(path) && isKept(path));
    const files = own.map(({ path, fields: [, , digest = "", size] }): [string, StoredFile] => [
      path,
      { digest, size: Number(size), mode: modeOf(path) },
    ]);
    return { stored: new Map(files), leftOut: readLeftOut(commit), inHistory: readTimes(commit).since || id };
  }

  async writtenTimes(id: string, versions = HISTORY_LIMIT): Promise<Map<string, number>> {
    const own = readTimes(await this.#vault.run(["cat-file", "commit", id]));
    const history = ["log", "-z", "--format=%b", `--max-count=${versions}`, own.since || id, "--"];
    const times = new Map<string, number>();
    for (const { written } of [own, ...(await this.#records(history)).map(readTimes)])
      for (const [path, time] of Object.entries(written))
        if (!times.has(path) && numberOf(time)) times.set(path, numberOf(time) ?? 0);
    return times;
  }

  /**
   * Git looks at a file twice, and gives up on all of them, or crashes, when one changes meanwhile, as a database in use
   * does.
   */
  async #add(paths: readonly string[], triesLeft = 2, settings: readonly string[] = []): Promise<void> {
    try {
      await this.#runOver(paths, [...settings, ...STAGE_PRESENT, ...FROM_INPUT]);
    } catch (error) {
      if (errorCode(error) !== "GIT_OPERATION_FAILED" || triesLeft === 0) throw error;
      // It clears away the lock of a git that has crashed.
      await this.#vault.ensure();
      await this.#add(paths, triesLeft - 1, READ_ONCE);
    }
  }

  /**
   * As input, a path is never read as an option or a pattern, and no command line grows too long. A command that took
   * all files of a large workspace would be ended before it is through, and its work be lost.
   */
  async #runOver(paths: readonly string[], command: readonly string[], options = {}): Promise<void> {
    for (let from = 0; from < paths.length; from += PATHS_OF_A_COMMAND) {
      const input = asRecords(paths.slice(from, from + PATHS_OF_A_COMMAND));
      await this.#vault.run(command, { ...options, input });
    }
  }

  /** Answers the newest version, which is the former one when nothing has changed. */
  async #commit(subject: string, times: string, filesLine: string): Promise<WorkspaceVersion> {
    const [[former], written] = await Promise.all([
      this.#log(1, "%H%x1f%ct%x1f%s%x1f%T%x1f%b"),
      this.#vault.run(["write-tree"]),
    ]);
    const tree = written.trim();
    const latest = former && versionOf(former);
    if (latest && former[3] === tree && filesLineOf(former[4] ?? "") === filesLine) return latest;
    const parent = latest ? ["-p", latest.id] : [];
    const id = (
      await this.#vault.run(["commit-tree", tree, ...parent], {
        input: `${subject}\n\n${times}\n${filesLine}\n`,
      })
    ).trim();
    await this.#vault.run(["update-ref", "HEAD", id]);
    return { id, timestamp: Date.now(), subject };
  }
}

function versionOf([id = "", seconds, line = ""]: readonly string[]): WorkspaceVersion {
  const [subject = "", ...request] = line.split(REQUEST_MARK);
  const asked = request.length > 0 && { request: request.join(REQUEST_MARK) };
  return { id, timestamp: Number(seconds) * 1000, subject, ...asked };
}

const asRecords = (paths: readonly string[]): string => paths.map((one) => `${one}\0`).join("");

/** The plain files among records of the form "mode and other fields, a tab, the path". */
function listedFiles(records: readonly string[]): { path: string; fields: string[] }[] {
  return records.flatMap((record) => {
    const tab = record.indexOf("\t");
    const path = record.slice(tab + 1);
    if (!record.startsWith("100") || !isSafeRelativePath(path)) return [];
    return { path, fields: record.slice(0, tab).split(/ +/) };
  });
}
