import { mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { bindRuntimePaths, findBundledOpencodeBinary } from "../src/main/config/index.ts";
import {
  type ApplicationFolders,
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../test/bench/application.ts";
import { DirectEngine } from "../test/bench/direct-engine.ts";
import { type ScriptedGateway, startGateway } from "../test/bench/gateway.ts";

const MESSAGES = 12;
const PIECES = 60;
/** Wall-clock time that page, gateway and this process agree on. */
const now = () => performance.timeOrigin + performance.now();
const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

/** What the user waits for, beside the same engine driven directly over HTTP. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const gateway = await startGateway();
  const folders = makeFolders();
  const started = now();
  const app = await startApplication({ gatewayUrl: gateway.url, folders });
  const usable = now() - started;
  try {
    const requests: number[] = [];
    for (let count = 0; count < MESSAGES; count += 1)
      requests.push(await enterToRequest(app, gateway, count));
    const chunks = await chunksToScreen(app, gateway);
    const memory = memoryOf(app.process.pid);
    const direct = await driveDirectly(folders, gateway);
    return [
      { name: "process start to a usable window, ms (goal: under 1500)", value: usable },
      { name: "first Enter to the model request, ms", value: requests[0] ?? Number.NaN },
      { name: "the same with the engine driven directly, started with the prompt, ms", value: direct.first },
      { name: "later Enter to the model request, median, ms", value: median(requests.slice(1)) },
      {
        name: "the same with the engine driven directly, median, ms (goal: at most 30 less)",
        value: direct.later,
      },
      { name: "model chunk to its text on the screen, median, ms (goal: under 100)", value: median(chunks) },
      { name: "the same, slowest, ms", value: Math.max(...chunks) },
      { name: "memory of the main process, MB", value: memory },
    ].map(({ name, value }) => ({ name, value: Number(value.toFixed(1)) }));
  } finally {
    await app.stop();
    await gateway.stop();
    removeFolders(folders);
  }
}

async function enterToRequest(
  app: RunningApplication,
  gateway: ScriptedGateway,
  count: number,
): Promise<number> {
  const input = app.page.locator("#promptInput");
  await input.fill(`Message ${count}`);
  const request = gateway.nextTurn();
  const pressed = await input.evaluate((element) => {
    element.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
    return performance.timeOrigin + performance.now();
  });
  const arrived = performance.timeOrigin + (await request).at;
  await app.page.locator("#interruptBtn").waitFor({ state: "hidden" });
  return arrived - pressed;
}

/** Each piece has a number of its own; the page notes when it first stands in the conversation. */
async function chunksToScreen(app: RunningApplication, gateway: ScriptedGateway): Promise<number[]> {
  const sent: number[] = [];
  const text = Array.from({ length: PIECES }, (_, index) => `<${String(index).padStart(3, "0")}>`).join("");
  gateway.reply([{ text, pieces: PIECES, everyMs: 40, onPiece: () => sent.push(now()) }]);
  await app.page.evaluate(() => {
    const list = document.querySelector(".session-messages.is-active");
    const seen: Record<string, number> = {};
    Object.assign(globalThis, { seen });
    new MutationObserver(() => {
      for (const [mark] of (list?.textContent ?? "").matchAll(/<\d{3}>/g))
        seen[mark] ??= performance.timeOrigin + performance.now();
    }).observe(list ?? document.body, { childList: true, subtree: true, characterData: true });
  });
  await app.say("Count.");
  await gateway.nextTurn();
  await app.page
    .getByText(`<${PIECES - 1}>`)
    .or(app.page.getByText(`<0${PIECES - 1}>`))
    .first()
    .waitFor();
  const seen = await app.page.evaluate(
    () => (globalThis as unknown as { seen: Record<string, number> }).seen,
  );
  return sent.map((at, index) => (seen[`<${String(index).padStart(3, "0")}>`] ?? Number.NaN) - at);
}

async function driveDirectly(
  folders: ApplicationFolders,
  gateway: ScriptedGateway,
): Promise<{ first: number; later: number }> {
  const directory = path.join(folders.root, "direct");
  mkdirSync(directory);
  bindRuntimePaths({ userData: directory, home: folders.home, documents: folders.documents });
  const provider = {
    npm: "@ai-sdk/openai-compatible",
    name: "Direct",
    options: { baseURL: gateway.url, apiKey: "test-key" },
    models: { "scripted-model": {} },
  };
  const engine = new DirectEngine(findBundledOpencodeBinary() ?? "", {
    model: "direct/scripted-model",
    provider: { direct: provider },
    permission: { "*": "ask" },
  });
  const waits: number[] = [];
  let idle = () => undefined as unknown;
  engine.onEvent = ({ type }) => type === "session.idle" && idle();
  try {
    let sessionID = "";
    for (let count = 0; count < MESSAGES; count += 1) {
      const request = gateway.nextTurn();
      const ended = new Promise((resolve) => {
        idle = () => resolve(null);
      });
      const pressed = now();
      const client = await engine.client();
      sessionID ||= (await client.session.create({ directory })).data?.id ?? "";
      await client.session.promptAsync({
        sessionID,
        directory,
        parts: [{ type: "text", text: `Message ${count}` }],
      });
      waits.push(performance.timeOrigin + (await request).at - pressed);
      await ended;
    }
  } finally {
    engine.stop();
  }
  return { first: waits[0] ?? Number.NaN, later: median(waits.slice(1)) };
}

function memoryOf(pid: number | undefined): number {
  if (process.platform !== "linux") return Number.NaN;
  const status = readFileSync(`/proc/${pid}/status`, "utf8");
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024;
}
