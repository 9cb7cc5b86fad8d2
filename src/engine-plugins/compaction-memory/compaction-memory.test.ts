/*
 * Drives the plugin's hooks by hand, in the order in which a conversation would reach them, and
 * looks at what they change in the objects passed in. The first tests cover the stored facts and
 * the decision to go on; the last follows one session through several turns. Each test builds its
 * own plugin, because the unfinished sessions and remembered requests live inside it.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { openingLayerTag, USER_LAYER } from "../../shared/engine-plugins/index.ts";
import { folderForFile } from "../../shared/testing/folders.ts";
import { CompactionMemoryPlugin } from "./index.ts";

const folder = folderForFile();
vi.stubEnv("TOVIX_COMPACTION_MEMORY_DIR", folder);

const messageOf = (id: string, text: string) => ({
  info: { id, role: "user", sessionID: "ses_1" },
  message: { id },
  parts: [{ type: "text", text }],
});

/**
 * One of these fits the limit of 1800 characters beside the directive, two do not. The "c" after
 * them would fit by itself, but the running length stays over the limit.
 */
const LONG = "x".repeat(1000);

it.each([
  ["its facts", JSON.stringify({ blocks: ["a", " ", 7, "b"] }), ["a", "b"]],
  ["none after one that does not fit", JSON.stringify({ blocks: [LONG, LONG, "c"] }), [LONG]],
  ["nothing of a damaged file", '{"blocks": ["a', []],
])("gives a compaction %s", async (_, content, facts) => {
  writeFileSync(path.join(folder, "ses_1.json"), content);
  const hooks = await CompactionMemoryPlugin({} as never);
  const output = { context: ["the engine's own"] };
  await hooks["experimental.session.compacting"]?.({ sessionID: "ses_1" }, output);
  const directive = facts.length > 0 ? [expect.stringContaining("持久事实")] : [];
  expect(output.context).toEqual([...directive, ...facts, "the engine's own"]);
});

// In the second row the "stop" belongs to a summary and is passed over, so the session still owes
// an answer to its tool calls.
it.each([
  ["a request without an answer", [], true],
  ["a job between two tool calls", [{ finish: "tool-calls" }, { finish: "stop", summary: true }], true],
  ["a finished answer", [{ finish: "tool-calls" }, { finish: "stop" }], false],
])("lets the model go on after a compaction only with work left: %s", async (_, steps, enabled) => {
  const hooks = await CompactionMemoryPlugin({} as never);
  const sessionID = "ses_1";
  await hooks["chat.message"]?.({ sessionID }, messageOf("msg_1", "Add a test") as never);
  for (const step of steps) {
    const properties = { info: { role: "assistant", sessionID, ...step } };
    await hooks.event?.({ event: { type: "message.updated", properties } as never });
  }
  const output = { enabled: true };
  await hooks["experimental.compaction.autocontinue"]?.({ sessionID } as never, output);
  expect(output.enabled).toBe(enabled);
});

it("gives the running turn its request again, word for word, once a compaction has dropped it", async () => {
  const hooks = await CompactionMemoryPlugin({} as never);
  const send = (id: string, text: string) =>
    hooks["chat.message"]?.({ sessionID: "ses_1" }, messageOf(id, text) as never);
  const asUser = (text: string) => `notes ${openingLayerTag(USER_LAYER)}\n${text}`;
  // The hook rewrites the parts in place, so this gives the text as the model would get it.
  const read = async (...messages: ReturnType<typeof messageOf>[]) => {
    await hooks["experimental.chat.messages.transform"]?.({}, { messages: messages as never });
    return messages.map(({ parts }) => parts[0]?.text).join("\n");
  };
  const endAnswer = () => {
    const info = { role: "assistant", sessionID: "ses_1", finish: "stop" };
    return hooks.event?.({ event: { type: "message.updated", properties: { info } } as never });
  };

  await send("msg_0", "a helper's first task");
  await endAnswer();
  await send("msg_1", "its second task");
  // Message msg_1 is missing from the history, so its text comes back. The pattern allows no
  // apostrophe before it, which shows that "a helper's first task" was forgotten when the new turn
  // began.
  expect(await read(messageOf("msg_9", "Continue."))).toMatch(/^[^']*\n\nits second task\n\nContinue\.$/);
  await endAnswer();
  await send("msg_2", asUser("rename it, but commit nothing"));
  // No answer has ended since msg_2, so this adds to the running turn and does not replace its
  // request.
  await send("msg_3", asUser("and leave money.js alone"));
  expect(await read(messageOf("msg_2", "a"), messageOf("msg_3", "b"))).toBe("a\nb");
  await endAnswer();
  // Without the user's tag, after a tagged request, this counts as a correction: it is not stored,
  // and the two requests stay although an answer has ended.
  await send("msg_4", "One test still fails.");

  const later = await read(messageOf("msg_9", "Continue."), messageOf("msg_10", "Commit it after all."));
  // Both requests stand before "Continue.", so the newer "Commit it after all." still has the last
  // word over "commit nothing".
  expect(later).toMatch(/commit nothing[\s\S]*leave money\.js alone\n\nContinue\.\nCommit it after all\.$/);
  expect(later).not.toMatch(/notes|task/);
});
