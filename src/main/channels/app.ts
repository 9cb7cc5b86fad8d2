/*
 * Answers what the page asks about the application itself: icon, version, edition, policy, locale,
 * full state and notification settings, and shows a notification when a task ends. Most handlers
 * pass on what another module returns, with `ok: true` added. The notification takes the longer
 * path: it depends on the settings and on the window's focus, and a click on it brings the window
 * forward and publishes the session to the page.
 */
import { assistantMembers, type FullState, type TaskDoneNotice } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { appEdition, appVersion } from "../config/index.ts";
import {
  getNotificationSettings,
  listLocalesPublic,
  setLocale,
  setNotificationSettings,
} from "../preferences/index.ts";
import type { ServiceClient } from "../service/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, optionalText, publish, record, serve, text, unread } from "./serve.ts";

export interface ApplicationChannelContext extends ChannelContext {
  /** A data address, or null while the icon cannot be loaded. */
  getIconUrl(): string | null;
  getFullState(): FullState;
  readonly service: Pick<ServiceClient, "getClientPolicy" | "refreshClientBootstrap">;
}

const TITLE_MAX = 120;
const BODY_MAX = 220;
const log = getLogger("app");

/** What the page asks of the application as a whole. */
export function registerApplicationChannels(context: ApplicationChannelContext): void {
  const { channels } = context.shell;
  const members = assistantMembers;

  serve(channels, members.getAppIconUrl, []).with(() => context.getIconUrl());
  serve(channels, members.getAppVersion, []).with(() => ({ ok: true, version: appVersion() }));
  serve(channels, members.getAppEdition, []).with(() => {
    const edition = appEdition();
    return { ok: true, ...edition, features: switchesOf(edition.features) };
  });
  serve(channels, members.getAppPolicy, []).with(() => {
    // The page starts with this answer, so nothing here waits for a network.
    context.service
      .refreshClientBootstrap({ force: false })
      .catch((error) => log.warn("client policy not refreshed: %s", errorMessage(error)));
    return { ...context.service.getClientPolicy(), ok: true };
  });
  serve(channels, members.getLocale, []).with(() => ({ ok: true, ...listLocalesPublic() }));
  serve(channels, members.setLocale, [text]).with((requested) => {
    // The answer names the locale that `setLocale` returned, not the text that was asked for.
    const { locale } = setLocale(requested);
    return { ok: true, locale, supported: listLocalesPublic().supported };
  });
  serve(channels, members.getFullState, []).with(() => context.getFullState());

  serve(channels, members.getNotificationSettings, []).with(() => ({
    ok: true,
    ...getNotificationSettings(),
  }));
  serve(channels, members.setNotificationSettings, [record.nullish()]).with((patch) => ({
    ok: true,
    ...setNotificationSettings(patch ?? {}),
  }));
  // The schema lets `ok` in, and the handler drops it before the notice is passed on.
  const notice = fields({ title: optionalText, body: optionalText, sessionId: optionalText, ok: unread });
  serve(channels, members.notifyTaskDone, [notice]).with(async ({ ok: _unread, ...task }) => {
    try {
      // The `await` has to stand inside the try, or a rejected notification would escape the
      // catch.
      return { ok: true, shown: await showTaskDone(context, task) };
    } catch (error) {
      log.warn("end of a task not shown: %s", errorMessage(error));
      return { ok: false };
    }
  });
}

/** Silent, since the page plays the sound. Whoever looks at the window sees the end there. */
async function showTaskDone(
  { shell, getWindow }: ChannelContext,
  { title, body, sessionId }: TaskDoneNotice,
): Promise<boolean> {
  const window = getWindow();
  // With notifications off, the window is not asked at all. Without a window nobody can be looking
  // at it, so the notification is shown.
  if (!getNotificationSettings().notify || (await window?.isFocused())) return false;
  // An empty title falls back to the application's name, while an empty body stays empty.
  const notification = {
    title: title?.slice(0, TITLE_MAX) || "Tovix Workbench",
    body: body?.slice(0, BODY_MAX) ?? "",
    silent: true,
  };
  return shell.notifications.show(notification, () => {
    // The click can come long after the notification, when the window may be gone. Then the
    // session is not published either.
    if (!window || window.isDestroyed) return;
    // Not awaited: the session is published even if focusing is slow or fails.
    window.focus().catch((error) => log.warn("focus failed: %s", errorMessage(error)));
    if (sessionId) publish(shell.channels, assistantMembers.onFocusSession, { sessionId });
  });
}

function switchesOf(features: Readonly<Record<string, unknown>>): Record<string, boolean> {
  // Keeps the features whose value is a boolean: `{ a: true, b: "x", c: 0 }` becomes `{ a: true
  // }`.
  const switches = Object.entries(features).filter(
    (feature): feature is [string, boolean] => typeof feature[1] === "boolean",
  );
  return Object.fromEntries(switches);
}
