/*
 * Next month's wages are this month's at first, saved under another name, with one figure changed. A table that holds most rows of a
 * private one is therefore closed until the user says otherwise. Rows tell it surely: a list of who was there has the same names as
 * the wages, and a catalogue the same products as the prices, but neither has a whole row of them. Letters and other written pages
 * share most of their sentences with each other, so nothing is told by those.
 */
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { holdsMostOf, keptOf, marksOf, numbersIn } from "./phrases.ts";
import { bornAt, type Content, type Contents, type FoundFile } from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";

const TABLES = /\.(?:xls[xm]|ods|[ct]sv)$/i;
/** A turn waits for this. */
const MOST_COMPARED = 100;

const lookedAtFile = () => userDataPath("private-copies-looked-at");

export interface SimilarTable extends FoundFile {
  readonly original: string;
  readonly marks: Content["marks"];
}

/** Among the files that have come since the last call. What stood openly before makes nothing private. */
export async function findSimilarTables(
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
): Promise<SimilarTable[]> {
  const lookedAt = Number(readTextIfAny(lookedAtFile())) || begunAt;
  writeFileAtomic(lookedAtFile(), String(begunAt), { isExpendable: true });
  const isNew = ({ stats }: FoundFile) => bornAt(stats) > lookedAt;
  const tables = all.filter(({ place }) => TABLES.test(place));
  const newest = tables
    .filter(isNew)
    .sort((one, other) => bornAt(other.stats) - bornAt(one.stats))
    .slice(0, MOST_COMPARED);
  if (newest.length === 0) return [];
  const originals = Object.entries(files).flatMap(([place, { digest, marks }]) =>
    marks?.rows && secrets.has(digest) ? { place, rows: numbersIn(marks.rows) } : [],
  );
  const known = new Set([...opened.values()].flatMap((rows) => [...numbersIn(rows)]));
  const earlier = new Set(tables.filter((file) => !isNew(file)));
  const found = [];
  for (const file of newest) {
    const marks = await marksOf(file.place);
    const isLike = ({ rows }: { readonly rows: ReadonlySet<number> }) => holdsMostOf(rows, marks.rows, known);
    if (!originals.some(isLike)) continue;
    const distance = ({ stats }: FoundFile) => Math.abs(stats.size - file.stats.size);
    const nearest = [...earlier].sort((one, other) => distance(one) - distance(other));
    for (const open of nearest.slice(0, MOST_COMPARED)) {
      for (const row of (await marksOf(open.place)).rows) known.add(row);
      earlier.delete(open);
    }
    const like = originals.find(isLike);
    if (like) found.push({ ...file, marks: keptOf(marks), original: like.place });
  }
  return found;
}
