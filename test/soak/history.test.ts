import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type RunningApplication, removeFolders, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { seededRandom } from "../bench/seeded-random.ts";
import {
  channelLines,
  channelMessages,
  createGate,
  modelWords,
  pageWords,
  storedLines,
  untilQuiet,
  wordsIn,
} from "../bench/story.ts";

const STEPS = 4 * Number(process.env.TOVIX_SOAK_ROUNDS ?? 3);
const SLOW = { timeout: 60_000 };
const REFUSED: Step[] = [{ status: 400, message: "Refused by the script" }];
const GARBLED = "<tool_call><function=read></function></tool_call>";

/** What should be there of one request. */
interface Exchange {
  /** The user's messages. */
  readonly said: string[];
  /** The line of its answer, as `storedLines` tells it. */
  end: string;
  /** What the model must know, in this order. */
  readonly known: string[];
  /** What it may know: words of attempts that were cut off. */
  readonly perhaps: string[];
}

interface Walk {
  readonly gateway: ScriptedGateway;
  app: RunningApplication;
  sessionId: string;
  exchanges: Exchange[];
  /** A conversation is repaired silently once in ten minutes. */
  mayRepair: boolean;
  random(): number;
  word(kind: "ask" | "add" | "answer"): string;
}

function begin(walk: Walk): Exchange & { ask: string } {
  const ask = walk.word("ask");
  const exchange = { ask, said: [ask], end: "", known: [ask], perhaps: [] };
  walk.exchanges.push(exchange);
  return exchange;
}

async function send({ app, sessionId }: Walk, text: string): Promise<void> {
  expect(await app.client("sendMessage", text, undefined, sessionId)).toMatchObject({ ok: true });
}

/** Scripts the answer that completes an exchange. Gives the check of what the model was told for it. */
function answer(walk: Walk, exchange: Exchange): () => Promise<void> {
  const word = walk.word("answer");
  let told: string[] | undefined;
  walk.gateway.reply((request) => {
    told = modelWords(request);
    return `${word}.`;
  });
  return async () => {
    await expect.poll(() => told, SLOW).toBeDefined();
    const soFar = walk.exchanges.slice(0, walk.exchanges.indexOf(exchange) + 1);
    const known = soFar.flatMap((one) => one.known);
    const perhaps = soFar.flatMap((one) => one.perhaps).filter((one) => !known.includes(one));
    expect(told?.filter((one) => !perhaps.includes(one))).toEqual(known);
    exchange.known.push(word);
    exchange.end = `completed ${word}`;
    await untilQuiet(walk.app, walk.sessionId);
  };
}

/** A turn that has said its first words and goes on when it is released. */
async function hold(walk: Walk) {
  const exchange = begin(walk);
  const word = walk.word("answer");
  const gate = createGate();
  walk.gateway.reply([{ text: `${word}.` }, gate]);
  await send(walk, exchange.ask);
  await expect.poll(() => pageWords(walk.app), SLOW).toContain(word);
  const endAs = (end: string, memory: string[]) => {
    exchange.end = `${end} ${word}`;
    memory.push(word);
  };
  return { exchange, endAs, release: gate.open };
}

async function sendAndAnswer(walk: Walk): Promise<void> {
  const exchange = begin(walk);
  const answered = answer(walk, exchange);
  await send(walk, exchange.ask);
  await answered();
}

async function tryAgain(walk: Walk, exchange: Exchange): Promise<void> {
  const answered = answer(walk, exchange);
  expect(await walk.app.client("retryLastMessage", walk.sessionId)).toMatchObject({ ok: true });
  await answered();
}

async function reload({ app }: Walk): Promise<void> {
  await app.page.reload();
  await app.page.waitForFunction(() => document.documentElement.dataset.ready === "true");
}

async function restart(walk: Walk, end: "kill" | "stop"): Promise<void> {
  await walk.app[end]();
  walk.app = await startApplication({ gatewayUrl: walk.gateway.url, folders: walk.app.folders });
  walk.mayRepair = true;
}

/** Ends the application in mid-answer, every other time with a message in the queue. */
async function cutOff(walk: Walk, end: "kill" | "stop"): Promise<Exchange | null> {
  const { exchange, endAs } = await hold(walk);
  endAs(end === "kill" ? "outcome_unknown" : "interrupted", exchange.perhaps);
  const waiting = walk.random() < 0.5 ? begin(walk) : null;
  const answered = waiting && answer(walk, waiting);
  if (waiting) await send(walk, waiting.ask);
  await restart(walk, end);
  await answered?.();
  return waiting ? null : exchange;
}

