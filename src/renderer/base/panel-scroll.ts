import { $, cssEscape } from "./dom.ts";
import { nextAutoFollowDetachedState, shouldRunScheduledAutoFollow } from "./scroll-geometry.ts";
import { store } from "./store.ts";

/**
 * A conversation's panel follows its newest content until the reader moves away from it. The marks that tell
 * who moved it stand on the panel itself and vanish with it.
 */
const SCROLL_THRESHOLD = 72;
const GESTURE_MS = 1000;
const UPWARD_KEYS = new Set(["PageUp", "ArrowUp", "Home"]);
const DOWNWARD_KEYS = new Set(["PageDown", "ArrowDown", "End"]);

type Panel = HTMLElement | null | undefined;

/** The latest planned follow of each panel. */
const plannedFollows = new WeakMap<HTMLElement, number>();
let followVersion = 0;
let throttledScroll: number | null = null;

export function getActiveMessagesEl(): HTMLElement | null {
  const id = store.get("activeSessionId");
  const named = id
    ? document.querySelector<HTMLElement>(`.session-messages[data-session-id="${cssEscape(id)}"]`)
    : null;
  return named ?? document.querySelector<HTMLElement>(".session-messages.is-active");
}

export function isNearBottom(panel: Panel = getActiveMessagesEl()): boolean {
  return !panel || panel.scrollHeight - panel.scrollTop - panel.clientHeight <= SCROLL_THRESHOLD;
}

const isAtEnd = (panel: HTMLElement): boolean =>
  panel.scrollHeight - panel.scrollTop - panel.clientHeight <= 1;

const seenNearBottom = new WeakMap<HTMLElement, boolean>();

/** The same as last seen. To ask the panel while the page is being drawn would have it laid out once more. */
export const wasNearBottom = (panel: HTMLElement): boolean =>
  seenNearBottom.get(panel) ?? isNearBottom(panel);

export function isUserScrollDetached(panel: Panel = getActiveMessagesEl()): boolean {
  return panel?.dataset.userScrollDetached === "1";
}

function setMark(panel: HTMLElement, mark: "userScrollDetached" | "programmaticScroll", on: boolean): void {
  if (on) panel.dataset[mark] = "1";
  else delete panel.dataset[mark];
}

const isCurrent = (until: string | undefined): boolean => Number(until ?? 0) > Date.now();
const navigationVersion = (panel: HTMLElement): number =>
  Number(panel.dataset.userScrollNavigationVersion ?? 0);

function clearGestures(panel: HTMLElement): void {
  delete panel.dataset.userScrollIntentUntil;
  delete panel.dataset.userScrollUpIntentUntil;
}

function markGesture(panel: HTMLElement): void {
  setMark(panel, "programmaticScroll", false);
  panel.dataset.userScrollIntentUntil = String(Date.now() + GESTURE_MS);
  panel.dataset.userScrollNavigationVersion = String(navigationVersion(panel) + 1);
}

/** Turns following off before the view has moved, so that no planned follow wins against the reader. */
function markUpwardGesture(panel: HTMLElement): void {
  // Where nothing lies above, the gesture moves nothing, and what comes next is still to be followed.
  // The browser may have scrolled all the way up before it tells of the gesture.
  if (panel.scrollTop <= 0 && Number(panel.dataset.lastScrollTop ?? 0) <= 0) return;
  markGesture(panel);
  panel.dataset.userScrollUpIntentUntil = String(Date.now() + GESTURE_MS);
  setMark(panel, "userScrollDetached", true);
}

function markDownwardGesture(panel: HTMLElement): void {
  if (isAtEnd(panel)) return;
  markGesture(panel);
  delete panel.dataset.userScrollUpIntentUntil;
}

function markProgrammaticScroll(panel: HTMLElement): void {
  clearGestures(panel);
  setMark(panel, "programmaticScroll", true);
  requestAnimationFrame(() => setMark(panel, "programmaticScroll", false));
}

/** For code that moves the view on the reader's behalf: call it before scrolling. */
export function detachAutoFollowForUserNavigation(panel: Panel): void {
  if (!panel) return;
  markGesture(panel);
  setMark(panel, "userScrollDetached", true);
  panel.dataset.lastScrollTop = String(panel.scrollTop);
  updateScrollToBottomButton(panel);
}

