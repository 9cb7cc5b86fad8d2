import { existsSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { bundledNodeModulesDir, nodeBinaryPath, userDataPath } from "../../config/index.ts";
import { findWindowBrowser } from "../../runtime-packs/index.ts";
import type { McpServerEntry } from "./types.ts";

export interface BrowserRuntime {
  readonly command: string;
  readonly cliPath: string;
  readonly browsersPath: string;
  readonly source: "web-automation-pack" | "base-runtime";
}

export const bundledBrowsersDir = (bundleRuntimeDir: string) =>
  path.join(bundleRuntimeDir, "web", "browsers");

/** Where the browser server puts its snapshots and logs, which would else pile up in the workspace. */
export const browserOutputDir = () => userDataPath(OPEN_DATA.browserOutput);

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

/** Without browsers of its own the server uses the one that shows the window, never with the user's profile. */
export function playwrightMcpServer({ command, cliPath, browsersPath }: BrowserRuntime): McpServerEntry {
  const hasBrowsers = existsSync(browsersPath);
  const windowBrowser = hasBrowsers ? null : findWindowBrowser();
  return {
    command,
    args: [
      cliPath,
      ...(windowBrowser ? ["--executable-path", windowBrowser] : ["--browser", "chromium"]),
      ...["--headless", "--isolated"],
      ...["--output-dir", browserOutputDir()],
      // The sandbox refuses to start for root.
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ],
    env: hasBrowsers ? { PLAYWRIGHT_BROWSERS_PATH: browsersPath } : {},
  };
}
