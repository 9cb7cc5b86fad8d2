/*
 * Exercises conversation storage through real files: a manager is started over a folder,
 * conversations are changed, and then either the manager or the files are asked what is left. A
 * second `fixture.start()` over the same folder plays the part of a restart, or of another window.
 * Many tests first write, damage or swap files behind a manager's back, so the order of writing,
 * starting and saving is what they test. Delayed work is driven by fake timers where a test
 * depends on it.
 */
import { cpSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { describe, expect, it, vi } from "vitest";
import { buildTaskPrompt } from "../../shared/conversation/index.ts";
import { anArtifact } from "../../shared/records/records-fixture.ts";
import { cpuMsOf } from "../../shared/testing/cpu-time.ts";
import { startupProblems } from "../base/index.ts";
import { deletedSessionsPath } from "../config/index.ts";
import { BindingRows } from "../store/index.ts";
import { openMessageDatabase } from "../store/schema/index.ts";
import type { SessionManager } from "./index.ts";
import { SessionsFixture } from "./sessions-fixture.ts";
import { markDeletedSessions } from "./tombstones.ts";

const fixture = new SessionsFixture();
const INDEX = "sessions-index.json";

/**
 * An unknown id gives [] and no error, so an empty result alone does not show that messages were
 * removed; tests that need this count the stored rows.
 */
const texts = (manager: SessionManager, sessionId: string) =>
  manager.getConversation(sessionId).map(({ content }) => content);
/**
 * These are the titles as the page lists them. A conversation with a default title and some
 * messages appears under its first user words, so this can differ from the title in the record.
 */
const titles = (manager: SessionManager) => manager.listForProject("p").map(({ title }) => title);

/** A conversation with one turn: a question and its answer. */
function talk(manager: SessionManager, title: string) {
  const session = manager.create("p", title);
  // Both messages carry "t1", in every conversation made here. A turn id therefore means something
  // only together with its conversation, and rewinding to "t1" removes question and answer alike.
  manager.pushMessageTo(session.id, "user", `ask ${title}`, null, { turnId: "t1" });
  manager.pushMessageTo(session.id, "assistant", `answer ${title}`, null, { turnId: "t1" });
  return session;
}

describe("after a crash", () => {
  it("shows what was said, and gives conversations back that the index had not stored yet", () => {
    const first = fixture.start();
    const old = talk(first, "old");
    first.saveImmediate();
    // The index is copied before "lost" exists and put back afterwards. This leaves what a crash
    // would: messages in the database, and an index that has never heard of their conversation.
    cpSync(fixture.path(INDEX), fixture.path("index-before"));
    const lost = talk(first, "lost");
    cpSync(fixture.path("index-before"), fixture.path(INDEX));

    const second = fixture.start();
    expect([texts(second, old.id), texts(second, lost.id)]).toEqual([
      ["ask old", "answer old"],
      ["ask lost", "answer lost"],
    ]);
    expect(second.findById(lost.id)).toMatchObject({ projectId: "p", recoveredFromMessageStore: true });
    // The active conversation comes from the index that was put back; one that is recovered must
    // not take its place.
    expect(second.activeSessionId).toBe(old.id);
  });

  it("counts no messages in a conversation that was rewound to its beginning", () => {
    const first = fixture.start();
    const { id } = talk(first, "rewound");
    first.saveImmediate();
    // The index was saved with two messages counted, and no save is asked for after the rewind.
    // The next start must still arrive at 0.
    first.deleteMessagesFromTurn(id, "t1");

    expect(fixture.start().findById(id)?.messageCount).toBe(0);
  });

  it("finishes a deletion that had only just begun", () => {
    const first = fixture.start();
    const [gone, kept] = [talk(first, "gone"), talk(first, "kept")];
    first.saveImmediate();
    // Only the mark of deletion is written. The index still lists "gone" and the database still
    // holds its two messages, so the next start has both to remove.
    markDeletedSessions(deletedSessionsPath(), [gone]);

    const second = fixture.start();
    expect(second.findById(gone.id)).toBeNull();
    // Counted in the store itself, because `texts` would give [] for a conversation that is no
    // longer listed even if its rows had stayed.
    expect(second.stores().messages.count(gone.id)).toBe(0);
    expect(texts(second, kept.id)).toHaveLength(2);
  });

  it("keeps both conversations of two windows that wrote the same index", () => {
    // Both managers start before either conversation is made, so neither has the other's in its
    // catalogue. `two` saves last and must not cost the user "a".
    const [one, two] = [fixture.start(), fixture.start()];
    const [a, b] = [talk(one, "a"), talk(two, "b")];
    one.saveImmediate();
    two.saveImmediate();
    const next = fixture.start();
    expect([texts(next, a.id), texts(next, b.id)]).toEqual([
      ["ask a", "answer a"],
      ["ask b", "answer b"],
    ]);
  });
});

describe("damaged files", () => {
  it("sets a damaged index aside and goes on from its backup", () => {
    const first = fixture.start();
    for (const title of ["a", "b", "c"]) talk(first, title);
    first.saveImmediate();
    // A save leaves the index that it replaces as the backup. After the second one the backup
    // holds all three conversations too.
    first.saveImmediate();
    fixture.write(INDEX, '{"activeSessionId": "x", "sessions": {"p": [{"id"');

    const second = fixture.start();
    expect(titles(second)).toEqual(titles(first));
    // Three conversations from the test and the one that a start in an empty folder makes by
    // itself. No save is called on `second`, so the start has repaired the file.
    expect(fixture.read(INDEX).sessions.p).toHaveLength(4);
    const [copy = ""] = fixture.files(`${INDEX}.corrupt-`);
    expect(readFileSync(fixture.path(copy), "utf8")).toContain('"activeSessionId": "x"');
    expect(startupProblems().some(({ file }) => file === fixture.path(INDEX))).toBe(true);
  });

  it("keeps a copy of an index that was damaged while the application ran", () => {
    const manager = fixture.start();
    for (const title of ["a", "b"]) talk(manager, title);
    manager.saveImmediate();
    // Unlike in the test above, the running manager still has its whole catalogue. The next save
    // puts "half" aside and writes its own three conversations: "a", "b" and the one from the
    // start.
    fixture.write(INDEX, "half");
    manager.saveImmediate();
    const copies = fixture.files(`${INDEX}.corrupt-`).map((name) => readFileSync(fixture.path(name), "utf8"));
    expect([copies, fixture.read(INDEX).sessions.p?.length]).toEqual([["half"], 3]);
  });

  it("writes nothing over an index that nobody can read, until there is something to keep", () => {
    // There is no backup to go on from here, so the manager runs without a loaded catalogue.
    fixture.write(INDEX, "half");
    fixture.write("opencode-sessions/someone/opencode.db", "x");
    const manager = fixture.start();
    // The engine folder belongs to no known conversation, but without a catalogue every folder
    // would look like an orphan. The clean-up therefore stops before it looks and answers 0.
    expect([manager.iterateSessions(), manager.gcOrphanEngineSessions()]).toEqual([[], 0]);
    const session = manager.create("p");
    // An empty conversation is not yet worth replacing the unreadable file for. The first message
    // is, and "half" then survives as a copy.
    expect(readFileSync(fixture.path(INDEX), "utf8")).toBe("half");
    manager.pushMessageTo(session.id, "user", "hello");
    expect(fixture.read(INDEX).sessions.p).toHaveLength(1);
    expect(readFileSync(fixture.path(fixture.files(`${INDEX}.corrupt-`)[0] ?? ""), "utf8")).toBe("half");
  });

  it("refuses to replace a full index by a nearly empty catalogue, unless the rest was removed on purpose", () => {
    // Started in an empty folder, this manager knows nothing of "a", "b" and "c", which are
    // written behind its back. Saving would shrink the index from three conversations to its own
    // one.
    const amnesiac = fixture.start();
    const stored = { activeSessionId: "a", sessions: { p: [{ id: "a" }, { id: "b" }, { id: "c" }] } };
    fixture.write(INDEX, stored);
    amnesiac.saveImmediate();
    // The second refusal must not add another copy: two saves, one guard backup.
    amnesiac.saveImmediate();
    expect(fixture.read(INDEX)).toEqual(stored);
    expect(fixture.files(`${INDEX}.guard-backup-`)).toHaveLength(1);

    const full = fixture.start();
    // The same shrinking from three to one is accepted here, because the purge has named the three
    // as removed.
    expect(full.purgeProject("p")).toEqual(["a", "b", "c"]);
    full.create("p", "alone");
    expect(fixture.read(INDEX).sessions.p).toHaveLength(1);
  });

  it("replaces a message database that is none any more, and keeps the old file", () => {
    fixture.write("messages.db", "no database".repeat(100));
    const manager = fixture.start();
    const session = talk(manager, "new");
    expect(texts(manager, session.id)).toHaveLength(2);
    expect(fixture.files("messages.db.damaged-")).toHaveLength(1);
  });

  it("still lists the conversations while the message database can't be opened", () => {
    fixture.write(INDEX, { sessions: { p: [{ id: "s", messageCount: 2 }] } });
    // A folder in the place of the file makes opening the database fail, and unlike a damaged file
    // it is not replaced.
    mkdirSync(fixture.path("messages.db"));
    // With two messages and no title of its own, the conversation would be listed by its first
    // words. Reading them throws, so the list falls back to the default title.
    expect(titles(fixture.start())).toEqual(["New conversation"]);
  });
});

describe("data of earlier versions", () => {
  // The id is made from the content, so two messages in one test need different contents: a
  // message id can be stored only once.
  const message = (content: string) => ({ id: `msg_${content}`, role: "user", content });

  it("moves the messages of the single-file store into the database, once", () => {
    const record = {
      id: "both",
      title: "New conversation",
      updatedAt: "2020-01-01T00:00:00.000Z",
      custom: { kept: true },
    };
    fixture.write(INDEX, { activeSessionId: "both", sessions: { p: [record] } });
    fixture.write("sessions.json", {
      activeSessionId: "older",
      sessions: {
        p: [
          { id: "both", title: "Named", messages: [message("one")] },
          { id: "older", messages: [message("two")] },
        ],
        gone: [{ id: "elsewhere", messages: [message("three")] }],
      },
    });
    const manager = fixture.start();
    // "both" is in the two stores: the older one's name replaces the default title, while fields
    // only the index has, such as `custom`, stay. "older" has no title and is listed by its
    // message.
    expect(titles(manager)).toEqual(["Named", "two"]);
    expect([texts(manager, "both"), texts(manager, "older")]).toEqual([["one"], ["two"]]);
    // Its workspace is gone, but not what was said in it.
    expect([manager.findById("elsewhere"), manager.stores().messages.count("elsewhere")]).toEqual([null, 1]);
    // Each file names another active conversation, and the index wins.
    expect(manager.activeSessionId).toBe("both");
    expect(fixture.read(INDEX).sessions.p[0]).toMatchObject({ custom: { kept: true }, messageCount: 1 });
    // The dot in the prefix keeps `sessions-index.json` out of the result. What remains is the old
    // store under its backup name.
    expect(fixture.files("sessions.")).toEqual(["sessions.legacy-backup.json"]);
    // Were the old store read again at the next start, "one" would come back into the cleared
    // conversation.
    manager.clearConversation("both");
    expect(texts(fixture.start(), "both")).toEqual([]);
  });

  it("keeps the single-file store as long as its messages cannot be stored", () => {
    fixture.write("sessions.json", { sessions: { p: [{ id: "s", messages: [message("one")] }] } });
    mkdirSync(fixture.path("messages.db"));
    fixture.start();
    // Retiring the file now would lose "one", which has not reached the database. Under its own
    // name it is found again at the next start.
    expect(fixture.files("sessions.json")).toEqual(["sessions.json"]);
  });

  it("imports transcripts in the background and says so when there are many", () => {
    vi.useFakeTimers();
    for (let n = 0; n < 8; n += 1) {
      fixture.write(`session-messages/s${n}.json`, { messages: [message(`m${n}`)] });
    }
    // Only "s0" is in the index, yet all eight transcripts count in the progress and "s7" is
    // stored as well.
    fixture.write(INDEX, { sessions: { p: [{ id: "s0", messageCount: 1 }] } });
    const manager = fixture.start();
    // The page is drawn from this list, and must not wait for the import.
    expect(titles(manager)).toEqual(["New conversation"]);
    const progress = vi.fn();
    manager.setProgressNotifier(progress);
    // Nothing may be reported during the first 4.9 seconds; by 5.9 seconds the import has begun
    // and ended.
    vi.advanceTimersByTime(4900);
    expect(progress).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1000);
    expect(progress.mock.calls.at(0)).toEqual([{ phase: "migrating", done: 0, total: 8 }]);
    expect(progress.mock.calls.at(-1)).toEqual([{ phase: "done", done: 8, total: 8 }]);
    expect(manager.stores().messages.count("s7")).toBe(1);
  });

  it("rebuilds old turn records, except in a workspace that is out of reach", () => {
    vi.useFakeTimers();
    const turnResults = {
      resultBlockSchemaVersion: 2,
      // The answer's text goes into the path, so a rebuilt record shows which message it was made
      // from: "0" gives "file of 0".
      buildTurnArtifacts: ({ assistantText }: { assistantText: string }) => [
        anArtifact({ path: `file of ${assistantText}` }),
      ],
      buildTurnResultBlocks: () => [],
    };
    const away = fixture.start({
      turnResults,
      projects: {
        projects: [{ id: "p" }],
        getActive: () => ({ id: "p" }),
        // No folder can be found for the workspace, so files named in old answers could not be
        // looked up. The records have to wait.
        workingFolder: () => ({ ok: false }),
      },
    });
    const session = away.create("p");
    for (let n = 0; n < 25; n += 1) {
      away.pushMessageTo(session.id, "assistant", `${n}`, null, { record: { turnId: `t${n}` } });
    }
    vi.advanceTimersByTime(6000);
    // An exact comparison: a record with empty artifacts added would count as rebuilt and fail
    // here.
    expect(away.getLastMessage(session.id)?.record).toEqual({ turnId: "t24" });

    const back = fixture.start({ turnResults });
    vi.advanceTimersByTime(6000);
    const records = back.getConversation(session.id).map(({ record }) => record);
    expect(records).toHaveLength(25);
    expect(records[0]).toMatchObject({ artifacts: [{ path: "file of 0" }], artifactSchemaVersion: 4 });
    expect(records.every((record) => record && "resultBlocks" in record)).toBe(true);
    // The key carries both schema versions, `a4` for artifacts and `b2` for the result blocks
    // version given above, so a rebuild is noted for these versions only.
    expect(back.stores().messages.meta(`enriched:${session.id}:a4:b2`)).toBe("1:25");
  });
});

