import { spawnSync } from "node:child_process";
import path from "node:path";
import { parseJson, textOf } from "../../../../shared/values/index.ts";
import { UNKNOWN } from "./expansion.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { ProgramCall } from "./read-command.ts";

const TIMEOUT_MS = 3000;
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

/** One request is judged several times, and a large repository takes its time. */
const HOLDS_MS = 5000;
let latest = { asked: "", at: 0, answer: null as string | null };

function tryOut(folder: string, words: readonly string[]): string | null {
  const asked = JSON.stringify([folder, words]);
  if (latest.asked === asked && Date.now() - latest.at < HOLDS_MS) return latest.answer;
  const settings = ["-c", "core.fsmonitor=false", "-c", "core.quotePath=false"];
  const { status, stdout } = spawnSync("git", ["-C", folder, ...settings, "clean", "--dry-run", ...words], {
    env: { ...process.env, LC_ALL: "C", GIT_OPTIONAL_LOCKS: "0" },
    encoding: "utf8",
    timeout: TIMEOUT_MS,
    windowsHide: true,
  });
  latest = { asked, at: Date.now(), answer: status === 0 ? stdout : null };
  return latest.answer;
}
