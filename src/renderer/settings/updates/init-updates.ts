/*
 * Sets up the pill, listens for pushed states, asks for the current state and then starts the
 * repeated checks. The pill is registered before the first request, so the state that it brings is
 * drawn. Only a pushed state that is available and has no error can raise the reminder.
 */
import "./updates.css";
import { client, onLocaleChange, pageElement } from "../../base/index.ts";
import { refreshUpdateSettings } from "./actions.ts";
import { createUpdatePill } from "./pill.ts";
import { remindOfUpdate } from "./reminder.ts";
import { announceUpdateState, onUpdateChange, renderUpdateState } from "./shown-state.ts";

const AUTO_UPDATE_FOCUS_MIN_INTERVAL_MS = 3 * 60 * 60_000;

export async function initUpdateSettings(): Promise<void> {
  const drawPill = createUpdatePill(pageElement("updateChrome", HTMLElement));
  onUpdateChange(drawPill);
  onLocaleChange(drawPill);
  client.onUpdateState((state) => {
    if (state.phase !== "available" || state.error) return renderUpdateState(state);
    announceUpdateState(state);
    remindOfUpdate(state);
  });
  await refreshUpdateSettings();
  startAutoUpdateChecks();
}

/** Asks for a check now, and when the user comes back after hours. What it finds comes as pushes. */
function startAutoUpdateChecks(): void {
  let askedAt = 0;
  const ask = () => {
    askedAt = Date.now();
    void client.kickUpdateCheck();
  };
  const askIfDue = () => {
    // Coming back can fire both events, but the first one to ask renews askedAt, so the second
    // finds the three hours not yet over.
    if (!document.hidden && Date.now() - askedAt >= AUTO_UPDATE_FOCUS_MIN_INTERVAL_MS) ask();
  };
  document.addEventListener("visibilitychange", askIfDue);
  addEventListener("focus", askIfDue);
  ask();
}
