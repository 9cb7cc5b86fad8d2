/*
 * Checks the scroll decisions at their edges with plain numbers and flags, so no page or timer is
 * needed. Each test feeds values just on and just past a limit, or flags that contradict each
 * other, to fix which one wins. The tests share no state and can run in any order.
 */
import { expect, test } from "vitest";
import {
  elementScrollTargetTop,
  nextAutoFollowDetachedState,
  revealScrollIntent,
  shouldLoadOlderOnScroll,
  shouldRunScheduledAutoFollow,
} from "./scroll-geometry.ts";

test("older history is asked for only near the top of a panel that overflows enough", () => {
  // The overflow is 481 - 400 = 81, one above the threshold of 80; at 480 it is exactly 80 and
  // nothing loads. The scroll offset counts up to and including 80.
  const panel = { clientHeight: 400, scrollHeight: 481 };
  expect(shouldLoadOlderOnScroll({ ...panel, scrollTop: 80 })).toBe(true);
  expect(shouldLoadOlderOnScroll({ ...panel, scrollTop: 81 })).toBe(false);
  expect(shouldLoadOlderOnScroll({ clientHeight: 400, scrollHeight: 480, scrollTop: 0 })).toBe(false);
  expect(shouldLoadOlderOnScroll(null)).toBe(false);
});

test("a panel comes back to its place only when it had one and has content", () => {
  expect(revealScrollIntent({ savedScrollTop: -5, hasRenderedContent: true })).toEqual({
    mode: "restore",
    scrollTop: 0,
  });
  // A usable offset of 300 is ignored here because no content was reported as rendered.
  expect(revealScrollIntent({ savedScrollTop: 300 })).toEqual({ mode: "bottom" });
  expect(revealScrollIntent({ savedScrollTop: Number.NaN, hasRenderedContent: true })).toEqual({
    mode: "bottom",
  });
});

test("a jump lands below the panel's edge and inside its range", () => {
  const panel = { panelTop: 0, scrollTop: 0, clientHeight: 400 };
  // 100 - 0 + 0 less the margin of 12 gives 88. Below, 888 is cut to the range 450 - 400 = 50, and
  // -7 is raised to 0.
  expect(elementScrollTargetTop({ ...panel, elementTop: 100, scrollHeight: 900 })).toBe(88);
  expect(elementScrollTargetTop({ ...panel, elementTop: 900, scrollHeight: 450 })).toBe(50);
  expect(elementScrollTargetTop({ ...panel, elementTop: 5, scrollHeight: 900 })).toBe(0);
});

test("who moved the view decides whether it goes on following", () => {
  const detached = (scroll: Parameters<typeof nextAutoFollowDetachedState>[0]) =>
    nextAutoFollowDetachedState(scroll);
  expect(detached({ upwardUserScrollIntent: true, nearBottom: true })).toBe(true);
  expect(detached({ hasUserScrollIntent: true, nearBottom: true, previousDetached: true })).toBe(false);
  expect(detached({ hasUserScrollIntent: true, nearBottom: false })).toBe(true);
  // A programmatic scroll can end the detachment near the bottom; elsewhere it keeps the previous
  // state.
  expect(detached({ programmaticScroll: true, nearBottom: true, previousDetached: true })).toBe(false);
  expect(detached({ programmaticScroll: true, nearBottom: false, previousDetached: true })).toBe(true);
  expect(detached({ previousDetached: true, nearBottom: true })).toBe(true);
});

test("a planned follow gives way to whatever the reader did meanwhile", () => {
  const plan = { scheduledNavigationVersion: 3, currentNavigationVersion: 3 };
  expect(shouldRunScheduledAutoFollow(plan)).toBe(true);
  expect(shouldRunScheduledAutoFollow({ ...plan, currentNavigationVersion: 4 })).toBe(false);
  expect(shouldRunScheduledAutoFollow({ ...plan, hasUserScrollIntent: true })).toBe(false);
  expect(shouldRunScheduledAutoFollow({ ...plan, detachedNow: true })).toBe(false);
  // A follow planned while already detached still runs.
  expect(shouldRunScheduledAutoFollow({ ...plan, detachedAtSchedule: true, detachedNow: true })).toBe(true);
});
