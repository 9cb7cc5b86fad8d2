/*
 * Transcript files are written into a temporary folder and imported into a message store on an
 * in-memory database. The tests then compare three things that must agree: the answer of the
 * import, the flag kept for the conversation, and where the file ends up. They go from a single
 * live file, through the rescue of conversations that have neither messages nor a live file, to
 * the background sweep over the whole folder.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { BlobStore } from "../blobs/index.ts";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { LegacyTranscriptImporter, MessageStore, type UnreadableTranscript } from "./index.ts";

let folder: string;
let db: Db;
let store: MessageStore;
let importer: LegacyTranscriptImporter;
let unreadable: UnreadableTranscript[];

beforeEach(() => {
  folder = folderForTest();
  mkdirSync(path.join(folder, "live"));
  mkdirSync(path.join(folder, "imported"));
  db = openMessageDatabase(":memory:");
  store = new MessageStore(db, new BlobStore(path.join(folder, "blobs")));
  unreadable = [];
  importer = new LegacyTranscriptImporter(
    store,
    {
      transcriptsDir: path.join(folder, "live"),
      importedDir: path.join(folder, "imported"),
      sessionsBackup: path.join(folder, "backup.json"),
    },
    (transcript) => unreadable.push(transcript),
  );
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => {
  vi.restoreAllMocks();
  db.close();
});

const messages = ["one", "two", "three"].map((content) => ({ role: "user" as const, content }));
const writeLive = (sessionId: string, content: unknown) =>
  writeFileSync(importer.legacyFilePath(sessionId), JSON.stringify(content));
/**
 * Spells the key out instead of calling `historyFlagKey`, so a changed key format, which would
 * orphan flags already stored, fails here.
 */
const flag = (sessionId: string) => store.meta(`imported:${sessionId}`);

describe("a transcript", () => {
  it("is imported once, also when an earlier try was cut short", () => {
    // Two of the three messages are stored but no flag is, as after an import cut short. Only the
    // third is inserted, hence `count: 1` and `done:1`.
    store.bulkInsert("s", messages.slice(0, 2));
    writeLive("s", { messages, extra: 1 });
    expect(importer.importSession("s")).toEqual({ imported: true, count: 1 });
    expect([flag("s"), existsSync(importer.legacyFilePath("s"))]).toEqual(["done:1", false]);
    expect(existsSync(importer.importedFilePath("s"))).toBe(true);

    // Flag and messages are there, but the move did not happen.
    writeLive("s", { messages });
    // An existing file is imported again even though the flag says done. Nothing is missing, so
    // the count is 0, but the file moves, and the next call finds nothing to do.
    expect(importer.importSession("s")).toEqual({ imported: true, count: 0 });
    expect(importer.importSession("s")).toEqual({ imported: false, count: 0 });
    expect(store.count("s")).toBe(3);
  });

  it("does not come back after its conversation was rewound to nothing, cleared or deleted", () => {
    const turn = messages.map((message) => ({ ...message, turnId: "t" }));
    // Each way must leave a flag that blocks the import. With `done:3` still standing, the emptied
    // conversation would be rescued from its file in the imported folder.
    const ways: Record<string, (sessionId: string) => unknown> = {
      rewound: (sessionId) => store.deleteFromTurn(sessionId, "t"),
      cleared: (sessionId) => store.clear(sessionId),
      deleted: (sessionId) => store.deleteConversation(sessionId),
    };
    for (const [sessionId, remove] of Object.entries(ways)) {
      writeLive(sessionId, { messages: turn });
      importer.importSession(sessionId);
      remove(sessionId);
      expect(importer.importSession(sessionId)).toEqual({ imported: false, count: 0 });
      // A live file that turns up later must be ignored too, so the flag has to be looked at
      // before the file. Both files therefore still exist until `discard`.
      writeLive(sessionId, { messages: turn });
      importer.importSession(sessionId);
      expect(store.count(sessionId), sessionId).toBe(0);
      const files = [importer.legacyFilePath(sessionId), importer.importedFilePath(sessionId)];
      expect(files.map(existsSync)).toEqual([true, true]);
      importer.discard(sessionId);
      importer.discard(sessionId);
      expect(files.map(existsSync)).toEqual([false, false]);
    }
  });

  it("stays in place when it is damaged, is reported once, and is read again once repaired", () => {
    const file = importer.legacyFilePath("s");
    writeFileSync(file, '{"messages": [{"role"');
    // The first touch reports the file; the other two find the same time and size remembered and
    // stay silent. No flag is written, which keeps the import open for a repaired file.
    for (let touch = 0; touch < 3; touch += 1) importer.importSession("s");
    expect([existsSync(file), flag("s"), unreadable.map((found) => found.file)]).toEqual([
      true,
      null,
      [file],
    ]);
    writeLive("s", { messages });
    expect(importer.importSession("s")).toEqual({ imported: true, count: 3 });
  });

  it("without a message list counts as empty", () => {
    writeLive("s", { title: "old" });
    expect(importer.importSession("s")).toEqual({ imported: true, count: 0 });
    expect(flag("s")).toBe("done:0");
  });
});

