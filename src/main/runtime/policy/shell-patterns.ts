import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { CATASTROPHIC_BASH, DESTRUCTIVE_BASH } from "./confirmed-actions.ts";
import { spellCall } from "./shell-spelling.ts";

/** Whether the command begins like the pattern; "*" stands for any characters of one line. */
export function globMatch(command: string, pattern: string): boolean {
  const pieces = pattern.split("*").map((piece) => piece.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  return new RegExp(`^${pieces.join(".*")}`).test(command);
}

export function matchesAny(command: string, patterns: readonly string[]): boolean {
  return patterns.some((pattern) => globMatch(command, pattern));
}

/** Deletes something, publishes something, or takes over the machine. */
export function isDestructiveCommand(command: string): boolean {
  return readCommand(command).texts.some((text) => matchesAny(text, DESTRUCTIVE_BASH));
}

const RAW_DISK = CATASTROPHIC_BASH.filter((pattern) => !pattern.startsWith("rm "));
const ROOT_OR_HOME = /^(?:\/|(?:~|\$HOME|\$\{HOME\})\/?)\*?$/i;

/** Nothing brings back what it destroys. The wipe of a single folder is not meant, wherever that folder is. */
export function isCatastrophicCommand(command: string): boolean {
  const { calls, texts } = readCommand(command);
  return calls.some(isWipe) || texts.some((text) => matchesAny(text, RAW_DISK));
}

const isWipe = ([program, options, ...targets]: ShellCall) =>
  program === "rm" && options === "-rf" && targets.some((target) => ROOT_OR_HOME.test(target));

const SHELLS = new Set(["sh", "bash", "zsh", "dash", "ksh"]);
/** What may stand before the program that is meant: other programs, and words of the shell itself. */
const STARTERS = new Set([
  ...[
    "sudo",
    "doas",
    "su",
    "env",
    "command",
    "nohup",
    "time",
    "timeout",
    "nice",
    "exec",
    "eval",
    "xargs",
    "find",
  ],
  ...["if", "then", "elif", "else", "while", "until", "do", "!", "{"],
]);

const isAssignment = (word = "") => /^\w+=/.test(word);
const isStarter = (word = "") => isAssignment(word) || STARTERS.has(programName(word));
const programName = (word: string) => word.replace(/^.*\//, "");

interface CommandReadings {
  /** Every program call that the command may make. */
  readonly calls: readonly ShellCall[];
  /** The command as written, its calls and its pipelines, for patterns that begin with a program's name. */
  readonly texts: readonly string[];
}

function readCommand(command: string): CommandReadings {
  const { pipelines, complete } = parseShellCommand(command);
  const inner = pipelines.flat().flatMap(commandsGivenTo).map(readCommand);
  // A quote that never ends hides what follows it.
  if (!complete) inner.push(readCommand(command.replace(/["']/g, " ")));
  const calls = pipelines.flat().flatMap(callsStartedBy).map(spellCall);
  return {
    calls: [...calls, ...inner.flatMap((reading) => reading.calls)],
    texts: [
      command,
      ...calls.map(textOf),
      ...pipelines.flatMap(pipelineTexts),
      ...inner.flatMap((reading) => reading.texts),
    ],
  };
}

/** `bash -c "…"`: arguments that are commands themselves. */
function commandsGivenTo(call: ShellCall): string[] {
  const [program = ""] = call;
  if (!isStarter(program) && !SHELLS.has(programName(program))) return [];
  return call.filter((word) => /\s/.test(word));
}

/** Programs that the patterns are about. */
const JUDGED = new RegExp(
  `^(?:${DESTRUCTIVE_BASH.map((pattern) => /^\w+/.exec(pattern)?.[0]).join("|")})(?!\\w)`,
  "i",
);

/** Only a starter knows which of its words are options, so each word may be the program. */
function callsStartedBy(call: ShellCall): ShellCall[] {
  if (!isStarter(call[0])) return [call];
  return call.flatMap((word, index) =>
    index === 0 || JUDGED.test(programName(word)) ? [call.slice(index)] : [],
  );
}

/** From each call to the end: what is downloaded may pass through other programs before a shell runs it. */
function pipelineTexts(calls: readonly ShellCall[]): string[] {
  const texts = calls.map((call) => {
    const start = call.findIndex((word, index) => !isStarter(word) && !(index > 0 && word.startsWith("-")));
    return textOf(spellCall(call.slice(Math.max(0, start))));
  });
  return texts.slice(1).map((_, index) => texts.slice(index).join(" | "));
}

const textOf = (call: ShellCall) =>
  call.map((word) => (/\s/.test(word) ? JSON.stringify(word) : word)).join(" ");
