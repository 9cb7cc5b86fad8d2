/*
 * Derives from the active session and the runtime store whether the composer is busy, and passes
 * that on to the shared store, the placeholder, the stop button and the message queue. It keeps no
 * state of its own, so it can be called again after a change, and store values that already fit
 * are not set again.
 */
import { $, store, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { hasPendingUserQuestion, waitsForPermissionOnly } from "./user-question.ts";

/** Brings the composer and the stop button in step with what the conversation on screen is at. */
export function syncComposerForActiveSession(): void {
  const sessionId = store.get("activeSessionId");
  // Without an active session nothing is busy, which also hides the stop button and clears the
  // running session.
  const isBusy = sessionId !== null && !runtimeStore.canSend(sessionId);
  if (store.get("isBusy") !== isBusy) store.set("isBusy", isBusy);
  const running = isBusy ? sessionId : null;
  if (store.get("runningSessionId") !== running) store.set("runningSessionId", running);
  $("composer")?.classList.toggle("composer-busy", isBusy);
  showPlaceholder(placeholderOf(running));
  pageParts.refreshSendEnabled();
  const stop = $("interruptBtn");
  if (stop) stop.hidden = !isBusy;
  if (sessionId) pageParts.renderMessageQueue(sessionId, runtimeStore.getRuntimeSession(sessionId).queue);
}

function placeholderOf(running: string | null): string {
  // A turn that is finalizing shows the idle text although the session may still count as busy.
  if (!running || runtimeStore.getTurnPhase(running) === "finalizing") return "composer.placeholder";
  if (waitsForPermissionOnly(running)) return "composer.placeholderPermission";
  if (hasPendingUserQuestion(running)) return "composer.placeholderQuestion";
  return "composer.placeholderBusy";
}

function showPlaceholder(key: string): void {
  const input = $("promptInput");
  if (!(input instanceof HTMLTextAreaElement) || input.placeholder === t(key)) return;
  // The mark keeps the text right through a change of language.
  input.dataset.i18nPlaceholder = key;
  input.placeholder = t(key);
}
