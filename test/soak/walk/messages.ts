/*
 * Plays the ways a message can meet a turn that is running, stopped, refused or garbled, and notes
 * in the exchange what should be left of it. Replies are scripted before the message that uses
 * them, and expected words are entered before the check that reads them.
 */
import { expect } from "vitest";
import { compare } from "./compare.ts";
import { answer, begin, hold, REFUSED, send, sendAndAnswer, tryAgain } from "./exchanges.ts";
import type { Action } from "./walk.ts";

const GARBLED = "<tool_call><function=read></function></tool_call>";

/** The ways in which a message meets a turn. */
export const MESSAGE_ACTIONS: Readonly<Record<string, Action>> = {
  send: sendAndAnswer,

  async queue(walk) {
    const { complete } = await hold(walk);
    const waiting = begin(walk);
    const answered = answer(walk, waiting);
    await send(walk, waiting.ask);
    complete();
    await answered();
  },

  async steer(walk) {
    const { exchange, complete } = await hold(walk);
    const added = walk.word("add");
    const answered = answer(walk, exchange);
    const steered = await walk.app.client("steerMessage", added, undefined, walk.sessionId);
    expect(steered).toMatchObject({ steered: true });
    complete();
    // `complete` has already entered the first answer's word, so `known` reads ask, answer, add,
    // the order in which the model must be told them.
    exchange.said.push(added);
    exchange.known.push(added);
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
    // Scripted ahead of the real answer, so the model's first reply is the garbled one and only
    // the second is expected in the records.
    walk.gateway.reply(GARBLED);
    await sendAndAnswer(walk);
  },
};