describe("a conversation without messages and file", () => {
  it("is rescued from the imported folder, else from the old session list", () => {
    writeFileSync(importer.importedFilePath("archived"), JSON.stringify({ messages }));
    writeFileSync(importer.importedFilePath("listed"), "damaged");
    // Within one workspace the first entry of an id counts, even without messages, so the empty
    // list in `w1` is passed over and `w2` supplies the three. Were that empty list taken, it
    // would win over `w2` and the rescue would find nothing.
    const sessions = {
      w1: [{ id: "listed" }, { id: "listed", messages: [] }],
      w2: [{ id: "listed", messages }],
    };
    writeFileSync(path.join(folder, "backup.json"), JSON.stringify({ sessions }));
    const upper = (message: unknown) => ({ ...(message as object), content: "changed" });

    expect(importer.importSession("archived").count).toBe(3);
    expect(importer.importSession("listed", { transform: upper }).count).toBe(3);
    expect(store.getAll("listed")[0]?.content).toBe("changed");
    expect(importer.importSession("new")).toEqual({ imported: false, count: 0 });
    expect(["archived", "listed", "new"].map(flag)).toEqual([
      "rescued:imported-archive:3",
      "rescued:legacy-sessions-backup:3",
      "none",
    ]);
  });

  it("goes on when the old session list is damaged", () => {
    writeFileSync(path.join(folder, "backup.json"), "{");
    // The failed parse for `a` leaves an empty set of ids under the list's stamp, so `b` is
    // answered without parsing again and the damage is reported once.
    for (const sessionId of ["a", "b"]) importer.importSession(sessionId);
    expect([flag("a"), flag("b"), unreadable.length]).toEqual(["none", "none", 1]);
  });
});

describe("the sweep", () => {
  const sweep = () =>
    new Promise<unknown[]>((resolve) => {
      const calls: unknown[] = [];
      importer.sweepInBackground({
        onProgress: ({ done, total }) => calls.push([done, total]),
        onDone: (summary) => resolve([...calls, summary]),
      });
    });

  it("imports one conversation a step and survives those that fail", async () => {
    expect(await sweep()).toEqual([{ sessions: 0, total: 0 }]);
    for (const sessionId of ["a", "b", "c"]) writeLive(sessionId, { messages });
    writeFileSync(importer.legacyFilePath("b"), "damaged");
    // Fails the first insert only. The damaged `b` never gets as far as an insert, so one of `a`
    // and `c` fails here and the other is the single imported session, in whatever order the
    // folder is read.
    vi.spyOn(store, "bulkInsertMissing").mockImplementationOnce(() => {
      throw new Error("disk full");
    });
    expect(await sweep()).toEqual([[0, 3], [1, 3], [2, 3], [3, 3], { sessions: 1, total: 3 }]);
    // The damaged file and the one whose insert failed both stay in place for a later try.
    expect(importer.pendingSessionIds()).toHaveLength(2);
  });

  it("can be stopped", async () => {
    writeLive("a", { messages });
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    // Starts the sweep and stops it at once, before its first step, which waits on a timer.
    // Running all timers afterwards must leave the file pending.
    importer.sweepInBackground()();
    await vi.runAllTimersAsync();
    expect(importer.pendingSessionIds()).toEqual(["a"]);
  });
});
