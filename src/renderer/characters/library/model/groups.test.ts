/*
 * Checks which cards each filter keeps, how cards are sorted and which groups are derived, all on
 * one shared set of six rows. Results are compared as ids joined by blanks, so the order counts as
 * well as the choice. A filter leaves the cards in the order of the rows. The last test checks how
 * names are put into a card's text.
 */
import { expect, test } from "vitest";
import { textOrder } from "../../../../shared/values/index.ts";
import { withNames } from "../../card-text.ts";
import { deriveLibraryGroups, filterLibraryItems, sortLibraryItems } from "./groups.ts";
import { type LibraryRow, normalizeLibraryItem } from "./items.ts";

const compareNames = textOrder("en");
/**
 * Rows without `officialId` become local cards. "soon" cannot be read as a date, so that card
 * counts as never used. The summary of "old" is longer than the searched text may be, yet its tag
 * must still be found.
 */
const rows: LibraryRow[] = [
  { id: "plain", name: "b", officialId: "p", categoryId: "zoo", editorialOrder: 2, tagline: "Feeds Lions" },
  { id: "star", name: "z", officialId: "s", categoryId: "healthcare", editorialOrder: 1, featured: true },
  {
    id: "old",
    name: "a",
    recentlyUsedAt: "2020-01-01T00:00:00Z",
    tags: ["Poetry"],
    summary: "x".repeat(9000),
  },
  { id: "new", name: "c", recentlyUsedAt: "2021-01-01T00:00:00Z" },
  { id: "never", name: "a", recentlyUsedAt: "soon" },
  { id: "gone", name: "g", categoryId: "art", archived: true },
];
const items = rows.map(normalizeLibraryItem);
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(" ");

// "art" keeps nothing because its one card is archived, and an archived card belongs to "archived"
// alone.
test.each([
  [{ groupId: "featured" }, "star old new"],
  [{ groupId: "industry" }, "plain"],
  [{ groupId: "uncategorized" }, "old new never"],
  [{ groupId: "archived" }, "gone"],
  [{ groupId: "art" }, ""],
  [{ source: "official" as const }, "plain star"],
  [{ query: "  LIONS " }, "plain"],
  [{ query: "poetry" }, "old"],
  [{ tag: "POE" }, "old"],
])("the filter %j keeps its cards", (filter, kept) => {
  expect(ids(filterLibraryItems(items, { query: "", tag: "", source: "", groupId: "all", ...filter }))).toBe(
    kept,
  );
});

test.each([
  ["jose", "José"],
  ["الاستاذة", "الأستاذة أمل"],
  ["ميسر", "ميسّر الاجتماعات"],
])("who types %s finds %s", (query, name) => {
  // A local card, so the query is looked for in its folded `searchText` and not by the graded
  // search for official ones.
  const card = normalizeLibraryItem({ id: "it", name, tags: [name] });
  const all = { query: "", tag: "", source: "", groupId: "all" } as const;
  expect(filterLibraryItems([card, ...items], { ...all, query })).toEqual([card]);
  expect(filterLibraryItems([card, ...items], { ...all, tag: query })).toEqual([card]);
});

test("cards stand by their last use, then by the editors' order, then by name", () => {
  // "new" is one year old and "old" two. The rest were never used: "star" and "plain" have
  // editorial orders 1 and 2, and the last two go by name, "a" before "g".
  expect(ids(sortLibraryItems(items, { now: Date.UTC(2022, 0), compareNames }))).toBe(
    "new old star plain never gone",
  );
});

test("unknown categories follow the known ones, which are there also while empty", () => {
  // With no items these are the 4 groups in front, the known categories and the 3 at the end.
  expect(deriveLibraryGroups([], compareNames)).toHaveLength(29);
  const groups = deriveLibraryGroups(items, compareNames).slice(-6);
  expect(groups.map(({ id, count }) => `${id} ${count}`).join(", ")).toBe(
    "uncategorized 3, art 0, zoo 1, my 3, recent 2, archived 1",
  );
});

test.each([
  ["{{char}}是{{user}}的妹妹。", "Mei是你的妹妹。"],
  ["{{ char }} هي أخت {{User}}.", "Mei هي أخت المستخدم."],
  ["{{char}} is {{user}}'s sister.", "Mei is User's sister."],
])("%s names both in the card's own language", (text, shown) => {
  expect(withNames(text, "Mei")).toBe(shown);
});
