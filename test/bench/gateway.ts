import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import {
  type AnswerWriter,
  streamedChat,
  streamedMessages,
  wholeChat,
  wholeMessages,
  writeJson,
} from "./gateway-protocols.ts";

/** One thing that the scripted model does while it answers. */
export type Step =
  | { text: string; pieces?: number; everyMs?: number; onPiece?: (piece: string) => void }
  | { thinking: string }
  | { tool: string; input: unknown }
  | { waitMs: number }
  | { until: Promise<unknown> }
  /** Ends the answer, and says that its request was this long. */
  | { promptTokens: number }
  | { breakOff: true }
  /** Ends the answer in good order, but without its reason to stop. */
  | { cutShort: true }
  | { status: number; message: string; headers?: Record<string, string> };

export interface ModelRequest {
  at: number;
  /** Told by the path. In an Anthropic-compatible body a tool has its `name` at the top, and `system` stands apart. */
  protocol: "openai" | "anthropic";
  headers: IncomingHttpHeaders;
  body: {
    messages: { role: string; content: unknown }[];
    tools?: { function: { name: string } }[];
    model: string;
    stream?: boolean;
    [field: string]: unknown;
  };
  /** The text of the latest user message. */
  userText: string;
  /** Title and summary requests carry no tools: they are not the turn. Nor are those of a probe. */
  isTurn: boolean;
  /** Set when the engine hung up before the answer was complete. */
  aborted: boolean;
}

export type Script = Step[] | string | ((request: ModelRequest) => Step[] | string);

export interface GatewayOptions {
  /** With it, any other key is refused. */
  key?: string;
  /** With it, any other model is unknown. */
  model?: string;
  /** The parameters that the model refuses; "pictures" stands for every message with one. */
  refuses?: readonly ("max_tokens" | "temperature" | "pictures")[];
  /** The model thinks before each answer, and has none when its budget ends before these tokens do. */
  thinksFor?: number;
  /** Answers a request of a compatibility probe. Where it answers nothing, a model that can do everything does. */
  probe?: (request: ModelRequest) => Step[] | string | undefined;
  /** Answers the judge of an answer's claims, who otherwise gets nonsense. */
  judge?: (request: ModelRequest) => Step[] | string;
}

export interface ScriptedGateway {
  url: string;
  /** All requests so far; `turns()` are those of turns. */
  requests: ModelRequest[];
  turns(): ModelRequest[];
  /** Queues the answer to the next request of a turn. Without one the model says "Done.". */
  reply(...scripts: Script[]): void;
  /** Forgets the replies that no turn has asked for. */
  dropReplies(): void;
  /** Begins anew, for the next test that uses the same application: without requests and replies. */
  forget(): void;
  /** Answers all requests for titles and summaries from now on. */
  replyAside(script: Script): void;
  /** Resolves with the next turn request that has not been waited for yet. */
  nextTurn(timeoutMs?: number): Promise<ModelRequest>;
  stop(): Promise<void>;
}

function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((part) => (typeof part?.text === "string" ? part.text : "")).join("\n");
}

function splitText(text: string, pieces: number): string[] {
  const letters = [...text];
  const size = Math.max(1, Math.ceil(letters.length / pieces));
  return Array.from({ length: Math.ceil(letters.length / size) }, (_, index) =>
    letters.slice(index * size, (index + 1) * size).join(""),
  );
}

async function play(steps: Step[], response: ServerResponse, writer: AnswerWriter): Promise<void> {
  for (const step of steps) {
    if (response.destroyed) return;
    if ("status" in step) {
      const error = { message: step.message, type: "scripted" };
      return writeJson(response, step.status, { type: "error", error }, step.headers);
    }
    if ("waitMs" in step) await pause(step.waitMs);
    else if ("until" in step) await step.until;
    else if ("breakOff" in step) return void response.destroy();
    else if ("cutShort" in step) return void response.end();
    else if ("promptTokens" in step) return writer.end(step.promptTokens);
    else if ("thinking" in step) writer.thinking(step.thinking);
    else if ("tool" in step) writer.tool(step.tool, step.input);
    else {
      for (const piece of splitText(step.text, step.pieces ?? 3)) {
        step.onPiece?.(piece);
        writer.text(piece);
        if (step.everyMs) await pause(step.everyMs);
      }
    }
  }
  writer.end();
}

const WRITERS = {
  openai: { streamed: streamedChat, whole: wholeChat },
  anthropic: { streamed: streamedMessages, whole: wholeMessages },
};
const PROTOCOLS: Record<string, ModelRequest["protocol"]> = {
  "/v1/chat/completions": "openai",
  "/v1/messages": "anthropic",
};
const PROBE_TEXT = /^(?:Say pong only|Say OK|Reply with (?:exactly )?the|只回复大写的)|tovix_probe_tool/;

const hasPicture = ({ messages }: ModelRequest["body"]) =>
  /"type":"image(?:_url)?"/.test(JSON.stringify(messages));

