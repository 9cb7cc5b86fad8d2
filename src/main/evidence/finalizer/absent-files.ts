import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { asksForFile } from "../gate/file-request.ts";
import { type ReportedFile, reportedFiles } from "../gate/reported-files.ts";
import { SAYS } from "../gate/words/index.ts";
import { hasSucceeded, jsonText } from "../ledger/tool-outcome.ts";
import { comparable } from "../text-forms.ts";
import { textsFor } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";

const MAX_ENTRIES = 100_000;
const SEARCH_LIMIT_MS = 3000;
/** The check of each file goes through the whole turn. */
const MAX_CHECKED = 50;
const MAX_NAMED = 5;
/** Nobody saves an answer there, and they hold more files than all the rest. */
const PASSED_OVER = ["node_modules", ".git"];
/** They make no file, unless their output goes to one. */
const MAKES_NO_FILE =
  /^(?:cat|cd|chmod|date|diff|echo|false|file|find|grep|head|ls|mkdir|printf|pwd|rg|rm|rmdir|sort|stat|tail|test|tree|true|wc|which)$/;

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

function deedOf(tool: ToolRecord): Deed {
  const { readOnly, replaySafe, evidenceKind } = resolveToolSemantics(tool);
  const files = evidenceKind === "file_write" ? writtenPaths(tool.input) : [];
  const calls = parseShellCommand(readToolInput(tool.input, "command")).pipelines.flat();
  const outputs = calls.flatMap((call) => call.outputs).filter((output) => output !== "/dev/null");
  const makesFile =
    outputs.length > 0 || calls.some(({ words: [program = ""] }) => !MAKES_NO_FILE.test(program));
  const writes = !readOnly && !replaySafe && (calls.length === 0 || makesFile);
  const succeeded = hasSucceeded(tool);
  const writesUnseen = writes && files.length === 0;
  return {
    succeeded,
    wasRefused: Boolean(tool.metadata?.refused),
    writes,
    writesUnseen,
    files,
    targets: [...files, ...outputs],
    places: [...files, ...outputs, ...calls.flatMap(({ words }) => words)],
    input: succeeded && writesUnseen ? jsonText(tool.input).toLowerCase() : "",
  };
}

/** Held against what the turn tried to write and could not, since only that may be missing. */
export function filesReportedIn(answer: string, tools: readonly ToolRecord[]): ReportedFile[] {
  const failed = tools.filter((tool) => !hasSucceeded(tool)).flatMap((tool) => deedOf(tool).targets);
  return reportedFiles(answer, distinct(failed.map((file) => file.split(/[/\\]/).at(-1) ?? "")));
}

/** Whether a call may have made a file in any place, under any name. */
export function mayWriteElsewhere(tool: ToolRecord): boolean {
  const { succeeded, writesUnseen } = deedOf(tool);
  return succeeded && writesUnseen;
}

const targets = (deed: Deed, { name }: ReportedFile): boolean =>
  deed.targets.some((target) => isSameFile(target, name));

/**
 * What an answer says of files, held against the disk: the note that is to stand under it, or "". In doubt there is
 * none. It needs a try that failed, or a request for a file in a turn that made nothing at all.
 */
