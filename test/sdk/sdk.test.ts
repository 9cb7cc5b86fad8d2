/*
 * Uses the SDK as an outside program does, first beside an open window and then with the
 * application closed. Beside the window, requests go through the address and token in the control
 * file to the running application; after it has stopped, the same client has to get its runs done
 * without it. Both groups share the gateway, the workspace and one client, and the order matters:
 * the second group begins by stopping the application of the first. Answers are numbered, so each
 * check can tell whose answer a run received.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import {
  createTovixClient,
  type SdkRunInput,
  type SdkRuntimeEvent,
  type TovixClient,
} from "../../src/sdk/index.ts";
import { isDataFolderInUse } from "../../src/shell/index.ts";
import { applicationEnv, endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { bash, type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { channelLines, createGate, modelWords, untilQuiet, wordsIn } from "../bench/story.ts";

const ROOT = path.join(import.meta.dirname, "../..");

let gateway: ScriptedGateway;
let app: RunningApplication;
let client: TovixClient;
let controlFile: string;
let workspace: string;
/** The conversation that the user has open. */
let shown: string;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
  shown = await app.activeSessionId();
  controlFile = path.join(app.folders.home, ".tovix", "runtime-control.json");
  workspace = path.join(app.folders.root, "outside");
  mkdirSync(workspace);
  // The client gets the environment of the same folders, so a run without the window still works
  // on the test's data and not on the user's own.
  client = createTovixClient({ controlFile, env: applicationEnv(app.folders) });
  // The file appears some time after the window, and a request sent earlier would find neither
  // address nor token.
  await vi.waitUntil(() => existsSync(controlFile), 60_000);
});

afterAll(() => endRun(app, gateway));

/**
 * Collects every event until the stream ends. The input is spread last, so a test may name another
 * workspace; a run that fails rejects here.
 */
async function run(input: SdkRunInput): Promise<SdkRuntimeEvent[]> {
  const events = [];
  for await (const event of client.run({ workspace, ...input })) events.push(event);
  return events;
}

/**
 * Pairs the type of the last event with the answer's words, so a check covers how the run ended
 * and whose answer it got.
 */
const endOf = (events: SdkRuntimeEvent[]) => [
  events.at(-1)?.type,
  ...wordsIn(events.at(-1)?.payload.assistant),
];
/**
 * Reads the tools offered in the latest request to the model; a denied tool has to be missing
 * there already.
 */
const lastTools = () =>
  gateway
    .turns()
    .at(-1)
    ?.body.tools?.map((tool) => tool.function.name) ?? [];

/**
 * The given headers come last, so a case can replace the valid token. The file is read at each
 * call, which keeps the address and token current.
 */
async function post(route: string, body: string, headers: Record<string, string> = {}) {
  const { url, token } = JSON.parse(readFileSync(controlFile, "utf8"));
  const request = { method: "POST", body, headers: { authorization: `bearer ${token}`, ...headers } };
  const response = await fetch(url + route, request);
  return [response.status, ((await response.json()) as { error?: string }).error];
}

