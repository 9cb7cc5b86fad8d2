/*
 * Runs the message store against a real SQLite file and a real blob folder, both made anew for
 * each test. The helpers at the top build messages and pictures from short seeds, and read back
 * texts, blob counts and rows. Most tests write through the store and then look at the tables or
 * files directly, because a leftover row, a wrong count or an early file removal would not show in
 * what the store answers. Removal of blob files follows the commit, so tests that look for files
 * first await a microtask. The last test shares the database with a second process, which must be
 * stopped before the database is closed.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ScheduledDraftCard } from "../../../shared/records/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { BlobStore } from "../blobs/index.ts";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { MessageStore } from "./index.ts";

let folder: string;
let db: Db;
let blobs: BlobStore;
let store: MessageStore;

// The store expects an open database at its newest schema, so the database comes first, and the
// store is built from it and the blob store.
beforeEach(() => {
  folder = folderForTest();
  db = openMessageDatabase(path.join(folder, "messages.db"));
  blobs = new BlobStore(path.join(folder, "blobs"));
  store = new MessageStore(db, blobs);
});
// The store goes first: closing it still works on released blob files, and it leaves the database
// to whoever opened it.
afterEach(() => {
  store.close();
  db.close();
});

/**
 * The seed is repeated until 9000 bytes are full, which is large enough for the store to move the
 * data out into a blob. Equal seeds give equal bytes, so they share one blob.
 */
const bytes = (seed: string) => Buffer.alloc(9000, seed);
const image = (seed: string) => ({ thumbnail: `data:image/png;base64,${bytes(seed).toString("base64")}` });
/**
 * The hash is taken over the decoded bytes, not over the data URL that carries them.
 */
const hashOf = (seed: string) => BlobStore.hash(bytes(seed));
const say = (text: string, turnId?: string) => ({ role: "user" as const, content: text, turnId });
const texts = (sessionId: string) => store.getAll(sessionId).map((message) => message.content);
/**
 * Undefined means that the row itself is gone, which is a different result from a count of 0.
 */
const holders = (seed: string) =>
  db.get<{ refcount: number }>("SELECT refcount FROM blobs WHERE hash = ?", hashOf(seed))?.refcount;
/**
 * Awaiting a resolved promise lets microtasks that were queued earlier run first. Removal of
 * released files is expected to be done by then.
 */
const afterCommit = () => Promise.resolve();

