import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";
import type { SharedServer, UsageModel } from "./types.ts";

const log = getLogger("opencode-shared-server");

/**
 * Starts the engine and makes it load what its first prompt in a folder would otherwise wait for: agents,
 * commands, models, tools and tool servers. The caller has checked that the engine may work in that folder.
 * Never fails: the first prompt merely takes longer.
 */
export async function warmUpEngine(
  server: SharedServer,
  directory: string,
  model: UsageModel | null,
): Promise<void> {
  const release = server.retainWork();
  try {
    await server.ensureStarted();
    const { app, command, config, mcp, tool } = server.clientFor(directory);
    await Promise.all([
      app?.agents(),
      command?.list(),
      config?.providers(),
      mcp?.status(),
      model && tool?.list({ provider: model.providerID, model: model.modelID }),
    ]);
  } catch (error) {
    log.warn("engine warm-up for %s: %s", directory, redactSecrets(errorMessage(error)));
  } finally {
    release();
  }
}
