import { afterAll, beforeAll, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "live-turn/status/testing/entry.ts" });
  await bench.load();
}, 60_000);
afterAll(() => bench?.stop());

const inPage = pageRunner<Entry>(() => bench);

test("memories and task outcome show once a turn is over, in the language of the page", async () => {
  const shown = await inPage(async (base) => {
    const header = document.createElement("header");
    const host = document.createElement("div");
    const turn = base.newLiveTurn("t1", 0);
    const items = [{ label: "偏好", labelEn: "Taste", scope: "session", source: "chat" }];
    turn.memoryUsage = { used: true, count: 1, mode: "semantic", items, truncated: true };
    turn.taskRun = null;
    const draw = (sealed: boolean) => {
      const chip = base.renderTurnMemoryChip(header, turn);
      base.renderTaskRunSummary(host, turn, sealed);
      return [chip?.title ?? null, header.childElementCount, host.hidden ? "" : host.textContent.trim()];
    };
    const live = draw(false);
    const meta = { taskRun: { status: "failed", risks: [{}] } };
    turn.final = { type: "turn.failed", payload: { record: { meta } }, ts: 1 };
    const over = draw(true);
    await base.setLocale("zh-CN", { persist: false });
    const translated = draw(true);
    turn.memoryUsage = null;
    return [live, over, translated, draw(false)];
  });
  const failed = "What came of itFailed · Open risks: 1";
  expect(shown).toEqual([
    [null, 0, ""],
    ["Memories used: 1 (found by meaning)\n• Taste (this conversation) · chat\n…", 1, failed],
    ["使用了 1 条记忆（按含义查找）\n• 偏好 (本对话) · chat\n…", 1, "任务结果失败 · 未解决的风险：1"],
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
    await Promise.resolve();
    return [count, line.textContent, line.hidden];
  });
  expect(writes).toEqual([2, "Done in 3 s", false]);
});
