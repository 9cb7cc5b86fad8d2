/*
 * Withholds the engine's events about a message with a text file and a picture, and checks that
 * the answer still reaches the chat and that the history holds the file.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type EngineBench, startEngineBench } from "./conversations.ts";

const PIXEL =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

let bench: EngineBench;
beforeAll(async () => {
  bench = await startEngineBench();
});
afterAll(() => bench?.stop());

test("the answer to a message with files is found in the history when no event tells of it", async () => {
  const chat = bench.open("files");
  await chat.ask("Hello");
  const notes = path.join(chat.cwd, "notes.txt");
  const picture = path.join(chat.cwd, "picture.png");
  writeFileSync(notes, "It grows in the yard.");
  writeFileSync(picture, Buffer.from(PIXEL, "base64"));
  const files = [{ path: notes }, { path: picture, isImage: true }];

  // Only types such as "server.connected" pass from here on, so no event brings the answer or its
  // end. Set after the first message, which still had all events.
  bench.proxy.onEvent = (type) => type.startsWith("server.");
  bench.gateway.reply("A tree.");
  expect(chat.runner.sendUserMessage({ text: "What is this? ", files, allowImageFileParts: true })).toBe(
    true,
  );
  // Index 1, because the end of "Hello" is at index 0.
  await expect.poll(() => chat.ends[1]).toMatchObject({ code: 0, output: "A tree." });
  const sent = JSON.stringify(bench.gateway.turns().at(-1)?.body.messages.at(-1));
  expect(sent).toContain("It grows in the yard.");
  const history = await chat.views.at(-1)?.messages();
  expect(JSON.stringify(history?.data)).toContain('"type":"file"');
});