export function updateScrollToBottomButton(panel: Panel = getActiveMessagesEl()): void {
  const button = $("scrollToBottomBtn");
  if (button && panel) button.hidden = !isUserScrollDetached(panel) && isNearBottom(panel);
}

export function scrollToBottom(force = true, panel: Panel = getActiveMessagesEl()): void {
  if (!panel) return;
  if (force || isNearBottom(panel)) {
    setMark(panel, "userScrollDetached", false);
    markProgrammaticScroll(panel);
    panel.scrollTop = panel.scrollHeight;
    panel.dataset.lastScrollTop = String(panel.scrollTop);
    seenNearBottom.set(panel, true);
  }
  updateScrollToBottomButton(panel);
}

/** Scrolls to the end once content that is being added has its size, unless the reader moved meanwhile. */
export function scrollToBottomAfterLayout(panel: Panel = getActiveMessagesEl(), force = false): void {
  if (!panel) return;
  const scheduledNavigationVersion = navigationVersion(panel);
  const detachedAtSchedule = isUserScrollDetached(panel);
  followVersion += 1;
  const mine = followVersion;
  plannedFollows.set(panel, mine);
  const follow = () => {
    if (plannedFollows.get(panel) !== mine) return;
    const gestureLeft = Number(panel.dataset.userScrollIntentUntil ?? 0) - Date.now();
    if (gestureLeft > 0 && !isUserScrollDetached(panel)) {
      // A click into the text is a gesture too. When it moved nothing, following goes on after it.
      setTimeout(() => {
        const isStillWanted = plannedFollows.get(panel) === mine && !isUserScrollDetached(panel);
        if (isStillWanted) scrollToBottomAfterLayout(panel, true);
      }, gestureLeft);
      return;
    }
    plannedFollows.delete(panel);
    const mayScroll = shouldRunScheduledAutoFollow({
      scheduledNavigationVersion,
      currentNavigationVersion: navigationVersion(panel),
      hasUserScrollIntent: isCurrent(panel.dataset.userScrollIntentUntil),
      detachedAtSchedule,
      detachedNow: isUserScrollDetached(panel),
    });
    if (mayScroll) scrollToBottom(force, panel);
    else updateScrollToBottomButton(panel);
  };
  requestAnimationFrame(() => requestAnimationFrame(follow));
}

/**
 * Keeps the end of the content in sight while more is coming, in the very frame in which it gets taller. What the
 * reader opens in a conversation at rest moves nothing.
 */
export function followGrowth(panel: HTMLElement, content: HTMLElement, isMoreComing: () => boolean): void {
  let known = 0;
  new ResizeObserver(() => {
    const { scrollHeight, scrollTop, clientHeight, dataset } = panel;
    const wasAtEnd = known - scrollTop - clientHeight <= SCROLL_THRESHOLD;
    const growth = scrollHeight - known;
    known = scrollHeight;
    seenNearBottom.set(panel, scrollHeight - scrollTop - clientHeight <= SCROLL_THRESHOLD);
    if (growth <= 0 || !wasAtEnd || isUserScrollDetached(panel) || !isMoreComing()) return;
    if (!isCurrent(dataset.userScrollIntentUntil)) scrollToBottom(true, panel);
    // What opens under the pointer stays there; an answer that goes on meanwhile comes line by line.
    else if (growth <= SCROLL_THRESHOLD) scrollToBottomAfterLayout(panel, true);
  }).observe(content);
}

/** At most one scroll a frame, whoever asks. */
export function scrollToBottomThrottled(force = false, panel?: Panel): void {
  if (throttledScroll !== null) return;
  throttledScroll = requestAnimationFrame(() => {
    throttledScroll = null;
    scrollToBottom(force, panel ?? getActiveMessagesEl());
  });
}

