import { expect, vi } from "vitest";
import type { ModelRequest, Step } from "../../bench/gateway.ts";
import { createGate, modelWords, pageWords, untilQuiet } from "../../bench/story.ts";
import { type Exchange, SLOW, type Walk } from "./walk.ts";

export const REFUSED: Step[] = [{ status: 400, message: "Refused by the script" }];

export function begin(walk: Walk): Exchange & { ask: string } {
  const ask = walk.word("ask");
  const exchange = { ask, said: [ask], end: "", known: [ask], perhaps: [] };
  walk.exchanges.push(exchange);
  return exchange;
}

export async function send({ app, sessionId }: Walk, text: string): Promise<void> {
  expect(await app.client("sendMessage", text, undefined, sessionId)).toMatchObject({ ok: true });
}

/**
 * Scripts the answer that completes an exchange. Gives the check of what the model was told for it, which waits for
 * the conversation to rest and answers the model's request.
 */
export function answer(walk: Walk, exchange: Exchange, onRequest?: () => void): () => Promise<ModelRequest> {
  const word = walk.word("answer");
  const requests: ModelRequest[] = [];
  walk.gateway.reply((request) => {
    requests.push(request);
    onRequest?.();
    return `${word}.`;
  });
  return async () => {
    const request = await vi.waitUntil(() => requests[0], SLOW);
    const soFar = walk.exchanges.slice(0, walk.exchanges.indexOf(exchange) + 1);
    const known = soFar.flatMap((one) => one.known);
    const perhaps = soFar.flatMap((one) => one.perhaps).filter((one) => !known.includes(one));
    const told = modelWords(request).filter((one) => !perhaps.includes(one));
    // A summary and the facts that are kept with it have an order of their own.
    if (JSON.stringify(request.body.messages).includes("Notes: ")) expect(told.sort()).toEqual(known.sort());
    else expect(told).toEqual(known);
    exchange.known.push(word);
    exchange.end = `completed ${word}`;
    await untilQuiet(walk.app, walk.sessionId);
    return request;
  };
}

/** A turn that has said its first words, and goes on with `rest` when it is released. */
export async function hold(walk: Walk, ...rest: Step[]) {
  const exchange = begin(walk);
  const word = walk.word("answer");
  const gate = createGate();
  walk.gateway.reply([{ text: `${word}.` }, gate, ...rest]);
  await send(walk, exchange.ask);
  await expect.poll(() => pageWords(walk.app), SLOW).toContain(word);
  const endAs = (end: string, memory: string[]) => {
    exchange.end = `${end} ${word}`;
    memory.push(word);
  };
  const complete = () => {
    endAs("completed", exchange.known);
    gate.open();
  };
  return { exchange, endAs, complete };
}

export async function sendAndAnswer(walk: Walk): Promise<ModelRequest> {
  const exchange = begin(walk);
  const answered = answer(walk, exchange);
  await send(walk, exchange.ask);
  return answered();
}

export async function tryAgain(walk: Walk, exchange: Exchange): Promise<void> {
  const answered = answer(walk, exchange);
  expect(await walk.app.client("retryLastMessage", walk.sessionId)).toMatchObject({ ok: true });
  await answered();
}

export async function untilWaiting({ app, sessionId }: Walk, queueLength: number): Promise<void> {
  await expect.poll(() => app.client("getRuntimeSnapshot", sessionId), SLOW).toMatchObject({ queueLength });
}
