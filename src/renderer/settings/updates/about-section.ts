/*
 * Draws the update part of the About page from the last shown state, as a template that the caller
 * has to render. It does not listen for changes itself, so the caller draws it again after each
 * one. A clone gets only the hint about git, without buttons.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { t } from "../../base/index.ts";
import { checkUpdates, runPrimaryUpdateAction } from "./actions.ts";
import { offersDownload, shownUpdateState } from "./shown-state.ts";
import { isWorking, primaryLabel, statusLine } from "./words.ts";

export function drawUpdateSection(): TemplateResult {
  // This is null until a state has been shown; statusLine accepts that.
  const state = shownUpdateState();
  if (state?.isClone)
    return html`<p id="updateStatusText" class="settings-lead update-status">${t("update.throughGit")}</p>`;
  return html`
    <p id="updateStatusText" class="settings-lead update-status" role="status">${statusLine(state)}</p>
    <div class="update-actions">
      <button id="updateCheckBtn" type="button" class="btn btn-edged" @click=${checkUpdates}>
        ${t("settings.updateCheck")}
      </button>
      ${
        state && offersDownload()
          ? html`<button id="updateDownloadBtn" type="button" class="btn btn-main" ?disabled=${isWorking(state)}
              @click=${runPrimaryUpdateAction}>${primaryLabel(state)}</button>`
          : nothing
      }
    </div>`;
}
