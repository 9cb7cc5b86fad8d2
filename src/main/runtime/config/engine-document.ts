import { listOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { MOST_PICTURE_BYTES } from "../../files/index.ts";
import { type ModelConfigServices, resolveOpencodeModelConfig } from "../../models/index.ts";
import { FILE_NAMING_TOOL_PREFIXES } from "../../tools/index.ts";
import { SHELL_TOOLS } from "../policy/confirmed-actions.ts";
import {
  allowOnly,
  baseSharedPermission,
  denyTools,
  type PermissionRules,
  translatePermission,
} from "./permission-rules.ts";
import type {
  ConversationConfigOptions,
  EngineConfigOptions,
  EngineConfigResult,
  McpServerMap,
  SharedConfigOptions,
} from "./types.ts";

/** How the engine shortens a long session by itself. */
export const DEFAULT_COMPACTION = Object.freeze({ auto: true, prune: true, reserved: 10_000, tail_turns: 2 });

/** Backstops against endless loops, since the engine itself knows no limit. */
const PRIMARY_STEPS = 160;
const SUB_AGENT_STEPS = 60;

/**
 * The document of an engine server that many conversations share. No conversation's permission mode is in it:
 * the engine asks before every change, and the host answers for the conversation that the change belongs to.
 */
export function buildSharedBaseConfig(
  options: SharedConfigOptions,
  services: ModelConfigServices,
): EngineConfigResult {
  const offered = allowOnly(baseSharedPermission(options.mcpServers), options.engineLimits?.allowedTools);
  const permission = denyTools(offered, options.disallowedTools);
  const { basePrompt: prompt, toolGatePath, commandLauncher } = options;
  if (!toolGatePath) return buildDocument(options, services, { prompt, permission });
  const tools = SHELL_TOOLS.filter((tool) => permission[tool] === "ask");
  // Denied here and allowed again by the plug-in: without it, the engine would run some commands unasked.
  return buildDocument(options, services, {
    prompt,
    permission: denyTools(permission, tools),
    shell: commandLauncher,
    // After all plug-ins that refuse a call: the user is asked about none that would not run anyway.
    lastPlugins: [[toolGatePath, { tools, filePrefixes: FILE_NAMING_TOOL_PREFIXES }]],
  });
}

/** The document of an engine that serves one conversation alone, with that conversation's permission mode. */
export function buildOpencodeConfig(
  options: ConversationConfigOptions,
  services: ModelConfigServices,
): EngineConfigResult {
  const permission = translatePermission(options.permissionMode, options.disallowedTools);
  const prompt = options.agentPrompt;
  const instructions = prompt?.trim() ? [] : options.instructionsPaths;
  return buildDocument(options, services, { prompt, permission, instructions });
}

interface DocumentParts {
  readonly prompt: string | undefined;
  readonly permission: PermissionRules;
  readonly instructions?: readonly string[] | undefined;
  readonly shell?: string | undefined;
  /** Each with its options. */
  readonly lastPlugins?: readonly (readonly [path: string, options: object])[];
}

/** Members keep this order: the text's identity decides which engine server serves it. */
function buildDocument(
  options: EngineConfigOptions,
  services: ModelConfigServices,
  { prompt, permission, instructions, shell, lastPlugins = [] }: DocumentParts,
): EngineConfigResult {
  const env = options.tovixEnv ?? {};
  const resolved = resolveOpencodeModelConfig(env, options, services);
  if (!resolved.ok) {
    const { reason, diagnostics } = resolved;
    return { ok: false, reason, model: null, configContent: null, diagnostics };
  }
  const { model, tiers, diagnostics } = resolved;
  const mcp = translateMcpServers(options.mcpServers);
  const skillPaths = filled(options.skillPaths);
  const standing = filled(instructions);
  const plugin = [...filled(options.pluginPaths), ...lastPlugins];
  const document = {
    ...JSON.parse(resolved.configContent),
    small_model: `${model.providerID}/${tiers.haiku}`,
    agent: agentSettings(options, `${model.providerID}/${tiers.subagent}`, prompt),
    ...(Object.keys(mcp).length && { mcp }),
    compaction: DEFAULT_COMPACTION,
    attachment: { image: { max_base64_bytes: MOST_PICTURE_BYTES } },
    // Going back in a conversation would else write old contents over files that the user has changed since.
    snapshot: false,
    // A refusal is an answer for the model. The engine would end the run at it.
    experimental: { continue_loop_on_deny: true },
    ...(skillPaths.length && { skills: { paths: skillPaths } }),
    permission,
    ...(shell && { shell }),
    ...(standing.length && { instructions: standing }),
    ...(plugin.length && { plugin }),
  };
  return { ok: true, model, configContent: JSON.stringify(document), diagnostics };
}

function agentSettings(
  { tovixEnv: env = {}, subagentPrompt, engineLimits }: EngineConfigOptions,
  model: string,
  primaryPrompt: string | undefined,
): object {
  const persona = (text: string | undefined) => {
    const prompt = text?.trim();
    return prompt && { prompt };
  };
  const subAgent = {
    model,
    ...persona(subagentPrompt),
    steps: engineLimits?.maxSteps ?? stepBudget(env.TOVIX_OPENCODE_SUBAGENT_MAX_STEPS, SUB_AGENT_STEPS),
  };
  // They summarize and name sessions. Unpinned, they would look for a model that nobody configured.
  const helper = { model };
  // The persona replaces the engine's own, which would treat every request as a coding task.
  const primary = {
    ...persona(primaryPrompt),
    steps: engineLimits?.maxSteps ?? stepBudget(env.TOVIX_OPENCODE_MAX_STEPS, PRIMARY_STEPS),
  };
  return {
    general: subAgent,
    explore: subAgent,
    compaction: helper,
    title: helper,
    build: primary,
    plan: primary,
  };
}

function stepBudget(value: string | undefined, fallback: number): number {
  const steps = Number(value);
  return Number.isSafeInteger(steps) && steps > 0 ? steps : fallback;
}

/** The engine's form of the tool servers; an entry without a command is left out. */
export function translateMcpServers(servers: McpServerMap = {}): Record<string, object> {
  return Object.fromEntries(
    Object.entries(servers)
      .filter(([, entry]) => entry?.command)
      .map(([key, { command, args, env, timeout }]) => [
        key,
        {
          type: "local",
          command: [command, ...listOf(args)],
          ...(isPlainRecord(env) && Object.keys(env).length && { environment: env }),
          ...(timeout && { timeout }),
        },
      ]),
  );
}

const filled = (entries: readonly string[] = []) => entries.filter(Boolean);
