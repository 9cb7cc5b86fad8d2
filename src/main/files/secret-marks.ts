import { lstat } from "node:fs/promises";
import { areQuick, isBegun, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { type Marks, marksIn, numbersIn, readText, type SaidMarks, saysSameAs } from "./phrases.ts";
import { type Content, type FoundFile, type OpenedFiles, Reader } from "./private-contents.ts";

/** A turn waits for this. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;
const MOST_PRIVATE_PAGES = 100;

const read = new Map<string, Promise<Marks>>();
const MOST_KEPT = 500;

/** All that is new is compared with the same files. */
export async function marksOfFile(file: FoundFile, late?: Promise<void>): Promise<Marks> {
  const { place, stats } = file;
  const key = `${stats.size}:${stats.mtimeMs}:${place}`;
  const finding = read.get(key) ?? readText(file).then(marksIn, () => marksIn(""));
  read.set(key, finding);
  for (const old of [...read.keys()].slice(0, -MOST_KEPT)) read.delete(old);
  return isPages(place) && late ? Promise.race([finding, late.then(() => marksIn(""))]) : finding;
}

export interface Original {
  readonly place: string;
  /** As it was when it was private. Something else may stand there by now. */
  readonly content?: Content;
}

const isKept = ({ content }: Original): boolean => content?.marks?.sentences !== undefined;

/** There may be thousands, so most are known by what was kept of them. */
async function marksOfOriginal(
  original: Original,
  late: Promise<void>,
): Promise<SaidMarks & Pick<Marks, "beside">> {
  const { place, content } = original;
  const stats = isKept(original) ? null : await lstat(place).catch(() => null);
  const isReadable = stats && (!isPages(place) || isBegun({ place, stats }));
  if (isReadable && (!content || content.changedAt === stats.ctimeMs))
    return marksOfFile({ place, stats }, late);
  const { rows = "", telling = "", beside = "", sentences = "" } = content?.marks ?? {};
  return {
    rows: numbersIn(rows),
    telling: numbersIn(telling),
    beside: numbersIn(beside),
    sentences: numbersIn(sentences),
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

/**
 * What private files say and no `open` one does. The number of the firm itself stands in many of them, and tells of nothing private.
 * A file that the user has `opened` may be read, and everything else that says the same stays as private as before. Where they never
 * called it private and it isn't about the same person or matter as a private one, the little that both say is known from then on.
 */
export class SecretMarks {
  readonly #open: readonly FoundFile[];
  readonly #opened: OpenedFiles;
  /** What the user has opened may be corrected in its place. */
  readonly #marksByPlace: ReadonlyMap<string, ReadonlySet<number>>;
  readonly #harmless: readonly ReadonlySet<number>[];
  readonly #reader = new Reader();
  readonly #secrets = new Map<string, Promise<SaidMarks>>();
  #known: Promise<ReadonlySet<number>> | undefined;

  constructor(open: readonly FoundFile[], opened: OpenedFiles) {
    this.#open = open;
    this.#opened = opened;
    this.#marksByPlace = new Map([...opened.values()].map(({ place, marks }) => [place, numbersIn(marks)]));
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
  ): Promise<string | undefined> {
    const opened = this.#marksByPlace.get(file.place) ?? new Set();
    const marks = {
      rows: without(rows, opened),
      telling: without(telling, opened),
      sentences: without(sentences, opened),
    };
    if (marks.rows.size + marks.telling.size + marks.sentences.size === 0) return undefined;
    const late = untilLate();
    await beginPages(originals.filter(({ place }) => !this.#secrets.has(place)));
    for (const original of originals) {
      const { place } = original;
      const reading = this.#secrets.get(place) ?? this.#readSecret(original, late);
      this.#secrets.set(place, reading);
      const secret = await reading;
      if (!saysSameAs(secret, marks, new Set())) continue;
      this.#known ??= this.#readKnown();
      if (saysSameAs(secret, marks, await this.#known))
        return (await this.#isAsOpened(file)) ? undefined : place;
    }
    return undefined;
  }

  async #readSecret(original: Original, late: Promise<void>): Promise<SaidMarks> {
    const { rows, telling, beside, sentences } = await marksOfOriginal(original, late);
    const ofFirm = new Set([...this.#knownOf(telling)].filter((mark) => beside.has(mark)));
    return {
      rows,
      telling: without(telling, ofFirm),
      sentences: without(sentences, this.#knownOf(sentences)),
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
    const newest = this.#open
      .filter(({ place }) => !this.#marksByPlace.has(place))
      .sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
    const pages = newest.filter(areQuick).slice(0, MOST_PAGES_READ);
    const others = newest.filter(({ place }) => !isPages(place)).slice(0, MOST_READ);
    // All by one program.
    textsOfPages(pages);
    const late = untilLate();
    const all = await Promise.all(
      [...pages, ...others].map(async (file) => {
        const marks = (await this.#isAsOpened(file)) ? marksIn("") : await marksOfFile(file, late);
        // Something else may have been written there by now.
        const now = await lstat(file.place).catch(() => null);
        return now?.mtimeMs === file.stats.mtimeMs ? marks : marksIn("");
      }),
    );
    return new Set(all.flatMap(({ rows, telling, sentences }) => [...rows, ...telling, ...sentences]));
  }
}
