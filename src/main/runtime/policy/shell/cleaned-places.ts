import { existsSync } from "node:fs";
import path from "node:path";
import { parseJson, textOf } from "../../../../shared/values/index.ts";
import { UNKNOWN } from "./expansion.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { ProgramCall } from "./read-command.ts";
import { runGit } from "./run-git.ts";

const EXCLUDE = ["-e", "--exclude"];
/** They say what goes. No other option reaches the trial, which must stay one. */
const CHOOSING = ["-d", "-x", "-X", "-f", "--force"];
const REMOVED = /^Would remove (.+)$/gm;

export function isCleaning({ program, words }: ProgramCall): boolean {
  const { action, words: given } = readGitCall(words);
  return (
    program === "git" && action === "clean" && !hasOption(readArguments(given, EXCLUDE), "-n", "--dry-run")
  );
}

/**
 * What a `git clean` would remove, as git itself says: its options mean other things together than alone. Single files stand
 * first, since settings are among them, and folders are mostly made by programs. Null where git can't tell.
 */
export function placesCleaned({ words, pathsOf }: ProgramCall): readonly string[] | null {
  const { folders, words: given } = readGitCall(words);
  const before = words.slice(0, words.indexOf("clean"));
  const isKnown =
    (before.length === 0 || (before.length === 2 && before[0] === "-C")) &&
    !given.some((word) => word.includes(UNKNOWN) || word.startsWith("~"));
  const { options, operands } = readArguments(given, EXCLUDE);
  const chosen = options.flatMap(({ name, value }) =>
    value === undefined ? (CHOOSING.includes(name) ? name : []) : `--exclude=${value}`,
  );
  const removed: string[] = [];
  for (const folder of (folders.length > 0 ? folders : ["."]).flatMap(pathsOf)) {
    const output =
      isKnown && !folder.includes(UNKNOWN) ? tryOut(folder, [...chosen, "--", ...operands]) : null;
    if (output === null) return null;
    // Git writes names with unusual signs as a text in quotes.
    for (const [, name = ""] of output.matchAll(REMOVED))
      removed.push(path.join(folder, textOf(parseJson(name)) || name));
  }
  const isFolder = (place: string) => place.endsWith(path.sep);
  return [...removed.filter((place) => !isFolder(place)), ...removed.filter(isFolder)];
}

export function isResetting({ program, words }: ProgramCall): boolean {
  const { action, words: given } = readGitCall(words);
  return program === "git" && action === "reset" && hasOption(readArguments(given), "--hard");
}

/** The files whose changes a `git reset --hard` would throw away. Null where git can't tell. */
export function placesReset({ words, pathsOf }: ProgramCall): readonly string[] | null {
  const { folders } = readGitCall(words);
  const isKnown = words[0] === "reset" || (words[0] === "-C" && words[2] === "reset");
  const [folder = UNKNOWN, ...others] = (folders.length > 0 ? folders : ["."]).flatMap(pathsOf);
  const top = isKnown && others.length === 0 && !folder.includes(UNKNOWN) ? repositoryAround(folder) : null;
  const changed = top && askGit(top, CHANGED, withoutFilters(top));
  return changed ? changed.split("\0").flatMap((name) => (name ? path.join(top, name) : [])) : null;
}

const CHANGED = [
  ...["diff", "--name-only", "-z", "--no-renames", "--diff-filter=d"],
  // Programs that the settings of a stranger's folder may name.
  ...["--no-ext-diff", "--no-textconv", "--ignore-submodules=all", "HEAD", "--"],
];

function repositoryAround(folder: string): string | null {
  if (existsSync(path.join(folder, ".git"))) return folder;
  const outer = path.dirname(folder);
  return outer === folder ? null : repositoryAround(outer);
}

/** To compare files, git runs the programs that its settings name as filters. */
function withoutFilters(folder: string): NodeJS.ProcessEnv {
  const listed = askGit(folder, ["config", "-z", "--name-only", "--get-regexp", "^filter\\."]) ?? "";
  const names = listed.split("\0").filter((name) => /\.(?:clean|process)$/.test(name));
  const settings = names.flatMap((name, index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, ""],
  ]);
  return { GIT_CONFIG_COUNT: String(names.length), ...Object.fromEntries(settings) };
}

const tryOut = (folder: string, words: readonly string[]) => askGit(folder, ["clean", "--dry-run", ...words]);

/** One request is judged several times, and a large repository takes its time. */
const HOLDS_MS = 5000;
const answers = new Map<string, { readonly at: number; readonly answer: string | null }>();

function askGit(folder: string, words: readonly string[], env: NodeJS.ProcessEnv = {}): string | null {
  for (const [asked, { at }] of answers) if (Date.now() - at >= HOLDS_MS) answers.delete(asked);
  const asked = JSON.stringify([folder, words]);
  const known = answers.get(asked);
  if (known) return known.answer;
  const settings = ["-c", "core.fsmonitor=false", "-c", "core.quotePath=false"];
  const answer = runGit(folder, [...settings, ...words], { LC_ALL: "C", GIT_OPTIONAL_LOCKS: "0", ...env });
  answers.set(asked, { at: Date.now(), answer });
  return answer;
}
