import { $, cssEscape } from "./dom.ts";
import { nextAutoFollowDetachedState, shouldRunScheduledAutoFollow } from "./scroll-geometry.ts";
import { store } from "./store.ts";

/**
 * A conversation's panel follows its newest content until the reader moves away from it. The marks that tell
 * who moved it stand on the panel itself and vanish with it.
 */
const SCROLL_THRESHOLD = 72;
/** So much of an answer stays in sight above a tall card. */
const ANSWER_END = 140;
const GESTURE_MS = 1000;
/** How often a follow that waits for a held pointer looks whether it was let go. */
const HELD_PAUSE_MS = 200;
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

const fromEnd = (panel: HTMLElement, height = panel.scrollHeight): number =>
  height - panel.scrollTop - panel.clientHeight;

export function isNearBottom(panel: Panel = getActiveMessagesEl()): boolean {
  return !panel || fromEnd(panel) <= SCROLL_THRESHOLD;
}

const isAtEnd = (panel: HTMLElement): boolean => fromEnd(panel) <= 1;

/** What the reader does with the wheel, a key or the pointer. The next gesture replaces it. */
interface Gesture {
  readonly isDownward: boolean;
  hasMovedPanel: boolean;
  /** Its scroll may still be to come, however long the page is too busy for it. */
  isAwaited: boolean;
}

interface PanelView {
  isNearBottom?: boolean;
  /** The height of the content as it was on screen: what came since then, nobody has seen. */
  shownHeight?: number;
  /** The height of the content when `lastScrollTop` was noted. */
  notedHeight?: number;
  /** When the reader last opened or closed a part of the content. */
  openedAt?: number;
  /** A pointer is held down on the panel, as on the scroll bar or while text is selected. */
  isHeld?: boolean;
  gesture?: Gesture;
  /** The reader has done something here, so that the view no longer stands only where the page has put it. */
  isInUse?: boolean;
}

const views = new WeakMap<HTMLElement, PanelView>();

function viewOf(panel: HTMLElement): PanelView {
  const view = views.get(panel) ?? {};
  views.set(panel, view);
  return view;
}

/** The same as last seen. To ask the panel while the page is being drawn would have it laid out once more. */
export const wasNearBottom = (panel: HTMLElement): boolean =>
  viewOf(panel).isNearBottom ?? isNearBottom(panel);

export function isUserScrollDetached(panel: Panel = getActiveMessagesEl()): boolean {
  return panel?.dataset.userScrollDetached === "1";
}

/** A reader who does not follow the newest content has this before their eyes. */
export function isBeingRead(element: HTMLElement): boolean {
  const panel = element.closest<HTMLElement>(".session-messages.is-active");
  if (!panel || !isUserScrollDetached(panel)) return false;
  const [shown, { top, bottom }] = [panel.getBoundingClientRect(), element.getBoundingClientRect()];
  return bottom > shown.top && top < shown.bottom;
}

function setMark(panel: HTMLElement, mark: "userScrollDetached" | "programmaticScroll", on: boolean): void {
  if (on) panel.dataset[mark] = "1";
  else delete panel.dataset[mark];
}

/** Later scrolling is measured from here. */
function notePlace(panel: HTMLElement): void {
  panel.dataset.lastScrollTop = String(panel.scrollTop);
  viewOf(panel).notedHeight = panel.scrollHeight;
}

const isCurrent = (until: string | undefined): boolean => Number(until ?? 0) > Date.now();

const isOpening = (panel: HTMLElement): boolean => Date.now() - (viewOf(panel).openedAt ?? 0) < GESTURE_MS;

function isGestureCurrent(panel: HTMLElement): boolean {
  const { isHeld, gesture } = viewOf(panel);
  return isHeld || gesture?.isAwaited || isCurrent(panel.dataset.userScrollIntentUntil);
}

const navigationVersion = (panel: HTMLElement): number =>
  Number(panel.dataset.userScrollNavigationVersion ?? 0);