describe("beside the open window", () => {
  test("a wrong request gets its status and code, and makes nothing", async () => {
    const before = await app.client("getFullState");
    // The frame around the filler is eight characters, so padded(2 ** 20) is exactly 1,048,576
    // bytes. That size is still read and fails only for its lack of a prompt; one byte more is too
    // large.
    const padded = (bytes: number) => `{"x":"${"x".repeat(bytes - 8)}"}`;
    const cases: [string, string, number, string, Record<string, string>?][] = [
      ["/nowhere", "{", 401, "UNAUTHORIZED", { authorization: "Bearer x", origin: "null" }],
      ["/v1/run", '{"prompt":"x"}', 403, "FORBIDDEN", { origin: "null" }],
      ["/v1/health", "", 404, "NOT_FOUND"],
      ["/v1/run", "{", 400, "INVALID_JSON"],
      ["/v1/run", padded(2 ** 20), 400, "PROMPT_REQUIRED"],
      ["/v1/run", padded(2 ** 20 + 1), 413, "REQUEST_TOO_LARGE"],
      ["/v1/run", '{"prompt":"x","maxTurns":3}', 409, "DEDICATED_ENGINE_REQUIRED"],
      ["/v1/run", '{"prompt":"x","resume":"gone"}', 404, "SESSION_NOT_FOUND"],
      ["/v1/run", '{"prompt":"x","workspace":"gone"}', 500, "INVALID_WORKDIR"],
      ["/v1/steer", "null", 400, "STEER_TEXT_REQUIRED"],
      ["/v1/cancel", "{}", 404, "SESSION_NOT_FOUND"],
    ];
    for (const [route, body, status, code, headers] of cases)
      expect(await post(route, body, headers), route + body.slice(0, 40)).toEqual([status, code]);
    // The cases name a missing workspace among others, and none of them may leave a project
    // behind.
    expect((await app.client("getFullState")).projects).toEqual(before.projects);
    // The mask keeps only the permission bits: the file with the token and its folder are open to
    // their owner alone.
    expect([controlFile, path.dirname(controlFile)].map((at) => statSync(at).mode & 0o777)).toEqual([
      0o600, 0o700,
    ]);
  });

  test("a run gets its answer without its denied tools, and the page lists it and stays where it is", async () => {
    gateway.reply("answer-1");
    // The names differ in case on purpose, and denying Write has to take the edit tool away as
    // well.
    const events = await run({ prompt: "ask-1", title: "From outside", deniedTools: ["Write", "bash"] });
    expect(endOf(events)).toEqual(["turn.completed", "answer-1"]);
    expect(lastTools()).toContain("read");
    expect(lastTools().filter((name) => ["write", "edit", "bash"].includes(name))).toEqual([]);
    await app.page.getByText("outside", { exact: true }).first().waitFor();
    expect((await app.client("getFullState")).activeSessionId).toBe(shown);

    const { sessionId = "", cursor = 0 } = events[0] ?? {};
    await untilQuiet(app, sessionId);
    // Following a run from the first event's cursor begins with the second event, so nothing is
    // repeated or skipped.
    expect((await run({ sessionId, afterCursor: cursor }))[0]).toEqual(events[1]);
    expect(await client.checkpoint(sessionId)).toMatchObject({ checkpoint: { status: "committed" } });
  });

  test("a run is followed through an attempt that the application repeats by itself", async () => {
    // The first reply is a tool call written as plain text, which fails the attempt. The client
    // must not take that failure for the end of the run.
    gateway.reply("<tool_call><function=read></function></tool_call>", "answer-10");
    const events = await run({ prompt: "ask-10" });
    expect(events.map(({ type }) => type)).toContain("turn.failed");
    expect(endOf(events)).toEqual(["turn.completed", "answer-10"]);
  });

  test("runs behind the user's turn keep their limits, get their own answer, and time out alone", async () => {
    const gate = createGate();
    // There is no reply for ask-4, which must give up while it waits. If it reached the model, it
    // would take answer-5 from the run after it.
    gateway.reply([{ until: gate.until }, { text: "answer-2" }], "answer-3", "answer-5");
    await app.say("ask-2");
    await expect.poll(() => gateway.turns().at(-1)?.userText).toContain("ask-2");
    const queueLength = async () => {
      const snapshot = await app.client("getRuntimeSnapshot", shown);
      return snapshot.ok && snapshot.queueLength;
    };
    await app.client("sendMessage", "ask-3", [], shown);
    // One millisecond runs out while the user's turn still holds the line. Only the waiting run
    // may go, so the queue falls back to ask-3 alone.
    expect(await run({ sessionId: shown, prompt: "ask-4", timeoutMs: 1 })).not.toContainEqual(
      expect.objectContaining({ type: "turn.interrupted" }),
    );
    expect(await queueLength()).toBe(1);
    // Not awaited yet, because it can end only after the gate below has opened.
    const waiting = run({ sessionId: shown, prompt: "ask-5", deniedTools: ["bash"] });
    await expect.poll(queueLength).toBe(2);
    gate.open();
    expect(endOf(await waiting)).toEqual(["turn.completed", "answer-5"]);
    expect(lastTools()).not.toContain("bash");
    // Three finished turns give six lines, and ask-4 has left none.
    expect(await channelLines(app, shown)).toEqual(
      [2, 3, 5].flatMap((n) => [`ask-${n}`, `completed answer-${n}`]),
    );
  });

  test("a fork with an allow-list knows the history, has no other tool, and spares its source", async () => {
    await untilQuiet(app, shown);
    gateway.reply("answer-6");
    const events = await run({
      sessionId: shown,
      fork: true,
      prompt: "ask-6",
      allowedTools: ["read", "bash"],
    });
    expect(endOf(events)).toEqual(["turn.completed", "answer-6"]);
    // The list must match exactly: an allow-list removes whatever it does not name.
    expect(lastTools().sort()).toEqual(["bash", "read"]);
    expect(modelWords(gateway.turns().at(-1))).toContain("answer-5");
    // The six lines from the test before are unchanged, so the fork wrote into a conversation of
    // its own.
    expect(await channelLines(app, shown)).toHaveLength(6);
  });
});

