import { clamp } from "../../shared/values/index.ts";

/** Decisions about how a conversation's panel scrolls, over plain numbers and flags. */

export const OLDER_LOAD_TOP_THRESHOLD = 80;
const JUMP_MARGIN = 12;

export interface PanelSizes {
  scrollHeight?: number;
  clientHeight?: number;
  scrollTop?: number;
}

const number = (value: unknown): number => (typeof value === "number" && Number.isFinite(value) ? value : 0);

export function shouldLoadOlderOnScroll(panel: PanelSizes | null | undefined): boolean {
  if (!panel) return false;
  const overflow = number(panel.scrollHeight) - number(panel.clientHeight);
  return overflow > OLDER_LOAD_TOP_THRESHOLD && number(panel.scrollTop) <= OLDER_LOAD_TOP_THRESHOLD;
}

export type RevealScrollIntent = { mode: "restore"; scrollTop: number } | { mode: "bottom" };

/** Where a panel stands that is shown again. */
export function revealScrollIntent(reveal: {
  savedScrollTop?: unknown;
  hasRenderedContent?: boolean;
}): RevealScrollIntent {
  const { savedScrollTop, hasRenderedContent } = reveal;
  if (!hasRenderedContent || typeof savedScrollTop !== "number" || !Number.isFinite(savedScrollTop))
    return { mode: "bottom" };
  return { mode: "restore", scrollTop: Math.max(0, savedScrollTop) };
}

/** The offset that puts an element just below the panel's upper edge. */
export function elementScrollTargetTop(
  place: PanelSizes & { panelTop?: number; elementTop?: number },
): number {
  const range = Math.max(0, number(place.scrollHeight) - number(place.clientHeight));
  const target = number(place.elementTop) - number(place.panelTop) + number(place.scrollTop) - JUMP_MARGIN;
  return clamp(target, 0, range);
}

/** Whether a panel no longer follows its newest content after it was scrolled. */
export function nextAutoFollowDetachedState(scroll: {
  previousDetached?: boolean;
  hasUserScrollIntent?: boolean;
  upwardUserScrollIntent?: boolean;
  programmaticScroll?: boolean;
  userScrolledUp?: boolean;
  nearBottom?: boolean;
}): boolean {
  const previous = Boolean(scroll.previousDetached);
  if (scroll.upwardUserScrollIntent) return true;
  if (scroll.hasUserScrollIntent) return Boolean(scroll.userScrolledUp) || !scroll.nearBottom;
  if (scroll.programmaticScroll) return scroll.nearBottom ? false : previous;
  return previous;
}

/** Whether a follow that was planned earlier may still move the view. */
export function shouldRunScheduledAutoFollow(follow: {
  scheduledNavigationVersion?: number;
  currentNavigationVersion?: number;
  hasUserScrollIntent?: boolean;
  detachedAtSchedule?: boolean;
  detachedNow?: boolean;
}): boolean {
  if (number(follow.scheduledNavigationVersion) !== number(follow.currentNavigationVersion)) return false;
  if (follow.hasUserScrollIntent) return false;
  return Boolean(follow.detachedAtSchedule) || !follow.detachedNow;
}
