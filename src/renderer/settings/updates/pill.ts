/*
 * Draws the update pill and its popover into a container from the shown state. createUpdatePill
 * runs once, and the function it returns runs after each change of state or language; between
 * drawings the closure keeps the popover that was last opened. The main button leads to
 * runPrimaryUpdateAction, which reads the state anew at the click.
 */
import { html, render } from "lit-html";
import close from "lucide-static/icons/x.svg?raw";
import type { UpdateState } from "../../../shared/channels/index.ts";
import { icon, openPopover, type Popover, pageElement, t } from "../../base/index.ts";
import { runPrimaryUpdateAction } from "./actions.ts";
import { shownUpdateState } from "./shown-state.ts";
import { description, isWorking, percentOf, pillText, primaryLabel, showsPill } from "./words.ts";

/** The pill in the top bar, with its popover. Answers the way to draw them anew. */
export function createUpdatePill(container: HTMLElement): () => void {
  const closeIcon = icon(close);
  let popover: Popover | null = null;
  const hide = () => popover?.close();
  const toggle = () => {
    if (popover?.isOpen) return hide();
    // Both elements are looked up at the click, since they exist only after the first drawing.
    const anchor = pageElement("updatePillBtn", HTMLElement);
    popover = openPopover({ anchor, element: pageElement("updatePopover", HTMLElement), align: "end" });
  };

  // The pill has no text while a check runs and no update is known, so its label for screen
  // readers falls back to the checking text.
  const draw = (state: UpdateState) => html`
    <button id="updatePillBtn" type="button" class="update-pill" aria-haspopup="dialog"
      aria-label=${pillText(state) || t("update.pillChecking")} @click=${toggle}>
      <span id="updatePillDot" class="update-pill-dot"></span>
      <span id="updatePillText">${pillText(state)}</span>
    </button>
    <div id="updatePopover" class="update-popover" role="dialog" aria-labelledby="updatePopoverTitle" hidden>
      <div class="update-popover-head">
        <strong id="updatePopoverTitle">${t(state.error ? "update.popoverErrorTitle" : "update.popoverTitle")}</strong>
        <button id="updatePopoverCloseBtn" type="button" class="icon-btn" title=${t("update.close")}
          aria-label=${t("update.close")} @click=${hide}>${closeIcon}</button>
      </div>
      <p id="updatePopoverDesc">${description(state)}</p>
      <progress id="updateProgressBar" max="100" value=${percentOf(state)} aria-labelledby="updatePillText"
        ?hidden=${state.phase !== "downloading"}></progress>
      <div class="update-actions">
        <button id="updateSecondaryBtn" type="button" class="btn" @click=${hide}>${t("update.later")}</button>
        <button id="updatePrimaryBtn" type="button" class="btn btn-main" ?disabled=${isWorking(state)}
          @click=${runPrimaryUpdateAction}>${primaryLabel(state)}</button>
      </div>
    </div>`;

  return () => {
    const state = shownUpdateState();
    // Before the first state there is nothing to draw, and the container stays as it was.
    if (!state) return;
    container.hidden = !showsPill(state);
    container.dataset.phase = state.phase;
    // The popover is handled after the drawing: an open one is placed again because new words can
    // change its size, and it is closed when the pill it hangs on is hidden.
    render(draw(state), container);
    if (container.hidden) hide();
    else if (popover?.isOpen) popover.place();
  };
}