describe("rows", () => {
  it("keeps a message whole and its facts beside it", () => {
    // Every fact here takes a detour: the turn id stands only in the record, the content is empty
    // and the timestamp can't be parsed.
    const stored = store.append("s", {
      role: "assistant",
      content: "",
      timestamp: "not a time",
      failed: true,
      record: {
        turnId: "t",
        terminal: "turn.failed",
        assistantText: "x".repeat(600),
        durationMs: 5,
        totalCostUsd: 0.5,
      },
    });
    expect(stored.id).toMatch(/^msg_[0-9a-f-]{36}$/);
    expect(store.getById(stored.id)).toEqual(stored);
    const row = db.get("SELECT * FROM messages");
    expect(row).toMatchObject({ seq: 1, turn_id: "t", failed: 1, terminal: "turn.failed", cost_usd: 0.5 });
    // With no content, the preview comes from the record's answer text, cut from 600 characters to
    // 500.
    expect(row).toMatchObject({ preview: "x".repeat(500), duration_ms: 5 });
    // An unreadable timestamp falls back to the present time. A missing row would give NaN here,
    // which fails the comparison too.
    expect(Date.now() - Number(row?.created_at)).toBeLessThan(5000);
  });

  it("refuses an id that is taken and then stores nothing of the list", () => {
    store.append("s", { ...say("first"), id: "msg_1" });
    // "a" goes in before the taken id is met, so a count of 0 for "other" shows that the insert
    // was undone. The clash is with another conversation: ids are unique across all of them.
    expect(() => store.bulkInsert("other", [say("a"), { ...say("b"), id: "msg_1" }])).toThrow("UNIQUE");
    expect([store.count("s"), store.count("other")]).toEqual([1, 0]);
  });

  it("does not count an answer that was replaced, also in a copy of its conversation", () => {
    store.append("s", say("question"));
    const { id } = store.append("s", { role: "assistant", content: "first try" });
    store.append("s", { role: "assistant", content: "second try" });
    store.updateById(id, (message) => ({ ...message, meta: { superseded: true } }));
    // The copies need new ids, since the originals keep theirs. The superseded mark travels in the
    // meta, and inserting must carry it into the column that counting relies on.
    store.bulkInsert(
      "copy",
      store.getAll("s").map((message) => ({ ...message, id: `${message.id}_copy` })),
    );
    const atStart = store.listSessionSummaries().map(({ messageCount }) => messageCount);
    // Each conversation holds three rows, of which one is superseded, so the count, the page total
    // and both summaries say 2.
    expect([store.count("s"), store.getPage("copy").total, ...atStart]).toEqual([2, 2, 2, 2]);
  });

  it("rewrites a message in place, or not at all", () => {
    const { id } = store.append("s", say("one"));
    // The id that the updater answers is overruled by the one the message was looked up with, so a
    // rewrite can't move a message to another id.
    const rewritten = store.updateById(id, (message) => ({
      ...message,
      id: "msg_other",
      meta: { steer: true },
    }));
    expect(rewritten).toMatchObject({ id, content: "one", meta: { steer: true } });
    expect(store.updateById(id, () => null)).toBeNull();
    // For an unknown id the updater isn't called at all; the result is null, as for an updater
    // that answers null.
    expect(store.updateById("msg_unknown", (message) => message)).toBeNull();
    expect(store.getById(id)).toEqual(rewritten);
  });

  it("finds what was said anywhere in a message, in any script, once for each conversation", async () => {
    const isWanted = () => true;
    // The filler takes 1600 characters, so the sentence lies far beyond the 500 that a preview
    // holds. Only a search over the full text finds it.
    store.append("a", say(`${"Filler. ".repeat(200)}The Northharbour tariff rises.`));
    store.append("a", say("Northharbour again"));
    store.append("b", say("请把季度报告发给我"));
    store.append("c", say("المتأخر على الشقة ٦٬٤٠٠ ريال"));
    const found = async (text: string, sessionId?: string) =>
      (await store.findSaid(text, { sessionId, isWanted })).map((hit) => [hit.sessionId, hit.line]);
    // Both messages of "a" match the beginning of the word, but without a session id only the
    // latest place of a conversation is answered.
    expect(await found("northharb")).toEqual([["a", "Northharbour again"]]);
    // Words may come in any order, but all must be in one message. The later message has no
    // tariff, so the earlier one is the hit, and its line is cut at the front.
    expect(await found("rises tariff")).toEqual([
      ["a", expect.stringMatching(/^….*Northharbour tariff rises\.$/)],
    ]);
    expect(await found("报告")).toEqual([["b", "请把季度报告发给我"]]);
    // The query has a plain alef, Latin digits and a comma, where the text has a hamza, Arabic
    // digits and the Arabic thousands sign. Both sides must be brought to one form to meet.
    expect(await found("المتاخر 6,400")).toEqual([["c", "المتأخر على الشقة ٦٬٤٠٠ ريال"]]);
    expect(await found("٦٤٠٠")).toHaveLength(1);
    store.append("j", say("أرسلت الطلب للمورّد"));
    expect(await found("المورد الطلب")).toEqual([["j", "أرسلت الطلب للمورّد"]]);
    store.append("h", say("The balance is 18,330.005 dinars"));
    // Grouping signs don't count and the decimals may be left out. "18,33" becomes 1833, which is
    // the beginning of 18330.
    for (const amount of ["18330", "18330.005", "18,33", "١٨٣٣٠"])
      expect(await found(amount)).toEqual([["h", "The balance is 18,330.005 dinars"]]);
    store.append("i", say("CSV: 5271.5"));
    // The other way round: here the query has the grouping sign and the stored text has none.
    expect(await found("5,271.5")).toEqual([["i", "CSV: 5271.5"]]);
    store.append("f", say("- [ ] أهلًا [وسهلًا](https://a.b) [1]"));
    // The line drops the checkbox and the link's target but keeps the link's words. A bare [1] has
    // no target, so it stays as it was said.
    expect(await found("اهلا")).toEqual([["f", "أهلًا وسهلًا [1]"]]);
    // Spaces, a comma and parentheses inside the angle brackets must not end the link's target too
    // early, or the rest of the path would show in the line.
    const folder = "</home/nadia/my (old) pictures/trip to the garden, second day>";
    store.append("g", say(`Sorted: [The garden](${folder}) has 15 pictures`));
    // A word from the target still finds the message, although the line doesn't show the target.
    expect([await found("15 pictures"), await found("nadia")]).toEqual([
      [["g", "Sorted: The garden has 15 pictures"]],
      [["g", expect.stringMatching(/The garden has 15 pictures$/)]],
    ]);
    store.append("d", { ...say("Please check this"), files: [{ name: "Thesis draft 3.docx" }] });
    // File names are searched together with the text and follow it in the line, so one query can
    // take a word from each.
    expect(await found("thesis check")).toEqual([["d", "Please check this Thesis draft 3.docx"]]);
    const draft = { title: "Water the plants", prompt: "Remind me" };
    const card = {
      ...say("Please confirm: Water"),
      meta: { scheduledDraft: { draft } as ScheduledDraftCard },
    };
    store.append("e", card);
    // For a message with a scheduled draft, the draft's title and prompt stand in for the content.
    // "confirm" is only in the content and finds nothing.
    expect([await found("confirm"), await found("water")]).toEqual([
      [],
      [["e", "Water the plants Remind me"]],
    ]);
    const run = buildTaskPrompt({ title: "Expiry dates", prompt: "List what expires soon" });
    store.append("k", say(run));
    // Of a built task prompt only the title and the prompt count as said, so the text around them
    // neither matches nor shows in the line.
    expect([await found("boundary"), await found("expires")]).toEqual([
      [],
      [["k", "Expiry dates List what expires soon"]],
    ]);
    // Within one conversation all places are answered, not just the latest, so both messages of
    // "a" come back.
    expect(await found("northharbour", "a")).toHaveLength(2);
    expect([await found("northharbour", "b"), await found(" ")]).toEqual([[], []]);
  });

  it("finds typed words, whatever signs they hold", () => {
    store.append("s", say('How do C++ "templates" work? NOT easily'));
    store.append("s", say("templates elsewhere"));
    // These queries hold quotes, a star, plus signs and a NUL character, which must not reach the
    // full-text search as syntax. The query is the assertion's message, so a failure names it.
    for (const query of ["C++", '"templates', "not easily", "templates ++ *", "work?", "how\0do"])
      expect(store.search(query).length, query).toBeGreaterThan(0);
    // As an operator, NOT would exclude "elsewhere" and find the first message. As a plain word it
    // must be present together with the other two, and no message has all three.
    expect(store.search("templates NOT elsewhere")).toEqual([]);
    expect(["  ", "+++"].map((query) => store.search(query))).toEqual([[], []]);
  });
});

