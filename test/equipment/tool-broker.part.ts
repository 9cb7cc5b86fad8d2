/*
 * Runs three callers against the tool broker at the same moment and checks that each gets its own
 * session and permission mode back. The scripted model holds each caller at a shared gate until
 * all three have arrived, then lets them call the status tool. What the model, the page, the
 * history and the database saw is then searched for tokens.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { ModelRequest, Step } from "../bench/gateway.ts";
import { channelMessages, createGate, untilQuiet } from "../bench/story.ts";
import { app, gateway } from "../page/one-desk.ts";

/**
 * It has no g flag, so test() keeps no position between one place and the next.
 */
const TOKEN = /tovixrt1\.[\w-]{20}/;
const CALLERS = ["caller-one", "caller-two", "caller-helper"];
const status: Step = {
  tool: "tovix_tool_broker_tovix_capability_status",
  input: { __tovixRuntimeToken: "made up by the model" },
};
const task: Step = {
  tool: "task",
  input: { description: "Helps", prompt: "caller-helper", subagent_type: "general" },
};

test("two conversations and a sub-agent call the broker at once, each as itself, and no token gets out", async () => {
  const together = createGate();
  const waiting = new Set<string>();
  const answers: Record<string, string> = {};
  const script = ({ userText, body }: ModelRequest): Step[] | string => {
    // The parent's own text names no caller, so it goes under the empty key and is sent to the
    // task tool instead of the gate.
    const caller = CALLERS.find((name) => userText.includes(name)) ?? "";
    const result = body.messages.find(({ role }) => role === "tool");
    if (result) {
      answers[caller] = String(result.content);
      return "Done.";
    }
    if (!caller) return [task];
    // Set.add returns the set, so the size already counts this caller, and the third one opens the
    // gate.
    if (waiting.add(caller).size === CALLERS.length) together.open();
    return [{ until: together.until }, status];
  };
  // Four askers, the parent included, make two requests each: one that gets a tool call and one
  // that brings its result.
  gateway.reply(...Array.from({ length: 8 }, () => script));

  async function converse(text: string, mode: string): Promise<string> {
    const created = await app.client("createSession");
    const id = created.ok ? created.session.id : "";
    expect(await app.client("setSessionPermission", id, mode)).toMatchObject({ ok: true });
    expect(await app.client("sendMessage", text, undefined, id)).toMatchObject({ ok: true });
    return id;
  }
  await app.page.evaluate(() => {
    const pushed: unknown[] = [];
    Object.assign(globalThis, { pushed });
    globalThis.assistantClient.onRuntimeEvents((batch) => pushed.push(batch));
  });
  const one = await converse("caller-one: summarize the PDF", "plan");
  const two = await converse("caller-two", "ask");
  const parent = await converse("Hand it on.", "full");
  // The keys are the three callers and the empty one of the parent.
  await expect.poll(() => Object.keys(answers).length, { timeout: 90_000 }).toBe(4);
  for (const id of [one, two, parent]) await untilQuiet(app, id);

  expect(CALLERS.map((caller) => JSON.parse(answers[caller] ?? ""))).toMatchObject([
    { ok: true, sessionId: one, permissionMode: "plan" },
    { ok: true, sessionId: two, permissionMode: "ask" },
    { ok: true, sessionId: parent, permissionMode: "full" },
  ]);
  expect(gateway.turns().find(({ userText }) => userText.includes("caller-one"))?.userText).toContain(
    "Tovix chat-native capabilities:",
  );

  const { userData } = app.folders;
  const read = (name: string) => readFileSync(path.join(userData, name), "latin1");
  // This also shows that the pattern fits a real token. Without that, the searches below would
  // prove nothing.
  expect(read("runtime-identity-registry.json")).toMatch(TOKEN);
  const seen = {
    model: JSON.stringify(gateway.requests),
    page: await app.page.evaluate(() => JSON.stringify(Reflect.get(globalThis, "pushed"))),
    history: JSON.stringify(await Promise.all([one, two, parent].map((id) => channelMessages(app, id)))),
    database: readdirSync(userData)
      .filter((name) => name.startsWith("messages.db"))
      .map(read)
      .join(),
  };
  for (const [place, text] of Object.entries(seen)) {
    // A place that doesn't hold the call at all would pass the token check for the wrong reason.
    expect(text.includes("tovix_capability_status"), `the call is in the ${place}`).toBe(true);
    expect(TOKEN.test(text), `a token is in the ${place}`).toBe(false);
  }
  expect(app.output()).not.toMatch(TOKEN);
});
