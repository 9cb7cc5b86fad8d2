/*
 * Shows notifications when asked over the link and reports what becomes of them. The answer to a
 * request says whether the notification appeared; a click or a closing follows later as a call of
 * its own with the same id.
 */
import type { PageLink } from "../../internal.ts";
import type { NotificationOptions } from "../../types.ts";

/** Some desktops never confirm; a notification without an error in this time counts as shown. */
const CONFIRMATION_MS = 1_000;

export function installNotifications(link: PageLink): void {
  // Without a reference the browser may drop a notification together with its listeners.
  const shown = new Map<string, Notification>();

  link.handle("notification:show", (id, options) => {
    if (Notification.permission !== "granted") return false;
    const { title, body, silent, tag } = options as NotificationOptions;
    const notification = new Notification(title, { body, silent: silent ?? false, tag });
    const key = String(id);
    shown.set(key, notification);
    notification.onclick = () => {
      notification.close();
      report(link, "notification:clicked", key);
    };
    notification.onclose = () => {
      // `delete` is true only while the entry is there, so repeated close events for one entry are
      // reported once.
      if (shown.delete(key)) report(link, "notification:closed", key);
    };
    return wasShown(notification);
  });
}

function wasShown(notification: Notification): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(true), CONFIRMATION_MS);
    // Builds a handler for either outcome. The first outcome settles the promise; an error after
    // the timeout no longer changes the answer.
    const settle = (success: boolean) => () => {
      clearTimeout(timer);
      resolve(success);
    };
    notification.onshow = settle(true);
    notification.onerror = settle(false);
  });
}

function report(link: PageLink, name: string, id: string): void {
  link.call(name, id).catch((error: unknown) => console.warn(`${name} did not arrive:`, error));
}
