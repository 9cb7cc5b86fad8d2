/*
 * Decides who is named on the composer's button and draws it. `faceOf` picks the first that
 * applies of a draft on trial, a chosen character and the plain assistant, and gives it a status
 * from `roleStanding`. `renderRoleBanner` turns that status into badge, title and style.
 */
import { html, nothing, render } from "lit-html";
import roleIcon from "lucide-static/icons/drama.svg?raw";
import { drawIcon, t } from "../../base/index.ts";
import { characterAvatar, shortName } from "../avatar.ts";
import { type CharacterControlState, roleStanding } from "./state.ts";
import { shownName } from "./words.ts";

interface Face {
  readonly kind: "assistant" | "draft" | "character";
  readonly name: string;
  readonly status: ReturnType<typeof roleStanding> | "preview" | "selected";
}

function faceOf(state: CharacterControlState): Face {
  const standing = roleStanding(state);
  // A draft that is being tried answers in the place of whoever is bound.
  if (state.preview.character) {
    // A draft that the latest turn applied still reads "preview", so the badge keeps saying that
    // it is only on trial.
    const status = standing === "bypassed" || standing === "next" ? standing : "preview";
    return { kind: "draft", name: state.preview.characterName || t("character.previewRole"), status };
  }
  // Either field is enough, as an official character that is not yet installed has a name but no
  // revision.
  if (state.characterRevisionId || state.characterName)
    return { kind: "character", name: shownName(state.characterName), status: standing ?? "selected" };
  return {
    kind: "assistant",
    name: t("character.nativeOption"),
    status: standing === "next" ? standing : null,
  };
}

/** The button of the composer that names who answers, and opens the popover. */
export function renderRoleBanner(banner: HTMLElement, state: CharacterControlState): void {
  // The session control also reads `hidden`, to refuse an import from a dropped file.
  banner.hidden = !state.available || !state.sessionId;
  const { kind, name, status } = faceOf(state);
  const badge = status && t(`character.application.${status}`);
  // This follows the status and not the kind, so the assistant gets the class too while its status
  // is "next".
  banner.classList.toggle("is-character", status !== null);
  banner.title = [name, badge, t("character.roleBannerTitle")].filter(Boolean).join(" · ");
  banner.ariaLabel = banner.title;
  render(
    html`${kind === "character" ? characterAvatar(name) : drawIcon(roleIcon)}
      <bdi class="session-role-banner-name">${shortName(name)}</bdi>
      ${badge ? html`<span class="character-application-status" data-status=${status}>${badge}</span>` : nothing}`,
    banner,
  );
}
