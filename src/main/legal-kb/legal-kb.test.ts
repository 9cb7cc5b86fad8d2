import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { LegalKnowledgeManager, searchLegalKnowledge } from "./index.ts";
import { buildSearchDatabase } from "./search-database.ts";
import { legalPack, manifestOf } from "./testing/pack.ts";

async function setUp(build = buildSearchDatabase) {
  const rootDir = folderForTest();
  const service = { pack: await legalPack("1"), descriptor: {}, isThere: true, downloads: 0 };
  const manager = new LegalKnowledgeManager({
    rootDir,
    buildSearchDatabase: build,
    service: {
      async legalKnowledgePackArtifact() {
        const artifact = { url: "https://127.0.0.1/pack", ...service.pack.artifact, ...service.descriptor };
        return service.isThere ? { ok: true, json: { artifact } } : { ok: false, error: "NO_SERVICE_URL" };
      },
      async proxyAwareFetch() {
        service.downloads += 1;
        return new Response(service.pack.bytes);
      },
    },
  });
  const search = (query: string, topK?: number) => searchLegalKnowledge(rootDir, { query, topK });
  return {
    rootDir,
    service,
    search,
    folder: path.join(rootDir, "legal-cn-enterprise", "1"),
    ensure: (phases: string[] = []) => manager.ensureLegalKnowledgePack(({ phase }) => phases.push(phase)),
    found: async (query: string, topK?: number) =>
      (await search(query, topK)).results.map(({ id }) => id).join(),
  };
}

test("two turns share one download, the next finds it current, and without the service none goes on", async () => {
  const { service, ensure, search, found, folder } = await setUp();
  expect(await search("试用期")).toMatchObject({ ok: false, error: "LEGAL_KB_NOT_READY", results: [] });
  const phases: string[] = [];
  expect(await Promise.all([ensure(), ensure(phases)])).toMatchObject([{ ready: true }, { version: "1" }]);
  expect(phases).toEqual(["downloading", "installing", "indexing"]);
  expect([await ensure(), service.downloads]).toMatchObject([{ ready: true, skipped: true }, 1]);
  service.isThere = false;
  expect(await ensure()).toEqual({
    required: true,
    ready: false,
    error: "NO_SERVICE_URL",
    previousPath: folder,
  });
  expect(await found("工资")).toBe("b");
});

test("a search cites its articles, prefers the very words, and falls back on parts of words", async () => {
  const { ensure, search, found } = await setUp();
  await ensure();
  expect(await search("试用期的工资")).toMatchObject({
    packVersion: "1",
    results: [{ article: "第二十条", verified: "UNVERIFIED", excerpt: "试用期的工资 不得低于最低工资。" }],
  });
  const answers = [
    found("试用期最长六个月"),
    found("试用期最长六个月", -1),
    found("HOLDER"),
    found('NOT "liable'),
    found("tax"),
    found("ha%le"),
  ];
  expect(await Promise.all(answers)).toEqual(["a,b", "a", "c", "c", "", ""]);
  expect([
    await search("a ? b"),
    await search("x".repeat(241)),
    await search(`  ${"x".repeat(240)}`),
  ]).toMatchObject([
    { error: "LEGAL_KB_QUERY_REQUIRED" },
    { error: "LEGAL_KB_QUERY_TOO_LONG" },
    { ok: true },
  ]);
});

test("the last words of a long article are found, also by the last words of a long query", async () => {
  const { service, ensure, found } = await setUp();
  const filler = (from: number) => String.fromCodePoint(...Array.from({ length: 150 }, (_, at) => from + at));
  const article = { id: "long", text: `${filler(0x4e00)}，劳动者违反竞业限制约定的，应当支付违约金。` };
  service.pack = await legalPack("1", { "articles.jsonl": JSON.stringify(article) });
  await ensure();
  expect([await found("竞业限制 违约金"), await found(`${filler(0x7000)}违约金`)]).toEqual(["long", "long"]);
});

test.each<[string, Record<string, string | null>, object?]>([
  ["CHECKSUM_MISMATCH", {}, { sha256: undefined }],
  ["LEGAL_KB_ARTIFACT_INVALID", {}, { characterId: "other" }],
  ["LEGAL_KB_VERSION_INVALID", {}, { version: "../2" }],
  ["LEGAL_KB_VERSION_MISMATCH", {}, { version: "3" }],
  ["LEGAL_KB_UNEXPECTED_ENTRY", { "docs/run.js": "" }],
  ["LEGAL_KB_DUPLICATE_ENTRY", { "./catalog.json": "" }],
  ["LEGAL_KB_FILE_MISSING:lineage.json", { "lineage.json": null }],
  ["LEGAL_KB_MANIFEST_CORRUPT", { "manifest.json": "{" }],
  [
    "PACK_ID_INVALID,ARTICLE_COUNT_INVALID",
    { "manifest.json": manifestOf("2", { packId: "X", articleCount: 0 }) },
  ],
])(
  "an update that fails with %s leaves the installed pack and no litter",
  async (error, files, descriptor = {}) => {
    const { service, ensure, search, rootDir, folder } = await setUp();
    await ensure();
    Object.assign(service, { pack: await legalPack("2", files), descriptor });
    expect(await ensure()).toMatchObject({ ready: false, error, previousPath: folder });
    expect(await search("工资")).toMatchObject({ ok: true, packVersion: "1" });
    expect(readdirSync(rootDir)).toEqual(["legal-cn-enterprise", "state.json"]);
  },
);

test.each<[string, string, (content: Buffer) => Buffer | string]>([
  ["the manifest", "manifest.json", () => ""],
  ["the whole database", "legal.sqlite", () => "no database".repeat(100)],
  ["one page of the database", "legal.sqlite", (content) => content.fill(255, 4096, 8192)],
])("after damage to %s a search is refused, and the next turn mends it", async (_what, name, damage) => {
  const { ensure, search, found, folder } = await setUp();
  await ensure();
  const file = path.join(folder, name);
  writeFileSync(file, damage(readFileSync(file)));
  expect(await search("工资")).toMatchObject({ ok: false });
  expect([await ensure(), await found("工资")]).toMatchObject([{ ready: true }, "b"]);
});

test.each([
  ["a broken line", '{"id":"a","text":"words"}\n{'],
  ["no law text", '\n{"id":"a","title":"words"}\n'],
])("a pack with %s is never ready, and costs a turn one download", async (_what, articles) => {
  const { service, ensure, search } = await setUp();
  service.pack = await legalPack("1", { "articles.jsonl": articles });
  expect([await ensure(), await ensure(), service.downloads]).toMatchObject([
    { ready: false },
    { ready: false },
    2,
  ]);
  expect(await search("words")).toMatchObject({ ok: false, error: "LEGAL_KB_NOT_READY" });
});

test("a full disk is named, and is no reason to download again", async () => {
  const full = Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  const { service, ensure } = await setUp(() => Promise.reject(full));
  await ensure();
  expect([await ensure(), service.downloads]).toMatchObject([{ ready: false, error: "DISK_FULL" }, 1]);
});
