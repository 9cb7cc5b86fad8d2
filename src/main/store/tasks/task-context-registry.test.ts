/*
 * Checks the context registry against a fresh in-memory database for each test. A shared turn and
 * snapshot are stored once and then offered again with small changes, to show what counts as the
 * same snapshot and what is refused. The last test calls the replayability rule directly, without
 * the store.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { registryId, replayabilityFor, TaskContextRegistryStore } from "./index.ts";

let db: Db;
let store: TaskContextRegistryStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  store = new TaskContextRegistryStore(db);
});
afterEach(() => db.close());

const turn = { sessionId: "s", ownerScope: "o", taskId: "t", turnId: "u" };
const snapshot = { sourceFingerprint: "f", sources: { files: [{ path: "/a" }] }, memory: "notes" };

it("keeps the first snapshot of a turn, to the byte", () => {
  const first = store.persistTaskContextSnapshot({ ...turn, snapshot, now: 1 });
  expect(first).toMatchObject({
    ok: true,
    idempotent: false,
    context: {
      registryId: "ctx_f2a262d4763198dd5168a9fe8a237d18e345e3e5",
      snapshot,
      replayability: { mode: "revalidate", reasons: ["PATH_BACKED_SOURCE"] },
      createdAt: 1,
    },
  });
  // The later time is not taken over: the answer still has the creation time 1.
  expect(store.persistTaskContextSnapshot({ ...turn, snapshot, now: 2 })).toEqual({
    ...first,
    idempotent: true,
  });
  const { memory, ...rest } = snapshot;
  // The first variant has the same members in another order. The serialised texts are compared, so
  // even that counts as a different snapshot.
  for (const other of [
    { memory, ...rest },
    { ...snapshot, memory: "other" },
  ])
    expect(store.persistTaskContextSnapshot({ ...turn, snapshot: other })).toEqual({
      ok: false,
      idempotent: false,
      reason: "TASK_CONTEXT_IMMUTABLE",
      context: first.context,
    });
  expect(store.getTaskContextSnapshot("s", "o", "u")).toEqual(first.context);
});

it("keeps the snapshots of two owners apart", () => {
  store.persistTaskContextSnapshot({ ...turn, snapshot });
  expect(store.getTaskContextSnapshot("s", "other", "u")).toBeNull();
  expect(store.persistTaskContextSnapshot({ ...turn, ownerScope: "other", snapshot }).ok).toBe(true);
  // The id the first row was given, passed in explicitly for another turn. The lookup by turn
  // finds nothing, so the insert meets the UNIQUE constraint and throws.
  const taken = registryId({ ...turn, sourceFingerprint: "f" });
  expect(() =>
    store.persistTaskContextSnapshot({ ...turn, turnId: "next", registryId: taken, snapshot }),
  ).toThrow(/UNIQUE/);
});

it("refuses a snapshot that is too large or has no fingerprint", () => {
  // Builds a snapshot whose JSON has exactly the given length. The frame takes 35 characters, all
  // ASCII, so 131,072 bytes need 131,037 letters.
  const ofBytes = (bytes: number) => {
    const frame = { sourceFingerprint: "f", text: "" };
    return { ...frame, text: "x".repeat(bytes - JSON.stringify(frame).length) };
  };
  const reasonFor = (given: object) => store.persistTaskContextSnapshot({ ...turn, snapshot: given }).reason;
  expect(reasonFor(ofBytes(131_073))).toBe("INVALID_TASK_CONTEXT_SNAPSHOT");
  expect(reasonFor({ sources: {} })).toBe("INVALID_TASK_CONTEXT_SNAPSHOT");
  // Exactly 128 KiB is still accepted; one byte more was refused above.
  expect(reasonFor(ofBytes(131_072))).toBeNull();
});

it("can give a context again as it was only when it holds every file's content", () => {
  const verdict = (...files: { contentRef?: string; path?: string }[]) =>
    replayabilityFor({ sources: { files } });
  expect(replayabilityFor({})).toEqual({ mode: "exact", reasons: [] });
  // A file with a content reference counts as held, whether or not it also has a path.
  expect(verdict({ contentRef: "blob", path: "/a" })).toEqual({ mode: "exact", reasons: [] });
  // The empty reference counts as missing. Four files give two reasons, without repeats and in the
  // order of first appearance.
  expect(verdict({ contentRef: "" }, { path: "/a" }, { path: "/b" }, {})).toEqual({
    mode: "revalidate",
    reasons: ["UNRESOLVED_SOURCE", "PATH_BACKED_SOURCE"],
  });
});
