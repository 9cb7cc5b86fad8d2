import { basename } from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { hasFailedExitCode, isSubagentTool, readToolInput } from "../../../shared/turn/index.ts";
import { distinct, firstText } from "../../../shared/values/index.ts";
import { checksRunBy, hidesFailedCheck, possibleChecksOf, toolResultText } from "../../evidence/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { safeText } from "./task-run.ts";
import type { ToolEvidence } from "./types.ts";

/** When these fail, there was nothing to find: `grep` without a match, for instance. */
const LOOKS =
  /^(?:awk|cat|cd|command|diff|du|echo|file|find|grep|head|less|ls|pgrep|printf|ps|pwd|rg|sleep|sort|stat|tail|test|tree|type|wc|which|\[|git (?:diff|grep|log|ls-\S+|rev-parse|show|status))(?: |$)| --(?:version|help)(?: |$)/;

const PART_CHARS = 320;
/** No check can come out differently for a change to these. */
const NOTES = /\.(?:md|txt|rst|log)$/i;
/** Nobody has tests for these, though a table may be a test's input. */
const TEXTS = /\.(?:md|txt|rst|csv|tsv)$/i;

export function buildTaskToolEvidence(tool: ToolRecord): ToolEvidence {
  const { id, name, title, input } = tool;
  const command = readToolInput(input, "command");
  const ranProgram = runsProgram(tool, command);
  // The engine calls a shell command "done" whatever its exit code.
  const hasFailed =
    hasFailedExitCode(tool) || (ranProgram && hidesFailedCheck(command, toolResultText(tool.result)));
  const status = hasFailed ? "failed" : tool.status || "done";
  const wroteFile = resolveToolSemantics(tool).evidenceKind === "file_write";
  const changedText = wroteFile && TEXTS.test(readToolInput(input, "filePath"));
  const changedCode = wroteFile && !NOTES.test(readToolInput(input, "filePath"));
  const attempted = attemptsOf(tool, command);
  const subject = firstText(command, input?.script, readToolInput(input, "filePath"));
  const parts = [name || "Tool", title === subject ? "" : title, subject, status];
  return {
    kind: "tool_result",
    label: parts
      .map((part) => safeText(part, PART_CHARS))
      .filter(Boolean)
      .join(" "),
    status,
    refId: id,
    ...(!ranProgram && { ranNoProgram: true }),
    ...(changedText && { changedText }),
    ...(changedCode && { changedCode }),
    ...(attempted.length > 0 && { attempted }),
  };
}

function attemptsOf(tool: ToolRecord, command: string): string[] {
  if (resolveToolSemantics(tool).replaySafe) return [];
  if (!command) return [tool.name || "tool"];
  const calls = parseShellCommand(command)
    .pipelines.flat()
    .map(({ words: [program = "", ...rest] }) => [basename(program), ...rest].join(" "))
    .filter((call) => call && !LOOKS.test(call));
  return distinct(calls.map((call) => checksRunBy(call)[0] ?? nameOfCall(call)));
}

/** `git push` again is the same attempt with other options, `python3 b.py` after `python a.py` as well. */
const nameOfCall = (call: string): string =>
  /^[^\s\d]+(?:[\d.]* [a-z][a-z-]*(?= |$))?/.exec(call)?.[0] ?? call;

/** A sub-agent's call counts as none: its title says what was asked for, not how that went. */
function runsProgram(tool: ToolRecord, command: string): boolean {
  const { replaySafe, evidenceKind } = resolveToolSemantics(tool);
  if (replaySafe || evidenceKind === "file_write" || isSubagentTool(tool)) return false;
  return !command || possibleChecksOf(command).length > 0;
}
