import type { UpdateState } from "../../../shared/channels/index.ts";
import { client, showToast, t } from "../../base/index.ts";
import { renderUpdateState, shownUpdateState } from "./shown-state.ts";
import { isReadyToRestart, updateErrorMessage } from "./words.ts";

export async function refreshUpdateSettings(): Promise<void> {
  renderUpdateState(await client.getUpdateState());
}

export async function runPrimaryUpdateAction(): Promise<void> {
  const state = shownUpdateState() ?? (await client.getUpdateState());
  if (isReadyToRestart(state)) takeAnswer(await client.installUpdate({ force: false }));
  else if (state.canAutoInstall) takeAnswer(await client.downloadUpdate());
  else if (state.package) await openDownloadPage(state.package.url);
  else takeAnswer(await client.checkForUpdates());
}

export async function checkUpdates(): Promise<void> {
  const answer = await client.checkForUpdates();
  takeAnswer(answer);
  if (answer.error) return;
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

function takeAnswer(answer: UpdateState): void {
  renderUpdateState(answer);
  if (answer.error) showToast(updateErrorMessage(answer.error));
}
