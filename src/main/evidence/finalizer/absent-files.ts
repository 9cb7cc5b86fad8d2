import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { jobToolOf, STAYED_IN_WORKSPACE } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, escapeRegExp } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { type ReportedFile, reportedFiles } from "../gate/reported-files.ts";
import { attemptsOf } from "../ledger/attempts.ts";
import { hasSucceeded, jsonText } from "../ledger/tool-outcome.ts";
import { comparable } from "../text-forms.ts";
import type { AnswerRequest } from "./answer-request.ts";
import { type Doubt, wronglyTold } from "./doubts.ts";

const MAX_ENTRIES = 100_000;
const SEARCH_LIMIT_MS = 3000;
/** The check of each file goes through the whole turn. */
const MAX_CHECKED = 50;
const MAX_NAMED = 5;
/** Nobody saves an answer there, and they hold more files than all the rest. */
const PASSED_OVER = ["node_modules", ".git"];
/** They change what is there, and make no file. */
const MAKES_NO_FILE = /^(?:chmod|mkdir|rm|rmdir)\b/;

const plainName = (name: string): string =>
  (name.split(/[/\\]/).at(-1) ?? "").normalize("NFKC").toLowerCase();

/** "plan.md" may be the end of "Summer plan.md", and Chinese puts no blank before a name. */
function isSameFile(left: string, right: string): boolean {
  const names = [plainName(left), plainName(right)];
  const [shorter = "", longer = ""] = names.sort((one, other) => one.length - other.length);
  if (!shorter) return false;
  const isWhole = !/[a-z\d]/.test(longer.at(-shorter.length - 1) ?? "");
  return (longer.endsWith(shorter) && isWhole) || comparable(shorter) === comparable(longer);
}

/** What a call did to files, worked out once however many of them an answer names. */
interface Deed {
  readonly succeeded: boolean;
  readonly wasRefused: boolean;
  /** Whether it can make or change files. Of a program, a sub-agent or another server nobody knows which. */
  readonly writes: boolean;
  readonly writesUnseen: boolean;
  /** The files that an edit, a write or a patch is about. */
  readonly files: readonly string[];
  /** Where it says that it writes. What else a command names may be what it reads. */
  readonly targets: readonly string[];
  /** Whatever may be a path. */
  readonly places: readonly string[];
  /** In small letters, of a call that wrote unseen. */
  readonly input: string;
}

/** Where a call says that it writes, and what it names besides. */
function placesOf(tool: ToolRecord): Pick<Deed, "files" | "targets" | "places"> {
  const files = resolveToolSemantics(tool).evidenceKind === "file_write" ? writtenPaths(tool.input) : [];
  const calls = parseShellCommand(readToolInput(tool.input, "command")).pipelines.flat();
  const outputs = calls.flatMap((call) => call.outputs).filter((output) => output !== "/dev/null");
  const targets = [...files, ...outputs];
  return { files, targets, places: [...targets, ...calls.flatMap(({ words }) => words)] };
}

function deedOf(tool: ToolRecord): Deed {
  const named = placesOf(tool);
  const writes = attemptsOf(tool).some((attempt) => !MAKES_NO_FILE.test(attempt));
  const succeeded = hasSucceeded(tool);
  const writesUnseen = writes && named.files.length === 0;
  return {
    ...named,
    succeeded,
    wasRefused: Boolean(tool.metadata?.refused),
    writes,
    writesUnseen,
    input: succeeded && writesUnseen ? jsonText(tool.input).toLowerCase() : "",
  };
}

/** Held against what the turn tried to write and could not, since only that may be missing. */
export function filesReportedIn(answer: string, tools: readonly ToolRecord[]): ReportedFile[] {
  const failed = tools.filter((tool) => !hasSucceeded(tool)).flatMap((tool) => placesOf(tool).targets);
  return reportedFiles(answer, distinct(failed.map((file) => file.split(/[/\\]/).at(-1) ?? "")));
}

/** Whether a call may have made a file in any place, under any name. */
export const mayWriteElsewhere = (tool: ToolRecord): boolean =>
  hasSucceeded(tool) && deedOf(tool).writesUnseen;

/** A program that could leave files only in the workspace, and changed none there, as one that reads a document. */
const hasMadeNothing = (tool: ToolRecord | undefined, { fileChanges }: AnswerRequest): boolean =>
  tool?.metadata?.[STAYED_IN_WORKSPACE] === true &&
  hasSucceeded(tool) &&
  // Of some changes nobody knows the call.
  !fileChanges.some(({ toolId }) => !toolId || toolId === tool.id);