describe("pages", () => {
  it("follow each other without gaps or repeats", () => {
    store.bulkInsert(
      "s",
      Array.from({ length: 120 }, (_, index) => say(String(index + 1))),
    );
    store.append("another", say("not mine"));
    const seen: unknown[] = [];
    const cursors: unknown[] = [];
    let before: number | null = null;
    for (;;) {
      const page = store.getPage("s", { before });
      // Pages run from the newest to the oldest, but each is in reading order itself, so putting
      // each one in front restores the whole order.
      seen.unshift(...page.conversation.map((message) => message.content));
      cursors.push([page.conversation.length, page.total, page.hasMore, page.before, page.nextBefore]);
      if (!page.hasMore) break;
      before = page.nextBefore;
      // Messages that arrive while somebody reads back do not shift the pages.
      if (cursors.length === 1) store.append("s", say("121"));
    }
    expect(seen).toEqual(Array.from({ length: 120 }, (_, index) => String(index + 1)));
    // The cursor is a sequence number, not an offset. The first page holds 71 to 120 and hands on
    // 71, the next holds 21 to 70, the last 1 to 20. The late message raises the total to 121
    // without moving a boundary.
    expect(cursors).toEqual([
      [50, 120, true, null, 71],
      [50, 121, true, 71, 21],
      [20, 121, false, 21, 1],
    ]);
  });

  it("share a message between read-only callers only until it is rewritten", () => {
    store.append("s", say("one"));
    const { id } = store.append("s", say("two"));
    const read = () => store.getPage("s", { isReadOnly: true }).conversation;
    const [first] = read();
    // Read-only pages may hand out the same envelope object again, so a rewrite must make the next
    // read build a new one for this message.
    store.updateById(id, (message) => ({ ...message, content: "changed" }));
    expect(read().map(({ content }) => content)).toEqual(["one", "changed"]);
    // Reading a shorter page must not drop the shared envelopes that lie outside it: the first
    // message is still the same object afterwards.
    store.getPage("s", { isReadOnly: true, limit: 1 });
    expect(read()[0]).toBe(first);
    // A caller that doesn't promise to only read gets an object of its own, so its changes can't
    // reach the others.
    expect(store.getPage("s").conversation[0]).not.toBe(first);
  });

  it("are bounded, and empty where nothing is", () => {
    store.bulkInsert(
      "s",
      Array.from({ length: 210 }, () => say("x")),
    );
    const sizes = [0, Number.NaN, 500, -5, 2.5].map(
      (limit) => store.getPage("s", { limit }).conversation.length,
    );
    // Zero and NaN give the default of 50, 500 is held to 200, -5 is raised to 1 and 2.5 is
    // rounded down to 2. The 210 messages are more than the upper bound, so it shows.
    expect(sizes).toEqual([50, 50, 200, 1, 2]);
    const nothing = { conversation: [], hasMore: false, nextBefore: 0 };
    expect(store.getPage("none")).toEqual({ ...nothing, total: 0, before: null });
    // Sequence numbers start at 1, so nothing lies before it. The total still counts the whole
    // conversation.
    expect(store.getPage("s", { before: 1 })).toEqual({ ...nothing, total: 210, before: 1 });
  });
});

