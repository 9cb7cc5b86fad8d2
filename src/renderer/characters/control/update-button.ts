import { html, render } from "lit-html";
import updateIcon from "lucide-static/icons/rotate-cw.svg?raw";
import { $, drawIcon, el, t } from "../../base/index.ts";
import { type CharacterControlState, offeredUpdate } from "./state.ts";

/** Stands beside the name of who answers while an earlier version of the character does. Answers how to draw it. */
export function createUpdateButton(
  trigger: HTMLElement,
  applyUpdate: () => unknown,
): (state: CharacterControlState) => void {
  const button = el("button", "btn character-update-btn", { type: "button", hidden: true });
  button.addEventListener("click", applyUpdate);
  trigger.after(button);
  return (state) => {
    const hadFocus = document.activeElement === button;
    button.hidden = !offeredUpdate(state);
    if (hadFocus && button.hidden) $("promptInput")?.focus();
    button.ariaDisabled = String(state.selecting);
    button.ariaLabel = t("character.updateUse");
    button.title = t("character.updateAvailable");
    render(html`${drawIcon(updateIcon)}<span>${t("character.updateUse")}</span>`, button);
  };
}
