import { basename, resolve } from "node:path";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { FileChange, ToolRecord } from "../../../shared/records/index.ts";
import {
  isFileWritingTool,
  isSubagentTool,
  readToolInput,
  writtenPaths,
} from "../../../shared/turn/index.ts";
import { distinct, textOf } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { checksRunBy, isCheck } from "./check-commands.ts";
import { normalizeToolEvidence } from "./tool-evidence.ts";
import { reportsFailure } from "./tool-outcome.ts";

/** When these fail, there was nothing to find: `grep` without a match, for instance. */
const LOOKS =
  /^(?:awk|cat|cd|command|date|diff|du|echo|false|file|find|grep|head|less|ls|pgrep|printf|ps|pwd|rg|sleep|sort|stat|tail|test|tree|true|type|wc|which|\[|git (?:diff|grep|log|ls-\S+|rev-parse|show|status))(?: |$)| --(?:version|help)(?: |$)/;

/** What a call tried to do. A call that only looks tried nothing. */
export function attemptsOf(tool: ToolRecord): string[] {
  if (resolveToolSemantics(tool).replaySafe) return [];
  const command = readToolInput(tool.input, "command");
  if (!command) return [tool.name || "tool"];
  const calls = parseShellCommand(command)
    .pipelines.flat()
    .flatMap(({ words: [program = "", ...rest], outputs }) => {
      const call = [basename(program), ...rest].join(" ");
      const writes = outputs.some((output) => output !== "/dev/null");
      return call && (writes || !LOOKS.test(call)) ? [call] : [];
    });
  return distinct(calls.map((call) => checksRunBy(call)[0] ?? nameOfCall(call)));
}

/** `git push` again is the same attempt with other options, `python3 b.py` after `python a.py` as well. */
const nameOfCall = (call: string): string =>
  /^[^\s\d]+(?:[\d.]* [a-z][a-z-]*(?= |$))?/.exec(call)?.[0] ?? call;

/** Also where a script or a tool server ends well, and reports that it could not do its work. */
export const wentWell = (tool: ToolRecord): boolean =>
  normalizeToolEvidence(tool).success && !reportsFailure(tool);

/** What a turn called, and the files that it changed, by whatever call. */
export interface Deeds {
  readonly tools: readonly ToolRecord[];
  readonly fileChanges?: readonly Pick<FileChange, "filePath" | "toolId">[];
  readonly workspacePath?: string;
}

/**
 * Whether something that was tried was left undone. For a file that could not be written only a later change of that file
 * makes up, and for a refusal only the same thing, which the user then has allowed. After any other failure it may be
 * whatever went well, but for a check, which does nothing.
 */
export function leftSomethingUndone({ tools, fileChanges = [], workspacePath = "" }: Deeds): boolean {
  const locate = (file: string) => resolve(workspacePath, file);
  // What a sub-agent did, its own calls tell.
  const calls = tools.filter((tool) => !isSubagentTool(tool));
  const deeds = calls.flatMap((call, index) => {
    const attempts = attemptsOf(call);
    const files = isFileWritingTool(call.name) ? writtenPaths(call.input).map(locate) : [];
    return attempts.length > 0 ? [{ index, call, attempts, files, isDone: wentWell(call) }] : [];
  });
  return deeds.some(({ index, call, attempts, files, isDone }) => {
    if (isDone) return false;
    const later = deeds.filter((deed) => deed.isDone && deed.index > index);
    if (files.length > 0) {
      const changed = fileChanges.filter(
        ({ toolId }) => calls.findLastIndex(({ id }) => id === toolId) > index,
      );
      const written = [
        ...later.flatMap((deed) => deed.files),
        ...changed.map((file) => locate(file.filePath)),
      ];
      return !files.every((file) => written.includes(file));
    }
    const makesUp = (attempt: string) =>
      call.metadata?.refused === true
        ? attempt === attempts.at(-1)
        : attempts.includes(attempt) || !isCheck(attempt);
    return !later.some((deed) => deed.attempts.some(makesUp));
  });
}

/** Only such a call leaves it open what it has done: one that still waited for its card has done nothing. */
export const wasCutOff = ({ status, endedAt, metadata }: ToolRecord): boolean =>
  status === "failed" && !endedAt && !metadata?.refused;

export const ranOffline = ({ metadata }: ToolRecord): boolean => metadata?.[RAN_OFFLINE] === true;

/** Whether a call that runs, or was cut off, may have reached anybody: by a mail, an order or a payment. */
export const mayReachOthers = (tool: ToolRecord): boolean =>
  attemptsOf(tool).length > 0 && !ranOffline(tool) && !isFileWritingTool(tool.name);

const NOT_RUN: Readonly<Record<string, string>> = {
  none: "not run, since the user had not answered whether it may",
  words: "not run, since the user answered in words whether it may",
  notAsked: "not run, since the system's form does not take it",
  staged: "not run, since it might have published what the user had staged",
  private: "not run, since the user keeps the file private",
  names: "opened nothing, since the user let it see only the names in the folder",
  unasked: "not run, since the application did not let it, without asking the user",
};

/** Of a call that was refused. */
export const whyNotRun = ({ metadata }: ToolRecord): string =>
  NOT_RUN[textOf(metadata?.userAnswer)] ?? "refused by the user";