describe("blobs", () => {
  it("live as long as any message holds them, also one that was copied with its references", async () => {
    const original = store.append("s", { ...say("look"), files: [image("a")] });
    // The appended envelope is the stored form, with a reference where the picture was. It must
    // count as a holder just as inline data does, or clearing the first conversation would take
    // the file from the fork.
    store.append("fork", { ...original, id: undefined });
    expect(holders("a")).toBe(2);

    store.clear("s");
    await afterCommit();
    expect([holders("a"), blobs.exists(hashOf("a"))]).toEqual([1, true]);

    store.removeLast("fork");
    await afterCommit();
    expect([holders("a"), blobs.exists(hashOf("a"))]).toEqual([undefined, false]);
  });

  it("follow a rewritten message", async () => {
    const { id } = store.append("s", { ...say("look"), files: [image("a"), image("b")] });
    // The rewritten message brings its references along again. Its links are replaced, not added
    // to, so each count stays at 1.
    store.updateById(id, (message) => ({ ...message, meta: { steer: true } }));
    expect([holders("a"), holders("b")]).toEqual([1, 1]);
    // This keeps b as a reference, brings c as inline data and lets go of a, all in one rewrite.
    store.updateById(id, (message) => ({ ...message, files: [message.files?.[1] ?? {}, image("c")] }));
    await afterCommit();
    expect(["a", "b", "c"].map((seed) => [holders(seed), blobs.exists(hashOf(seed))])).toEqual([
      [undefined, false],
      [1, true],
      [1, true],
    ]);
  });

  it("lose their files only after the outermost commit, and only if still unwanted", async () => {
    for (const seed of ["gone", "rolled back", "wanted again"]) store.append(seed, { files: [image(seed)] });
    const left = () => ["gone", "rolled back", "wanted again"].filter((seed) => blobs.exists(hashOf(seed)));

    const rollBack = db.transaction(() => {
      store.clear("rolled back");
      throw new Error("changed my mind");
    });
    db.transaction(() => {
      store.clear("gone");
      store.clear("wanted again");
      // The inner transaction is undone on its own and its error is caught here, so the outer one
      // goes on and commits.
      expect(rollBack).toThrow("changed my mind");
      expect(left()).toHaveLength(3);
    })();
    // This runs after the commit but before any microtask, so the blob has a holder again when the
    // removal gets its turn. Removal must look at the holders anew instead of trusting what was
    // released.
    store.append("new", { files: [image("wanted again")] });
    await afterCommit();
    expect(left()).toEqual(["rolled back", "wanted again"]);
    expect(store.getAll("rolled back")).toHaveLength(1);
  });

  it("are not reached by a forged reference", async () => {
    store.append("s", {
      files: ["../../messages.db", "x"].map((__blobRef) => ({
        thumbnail: { __blobRef, bytes: 1, mime: null },
      })),
    });
    // The values have the shape of a stored reference but name no blob, so no link is made and
    // clearing the conversation has nothing to release.
    expect(db.all("SELECT * FROM message_blobs")).toEqual([]);
    store.clear("s");
    await afterCommit();
    expect(store.count("s")).toBe(0);
  });
});

