import path from "node:path";
import { escapeRegExp } from "../../../../shared/values/index.ts";
import { isFolderOrInside } from "../../../base/index.ts";
import { CATASTROPHIC_BASH, DESTRUCTIVE_BASH, isRiskyProgram } from "../confirmed-actions.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { CommandReading, ProgramCall } from "./read-command.ts";
import { programName } from "./starters.ts";
import { foldersSearched } from "./written-files.ts";

/** Whether the command begins like the pattern; "*" stands for any characters of one line. */
export function globMatch(command: string, pattern: string): boolean {
  const pieces = pattern.split("*").map(escapeRegExp);
  return new RegExp(`^${pieces.join(".*")}`).test(command);
}

export function matchesAny(command: string, patterns: readonly string[]): boolean {
  return patterns.some((pattern) => globMatch(command, pattern));
}

/** Deletes something, publishes something, or takes over the machine. */
export function isDestructiveCommand({ calls, runsDownload }: CommandReading): boolean {
  return runsDownload || calls.some((call) => matchesAny(spell(call), DESTRUCTIVE_BASH));
}

const CONFIRMED_FLAG = /--confirmed(?![\w-])/;

/**
 * The skills' programs take this flag for the user's word, so the user has to give it. The line is searched too,
 * since a variable or a pipe may hand it on.
 */
export function claimsConfirmation({ calls }: CommandReading, line: string): boolean {
  return [line, ...calls.flatMap(({ words }) => words)].some((text) => CONFIRMED_FLAG.test(text));
}

const RAW_DISK = CATASTROPHIC_BASH.filter((pattern) => !pattern.startsWith("rm "));
/** Writing to these changes no file. */
export const STREAMS = /^\/dev\/(?:null|stdout|stderr|tty|fd\/\d+)$/;
const DISK_DEVICE = /^\/dev\/(?:[shv]d[a-z]|xvd[a-z]|nvme\d|mmcblk\d|r?disk|mapper\/)/;

/** Nothing brings back what it destroys. The wipe of a single folder is not meant, wherever that folder is. */
export function isCatastrophicCommand({ calls, touched }: CommandReading, home: string): boolean {
  const holdsHome = (target: string) =>
    path.isAbsolute(target) &&
    (isFolderOrInside(target.replace(/\/(?:\.?\?*\*+\/*)+$/, "/"), home) || mayMatch(target, home));
  return (
    touched.some((target) => DISK_DEVICE.test(target)) ||
    calls.some(
      (call) => matchesAny(spell(call), RAW_DISK) || wiped(call).flatMap(call.pathsOf).some(holdsHome),
    )
  );
}

/** Whether the wildcards of a path may stand for the folder or for one that holds it. */
function mayMatch(pattern: string, folder: string): boolean {
  const names = path.resolve(folder).split(path.sep);
  return path
    .normalize(pattern)
    .replace(/\/$/, "")
    .split("/")
    .every((wanted, index) => {
      const form = escapeRegExp(wanted.replace(/\[[^\]]*\]/g, "?"))
        .replaceAll("\\*", ".*")
        .replaceAll("\\?", ".");
      return new RegExp(`^${form}$`).test(names[index] ?? "");
    });
}

/** The words that name folders which the call removes with all that is in them. */
function wiped({ program, words }: ProgramCall): readonly string[] {
  if (program === "find") {
    const [first = "", second = ""] = words.slice(
      words.findIndex((word) => word.startsWith("-") && !/^-(?:mindepth|depth|xdev|type|[HLP])$/.test(word)),
    );
    const removesAll = first === "-delete" || (first.startsWith("-exec") && programName(second) === "rm");
    return removesAll ? foldersSearched(words) : [];
  }
  const given = readArguments(words);
  if (program === "rsync") {
    return given.options.some(({ name }) => name.startsWith("--del")) ? given.operands.slice(-1) : [];
  }
  return program === "rm" && hasOption(given, "-r", "-R", "--recursive") ? given.operands : [];
}

/** What the call does, in the one spelling that the patterns have for it. */
function spell(call: ProgramCall): string {
  const { program, words } = call;
  const given = readArguments(words);
  if (program === "rm") return hasOption(given, "-r", "-R", "--recursive") ? "rm -rf" : "rm";
  if (program === "git") return `git ${spellGit(words)}`;
  if (["su", "doas", "pkexec"].includes(program)) return `sudo ${words.join(" ")}`;
  if (["npm", "pnpm", "yarn"].includes(program)) {
    return given.operands.includes("publish") ? `${program} publish` : program;
  }
  if (!isRiskyProgram(program)) return "";
  const telling = words.filter((word) => !STREAMS.test(word.replace(/^of=/, "")));
  return [program, ...telling.map((word) => word.replace(/[\s|]/g, "_"))].join(" ");
}

function spellGit(call: readonly string[]): string {
  const { action, words } = readGitCall(call);
  const given = readArguments(words, ["-e", "--exclude"]);
  if (action === "reset" && hasOption(given, "--hard")) return "reset --hard";
  // A setting can stand in for `--force`, so only a dry run is harmless.
  if (action === "clean" && !hasOption(given, "-n", "--dry-run")) return "clean -f";
  return action;
}
