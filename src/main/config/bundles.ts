import { existsSync } from "node:fs";
import path from "node:path";
import { hostFacts } from "./host.ts";
import { PROJECT_ROOT } from "./project-root.ts";

/** The installed engine copy carries the product's name, so that the system's process list shows it. */
export const INSTALLED_CLI_STEM = "tovix-workbench";

export function installedCliBasename(): string {
  return process.platform === "win32" ? `${INSTALLED_CLI_STEM}.exe` : INSTALLED_CLI_STEM;
}

/** Names that earlier installations gave to their engine copies. */
export function legacyInstalledCliBasenames(): string[] {
  return process.platform === "win32"
    ? ["青岚.exe", "workbench-agent.exe", "claude.exe"]
    : ["workbench-agent", "claude"];
}

export function platformBundleKeys(): string[] {
  if (process.platform === "darwin") {
    return process.arch === "arm64" ? ["darwin-arm64", "darwin-x64"] : ["darwin-x64", "darwin-arm64"];
  }
  return process.platform === "win32" ? ["win32-x64"] : ["linux-x64"];
}

export function platformBundleKey(): string {
  return platformBundleKeys()[0] ?? "linux-x64";
}

function bundleRoots(): string[] {
  const resourcesDir = hostFacts()?.resourcesDir;
  return resourcesDir ? [resourcesDir, PROJECT_ROOT] : [PROJECT_ROOT];
}

export function findBundledOpencodeBinary(): string | null {
  const name = process.platform === "win32" ? "opencode.exe" : "opencode";
  for (const key of platformBundleKeys()) {
    for (const layout of [["bin", name], [name]]) {
      for (const root of bundleRoots()) {
        const candidate = path.join(root, "bundles", key, "opencode", ...layout);
        if (existsSync(candidate)) return candidate;
      }
    }
  }
  return null;
}

/** The engine executable, or null. Looks anew each time, since it may be installed while we run. */
export function resolveOpencodeCommand(): string | null {
  const override = process.env.OPENCODE_BIN;
  return override && existsSync(override) ? override : findBundledOpencodeBinary();
}

/** Where a folder of the platform bundle may lie, the best place first. */
export function bundleFolderCandidates(name: "runtime" | "runtime-packs"): string[] {
  return platformBundleKeys().flatMap((key) =>
    bundleRoots().map((root) => path.join(root, "bundles", key, name)),
  );
}

/** The shipped folder with Node.js and the libraries for the agent's scripts, or the empty text. */
export function bundleRuntimeDir(): string {
  return bundleFolderCandidates("runtime").find((candidate) => existsSync(candidate)) ?? "";
}

/** Where the programs of `src/skill-scripts/` are built to, each as `<name>.cjs`. */
export const builtScriptsDir = () => path.join(PROJECT_ROOT, "dist", "skill-scripts");

/** The platform bundle's own Node.js; empty when it brings none. */
export function nodeBinaryPath(runtimeDir: string): string {
  const name = process.platform === "win32" ? "node.exe" : "node";
  const candidates = [path.join(runtimeDir, "node", "bin", name), path.join(runtimeDir, "node", name)];
  return candidates.find((candidate) => existsSync(candidate)) ?? "";
}

export const bundledNodeModulesDir = (runtimeDir: string) => path.join(runtimeDir, "web", "node_modules");

/** What scripts find under a library's name before the library itself. */
export const ownLibrariesDir = () => path.join(PROJECT_ROOT, "resources", "script-libraries");

/** The built script that reads the text of a document. */
export const extractorScriptPath = () => path.join(PROJECT_ROOT, "dist", "main", "extract-document.js");
