import { expect, it } from "vitest";
import { findUsersParts, type MarkedChange } from "./alike-changes.ts";

const MINUTE_MS = 60_000;

/** A minute lies between any two of them. */
const changesOf = (kind: string, count: number): MarkedChange[] =>
  Array.from({ length: count }, (_, index) => ({
    ...{ location: `${kind} ${index}`, changedAt: index * MINUTE_MS, marks: [kind] },
    ...{ hasWords: false, isNew: kind.startsWith("new"), isTold: false },
  }));

it.each([
  ["two new files of one kind", changesOf("new *.pdf", 2), "perhaps"],
  ["one new file", changesOf("new *.pdf", 1), "unclear"],
  ["many that were there", changesOf("changed *.pdf", 6), "perhaps"],
  ["a few that were there, as somebody saves them by hand", changesOf("changed *.xlsx", 2), "unclear"],
  [
    "one text, changed as the command says",
    changesOf("changed *.txt", 1).map((one) => ({ ...one, hasWords: true, isTold: true })),
    "perhaps",
  ],
] as const)("tells whose a slow program's files are by what they are: %s", (_, changes, part) => {
  const others = changesOf("new *.csv", 1);
  const parts = findUsersParts([...changes, ...others]);
  expect([...parts.values()]).toEqual([...changes.map(() => part), "unclear"]);
});
