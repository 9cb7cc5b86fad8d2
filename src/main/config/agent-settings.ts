import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";
import { isPlainRecord, readJsonFile } from "../base/index.ts";
import { hostFacts } from "./host.ts";
import { agentConfigDir } from "./paths.ts";
import { normalizeToTovixEnv, type ProductEnvironment } from "./product-environment.ts";
import { PROJECT_ROOT } from "./project-root.ts";

export const agentSettingsFile = () => path.join(agentConfigDir(), "settings.json");

/** A file that ships with the application: in the packaged resources, else under its root. */
export function findResource(...segments: string[]): string | undefined {
  return [hostFacts()?.resourcesDir, PROJECT_ROOT]
    .filter((root) => root !== undefined)
    .map((root) => path.join(root, "resources", ...segments))
    .find((file) => existsSync(file));
}

export const bundledRegistryPath = () => findResource("skills-registry", "registry.json");

function readSettingsEnv(filePath: string): object {
  const read = readJsonFile(filePath);
  const env = read.state === "ok" && isPlainRecord(read.value) ? read.value.env : undefined;
  return fieldsOf(env);
}

/** The user's own engine settings. Read anew on every call, so that an edit counts at once. */
export function loadSettingsEnv(): ProductEnvironment {
  return normalizeToTovixEnv(readSettingsEnv(agentSettingsFile()));
}

/** The settings that ship with the application, as they stand. */
export function readBundledSettingsEnv(): Readonly<Record<string, unknown>> {
  const shipped = findResource("agent-defaults", "settings.json");
  return shipped ? { ...readSettingsEnv(shipped) } : {};
}

/**
 * Looks one setting up through all layers: remote configuration, the user's settings, shipped settings, the
 * application's environment. Every key is tried in a layer before the next layer counts. Empty when nobody
 * has a value.
 */
export function resolveSettingsEnvValue(
  keys: string | readonly string[],
  getRemoteRuntimeEnvSync: () => ProductEnvironment,
): string {
  return settingIn(readSettingsLayers(getRemoteRuntimeEnvSync), typeof keys === "string" ? [keys] : keys);
}

type SettingsLayer = Readonly<Record<string, unknown>>;

/** The strongest first. For settings that belong together, as a key and its address do. */
export function readSettingsLayers(getRemoteRuntimeEnvSync: () => ProductEnvironment): SettingsLayer[] {
  const own = [loadSettingsEnv(), readBundledSettingsEnv(), process.env];
  try {
    return [getRemoteRuntimeEnvSync(), ...own];
  } catch {
    return own;
  }
}

export function settingIn(layers: readonly SettingsLayer[], keys: readonly string[]): string {
  return layers.flatMap((layer) => keys.map((key) => String(layer[key] ?? "").trim())).find(Boolean) ?? "";
}
