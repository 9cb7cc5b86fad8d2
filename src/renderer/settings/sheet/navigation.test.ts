/*
 * Checks, on a short list of pages with two shared items, which page an id leads to and what an
 * item is called when some pages are not offered.
 */
import { expect, test } from "vitest";
import { navigationOf, normalizeSettingsPage } from "./navigation.ts";

const PAGES = [
  { id: "general" },
  { id: "account" },
  { id: "usage", item: "account" },
  { id: "feedback", item: "help" },
  { id: "about", item: "help", opensItem: true as const },
];
const without = (off: string[]) => PAGES.filter(({ id }) => !off.includes(id));

// In the first row "help" is no page but an item, and its opensItem page answers for it; in the
// fifth no page of the item is left, so the result is undefined.
test.each([
  ["help", [], "about"],
  ["feedback", [], "feedback"],
  ["account", ["account"], "usage"],
  ["usage", ["usage"], "account"],
  ["usage", ["account", "usage"], undefined],
  ["nowhere", [], undefined],
])("asking for %s without %j leads to %s", (id, off, page) => {
  expect(normalizeSettingsPage(id, PAGES, without(off))?.id).toBe(page);
});

test("a shared item is named after the page that stands in for its own", () => {
  const names = (off: string[]) => navigationOf(without(off)).map(({ nameId }) => nameId);
  expect(names([])).toEqual(["general", "account", "help"]);
  expect(names(["account"])).toEqual(["general", "usage", "help"]);
});
