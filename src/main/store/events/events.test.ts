/*
 * Checks the event store against a real database file: events go in through appendRuntimeEvents
 * and come back as stored events, as turn projections and as a conversation. Most cases use the
 * helper emit, which appends one event at a time to session s1 and turn t1. One counter gives
 * events their ids, numbers and times, so the expected numbers follow from the order in which a
 * test creates its events. Some tests change the tables directly, to set up states that appending
 * would not produce.
 */
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import {
  DISPATCH_BLOCKED_ASSISTANT,
  DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
} from "../../../shared/runtime-events/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { type AppendableEvent, RuntimeEventStore } from "./index.ts";
import { NEXT_CANDIDATE } from "./payload-maintenance.ts";

let folder: string;
let db: Db;
let store: RuntimeEventStore;
/**
 * Number of the last event made in the current test; it starts again at 0 for each one, so the
 * first event is number 1.
 */
let seq: number;

beforeEach(() => {
  folder = folderForTest();
  seq = 0;
  open();
});

afterEach(() => {
  db.close();
});

/**
 * Also called in the middle of a test, after closing the database, to stand for a restart: the
 * folder stays the same, while the store is new and has to work from what the file holds.
 */
function open(): void {
  db = openMessageDatabase(path.join(folder, "messages.db"));
  store = new RuntimeEventStore(db);
}

function event(
  type: RuntimeEventType,
  payload: Record<string, unknown> = {},
  turnId: string | null = "t1",
): AppendableEvent {
  // Creating an event uses up a number even when the event is never stored or its number is
  // overridden afterwards.
  seq += 1;
  return { id: `evt_${seq}`, type, turnId, seq, ts: 1_000 + seq, source: "orchestrator", payload };
}

function emit(
  type: RuntimeEventType,
  payload: Record<string, unknown> = {},
  turnId: string | null = "t1",
): void {
  store.appendRuntimeEvents("s1", [event(type, payload, turnId)]);
}

/**
 * Its numbers depend on the counter. In a fresh test turn.started is number 2 and turn.completed
 * number 7, which gives the times 1,002 and 1,007 expected below.
 */
const wholeTurn = () => [
  event("user.committed", { text: "Sum it up", files: [{ name: "report.pdf" }] }),
  event("turn.started", { text: "Sum it up" }),
  event("assistant.thinking.delta", { text: "hm" }),
  event("assistant.delta", { text: "Half " }),
  event("tool.started", { id: "1", name: "read" }),
  event("assistant.delta", { text: "of it" }),
  event("turn.completed", { assistant: "All of it", record: { turnId: "t1", assistantText: "All of it" } }),
];

