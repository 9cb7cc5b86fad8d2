import { open } from "node:fs/promises";
import path from "node:path";
import { encodingOf } from "../../shared/charsets/index.ts";
import { search } from "../search.ts";
import { withCount, withoutFoundIn } from "../tool-result.ts";

/** The engine shows no more either. */
export const MOST_MATCHES = 100;
const MOST_SIGNS = 2000;
const MOST_FILES = 500;
/** In one command line, which Windows keeps short. */
const MOST_NAMED = 100;
/** The first sign beyond ASCII is sought in so much of a file. */
const SAMPLE_BYTES = 1024 * 1024;
/** So much behind that tells the encoding. Of hundreds of files, more would keep a search waiting for half a minute. */
const TELLING_BYTES = 4096;

const GOES_ON = "[\\x80-\\xBF]";
const ENDS = "(?:[^\\x80-\\xBF]|$)";
/** A sign of UTF-8 that lacks bytes or has too many: one of them stands in every other text with more than ASCII. */
const NO_UTF8 = [
  `[\\xC0-\\xFF]${ENDS}`,
  `[\\xE0-\\xFF]${GOES_ON}${ENDS}`,
  `[\\xF0-\\xFF]${GOES_ON}{2}${ENDS}`,
  `(?:^|[\\x00-\\x7F])${GOES_ON}`,
  `[\\xC0-\\xDF]${GOES_ON}{2}`,
  `[\\xE0-\\xEF]${GOES_ON}{3}`,
  `[\\xF0-\\xFF]${GOES_ON}{4}`,
].join("|");

/** The texts among the files that the engine would search which are no UTF-8, by their names in the folder. */
export async function findOtherEncodings(folder: string, include: string): Promise<string[]> {
  const pattern = `(?-u)${NO_UTF8}`;
  const found = await search(folder, ["--hidden", "-l", "--null", ...globsFor(include), "--", pattern, "."]);
  return found.split("\0").filter(Boolean).slice(0, MOST_FILES);
}

/** As the engine gives them. */
export const globsFor = (include: string) => [
  ...(include ? [`--glob=${include}`] : []),
  "--glob=!**/.git/**",
];

/**
 * The engine fails as a whole when it finds a line that is no UTF-8, and this dot takes no broken signs. It also fails when
 * it finds very much in one line, and the whole line is found once.
 */
export const inIntactLines = (pattern: string): string => `^.*(?:${pattern}).*$`;

/** In a file from Windows, a sign that nobody sees stands between a line's last word and its end. Who looks for that sign finds it. */
export const atAnyLineEnd = (pattern: string): string =>
  pattern.includes("$") && !pattern.includes("\\r") ? `(?R)${pattern}` : pattern;

/** Lines of more bytes have more signs than are shown. */
export const FORM: readonly string[] = [
  ...["--with-filename", "--line-number", "--no-heading", "--null"],
  ...[`--max-count=${MOST_MATCHES}`, `--max-columns=${3 * MOST_SIGNS}`],
];

export interface FoundLine {
  readonly file: string;
  readonly number: string;
  readonly text: string;
}

/** From what a search in this form has found. */
export const linesOf = (folder: string, found: string): FoundLine[] =>
  [...found.matchAll(/^(.+)\0(\d+):(.*)$/gm)].map(([, name = "", number = "", text = ""]) => ({
    file: path.resolve(folder, name),
    ...{ number, text: text.slice(0, MOST_SIGNS) },
  }));

/** As the engine lays them out. */
export const layOut = (lines: readonly FoundLine[]): string[] =>
  lines.flatMap(({ file, number, text }, index) => [
    ...(file === lines[index - 1]?.file ? [] : ["", `${file}:`]),
    `  Line ${number}: ${text}`,
  ]);

/** The engine's result, with what stands in these files as they are read in their own encodings. */
export async function addDecoded(
  output: string,
  { folder, pattern, files }: { folder: string; pattern: string; files: readonly string[] },
): Promise<string> {
  const places = new Set(files.map((name) => path.resolve(folder, name)));
  const [heading = "", ...others] = withoutFoundIn(output, (file) => places.has(file)).split("\n");
  const found = (await searchDecoded(folder, pattern, files)).slice(0, MOST_MATCHES);
  const hasMore = heading.includes("more matches") || found.length === MOST_MATCHES;
  return withCount([...others, ...layOut(found)].join("\n").trim(), hasMore);
}

async function searchDecoded(folder: string, pattern: string, files: readonly string[]) {
  const byEncoding = new Map<string, string[]>();
  const sample = Buffer.alloc(SAMPLE_BYTES);
  for (const name of files) {
    const beginning = await readPiece(path.resolve(folder, name), sample);
    const start = beginning.findIndex((byte) => byte > 0x7f);
    const encoding = encodingOf(beginning.subarray(Math.max(start, 0)).subarray(0, TELLING_BYTES));
    byEncoding.set(encoding, [...(byEncoding.get(encoding) ?? []), name]);
  }
  const form = [...FORM, "--max-columns-preview"];
  const searches = [...byEncoding].flatMap(([encoding, names]) =>
    inGroups(names).map((named) =>
      search(folder, [...form, `--encoding=${encoding}`, "--", pattern, ...named]),
    ),
  );
  return (await Promise.all(searches)).flatMap((found) => linesOf(folder, found));
}

const inGroups = (names: readonly string[]): string[][] =>
  Array.from({ length: Math.ceil(names.length / MOST_NAMED) }, (_, index) =>
    names.slice(index * MOST_NAMED, (index + 1) * MOST_NAMED),
  );

/** Empty for a file that has gone meanwhile. */
export async function readPiece(place: string, sample: Buffer, start = 0): Promise<Buffer> {
  const file = await open(place).catch(() => null);
  if (!file) return sample.subarray(0, 0);
  try {
    const { bytesRead } = await file.read(sample, 0, sample.length, start);
    return sample.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** By their names: what is in them tells only who opens them. */
const DOCUMENT = /\.(?:docx?|xlsx?|xlsm|pptx?|pdf|od[tsp]|rtf|wps|et|dps)$/i;

/** That nothing was found says nothing of documents. Empty where none would have been searched. */
export async function describeUnread(folder: string, include: string): Promise<string> {
  const files = await search(folder, ["--files", "--hidden", "--null", ...globsFor(include), "."]);
  const count = files.split("\0").filter((name) => DOCUMENT.test(name)).length;
  return count > 0
    ? `[Tovix: only plain texts were searched. Office documents and PDFs here (${count}) may hold it all the same: run ` +
        'node "$TOVIX_EXTRACT_SCRIPT" --text FILE… into a file below .tovix-work/ and search there.]'
    : "";
}
