/*
 * Gives session tests a fresh data folder, a changeable owner and managers that are closed after
 * each test. Starting twice within a test reuses the folder, so the second manager reads what the
 * first one stored.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { SessionManager, type SessionManagerOptions } from "./index.ts";

export const OWNER = "profile:device:test";

/** A data folder of its own for each test, and managers over it: a new one is a new start of the application. */
export class SessionsFixture {
  folder = "";
  projectIds = ["p"];
  owner: string | null = OWNER;
  readonly #open: SessionManager[] = [];

  /**
   * Registers the hooks for the test file, so an instance is made once at the top level, outside
   * the tests.
   */
  constructor() {
    beforeEach(() => {
      this.folder = dataFolderForTest();
      this.projectIds = ["p"];
      this.owner = OWNER;
      vi.spyOn(process.stdout, "write").mockReturnValue(true);
      vi.spyOn(process.stderr, "write").mockReturnValue(true);
    });
    afterEach(() => {
      // Taking the managers out of the list while closing them keeps the next test from closing
      // them again.
      for (const manager of this.#open.splice(0)) manager.close();
      vi.useRealTimers();
      vi.restoreAllMocks();
    });
  }

  /** Whatever ran before is left as a killed process leaves it. */
  start(options: Partial<SessionManagerOptions> = {}): SessionManager {
    const { projectIds, folder } = this;
    const manager = new SessionManager({
      projects: {
        projects: projectIds.map((id) => ({ id })),
        getActive: () => (projectIds[0] ? { id: projectIds[0] } : null),
        workingFolder: () => ({ ok: true, path: folder }),
      },
      leftovers: {
        clearSessionSummary: () => undefined,
        forgetLessons: () => undefined,
        deleteWorldBookCheckpointsForSession: () => 0,
      },
      // Read on each call, so a change of owner reaches a running manager. The folder and project
      // ids are fixed at start.
      resolveOwnerScope: () => this.owner,
      currentSnapshot: () => null,
      ...options,
    });
    // Listed before loading, so a manager whose load throws is still closed.
    this.#open.push(manager);
    manager.load();
    return manager;
  }

  path(...names: string[]): string {
    return path.join(this.folder, ...names);
  }

  write(name: string, content: unknown): void {
    mkdirSync(path.dirname(this.path(name)), { recursive: true });
    // A string is written as it stands, which lets a test store malformed JSON.
    writeFileSync(this.path(name), typeof content === "string" ? content : JSON.stringify(content));
  }

  read(name: string) {
    return JSON.parse(readFileSync(this.path(name), "utf8"));
  }

  /** The files whose name starts like this. */
  files(prefix: string): string[] {
    return readdirSync(this.folder).filter((name) => name.startsWith(prefix));
  }
}
