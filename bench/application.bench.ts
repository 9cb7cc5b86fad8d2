/*
 * Compares how soon a prompt reaches the model through the application and through an engine
 * driven over HTTP, then times streamed text on its way to the screen and reads the memory of the
 * processes. One scripted gateway plays the model for both sides, so its record of a request's
 * arrival ends each measurement. The direct drive calls back into the application between its own
 * prompts and returns both series. Memory is read last, when the application has been through all
 * these turns.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { bindRuntimePaths, findBundledOpencodeBinary } from "../src/main/config/index.ts";
import type { ApplicationFolders, RunningApplication } from "../test/bench/application.ts";
import { DirectEngine } from "../test/bench/direct-engine.ts";
import type { ScriptedGateway } from "../test/bench/gateway.ts";
import { type Figure, median, rounded } from "./figures.ts";
import { memoryOf, sumOverChildren } from "./process-figures.ts";
import { BROWSER, ENGINE, enterToRequest, untilEngineRests, withWorkbench } from "./workbench.ts";

/**
 * The direct engine gets twice as many prompts: 0 to 29 alternate with the application, 30 to 59
 * follow one another without a rest.
 */
const MESSAGES = 30;
/**
 * Must lie between 11 and 1000: the marks have three digits, and the wait for the last one tries
 * its number bare or with a single zero in front.
 */
const PIECES = 60;
/** Wall-clock time that page, gateway and this process agree on. */
const now = () => performance.timeOrigin + performance.now();

/** What the user waits for, beside the same engine driven directly over HTTP. */
export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    const { pid } = app.process;
    await untilEngineRests(app);
    const direct = await driveDirectly(app.folders, gateway, () => enterToRequest(app, gateway));
    // One wait per message of the application. The first is reported by itself and left out of the
    // median.
    const requests = direct.between;
    const chunks = await chunksToScreen(app, gateway);
    const memory = [
      { name: "memory of the main process, MB", value: memoryOf(pid) },
      {
        name: "memory of the engine with its tool servers, MB",
        value: sumOverChildren(pid, ENGINE, memoryOf),
      },
      { name: "memory of the browser, MB", value: sumOverChildren(pid, BROWSER, memoryOf) },
    ];
    return rounded([
      {
        name: "first Enter to the model request, after the warm-up, ms (goal: at most 200)",
        value: requests[0] ?? Number.NaN,
      },
      { name: "the same with the engine driven directly, started with the prompt, ms", value: direct.first },
      { name: "later Enter to the model request, median, ms", value: median(requests.slice(1)) },
      {
        name: "the same with the engine driven directly, in turns with the application, median, ms (goal: at most 30 less)",
        value: direct.later,
      },
      { name: "the same, driven directly without a rest between turns, median, ms", value: direct.restless },
      { name: "model chunk to its text on the screen, median, ms (goal: under 100)", value: median(chunks) },
      { name: "the same, slowest, ms (goal: under 100)", value: Math.max(...chunks) },
      ...memory,
    ]);
  });
}

