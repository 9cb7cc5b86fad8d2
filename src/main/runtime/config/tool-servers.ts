import { existsSync, rmSync } from "node:fs";
import path from "node:path";
import { OWN_TOOL_SERVERS, type OwnServerKey } from "../../../shared/turn/index.ts";
import { isPlainRecord, OWNER_ONLY, readJsonFile, writeJsonFileAtomic } from "../../base/index.ts";
import {
  type LearnedSystem,
  learnedMapsStamp,
  legalKnowledgePackRoot,
  longTaskDbPath,
  PROJECT_ROOT,
  readLearnedSystems,
  userDataPath,
} from "../../config/index.ts";
import { hasLegalTexts } from "../../legal-kb/index.ts";
import { learnedToolsOf, serverNameForSystem, withOwnToolNames } from "../../tools/index.ts";
import { type BrowserRuntime, playwrightMcpServer, resolvePlaywrightRuntime } from "./browser-runtime.ts";
import type {
  McpServerEntry,
  ProcessJobsOptions,
  RuntimeIdentityAccess,
  ToolServerRequest,
  ToolServerServices,
} from "./types.ts";

type Env = Readonly<Record<string, string>>;

/** Gives the entry of one of our own servers, or null as long as the build doesn't hold its script. */
type OwnServer = (script: string, env: Env, args?: readonly string[]) => McpServerEntry | null;

/** A start may wait two minutes for its job's health. A call that the engine gave up would read as a failed start. */
const JOB_CALL_TIMEOUT_MS = 180_000;
/** Large attachments take minutes. A send that the engine gave up would read as failed, and still go out. */
const MAIL_CALL_TIMEOUT_MS = 600_000;
/** Two runs and a sign-in between them. A write that the engine gave up would read as failed, and still arrive. */
const WEB_SYSTEM_CALL_TIMEOUT_MS = 300_000;

/** The tool-server list of the conversation that was made ready last. Only its writer reads it back. */
export const activeMcpConfigPath = () => userDataPath("opencode-mcp.json");

/** The list holds secrets that nobody needs between two runs: it goes at quit, and at start after a crash. */
export function removeActiveMcpConfig(): void {
  rmSync(activeMcpConfigPath(), { force: true });
}

/**
 * Writes the tool servers that the engine is to start for a conversation, and answers the file's path; null
 * when there are none. The same request gives the same text. A failed write is thrown.
 */
export function writeActiveMcpConfig(
  request: ToolServerRequest,
  services: ToolServerServices,
): string | null {
  const mcpServers = listToolServers(request, services);
  if (!Object.keys(mcpServers).length) return null;
  // Every send comes here, and mostly with the list that is there already.
  const stored = readJsonFile(request.outputPath);
  if (stored.state !== "ok" || JSON.stringify(stored.value) !== JSON.stringify({ mcpServers }))
    writeJsonFileAtomic(request.outputPath, { mcpServers }, { mode: OWNER_ONLY, isExpendable: true });
  return request.outputPath;
}

function listToolServers(
  request: ToolServerRequest,
  services: ToolServerServices,
): Record<string, McpServerEntry> {
  const scriptsDir = request.scriptsDir ?? path.join(PROJECT_ROOT, "dist", "tool-servers");
  const ownServer = ownServersIn(scriptsDir);
  const browser = resolvePlaywrightRuntime(request.bundleRuntimeDir, request.webAutomationPackDir);
  const bridge = services.getConnectorBridgeEnvSync();
  const context = brokerContext(request, browser !== null);
  const own: Record<OwnServerKey, McpServerEntry | null> = {
    playwright: browser && buildBrowserMcpEntry(browser, scriptsDir),
    tovix_tool_broker: buildToolBrokerMcpEntry(ownServer, context, request.runtimeIdentity),
    tovix_file_intelligence: ownServer(OWN_TOOL_SERVERS.tovix_file_intelligence.script, {}),
    tovix_process_jobs: buildProcessJobsMcpEntry(ownServer, services, request.processJobs),
    mail: services.hasMailAccount() ? buildMailMcpEntry(ownServer, bridge) : null,
  };
  const learned = withOwnToolNames(readLearnedSystems(request.activeSkillIds)).map(
    (system) =>
      [serverNameForSystem(system.folder), buildWebSystemMcpEntry(ownServer, bridge, system)] as const,
  );
  return Object.fromEntries(
    [...Object.entries(own), ...learned].flatMap(([key, entry]) => (entry ? [[key, entry]] : [])),
  );
}

