/*
 * Sends the requests behind the update buttons and the reminder to the client. An answer with a
 * phase is a state and goes to the shown state, whose listeners then draw it; an answer without
 * one is a refusal.
 */
import { client, refusalSentence, showToast, t } from "../../base/index.ts";
import { announceUpdateState, renderUpdateState, shownUpdateState } from "./shown-state.ts";
import { isReadyToRestart, updateErrorMessage } from "./words.ts";

type StateOrRefusal = Awaited<ReturnType<typeof client.getUpdateState>>;

export async function refreshUpdateSettings(): Promise<void> {
  const answer = await client.getUpdateState();
  // A refusal is passed over in silence, since nobody has clicked anything here.
  if ("phase" in answer) renderUpdateState(answer);
}

export async function runPrimaryUpdateAction(): Promise<void> {
  const state = shownUpdateState();
  if (!state) return;
  // This is asked first because a downloaded update can still have canAutoInstall set, and would
  // otherwise be downloaded again instead of installed.
  if (isReadyToRestart(state)) takeAnswer(await client.installUpdate({ force: false }));
  else if (state.canAutoInstall) takeAnswer(await client.downloadUpdate());
  else if (state.package) await openDownloadPage(state.package.url);
  else takeAnswer(await client.checkForUpdates());
}

export async function checkUpdates(): Promise<void> {
  const answer = await client.checkForUpdates();
  // Only an answer without an error is announced, so a failed check never claims that the version
  // is the latest.
  if (!("phase" in answer) || answer.error) return takeAnswer(answer);
  announceUpdateState(answer);
  if (answer.hasUpdate) showToast(t("toast.updateAvailable"), "info");
  else showToast(t("toast.updateAlreadyLatest"), "success");
}

export async function fetchAnnouncedUpdate(canAutoInstall: boolean, url: string): Promise<void> {
  if (canAutoInstall) takeAnswer(await client.downloadUpdate());
  else await openDownloadPage(url);
}

async function openDownloadPage(url: string): Promise<void> {
  const opened = await client.openUpdateDownload(url);
  if (!opened.ok) showToast(updateErrorMessage(opened.error));
}

function takeAnswer(answer: StateOrRefusal): void {
  if (!("phase" in answer)) return void showToast(refusalSentence(answer, t("update.error.GENERIC")));
  renderUpdateState(answer);
  if (answer.error) showToast(updateErrorMessage(answer.error));
}
