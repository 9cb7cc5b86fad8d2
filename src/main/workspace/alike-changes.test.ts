/*
 * Checks that files changed too far apart in time to count as alike are judged by their words and
 * by what the command says.
 */
import { expect, it } from "vitest";
import { findUsersParts, type MarkedChange } from "./alike-changes.ts";

const MINUTE_MS = 60_000;

/** A minute lies between any two of them. */
const changesOf = (marks: readonly string[], more: Partial<MarkedChange> = {}): MarkedChange[] =>
  Array.from({ length: 2 }, (_, index) => ({
    ...{ location: `${marks} ${index}`, changedAt: index * MINUTE_MS, marks, isTold: false },
    ...more,
  }));

it.each([
  ["letters in Word", changesOf([]), "perhaps"],
  ["texts, as somebody saves them by hand", changesOf(["+rent"]), "unclear"],
  ["texts, changed as the command says", changesOf(["+rent"], { isTold: true }), "perhaps"],
] as const)("tells whose a slow program's files are by what they are: %s", (_, changes, part) => {
  // The first of these has the same time as the first of `changes` but another mark, so neither
  // makes the other look like a program's work.
  const others = changesOf(["+mine"]);
  const parts = findUsersParts([...changes, ...others]);
  expect([...parts.values()]).toEqual([part, part, "unclear", "unclear"]);
});
