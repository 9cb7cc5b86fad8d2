/* Tools of other servers. They stand here so that the reports can say where each lives and why it is not there. */

import path from "node:path";
import type { LearnedSystem } from "../../config/index.ts";
import { MAIL_TOOL_FORMS, serverNameForSystem, TOOL_OPENING_SKILLS } from "../../tools/index.ts";
import { buildSystemTools } from "../learned-tool-forms.ts";
import type { BrokerToolDefinition } from "./definition.ts";

/**
 * Spread into an entry, this sets the code and a handler that answers with the same code, so the
 * two cannot differ.
 */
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
  // Compared with true itself, because the block holds unknown values: a missing connectorStatus
  // or a text such as "yes" keeps the tools hidden.
  isAvailable: (context) => context.connectorStatus?.mailConnected === true,
}));

const BROWSER_TOOLS_DESCRIBED = {
  browser_navigate: "Open a URL in the browser.",
  browser_snapshot: "Read the page that is open, with a reference for each element.",
  browser_click: "Click an element of the page.",
  browser_type: "Type into a field of the page.",
};

/**
 * The server's key goes before the name, so browser_click becomes playwright_browser_click. The
 * empty inputSchema names no arguments, and the handler reads none.
 */
export const BROWSER_TOOLS: readonly BrokerToolDefinition[] = Object.entries(BROWSER_TOOLS_DESCRIBED).map(
  ([name, description]) => ({
    name: `playwright_${name}`,
    group: "browser",
    requiredSkillIds: [TOOL_OPENING_SKILLS.browser],
    executionSurface: "browser_runtime",
    mcpServerName: "playwright",
    description,
    inputSchema: {},
    annotations: { openWorldHint: true },
    // availabilityReason asks this after the skills, so a context without the browser skill hears
    // SKILL_NOT_ACTIVE even when the browser is missing too.
    isAvailable: (context) => context.runtime?.browserAvailable === true,
    ...unavailable("BROWSER_RUNTIME_UNAVAILABLE"),
  }),
);

/**
 * The last part of the system's folder is the skill that must be active: a folder that ends in
 * "/crm" needs "crm". There is no isAvailable, so besides that skill only the session is tested.
 */
export const learnedSystemTools = (system: LearnedSystem): BrokerToolDefinition[] =>
  buildSystemTools(system).map(({ fullName, description, inputSchema, annotations }) => ({
    ...{ name: fullName, description, inputSchema, annotations },
    ...unavailable("LEARNED_WEB_SYSTEM_BROKER_HANDLER_NOT_WIRED"),
    group: "learned-web-system",
    requiredSkillIds: [path.basename(system.folder)],
    executionSurface: "learned_web_system_mcp",
    mcpServerName: serverNameForSystem(system.folder),
  }));
