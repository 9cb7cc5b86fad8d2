import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { BROWSER_ARGUMENT, OFFLINE_BROWSER } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { Introduction } from "../first-call.ts";

export interface Peer {
  readonly input: Readable;
  readonly output: Writable;
}

interface Message {
  readonly id?: string | number;
  readonly method?: string;
  readonly params?: unknown;
}

interface Browser extends Peer {
  /** The calls that it has not answered. */
  readonly calls: Set<Message["id"]>;
  /** How it shows pages, by the tool that said so. */
  readonly views: Map<string, object>;
  /** Ends when it shows them as was asked of the conversation's other browser. */
  isReady: Promise<void>;
}

/** They say how pages are shown, such as on a phone or in the dark, also before one is opened. */
const VIEW_TOOLS = ["browser_resize", "browser_emulate_media"];
const GREETING_ID = "stand-in-greeting";
/** A browser takes some hundred megabytes, so the one that was used longest ago gives way. */
const MOST_BROWSERS = 6;

const send = ({ output }: Peer, message: object) => output.write(`${JSON.stringify(message)}\n`);

/** Two calls at once would each open a page. */
const sendWhenReady = (browser: Browser, message: object) =>
  void browser.isReady.then(() => send(browser, message));

function onMessage({ input }: Peer, take: (message: Message) => void) {
  return createInterface({ input }).on("line", (line) => {
    if (line.trim()) take(JSON.parse(line) as Message);
  });
}

/**
 * The engine starts its tool servers for each folder that it opens, and most conversations never use a browser. This
 * answers what every start asks, and starts a real server for each engine session that calls a tool: one server has
 * one browser, and no conversation is to see or press what another has opened. It loads no package: being small is
 * its purpose.
 *
 * A page that is a file of the user's opens in a second browser, which reaches no network: the assistant may have made the
 * page itself, and nobody has to judge what it does there. The assistant knows of one browser only, so both show pages in the
 * same way.
 */
export function serveUntilNeeded(
  introduction: Introduction,
  engine: Peer,
  startServer: (isOffline: boolean) => Peer,
): void {
  const results = new Map(Object.entries({ ...introduction, ping: {} }));
  /** The engine's greeting, which each real server needs first. */
  const greeting: Message[] = [];
  /** By engine session, the one used longest ago first. */
  const browsers = new Map<string, Browser>();
  /** What the real servers have asked the engine. Each counts its questions from 0. */
  const questions: { readonly browser: Browser; readonly id: Message["id"] }[] = [];
  /** By conversation and tool, what was asked for last. */
  const views = new Map<string, Map<string, object>>();
  /** What to do when a browser has answered one of the stand-in's own calls. */
  const whenAnswered = new Map<Message["id"], () => void>();

  function start(session: string): Browser {
    const browser: Browser = {
      ...startServer(session.endsWith(OFFLINE_BROWSER)),
      calls: new Set(),
      views: new Map(),
      isReady: Promise.resolve(),
    };
    onMessage(browser, (message) => {
      if (message.id === GREETING_ID) return;
      const goOn = whenAnswered.get(message.id);
      if (goOn) return goOn();
      if (message.method === undefined) browser.calls.delete(message.id);
      const isQuestion = message.method !== undefined && message.id !== undefined;
      send(
        engine,
        isQuestion ? { ...message, id: questions.push({ browser, id: message.id }) - 1 } : message,
      );
    }).once("close", () => {
      if (browsers.get(session) === browser) browsers.delete(session);
      const error = { code: -32000, message: "The browser has closed. The next call opens a new one." };
      for (const id of browser.calls) send(engine, { jsonrpc: "2.0", id, error });
    });
    for (const message of greeting) send(browser, message);
    return browser;
  }

  function browserOf(session: string): Browser {
    const browser = browsers.get(session) ?? start(session);
    browsers.delete(session);
    browsers.set(session, browser);
    const idle = [...browsers].find(([, { calls }]) => calls.size === 0);
    if (browsers.size > MOST_BROWSERS && idle && idle[1] !== browser) {
      browsers.delete(idle[0]);
      idle[1].output.end();
    }
    return browser;
  }

  /** Notes what the call says of how pages are shown, and asks the browser for what only the other one was told. */
  function matchViews(browser: Browser, session: string, tool: string, args: object): void {
    const conversation = session.replace(OFFLINE_BROWSER, "");
    const asked = views.get(conversation) ?? new Map<string, object>();
    views.set(conversation, asked);
    for (const [name, view] of asked) {
      if (browser.views.get(name) === view) continue;
      browser.views.set(name, view);
      const id = `stand-in-view-${whenAnswered.size}`;
      const isShown = new Promise<void>((resolve) => whenAnswered.set(id, resolve));
      const call = { jsonrpc: "2.0", id, method: "tools/call", params: { name, arguments: view } };
      browser.isReady = browser.isReady.then(() => {
        send(browser, call);
        return isShown;
      });
    }
    // The next page opens as if nothing had been said.
    if (tool === "browser_close") asked.clear();
    if (!VIEW_TOOLS.includes(tool)) return;
    // What a call leaves out stays as it was.
    const view = { ...asked.get(tool), ...args };
    asked.set(tool, view);
    browser.views.set(tool, view);
  }

  onMessage(engine, (message) => {
    const { id, method } = message;
    const result = results.get(method ?? "");
    if (method === "initialize") greeting.push({ ...message, id: GREETING_ID });
    if (method === "notifications/initialized") greeting.push(message);
    if (method === undefined) {
      const question = questions[Number(id)];
      if (question) send(question.browser, { ...message, id: question.id });
    } else if (id === undefined) for (const browser of browsers.values()) sendWhenReady(browser, message);
    else if (result) send(engine, { jsonrpc: "2.0", id, result });
    else {
      const { [BROWSER_ARGUMENT]: session, ...args } = fieldsOf(fieldsOf(message.params).arguments);
      const browser = browserOf(textOf(session));
      browser.calls.add(id);
      matchViews(browser, textOf(session), textOf(fieldsOf(message.params).name), args);
      const call = session
        ? { ...message, params: { ...fieldsOf(message.params), arguments: args } }
        : message;
      sendWhenReady(browser, call);
    }
  }).once("close", () => {
    for (const { output } of browsers.values()) output.end();
  });
}
