/* Tools of other servers. They stand here so that the reports can say where each lives and why it is not there. */

import path from "node:path";
import { z } from "zod";
import type { LearnedSystem } from "../../config/index.ts";
import { serverNameForSystem, TOOL_OPENING_SKILLS } from "../../tools/index.ts";
import { buildSystemTools } from "../learned-tool-forms.ts";
import { MAIL_TOOL_FORMS } from "../mail-tools.ts";
import type { BrokerToolDefinition } from "./definition.ts";

const unavailable = (code: string) => ({
  unavailableCode: code,
  handler: () => ({ ok: false, error: code }),
});

/** By the names that the engine gives them: the server's key, then the tool's own name. */
export const MAIL_TOOLS: readonly BrokerToolDefinition[] = Object.values(MAIL_TOOL_FORMS).map((form) => ({
  annotations: { readOnlyHint: true, openWorldHint: true },
  ...form,
  name: `mail_${form.name}`,
  ...unavailable("MAIL_BRIDGE_UNAVAILABLE"),
  group: "mail",
  requiredSkillIds: [TOOL_OPENING_SKILLS.mail],
  executionSurface: "mail_mcp",
  mcpServerName: "mail",
  isAvailable: (context) => context.connectorStatus?.mailConnected === true,
}));

export const BROWSER_TOOL: BrokerToolDefinition = {
  name: "browser_open",
  group: "browser",
  requiredSkillIds: [TOOL_OPENING_SKILLS.browser],
  executionSurface: "browser_runtime",
  mcpServerName: "playwright",
  description: "Open a URL in the broker-managed browser runtime.",
  inputSchema: { url: z.string().describe("URL to open") },
  annotations: { openWorldHint: true },
  isAvailable: (context) => context.runtime?.browserAvailable === true,
  ...unavailable("BROWSER_RUNTIME_UNAVAILABLE"),
};

export const learnedSystemTools = (system: LearnedSystem): BrokerToolDefinition[] =>
  buildSystemTools(system).map(({ fullName, description, inputSchema, annotations }) => ({
    ...{ name: fullName, description, inputSchema, annotations },
    ...unavailable("LEARNED_WEB_SYSTEM_BROKER_HANDLER_NOT_WIRED"),
    group: "learned-web-system",
    requiredSkillIds: [path.basename(system.folder)],
    executionSurface: "learned_web_system_mcp",
    mcpServerName: serverNameForSystem(system.folder),
  }));
