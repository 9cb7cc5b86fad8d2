/*
 * Turns key presses in the file list into calls on the `FileBrowser`, which owns the selection.
 * Row movements are tried first, then commands, and whatever single character remains feeds a
 * search by name. The text of that search is shared by all lists.
 */
import type { FileBrowser } from "./file-browser.ts";

/** Letters typed within this time belong to one search. */
const SEARCH_PAUSE_MS = 800;
const PAGE_ROWS = 8;

let search = { text: "", at: 0 };

/** How the keyboard moves through the list of files. */
export function listKeys(browser: FileBrowser): (event: KeyboardEvent) => void {
  return (event) => {
    if (event.altKey || event.isComposing) return;
    const isCommand = event.ctrlKey || event.metaKey;
    const target = isCommand ? null : targetRow(event.key, browser);
    if (target !== null) {
      event.preventDefault();
      browser.select(target, event.shiftKey ? "range" : "only");
    } else if (isCommand && event.key.toLowerCase() === "a" && browser.request.multiple) {
      event.preventDefault();
      // Sets the anchor to row 0, from which the range then grows to the last row.
      browser.select(0, "only");
      browser.select(browser.rows.length - 1, "range");
    } else if (event.key === "Enter" && !isCommand) {
      event.preventDefault();
      void browser.activate(browser.selection.active);
    } else if (event.key === "Backspace") {
      event.preventDefault();
      void browser.goUp();
    } else if (event.key === " " && search.text === "") {
      event.preventDefault();
      browser.select(browser.selection.active, "toggle");
    } else if (event.key.length === 1 && !isCommand) {
      event.preventDefault();
      // Without a match the row is -1, which `select` ignores, so the selection stays.
      browser.select(findRow(event, browser), "only");
    }
  };
}

function targetRow(key: string, { rows, selection }: FileBrowser): number | null {
  const last = rows.length - 1;
  // With nothing active (-1), ArrowDown gives row 0 and so does ArrowUp. In 95 rows, PageDown from
  // 90 gives 98, cut to 94.
  const clamp = (row: number) => Math.max(0, Math.min(last, row));
  switch (key) {
    case "ArrowDown":
      return clamp(selection.active + 1);
    case "ArrowUp":
      return clamp(selection.active - 1);
    case "PageDown":
      return clamp(selection.active + PAGE_ROWS);
    case "PageUp":
      return clamp(selection.active - PAGE_ROWS);
    case "Home":
      return 0;
    case "End":
      return last;
    default:
      return null;
  }
}

/** The first row whose name begins with what was typed lately; -1 when there is none. */
function findRow(event: KeyboardEvent, { rows }: FileBrowser): number {
  const isContinued = event.timeStamp - search.at < SEARCH_PAUSE_MS;
  // Each key renews the time: "d" and 300 ms later "o" look for "do", but after 900 ms for "o"
  // alone.
  search = { text: (isContinued ? search.text : "") + event.key.toLowerCase(), at: event.timeStamp };
  return rows.findIndex((entry) => entry.name.toLowerCase().startsWith(search.text));
}
