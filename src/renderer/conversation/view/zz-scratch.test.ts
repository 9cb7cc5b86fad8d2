/*
 * Measures in a browser page how long a long conversation takes to appear, and prints the figures
 * instead of asserting on them. One bench is started before the test and shared through `bench`.
 * The test fills the page's runtime store while the conversation's pane is removed, then shows and
 * renders it under the CPU profiler of a devtools session. Timings taken inside the page come back
 * through its console, the profile through the devtools session.
 */
import { existsSync } from "node:fs";
import { afterAll, beforeAll, test } from "vitest";
import { findBrowser } from "../../../shell/browser/find-browser.ts";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";
let bench: PageBench;
type Entry = typeof import("./testing/entry.ts");
/**
 * The column is as high as the window, and min-height 0 lets the container shrink below its
 * content. Without that a long conversation could stretch the container instead of scrolling
 * inside it.
 */
const BODY = `<style>.col{display:flex;flex-direction:column;height:100vh;background:var(--surface)}.messages-container{position:relative;flex:1;min-height:0}</style><div class="col"><div class="messages-container"><div id="sessionMessagesStack" class="session-messages-stack"></div><button id="scrollToBottomBtn" hidden>down</button></div><textarea id="promptInput"></textarea></div>`;
beforeAll(async () => {
  const browser = findBrowser({ platform: process.platform, env: process.env, exists: existsSync });
  bench = await startPageBench({ browser: browser ?? "", entry: "conversation/view/testing/entry.ts", answers: { getLocale: { ok: true, locale: "en" } } });
  // The page logs its own timings, which would not reach the terminal without this forwarding.
  bench.page.on("console", (m) => console.log(m.type(), m.text()));
  bench.page.on("pageerror", (m) => console.log("PAGEERROR", m.message));
}, 120_000);
// `bench` is still undefined when the start has thrown, hence the optional call.
afterAll(() => bench?.stop());
const info = () => bench.page.evaluate(() => { const p = document.querySelector(".session-messages.is-active") as HTMLElement; return { n: p.querySelectorAll("[data-message-key]").length, top: p.scrollTop, h: p.scrollHeight, c: p.clientHeight, det: p.dataset.userScrollDetached }; });

test("perf", async () => {
  await bench.load(BODY);
  const { page } = bench;
  const cdp = await page.context().newCDPSession(page);
  // The interval is in microseconds, so a sample falls about every half millisecond. It has to be
  // set before the profiler starts.
  await cdp.send("Profiler.enable"); await cdp.send("Profiler.setSamplingInterval", { interval: 500 });
  const profiled = async (name: string, run: () => Promise<unknown>) => {
    await cdp.send("Profiler.start"); await run();
    const { profile } = await cdp.send("Profiler.stop");
    const self = new Map<string, number>(); const total = new Map<string, number>();
    const byId = new Map(profile.nodes.map((n) => [n.id, n]));
    // The profile's nodes name their children. The walk from a sample up to the root needs the
    // opposite direction.
    const parent = new Map<number, number>(); for (const n of profile.nodes) for (const c of n.children ?? []) parent.set(c, n.id);
    const label = (n: any) => n.callFrame.functionName + ":" + n.callFrame.lineNumber;
    (profile.samples ?? []).forEach((id, i) => {
      // Deltas come in microseconds: 500 adds 0.5 ms to the function the sample fell in.
      const dt = (profile.timeDeltas?.[i] ?? 0) / 1000; let n = byId.get(id); if (!n) return;
      self.set(label(n), (self.get(label(n)) ?? 0) + dt);
      // A function counts once per sample, however often it is on the stack. With a calling b
      // calling a, the sample's time goes to a once, so recursion can't push a total above the
      // time measured.
      const seen = new Set<string>(); let at: number | undefined = id;
      while (at !== undefined) { const l = label(byId.get(at)); if (!seen.has(l)) { seen.add(l); total.set(l, (total.get(l) ?? 0) + dt); } at = parent.get(at); }
    });
    const top = (m: Map<string, number>, k: number) => [...m].sort((a, b) => b[1] - a[1]).slice(0, k).map(([n, t]) => Math.round(t) + " " + n).join("\n");
    console.log(name, "SELF\n" + top(self, 22) + "\nTOTAL\n" + top(total, 45));
  };

  await page.evaluate(async () => {
    const e = globalThis.base as unknown as Entry;
    const wait = (ms: number) => new Promise((r) => setTimeout(r, ms));
    const answer = ["## Result", "The **North** missed its plan by 11.4 %, more than all other regions together. Prices held; three large customers ordered less. ".repeat(3), "| Region | Plan | Actual |", "|---|---|---|", "| North | 4,200 | 3,721 |", "| South | 1 | 2 |", "", "```python", "import pandas as pd\nfor x in range(10):\n    print(x)", "```", "- one", "- two `code`", "- three"].join("\n");
    await e.start();
    // A short conversation is drawn and removed first, so that work done once per page mostly
    // falls outside the profile.
    await e.open(e.turns(20, answer));
    await wait(500);
    e.removeSessionMessages("s");
    const m = e.turns(1000, answer);
    e.runtimeStore.syncCommittedMessages("s", structuredClone(m));
    // Leaves what the new messages set off some time to finish before profiling starts.
    await wait(800);
  });
  await profiled("reveal", () => page.evaluate(async () => {
    const e = globalThis.base as unknown as Entry;
      const t0 = performance.now();
      e.showSessionMessages("s");
      const t1 = performance.now();
      e.renderConversation("s", { force: true, forceScrollBottom: true });
      const t2 = performance.now();
      // A frame callback runs before its frame is painted, and the timeout set in it runs
      // afterwards. The last span therefore takes in layout and paint, not just script.
      await new Promise((r) => requestAnimationFrame(() => setTimeout(r)));
      const t3 = performance.now();
      console.log("show", Math.round(t1 - t0), "render", Math.round(t2 - t1), "paint", Math.round(t3 - t2), document.querySelectorAll("[data-message-key]").length);
  }));
}, 100_000);