/** What a scroll of the panel means. The browser tells of one only in the next frame; who cannot wait calls this. */
export function notePanelScroll(panel: HTMLElement): void {
  if (!panel.classList.contains("is-active")) return;
  const { dataset } = panel;
  // A panel whose content has become shorter, as when a card is answered, moves up with its end; nobody scrolled.
  const userScrolledUp = panel.scrollTop < Number(dataset.lastScrollTop ?? 0) - 1 && !isAtEnd(panel);
  const nearBottom = isNearBottom(panel);
  seenNearBottom.set(panel, nearBottom);
  const hasUserScrollIntent = isCurrent(dataset.userScrollIntentUntil);
  const upwardUserScrollIntent = isCurrent(dataset.userScrollUpIntentUntil);
  const programmaticScroll = dataset.programmaticScroll === "1";
  const detached = nextAutoFollowDetachedState({
    previousDetached: isUserScrollDetached(panel),
    hasUserScrollIntent,
    upwardUserScrollIntent,
    programmaticScroll,
    userScrolledUp,
    nearBottom,
  });
  setMark(panel, "userScrollDetached", detached);
  if (upwardUserScrollIntent && userScrolledUp) delete dataset.userScrollUpIntentUntil;
  // One gesture moves the view in many small steps; it lasts until they end.
  if (hasUserScrollIntent) dataset.userScrollIntentUntil = String(Date.now() + GESTURE_MS);
  if (!detached && !nearBottom && !hasUserScrollIntent && !programmaticScroll)
    scrollToBottomAfterLayout(panel, true);
  dataset.lastScrollTop = String(panel.scrollTop);
  updateScrollToBottomButton(panel);
}

function bindTouch(panel: HTMLElement): void {
  let lastY: number | null = null;
  const yOf = (event: TouchEvent) => event.touches[0]?.clientY ?? null;
  const onStart = (event: TouchEvent) => {
    markGesture(panel);
    lastY = yOf(event);
  };
  const onMove = (event: TouchEvent) => {
    const y = yOf(event);
    if (y !== null && lastY !== null && y - lastY > 1) markUpwardGesture(panel);
    else if (y !== null && lastY !== null && lastY - y > 1) delete panel.dataset.userScrollUpIntentUntil;
    lastY = y;
  };
  const onEnd = () => {
    lastY = null;
  };
  panel.addEventListener("touchstart", onStart, { passive: true });
  panel.addEventListener("touchmove", onMove, { passive: true });
  panel.addEventListener("touchend", onEnd, { passive: true });
  panel.addEventListener("touchcancel", onEnd, { passive: true });
}

/** Binds a panel's scrolling, once. */
export function bindPanelScroll(panel: HTMLElement): void {
  if (panel.dataset.scrollBound === "1") return;
  panel.dataset.scrollBound = "1";
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && event.deltaY < 0) markUpwardGesture(panel);
    else markDownwardGesture(panel);
  };
  panel.addEventListener("wheel", onWheel, { passive: true });
  panel.addEventListener("pointerdown", () => markGesture(panel), { passive: true });
  // A key can press what opens something, too.
  panel.addEventListener("click", () => markGesture(panel), { passive: true });
  bindTouch(panel);
  panel.addEventListener("scroll", () => notePanelScroll(panel), { passive: true });
  panel.addEventListener("scrollend", () => clearGestures(panel), { passive: true });
}

/** Keys scroll the conversation also while the focus is nowhere; they are the reader's as much as the wheel. */
function markScrollKey(event: KeyboardEvent): void {
  const panel = getActiveMessagesEl();
  const { target } = event;
  if (!panel || !(target instanceof HTMLElement)) return;
  // The view moves to whatever gets the focus, wherever that was before.
  if (event.key === "Tab") markGesture(panel);
  if (target !== document.body && !panel.contains(target)) return;
  if (target.isContentEditable || target.matches("input, textarea, select")) return;
  // What is opened by key grows below the reader's eyes, as under the pointer.
  const isPress = (event.key === " " || event.key === "Enter") && target.matches("button, a, summary");
  if (isPress) markGesture(panel);
  const isSpace = event.key === " " && !isPress;
  if (UPWARD_KEYS.has(event.key) || (isSpace && event.shiftKey)) markUpwardGesture(panel);
  else if (DOWNWARD_KEYS.has(event.key) || isSpace) markDownwardGesture(panel);
}

export function initScrollToBottom(): void {
  document.addEventListener("keydown", markScrollKey, { passive: true });
  $("scrollToBottomBtn")?.addEventListener("click", () => scrollToBottom());
  updateScrollToBottomButton();
}
