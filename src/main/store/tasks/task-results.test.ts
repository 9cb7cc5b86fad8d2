/*
 * Runs the result store against the schema in an in-memory database and checks the answers of its
 * methods as well as what stays stored. The tests reuse the same turn keys, so each one gets a new
 * database and closes it afterwards.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { TaskResultStore } from "./index.ts";

let db: Db;
let store: TaskResultStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  store = new TaskResultStore(db);
});
afterEach(() => db.close());

const turn = { sessionId: "s", ownerScope: "me", turnId: "turn" };
const result = {
  ...turn,
  taskId: "task",
  terminalType: "turn.completed",
  verification: { status: "verified" },
};

it("keeps the first result of a turn and the facts of its first delivery", () => {
  const first = store.persistTaskResult({ ...result, attemptId: "first" });
  expect(first).toMatchObject({ ok: true, idempotent: false, result: { deliveryStatus: "pending" } });
  // The attempt is not part of the comparison, so this counts as a repeat and the answer still
  // holds "first".
  expect(store.persistTaskResult({ ...result, attemptId: "second" })).toEqual({ ...first, idempotent: true });
  expect(store.persistTaskResult({ ...result, terminalType: "turn.failed" })).toEqual({
    ok: false,
    idempotent: false,
    reason: "TASK_RESULT_IMMUTABLE",
    result: first.result,
  });

  const delivered = store.markTaskResultDelivered({ ...turn, delivery: { archived: true } });
  expect(delivered).toMatchObject({ ok: true, idempotent: false, result: { deliveryStatus: "delivered" } });
  expect(store.markTaskResultDelivered({ ...turn, delivery: { archived: false } })).toEqual({
    ...delivered,
    idempotent: true,
  });
  expect(store.getTaskResult("s", "me", "turn")).toEqual(delivered.result);
});

it("shows and changes a result for its owner only", () => {
  const { result: mine } = store.persistTaskResult(result);
  expect(store.getTaskResult("s", "other", "turn")).toBeNull();
  expect(store.markTaskResultDelivered({ ...turn, ownerScope: "other" })).toMatchObject({
    ok: false,
    reason: "NOT_FOUND",
  });
  // The lookup includes the owner and finds nothing, so the insert runs and meets a unique
  // constraint. That error is thrown, not returned as a refusal.
  expect(() => store.persistTaskResult({ ...result, ownerScope: "other" })).toThrow(/UNIQUE/);
  expect(store.getTaskResult("s", "me", "turn")).toEqual(mine);
});

it("writes nothing without an identity", () => {
  expect(store.persistTaskResult({ ...result, taskId: "" }).reason).toBe("INVALID_TASK_RESULT");
  expect(store.markTaskResultDelivered({ ...turn, turnId: "" }).reason).toBe("INVALID_DELIVERY");
  expect(db.all("SELECT * FROM task_results")).toEqual([]);
});

it("takes facts that cannot be kept for none, when writing and when reading", () => {
  // Builds facts of an exact size in UTF-8, for an even `bytes`. For 65,536 the JSON frame takes
  // 11 and the "x" 1, which leaves 65,524 for 32,762 two-byte letters. The case 2 bytes larger has
  // only 32,775 characters, so it would pass if the limit counted characters.
  const textOfBytes = (bytes: number) => ({
    text: "é".repeat((bytes - '{"text":""}'.length - 1) / 2).concat("x"),
  });
  const circular: { self?: unknown } = {};
  // A structure that contains itself makes `JSON.stringify` throw.
  circular.self = circular;
  const cases: [given: unknown, kept: unknown][] = [
    [textOfBytes(64 * 1024), textOfBytes(64 * 1024)],
    [textOfBytes(64 * 1024 + 2), {}],
    [
      ["a", "list"],
      ["a", "list"],
    ],
    ["a text", {}],
    [circular, {}],
  ];
  for (const [index, [verification, kept]] of cases.entries()) {
    // A turn of its own gives each case a new row instead of a clash with the previous one.
    const input = { ...result, turnId: `turn ${index}`, verification };
    expect(store.persistTaskResult(input).result?.verification).toEqual(kept);
    // Facts that were dropped are dropped again on the repeat, so it matches the stored row.
    expect(store.persistTaskResult(input).ok).toBe(true);
  }
  // Cuts the JSON short in every row, to reach the fallback on reading.
  db.run("UPDATE task_results SET verification_json = '{\"cut'");
  expect(store.getTaskResult("s", "me", "turn 0")?.verification).toEqual({});
});
