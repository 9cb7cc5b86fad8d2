/*
 * Times one long Markdown render in a browser page and logs where the time went, first for the
 * full text and then for a version without formulas and diagrams. Each round renders into one
 * element as a warm-up and leaves a long text on the page's global object. A second call into the
 * page renders that text into another element while the profiler runs.
 */
import { existsSync, readFileSync } from "node:fs";
import { test } from "vitest";
import { findBrowser } from "../../shell/browser/find-browser.ts";
import { startPageBench } from "../base/testing/bench.ts";
test("perf", async () => {
  const bench = await startPageBench({ browser: findBrowser({ platform: process.platform, env: process.env, exists: existsSync }) ?? "", entry: "content/index.ts", answers: { localMediaStatus: { ok: false, error: "NOT_AUTHORIZED" } } });
  bench.page.on("pageerror", (m) => console.log("PAGEERROR", m));
  await bench.load('<div id="host"></div><div id="two"></div>');
  const text = readFileSync("/tmp/mt/answer.md", "utf8");
  const cdp = await bench.page.context().newCDPSession(bench.page);
  for (const kind of ["all", "prose"]) {
  // Whole `$$` blocks go before the single dollar signs, which would otherwise take away the marks
  // that the first pattern needs.
  const t = kind === "all" ? text : text.replace(/\$\$[^]*?\$\$/g, "x").replace(/```mermaid[^]*?```/g, "").replace(/\$/g, "");
  await cdp.send("Profiler.enable"); 
  // The copies reach at least 200000 characters: a text of 30000 is repeated 7 times.
  const warm = await bench.page.evaluate(async (t) => { const c = globalThis.base as any; const h = document.querySelector("#two"); await c.renderMarkdownFinal(h, t); for (let i = 0; i < 5; i++) c.renderMarkdownFinal(h, t + i); (globalThis as any).whole = Array.from({ length: Math.ceil(200000 / t.length) }, (_, n) => t.replace("# Rev", `# ${n} Rev`)).join("\n\n"); }, t);
  await cdp.send("Profiler.start");
  const ms = await bench.page.evaluate(async () => { const c = globalThis.base as any; const h = document.querySelector("#host") as HTMLElement; h.replaceChildren(); const s = performance.now(); c.renderMarkdownFinal(h, (globalThis as any).whole); return performance.now() - s; });
  const { profile } = await cdp.send("Profiler.stop");
  const self = new Map<string, number>(); const dt = profile.timeDeltas ?? []; const byId = new Map(profile.nodes.map((n) => [n.id, n]));
  // Time deltas come in microseconds, so 2500 adds 2.5 ms to the function on top of the stack.
  (profile.samples ?? []).forEach((id, i) => { const n = byId.get(id); const k = `${n?.callFrame.functionName}:${n?.callFrame.lineNumber}:${n?.callFrame.url.split("/").pop()}`; self.set(k, (self.get(k) ?? 0) + (dt[i] ?? 0) / 1000); });
  console.log(kind, ms, [...self].sort((a, b) => b[1] - a[1]).slice(0, 16).map(([k, v]) => `${v.toFixed(0)} ${k}`).join("\n"));
  }
  await bench.stop();
}, 120000);
