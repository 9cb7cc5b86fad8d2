/*
 * Checks how a small context window is shared out among guide, tool servers and conversation, and
 * that a window of usual size is left alone.
 */
import { expect, test } from "vitest";
import { smallWindowOf } from "./small-window.ts";

/**
 * The order matters, since the test expects the first `count` of them. `mail` has no least window,
 * and the others need 24,000, 32,000, 40,000 and 56,000 tokens.
 */
const SERVERS = ["mail", "tovix_file_intelligence", "tovix_tool_broker", "tovix_process_jobs", "playwright"];
const servers = Object.fromEntries(SERVERS.map((key) => [key, { command: "node", args: [], env: {} }]));
const SENTENCE = {
  en: "Read the file before you change it. ",
  zh: "修改文件之前，请先完整阅读该文件的内容。",
};

test.each([
  [16_000, 1],
  [24_000, 2],
  [32_768, 3],
  [40_000, 4],
  [56_000, 5],
])(
  "a window of %d tokens has room for the first %d servers, and for the same guide in any language",
  (tokens, count) => {
    const window = smallWindowOf({ TOVIX_CONTEXT_WINDOW_TOKENS: String(tokens) });
    if (!window) throw new Error("It counts as usual.");
    expect(Object.keys(window.serversThatFit(servers))).toEqual(SERVERS.slice(0, count));
    // Characters divided by the sentence's length give whole sentences of guide, which can be
    // compared between languages. At 16,000 tokens each language must have room for more than 53.
    const sentences = Object.values(SENTENCE).map((text) => window.guideChars(text.repeat(50)) / text.length);
    for (const number of sentences) expect(number).toBeGreaterThan(tokens / 300);
    expect(window.conversationTokens).toBeGreaterThan(tokens / 4);
  },
);

test("a window of usual size changes nothing", () => {
  for (const TOVIX_CONTEXT_WINDOW_TOKENS of ["", "64000", "200000"])
    expect(smallWindowOf({ TOVIX_CONTEXT_WINDOW_TOKENS })).toBeNull();
});
