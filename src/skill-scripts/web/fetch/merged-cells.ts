import type { Page, PageElement } from "./page-types.ts";

/** Of HTML: more than is printed of a page. A hostile one could ask for millions of cells. */
const MAX_ADDED_CHARACTERS = 500_000;

const spanOf = (cell: PageElement, name: "colspan" | "rowspan"): number =>
  Math.max(1, Number.parseInt(cell.getAttribute(name) ?? "", 10) || 1);

/** Markdown has no merged cells: without the places that one covers, the figures behind it stand below other headings. */
export function fillMergedCells(page: Page): void {
  let room = MAX_ADDED_CHARACTERS;
  const copyOf = (cell: PageElement): PageElement => {
    room -= cell.outerHTML.length;
    return cell.cloneNode(true) as PageElement;
  };

  const fill = (rows: readonly PageElement[]) => {
    let fromAbove = new Map<number, { cell: PageElement; rows: number }>();
    for (const [index, row] of rows.entries()) {
      if (row.parentNode !== rows[index - 1]?.parentNode) fromAbove = new Map();
      const own = [...row.children];
      // It is a heading or a note for the whole width.
      const isAlone = own.length === 1 && fromAbove.size === 0;
      const below: typeof fromAbove = new Map();
      const filled: PageElement[] = [];
      while ((own.length > 0 || fromAbove.size > 0) && room > 0) {
        const covering = fromAbove.get(filled.length);
        if (covering) {
          fromAbove.delete(filled.length);
          if (covering.rows > 1) below.set(filled.length, { ...covering, rows: covering.rows - 1 });
          filled.push(copyOf(covering.cell));
          continue;
        }
        const cell = own.shift();
        if (!cell) {
          filled.push(page.createElement("td"));
          continue;
        }
        const [columns, height] = [isAlone ? 1 : spanOf(cell, "colspan"), spanOf(cell, "rowspan")];
        cell.removeAttribute("colspan");
        cell.removeAttribute("rowspan");
        // One figure for two regions may be their sum.
        const isShared = columns * height > 1 && filled.length > 0 && cell.localName === "td";
        if (isShared && /\d/.test(cell.textContent ?? "")) cell.append(" (merged cell)");
        // Two merged cells may claim the same place.
        for (let column = 0; column < columns && room > 0 && !fromAbove.has(filled.length); column += 1) {
          if (height > 1) below.set(filled.length, { cell, rows: height - 1 });
          filled.push(column === 0 ? cell : copyOf(cell));
        }
      }
      row.replaceChildren(...filled, ...own);
      fromAbove = below;
    }
  };

  for (const table of page.querySelectorAll("table")) {
    if (!table.querySelector("[colspan], [rowspan]") || table.querySelector("table")) continue;
    const rows = [...table.querySelectorAll("tr")];
    // Others stay HTML, and some of them hold the page's layout.
    const hasHead = rows[0]?.closest("thead") || [...(rows[0]?.children ?? [])].every(isHeading);
    if (hasHead) fill(rows);
  }
}

const isHeading = ({ localName }: PageElement): boolean => localName === "th";
