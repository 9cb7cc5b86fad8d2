import copy from "lucide-static/icons/copy.svg?raw";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { el, icon, showToast, t } from "../../base/index.ts";
import { copyText } from "../copy-text.ts";

/** The first of a block's fields that holds a text. */
export function firstText(block: LooseRecord, ...names: string[]): string {
  return names.map((name) => textOf(block[name])).find((text) => text !== "") ?? "";
}

/** Without its folder, which would leave no room for the name. */
export const blockName = (block: LooseRecord): string =>
  firstText(block, "title") ||
  firstText(block, "relativePath", "fileName", "path").split(/[/\\]/).at(-1) ||
  t("artifact.untitled");

/** A control that is a drawing only. */
export function iconButton(drawing: string, label: string, onClick: () => void): HTMLButtonElement {
  const button = el("button", "icon-btn", { type: "button", title: label, "aria-label": label, onClick });
  button.append(icon(drawing));
  return button;
}

/** Copies where a block's file is. */
export function copyPathButton(block: LooseRecord): HTMLButtonElement {
  return iconButton(copy, t("renderer.copyPath"), async () => {
    const isCopied = await copyText(firstText(block, "path", "relativePath", "fileName"));
    showToast(t(isCopied ? "common.copied" : "common.copyFailed"), isCopied ? "success" : "warning");
  });
}
