import { execFileSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { Message, Part } from "@opencode-ai/sdk";
import { KEPT_PRIVATE_NAME } from "../../shared/engine-plugins/index.ts";
import { type Candidate, LINE_NUMBER, namesPassword } from "../../shared/secret-values/index.ts";
import { distinct, escapeRegExp, forSearch } from "../../shared/values/index.ts";
import { linesIn } from "../file-lines.ts";
import { repositoryAround } from "../repository-around.ts";
import { WORK_FOLDER } from "../work-folder.ts";

/*
 * What needs no question about a value: the conversation holds it already, or it is the name of a file, of a branch or of
 * something else that Git keeps.
 */

export type Conversation = readonly { readonly info: Message; readonly parts: readonly Part[] }[];

/** What the user and the model itself have written, beside the call. */
export const writtenTexts = (source: string, told: Conversation): string[] => [
  source,
  ...told.flatMap(({ parts }) => parts.flatMap(textsOf)),
];

/** Tells whether a value stands there. */
export function writtenIn(source: string, told: Conversation): (value: string) => boolean {
  const texts = writtenTexts(source, told);
  /** Spares looking through a long conversation for each of a thousand values. */
  let words: ReadonlySet<string> | undefined;
  return (value) => {
    words ??= new Set(texts.flatMap(wordsIn));
    return wordsIn(value).every((word) => words?.has(word)) && texts.some((text) => names(text, value));
  };
}

const wordsIn = (text: string): readonly string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

function textsOf(part: Part): string[] {
  if (part.type === "text") return [part.text];
  // Not what came out: a value that slipped through there once is not allowed by that.
  return part.type === "tool" ? [JSON.stringify(part.state.input)] : [];
}

/** A word may stand there and mean something else, and a number be a part of another. */
const names = (text: string, value: string): boolean =>
  /\P{L}/u.test(value) &&
  text.includes(value) &&
  new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(value)}(?![\\p{L}\\p{N}])`, "u").test(text);

export const shownBy = (part: Part): string =>
  part.type === "tool" && part.state.status === "completed" ? part.state.output : "";

/** Tells whether the model has been shown the same value as a text. */
export function readIn(told: Conversation): (candidate: Candidate) => boolean {
  let texts: readonly string[] | undefined;
  return ({ value }) => {
    texts ??= told.flatMap(({ parts }) => parts.map(shownBy));
    return texts.some((text) => names(text, value));
  };
}

/** Tells whether the model has been shown the same line before, word for word. */
export function shownIn(told: Conversation): (candidate: Candidate) => boolean {
  let lines: ReadonlySet<string> | undefined;
  return ({ value, around }) => {
    // Alone in its line, it may mean something else there.
    if (!/\p{L}/u.test(around.join(""))) return false;
    const parts = told.flatMap(({ parts }) => parts);
    lines ??= new Set(
      parts.flatMap((part) =>
        shownBy(part)
          .split(/\\n|\r?\n/)
          .map(bareLine),
      ),
    );
    return lines.has(bareLine(around.join(value)));
  };
}

/** Tells whether a text has the same words as an address writes them: "earl-grey-100-g" for "Earl Grey 100 g". */
export function titlesIn(text: string): (candidate: Candidate) => boolean {
  let folded: string | undefined;
  return ({ value, name, isLikely }) => {
    const words = value.split("-");
    if (isLikely || namesPassword(name) || words.length < 3) return false;
    folded ??= forSearch(text);
    return folded.includes(forSearch(words.join(" ")));
  };
}

/** A diff shows a line that the model has read with a sign before it. */
const bareLine = (line: string): string =>
  line
    .replace(LINE_NUMBER, "")
    .replace(/^[-+>\s]+/, "")
    .trim();

const MOST_WORDS = 200;
const MOST_FOLDERS = 10;
const MOST_FILES = 20;
const MOST_BYTES = 8 * 1024 * 1024;
/** Of the places before and after a value where its file's name may begin or end. Each word has one, and each comma. */
const MOST_ENDS = 20;
const NAME_START = /(?<=^|[\s"'`|,;:(])(?=\S)|$/g;
const NAME_END = /(?=$|[\s"'`|,;:)])/g;

/** Tells whether a value stands in the name of a file that is there, where the call has looked. */
export function fileNamesIn(args: unknown, directory: string): (candidate: Candidate) => boolean {
  const listed = new Map<string, ReadonlySet<string>>();
  let folders: readonly string[] | undefined;
  function namesIn(folder: string): ReadonlySet<string> {
    const names = listed.get(folder) ?? new Set(filesIn(folder));
    listed.set(folder, names);
    return names;
  }
  function isFile(name: string): boolean {
    folders ??= foldersNamedIn(args, directory);
    const start = name.lastIndexOf("/") + 1;
    const [first = ""] = name.split("/", 1);
    const isFromElsewhere = path.isAbsolute(name) || /^\.\.?\//.test(name);
    return folders.some(
      (around) =>
        // Hundreds of names are tried for a value in a long line, and most begin with no folder that is there.
        (isFromElsewhere || namesIn(around).has(first)) &&
        namesIn(path.resolve(around, name.slice(0, start))).has(name.slice(start)),
    );
  }
  return ({ value, around: [before, after] }) => {
    // Conversations have folders there, with names of ours, as private files have one.
    if (isFile(`${WORK_FOLDER}/${value}`) || value.endsWith(KEPT_PRIVATE_NAME)) return true;
    const starts = Array.from(before.matchAll(NAME_START), ({ index }) => before.slice(index));
    const ends = Array.from(after.matchAll(NAME_END), ({ index }) => after.slice(0, index));
    const names = starts
      .slice(-MOST_ENDS)
      .flatMap((start) => ends.slice(0, MOST_ENDS).map((end) => start + value + end));
    // A folder may be called as somebody notes a password, but no package is.
    return names.some((name) => (/[./]/.test(name) && isFile(name)) || isFile(`node_modules/${name}`));
  };
}

const GIT_TIMEOUT_MS = 2000;
const MOST_IDS = 1000;

/** Tells whether a value of the text names something in a repository in which the call has looked. */
export function gitNamesIn(
  text: string,
  args: unknown,
  directory: string,
): (candidate: Candidate) => boolean {
  let names: ReadonlySet<string> | undefined;
  return ({ value }) => {
    names ??= new Set(
      distinct(foldersNamedIn(args, directory).flatMap(repositoryAround)).flatMap((folder) => [
        ...askGit(folder, ["for-each-ref", "--format=%(refname:short)"]),
        ...idsKnownIn(folder, text),
      ]),
    );
    return names.has(value);
  };
}

function idsKnownIn(folder: string, text: string): string[] {
  // Mostly Git shortens them.
  const ids = distinct(text.match(/\b[\da-f]{7,64}\b/g) ?? []).slice(0, MOST_IDS);
  if (ids.length === 0) return [];
  const asked = ids.map((id) => `${id} ${id}`).join("\n");
  const found = askGit(folder, ["cat-file", "--batch-check=%(objecttype) %(rest)"], asked);
  return found.flatMap((line) => /^(?:commit|tag|tree|blob) (\w+)$/.exec(line)?.[1] ?? []);
}

/** The lines of its answer; none without Git. */
function askGit(folder: string, command: readonly string[], input = ""): string[] {
  try {
    // What is missing must not be fetched from where the repository came from.
    const env = { ...process.env, GIT_NO_LAZY_FETCH: "1" };
    const options = { cwd: folder, env, input, timeout: GIT_TIMEOUT_MS, encoding: "utf8" } as const;
    return execFileSync("git", command, { ...options, stdio: ["pipe", "pipe", "ignore"] }).split("\n");
  } catch {
    return [];
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Tells whether a value stands in one of the files that a call names, where another call can read it. */
export async function filesHold(args: unknown, directory: string): Promise<(value: string) => boolean> {
  const places = foldersNamedIn(args, directory).flatMap((folder) =>
    pathsIn(args).map((name) => path.resolve(folder, name)),
  );
  const files = distinct(places).filter((place) => {
    const stats = statSync(place, { throwIfNoEntry: false });
    return stats?.isFile() && stats.size <= MOST_BYTES;
  });
  const texts = await Promise.all(
    files.slice(0, MOST_FILES).map(async (file) => (await linesIn(await readFile(file))).join("\n")),
  );
  return (value) => texts.some((text) => text.includes(value));
}

/** Words that may be the paths of files. */
function pathsIn(args: unknown): string[] {
  const texts: string[] = [];
  JSON.stringify(args, (_name, value) => {
    if (typeof value === "string") texts.push(value.replace(/\$HOME|\$\{HOME\}|~(?=\/)/g, homedir()));
    return value;
  });
  const words = texts.flatMap((text) => [
    ...text.split(/["'\n]/),
    ...text.replace(/["']/g, "").split(/[\s;|&()=]+/),
  ]);
  return distinct(words).filter(Boolean).slice(0, MOST_WORDS);
}

function foldersNamedIn(args: unknown, directory: string): string[] {
  const folders = [directory];
  for (const word of pathsIn(args))
    for (const place of folders.slice(0, MOST_FOLDERS).map((folder) => path.resolve(folder, word)))
      for (const folder of [place, path.dirname(place)])
        if (!folders.includes(folder) && isFolder(folder)) folders.push(folder);
  return folders.slice(0, MOST_FOLDERS);
}

/** Some words are no path at all. */
function isFolder(place: string): boolean {
  try {
    return statSync(place).isDirectory();
  } catch {
    return false;
  }
}
