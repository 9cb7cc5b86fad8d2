/*
 * Gives tool entries their shape and decides whether a given context sees one. brokerTool fills in
 * the fields that are the same for tools run by the broker. toolAllowed asks availabilityReason,
 * which tests the session, then the skills, then the tool's own condition, and returns the first
 * code that applies. An empty code means that the tool is visible.
 */
import type { ToolAnnotations } from "@modelcontextprotocol/sdk/types.js";
import type { z } from "zod";
import { OWN_TOOL_SERVERS } from "../../../shared/turn/index.ts";
import type { ToolBrokerContext } from "./context.ts";

const BROKER_KEY = "tovix_tool_broker";
const READING_TOOLS: readonly string[] = OWN_TOOL_SERVERS[BROKER_KEY].readingTools;
const PLATFORM_GROUPS = ["capabilities", "runtime-packs", "character-worlds", "legal-kb"];
const REASON_BY_GROUP: Readonly<Record<string, string>> = {
  mail: "MAIL_BRIDGE_UNAVAILABLE",
  browser: "BROWSER_RUNTIME_UNAVAILABLE",
  "character-worlds": "CHARACTER_WORLDS_UNAVAILABLE",
};

export interface BrokerToolDefinition<Fields extends z.ZodRawShape = z.ZodRawShape> {
  readonly name: string;
  readonly group: string;
  /** All must be active. */
  readonly requiredSkillIds: readonly string[];
  readonly executionSurface: "tool_broker" | "mail_mcp" | "learned_web_system_mcp" | "browser_runtime";
  /** The key of the server that runs it. */
  readonly mcpServerName: string;
  readonly description: string;
  readonly inputSchema: Fields;
  readonly annotations: ToolAnnotations & { readonly evidenceKind?: string };
  /** Set for a tool that another server runs: the broker only describes it, and answers this code. */
  readonly unavailableCode?: string;
  isAvailable?(context: ToolBrokerContext): boolean;
  handler(args: z.infer<z.ZodObject<Fields>>, context: ToolBrokerContext): unknown;
}

/** A tool that the broker runs itself. */
export function brokerTool<Fields extends z.ZodRawShape>(
  tool: Pick<BrokerToolDefinition<Fields>, "name" | "group" | "description" | "inputSchema" | "handler"> &
    Partial<Pick<BrokerToolDefinition, "annotations" | "isAvailable">>,
): BrokerToolDefinition {
  // Looked up by name: a tool that is not listed gets no readOnlyHint unless its own annotations
  // bring one. Those are spread last below, so they also win over the hint.
  const onlyReads = READING_TOOLS.includes(tool.name);
  return {
    ...tool,
    requiredSkillIds: [],
    executionSurface: "tool_broker",
    mcpServerName: BROKER_KEY,
    annotations: { ...(onlyReads && { readOnlyHint: true }), ...tool.annotations },
  };
}

export const isPlatformTool = (tool: BrokerToolDefinition): boolean =>
  tool.requiredSkillIds.length === 0 && PLATFORM_GROUPS.includes(tool.group);

/**
 * Without activeSkillIds every required skill counts as missing, since the negated undefined is
 * true.
 */
export const missingSkillIds = (context: ToolBrokerContext, tool: BrokerToolDefinition): string[] =>
  tool.requiredSkillIds.filter((id) => !context.activeSkillIds?.includes(id));

/** Why the context does not see the tool; empty when it does. */
export function availabilityReason(context: ToolBrokerContext, tool: BrokerToolDefinition): string {
  // An empty sessionId counts as none. With platformOnly true and no session, a "legal-kb" tool
  // passes here, while a "mail" tool gets SESSION_REQUIRED.
  if (!context.sessionId && !(context.platformOnly && isPlatformTool(tool))) return "SESSION_REQUIRED";
  if (missingSkillIds(context, tool).length) return "SKILL_NOT_ACTIVE";
  // Only an explicit false hides the tool, so one without isAvailable has no condition of its own.
  // A group outside the table, such as "memory", would give RUNTIME_UNAVAILABLE.
  if (tool.isAvailable?.(context) === false) return REASON_BY_GROUP[tool.group] ?? "RUNTIME_UNAVAILABLE";
  return "";
}

/**
 * availabilityReason does not look at `ok`, so it is tested here. An undefined `ok` passes.
 */
export const toolAllowed = (context: ToolBrokerContext, tool: BrokerToolDefinition): boolean =>
  context.ok !== false && availabilityReason(context, tool) === "";
