/* Many pages come without their data, which their scripts load afterwards. Read as they come, each list is empty. */
import { formsIn, tagsIn } from "../../../../shared/web-systems/index.ts";
import { readableText } from "./html.ts";

export const UNFILLED =
  "This page came without any entry. Its scripts may load them, so it does NOT say that there are none. " +
  "Ask another tool of this system that reads the same list, or look at the page in the browser, before you tell the user that there is nothing.";

/** Those with headings. A table around others only lays out the page. */
const TABLE = /<table\b(?:(?!<table\b).)*?<\/table\s*>/gis;

/** What the table's heading cells say, and whether some row has more than one filled cell: "No data" stands alone. */
function listIn(table: string) {
  const cellsOf = (row: string) =>
    row
      .split(/(?=<t[dh]\b)/i)
      .slice(1)
      // Some pages hold the pattern of a row, as "{{order.no}}".
      .map((cell) => ({
        isHeading: /^<th/i.test(cell),
        text: readableText(cell.replace(/\{\{.*?\}\}/gs, "")),
      }))
      .filter(({ text }) => /[^\s|]/.test(text));
  const rows = table.split(/<tr\b/i).map(cellsOf);
  const headings = rows.flat().filter(({ isHeading }) => isHeading);
  return {
    headings: headings.map(({ text }) => text).join(),
    isFilled: rows.some((cells) => cells.length > 1 && cells.some(({ isHeading }) => !isHeading)),
  };
}

const listsIn = (html: string) =>
  [...html.matchAll(TABLE)].map(([table]) => listIn(table)).filter(({ headings }) => headings);

/** Whether the page has a search for all that was asked, and nothing of it in what it says. */
function passesOverSearch(html: string, asked: URLSearchParams): boolean {
  const names = formsIn(html).map((form) =>
    ["input", "select"].flatMap((kind) => tagsIn(form, kind)).map((tag) => tag.get("name")),
  );
  const told = readableText(html).toLowerCase();
  return (
    names.some((fields) => [...asked.keys()].every((name) => fields.includes(name))) &&
    [...asked.values()].every((value) => !told.includes(value.toLowerCase()))
  );
}

/**
 * Whether a page that was asked for a list leaves open what is in it. It does not where the same list has entries once
 * nothing is searched for. `readPage` answers the markup, empty after a failure.
 */
export async function leavesListOpen(
  html: string,
  address: string,
  readPage: (url: string) => Promise<string>,
): Promise<boolean> {
  const lists = listsIn(html);
  const empty = lists.filter(({ isFilled }) => !isFilled);
  const url = new URL(address);
  const asked = new URLSearchParams([...url.searchParams].filter(([, value]) => value));
  const isSearched = asked.size > 0 && passesOverSearch(html, asked);
  if (!/<script\b/i.test(html) || (empty.length === 0 && (lists.length > 0 || !isSearched))) return false;
  url.search = "";
  const whole = asked.size > 0 ? await readPage(url.href) : html;
  if (empty.length === 0) return readableText(whole) === readableText(html);
  const filled = listsIn(whole).filter(({ isFilled }) => isFilled);
  return empty.some(({ headings }) => filled.every((list) => list.headings !== headings));
}
