import { fieldsOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { RunnerSpawnOptions } from "./types.ts";

/** What an engine view was started with. */
export interface StartedWith {
  readonly cwd: string;
  readonly options: RunnerSpawnOptions;
}

/**
 * - "models": other models or another gateway. The engine session can't go on with them.
 * - "credentials": the same models with renewed keys. The engine session goes on.
 * - "tools": other tool servers or limits, another folder, or runtime packs that came or went while a turn ran.
 */
export type ConfigChange = "models" | "credentials" | "tools" | null;

export function findConfigChange(
  running: StartedWith,
  next: StartedWith,
  previous: RunnerSpawnOptions | null,
): ConfigChange {
  const changed = (fingerprint: "modelConfigFingerprint" | "toolConfigFingerprint") => {
    const from = running.options[fingerprint] || previous?.[fingerprint];
    const to = next.options[fingerprint];
    return Boolean(from && to && from !== to);
  };
  if (changed("modelConfigFingerprint")) {
    const before = withoutCredentials(running.options.opencodeConfig);
    return before && before === withoutCredentials(next.options.opencodeConfig) ? "credentials" : "models";
  }
  const packsChanged = running.options.searchPaths !== next.options.searchPaths;
  return changed("toolConfigFingerprint") || running.cwd !== next.cwd || packsChanged ? "tools" : null;
}

/** Members of the provider section that say who asks, not which model answers. */
const CREDENTIAL_NAMES = new Set(["apikey", "authtoken", "authorization", "headers"]);

/** The parts of the engine's configuration that choose its models, as one text; empty when unreadable. */
function withoutCredentials(document: string | undefined): string {
  try {
    const { model, small_model, provider, agent } = JSON.parse(document || "{}") as Record<string, unknown>;
    const agentModels = Object.entries(fieldsOf(agent)).flatMap(([name, value]) =>
      isPlainRecord(value) && value.model ? [[name, value.model]] : [],
    );
    return JSON.stringify([model, small_model, provider, agentModels], (name, value) =>
      CREDENTIAL_NAMES.has(name.toLowerCase()) ? undefined : value,
    );
  } catch {
    return "";
  }
}
