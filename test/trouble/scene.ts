import { readdirSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, beforeEach, expect } from "vitest";
import {
  type ApplicationOptions,
  endRun,
  type RunningApplication,
  startApplication,
} from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { beginConversation } from "../page/desk.ts";

const TRIES_OF_THE_ENGINE = 6;

/** An answer to each of the engine's tries, which follow each other at once. */
export const failing = (status: number, message: string): Step[][] =>
  Array.from({ length: TRIES_OF_THE_ENGINE }, () => [
    { status, message, headers: { "retry-after-ms": "20" } },
  ]);

/** The running application with its gateway. Each test has a conversation of its own. */
export class Scene {
  declare gateway: ScriptedGateway;
  declare app: RunningApplication;

  constructor(options?: ApplicationOptions) {
    beforeAll(async () => {
      this.gateway = await startGateway();
      await this.start(options);
    });
    beforeEach(async () => {
      await beginConversation(this.app.page, "Next");
      this.gateway.forget();
    });
    afterAll(() => endRun(this.app, this.gateway));
  }

  async start(options: ApplicationOptions = {}): Promise<void> {
    // A silent retry, if there were one, would come at once.
    const env = { TOVIX_RESCUE_DELAY_MS: "1", TOVIX_OPENCODE_TRANSIENT_RECOVERY_POLL_MS: "50" };
    this.app = await startApplication({ gatewayUrl: this.gateway.url, env, ...options });
  }

  async restart(meanwhile: () => void = () => undefined, options: ApplicationOptions = {}): Promise<void> {
    await this.app.stop();
    meanwhile();
    await this.start({ folders: this.app.folders, ...options });
  }

  text(words: string | RegExp) {
    return this.app.page.locator(".session-messages.is-active").getByText(words);
  }

  /** Says something, and waits until the turn is over with those words on the page. */
  async ask(message: string, shown: string | RegExp, timeout = 60_000): Promise<void> {
    const before = await this.text(shown).count();
    await this.app.say(message);
    await this.text(shown)
      .nth(before)
      .waitFor({ timeout })
      .catch(async (cause: unknown) => {
        const page = await this.app.page.locator("body").innerText();
        throw new Error(`${shown} is not shown.\n${page.slice(-1000)}\n${this.app.output().slice(-2000)}`, {
          cause,
        });
      });
    await this.app.untilTurnEnds();
  }

  /** All that the model was given with its latest request. */
  known(): string {
    return JSON.stringify(this.gateway.turns().at(-1)?.body.messages);
  }

  get engineFolder(): string {
    return path.join(this.app.folders.userData, "opencode-shared");
  }

  enginePid(): number {
    const pids = readdirSync(this.engineFolder).flatMap(
      (name) => /^opencode-server-(\d+)/.exec(name)?.[1] ?? [],
    );
    expect(pids).toHaveLength(1);
    return Number(pids[0]);
  }

  /** As if the clock had been an hour fast when they were written. */
  setEngineMessagesAhead(): void {
    const db = new Database(path.join(this.engineFolder, "opencode.db"));
    db.exec(
      `UPDATE message SET time_created = time_created + 3600000,
        data = json_set(data, '$.time.created', json_extract(data, '$.time.created') + 3600000)`,
    );
    db.close();
  }

  /** Which of the words stand in any row of the engine's database. */
  keptByEngine(...words: string[]): string[] {
    const db = new Database(path.join(this.engineFolder, "opencode.db"), { readonly: true });
    try {
      const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
      const rows = JSON.stringify(tables.map((name) => db.prepare(`SELECT * FROM "${name}"`).all()));
      return words.filter((word) => rows.includes(word));
    } finally {
      db.close();
    }
  }
}
