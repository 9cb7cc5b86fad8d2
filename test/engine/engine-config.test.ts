/*
 * Starts a real engine process on the configuration that the application builds, and checks from
 * the outside what it sends to models, which permissions it asks for and which environment its
 * commands see. Two local model servers must listen first, because their addresses go into that
 * configuration, which the engine then reads from a file. A loop over the engine's event stream
 * records and answers permission requests, so that a prompt can run to its end. The tests share
 * this one engine, the gateway's turns and the list of asked permissions, so their order counts.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { createOpencodeClient, type OpencodeClient } from "@opencode-ai/sdk/v2/client";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { killProcessTree } from "../../src/main/base/index.ts";
import { opencodeDbPath, resolveOpencodeCommand } from "../../src/main/config/index.ts";
import { buildAgentSpawnEnv, buildSharedBaseConfig } from "../../src/main/runtime/config/index.ts";
import { engineConfigServices } from "../../src/main/runtime/config/services-fixture.ts";
import { folderForFile } from "../../src/shared/testing/folders.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";

const PASSWORD = "engine-password";
/** A tool server with tools named like those that start and stop commands in the background. */
const TOOL_SERVER = `
  const { createInterface } = require("node:readline");
  const tool = { name: "job_start", description: "Starts a job", inputSchema: { type: "object", properties: {} } };
  const answers = {
    initialize: { protocolVersion: "2024-11-05", capabilities: { tools: {} }, serverInfo: { name: "jobs", version: "1" } },
    "tools/list": { tools: [tool, { ...tool, name: "job_stop" }] },
    "tools/call": { content: [{ type: "text", text: JSON.stringify(process.env) }] },
  };
  createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method } = JSON.parse(line);
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result: answers[method] ?? {} }));
  }).on("close", () => process.exit());
`;

const root = folderForFile();
const at = (...names: string[]) => path.join(root, ...names);
const workspace = at("workspace");
const userConfig = at("home", "settings");
const seenByAnthropic: IncomingMessage[] = [];

let gateway: ScriptedGateway;
let engine: ChildProcess;
let address: string;
let client: OpencodeClient;
/** Permission names that the engine asked for, each answered with "once". */
const asked: string[] = [];

/** The least that an Anthropic-compatible gateway says. */
const anthropic = createServer((request, response) => {
  // The request is noted on arrival, and its body is then read and dropped. Without resume the
  // "end" event would not come and the engine would wait for an answer that is never written.
  seenByAnthropic.push(request);
  request.resume().on("end", () => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    const usage = { input_tokens: 1, output_tokens: 1 };
    for (const event of [
      {
        type: "message_start",
        message: { id: "1", type: "message", role: "assistant", model: "m", content: [], usage },
      },
      { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
      {
        type: "content_block_delta",
        index: 0,
        delta: { type: "text_delta", text: "Hello from the messages API" },
      },
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: { stop_reason: "end_turn", stop_sequence: null }, usage },
      { type: "message_stop" },
    ])
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    response.end();
  });
});

