/*
 * Streams one scripted answer through the real application to an SDK client, and reports the
 * median and the longest time between an event's timestamp and its arrival.
 */
import path from "node:path";
import { createTovixClient } from "../src/sdk/index.ts";
import { type Figure, median, rounded } from "./figures.ts";
import { untilEngineRests, withWorkbench } from "./workbench.ts";

const PIECES = 100;

export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    await untilEngineRests(app);
    // Queued before the prompt is sent. One word goes to a piece, and 100 pieces at 50 ms make an
    // answer of about 5 seconds.
    gateway.reply([{ text: "word ".repeat(PIECES), pieces: PIECES, everyMs: 50 }]);
    const client = createTovixClient({
      controlFile: path.join(app.folders.userData, "runtime-control.json"),
    });
    const { activeSessionId } = await app.client("getFullState");
    const delays: number[] = [];
    // The subtraction needs ts in epoch milliseconds, as Date.now() gives them.
    for await (const { type, ts } of client.run({ prompt: "Go on.", sessionId: activeSessionId ?? "" }))
      if (type === "assistant.delta") delays.push(Date.now() - ts);
    return rounded([
      { name: "an event reaches the SDK, median ms (goal: 100)", value: median(delays) },
      { name: "an event reaches the SDK, longest ms", value: Math.max(...delays) },
    ]);
  });
}
