import { detachAutoFollowForUserNavigation, elementScrollTargetTop } from "../base/index.ts";

/** Moves a panel to one of its messages on the reader's behalf: new content does not pull it away again. */
export function scrollPanelToElement(panel: HTMLElement, element: Element): void {
  const { scrollTop, scrollHeight, clientHeight } = panel;
  const top = elementScrollTargetTop({
    panelTop: panel.getBoundingClientRect().top,
    elementTop: element.getBoundingClientRect().top,
    scrollTop,
    scrollHeight,
    clientHeight,
  });
  detachAutoFollowForUserNavigation(panel);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  panel.scrollTo({ top, behavior: isCalm ? "instant" : "smooth" });
}
