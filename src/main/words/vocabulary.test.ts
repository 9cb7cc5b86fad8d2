/*
 * Checks which texts a single entry finds and which it passes over, and what is left of a very
 * long message.
 */
import { expect, test } from "vitest";
import { type Entry, requestEdges, Vocabulary } from "./index.ts";

test.each<[Entry, string[], string[]]>([
  ["fix", ["Fix it", "fixes", "fixing", "请fix一下"], ["prefix", "fixture"]],
  ["api", ["the APIs", "api_key"], ["capital", "apiary"]],
  ["create", ["created", "creating"], ["creature", "recreate"]],
  ["retry", ["retries", "retrying"], ["retrieve"]],
  ["debug", ["debugging"], []],
  ["recent", ["recently"], []],
  ["ui", ["新的UI"], ["build", "uis"]],
  ["sum", ["sums"], ["résumé"]],
  ["=not", ["Not now"], ["noted", "not_found"]],
  ["what is", ["what\n is"], ["whatis"]],
  ["c++", ["in C++17"], ["ccc"]],
  ["修复", ["请修复它"], ["修一下"]],
  ["بحث", ["والبحث"], []],
  [["remove", 8, ["background", "logo"]], ["remove the logo"], ["remove\nlogo", "remove all of the logos"]],
  [["top", /\d+/], ["top10", "Top 5"], ["laptop 5"]],
  [" ", [], ["a b"]],
])("%j", (entry, matching, others) => {
  const words = new Vocabulary([entry]);
  // The filter keeps the order of the texts, so one missed match or one hit among the others
  // breaks the equality.
  expect([...matching, ...others].filter((text) => words.occursIn(text))).toEqual(matching);
});

test("a request before or after a long paste is kept", () => {
  const edges = requestEdges(`Summarize: ${"x".repeat(1e6)} in Arabic`);
  // The head holds 13,989 of the x and the tail 4,990, with a line break between them: 18,980
  // characters, within the 20,000 allowed.
  expect(edges).toMatch(/^Summarize: [x\n]{1,20000} in Arabic$/);
});