describe("bulkInsertMissing", () => {
  it("adds what is missing, counts repeats, and adds nothing the second time", () => {
    const same = { ...say("same"), timestamp: "2020-01-01T00:00:00.000Z" };
    const pictured = { ...say("picture"), files: [image("a")] };
    store.append("s", same);
    const list = [same, same, pictured, null, "junk"];
    // One "same" is already stored and answers for the first in the list, so the second one and
    // the picture go in: 2. The null and the string are skipped. The second run finds all three
    // stored.
    expect([store.bulkInsertMissing("s", list), store.bulkInsertMissing("s", list)]).toEqual([2, 0]);
    expect(texts("s")).toEqual(["same", "same", "picture"]);
  });

  it("takes in a copied conversation whose ids another one has", () => {
    const list = [{ ...say("hello"), id: "msg_1" }];
    store.bulkInsert("original", list);
    // The id belongs to the original, so the copy's message gets a new one. On the second run it
    // is therefore recognized by its content, not by its id.
    expect([store.bulkInsertMissing("copy", list), store.bulkInsertMissing("copy", list)]).toEqual([1, 0]);
    expect(store.getById("msg_1")).toEqual(store.getAll("original")[0]);
  });
});

it("has a character forget an answer that was withdrawn, and nothing else", () => {
  store.bulkInsert("s", [
    { ...say("early", "t1"), id: "m1", role: "assistant" },
    { ...say("late", "t2"), id: "m2", role: "assistant" },
  ]);
  const remember = (id: string, turnId: string) =>
    db.run(
      `INSERT INTO character_scene_memory (owner_scope, session_id, character_revision_id, id, turn_id, kind, text,
         source_turn_ids, confidence, normalized_hash, source_hash, created_at)
       VALUES ('o', 's', 'r', ?, ?, 'scene_fact', 'x', '[]', 'derived', ?, ?, 0)`,
      ...[id, turnId, id, id],
    );
  remember("a", "t1");
  remember("b", "t2");
  // Marking m1 as superseded reaches the memory through that message's turn, t1. The memory from
  // t2 stays valid.
  store.updateById("m1", (message) => ({ ...message, meta: { superseded: true } }));
  expect(db.all("SELECT id FROM character_scene_memory WHERE invalidated_at IS NULL")).toEqual([{ id: "b" }]);
});

