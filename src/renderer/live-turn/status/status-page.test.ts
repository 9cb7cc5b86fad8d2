/*
 * Checks in a real page what the status helpers do to the DOM, which the plain text tests cannot
 * see. One bench is started and loaded for all tests, and each test body receives the entry
 * module's exports as its argument. Results come back as plain arrays, so the expectations run
 * outside the page.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "live-turn/status/testing/entry.ts" });
  await bench.load();
}, 60_000);
// The bench is still unset if starting it failed, hence the optional call.
afterAll(() => bench?.stop());

/**
 * The bench is handed over as a function because it is assigned only later, in beforeAll.
 */
const inPage = pageRunner<Entry>(() => bench);

test("memories and task outcome show once a turn is over, in the language of the page", async () => {
  const shown = await inPage(async (base) => {
    const header = document.createElement("header");
    const host = document.createElement("div");
    const turn = base.newLiveTurn("t1", 0);
    const usage = (...kinds: string[]) => ({ used: true, count: 1, items: kinds.map((kind) => ({ kind })) });
    // Only the second kind counts as remembered, so the chip's title has one line.
    turn.memoryUsage = usage("workspace_digest", "learned_conventions");
    turn.taskRun = null;
    const draw = (sealed: boolean) => {
      const chip = base.renderTurnMemoryChip(header, turn);
      base.renderTaskRunSummary(host, turn, sealed);
      return [chip?.title ?? null, header.childElementCount, host.hidden ? "" : host.textContent.trim()];
    };
    const live = draw(false);
    const meta = { taskRun: { verification: { reason: "missing_test_or_build_evidence" } } };
    turn.final = { type: "turn.completed", payload: { record: { meta } }, ts: 1 };
    const over = draw(true);
    await base.setLocale("zh-CN", { persist: false });
    // The header still holds one child: the chip is reused, and its text is renewed because the
    // locale is part of its signature.
    const translated = draw(true);
    // With no remembered kind left, the chip must go although the turn is still final.
    turn.memoryUsage = usage("workspace_digest");
    return [live, over, translated, draw(false)];
  });
  const untested = expect.stringMatching(/^Not tested since the last change/);
  expect(shown).toEqual([
    [null, 0, ""],
    ["What you asked to remember", 1, untested],
    ["你要求记住的内容", 1, expect.stringMatching(/^上次修改后还没有测试/)],
    [null, 0, ""],
  ]);
});

test("the status line is written only when it changes", async () => {
  const writes = await inPage(async (base) => {
    const line = document.createElement("span");
    let count = 0;
    new MutationObserver((records) => {
      count += records.length;
    }).observe(line, { childList: true });
    for (const text of ["Working", "Working", "", "Working", "Done in 3 s"])
      base.applyStatusDisplay(line, text);
    // Mutation records are delivered in a microtask, so the count is complete only after this
    // wait.
    await Promise.resolve();
    return [count, line.textContent, line.hidden];
  });
  // Five calls make two writes. The empty text only hides the line and keeps the last text, so the
  // "Working" after it just shows the line again.
  expect(writes).toEqual([2, "Done in 3 s", false]);
});