describe("appending", () => {
  it("folds a batch exactly as its events one by one, and a restart changes nothing", () => {
    const events = wholeTurn();
    store.appendRuntimeEvents("batch", events);
    // The ids get a prefix because an event whose id is taken is not stored again. The numbers
    // stay the same, so both sessions hold the same sequence.
    for (const one of events) store.appendRuntimeEvents("single", [{ ...one, id: `single_${one.id}` }]);
    const [batch, single] = ["batch", "single"].map((id) => store.getTurnProjection(id, "t1"));

    expect(batch).toMatchObject({
      status: "completed",
      userText: "Sum it up",
      assistantText: "All of it",
      thinkingText: "hm",
      activityLabel: "read",
      toolCount: 1,
      startedAt: 1_002,
      terminalAt: 1_007,
      payload: { userMessages: [{ text: "Sum it up", files: [{ name: "report.pdf" }] }] },
    });
    // The session and the id of the last event are the only differences allowed between the two
    // projections, so both are set to the batch's values before comparing.
    expect({ ...single, sessionId: "batch", payload: { ...single?.payload, lastEventId: "evt_7" } }).toEqual(
      batch,
    );

    // Read before the database is closed, so that the conversation from the reopened file can be
    // compared with it.
    const before = store.getProjectedConversation("batch");
    db.close();
    open();
    expect(store.getTurnProjection("batch", "t1")).toEqual(batch);
    expect(store.getProjectedConversation("batch")).toEqual(before);
    expect(before.map((item) => [item.role, item.content])).toEqual([
      ["user", "Sum it up"],
      ["assistant", "All of it"],
    ]);
    expect(before[0]?.files).toEqual([expect.objectContaining({ name: "report.pdf" })]);
  });

  it("stores and folds a replayed batch once, also when only part of it is known", () => {
    const events = [event("turn.started", { text: "Hi" }), event("assistant.delta", { text: "one" })];
    expect(store.appendRuntimeEvents("s1", events)).toHaveLength(2);
    // The result lists only what was newly stored, so a complete replay gives an empty list.
    expect(store.appendRuntimeEvents("s1", events)).toEqual([]);
    const next = event("assistant.delta", { text: " two" });
    // This event has a fresh id, evt_4, but takes number 1, which is already used. Of the four
    // events in the next batch only number 3 is new, so " ghost" must reach neither the table nor
    // the text.
    const sameNumber = { ...event("assistant.delta", { text: " ghost" }), seq: 1 };
    expect(store.appendRuntimeEvents("s1", [...events, next, sameNumber])).toHaveLength(1);
    expect(store.getTurnProjection("s1", "t1")?.assistantText).toBe("one two");
    expect(store.getLastRuntimeEventSeq("s1")).toBe(3);
    expect(store.getLastRuntimeEventSeq("other")).toBe(0);
  });

  it("leaves out an event that cannot be stored and keeps its neighbours", () => {
    const nameless = { ...event("assistant.delta", { text: "lost" }), id: "" };
    // An object cannot be bound as an SQL value, so this id fails at the insert itself, unlike the
    // empty one above.
    const unstorable = { ...event("assistant.delta", { text: "lost" }), id: {} as unknown as string };
    const good = event("assistant.delta", { text: "kept" });
    const turnless = event("queue.updated", { items: [] }, null);
    expect(store.appendRuntimeEvents("s1", [nameless, unstorable, good, turnless])).toHaveLength(2);
    expect(store.getTurnProjection("s1", "t1")?.assistantText).toBe("kept");
    // The event without a turn is stored and counted, but it creates no projection; the single one
    // belongs to t1.
    expect(store.getTurnProjections("s1")).toHaveLength(1);
  });

  it("rolls a whole batch back when the database refuses it", () => {
    emit("assistant.delta", { text: "before" });
    // Makes every later insert into the projection table fail, while inserts into the event table
    // still work. Only a rollback can then remove the events of the batch.
    db.exec("CREATE TRIGGER full BEFORE INSERT ON turn_projection BEGIN SELECT RAISE(ABORT, 'full'); END");
    const batch = [event("assistant.delta", { text: " more" }), event("turn.completed")];
    expect(() => store.appendRuntimeEvents("s1", batch)).toThrow("full");
    expect(store.getRuntimeEvents("s1")).toHaveLength(1);
    // The text held for the turn has to go back as well. If " more" stayed in it, the projection
    // would show an event that the table does not have.
    expect(store.getTurnProjection("s1", "t1")?.assistantText).toBe("before");
  });

  it("leaves a running turn's row alone while it streams, and reads the whole turn all the same", () => {
    // Reads the column directly, past the store, to show when the row is really written.
    const rowText = () => db.get("SELECT assistant_text FROM turn_projection")?.assistant_text;
    const long = "x".repeat(5_000);
    emit("turn.started", { text: "Hi" });
    emit("assistant.thinking.delta", { text: "hm" });
    emit("assistant.delta", { text: long });
    emit("tool.started", { id: "1", name: "read" });
    emit("assistant.delta", { text: " and" });
    // Neither the deltas nor the tool start have brought the row up to date, although more than
    // 5,000 characters have arrived. The store must add them itself when it is asked for the turn.
    expect(rowText()).toBe("");
    const streamed = {
      assistantText: `${long} and`,
      thinkingText: "hm",
      toolCount: 1,
      activityLabel: "read",
    };
    expect(store.getTurnProjection("s1", "t1")).toMatchObject({ ...streamed, updatedAt: 1_005 });
    expect(store.getTurnProjections("s1")).toMatchObject([streamed]);

    // A notice is not part of the streamed answer, and with it the row catches up with the text
    // gathered so far.
    emit("engine.notice");
    expect(rowText()).toBe(`${long} and`);
    emit("assistant.delta", { text: " more" });
    // The end of the turn writes the row again, including the delta that came after the notice.
    emit("turn.interrupted");
    expect(rowText()).toBe(`${long} and more`);
    expect(store.getTurnProjection("s1", "t1")?.toolCount).toBe(1);
  });

  it("folds the whole event while it stores a short one", () => {
    const answer = "x".repeat(40_000);
    emit("turn.started", { text: "Write a lot" });
    emit("turn.completed", { assistant: answer, record: { turnId: "t1", assistantText: answer } });
    // The answer is in the payload twice, as assistant and inside the record. Each copy is cut to
    // 16,000 characters, which makes about 32,000 with the markers and the other fields.
    expect(JSON.stringify(store.getRuntimeEvents("s1")[1]?.payload).length).toBeLessThan(33_000);
    // The projection is folded from the event as it arrived, so it keeps all 40,000 characters
    // that the stored payload has lost.
    expect(store.getTurnProjection("s1", "t1")?.assistantText).toBe(answer);
    const item = store.getProjectedConversation("s1")[1];
    expect(item?.content).toBe(answer);
    expect(item?.record?.assistantText).toBe(answer);
  });

  it("shortens what a command printed, and keeps whole what it showed, which a crash would leave undrawn", () => {
    // With 300 rows the list is far beyond the 20 items that compactValue would keep, so the
    // comparison below fails if shown data ever goes through the general bounding.
    const rows = Array.from({ length: 300 }, (_, row) => [`Shop ${row}`, row]);
    const shownData = [{ file: "/w/shown.json", blocks: [{ type: "table", rows }] }];
    emit("tool.done", { id: "1", result: "r".repeat(60_000), metadata: { output: "r", shownData } });
    const [done] = store.getEventsOfTurn("s1", "t1", ["tool.done"]);
    expect(JSON.stringify(done?.payload.result).length).toBeLessThan(5_000);
    // The printed output is gone from the metadata, while the shown data comes back with every
    // row.
    expect(done?.payload.metadata).toEqual({ shownData });
  });

  it("reads events after a number and bounds the page", () => {
    store.appendRuntimeEvents(
      "s1",
      Array.from({ length: 2_100 }, () => event("assistant.delta", { text: "a" })),
    );
    expect(store.getRuntimeEvents("s1", { afterSeq: 2_098 }).map((one) => one.seq)).toEqual([2_099, 2_100]);
    // A page holds at most 2,000 events, whatever the caller asks for; a limit of 0 counts as none
    // and gives the usual 500.
    expect(store.getRuntimeEvents("s1", { limit: 5_000 })).toHaveLength(2_000);
    expect(store.getRuntimeEvents("s1", { limit: 0 })).toHaveLength(500);
    // A text is not accepted as a number to start after, so reading begins at event 1 and not at
    // 6.
    expect(store.getRuntimeEvents("s1", { afterSeq: "5" as unknown as number, limit: 1 })[0]?.seq).toBe(1);
  });
});

