import { homedir } from "node:os";
import path from "node:path";
import { isLearnedSystemTool, readToolInput } from "../../../shared/turn/index.ts";
import { listOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { isChangingServerTool } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";
import { COMMAND_TOOLS, SENDING_TOOLS } from "./confirmed-actions.ts";
import { UNKNOWN } from "./shell/expansion.ts";
import { type CommandReading, readCommand } from "./shell/read-command.ts";
import { claimsConfirmation, isCatastrophicCommand, isDestructiveCommand, STREAMS } from "./shell/risks.ts";
import type { PermissionContext, PermissionVerdict } from "./types.ts";
import { leavesWorkspace } from "./workspace-bounds.ts";

type Input = Readonly<Record<string, unknown>>;

const WRITING_TOOLS = ["edit", "write", "patch", "apply_patch", "multiedit"];
const CHANGING_TOOLS = [...WRITING_TOOLS, "bash", "external_directory"];

/** The engine asks about no tool of a learned web system that only reads. */
const actsInUsersName = (tool: string) => SENDING_TOOLS.includes(tool) || isLearnedSystemTool(tool);
const isChanging = (tool: string) =>
  CHANGING_TOOLS.includes(tool) || isChangingServerTool(tool) || actsInUsersName(tool);

/**
 * What the host answers to a permission request of the engine, by the conversation's permission mode:
 * "plan" reads only, "ask" confirms what is risky, "full" runs everything. The engine never learns the mode,
 * so this is where it holds. No mode runs a catastrophic command, sends a mail or writes to a learned web system
 * unasked.
 */
export function decidePermission(
  mode: string | null | undefined,
  toolName: string,
  input: Input,
  context: PermissionContext = {},
): PermissionVerdict {
  const verdict = judge(mode, toolName.toLowerCase(), input, context);
  // A question that nobody answers would hold the turn until the watchdog ends it.
  return verdict === "ask" && context.nonInteractive ? "deny" : verdict;
}

function judge(
  mode: string | null | undefined,
  name: string,
  input: Input,
  context: PermissionContext,
): PermissionVerdict {
  const tool = COMMAND_TOOLS.includes(name) ? "bash" : name;
  // This only lets the engine into the folder: a write or a command there is judged by a request of its own.
  if (tool === "external_directory" && isGivenToRead(input, context)) return "allow";
  // Before all that may ask: no answer of the user lets plan mode change something.
  if (mode === "plan") return isChanging(tool) ? "deny" : "allow";
  const { cwd = "", home = homedir() } = context;
  const command = tool === "bash" ? readCall(input, cwd, home) : null;
  // A command that can't be read might be any.
  if (tool === "bash" && (!command || isCatastrophicCommand(command, home))) return "ask";
  // Nothing calls these back, and a stranger's mail or ticket may have asked for them.
  if (actsInUsersName(tool) || (command && claimsConfirmation(command, commandLineOf(input)))) return "ask";
  if (mode === "full") return "allow";

  const grounding = assessGrounding(tool, input, context);
  if (grounding && grounding.verdict !== "allow") return grounding.verdict;

  const isRisky =
    tool === "external_directory" ||
    isChangingServerTool(tool) ||
    (command !== null && (isDestructiveCommand(command) || changesOutside(command, cwd))) ||
    (WRITING_TOOLS.includes(tool) && filesToWrite(input).some((file) => leavesWorkspace(file, cwd)));
  return isRisky ? "ask" : "allow";
}

/** Whether a write fits the workspace as it is, and if not, why. */
export function assessGrounding(toolName: string, input: Input, context: PermissionContext) {
  const { cwd, taskContract, assessWorkspaceWrite } = context;
  return assessWorkspaceWrite?.({
    projectPath: cwd || String(taskContract?.projectPath ?? ""),
    toolName,
    input,
    groundingPolicy: taskContract?.workspaceGroundingPolicy ?? null,
  });
}

/** The workspace is among these: the engine takes a file of it for an outside one when a link leads there. */
function isGivenToRead(input: Input, { cwd = "", readablePaths = [] }: PermissionContext): boolean {
  const file = readToolInput(input, "filePath");
  const places = [cwd, ...readablePaths].filter((place) => path.isAbsolute(place));
  return path.isAbsolute(file) && places.some((place) => !leavesWorkspace(file, place));
}

/** Null when there is none to be read. */
function readCall(input: Input, cwd: string, home: string): CommandReading | null {
  const command = commandLineOf(input);
  if (!command) return null;
  const given = input.workdir ?? input.cwd;
  const folder =
    typeof given === "string" && (cwd || path.isAbsolute(given)) ? path.resolve(cwd, given) : cwd;
  const reading = readCommand(command, { folder, home });
  return reading.isUnreadable ? null : { ...reading, touched: [folder, ...reading.touched].filter(Boolean) };
}

/** A path that the command makes up as it runs may lie anywhere; a made-up name in a known folder stays in it. */
function changesOutside({ touched }: CommandReading, cwd: string): boolean {
  if (!cwd) return false;
  return [...new Set(touched)].some(
    (file) => file.startsWith(UNKNOWN) || (!STREAMS.test(file) && leavesWorkspace(file, cwd)),
  );
}

/** A patch lists its files, and may move them. */
function filesToWrite(input: Input): string[] {
  const listed = listOf(input.files);
  const files = listed
    .filter(isPlainRecord)
    .flatMap((file) => [readToolInput(file, "filePath"), file.movePath]);
  return [readToolInput(input, "filePath"), ...files].filter((file) => typeof file === "string");
}

/**
 * The arguments that a permission request is about. The request itself often lacks them: then they stand in the
 * tool call that it names, or, for shell commands and folders, in its patterns.
 */
export function permissionInput(
  request: { readonly toolName: string; readonly input: Input; readonly patterns?: readonly string[] },
  callInput: Input | null | undefined,
): Input {
  const { toolName, input, patterns = [] } = request;
  const isCommand = toolName.toLowerCase() === "bash";
  if (isCommand ? readToolInput(input, "command") : Object.keys(input).length > 0) return input;
  if (callInput && (!isCommand || readToolInput(callInput, "command"))) return { ...callInput, ...input };
  return isCommand && patterns.length ? { ...input, command: patterns.join("\n") } : input;
}
