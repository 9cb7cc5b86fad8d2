/*
 * Measures what the equipment of a conversation costs: the capability checks and identity token of
 * a send, the plug-in hooks around a tool call, and the start and memory of the tool servers.
 * Plug-ins and servers are taken as built scripts from the dist folder, which must exist before
 * this module loads. The run points the environment at a temporary folder first, because
 * identities are registered there, and sends before it calls tools, so that the calling session
 * already has its identity.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { createCapabilities } from "../src/main/capabilities/index.ts";
import { PROJECT_ROOT } from "../src/main/config/index.ts";
import {
  buildOpencodeRuntimeIdentityConfig,
  grantOpencodeRuntimeIdentity,
  runtimeIdentityRegistryPath,
} from "../src/main/runtime-identity/index.ts";
import { loadBundledRegistry } from "../src/main/skills/index.ts";
import { type Figure, median, rounded } from "./figures.ts";
import { memoryOf, processorTimeOf } from "./process-figures.ts";

const CONVERSATIONS = 100;
const MESSAGE =
  "Read the attached report, compare its figures with last year's and write a short memo. ".repeat(6);

const built = (folder: string) =>
  readdirSync(path.join(PROJECT_ROOT, "dist", folder))
    .filter((name) => name.endsWith(".js"))
    .map((name) => path.join(PROJECT_ROOT, "dist", folder, name));

async function medianTime(work: (round: number) => unknown): Promise<number> {
  const times: number[] = [];
  // 200 rounds for 100 conversations: the first half grants each session its identity, the second
  // half does so again while all hundred are registered.
  for (let round = 0; round < 2 * CONVERSATIONS; round += 1) {
    const start = performance.now();
    await work(round);
    times.push(performance.now() - start);
  }
  return median(times);
}

/**
 * Follows one send through: four capability questions about the same request, then an identity for
 * the session, which is built into the runtime configuration and granted under the same id.
 */
function timeOfSend(workspace: string): Promise<number> {
  const capabilities = createCapabilities({ loadBundledRegistry });
  const activeSkillIds = capabilities.listSkillCapabilityGraph().map(({ id }) => id);
  return medianTime((round) => {
    const request = { text: `${MESSAGE}${round}`, files: [{ name: "report.pdf" }] };
    capabilities.planCapabilityReadiness(request);
    capabilities.shouldInjectCapabilityContext(request);
    capabilities.recommendSkillCapabilityGraph(request);
    capabilities.compactCapabilityContext(request);
    // Round 37 and round 137 both belong to session-37.
    const sessionId = `session-${round % CONVERSATIONS}`;
    const runtimeIdentity = buildOpencodeRuntimeIdentityConfig(sessionId, workspace, { activeSkillIds });
    grantOpencodeRuntimeIdentity(
      { sessionId, spawnOptions: { runtimeIdentity } },
      { sessionID: sessionId },
      {},
    );
  });
}

type Hooks = Record<string, ((call: object, output: object) => Promise<void>) | undefined>;

// Loaded with this file: once it runs, the loader of the benchmarks is closed.
const FACTORIES = new Set<(input: object) => Promise<Hooks>>();
for (const file of built("engine-plugins")) {
  const plugin: Record<string, (input: object) => Promise<Hooks>> = await import(pathToFileURL(file).href);
  // The set keeps a factory once even if a module exports it under two names; otherwise its hooks
  // would run twice in every call.
  for (const factory of Object.values(plugin)) FACTORIES.add(factory);
}

/** All built plug-ins before and after a call of the broker, here in Node.js. */
async function timeOfToolCall(directory: string): Promise<number> {
  const plugins: Hooks[] = [];
  // The plug-ins are created once, outside the clock, so the figure holds their hooks and not
  // their start.
  for (const factory of FACTORIES) plugins.push(await factory({ directory, worktree: directory }));
  return medianTime(async (round) => {
    // The query changes with the round, so no two calls have the same arguments. Call and output
    // share this one object.
    const args = { query: String(round) };
    const call = {
      tool: "tovix_tool_broker_tovix_capability_list",
      sessionID: "session-0",
      callID: `call-${round}`,
      args,
    };
    // The hooks run one after another, each awaited, so their times add up. A plug-in without this
    // hook is passed over.
    for (const hooks of plugins) await hooks["tool.execute.before"]?.(call, { args });
    // New for each round, so that a change made by one round's hooks does not carry over into the
    // next.
    const result = { content: [{ type: "text", text: `${MESSAGE}${round}` }] };
    for (const hooks of plugins) await hooks["tool.execute.after"]?.(call, result);
  });
}

async function costOfToolServers(folder: string): Promise<{ memory: number; startTime: number }> {
  const cost = { memory: 0, startTime: 0 };
  // That one runs only for a system that was learned, and does not start without its folder.
  for (const script of built("tool-servers").filter((file) => !file.endsWith("web-system.js"))) {
    const env = { TOVIX_USER_DATA_DIR: folder };
    const transport = new StdioClientTransport({
      command: process.execPath,
      args: [script],
      env,
      cwd: folder,
    });
    const client = new Client({ name: "bench", version: "1" });
    await client.connect(transport);
    // The answer shows that the server is up and has its tools ready; measured any sooner, it
    // might still be loading.
    await client.listTools();
    // Both figures have to be read before the client closes, since the process ends with it. The
    // transport gives null where there is no process, which is passed on as undefined.
    cost.memory += memoryOf(transport.pid ?? undefined);
    cost.startTime += processorTimeOf(transport.pid ?? undefined);
    // Each server is closed before the next one starts, so the result is a sum of single servers
    // and not a reading of all at once.
    await client.close();
  }
  return cost;
}

/** What identity, capabilities, plug-ins and tool servers cost, with a hundred conversations that hold a token. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "equipment-"));
  // The old object is kept and a copy takes its place, so the finally block can restore the
  // environment whole, with no trace of the two variables.
  const environment = process.env;
  process.env = { ...environment, TOVIX_USER_DATA_DIR: folder };
  // Asked for after the data folder is set, so that the path is worked out with the temporary
  // folder in the environment.
  process.env.TOVIX_RUNTIME_IDENTITY_REGISTRY = runtimeIdentityRegistryPath();
  try {
    const send = await timeOfSend(folder);
    const toolCall = await timeOfToolCall(folder);
    const { memory, startTime } = await costOfToolServers(folder);
    return rounded(
      [
        { name: "token and capabilities of a send, ms (goal: at most 5)", value: send },
        { name: "plug-ins around a tool call without hooks, ms (goal: at most 5)", value: toolCall },
        { name: "tool servers of one workspace after their start, MB (goal: under 150)", value: memory },
        { name: "  their start, ms of processor time", value: startTime },
      ],
      2,
    );
  } finally {
    process.env = environment;
    rmSync(folder, { recursive: true, force: true });
  }
}
