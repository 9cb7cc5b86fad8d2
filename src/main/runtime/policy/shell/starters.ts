import type { ShellCall } from "../../../tools/index.ts";
import { hasOption, readArguments } from "./options.ts";

const names = (list: string): ReadonlySet<string> => new Set(list.split(" "));

export const SHELLS = names("sh bash zsh dash ksh ash fish");

/** Programs that run a text in a language of their own, which nobody here reads. */
export const INTERPRETERS = names(
  "python python2 python3 node nodejs deno bun perl ruby php osascript pwsh tclsh lua",
);

/** Words of the shell itself that stand before a program. */
const KEYWORDS = names("if then elif else fi while until do done esac ! { } coproc function");

/** Programs that run the rest of their arguments as a call. */
const STARTERS = names(
  "sudo doas pkexec env command builtin exec nohup time timeout nice ionice chrt taskset setsid stdbuf unbuffer " +
    "xargs parallel watch flock busybox chroot unshare nsenter runuser strace fakeroot caffeinate systemd-run npx",
);

/** Programs that may be given a whole command as one argument. */
const SCRIPT_TAKERS = new Set([...SHELLS, ...names("su runuser env watch flock parallel script trap")]);

/** For these, a word "rm" among the arguments is only a word. */
const TAKES_WORDS = names("echo printf grep rg man which type git for");

export const isAssignment = (word: string) => /^[a-z_]\w*\+?=/i.test(word);

/** Without its folder, and in lower case: some file systems find `RM` too. */
export const programName = (word = "") => word.slice(word.lastIndexOf("/") + 1).toLowerCase();

/** Whether it only tells which program would run, as `command -v gh`. */
export const onlyLooksUp = (program: string, [option = ""]: readonly string[]): boolean =>
  program === "command" && /^-v$/i.test(option);

/** The words from the program on. */
export function withoutLeadIn(words: readonly string[]): readonly string[] {
  const start = words.findIndex(
    (word, index) => !KEYWORDS.has(word) && !isAssignment(word) && words[index - 1] !== "function",
  );
  return start < 0 ? [] : words.slice(start);
}

/**
 * The call itself, and each call that it may start. Only a starter knows which of its words are options, so every
 * word that `isJudged` may be the program.
 */
export function* callsStartedBy(
  words: readonly string[],
  isJudged: (program: string) => boolean,
): Iterable<readonly string[]> {
  yield words;
  const program = programName(words[0]);
  if (TAKES_WORDS.has(program) || onlyLooksUp(program, words.slice(1))) return;
  const firstStarted = program === "find" ? words.findIndex((word) => /^-(?:exec|ok)/.test(word)) : 0;
  const startsCalls = STARTERS.has(program) || firstStarted > 0;
  for (const [index, word] of words.entries()) {
    const name = programName(word);
    const isKnown = isJudged(name) || SCRIPT_TAKERS.has(name) || name === "eval";
    // No list of starters is complete, and a removal is too grave to depend on it.
    const mayRun = word === "rm" || (startsCalls && index > firstStarted && isKnown);
    if (index > 0 && mayRun) yield withoutEndMark(words.slice(index));
  }
}

/** The words of the one call that a starter runs, as `npm test` in `timeout 60 npm test`. None for any other program. */
export function callStartedBy(program: string, words: readonly string[]): readonly string[] {
  const afterOption = program === "find" ? words.findIndex((word) => /^-(?:exec|ok)/.test(word)) + 1 : 0;
  if (!STARTERS.has(program) && afterOption === 0) return [];
  const given = words.slice(afterOption);
  // Options, times, and what stands for a name.
  const start = given.findIndex((word) => !/^[-\d{]/.test(word) && !isAssignment(word));
  return start < 0 ? [] : withoutEndMark(given.slice(start));
}

/** `find` ends the call that it starts with one of these. */
function withoutEndMark(words: readonly string[]): readonly string[] {
  const end = words.findIndex((word) => word === ";" || word === "+");
  return end < 0 ? words : words.slice(0, end);
}

/** Whether the call is a shell that runs what it reads. */
export function runsItsInput([program, ...words]: readonly string[]): boolean {
  if (!SHELLS.has(programName(program))) return false;
  const given = readArguments(words, ["-o"]);
  return hasOption(given, "-s") || given.operands.every((operand) => operand === "-");
}

/** Texts that a call runs as commands. `feeders` are the calls before it in its pipeline. */
export function scriptsGivenTo(
  words: readonly string[],
  documents: readonly string[],
  feeders: readonly ShellCall[],
): string[] {
  const program = programName(words[0]);
  if (program === "eval") return [words.slice(1).join(" ")];
  if (!SCRIPT_TAKERS.has(program)) return [];
  const scripts = words.slice(1).filter((word) => /[\s>]/.test(word) || words.at(-2) === "-c");
  if (!runsItsInput(words)) return scripts;
  const fed = feeders.flatMap((feeder) => [feeder.words.slice(1).join(" "), ...feeder.documents]);
  return [...scripts, ...documents, ...fed];
}