describe("conversations", () => {
  it("take the title that the model wrote, unless the user has named them", () => {
    const manager = fixture.start();
    const titled: string[] = [];
    manager.onTitled(({ title }) => titled.push(title));
    const [unnamed, named] = [manager.create("p", ""), manager.create("p", "Taxes")];
    for (const { id } of [unnamed, named]) manager.nameUnnamed(id, "Plan for the garden");
    // The first call has ended the naming: the title is no longer a default one, and the
    // remembered first words are now "", which does not equal it. This call changes nothing and
    // tells nobody.
    manager.nameUnnamed(unnamed.id, "Another title");
    expect([unnamed.title, named.title, titled]).toEqual([
      "Plan for the garden",
      "Taxes",
      ["Plan for the garden"],
    ]);
  });

  it("are named after what was said in them, until the model has a title or when it has none", () => {
    const manager = fixture.start();
    const titleAfter = (...steps: ((id: string) => void)[]) => {
      const session = manager.create("p", "");
      manager.pushMessageTo(session.id, "user", "Plan my garden");
      for (const step of steps) step(session.id);
      return session.title;
    };
    const say = (id: string) => manager.nameAfterMessage(id);
    const run = manager.create("p", "");
    // The stored text is a whole task prompt. Its title, "Fees", names the conversation and not
    // the instructions around it.
    manager.pushMessageTo(run.id, "user", buildTaskPrompt({ title: "Fees", prompt: "Write the reminders" }));
    say(run.id);
    expect(run.title).toBe("Fees");
    const answer = (id: string) => manager.nameUnnamed(id, "Beds and bushes");
    const rename = (id: string) => manager.rename(id, "Mine");
    // A default title counts as no answer. `nameUnnamed` returns before it touches the remembered
    // first words, so a real title may still replace them later.
    const sayNothing = (id: string) => manager.nameUnnamed(id, "New conversation");
    // An answer replaces "Plan my garden" because that is exactly what was remembered as first
    // words. After a rename the title is "Mine", which is neither that nor a default, so the
    // answer is dropped.
    const titles = [
      titleAfter(say),
      titleAfter(say, sayNothing),
      titleAfter(say, answer, say),
      titleAfter(say, rename, answer),
    ];
    expect(titles).toEqual(["Plan my garden", "Plan my garden", "Beds and bushes", "Mine"]);
    // Made before the language was changed.
    const { id } = manager.create("p", "新对话");
    const listed = () => manager.listForProject("p").find((one) => one.id === id)?.title;
    expect(listed()).toBe("New conversation");
    // The message has no text, so the names of its files stand in for the first words.
    manager.pushMessageTo(id, "user", "", [{ name: "lease.pdf", path: "/lease.pdf" }]);
    expect(listed()).toBe("lease.pdf");
  });

  it("stay deleted", () => {
    const manager = fixture.start();
    const [only] = manager.iterateSessions();
    const [a, hidden, b] = [
      talk(manager, "a"),
      manager.createAutomationSession("p", "", "task"),
      talk(manager, "b"),
    ];
    // The task id decides, not the title: a second call gives the very same record.
    expect(manager.createAutomationSession("p", "again", "task")).toBe(hidden);
    fixture.write(`session-messages.imported/${b.id}.json`, { messages: [{ role: "user", content: "old" }] });

    expect(manager.deleteById(b.id)).toBe("OK");
    // The active conversation was "b". Its place goes to "a" and not to the hidden one made in
    // between.
    expect([manager.activeSessionId, manager.deleteById(b.id)]).toEqual([a.id, "NOT_FOUND"]);
    expect(fixture.read("deleted-sessions.json").sessions[b.id]).toMatchObject({
      title: null,
      projectId: "p",
    });
    // A runner may still deliver after the deletion. Messages and events for an unknown id are
    // dropped without an error, so they cannot bring the conversation back.
    manager.pushMessageTo(b.id, "assistant", "a late answer");
    expect(manager.appendRuntimeEvents(b.id, [{ id: "e", type: "assistant.delta" }])).toEqual([]);

    const next = fixture.start();
    expect(next.iterateSessions().map(({ id }) => id)).toEqual([only?.id, a.id, hidden.id]);
    expect([b.id, a.id, "unknown"].map((id) => next.isDeleted(id))).toEqual([true, false, false]);
    expect(
      next
        .stores()
        .messages.listSessionSummaries()
        .map(({ sessionId }) => sessionId),
    ).toEqual([a.id]);
    expect(existsSync(fixture.path("session-messages.imported", `${b.id}.json`))).toBe(false);
  });

  it("fork with their history up to a turn, or not at all", () => {
    const manager = fixture.start();
    const source = talk(manager, "source");
    manager.pushMessageTo(source.id, "user", "later", null, { turnId: "t2" });
    manager.setEnabledSkillIds(source.id, ["x", "y", "x"]);
    manager.setPermissionMode(source.id, "plan");
    manager.claimAgentResumeId(source.id, "engine-1");
    const { db } = manager.stores();
    db.run(
      `INSERT INTO character_session_bindings (session_id, owner_scope, binding_version, mode, binding_json, updated_at)
       VALUES (?, ?, 7, 'native', '{}', 1)`,
      ...[source.id, fixture.owner],
    );

    // An empty title gives "source (fork)", and the spaces around the turn id are ignored. The
    // copy ends with "t1", so "later" from "t2" is left out and two messages are counted.
    const fork = manager.forkAtTurn(source.id, "", " t1 ");
    expect(new BindingRows(db).read(fork.id)?.binding_version).toBe(7);
    const choices = { enabledSkillIds: ["x", "y"], permissionModeId: "plan" };
    expect(fork).toMatchObject({ title: "source (fork)", ...choices, messageCount: 2 });
    // The choices are copied, but the link is not: otherwise two conversations would continue
    // "engine-1".
    expect(fork).not.toHaveProperty("agentResumeId");
    expect([texts(manager, fork.id), manager.activeSessionId]).toEqual([
      ["ask source", "answer source"],
      fork.id,
    ]);

    const before = manager.iterateSessions().length;
    for (const [id, turn, error] of [
      ["nobody", "t1", "SESSION_NOT_FOUND"],
      [source.id, " ", "TURN_REQUIRED"],
      [source.id, "t9", "CHECKPOINT_TURN_NOT_FOUND"],
    ] as const) {
      expect(() => manager.forkAtTurn(id, "", turn)).toThrow(error);
    }
    // Copying the messages fails after the source and the turn have been found. Neither a
    // half-made fork in the catalogue nor a changed active conversation may remain.
    vi.spyOn(manager.stores().messages, "bulkInsert").mockImplementation(() => {
      throw new Error("disk full");
    });
    expect(() => manager.forkAtTurn(source.id, "", "t1")).toThrow("disk full");
    expect([manager.iterateSessions().length, manager.activeSessionId]).toEqual([before, fork.id]);
  });

  it("are rewound, cleared and paged", () => {
    const dropped = vi.fn(() => 1);
    const manager = fixture.start({
      leftovers: {
        clearSessionSummary: () => undefined,
        forgetLessons: () => undefined,
        deleteWorldBookCheckpointsForSession: dropped,
      },
    });
    const { id } = talk(manager, "a");
    manager.pushMessageTo(id, "user", "more", [], { id: "msg_more", turnId: "t2" });
    // The refused message leaves nothing behind; the page below still counts three.
    expect(() => manager.pushMessageTo(id, "user", "again", null, { id: "msg_more" })).toThrow("UNIQUE");
    expect(manager.findMessage(id, "msg_more")).not.toHaveProperty("files");
    expect(manager.updateMessageMeta(id, "msg_more", () => null)).toBeNull();
    expect(manager.updateMessageMeta(id, "msg_more", (meta) => ({ ...meta, seen: 1 }))?.meta).toEqual({
      seen: 1,
    });
    // The string "2" is no valid position and is treated as none, hence `before: null`. The page
    // holds messages 2 and 3 and one more lies before them. Had it counted, only message 1 would
    // be left and `hasMore` would be false.
    expect(manager.getConversationPage(id, { before: "2", limit: 2 })).toMatchObject({
      ok: true,
      total: 3,
      hasMore: true,
      before: null,
      nextBefore: 2,
    });
    expect(manager.getConversationPage("nobody")).toMatchObject({ ok: false, error: "NOT_FOUND", total: 0 });
    // Only the very last message can be popped, and only in its own role. It is the user's "more",
    // so the first call refuses and the second removes it, which leaves the two of "t1".
    expect([manager.popLastAssistantMessage(id), manager.popLastUserMessage(id)]).toEqual([false, true]);

    // A turn that is not there removes nothing, and so the checkpoints must not be dropped either.
    expect([manager.deleteMessagesFromTurn(id, "t9"), dropped.mock.calls]).toEqual([0, []]);
    expect(manager.deleteMessagesFromTurn(id, "t1")).toBe(2);
    expect(dropped).toHaveBeenCalledWith(fixture.owner, id);
    expect(manager.findById(id)?.messageCount).toBe(0);

    manager.pushMessageTo(id, "user", "secret");
    manager.claimAgentResumeId(id, "engine-1");
    manager.clearConversation(id);
    expect([texts(manager, id), manager.findById(id)?.agentResumeId]).toEqual([[], undefined]);
  });

  it("write a new engine session's link at once, and lesser changes once when a burst ends", () => {
    vi.useFakeTimers();
    const manager = fixture.start();
    const id = manager.activeSessionId ?? "";
    const stored = (name = INDEX) => fixture.read(name).sessions.p[0].agentResumeId;
    for (const engineSession of ["one", "two"]) manager.claimAgentResumeId(id, engineSession);
    // Each claim writes the index without waiting: the second stores "two" and moves "one" into
    // the backup.
    expect([stored(), stored(`${INDEX}.bak`)]).toEqual(["two", "one"]);
    manager.save();
    manager.clearAgentResumeId(id);
    expect(stored()).toBe("two");
    vi.advanceTimersByTime(500);
    expect(stored()).toBeFalsy();
    manager.claimAgentResumeId(id, "three");
    // The claim of "three" is on disk already, but the clearing is only waiting to be written.
    // `close` cancels it, so even a minute later the file says "three".
    manager.save();
    manager.clearAgentResumeId(id);
    manager.close();
    vi.advanceTimersByTime(60_000);
    expect(stored()).toBe("three");
  });

  it("come up fast, also a thousand of them", () => {
    const sessions = Array.from({ length: 1000 }, (_, n) => ({
      id: `s${n}`,
      title: `T${n}`,
      messageCount: 20,
    }));
    fixture.write(INDEX, { activeSessionId: "s7", sessions: { p: sessions } });
    // The rows are written and the database closed before any manager exists, so the measured time
    // covers only starting and listing. With 20 messages of 1500 bytes in each of 1000
    // conversations, reading all contents at the start would mean some 30 MB.
    const db = openMessageDatabase(fixture.path("messages.db"));
    db.transaction(() => {
      for (const { id } of sessions) {
        for (let seq = 1; seq <= 20; seq += 1) {
          db.run(
            "INSERT INTO messages (session_id, seq, id, role, created_at, preview, envelope_blob) VALUES (?, ?, ?, 'user', ?, ?, ?)",
            id,
            seq,
            `${id}-${seq}`,
            seq,
            "text",
            Buffer.alloc(1500, seq),
          );
        }
      }
    })();
    db.close();
    const cpuMs = cpuMsOf(() => expect(fixture.start().listForProject("p")).toHaveLength(1000));
    expect(cpuMs).toBeLessThan(1000);
  });
});
