import morphdom from "morphdom";

/** The attribute of an element whose rows are drawn apart from it. A patch leaves its children alone. */
export const ROWS_MARK = "data-long-block";

/** What each group of rows in such an element was drawn from, and how many nodes it is. */
export const drawnRows = new WeakMap<Element, { source: string; manner: unknown; nodes: number }[]>();

/**
 * Makes the children of a host, from one of them on, equal to new ones; all up to `until`, or to the end. What is
 * equal already stays as it is: it is neither painted nor loaded again, and a selection in it holds.
 */
export function patchChildren(
  host: HTMLElement,
  fresh: readonly ChildNode[],
  { from, until }: { from: number; until: ChildNode | null },
): void {
  let present = host.childNodes[from] ?? null;
  for (const node of fresh) {
    if (!present || present === until) {
      host.insertBefore(node, until);
      continue;
    }
    const next: ChildNode | null = present.nextSibling;
    patchNode(present, node);
    present = next;
  }
  while (present && present !== until) {
    const next: ChildNode | null = present.nextSibling;
    present.remove();
    present = next;
  }
}

function patchNode(present: ChildNode, fresh: ChildNode): void {
  if (present instanceof HTMLElement && fresh instanceof HTMLElement && present.tagName === fresh.tagName)
    morphdom(present, fresh, { onBeforeElUpdated, onBeforeElChildrenUpdated });
  else if (!present.isEqualNode(fresh)) present.replaceWith(fresh);
}

function onBeforeElChildrenUpdated(present: HTMLElement, fresh: HTMLElement): boolean {
  if (fresh.hasAttribute(ROWS_MARK)) return false;
  drawnRows.delete(present);
  return true;
}

/** Two copies of a drawing differ in their ids only. */
const isSameDrawing = (present: Element, fresh: Element): boolean =>
  fresh.matches("[data-diagram]:has(> svg)") &&
  present.matches(":has(> svg)") &&
  present.getAttribute("data-diagram") === fresh.getAttribute("data-diagram");

function onBeforeElUpdated(present: HTMLElement, fresh: HTMLElement): boolean {
  if (isSameDrawing(present, fresh)) return false;
  if (
    present instanceof HTMLDetailsElement &&
    fresh instanceof HTMLDetailsElement &&
    isSameBlock(present, fresh)
  )
    fresh.open = present.open;
  return !present.isEqualNode(fresh);
}

/** What the user opened stays open, also while the code in it still grows. */
function isSameBlock(present: HTMLDetailsElement, fresh: HTMLDetailsElement): boolean {
  const [before, after] = [present, fresh].map(
    (block) => block.querySelector("pre > code") ?? block.querySelector("summary"),
  );
  return Boolean(before && after?.textContent.startsWith(before.textContent.trimEnd()));
}
