/*
 * Runs the real shell in the test's own process with a headless browser, then connects Playwright
 * to that browser, so that one object lets a test drive the page and watch the shell. The page is
 * built first, and its debugging port is read only after the page has reported ready. Foreign
 * links and errors land in two arrays that the shell's callbacks go on filling while the test
 * runs.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { type DesktopShell, type ShellWindow, startShell } from "../index.ts";
import type { ShellPage } from "../page/index.ts";
import { buildPage } from "./build.ts";

declare global {
  /** The page half, laid out by the test page. */
  var shell: ShellPage;
}

export interface ShellBench {
  shell: DesktopShell;
  window: ShellWindow;
  page: Page;
  folder: string;
  foreignLinks: string[];
  faults: string[];
  stop(): Promise<void>;
}

/** The shell with a headless window in this process, and a second hand on its page. */
export async function startShellBench(
  folder = mkdtempSync(path.join(tmpdir(), "shell-test-")),
): Promise<ShellBench> {
  const pageDir = await buildPage(folder);
  // Set before the shell starts, because the browser's arguments are made from this environment.
  Object.assign(process.env, { TOVIX_SHELL_HEADLESS: "1", TOVIX_SHELL_DEBUG_PORT: "0" });
  const foreignLinks: string[] = [];
  const faults: string[] = [];
  const appearance = { title: "Shell test", width: 800, height: 600, backgroundColor: "#123456" };
  const shell = await startShell({
    appName: "Shell test",
    userDataDir: folder,
    pageDir,
    window: appearance,
    onError: (what) => faults.push(what),
  });
  const window = await shell.createWindow({
    ...appearance,
    minWidth: 400,
    minHeight: 300,
    onForeignLink: (url) => foreignLinks.push(url),
  });
  await new Promise<void>((resolve) => window.onPageReady(resolve));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${await debugPort(folder)}`);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error("The shell's window has no page.");
  return {
    shell,
    window,
    page,
    folder,
    foreignLinks,
    faults,
    // The browser ends first, since its profile lies in the folder that is then deleted. A folder
    // passed in by the caller goes too.
    async stop() {
      await shell.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** With port 0 the browser picks one and writes it into its profile. */
async function debugPort(userDataDir: string): Promise<string> {
  const file = path.join(userDataDir, "browser-profile", "DevToolsActivePort");
  // Looks every 20 ms and sets no limit of its own.
  while (!existsSync(file)) await pause(20);
  // The port stands alone on the first line, and what follows it is not needed.
  return readFileSync(file, "utf8").split("\n")[0] ?? "";
}
