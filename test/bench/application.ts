import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import type { AssistantClient } from "../../src/shared/channels/index.ts";
import { withinTime } from "../../src/shared/time-limit/index.ts";
import { startKeyStore } from "./key-store.ts";

const ROOT = path.dirname(path.dirname(path.dirname(fileURLToPath(import.meta.url))));

/** How long the page may take for what a test waits for, with the engines of other tests beside it. */
const PATIENCE_MS = 60_000;

const running = new Set<ChildProcess>();
process.once("exit", () => {
  for (const child of running) child.kill("SIGTERM");
});

export interface ApplicationOptions {
  /** Leaves a new user the skills for office work, which make the prompts longer. */
  hasStarterSkills?: boolean;
  /** The model gateway's address; without one the workbench has no model. */
  gatewayUrl?: string;
  /** What else the settings file says of that model. */
  modelSettings?: Record<string, string>;
  env?: Record<string, string>;
  /** Gives it a key store of its own, which ends with it. For one that outlives it, pass the `env` of `startKeyStore`. */
  keyStore?: boolean;
  /** Takes over the folders of an application that was stopped or killed. */
  folders?: ApplicationFolders;
  /** Starts an installed package by its launcher, in place of the build. */
  launcher?: string;
}

export interface ApplicationFolders {
  /** Holds everything of one run and nothing else: start-up looks at what lies beside the data folder. */
  root: string;
  userData: string;
  home: string;
  documents: string;
}

export interface RunningApplication {
  page: Page;
  process: ChildProcess;
  folders: ApplicationFolders;
  /** Everything that the application wrote so far. */
  output(): string;
  /** Calls a member of `assistantClient` as the page does. */
  client<Name extends keyof AssistantClient>(
    name: Name,
    ...args: AssistantClient[Name] extends (...args: infer Args) => unknown ? Args : never
  ): Promise<AssistantClient[Name] extends (...args: never[]) => Promise<infer Answer> ? Answer : void>;
  /** Types a message and presses Enter. */
  say(text: string): Promise<void>;
  /** Until the open conversation shows the words. An answer stands elsewhere too while it is read out. */
  see(text: string): Promise<void>;
  /** The conversation that the window shows. */
  activeSessionId(): Promise<string>;
  /** Until the page offers no Stop button. It has none before a turn begins, so wait for something of the turn first. */
  untilTurnEnds(): Promise<void>;
  stop(): Promise<void>;
  /** Ends the main process hard, as a crash would. */
  kill(): Promise<void>;
}

export function makeFolders(): ApplicationFolders {
  const root = mkdtempSync(path.join(tmpdir(), "tovix-test-"));
  const folders = {
    root,
    userData: path.join(root, "data", "tovix-workbench"),
    home: path.join(root, "home"),
    documents: path.join(root, "documents"),
  };
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
  return folders;
}

