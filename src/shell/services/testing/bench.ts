/*
 * Starts a browser with a profile of its own, serves it a bundled page from a local HTTP server
 * and creates the services on a link between the two. Calls from the page arrive through the
 * exposed `callMain`, calls to the page run `answerMain` in it. That function exists only once the
 * page's script has run, so a test has to call `load` before it uses anything that asks the page.
 * `stop` ends all of it and removes the profile.
 */
import { accessSync, constants, mkdtempSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { readableNames } from "../../browser/readable-names.ts";
import type { BrowserProtocol, PageLink, ShellServiceContext } from "../../internal.ts";
import { createShellServices, type ShellServices } from "../index.ts";

/** Both halves of the services with a real browser between them, without the shell's own window. */
export interface ServicesBench {
  page: Page;
  services: ShellServices;
  focusCalls: number;
  /** Loads a page with this body and language anew; services stay. */
  load(body?: string, language?: string): Promise<void>;
  /** The services as the next start of the application has them. */
  restart(): void;
  stop(): Promise<void>;
}

/**
 * Inline scripts and styles fall under `default-src 'self'` and are refused, so the bundle has to
 * come from the server as `/page.js`.
 */
const CONTENT_POLICY = "default-src 'self'; img-src 'self' data: blob:; font-src 'self' data:";

export async function startServicesBench(): Promise<ServicesBench> {
  const script = await bundlePage();
  // The server keeps this very object and reads it on each request. `load` therefore changes its
  // fields; a new object would not reach the server.
  const document = { body: "", language: "en" };
  const server = await serve(script, document);
  // Permissions are granted to the browser's own profile, not to the private ones of a test.
  const profile = mkdtempSync(path.join(tmpdir(), "shell-services-"));
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser(),
    viewport: { width: 1024, height: 640 },
    env: { ...process.env, ...(await readableNames(process.env, process.platform)) },
  });
  const [page = await context.newPage()] = context.pages();
  // `focusWindow` counts on the same object that is returned in the end, so tests see the count go
  // up. A copy would stay at 0.
  const bench = { focusCalls: 0 };
  // Has to come before the first `load`, so that `callMain` is there when the page's script runs.
  const { link, protocol } = await connect(context, page);
  const serviceContext: ShellServiceContext = {
    appName: "Shell services bench",
    userDataDir: profile,
    link,
    protocol: () => protocol,
    focusWindow: async () => {
      bench.focusCalls++;
    },
  };
  const services = createShellServices(serviceContext);

  return Object.assign(bench, {
    page,
    services,
    async load(body = "", language = "en") {
      Object.assign(document, { body, language });
      await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    },
    // Uses the same context again, hence the same data folder and link. Handlers that the new
    // services register under an old name replace the old ones in the map. Has to be called on the
    // bench itself, since it works through `this`.
    restart() {
      this.services.dispose();
      this.services = createShellServices(serviceContext);
    },
    // The browser ends before the server, whose `close` waits for open connections, and before the
    // profile is removed, to which it may still write.
    async stop() {
      this.services.dispose();
      await context.close();
      await new Promise((resolve) => server.close(resolve));
      rmSync(profile, { recursive: true, force: true });
    },
  });
}

async function connect(
  context: BrowserContext,
  page: Page,
): Promise<{ link: PageLink; protocol: BrowserProtocol }> {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  await page.exposeFunction("callMain", async (name: string, args: unknown[]) => {
    const handler = handlers.get(name);
    if (!handler) throw new Error(`The main half does not answer ${name}.`);
    return handler(...args);
  });
  const session = await context.newCDPSession(page);
  return {
    link: {
      // `evaluate` hands over a single argument, so name and arguments travel as one pair.
      call: (name, ...args) =>
        page.evaluate(([called, given]) => globalThis.answerMain(called, given), [name, args] as const),
      handle: (name, handler) => void handlers.set(name, handler),
    },
    protocol: {
      command: <Result>(method: string, params?: object) =>
        session.send(method as "Runtime.evaluate", params as never) as Promise<Result>,
      // Browser events are not passed on: the listener is dropped, and the function returned has
      // nothing to undo.
      onEvent: () => () => undefined,
    },
  };
}

async function bundlePage(): Promise<string> {
  const entry = fileURLToPath(new URL("./bench-page.ts", import.meta.url));
  const result = await build({
    configFile: false,
    logLevel: "error",
    root: path.dirname(entry),
    // Tests run with a NODE_ENV of their own, from which packages would choose their development builds.
    resolve: { conditions: ["production", "module", "browser"] },
    build: { write: false, minify: false, lib: { entry, formats: ["iife"], name: "bench" } },
  });
  // Vite gives one result, a list of them or a watcher. `flat` makes a list of each, and the check
  // for `output` rules the watcher out.
  const [output] = [result].flat();
  if (!output || !("output" in output)) throw new Error("The page of the bench was not built.");
  return output.output[0].code;
}

function serve(script: string, document: { body: string; language: string }): Promise<Server> {
  // Each address other than `/page.js` gets the page, with the body put in as raw HTML.
  const server = createServer((request, response) => {
    if (request.url === "/page.js") {
      response.setHeader("Content-Type", "text/javascript; charset=utf-8").end(script);
      return;
    }
    response.setHeader("Content-Type", "text/html; charset=utf-8");
    response.setHeader("Content-Security-Policy", CONTENT_POLICY);
    response.end(
      `<!doctype html><html lang="${document.language}"><title>Bench</title>` +
        `<body>${document.body}<script src="/page.js"></script></body></html>`,
    );
  });
  // Port 0 lets the system pick a free port, which `load` then asks the server for.
  return new Promise((resolve) => server.listen(0, "127.0.0.1", () => resolve(server)));
}

function findBrowser(): string {
  const folders = (process.env.PATH ?? "").split(path.delimiter);
  const names = ["chromium", "chromium-browser", "google-chrome", "microsoft-edge"];
  // Names outrank folders: with a PATH of `/a:/b` the order is `/a/chromium`, `/b/chromium`,
  // `/a/chromium-browser` and so on. A path in `TOVIX_SHELL_BROWSER` comes before them, but is
  // passed over when it cannot be executed.
  const candidates = names.flatMap((name) => folders.map((folder) => path.join(folder, name)));
  const found = [process.env.TOVIX_SHELL_BROWSER, ...candidates].find((file) => file && isExecutable(file));
  if (!found) throw new Error("These tests need a Chromium-family browser on the search path.");
  return found;
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