function clearGestures(panel: HTMLElement): void {
  delete panel.dataset.userScrollIntentUntil;
  delete panel.dataset.userScrollUpIntentUntil;
}

function markGesture(panel: HTMLElement, isDownward = false): void {
  setMark(panel, "programmaticScroll", false);
  panel.dataset.userScrollIntentUntil = String(Date.now() + GESTURE_MS);
  panel.dataset.userScrollNavigationVersion = String(navigationVersion(panel) + 1);
  const gesture: Gesture = { isDownward, hasMovedPanel: false, isAwaited: true };
  Object.assign(viewOf(panel), { gesture, isInUse: true });
  const endWait = () => {
    gesture.isAwaited = false;
  };
  requestAnimationFrame(() => requestAnimationFrame(endWait));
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
  if (isNearBottom(panel)) {
    // Perhaps nothing will move, so that no scroll tells that the reader wants to go on with what comes.
    setMark(panel, "userScrollDetached", false);
    updateScrollToBottomButton(panel);
    return;
  }
  markGesture(panel, true);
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
  notePlace(panel);
  updateScrollToBottomButton(panel);
}

export function updateScrollToBottomButton(panel: Panel = getActiveMessagesEl()): void {
  const button = $("scrollToBottomBtn");
  if (button && panel) button.hidden = !isUserScrollDetached(panel) && isNearBottom(panel);
}

/** To the very end, for whoever wants to be there. */
export function scrollToBottom(force = true, panel: Panel = getActiveMessagesEl()): void {
  if (!panel) return;
  if (force || isNearBottom(panel)) {
    viewOf(panel).isInUse = true;
    goToEnd(panel);
  } else updateScrollToBottomButton(panel);
}

function goToEnd(panel: HTMLElement): void {
  setMark(panel, "userScrollDetached", false);
  markProgrammaticScroll(panel);
  panel.scrollTop = panel.scrollHeight;
  notePlace(panel);
  viewOf(panel).isNearBottom = true;
  updateScrollToBottomButton(panel);
}

/**
 * How far the view may go by itself: until the answer's beginning is at the upper edge, and on until the first card below it is
 * whole, since the answer may speak of its buttons. Such cards have `data-below-answer`. Null where none comes last.
 */
function endOfReading(panel: HTMLElement): number | null {
  const { clientHeight, scrollHeight, scrollTop } = panel;
  const last = panel.lastElementChild?.lastElementChild;
  let answer = last;
  while (answer?.hasAttribute("data-below-answer")) answer = answer.previousElementSibling;
  const card = answer?.nextElementSibling;
  if (!answer || !card) return null;
  const { top, bottom } = answer.getBoundingClientRect();
  const start = panel.getBoundingClientRect().top - scrollTop;
  const all = scrollHeight - (bottom - start);
  // Small cards are rows of one list.
  const first =
    card === last ? all : Math.max(card.getBoundingClientRect().bottom - bottom, clientHeight / 2);
  const shown = Math.min(first, all, clientHeight - ANSWER_END);
  return Math.max(top - start, bottom - start + shown - clientHeight);
}

/** To the end, unless the cards there would push the answer that they belong to out of sight before it was read. */
export function scrollToNewest(panel: Panel = getActiveMessagesEl()): void {
  if (!panel) return;
  const { scrollTop, scrollHeight, clientHeight } = panel;
  const place = endOfReading(panel);
  const { isInUse } = viewOf(panel);
  const isPassed = isInUse && place !== null && (scrollTop > place + SCROLL_THRESHOLD || isAtEnd(panel));
  if (place === null || isPassed || place >= scrollHeight - clientHeight) {
    goToEnd(panel);
    return;
  }
  markProgrammaticScroll(panel);
  // Nobody is taken back up.
  panel.scrollTop = isInUse ? Math.max(scrollTop, place) : place;
  notePlace(panel);
  viewOf(panel).isNearBottom = isNearBottom(panel);
  stopFollowing(panel);
}

