/*
 * Next month's wages are this month's at first, saved under another name, with one figure changed. A table that holds most rows of a
 * private one is therefore closed until the user says otherwise. Rows tell it surely: a list of who was there has the same names as
 * the wages, and a catalogue the same products as the prices, but neither has a whole row of them. Letters and other written pages
 * share most of their sentences with each other, so nothing is told by those. What an office program prints into a PDF file gets the
 * name of the original, and the same words tell it from others of that name.
 * Where every row of the wages has changed, or there are two or three only, the numbers of the people's accounts tell them.
 */
import path from "node:path";
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { holdsMostOf, keptOf, marked, marksOf, numbersIn, showMostOf } from "./phrases.ts";
import { bornAt, type Content, type Contents, type FoundFile } from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";

const TABLES = /\.(?:xls[xm]|ods|[ct]sv)$/i;
/** A turn waits for this. */
const MOST_COMPARED = 100;
/** Each by a program of its own, all at once. */
const MOST_READ = 4;

/** Answers with the text of a PDF file, and with nothing if that takes longer than a turn may wait. */
export type PageReader = (place: string) => Promise<string>;
let readPages: PageReader = async () => "";
export function readPagesWith(reader: PageReader): void {
  readPages = reader;
}

const lookedAtFile = () => userDataPath("private-copies-looked-at");

export interface SimilarFile extends FoundFile {
  readonly original: string;
  readonly marks: Content["marks"];
}

/** Among the files that have come since the last call. What stood openly before makes nothing private. */
export async function findSimilarFiles(
  all: readonly FoundFile[],
  {
    files,
    opened,
    secrets,
    begunAt,
  }: {
    readonly files: Contents["files"];
    readonly opened: ReadonlyMap<string, string>;
    /** By what they hold. */
    readonly secrets: ReadonlyMap<string, number>;
    readonly begunAt: number;
  },
): Promise<SimilarFile[]> {
  const lookedAt = Number(readTextIfAny(lookedAtFile())) || begunAt;
  writeFileAtomic(lookedAtFile(), String(begunAt), { isExpendable: true });
  const isNew = ({ stats }: FoundFile) => bornAt(stats) > lookedAt;
  const come = all.filter(isNew);
  if (come.length === 0) return [];
  const known = new Set([...opened.values()].flatMap((rows) => [...numbersIn(rows)]));
  const secret = Object.entries(files).filter(([, { digest }]) => secrets.has(digest));
  const printed = await findPrinted(
    come,
    secret.map(([place]) => place),
    known,
  );
  const tables = all.filter(({ place }) => TABLES.test(place));
  const newest = tables
    .filter(isNew)
    .sort((one, other) => bornAt(other.stats) - bornAt(one.stats))
    .slice(0, MOST_COMPARED);
  if (newest.length === 0) return printed;
  const originals = secret.flatMap(([place, { marks }]) =>
    marks?.rows ? { place, rows: numbersIn(marks.rows), accounts: numbersIn(marks.accounts ?? "") } : [],
  );
  const earlier = new Set(tables.filter((file) => !isNew(file)));
  const found = [...printed];
  for (const file of newest) {
    const marks = await marksOf(file.place);
    const isLike = (original: (typeof originals)[number]) => holdsMostOf(original, marks, known);
    if (!originals.some(isLike)) continue;
    const distance = ({ stats }: FoundFile) => Math.abs(stats.size - file.stats.size);
    const nearest = [...earlier].sort((one, other) => distance(one) - distance(other));
    for (const open of nearest.slice(0, MOST_COMPARED)) {
      const { rows, accounts } = await marksOf(open.place);
      for (const mark of [...rows, ...accounts]) known.add(mark);
      earlier.delete(open);
    }
    const like = originals.find(isLike);
    if (like) found.push({ ...file, marks: keptOf(marks), original: like.place });
  }
  return found;
}

async function findPrinted(
  all: readonly FoundFile[],
  originals: readonly string[],
  known: ReadonlySet<number>,
): Promise<SimilarFile[]> {
  const nameOf = (place: string) => path.parse(place).name.normalize().toLowerCase();
  const isPages = ({ place }: { readonly place: string }) => /\.pdf$/i.test(place);
  const pages = all.filter(isPages);
  if (pages.length === 0) return [];
  const sources = originals
    .filter((place) => !isPages({ place }))
    .map((place) => ({ place, name: nameOf(place), mark: [...marked([place])][0] ?? 0 }));
  const named = pages.flatMap((file) => {
    const name = nameOf(file.place);
    // Several firms may have one of that name. The user may have opened what was printed of one, and prints it anew.
    const alike = sources.filter((source) => source.name === name && !known.has(source.mark));
    return alike.length > 0 ? { file, alike } : [];
  });
  const printedFrom = await Promise.all(
    named.slice(0, MOST_READ).map(async ({ file, alike }) => {
      const text = await readPages(file.place);
      for (const source of text ? alike : []) if (await showMostOf(text, source.place)) return source;
      return null;
    }),
  );
  // The others came with them, as a folder of contracts that is printed at once.
  const areMost = printedFrom.filter(Boolean).length * 2 > printedFrom.length;
  return named.flatMap(({ file, alike }, at) => {
    const source = at < MOST_READ ? printedFrom[at] : areMost && alike[0];
    if (!source) return [];
    const marks = keptOf({ phrases: new Set(), rows: new Set([source.mark]), accounts: new Set() });
    return { ...file, original: source.place, marks };
  });
}
