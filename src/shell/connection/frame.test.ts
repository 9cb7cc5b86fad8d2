/*
 * Checks that decodeFrame refuses well-formed JSON whose message has a wrong field, an unknown
 * kind or is null.
 */
import { expect, test } from "vitest";
import { decodeFrame } from "./frame.ts";

test.each([
  { kind: "notice", scope: "app", name: { toString: 1 }, args: [] },
  { kind: "notice", scope: "other", name: "a", args: [] },
  { kind: "request", id: 1, scope: "app", name: "a", args: 5 },
  { kind: "request", id: {}, scope: "shell", name: "a", args: [] },
  { kind: "failure", id: 1, reason: { toString: 1 } },
  { kind: "other", id: 1 },
  null,
])("a frame with %j is refused before anything reads it", (message) => {
  // The string given to toThrow need only be part of the error's message.
  expect(() => decodeFrame(JSON.stringify({ message }))).toThrow("no request, answer or notice");
});
