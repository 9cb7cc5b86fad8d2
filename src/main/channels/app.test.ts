/*
 * Checks two channels of the application by calling them as the page would, with a fake window and
 * fake notifications. `open` registers the handlers on the shared bench, so calling it again puts
 * a new window behind the same requests. The notification settings are shared by the whole module
 * and outlast a single `open`.
 */
import { expect, test, vi } from "vitest";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import type { NotificationOptions, ShellWindow } from "../../shell/index.ts";
import { setNotificationSettings } from "../preferences/index.ts";
import { registerApplicationChannels } from "./app.ts";
import { ConversationBench } from "./conversations-fixture.ts";

const bench = new ConversationBench();

function open({ isFocused = false } = {}) {
  const { context } = bench.open();
  const window = {
    isDestroyed: false,
    isFocused: async () => isFocused,
    focus: vi.fn(async () => undefined),
  };
  const push = vi.fn();
  const show = vi.fn(async (_options: NotificationOptions, _onClick?: () => void) => true);
  const channels = { ...context.shell.channels, push };
  // Never settles, so a handler that waited for it would hang until the test times out.
  const refreshClientBootstrap = vi.fn(() => new Promise<never>(() => undefined));
  registerApplicationChannels({
    ...context,
    shell: { ...context.shell, channels, notifications: { show } },
    getWindow: () => window as unknown as ShellWindow,
    getIconUrl: () => null,
    getFullState: () => {
      throw new Error("not part of this test");
    },
    service: { getClientPolicy: () => ({ region: "cn", features: {} }), refreshClientBootstrap },
  });
  return { window, push, show, refreshClientBootstrap };
}

test("the page's start does not wait for the service to answer about its policy", async () => {
  const { refreshClientBootstrap } = open();
  expect(await bench.ask(members.getAppPolicy)).toEqual({ ok: true, region: "cn", features: {} });
  expect(refreshClientBootstrap).toHaveBeenCalledOnce();
});

test("the end of a task is shown to whoever looks elsewhere, and a click leads to it", async () => {
  const { window, push, show } = open();
  // The body is 300 characters long, so the 220 expected below show the cut.
  const done = () => bench.ask(members.notifyTaskDone, { body: "x".repeat(300), sessionId: "s" });
  expect(await done()).toEqual({ ok: true, shown: true });
  const [options, onClick] = show.mock.calls[0] ?? [];
  expect(options).toEqual({ title: "Tovix Workbench", body: "x".repeat(220), silent: true });
  // The callback is called by hand, in place of a real click.
  onClick?.();
  expect(window.focus).toHaveBeenCalledOnce();
  expect(push).toHaveBeenCalledWith("assistant:focus-session", { sessionId: "s" });

  show.mockRejectedValueOnce(new Error("no bus"));
  expect(await done()).toEqual({ ok: false });
  // Switched on again below. Otherwise the last check would get `shown: false` from the setting
  // and prove nothing about the focused window.
  setNotificationSettings({ notify: false });
  expect(await done()).toEqual({ ok: true, shown: false });
  setNotificationSettings({ notify: true });
  open({ isFocused: true });
  expect(await done()).toEqual({ ok: true, shown: false });
});
