import path from "node:path";
import { search, searchFor } from "../search.ts";
import { withCount } from "../tool-result.ts";
import { FORM, globsFor, layOut, linesOf, MOST_MATCHES, readPiece } from "./unread-files.ts";

/**
 * The engine fails as a whole when its record of a match has more than 65,536 bytes. The line stands there twice, and a
 * quotation mark takes two bytes.
 */
const MOST_LINE_BYTES = 15_000;
/** What the search writes in place of a line that is too long for its form. */
const TOO_LONG = "[Omitted long matching line]";
/** So many bytes of it are shown on each side of the place where its first match begins. */
const SHOWN_AROUND = 400;

/**
 * What the engine would find where some line is so long that it may fail, as it lays that out. Null where it can search by
 * itself, and where this would take too long.
 */
export async function searchAmongLongLines(
  folder: string,
  include: string,
  pattern: string,
): Promise<string | null> {
  const isLong = `(?-u)^[^\\n]{${MOST_LINE_BYTES}}`;
  const found = await search(folder, ["-l", "--hidden", ...globsFor(include), "--", isLong, "."]);
  return found ? searchAsEngine(folder, include, pattern) : null;
}

/** What the engine would find, as it lays that out. Null where this would take too long. */
export async function searchAsEngine(
  folder: string,
  include: string,
  pattern: string,
): Promise<string | null> {
  const place = ["--hidden", ...globsFor(include)];
  const { found, isWhole } = await searchFor(folder, [...FORM, ...place, "--", pattern, "."]);
  const lines = linesOf(folder, found).slice(0, MOST_MATCHES);
  if (!isWhole && lines.length < MOST_MATCHES) return null;
  const excerpts = new Map<string, ReadonlyMap<string, string>>();
  for (const { file, text } of lines)
    if (text === TOO_LONG && !excerpts.has(file)) excerpts.set(file, await excerptsOf(file, pattern));
  const shown = lines.map((line) => {
    const excerpt = line.text === TOO_LONG && excerpts.get(line.file)?.get(line.number);
    return excerpt ? { ...line, text: excerpt } : line;
  });
  return withCount(layOut(shown).join("\n").trim(), lines.length === MOST_MATCHES);
}

/** What stands around the first match in each line of a file that may be shown, by the line's number. */
async function excerptsOf(file: string, pattern: string): Promise<Map<string, string>> {
  const form = [
    ...["--only-matching", "--byte-offset", "--line-number", "--no-filename"],
    `--max-count=${MOST_MATCHES}`,
  ];
  const found = await search(path.dirname(file), [...form, "--", pattern, path.basename(file)]);
  const excerpts = new Map<string, string>();
  for (const [, number = "", offset] of found.matchAll(/^(\d+):(\d+):/gm)) {
    if (excerpts.has(number)) continue;
    const start = Math.max(Number(offset) - SHOWN_AROUND, 0);
    const bytes = await readPiece(file, Buffer.alloc(2 * SHOWN_AROUND), start);
    const before = bytes
      .toString("utf8", 0, Number(offset) - start)
      .split("\n")
      .at(-1);
    const behind = bytes.toString("utf8", Number(offset) - start).split("\n")[0];
    const text = `${before}${behind}`.replace(/^\uFFFD+|\uFFFD+$/g, "").trim();
    excerpts.set(number, `[Tovix: of a very long line, only what stands around its first match] …${text}…`);
  }
  return excerpts;
}