/** Each piece has a number of its own; the page notes when it first stands in the conversation. */
async function chunksToScreen(app: RunningApplication, gateway: ScriptedGateway): Promise<number[]> {
  const sent: number[] = [];
  const text = Array.from({ length: PIECES }, (_, index) => `<${String(index).padStart(3, "0")}>`).join("");
  // The times are pushed in the order of the pieces, so the index in sent is also the number in
  // the mark.
  gateway.reply([{ text, pieces: PIECES, everyMs: 40, onPiece: () => sent.push(now()) }]);
  // Has to be in place before the message is said, or early marks would get too late a time. The
  // function runs in the page and cannot reach this module's now, so it repeats the sum; the
  // global carries the times to the second evaluate.
  await app.page.evaluate(() => {
    const list = document.querySelector(".session-messages.is-active");
    const seen: Record<string, number> = {};
    Object.assign(globalThis, { seen });
    new MutationObserver(() => {
      // Every change scans the whole text again, and ??= keeps the first time of a mark. Observers
      // run before the browser paints, so this is when the text enters the document.
      for (const [mark] of (list?.textContent ?? "").matchAll(/<\d{3}>/g))
        seen[mark] ??= performance.timeOrigin + performance.now();
    }).observe(list ?? document.body, { childList: true, subtree: true, characterData: true });
  });
  await app.say("Count.");
  await gateway.nextTurn();
  // With 60 pieces the last mark is <059>, which the second locator finds. Once it is visible, the
  // times can be collected.
  await app.page
    .getByText(`<${PIECES - 1}>`)
    .or(app.page.getByText(`<0${PIECES - 1}>`))
    .first()
    .waitFor();
  const seen = await app.page.evaluate(
    () => (globalThis as unknown as { seen: Record<string, number> }).seen,
  );
  // A mark that was never seen gives NaN, which also turns the slowest figure into NaN instead of
  // passing unnoticed.
  return sent.map((at, index) => (seen[`<${String(index).padStart(3, "0")}>`] ?? Number.NaN) - at);
}

/**
 * In turns with something else, so that whatever else the machine does slows both down alike. An engine that has rested is slower
 * than one that has just answered, so it is asked without a rest too.
 */
async function driveDirectly(
  folders: ApplicationFolders,
  gateway: ScriptedGateway,
  inTurnsWith: () => Promise<number>,
): Promise<{ first: number; later: number; restless: number; between: readonly number[] }> {
  const directory = path.join(folders.root, "direct");
  mkdirSync(directory);
  // The direct engine gets a data folder of its own but shares the home and documents folders with
  // the application.
  bindRuntimePaths({ userData: directory, home: folders.home, documents: folders.documents });
  const provider = {
    npm: "@ai-sdk/openai-compatible",
    name: "Direct",
    options: { baseURL: gateway.url, apiKey: "test-key" },
    models: { "scripted-model": {} },
  };
  const engine = new DirectEngine(findBundledOpencodeBinary() ?? "", {
    model: "tovix/scripted-model",
    // By this name it is spared the list of makers' models, as the application's engine is.
    provider: { tovix: provider },
    permission: { "*": "ask" },
  });
  const waits: number[] = [];
  const between: number[] = [];
  let idle = () => undefined as unknown;
  // The handler is set once and calls whatever idle holds at that moment; each round puts its own
  // resolver there.
  engine.onEvent = ({ type }) => type === "session.idle" && idle();
  try {
    let sessionID = "";
    for (let count = 0; count < 2 * MESSAGES; count += 1) {
      // Must be over before the gateway is asked for its next turn, or the application's request
      // would be taken for the direct one.
      if (count < MESSAGES) between.push(await inTurnsWith());
      const request = gateway.nextTurn();
      // Made before the prompt goes out, so that a quick end of the turn is not missed.
      const ended = new Promise((resolve) => {
        idle = () => resolve(null);
      });
      // Taken before the client is asked for, so the first wait also holds the engine's start and
      // the creation of the session. Later rounds reuse that session.
      const pressed = now();
      const client = await engine.client();
      sessionID ||= (await client.session.create({ directory })).data?.id ?? "";
      await client.session.promptAsync({
        sessionID,
        directory,
        parts: [{ type: "text", text: `Message ${count}` }],
      });
      // The gateway's time counts from this process's time origin, while pressed is wall-clock
      // time, so the origin is added.
      waits.push(performance.timeOrigin + (await request).at - pressed);
      // The next prompt waits for this, so that it does not meet a session that is still
      // answering.
      await ended;
    }
  } finally {
    engine.stop();
  }
  // Index 0 is the cold start, 1 to 29 are the prompts in turns with the application, and 30 to 59
  // those without a rest.
  return {
    first: waits[0] ?? Number.NaN,
    later: median(waits.slice(1, MESSAGES)),
    restless: median(waits.slice(MESSAGES)),
    between,
  };
}
