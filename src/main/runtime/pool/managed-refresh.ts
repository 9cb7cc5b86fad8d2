import { errorMessage, getLogger } from "../../base/index.ts";
import type { RefreshManagedModelConfig } from "../runner/index.ts";
import type { EnsureOptions, ManagedRefreshServices, RunnerExtraOptions } from "./types.ts";

const log = getLogger("runner-pool");
/** A turn waits for it. */
const REFRESH_TIMEOUT_MS = 45_000;

/**
 * For a managed gateway that refuses its access token in the middle of a turn: fetches the settings anew and has
 * the conversation's runner take them.
 */
export function createManagedConfigRefresh(
  extra: RunnerExtraOptions,
  ensure: (extra: RunnerExtraOptions, options: EnsureOptions) => unknown,
  services: ManagedRefreshServices,
): RefreshManagedModelConfig {
  return async () => {
    const refreshed = await services.refreshRemoteConfigForSend({
      force: true,
      timeoutMs: REFRESH_TIMEOUT_MS,
      repairManagedService: true,
      reason: "gateway_token_invalid",
    });
    if (!refreshed.ok) return refreshed;
    try {
      const { modelExecution } = extra;
      const route = modelExecution && services.refreshModelExecution(modelExecution);
      ensure({ ...extra, modelExecution: route ?? null }, { lazy: true, requireFreshConfig: true });
      return { ok: true };
    } catch (error) {
      const message = errorMessage(error);
      log.warn("managed model config refresh could not apply fresh config: %s", message);
      return { ok: false, error: message || "OPENCODE_CONFIG_REFRESH_FAILED" };
    }
  };
}
