import { setTimeout as pause } from "node:timers/promises";
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../test/bench/application.ts";
import { type ScriptedGateway, startGateway } from "../test/bench/gateway.ts";
import { processorTimeOf, sumOverChildren } from "./process-figures.ts";

/** What the engine's command line holds, and what the browser's does. */
export const ENGINE = /\0serve\0/;
export const BROWSER = /--user-data-dir=/;

/** Runs the real application with a scripted model, and leaves nothing behind. */
export async function withWorkbench<Result>(
  use: (app: RunningApplication, gateway: ScriptedGateway) => Promise<Result>,
  folders = makeFolders(),
): Promise<Result> {
  const gateway = await startGateway();
  let app: RunningApplication | undefined;
  try {
    app = await startApplication({ gatewayUrl: gateway.url, folders });
    return await use(app, gateway);
  } finally {
    await app?.stop();
    await gateway.stop();
    removeFolders(folders);
  }
}

/** Waits for the end of the warm-up: the engine runs, and has had next to nothing to do for a second. */
export async function untilEngineRests({ process: { pid } }: RunningApplication): Promise<void> {
  for (let seconds = 0; seconds < 30; seconds += 1) {
    const before = sumOverChildren(pid, ENGINE, processorTimeOf);
    await pause(1000);
    if (sumOverChildren(pid, ENGINE, processorTimeOf) - before < 30) return;
  }
}

/** Sends each conversation its messages, all at once, and answers the texts that its turns ended with. */
export function converse(
  { page }: RunningApplication,
  messages: Readonly<Record<string, readonly string[]>>,
): Promise<{ sessionId: string; answer: string }[]> {
  return page.evaluate(async (bySession) => {
    const client = globalThis.assistantClient;
    const count = Object.values(bySession).flat().length;
    const ends: { sessionId: string; answer: string }[] = [];
    const ended = new Promise((resolve) => {
      client.onRuntimeEvents(({ sessionId, events }) => {
        for (const { type, payload } of events) {
          if (!/^turn\.(?:completed|failed|stalled|interrupted)$/.test(type)) continue;
          ends.push({ sessionId, answer: String((payload as { assistant?: unknown }).assistant) });
        }
        if (ends.length === count) resolve(null);
      });
    });
    await Promise.all(
      Object.entries(bySession).map(async ([sessionId, texts]) => {
        for (const text of texts) {
          const sent = await client.sendMessage(text, undefined, sessionId);
          if (!sent.ok) throw new Error(`A message was refused: ${JSON.stringify(sent)}`);
        }
      }),
    );
    await ended;
    return ends;
  }, messages);
}

export async function createConversation(app: RunningApplication): Promise<string> {
  const created = await app.client("createSession");
  if (!created.ok) throw new Error(`No conversation was made: ${created.error}`);
  return created.session.id;
}

/** Sends a message from the composer and waits for its answer. Answers the time until the model was asked, in ms. */
export async function enterToRequest(app: RunningApplication, gateway: ScriptedGateway): Promise<number> {
  const input = app.page.locator("#promptInput");
  await input.fill(`Message ${gateway.turns().length}`);
  const request = gateway.nextTurn();
  const pressed = await input.evaluate((element) => {
    element.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
    return performance.timeOrigin + performance.now();
  });
  const arrived = performance.timeOrigin + (await request).at;
  await app.page.locator("#interruptBtn").waitFor({ state: "hidden" });
  return arrived - pressed;
}

/** The page itself tells of the end: to ask it again and again would be work for it, too. */
export async function turnOnScreen(app: RunningApplication): Promise<void> {
  const ended = app.page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        const stop = document.querySelector<HTMLElement>("#interruptBtn");
        let hasBegun = false;
        const observer = new MutationObserver(() => {
          hasBegun ||= stop?.hidden === false;
          if (hasBegun && stop?.hidden) resolve();
        });
        observer.observe(stop ?? document.body, { attributes: true });
      }),
  );
  await app.say("Tell me everything.");
  await ended;
}