describe("with the application closed", () => {
  beforeAll(async () => {
    await app.stop();
    // The missing control file shows that no application is left to answer, so the runs below
    // cannot lean on the old window.
    expect(existsSync(controlFile)).toBe(false);
  });

  test("the examples of the documentation run", async () => {
    mkdirSync(path.join(workspace, "node_modules"));
    // The link lets the examples import the package by its name, as an installed copy would.
    symlinkSync(ROOT, path.join(workspace, "node_modules", "tovix-workbench"));
    const examples = readFileSync(path.join(ROOT, "docs", "sdk.md"), "utf8").matchAll(/```js\n(.*?)```/gs);
    const env = { ...process.env, ...applicationEnv(app.folders), TOVIX_RUNTIME_CONTROL_FILE: controlFile };
    // Answer-9 is printed, so answer-8 was used up in between by a run whose answer the examples
    // do not print.
    gateway.reply("answer-7", "answer-8", "answer-9");
    const printed = [];
    for (const [, code = ""] of examples) {
      writeFileSync(path.join(workspace, "example.mjs"), code);
      printed.push(
        (await promisify(execFile)(process.execPath, ["example.mjs"], { cwd: workspace, env })).stdout,
      );
    }
    expect(wordsIn(printed)).toEqual(["answer-7", "answer-9"]);
  });

  test("each way to end has its exit code, and what needed a card has not run", async () => {
    writeFileSync(path.join(workspace, "kept.txt"), "");
    // Deleting needs a card, and no window can show one: the run ends with code 11, and the file
    // must still be there.
    gateway.reply([bash("rm -rf kept.txt")]);
    await expect(run({ prompt: "ask-10" })).rejects.toMatchObject({ exitCode: 11 });
    gateway.reply([bash("touch made.txt")], "answer-11");
    // The leading dash must reach the model as text and not be taken for an option. Plan mode lets
    // the run finish but keeps the file from being made.
    expect(endOf(await run({ prompt: "-ask-11", permissionMode: "plan" }))).toEqual([
      "turn.completed",
      "answer-11",
    ]);
    expect(["kept.txt", "made.txt"].map((name) => existsSync(path.join(workspace, name)))).toEqual([
      true,
      false,
    ]);

    await expect(run({ prompt: "ask-12", model: "other" })).rejects.toMatchObject({ exitCode: 2 });
    // A refusal by the gateway ends with 30, while the unknown model above ends with 2.
    gateway.reply([{ status: 400, message: "Not this request" }]);
    await expect(run({ prompt: "ask-13", model: "scripted-model" })).rejects.toMatchObject({ exitCode: 30 });

    // The reply never comes, so only the cancel can end this run. It is named by the caller's own
    // id, and the request to the model must be cut off too.
    gateway.reply([{ until: createGate().until }]);
    const held = run({ prompt: "ask-14", taskRunId: "mine" });
    await expect.poll(() => gateway.turns().at(-1)?.userText).toContain("ask-14");
    await client.cancel("mine");
    await expect(held).rejects.toMatchObject({ exitCode: 12 });
    await expect.poll(() => gateway.turns().at(-1)?.aborted).toBe(true);
  });

  test("a model that takes no notice of its last step is stopped", async () => {
    // The single step allowed goes to the tool call. The request after it hangs for good, so the
    // run can end only by being stopped.
    gateway.reply([{ tool: "glob", input: { pattern: "*" } }], [{ until: createGate().until }]);
    await expect(run({ prompt: "ask-15", maxTurns: 1 })).rejects.toMatchObject({
      exitCode: 30,
      message: expect.stringContaining("MAX_TURNS"),
    });
  });

  // Has to stand last: the data folder is free only when no process started for the runs above is
  // left.
  test("the application that was started for them ends by itself", () =>
    expect.poll(() => isDataFolderInUse(app.folders.userData)).toBe(false));
});
