/*
 * Checks the life of a checkpoint on a database in memory: prepared with its payloads, committed
 * by its hash, then listed, restored or forked. The helpers make components whose hash fits their
 * payload and take a checkpoint through prepare and commit in one step. Damage is made by changing
 * rows with SQL behind the store's back, because the store itself refuses contradictory input.
 * Where a call must leave no trace, the tables or the lists are looked at afterwards.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import {
  checkpointHash,
  createRuntimeCheckpointManifest,
  type NewCheckpoint,
  RuntimeCheckpointStore,
  verifyRuntimeCheckpointManifest,
} from "./index.ts";

let db: Db;
let store: RuntimeCheckpointStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  // The clock stands still at 1000, so time stamps can be compared exactly.
  store = new RuntimeCheckpointStore(db, { now: () => 1000 });
});
afterEach(() => db.close());

const fileOf = (refId: string, text: string) => {
  // The undefined `mode` counts neither in the hash nor in stored JSON, so the payload comes back
  // without it and still fits its hash.
  const payload = { text, encoding: "utf8", mode: undefined };
  return { type: "tracked_file", refId, hash: checkpointHash(payload), reversible: true, payload };
};

/**
 * Commits with the hash that `prepare` returned. Unless `more` says otherwise, checkpoints made
 * here tie on both times, 5 and 1000, so the expected order of a list rests on the order in which
 * they were made.
 */
function committed(id: string, more: Partial<NewCheckpoint> = {}): string {
  const { integrityHash } = store.prepare({ id, sessionId: "s", turnId: "turn", createdAt: 5, ...more });
  store.commit(id, "s", integrityHash);
  return id;
}

const listed = (limit?: number) => store.list("s", { limit }).map(({ id }) => id);
/**
 * The table name is put into the text because SQL cannot bind one as a parameter; pass fixed names
 * only.
 */
