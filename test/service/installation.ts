/*
 * Helpers for tests of the service area. One starts a bench service that stops when the test
 * finishes, one holds a data folder and a key store that outlast each start, and one makes a
 * promise that is settled by hand. Starts of one installation share the folder and, unless told
 * otherwise, the key store, so a later start finds what an earlier one left.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import type { Application } from "../../src/main/app/application.ts";
import { wireService } from "../../src/main/app/areas/service.ts";
import { LifeCycle } from "../../src/main/app/life-cycle.ts";
import { memorySecrets } from "../../src/main/secrets/secrets-fixture.ts";
import { folderForTest } from "../../src/shared/testing/folders.ts";
import { type BenchServiceOptions, startService } from "../bench/service.ts";

export async function benchService(options?: BenchServiceOptions) {
  const bench = await startService(options);
  onTestFinished(bench.stop);
  return bench;
}

/** A data folder and a key store. Each `start` is one run of the application's service area, without the rest. */
export function installation(env: Record<string, string> = {}) {
  const folder = folderForTest();
  const keyStore = memorySecrets();
  const fileOf = (name: string) => path.join(folder, name);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  return {
    keyStore,
    fileOf,
    stored: (name: string) => (existsSync(fileOf(name)) ? readFileSync(fileOf(name), "utf8") : ""),
    // Later spreads win, so changedEnv overrides env, and both override the defaults. Stubs last
    // until the test finishes: a name that only the first start sets still holds in the second.
    start(changedEnv: Record<string, string> = {}, secrets = keyStore.secrets) {
      const all = { TOVIX_USER_DATA_DIR: folder, TOVIX_SERVICE_API_BASE_URL: "", ...env, ...changedEnv };
      for (const [name, value] of Object.entries(all)) vi.stubEnv(name, value);
      const lifeCycle = new LifeCycle();
      onTestFinished(() => lifeCycle.stop());
      // Only lifeCycle is filled in, and the cast hides that from the compiler. Wiring that needs
      // another member of the application would find undefined here.
      return wireService({ ...({ lifeCycle } as Application), secrets }).service;
    },
  };
}

/** A promise that the test settles. */
export function gate() {
  let open: () => void = () => undefined;
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened };
}
