/*
 * Assembles the map of tool servers for an engine. The servers pass through a file: the active
 * configuration is written, read back, cut to what a small context window can hold, and only then
 * are reading tools registered and keys shortened. A failure at any of these steps is logged and
 * gives an empty map, so the caller gets no error.
 */
import { errorMessage, getLogger, isPlainRecord, readJsonFile } from "../../base/index.ts";
import { bundleRuntimeDir } from "../../config/index.ts";
import { registerToolDefinitions, shortServerKey } from "../../tools/index.ts";
import {
  activeMcpConfigPath,
  type McpServerMap,
  type RuntimeIdentityAccess,
  writeActiveMcpConfig,
} from "../config/index.ts";
import type { SmallWindow } from "./small-window.ts";
import type { ProvisionServices } from "./types.ts";

const log = getLogger("runner-pool");

interface ToolServerOptions {
  readonly activeSkillIds: readonly string[];
  readonly runtimeIdentity: RuntimeIdentityAccess | null;
  readonly shortNames: boolean;
  readonly smallWindow: SmallWindow | null;
}

/**
 * The tool servers of a conversation. Conversations with the same settings share an engine and its tool servers,
 * so nothing in here names the conversation.
 */
export function buildToolServers(options: ToolServerOptions, services: ProvisionServices): McpServerMap {
  try {
    const written = writeActiveMcpConfig(
      {
        bundleRuntimeDir: bundleRuntimeDir(),
        outputPath: activeMcpConfigPath(),
        activeSkillIds: options.activeSkillIds,
        brokerContext: {
          platformOnly: true,
          activeSkillIds: [],
          connectorStatus: { mailConnected: services.hasMailAccount() },
          characterWorlds: services.assembleCharacterWorldsBrokerBlock(),
        },
        webAutomationPackDir: services.getEffectiveRuntimePackDir("web-automation"),
        runtimeIdentity: options.runtimeIdentity,
      },
      services,
    );
    const all = written ? readServers(written) : {};
    // Without a small window every server stays. A server that is dropped here registers no
    // reading tools below either.
    const servers = options.smallWindow?.serversThatFit(all) ?? all;
    const readingTools = Object.values(servers).flatMap((server) => server.readingTools ?? []);
    registerToolDefinitions(readingTools.map((name) => ({ name, annotations: { readOnlyHint: true } })));
    if (!options.shortNames) return servers;
    // Only the keys change, the entries stay the same objects. This comes last, so the
    // registration above has seen the servers under their full keys.
    return Object.fromEntries(Object.entries(servers).map(([key, entry]) => [shortServerKey(key), entry]));
  } catch (error) {
    log.warn("opencode mcp assembly failed: %s", errorMessage(error));
    return {};
  }
}

/**
 * A file that cannot be read, holds no record or has no record under mcpServers counts as one
 * without servers. Only this outer shape is checked, not the single entries.
 */
function readServers(file: string): McpServerMap {
  const stored = readJsonFile(file);
  const servers = stored.state === "ok" && isPlainRecord(stored.value) ? stored.value.mcpServers : null;
  return isPlainRecord(servers) ? (servers as McpServerMap) : {};
}
