import folder from "lucide-static/icons/folder-output.svg?raw";
import { el, icon, t } from "../base/index.ts";
import { revealLocalFileInFolder } from "./local-files.ts";
import { localFilePathFromUrl } from "./markdown/addresses.ts";

/** Shows a file in its folder, for the conversation that the element stands in unless another is named. */
export function revealFrom(element: Element, path: string, sessionId = ""): void {
  const place = element.closest<HTMLElement>("[data-session-id]");
  void revealLocalFileInFolder(path, sessionId || place?.dataset.sessionId);
}

/** The control that shows a file in its folder. It is disabled where there is no file on this machine. */
export function createRevealButton(path: string, sessionId = ""): HTMLButtonElement {
  const label = t("file.reveal");
  const button = el("button", "icon-btn assistant-reveal-btn", {
    type: "button",
    title: label,
    "aria-label": label,
    onClick: () => revealFrom(button, path, sessionId),
  });
  button.disabled = localFilePathFromUrl(path) === null;
  button.append(icon(folder, { hasDirection: true }));
  return button;
}