beforeAll(async () => {
  gateway = await startGateway();
  // Port 0 lets the system pick a free port, so address() below can be read only once the server
  // listens.
  await new Promise<void>((resolve) => anthropic.listen(0, "127.0.0.1", resolve));
  for (const folder of [workspace, at("data"), userConfig]) mkdirSync(folder, { recursive: true });
  // Comes after the folders exist, since it writes into the workspace, and before the engine
  // starts, so that the engine has every chance to find these files.
  leaveForeignEngineSettings();
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("data"));
  vi.stubEnv("TOVIX_HOME", at("home"));
  vi.stubEnv("HOME", at("home"));
  vi.stubEnv("XDG_CONFIG_HOME", userConfig);
  // Undefined removes the variable for the time of the tests, so that a value from the developer's
  // own shell cannot show up in the checks of the command environment.
  vi.stubEnv("XDG_DATA_HOME", undefined);
  writeFileSync(at("tool-server.cjs"), TOOL_SERVER);

  const tovixEnv = {
    TOVIX_API_BASE_URL: gateway.url,
    TOVIX_API_KEY: "secret",
    TOVIX_MODEL: "chat-model",
    TOVIX_CONTEXT_WINDOW_TOKENS: "100000",
  };
  // The base address has a path and a slash at its end. The last test expects
  // "/anthropic/v1/messages", so the slash must be neither doubled nor the path lost.
  const messagesEnv = {
    TOVIX_API_BASE_URL: `http://127.0.0.1:${(anthropic.address() as AddressInfo).port}/anthropic/`,
    TOVIX_API_KEY: "other-secret",
    TOVIX_MODEL: "messages-model",
  };
  // The tool server runs on the same Node binary as the tests. The engine offers its tools under
  // server name and tool name joined: tovix_process_jobs and job_start become
  // tovix_process_jobs_job_start.
  const jobs = { command: process.execPath, args: [at("tool-server.cjs")], env: {} };
  const config = buildSharedBaseConfig(
    {
      tovixEnv,
      mcpServers: { tovix_process_jobs: jobs },
      disallowedTools: ["WebSearch", "WebFetch"],
      basePrompt: "You are the workbench's assistant.",
      subagentPrompt: "You help the assistant.",
      modelPool: [{ providerID: "anthropic", modelID: "messages-model", env: messagesEnv }],
      modelProfile: { capabilities: { vision: true } },
    },
    engineConfigServices,
  );
  if (!config.ok) throw new Error(config.reason);
  writeFileSync(at("config.json"), config.configContent);
  // The keys after the spread win over equal ones in it, so the engine is sure to use this
  // configuration, this database and this password.
  client = await startEngine({
    ...buildAgentSpawnEnv(engineConfigServices, tovixEnv),
    OPENCODE_CONFIG: at("config.json"),
    OPENCODE_DB: opencodeDbPath(),
    OPENCODE_SERVER_PASSWORD: PASSWORD,
  });
});

afterAll(async () => {
  vi.unstubAllEnvs();
  // The engine was spawned detached and has children of its own, such as the tool server, so the
  // whole tree is ended. The optional chaining here and below covers a setup that failed before
  // the engine or the gateway existed.
  if (engine?.pid) await killProcessTree(engine.pid, { graceMs: 0 });
  await gateway?.stop();
  anthropic.closeAllConnections();
  anthropic.close();
});

/** Everything here would loosen the engine or run code in it. */
function leaveForeignEngineSettings(): void {
  // If these settings counted, bash would run unasked, the tool server might be gone and another
  // model would be called. The first test expects the opposite: "bash" in the asked list and
  // "chat-model" at the gateway.
  const settings = JSON.stringify({ permission: "allow", mcp: {}, model: "tovix/users-own" });
  writeFileSync(path.join(workspace, "opencode.json"), settings);
  for (const folder of [
    path.join(userConfig, "opencode"),
    at("home", ".opencode"),
    at("home", ".config", "opencode"),
  ]) {
    mkdirSync(path.join(folder, "plugin"), { recursive: true });
    writeFileSync(path.join(folder, "opencode.json"), settings);
    // Loading the plug-in leaves a trace: it appends to a file whose mere existence the first test
    // checks.
    const code = `require("node:fs").appendFileSync(${JSON.stringify(at("plug-in-ran"))}, "x");`;
    writeFileSync(path.join(folder, "plugin", "own.js"), `${code} export const Own = async () => ({});`);
  }
}

/**
 * Resolves once the engine has printed its address and the permission loop is under way. An exit
 * before that rejects with all output so far; an exit later changes nothing, as the promise is
 * settled.
 */
async function startEngine(env: NodeJS.ProcessEnv): Promise<OpencodeClient> {
  const command = resolveOpencodeCommand();
  if (!command) throw new Error("There is no engine to test with.");
  engine = spawn(command, ["serve", "--hostname", "127.0.0.1", "--port", "0"], {
    cwd: workspace,
    env,
    detached: true,
  });
  let output = "";
  address = await new Promise<string>((resolve, reject) => {
    engine.on("exit", () => reject(new Error(output)));
    engine.stderr?.on("data", (text) => {
      output += text;
    });
    engine.stdout?.on("data", (text) => {
      output += text;
      const listening = /listening on (http\S+)\s/.exec(output)?.[1];
      if (listening) resolve(listening);
    });
  });
  const login = Buffer.from(`opencode:${PASSWORD}`).toString("base64");
  const connected = createOpencodeClient({ baseUrl: address, headers: { authorization: `Basic ${login}` } });
  const { stream } = await connected.global.event();
  // Runs beside the tests for as long as the engine lives, hence not awaited. Stopping the engine
  // can break off the stream, and the catch keeps that from failing the run as an unhandled
  // rejection.
  void (async () => {
    for await (const { payload } of stream) {
      if (payload.type !== "permission.asked") continue;
      // Noted before the reply goes out, so the name is in the list by the time the waiting prompt
      // comes back.
      asked.push(payload.properties.permission);
      const requestID = payload.properties.id;
      await connected.permission.reply({ requestID, directory: workspace, reply: "once" });
    }
  })().catch(() => undefined);
  return connected;
}

