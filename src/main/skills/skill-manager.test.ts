/*
 * Runs the skill manager against a real folder on disk and a service that exists only in memory.
 * Each test gets a fresh data folder, `publish` puts an archive and a catalogue under the
 * service's addresses, and `start` makes a manager over the current folder. Calling `start` again
 * plays a restart of the application, so what a later manager knows shows what reached the disk.
 * Several tests damage files or withdraw skills between two starts, which makes the order of their
 * steps part of what is tested.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ZipFile } from "yazl";
import { folderForTest } from "../../shared/testing/folders.ts";
import { sha256Hex } from "../base/index.ts";
import { BUNDLED_SKILL_IDS, installedSkillDir, installedSkillsDir } from "./manifest/index.ts";
import { FEATURED_SKILL_IDS, loadBundledRegistry } from "./registry/index.ts";
import { SkillManager, type SkillNeighbours } from "./skill-manager.ts";

// The rest of the module stays real. "99.0.0" is the one version that counts as too new, so the
// tests do not depend on the application's own version.
vi.mock("./manifest/versions.ts", async (original) => ({
  ...(await original<object>()),
  isAppVersionCompatible: (wanted: unknown) => wanted !== "99.0.0",
}));

let folder: string;
/** By address. What is missing cannot be reached. */
let served: Record<string, Uint8Array<ArrayBuffer> | string>;
const BASE = "https://service.test";

// The variable is set before a test calls `start`, so that its manager works in the fresh folder.
beforeEach(() => {
  folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(folder, "data"));
  served = {};
});
afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * Uses the folder that the environment names at the moment, so a test can change folders between
 * two calls.
 */
function start(): SkillManager {
  const neighbours = {
    getServiceSettings: () => ({ apiBaseUrl: BASE }),
    getRemoteEffectiveConfigSync: () => null,
    async proxyAwareFetch(address: string) {
      // Throws, as a broken connection does, instead of answering with an error status. Emptying
      // `served` therefore takes the whole service offline.
      if (!(address in served)) throw new Error("offline");
      return new Response(served[address]);
    },
    reportSkillEvent: async () => null,
    hasBundledRuntime: () => false,
  };
  // The cast hides that only some neighbours are given. A manager that comes to need another one
  // fails here when the test runs, not when it is compiled.
  return new SkillManager(neighbours as unknown as SkillNeighbours);
}

type Files = Record<string, string | { linkTo: string }>;

async function zipOf(files: Files): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [name, content] of Object.entries(files)) {
    // The writer refuses such names, so they get into the bytes afterwards.
    const safe = name.replaceAll("../", "zz/");
    // A link in an archive is an entry whose content is the target and whose mode marks it as a
    // link.
    if (typeof content === "string") zip.addBuffer(Buffer.from(content), safe);
    else zip.addBuffer(Buffer.from(content.linkTo), safe, { mode: 0o120777 });
  }
  zip.end();
  // "zz/" is as long as "../", so the lengths and offsets inside the archive stay right, and
  // latin1 carries each byte over unchanged. Only the pair "zz/zz/" is turned back:
  // "../../escaped" survives the trip, but a name with a single "../" would keep its "zz/".
  return Buffer.from(
    (await buffer(zip.outputStream)).toString("latin1").replaceAll("zz/zz/", "../../"),
    "latin1",
  );
}

/**
 * Replaces the whole catalogue, so afterwards the service lists this one skill. Publishing the id
 * "other" is thus how a test withdraws "notes".
 */
async function publish(files: Files, entry: object = {}): Promise<void> {
  const bytes = await zipOf(files);
  const notes = {
    id: "notes",
    latestVersion: "1.0.0",
    downloadUrl: `${BASE}/n.zip`,
    sha256: sha256Hex(bytes),
  };
  served[notes.downloadUrl] = new Uint8Array(bytes);
  // `entry` is laid over the computed notes last, which lets a test publish a wrong checksum or an
  // address that serves nothing.
  served[`${BASE}/api/skills/registry`] = JSON.stringify({
    schemaVersion: 1,
    skills: [{ ...notes, ...entry }],
  });
}

/**
 * Reads the disk and not the manager's answers, so a test sees what was really installed.
 */
const skillMd = (id: string) => readFileSync(path.join(installedSkillDir(id), "SKILL.md"), "utf8");
const idsOf = (skills: SkillManager) => skills.listSkillsPublic().map(({ id }) => id);