const targets = (deed: Deed, { name }: ReportedFile): boolean =>
  deed.targets.some((target) => isSameFile(target, name));

/** The files of an answer that it may tell as made or changed, although the disk does not bear that out. */
export async function doubtedFiles(request: AnswerRequest): Promise<Doubt[]> {
  const { assistant, workspacePath, tools } = request;
  if (!workspacePath || filesReportedIn(assistant, tools).length === 0) return [];
  const deeds = tools.map(deedOf);
  const places = deeds.flatMap((deed) => deed.places);
  const answer = await withNamesMarked(assistant, workspacePath, places);
  const named = filesReportedIn(answer, tools)
    .slice(0, MAX_CHECKED)
    .map((file) => ({ ...file, name: withinFolder(file.name, workspacePath) }));
  const isTried = (file: ReportedFile) => deeds.some((deed) => targets(deed, file));
  const others = named.filter((file) => !isTried(file));
  const reported = [...named.filter(isTried), ...(await withoutEarlierOnes(others, request))];
  const turn = {
    workspacePath,
    deeds,
    begun: Math.min(...tools.map(({ startedAt }) => startedAt ?? Number.NaN)),
    hasChangedNothing: request.fileChanges.length === 0 && request.artifacts.length === 0,
    jobsWriteSince: jobsWriteSince(request),
  };
  const left = await Promise.all(reported.map((file) => wasLeftAsItWas(file, turn)));
  const unchanged = reported.filter((_, index) => left[index]);
  const makers = deeds.filter((_, index) => !hasMadeNothing(tools[index], request));
  const elsewhere = reported.filter((file) => !unchanged.includes(file) && !mayLieElsewhere(file, makers));
  const folders = foldersOf(workspacePath, [...elsewhere.map(({ name }) => name), ...places]);
  const search = () => missingFrom(workspacePath, folders, elsewhere);
  const absent = elsewhere.length > 0 && (await withinTime(search(), SEARCH_LIMIT_MS, () => null));
  return [
    ...namesOf(absent || []).map((subject) => ({
      note: "fileAbsent" as const,
      subject,
      ...wronglyTold(`the file ${subject} was saved for this request and is there now`),
    })),
    ...namesOf(unchanged).map((subject) => ({
      note: "fileUnchanged" as const,
      subject,
      ...wronglyTold(`the file ${subject} was changed for this request`),
    })),
  ];
}

const namesOf = (files: readonly ReportedFile[]): string[] =>
  distinct(files.map(({ name }) => name)).slice(0, MAX_NAMED);

/** With the folder's files named as seen from there. A copy elsewhere may repeat the whole path below its own folder. */
const withinFolder = (text: string, folder: string): string =>
  text.replace(new RegExp(`(?<![\\w.-])${escapeRegExp(folder + path.sep)}`, "g"), "");

/** In plain words nothing shows where a name with blanks begins, so those of files that are there get marks. */
async function withNamesMarked(
  answer: string,
  workspace: string,
  places: readonly string[],
): Promise<string> {
  const said = withinFolder(answer, workspace);
  const beside = await readdir(workspace).catch(() => []);
  const spaced = distinct([...beside, ...places].map((place) => withinFolder(place, workspace))).filter(
    (name) => /\S\s+\S/.test(name) && said.includes(name),
  );
  const found = await Promise.all(spaced.map((name) => statsOf(workspace, name)));
  const names = spaced.filter((_, index) => found[index]?.isFile());
  if (names.length === 0) return said;
  const longestFirst = names.sort((one, other) => other.length - one.length).map(escapeRegExp);
  // A mark that opens and closes alike would make a name of what follows, too.
  return said.replace(new RegExp(longestFirst.join("|"), "g"), "《$&》");
}

const statsOf = (workspace: string, name: string) => stat(path.resolve(workspace, name)).catch(() => null);

/**
 * From when on a file may have been written by a job that an earlier turn has started, for what this turn is to report. A
 * request of the user's is about what comes after the answer before it, and a turn without one tells how jobs have ended.
 */
function jobsWriteSince({ turnsSoFar }: AnswerRequest): number {
  const turns = turnsSoFar?.() ?? [];
  const starts = turns
    .slice(0, -1)
    .flatMap(({ tools = [] }) => tools.filter(({ name = "" }) => jobToolOf(name) === "job_start"))
    .map(({ startedAt }) => startedAt ?? 0);
  const answeredAt = turns.at(-1)?.user ? (turns.at(-2)?.endedAt ?? 0) : 0;
  return Math.max(Math.min(...starts), answeredAt);
}