describe("removal", () => {
  const at = (second: number) => new Date(second * 1000).toISOString();
  // Leaves a turn's traces in three tables. The second serves as start time, admission number and
  // event number at once, so all three orders agree; an admitted turn has no start time yet.
  const turn = (turnId: string, second: number, status = "accepted") => {
    db.run(
      "INSERT INTO turn_projection (session_id, turn_id, started_at, updated_at) VALUES ('s', ?, ?, 0)",
      turnId,
      status === "admitted" ? null : second * 1000,
    );
    db.run(
      `INSERT INTO turn_inputs (session_id, admitted_seq, turn_id, status, user_text, created_at, owner_scope,
         migration_status) VALUES ('s', ?, ?, ?, 'secret', 0, 'owner', 'owned')`,
      second,
      turnId,
      status,
    );
    db.run(
      `INSERT INTO runtime_events (session_id, seq, id, turn_id, type, source, ts, payload_json)
       VALUES ('s', ?, ?, ?, 'turn.started', 'runtime', 0, '{"text":"secret"}')`,
      second,
      `event-${turnId}`,
      turnId,
    );
  };
  const projected = () =>
    db.all("SELECT turn_id FROM turn_projection ORDER BY rowid").map((row) => row.turn_id);
  const events = () => db.all("SELECT seq, turn_id, payload_json FROM runtime_events ORDER BY seq");
  const whole = (turnId: string, seq: number) => ({
    seq,
    turn_id: turnId,
    payload_json: '{"text":"secret"}',
  });
  // What is left of an event whose number must survive: no turn and no payload.
  const shell = { seq: 40, turn_id: null, payload_json: "{}" };
  // A single empty text means that the inputs are still there but emptied; with no rows at all the
  // list would be empty.
  const inputTexts = () => db.all("SELECT DISTINCT user_text FROM turn_inputs").map((row) => row.user_text);
  const open = () =>
    db
      .all("SELECT turn_id FROM turn_inputs WHERE terminal_at IS NULL ORDER BY admitted_seq")
      .map((row) => row.turn_id);

  // "crashed" started but has no message, and "waiting" hasn't even started. Removal can't find
  // these two by messages alone.
  beforeEach(() => {
    turn("first", 10);
    turn("second", 20);
    turn("crashed", 30);
    turn("waiting", 40, "admitted");
    store.bulkInsert("s", [
      { ...say("one", "first"), timestamp: at(10) },
      { ...say("two", "second"), timestamp: at(20) },
      { role: "assistant", content: "late answer", turnId: "second", timestamp: at(25) },
    ]);
  });

  it("takes a rewound turn and all after it, with what would show or announce them again", () => {
    expect([store.deleteFromTurn("s", ""), store.deleteFromTurn("s", "unknown")]).toEqual([0, 0]);
    expect(store.deleteFromTurn("s", "second")).toBe(2);
    // "crashed" started after the rewound turn and goes with it, although it said nothing.
    // "waiting" has not started, so it stays and its input stays open.
    expect([texts("s"), projected(), open()]).toEqual([["one"], ["first", "waiting"], ["first", "waiting"]]);
    expect(events()).toEqual([whole("first", 10), whole("waiting", 40)]);
    expect(store.meta("imported:s")).toBeNull();

    store.deleteFromTurn("s", "first");
    // The mark appears only when the last message goes; after the first removal one message was
    // left and there was none.
    expect(store.meta("imported:s")).toBe("cleared");
    store.append("s", say("again"));
    // Numbering of messages goes on from the highest one still there, so an emptied conversation
    // starts at 1 again.
    expect(db.get("SELECT seq FROM messages")).toEqual({ seq: 1 });
  });

  it("lets no task and no continuation of a removed turn go on", () => {
    db.exec(`INSERT INTO task_lifecycles (session_id, owner_scope, task_id, turn_id, status, version, created_at, updated_at)
        VALUES ('s', 'o', 'a', 'first', 'running', 1, 0, 0), ('s', 'o', 'b', 'second', 'running', 1, 0, 0);
      INSERT INTO parent_closure_recoveries
        (session_id, owner_scope, source_turn_id, recovery_key, recovery_turn_id, status, source_json, updated_at)
        VALUES ('s', 'o', 'first', 'k1', 'r1', 'prepared', '{}', 0), ('s', 'o', 'second', 'k2', 'r2', 'claimed', '{}', 0)`);
    store.deleteFromTurn("s", "second");
    const statuses = (table: string) =>
      db.all(`SELECT status FROM ${table} ORDER BY rowid`).map((row) => row.status);
    // The rows stay and only their status changes, so work that looks them up finds them ended.
    // Those of the first turn are untouched.
    expect(statuses("task_lifecycles")).toEqual(["running", "cancelled"]);
    expect(statuses("parent_closure_recoveries")).toEqual(["prepared", "unavailable"]);
  });

  it("takes the last message only in the given role, and no other turn's traces", () => {
    expect([store.removeLast("s", "user"), store.removeLast("none")]).toEqual([false, false]);
    expect(store.removeLast("s", "assistant")).toBe(true);
    // Only the traces of the removed answer's own turn go. "crashed" stays, although it started
    // later, where a rewind would have taken it.
    expect([texts("s"), projected()]).toEqual([
      ["one", "two"],
      ["first", "crashed", "waiting"],
    ]);
  });

  it("keeps the number of the newest event when its turn goes", () => {
    // This makes "waiting" the turn of the newest message, and its event has the highest number,
    // 40. Were that row deleted, numbers counted from the highest one would repeat.
    store.append("s", { ...say("three", "waiting"), timestamp: at(50) });
    store.removeLast("s");
    expect(events()).toEqual([whole("first", 10), whole("second", 20), whole("crashed", 30), shell]);
  });

  it("clears a conversation and keeps the events' numbers rising", () => {
    store.clear("s");
    expect([texts("s"), projected(), open(), store.meta("imported:s")]).toEqual([[], [], [], "cleared"]);
    expect([events(), inputTexts()]).toEqual([[shell], [""]]);
  });

  it("deletes a conversation with its events", () => {
    store.deleteConversation("s");
    expect([texts("s"), projected(), open(), store.meta("imported:s")]).toEqual([[], [], [], "deleted"]);
    // No shell is kept here, unlike after clearing, as the conversation doesn't go on.
    expect([events(), inputTexts()]).toEqual([[], [""]]);
  });

  it("undoes everything when a step fails", () => {
    // The trigger makes the removal fail at the step that updates the turn inputs. All three
    // messages and four turns must be back afterwards.
    db.exec("CREATE TRIGGER refuse BEFORE UPDATE ON turn_inputs BEGIN SELECT RAISE(ABORT, 'refused'); END");
    expect(() => store.deleteFromTurn("s", "second")).toThrow("refused");
    expect([texts("s").length, projected().length]).toEqual([3, 4]);
  });
});

