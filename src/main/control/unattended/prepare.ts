import type { UnattendedRun } from "../../../shared/control/index.ts";
import { DEFAULT_MODE } from "../../preferences/index.ts";
import { expandCommand, loadCommands } from "../../runtime/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { SendOptions } from "../../turn/index.ts";
import {
  behindThePage,
  findConversation,
  findOrCreateConversation,
  workspaceFolderOf,
} from "../conversations.ts";
import { permissionModeOf, toolNamesOf } from "../limits.ts";
import { type ControlContext, ControlRefusal } from "../types.ts";

interface PreparedRun {
  readonly sessionId: string;
  /** Empty when the caller only asks for the conversation's events. */
  readonly text: string;
  readonly options: SendOptions;
}

/** Whatever can be refused is looked at before a conversation is made for it. */
export function prepareRun(context: ControlContext, run: UnattendedRun): PreparedRun {
  const named = run.sessionId ? findConversation(context, { sessionId: run.sessionId }) : null;
  const workspace = context.projects.find(named?.projectId)?.path ?? workspaceFolderOf(context, { ...run });
  const text = textOfRun(run, workspace);
  if (!named && (!text || run.fork))
    throw new ControlRefusal(400, text ? "SESSION_REQUIRED" : "PROMPT_REQUIRED");
  // The engine's start would ask in the window, and wait there.
  const distrust = text && context.refuseWorkspace(workspace);
  if (distrust) throw new ControlRefusal(403, `WORKSPACE_NOT_TRUSTED: ${distrust}`);
  const allowedTools = toolNamesOf(run.allowedTools);
  const options: SendOptions = {
    spawnEngine: true,
    // Not the conversation's own mode: a "full" that the user chose there was not given to this caller.
    permissionMode: DEFAULT_MODE,
    ...permissionModeOf(run.permissionMode),
    disallowedTools: toolNamesOf(run.deniedTools),
    engineLimits: {
      ...(allowedTools.length > 0 && { allowedTools }),
      ...(run.maxTurns && { maxSteps: run.maxTurns }),
    },
    ...(run.model && selectionOf(context, run.model)),
  };
  if (!named) return { sessionId: findOrCreateConversation(context, { ...run }).id, text, options };
  return { sessionId: (run.fork ? fork(context, named) : named).id, text, options };
}

/** With a command, the prompt is its arguments. */
function textOfRun({ command, prompt }: UnattendedRun, workspace: string): string {
  if (!command) return prompt.trim();
  const expanded = expandCommand(`/${command.replace(/^\//, "")} ${prompt}`, loadCommands(workspace));
  if (!expanded) throw new ControlRefusal(400, `COMMAND_NOT_FOUND: ${command}`);
  return expanded.prompt;
}

function selectionOf(context: ControlContext, wanted: string): SendOptions {
  const models = context.listModels();
  const model = models.find(({ id }) => id === wanted) ?? models.find(({ modelID }) => modelID === wanted);
  if (model) return { modelSelection: { mode: "manual", manualModelId: model.id } };
  const known = models.length > 0 ? models.map(({ modelID }) => modelID) : [context.configuredModel()];
  if (known.includes(wanted)) return {};
  throw new ControlRefusal(400, `MODEL_NOT_FOUND: ${wanted} (there are: ${known.join(", ") || "none"})`);
}

/** A copy of the conversation up to its last answer. */
function fork(context: ControlContext, source: SessionRecord): SessionRecord {
  const { sessions } = context;
  const answer = sessions.getConversation(source.id).findLast(({ role }) => role === "assistant");
  const { turnId } = answer ?? {};
  if (!turnId) throw new ControlRefusal(400, "TURN_REQUIRED: the conversation has no answer to fork from");
  return behindThePage(context, () => sessions.forkAtTurn(source.id, null, turnId));
}