/**
 * "It is saved as plan.md" may be said of a file that the user gave or an earlier turn found, perhaps elsewhere, and "I
 * have updated it" of what an earlier turn did.
 */
async function withoutEarlierOnes(
  files: readonly ReportedFile[],
  { turnsSoFar }: AnswerRequest,
): Promise<readonly ReportedFile[]> {
  const turns = turnsSoFar?.() ?? [];
  let left = files;
  for (const turn of turns) {
    await nextRound();
    const done = turn.tools?.filter(hasSucceeded) ?? [];
    const known = jsonText([turn.user?.files, done]).toLowerCase();
    const changed = turn === turns.at(-1) ? "" : jsonText(done.filter(isAttempt)).toLowerCase();
    left = left.filter(({ name, isNew }) => !(isNew ? known : changed).includes(name.toLowerCase()));
  }
  return left;
}

const isAttempt = (tool: ToolRecord): boolean => attemptsOf(tool).length > 0;

interface Turn {
  readonly workspacePath: string;
  readonly deeds: readonly Deed[];
  /** When its first call began. */
  readonly begun: number;
  /** No file of the workspace has changed. */
  readonly hasChangedNothing: boolean;
  readonly jobsWriteSince: number;
}

/** What ran before the last try made something else, unless it was given this name. */
function mayLieElsewhere(file: ReportedFile, deeds: readonly Deed[]): boolean {
  const lastTry = deeds.findLastIndex((deed) => targets(deed, file));
  const name = file.name.toLowerCase();
  const wasMadeUnseen = deeds.some(
    ({ succeeded, writesUnseen, input }, index) =>
      succeeded && writesUnseen && (index >= lastTry || input.includes(name)),
  );
  return wasMadeUnseen || (lastTry < 0 && deeds.some((deed) => deed.writes && deed.succeeded));
}

/** Whether a file is there, and the turn has not touched it. */
async function wasLeftAsItWas(file: ReportedFile, turn: Turn): Promise<boolean> {
  const { workspacePath, deeds, begun, hasChangedNothing, jobsWriteSince } = turn;
  const tries = deeds.filter((deed) => targets(deed, file));
  if (tries.some(({ succeeded }) => succeeded)) return false;
  const named = [file.name, ...deeds.flatMap(({ places }) => places)].filter((one) =>
    isSameFile(one, file.name),
  );
  const found = await Promise.all(distinct(named).map((one) => statsOf(workspacePath, one)));
  const copies = found.filter((stats) => stats?.isFile());
  if (copies.length === 0) return false;
  if (tries.length === 0 && copies.some((stats) => stats && stats.ctimeMs >= jobsWriteSince)) return false;
  const ranNothing = deeds.every((deed) => !deed.writes || deed.wasRefused || deed.files.length > 0);
  // Times alone prove little where a program went well: it may have changed another copy, or a folder whose clock is late.
  const mayTrustTimes = hasChangedNothing || tries.length > 0;
  return ranNothing || (mayTrustTimes && copies.every((stats) => stats && stats.ctimeMs < begun));
}

/** Calls and answers name files, and folders into which something goes, also outside of the workspace. */
function foldersOf(workspace: string, places: readonly string[]): string[] {
  const named = places
    .filter((place) => /[/\\]/.test(place))
    .map((place) => path.resolve(workspace, place.replace(/^~(?=[/\\])/, homedir())));
  return distinct(named.flatMap((place) => [path.dirname(place), place]));
}

/** The files that lie neither in the named folders nor anywhere in the workspace. Null when that cannot be known. */
async function missingFrom(
  workspace: string,
  named: readonly string[],
  files: readonly ReportedFile[],
): Promise<readonly ReportedFile[] | null> {
  // Nobody waits any longer, and a slow network folder has better things to do.
  const lateAt = performance.now() + SEARCH_LIMIT_MS;
  let missing = files;
  let count = 0;
  const strike = (present: readonly string[]) => {
    missing = missing.filter(({ name }) => !present.some((file) => isSameFile(file, name)));
  };
  for (const folder of named) {
    strike(await readdir(folder).catch(() => []));
    if (performance.now() > lateAt) return null;
  }
  const folders = [workspace];
  for (let folder = folders.pop(); folder && missing.length > 0; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
    count += entries?.length ?? 0;
    if (!entries || count > MAX_ENTRIES || performance.now() > lateAt) return null;
    strike(entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name));
    for (const entry of entries)
      if (entry.isDirectory() && !PASSED_OVER.includes(entry.name))
        folders.push(path.join(folder, entry.name));
  }
  return missing;
}
