import { once } from "node:events";
import { createReadStream, readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import type { Manifest } from "vite";
import { expect, inject } from "vitest";
import { mediaTypeOf } from "../../../shared/media-types/index.ts";
import { BENCH_HOST, DEFAULT_ENTRY } from "./page-tests.ts";

/** Modules of the page in a real browser, with a main process that answers what the test says. */
export interface PageBench {
  page: Page;
  /**
   * Loads a page with this body anew; the entry's exports are in `globalThis.base`. A test's first load finds the
   * page's storage empty.
   */
  load(body?: string): Promise<void>;
  /** Gives every listener of a member such as `onStartupHealth` a payload. */
  push(member: string, payload: unknown): Promise<void>;
  /** The arguments of each call of a member since the page was loaded. */
  calls(member: string): Promise<unknown[][]>;
  /**
   * Waits for the page's pending timers of up to three seconds, and then until nothing scrolls. For a test that
   * something does not happen; what does happen is polled for.
   */
  settle(): Promise<void>;
  stop(): Promise<void>;
}

interface FakeMain {
  listeners: Record<string, ((payload: unknown) => void)[]>;
  calls: Record<string, unknown[][]>;
  /** Set by an entry whose main process remembers what it was told; it then answers every call. */
  answer?: (member: string, values: unknown[]) => unknown;
}

declare global {
  var base: typeof import("../index.ts");
  var fakeMain: FakeMain;
  /** `PageBench.settle`, for code that runs in the page. */
  var settle: () => Promise<void>;
}

export interface PageBenchOptions {
  /** Below `src/renderer/`. Write it out as `entry: "…"` in the test file: the shared build looks for that. */
  entry?: string;
  /** What the members of `assistantClient` answer; the others answer nothing. */
  answers?: Record<string, unknown>;
}

/** The build and the browser are those of `global-setup.ts`; the page and its storage are this bench's own. */
export async function startPageBench(options: PageBenchOptions = {}): Promise<PageBench> {
  const { buildFolder, browserEndpoint } = inject("pageBench");
  const { script, styles } = filesOf(buildFolder, options.entry ?? DEFAULT_ENTRY);
  let shown = "";
  let storageOwner: string | undefined;
  const server = await serve(buildFolder, () => shown);
  const origin = `http://${BENCH_HOST}:${(server.address() as AddressInfo).port}`;
  const browser = await chromium.connect(browserEndpoint);
  const page = await browser.newPage({ viewport: { width: 1024, height: 640 } });
  await page.addInitScript(installFakeMain, options.answers ?? {});
  await page.addInitScript(installSettle);

  return {
    page,
    async load(body = "") {
      shown = `<!doctype html><html data-theme="light"><title>Bench</title>
        ${styles.map((name) => `<link rel="stylesheet" href="/${name}">`).join("")}
        <body>${body}<script type="module">
          import * as base from "/${script}";
          globalThis.base = base;
        </script></body></html>`;
      const { currentTestName } = expect.getState();
      if (storageOwner !== currentTestName && page.url() !== "about:blank") {
        // From an empty page: the one that is left may still write while it goes.
        await page.goto(`${origin}/empty`);
        await page.evaluate(() => {
          localStorage.clear();
          sessionStorage.clear();
        });
      }
      storageOwner = currentTestName;
      await page.goto(`${origin}/`);
      await page.waitForFunction(() => "base" in globalThis);
    },
    push: (member, payload) =>
      page.evaluate(
        ([name, value]) => {
          for (const listener of globalThis.fakeMain.listeners[name] ?? []) listener(value);
        },
        [member, payload] as const,
      ),
    calls: (member) => page.evaluate((name) => globalThis.fakeMain.calls[name] ?? [], member),
    settle: () => page.evaluate(() => globalThis.settle()),
    async stop() {
      await browser.close();
      server.close().closeAllConnections();
    },
  };
}

/** Runs a function in the page with the entry's exports. It travels as text, so it sees nothing of the test but `given`. */
export function pageRunner<Entry>(bench: () => PageBench) {
  return <Result>(work: (base: Entry, given: never) => Result, given?: unknown) =>
    bench().page.evaluate(`(${work})(globalThis.base, ${JSON.stringify(given)})`) as Promise<Awaited<Result>>;
}

/** Runs in the page before its own modules. */
function installFakeMain(answers: Record<string, unknown>): void {
  const fake: FakeMain = { listeners: {}, calls: {} };
  const member =
    (name: string) =>
    (argument: unknown, ...others: unknown[]) => {
      if (typeof argument === "function") {
        fake.listeners[name] = [...(fake.listeners[name] ?? []), argument as (payload: unknown) => void];
        return () => undefined;
      }
      fake.calls[name] = [...(fake.calls[name] ?? []), [argument, ...others]];
      return Promise.resolve(fake.answer ? fake.answer(name, [argument, ...others]) : answers[name]);
    };
  const loopbackAddress = (url: string) => url.replace(/^app-(?:blob|file):\//, `${location.origin}/media`);
  // The members of a group are known by their own names, like all others.
  const partOf = (name: string): unknown => (name === "characterWorlds" ? client : member(name));
  const client: object = new Proxy(
    {},
    { get: (_target, name) => (name === "loopbackAddress" ? loopbackAddress : partOf(String(name))) },
  );
  Object.assign(globalThis, { fakeMain: fake, assistantClient: client });
}

function installSettle(): void {
  const pending = new Set<number>();
  const { setTimeout: start, clearTimeout: clear, requestAnimationFrame: nextFrame } = window as Window;
  let scrolls = 0;
  window.addEventListener("scroll", () => scrolls++, true);
  Object.assign(window, {
    setTimeout(step: (...values: unknown[]) => void, delayMs = 0, ...values: unknown[]) {
      const id = start(() => {
        pending.delete(id);
        step(...values);
      }, delayMs);
      if (delayMs <= 3000) pending.add(id);
      return id;
    },
    clearTimeout(id: number) {
      pending.delete(id);
      clear(id);
    },
    async settle() {
      const awaited = [...pending];
      for (let quietFrames = 0; quietFrames < 4; ) {
        const before = scrolls;
        await new Promise(nextFrame);
        quietFrames = scrolls === before && !awaited.some((id) => pending.has(id)) ? quietFrames + 1 : 0;
      }
    },
  });
}

/** An entry's script, and its style sheets in the order of a built page: those of what it imports first. */
function filesOf(buildFolder: string, entry: string): { script: string; styles: string[] } {
  const manifest: Manifest = JSON.parse(readFileSync(path.join(buildFolder, "manifest.json"), "utf8"));
  const script = manifest[entry]?.file;
  if (!script) throw new Error(`${entry} is not in the build of the page tests.`);
  const seen = new Set<string>();
  const stylesOf = (name: string): string[] => {
    if (seen.has(name)) return [];
    seen.add(name);
    const { imports = [], css = [] } = manifest[name] ?? {};
    return [...imports.flatMap(stylesOf), ...css];
  };
  return { script, styles: stylesOf(entry) };
}

/** The files of the build, and the test's markup at every other address. */
async function serve(buildFolder: string, markup: () => string): Promise<Server> {
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? "/", "http://127.0.0.1");
    if (!pathname.startsWith("/assets/")) {
      response
        .writeHead(200, { "Content-Type": "text/html; charset=utf-8" })
        .end(pathname === "/empty" ? "" : markup());
      return;
    }
    response.writeHead(200, { "Content-Type": mediaTypeOf(pathname), "Cache-Control": "max-age=3600" });
    createReadStream(path.join(buildFolder, pathname))
      .on("error", () => response.destroy())
      .pipe(response);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return server;
}
