/*
 * Starts the engine as a child process, reads from its output where it listens, and gives out a
 * client that logs in with a password made for that start. `client()` starts it on the first call
 * and shares that start with later calls, until `stop()` clears the state and the next call starts
 * afresh. The end of the process or of its event stream, whichever is noticed first, leads to
 * `stop()` and then `onExit`.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { createOpencodeClient, type OpencodeClient } from "@opencode-ai/sdk/v2/client";
import { rgPath } from "@vscode/ripgrep";
import { discard, getLogger, killProcessTree, redactSecrets } from "../../src/main/base/index.ts";
import { opencodeDbPath, opencodeSharedDir, userHome } from "../../src/main/config/index.ts";
import { prepareEngineHome } from "../../src/main/runtime/config/engine-home.ts";
import { modelListEnv } from "../../src/main/runtime/server/model-list.ts";

const log = getLogger("opencode-server");
const START_TIMEOUT_MS = 30_000;
const settingsFile = () => path.join(opencodeSharedDir(), "opencode-config-first.json");

export interface EngineEventFrame {
  type: string;
  properties: Record<string, unknown> & { sessionID?: string };
}

/** The engine driven over HTTP with nothing of the workbench between: what measurements are held against. */
export class DirectEngine {
  readonly #command: string;
  readonly #settings: object;
  /**
   * Holds the promise and not the client, so calls made during a start share it and no second
   * process begins.
   */
  #starting: Promise<OpencodeClient> | undefined;
  #child: ChildProcess | undefined;
  onEvent: (frame: EngineEventFrame) => void = () => undefined;
  onExit: () => void = () => undefined;

  constructor(command: string, settings: object) {
    this.#command = command;
    this.#settings = settings;
  }

  client(): Promise<OpencodeClient> {
    // A failed start is forgotten by `stop()`, so the next call tries again and does not get the
    // old error.
    this.#starting ??= this.#start().catch((error) => {
      this.stop();
      throw error;
    });
    return this.#starting;
  }

  stop(): void {
    this.#starting = undefined;
    if (this.#child?.pid) killProcessTree(this.#child.pid);
    // Cleared before the exit event of the killed process can arrive. Its handler then finds
    // another value and returns, so a deliberate stop does not call `onExit`.
    this.#child = undefined;
    discard(settingsFile());
  }

  async #start(): Promise<OpencodeClient> {
    const password = randomBytes(24).toString("base64url");
    // Port 0 leaves the choice of a free port to the system, which is why the address must be read
    // from the output.
    const child = spawn(this.#command, ["serve", "--hostname", "127.0.0.1", "--port", "0"], {
      cwd: opencodeSharedDir(),
      env: this.#environment(password),
      stdio: ["ignore", "pipe", "pipe"],
      detached: process.platform !== "win32",
    });
    this.#child = child;
    child.stderr.on("data", (text) => log.debug(redactSecrets(String(text)).trimEnd()));
    child.on("exit", () => {
      // Passes over a child that was already stopped or replaced; without this its late exit would
      // stop the newer one.
      if (this.#child !== child) return;
      this.stop();
      this.onExit();
    });
    const baseUrl = await listeningAddress(child);
    const login = Buffer.from(`opencode:${password}`).toString("base64");
    const client = createOpencodeClient({ baseUrl, headers: { authorization: `Basic ${login}` } });
    await this.#follow(client, child);
    return client;
  }

  #environment(password: string): NodeJS.ProcessEnv {
    const shield = prepareEngineHome(opencodeSharedDir(), process.env);
    const settingsPath = settingsFile();
    mkdirSync(opencodeSharedDir(), { recursive: true });
    const settings = JSON.stringify(this.#settings);
    // The mode lets only the owner read the settings, and counts only when the file is created.
    writeFileSync(settingsPath, settings, { mode: 0o600 });
    const { PATH, LANG, TMPDIR, SystemRoot } = process.env;
    // Built from a few chosen variables, not the whole environment. Later entries win: the spreads
    // may replace those above them, but not the three below. Ripgrep's folder leads the path, and
    // an unset `PATH` is filtered out.
    return {
      PATH: [path.dirname(rgPath), PATH].filter(Boolean).join(path.delimiter),
      LANG,
      TMPDIR,
      SystemRoot,
      HOME: userHome(),
      ...shield,
      ...modelListEnv(settings, opencodeSharedDir()),
      OPENCODE_CONFIG: settingsPath,
      OPENCODE_DB: opencodeDbPath(),
      OPENCODE_SERVER_PASSWORD: password,
    };
  }

  async #follow(client: OpencodeClient, child: ChildProcess): Promise<void> {
    const { stream } = await client.global.event();
    // Not awaited, as the loop runs as long as the stream does.
    void (async () => {
      try {
        for await (const event of stream) this.onEvent(event.payload as unknown as EngineEventFrame);
      } catch (error) {
        log.warn("event stream ended: %s", redactSecrets(String(error)));
      }
      if (this.#child !== child) return;
      this.stop();
      this.onExit();
    })();
  }
}

function listeningAddress(child: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = "";
    const timer = setTimeout(
      () => reject(new Error("opencode serve did not report a listening port in time")),
      START_TIMEOUT_MS,
    );
    child.stdout?.on("data", (text) => {
      output = (output + String(text)).slice(-4000);
      // The line may arrive in pieces: the address is complete only once something follows it.
      const address = /listening on (http:\/\/127\.0\.0\.1:\d+)\s/.exec(output)?.[1];
      if (!address) return;
      clearTimeout(timer);
      resolve(address);
    });
    child.once("error", reject);
    // After the address was found this has no effect, as a settled promise ignores a later
    // rejection.
    child.once("exit", () => {
      clearTimeout(timer);
      reject(new Error("opencode serve exited before listening"));
    });
  });
}
