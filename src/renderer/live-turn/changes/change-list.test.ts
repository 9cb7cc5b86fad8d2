/*
 * Checks the change list on its own, without a page. Each test builds a fresh list, fills it from
 * one factory and reads it back: the first follows which changes still wait for the person, the
 * second which diff lines a tool call keeps. The steps of the first test build on one another, so
 * their order matters.
 */
import { expect, test } from "vitest";
import type { FileDiff } from "../../../shared/channels/index.ts";
import { createChangeList, INLINE_DIFF_LINES } from "./change-list.ts";

/**
 * The tool id comes from turn and path, so two changes of one file in one turn need their own
 * `toolId` to count as two calls.
 */
const change = (turnId: string, filePath: string, more: Partial<FileDiff> = {}): FileDiff => ({
  sessionId: "s",
  turnId,
  toolId: `${turnId}-${filePath}`,
  filePath,
  fileName: filePath,
  status: "modified",
  diff: [],
  originalContent: "",
  stats: { adds: 0, dels: 0 },
  ...more,
});
const names = (entries: FileDiff[]) => entries.map(({ turnId, filePath }) => `${turnId}:${filePath}`);

test("a file is judged by its latest change, and stays with every turn that changed it", () => {
  const list = createChangeList();
  const latest = change("t2", "a");
  for (const entry of [change("t1", "a"), change("t1", "b"), latest, change("t2", "c")]) list.add(entry);
  expect(names(list.open("s"))).toEqual(["t1:a", "t1:b", "t2:a", "t2:c"]);
  expect(names(list.open("s", "t2"))).toEqual(["t2:a", "t2:c"]);

  // Taken back, the file is what the earlier turn had made of it.
  list.remove(latest);
  expect(names(list.open("s"))).toEqual(["t1:a", "t1:b", "t2:c"]);
  list.add(latest);
  expect(list.accept("s", "a")).toBe(true);
  expect(list.accept("s", "a")).toBe(false);
  expect(names(list.open("s"))).toEqual(["t1:b", "t2:c"]);
  expect(names(list.ofTurn("s", "t1"))).toEqual(["t1:a", "t1:b"]);

  list.add(change("t2", "a", { toolId: "again" }));
  // Being removed and added again put t2:a behind t2:c. Replacing it keeps that place and opens it
  // anew, while the accepted t1:a stays closed.
  expect(names(list.open("s", "t2"))).toEqual(["t2:c", "t2:a"]);
  list.endReview("s", "t2", ["a"]);
  expect(names(list.open("s"))).toEqual(["t1:b", "t2:c"]);
  list.clear("s");
  expect(list.ofTurn("s")).toEqual([]);
});

test("every call keeps what it did, though a later one changed the same file", () => {
  const list = createChangeList();
  const lines = (count: number) =>
    Array.from({ length: count }, () => ({ type: "add" as const, content: "x" }));
  // 41 lines: 40 are kept and 1 is counted as left out.
  list.add(change("t1", "a", { toolId: "first", diff: lines(INLINE_DIFF_LINES + 1) }));
  list.add(change("t1", "a", { toolId: "second", diff: lines(2) }));
  const shown = list.inlineDiffs("s", "t1").map((diff) => [diff.toolId, diff.lines.length, diff.moreLines]);
  expect(shown).toEqual([
    ["first", INLINE_DIFF_LINES, 1],
    ["second", 2, 0],
  ]);
  expect(list.ofTurn("s")).toHaveLength(1);
});
