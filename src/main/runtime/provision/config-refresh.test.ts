/*
 * Runs the refresh on fake timers against a stub service of a chosen delay, to check how callers
 * share a request, wait and are held off.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RemoteConfigRefresh } from "./config-refresh.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A service that takes a while. */
function slowService(tookMs: number) {
  const refreshRemoteConfig = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, tookMs));
    return { ok: true as const, configVersion: 3 };
  });
  const refresh = new RemoteConfigRefresh({
    hasRemoteModelCatalogSync: () => false,
    // The repair fails here, and the settings have to arrive all the same.
    refreshClientBootstrap: () => Promise.reject(new Error("offline")),
    registerDevice: async () => ({ ok: true, json: {} }),
    refreshRemoteConfig,
  });
  return { refresh, refreshRemoteConfig };
}

test("callers share one refresh, each waits its own time, and it goes on without them", async () => {
  const { refresh, refreshRemoteConfig } = slowService(3000);
  const impatient = refresh.refresh({ timeoutMs: 200, repairManagedService: true });
  const patient = refresh.refresh({ force: true, timeoutMs: 5000 });
  // The 200 ms asked for are raised to the minimum of 500, so the caller still waits at 499 and
  // gives up at 500.
  await vi.advanceTimersByTimeAsync(499);
  expect(await Promise.race([impatient, "waits"])).toBe("waits");
  await vi.advanceTimersByTimeAsync(1);
  expect(await impatient).toEqual({ ok: false, error: "TIMEOUT" });
  // 500 + 2500 reaches the service's 3000 ms. The forced caller joined the running request, so
  // there was only one.
  await vi.advanceTimersByTimeAsync(2500);
  expect(await patient).toEqual({ ok: true, configVersion: 3 });
  expect(refreshRemoteConfig).toHaveBeenCalledTimes(1);
});

test("a service that was just asked is asked again only by force", async () => {
  const { refresh, refreshRemoteConfig } = slowService(0);
  const run = async (force: boolean) => {
    const answer = refresh.refresh({ force });
    // Even a delay of 0 needs the fake clock to move before it ends. The next run then falls
    // within the pause of 10 seconds.
    await vi.advanceTimersByTimeAsync(1);
    return answer;
  };
  await run(false);
  expect(await run(false)).toEqual({ ok: true, skipped: true });
  expect(await run(true)).toMatchObject({ configVersion: 3 });
  expect(refreshRemoteConfig).toHaveBeenCalledTimes(2);
});
