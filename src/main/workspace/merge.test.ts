/*
 * Merges two changes of one base in both orders, as the result must not depend on whose comes
 * first.
 */
import { expect, test } from "vitest";
import { mergeTexts } from "./merge.ts";

test.each([
  ["the same line below a changed one comes once", "a b c", "a B new c", "a b new c", "a B new c"],
  ["the same line above a changed one comes once", "a b c", "a new b c", "a new B c", "a new B c"],
  ["different lines all come", "a b c", "a B new c", "a b other c", "a B new other c"],
])("of two changes beside each other, %s", (_what, before, one, other, merged) => {
  const [base, ...versions] = [before, one, other].map((words) => Buffer.from(words.replaceAll(" ", "\n")));
  for (const [first, second] of [versions, versions.toReversed()])
    expect(mergeTexts(base as Buffer, first as Buffer, second as Buffer)?.toString()).toBe(
      merged.replaceAll(" ", "\n"),
    );
});
