import { existsSync } from "node:fs";
import path from "node:path";
import { escapeRegExp } from "../../../../shared/values/index.ts";
import { isFolderOrInside, isRefilledFolder } from "../../../base/index.ts";
import { checksRunBy } from "../../../evidence/index.ts";
import { isReader } from "../../../tools/index.ts";
import type { PlannedPush } from "../../../workspace/index.ts";
import { CATASTROPHIC_BASH, DESTRUCTIVE_BASH, isRiskyProgram } from "../confirmed-actions.ts";
import type { RiskReason } from "../types.ts";
import { findCommitted, mayCommitOpenWork } from "./committed-work.ts";
import { SOME_NAME, UNKNOWN } from "./expansion.ts";
import { findLostOnServer, forcesBranch, keepsCommits, type LostCommit } from "./forced-branches.ts";
import { type Arguments, hasOption, optionValues, readArguments, readGitCall } from "./options.ts";
import type { CommandReading, ProgramCall } from "./read-command.ts";
import { programName } from "./starters.ts";
import { foldersSearched, GIT_READS, TARGET_FOLDER } from "./written-files.ts";

/** Whether the command begins like the pattern; "*" stands for any characters of one line. */
export function globMatch(command: string, pattern: string): boolean {
  const pieces = pattern.split("*").map(escapeRegExp);
  return new RegExp(`^${pieces.join(".*")}`).test(command);
}

export function matchesAny(command: string, patterns: readonly string[]): boolean {
  return patterns.some((pattern) => globMatch(command, pattern));
}

/** The gravest first. */
const RISKS = [
  "overwrites_remote",
  "replaces_remote",
  "deletes",
  "deletes_remote",
  "controls_machine",
  "publishes",
  "runs_download",
] as const satisfies readonly RiskReason[];

/** What the user would lose or give away, the gravest first. `isScratch` tells of what a call removes whether nobody misses it. */
export function risksOf(command: CommandReading, isScratch?: (target: string) => boolean): RiskReason[] {
  const isHarmless = (call: ProgramCall) =>
    isScratch !== undefined && removesOnlyRefilled({ ...command, calls: [call] }, isScratch);
  const found = new Set(command.calls.map((...call) => (isHarmless(call[0]) ? null : riskOfCall(...call))));
  return RISKS.filter((risk) => found.has(risk) || (risk === "runs_download" && command.runsDownload));
}

function riskOfCall(...call: CallInCommand): (typeof RISKS)[number] | null {
  const ofPush = pushRiskOf(...call);
  if (ofPush || !isDestructive(call[0])) return ofPush;
  if (isPublishing(call[0])) return "publishes";
  return /^(?:rm|git) /.test(spell(call[0])) ? "deletes" : "controls_machine";
}

/** Whether it changes what others get from a server. */
export const isPublishing = (call: ProgramCall): boolean =>
  isDestructive(call) && / (?:push|publish)/.test(spell(call));

export interface PushInCommand extends PlannedPush {
  /** Which of the open files of a folder the command may commit before that. */
  findCommitted(folder: string, files: readonly string[]): readonly string[];
}

/** What a command pushes. Of other programs than git that run before that, only readers and checks are known to make no commit. */
export function readPushes({ calls }: Pick<CommandReading, "calls">): PushInCommand[] {
  return calls.flatMap((call, index) => {
    const { action, folders, words } = readGitCall(call.words);
    if (call.program !== "git" || action !== "push") return [];
    const revisions = revisionsPushed(readArguments(words, PUSH_VALUES));
    if (revisions.length === 0) return [];
    const mayCommit = !isAllBefore(calls, index, (before) => !mayCommitOpenWork(before));
    const ofGit = calls.slice(0, index).filter(({ program }) => program === "git");
    const isKnown = isAllBefore(calls, index, () => true);
    const find: PushInCommand["findCommitted"] = (folder, files) =>
      isKnown ? findCommitted(ofGit, folder, files) : files;
    return [folders[0] ?? "."]
      .flatMap(call.pathsOf)
      .map((place) => ({ place, revisions, mayCommit, findCommitted: find }));
  });
}

