/*
 * Draws one Markdown answer in a real browser page and saves two pictures of it, one before and
 * one after the theme is set to dark. It asserts nothing: it fails when a step throws or the 120
 * seconds run out. The drawing time goes to the console.
 */
import { existsSync, readFileSync } from "node:fs";
import { test } from "vitest";
import { findBrowser } from "../../shell/browser/find-browser.ts";
import { startPageBench } from "../base/testing/bench.ts";

test("look", async () => {
  const bench = await startPageBench({
    browser: findBrowser({ platform: process.platform, env: process.env, exists: existsSync }) ?? "",
    entry: "content/index.ts",
    answers: { localMediaStatus: { ok: false, error: "NOT_AUTHORIZED" } },
  });
  bench.page.on("console", (m) => console.log(m.text()));
  bench.page.on("pageerror", (m) => console.log("PAGEERROR", m));
  await bench.load(
    '<div id="host" style="margin:24px auto"></div><style>body{background:var(--surface)!important;overflow:auto!important}</style>',
  );
  // The answer has to lie at this path beforehand, or the read throws.
  const text = readFileSync("/tmp/mt/answer.md", "utf8");
  await bench.page.setViewportSize({ width: 900, height: 2300 });
  // The clock runs inside the page, so the trip between test and browser is not counted.
  const ms = await bench.page.evaluate(async (t) => {
    const s = performance.now();
    await (globalThis.base as any).renderMarkdownFinal(document.querySelector("#host"), t);
    return performance.now() - s;
  }, text);
  console.log("ms", ms);
  await bench.page.waitForTimeout(300);
  await bench.page.screenshot({ path: "/tmp/mt/light.png" });
  await bench.page.evaluate(() => {
    document.documentElement.dataset.theme = "dark";
  });
  await bench.page.screenshot({ path: "/tmp/mt/dark.png" });
  await bench.stop();
}, 120000);