export async function noteOnAbsentFiles(request: AnswerRequest, answer: string): Promise<string> {
  const { workspacePath, tools, userText } = request;
  const reported = workspacePath ? filesReportedIn(answer, tools).slice(0, MAX_CHECKED) : [];
  if (!workspacePath || reported.length === 0) return "";
  const deeds = tools.map(deedOf);
  const begun = Math.min(...tools.map(({ startedAt }) => startedAt ?? Number.NaN));
  const untouched = await untouchedSince(begun, workspacePath, reported, deeds);
  const doubted = reported.filter((file) => !untouched.includes(file) && isDoubtful(file, deeds, userText));
  if (doubted.length + untouched.length === 0) return "";
  const places = [...reported.map(({ name }) => name), ...deeds.flatMap((deed) => deed.places)];
  const missing = await withinTime(
    missingFrom(workspacePath, foldersOf(workspacePath, places), doubted),
    SEARCH_LIMIT_MS,
    () => null,
  );
  if (!missing) return "";

  const texts = textsFor(userText, answer);
  const about = (sentence: string, files: readonly ReportedFile[]) => {
    const listed = distinct(files.map(({ name }) => `\`${name}\``)).slice(0, MAX_NAMED);
    return listed.length > 0 ? sentence.replace("{files}", () => listed.join(texts.checkSeparator)) : "";
  };
  const wasTried = (file: ReportedFile) => deeds.some((deed) => targets(deed, file));
  const wasTakenAway = (file: ReportedFile) =>
    SAYS.tookAway.occursIn(answer) && deeds.some((deed) => deed.succeeded && targets(deed, file));
  const absent = [
    ...missing.filter((file) => wasTried(file) && !wasTakenAway(file)),
    ...(await unknownOf(
      missing.filter((file) => !wasTried(file)),
      request,
    )),
  ];
  const leftAlone = doubted.filter((file) => !missing.includes(file) && wasLeftAsItWas(file, deeds));
  const unchanged = [...untouched, ...leftAlone];
  return [about(texts.fileAbsent, absent), about(texts.fileUnchanged, unchanged)]
    .filter(Boolean)
    .join("\n\n");
}

function isDoubtful(file: ReportedFile, deeds: readonly Deed[], userText: string): boolean {
  const lastTry = deeds.findLastIndex((deed) => targets(deed, file));
  const name = file.name.toLowerCase();
  // What ran before the last try made something else, unless it was given this name.
  const mayLieElsewhere = deeds.some(
    ({ succeeded, writesUnseen, input }, index) =>
      succeeded && writesUnseen && (index >= lastTry || input.includes(name)),
  );
  if (mayLieElsewhere) return false;
  if (lastTry >= 0) return true;
  if (!file.isFirm || deeds.some(({ writes, succeeded }) => writes && succeeded)) return false;
  return deeds.some(({ writes }) => writes) || asksForFile(userText);
}

/** Those that were never attached, read or made, perhaps elsewhere: of any other the answer may only speak. */
async function unknownOf(
  files: readonly ReportedFile[],
  { turnsSoFar }: AnswerRequest,
): Promise<readonly ReportedFile[]> {
  let unknown = files;
  if (unknown.length === 0) return [];
  for (const { user, tools = [] } of turnsSoFar?.() ?? []) {
    await nextRound();
    const known = jsonText([user?.files, tools.filter(hasSucceeded)]).toLowerCase();
    unknown = unknown.filter(({ name }) => !known.includes(name.toLowerCase()));
  }
  return unknown;
}

/** Those that the turn could not write to, and that no program has changed either since it began. */
async function untouchedSince(
  begun: number,
  workspace: string,
  reported: readonly ReportedFile[],
  deeds: readonly Deed[],
): Promise<readonly ReportedFile[]> {
  const found = reported.map(async (file) => {
    const tries = deeds.filter((deed) => targets(deed, file));
    const place = tries.flatMap(({ files }) => files).find((one) => isSameFile(one, file.name));
    if (!place || tries.some(({ succeeded }) => succeeded)) return [];
    const stats = await stat(path.resolve(workspace, place)).catch(() => null);
    return stats && stats.ctimeMs < begun ? [file] : [];
  });
  return (await Promise.all(found)).flat();
}

/** A program that ran may have changed the file before it failed. */
const wasLeftAsItWas = (file: ReportedFile, deeds: readonly Deed[]): boolean =>
  deeds.some((deed) => deed.files.length > 0 && targets(deed, file)) &&
  deeds
    .filter(({ writes }) => writes)
    .every((deed) => deed.wasRefused || (deed.files.length > 0 && !(deed.succeeded && targets(deed, file))));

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
