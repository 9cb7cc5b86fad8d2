/*
 * Checks the knowledge indexes on folders that aWorkspace fills. Most tests call the functions
 * directly in their own thread; the last one goes through worker threads. A typical test builds or
 * reconciles an index, changes the files on disk and asks again, so the order of its steps
 * matters. The helpers build and places turn a failed answer into a throw, so an error shows up
 * where it arises and not as an odd comparison later.
 */
import { renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../../store/index.ts";
import { aWorkspace, numberedLines } from "../folder-fixture.ts";
import { autoIndexChangedFiles, reconcileWorkspaceIndex, retrieveWorkspaceContext } from "./auto-index.ts";
import { type IndexRequest, indexPath, queryIndex } from "./evidence-index.ts";
import { registryPath } from "./names.ts";
import { WorkspaceIndex } from "./workspace-index.ts";

async function build(request: IndexRequest) {
  const built = await indexPath(request);
  if (!built.ok) throw new Error(built.error);
  return built;
}

/**
 * A match becomes a string such as "contract.txt:161-171": the file's base name, then its first
 * and last line. Folders are dropped, so files of the same name look alike here.
 */
async function places(indexId: string, query: string): Promise<string[]> {
  const found = await queryIndex({ indexId, query });
  if (!found.ok) throw new Error(found.error);
  return found.matches.map(
    (match) => `${path.basename(match.sourcePath)}:${match.rangeStart}-${match.rangeEnd}`,
  );
}

test.each(["database", "JSON file"])(
  "an index in the %s finds lines, and cites no file that has changed",
  async (kept) => {
    const { root, userData, at, write } = aWorkspace({
      "contract.txt": `${numberedLines(170)}The termination clause.\n`,
      "资料/notes.md": "一个clause：年度预算表格\nमासिक किराया\nค่าเช่าบ้าน\nعَقْد الإيجار",
      "scan.pdf": "%PDF",
      "gbk.txt": Buffer.from("legacy \xba\xcf\xcd\xac", "latin1"),
      "blob.bin": "\0",
      "node_modules/termination.txt": "termination",
      ".tovix-work/termination.txt": "termination",
    });
    symlinkSync(at("contract.txt"), at("link.txt"));
    // A plain file where the knowledge folder would be keeps the database from being created, so
    // the index has to go into a JSON file. Everything below must hold for both places.
    if (kept === "JSON file") writeFileSync(path.join(userData, "knowledge"), "in the way");
    const { indexId, ...built } = await build({ path: root });
    // The six chunks are three of contract.txt (171 lines, cut at 80 and 160) and one each of
    // notes.md, scan.pdf and gbk.txt. The link and the files in node_modules and .tovix-work are
    // not even listed as skipped, since the walk passes them over.
    expect(built).toMatchObject({
      coverage: "indexed",
      filesIndexed: 4,
      chunkCount: 6,
      skipped: [{ sourcePath: at("blob.bin"), reason: "unsupported kind binary" }],
      indexPath: expect.stringMatching(kept === "database" ? /content\.sqlite$/ : /\.json$/),
    });
    expect(await places(indexId, 'termination" OR (')).toEqual(["contract.txt:161-171"]);
    for (const word of ["预算", "किराया", "บ้าน", "عقد", "الايجار"])
      expect([word, await places(indexId, word)]).toEqual([word, ["notes.md:1-4"]]);
    // One matching word is enough: the PDF is found by its name, the other file by its text.
    expect(await places(indexId, "scan legacy")).toHaveLength(2);
    // The four bytes above are these two characters in GBK, so the file was decoded by its own
    // encoding and not as UTF-8.
    expect(await places(indexId, "合同")).toEqual(["gbk.txt:1-1"]);
    const textNotIndexed = expect.stringContaining("(1 here)");
    expect([built, await queryIndex({ indexId, query: "budget" })]).toMatchObject([
      { textNotIndexed },
      { matches: [], textNotIndexed },
    ]);
    expect(await queryIndex({ indexId, query: "a ?" })).toMatchObject({ error: "EMPTY_QUERY" });
    expect(await queryIndex({ indexId: "../../x", query: "line" })).toMatchObject({
      error: "INDEX_UNAVAILABLE",
    });

    // From here on the first index is out of date: one of its files has changed and another is
    // gone. Its query must name both and cite neither, while a new build has an id of its own and
    // finds the new text.
    write("contract.txt", "The termination is now at the top.");
    rmSync(at("scan.pdf"));
    const later = await build({ path: root });
    expect(await queryIndex({ indexId, query: "termination scan" })).toMatchObject({
      matches: [],
      staleSourcePaths: expect.arrayContaining([at("contract.txt"), at("scan.pdf")]),
    });
    expect(await places(later.indexId, "termination")).toEqual(["contract.txt:1-1"]);
  },
);

test("an index says when it is not whole", async () => {
  const { root, at } = aWorkspace({ "a.zip": "", "b.zip": "", "c.txt": "text", "empty/blank.txt": "\n \n" });
  // With a limit of 3 the files at the top fill the list, and the folder "empty" is never opened.
  // With one archive allowed, a.zip uses it up and b.zip is refused. A file of blank lines is seen
  // but gives nothing to index.
  expect([
    await indexPath({ path: root, maxFiles: 3 }),
    await indexPath({ path: root, maxArchives: 1 }),
    await indexPath({ path: at("empty") }),
  ]).toMatchObject([
    { coverage: "sampled", filesSeen: 3 },
    { coverage: "sampled", skipped: [{ reason: "archive inspection limit reached" }] },
    { error: "NO_INDEXABLE_CONTENT", filesSeen: 1 },
  ]);
});

test("an abandoned lock and a damaged full-text table lose no index", async () => {
  const { at } = aWorkspace({ "a.txt": "alpha", "b.txt": "beta" });
  const first = await build({ path: at("a.txt") });
  writeFileSync(`${registryPath()}.lock`, "");
  // A modification time of 0 lies in 1970, which makes the lock old enough to count as abandoned.
  // With a recent time it would pass for one that is still held.
  utimesSync(`${registryPath()}.lock`, 0, 0);
  const second = await build({ path: at("b.txt") });
  const db = openDatabase(first.workspaceDbPath);
  db.exec("DROP TABLE chunks_fts");
  db.close();
  // Both words are asked of each index, yet each answers only with its own file, even though the
  // full-text table was dropped.
  expect(await places(first.indexId, "alpha beta")).toEqual(["a.txt:1-1"]);
  expect(await places(second.indexId, "alpha beta")).toEqual(["b.txt:1-1"]);
});

test("a turn's changes enter and leave the automatic index, also through a linked workspace", async () => {
  const { root, at, write } = aWorkspace({
    "合同.md": "budget one",
    "资料/报告.md": "budget two",
    "line\nbreak.md": "budget three",
    "../outside.md": "budget outside",
    "../linked.md": "budget linked",
  });
  const workspacePath = `${root}-link`;
  symlinkSync(root, workspacePath);
  symlinkSync(at("../linked.md"), at("way-out.md"));
  const ingest = (...names: string[]) =>
    autoIndexChangedFiles({
      workspacePath,
      changes: names.map((name) => ({ filePath: path.join(workspacePath, name), status: "modified" })),
    });
  // The first line of the context is no hit and is cut off. The rest is sorted, so the ranking
  // does not matter to the comparison.
  const hits = async () =>
    (await retrieveWorkspaceContext({ workspacePath, query: "budget" })).split("\n").slice(1).sort();

  const first = await ingest(
    "合同.md",
    "合同.md",
    "资料/报告.md",
    "line\nbreak.md",
    "../outside.md",
    "way-out.md",
  );
  // Six names give three files: the repeated one counts once, and the two skipped are the file
  // outside the workspace and the link that leads out of it.
  expect(first).toMatchObject({ indexed: 3, skipped: 2 });
  write("合同.md", "budget new");
  rmSync(at("资料"), { recursive: true });
  expect(await ingest("合同.md", "资料/报告.md")).toMatchObject({ indexed: 1, evicted: 1 });
  // The line break in the file name is written as an escape. Left raw, it would split one hit into
  // two lines.
  expect(await hits()).toEqual(["- line\\u000abreak.md:1-1 — budget three", "- 合同.md:1-1 — budget new"]);
  // The id from the first turn still works, because the automatic index is named by the
  // workspace's key and not by the time.
  expect(await places(first.indexId, "new")).toEqual(["合同.md:1-1"]);
});

test.each([
  ["this workspace", ".ignore", "/diary\n"],
  ["one that lies in it", "diary/.ignore", "# private\nmay.md\n"],
])(
  "what %s keeps from searches is in no hits, from the moment on that it is listed",
  async (_whose, list, names) => {
    const { root, userData, at, write } = aWorkspace({
      "diary/may.md": "budget of May",
      "plan.md": "budget of June",
    });
    // Makes "diary" a workspace of its own, which the second case needs: there the list lies in
    // that folder and not in the root.
    writeFileSync(
      path.join(userData, "projects.json"),
      JSON.stringify({ projects: [{ path: at("diary") }] }),
    );
    await reconcileWorkspaceIndex({ workspacePath: root });
    // No worker file is needed, since searchWorkspaceIndex reads the files in this thread and
    // starts no worker.
    const index = new WorkspaceIndex("");
    const found = async () => [
      (await index.searchWorkspaceIndex(root, ["budget"], { limit: 9 })).map(
        ({ relativePath }) => relativePath,
      ),
      await retrieveWorkspaceContext({ workspacePath: root, query: "budget" }),
    ];
    expect(await found()).toEqual([["diary/may.md", "plan.md"], expect.stringContaining("of May")]);
    write(list, names);
    // Nothing has been indexed again yet: both the text index in memory and the database still
    // hold the diary, so the list must be applied at each query. Only the reconcile below removes
    // the rows.
    expect(await found()).toEqual([["plan.md"], expect.not.stringContaining("of May")]);
    expect(await reconcileWorkspaceIndex({ workspacePath: root })).toMatchObject({ evicted: 1 });
  },
);

test("a reconcile reads what changed, and evicts only after a whole walk", async () => {
  const { root, at, write } = aWorkspace({ "a.txt": "alpha", "b.txt": "beta", "c.txt": "gamma" });
  const reconcile = (maxFiles?: number) => reconcileWorkspaceIndex({ workspacePath: root, maxFiles });
  expect(await reconcile()).toMatchObject({ scanned: 3, indexed: 3 });
  write("a.txt", "alpha, longer");
  rmSync(at("c.txt"));
  // The walk stops after a.txt, so c.txt is merely not seen, which is no proof that it is gone. It
  // stays until the last reconcile, which sees the whole folder.
  expect(await reconcile(1)).toMatchObject({ indexed: 1, evicted: 0 });
  renameSync(root, `${root}-unplugged`);
  // A root that is missing, like a drive that is unplugged, must not empty the index.
  expect(await reconcile()).toMatchObject({ scanned: 0, evicted: 0 });
  renameSync(`${root}-unplugged`, root);
  expect(await reconcile()).toMatchObject({ indexed: 0, skipped: 2, evicted: 1 });
});

test("the text search finds names and small texts, and sees new files after five minutes", async () => {
  const { root, write } = aWorkspace({
    "src/app/README.MD": "Needle",
    "large-needle.ts": "x".repeat(70_000),
    "large.ts": "needle".repeat(20_000),
    "node_modules/a.js": "needle",
    Makefile: "needle",
  });
  // Only Date is faked, as the age of an index is measured with Date.now(). Real timers keep
  // running for everything else.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const index = new WorkspaceIndex("");
  const search = async (...terms: string[]) =>
    (await index.searchWorkspaceIndex(root, terms, { limit: 9 })).map((file) => file.relativePath).sort();
  // Both large files exceed 64 KiB (70,000 and 120,000 bytes), so their text is left out;
  // large-needle.ts is found by its name alone.
  expect(await search(" NEEDLE ")).toEqual(["large-needle.ts", "src/app/README.MD"]);
  write("src/app/new.ts", "");
  expect([await search(" "), await search("src/app")]).toEqual([[], ["src/app/README.MD"]]);
  // 301 seconds is just past the 300 for which an index answers, so the next search walks the
  // folder again and finds the empty new.ts by its path.
  vi.advanceTimersByTime(301_000);
  expect(await search("src/app")).toHaveLength(2);
});

test("a job whose thread fails or is ended rejects, and a turn then goes on without hits", async () => {
  const { root, write } = aWorkspace();
  const failing = new WorkspaceIndex(write("fails.mjs", "throw new Error('no database')"));
  await expect(failing.indexPath({ path: root })).rejects.toThrow("no database");
  // The query must have at least eight characters, or the answer would be empty without any thread
  // being started.
  expect(await failing.retrieveWorkspaceContext({ workspacePath: root, query: "a long question" })).toBe("");
  const endless = new WorkspaceIndex(write("endless.mjs", "for (;;);"));
  // The expectation is attached before close(), so the rejection has a handler when the thread
  // ends. The loop never answers, so only close() can settle this job.
  const job = expect(endless.reconcileWorkspaceIndex({ workspacePath: root })).rejects.toThrow("was ended");
  await endless.close();
  await job;
});