/** Whether each call before this one only reads, runs checks, or is one of git's that is harmless. */
function isAllBefore(
  calls: readonly ProgramCall[],
  index: number,
  isHarmless: (words: readonly string[]) => boolean,
): boolean {
  const begun = calls.findLastIndex(({ isStarted }, at) => at <= index && !isStarted);
  return calls
    .slice(0, begun)
    .every(
      ({ program, words }) =>
        isReader(program) ||
        (program === "git" ? isHarmless(words) : checksRunBy([program, ...words].join(" ")).length > 0),
    );
}

/** None where it only takes something away on the server. */
function revisionsPushed(push: Arguments): string[] {
  if (hasOption(push, "-n", "--dry-run", "-d", "--delete")) return [];
  if (hasOption(push, "--all", "--branches", "--mirror")) return ["--branches"];
  const [, ...branches] = push.operands;
  if (branches.length === 0) return hasOption(push, "--tags") ? ["--tags"] : ["HEAD"];
  return branches.map((branch) => branch.replace(/^\+/, "").split(":")[0] ?? "").filter(Boolean);
}

/** The names of what a command takes away on servers, as its words have them. */
export function readDeletions({ calls }: Pick<CommandReading, "calls">): string[] {
  return calls.flatMap((...call) =>
    (readReplacing(...call)?.replaced ?? []).flatMap(({ name, by }) => (by ? [] : name)),
  );
}

const PUSH_VALUES = ["-o", "--push-option", "--repo", "--receive-pack", "--exec"];

/** As an array's own functions hand it on. */
type CallInCommand = readonly [call: ProgramCall, index: number, calls: readonly ProgramCall[]];

/** Whether a push does more than add to what the server has: it replaces or deletes branches there. */
function pushRiskOf(
  ...call: CallInCommand
): "overwrites_remote" | "replaces_remote" | "deletes_remote" | null {
  const replacing = readReplacing(...call);
  if (!replacing) return null;
  const { isBlind, isDeletion } = replacing;
  if ((isBlind && !isDeletion) || replacing.findLost()?.length !== 0) return "overwrites_remote";
  // Git refuses the latter where others have pushed since.
  return isDeletion ? "deletes_remote" : "replaces_remote";
}

/** Null for all but a push that replaces or deletes branches on a server. */
function readReplacing(...[{ program, words, pathsOf }, index, calls]: CallInCommand) {
  const { action, folders, words: given } = readGitCall(words);
  const push = readArguments(given, PUSH_VALUES);
  if (program !== "git" || action !== "push" || hasOption(push, "-n", "--dry-run")) return null;
  const [server = "", ...names] = push.operands;
  const deletes = hasOption(push, "-d", "--delete");
  const isWhole = hasOption(push, "--mirror", "--prune");
  const isBlind =
    deletes || isWhole || hasOption(push, "-f", "--force") || names.some((name) => /^[+:]./.test(name));
  // `--force` counts as a short form of the other one.
  const isForced = hasOption(push, "-f", "--force-with-lease");
  if (!isBlind && !isForced) return null;
  const replaced = names.flatMap((name) => {
    if (deletes) return { name, by: "" };
    const [by = "", to = by] = name.replace(/^\+/, "").split(":");
    return to && (isForced || !by || name.startsWith("+")) ? { name: to, by } : [];
  });
  const isNamed = !isWhole && !hasOption(push, "--all", "--branches", "--tags");
  const findLost = (): LostCommit[] | null => {
    if (!isNamed) return null;
    const lost = [folders[0] ?? "."]
      .flatMap(pathsOf)
      .map((place) =>
        findLostOnServer(
          place,
          server,
          names.length > 0 ? replaced : [{ name: "", by: "HEAD" }],
          revisionsSent(calls.slice(0, index), place, server),
        ),
      );
    return lost.some((one) => one === null) ? null : lost.flatMap((one) => one ?? []);
  };
  const isDeletion = names.length > 0 && replaced.every(({ by }) => !by);
  const isLeased = push.options.some(({ name }) => name.startsWith("--force-w"));
  const isChecked = isLeased && !hasOption(push, "-f", "--force") && !names.some((name) => /^\+/.test(name));
  return { isBlind, isChecked, replaced, isDeletion, findLost };
}