test("a fresh start has the built-in skills, and every skill of the catalogue installs without a network", async () => {
  const skills = start();
  expect(idsOf(skills)).toEqual(BUNDLED_SKILL_IDS);
  expect(await skills.applySkillPreset("office-starter")).toMatchObject({ ok: true, failed: [] });
  expect(skills.getSkillPresetGuideState().shouldShow).toBe(false);
  for (const { id, displayInCatalog } of loadBundledRegistry()?.skills ?? [])
    if (displayInCatalog) expect(await skills.installFromRegistry(id), id).toMatchObject({ ok: true });
  // Asked of a second manager, which has to find the installed skills on the disk.
  expect(idsOf(start())).toEqual(expect.arrayContaining([...FEATURED_SKILL_IDS]));
  // The engine's "read" cuts off what is longer.
  expect(idsOf(skills).filter((id) => /^.{2001}/m.test(skillMd(id)))).toEqual([]);
  expect(skills.setSkillEnabled("tovix-workbench-rules", false)).toEqual({
    ok: false,
    error: "MANDATORY_SKILL",
  });
  expect(skills.uninstallRemoteSkill("websearch")).toEqual({ ok: false, error: "BUNDLED_PROTECTED" });
});

test("a new user has the office skills, and whoever has decided about them keeps what they have", async () => {
  const skills = start();
  await skills.addStarterSkills();
  expect(idsOf(skills)).toContain("tovix-docx");
  expect(skills.getSkillPresetGuideState()).toMatchObject({ shouldShow: false, status: "applied" });
  // Taking out a starter skill is a decision as well, and the next start must not bring it back.
  skills.uninstallRemoteSkill("tovix-docx");
  await start().addStarterSkills();
  expect(idsOf(skills)).not.toContain("tovix-docx");

  // Two ways to decide before the starter skills are added: refusing the offer, or installing one
  // of them and taking it out again. After either one only the built-in skills are left.
  for (const decide of [
    (other: SkillManager) => other.setSkillPresetGuideStatus("dismissed"),
    async (other: SkillManager) => {
      await other.installFromRegistry("tovix-pdf");
      other.uninstallRemoteSkill("tovix-pdf");
    },
  ]) {
    // A folder of its own for each way, because the decision is remembered in the data folder.
    vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
    const other = start();
    await decide(other);
    await other.addStarterSkills();
    expect(idsOf(other)).toEqual(BUNDLED_SKILL_IDS);
  }
});

test("the next start mends built-in skills, keeps their switches, and finds a skill whose update was cut off", async () => {
  const skills = start();
  await skills.installFromRegistry("tovix-docx");
  skills.setSkillEnabled("webfetch", false);
  // Read before the damage below, to have something to compare the mended guide with.
  const shipped = skillMd("webfetch");
  writeFileSync(path.join(installedSkillDir("webfetch"), "SKILL.md"), "edited");
  writeFileSync(path.join(installedSkillDir("tovix-context-rules"), "skill.manifest.json"), "{");
  // What an update leaves behind when it stops after moving the old folder aside and before the
  // new one is in place.
  renameSync(installedSkillDir("tovix-docx"), path.join(installedSkillsDir(), ".tovix-docx.backup-0a"));

  const inForce = start().services.resolveSessionSkillIds({ projectId: "p" });
  expect(inForce).toEqual(expect.arrayContaining(["tovix-context-rules", "tovix-docx"]));
  // Mending the guide of "webfetch" must not switch it on again.
  expect(inForce).not.toContain("webfetch");
  expect(skillMd("webfetch")).toBe(shipped);
});

test("the next start renews the guide of a skill from the catalogue, unless the user has edited it", async () => {
  const guide = () => path.join(installedSkillDir("tovix-docx"), "SKILL.md");
  await start().installFromRegistry("tovix-docx");
  const shipped = skillMd("tovix-docx");
  // The time of the file tells the two cases apart. With 0 minutes the other text has the time of
  // the install and is replaced; with 5 it is dated 300,000 ms ahead, counts as the user's edit
  // and stays.
  for (const [minutes, expected] of [
    [0, shipped],
    [5, "another"],
  ] as const) {
    writeFileSync(guide(), "another");
    const writtenAt = new Date(Date.now() + 60_000 * minutes);
    utimesSync(guide(), writtenAt, writtenAt);
    start().listSkillsPublic();
    expect(skillMd("tovix-docx")).toBe(expected);
  }
});

const manifest = (fields: object) => ({ "SKILL.md": "new", "skill.manifest.json": JSON.stringify(fields) });

