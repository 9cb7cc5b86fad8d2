/*
 * Puts session managers on one fixture folder through refused writes, deletions, damaged files and
 * restarts, and checks what can still be read and which startup problems are reported. `talk`
 * makes a conversation with known texts; `block` or SQLite's `query_only` then makes storing fail.
 * Another `fixture.start()` on the same folder plays the next launch, so what it finds must come
 * from the disk and not from the first manager's memory.
 */
import { closeSync, cpSync, mkdirSync, openSync, renameSync, rmSync, statSync, writeSync } from "node:fs";
import { describe, expect, it, vi } from "vitest";
import { resolveStartupProblem, startupProblems } from "../base/index.ts";
import type { SessionManager } from "./index.ts";
import { SessionsFixture } from "./sessions-fixture.ts";

const fixture = new SessionsFixture();
const INDEX = "sessions-index.json";

const texts = (manager: SessionManager, id: string) =>
  manager.getConversation(id).map(({ content }) => content);
/**
 * Filtered by folder, so that problems with other files do not get into the exact lists expected
 * below.
 */
const problems = () => startupProblems().filter(({ file }) => file.startsWith(fixture.folder));
const told = () => problems().map(({ code }) => code);

/**
 * The first text becomes the title, and each message gets a turn id made from its text, such as
 * "turn one", which the fork case relies on. Without texts the conversation is empty and has the
 * default title.
 */
function talk(manager: SessionManager, projectId: string, ...said: string[]): string {
  const { id } = manager.create(projectId, said[0]);
  for (const text of said) manager.pushMessageTo(id, "user", text, null, { turnId: `turn ${text}` });
  return id;
}

/** Puts a folder in a file's place, which stops root too. Gives the way back. */
function block(name: string): () => void {
  const file = fixture.path(name);
  const wasThere = fixture.files(name).includes(name);
  if (wasThere) renameSync(file, `${file}.away`);
  mkdirSync(file);
  // The folder has to go before the file can get its name back. Where no file was there, removing
  // the folder is all.
  return () => {
    rmSync(file, { recursive: true });
    if (wasThere) renameSync(`${file}.away`, file);
  };
}

