/*
 * Stored messages in older shapes are gzipped and sent through `unpackEnvelope`, and the result is
 * compared with today's form. The table covers fields of the turn record; the two tests after it
 * cover the message around the record and a message that must come through unchanged. Values of a
 * wrong kind are expected to be left out rather than to raise an error.
 */
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { aDraftCard, aFileChange, aUsage } from "../../../shared/records/records-fixture.ts";
import { unpackEnvelope } from "./envelope.ts";

const read = (stored: object) =>
  unpackEnvelope({ id: "m", role: "assistant", preview: "", envelope: gzipSync(JSON.stringify(stored)) });

const notice = { code: "x", level: "warning" };
const told = { type: "engine.notice", payload: { notice } };

test.each([
  ["a notice by itself", { notices: [notice] }, { notices: [told] }],
  ["a notice beside its time", { notices: [{ ts: 7, notice }] }, { notices: [{ ...told, ts: 7, notice }] }],
  [
    "a process event in its event",
    { processEvents: [{ payload: { summary: "s" } }] },
    { processEvents: [{ summary: "s" }] },
  ],
  ["times as texts", { startedAt: "1970-01-01T00:00:05Z", endedAt: "never" }, { startedAt: 5000 }],
  [
    "a change without its lines",
    { fileChanges: [{ filePath: "a" }] },
    { fileChanges: [{ filePath: "a", fileName: "", toolId: "", diff: [] }] },
  ],
  [
    "values of other kinds",
    { tools: [null, { id: "a" }], timeline: "none", terminal: "done", durationMs: "5", meta: [] },
    { tools: [{ id: "a" }] },
  ],
])("a record with %s is read in today's form", (_what, stored, current) => {
  // `toEqual` passes over keys whose value is undefined. The first row needs that: a notice stored
  // without a time comes back with `ts: undefined`.
  expect(read({ record: stored }).record).toEqual(current);
});

test("a message takes its time from an earlier field, and loses what is no file", () => {
  expect(read({ createdAt: 5000, files: ["a", { name: "b" }] })).toMatchObject({
    timestamp: "1970-01-01T00:00:05.000Z",
    files: [{ name: "b" }],
  });
});

test("a message of today is read as it was written, with what a later version may have added", () => {
  // The upgrade skips null, so `taskRun` stays, and `later` stays because no upgrade names it.
  const meta = { terminal: "turn.failed", scheduledDraft: aDraftCard(), taskRun: null, later: 1 };
  const record = {
    startedAt: 5,
    durationMs: null,
    usage: aUsage(1, 2),
    notices: [told],
    fileChanges: [aFileChange()],
    meta,
  };
  const message = {
    id: "m",
    role: "assistant",
    content: "a",
    timestamp: "1970-01-01T00:00:05.000Z",
    meta,
    record,
  };
  expect(read(message)).toStrictEqual(message);
});
