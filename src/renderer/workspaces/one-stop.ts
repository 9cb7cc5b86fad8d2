const ROWS = ".project-header, .session-item";

const isShown = (row: Element): boolean => !row.closest("[hidden]");

/**
 * The tree is one stop for the Tab key, however many rows it has: the row that had the focus last, or that of the
 * conversation on screen. From there the arrow keys go on. Answers a function that brings the rows up to date.
 */
export function keepOneStop(tree: HTMLElement): () => void {
  let latest: Element | null = null;
  const update = () => {
    const rows = [...tree.querySelectorAll(ROWS)];
    const active = rows.find((row) => row.matches(".active") && isShown(row));
    const stop = latest && rows.includes(latest) && isShown(latest) ? latest : (active ?? rows.find(isShown));
    for (const row of rows)
      for (const button of row.querySelectorAll("button")) button.tabIndex = row === stop ? 0 : -1;
  };
  tree.addEventListener("focusin", ({ target }) => {
    const row = target instanceof Element ? target.closest(ROWS) : null;
    if (!row || row === latest) return;
    latest = row;
    update();
  });
  return update;
}
