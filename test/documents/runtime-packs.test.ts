/*
 * Installs, finds, repairs and removes runtime packs for real in a folder per test; only the
 * service that names and delivers an archive is faked. installerOf wraps an archive's bytes in
 * that service, and the packs' programs are small shell scripts, so a health check runs them and
 * reads what they print. The variable folder is shared: beforeEach sets it and points the data
 * folder and PATH into it, so paths may be built only while a test runs.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  checkDependencyHealth,
  createRuntimePackServices,
  installedRuntimePackIds,
  type PackProgressEvent,
  RuntimePackInstaller,
  resetRuntimePackLocation,
  runtimeLocations,
  scheduleRuntimePackAutoRepair,
  setRuntimePackLocation,
} from "../../src/main/runtime-packs/index.ts";
import { folderForTest } from "../../src/shared/testing/folders.ts";
import { tarFile, zipFile } from "./samples.ts";

const WORKING = "#!/bin/sh\necho pandoc 9";
const BROKEN = "#!/bin/sh\necho libgmp is missing >&2; exit 1";
/**
 * Kept before beforeEach replaces PATH, because one test later looks at the programs this machine
 * really has.
 */
const MACHINE_PATH = process.env.PATH ?? "";

let folder = "";
const at = (...names: string[]) => path.join(folder, ...names);
const pandocDir = () => runtimeLocations.getEffectiveRuntimePackDir("pandoc");

function write(name: string, content = ""): void {
  mkdirSync(path.dirname(at(name)), { recursive: true });
  writeFileSync(at(name), content, { mode: 0o755 });
}

/**
 * The digest is taken from the very bytes that are delivered, and artifact is spread last, so a
 * test can replace the address or the digest. The mocks are also laid on the installer, where
 * tests count their calls.
 */
function installerOf(archive: Buffer, artifact = {}) {
  const sha256 = createHash("sha256").update(archive).digest("hex");
  const service = {
    runtimePackArtifact: vi.fn(async () => ({
      ok: true as const,
      json: { artifact: { url: "https://packs.invalid/pack", sha256, ...artifact } },
    })),
    proxyAwareFetch: vi.fn(async () => new Response(new Uint8Array(archive))),
  };
  return Object.assign(new RuntimePackInstaller(service), service);
}

