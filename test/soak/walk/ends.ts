import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import type { Step } from "../../bench/gateway.ts";
import { createGate, storedLines } from "../../bench/story.ts";
import { answer, begin, hold, REFUSED, send, tryAgain } from "./exchanges.ts";
import { type Action, type Exchange, restart, type Walk } from "./walk.ts";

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

/** The ways in which the application ends over a message. */
export const END_ACTIONS: Readonly<Record<string, Action>> = {
  kill: (walk) => cutOff(walk, "kill"),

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
      walk.exchanges.push({ said: [ask], end, known: [], perhaps: [ask] });
    } else expect(await sent).toBeNull();
    if (!isScriptLeft) return;
    // The script that nobody asked for answers the next message.
    afterwards = REFUSED;
    const next = begin(walk);
    next.end = "failed";
    await send(walk, next.ask);
  },
};