const countOf = (table: string) => db.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${table}`)?.count;

it("gives back what was captured, once it is committed", () => {
  const components = [
    fileOf("notes ", "Trailing blank"),
    fileOf("b.txt", "Größe"),
    { ...fileOf("a.txt", "") },
  ];
  // A component may come without a payload. Its hash in capitals is valid and kept in lowercase.
  const bare = { type: "agent_task_graph", refId: "g", hash: "A".repeat(64) };
  const manifest = store.prepare({
    id: "c",
    sessionId: "s",
    turnId: "turn",
    components: [...components, bare],
  });
  // A prepared checkpoint is not listed and cannot be restored until its commit.
  expect(listed()).toEqual([]);
  expect(() => store.beginRestore("c", "s")).toThrow("RUNTIME_CHECKPOINT_NOT_COMMITTED");
  expect(() => store.commit("c", "s", "0".repeat(64))).toThrow("RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH");

  const checkpoint = store.commit("c", "s", manifest.integrityHash);
  expect(checkpoint).toEqual({ ...manifest, status: "committed", committedAt: 1000 });
  // Committing again is harmless: with the clock at 2000 the answer still carries the first
  // `committedAt`, 1000. A wrong hash is refused even then.
  expect(
    new RuntimeCheckpointStore(db, { now: () => 2000 }).commit("c", "s", manifest.integrityHash),
  ).toEqual(checkpoint);
  expect(() => store.commit("c", "s", "0".repeat(64))).toThrow("RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH");
  // The order is that of the manifest, by type and then `refId`, so "agent_task_graph" stands
  // before the files. The blank behind "notes " was trimmed, and the component without a payload
  // gives null.
  expect(store.componentData("c", "s").map(({ refId, payload }) => [refId, payload])).toEqual([
    ["g", null],
    ["a.txt", { text: "", encoding: "utf8" }],
    ["b.txt", { text: "Größe", encoding: "utf8" }],
    ["notes", { text: "Trailing blank", encoding: "utf8" }],
  ]);
  expect(() => store.get("c", "other")).toThrow("RUNTIME_CHECKPOINT_SCOPE_MISMATCH");
  expect(() => store.get("missing", "s")).toThrow("RUNTIME_CHECKPOINT_NOT_FOUND");
});

it("stores nothing of a checkpoint that contradicts itself or is too large", () => {
  const prepare = (components: NewCheckpoint["components"]) => () =>
    store.prepare({ sessionId: "s", turnId: "turn", components });
  const good = fileOf("a", "text");
  // The hash belongs to "text" but the payload is "other". The good component stands first, so the
  // counts at the end would show it if it had been stored before the bad one was found.
  expect(prepare([good, { ...fileOf("b", "text"), payload: "other" }])).toThrow(
    "RUNTIME_CHECKPOINT_COMPONENT_HASH_MISMATCH",
  );
  // One more than the 256 components that a manifest may have.
  expect(prepare(Array.from({ length: 257 }, (_, index) => fileOf(`${index}`, "")))).toThrow(
    "RUNTIME_CHECKPOINT_LIMIT_EXCEEDED",
  );
  expect(prepare([{ ...good, hash: "short" }])).toThrow("RUNTIME_CHECKPOINT_COMPONENT_INVALID");
  expect(prepare([{ ...good, refId: "a\0" }])).toThrow("RUNTIME_CHECKPOINT_FIELD_INVALID");
  expect([countOf("runtime_checkpoints"), countOf("runtime_checkpoint_components")]).toEqual([0, 0]);
});

describe("damage", () => {
  it("is never returned, and hides no other checkpoint", () => {
    for (const id of ["a", "b", "c", "d"]) committed(id, { components: [fileOf("f", id)] });
    // The text stays valid JSON, but `turnId` and the default `kind` both change from "turn" to
    // "x", so only the hash gives it away. The next update leaves text that cannot be parsed at
    // all.
    db.run(
      "UPDATE runtime_checkpoints SET manifest_json = REPLACE(manifest_json, '\"turn\"', '\"x\"') WHERE id = 'c'",
    );
    db.run("UPDATE runtime_checkpoints SET manifest_json = '{\"cut' WHERE id = 'b'");
    for (const id of ["b", "c"])
      expect(() => store.get(id, "s")).toThrow("RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH");
    expect(listed()).toEqual(["d", "a"]);
    // Damaged checkpoints do not use up the limit: "c" and "b" are passed over and "a" still fills
    // the second place.
    expect(listed(2)).toEqual(["d", "a"]);
    expect(listed(-5)).toEqual(["d"]);

    // The manifest is intact here; the damage shows only when the payload is hashed and compared
    // with its component.
    db.run("UPDATE runtime_checkpoint_component_data SET payload_json = '{}' WHERE checkpoint_id = 'a'");
    expect(() => store.componentData("a", "s")).toThrow("RUNTIME_CHECKPOINT_COMPONENT_HASH_MISMATCH");
    expect(() => store.fork("a", "s", { sessionId: "new", turnId: "turn" })).toThrow(
      "RUNTIME_CHECKPOINT_COMPONENT_HASH_MISMATCH",
    );
    // The failed fork has left no checkpoint in the new conversation.
    expect(store.list("new")).toEqual([]);
  });

  it("is not seen in a manifest whose lists stand in another order", () => {
    const { integrityHash, ...fields } = createRuntimeCheckpointManifest({
      sessionId: "s",
      turnId: "turn",
      components: [fileOf("B", ""), fileOf("a", "")],
    });
    // Creation puts "B" before "a", so the reversed list breaks the usual order. It passes with a
    // hash made over that order and fails with the old one, since order is part of what is hashed.
    const other = { ...fields, components: fields.components.toReversed() };
    expect(verifyRuntimeCheckpointManifest({ ...other, integrityHash: checkpointHash(other) }).ok).toBe(true);
    expect(verifyRuntimeCheckpointManifest({ ...other, integrityHash }).ok).toBe(false);
  });
});

describe("a restore", () => {
  const restore = () =>
    db.get("SELECT status, error, completed_at AS completedAt FROM runtime_checkpoint_restores");

  it("names what it cannot undo, and ends once", () => {
    const undone = { tool: "write", refId: "1", reversible: true, compensationRef: "backup" };
    // Reversible, but without a `compensationRef`, so it counts among what cannot be undone.
    const lost = { tool: "mail", refId: "2", reversible: true };
    committed("c", { components: [fileOf("f", "text")], effects: [undone, lost] });
    // No safety checkpoint is named, so the store makes and commits one itself, with an id derived
    // from that of the restore.
    const { plan, safetyCheckpoint } = store.beginRestore("c", "s", { id: "r" });
    expect(plan).toMatchObject({
      reversibleComponents: [{ refId: "f" }],
      unresolvedEffects: [{ refId: "2" }],
      requiresConfirmation: true,
    });
    expect(safetyCheckpoint).toMatchObject({
      id: "safety_r",
      parentCheckpointId: "c",
      kind: "pre_restore_safety",
      status: "committed",
    });
    // The refusal does not end the restore: the right conversation can still complete it on the
    // next line.
    expect(() => store.completeRestore("r", "other")).toThrow("RUNTIME_CHECKPOINT_RESTORE_STATE_INVALID");
    expect(store.completeRestore("r", "s", { unresolvedEffects: plan.unresolvedEffects }).status).toBe(
      "restored",
    );
    expect(() => store.completeRestore("r", "s")).toThrow("RUNTIME_CHECKPOINT_RESTORE_STATE_INVALID");
    // After the end, completing throws while failing only answers false, and the row below keeps
    // its first outcome.
    expect(store.failRestore("r", "s", "too late")).toBe(false);
    expect(restore()).toEqual({ status: "restored", error: "", completedAt: 1000 });
  });

  it("goes back only with a state to return to", () => {
    committed("target");
    committed("now", { kind: "pre_restore_safety" });
    // The checkpoint to restore is offered as its own safety copy, and its kind is the usual
    // "turn". The refusal must leave no restore row behind.
    expect(() => store.beginRestore("target", "s", { safetyCheckpointId: "target" })).toThrow(
      "RUNTIME_CHECKPOINT_SAFETY_INVALID",
    );
    expect(restore()).toBeUndefined();
    const { restore: started } = store.beginRestore("target", "s", { safetyCheckpointId: "now" });
    // The message is cut from 3000 to 2000 characters, and the given time 7 is used instead of the
    // clock's 1000.
    expect(store.failRestore(started.id, "s", "x".repeat(3000), 7)).toBe(true);
    expect(restore()).toEqual({ status: "failed", error: "x".repeat(2000), completedAt: 7 });
    expect(() => store.completeRestore(started.id, "s")).toThrow("RUNTIME_CHECKPOINT_RESTORE_STATE_INVALID");
  });
});

it("copies a checkpoint with its content into the forked conversation", () => {
  // Has a hash but no payload, so the fork must carry over the gap as well as the content.
  const bare = { type: "tracked_file", refId: "z", hash: "0".repeat(64) };
  committed("c", { components: [fileOf("f", "text"), bare], engineSessionId: "engine", eventSeq: 9 });
  // The engine session is replaced by the given one, while `eventSeq` is taken over from the
  // source.
  const fork = store.fork("c", "s", { sessionId: "new", turnId: "copy", engineSessionId: "engine 2" });
  expect(fork).toMatchObject({
    parentCheckpointId: "c",
    sessionId: "new",
    engineSessionId: "engine 2",
    kind: "fork",
    eventSeq: 9,
    status: "committed",
  });
  expect(store.componentData(fork.id, "new")).toEqual(store.componentData("c", "s"));
  expect(store.componentData(fork.id, "new").map((component) => component.payloadAvailable)).toEqual([
    true,
    false,
  ]);
});