beforeEach(() => {
  folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("data"));
  // The folder is missing until a test writes into it, so the machine's real programs aren't found
  // by accident.
  vi.stubEnv("PATH", at("machine"));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("a pack is downloaded once for two callers, is still found after a move, and can be removed", async () => {
  const installer = installerOf(
    await tarFile({ "lib/real": WORKING, "bin/pandoc": { linkTo: "../lib/real" } }),
  );
  const installed = { ok: true, path: at("data", "runtime-packs", "pandoc") };
  expect(await Promise.all([1, 2].map(() => installer.installRuntimePack("pandoc")))).toEqual([
    installed,
    installed,
  ]);
  expect(await installer.installRuntimePack("pandoc", { repair: true })).toEqual(installed);
  // Three calls and one download: the second caller shares the first one's, and a repair leaves a
  // working pack as it is.
  expect(installer.proxyAwareFetch).toHaveBeenCalledOnce();
  expect(runtimeLocations.getRuntimePathEntries()).toContain(path.join(installed.path, "bin"));

  expect(setRuntimePackLocation(at("disk"))).toEqual({
    ok: true,
    root: at("disk"),
    fallbackRoots: [at("data")],
  });
  // The new place holds no pandoc yet, so the pack is still found in the old one; only the forced
  // installation puts a copy on the new disk.
  expect(pandocDir()).toBe(installed.path);
  await installer.installRuntimePack("pandoc", { force: true });
  expect(pandocDir()).toBe(at("disk", "runtime-packs", "pandoc"));
  expect(resetRuntimePackLocation()).toEqual({ ok: true, root: at("data"), fallbackRoots: [at("disk")] });
  // Copies lie under both roots by now. An empty pandocDir means that the one under the fallback
  // root went too.
  expect(await installer.uninstallRuntimePack("pandoc")).toEqual({ ok: true });
  expect([pandocDir(), existsSync(installed.path)]).toEqual(["", false]);
});

const program = { "bin/pandoc": WORKING };

// The half archive passes the digest check, since installerOf hashes the cut bytes, and fails on
// reading. The mode 0o120777 makes a zip entry a symbolic link with its content as the target. Of
// the links that leave together, a points to the pack's own folder and b to a/..; as plain text
// that is the pack's folder again, but followed through a it is the folder above.
test.each<[string, () => Promise<Buffer>, object, string]>([
  ["no digest", () => zipFile(program), { sha256: "" }, "PACK_DIGEST_MISSING"],
  ["another digest", () => zipFile(program), { sha256: "0".repeat(64) }, "PACK_DIGEST_MISMATCH"],
  ["plain http", () => zipFile(program), { url: "http://packs.invalid/pack" }, "PACK_ADDRESS_INSECURE"],
  ["a path that leaves", () => tarFile({ ...program, "../../out": "x" }), {}, "PACK_ARCHIVE_INVALID"],
  ["a link that leaves", () => zipFile({ out: "/etc" }, 0o120777), {}, "PACK_ARCHIVE_INVALID"],
  [
    "links that leave together",
    () => tarFile({ ...program, a: { linkTo: "." }, b: { linkTo: "a/.." } }),
    {},
    "PACK_ARCHIVE_INVALID",
  ],
  ["half an archive", async () => (await tarFile(program)).subarray(0, 60), {}, "PACK_ARCHIVE_INVALID"],
  ["a program that fails", () => zipFile({ "bin/pandoc": BROKEN }), {}, "PACK_UNHEALTHY"],
])("an update with %s is refused, and what was installed stays", async (_, archive, artifact, error) => {
  await installerOf(await zipFile(program)).installRuntimePack("pandoc");
  const installer = installerOf(await archive(), artifact);
  expect(await installer.installRuntimePack("pandoc", { force: true })).toMatchObject({ ok: false, error });
  // No half-unpacked folder may be left beside the pack.
  expect(readdirSync(at("data", "runtime-packs"))).toEqual(["pandoc"]);
  expect((await checkDependencyHealth("pandoc")).packs).toMatchObject([
    { ok: true, checks: [{ output: "pandoc 9" }] },
  ]);
});

test("a pack that has stopped working says why, and is installed anew when no turn runs", async () => {
  const installer = installerOf(await zipFile(program));
  await installer.installRuntimePack("pandoc");
  write("data/runtime-packs/pandoc/bin/pandoc", BROKEN);
  expect(await checkDependencyHealth("pandoc")).toMatchObject({
    ok: false,
    base: { ok: true },
    packs: [{ error: "libgmp is missing" }],
  });
  // Only the interval is faked: the installation and the program it starts need timers that run.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  // The first look finds a turn running, the second doesn't, so the repair may start only at the
  // second.
  const isIdle = vi.fn().mockReturnValueOnce(false).mockReturnValue(true);
  await new Promise((repaired) => {
    const startRepair = (id: string) => installer.installRuntimePack(id, { force: true }).then(repaired);
    scheduleRuntimePackAutoRepair({ isIdle, startRepair });
    vi.advanceTimersByTime(300_000);
  });
  expect(isIdle).toHaveBeenCalledTimes(2);
  expect((await checkDependencyHealth("pandoc")).ok).toBe(true);
  // Plain objects inherit a constructor, so a bare lookup by this id would find something that is
  // no pack.
  expect((await checkDependencyHealth("constructor")).packs).toMatchObject([{ error: "UNKNOWN_PACK" }]);
});

test("the machine's own programs count as their packs, and work", async () => {
  write("machine/ffmpeg");
  expect(installedRuntimePackIds()).not.toContain("ffmpeg");
  write("machine/ffprobe");
  expect(installedRuntimePackIds()).toContain("ffmpeg");
  expect(await installerOf(Buffer.of()).uninstallRuntimePack("ffmpeg")).toMatchObject({
    error: "PACK_NOT_REMOVABLE",
  });
  // From here on the real PATH applies: each pack must work or be not_installed, and git and
  // web-automation must work on the machine that runs the tests.
  vi.stubEnv("PATH", MACHINE_PATH);
  const { packs } = await checkDependencyHealth();
  expect(packs.filter(({ ok, status }) => !ok && status !== "not_installed")).toEqual([]);
  expect(packs.filter(({ ok }) => ok).map(({ id }) => id)).toEqual(
    expect.arrayContaining(["git", "web-automation"]),
  );
});

test("a Python runtime and the packs of every source reach the agent's environment", async () => {
  write("python/runtime-manifest.json", '{"platform":"any"}');
  // Prints the two variables it was given, so the health check's output shows the environment that
  // Python got.
  write("python/venv/bin/python3", '#!/bin/sh\necho "$PYTHONPATH $NUMBA_CACHE_DIR"');
  write("python/libreoffice/program/soffice");
  const installed = { rembg: {}, pillow: {}, opencv: { source: "pip" }, pandoc: {} };
  write("data/runtime-packs.json", JSON.stringify({ installed }));
  for (const name of [
    "data/runtime-packs/rembg/x.libs/a",
    "data/runtime-packs/pillow/a",
    "shipped/pandoc/bin/a",
  ])
    write(name);
  vi.stubEnv("TOVIX_RUNTIME_ROOT", at("python"));
  vi.stubEnv("TOVIX_BUNDLED_RUNTIME_PACK_ROOTS", at("shipped"));
  expect(runtimeLocations.getRuntimePathEntries().map((entry) => path.relative(folder, entry))).toEqual([
    ...["python/venv/bin", "python/libreoffice/program"],
    ...["data/runtime-packs/rembg/x.libs", "shipped/pandoc/bin"],
  ]);
  const [pillow, rembg] = ["pillow", "rembg"].map((id) => at("data", "runtime-packs", id));
  expect(runtimeLocations.getRuntimeEnvExtras()).toMatchObject({
    PYTHONPATH: `${pillow}:${rembg}`,
    TOVIX_LIBREOFFICE_PROGRAM: at("python/libreoffice/program"),
  });
  // While a pack is checked its own folder leads: rembg before pillow here, pillow before rembg in
  // the general environment.
  expect((await checkDependencyHealth("rembg")).packs).toMatchObject([
    { ok: true, output: `${rembg}:${pillow} ${at("data", "numba-cache")}` },
  ]);
});

test("a turn downloads a pack that its words name only when it is needed", async () => {
  const installer = installerOf(await zipFile(program));
  const packs = createRuntimePackServices(installer, () => []);
  const turn = { turnId: "t", requiredPackIds: ["pandoc"], onProgress: () => undefined };
  expect(await packs.prepare({ ...turn, isNeeded: async () => false })).toMatchObject({
    ok: true,
    refreshRequired: false,
  });
  expect(installer.proxyAwareFetch).not.toHaveBeenCalled();
  expect(await packs.prepare({ ...turn, isNeeded: async (what) => /Converts/.test(what) })).toMatchObject({
    ok: true,
    readyPackIds: ["pandoc"],
  });
});

test("a turn does not wait for a service that is silent, and the user is told once", async () => {
  const installer = installerOf(Buffer.of());
  // This promise never settles, so prepare has to give up waiting by itself.
  installer.runtimePackArtifact.mockReturnValue(new Promise(() => undefined));
  const packs = createRuntimePackServices(installer, () => ["ffmpeg"]);
  const told: PackProgressEvent[] = [];
  const turn = {
    turnId: "t",
    requiredPackIds: ["ffmpeg", "pro-pdf"],
    onProgress: (event: PackProgressEvent) => void told.push(event),
    isNeeded: async () => true,
  };
  for (const _ of ["first", "second"])
    expect(await packs.prepare(turn)).toMatchObject({ ok: false, unavailablePackIds: ["ffmpeg", "pro-pdf"] });
  // Two calls name two packs each, yet there is one request and one message.
  expect(installer.runtimePackArtifact).toHaveBeenCalledOnce();
  expect(told).toEqual([{ id: "ffmpeg", phase: "unavailable", detail: "FFmpeg" }]);
  const needs = packs.preflightRuntimePacks({ text: "", files: [{ name: "old.DOC" }] });
  expect(packs.buildRuntimePackAdvisory(needs)).toContain(
    "not installed: ffmpeg (FFmpeg), libreoffice (LibreOffice).",
  );
});