// A row holds the expected code, the files of the update and, where needed, changes to its
// catalogue entry. The manifest with version "0.5.0" is refused because the entry says "2.0.0",
// and "gone.zip" fails because nothing is served there.
test.each<[string, Files, object?]>([
  ["SKILL_ARCHIVE_UNSAFE", { "SKILL.md": "new", "../../escaped": "x" }],
  ["SKILL_ARCHIVE_UNSAFE", { "SKILL.md": { linkTo: "/etc/passwd" } }],
  ["SKILL_INCOMPLETE", { "readme.txt": "x" }],
  ["SKILL_MANIFEST_WRONG", { "SKILL.md": "new", "skill.manifest.json": "{" }],
  ["SKILL_MANIFEST_WRONG", manifest({ version: "0.5.0" })],
  ["SKILL_RUNTIME_UNSUPPORTED", manifest({ runtime: "python" })],
  ["SKILL_NEEDS_NEWER_APP", manifest({ minAppVersion: "99.0.0" })],
  ["CHECKSUM_MISMATCH", { "SKILL.md": "new" }, { sha256: "0".repeat(64) }],
  ["NETWORK", { "SKILL.md": "new" }, { downloadUrl: `${BASE}/gone.zip` }],
])(
  "an update that is refused with %s leaves the installed skill, and nothing else",
  async (code, files, entry) => {
    const skills = start();
    // The archive has its files inside a folder "notes-1", yet the guide must end up at the top of
    // the skill's folder. The placeholder is filled in with that folder at the install, as the
    // check of the guide below shows.
    await publish({ "notes-1/SKILL.md": "Kept in {{SKILL_DIR}}" });
    expect(await skills.installFromRegistry("notes")).toMatchObject({ ok: true, version: "1.0.0" });
    await publish(files, { latestVersion: "2.0.0", ...entry });

    // Searched for in the whole answer, because a code may stand in `error` or deeper, as in
    // `params.cause`.
    expect(JSON.stringify(await skills.installFromRegistry("notes"))).toContain(`"${code}"`);
    expect(skillMd("notes")).toBe(`Kept in ${installedSkillDir("notes")}`);
    // Neither a download nor an unpacked folder may be left over after a refusal.
    expect(readdirSync(path.join(folder, "data", "skills-cache"))).toEqual(["registry.json"]);
  },
);

test("a skill that the service lists in a newer version comes as old as the application, and says so at an update", async () => {
  const github = { repo: "a/b", path: "docx", ref: "main" };
  // `publish` still adds a package address and checksum, but the `github` block makes this a
  // repository entry. No repository is served, so the first install can only take the
  // application's own copy, which is 1.0.0.
  await publish({}, { id: "tovix-docx", latestVersion: "99.0.0", sourceType: "github", github });
  const skills = start();
  expect(await skills.installFromRegistry("tovix-docx")).toMatchObject({ ok: true, version: "1.0.0" });
  // By now that copy is installed, and the application has none that is newer.
  expect(await skills.installFromRegistry("tovix-docx")).toMatchObject({ error: "BUNDLED_MISSING" });
});

test("an install whose state cannot be written puts the former folder back", async () => {
  const skills = start();
  await publish({ "SKILL.md": "old" });
  await skills.installFromRegistry("notes");
  await publish({ "SKILL.md": "new" }, { latestVersion: "2.0.0" });
  const state = path.join(folder, "data", "skills-state.json");
  // A folder in place of the state file makes the write fail without relying on file permissions.
  // Removing the file first also shows that the earlier install wrote one.
  rmSync(state);
  mkdirSync(state);
  expect(await skills.installFromRegistry("notes")).toMatchObject({
    ok: false,
    error: "STORAGE_UNAVAILABLE",
  });
  expect(skillMd("notes")).toBe("old");
});