it("appends in order while another process writes all the time", async () => {
  // It has to be another process: the database calls are synchronous, so two writers in this one
  // would never overlap.
  const writer = spawn(
    process.execPath,
    [
      "--input-type=module",
      "-e",
      `import Database from "better-sqlite3";
       const db = new Database(process.argv[1], { timeout: 5000 });
       const write = db.prepare("INSERT OR REPLACE INTO schema_meta VALUES ('beat', ?)");
       for (let beat = 0; ; beat += 1) {
         db.transaction(() => write.run(String(beat))).immediate();
         if (beat === 0) process.stdout.write("started");
       }`,
      db.filePath,
    ],
    { stdio: ["ignore", "pipe", "inherit"] },
  );
  try {
    // The output comes after the first commit, so the beat read next is a stored value.
    await once(writer.stdout, "data");
    const beat = () => Number(store.meta("beat"));
    const from = beat();
    let count = 0;
    const append = () => store.append("s", say(String(count++)));
    while (count < 500) append();
    // On a busy machine the other one may not have had a turn yet.
    const appendAndLook = () => {
      append();
      return beat();
    };
    // Each attempt appends once more, and a higher beat proves that the other process committed in
    // between. The count therefore ends at 500 or more, which the next check takes into account.
    await expect.poll(appendAndLook).toBeGreaterThan(from);
    expect(texts("s")).toEqual(Array.from({ length: count }, (_, index) => String(index)));
  } finally {
    // The writer loops without end, so it has to be killed even when a check fails. Waiting for
    // its exit makes sure that it no longer uses the database when the test's cleanup closes it.
    writer.kill("SIGKILL");
    await once(writer, "exit");
  }
});
