/*
 * Checks what surrounds a tool call in the running application: hooks that may stop it, protection
 * of files the user has changed, and notes added to its result. Nearly everything goes through
 * lastResultOf, which queues the calls, sends a prompt and returns what the model was told of the
 * last one. The tests share one session and its folder and run in order, so later ones rely on
 * what earlier ones left, such as the guard hook and its audit.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { bash, type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;
let sessionId: string;
let turns = 0;

const at = (name: string) => path.join(app.folders.home, "Tovix Workbench", name);
const read = (name: string): Step => ({ tool: "read", input: { filePath: at(name) } });
const write = (name: string, content: string): Step => ({
  tool: "write",
  input: { filePath: at(name), content },
});
const newest = () => app.page.locator(".assistant-turn-article").last();

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({
    gatewayUrl: gateway.url,
    modelSettings: { TOVIX_CONTEXT_WINDOW_TOKENS: "200000" },
  });
  sessionId = await app.activeSessionId();
  // Repeated until the application accepts it, for up to a minute. With full permission the
  // scripted calls do not wait for a user's answer.
  await vi.waitUntil(async () => (await app.client("setSessionPermission", sessionId, "full")).ok, 60_000);
});

afterAll(() => endRun(app, gateway));

/** Runs a turn with one call a step, and answers what the model was told of the last call. */
async function lastResultOf(...calls: Step[]): Promise<string> {
  // The number makes the closing words unique on the page, so the wait below cannot be satisfied
  // by an earlier turn.
  turns += 1;
  gateway.reply(...calls.map((call) => [call]), `That was round ${turns}.`);
  await app.say(`Round ${turns}, please.`);
  await newest().getByText(`That was round ${turns}.`).first().waitFor({ timeout: 80_000 });
  await app.untilTurnEnds();
  // The request answered by the closing words is the newest one, and its last message is the
  // result of the last call. With calls a and b the queue is [a], [b], then the words.
  return String(gateway.turns().at(-1)?.body.messages.at(-1)?.content);
}

// A hook that refuses, one that exits with an error and one that gives no answer must all have the
// same effect: the call does not run.
test.each([
  ["denies", `console.log(JSON.stringify({ allow: false, reason: "Not on Fridays" }))`, "Not on Fridays"],
  ["crashes", "process.exit(3)", "Security hook guard failed"],
  ["hangs", "setInterval(() => {}, 1000)", "PUBLIC_HOOK_TIMEOUT"],
])("a security hook that %s stops the call, and user and model are told", async (name, script, told) => {
  // The id is the same for all three rows, so each declaration replaces the one before. Only the
  // hanging hook gets the short limit of 500 ms; the others have 20 seconds, so a slow start is
  // not taken for a timeout.
  const hook = {
    ...{ id: "guard", event: "tool.before", type: "command", mode: "security", canMutate: true },
    ...{ timeoutMs: name === "hangs" ? 500 : 20_000, config: { command: [process.execPath, "-e", script] } },
  };
  // The function runs in the page, where the variables of this test do not exist, so the hook is
  // handed over as an argument.
  expect(
    await app.page.evaluate((declared) => assistantClient.agentRuntime.upsertHook(declared), hook),
  ).toMatchObject({ ok: true });
  expect(await lastResultOf(bash("echo x > made.txt"))).toContain(told);
  expect(existsSync(at("made.txt"))).toBe(false);
  await expect.poll(() => newest().getByText("Refused, not run").count()).toBe(1);
});

test("without the hook the call runs, and its audit stays", async () => {
  expect(await app.page.evaluate(() => assistantClient.agentRuntime.removeHook("guard"))).toMatchObject({
    removed: true,
  });
  await lastResultOf(bash("echo x > made.txt"));
  expect(existsSync(at("made.txt"))).toBe(true);
  // The hook is gone, but the reason it gave in the first refusal must still be found in the
  // session's list.
  expect(
    JSON.stringify(await app.page.evaluate((id) => assistantClient.agentRuntime.listHooks(id), sessionId)),
  ).toContain("Not on Fridays");
});