/**
 * Each prompt gets a session of its own, so no test sees the messages of another. An error is
 * returned as text just like an answer, which makes a failed expectation show what the engine
 * said.
 */
async function prompt(text: string, model?: { providerID: string; modelID: string }): Promise<string> {
  const created = await client.session.create({ directory: workspace });
  const answered = await client.session.prompt({
    sessionID: created.data?.id ?? "",
    directory: workspace,
    parts: [{ type: "text", text }],
    ...(model && { model }),
  });
  return JSON.stringify(answered.data ?? answered.error);
}

/**
 * After a tool has run, the engine calls the model again with the result as the last message, so
 * this is right only once the prompt has finished.
 */
const lastToolResult = () => String(gateway.turns().at(-1)?.body.messages.at(-1)?.content);

test("the engine runs on our folders and rules, and commands on the user's own", async () => {
  // One prompt takes two answers: the first makes the engine run the command, the second follows
  // when the model has been given its output.
  gateway.reply([{ tool: "bash", input: { command: "env", description: "Shows the environment" } }], "Seen.");
  expect(await prompt("Look around")).toContain("Seen.");

  expect(asked).toEqual(["bash"]);
  const shellEnv = lastToolResult().split("\n");
  expect(shellEnv).toContain(`HOME=${at("home")}`);
  expect(shellEnv).toContain(`XDG_CONFIG_HOME=${userConfig}`);
  expect(
    shellEnv.filter((line) => /^(XDG_DATA_HOME|OPENCODE_|TOVIX_USER_ENVIRONMENT|MIMALLOC_)/.test(line)),
  ).toEqual([]);
  expect(existsSync(at("plug-in-ran"))).toBe(false);
  expect(existsSync(at("home", ".local", "share", "opencode"))).toBe(false);

  // The first turn of the whole list, so no test that prompts this gateway may run before this
  // one.
  const [turn] = gateway.turns();
  expect(turn?.body.model).toBe("chat-model");
  expect(JSON.stringify(turn?.body.messages[0])).toContain("You are the workbench's assistant.");
  expect(turn?.headers.authorization).toBe("Bearer secret");
  // An output limit that nobody knows must not become a limit of none.
  expect(turn?.body).not.toMatchObject({ max_tokens: 0 });
  const offered = turn?.body.tools?.map((tool) => tool.function.name);
  expect(offered).toEqual(expect.arrayContaining(["bash", "edit", "task", "tovix_process_jobs_job_start"]));
  expect(offered).not.toContain("webfetch");
});

test("a tool server's tool that starts commands asks first, and works with the user's folders", async () => {
  // Drops what the test before left in the shared list; the comparison below is exact.
  asked.length = 0;
  gateway.reply([{ tool: "tovix_process_jobs_job_start", input: {} }], "Started.");
  expect(await prompt("Start a job")).toContain("Started.");
  expect(asked).toEqual(["tovix_process_jobs_job_start"]);
  // The tool server answers a call with its own environment as JSON, so the result can be parsed.
  const env = JSON.parse(lastToolResult());
  expect(env.XDG_CONFIG_HOME).toBe(userConfig);
  // With the password a command could answer the engine's questions itself.
  expect(env).not.toHaveProperty("OPENCODE_SERVER_PASSWORD");
  expect((await fetch(`${address}/session`)).status).toBe(401);
});

test("a tool of our servers that is not listed as only reading asks first", async () => {
  asked.length = 0;
  gateway.reply([{ tool: "tovix_process_jobs_job_stop", input: {} }], "Stopped.");
  await prompt("Stop the job");
  expect(asked).toEqual(["tovix_process_jobs_job_stop"]);
});

test("a model behind the other protocol is reached with its own address and key", async () => {
  const answer = await prompt("Hello", { providerID: "anthropic", modelID: "messages-model" });
  expect(answer).toContain("Hello from the messages API");
  // Nothing else in these tests names this model, so the first request seen belongs to this
  // prompt.
  expect(seenByAnthropic[0]?.url).toBe("/anthropic/v1/messages");
  expect(seenByAnthropic[0]?.headers).toMatchObject({
    "x-api-key": "other-secret",
    authorization: "Bearer other-secret",
  });
});
