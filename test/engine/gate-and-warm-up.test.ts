/*
 * Runs the application's shared engine server against a scripted gateway and checks its warm-up,
 * the gate that holds back shell commands, and what is offered when the gate cannot be loaded.
 * Each test starts the server through one helper, which collects the engine's events; the tests
 * poll these because prompts are sent without waiting for an answer. Gateway and workspace are
 * shared, and no test may leave the file that the scripted command would make.
 */
import { existsSync, mkdirSync, mkdtempSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { resolveOpencodeCommand } from "../../src/main/config/index.ts";
import { buildSharedBaseConfig, prepareEngineHome } from "../../src/main/runtime/config/index.ts";
import { engineConfigServices } from "../../src/main/runtime/config/services-fixture.ts";
import { enginePluginPath } from "../../src/main/runtime/pool/engine-plugins.ts";
import {
  createOpencodeSdkSession,
  type EngineEvent,
  getSharedServer,
  resetSharedServer,
  warmUpEngine,
} from "../../src/main/runtime/server/index.ts";
import { folderForFile } from "../../src/shared/testing/folders.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";

const root = folderForFile();
const workspace = path.join(root, "workspace");
const made = path.join(workspace, "made.txt");
let gateway: ScriptedGateway;

beforeAll(async () => {
  mkdirSync(workspace);
  gateway = await startGateway();
});

afterAll(async () => {
  // The engine goes first, as it is the one that calls the gateway.
  await resetSharedServer();
  await gateway.stop();
});

/**
 * The gate's path is a parameter so that a test can name a file that does not exist.
 */
async function startEngine(toolGatePath = enginePluginPath("tool-gate")) {
  const tovixEnv = { TOVIX_API_BASE_URL: gateway.url, TOVIX_API_KEY: "secret", TOVIX_MODEL: "chat-model" };
  const config = buildSharedBaseConfig({ tovixEnv, toolGatePath }, engineConfigServices);
  const server = getSharedServer({
    serverCommand: resolveOpencodeCommand() ?? "",
    cwd: workspace,
    dataDir: path.join(root, "data", "opencode.db"),
    env: { PATH: process.env.PATH, HOME: root, ...prepareEngineHome(path.join(root, "data"), {}) },
    configContent: config.configContent ?? "",
  });
  const events: EngineEvent[] = [];
  // Listens before the start, so that early events are collected too.
  server.onEvent((_directory, event) => events.push(event));
  await server.ensureStarted();
  const client = server.clientFor(workspace);
  const sdk = createOpencodeSdkSession(client, workspace);
  // Filters the growing list anew on each call, which is what lets expect.poll see events that
  // come later.
  const seen = (type: string) =>
    events.filter((event) => event.type === type).map((event) => event.properties);
  // The command consists of a redirection alone, so a shell that ran it would create an empty
  // made.txt. Returns while the turn is still running; callers must wait for an event.
  async function askForRedirection(): Promise<string> {
    gateway.reply([{ tool: "bash", input: { command: "> made.txt" } }]);
    const { id } = (await sdk.create()) as { id: string };
    await sdk.promptAsync(id, { parts: [{ type: "text", text: "Make it." }] });
    return id;
  }
  return { server, client, sdk, model: config.model, seen, askForRedirection };
}

test("the warm-up's prompt is answered by no real model and leaves no session, nor one of an earlier start", async () => {
  const { server, client, model, seen } = await startEngine();
  // Two sessions test how leftovers are recognised: one in another folder has exactly the
  // warm-up's title and must go, one here merely contains that title and must stay.
  const elsewhere = server.clientFor(mkdtempSync(path.join(root, "other-")));
  await elsewhere.session?.create({ title: "tovix-warm-up-session" });
  await client.session?.create({ title: "About tovix-warm-up-session" });
  await warmUpEngine(server, workspace, model);
  // The answer did come, though the gateway got no request at all.
  expect(JSON.stringify(seen("message.part.updated"))).toContain("Ready");
  expect(seen("session.error")).toEqual([]);
  expect(gateway.requests).toEqual([]);
  expect(await client.session?.list?.({})).toMatchObject({
    data: [{ title: "About tovix-warm-up-session" }],
  });
  expect(await elsewhere.session?.list?.({})).toMatchObject({ data: [] });
});

test("a command that waits for the host is listed like the engine's requests, until its run is stopped", async () => {
  const { client, sdk, seen, askForRedirection } = await startEngine();
  const sessionID = await askForRedirection();
  await expect.poll(() => seen("permission.asked")).toHaveLength(1);
  const bash = gateway
    .turns()
    .at(-1)
    ?.body.tools?.find((tool) => tool.function.name === "bash");
  const description = { type: "string", description: expect.stringContaining("for the user") };
  expect(bash).toMatchObject({ function: { parameters: { properties: { description } } } });
  const request = { sessionID, permission: "bash", metadata: { command: "> made.txt" } };
  expect(await client.permission?.list?.({})).toMatchObject({ data: [request] });

  // Stopping the run must itself reject the waiting request. The "once" sent afterwards comes too
  // late and must neither bring the request back nor let the command run.
  await sdk.abort(sessionID);
  await expect.poll(() => seen("permission.replied")).toMatchObject([{ reply: "reject" }]);
  await sdk.respondPermission(sessionID, String(seen("permission.asked")[0]?.id), { reply: "once" });
  expect(await client.permission?.list?.({})).toMatchObject({ data: [] });
  expect(existsSync(made)).toBe(false);
});

test("an engine that cannot load the gate has no shell", async () => {
  const { seen, askForRedirection } = await startEngine(path.join(root, "missing.js"));
  await askForRedirection();
  await expect.poll(() => seen("session.idle")).not.toEqual([]);
  const offered = gateway
    .turns()
    .at(-1)
    ?.body.tools?.map((tool) => tool.function.name);
  // Shows that tools were offered at all; otherwise the missing bash would prove nothing.
  expect(offered).toContain("read");
  expect(offered).not.toContain("bash");
  expect(existsSync(made)).toBe(false);
});