/** Our servers run on the application's own Node.js, with an environment that holds nothing but what they need. */
function ownServersIn(scriptsDir: string): OwnServer {
  return (name, env, args = []) => {
    const script = path.join(scriptsDir, `${name}.js`);
    return existsSync(script) ? { command: process.execPath, args: [script, ...args], env } : null;
  };
}

/** The heavy server starts behind a stand-in, which gives each conversation a browser of its own. */
function buildBrowserMcpEntry(browser: BrowserRuntime, scriptsDir: string): McpServerEntry {
  const server = playwrightMcpServer(browser);
  const standIn = path.join(scriptsDir, `${OWN_TOOL_SERVERS.playwright.script}.js`);
  // That of a runtime pack has tools of its own.
  const release = browser.source === "base-runtime" ? [] : ["--other-release"];
  return existsSync(standIn) ? { ...server, args: [standIn, ...release, ...server.args] } : server;
}

function buildToolBrokerMcpEntry(
  ownServer: OwnServer,
  context: string,
  identity: RuntimeIdentityAccess | null | undefined,
): McpServerEntry | null {
  const identified =
    process.env.TOVIX_RUNTIME_IDENTITY_V1 !== "0" && identity?.secret && identity.registryPath;
  return ownServer(OWN_TOOL_SERVERS.tovix_tool_broker.script, {
    ...(process.env.TOVIX_CHARACTER_WORLDS === "0" && { TOVIX_CHARACTER_WORLDS: "0" }),
    // A search without them fails in front of a user who has asked for none. Once they are there, a new server offers it.
    ...(hasLegalTexts(legalKnowledgePackRoot()) && { TOVIX_LEGAL_TEXTS: "1" }),
    ...(context && { TOVIX_TOOL_BROKER_CONTEXT: context }),
    ...(identified && {
      TOVIX_RUNTIME_IDENTITY_V1: "1",
      TOVIX_RUNTIME_IDENTITY_SECRET: identity.secret,
      TOVIX_RUNTIME_IDENTITY_REGISTRY: identity.registryPath,
    }),
  });
}

/** A context that cannot be written down gives none: better platform tools alone than another conversation's. */
function brokerContext(request: ToolServerRequest, browserAvailable: boolean): string {
  const { brokerContext: given, activeSkillIds } = request;
  if (given === undefined || given === null) return process.env.TOVIX_TOOL_BROKER_CONTEXT ?? "";
  try {
    if (!isPlainRecord(given)) return JSON.stringify(given) ?? "";
    return JSON.stringify({
      ...given,
      ...(!Array.isArray(given.activeSkillIds) && activeSkillIds && { activeSkillIds }),
      runtime: { ...(isPlainRecord(given.runtime) && given.runtime), browserAvailable },
    });
  } catch {
    return "";
  }
}

/** Without its database or secret the server still starts and says what is missing. */
function buildProcessJobsMcpEntry(
  ownServer: OwnServer,
  services: ToolServerServices,
  options: ProcessJobsOptions = {},
): McpServerEntry | null {
  let env: Env = {};
  try {
    env = {
      TOVIX_LONG_TASK_DB: options.longTaskDbPath || longTaskDbPath(),
      TOVIX_PROCESS_JOBS_SCOPE_SECRET: options.scopeSecret || services.ensureLongTaskSecret(),
    };
  } catch {
    // The server reports it to whoever starts a job.
  }
  const entry = ownServer(OWN_TOOL_SERVERS.tovix_process_jobs.script, env);
  return entry && { ...entry, timeout: JOB_CALL_TIMEOUT_MS };
}

/** Mail goes through the connector bridge; while that is down there is nothing to offer. */
function buildMailMcpEntry(ownServer: OwnServer, bridge: Env): McpServerEntry | null {
  const reachable = bridge.TOVIX_CONNECTOR_BRIDGE_URL && bridge.TOVIX_CONNECTOR_BRIDGE_TOKEN;
  const entry = reachable ? ownServer(OWN_TOOL_SERVERS.mail.script, bridge) : null;
  return entry && { ...entry, timeout: MAIL_CALL_TIMEOUT_MS };
}

function buildWebSystemMcpEntry(
  ownServer: OwnServer,
  bridge: Env,
  system: LearnedSystem,
): McpServerEntry | null {
  // The server reads its maps once. With their stamp in its entry, a system that was learned again gets a new one.
  const env = { ...bridge, TOVIX_WEB_SYSTEM_STAMP: learnedMapsStamp(system.folder) };
  const entry = ownServer("web-system", env, ["--system", system.folder]);
  const readingTools = learnedToolsOf(system).flatMap((tool) => (tool.changesNothing ? tool.fullName : []));
  return entry && { ...entry, timeout: WEB_SYSTEM_CALL_TIMEOUT_MS, readingTools };
}
