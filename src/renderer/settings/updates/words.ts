/*
 * Turns an update state into the words and yes-or-no answers that the pill, the About page and the
 * actions share. Nothing is kept between calls, and texts are looked up each time, so drawing
 * again is enough after a change of language. A state can carry an error, a phase and a found
 * update at once, so the order of the conditions decides which of them is told.
 */
import type { UpdateState } from "../../../shared/channels/index.ts";
import { hasText, t } from "../../base/index.ts";
import "./texts/index.ts";
import { clamp } from "../../../shared/values/index.ts";

export function updateErrorMessage(error: UpdateState["error"] | string): string {
  const { code, detail } = typeof error === "string" || !error ? { code: error, detail: "" } : error;
  const key = `update.error.${code}`;
  // A code with a text of its own wins, then the detail, then the general text. UNKNOWN with the
  // detail "The reason." gives "The reason."
  return hasText(key) ? t(key) : detail || t("update.error.GENERIC");
}

/**
 * A missing percent counts as 0, and 123.4 becomes 100.
 */
export const percentOf = ({ progress }: UpdateState): number => clamp(progress?.percent || 0, 0, 100);

export const isWorking = ({ phase }: UpdateState): boolean =>
  ["checking", "downloading", "installing"].includes(phase);

/** The whole package is here, and takes a while to be checked and unpacked. */
const isUnpacking = (state: UpdateState): boolean =>
  state.phase === "downloading" && percentOf(state) === 100;

export const isReadyToRestart = ({ phase }: UpdateState): boolean =>
  phase === "downloaded" || phase === "restart_pending";

/** Where nobody offers updates, or git brings them, a check that finds none is no failure to put in the top bar. */
export function showsPill({ hasUpdate, phase, isClone, error }: UpdateState): boolean {
  // A found update shows the pill in any phase. Without one, a failure with another code shows it,
  // while an idle state or a clone does not.
  return hasUpdate || (phase !== "idle" && !isClone && error?.code !== "NO_SERVICE_URL");
}

export function pillText(state: UpdateState): string {
  // This comes before the test for an update, because a failed check may have found none and still
  // needs its words.
  if (state.phase === "error") return t("update.pillError");
  if (!state.hasUpdate) return "";
  if (isUnpacking(state)) return t("update.pillUnpacking");
  const keys: Partial<Record<UpdateState["phase"], string>> = {
    checking: "update.pillChecking",
    downloading: "update.pillDownloading",
    downloaded: "update.pillDownloaded",
    restart_pending: "update.pillRestartPending",
  };
  // A phase that is not in the table, such as "installing", gets the available text. 99.6 is
  // rounded to 100 here, though unpacking begins only at a full 100.
  return t(keys[state.phase] ?? "update.pillAvailable", { percent: Math.round(percentOf(state)) });
}

/** A failed download leaves the phase "available", and its error is told all the same. */
export function description(state: UpdateState): string {
  if (state.error) return updateErrorMessage(state.error);
  if (state.phase === "checking") return t("update.descChecking");
  if (isUnpacking(state)) return t("update.descUnpacking");
  if (state.phase === "downloading") return t("update.descDownloading");
  if (state.phase === "downloaded") return t("update.descDownloaded", { version: state.latestVersion });
  if (state.phase === "restart_pending") return t("update.descRestartPending");
  // Asked before canAutoInstall, so a clone is sent to git even if both are set.
  if (state.isClone) return `${t("settings.updateAvailable", versionsOf(state))} ${t("update.throughGit")}`;
  return t(
    state.canAutoInstall ? "update.descAvailableAuto" : "update.descAvailableManual",
    versionsOf(state),
  );
}

/**
 * These conditions follow the order of runPrimaryUpdateAction, so that the label names what a
 * click does. Change the two together. While work is going on, the button is disabled.
 */
export function primaryLabel(state: UpdateState): string {
  if (isWorking(state)) return t("update.working");
  if (isReadyToRestart(state)) return t("update.restart");
  if (state.canAutoInstall) return t("update.downloadAndInstall");
  return t(state.package ? "settings.updateDownload" : "settings.updateCheck");
}

export function statusLine(state: UpdateState | null): string {
  if (state?.error) return updateErrorMessage(state.error);
  if (state?.phase === "checking") return t("settings.updateChecking");
  // No source has answered yet.
  if (!state?.source) return t("settings.updateHint");
  // Only reached once a source has answered, so nobody is told that they have the latest version
  // before a check.
  if (!state.hasUpdate) return t("settings.updateLatest", { version: state.currentVersion });
  return t("settings.updateAvailable", versionsOf(state));
}

const versionsOf = (state: UpdateState) => ({ current: state.currentVersion, latest: state.latestVersion });
