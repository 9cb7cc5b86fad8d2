/* The files with which passwords and keys would go to others: their names tell, or what stands in them. */
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { openingValuesIn, wordsSetIn } from "../../../shared/secret-values/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { contentOf, examine, mapFew } from "./disk.ts";
import { mayHoldSecrets } from "./policy.ts";
import type { RepositoryCopies } from "./repository.ts";

/** So much is looked through in a second. People write passwords and keys into small files, so these come first. */
const MOST_BYTES = 8 * 1024 * 1024;

function smallest(sizes: ReadonlyMap<string, number>): string[] {
  let left = MOST_BYTES;
  const sorted = [...sizes].sort(([, one], [, other]) => one - other);
  return sorted.flatMap(([name, size]) => {
    left -= size;
    return left >= 0 ? name : [];
  });
}

/** Settings are smaller, and a second look at all else would take as long as the first. */
const MOST_SETTINGS_BYTES = 64 * 1024;

/** So much at a time, since a closer look holds up the main process. What stands across two pieces is in the first one too. */
const PIECE_LETTERS = 16_000;
const SHARED_LETTERS = 4000;

/** A PDF or a PostScript picture may have its packed bytes written as letters, which are no words. */
const IS_PACKED = /^\s*%(?:PDF-|!PS)/;

async function findIn<Found>(
  content: Buffer | null | undefined,
  look: (piece: string) => readonly Found[],
): Promise<readonly Found[]> {
  const text = !content || content.includes(0) ? "" : `${content}`;
  if (IS_PACKED.test(text)) return [];
  const found: Found[] = [];
  for (let start = 0; start < text.length; start += PIECE_LETTERS) {
    await nextRound();
    found.push(...look(text.slice(start, start + PIECE_LETTERS + SHARED_LETTERS)));
  }
  return found;
}

const secretsIn = (content: Buffer | null | undefined) => findIn(content, openingValuesIn);

/** Those of the files in which any stand, by their sizes. What is not read by then counts as none. */
export async function findWithSecrets(
  sizes: ReadonlyMap<string, number>,
  read: (file: string) => Promise<Buffer | null | undefined>,
  until = Number.POSITIVE_INFINITY,
): Promise<readonly string[]> {
  const found: string[] = [];
  for (const file of smallest(sizes))
    if (Date.now() < until && (await secretsIn(await read(file))).length > 0) found.push(file);
  return found;
}

/** A file that sets plain words as passwords, and its lines without them. */
export interface DoubtfulFile {
  readonly file: string;
  readonly lines: readonly string[];
}

/** The files into which these commits have brought any, also where a later one has taken it out again, and those that may be some. */
export async function findSecrets(
  repository: RepositoryCopies,
  commits: readonly string[],
): Promise<{ readonly files: readonly string[]; readonly doubtful: readonly DoubtfulFile[] }> {
  const changes = [...(await repository.madeBy(commits))].flatMap(([file, made]) =>
    made.flatMap(([before, after]) => (after ? { file, before, after } : [])),
  );
  const sizes = await repository.sizesOf(distinct(changes.map(({ after }) => after)));
  const contents = await repository.read(smallest(sizes));
  const found = new Set<string>();
  const doubtful = new Map<string, readonly string[]>();
  for (const { file, before, after } of changes) {
    if (found.has(file)) continue;
    const isNamed = !before && mayHoldSecrets(file);
    const secrets = isNamed ? [] : await secretsIn(contents.get(after));
    const isSmall = (sizes.get(after) ?? 0) <= MOST_SETTINGS_BYTES;
    const words =
      isSmall && !isNamed ? await findIn(contents.get(after), (piece) => [wordsSetIn(piece)]) : [];
    const values = words.flatMap((one) => one.values);
    const mayBeNew = before && secrets.length + values.length > 0;
    const former = mayBeNew ? (await repository.read([before])).get(before) : undefined;
    const isNew = (value: string) => !former?.includes(value);
    if (isNamed || secrets.some(isNew)) found.add(file);
    else if (values.some(isNew))
      doubtful.set(file, distinct([...(doubtful.get(file) ?? []), ...words.flatMap(({ lines }) => lines)]));
  }
  for (const file of found) doubtful.delete(file);
  return { files: [...found], doubtful: [...doubtful].map(([file, lines]) => ({ file, lines })) };
}

/** Those of a workspace's files that hold any, where no commit has them yet. */
export async function findOpenSecrets(root: string, files: readonly string[]): Promise<readonly string[]> {
  const others = files.filter((file) => !mayHoldSecrets(file));
  const sizes = await mapFew(others, async (file) => {
    const stats = await examine(path.join(root, file));
    return [file, stats?.isFile() ? stats.size : 0] as const;
  });
  const found = await findWithSecrets(new Map(sizes), (file) => contentOf(path.join(root, file)));
  return [...files.filter(mayHoldSecrets), ...found];
}