/** Whoever goes through the answer by key reads where the focus is, and following would take that out of sight. */
function wouldHideFocus(panel: HTMLElement): boolean {
  const focused = document.activeElement;
  if (!focused || focused === panel || !panel.contains(focused) || !focused.matches(":focus-visible"))
    return false;
  return focused.getBoundingClientRect().top - fromEnd(panel) < panel.getBoundingClientRect().top;
}

function stopFollowing(panel: HTMLElement): void {
  plannedFollows.delete(panel);
  setMark(panel, "userScrollDetached", true);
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
    if (isGestureCurrent(panel) && !isUserScrollDetached(panel)) {
      // A click into the text is a gesture too. When it moved nothing, following goes on after it.
      const gestureLeft = Number(panel.dataset.userScrollIntentUntil ?? 0) - Date.now();
      setTimeout(
        () => {
          const isStillWanted = plannedFollows.get(panel) === mine && !isUserScrollDetached(panel);
          if (isStillWanted) scrollToBottomAfterLayout(panel, true);
        },
        Math.max(gestureLeft, viewOf(panel).isHeld ? HELD_PAUSE_MS : 0),
      );
      return;
    }
    plannedFollows.delete(panel);
    const mayScroll = shouldRunScheduledAutoFollow({
      scheduledNavigationVersion,
      currentNavigationVersion: navigationVersion(panel),
      hasUserScrollIntent: isGestureCurrent(panel),
      detachedAtSchedule,
      detachedNow: isUserScrollDetached(panel),
    });
    if (mayScroll && !detachedAtSchedule && wouldHideFocus(panel)) stopFollowing(panel);
    else if (mayScroll && (force || isNearBottom(panel))) scrollToNewest(panel);
    else updateScrollToBottomButton(panel);
  };
  requestAnimationFrame(() => requestAnimationFrame(follow));
}

/**
 * Keeps the end of the content in sight while more is coming, in the very frame in which it gets taller. What the
 * reader opens moves nothing, and is read before what comes.
 */
