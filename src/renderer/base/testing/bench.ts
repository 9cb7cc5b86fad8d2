import { existsSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

/** Modules of the page in a real browser, with a main process that answers what the test says. */
export interface PageBench {
  page: Page;
  /** Loads a page with this body anew; the entry's exports are in `globalThis.base`. */
  load(body?: string): Promise<void>;
  /** Gives every listener of a member such as `onStartupHealth` a payload. */
  push(member: string, payload: unknown): Promise<void>;
  /** The arguments of each call of a member since the page was loaded. */
  calls(member: string): Promise<unknown[][]>;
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
}

const ORIGIN = "http://page.bench";
const RENDERER = fileURLToPath(new URL("../..", import.meta.url));

export interface PageBenchOptions {
  /** The browser's program. */
  browser: string;
  /** Below `src/renderer/`. */
  entry?: string;
  /** What the members of `assistantClient` answer; the others answer nothing. */
  answers?: Record<string, unknown>;
}

export async function startPageBench(options: PageBenchOptions): Promise<PageBench> {
  const files = await bundle(path.join(RENDERER, options.entry ?? "base/index.ts"));
  const browser: Browser = await chromium.launch({ executablePath: options.browser });
  const page = await browser.newPage({ viewport: { width: 1024, height: 640 } });
  let shown = "";
  await page.route(`${ORIGIN}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    const body = files.get(pathname.slice(1));
    if (body === undefined) return route.fulfill({ contentType: "text/html; charset=utf-8", body: shown });
    const contentType = pathname.endsWith(".css") ? "text/css" : "text/javascript";
    return route.fulfill({ contentType: `${contentType}; charset=utf-8`, body });
  });
  await page.addInitScript(installFakeMain, options.answers ?? {});
  const styles = [...files.keys()].filter((name) => name.endsWith(".css"));

  return {
    page,
    async load(body = "") {
      shown = `<!doctype html><html data-theme="light"><title>Bench</title>
        ${styles.map((name) => `<link rel="stylesheet" href="/${name}">`).join("")}
        <body>${body}<script type="module">
          import * as base from "/entry.js";
          globalThis.base = base;
        </script></body></html>`;
      await page.goto(`${ORIGIN}/`);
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
    stop: () => browser.close(),
  };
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
  const client = new Proxy(
    {},
    { get: (_target, name) => (name === "loopbackAddress" ? loopbackAddress : member(String(name))) },
  );
  Object.assign(globalThis, { fakeMain: fake, assistantClient: client });
}

async function bundle(entry: string): Promise<Map<string, string>> {
  if (!existsSync(entry)) throw new Error(`There is no ${entry}.`);
  const result = await build({
    configFile: false,
    logLevel: "error",
    root: RENDERER,
    resolve: { conditions: ["production", "module", "browser"] },
    // A library's build leaves this to whoever uses it; the page's own build fills it in.
    define: { "process.env.NODE_ENV": '"production"' },
    build: {
      write: false,
      minify: false,
      lib: { entry, formats: ["es"], fileName: "entry", cssFileName: "entry" },
    },
  });
  const [output] = [result].flat();
  if (!output || !("output" in output)) throw new Error("The page of the bench was not built.");
  return new Map(
    output.output.map((file) => [file.fileName, file.type === "chunk" ? file.code : String(file.source)]),
  );
}
