import { el, localFilePathFromUrl, t } from "../../base/index.ts";
import { showFile } from "../file-mentions.ts";

/** A file that only calls itself a document might be a program, so it is shown in its folder instead. */
export function openFileButton(path: string, className: string): HTMLButtonElement {
  const button = el("button", className, {
    type: "button",
    textContent: t("file.open"),
    onClick: () => showFile(path),
  });
  button.disabled = localFilePathFromUrl(path) === null;
  return button;
}
