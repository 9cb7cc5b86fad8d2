import { lstat } from "node:fs/promises";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { type Marks, marksIn, numbersIn, readText, saysSameAs } from "./phrases.ts";
import { type Content, type FoundFile, type OpenedFiles, Reader } from "./private-contents.ts";

/** A turn waits for this. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;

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

/** There may be thousands, so most are known by what was kept of them. Pages that were private from the start aren't read at all. */
async function marksOfOriginal(
  { place, content }: Original,
  late: Promise<void>,
): Promise<Pick<Marks, "rows" | "telling">> {
  const kept = content?.marks;
  const isKept = /\.pdf$/i.test(place) || (kept?.telling !== undefined && !isPages(place));
  const stats = content && isKept ? null : await lstat(place).catch(() => null);
  if (stats && (!content || content.changedAt === stats.ctimeMs)) return marksOfFile({ place, stats }, late);
  return { rows: numbersIn(kept?.rows ?? ""), telling: numbersIn(kept?.telling ?? "") };
}

const without = (marks: ReadonlySet<number>, others: ReadonlySet<number>): ReadonlySet<number> =>
  new Set([...marks].filter((mark) => !others.has(mark)));

/**
 * What private files say and no `open` one does. The number of the firm itself stands in many of them, and tells of nothing private.
 * A file that the user has `opened` may be read, and everything else that says the same stays as private as before.
 */
export class SecretMarks {
  readonly #open: readonly FoundFile[];
  readonly #opened: OpenedFiles;
  /** What the user has opened may be corrected in its place. */
  readonly #marksByPlace: ReadonlyMap<string, ReadonlySet<number>>;
  readonly #reader = new Reader();
  readonly #secrets = new Map<string, ReturnType<typeof marksOfOriginal>>();
  #known: Promise<ReadonlySet<number>> | undefined;

  constructor(open: readonly FoundFile[], opened: OpenedFiles) {
    this.#open = open;
    this.#opened = opened;
    this.#marksByPlace = new Map([...opened.values()].map(({ place, marks }) => [place, numbersIn(marks)]));
  }

  /** The first of the private files that say the same. */
  async findOriginal(
    file: FoundFile,
    { rows, telling }: Marks,
    originals: readonly Original[],
  ): Promise<string | undefined> {
    const opened = this.#marksByPlace.get(file.place) ?? new Set();
    const marks = { rows: without(rows, opened), telling: without(telling, opened) };
    if (marks.rows.size + marks.telling.size === 0) return undefined;
    const late = untilLate();
    for (const original of originals) {
      const { place } = original;
      const reading = this.#secrets.get(place) ?? marksOfOriginal(original, late);
      this.#secrets.set(place, reading);
      const secret = await reading;
      if (!saysSameAs(secret, marks, new Set())) continue;
      this.#known ??= this.#readKnown();
      if (saysSameAs(secret, marks, await this.#known))
        return (await this.#isAsOpened(file)) ? undefined : place;
    }
    return undefined;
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
      [...pages, ...others].map(async (file) =>
        (await this.#isAsOpened(file)) ? marksIn("") : marksOfFile(file, late),
      ),
    );
    return new Set(all.flatMap(({ rows, telling }) => [...rows, ...telling]));
  }
}