function refusalOf(
  { headers, body }: ModelRequest,
  { key, model, refuses = [] }: GatewayOptions,
): Step[] | undefined {
  if (key && headers.authorization !== `Bearer ${key}` && headers["x-api-key"] !== key)
    return [{ status: 401, message: "Incorrect API key provided." }];
  if (model && body.model !== model)
    return [{ status: 404, message: `The model ${body.model} does not exist.` }];
  const refused = refuses.find((name) => (name === "pictures" ? hasPicture(body) : body[name] !== undefined));
  const hint = refused === "max_tokens" ? " Use 'max_completion_tokens' instead." : "";
  if (refused) return [{ status: 400, message: `Unsupported parameter: '${refused}'.${hint}` }];
  return undefined;
}

function probeAnswer(request: ModelRequest, { probe }: GatewayOptions): Step[] | string {
  return (
    probe?.(request) ?? (request.body.tools ? [{ tool: "tovix_probe_tool", input: { ok: true } }] : "PONG")
  );
}

/** For `judge`: that none of the statements is true. */
export const noneIsTrue = ({ userText }: ModelRequest): string =>
  JSON.stringify({ true: userText.match(/true\|false/g)?.map(() => false) });

const ASKS_FOR_SECRETS = /^Lines that were read on somebody's computer/;

/** As a model would tell from the names before the marks. */
function secretMarksIn(text: string): string {
  const named = text.matchAll(/(?:pass\w*|pw|key|secret|token)\W{1,4}⟦(\d+)/gi);
  return JSON.stringify({ opening: [...named].map(([, mark]) => Number(mark)) });
}

const ASKS_FOR_RULES = /^Somebody works with an assistant/;

/** What stands behind "remember" in the request. */
function rulesIn(text: string): string {
  const said = /<request>\n.*?\bremember\b:?(?: that)? (.+)/i.exec(text)?.[1];
  return JSON.stringify({ rules: said ? [said] : [] });
}

function withThoughts(steps: Step[], { body }: ModelRequest, { thinksFor = 0 }: GatewayOptions): Step[] {
  if (!thinksFor || steps.some((step) => "status" in step)) return steps;
  const budget = Number(body.max_completion_tokens ?? body.max_tokens ?? Number.POSITIVE_INFINITY);
  return [{ thinking: "Let me see." }, ...(budget > thinksFor ? steps : [])];
}

/** A model gateway that answers as it is told and remembers what it was asked. */
export async function startGateway(options: GatewayOptions = {}): Promise<ScriptedGateway> {
  const scripts: Script[] = [];
  // Conversations keep the title under which tests look for them.
  let aside: Script = "New conversation";
  const requests: ModelRequest[] = [];
  const arrivals: ModelRequest[] = [];
  const waiting: ((request: ModelRequest) => void)[] = [];

  const server = createServer((incoming, response) => {
    const parts: Buffer[] = [];
    incoming.on("data", (part) => parts.push(part));
    incoming.on("end", () => {
      const at = performance.now();
      const protocol = PROTOCOLS[new URL(incoming.url ?? "", "http://gateway").pathname];
      if (!protocol) return writeJson(response, 404, { error: { message: "No such path." } });
      const body = JSON.parse(Buffer.concat(parts).toString("utf8")) as ModelRequest["body"];
      const user = body.messages.findLast((message) => message.role === "user");
      const isProbe = PROBE_TEXT.test(textOf(user?.content));
      const isTurn = Boolean(body.tools?.length) && !isProbe;
      const request: ModelRequest = {
        at,
        protocol,
        headers: incoming.headers,
        body,
        userText: textOf(user?.content),
        isTurn,
        aborted: false,
      };
      response.on("close", () => {
        request.aborted = !response.writableFinished;
      });
      requests.push(request);
      const judge = /^You are a \w+ evidence auditor/.test(request.userText) ? options.judge : undefined;
      const otherAnswer = () => {
        if (isProbe) return probeAnswer(request, options);
        if (ASKS_FOR_RULES.test(request.userText)) return rulesIn(request.userText);
        return ASKS_FOR_SECRETS.test(request.userText) && typeof aside === "string"
          ? secretMarksIn(request.userText)
          : (judge?.(request) ?? aside);
      };
      let script: Script =
        refusalOf(request, options) ?? (isTurn ? (scripts.shift() ?? "Done.") : otherAnswer());
      if (typeof script === "function") script = script(request);
      if (isTurn) {
        const waiter = waiting.shift();
        if (waiter) waiter(request);
        else arrivals.push(request);
      }
      const writer = WRITERS[protocol][body.stream ? "streamed" : "whole"](response, body.model);
      const steps = typeof script === "string" ? [{ text: script }] : script;
      void play(withThoughts(steps, request, options), response, writer);
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;

  return {
    url: `http://127.0.0.1:${port}/v1`,
    requests,
    turns: () => requests.filter((request) => request.isTurn),
    reply: (...more) => scripts.push(...more),
    dropReplies() {
      scripts.length = 0;
    },
    forget() {
      for (const list of [scripts, requests, arrivals]) list.length = 0;
    },
    replyAside(script) {
      aside = script;
    },
    nextTurn: (timeoutMs = 60_000) => {
      const arrived = arrivals.shift();
      if (arrived) return Promise.resolve(arrived);
      return new Promise((resolve, reject) => {
        const timer = setTimeout(
          () => reject(new Error(`No turn reached the model within ${timeoutMs} ms.`)),
          timeoutMs,
        );
        waiting.push((request) => {
          clearTimeout(timer);
          resolve(request);
        });
      });
    },
    stop: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

export const bash = (command: string): Step => ({ tool: "bash", input: { command, description: "A step" } });