describe("dispatch in doubt", () => {
  it.each([
    [
      "turn.dispatch_outcome_unknown",
      { status: "outcome_unknown", assistantText: DISPATCH_OUTCOME_UNKNOWN_ASSISTANT },
      {
        errorCode: "DISPATCH_OUTCOME_UNKNOWN",
        manualRecoveryRequired: true,
        automaticReplay: false,
        retryable: false,
      },
    ],
    [
      "turn.dispatch_blocked",
      { status: "dispatch_blocked", assistantText: DISPATCH_BLOCKED_ASSISTANT },
      {
        errorCode: "DISPATCH_BLOCKED",
        manualRecoveryRequired: true,
        automaticReplay: false,
        retryable: true,
      },
    ],
  ] as const)("%s tells how to go on until a real end takes its place", (type, projection, payload) => {
    // The event carries no payload, so the status, the text and the recovery fields must all come
    // from its type.
    emit(type);
    expect(store.getTurnProjection("s1", "t1")).toMatchObject({ ...projection, payload });
    expect(store.getProjectedConversation("s1")[0]).toMatchObject({
      failed: true,
      content: projection.assistantText,
      meta: { terminal: type, manualRecoveryRequired: true },
    });
    emit("turn.failed", { assistant: "No luck" });
    const after = store.getTurnProjection("s1", "t1");
    expect(after).toMatchObject({ status: "failed", terminalType: "turn.failed", assistantText: "No luck" });
    // Once the turn has really failed, no recovery field may remain, or readers would still be
    // told to recover by hand.
    for (const key of Object.keys(payload)) expect(after?.payload).not.toHaveProperty(key);
  });

  it("shows a turn once, however often its end was announced, and lets a real end speak for it", () => {
    emit("turn.started", { text: "Hi" });
    emit("turn.dispatch_outcome_unknown", { assistant: "in doubt" });
    emit("turn.failed", { assistant: "It failed" });
    // A doubtful end that arrives after the real one must not replace it.
    emit("turn.dispatch_outcome_unknown", { assistant: "still in doubt" });
    emit("turn.started", { text: "Next" }, "t2");
    emit("turn.completed", { assistant: "Done" }, "t2");
    // The limit counts turns, not messages: two turns give four items here.
    const items = store.getProjectedConversation("s1", { limit: 2 });
    expect(items.map((item) => item.content)).toEqual(["Hi", "It failed", "Next", "Done"]);
  });
});

