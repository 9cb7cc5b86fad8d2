import path from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { SOURCE_CODE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import {
  hasFailedExitCode,
  isSubagentTool,
  readToolInput,
  writtenPaths,
} from "../../../shared/turn/index.ts";
import { distinct, firstText } from "../../../shared/values/index.ts";
import { WORK_FOLDER } from "../../base/index.ts";
import {
  attemptsOf,
  failedEndOf,
  failedTestsIn,
  hidesFailedCheck,
  pageLeftBy,
  possibleChecksOf,
  tellsOfTests,
  toolResultText,
  wordsOfCommand,
} from "../../evidence/index.ts";
import { resolveToolSemantics } from "../../tools/index.ts";
import { programsRunBy } from "./program-runs.ts";
import { safeText } from "./task-run.ts";
import type { ToolEvidence } from "./types.ts";

const PART_CHARS = 320;
/** No check can come out differently for a change to these. */
const NOTES = /\.(?:md|txt|rst|log)$/i;
/** Written like programs, though nothing in them runs. */
const STYLES = /\.(?:css|scss|less|env)$/i;

const isProgram = (file: string): boolean =>
  SOURCE_CODE_EXTENSIONS.has(path.extname(file).toLowerCase()) && !STYLES.test(file);

/** What helps to make a document, or to try a program, is nothing that somebody will use. */
export const isForUser = (file: string): boolean => !file.split(/[/\\]/).includes(WORK_FOLDER);

/** `earlier` is what the turn's calls before this one have shown. Some tools name their files as seen from the workspace. */
export function buildTaskToolEvidence(
  tool: ToolRecord,
  earlier: readonly ToolEvidence[],
  workspace: string,
): ToolEvidence {
  const { id, name, title, input } = tool;
  const command = readToolInput(input, "command");
  const ranProgram = runsProgram(tool, command);
  // The engine calls a shell command "done" whatever its exit code.
  const output = ranProgram ? toolResultText(tool.result) : "";
  const hasFailed = hasFailedExitCode(tool) || hidesFailedCheck(command, output);
  const failedEnd = ranProgram ? failedEndOf(tool) : "";
  const failedTests = hasFailed ? failedTestsIn(output) : undefined;
  const status = hasFailed ? "failed" : tool.status || "done";
  const isWriting = resolveToolSemantics(tool).evidenceKind === "file_write";
  const written = isWriting ? writtenPaths(input).map((file) => path.resolve(workspace, file)) : [];
  const changedCode = written.some((file) => isForUser(file) && !NOTES.test(file));
  const programs = written.filter(isProgram);
  // A script or a click there reaches it too, as when it loads the page anew.
  const isInBrowser = tool.name?.startsWith("playwright_") === true;
  const pageBefore = isInBrowser ? earlier.findLast((call) => call.page)?.page : undefined;
  const page = pageLeftBy(tool) || pageBefore;
  const ran = programsRunBy(
    tool,
    distinct(earlier.flatMap((call) => call.programs ?? [])),
    ranProgram ? page : undefined,
  );
  const attempted = attemptsOf(tool);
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
    ...(command && { commandWords: safeText(wordsOfCommand(command), PART_CHARS) }),
    ...(ran.length > 0 && { ran }),
    ...(page && { page }),
    ...(!ranProgram && { ranNoProgram: true }),
    ...(tellsOfTests(output) && { ranTests: true }),
    ...(failedEnd && { failedEnd: safeText(wordsOfCommand(failedEnd), PART_CHARS) }),
    ...(failedTests && { failedTests }),
    ...(changedCode && { changedCode }),
    ...(programs.length > 0 && { programs }),
    ...(attempted.length > 0 && { attempted }),
    ...(tool.metadata?.refused === true && { isRefused: true }),
  };
}

/** A sub-agent's call counts as none: its title says what was asked for, not how that went. */
function runsProgram(tool: ToolRecord, command: string): boolean {
  const { replaySafe, evidenceKind } = resolveToolSemantics(tool);
  if (replaySafe || evidenceKind === "file_write" || isSubagentTool(tool)) return false;
  return !command || possibleChecksOf(command).length > 0;
}