describe("a change that cannot be stored", () => {
  // Each row names the file whose writing is stopped and the change that needs it: the index for
  // most, the list of deleted conversations for the two removals.
  it.each<[string, string, (manager: SessionManager, id: string) => unknown]>([
    ["create", INDEX, (manager) => manager.create("p")],
    ["switch", INDEX, (manager) => manager.switchTo(null)],
    ["rename", INDEX, (manager, id) => manager.rename(id, "other")],
    ["archive", INDEX, (manager, id) => manager.archive(id, null)],
    ["permission mode", INDEX, (manager, id) => manager.setPermissionMode(id, "full")],
    ["fork", INDEX, (manager, id) => manager.forkAtTurn(id, "", "turn one")],
    ["delete", "deleted-sessions.json", (manager, id) => manager.deleteById(id)],
    ["removal of the workspace", "deleted-sessions.json", (manager) => manager.purgeProject("p")],
  ])("is refused and leaves nothing behind: %s", (_, file, change) => {
    const manager = fixture.start();
    const id = talk(manager, "p", "one");
    // Cloned, because a change made to the records in place would otherwise alter `before` too and
    // the comparison would prove nothing.
    const stateOf = (of: SessionManager) =>
      structuredClone([of.activeSessionId, of.iterateSessions(), texts(of, id)]);
    // Brings the file up to date first, since the last check reads the state back from the disk.
    manager.saveImmediate();
    const before = stateOf(manager);
    const unblock = block(file);
    expect(() => change(manager, id)).toThrow(expect.objectContaining({ code: "STORAGE_UNAVAILABLE" }));
    // Checked in memory while the file is still blocked, then once more by a new manager after the
    // block is lifted.
    expect(stateOf(manager)).toEqual(before);
    unblock();
    expect(stateOf(fixture.start())).toEqual(before);
  });

  it("makes nobody forget a conversation whose deletion is refused", () => {
    const discardEngineSessions = vi.fn();
    const leftovers = {
      clearSessionSummary: () => undefined,
      forgetLessons: () => undefined,
      deleteWorldBookCheckpointsForSession: () => 0,
      discardEngineSessions,
    };
    const manager = fixture.start({ leftovers });
    const id = talk(manager, "p", "one");
    const unblock = block("deleted-sessions.json");
    expect(() => manager.deleteById(id)).toThrow();
    expect(() => manager.purgeProject("p")).toThrow();
    unblock();
    // A call holds one argument, a list of sessions, so flattening twice gives the sessions
    // themselves. No call and a call with an empty list both pass here.
    expect(discardEngineSessions.mock.calls.flat(2)).toEqual([]);
    expect(manager.deleteById(id)).toBe("OK");
    expect(discardEngineSessions.mock.calls.flat(2)).toMatchObject([{ id }]);
  });

  it("is kept when it is an answer: it can be read meanwhile, and nothing overtakes it", () => {
    const manager = fixture.start();
    const id = talk(manager, "p", "question");
    const { db } = manager.stores();
    // SQLite now refuses writes but still answers reads.
    db.exec("PRAGMA query_only = ON");
    manager.pushAnswerTo(id, "answer", { turnId: "t" });
    // A user's message is refused outright, where the answer before it was accepted and kept.
    expect(() => manager.pushMessageTo(id, "user", "refused")).toThrow();
    // Two messages: the stored question and the answer that still waits in memory.
    expect([manager.getConversationPage(id).conversation.length, told()]).toEqual([2, ["NOT_SAVED_YET"]]);
    db.exec("PRAGMA query_only = OFF");
    // Writing works again, and the waiting answer has to reach the table before this message does.
    manager.pushMessageTo(id, "user", "next");
    expect([texts(manager, id), told()]).toEqual([["question", "answer", "next"], []]);
  });

  it("does not bring a deleted conversation back when only its messages stayed", () => {
    const manager = fixture.start();
    const id = talk(manager, "p", "secret");
    // Stops the database but not the file that lists deletions, so the deletion counts while the
    // messages stay in their table. The next start has to clear them away.
    manager.stores().db.exec("PRAGMA query_only = ON");
    expect(manager.deleteById(id)).toBe("OK");
    manager.close();
    const next = fixture.start();
    expect([next.findById(id), next.stores().messages.count(id)]).toEqual([null, 0]);
  });
});

it("leaves no word of a deleted conversation in any table, but what names no words", () => {
  const manager = fixture.start();
  const id = talk(manager, "p", "zebra one", "zebra two");
  const { db, messages } = manager.stores();
  const tablesWhere = (condition: string) =>
    db
      .all<{ name: string }>(`SELECT name FROM sqlite_schema AS one WHERE type = 'table' AND ${condition}`)
      .map(({ name }) => name);
  // Finds the tables by their columns, so a table added later is tested without being named here.
  // The alias `one` lets the inner query look at the columns of the outer row's table.
  const related = tablesWhere(`name <> 'messages' AND EXISTS (
    SELECT 1 FROM pragma_table_info(one.name) AS field WHERE field.name IN ('session_id', 'graph_id'))`);
  // The rows below are made up and would break foreign keys and checks.
  db.exec("PRAGMA foreign_keys = OFF; PRAGMA ignore_check_constraints = ON");
  for (const table of related) {
    const columns = db.all<{ name: string; type: string }>(
      "SELECT name, type FROM pragma_table_info(?)",
      table,
    );
    // Columns `session_id TEXT, seq INTEGER, body TEXT` would get the conversation's id, 1 and
    // "zebra".
    const values = columns.map(({ name, type }) =>
      name === "session_id" ? id : type === "TEXT" ? "zebra" : 1,
    );
    db.run(`INSERT INTO ${table} VALUES (${values.map(() => "?").join()})`, ...values);
  }
  // Switched back before the deletion, which is to run under foreign keys as usual.
  db.exec("PRAGMA foreign_keys = ON; PRAGMA ignore_check_constraints = OFF");
  manager.deleteById(id);
  // Works in steps; a truthy result means there is more to do.
  while (messages.forgetRemovedWords());

  // Compares bytes, so that the word is also found inside binary columns.
  const hasWord = (value: unknown) =>
    Buffer.from(value instanceof Uint8Array ? value : String(value)).includes("zebra");
  const left = tablesWhere("TRUE").filter((name) =>
    db.all(`SELECT * FROM ${name}`).some((row) => Object.values(row).some(hasWord)),
  );
  // The list is exact: a table that newly keeps such a row fails the test until it is erased or
  // added here. The word was put into the text columns by the loop above, so being listed does not
  // mean that a table stores what was said.
  expect(left.sort()).toEqual([
    "character_binding_events",
    "character_scene_checkpoints",
    "character_session_bindings",
    "character_session_book_bindings",
    "character_worlds_receipts",
    "runtime_checkpoint_restores",
    "runtime_checkpoints",
    "turn_inputs",
  ]);
});

