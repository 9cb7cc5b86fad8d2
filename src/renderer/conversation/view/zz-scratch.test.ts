import { existsSync } from "node:fs";
import { afterAll, beforeAll, test } from "vitest";
import { findBrowser } from "../../../shell/browser/find-browser.ts";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";
let bench: PageBench;
type Entry = typeof import("./testing/entry.ts");
const BODY = `<style>.col{display:flex;flex-direction:column;height:100vh;background:var(--surface)}.messages-container{position:relative;flex:1;min-height:0}</style><div class="col"><div class="messages-container"><div id="sessionMessagesStack" class="session-messages-stack"></div><button id="scrollToBottomBtn" hidden>down</button></div><textarea id="promptInput"></textarea></div>`;
beforeAll(async () => {
  const browser = findBrowser({ platform: process.platform, env: process.env, exists: existsSync });
  bench = await startPageBench({ browser: browser ?? "", entry: "conversation/view/testing/entry.ts", answers: { getLocale: { ok: true, locale: "en" } } });
  bench.page.on("console", (m) => console.log(m.type(), m.text()));
  bench.page.on("pageerror", (m) => console.log("PAGEERROR", m.message));
}, 120_000);
afterAll(() => bench?.stop());
const info = () => bench.page.evaluate(() => { const p = document.querySelector(".session-messages.is-active") as HTMLElement; return { n: p.querySelectorAll("[data-message-key]").length, top: p.scrollTop, h: p.scrollHeight, c: p.clientHeight, det: p.dataset.userScrollDetached }; });

test("perf", async () => {
  await bench.load(BODY);
  const { page } = bench;
  const cdp = await page.context().newCDPSession(page);
  await cdp.send("Profiler.enable"); await cdp.send("Profiler.setSamplingInterval", { interval: 500 });
  const profiled = async (name: string, run: () => Promise<unknown>) => {
    await run(); if (name) return;
    const { profile } = await cdp.send("Profiler.stop");
    const self = new Map<string, number>(); const total = new Map<string, number>();
    const byId = new Map(profile.nodes.map((n) => [n.id, n]));
    const parent = new Map<number, number>(); for (const n of profile.nodes) for (const c of n.children ?? []) parent.set(c, n.id);
    const label = (n: any) => n.callFrame.functionName + ":" + n.callFrame.lineNumber;
    (profile.samples ?? []).forEach((id, i) => {
      const dt = (profile.timeDeltas?.[i] ?? 0) / 1000; let n = byId.get(id); if (!n) return;
      self.set(label(n), (self.get(label(n)) ?? 0) + dt);
      const seen = new Set<string>(); let at: number | undefined = id;
      while (at !== undefined) { const l = label(byId.get(at)); if (!seen.has(l)) { seen.add(l); total.set(l, (total.get(l) ?? 0) + dt); } at = parent.get(at); }
    });
    const top = (m: Map<string, number>, k: number) => [...m].sort((a, b) => b[1] - a[1]).slice(0, k).map(([n, t]) => Math.round(t) + " " + n).join("\n");
    console.log(name, "SELF\n" + top(self, 22) + "\nTOTAL\n" + top(total, 45));
  };
  let out: unknown;
  await profiled("open", async () => { out = await page.evaluate(async () => {
    const e = globalThis.base as unknown as Entry;
    const tasks: string[] = [];
    let phase = "start";
    new PerformanceObserver((l) => { for (const x of l.getEntries()) tasks.push(phase + " " + Math.round(x.duration)); }).observe({ type: "longtask" });
    const wait = (ms: number) => new Promise((r) => setTimeout(r, ms));
    const answer = ["## Result", "The **North** missed its plan by 11.4 %, more than all other regions together. Prices held; three large customers ordered less. ".repeat(3), "| Region | Plan | Actual |", "|---|---|---|", "| North | 4,200 | 3,721 |", "| South | 1 | 2 |", "", "```python", "import pandas as pd\nfor x in range(10):\n    print(x)", "```", "- one", "- two `code`", "- three"].join("\n");
    await e.start();
    const result: unknown[] = [];
    const open = async (name: string, count: number, loaded: number) => {
      phase = name;
      const m = e.turns(count, answer);
      await wait(300);
      e.store.set("activeSessionId", "s");
      e.runtimeStore.syncCommittedMessages("s", structuredClone(m.slice(-loaded)));
      await wait(200);
      const t0 = performance.now();
      e.showSessionMessages("s");
      e.renderConversation("s", { force: true, forceScrollBottom: true });
      const t1 = performance.now();
      await new Promise((r) => requestAnimationFrame(() => requestAnimationFrame(r)));
      const t2 = performance.now();
      result.push([name, "sync", Math.round(t1 - t0), "painted", Math.round(t2 - t0), document.querySelectorAll("[data-message-key]").length]);
      await wait(1500);
      result.push(document.querySelectorAll("[data-message-key]").length);
    };
    await open("first", 10, 20);
    e.removeSessionMessages("s");
    await open("2000 loaded", 1000, 2000);
    e.removeSessionMessages("s");
    await open("2000 again", 1000, 2000);
    phase = "older";
    return { result, tasks };
  }); });
  console.log(JSON.stringify(out));
  await page.screenshot({ path: "/tmp/view/b.png" });
  // scroll up through all
  await bench.load(BODY);
  await profiled("older", () => page.evaluate(async () => {
    const e = globalThis.base as unknown as Entry;
    const tasks: number[] = [];
    (globalThis as any).tasks = tasks;
    const answer = ["## Result", "The **North** missed its plan by 11.4 %, more than all other regions together. ".repeat(5), "| Region | Plan | Actual |", "|---|---|---|", "| North | 4,200 | 3,721 |", "", "```python", "import pandas as pd", "```", "- one", "- two `code`"].join("\n");
    await e.start();
    await e.open(e.turns(1000, answer), 50);
    new PerformanceObserver((l) => { for (const x of l.getEntries()) tasks.push(Math.round(x.duration)); }).observe({ type: "longtask" });
    const p = document.querySelector(".session-messages.is-active") as HTMLElement;
    const t0 = performance.now();
    for (let i = 0; i < 400 && document.querySelectorAll("[data-message-key]").length < 2000; i += 1) {
      p.dispatchEvent(new WheelEvent("wheel", { deltaY: -100 }));
      p.scrollTop = 40 + (i % 2);
      await new Promise((r) => setTimeout(r, 50));
    }
    console.log("loaded all", Math.round(performance.now() - t0), document.querySelectorAll("[data-message-key]").length, "top", p.scrollTop, JSON.stringify(tasks));
  }));
}, 100_000);
