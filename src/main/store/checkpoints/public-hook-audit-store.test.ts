/*
 * Checks the hook audit on a database in memory: events go in through `record` and are read back
 * through `list`, or straight from the table where columns matter that `list` does not return.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { PublicHookAuditStore } from "./index.ts";

let db: Db;
let store: PublicHookAuditStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  store = new PublicHookAuditStore(db);
});
afterEach(() => db.close());

it("keeps one row for an execution: where it began, and how it ended", () => {
  const start = { executionId: "e", hookId: "h", eventType: "tool.before", mode: "security", sessionId: "s" };
  store.record({ ...start, type: "hook.started", ts: 5 });
  // The end names neither hook nor conversation. The row is still found under "s", because the
  // update leaves those columns as the start filled them.
  const end = { executionId: "e", type: "hook.completed", allow: false, ts: 9 };
  store.record(end);
  expect(store.list("s")).toEqual([end]);
  expect(db.all("SELECT * FROM runtime_hook_executions")).toMatchObject([
    { hook_id: "h", mode: "security", status: "completed", started_at: 5, completed_at: 9 },
  ]);
});

it("records an event that says little about itself", () => {
  const before = Date.now();
  // A time of 0 counts as missing, so the clock is used; the conversation and the turn are taken
  // from the payload.
  const id = store.record({ type: "hook.rejected", payload: { sessionId: "s", turnId: "t" }, ts: 0 });
  expect(id).toMatch(/^hook_exec_/);
  const [row] = db.all<{ started_at: number }>("SELECT * FROM runtime_hook_executions");
  expect(row).toMatchObject({ mode: "observe", status: "rejected", session_id: "s", turn_id: "t" });
  expect(row?.started_at).toBeGreaterThanOrEqual(before);
});

it("lists the newest of a conversation, without what is damaged", () => {
  for (let ts = 1; ts <= 120; ts += 1) store.record({ executionId: `e${ts}`, sessionId: "s", ts });
  db.run("UPDATE runtime_hook_executions SET audit_json = '{\"cut' WHERE id = 'e119'");
  expect(store.list("s", 3).map(({ ts }) => ts)).toEqual([120, 118]);
  // The limit counts rows before the damaged one is dropped: 0 means the usual 100 and leaves 99,
  // 10000 still covers all 120 and leaves 119, and -1 is raised to 1.
  expect([0, 10_000, -1].map((limit) => store.list("s", limit).length)).toEqual([99, 119, 1]);
  expect(store.list("other")).toEqual([]);
});
