import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { describe, expect, test, vi } from "vitest";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import { sha256Hex, signDetached, withZipArchive } from "../base/index.ts";
import { appendLearnedConvention, listLearnedConventions } from "../memory/index.ts";
import { PUBLISHER, packBench, packOf, readTree, type Tree, writeTree } from "./workspace-packs-fixture.ts";

const { bench, scene, characterWorlds } = packBench();
const MIB = 1024 * 1024;
const at = (name: string) => path.join(bench.folder, name);
const firstId = () => bench.context.projects.projects.at(-1)?.id ?? "";
const namesIn = (file: string) => withZipArchive(file, 100, async (zip) => [...zip.keys()].sort());

function exportFirst(options = {}) {
  scene.saveAs = at("pack.zip");
  return bench.ask(members.exportPack, firstId(), options);
}

function importPack(bytes?: Buffer, more = {}) {
  if (bytes) writeFileSync(at("pack.zip"), bytes);
  return bench.ask(members.importWorkspacePackagePath, {
    filePath: at("pack.zip"),
    targetParent: bench.newFolder("into"),
    ...more,
  });
}

describe("an export", () => {
  test("carries the characters of its own conversations, when asked to", async () => {
    const { characters, bindings } = characterWorlds().repository;
    const { projects, sessions } = bench.context;
    const projectId = firstId();
    const bind = (sessionId: string, name: string) => {
      const characterRevisionId = characters.create({ ownerScope: "ann", canonical: { name } }).revision.id;
      bindings.setBinding({ ownerScope: "ann", sessionId }, 0, { mode: "character", characterRevisionId });
    };
    bind(sessions.create(projectId).id, "Ada");
    bind("of-another-workspace", "Bo");
    writeTree(projects.find(projectId)?.path ?? "", { "a.txt": "a" });
    const options = { includeCharacterWorlds: true };
    expect(await bench.ask(members.exportPackPreview, projectId, options)).toMatchObject({
      characterWorlds: {
        enabled: true,
        bindingCount: 1,
        entities: [{ kind: "character", displayName: "Ada" }],
      },
    });
    const hasSection = async () =>
      (await namesIn(at("pack.zip"))).includes(".tovixspace/character-worlds.json");
    await exportFirst();
    expect(await hasSection()).toBe(false);
    scene.owner = null;
    expect(await exportFirst(options)).toMatchObject({ ok: true });
    expect(await hasSection()).toBe(false);

    scene.owner = "ann";
    await exportFirst(options);
    scene.owner = null;
    expect(await importPack()).toMatchObject({
      ok: true,
      characterWorlds: { error: "OWNER_SCOPE_UNAVAILABLE" },
    });
    scene.owner = "bob";
    expect(await importPack()).toMatchObject({
      characterWorlds: { ok: true, imported: [{ deduped: false }] },
    });
    expect(characters.list("bob")).toMatchObject([{ displayName: "Ada" }]);
  });

  test("comes back as the same files, modes, rules and skills", async () => {
    const tree = { "报告 1.md": "季度", "run.sh": "echo", "empty.txt": "", "files/x": "inner" };
    writeTree(at("first"), tree);
    chmodSync(at("first/run.sh"), 0o755);
    writeTree(at("skill"), {
      "SKILL.md": "How",
      "skill.manifest.json": '{"id":"learned-a"}',
      "skill.export.json": "",
    });
    scene.ownSkills = [{ id: "learned-a", dir: at("skill"), enabled: true }];
    scene.skills.set("maps", true);
    appendLearnedConvention(firstId(), "Use euros");

    expect(await exportFirst()).toMatchObject({ ok: true, truncated: false });
    expect((await namesIn(at("pack.zip"))).filter((name) => name.includes("skills"))).toEqual([]);
    await exportFirst({ includeWorkspaceSkills: true });
    expect(scene.progress.at(-1)).toEqual({ subject: firstId(), percent: 100 });
    expect(await namesIn(at("pack.zip"))).toEqual(
      expect.arrayContaining([
        "run.sh",
        "files/run.sh",
        ".tovixspace/skills/learned-a/SKILL.md",
        "conventions.md",
      ]),
    );
    expect(await bench.ask(members.inspectWorkspacePackage, at("pack.zip"))).toMatchObject({
      name: "first",
      requiredSkills: ["maps"],
      workspaceSkills: [{ id: "learned-a", name: "learned-a", version: "0.1.0" }],
    });

    scene.skills.clear();
    const [one, other] = await Promise.all([importPack(), importPack()]);
    expect(readdirSync(at("into"))).toEqual(["first", "first-2"]);
    expect(other.ok).toBe(true);
    expect(one).toMatchObject({
      missingSkills: ["maps"],
      restoredWorkspaceSkills: ["learned-a"],
      installedApp: null,
    });
    expect(readTree(at("into/first"))).toEqual(tree);
    expect(statSync(at("into/first/run.sh")).mode & 0o100).not.toBe(0);
    expect(listLearnedConventions(one.ok ? one.projectId : "")).toMatchObject([
      { text: "Use euros", imported: true },
    ]);
  });

  test.each<Tree>([
    { "report.txt": "outer", "files/report.txt": "inner" },
    { "tovix-workspace.json": "mine", "conventions.md": "mine too" },
    { y: "outer", "files/files/y": "inner" },
    { "files/tovix-workspace.json": "inner" },
  ])("keeps files that are named like the pack's own entries: %j", async (tree) => {
    writeTree(at("first"), tree);
    await exportFirst();
    await importPack();
    expect(readTree(at("into/first"))).toEqual(tree);
  });

  test("says what stays behind and what looks private", async () => {
    const app = {
      type: "workspace_app",
      export: { exclude: ["drafts"] },
      dataPolicy: { dataLocation: "Here (cache/keep；../up)" },
    };
    const empty = [
      ".env.example",
      ".DS_Store",
      "id_rsa.pub",
      "lib/node_modules/a",
      "drafts/a",
      "cache/keep/a",
      "cache/keep/.env",
      "cache/other/a",
      "output/a",
      "huge",
      "a\\b",
    ];
    writeTree(at("first"), {
      ...Object.fromEntries(empty.map((name) => [name, ""])),
      "tovix-app.json": JSON.stringify(app),
      "notes.md": `password = "${"x".repeat(12)}"`,
    });
    truncateSync(at("first/huge"), 200 * MIB + 1);
    symlinkSync(at("data"), at("first/link"));
    const guide = "Login at https://CRM.example.com:8443/a and https://crm.example.com";
    writeTree(at("skill"), { "SKILL.md": guide, "skill.manifest.json": '{"id":"crm","name":"Acme"}' });
    scene.ownSkills = ["crm", "other-id"].map((id) => ({ id, dir: at("skill"), enabled: true }));

    const answer = await bench.ask(members.exportPackPreview, firstId());
    if (!answer.ok) throw new Error(answer.error);
    const { preview, workspaceSkills } = answer;
    expect(
      Object.fromEntries(
        [...preview.skippedFiles, ...preview.skippedDirs].map((one) => [one.relPath, one.reason]),
      ),
    ).toEqual({
      "a\\b": "invalid-path",
      "cache/keep/.env": "secret-file",
      "cache/other/": "cache-dir",
      "drafts/": "app-exclude",
      huge: "too-large",
      "id_rsa.pub": "secret-file",
      "lib/node_modules/": "dependency-dir",
    });
    expect(preview.categorySummary.map(({ category }) => category).join()).toBe(
      "app-core,app-data,user-output,workspace-config,workspace-file",
    );
    expect(preview).toMatchObject({
      fileCount: 5,
      appDataPaths: [{ path: "cache/keep/", fileCount: 1 }],
      secretWarnings: [{ relPath: "notes.md", kinds: ["key/secret value"] }],
    });
    expect(workspaceSkills.map(({ riskWarnings }) => riskWarnings.map(({ value }) => value))).toEqual([
      ["Acme", "crm.example.com", "login"],
    ]);
    expect(JSON.stringify(answer)).not.toContain(bench.folder);
  });

  test("leaves out keys and history whatever an app asks for, and names secrets as they are usually written", async () => {
    const secret = "x1".repeat(10);
    const named = {
      ".aws/credentials": `aws_secret_access_key = ${secret}\n`,
      deploy: "-----BEGIN OPENSSH PRIVATE KEY-----",
      "mail.json": JSON.stringify({ password: secret }),
      "prod.env": `MAPS_API_KEY=${secret}\r\nPORT=1`,
    };
    writeTree(at("first"), {
      ...named,
      "tovix-app.json": JSON.stringify({
        type: "workspace_app",
        export: { dataPaths: [".tovix-work", "a"] },
      }),
      "code.js": "const token = readTokenFromStore();",
      ".ssh/id_ed25519": secret,
      ".tovix-work/version-snapshots/deleted.txt": "",
      "a/.git/config": "",
    });
    const answer = await bench.ask(members.exportPackPreview, firstId());
    expect(answer).toMatchObject({
      preview: { fileCount: 6, secretWarnings: Object.keys(named).map((relPath) => ({ relPath })) },
    });
  });

  test("leaves out what the user keeps private, its names too, unless they include it", async () => {
    const tree = {
      ".ignore": "build\n\n# private\nSources\nlist.csv\nGone\n",
      "Sources/A/notes.txt": "Dana",
      "list.csv": "Dana;1",
      "Sources 2/open.txt": "x",
    };
    writeTree(at("first"), tree);
    expect(await bench.ask(members.exportPackPreview, firstId())).toMatchObject({
      preview: {
        fileCount: 2,
        privatePaths: expect.toSatisfy((names) => `${names.sort()}` === "Sources,list.csv"),
      },
    });
    await exportFirst();
    await importPack();
    expect(readTree(at("into/first"))).toEqual({ ".ignore": "build\n", "Sources 2/open.txt": "x" });
    await exportFirst({ includePrivateFiles: true });
    await importPack();
    expect(readTree(at("into/first-2"))).toEqual(tree);
  });

  test("names the folders and files at the top, and leaves out those that the user keeps", async () => {
    writeTree(at("first"), {
      "plan.md": "Go north",
      "Orders/contract.txt": "signed",
      "Orders/2026/income.csv": "1",
      "Orders old/a": "x",
    });
    const answer = await bench.ask(members.exportPackPreview, firstId());
    expect(answer.ok && answer.preview.groups).toEqual(
      expect.arrayContaining([
        { name: "plan.md", count: 1, totalBytes: 8, firstFiles: [] },
        {
          ...{ name: "Orders/", count: 2, totalBytes: 7 },
          firstFiles: expect.toSatisfy((names) => `${names.sort()}` === "2026/income.csv,contract.txt"),
        },
      ]),
    );
    await exportFirst({ leftOutGroups: ["Orders/", "plan.md"] });
    await importPack();
    expect(readTree(at("into/first"))).toEqual({ "Orders old/a": "x" });
  });

  test("names a secret in the learned conventions", async () => {
    appendLearnedConvention(firstId(), `Ask the maps with MAPS_API_KEY=${"x1".repeat(10)}`);
    expect(await bench.ask(members.exportPackPreview, firstId())).toMatchObject({
      preview: { secretWarnings: [{ relPath: "conventions.md", kinds: ["key/secret value"] }] },
    });
  });

  test("fails as a whole when a file vanishes under it", async () => {
    writeTree(at("first"), { a: "a".repeat(1000), b: "b" });
    vi.spyOn(scene.progress, "push").mockImplementation(({ percent }) => {
      if (percent > 0) rmSync(at("first/b"), { force: true });
      return 0;
    });
    expect(await exportFirst()).toMatchObject({ ok: false, params: { cause: "ENOENT" } });
    expect(readdirSync(bench.folder).filter((name) => name.startsWith("pack"))).toEqual([]);
  });

  test("that could not be imported fails, and leaves the former file", async () => {
    for (let number = 0; number < 11; number += 1) {
      writeFileSync(at(`first/${number}`), "");
      truncateSync(at(`first/${number}`), 200 * MIB);
    }
    writeFileSync(at("pack.zip"), "former");
    expect(await exportFirst()).toMatchObject({ ok: false, error: "PACK_UNCOMPRESSED_TOO_LARGE" });
    expect(readFileSync(at("pack.zip"), "utf8")).toBe("former");
    expect(readdirSync(bench.folder).filter((name) => name.endsWith(".part"))).toEqual([]);
  });
});

