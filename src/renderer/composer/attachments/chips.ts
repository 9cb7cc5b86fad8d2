/*
 * Draws the row of chips above the message from the pending files in the store, followed by the
 * arrivals of the conversation on screen. Each call rebuilds the whole row and hides it when it is
 * empty. Removing a file changes only the store, so the caller has to draw again from `onRemove`.
 */
import plain from "lucide-static/icons/file-text.svg?raw";
import folder from "lucide-static/icons/folder.svg?raw";
import picture from "lucide-static/icons/image.svg?raw";
import waiting from "lucide-static/icons/loader-circle.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import { el, icon, store, t } from "../../base/index.ts";
import { openAttachmentPreview, type PendingAttachment } from "../../content/index.ts";
import type { Arrival } from "./intake.ts";

/** Draws what goes with the next message, and what is still on its way to it. */
export function renderFilePreview(
  area: HTMLElement,
  arrivals: readonly Arrival[],
  onRemove: () => void,
): void {
  const files = store.get("pendingFiles");
  // An arrival without a name gets no chip.
  const coming = arrivals.filter(({ name, sessionId }) => name && sessionId === store.get("activeSessionId"));
  area.replaceChildren(...files.map((file) => drawChip(file, onRemove)), ...coming.map(drawArrival));
  area.hidden = area.childElementCount === 0;
}

function drawChip(file: PendingAttachment, onRemove: () => void): HTMLElement {
  const { id, name, isImage, isDirectory, isPrivate, thumbnail } = file;
  const chip = el("div", "file-chip", { role: "listitem" });
  const preview = el("button", "file-chip-preview", {
    type: "button",
    title: `${t("file.preview")}: ${name}`,
    onClick: () => void openAttachmentPreview(file),
  });
  // A private picture shows the plain picture sign even when a thumbnail exists. A folder's sign
  // comes before a picture's.
  preview.append(
    thumbnail && !isPrivate
      ? el("img", "file-chip-img", { src: thumbnail, alt: "" })
      : drawSign(isDirectory ? folder : isImage ? picture : plain),
    el("bdi", "file-chip-name", { fileName: name }),
  );
  if (isPrivate) {
    const label = { textContent: t("composer.privateFile"), title: t("composer.privateFileHint") };
    preview.append(el("span", "file-chip-private", label));
  }
  const remove = el("button", "file-chip-remove", {
    type: "button",
    title: t("composer.removeFile"),
    "aria-label": `${t("composer.removeFile")}: ${name}`,
    onClick: () => {
      // Reads the list at the time of the click, so files added since the chip was drawn are kept.
      store.set(
        "pendingFiles",
        store.get("pendingFiles").filter((other) => other.id !== id),
      );
      // Comes after the store is changed, or a redraw would still show the file.
      onRemove();
    },
  });
  remove.append(icon(cross));
  chip.append(preview, remove);
  return chip;
}

function drawArrival({ name }: Arrival): HTMLElement {
  // Has no buttons: it can be neither opened nor removed until the file is there.
  const chip = el("div", "file-chip is-arriving", { role: "listitem", "aria-busy": true });
  chip.append(drawSign(waiting), el("bdi", "file-chip-name", { fileName: name }));
  return chip;
}

function drawSign(drawing: string): HTMLElement {
  const sign = el("span", "file-chip-icon");
  sign.append(icon(drawing));
  return sign;
}
