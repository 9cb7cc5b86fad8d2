/*
 * Drives `UpdateManager` through finding, downloading and installing a release, with mocks in
 * place of the updater, the browser and the restart. `setUp` hands out a mutable `world` that the
 * mocks read anew at each call, so a test changes it to decide what the next check, feed or idle
 * question answers. Time is faked, and the tests move it past the delays themselves.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Updater } from "./package-updater.ts";
import type { UpdateCheckResult } from "./sources.ts";
import { UpdateManager } from "./update-manager.ts";

const SERVICE = "https://service.test";
const RELEASE = {
  ok: true,
  hasUpdate: true,
  latestVersion: "2.0.0",
  force: false,
  notes: "",
  source: "service",
  feedUrl: `${SERVICE}/feed`,
  package: { url: `${SERVICE}/page`, sha256: "", size: null },
} as const;

beforeEach(() => {
  vi.useFakeTimers();
  // The version that runs: 2.0.0 is an update to it, and a feed at 0.9.0 is not.
  vi.stubEnv("TOVIX_APP_VERSION", "1.0.0");
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function setUp({ isClone = false } = {}) {
  const world = { found: RELEASE as UpdateCheckResult, feedVersion: "2.0.0", isBusy: false };
  // The pieces of 1000 bytes come to 0, 0, 50, 50 and 100 percent. A percent that is already shown
  // is not pushed again, so five calls give two pushes after the first "downloading0".
  const updater = {
    readFeed: vi.fn(async () => ({ version: world.feedVersion, url: "", size: 1000, sha256: "" })),
    stage: vi.fn<Updater["stage"]>(async (_release, onProgress) =>
      [1, 2, 500, 501, 1000].forEach(onProgress),
    ),
    activate: vi.fn(),
  };
  const [restart, openExternal] = [vi.fn(), vi.fn(async () => undefined)];
  const pushed: string[] = [];
  const updates = new UpdateManager({
    updater: isClone ? null : updater,
    checkForUpdates: async () => world.found,
    serviceBaseUrl: () => SERVICE,
    isAnyTurnRunning: () => world.isBusy,
    onState: ({ phase, progress }) => pushed.push(`${phase}${progress?.percent ?? ""}`),
    restart,
    openExternal,
  });
  // A check does not wait for the background download it starts, and would itself return
  // "downloading". Advancing by 0 ms lets the pending promises run, and the state is read after
  // that.
  const check = async () => {
    await updates.checkForUpdatesState();
    await vi.advanceTimersByTimeAsync(0);
    return updates.getUpdateState();
  };
  return { world, updater, updates, check, pushed, restart, openExternal };
}

test("a release is downloaded once, whoever asks, and installed at a normal quit; a later one replaces it", async () => {
  const { world, updater, updates, check, pushed, restart } = setUp();
  expect(updates.installUpdate().error?.code).toBe("UPDATE_NOT_DOWNLOADED");
  await updates.checkForUpdatesState();
  // The check before has already started the download. The one call joins it, and the other
  // returns at once without a second "checking".
  await Promise.all([updates.downloadUpdate(), updates.checkForUpdatesState()]);
  expect(pushed.join(" ")).toBe(
    "error checking available downloading0 downloading50 downloading100 downloaded100",
  );
  // The staged 2.0.0 covers the release found, so nothing is staged again.
  expect(await check()).toMatchObject({ ok: true, phase: "downloaded" });
  expect(updater.stage).toHaveBeenCalledOnce();

  Object.assign(world, { found: { ...RELEASE, latestVersion: "3.0.0" }, feedVersion: "3.0.0" });
  await check();
  // A feed that lags, or is played again, does not take the staged version's place.
  Object.assign(world, { found: { ...RELEASE, latestVersion: "4.0.0" }, feedVersion: "2.0.0" });
  // 2.0.0 is newer than the running 1.0.0 and passes that test, but the staged 3.0.0 is newer
  // still and is kept. `latestVersion` goes back from 4.0.0 to what will really be installed.
  expect(await check()).toMatchObject({ phase: "downloaded", latestVersion: "3.0.0" });
  updates.close();
  expect(updater.activate.mock.calls).toEqual([["3.0.0"]]);
  expect(restart).not.toHaveBeenCalled();
});

test("an installation waits for turns, also for one that begins at the last moment, and no check hides that", async () => {
  const { world, updates, check, restart } = setUp();
  await check();
  expect(updates.installUpdate().phase).toBe("installing");
  // Set within the 150 ms between the request and the restart. The timer asks again when it fires,
  // and falls back to waiting.
  world.isBusy = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await check()).toMatchObject({ phase: "restart_pending", waitingForIdle: true });
  // A repeated request replaces the running timer. A second timer beside it would restart twice.
  updates.installUpdate();
  expect(restart).not.toHaveBeenCalled();
  world.isBusy = false;
  // Covers the next poll, at most 5 seconds away, and the 150 ms delay that follows it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(restart).toHaveBeenCalledOnce();
});

test("a forced installation does not wait, and one that fails is told and ends nothing", async () => {
  const { world, updater, updates, check, restart } = setUp();
  await check();
  world.isBusy = true;
  updater.activate.mockImplementationOnce(() => {
    throw new Error("EROFS");
  });
  updates.installUpdate({ force: true });
  await vi.advanceTimersByTimeAsync(150);
  expect(updates.getUpdateState()).toMatchObject({
    ok: false,
    error: { code: "INSTALL_FAILED", detail: "EROFS" },
  });
  // The failed installation made the manager forget its staged version, so this stages it a second
  // time.
  await updates.downloadUpdate();
  expect(updater.stage).toHaveBeenCalledTimes(2);
  expect(restart).not.toHaveBeenCalled();
});

test("an old feed stages nothing and leaves the manual download; a stranger's feed is never read", async () => {
  // Takes the place of a feed that is not trusted. The spaces and closing slashes are gone from
  // the address that is read.
  vi.stubEnv("TOVIX_AUTO_UPDATE_FEED_URL", " https://downloads.test/feed// ");
  const { world, updater, updates, check } = setUp();
  Object.assign(world, {
    found: { ...RELEASE, feedUrl: "https://stranger.test/feed" },
    feedVersion: "0.9.0",
  });
  expect(await check()).toMatchObject({
    phase: "available",
    canAutoInstall: false,
    canManualDownload: true,
    error: { code: "AUTO_FEED_FAILED" },
  });
  // The background download was already tried for 2.0.0, so this check does not read the feed
  // again.
  await check();
  updates.close();
  expect(updater.readFeed.mock.calls).toEqual([["https://downloads.test/feed"]]);
  expect(updater.activate).not.toHaveBeenCalled();
});

test("a clone installs nothing, and opens only the publisher's download page", async () => {
  const { updates, check, openExternal } = setUp({ isClone: true });
  expect(await check()).toMatchObject({ isClone: true, phase: "available", canAutoInstall: false });
  await updates.downloadUpdate();
  // The second has the right host but not the right scheme. In the third, `service.test` is merely
  // the user name, and the host is `stranger.test`.
  for (const [url, error] of [
    ["ftp://service.test/a", "INVALID_URL"],
    ["http://service.test/a", "UNTRUSTED_DOWNLOAD_ORIGIN"],
    ["https://service.test@stranger.test/a", "UNTRUSTED_DOWNLOAD_ORIGIN"],
  ] as const)
    expect(await updates.openUpdateDownload(url)).toEqual({ ok: false, error });
  // The one call comes from `downloadUpdate`, which falls back to the package's page where there
  // is no updater.
  expect(openExternal.mock.calls).toEqual([[`${SERVICE}/page`]]);
});
