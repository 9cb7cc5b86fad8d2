/*
 * Checks three independent helpers on plain values: which engine notices reach the panel, how long
 * tool output is cut for display, and how tool inputs are read under their different spellings.
 */
import { describe, expect, it } from "vitest";
import type { EngineNotice } from "../records/index.ts";
import {
  noticeVisibleInPanel,
  readToolEdits,
  readToolInput,
  sanitizeNoticeForIngest,
  truncateToolResultForUi,
} from "./index.ts";

describe("the notice policy", () => {
  it.each<[EngineNotice, boolean]>([
    [{ code: "workProgress", level: "progress", panel: true }, true],
    [{ code: "thinkingProgress", level: "progress", panel: true }, false],
    [{ code: "anything", level: "progress", panel: true }, false],
    [{ code: "apiRetry", level: "warning" }, false],
    [{ code: "anything", level: "warning" }, true],
    [{ code: "anything", level: "warning", panel: false }, false],
    [{ code: "anything", level: "info" }, false],
    [{ code: "anything", level: "info", panel: true }, true],
  ])("%o is shown: %s", (notice, visible) => {
    expect(noticeVisibleInPanel(notice)).toBe(visible);
    const cleaned = sanitizeNoticeForIngest(notice);
    // A visible notice comes back as the same object. A hidden one gets `panel: false`, the mark
    // on which `appendTimelineNotice` drops it.
    if (visible) expect(cleaned).toBe(notice);
    else expect(cleaned).toEqual({ ...notice, panel: false });
  });
});

it("shortens a tool's output for display once it is longer than 12,000 characters", () => {
  // Exactly 12,000 characters, the longest output that stays whole.
  const output = `${"a".repeat(6000)}${"b".repeat(2000)}${"c".repeat(4000)}`;
  expect(truncateToolResultForUi(output)).toEqual({ content: output, truncated: false });
  expect(truncateToolResultForUi(undefined)).toEqual({ content: "", truncated: false });

  // Only the first "b" is doubled, giving 12,001 characters. Less 6,000 at the head and 4,000 at
  // the tail, 2,001 are hidden.
  const longer = output.replace("b", "bb");
  expect(truncateToolResultForUi(longer)).toEqual({
    content: `${"a".repeat(6000)}\n\n[...output truncated for display: 2001 characters hidden...]\n\n${"c".repeat(4000)}`,
    truncated: true,
    fullText: longer,
  });
});

it("reads tool inputs in every spelling", () => {
  expect(readToolInput({ filePath: "/a", path: "/b" }, "filePath")).toBe("/a");
  // An empty string counts as not given, so the search goes on to the next spelling.
  expect(readToolInput({ filePath: "", target_file: "/c" }, "filePath")).toBe("/c");
  expect(readToolInput({ path: 7 }, "filePath")).toBe("");
  expect(readToolInput(null, "command")).toBe("");
  expect(readToolEdits({ filePath: "/a", oldString: "x", newString: "" })).toEqual([
    { oldText: "x", newText: "" },
  ]);
  // An edit with neither text is dropped, but one with only an old text, as above, stays: it
  // deletes.
  expect(readToolEdits({ edits: [{ old_string: "x", new_string: "y" }, null, {}] })).toEqual([
    { oldText: "x", newText: "y" },
  ]);
});
