/*
 * Checks the merging of bound books on input that went through the real normalizer, so ids such as
 * "entry-0" arise as they do in use. The cases cover precedence, repeats, renaming and shared
 * keys.
 */
import { expect, it } from "vitest";
import { mergeWorldBooks, normalizeWorldBookCanonical } from "./index.ts";

const book = (scope: string, ...entries: object[]) => ({
  scope,
  revision: { canonical: normalizeWorldBookCanonical({ name: scope, entries }) },
});

it("lets the nearer scope win an author's id, and orders unknown scopes by code units", () => {
  const books = ["a", "global", "B", "chat"].map((scope) =>
    book(scope, { id: "intro", content: scope }, { id: scope }),
  );
  // The null and the book without a revision are dropped before sorting.
  const units = mergeWorldBooks([null, { scope: "persona" }, ...books]);
  // "B" comes before "a" because its code unit is 66 against 97.
  expect(units.map(({ entryId }) => entryId)).toEqual(["intro", "chat", "global", "B", "a"]);
  expect(units[0]?.content).toBe("chat");
});

it("keeps different entries that share a positional id, each under an id of its own", () => {
  const units = mergeWorldBooks(
    ["a", "b", "c", "b"].map((content) => book("chat", { content }, { id: "1", content })),
  );
  expect(units.map(({ content }) => content).join("")).toBe("aabbcc");
  expect(units.slice(0, 4).map(({ entryId }) => entryId)).toEqual(["entry-0", "1", "chat:entry-0", "chat:1"]);
  // The third book finds "chat:entry-0" and "chat:1" taken as well, so its units get their place
  // as a suffix: "chat:entry-0:4" and "chat:1:5".
  expect(new Set(units.map(({ entryId }) => entryId)).size).toBe(6);
});

it("leaves out what the author switched off", () => {
  const units = mergeWorldBooks([
    book("chat", { enabled: false }, { content: "@@dont_activate" }, { content: "on" }),
  ]);
  // The id keeps the place from normalizing, while `order` counts only the entries that remain.
  expect(units).toEqual([{ scope: "chat", entryId: "entry-2", content: "on", order: 0, activationKeys: [] }]);
});

it("drops an entry whose key is taken only under the keyed strategy", () => {
  const keyed = (id: string, ...primaryKeys: string[]) => ({ id, activation: { primaryKeys } });
  const books = [
    book("chat", keyed("a", "dragon", "cave")),
    book("character", keyed("b", "cave"), keyed("c")),
  ];
  expect(mergeWorldBooks(books, "keyed").map(({ entryId }) => entryId)).toEqual(["a", "c"]);
  expect(mergeWorldBooks(books)).toHaveLength(3);
});
