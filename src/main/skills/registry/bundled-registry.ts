import { getLogger, readJsonFile } from "../../base/index.ts";
import { bundledRegistryPath } from "../../config/index.ts";
import { parseRegistryJson, type SkillRegistry } from "./registry.ts";

export const BUNDLED_REGISTRY_SOURCE = "bundled://local";

/** The registry that ships. Reads and checks the whole file: keep the answer, it changes only with the application. */
export function loadBundledRegistry(): SkillRegistry | null {
  const file = bundledRegistryPath();
  if (!file) return null;
  const read = readJsonFile(file);
  const origin = { sourceUrl: BUNDLED_REGISTRY_SOURCE, fetchedAt: null };
  const registry = read.state === "ok" ? parseRegistryJson(read.value, origin) : null;
  if (!registry) getLogger("skills").warn("%s holds no skill registry", file);
  return registry;
}