test("a file that the user has changed is read again before it is overwritten", async () => {
  await lastResultOf(write("letter.txt", "Dear Amal"));
  // Written past the application, as an editor would do it. What the session knows of the file is
  // now out of date, so the next write is refused and the user's text stays.
  writeFileSync(at("letter.txt"), "عزيزتي أمل");
  expect(await lastResultOf(write("letter.txt", "Dear Li"))).toContain("TOVIX_LIVE_FILE_READ_REQUIRED");
  expect(readFileSync(at("letter.txt"), "utf8")).toBe("عزيزتي أمل");
  await lastResultOf(read("letter.txt"), write("letter.txt", "亲爱的李"));
  expect(readFileSync(at("letter.txt"), "utf8")).toBe("亲爱的李");
});

test("what the user saves while the model thinks outlives a command that writes over it", async () => {
  writeFileSync(at("plan.txt"), "Monday");
  // The function is called when the model is asked for the second time, after the read and before
  // the command. The user's change thus falls exactly between the two.
  gateway.reply([read("plan.txt")], () => {
    writeFileSync(at("plan.txt"), "Monday, with Amal");
    return [bash("echo Tuesday > plan.txt")];
  });
  // No calls are passed because they are queued already; only the closing words are added. The
  // result of the command names the place of the rescued copy in quotes.
  const copy = /is in "(.+?)"/.exec(await lastResultOf())?.[1] ?? "";
  expect(readFileSync(copy, "utf8")).toBe("Monday, with Amal");
});

test("the model hears of a broken file, of a loop and of where a flood of output went", async () => {
  // Sound JSON must bring no note, which ties the note below to the broken content and not to
  // writing as such.
  expect(await lastResultOf(write("sound.json", "{}"))).not.toContain("[verify]");
  expect(await lastResultOf(write("broken.json", "{ oops"))).toContain("[verify]");
  expect(await lastResultOf(bash("echo a"), bash("echo a"), bash("echo a"))).toContain("[loop]");
  // Makes 40,000 letters. The model gets a shortened result of under 33,000 that names a file, and
  // that file must hold the whole output.
  const flood = await lastResultOf(bash("head -c 40000 /dev/zero | tr '\\0' x"));
  expect(flood.length).toBeLessThan(33_000);
  const file = /Full output saved to (.+?) — /.exec(flood)?.[1] ?? "";
  expect(readFileSync(file, "utf8").length).toBeGreaterThanOrEqual(40_000);
});

test("a job that outgrows the window is compacted and finished, and the hooks hear of each step", async () => {
  const heard = at("heard.txt");
  // The event arrives as JSON on standard input, and its type is added to the file given as
  // argument. With -e there is no script path, so that argument is argv[1].
  const script = `const fs = require("fs");
    fs.appendFileSync(process.argv[1], JSON.parse(fs.readFileSync(0, "utf8")).type + "\\n");
    console.log(JSON.stringify({ contextAppend: "Keep the invoice number." }));`;
  const events = ["turn.admitted", "tool.failed", "tool.after", "compaction.before", "turn.completed"];
  for (const event of events) {
    const config = { command: [process.execPath, "-e", script, heard] };
    // Each hook prints the same addition, but only the one before compaction may change anything.
    // Its sentence is looked for in the summary request below.
    const hook = { id: event, event, type: "command", canMutate: event === "compaction.before", config };
    await app.page.evaluate((declared) => assistantClient.agentRuntime.upsertHook(declared), hook);
  }
  // The missing file causes the failed call. The second reply reports 199,000 tokens of a window
  // of 200,000, so the turn has to be compacted before the last command can run.
  gateway.reply([read("missing.txt")], [bash("echo one"), { promptTokens: 199_000 }]);
  await lastResultOf(bash("echo two > finished.txt"));
  expect(existsSync(at("finished.txt"))).toBe(true);
  const summaries = gateway.requests.filter(({ isTurn }) => !isTurn);
  expect(JSON.stringify(summaries.map(({ body }) => body))).toContain("Keep the invoice number.");
  // Compared as sets, because an event such as tool.after can be heard more than once, and polled,
  // because a hook may still be writing when the turn has ended.
  await expect.poll(() => new Set(readFileSync(heard, "utf8").trim().split("\n"))).toEqual(new Set(events));
});
