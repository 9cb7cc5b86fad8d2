/*
 * Shows notifications through the page and routes a click back to the listener of whoever sent it.
 * A random id ties the two sides together.
 */
import { randomUUID } from "node:crypto";
import type { ShellServiceContext } from "../internal.ts";
import type { ShellNotifications } from "../types.ts";

/** Notifications that a reloaded page has forgotten never report their end. */
const REMEMBERED_NOTIFICATIONS = 100;

export function createNotifications({ link, focusWindow }: ShellServiceContext): ShellNotifications {
  const clickListeners = new Map<string, () => void>();

  link.handle("notification:clicked", async (id) => {
    const onClick = clickListeners.get(String(id));
    // Removed before the wait for the window, so a second click meanwhile finds no listener.
    clickListeners.delete(String(id));
    await focusWindow();
    onClick?.();
  });
  link.handle("notification:closed", (id) => {
    clickListeners.delete(String(id));
  });

  return {
    async show(options, onClick) {
      const id = randomUUID();
      if (onClick) {
        clickListeners.set(id, onClick);
        // A Map keeps insertion order, so the first key is the oldest; the 101st listener pushes
        // it out.
        const [oldest] = clickListeners.keys();
        if (oldest && clickListeners.size > REMEMBERED_NOTIFICATIONS) clickListeners.delete(oldest);
      }
      const shown = await link.call("notification:show", id, options).catch(() => false);
      if (shown !== true) clickListeners.delete(id);
      return shown === true;
    },
  };
}
