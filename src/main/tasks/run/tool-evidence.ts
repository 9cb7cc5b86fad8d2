import { basename } from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { firstText } from "../../../shared/values/index.ts";
import { hasFailedExitCode, parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { isSubagentTool } from "../subagents/index.ts";
import { safeText } from "./task-run.ts";
import type { ToolEvidence } from "./types.ts";
import WORDS from "./verification-words.json" with { type: "json" };

const PART_CHARS = 320;
const TEXT_PROGRAMS: ReadonlySet<string> = new Set(WORDS.textPrograms);

export function buildTaskToolEvidence(tool: ToolRecord): ToolEvidence {
  const { id, name, title, input } = tool;
  // The engine calls a shell command "done" whatever its exit code.
  const status = hasFailedExitCode(tool) ? "failed" : tool.status || "done";
  const command = readToolInput(input, "command");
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
    ...(!runsProgram(tool, command) && { ranNoProgram: true }),
  };
}

/** A sub-agent's call counts as none: its title says what was asked for, not how that went. */
function runsProgram(tool: ToolRecord, command: string): boolean {
  const { replaySafe, evidenceKind } = resolveToolSemantics(tool);
  if (replaySafe || evidenceKind === "file_write" || isSubagentTool(tool)) return false;
  if (!command) return true;
  return parseShellCommand(command)
    .pipelines.flat()
    .some(({ words: [program] }) => program !== undefined && !TEXT_PROGRAMS.has(basename(program)));
}
