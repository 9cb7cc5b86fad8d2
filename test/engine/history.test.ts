import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type EngineBench, startEngineBench } from "./conversations.ts";

let bench: EngineBench;
beforeAll(async () => {
  bench = await startEngineBench();
});
afterAll(() => bench.stop());

/** The engine rewrites a message that carries files, and the answer is looked up by its message. */
test("a message with files is found again in the history when no event tells of its answer", async () => {
  const chat = bench.open("files");
  const [notes, picture] = ["notes.txt", "picture.png"].map((name) => path.join(chat.cwd, name));
  for (const file of [notes, picture]) writeFileSync(file ?? "", "a tree");
  bench.proxy.onEvent = (type) => type.startsWith("server.");
  bench.gateway.reply([{ text: "A tree." }]);
  const files = [{ path: notes }, { path: picture, isImage: true }];
  expect(chat.runner.sendUserMessage({ text: "What is this? ", files, allowImageFileParts: true })).toBe(
    true,
  );
  await expect.poll(() => chat.ends, { timeout: 60_000 }).toMatchObject([{ code: 0, output: "A tree." }]);
  expect(JSON.stringify(bench.gateway.turns()[0]?.body.messages.at(-1))).toContain("image_url");
});
