import { lstat } from "node:fs/promises";
import { areQuick, isBegun, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import {
  isSameForm,
  isWrittenFrom,
  type Marks,
  marksIn,
  numbersIn,
  readForMarks,
  type SaidMarks,
  saysSameAs,
} from "./phrases.ts";
import { type Content, type FoundFile, type OpenedFiles, Reader } from "./private-contents.ts";
import type { Suspicion } from "./suspicion.ts";

/** A turn waits for this. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;
const MOST_PRIVATE_PAGES = 100;

const read = new Map<string, Promise<Marks>>();
/** The newest open files and the newest private ones, with room for more. */
const MOST_KEPT = 1000;

/** All that is new is compared with the same files. */
export async function marksOfFile(file: FoundFile, late?: Promise<void>): Promise<Marks> {
  const { place, stats } = file;
  const key = `${stats.size}:${stats.mtimeMs}:${place}`;
  const finding = read.get(key) ?? readForMarks(file).then(marksIn, () => marksIn(""));
  read.set(key, finding);
  for (const old of [...read.keys()].slice(0, -MOST_KEPT)) read.delete(old);
  return isPages(place) && late ? Promise.race([finding, late.then(() => marksIn(""))]) : finding;
}

/** There may be thousands. */
export async function marksOfNewest(
  files: readonly FoundFile[],
): Promise<readonly { readonly file: FoundFile; readonly marks: Marks }[]> {
  const newest = files.toSorted((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
  const pages = newest.filter(areQuick).slice(0, MOST_PAGES_READ);
  const others = newest.filter(({ place }) => !isPages(place)).slice(0, MOST_READ);
  // All by one program.
  textsOfPages(pages);
  const late = untilLate();
  return Promise.all(
    [...pages, ...others].map(async (file) => ({ file, marks: await marksOfFile(file, late) })),
  );
}

export interface Original {
  readonly place: string;
  /** As it was when it was private. Something else may stand there by now. */
  readonly content?: Content;
}

const isKept = ({ content }: Original): boolean => content?.marks?.entries !== undefined;

/** There may be thousands, so most are known by what was kept of them. */
async function marksOfOriginal(
  original: Original,
  late: Promise<void>,
): Promise<SaidMarks & Pick<Marks, "beside" | "entries">> {
  const { place, content } = original;
  const stats = isKept(original) ? null : await lstat(place).catch(() => null);
  const isReadable = stats && (!isPages(place) || isBegun({ place, stats }));
  if (isReadable && (!content || content.changedAt === stats.ctimeMs))
    return marksOfFile({ place, stats }, late);
  const { rows = "", telling = "", beside = "", sentences = "", entries = "" } = content?.marks ?? {};
  return {
    rows: numbersIn(rows),
    telling: numbersIn(telling),
    beside: numbersIn(beside),
    sentences: numbersIn(sentences),
    entries: numbersIn(entries),
  };
}

/** Private pages that nobody has had the time to read are read by one program, and not by one each. The rest follows beside all else. */
async function beginPages(originals: readonly Original[]): Promise<void> {
  const unread = originals.filter((original) => !isKept(original) && isPages(original.place));
  const files = await Promise.all(
    unread.slice(0, MOST_PRIVATE_PAGES).map(async ({ place }) => {
      const stats = await lstat(place).catch(() => null);
      return stats ? [{ place, stats }] : [];
    }),
  );
  textsOfPages(files.flat().filter(areQuick));
}

const without = (marks: ReadonlySet<number>, others: ReadonlySet<number>): ReadonlySet<number> =>
  others.size === 0 ? marks : new Set([...marks].filter((mark) => !others.has(mark)));

type Secret = SaidMarks & Pick<Marks, "entries">;

interface OpenMarks {
  readonly marks: Marks;
  /** The user has let the assistant read it. */
  readonly isOpened: boolean;
}

/**
 * What private files say and no `open` one does. The number of the firm itself stands in many of them, and tells of nothing private.
 * A file that the user has `opened` may be read, and everything else that says the same stays as private as before. Where they never
 * called it private and it isn't about the same person or matter as a private one, the little that both say is known from then on. What
 * a file says that is meant for all is no secret, and yet the next list of wages has it too: what says no more of a private file may
 * hold something private or not.
 */
export class SecretMarks {
  readonly #open: readonly FoundFile[];
  readonly #opened: OpenedFiles;
  /** What the user has opened may be corrected in its place. */
  readonly #marksByPlace: ReadonlyMap<string, ReadonlySet<number>>;
  readonly #harmless: readonly ReadonlySet<number>[];
  readonly #forAll: ReadonlySet<number>;
  readonly #reader = new Reader();
  readonly #secrets = new Map<string, Promise<Secret>>();
  #openMarks: Promise<readonly OpenMarks[]> | undefined;
  #known: Promise<ReadonlySet<number>> | undefined;

  constructor(open: readonly FoundFile[], opened: OpenedFiles) {
    this.#open = open;
    this.#opened = opened;
    this.#marksByPlace = new Map([...opened.values()].map(({ place, marks }) => [place, numbersIn(marks)]));
    const forAll = [...opened.values()].filter(({ isForAll }) => isForAll);
    this.#forAll = new Set(forAll.flatMap(({ marks }) => [...numbersIn(marks)]));
    this.#harmless = [...opened.values()].flatMap(({ isHarmless, marks }) =>
      isHarmless ? numbersIn(marks) : [],
    );
  }

  /** Many open pages take seconds to read, and what comes beside a job can't wait for them. */
  beginKnown(): void {
    this.#known ??= this.#readKnown();
  }

  /** The first of the private files that say the same. */
  async findOriginal(
    file: FoundFile,
    { rows, telling, sentences }: Marks,
    originals: readonly Original[],
  ): Promise<Suspicion | undefined> {
    const opened = this.#marksByPlace.get(file.place) ?? new Set();
    const marks = {
      rows: without(rows, opened),
      telling: without(telling, opened),
      sentences: without(sentences, opened),
    };
    if (marks.rows.size + marks.telling.size + marks.sentences.size === 0) return undefined;
    let asked: Suspicion | undefined;
    for await (const { place, secret } of this.#secretsOf(originals)) {
      if (!saysSameAs(secret, marks, new Set())) continue;
      this.#known ??= this.#readKnown();
      const known = await this.#known;
      if (!saysSameAs(secret, marks, known)) continue;
      if (await this.#isAsOpened(file)) return undefined;
      const shared = new Set([...known, ...this.#forAll]);
      if (saysSameAs(secret, marks, shared)) return { original: place, sign: "words" };
      asked ??= { original: place, sign: "shared" };
    }
    return asked;
  }

  /**
   * The first of those that a job could `read` from which it has written the file. Of a file that `isOfJob` one figure is enough, and
   * where nobody can read what the job could, such as a photo, nothing tells that it has left that out.
   */
  async findSource(
    file: FoundFile,
    marks: Marks,
    read: readonly Original[],
    isOfJob: boolean,
  ): Promise<Suspicion | undefined> {
    const found = await this.findOriginal(file, marks, read);
    if (found) return { ...found, sign: "words" };
    const late = untilLate().then(() => null);
    for (const { place } of read) {
      const stats = await lstat(place).catch(() => null);
      // What takes longer is read by the next look.
      const source = stats?.size ? await Promise.race([marksOfFile({ place, stats }), late]) : null;
      if (!source) continue;
      const isHidden = isOfJob && source.phrases.size === 0;
      const tells = (known: ReadonlySet<number>) => isWrittenFrom(source, marks.figures, { known, isOfJob });
      if (!isHidden && !tells(new Set())) continue;
      this.#known ??= this.#readKnown();
      if (isHidden || tells(await this.#known))
        return (await this.#isAsOpened(file))
          ? undefined
          : { original: place, sign: isHidden ? "job" : "words" };
    }
    return undefined;
  }

  /**
   * The first private file that is the same form with other entries, as the payslips of somebody new are. What the user has let the
   * assistant read of private ones doesn't make it a form that stands openly too.
   */
  async findForm(
    file: FoundFile,
    { entries }: Marks,
    originals: readonly Original[],
  ): Promise<string | undefined> {
    // What was closed for its likeness makes nothing else private.
    const own = originals.filter(({ content }) => !content?.isLikePrivate);
    for await (const { place, secret } of this.#secretsOf(own)) {
      if (!isSameForm(secret.entries, entries)) continue;
      this.#openMarks ??= this.#readOpen();
      for (const { marks, isOpened } of await this.#openMarks)
        if (isSameForm(marks.entries, entries) && !(isOpened && (await this.#isSecret(marks, originals))))
          return undefined;
      return (await this.#isAsOpened(file)) ? undefined : place;
    }
    return undefined;
  }

  async #isSecret(marks: Marks, originals: readonly Original[]): Promise<boolean> {
    for await (const { secret } of this.#secretsOf(originals))
      if (saysSameAs(secret, marks, new Set())) return true;
    return false;
  }

  async *#secretsOf(originals: readonly Original[]) {
    const late = untilLate();
    await beginPages(originals.filter(({ place }) => !this.#secrets.has(place)));
    for (const original of originals) {
      const { place } = original;
      const reading = this.#secrets.get(place) ?? this.#readSecret(original, late);
      this.#secrets.set(place, reading);
      yield { place, secret: await reading };
    }
  }

  async #readSecret(original: Original, late: Promise<void>): Promise<Secret> {
    const { rows, telling, beside, sentences, entries } = await marksOfOriginal(original, late);
    const ofFirm = new Set([...this.#knownOf(telling)].filter((mark) => beside.has(mark)));
    return {
      rows,
      telling: without(telling, ofFirm),
      sentences: without(sentences, this.#knownOf(sentences)),
      entries,
    };
  }

  /** A payslip that the user has opened has nearly all numbers of the one before, and makes none of them known. */
  #knownOf(secret: ReadonlySet<number>): ReadonlySet<number> {
    return new Set(
      this.#harmless.flatMap((marks) => {
        const same = [...secret].filter((mark) => marks.has(mark));
        return same.length * 2 < secret.size ? same : [];
      }),
    );
  }

  /** Wherever it is by now. */
  async #isAsOpened({ place, stats }: FoundFile): Promise<boolean> {
    return this.#opened.has(await this.#reader.digestOf(place, stats));
  }

  async #readKnown(): Promise<ReadonlySet<number>> {
    this.#openMarks ??= this.#readOpen();
    const known = (await this.#openMarks).flatMap(({ marks, isOpened }) => (isOpened ? [] : marks));
    return new Set(
      known.flatMap(({ rows, telling, sentences, figures }) => [
        ...rows,
        ...telling,
        ...sentences,
        ...figures,
      ]),
    );
  }

  async #readOpen(): Promise<readonly OpenMarks[]> {
    return Promise.all(
      (await marksOfNewest(this.#open)).map(async ({ file, marks }) => {
        const isOpened = this.#marksByPlace.has(file.place) || (await this.#isAsOpened(file));
        // Something else may have been written there by now.
        const now = await lstat(file.place).catch(() => null);
        return { marks: now?.mtimeMs === file.stats.mtimeMs ? marks : marksIn(""), isOpened };
      }),
    );
  }
}