describe("projected conversation", () => {
  it("holds the newest turns, oldest first, open ones only on request", () => {
    for (let turn = 1; turn <= 150; turn += 1) {
      store.appendRuntimeEvents("s1", [
        event("turn.started", { text: `Question ${turn}` }, `t${turn}`),
        event("turn.completed", { assistant: `Answer ${turn}` }, `t${turn}`),
      ]);
    }
    emit("turn.started", { text: "Open" }, "open");
    const answers = store.getProjectedConversation("s1", { includeOpen: false });
    // Without a limit the newest 100 turns come back, two items each. Of 150 turns that leaves 51
    // to 150, and the open one is left out on request.
    expect(answers).toHaveLength(200);
    expect([answers[0]?.content, answers.at(-1)?.content]).toEqual(["Question 51", "Answer 150"]);
    expect(store.getProjectedConversation("s1").at(-1)).toMatchObject({ role: "user", content: "Open" });

    // Until now the open turn had only its question to show. With some answer text it gets an
    // assistant item too, marked as stalled but not as failed.
    emit("assistant.delta", { text: "Half an answer" }, "open");
    expect(store.getProjectedConversation("s1").at(-1)).toMatchObject({
      content: "Half an answer",
      meta: { terminal: "turn.stalled" },
    });
    expect(store.getProjectedConversation("s1").at(-1)).not.toHaveProperty("failed");
  });

  it("keeps steered messages apart and replaces the ones that are repeated", () => {
    emit("turn.started", { text: "Write a page" });
    // This steered message has no number and comes out as steer:1. The next two share number 2, so
    // the later text takes the place of the earlier one.
    emit("user.committed", { text: "In French", steer: true });
    emit("user.committed", { text: "Shorter", steer: true, steerSeq: 2 });
    emit("user.committed", { text: "Much shorter", steer: true, steerSeq: 2 });
    const items = store.getProjectedConversation("s1");
    expect(items.map((item) => [item.id, item.content])).toEqual([
      ["projection:t1:user", "Write a page"],
      ["projection:t1:user:steer:1", "In French"],
      ["projection:t1:user:steer:2", "Much shorter"],
    ]);
  });

  it("reads damaged payloads as empty ones", () => {
    emit("turn.started", { text: "Hi" });
    emit("turn.completed", { assistant: "Done" });
    // Both payload columns are made unreadable, for events and for projections, and the question
    // and the answer must still come out.
    db.run("UPDATE runtime_events SET payload_json = '{broken'");
    db.run("UPDATE turn_projection SET payload_json = '{broken'");
    expect(store.getProjectedConversation("s1").map((item) => item.content)).toEqual(["Hi", "Done"]);
  });
});

