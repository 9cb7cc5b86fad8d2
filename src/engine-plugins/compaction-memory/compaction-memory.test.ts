import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { CompactionMemoryPlugin } from "./index.ts";

const folder = folderForFile();
vi.stubEnv("TOVIX_COMPACTION_MEMORY_DIR", folder);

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

it.each([
  ["a request without an answer", [], true],
  ["a job between two tool calls", [{ finish: "tool-calls" }, { finish: "stop", summary: true }], true],
  ["a finished answer", [{ finish: "tool-calls" }, { finish: "stop" }], false],
])("lets the model go on after a compaction only with work left: %s", async (_, steps, enabled) => {
  const hooks = await CompactionMemoryPlugin({} as never);
  const sessionID = "ses_1";
  await hooks["chat.message"]?.({ sessionID }, {} as never);
  for (const step of steps) {
    const properties = { info: { role: "assistant", sessionID, ...step } };
    await hooks.event?.({ event: { type: "message.updated", properties } as never });
  }
  const output = { enabled: true };
  await hooks["experimental.compaction.autocontinue"]?.({ sessionID } as never, output);
  expect(output.enabled).toBe(enabled);
});
