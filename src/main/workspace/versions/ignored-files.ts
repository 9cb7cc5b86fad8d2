import { randomBytes } from "node:crypto";
import { constants, createReadStream, createWriteStream, type Stats } from "node:fs";
import {
  copyFile,
  type FileHandle,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  utimes,
} from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import {
  distinct,
  fieldsOf,
  firstNames,
  listOf,
  numberOf,
  parseJson,
  textOf,
} from "../../../shared/values/index.ts";
import {
  ensureWorkFolder,
  errorMessage,
  getLogger,
  isOnlyWhileOpen,
  isRefilled,
  outsideRefilled,
  WORK_FOLDER,
  writeJsonFileAtomic,
} from "../../base/index.ts";
import { filledTables } from "../../store/index.ts";
import { examine, freeBytesAt, mapFew, unlessMissing } from "./disk.ts";
import { COMPARED_BYTES, isEmptied } from "./lost-files.ts";
import { placeIn, readPlace } from "./moved-folders.ts";
import { isIgnoredName, MAX_FILE_BYTES, ownDataIn, staysInside } from "./policy.ts";
import type { ChangedFile } from "./rewritten-settings.ts";
import type { KeptFile } from "./store.ts";
import { pathsInside } from "./walk.ts";

/** A file as it stood there for some time. */
interface Copy {
  /** From the workspace, and from the folder that the copy is in. */
  readonly file: string;
  readonly folder: string;
  /** Tells the file from a changed one. */
  readonly stamp: string;
  readonly inode: number;
  readonly size: number;
  /** Those that hold rows, for a database. */
  readonly tables?: readonly string[];
  /** A second name of the file: whoever writes into the file changes the copy too. */
  readonly isLink?: boolean;
  readonly keptAt: number;
  /** When the same content was written there before, if somebody has put it back or written it anew. */
  readonly firstWrittenAt?: number;
  /** When something else, or nothing, was found in its place. */
  readonly until?: number;
}

interface Standing {
  readonly file: string;
  readonly stamp: string;
  readonly inode: number;
  readonly size: number;
}

/** How large files stood from then on. */
interface State {
  readonly since: number;
  readonly files: readonly Standing[];
}

/** A file that versions leave out and that has another place now. */
interface MovedFile {
  readonly from: string;
  readonly to: string;
  /** By which `read` knows its copy, where there is one. */
  readonly revision: string | undefined;
}

export interface CutShort {
  readonly file: string;
  readonly size: number;
  readonly before: number;
}

interface ChangedSince {
  readonly file: string;
  readonly revision: string;
  readonly findTimes: () => Promise<Record<"before" | "now", readonly number[]>>;
}

/** Lists what a lost file may have become: files, and with a slash at the end whole folders. */
type Elsewhere = () => Promise<readonly string[]>;

const COPIES = "version-ignored";
const INDEX = "index.json";
const STATES = "standing.json";
const REVISION = "ignored:";
export const isCopyOfIgnored = (revision = ""): boolean => revision.startsWith(REVISION);

const MIB = 1024 * 1024;
/**
 * A command waits so long for copies, the smallest first. What takes longer gets a second name, which keeps it when it is
 * deleted or replaced.
 */
const COPYING_MS = 4000;
/** One that is about to write into a large file waits longer, and the user need not be asked about it. */
const COPYING_HELD_MS = 15_000;
/** Each costs every command a look. */
const MAX_FILES = 2000;
/** Packages and caches have hundreds of folders. What somebody collects has few. */
const MAX_FOLDERS = 100;
/** What stands there no longer is kept for a month, while there is room. */
const KEPT_FOR_MS = 31 * 24 * 60 * 60 * 1000;
const MAX_FORMER_BYTES = 512 * MIB;
/** The last copy of each file stays so long, whatever its size: the user may look for the file tomorrow. */
const KEPT_AT_LEAST_MS = 24 * 60 * 60 * 1000;

const DATABASE = Buffer.from("SQLite format 3\0");
const LOGS = ["-wal", "-journal"];
const CHUNK_BYTES = MIB;
/** So many states of a folder are known by where its large files stood. */
const MOST_STATES = 50;
/** Of these, a restart needs only what the last turns have found. */
const MOST_KEPT_STATES = 5;
/** So much of two large files is compared, in MiB. */
const MOST_PARTS = 100;
/** A larger file is not read to see whether it has only grown, or been emptied. */
const MAX_LOOK_BYTES = 300 * MIB;
const log = getLogger("workspace-version");

/**
 * Copies of what versions leave out: single files that git ignores are mostly somebody's data or settings, and a program
 * could empty or delete them for good. Whole ignored folders count when they are small enough to be somebody's. Commands
 * can only read the copies.
 */
export class IgnoredFiles {
  readonly #root: string;
  readonly #folder: string;
  /** Those without a copy, as where there was no room, with their whole paths. */
  uncopied: readonly string[] = [];
  /** The large ones that a program which writes into them would change for good. */
  exposed: readonly string[] = [];
  /** Where those without a copy stand now, by their names at the last look. */
  readonly #present = new Map<
    string,
    { one: Standing | null; readonly isHeld: boolean; isTried?: boolean }
  >();
  /** Those that can be brought back whatever is done to them. */
  copied: ReadonlySet<string> = new Set();
  /** Of those too large for versions, copied or not. The latest is the last. */
  #states: readonly State[] | null = null;
  #isChecked = false;
  /** Had the whole time for themselves, and would have it in vain again. */
  readonly #tooSlow = new Set<string>();
  /** By copy and by what stands in its place: whether that is empty. */
  readonly #judged = new Map<string, boolean>();
  /** The copies of lost files that the model knows of. */
  readonly #told = new Set<string>();