/** What the pushes of these calls bring from a folder to a server. */
const revisionsSent = (calls: readonly ProgramCall[], folder: string, server: string): string[] =>
  calls.flatMap(({ program, words, pathsOf }, index) => {
    const { action, folders, words: given } = readGitCall(words);
    const push = readArguments(given, PUSH_VALUES);
    const [to = server] = push.operands;
    const isMeant =
      program === "git" &&
      action === "push" &&
      to === server &&
      [folders[0] ?? "."].flatMap(pathsOf).includes(folder) &&
      // Else another branch may be the current one by then.
      isAllBefore(calls, index, staysOnBranch);
    return isMeant ? revisionsPushed(push).filter((one) => !one.startsWith("--")) : [];
  });

/** These leave what was fetched as it is, and take nothing out of a branch. */
const GIT_ADDS = ["add", "commit", "push"];
/** These change branches here, which is nothing to one that is deleted on a server. */
const GIT_BRANCHES = ["branch", "switch", "checkout"];

const staysOnBranch = (words: readonly string[]) =>
  [...GIT_READS, ...GIT_ADDS].includes(readGitCall(words).action);

/**
 * What a command takes away on servers. Null for nothing, and `isOpen` where what runs before that may change it, as a fetch does.
 */
export function readLosses({ calls }: Pick<CommandReading, "calls">) {
  const found = calls.flatMap((call, index) => {
    const replacing = readReplacing(call, index, calls);
    if (!replacing) return [];
    const keepsAll = (words: readonly string[]) =>
      staysOnBranch(words) || (replacing.isDeletion && GIT_BRANCHES.includes(readGitCall(words).action));
    return { ...replacing, isOpen: !isAllBefore(calls, index, keepsAll) };
  });
  if (found.length === 0) return null;
  return {
    isOpen: found.some(({ isOpen }) => isOpen),
    /** Whether it deletes branches whatever others have pushed there since the last fetch. Git can check only what was fetched. */
    deletesUnseen: () =>
      found.some(({ isDeletion, isChecked, findLost }) => isDeletion && !isChecked && findLost() !== null),
    find: (): LostCommit[] => found.flatMap(({ findLost }) => findLost() ?? []),
  };
}

const CONFIRMED_FLAG = /--confirmed(?![\w-])/;

/**
 * The skills' programs take this flag for the user's word, so the user has to give it. The line is searched too,
 * since a variable or a pipe may hand it on.
 */
export function claimsConfirmation({ calls }: CommandReading, line: string): boolean {
  return [line, ...calls.flatMap(({ words }) => words)].some((text) => CONFIRMED_FLAG.test(text));
}

const FORCED_BRANCH = "git branch -D";
const RAW_DISK = CATASTROPHIC_BASH.filter((pattern) => !pattern.startsWith("rm "));
/** Writing to these changes no file. */
export const STREAMS = /^\/dev\/(?:null|stdout|stderr|tty|fd\/\d+)$/;
const DISK_DEVICE = /^\/dev\/(?:[shv]d[a-z]|xvd[a-z]|nvme\d|mmcblk\d|r?disk|mapper\/)/;

