/*
 * Feeds made-up messages of the engine to the adapters and checks the conversation that comes out.
 * Pages are tested for merging, omissions and paging, single messages for what belongs to the user
 * and for failures. All times derive from one fixed start, so that durations can be compared
 * exactly.
 */
import { describe, expect, it } from "vitest";
import {
  adaptOpencodeMessageItem,
  adaptOpencodeMessagesPage,
  assistantTextFromOpenCodeMessageItem,
} from "./index.ts";

const START = Date.parse("2026-01-01T10:00:00Z");
const says = (text: string) => ({ type: "text", text });
/**
 * `info` is spread last and replaces whole fields: a `time` given there takes the place of both
 * default times.
 */
const message = (id: string, role: string, parts: object[], info: object = {}) => ({
  info: { id, role, sessionID: "ses_1", time: { created: START, completed: START + 500 }, ...info },
  parts,
});

describe("a page of the engine's history", () => {
  it("shows the assistant's messages of one turn as one", () => {
    // Two of the three assistant messages carry this, so the sums are 2 × 10 = 20 for input and 2
    // × (5 + 2) = 14 for output, with reasoning counted as output.
    const usage = { tokens: { input: 10, output: 5, reasoning: 2 } };
    const later = { time: { created: START + 1000, completed: START + 4000 } };
    const page = adaptOpencodeMessagesPage({
      items: [
        message("u1", "user", [says("Count")]),
        message(
          "a1",
          "assistant",
          [
            says("Let me look."),
            {
              type: "tool",
              callID: "c1",
              tool: "ls",
              state: { status: "completed", metadata: { output: "x" } },
            },
          ],
          usage,
        ),
        message("a2", "assistant", [says("Let me look.")], { ...usage, cost: 0 }),
        message(
          "a3",
          "assistant",
          [
            { type: "reasoning", text: "Easy" },
            says("One."),
            { type: "tool", id: "c2", state: { status: "running" } },
          ],
          later,
        ),
        message("u2", "user", [says("Thanks")]),
      ],
      cursor: "next",
      before: "here",
    });
    // `total` counts the five messages before merging, though only three entries are shown.
    expect(page).toMatchObject({ total: 5, hasMore: true, before: "here", nextBefore: "next" });
    // The merged entry takes the id of its last message; the ids of all three stay in its `meta`.
    // The sentence that `a2` repeats appears once in the content.
    expect(page.conversation.map(({ id }) => id)).toEqual(["u1", "a3", "u2"]);
    expect(page.conversation[1]).toMatchObject({
      content: "Let me look.\n\nOne.",
      failed: false,
      record: {
        thinkingText: "Easy",
        tools: [
          { id: "c1", name: "ls", status: "done", result: { content: "x", truncated: false } },
          { id: "c2", name: "unknown", status: "running" },
        ],
        startedAt: START,
        endedAt: START + 4000,
        durationMs: 4000,
        totalCostUsd: 0,
        usage: { input_tokens: 20, output_tokens: 14 },
        meta: { opencode: { mergedAssistantMessageIds: ["a1", "a2", "a3"] } },
      },
    });
  });

  it("leaves out what the engine wrote to itself, and messages without an id", () => {
    const summary = message("a1", "assistant", [says("Notes")], { summary: true });
    // This page comes under `data` instead of `items`, and without a cursor, so there is nothing
    // more to load. None of its four entries counts towards `total`.
    const page = adaptOpencodeMessagesPage({
      data: [
        message("u1", "user", [{ type: "compaction", auto: true }]),
        summary,
        { parts: [says("?")] },
        null,
      ],
    });
    expect(page).toMatchObject({ conversation: [], total: 0, hasMore: false, nextBefore: null });
    // Leaving a summary out is up to the page: its text can still be read from the message itself.
    expect(assistantTextFromOpenCodeMessageItem(summary)).toBe("Notes");
  });
});

describe("a message of the engine's history", () => {
  it("keeps the user's words and files apart from what the engine added to them", () => {
    const read = { type: "text", synthetic: true, text: "Called the Read tool" };
    // The name has to be cut from a path with backslashes on whatever system the test runs.
    const file = { type: "file", mime: "text/plain", source: { type: "file", path: "C:\\docs\\a.txt" } };
    const item = adaptOpencodeMessageItem(message("u1", "user", [says("Read this"), read, file]));
    expect(item).toMatchObject({
      content: "Read this",
      files: [{ name: "a.txt", path: "C:\\docs\\a.txt", mime: "text/plain" }],
    });
    expect(item).not.toHaveProperty("record");
    // With no words of the user's own, the added text is shown rather than an empty message.
    expect(adaptOpencodeMessageItem(message("u2", "user", [read]))?.content).toBe("Called the Read tool");
  });

  it("tells of a failure", () => {
    const tool = {
      type: "tool",
      callID: "c",
      tool: "read",
      state: { status: "error", error: "No such file" },
    };
    // The empty `time` removes the default times, so the start and the duration must come out as
    // null, not as a number made from nothing.
    const failed = message("a1", "assistant", [tool], { error: { name: "APIError" }, time: {} });
    expect(adaptOpencodeMessageItem(failed, { turnId: "turn_1" })).toMatchObject({
      failed: true,
      turnId: "turn_1",
      record: {
        turnId: "turn_1",
        terminal: "turn.failed",
        startedAt: null,
        durationMs: null,
        tools: [{ status: "error", isError: true, result: { content: "No such file" } }],
        meta: { failed: true },
      },
    });
  });
});
