/*
 * Drives introduceUntilCalled over in-memory streams, where the program itself uses stdin and
 * stdout. One test sends a handshake, a list request and a tool call, and checks that the call
 * alone stays in the input; the other ends the input without a call.
 */
import { once } from "node:events";
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { introduceUntilCalled } from "./first-call.ts";

const line = (message: object) => `${JSON.stringify(message)}\n`;

test("a server that is not loaded introduces itself, and the first call is left to it whole", async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const isCalled = introduceUntilCalled(
    { initialize: { name: "x" }, "tools/list": { tools: [] } },
    input,
    output,
  );
  const call = line({ id: 2, method: "tools/call", params: { name: "教案" } });
  const sent = Buffer.from(
    line({ id: 0, method: "initialize" }) +
      line({ method: "notifications/initialized" }) +
      line({ id: 1, method: "tools/list" }) +
      call,
  );
  // In the middle of a character, and of the call.
  const cut = sent.indexOf("教") + 1;
  input.write(sent.subarray(0, cut));
  // The answers show that the first piece has been read, so the second arrives as a separate read
  // and the cut character must be joined from both.
  await once(output, "readable");
  input.write(sent.subarray(cut));
  expect(await isCalled).toBe(true);
  const answers = [
    { id: 0, result: { name: "x" } },
    { id: 1, result: { tools: [] } },
  ];
  expect(
    String(output.read())
      .trim()
      .split("\n")
      .map((text) => JSON.parse(text)),
  ).toMatchObject(answers);

  const next = line({ id: 3, method: "tools/call" });
  let left = "";
  // Listening starts only after the promise has completed, or this reader would compete for the
  // same bytes.
  input.setEncoding("utf8").on("data", (piece) => {
    left += piece;
  });
  input.write(next);
  await expect.poll(() => left).toBe(call + next);
});

test("a server that nobody calls ends unloaded with the engine", async () => {
  const input = new PassThrough();
  const isCalled = introduceUntilCalled({}, input, new PassThrough());
  input.end();
  expect(await isCalled).toBe(false);
});