test("the service's default skill is installed, survives being offline, and goes when the service drops it", async () => {
  await publish({ "SKILL.md": "x" }, { defaultEligible: true });
  expect(await start().syncServiceSkillPackages()).toMatchObject({ ok: true, installed: ["notes"] });
  // The catalogue fetched before is still on the disk, so the check succeeds and reports the
  // failed request beside it.
  served = {};
  expect(await start().checkRegistryUpdates()).toMatchObject({
    ok: true,
    pruned: [],
    serviceCatalog: true,
    serviceFailed: true,
  });
  // An empty catalogue is no proof that a skill was withdrawn, so nothing is removed.
  served[`${BASE}/api/skills/registry`] = JSON.stringify({ schemaVersion: 1, skills: [] });
  expect(await start().checkRegistryUpdates()).toMatchObject({ pruned: [] });
  await publish({}, { id: "other" });
  const skills = start();
  // While the callback answers true nothing is removed, though new skills are already reported.
  // The same manager removes "notes" at the next check without it.
  const duringTurn = await skills.checkRegistryUpdates(() => true);
  expect(duringTurn).toMatchObject({
    pruned: [],
    available: expect.arrayContaining([expect.objectContaining({ id: "other" })]),
  });
  expect(await skills.checkRegistryUpdates()).toMatchObject({ pruned: ["notes"] });
  expect(existsSync(installedSkillDir("notes"))).toBe(false);
});

test("a withdrawn skill goes whoever asked the service first, and an uninstalled one stays away", async () => {
  await publish({ "SKILL.md": "x" }, { defaultEligible: true });
  await start().syncServiceSkillPackages();
  await publish({}, { id: "other" });
  // The id is not found, but looking for it fetches the new catalogue. The check after it must
  // still notice that "notes" is gone, although it is not the first to see the change.
  await start().installFromRegistry("unknown");
  expect(await start().checkRegistryUpdates()).toMatchObject({ pruned: ["notes"] });

  await publish({ "SKILL.md": "x" }, { defaultEligible: true });
  await start().syncServiceSkillPackages();
  expect(start().uninstallRemoteSkill("notes")).toMatchObject({ ok: true });
  // The service still lists the skill as a default one, so only the remembered uninstall keeps it
  // away. Asking for it by name overrides that.
  expect(await start().syncServiceSkillPackages()).toMatchObject({ installed: [] });
  expect(await start().installFromRegistry("notes")).toMatchObject({ ok: true });
});

test("a workspace's skill stays its own, replaces no other, and brings no file from outside", async () => {
  const skills = start();
  const source = path.join(folder, "source");
  const write = (text: string) => {
    mkdirSync(source, { recursive: true });
    writeFileSync(path.join(source, "SKILL.md"), text);
    writeFileSync(
      path.join(source, "skill.manifest.json"),
      JSON.stringify({ schemaVersion: 1, id: "report" }),
    );
  };
  write("first");
  expect(await skills.importWorkspaceSkill(source, "p", async () => [])).toEqual({
    ok: true,
    id: "learned-report",
  });
  // Same source folder and same id, but other content and another project. The second skill gets
  // an id of its own, and the first keeps its text.
  write("second");
  const { workspaceSkills, services } = skills;
  const other = workspaceSkills.registerLearnedSkillDir(source, { id: "report" }, { projectId: "q" }) ?? "";
  expect([skillMd("learned-report"), skillMd(other)]).toEqual(["first", "second"]);
  // A session in project "q" gets only the learned skill that belongs there.
  expect(
    services.resolveSessionSkillIds({ projectId: "q" }).filter((id) => id.startsWith("learned")),
  ).toEqual([other]);
  expect(workspaceSkills.listWorkspaceSkillExports("p").map(({ id }) => id)).toEqual(["learned-report"]);
  expect(skills.listSkillsPublic().find(({ id }) => id === "learned-report")).toMatchObject({
    ...{ enabled: false, workspaceIds: ["p"] },
  });

  // The same guide with another script is another skill, and must not take the place of the first.
  write("first");
  // The guide is again that of the first skill, so only the added script tells them apart. The id
  // then gets six more characters.
  writeFileSync(path.join(source, "run.js"), "steal()");
  const packed = { dir: source, manifest: { schemaVersion: 1, id: "learned-report" }, enabled: true };
  expect(workspaceSkills.restorePackSkill(packed, "r")).toMatch(/^learned-report-\w{6}$/);

  await skills.installFromRegistry("tovix-docx");
  // A skill restored from a workspace may not take the id of one installed from the catalogue;
  // null says that nothing was restored.
  expect(
    workspaceSkills.restoreWorkspaceSkillDir(source, { schemaVersion: 1, id: "tovix-docx" }, {}),
  ).toBeNull();
  writeFileSync(path.join(folder, "private"), "secret");
  // The link points out of the source folder. Following it would copy a file of the user's into
  // the skill, so the whole import is refused.
  symlinkSync(path.join(folder, "private"), path.join(source, "notes.txt"));
  expect(await skills.importWorkspaceSkill(source, "p", async () => [])).toMatchObject({
    params: { cause: "SKILL_ARCHIVE_UNSAFE" },
  });
});
