/*
 * Lays out a packaged application in a temporary folder and lets it update itself from a local
 * service with a signed feed. One long test goes through the stages in order, each building on the
 * folder the last one left: a changed archive is refused, the right one is downloaded, and the
 * installation waits for a running turn to end. The test then attaches to the restarted
 * application through the same folders, and checks its version, its conversation and the job that
 * went on in the meantime.
 */
import { existsSync, readdirSync, readFileSync, readlinkSync, realpathSync } from "node:fs";
import path from "node:path";
import { expect, onTestFailed, onTestFinished, test } from "vitest";
import { layOutPackage, packPackage } from "../../scripts/package.mjs";
import { isPidInUse } from "../../src/main/base/index.ts";
import { attach, makeFolders, removeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";
import { createHeldJob } from "../bench/held-job.ts";
import { startService } from "../bench/service.ts";
import { createGate } from "../bench/story.ts";

/**
 * Packing, downloading and restarting take far longer than a usual poll allows.
 */
const PATIENT = { timeout: 240_000, interval: 250 };
/** A byte of the time in the gzip header: the archive still unpacks, so only its digest can refuse it. */
const HARMLESS_BYTE = 4;

/** The processes that `isMeant` picks by their folder in /proc. The restarted application is no child of this test. */
function processesWhere(isMeant: (info: string) => boolean): number[] {
  // A process can end between the listing and the look at it, and some links may not be read at
  // all. Either one throws, and counts as not meant.
  const isOne = (pid: string) => {
    try {
      return isMeant(`/proc/${pid}`);
    } catch {
      return false;
    }
  };
  // The folder also has entries that are no processes, such as self. Number turns these into NaN,
  // which the last filter drops.
  return readdirSync("/proc").filter(isOne).map(Number).filter(Number.isInteger);
}

/** Offers version 9.0.0, uncompressed, from a signed feed. */
async function publishRelease(folder: string) {
  layOutPackage(folder, "9.0.0");
  const release = await packPackage(folder, "9.0.0", 0);
  // The route hands out this same buffer at every request, so a byte changed in place changes the
  // next download, while the digest and the signature stay those of the packed file.
  const bytes = readFileSync(path.join(folder, release.file));
  const service = await startService({
    routes: {
      "GET /api/releases/latest": ({ baseUrl }) => ({
        json: { ok: true, version: release.version, feedUrl: `${baseUrl}/downloads/feed` },
      }),
      "GET /downloads/feed/latest.json": ({ sign }) => ({ json: { ...release, signature: sign(release) } }),
      [`GET /downloads/feed/${release.file}`]: () => ({ bytes, mediaType: "application/gzip" }),
    },
  });
  // XOR with 1 turns the lowest bit over, so a second call restores the byte: 10 becomes 11, then
  // 10 again.
  return { service, flipByte: () => bytes.writeUInt8(bytes.readUInt8(HARMLESS_BYTE) ^ 1, HARMLESS_BYTE) };
}

test.runIf(process.platform === "linux")(
  "the package refuses a changed update, and takes a good one after the running turn, with the conversation and its job",
  async () => {
    const folders = makeFolders();
    // Links in /proc give resolved paths. Without realpathSync, a temporary folder behind a link
    // would never match the prefix that the cleanup looks for.
    const launcher = layOutPackage(path.join(realpathSync(folders.root), "installed"), "1.0.0");
    const installed = path.dirname(launcher);
    // The name of the folder that this link points to is the version in use.
    const current = () => path.basename(readlinkSync(path.join(installed, "current")));
    const { service, flipByte } = await publishRelease(path.join(folders.root, "published"));
    const gateway = await startGateway();
    onTestFinished(async () => {
      const runsFromFolder = (info: string) => readlinkSync(`${info}/exe`).startsWith(installed);
      // Ending one process may take others with it, and kill throws for a pid that is gone, so
      // each is asked about just before its signal.
      for (const pid of processesWhere(runsFromFolder)) if (isPidInUse(pid)) process.kill(pid, "SIGTERM");
      // The browser lies elsewhere, and writes into its profile to the end.
      const namesFolder = (info: string) => readFileSync(`${info}/cmdline`, "utf8").includes(folders.root);
      // The folders are removed only when nothing runs from them or names them, or a late write
      // could get in the way.
      await expect
        .poll(() => processesWhere((info) => runsFromFolder(info) || namesFolder(info)), PATIENT)
        .toEqual([]);
      await Promise.all([service.stop(), gateway.stop()]);
      removeFolders(folders);
    });

    // The byte is changed before the start, because the application looks for updates without
    // being asked.
    flipByte();
    const app = await startApplication({ launcher, folders, gatewayUrl: gateway.url, env: service.env });
    onTestFailed(() => console.error(app.output().slice(-4000)));
    const state = () => app.client("getUpdateState");
    const told = () => app.page.locator("#updatePopoverDesc").textContent();

    await expect.poll(state, PATIENT).toMatchObject({ error: { detail: "CHECKSUM_MISMATCH" } });
    await app.page.locator("#updatePillBtn").click();
    expect(await told()).toContain("Nothing was installed.");
    expect(await app.client("installUpdate")).toMatchObject({ error: { code: "UPDATE_NOT_DOWNLOADED" } });
    // The refused archive has left no second version folder behind.
    expect(readdirSync(path.join(installed, "versions"))).toEqual(["1.0.0"]);

    flipByte();
    await app.client("checkForUpdates");
    await app.page.getByRole("button", { name: "Download and install" }).click();
    await expect.poll(state, PATIENT).toMatchObject({ phase: "downloaded" });
    await app.page.locator("#updateSecondaryBtn").click();

    const gate = createGate();
    // The job lasts until the test ends it, so it outlives the restart.
    const job = createHeldJob(path.join(folders.home, "Tovix Workbench"), "render");
    await app.client("setActivePermission", "full");
    gateway.reply(job.start, [{ until: gate.until }, { text: "Noted: heliotrope." }]);
    await app.say("My word is heliotrope.");
    // The first request is answered with the job's start and the second is held by the gate, so at
    // two the turn is surely still running.
    await expect.poll(() => gateway.turns().length, PATIENT).toBe(2);
    await app.page.locator("#updatePillBtn").click();
    await app.page.locator("#updatePrimaryBtn").click();
    await expect.poll(told).toContain("restarts by itself");
    // The installation has been asked for, but the link must not move while the turn is open.
    expect(current()).toBe("1.0.0");

    gate.open();
    await expect.poll(() => app.process.exitCode, PATIENT).toBe(0);
    expect(current()).toBe("9.0.0");
    // The new process is not the one this test started, so it is found through the folders they
    // share.
    const { page } = await attach(folders, () => null);
    expect(await page.evaluate(() => assistantClient.getUpdateState())).toMatchObject({
      currentVersion: "9.0.0",
    });
    await page.getByText("Noted: heliotrope.").first().waitFor();
    // The answer is scripted before the job ends, because the end itself makes the application ask
    // the model, with nobody typing.
    gateway.reply("The job has ended.");
    job.end(0);
    await page.getByText("The job has ended.").first().waitFor(PATIENT);
    expect(gateway.turns().at(-1)?.userText).toContain("reached terminal state: succeeded.");
    await expect.poll(() => page.locator("#interruptBtn").isHidden(), PATIENT).toBe(true);
    await page.locator("#promptInput").fill("Which word was it?");
    await page.locator("#promptInput").press("Enter");
    await expect.poll(() => gateway.turns().at(-1)?.userText, PATIENT).toContain("Which word was it?");
    expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain("Noted: heliotrope.");
    // Four requests: the job's start, the held answer, the job's end and the question. One run
    // shows that the restart did not start the job again.
    expect([gateway.turns().length, job.runs()]).toEqual([4, 1]);

    const libraries = path.join(installed, "current/bundles/linux-x64/runtime/web/node_modules");
    expect(existsSync(path.join(libraries, "docx", "package.json"))).toBe(true);
  },
  600_000,
);
