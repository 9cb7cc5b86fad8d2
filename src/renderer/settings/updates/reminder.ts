/*
 * Shows a toast for an available version, unless local storage notes that the same version was
 * announced shortly before. The note is written before the toast appears, and it outlasts a
 * restart of the page.
 */
import type { UpdateState } from "../../../shared/channels/index.ts";
import { fieldsOf, numberOf, parseJson } from "../../../shared/values/index.ts";
import { showToast, t } from "../../base/index.ts";
import { fetchAnnouncedUpdate } from "./actions.ts";

const AUTO_UPDATE_REMIND_KEY = "tovix:last-update-reminder";
const AUTO_UPDATE_REMIND_COOLDOWN_MS = 24 * 60 * 60_000;
const TOAST_MS = 12_000;

/** Announces a version at most once a day. A click on the toast fetches it. */
export function remindOfUpdate({
  latestVersion: version,
  canAutoInstall,
  package: manual,
}: UpdateState): void {
  if (!claimReminder(version)) return;
  const toast = showToast(t("toast.updateAvailableVersion", { version }), "info", TOAST_MS);
  if (!manual) return;
  toast.style.cursor = "pointer";
  toast.addEventListener("click", () => void fetchAnnouncedUpdate(canAutoInstall, manual.url), {
    once: true,
  });
}

function claimReminder(version: string): boolean {
  try {
    const last = fieldsOf(parseJson(localStorage.getItem(AUTO_UPDATE_REMIND_KEY)));
    // A note without a time counts as 0, which is long past.
    const isRecent = Date.now() - (numberOf(last.ts) ?? 0) <= AUTO_UPDATE_REMIND_COOLDOWN_MS;
    // Both must hold: 2.0.0 noted at noon stays silent until noon the next day, but 2.1.0 is
    // announced at once.
    if (last.version === version && isRecent) return false;
    localStorage.setItem(AUTO_UPDATE_REMIND_KEY, JSON.stringify({ version, ts: Date.now() }));
  } catch (error) {
    console.warn("[updates] the reminder was not noted:", error);
  }
  // When storage fails, the toast still comes.
  return true;
}