export function followGrowth(panel: HTMLElement, content: HTMLElement, isMoreComing: () => boolean): void {
  let known = 0;
  new ResizeObserver(() => {
    const { scrollHeight, scrollTop, clientHeight } = panel;
    const wasAtEnd = known - scrollTop - clientHeight <= SCROLL_THRESHOLD;
    const growth = scrollHeight - known;
    known = scrollHeight;
    viewOf(panel).shownHeight = scrollHeight;
    viewOf(panel).isNearBottom = isNearBottom(panel);
    if (growth > SCROLL_THRESHOLD && wasAtEnd && isOpening(panel)) {
      stopFollowing(panel);
    } else if (growth < 0 && isAtEnd(panel) && isOpening(panel)) {
      setMark(panel, "userScrollDetached", false);
      updateScrollToBottomButton(panel);
    }
    if (growth > 0 && wasAtEnd && !isUserScrollDetached(panel) && isMoreComing()) {
      if (isGestureCurrent(panel)) scrollToBottomAfterLayout(panel, true);
      else if (wouldHideFocus(panel)) stopFollowing(panel);
      else scrollToNewest(panel);
    }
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

/**
 * How far the panel was scrolled since the last time, up being negative. Content that changes its height above the
 * reader moves the panel too, by no more than that height, and is no scrolling.
 */
function scrolledBy(panel: HTMLElement, isAtShownEnd: boolean): number {
  const { notedHeight, gesture } = viewOf(panel);
  const { scrollTop, scrollHeight, dataset } = panel;
  const moved = scrollTop - Number(dataset.lastScrollTop ?? 0);
  const grown = scrollHeight - (notedHeight ?? scrollHeight);
  if (Math.abs(moved) <= 1) return 0;
  if (moved < 0) return moved >= grown || isAtEnd(panel) ? 0 : moved;
  const isReader = moved > grown || isAtShownEnd || gesture?.isDownward === true;
  return isReader ? moved : 0;
}

/** What a scroll of the panel means. The browser tells of one only in the next frame; who cannot wait calls this. */
export function notePanelScroll(panel: HTMLElement): void {
  if (!panel.classList.contains("is-active")) return;
  const { dataset } = panel;
  const view = viewOf(panel);
  // Whoever reached the end that was on screen is there, also when more has come in the meantime.
  const left = fromEnd(panel, Math.min(view.shownHeight ?? panel.scrollHeight, panel.scrollHeight));
  const isAtShownEnd = Math.abs(left) <= 1;
  const by = scrolledBy(panel, isAtShownEnd);
  const wasDetached = isUserScrollDetached(panel);
  const nearBottom = left <= SCROLL_THRESHOLD;
  view.isNearBottom = nearBottom;
  const isGesture = isGestureCurrent(panel);
  const upwardUserScrollIntent = isCurrent(dataset.userScrollUpIntentUntil);
  const programmaticScroll = dataset.programmaticScroll === "1";
  const detached = nextAutoFollowDetachedState({
    previousDetached: wasDetached,
    // A gesture says nothing about a view that only its content has moved. Down to the very end counts always.
    hasUserScrollIntent: by !== 0 && (isGesture || (wasDetached && by > 0 && isAtShownEnd)),
    upwardUserScrollIntent,
    programmaticScroll,
    userScrolledUp: by < 0,
    nearBottom,
  });
  setMark(panel, "userScrollDetached", detached);
  if (by !== 0 && view.gesture) view.gesture.hasMovedPanel = true;
  if (upwardUserScrollIntent && by < 0) delete dataset.userScrollUpIntentUntil;
  // One gesture moves the view in many small steps; it lasts until they end.
  if (isGesture) dataset.userScrollIntentUntil = String(Date.now() + GESTURE_MS);
  if (!detached && !nearBottom && !isGesture && !programmaticScroll) scrollToBottomAfterLayout(panel, true);
  notePlace(panel);
  updateScrollToBottomButton(panel);
}

function noteScrollEnd(panel: HTMLElement): void {
  // It may come before the event of the last step, and also for the page's own scroll from before the gesture.
  notePanelScroll(panel);
  const { gesture, isHeld } = viewOf(panel);
  if (gesture?.hasMovedPanel && !isHeld) clearGestures(panel);
}

/** A scroll bar that is held may be moved at any time. */
function markHeldPointer(panel: HTMLElement, { button }: PointerEvent): void {
  markGesture(panel);
  delete panel.dataset.userScrollUpIntentUntil;
  const view = viewOf(panel);
  if (button !== 0 || view.isHeld) return;
  view.isHeld = true;
  const hold = new AbortController();
  const release = () => {
    hold.abort();
    view.isHeld = false;
    markGesture(panel);
  };
  const options = { signal: hold.signal, passive: true, capture: true };
  addEventListener("pointerup", release, options);
  addEventListener("pointercancel", release, options);
  // The release itself may have gone to another window.
  addEventListener("pointermove", ({ buttons }) => buttons === 0 && release(), options);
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
    // Sideways, or to make the page larger, it does not scroll the conversation.
    if (event.ctrlKey || event.deltaY === 0) return;
    if (event.deltaY < 0) markUpwardGesture(panel);
    else markDownwardGesture(panel);
  };
  panel.addEventListener("wheel", onWheel, { passive: true });
  panel.addEventListener("pointerdown", (event) => markHeldPointer(panel, event), { passive: true });
  // A key can press what opens something, too.
  const onClick = ({ target }: MouseEvent) => {
    markGesture(panel);
    if (target instanceof Element && target.closest("summary, [aria-expanded]"))
      viewOf(panel).openedAt = Date.now();
  };
  panel.addEventListener("click", onClick, { passive: true, capture: true });
  bindTouch(panel);
  panel.addEventListener("scroll", () => notePanelScroll(panel), { passive: true });
  panel.addEventListener("scrollend", () => noteScrollEnd(panel), { passive: true });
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
