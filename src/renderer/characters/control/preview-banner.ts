/*
 * Draws the banner of a trial into an element that the caller owns, from the preview state alone,
 * and ties its two buttons to the controller. Without a character the element is hidden and
 * emptied.
 */
import { html, nothing, render } from "lit-html";
import flask from "lucide-static/icons/flask-conical.svg?raw";
import { drawIcon, t } from "../../base/index.ts";
import type { PreviewController } from "./preview-controller.ts";
import type { CharacterPreviewState } from "./state.ts";
import { failureText, shownName } from "./words.ts";

/** Says above the messages that a draft is being tried, and ends the trial one way or the other. */
export function renderCharacterPreviewBanner(
  holder: HTMLElement,
  { character, characterName, activation, loading, conflict }: CharacterPreviewState,
  { activate, exit }: PreviewController,
): void {
  holder.hidden = !character;
  holder.ariaBusy = String(loading);
  // A function, so that the texts are looked up only when there is a character to show. Both
  // buttons rest while loading; activating also needs an `activation`.
  const banner = () => html`${drawIcon(flask)}
    <p class="character-preview-copy">
      ${t("character.preview.active", { name: shownName(characterName) })}
      <span class="character-preview-status" role="status">${conflict ? failureText(conflict, "character.preview.actionFailed") : nothing}</span>
    </p>
    <button type="button" class="btn" data-action="exit" ?disabled=${loading} @click=${exit}>
      ${t("character.preview.exit")}
    </button>
    <button type="button" class="btn btn-edged" data-action="activate" ?disabled=${loading || !activation} @click=${activate}>
      ${t("character.preview.activate")}
    </button>`;
  // Rendering `nothing` takes the old banner out, so no button of an ended trial remains in the
  // hidden element.
  render(character ? banner() : nothing, holder);
}
