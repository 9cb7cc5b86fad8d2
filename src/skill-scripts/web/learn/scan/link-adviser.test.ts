/*
 * Runs LinkAdviser against a small local HTTP server that plays the model, so the request, the
 * reading of the reply and the saved file are exercised together. The server hands out prepared
 * answers in order and keeps the text of each question in `asked`, by which the test sees when one
 * was sent. Two advisers use one file in turn, and the second starts from the verdicts of the
 * first.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { scratchFolder } from "../../../base/testing/index.ts";
import { BASE } from "../testing/index.ts";
import { LinkAdviser } from "./link-adviser.ts";

/** A model that gives these answers, one after the other. */
async function modelSaying(...answers: string[]) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    let body = "";
    request.on("data", (part) => {
      body += part;
    });
    request.on("end", () => {
      asked.push(JSON.parse(body).messages.at(-1).content);
      response.setHeader("content-type", "application/json");
      // The question is already in `asked`, so the first one takes index 0. Past the last answer
      // comes "?", which holds no JSON object and so gives no verdict.
      response.end(JSON.stringify({ choices: [{ message: { content: answers[asked.length - 1] ?? "?" } }] }));
    });
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  // Until the server listens it has no address, and the port could not be read.
  await new Promise((resolve) => server.once("listening", resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const connection = { baseUrl, apiKey: "k", model: "m", protocol: "openai", bodyOverlay: null } as const;
  return { connection, asked };
}

const link = (address: string, text: string) => ({ url: BASE + address, texts: [text] });

it("asks the model once for each kind of link, and is silent without an answer", async () => {
  const { connection, asked } = await modelSaying('Sure: {"show": [1]}');
  const file = path.join(scratchFolder(), "advice.json");
  const first = await LinkAdviser.open(connection, file);
  const [recent, frob] = [link("/wiki?id=start&do=recent", "Neuestes"), link("/frob", "Frob")];
  await first.consider([recent, frob]);
  expect(asked).toEqual(['1. "Neuestes" /wiki?id=start&do=recent\n2. "Frob" /frob']);
  expect([first.verdictOn(recent), first.verdictOn(frob), first.advises(frob.url)]).toEqual([
    true,
    false,
    false,
  ]);

  const next = await LinkAdviser.open(connection, file);
  const unknown = link("/blip", "Blip");
  // Only the id differs from the first link, so the stored verdict holds and nothing is asked.
  await next.consider([link("/wiki?id=holidays&do=recent", "Neuestes"), frob]);
  await next.consider([unknown]);
  // An answer that says nothing is the last that it waits for.
  await next.consider([link("/blop", "Blop")]);
  expect([asked.length, next.verdictOn(unknown)]).toEqual([2, undefined]);
});
