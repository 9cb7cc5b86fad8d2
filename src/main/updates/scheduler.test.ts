/*
 * Drives the scheduler through some eighteen hours of fake time and compares the order in which
 * its work is called. The mocked work notes each call in `done`, and `after` empties that list, so
 * each expectation sees only what came since the one before.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { UpdateState } from "../../shared/channels/index.ts";
import { UpdateScheduler } from "./scheduler.ts";

const MINUTE = 60_000;

test("checks keep their gap and outlive a failure; skills wait for idle turns, and new ones end idle runners", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const world = { isBusy: true, installed: ["notes"] };
  const done: string[] = [];
  const check = vi.fn(async () => ({}) as UpdateState).mockRejectedValueOnce(new Error("broken"));
  const scheduler = new UpdateScheduler({
    checkForUpdatesState() {
      done.push("check");
      return check();
    },
    async syncServiceSkillPackages() {
      done.push("sync");
      return { ok: true, registryUrl: "", installed: world.installed.splice(0), updated: [], failed: [] };
    },
    isAnyTurnRunning: () => world.isBusy,
    terminateIdleRunners: () => done.push("terminate"),
  });
  const after = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * MINUTE);
    return done.splice(0).join(" ");
  };

  scheduler.startBackgroundUpdateChecks();
  scheduler.startBackgroundUpdateChecks();
  // The first tick comes after 8 seconds, the next after 360 minutes. The second start added no
  // timers, and the busy turn held back the skills.
  expect(await after(350)).toBe("check");
  world.isBusy = false;
  await Promise.all([scheduler.kickUpdateCheck(), scheduler.kickUpdateCheck()]);
  // The two kicks at minute 350 shared one check. At minute 360 that check is 10 minutes old,
  // under the gap of 30, so the tick only syncs.
  expect(await after(10)).toBe("check sync terminate");
  expect(await after(360)).toBe("check sync");
  scheduler.stop();
  expect(await after(360)).toBe("");
});
