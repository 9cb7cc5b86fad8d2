import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { userDataPath } from "./paths.ts";

export const runtimePackRootConfigPath = () => userDataPath("runtime-pack-root.json");
/** Where runtime packs lived before a storage folder could be chosen. */
export const legacyRuntimePackBaseDir = () => userDataPath();
export const legacyRuntimePackPacksRoot = () => userDataPath(OPEN_DATA.runtimePacks);
export const legacyRuntimePackStatePath = () => userDataPath("runtime-packs.json");

/** Read anew on every call, so that a new storage folder counts without a restart. */
export function runtimePackRootConfig(): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(readFileSync(runtimePackRootConfigPath(), "utf8"));
    return parsed && typeof parsed === "object" && !Array.isArray(parsed) ? { ...parsed } : {};
  } catch {
    return {};
  }
}

export function runtimePackBaseDir(): string {
  const { root } = runtimePackRootConfig();
  const chosen = typeof root === "string" ? root.trim() : "";
  return path.resolve(process.env.TOVIX_RUNTIME_PACK_ROOT || chosen || userDataPath());
}

export const runtimePackPacksRoot = () => path.join(runtimePackBaseDir(), OPEN_DATA.runtimePacks);
export const runtimePackStatePath = () => path.join(runtimePackBaseDir(), "runtime-packs.json");

/** Earlier storage folders that may still hold installed packs, in the order in which to search them. */
export function runtimePackFallbackBaseDirs(): string[] {
  const { fallbackRoots } = runtimePackRootConfig();
  if (!Array.isArray(fallbackRoots)) return [];
  const folders = fallbackRoots
    .map((entry) => (typeof entry === "string" ? entry.trim() : ""))
    .filter((entry) => entry !== "")
    .map((entry) => path.resolve(entry))
    .filter((entry) => existsSync(entry));
  return [...new Set(folders)];
}
