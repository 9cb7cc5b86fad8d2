import { getRuntimeEnvExtras, getRuntimePathEntries, getRuntimePythonPaths } from "./child-env.ts";
import { ensureGitLauncher } from "./git-launcher.ts";
import { bundledPacksRootCandidates, getEffectiveRuntimePackDir } from "./installed-packs.ts";
import { ensureRuntimeNodeShim, runtimeBinDir } from "./node-shim.ts";
import { ensureZipLauncher } from "./zip-launcher.ts";

/** What the engine's environment and its tool servers are built from. */
export const runtimeLocations = {
  ensureRuntimeNodeShim,
  runtimeBinDir,
  ensureGitLauncher,
  ensureZipLauncher,
  getRuntimePathEntries,
  getRuntimePythonPaths,
  getRuntimeEnvExtras,
  bundledPacksRootCandidates,
  getEffectiveRuntimePackDir,
};