export function removeFolders(folders: ApplicationFolders): void {
  rmSync(folders.root, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}

/** Stops the application, then what served it, and removes its folders. Any of them may have failed to start. */
export async function endRun(
  app: RunningApplication | undefined,
  ...servers: ({ stop(): unknown } | undefined)[]
): Promise<void> {
  await app?.stop();
  await Promise.all(servers.map((server) => server?.stop()));
  if (app) removeFolders(app.folders);
}

function writeModelSettings(folders: ApplicationFolders, gatewayUrl: string, more = {}): void {
  const env = {
    TOVIX_API_BASE_URL: gatewayUrl,
    TOVIX_API_KEY: "test-key",
    TOVIX_MODEL: "scripted-model",
    TOVIX_OPENCODE_PROTOCOL: "openai",
    ...more,
  };
  const settings = path.join(folders.userData, "tovix-config", "settings.json");
  mkdirSync(path.dirname(settings), { recursive: true });
  writeFileSync(settings, JSON.stringify({ env }, null, 2));
}

function declineStarterSkills({ userData }: ApplicationFolders): void {
  const file = path.join(userData, "skills-state.json");
  const state = { schemaVersion: 1, skills: {}, meta: { skillPresetGuide: "dismissed" } };
  mkdirSync(userData, { recursive: true });
  if (!existsSync(file)) writeFileSync(file, JSON.stringify(state));
}

/** The browser writes the port that it chose as the first line of this file. */
const debugPortFile = (folders: ApplicationFolders) =>
  path.join(folders.userData, "browser-profile", "DevToolsActivePort");

function readDebugPort(folders: ApplicationFolders): string | null {
  try {
    return readFileSync(debugPortFile(folders), "utf8").split("\n")[0] || null;
  } catch {
    return null;
  }
}

/** Keeps an application, and whatever starts one, inside these folders. */
export function applicationEnv(folders: ApplicationFolders): Record<string, string> {
  return {
    TOVIX_USER_DATA_DIR: folders.userData,
    TOVIX_HOME: folders.home,
    TOVIX_DOCUMENTS_DIR: folders.documents,
    TOVIX_SHELL_HEADLESS: "1",
    // Never the key store of whoever runs the tests.
    DBUS_SESSION_BUS_ADDRESS: "disabled:",
  };
}

export function spawnApplication(
  folders: ApplicationFolders,
  env: Record<string, string> = {},
  launcher?: string,
): ChildProcess {
  const child = spawn(
    launcher ?? process.execPath,
    launcher ? [] : ["--max-semi-space-size=4", path.join(ROOT, "dist", "main", "main.js")],
    {
      cwd: folders.root,
      stdio: ["ignore", "pipe", "pipe"],
      env: {
        ...process.env,
        // A package brings the engine that users get.
        ...(launcher && { OPENCODE_BIN: "" }),
        // Any key for pictures would have memories sent to the embeddings service.
        TOVIX_MEMORY_EMBEDDING: "0",
        ...applicationEnv(folders),
        ...env,
      },
    },
  );
  running.add(child);
  child.once("exit", () => running.delete(child));
  return child;
}

/** Ends what a failing test left running. Politely at first, so that engine and browser end with it. */
export async function endApplications(): Promise<void> {
  const endings = [...running].map((child) => {
    child.kill("SIGTERM");
    return withinTime(once(child, "exit"), 10_000, () => child.kill("SIGKILL"));
  });
  await Promise.all(endings);
}

/** Attaches to the application's page once it is ready for input. */
export async function attach(
  folders: ApplicationFolders,
  ended: () => string | null,
): Promise<{ browser: Browser; page: Page }> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const sentence = ended();
    if (sentence !== null) throw new Error(`The application ended while it started:\n${sentence}`);
    const port = readDebugPort(folders);
    try {
      if (!port) throw new Error("The window did not open in time.");
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const page = browser.contexts().flatMap((context) => context.pages())[0];
      if (page) {
        page.setDefaultTimeout(PATIENCE_MS);
        // What moves while a turn runs takes a tenth of a processor. Benchmarks, which run outside Vitest, measure it.
        if (process.env.VITEST) await page.emulateMedia({ reducedMotion: "reduce" });
        await page.waitForFunction(() => document.documentElement.dataset.ready === "true", null, {
          timeout: 20_000,
        });
        return { browser, page };
      }
      await browser.close();
    } catch (error) {
      if (Date.now() > deadline) throw error;
    }
    await pause(50);
  }
}

/** Starts the real application with a headless window, in folders of its own. */
export async function startApplication(options: ApplicationOptions = {}): Promise<RunningApplication> {
  const folders = options.folders ?? makeFolders();
  if (options.gatewayUrl) writeModelSettings(folders, options.gatewayUrl, options.modelSettings);
  if (!options.hasStarterSkills) declineStarterSkills(folders);
  rmSync(debugPortFile(folders), { force: true });
  const keyStore = options.keyStore ? await startKeyStore() : null;
  const child = spawnApplication(
    folders,
    { TOVIX_SHELL_DEBUG_PORT: "0", ...keyStore?.env, ...options.env },
    options.launcher,
  );
  let output = "";
  child.stdout?.on("data", (text) => {
    output += text;
  });
  child.stderr?.on("data", (text) => {
    output += text;
  });
  const exited = new Promise<void>((resolve) => child.once("exit", () => resolve())).then(keyStore?.stop);
  const { page } = await attach(folders, () => (child.exitCode === null ? null : output)).catch((error) => {
    child.kill("SIGKILL");
    throw new Error(`${error instanceof Error ? error.message : error}\n${output}`);
  });

  return {
    page,
    process: child,
    folders,
    output: () => output,
    client: (name, ...args) =>
      page.evaluate(
        ([member, values]) => {
          const call = globalThis.assistantClient[member as keyof AssistantClient] as (
            ...args: unknown[]
          ) => unknown;
          return call(...(values as unknown[]));
        },
        [name, args] as const,
      ) as never,
    say: async (text) => {
      await page.locator("#promptInput").fill(text);
      await page.locator("#promptInput").press("Enter");
    },
    see: (text) => page.locator(".session-messages.is-active").getByText(text).first().waitFor(),
    activeSessionId: () =>
      page.evaluate(async () => (await globalThis.assistantClient.getFullState()).activeSessionId ?? ""),
    untilTurnEnds: () => page.locator("#interruptBtn").waitFor({ state: "hidden" }),
    stop: async () => {
      child.kill("SIGTERM");
      await exited;
    },
    kill: async () => {
      child.kill("SIGKILL");
      await exited;
    },
  };
}
