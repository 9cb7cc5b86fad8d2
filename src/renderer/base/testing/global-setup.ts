import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { chromium } from "playwright-core";
import { build } from "vite";
import type { TestProject } from "vitest/node";
import { findBrowser } from "../../../shell/browser/find-browser.ts";
import { BROWSER_ARGUMENTS } from "../../../skill-scripts/web/browser/launch.ts";
import { BENCH_HOST, findPageTests, RENDERER } from "./page-tests.ts";

declare module "vitest" {
  interface ProvidedContext {
    pageBench: { buildFolder: string; browserEndpoint: string };
  }
}

/** One build and one browser for all page tests. Vitest calls this only for a run that has such a test. */
export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const executablePath = findBrowser({ platform: process.platform, env: process.env, exists: existsSync });
  if (!executablePath) throw new Error("The page tests need a Chromium-family browser on the search path.");
  const buildFolder = mkdtempSync(path.join(tmpdir(), "page-bench-"));
  await buildEntries(buildFolder);
  project.onTestsRerun(() => buildEntries(buildFolder));
  const args = [
    ...BROWSER_ARGUMENTS,
    `--host-resolver-rules=MAP ${BENCH_HOST} 127.0.0.1`,
    "--no-proxy-server",
  ];
  const browser = await chromium.launchServer({ executablePath, args, host: "127.0.0.1" });
  project.provide("pageBench", { buildFolder, browserEndpoint: browser.wsEndpoint() });
  return async () => {
    await browser.close();
    rmSync(buildFolder, { recursive: true, force: true });
  };
}

async function buildEntries(outDir: string): Promise<void> {
  await build({
    configFile: false,
    logLevel: "error",
    root: RENDERER,
    publicDir: false,
    // Tests run with a NODE_ENV of their own, from which packages would choose their development builds.
    resolve: { conditions: ["production", "module", "browser"] },
    define: { "process.env.NODE_ENV": '"production"' },
    build: {
      outDir,
      emptyOutDir: true,
      manifest: "manifest.json",
      minify: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: findPageTests().entries.map((entry) => path.join(RENDERER, entry)),
        preserveEntrySignatures: "strict",
        // An entry may set the page up before it imports what it shares with the other entries.
        output: { strictExecutionOrder: true },
      },
    },
  });
}
