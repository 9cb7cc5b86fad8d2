import { el, localFilePathFromUrl, t } from "../../../base/index.ts";
import { openLocalFile } from "../../local-files.ts";
import { revealFrom } from "../../reveal-button.ts";

/** A file that only calls itself a document might be a program, so it is shown in its folder instead. */
export function openFileButton(path: string, className: string): HTMLButtonElement {
  const button = el("button", className, {
    type: "button",
    textContent: t("file.open"),
    onClick: () => (/\.pdf$/i.test(path) ? void openLocalFile(path) : revealFrom(button, path)),
  });
  button.disabled = localFilePathFromUrl(path) === null;
  return button;
}
