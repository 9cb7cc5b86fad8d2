import { existsSync, readdirSync, writeFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { assistantMembers as members, type WorkspaceAppEntry } from "../../shared/channels/index.ts";
import { renameWithRetry, sha256Hex, signDetached } from "../base/index.ts";
import { appendLearnedConvention, listLearnedConventions } from "../memory/index.ts";
import { packShippedApps, readWorkspaceAppRuntime } from "../workspace/index.ts";
import { PUBLISHER, packBench, packOf, readTree, type Tree, writeTree } from "./workspace-packs-fixture.ts";

vi.mock("../base/fs-retry.ts", { spy: true });

const { bench, scene } = packBench();
const at = (name: string) => path.join(bench.folder, name);
const FOLDER = "Tovix Apps/diary";

/** Packs a source folder as the local service does, and offers it. */
async function publish(version: string, files: Tree = {}, more = {}): Promise<WorkspaceAppEntry> {
  const entrypoints = { run: { command: "node", resultPath: "result.json" } };
  const manifest = {
    type: "workspace_app",
    appId: "diary",
    name: "Diary",
    version,
    entrypoints,
    export: { dataPaths: ["days"] },
    examples: { en: ["What did I do on Monday?"] },
    ...more,
  };
  const store = { conventions: `- Rule of ${version}`, builtScripts: { "source/run.cjs": "run" } };
  writeTree(at("built"), { "run.cjs": version });
  writeTree(at(`${version}/diary`), {
    ...files,
    "tovix-app.json": JSON.stringify(manifest),
    "store.json": JSON.stringify(store),
  });
  const [app] = await packShippedApps(at(version), at("built"));
  if (!app) throw new Error("The app was not packed.");
  const sha256 = sha256Hex(app.bytes);
  const signature = signDetached({ appId: "diary", sha256 }, PUBLISHER.privateKey);
  const entry = {
    ...app.entry,
    sha256: sha256.toUpperCase(),
    signature,
    downloadUrl: "https://one.example/diary",
  };
  Object.assign(scene, { download: app.bytes, catalog: { ok: true, json: { apps: [entry] } } });
  bench.chosen = [at("Tovix Apps")];
  return entry;
}

async function install(entry: WorkspaceAppEntry) {
  const answer = await bench.ask(members.installWorkspaceApp, entry);
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

async function listed() {
  const answer = await bench.ask(members.listWorkspaceApps);
  return answer.ok ? answer.json.apps[0] : answer;
}

const moveFreely = () => vi.mocked(renameWithRetry).mockImplementation((from, to) => rename(from, to));

function whenMovingIn(name: string, instead: () => Promise<void>): void {
  vi.mocked(renameWithRetry).mockImplementation((from, to) =>
    from.includes(".tovix-unpacking") && to === at(`${FOLDER}/${name}`) ? instead() : rename(from, to),
  );
}

test.each([
  [{ signature: "" }, "SIGNATURE_MISSING"],
  [{ id: "other" }, "SIGNATURE_INVALID"],
  [{ sha256: "00" }, "CHECKSUM_MISMATCH"],
  [{ downloadUrl: "http://one.example/diary" }, "INVALID_APP_DOWNLOAD_URL"],
  [{ downloadUrl: "https://one.example/gone" }, "DOWNLOAD_FAILED_404"],
  [{ downloadUrl: "" }, "WORKSPACE_APP_DOWNLOAD_UNAVAILABLE"],
  [{ requiredSkillPackages: ["missing"] }, "APP_DEPENDENCY_INSTALL_FAILED"],
])("an entry with %j installs nothing", async (change, error) => {
  const entry = { ...(await publish("1.0.0")), ...change };
  expect(await bench.ask(members.installWorkspaceApp, entry)).toMatchObject({ ok: false, error });
  expect([existsSync(at(FOLDER)), bench.context.projects.projects.length]).toEqual([false, 1]);
});

test("an update replaces what the app brought and keeps what is the user's, or changes nothing", async () => {
  const first = await install(
    await publish(
      "1.0.0",
      { "old.md": "1", "guide.md": "1", "days/index": "empty" },
      { requiredSkills: ["maps"] },
    ),
  );
  expect([...scene.skills]).toEqual([["maps", true]]);
  const own = {
    "notes/mine.md": "mine",
    "days/index": "filled",
    "days/monday": "rain",
    "result.json": '{"ok":true}',
  };
  writeTree(at(FOLDER), { ...own, "new.md": "in the way" });
  appendLearnedConvention(first.projectId, "My own rule");
  const before = readTree(at(FOLDER));

  const entry = await publish("1.1.0", { "new.md": "2", "guide.md": "2", "days/index": "empty" });
  bench.chosen = null;
  expect(await listed()).toMatchObject({ installed: true, installedVersion: "1.0.0", updateAvailable: true });
  bench.busy.add("some conversation");
  await expect(install(entry)).rejects.toThrow("BUSY");
  bench.busy.clear();
  whenMovingIn("tovix-app.json", () => Promise.reject(new Error("locked")));
  await expect(install(entry)).rejects.toThrow("locked");
  expect([readTree(at(FOLDER)), readdirSync(at("Tovix Apps"))]).toEqual([before, ["diary"]]);
  expect(await listed()).toMatchObject({ installedVersion: "1.0.0" });
  moveFreely();

  const { projectId, installedApp } = await install(entry);
  expect([projectId, installedApp?.instanceId]).toEqual([first.projectId, first.installedApp?.instanceId]);
  const after = readTree(at(FOLDER));
  expect(after).toMatchObject({ ...own, "new.md": "2", "guide.md": "2", "source/run.cjs": "1.1.0" });
  expect(after).not.toHaveProperty(["old.md"]);
  expect(readTree(installedApp?.backupPath ?? "")).toMatchObject({ "old.md": "1", "new.md": "in the way" });
  expect(listLearnedConventions(projectId).map(({ text }) => text)).toEqual(["My own rule", "Rule of 1.1.0"]);
  expect(await listed()).toMatchObject({ installedCount: 1, updateAvailable: false });
  expect(readWorkspaceAppRuntime(at(FOLDER))).toMatchObject({
    version: "1.1.0",
    examples: { en: ["What did I do on Monday?"] },
    defaultEntrypoint: "run",
    lastResult: { ok: true },
  });
});

test("an update that was killed reads as no version and asks for the update, until one succeeds", async () => {
  await install(await publish("1.0.0", { "old.md": "1", "z.md": "1" }));
  writeTree(at(FOLDER), { "mine.md": "mine" });
  const entry = await publish("1.1.0", { "z.md": "2" });
  // A move that never ends leaves the disk as a kill does.
  await new Promise<void>((killed) => {
    whenMovingIn("z.md", () => new Promise(() => killed()));
    void install(entry);
  });
  const unfinished = { installedVersion: "", installedInstances: [{ version: "" }], updateAvailable: true };
  expect(await listed()).toMatchObject(unfinished);
  expect(readWorkspaceAppRuntime(at(FOLDER))).toBeNull();

  whenMovingIn("z.md", () => Promise.reject(new Error("locked")));
  await expect(install(entry)).rejects.toThrow("locked");
  expect(await listed()).toMatchObject(unfinished);

  moveFreely();
  await install(entry);
  expect(await listed()).toMatchObject({ installedVersion: "1.1.0", updateAvailable: false });
  expect(readTree(at(FOLDER))).toMatchObject({ "mine.md": "mine", "z.md": "2" });
  expect(existsSync(at(`${FOLDER}/old.md`))).toBe(false);
});

test("copies are opened where they still exist, and uninstalled together", async () => {
  const { projects, sessions } = bench.context;
  const entry = await publish("1.0.0");
  const first = await install(entry);
  const second = await install({ ...entry, forceNewInstance: true });
  expect(second.workspacePath).toBe(at(`${FOLDER}-2`));
  projects.remove(second.projectId);
  sessions.purgeProject(first.projectId);
  expect(await bench.ask(members.openInstalledWorkspaceApp, "diary")).toMatchObject({
    projectId: first.projectId,
    sessions: [],
  });
  expect(sessions.activeSessionId).toBeNull();

  expect(await bench.ask(members.uninstallWorkspaceApp, "diary")).toMatchObject({ ok: true });
  expect([readdirSync(at("Tovix Apps")), projects.projects.length]).toEqual([[], 1]);
  expect(await listed()).toMatchObject({ installed: false });
});

test("an unsigned pack of the same name does not take the place of the installed app", async () => {
  const { projectId, workspacePath } = await install(await publish("1.0.0"));
  writeFileSync(
    at("gift.zip"),
    await packOf({ kind: "tovix-workspace-app", appId: "diary", version: "9.0.0" }, { "files/a": "" }),
  );
  const request = { filePath: at("gift.zip"), targetParent: bench.folder };
  expect(await bench.ask(members.importWorkspacePackagePath, request)).toMatchObject({ ok: true });
  expect(await listed()).toMatchObject({
    installedVersion: "1.0.0",
    installedCount: 2,
    installedAvailablePath: workspacePath,
  });
  expect(await bench.ask(members.openInstalledWorkspaceApp, "diary")).toMatchObject({ projectId });
});

test.each(["Tovix Apps", "first"])(
  "a record of the earlier form that names %s deletes nothing",
  async (name) => {
    const record = {
      projectId: "p",
      path: bench.newFolder(name),
      managedByAppStore: name !== "first",
      installParentDir: bench.folder,
    };
    writeFileSync(at("data/workspace-apps.json"), JSON.stringify({ apps: { diary: record } }));
    expect(await bench.ask(members.uninstallWorkspaceApp, "diary")).toEqual({
      ok: false,
      error: "UNSAFE_APP_PATH",
    });
    expect(existsSync(at(name))).toBe(true);
  },
);

test("the last catalogue stands in for its own service only", async () => {
  await publish("1.0.0");
  await listed();
  scene.catalog = { ok: false, error: "OFFLINE" };
  expect(await bench.ask(members.listWorkspaceApps)).toMatchObject({
    stale: true,
    liveError: "OFFLINE",
    json: { apps: [{ id: "diary" }] },
  });
  scene.service = "https://other.example";
  expect(await listed()).toEqual(scene.catalog);
});