describe("damage", () => {
  it("keeps the conversations of a lost workspace out of sight until it is back", () => {
    const id = talk(fixture.start(), "p", "one");
    fixture.projectIds = ["new"];
    const without = fixture.start();
    expect([without.findById(id), without.listForProject("new").length]).toEqual([null, 1]);
    expect(problems()).toMatchObject([{ code: "CONVERSATIONS_WITHOUT_WORKSPACE", params: { count: 1 } }]);
    // Makes the manager store its index while "p" is missing; the hidden conversation has to
    // survive that.
    without.create("new");
    fixture.projectIds = ["p"];
    const back = fixture.start();
    expect([back.findById(id)?.title, texts(back, id)]).toEqual(["one", ["one"]]);
  });

  it("takes an index of {} for damaged, and goes on from its backup", () => {
    const first = fixture.start();
    for (const text of ["a", "b", "c", "d"]) talk(first, "p", text);
    first.saveImmediate();
    fixture.write(INDEX, "{}");
    expect(
      fixture
        .start()
        .listForProject("p")
        .map(({ title }) => title),
    ).toEqual(["New conversation", "a", "b", "c", "d"]);
    // Five, because the first start had made an empty conversation of its own before the four.
    expect([fixture.read(`${INDEX}.bak`).sessions.p.length, told()]).toEqual([5, ["FILE_RESTORED"]]);
  });

  it("of the index loses no conversation: all are listed again by what was said first, deleted ones aside", () => {
    const first = fixture.start();
    const said = Array.from({ length: 6 }, (_, index) => `question ${index}`);
    const [deleted = ""] = said.map((text) => talk(first, "p", text));
    first.deleteById(deleted);
    fixture.projectIds = ["p", "q"];
    // One conversation lies in a workspace that is still known, the other in one that is not.
    // Their turn inputs record the workspace in the database, where it can be found without the
    // index.
    const [elsewhere, orphaned] = ["q", "gone"].map((projectId) => {
      const id = talk(first, projectId, `from ${projectId}`);
      const turn = { turnId: `turn of ${id}`, ownerScope: "owner" };
      const { turnInputs } = first.stores();
      turnInputs.admitTurnInput(id, { turnId: turn.turnId, userText: "" }, turn);
      turnInputs.persistTurnTaskCore({ ...turn, sessionId: id, taskCore: { projectId, fingerprint: "f" } });
      return id;
    });
    first.saveImmediate();
    for (const name of fixture.files(INDEX)) rmSync(fixture.path(name));
    const next = fixture.start();
    const listed = next.listForProject("p").map(({ title }) => title);
    // "question 0" was deleted and stays away. The conversation of the unknown workspace turns up
    // in "p", and the empty one from the first start is not listed.
    expect(listed.sort()).toEqual(["from gone", ...said.slice(1)]);
    expect([elsewhere, orphaned].map((id) => next.findById(id ?? "")?.projectId)).toEqual(["q", "p"]);
    // Seven: five questions left of six, the one in "q" and the one from "gone".
    expect(problems()).toMatchObject([{ code: "CONVERSATIONS_FOUND_AGAIN", params: { count: 7 } }]);
  });

  it.each([
    ["emptied", () => fixture.write("messages.db", ""), "DATABASE_LOST"],
    ["gone", () => rmSync(fixture.path("messages.db")), "DATABASE_MISSING"],
  ])("says that the message database is %s", (_, damage, code) => {
    const first = fixture.start();
    talk(first, "p", "one");
    first.saveImmediate();
    // Closed first, so that no open connection holds the file while it is damaged.
    first.close();
    damage();
    fixture.start();
    expect(told()).toEqual([code]);
  });

  it("on any one page of the database leaves it usable, and no message goes without a word", () => {
    const first = fixture.start();
    // Over 200 characters each, so that the table needs more pages than its root, which the last
    // check depends on.
    const said = Array.from({ length: 40 }, (_, index) => `message ${index} ${"word ".repeat(40)}`);
    const id = talk(first, "p", ...said);
    const { db } = first.stores();
    const pageSize = Number(db.pragma("page_size"));
    // `dbstat` has a row for each page with the name of the table or index it belongs to.
    const pages = db.all<{ name: string; pageno: number }>(
      "SELECT name, pageno FROM dbstat WHERE name GLOB '*message*' OR name GLOB '*schema*' OR name GLOB '*turn_inputs'",
    );
    first.close();
    cpSync(fixture.path("messages.db"), fixture.path("sound.db"));

    const rescued = pages.map(({ name, pageno }) => {
      cpSync(fixture.path("sound.db"), fixture.path("messages.db"));
      const descriptor = openSync(fixture.path("messages.db"), "r+");
      // Zeroes one page. Pages count from 1, so with pages of 4096 bytes page 3 begins at byte
      // 8192.
      writeSync(descriptor, Buffer.alloc(pageSize), 0, pageSize, (pageno - 1) * pageSize);
      closeSync(descriptor);
      // Clears what the round before reported, so that `told` speaks of this page alone.
      for (const problem of problems()) resolveStartupProblem(problem);

      const manager = fixture.start();
      manager.pushMessageTo(id, "user", "afterwards");
      const found = texts(manager, id);
      // `pop` also takes the new message off `found`, which leaves the old ones for the checks
      // below.
      expect([found.pop(), manager.stores().messages.search("afterwards").length], name).toEqual([
        "afterwards",
        1,
      ]);
      // Messages may be missing, but then a problem has to say so.
      if (found.length < said.length) expect(told().join(), name).toMatch(/^DATABASE_(PARTLY_)?LOST$/);
      // Damage to an index or to another table must cost no message at all.
      if (name !== "messages" && name !== "sqlite_schema") expect(found, name).toEqual(said);
      manager.close();
      return name === "messages" ? found.length : null;
    });
    // Only the table's root page takes all of it along.
    expect(rescued.filter((count) => count !== null && count < said.length / 2)).toHaveLength(1);
  }, 120_000);
});

it("puts off saves of counts and times, and finds them again after a crash", () => {
  vi.useFakeTimers();
  const manager = fixture.start();
  const id = talk(manager, "p");
  // A save puts a new file in place, which shows as a new inode number. It is read as a bigint
  // because such numbers can exceed what a plain number holds exactly.
  const writes = () => statSync(fixture.path(INDEX), { bigint: true }).ino;
  const before = writes();
  manager.pushMessageTo(id, "user", "one");
  vi.advanceTimersByTime(5000);
  manager.pushAnswerTo(id, "two", {});
  expect(writes()).toBe(before);
  vi.advanceTimersByTime(30_000);
  // Entry 1, since entry 0 is the conversation that the start itself made.
  expect(fixture.read(INDEX).sessions.p[1].messageCount).toBe(2);

  manager.pushMessageTo(id, "user", "three");
  // The first manager has not saved the third message's count, so the new one has to get 3 from
  // the database. The fake clock stands still, which makes the exact time comparable.
  expect(fixture.start().findById(id)).toMatchObject({
    messageCount: 3,
    updatedAt: new Date().toISOString(),
  });
});
