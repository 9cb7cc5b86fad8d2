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

/** The shipped folder with Python and office tools, or the empty text. */
export function bundleRuntimeDir(): string {
  for (const key of platformBundleKeys()) {
    for (const root of bundleRoots()) {
      const candidate = path.join(root, "bundles", key, "runtime");
      if (existsSync(candidate)) return candidate;
    }
  }
  return "";
}