  constructor(root: string) {
    this.#root = root;
    this.#folder = path.join(root, WORK_FOLDER, COPIES);
  }

  /**
   * Copies what has changed since the last time, as it stands since `now`. `ignored` are files, and with a slash at the end
   * whole folders.
   */
  async keep(ignored: readonly string[], tooLarge: readonly string[], now: number): Promise<void> {
    ensureWorkFolder(this.#root, COPIES);
    if (!this.#isChecked) await this.#refuseLinks();
    const known = await this.#listed();
    const areWhole = await mapFew(known, (copy) => this.#isWhole(copy));
    const copies = known.filter((_, index) => areWhole[index]);
    const mustStay = new Set(tooLarge);
    const files = rarestFirst(await this.#filesOf([...ignored, ...tooLarge])).slice(0, MAX_FILES);
    const found = (await this.#examineAll(files)).filter(({ size }) => size > 0);
    const large = found.filter(({ file }) => mustStay.has(file));
    await this.#noteState({ since: now, files: large });
    const standing = await this.#fitting(found, copies);
    const stamps = new Map(standing.map(({ file, stamp }) => [file, stamp]));
    const dated = copies.map((copy) =>
      copy.until || stamps.get(copy.file) === copy.stamp ? copy : { ...copy, until: now },
    );
    const present = dated.filter(({ until }) => !until);
    const current = new Set(present.map(({ file }) => file));
    const held = new Map(present.flatMap((copy) => (copy.isLink ? [[copy.file, copy]] : [])));
    const folder = new Date(now).toISOString().replaceAll(":", "-");
    const fresh = standing.filter(
      (one) => !current.has(one.file) || (held.has(one.file) && !this.#tooSlow.has(contentIdOf(one))),
    );
    const places = distinct(fresh.map(({ file }) => path.dirname(this.#placeOf({ folder, file }))));
    await mapFew(places, (place) => mkdir(place, { recursive: true, mode: 0o700 }));
    const time = AbortSignal.timeout(COPYING_MS);
    const whole = copies.filter(({ isLink }) => !isLink);
    const byContent = new Map(whole.map((copy) => [contentIdOf(copy), copy]));
    let areDone = 0;
    const copied = await mapFew(fresh, async (one) => {
      const same = one.inode ? byContent.get(contentIdOf(one)) : undefined;
      const shared = same && (await this.#share(same, one.file, folder));
      const keptAt = held.get(one.file)?.keptAt ?? now;
      if (shared) return [{ ...shared, keptAt }];
      const hasAllTime = areDone === 0;
      const copies = await this.#copy(one, folder, { keptAt, time, mayLink: !held.has(one.file) });
      areDone += 1;
      if (hasAllTime && time.aborted && !copies.some(({ isLink }) => !isLink))
        this.#tooSlow.add(contentIdOf(one));
      return copies;
    });
    const made = copied.flat();
    const isReplaced = new Set(made.flatMap(({ file }) => held.get(file) ?? []));
    for (const { file } of made) current.add(file);
    this.uncopied = found.flatMap(({ file }) =>
      current.has(file) || mustStay.has(file) ? [] : path.join(this.#root, file),
    );
    this.copied = new Set([...dated, ...made].flatMap((one) => (one.until || one.isLink ? [] : one.file)));
    const areHeld = new Set([...held.values(), ...made].flatMap((one) => (one.isLink ? one.file : [])));
    this.#present.clear();
    for (const one of found)
      if (!this.copied.has(one.file)) this.#present.set(one.file, { one, isHeld: areHeld.has(one.file) });
    this.exposed = found.flatMap(({ file, size }) =>
      size > MAX_FILE_BYTES && !this.copied.has(file) ? file : [],
    );
    const replaced = dated.filter(({ until }) => until === now);
    const grown = await mapFew(replaced, async (copy) => {
      const successor = copy.size <= MAX_LOOK_BYTES && made.find(({ file }) => file === copy.file);
      return successor && (await beginsWith(this.#placeOf(successor), this.#placeOf(copy))) ? copy : [];
    });
    const outgrown = new Map(grown.flat().map((copy) => [copy.file, copy]));
    // It stands for the shorter one too, which a turn may need that began earlier and still runs.
    const successors = made.map((copy) => {
      const before = outgrown.get(copy.file);
      const same = before?.size === copy.size ? { firstWrittenAt: firstWrittenAt(before) } : {};
      return { ...copy, ...same, keptAt: before?.keptAt ?? copy.keptAt };
    });
    const sizes = new Map(made.map(({ file, size }) => [file, size]));
    // The shorter one stood at no time then, and is there for a user who takes the addition back.
    const former = dated.flatMap((copy) => {
      if (isReplaced.has(copy)) return [];
      if (outgrown.get(copy.file) !== copy) return copy;
      return sizes.get(copy.file) === copy.size ? [] : { ...copy, keptAt: now };
    });
    const kept = [...worthKeeping(former, successors, await freeBytesAt(this.#root)), ...successors];
    if (made.length === 0 && replaced.length === 0 && kept.length === known.length) return;
    writeJsonFileAtomic(path.join(this.#folder, INDEX), kept, { isExpendable: true });
    await this.#removeOthers(kept);
  }

  /** Before any copy is made, which may take seconds: the application may end meanwhile. */
  async #noteState(state: State): Promise<void> {
    const states = await this.#readStates();
    if (JSON.stringify(states.at(-1)?.files ?? []) === JSON.stringify(state.files)) return;
    this.#states = [...states, state].slice(-MOST_STATES);
    try {
      const kept = this.#states.slice(-MOST_KEPT_STATES);
      writeJsonFileAtomic(path.join(this.#folder, STATES), kept, { isExpendable: true });
    } catch (error) {
      // Such as on a full disk. Until a restart it is known all the same.
      log.warn("how large files stand is not kept: %s", errorMessage(error));
    }
  }

  async #readStates(): Promise<readonly State[]> {
    if (this.#states) return this.#states;
    const states = await unlessMissing(readFile(path.join(this.#folder, STATES), "utf8"));
    this.#states ??= listOf(parseJson(states)).map((state) => {
      const { since, files } = fieldsOf(state);
      return { since: numberOf(since) ?? 0, files: listOf(files).map(readStanding) };
    });
    return this.#states;
  }

  /** What was there then, by its place. */
  async #stoodAt(time: number, copies: readonly Copy[]): Promise<ReadonlyMap<string, Standing>> {
    const { files = [] } = (await this.#readStates()).findLast(({ since }) => since <= time) ?? {};
    return new Map([...copies, ...files].map((one) => [one.file, one]));
  }

  /** Those of these large files that stand as they did then. Our own second names change the time of their last change. */
  async unchangedSince(since: number, files: readonly string[]): Promise<ReadonlySet<string>> {
    if (files.length === 0) return new Set();
    const before = await this.#stoodAt(since, await this.#copiesAt(since));
    const present = await this.#examineAll(files);
    return new Set(
      present.flatMap((one) => {
        const earlier = before.get(one.file);
        return earlier && contentIdOf(earlier) === contentIdOf(one) ? one.file : [];
      }),
    );
  }

  /**
   * Where files without a copy stand now that were called so at the last look. Those that are `held` outlive whatever is done
   * to them but writing into them.
   */
  async findNow(names: readonly string[], elsewhere: Elsewhere) {
    const known = names.flatMap((name) => this.#present.get(name) ?? []);
    const places = distinct([...names, ...known.flatMap(({ one }) => one?.file ?? [])]);
    const standing = new Map((await this.#examineAll(places)).map((one) => [one.file, one.inode]));
    const gone = known.filter(({ one }) => one && standing.get(one.file) !== one.inode);
    if (gone.length > 0) {
      const present = await this.#examineAll(await this.#filesOf(await elsewhere()));
      const byContent = new Map(present.map((one) => [contentIdOf(one), one]));
      // What stands nowhere is not looked for again.
      for (const file of gone) file.one = (file.one && byContent.get(contentIdOf(file.one))) ?? null;
    }
    const present = new Map(known.flatMap(({ one, isHeld }) => (one ? [[one.file, isHeld]] : [])));
    // Something else may stand where such a file has stood.
    const files = distinct([...present.keys(), ...names.filter((name) => standing.has(name))]);
    return { files, held: new Set(files.filter((file) => present.get(file))) };
  }

  /** Copies held files whole, as many as there is time for, by the names that `findNow` gives: a command may write into them. */
  async copyHeld(files: readonly string[]): Promise<void> {
    const known = [...this.#present].filter(
      ([, { one, isHeld, isTried }]) => isHeld && !isTried && one && files.includes(one.file),
    );
    if (known.length === 0) return;
    // Where the time was too short, it would be so again.
    for (const [, entry] of known) entry.isTried = true;
    const names = new Map(known.map(([name, { one }]) => [name, one?.file ?? name]));
    const copies = await this.#listed();
    const time = AbortSignal.timeout(COPYING_HELD_MS);
    for (const copy of copies) {
      const file = names.get(copy.file);
      if (!file || !copy.isLink || copy.until || !(await this.#isWhole(copy))) continue;
      const place = this.#placeOf(copy);
      const whole = `${place}.whole`;
      try {
        await copyInTime(place, whole, time);
        await rename(whole, place);
      } catch (error) {
        log.info("%s stays without a copy: %s", file, errorMessage(error));
        await rm(whole, { force: true });
        continue;
      }
      copies[copies.indexOf(copy)] = { ...copy, isLink: false };
      writeJsonFileAtomic(path.join(this.#folder, INDEX), copies, { isExpendable: true });
      this.#present.delete(copy.file);
      this.copied = new Set([...this.copied, copy.file]);
      this.exposed = this.exposed.filter((name) => name !== copy.file);
    }
  }

  /** Which files have gone or been emptied since then, each with the name by which `read` knows its copy. */
  async lostSince(since: number, elsewhere: Elsewhere): Promise<{ file: string; revision: string }[]> {
    const lost = await this.#lostOf(await this.#copiesAt(since), elsewhere);
    return lost.map(({ file, folder }) => ({ file, revision: REVISION + folder }));
  }

  /**
   * Which of the files that still stand there, or where their folder has moved, hold something else since then, named in the same
   * way. `findTimes` tells when their earlier content was written there, and when the present one was before.
   */
  async changedSince(since: number, placeNow = (file: string) => file): Promise<ChangedSince[]> {
    const changed = await this.#changedOf(await this.#copiesAt(since), placeNow);
    return changed.map((copy) => {
      const file = placeNow(copy.file);
      const revision = REVISION + copy.folder;
      return {
        file,
        revision: file === copy.file ? revision : placeIn(revision, copy.file),
        findTimes: async () => {
          const present = path.join(this.#root, file);
          const size = (await examine(present))?.size ?? 0;
          return {
            before: await this.#timesOf(copy.file, copy.size, this.#placeOf(copy)),
            now: await this.#timesOf(copy.file, size, present),
          };
        },
      };
    });
  }

  async #changedOf(all: readonly Copy[], placeNow = (file: string) => file): Promise<Copy[]> {
    const copies = new Map(all.map((copy) => [placeNow(copy.file), copy]));
    const standing = await this.#examineAll([...copies.keys()]);
    const changed = await mapFew(standing, async ({ file, stamp, size }) => {
      const copy = copies.get(file);
      if (!copy || copy.stamp === stamp) return [];
      // A build writes much anew as it was.
      const isSame =
        size === copy.size &&
        size <= MAX_LOOK_BYTES &&
        (await beginsWith(path.join(this.#root, file), this.#placeOf(copy)).catch(() => false));
      return isSame ? [] : copy;
    });
    return changed.flat();
  }

  /** Which of these large files have gone since then and stand in one of the places now. */
  async movedSince(
    since: number,
    files: readonly string[],
    places: readonly string[],
  ): Promise<readonly MovedFile[]> {
    if (files.length === 0 || places.length === 0) return [];
    const copies = await this.#copiesAt(since);
    const before = await this.#stoodAt(since, copies);
    const standing = new Set((await this.#examineAll(files)).map(({ file }) => file));
    const present = new Map((await this.#examineAll(places)).map((one) => [contentIdOf(one), one.file]));
    return files.flatMap((from) => {
      const earlier = before.get(from);
      const to = earlier?.inode && !standing.has(from) ? present.get(contentIdOf(earlier)) : undefined;
      const copy = copies.find(({ file }) => file === from);
      return to ? { from, to, revision: copy && REVISION + copy.folder } : [];
    });
  }

  /**
   * Which of these files hold what there is a copy of from then. Where nothing stands in the earlier place, it is the file itself
   * under another name, and nothing would be left without it.
   */
  async findCopies(since: number, files: readonly string[]): Promise<string[]> {
    const kept = await this.#copiesAt(since);
    const standing = new Set((await this.#examineAll(kept.map(({ file }) => file))).map(({ file }) => file));
    const copies = kept.filter(({ file }) => standing.has(file));
    const found = await mapFew(copies.length > 0 ? await this.#examineAll(files) : [], async (one) => {
      for (const copy of copies)
        if (
          contentIdOf(copy) === contentIdOf(one) ||
          (copy.size === one.size && (await this.#isCopied(copy, one.file)))
        )
          return one.file;
      return [];
    });
    return found.flat();
  }

  /**
   * The same as `lostSince` in words for the model, each file once, with those of which `findOver` says that something was
   * written over them; empty for none.
   */
  async describeLossSince(
    since: number,
    { elsewhere, isOthers }: { readonly elsewhere: Elsewhere; readonly isOthers: (file: string) => boolean },
    findOver: (changed: readonly ChangedFile[]) => Promise<ReadonlySet<string>> = async () => new Set(),
  ): Promise<string> {
    const copies = await this.#copiesAt(since);
    const lost = new Set(await this.#lostOf(copies, elsewhere));
    const texts = copies.filter((copy) => copy.size <= COMPARED_BYTES && !copy.isLink && !lost.has(copy));
    const changed = await this.#changedOf(texts);
    const readCopy = async ({ file, folder }: Copy) =>
      (await this.read(REVISION + folder, [file]))?.get(file);
    const over = await findOver(
      changed.map((copy) => ({
        file: copy.file,
        readCopy: () => readCopy(copy),
        findTimes: () => this.#timesOf(copy.file, copy.size, this.#placeOf(copy)),
      })),
    );
    for (const copy of changed) if (over.has(copy.file)) lost.add(copy);
    const own = copies.filter(({ file }) => !isOthers(file));
    const news = own.filter((copy) => lost.has(copy) && !this.#told.has(this.#placeOf(copy)));
    for (const copy of own)
      if (lost.has(copy)) this.#told.add(this.#placeOf(copy));
      else this.#told.delete(this.#placeOf(copy));
    return news.length > 0 ? describe(news) : "";
  }

  /** What was written to since then, and is shorter now than before. */
  async findCutShort(since: number): Promise<CutShort[]> {
    const copies = (await this.#copies()).filter(({ until = since }) => until >= since);
    const found = await mapFew(distinct(copies.map(({ file }) => file)), async (file) => {
      const now = await examine(path.join(this.#root, file));
      if (!now || now.mtimeMs < since) return [];
      // What is left of it may have been copied as well by now.
      const earlier = copies.filter((copy) => copy.file === file && copy.keptAt <= now.mtimeMs);
      const { size: before = 0 } = earlier.toSorted((one, other) => one.keptAt - other.keptAt).at(-1) ?? {};
      return now.size < before ? [{ file, size: now.size, before }] : [];
    });
    return found.flat();
  }

  /** Whether a copy of the file holds what stands there now. */
  async hasHeld(file: string): Promise<boolean> {
    const place = path.join(this.#root, file);
    return (await this.#timesOf(file, (await examine(place))?.size ?? 0, place)).length > 0;
  }

  /** When what stands at `place` was written in that of the file, by all copies of it. */
  async #timesOf(file: string, size: number, place: string): Promise<number[]> {
    const others = (await this.#copies()).filter((one) => one.file === file && one.size === size);
    const times = await mapFew(others, async (one) => {
      const isSame = await holdsSame(this.#placeOf(one), place).catch(() => false);
      return isSame ? [writtenAt(one), firstWrittenAt(one)] : [];
    });
    return times.flat();
  }

  async #copiesAt(time: number): Promise<Copy[]> {
    const isFrom = ({ keptAt, until = Number.POSITIVE_INFINITY }: Copy) => keptAt <= time && time < until;
    return (await this.#copies()).filter(isFrom);
  }

  async #lostOf(copies: readonly Copy[], elsewhere: Elsewhere): Promise<Copy[]> {
    const files = await this.#examineAll(copies.map(({ file }) => file));
    const standing = new Map(files.map((one) => [one.file, one]));
    const gone = copies.filter(({ file }) => !standing.has(file));
    const places = gone.length > 0 ? await this.#filesOf(await elsewhere()) : [];
    const present = await this.#examineAll(places.filter((file) => !standing.has(file)));
    // It may also have taken the place of another.
    const moved = new Set([...files, ...present].map(contentIdOf));
    const ids = new Set(gone.map(contentIdOf));
    // One that came from another disk is a file of its own. Those that were unpacked or filmed together have the same time.
    const copied = present.filter((one) => !ids.has(contentIdOf(one)));
    const found = await mapFew(gone, async (copy) => {
      if (copy.inode && moved.has(contentIdOf(copy))) return [];
      for (const { file, stamp } of copied)
        if (stamp === copy.stamp && (await this.#isCopied(copy, file))) return [];
      return copy;
    });
    const lost = found.flat();
    for (const copy of copies) {
      const now = standing.get(copy.file);
      if (now && now.stamp !== copy.stamp && (await this.#isEmptied(copy, now))) lost.push(copy);
    }
    return lost;
  }

  #isCopied(copy: Copy, file: string): Promise<boolean> {
    return holdsSame(path.join(this.#root, file), this.#placeOf(copy)).catch(() => false);
  }

  /** What the file has held before, as far as there are copies. */
  async contentsOf(file: string) {
    const [now] = await this.#examineAll([file]);
    const copies = (await this.#copies()).filter((copy) => copy.file === file && copy.stamp !== now?.stamp);
    return copies.map(({ folder, keptAt, until }) => ({
      revision: REVISION + folder,
      foundAt: keptAt,
      until,
    }));
  }

  /** Those in a folder and below it. */
  async pastFiles(folder: string): Promise<readonly string[]> {
    return (await this.#copies()).flatMap(({ file }) => (isPathIn(folder, file) ? file : []));
  }

  /** Null for the name of another version. */
  async read(revision: string, files: readonly string[]) {
    if (!isCopyOfIgnored(revision)) return null;
    const { version: folder, place: former } = readPlace(revision.slice(REVISION.length));
    const wanted = (await this.#copies()).filter(
      (copy) => copy.folder === folder && (former ? [former] : files).includes(copy.file),
    );
    const found = await mapFew(wanted, async (copy): Promise<[string, KeptFile][]> => {
      const names = former ? files : [copy.file];
      const place = this.#placeOf(copy);
      const stats = await examine(place);
      if (!stats?.isFile()) return [];
      const mode = stats.mode & 0o777;
      const time = writtenAt(copy);
      if (stats.size <= MAX_FILE_BYTES)
        return namedAs(names, { content: await readFile(place), mode, writtenAt: time });
      async function putAt(filePath: string, mayReplace: () => void): Promise<void> {
        const whole = `${filePath}.${randomBytes(4).toString("hex")}.tmp`;
        await mkdir(path.dirname(filePath), { recursive: true });
        try {
          if (copy.isLink) await link(place, whole);
          else {
            await copyFile(place, whole, constants.COPYFILE_FICLONE);
            await utimes(whole, new Date(), new Date(time));
          }
          mayReplace();
          await rename(whole, filePath);
        } finally {
          await rm(whole, { force: true });
        }
      }
      const isAt = async (filePath: string) =>
        (await examine(filePath))?.size === stats.size &&
        (await holdsSame(filePath, place).catch(() => false));
      return namedAs(names, { content: undefined, mode, writtenAt: time, putAt, isAt });
    });
    return new Map(found.flat());
  }

  #placeOf({ folder, file }: Pick<Copy, "folder" | "file">): string {
    return path.join(this.#folder, folder, file);
  }

  /** They may have come with a stranger's folder, and would lead our copies out of it. */
  async #refuseLinks(): Promise<void> {
    const entries = await readdir(this.#folder, { recursive: true, withFileTypes: true });
    this.#isChecked = true;
    if (!entries.some((entry) => entry.isSymbolicLink())) return;
    await rm(this.#folder, { recursive: true });
    ensureWorkFolder(this.#root, COPIES);
  }

  async #copies(): Promise<Copy[]> {
    const listed = await this.#listed();
    const areWhole = await mapFew(listed, async (copy) => !copy.isLink || this.#isWhole(copy));
    return listed.filter((_, index) => areWhole[index]);
  }

  /** The user may have deleted it, and a program may have written to it by its other name. */
  async #isWhole(copy: Copy): Promise<boolean> {
    const stats = await examine(this.#placeOf(copy));
    return stats !== null && (!copy.isLink || copy.stamp.split("+")[0] === stampOf(stats));
  }

  async #listed(): Promise<Copy[]> {
    const index = await unlessMissing(readFile(path.join(this.#folder, INDEX), "utf8"));
    return listOf(parseJson(index)).flatMap((entry) => {
      const { folder, tables, isLink, keptAt, firstWrittenAt, until } = fieldsOf(entry);
      const copy = {
        ...{ ...readStanding(entry), folder: textOf(folder), keptAt: numberOf(keptAt) ?? 0 },
        ...(Array.isArray(tables) && { tables: tables.map(textOf) }),
        ...(isLink === true && { isLink }),
        ...(numberOf(firstWrittenAt) && { firstWrittenAt: numberOf(firstWrittenAt) ?? 0 }),
        ...(numberOf(until) && { until: numberOf(until) ?? 0 }),
      };
      return staysInside(copy.file) && staysInside(copy.folder) ? copy : [];
    });
  }

  async #filesOf(ignored: readonly string[]): Promise<string[]> {
    const isOwnData = ownDataIn(this.#root);
    const isWanted = (file: string) => !isOnlyWhileOpen(file) && !isOwnData(file);
    // Git names the parts of a folder one by one whose own rules ignore it.
    const others = ignored.filter(outsideRefilled(this.#root, ignored));
    const found = await mapFew(others, async (one) => {
      if (!one.endsWith("/")) return isWanted(one) ? [one] : [];
      const folder = one.slice(0, -1);
      return isIgnoredName(path.posix.basename(folder)) ? [] : this.#filesBelow(folder, isWanted);
    });
    // Git names a folder of ignored files besides the files.
    return distinct(found.flat());
  }

  async #filesBelow(top: string, isWanted: (file: string) => boolean): Promise<string[]> {
    const files: string[] = [];
    const folders = [top];
    for (const folder of folders) {
      if (folders.length > MAX_FOLDERS || files.length > MAX_FILES) return [];
      const entries = await readdir(path.join(this.#root, folder), { withFileTypes: true }).catch(() => []);
      if (isRefilled(entries.map(({ name }) => name))) continue;
      for (const entry of entries) {
        const place = `${folder}/${entry.name}`;
        if (entry.isFile() && isWanted(place)) files.push(place);
        else if (entry.isDirectory() && !isIgnoredName(entry.name)) folders.push(place);
      }
    }
    return files;
  }

  async #examineAll(files: readonly string[]): Promise<Standing[]> {
    const found = await mapFew(await pathsInside(this.#root, files), (file) => this.#examine(file));
    return found.flat();
  }

  /** What a database's log holds belongs to it. */
  async #examine(file: string): Promise<Standing[]> {
    const absolute = path.join(this.#root, file);
    const stats = await examine(absolute);
    if (!stats?.isFile()) return [];
    const beside = mayBeDatabase(stats) ? await examine(`${absolute}-wal`) : null;
    const stamp = [stats, ...(beside?.size ? [beside] : [])].map(stampOf).join("+");
    return [{ file, stamp, inode: stats.ino, size: stats.size }];
  }

  /**
   * As many as there is room for, the smallest first. Also of what needs no space while it stands: whoever deletes a large
   * file on a full disk wants its space.
   */
  async #fitting(files: readonly Standing[], copies: readonly Copy[]): Promise<Standing[]> {
    // What is copied has taken its room already.
    const taken = sumOf(sizesOf(copies.filter(({ until }) => !until)));
    let room = ((await freeBytesAt(this.#root)) + taken) / 4;
    return files
      .toSorted((one, other) => one.size - other.size)
      .filter(({ size }) => {
        room -= size;
        return room >= 0;
      });
  }

  /** Has the copy of a file stand for it under its new name too. Undefined where the disk cannot. */
  async #share(copy: Copy, file: string, folder: string): Promise<Omit<Copy, "keptAt"> | undefined> {
    const { until: _, keptAt: _before, ...same } = copy;
    const shared = { ...same, file, folder };
    return link(this.#placeOf(copy), this.#placeOf(shared)).then(
      () => shared,
      () => undefined,
    );
  }

  async #copy(
    standing: Standing,
    folder: string,
    {
      keptAt,
      time,
      mayLink,
    }: { readonly keptAt: number; readonly time: AbortSignal; readonly mayLink: boolean },
  ): Promise<Copy[]> {
    const { file } = standing;
    const place = this.#placeOf({ folder, file });
    try {
      const isTooSlow = this.#tooSlow.has(contentIdOf(standing));
      const copying = isTooSlow ? null : this.#copyWhole(file, place, time);
      const copied = await copying?.catch(async (error) => {
        if (!time.aborted || !mayLink) throw error;
        for (const one of ["", ...LOGS]) await rm(place + one, { force: true });
        return null;
      });
      if (copied === null || isTooSlow) {
        await link(path.join(this.#root, file), place);
        return [{ ...standing, folder, keptAt, isLink: true }];
      }
      return copied ? [{ ...copied, folder, keptAt, ...(await tablesIn(place, copied)) }] : [];
    } catch (error) {
      // Such as one that only another user may read.
      log.info("no copy of %s: %s", file, errorMessage(error));
      await rm(place, { force: true });
      return [];
    }
  }

  /** Another program may be writing to it. */
  async #copyWhole(
    file: string,
    place: string,
    time?: AbortSignal,
    triesLeft = 3,
  ): Promise<Standing | undefined> {
    const [before] = await this.#examine(file);
    if (!before) return undefined;
    for (const one of mayBeDatabase(before) ? ["", ...LOGS] : [""]) {
      const source = path.join(this.#root, file) + one;
      await unlessMissing(copyInTime(source, place + one, time));
    }
    const [after] = await this.#examine(file);
    if (before.stamp === after?.stamp || triesLeft === 1) return before;
    for (const one of ["", ...LOGS]) await rm(place + one, { force: true });
    return this.#copyWhole(file, place, time, triesLeft - 1);
  }

  async #isEmptied(copy: Copy, now: Standing): Promise<boolean> {
    const { file, folder, tables } = copy;
    if (isEmptied(copy, now)) return true;
    // An import may have made it huge, and would be looked at again and again.
    if (!tables?.length || now.size > MAX_LOOK_BYTES) return false;
    const key = [folder, file, now.stamp].join("\n");
    const known = this.#judged.get(key);
    if (known !== undefined) return known;
    // Whoever opens a database may write to it.
    const look = path.join(this.#folder, "look", path.basename(file));
    try {
      await mkdir(path.dirname(look), { recursive: true, mode: 0o700 });
      await this.#copyWhole(file, look);
      const { tables: present = [] } = await tablesIn(look, now);
      const hasLost = tables.some((table) => !present.includes(table));
      this.#judged.set(key, hasLost);
      return hasLost;
    } catch (error) {
      // The other losses count all the same.
      log.info("not looked into %s: %s", file, errorMessage(error));
      return false;
    } finally {
      await rm(path.dirname(look), { recursive: true, force: true });
    }
  }

  async #removeOthers(kept: readonly Copy[]): Promise<void> {
    const places = new Set(kept.map((copy) => this.#placeOf(copy)));
    const folders = new Set(kept.map(({ folder }) => folder));
    for (const name of await readdir(this.#folder)) {
      const folder = path.join(this.#folder, name);
      if (name === INDEX || name === STATES) continue;
      const inside = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
      for (const entry of inside) {
        const place = path.join(entry.parentPath, entry.name);
        if (entry.isFile() && !places.has(place)) await rm(place, { force: true });
      }
      if (!folders.has(name)) await rm(folder, { recursive: true, force: true });
    }
  }
}

/** What a program makes, such as object files, is mostly many of a kind, and must not take the place of a database. */
function rarestFirst(files: readonly string[]): string[] {
  const kindOf = (file: string) => path.posix.extname(file) || path.posix.basename(file);
  const counts = new Map<string, number>();
  for (const file of files) counts.set(kindOf(file), (counts.get(kindOf(file)) ?? 0) + 1);
  const countOf = (file: string) => counts.get(kindOf(file)) ?? 0;
  return files.toSorted((one, other) => countOf(one) - countOf(other));
}

function readStanding(entry: unknown): Standing {
  const { file, stamp, inode, size } = fieldsOf(entry);
  return {
    ...{ file: textOf(file), stamp: textOf(stamp) },
    ...{ inode: numberOf(inode) ?? 0, size: numberOf(size) ?? 0 },
  };
}

const namedAs = (names: readonly string[], file: KeptFile) =>
  names.map((name): [string, KeptFile] => [name, file]);

const writtenAt = ({ stamp }: Copy): number => Number(/:([\d.]+)/.exec(stamp)?.[1]);
const firstWrittenAt = (copy: Copy): number => copy.firstWrittenAt ?? writtenAt(copy);

/** A file that is moved keeps these. */
const stampOf = ({ size, mtimeMs }: Stats) => `${size}:${mtimeMs}`;

/** The same for a file under each of its names, and for all copies of it. */
const contentIdOf = ({ inode, stamp }: Pick<Standing, "inode" | "stamp">) => `${inode}:${stamp}`;

/** The same for copies that share their place on the disk. */
const copyIdOf = (copy: Copy) => (copy.inode ? contentIdOf(copy) : copy);

/** What each takes up there. */
const sizesOf = (copies: readonly Copy[]): Map<unknown, number> =>
  new Map(copies.map((copy) => [copyIdOf(copy), copy.isLink ? 0 : copy.size]));

const sumOf = (sizes: ReadonlyMap<unknown, number>): number =>
  [...sizes.values()].reduce((sum, size) => sum + size, 0);

/** SQLite writes whole pages. */
const mayBeDatabase = ({ size }: { readonly size: number }) => size > 0 && size % 512 === 0;

/** A disk that can, has the copy share its space until one of them changes. Throws when the time is up. */
async function copyInTime(source: string, place: string, time: AbortSignal | undefined): Promise<void> {
  const stats = await examine(source);
  if (!time || !stats || (stats.size <= MAX_FILE_BYTES && !time.aborted))
    return copyFile(source, place, constants.COPYFILE_FICLONE);
  const isCloned = await copyFile(source, place, constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  );
  if (isCloned) return;
  await rm(place, { force: true });
  const copy = createWriteStream(place, { mode: stats.mode & 0o777 });
  await pipeline(createReadStream(source, { highWaterMark: CHUNK_BYTES }), copy, { signal: time });
}

/** Takes in what the log of a copied database holds. */
async function tablesIn(file: string, copied: Pick<Copy, "size">): Promise<Pick<Copy, "tables">> {
  if (!mayBeDatabase(copied)) return {};
  const handle = await open(file);
  const { buffer } = await handle.read(Buffer.alloc(DATABASE.length)).finally(() => handle.close());
  const tables = buffer.equals(DATABASE) ? filledTables(file) : null;
  for (const one of [...LOGS, "-shm"]) await rm(file + one, { force: true });
  return tables ? { tables } : {};
}

function describe(lost: readonly Copy[]): string {
  const files = firstNames(lost.map(({ file }) => JSON.stringify(file)));
  const folders = distinct(lost.map(({ folder }) => `${WORK_FOLDER}/${COPIES}/${folder}/`)).join(" and ");
  const ofDatabases = lost.some(({ tables }) => tables)
    ? " Before a database goes back, close what has it open, and delete the `-wal` file beside it."
    : "";
  return (
    `[Tovix: while this ran, files that no saved version holds were deleted, emptied or written over: ${files}. Copies from before are ` +
    `in ${folders}, under the same paths, for up to a month; only the user can delete them there. What can be made again ` +
    "or was to go needs nothing more. If work of the user's own is missing now, put back just that, and keep what is newer in these " +
    `files, or say in your answer where it is.${ofDatabases}]`
  );
}

/**
 * The latest former copy of each file comes before the second latest of any, so that a file that always changes takes no
 * room from others. What a file that stands there shares its copy with takes none, and all others together no more than stays
 * free.
 */
function worthKeeping(copies: readonly Copy[], made: readonly Copy[], free: number): Copy[] {
  const newestFirst = copies
    .filter(({ until }) => until && Date.now() - until < KEPT_FOR_MS)
    .sort((one, other) => (other.until ?? 0) - (one.until ?? 0));
  const ranks = new Map<string, number>();
  const ranked = newestFirst.map((copy) => {
    const rank = ranks.get(copy.file) ?? 0;
    ranks.set(copy.file, rank + 1);
    return { copy, rank };
  });
  const present = copies.filter(({ until }) => !until);
  const sizes = sizesOf([...present, ...made]);
  const most = (free + sumOf(sizesOf([...newestFirst, ...present, ...made])) - sumOf(sizes)) / 2;
  let bytes = 0;
  const former = ranked
    .sort((one, other) => one.rank - other.rank)
    .filter(({ copy, rank }) => {
      const needed = sizes.has(copyIdOf(copy)) ? 0 : copy.size;
      const isRecent = rank === 0 && Date.now() - (copy.until ?? 0) < KEPT_AT_LEAST_MS;
      const isKept = bytes + needed <= (isRecent ? Math.max(most, MAX_FORMER_BYTES) : MAX_FORMER_BYTES);
      if (isKept) sizes.set(copyIdOf(copy), needed);
      if (isKept) bytes += needed;
      return isKept;
    });
  return [...present, ...former.map(({ copy }) => copy)];
}

/** A film is too long to be read whole: what stands in parts of it, from its beginning to its end, tells it from others. */
async function holdsSame(file: string, other: string): Promise<boolean> {
  const handles = [await open(file), await open(other)] as const;
  try {
    const { size } = await handles[0].stat();
    const step = Math.max(CHUNK_BYTES, Math.ceil(size / MOST_PARTS));
    for (let at = 0; at < size; at += step) {
      const [one, two] = await mapFew(handles, (handle) => partOf(handle, at));
      if (!one || !two?.equals(one)) return false;
    }
    return true;
  } finally {
    for (const handle of handles) await handle.close();
  }
}

async function partOf(handle: FileHandle, at: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(CHUNK_BYTES), 0, CHUNK_BYTES, at);
  return buffer.subarray(0, bytesRead);
}

/** An addition, as to a log, takes nothing away. */
export async function beginsWith(file: string, earlier: string): Promise<boolean> {
  const handles = [await open(file), await open(earlier)] as const;
  try {
    for (let at = 0; ; at += CHUNK_BYTES) {
      const [now, then] = await mapFew(handles, (handle) => partOf(handle, at));
      if (!now || !then || then.length === 0) return true;
      if (!now.subarray(0, then.length).equals(then)) return false;
    }
  } finally {
    for (const handle of handles) await handle.close();
  }
}
