/*
 * Checks the way of a release from the signed document to the switched link, with real keys, a
 * local server and real folders. The first test compares the service's answer with the manifest;
 * the second stages and activates a package. Both change `served`, which the server reads at each
 * request, so they must not run at the same time.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { createSigningKeys } from "../base/index.ts";
import { currentPlatformKey } from "./addresses.ts";
import { PackageUpdater } from "./package-updater.ts";
import { createUpdateManifest } from "./signed-document.ts";
import { checkForUpdates } from "./sources.ts";

const keys = createSigningKeys();
const signed = (payload: LooseRecord) => createUpdateManifest(payload, keys.privateKey);
const served = { document: {} as LooseRecord, archive: Buffer.alloc(0) };
/**
 * Any path but `/latest.json` yields the archive, so the file name `a` in the feed is enough to
 * reach it.
 */
const { port, close } = await listenOnLoopback(
  createServer(({ url }, response) =>
    response.end(url === "/latest.json" ? JSON.stringify(served.document) : served.archive),
  ),
);
const feedUrl = `http://127.0.0.1:${port}`;
const folder = folderForFile();
vi.stubEnv("TOVIX_APP_VERSION", "1.0.0");
vi.stubEnv("TOVIX_UPDATE_MANIFEST_URL", `${feedUrl}/latest.json`);
afterAll(async () => {
  vi.unstubAllEnvs();
  await close();
});

const manifest = (version: string) =>
  signed({ version, platforms: { [currentPlatformKey()]: { url: feedUrl } } });

// Each row holds the service's version, or null for a service that fails, then the manifest and
// the members that the result must have. `v1.5` and `1.5.0` count as the same version, which makes
// the tie.
test.each([
  ["the newer manifest wins", "1.4.0", manifest("1.5.0"), { source: "static", hasUpdate: true }],
  ["the service wins a tie", "v1.5", manifest("1.5.0"), { source: "service", hasUpdate: true }],
  ["a version without a number is no update", "latest", manifest("1.5.0"), { source: "static" }],
  ["a pre-release is older than its release", null, manifest("1.0.0-beta"), { hasUpdate: false }],
  [
    "a changed manifest counts for nothing",
    "1.0.0",
    { ...manifest("1.5.0"), notes: "!" },
    { hasUpdate: false },
  ],
  ["nor does an unsigned one", null, { ...manifest("1.5.0"), signature: "" }, { error: "NO_SERVICE_URL" }],
  ["nor one for other machines", null, signed({ version: "1.5.0", platforms: {} }), { ok: false }],
])("%s", async (_name, version, document, expected) => {
  served.document = document;
  const found = await checkForUpdates({
    loadPublicKey: () => keys.publicKey,
    latestRelease: async () =>
      version ? { ok: true, json: { version } } : { ok: false, error: "NO_SERVICE_URL" },
  });
  expect(found).toMatchObject(expected);
});

test.skipIf(process.platform === "win32")(
  "only what the publisher signed is staged, beside the running version",
  async () => {
    // The archive is packed from the same layout that `stage` looks for after unpacking: top
    // folder, `versions`, the version, then the launcher's path.
    const newCode = path.join(folder, "tovix-workbench/versions/2.0.0/dist/main");
    const versions = path.join(folder, "installed/versions");
    const current = path.join(folder, "installed/current");
    for (const made of [newCode, `${versions}/0.9.0`, `${versions}/1.0.0`])
      mkdirSync(made, { recursive: true });
    // An empty file will do, as staging and activating only ask whether it can be reached.
    writeFileSync(path.join(newCode, "main.js"), "");
    symlinkSync("versions/1.0.0", current);
    // Size and checksum are taken from the bytes just packed, so a later call after a change to
    // the folder gives a matching pair again.
    const pack = () => {
      served.archive = execFileSync("tar", ["-cz", "-C", folder, "tovix-workbench"]);
      return {
        size: served.archive.length,
        sha256: createHash("sha256").update(served.archive).digest("hex"),
      };
    };
    const { size, sha256 } = pack();
    const release = {
      version: "2.0.0",
      platformKey: currentPlatformKey(),
      file: "a",
      size,
      sha256,
    };
    const updater = new PackageUpdater(`${versions}/1.0.0`, () => keys.publicKey);
    const stage = async (document: LooseRecord) => {
      served.document = document;
      await updater.stage(await updater.readFeed(feedUrl), () => undefined);
    };

    // Each row breaks one thing. In the second the checksum is put right after signing, so the
    // signature no longer fits. A size of 10 also caps the download, which stops before any
    // checksum is compared. `../2.0.0` is no version, and `3.0.0` has no folder in the archive.
    for (const [document, reason] of [
      [release, "MISSING_SIGNATURE"],
      [{ ...signed({ ...release, sha256: "0" }), sha256 }, "BAD_SIGNATURE"],
      [signed({ ...release, sha256: "0" }), "CHECKSUM_MISMATCH"],
      [signed({ ...release, size: 10 }), "ARTIFACT_TOO_LARGE"],
      [signed({ ...release, platformKey: "other" }), "NO_PLATFORM_PACKAGE"],
      [signed({ ...release, version: "../2.0.0" }), "INVALID_FEED"],
      [signed({ ...release, version: "3.0.0" }), "ENOENT"],
    ] as const) {
      await expect(stage(document)).rejects.toThrow(reason);
      // The listing would also show `.incoming`, so this proves that a failed attempt takes its
      // download away.
      expect(readdirSync(versions)).toEqual(["0.9.0", "1.0.0"]);
    }

    const flushed = path.join(folder, "flushed");
    // Stands in for the system's `sync`, found first through `PATH`. It is called with `-f` and
    // the folder, so `$2` is the folder, and its listing shows what lay there at the flush.
    writeFileSync(path.join(folder, "sync"), `#!/bin/sh\nls "$2" > "${flushed}"\n`, { mode: 0o755 });
    vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
    // What a kill during the unpacking leaves.
    mkdirSync(`${versions}/.incoming/tovix-workbench/versions/2.0.0/half`, { recursive: true });
    await stage(signed(release));
    // Without the clearing at the start of `stage`, `half` would turn up here beside `dist`.
    expect(readdirSync(`${versions}/2.0.0`)).toEqual(["dist"]);
    expect(readFileSync(flushed, "utf8")).toBe("dist\n");
    expect(() => updater.activate("0.9.0")).toThrow("ENOENT");
    // `0.9.0` is neither staged, running nor linked, so staging removed it, and activating it
    // fails before the link is touched. Staging alone leaves `current` on `1.0.0`.
    expect([readdirSync(versions), readlinkSync(current)]).toEqual([["1.0.0", "2.0.0"], "versions/1.0.0"]);
    updater.activate("2.0.0");
    expect(readlinkSync(current)).toBe("versions/2.0.0");

    // Three steps up from `dist/main` already leave the version's folder; five lead out of the
    // package. Packing anew makes size and checksum fit, so that only the link can be the reason
    // for the refusal.
    symlinkSync("../../../../..", path.join(newCode, "out"));
    await expect(stage(signed({ ...release, ...pack() }))).rejects.toThrow("LINK_LEAVES_PACKAGE");
  },
);
