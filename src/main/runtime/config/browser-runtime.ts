import { existsSync } from "node:fs";
import path from "node:path";
import type { McpServerEntry } from "./types.ts";

export interface BrowserRuntime {
  readonly command: string;
  readonly cliPath: string;
  readonly browsersPath: string;
  readonly source: "web-automation-pack" | "base-runtime";
}

/** The platform bundle's own Node.js; empty when it brings none. */
export function nodeBinaryPath(bundleRuntimeDir: string): string {
  const name = process.platform === "win32" ? "node.exe" : "node";
  const candidates = [
    path.join(bundleRuntimeDir, "node", "bin", name),
    path.join(bundleRuntimeDir, "node", name),
  ];
  return candidates.find((candidate) => existsSync(candidate)) ?? "";
}

export const bundledNodeModulesDir = (bundleRuntimeDir: string) =>
  path.join(bundleRuntimeDir, "web", "node_modules");

export const bundledBrowsersDir = (bundleRuntimeDir: string) =>
  path.join(bundleRuntimeDir, "web", "browsers");

/** The entry script of the browser-automation server among installed packages; empty when it isn't there. */
export function playwrightMcpEntry(nodeModulesDir: string): string {
  const entry = path.join(nodeModulesDir, "@playwright", "mcp", "cli.js");
  return existsSync(entry) ? entry : "";
}

/** An installed runtime pack wins over what the platform bundle brings. */
export function resolvePlaywrightRuntime(
  bundleRuntimeDir = "",
  webAutomationPackDir = "",
): BrowserRuntime | null {
  const command = bundleRuntimeDir && nodeBinaryPath(bundleRuntimeDir);
  if (!command) return null;
  const packEntry =
    webAutomationPackDir && playwrightMcpEntry(path.join(webAutomationPackDir, "node_modules"));
  if (packEntry) {
    const browsersPath = path.join(webAutomationPackDir, "browsers");
    return { command, cliPath: packEntry, browsersPath, source: "web-automation-pack" };
  }
  const cliPath = playwrightMcpEntry(bundledNodeModulesDir(bundleRuntimeDir));
  if (!cliPath) return null;
  return { command, cliPath, browsersPath: bundledBrowsersDir(bundleRuntimeDir), source: "base-runtime" };
}

/** Without browsers of its own the server uses the Chrome that the user installed, never the user's profile. */
export function playwrightMcpServer({ command, cliPath, browsersPath }: BrowserRuntime): McpServerEntry {
  const hasBrowsers = existsSync(browsersPath);
  return {
    command,
    args: [cliPath, "--browser", hasBrowsers ? "chromium" : "chrome", "--headless", "--isolated"],
    env: hasBrowsers ? { PLAYWRIGHT_BROWSERS_PATH: browsersPath } : {},
  };
}
