import { withinTime } from "../../../shared/time-limit/index.ts";
import { errorMessage } from "../../base/index.ts";
import type { ConfigRefreshAnswer, ConfigRefreshOptions } from "../pool/index.ts";
import type { RemoteConfigServices } from "./types.ts";

const DEFAULT_WAIT_MS = 1500;
const MIN_WAIT_MS = 500;
/** A service that has just been asked has nothing new to say. */
const PAUSE_MS = 10_000;

/**
 * Fetches the settings that the service hands out before a send needs them. All callers share one refresh, and each
 * waits for it as long as it likes; the refresh itself goes on.
 */
export class RemoteConfigRefresh {
  readonly #services: RemoteConfigServices;
  #running: Promise<ConfigRefreshAnswer> | null = null;
  #startedAt = 0;

  constructor(services: RemoteConfigServices) {
    this.#services = services;
  }

  async refresh(options: ConfigRefreshOptions = {}): Promise<ConfigRefreshAnswer> {
    const justAsked = !this.#running && Date.now() - this.#startedAt < PAUSE_MS;
    if (!options.force && (this.#services.hasRemoteModelCatalogSync() || justAsked)) {
      return { ok: true, skipped: true };
    }
    if (!this.#running) {
      this.#startedAt = Date.now();
      this.#running = this.#fetch(options).finally(() => {
        this.#running = null;
      });
    }
    const limitMs = Math.max(MIN_WAIT_MS, options.timeoutMs ?? DEFAULT_WAIT_MS);
    return withinTime(this.#running, limitMs, () => ({ ok: false, error: "TIMEOUT" }));
  }

  async #fetch({
    repairManagedService = false,
    reason = "send_preflight",
  }: ConfigRefreshOptions): Promise<ConfigRefreshAnswer> {
    try {
      if (repairManagedService) {
        // The settings may come all the same.
        await this.#services.refreshClientBootstrap({ force: true }).catch(() => undefined);
        await this.#services.registerDevice().catch(() => undefined);
      }
      return await this.#services.refreshRemoteConfig({ reason });
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  }
}
