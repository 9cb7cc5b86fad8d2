import "./avatar.css";
import { html, type TemplateResult } from "lit-html";

/** Without the beginning that all official characters share, for where there is little room. */
export function shortName(name: string): string {
  return name.trim().replace(/^(?:Tovix|توفيكس) · (?=\S)/, "");
}

/** The letter that stands for a name. */
export function monogram(name: string): string {
  return /[^\p{C}\s]/u.exec(shortName(name))?.[0] ?? "?";
}

/** The character's picture, or its letter. Its size is the custom property `--avatar-size`. */
export function characterAvatar(name: string, portrait = ""): TemplateResult {
  if (portrait)
    return html`<img class="character-avatar" src=${portrait} alt="" loading="lazy" decoding="async" />`;
  return html`<span class="character-avatar" aria-hidden="true">${monogram(name)}</span>`;
}
