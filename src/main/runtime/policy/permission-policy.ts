import path from "node:path";
import { readToolInput } from "../../../shared/turn/index.ts";
import { COMMAND_TOOLS, SENDING_TOOLS } from "./confirmed-actions.ts";
import { isCatastrophicCommand, isDestructiveCommand } from "./shell-patterns.ts";
import type { PermissionContext, PermissionVerdict } from "./types.ts";

type Input = Readonly<Record<string, unknown>>;

const WRITING_TOOLS = ["edit", "write", "patch"];
const CHANGING_TOOLS = [...WRITING_TOOLS, ...SENDING_TOOLS, "bash", "external_directory"];

/**
 * What the host answers to a permission request of the engine, by the conversation's permission mode:
 * "plan" reads only, "ask" confirms what is risky, "full" runs everything. The engine never learns the mode,
 * so this is where it holds. No mode runs a catastrophic command unasked.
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
  const command = tool === "bash" ? commandText(input) : "";
  // A command that can't be read might be any.
  if (tool === "bash" && (!command || isCatastrophicCommand(command))) return "ask";
  if (mode === "full") return "allow";

  const { cwd, taskContract, assessWorkspaceWrite } = context;
  const grounding = assessWorkspaceWrite?.({
    projectPath: cwd || String(taskContract?.projectPath ?? ""),
    toolName: tool,
    input,
    groundingPolicy: taskContract?.workspaceGroundingPolicy ?? null,
  });
  if (grounding && grounding.verdict !== "allow") return grounding.verdict;

  if (mode === "plan") return CHANGING_TOOLS.includes(tool) ? "deny" : "allow";
  const isRisky =
    tool === "external_directory" ||
    SENDING_TOOLS.includes(tool) ||
    (tool === "bash" && isDestructiveCommand(command)) ||
    (WRITING_TOOLS.includes(tool) && leavesWorkspace(readToolInput(input, "filePath"), cwd));
  return isRisky ? "ask" : "allow";
}

/** Background jobs may take their arguments apart from the program. */
function commandText(input: Input): string {
  const command = readToolInput(input, "command").trim();
  const args: unknown[] = Array.isArray(input.args) ? input.args : [];
  return command && [command, ...args.map((argument) => quote(String(argument)))].join(" ");
}

const quote = (word: string) => `'${word.replaceAll("'", `'"'"'`)}'`;

/** The engine names files by their place in the workspace or by their full path. */
function leavesWorkspace(file: string, cwd = ""): boolean {
  if (file.startsWith("..")) return true;
  if (!file || !cwd) return false;
  const place = path.relative(cwd, path.resolve(cwd, file));
  return place.startsWith("..") || path.isAbsolute(place);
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
