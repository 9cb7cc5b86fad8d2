/*
 * Keeps one button in step with the composer, as either send or stop. Typing, pending files, the
 * busy state and the language each trigger the same refresh, which recomputes everything from
 * scratch; changes in the intake trigger none here, so refresh is handed out as well.
 */
import square from "lucide-static/icons/square.svg?raw";
import { icon, onLocaleChange, store } from "../base/index.ts";
import { nameControl } from "./name-control.ts";
import type { ComposerParts } from "./parts.ts";

export interface SendButton {
  /** It stops the running turn: nothing was written that it could send. */
  readonly isStop: boolean;
  refresh(): void;
}

export function createSendButton(
  button: HTMLButtonElement,
  { input, intake }: Pick<ComposerParts, "input" | "intake">,
): SendButton {
  const sign = icon(square);
  sign.classList.add("send-btn-stop");
  button.append(sign);
  let isStop = false;

  const refresh = () => {
    const hasContent =
      input.value.trim() !== "" ||
      store.get("pendingFiles").length > 0 ||
      intake.isBusy(store.get("activeSessionId"));
    const isBusy = store.get("isBusy");
    // While busy, an empty composer gives stop, and one typed word turns it back into send. Idle
    // and empty, the button is disabled.
    isStop = isBusy && !hasContent;
    button.classList.toggle("is-stop", isStop);
    button.disabled = !isBusy && !hasContent;
    if (isStop) nameControl(button, "composer.stop", "composer.stopHint");
    else nameControl(button, "composer.send", "composer.sendHint");
  };
  input.addEventListener("input", refresh);
  store.on("isBusy", refresh);
  store.on("pendingFiles", refresh);
  onLocaleChange(refresh);
  return {
    get isStop() {
      return isStop;
    },
    refresh,
  };
}
