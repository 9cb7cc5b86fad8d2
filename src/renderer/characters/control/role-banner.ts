import { html, nothing, render } from "lit-html";
import roleIcon from "lucide-static/icons/drama.svg?raw";
import { drawIcon, t } from "../../base/index.ts";
import { characterAvatar, shortName } from "../avatar.ts";
import { type CharacterControlState, effectiveCharacterMode } from "./state.ts";
import { shownName } from "./words.ts";

interface Face {
  readonly name: string;
  /** Null for the assistant itself. */
  readonly status: "preview" | "selected" | "applied" | "bypassed" | null;
}

function faceOf(state: CharacterControlState): Face {
  // A draft that is being tried answers in the place of whoever is bound.
  if (state.preview.character) return { name: t("character.previewRole"), status: "preview" };
  if (effectiveCharacterMode(state) === "native") return { name: t("character.nativeOption"), status: null };
  const status = state.application?.status;
  return {
    name: shownName(state.characterName),
    status: !status || status === "native" ? "selected" : status,
  };
}

/** The button of the composer that names who answers, and opens the popover. */
export function renderRoleBanner(banner: HTMLElement, state: CharacterControlState): void {
  banner.hidden = !state.available || !state.sessionId;
  const { name, status } = faceOf(state);
  const badge = status && t(`character.application.${status}`);
  banner.classList.toggle("is-character", status !== null);
  banner.title = [name, badge, t("character.roleBannerTitle")].filter(Boolean).join(" · ");
  banner.ariaLabel = banner.title;
  render(
    html`${status && status !== "preview" ? characterAvatar(name) : drawIcon(roleIcon)}
      <bdi class="session-role-banner-name">${shortName(name)}</bdi>
      ${badge ? html`<span class="character-application-status" data-status=${status}>${badge}</span>` : nothing}`,
    banner,
  );
}
