import { createLatest, detachAutoFollowForUserNavigation, elementScrollTargetTop } from "../base/index.ts";

const GLIDE_MS = 180;
/** Answers get their true size when they come near the screen. The message is held in its place meanwhile. */
const HOLD_MS = 200;
const GESTURES = ["wheel", "touchstart", "pointerdown", "keydown"];

const scrolls = createLatest();

/** An element, or the range of some words. */
type Place = Pick<Element, "getBoundingClientRect">;

/** Moves a panel to one of its messages on the reader's behalf: new content does not pull it away again. */
export function scrollPanelToElement(panel: HTMLElement, element: Place): void {
  const isLatest = scrolls.begin();
  const gestures = new AbortController();
  const { signal } = gestures;
  for (const type of GESTURES)
    addEventListener(type, () => gestures.abort(), { signal, passive: true, capture: true });

  detachAutoFollowForUserNavigation(panel);
  const distance = targetTop(panel, element) - panel.scrollTop;
  // However far the way, only its last stretch is shown.
  const stretch = Math.sign(distance) * Math.min(Math.abs(distance), panel.clientHeight);
  const glideMs = matchMedia("(prefers-reduced-motion: reduce)").matches ? 0 : GLIDE_MS;
  const start = performance.now();
  const step = () => {
    if (signal.aborted || !isLatest() || !panel.isConnected) return gestures.abort();
    const passed = performance.now() - start;
    const left = passed < glideMs ? (1 - passed / glideMs) ** 3 : 0;
    panel.scrollTop = targetTop(panel, element) - stretch * left;
    if (passed < glideMs + HOLD_MS) requestAnimationFrame(step);
    else gestures.abort();
  };
  step();
}

function targetTop(panel: HTMLElement, element: Place): number {
  const { scrollTop, scrollHeight, clientHeight } = panel;
  return elementScrollTargetTop({
    panelTop: panel.getBoundingClientRect().top,
    elementTop: element.getBoundingClientRect().top,
    scrollTop,
    scrollHeight,
    clientHeight,
  });
}
