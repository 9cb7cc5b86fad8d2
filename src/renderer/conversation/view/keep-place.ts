import { isNearBottom, isUserScrollDetached, scrollToNewest } from "../../base/index.ts";
import { isShown, type SessionView } from "./session-panels.ts";

/** How far into an article the reader's place is looked for: an article, a part of it, a paragraph. */
const DEPTH = 4;

/** Changes a panel's list under a reader who keeps the place, be it the end or anywhere above. */
export function changeList(view: SessionView, change: () => void): void {
  const { panel, list } = view;
  if (!isShown(view)) {
    change();
    return;
  }
  const follows = !isUserScrollDetached(panel) && isNearBottom(panel);
  const marks = follows ? [] : placesAtTop(panel, list);
  change();
  if (follows) {
    scrollToNewest(panel);
    return;
  }
  // What was replaced is gone; the part of the page around it is still there.
  const mark = marks.find(({ element }) => element.isConnected);
  const moved = mark ? mark.element.getBoundingClientRect().top - mark.top : 0;
  if (Math.abs(moved) >= 1) panel.scrollTop += moved;
}

interface Mark {
  readonly element: Element;
  readonly top: number;
}

/** What the reader sees at the panel's upper edge, the innermost part first. */
function placesAtTop(panel: HTMLElement, list: HTMLElement): Mark[] {
  const edge = panel.getBoundingClientRect().top;
  const marks: Mark[] = [];
  let parent: Element = list;
  while (marks.length < DEPTH) {
    const element = firstBelow(parent.children, edge);
    if (!element) break;
    marks.unshift({ element, top: element.getBoundingClientRect().top });
    parent = element;
  }
  return marks;
}

/** The first of elements that stand below each other to reach over the edge. */
function firstBelow(elements: HTMLCollection, edge: number): Element | null {
  let low = 0;
  let high = elements.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    const { bottom } = elements[middle]?.getBoundingClientRect() ?? { bottom: 0 };
    if (bottom > edge) high = middle;
    else low = middle + 1;
  }
  return elements[low] ?? null;
}