describe("an import", () => {
  const FILES = { "files/a.txt": "a".repeat(5000), "files/b.txt": "b".repeat(100_000) };
  /** Changes a number in the directory's record of b.txt: 16 is its checksum, 24 its size. */
  const lying = (offset: number, value: number) => async () => {
    const bytes = await packOf({}, FILES);
    bytes.writeUInt32LE(value, bytes.lastIndexOf("files/b.txt") - 46 + offset);
    return bytes;
  };
  const holding =
    (name: string, manifest = {}) =>
    () =>
      packOf(manifest, { ...FILES, [name]: "x" });
  const APP = { kind: "tovix-workspace-app", appId: "app", requiredSkills: ["maps"] };
  const TASKS = JSON.stringify([{ prompt: "Report", schedule: { type: "daily", hour: 9, minute: 0 } }]);

  test.each<[string, () => Promise<Buffer>, string]>([
    ["a path that leaves", holding("files/@@/@@/evil", APP), "ARCHIVE_UNSAFE"],
    ["an absolute path", holding("files/~tmp/evil"), "ARCHIVE_UNSAFE"],
    [
      "a skill's path that leaves",
      holding("skills/ab/@@/@@/x", { workspaceSkills: [{ id: "ab" }] }),
      "ARCHIVE_UNSAFE",
    ],
    ["a link", holding("files/link"), "ARCHIVE_UNSAFE"],
    ["a vault with hooks", holding("files/.Tovix-Work/vault/hooks/post-commit"), "ARCHIVE_UNSAFE"],
    ["an entry that inflates beyond its word", lying(24, 10), "ARCHIVE_DAMAGED"],
    ["an entry that is too large", lying(24, 201 * MIB), "PACK_FILE_TOO_LARGE"],
    ["a changed byte", lying(16, 1), "ARCHIVE_DAMAGED"],
    ["a file where a folder is needed", holding("files/a.txt/b"), "PACK_NAME_UNUSABLE"],
    ["a name that is too long", holding(`files/${"名".repeat(90)}`), "PACK_NAME_UNUSABLE"],
    [
      "two names for one file",
      () => packOf({ workspaceSkills: [{ id: "ab" }] }, { "skills/ab/x": "1", "skills/ab/.~x": "2" }),
      "PACK_NAME_UNUSABLE",
    ],
    ["nothing", () => packOf({}, {}), "WORKSPACE_PACK_EMPTY"],
    ["no zip", async () => Buffer.from("Dear all"), "ARCHIVE_DAMAGED"],
    ["a broken manifest", () => packOf("{", FILES), "MANIFEST_CORRUPT"],
    ["a huge manifest", () => packOf({ name: "x".repeat(MIB) }, FILES), "MANIFEST_TOO_LARGE"],
    ["a version as text", () => packOf({ schemaVersion: "1" }, FILES), "NOT_A_WORKSPACE_PACK"],
    ["a later version", () => packOf({ schemaVersion: 2 }, FILES), "PACK_TOO_NEW"],
    ["a false signature", () => packOf({ ...APP, signature: "AAAA" }, FILES), "APP_UNTRUSTED"],
    [
      "tasks that cannot be made",
      () => packOf({}, { ...FILES, ".tovixspace/automations.json": TASKS }),
      "AUTOMATION_IMPORT_FAILED",
    ],
  ])("of a pack with %s is refused and leaves nothing", async (_what, pack, cause) => {
    const { projects, sessions } = bench.context;
    const standing = () => [projects.getAppState(), sessions.activeSessionId];
    sessions.create(firstId());
    const before = standing();
    expect(await importPack(await pack(), { selectedAutomationIndexes: [0] })).toMatchObject({
      ok: false,
      params: { cause },
    });
    expect([readdirSync(at("into")), existsSync(at("evil")), scene.skills.size]).toEqual([[], false, 0]);
    expect(standing()).toEqual(before);
  });

  test("shows no folder before it is whole, and clears what a killed one left long ago", async () => {
    writeTree(at("into"), { ".tovix-unpacking-old/a": "", ".tovix-unpacking-running/a": "", "mine/a": "" });
    for (const name of [".tovix-unpacking-old", "mine"]) utimesSync(at(`into/${name}`), 1, 1);
    const seenMidway = new Set<boolean>();
    vi.spyOn(scene.progress, "push").mockImplementation(({ percent }) => {
      if (percent > 0 && percent < 100) seenMidway.add(existsSync(at("into/new")));
      return 0;
    });
    expect(await importPack(await packOf({ name: "new" }, FILES))).toMatchObject({ ok: true });
    expect([...seenMidway]).toEqual([false]);
    expect(readdirSync(at("into"))).toEqual([".tovix-unpacking-running", "mine", "new"]);
  });

  test("passes over what git would obey, and outlives a broken section", async () => {
    const entries = {
      ...FILES,
      "files/.tovix-work/vault/config": "x",
      "files/a/.git/config": "x",
      "files/a/.G\u200cit./config": "x",
      ".tovixspace/character-worlds.json": "{",
    };
    expect(await importPack(await packOf({ name: "../a:b" }, entries))).toMatchObject({
      ok: true,
      characterWorlds: { ok: false, error: "CHARACTER_WORLDS_SECTION_INVALID" },
    });
    expect(readdirSync(at("into"), { recursive: true })).toEqual(["-a-b", "-a-b/a.txt", "-a-b/b.txt"]);
  });

  test("brings no repository under another name, and its folder is never a hidden one", async () => {
    const kept = { HEAD: "ref: refs/heads/main", "objects/a": "", "refs/a": "", "site/config": "mine" };
    const files = Object.entries({ ...kept, config: "[core]", "hooks/post-index-change": "" });
    const entries = Object.fromEntries(files.map(([name, text]) => [`files/${name}`, text]));
    for (const name of [". .ssh", "\u200c.git. ", "node_modules"])
      await importPack(await packOf({ name }, entries));
    expect(readdirSync(at("into"))).toEqual(["git", "imported-workspace", "ssh"]);
    expect(readTree(at("into/ssh"))).toEqual(kept);
  });

  test("shows a name short and in its own order, so that the warnings stay in sight", async () => {
    const bytes = await packOf({ name: "a\u202e\n".repeat(5000) }, FILES);
    expect(await importPack(bytes)).toMatchObject({ projectName: "a ".repeat(30) });
    const name = `${"a ".repeat(60)}…`;
    expect(await bench.ask(members.inspectWorkspacePackage, at("pack.zip"))).toMatchObject({ name });
  });

  test("of an app checks a signature that is there, and installs what the app needs", async () => {
    const signature = signDetached(
      { appId: "app", sha256: sha256Hex("11:files/a.txt:2:hi") },
      PUBLISHER.privateKey,
    );
    const unsigned = await packOf(APP, FILES);
    bench.busy.add("some conversation");
    expect(await importPack(unsigned)).toMatchObject({ error: "BUSY" });
    expect(await bench.ask(members.inspectWorkspacePackage, at("pack.zip"))).toMatchObject({
      riskWarnings: ["UNSIGNED_LOCAL_APP"],
    });
    bench.busy.clear();
    expect(await importPack(unsigned)).toMatchObject({
      missingSkills: [],
      installedApp: { id: "app", installedDependencies: { skills: ["maps"] } },
    });

    vi.stubEnv("TOVIX_REQUIRE_APP_SIGNATURE", "1");
    expect(await importPack(unsigned)).toMatchObject({ error: "SIGNATURE_MISSING" });
    expect(await importPack(await packOf({ ...APP, signature }, { "files/a.txt": "ho" }))).toMatchObject({
      error: "SIGNATURE_INVALID",
    });
    expect(await importPack(await packOf({ ...APP, signature }, { "files/a.txt": "hi" }))).toMatchObject({
      ok: true,
    });
  });
});