describe("shortening what was stored whole", () => {
  const big = { id: "1", status: "done", result: "r".repeat(60_000), extra: "e".repeat(9_000) };

  // Inserts directly into the table, because appendRuntimeEvents would shorten the payload on its
  // way in.
  function storeWhole(type: RuntimeEventType, payloadJson: string): number {
    seq += 1;
    db.run(
      "INSERT INTO runtime_events (session_id, seq, id, type, source, ts, payload_json) VALUES ('old', ?, ?, ?, 'x', 1, ?)",
      seq,
      `old_${seq}`,
      type,
      payloadJson,
    );
    return seq;
  }

  it("works from the largest down, through the index, and leaves alone what it cannot shorten", () => {
    // The closing brace is missing, so this does not parse. It is the largest row and therefore
    // the first to be looked at.
    const damaged = storeWhole("tool.done", `{"id": ${"1".repeat(90_000)}`);
    const unshortenable = storeWhole("tool.started", JSON.stringify({ title: "t".repeat(80_000) }));
    const whole = storeWhole("tool.done", JSON.stringify(big));
    // Has exactly the size of the row before it, so the order must also tell equal sizes apart, or
    // a run that stops between the two could miss one.
    const sameSize = storeWhole("tool.done", JSON.stringify(big));
    // As large as the others, but of a type that is not shortened; the scan counts below do not
    // include it.
    storeWhole("queue.updated", JSON.stringify(big));
    const plan = JSON.stringify(db.all(`EXPLAIN QUERY PLAN ${NEXT_CANDIDATE}`, 1, 1, 1, 1));
    expect(plan).toContain("idx_runtime_events_compaction_candidates");
    // A temporary B-tree would mean that SQLite sorts the candidates itself, instead of reading
    // them from the index in order.
    expect(plan).not.toContain("TEMP B-TREE");
    // Without a time budget only the limit ends a run, so the counts do not depend on the speed of
    // the machine.
    const options = { budgetMs: Number.POSITIVE_INFINITY };

    const first = store.compactRuntimeEventPayloads({ ...options, limit: 3 });
    // The three largest are looked at: the damaged one, the unshortenable one and the first big
    // one. Only the last can be shortened, and beforeBytes counts just that one.
    expect(first).toMatchObject({ scanned: 3, compacted: 1, beforeBytes: JSON.stringify(big).length });
    const second = store.compactRuntimeEventPayloads(options);
    // The first two are met again, since they are still large, and then the second big one. The
    // row shortened before is no longer a candidate.
    expect(second).toMatchObject({ scanned: 3, compacted: 1 });
    expect(store.compactRuntimeEventPayloads(options).compacted).toBe(0);

    const sizes = new Map(
      db
        .all<{ seq: number; size: number }>("SELECT seq, length(payload_json) AS size FROM runtime_events")
        .map((row) => [row.seq, row.size]),
    );
    expect(sizes.get(whole)).toBeLessThan(5_000);
    expect(sizes.get(sameSize)).toBeLessThan(5_000);
    expect(sizes.get(damaged)).toBeGreaterThan(90_000);
    expect(sizes.get(unshortenable)).toBeGreaterThan(80_000);
  });
});