/** A removal in another language, and a way to name the home folder or the root. */
const REMOVES =
  /rmtree|remove_?tree|removedirs|rmdir|unlink|rimraf|rm_rf?\b|rm_r\b|\brm(?:Sync)?\(|removeSync|os\.remove|Remove-Item|shutil\.move/i;
const NAMES_HOME =
  /~|\bHOME\b|home_?dir|expanduser|\.home\(|USERPROFILE|["'`]\/(?:\*|home|Users|root)?\/?["'`]/i;

/**
 * Whether it may take the home folder along with all that is in it. A target that only the running command knows
 * counts as the worst one.
 */
export function mayWipeHome(reading: CommandReading, home: string): boolean {
  const isWorst = (target: string) => /^\0\/*\**$/.test(target) || holds(target, home);
  const { calls, foreignScripts } = reading;
  const removes = calls.some((call) => wiped(call).length > 0);
  // What a link leads to goes with `link/`.
  const linked = calls.filter(({ program }) => removes && program === "ln").flatMap(({ words }) => words);
  const targets = calls.flatMap((call) => [...wiped(call), ...undone(call), ...linked].flatMap(call.pathsOf));
  return (
    targets.some(isWorst) ||
    foreignScripts.some((text) => REMOVES.test(text) && (NAMES_HOME.test(text) || text.includes(home)))
  );
}

/** Whether it removes all that is in the folder, by a target that its words name. */
export const wipesFolder = ({ calls }: CommandReading, folder: string): boolean =>
  folder !== "" &&
  calls.some((call) =>
    wiped(call)
      .flatMap(call.pathsOf)
      .some((target) => holds(target, folder)),
  );

const holds = (target: string, folder: string) =>
  path.isAbsolute(target) &&
  (isFolderOrInside(target.replace(/\/(?:\.?\?*\*+\/*)+$/, "/"), folder) || mayMatch(target, folder));

/** The words that name folders which are there no more, or cannot be used, after the call. */
function undone({ program, words }: ProgramCall): readonly string[] {
  const given = readArguments(words);
  if (program === "mv") return given.operands.slice(0, -1);
  if (program === "git") return spellGit(words) === "clean -f" ? [...readGitCall(words).folders, "."] : [];
  const isWhole = ["chmod", "chown", "chgrp"].includes(program) && hasOption(given, "-R", "--recursive");
  return isWhole || program === "shred" ? given.operands.slice(isWhole ? 1 : 0) : [];
}

/** They only look at the disks that they are given. */
const DISK_VIEWERS = [
  "lsblk",
  "blkid",
  "df",
  "mount",
  "umount",
  "findmnt",
  "smartctl",
  "udevadm",
  "ls",
  "stat",
  "file",
];

/** Nothing brings back what it destroys. The wipe of a single folder is not meant, wherever that folder is. */
export function isCatastrophicCommand({ calls, touched }: CommandReading, home: string): boolean {
  return (
    touched.some((target) => DISK_DEVICE.test(target)) ||
    calls.some(
      (call) =>
        matchesAny(spell(call), RAW_DISK) ||
        (!DISK_VIEWERS.includes(call.program) && call.words.some((word) => DISK_DEVICE.test(word))) ||
        wiped(call)
          .flatMap(call.pathsOf)
          .some((target) => holds(target, home)),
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

function isDestructive(call: ProgramCall): boolean {
  const spelled = spell(call);
  return matchesAny(spelled, DESTRUCTIVE_BASH) && !(spelled === FORCED_BRANCH && keepsCommits(call));
}

/** What the call does, in the one spelling that the patterns have for it. */
function spell(call: ProgramCall): string {
  const { program, words } = call;
  const given = readArguments(words);
  if (program === "rm") return hasOption(given, "-r", "-R", "--recursive") ? "rm -rf" : "rm";
  if (program === "git") return `git ${spellGit(words)}`;
  if (["su", "doas", "pkexec"].includes(program)) return `sudo ${words.join(" ")}`;
  if (["npm", "pnpm", "yarn"].includes(program)) {
    const isPublished = given.operands.includes("publish") && !hasOption(given, "--dry-run");
    return isPublished ? `${program} publish` : program;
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
  const isTrial = hasOption(given, "-n", "--dry-run");
  if (action === "clean" && !isTrial) return "clean -f";
  if (action === "stash") return `stash ${given.operands[0] ?? ""}`;
  if (action === "branch" && forcesBranch(words)) return "branch -D";
  return action === "push" && isTrial ? "remote" : action;
}

/** Each file and folder that it removes. Empty when it also throws something away that no word names. */
export function removedPlaces({ calls }: CommandReading): string[] {
  const risky = calls.filter(isDestructive);
  return risky.every(({ program }) => program === "rm") ? calls.flatMap(removedBy) : [];
}

/** Where git throws something away that its words need not name, as a stash. */
export const placesThrownAwayIn = ({ calls }: CommandReading): string[] =>
  calls.flatMap((call) =>
    call.program === "git" && isDestructive(call)
      ? [readGitCall(call.words).folders[0] ?? "."].flatMap(call.pathsOf)
      : [],
  );

export function removedBy({ program, words, pathsOf }: ProgramCall): string[] {
  if (program === "rm") return readArguments(words).operands.flatMap(pathsOf);
  if (program !== "find" || !words.includes("-delete")) return [];
  const folders = foldersSearched(words);
  // Without a condition, it removes the folder too.
  const isWhole = words.length === folders.length + 1;
  return folders.flatMap(pathsOf).map((folder) => (isWhole ? folder : `${folder}/${SOME_NAME}`));
}

/** Where it takes files from, and where it puts them: what stands there is written over. */
export function movedBy(call: ProgramCall): string[] {
  const { named, targets } = moveOf(call);
  return [
    ...named,
    ...targets,
    ...named.flatMap((file) => targets.map((folder) => `${folder}/${path.basename(file)}`)),
  ];
}

/** Where it puts a file in place of what stands there. */
export function replacedBy(call: ProgramCall): string[] {
  if (hasOption(readArguments(call.words, TARGET_FOLDER), "-n", "--no-clobber")) return [];
  const { named } = moveOf(call);
  return movedBy(call).slice(named.length);
}

export function takenAwayBy(call: ProgramCall): string[] {
  const { named, targets } = moveOf(call);
  const emptied = call.program === "rmdir" ? readArguments(call.words).operands.flatMap(call.pathsOf) : [];
  return [...removedBy(call), ...emptied, ...named.filter((place) => !targets.includes(place))];
}

function moveOf({ program, words, pathsOf }: ProgramCall) {
  if (program !== "mv") return { named: [], targets: [] };
  const given = readArguments(words, TARGET_FOLDER);
  const [target = given.operands.at(-1) ?? ""] = optionValues(given, TARGET_FOLDER);
  // A name that the command makes up as it runs mostly lies in the folder where it works.
  const placesOf = (word: string) =>
    pathsOf(word).flatMap((place) =>
      place.startsWith(UNKNOWN) ? pathsOf(".").map((folder) => `${folder}/${place}`) : place,
    );
  return { named: given.operands.flatMap(placesOf), targets: placesOf(target) };
}

/** Folders that tools fill, and fill again when they are gone. Others say so themselves. */
const REFILLED = /\/(?:node_modules|__pycache__|\.pytest_cache|\.cache|\.next)(?:\/|$)/;

/** Whether nobody misses what it removes: it comes back by itself, or is scratch of the assistant's own. */
function removesOnlyRefilled(reading: CommandReading, isScratch: (target: string) => boolean): boolean {
  const risky = reading.calls.filter(isDestructive);
  // Where it would be if a folder that it enters were missing, there may be nothing.
  const isNowhere = (target: string) =>
    !target.includes(UNKNOWN) && !reading.meant.includes(target) && !existsSync(path.dirname(target));
  return risky.every((call) => {
    const targets = call.program === "rm" ? wiped(call).flatMap(call.pathsOf) : [];
    return (
      targets.length > 0 &&
      targets.every(
        (target) =>
          REFILLED.test(path.normalize(target)) ||
          isRefilledFolder(target) ||
          isScratch(target) ||
          isNowhere(target),
      )
    );
  });
}
