/*
 * Feeds leavesListOpen a page as first loaded, plus the markup that the same address gives without
 * its search, and checks whether the result is left open. The function fetches nothing itself, so
 * a stub that answers the whole page stands in for the network. Both layouts are covered: tables,
 * judged by headings and filled rows, and cards, judged by their text alone.
 */
import { expect, it } from "vitest";
import { leavesListOpen } from "./unfilled-list.ts";

/**
 * Both parameter names are fields of FORM, which is what makes the cards count as searched.
 */
const URL = "https://erp.example.test/orders?supplier=Mill&page=1";
const FORM = "<form><input name=supplier><input name=page><button>Find</button></form>";
const SCRIPT = "<script src=/app.js></script>";
const list = (rows: string) =>
  `${FORM}<table><thead><tr><th>No<th>Supplier</thead><tbody>${rows}</tbody></table>${SCRIPT}`;
const ROW = "<tr><td>PO1<td>Harbour Foods";
/**
 * Without a table no list is found, so the verdict rests on comparing the readable text of both
 * pages.
 */
const cards = (found: string) => `${FORM}<div id=list>${found}</div>${SCRIPT}`;

it.each<[what: string, page: string, whole: string, isOpen: boolean]>([
  ["a list that has rows once nothing is searched for", list(""), list(ROW), false],
  ["a list with a notice, where the whole one has rows", list("<tr><td colspan=2>No data"), list(ROW), false],
  ["a list that never has a row", list(""), list(""), true],
  [
    "a list with the pattern of its rows",
    list("<tr><td>{{no}}<td>{{name}}"),
    list("<tr><td>{{no}}<td>{{name}}"),
    true,
  ],
  ["a list whose whole page fails", list(""), "", true],
  ["a list with rows", list(ROW), "", false],
  ["an empty list on a page without scripts", list("").replace(SCRIPT, ""), "", false],
  ["cards that no search changes", cards(""), cards(""), true],
  ["cards that a search has removed", cards(""), cards("<p>PO1 Harbour Foods"), false],
  ["cards that all fit the search", cards("<p>PO1 Old Mill"), cards("<p>PO1 Old Mill"), false],
])("tells an empty result from a page without its data: %s", async (_what, page, whole, isOpen) => {
  expect(await leavesListOpen(page, URL, async () => whole)).toBe(isOpen);
});
