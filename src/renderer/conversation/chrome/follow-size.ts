import { $, getActiveMessagesEl, isUserScrollDetached, scrollToNewest } from "../../base/index.ts";

/** What opens above the composer takes its room from the messages: whoever reads the newest goes on seeing it. */
export function keepNewestInSight(): void {
  const stack = $("sessionMessagesStack");
  if (!stack) return;
  new ResizeObserver(() => {
    const panel = getActiveMessagesEl();
    if (panel && !isUserScrollDetached(panel)) scrollToNewest(panel);
  }).observe(stack);
}