const ACTIONS: Readonly<Record<string, (walk: Walk) => Promise<unknown>>> = {
  send: sendAndAnswer,
  reload,
  kill: (walk) => cutOff(walk, "kill"),

  async queue(walk) {
    const { exchange, endAs, release } = await hold(walk);
    const waiting = begin(walk);
    const answered = answer(walk, waiting);
    await send(walk, waiting.ask);
    endAs("completed", exchange.known);
    release();
    await answered();
  },

  async steer(walk) {
    const { exchange, endAs, release } = await hold(walk);
    const added = walk.word("add");
    const answered = answer(walk, exchange);
    const steered = await walk.app.client("steerMessage", added, undefined, walk.sessionId);
    expect(steered).toMatchObject({ steered: true });
    endAs("completed", exchange.known);
    exchange.said.push(added);
    exchange.known.push(added);
    release();
    await answered();
  },

  async stop(walk) {
    const { exchange, endAs } = await hold(walk);
    await walk.app.client("interrupt", walk.sessionId);
    endAs("interrupted", exchange.perhaps);
  },

  async retry(walk) {
    const exchange = begin(walk);
    walk.gateway.reply(REFUSED);
    await send(walk, exchange.ask);
    exchange.end = "failed";
    await compare(walk);
    if (walk.random() < 0.75) await tryAgain(walk, exchange);
  },

  async repair(walk) {
    if (!walk.mayRepair) return;
    walk.mayRepair = false;
    walk.gateway.reply(GARBLED);
    await sendAndAnswer(walk);
  },

  async rewind(walk) {
    if (walk.exchanges.length === 0) await sendAndAnswer(walk);
    const { app, sessionId, exchanges } = walk;
    const place = Math.max(0, exchanges.length - 1 - Math.floor(walk.random() * 3));
    const answers = (await channelMessages(app, sessionId)).filter(({ role }) => role === "assistant");
    const rewound = app.client("rewindSession", sessionId, answers[place]?.turnId ?? "");
    exchanges.splice(place);
    if (walk.random() < 0.5) await sendAndAnswer(walk);
    expect(await rewound).toMatchObject({ ok: true });
    // The page follows only a rewind that it asked for itself.
    await reload(walk);
  },

  async archive(walk) {
    const { app, sessionId } = walk;
    const { exchange, endAs } = await hold(walk);
    await send(walk, walk.word("ask"));
    expect(await app.client("archiveSession", sessionId)).toEqual({ ok: true });
    endAs("interrupted", exchange.perhaps);
    await compareRecords(walk);
    const created = await app.client("createSession", "Next");
    Object.assign(walk, { sessionId: created.ok && created.session.id, exchanges: [], mayRepair: true });
    await reload(walk);
  },

  async quit(walk) {
    const stopped = await cutOff(walk, "stop");
    if (stopped && walk.random() < 0.5) await tryAgain(walk, stopped);
  },

  /** The message may be nowhere, not delivered, or with the engine: never without a word about it. */
  async killWhileSending(walk) {
    const { gateway, sessionId } = walk;
    const ask = walk.word("ask");
    let isScriptLeft = true;
    let afterwards: Step[] | null = null;
    gateway.reply(() => {
      isScriptLeft = false;
      return afterwards ?? [createGate()];
    });
    const sent = walk.app.client("sendMessage", ask, undefined, sessionId).catch(() => null);
    await pause(walk.random() * 40);
    await restart(walk, "kill");
    const [said, end = ""] = storedLines(walk.app, sessionId).slice(-2);
    if (said === ask) {
      expect(end).toMatch(/^(blocked|outcome_unknown)$/);
      walk.exchanges.push({ said: [ask], end, known: [], perhaps: end === "blocked" ? [] : [ask] });
    } else expect(await sent).toBeNull();
    if (!isScriptLeft) return;
    // The script that nobody asked for answers the next message.
    afterwards = REFUSED;
    const next = begin(walk);
    next.end = "failed";
    await send(walk, next.ask);
  },
};

async function compareRecords({ app, sessionId, exchanges }: Walk): Promise<string[]> {
  await untilQuiet(app, sessionId);
  const lines = exchanges.flatMap(({ said, end }) => [...said, end]);
  expect(storedLines(app, sessionId)).toEqual(lines);
  expect(await channelLines(app, sessionId)).toEqual(lines.slice(-200));
  return lines;
}

/** The page loads the end of a long conversation, and also shows what was said before added words. */
async function compare(walk: Walk): Promise<void> {
  const words = wordsIn(await compareRecords(walk));
  const interim = walk.exchanges.flatMap(({ known }) => known).filter((word) => !words.includes(word));
  const shown = async () => (await pageWords(walk.app)).filter((word) => !interim.includes(word)).slice(-12);
  await expect.poll(shown, SLOW).toEqual(words.slice(-12));
}

test(`store, channel, page and model hold what happened, over ${STEPS} random steps`, async () => {
  const seed = Number(process.env.TOVIX_SOAK_SEED ?? Date.now() % 100_000);
  console.log(`TOVIX_SOAK_SEED=${seed}`);
  const gateway = await startGateway();
  const app = await startApplication({ gatewayUrl: gateway.url });
  let words = 0;
  const walk: Walk = {
    gateway,
    app,
    sessionId: (await app.client("getFullState")).activeSessionId ?? "",
    exchanges: [],
    mayRepair: true,
    random: seededRandom(seed),
    word: (kind) => `${kind}-${++words}`,
  };
  const taken: string[] = [];
  try {
    // Drawn like cards, so that a short walk meets many actions.
    const deck: string[] = [];
    while (taken.length < STEPS) {
      if (deck.length === 0) deck.push(...Object.keys(ACTIONS), "rewind");
      const [name = ""] = deck.splice(Math.floor(walk.random() * deck.length), 1);
      taken.push(name);
      await ACTIONS[name]?.(walk);
      await compare(walk);
    }
    await sendAndAnswer(walk);
  } finally {
    console.log(taken.join(" "));
    await walk.app.stop();
    await gateway.stop();
    removeFolders(app.folders);
  }
});
