/*
 * Takes one conversation through a row of gateway failures, from refused requests to broken-off
 * answers, and prints how each turn ended, which requests it took and which retry or error events
 * came with it. It compares nothing, so its result is the printed output.
 */
import { afterAll, beforeAll, test } from "vitest";
import { type EngineBench, startEngineBench } from "./conversations.ts";
let bench: EngineBench;
beforeAll(async () => { bench = await startEngineBench(); });
afterAll(() => bench.stop());
test("x", async () => {
  const chat = bench.open("x");
  await chat.ask("Hello");
  for (const step of [
    [{ status: 400, message: "bad gateway" }],
    [{ status: 400, message: "upstream connect error" }],
    [{ status: 401, message: "request failed" }],
    [{ status: 404, message: "ECONNRESET" }],
    [{ breakOff: true }],
    [{ text: "half" }, { breakOff: true }],
    [{ status: 500, message: "boom" }],
    [{ status: 429, message: "boom" }],
  ] as never[]) {
    // Both lists keep growing, so their lengths mark where this step begins. The number also goes
    // into the prompt.
    const n = bench.gateway.turns().length; const d = chat.drafts.length;
    bench.gateway.reply(step);
    const end = await chat.ask("Do it " + n);
    console.log(JSON.stringify(step), JSON.stringify(end).slice(0, 150), "requests", bench.gateway.turns().slice(n).map((r) => [Math.round(r.at), r.body.messages.length]).join(" | "),
     chat.drafts.slice(d).filter((x) => x.type === "process.event").map((x: any) => x.payload.rawType + JSON.stringify(x.payload.rawEvent?.properties?.status ?? x.payload.rawEvent?.properties?.error ?? "")).filter((t) => /retry|error/.test(t)).join("\n"), "views", chat.views.length, chat.resumeIds.length);
  }
});
