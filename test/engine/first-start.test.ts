/*
 * Interrupts the very first message before it has been handed to the engine, then uses the proxy's
 * calls and the gateway's turns to check that only the next message got through.
 */
import { expect, onTestFinished, test } from "vitest";
import { startEngineBench } from "./conversations.ts";

test("the first start can be stopped: the message never reaches the model, and the next one does", async () => {
  const bench = await startEngineBench();
  onTestFinished(() => bench.stop());
  const chat = bench.open("stopped-while-starting");
  chat.send("Delete everything");
  // Polls at short intervals to catch the moment when a view exists but no prompt has been posted.
  await expect.poll(() => chat.views, { interval: 5 }).toHaveLength(1);
  expect(bench.proxy.calls.filter(({ path }) => path.endsWith("/prompt_async"))).toHaveLength(0);
  chat.runner.interrupt();
  expect(await chat.end()).toMatchObject({ interrupted: true, interruptedByUser: true, output: "" });

  bench.gateway.reply("Good morning.");
  expect(await chat.ask("Good morning")).toMatchObject({ code: 0, output: "Good morning." });
  expect(JSON.stringify(bench.gateway.turns().map(({ body }) => body.messages))).not.toContain(
    "Delete everything",
  );
  expect(bench.gateway.turns()).toHaveLength(1);
  expect(chat.ends).toHaveLength(2);
});
