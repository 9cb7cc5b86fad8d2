import upload from "lucide-static/icons/file-up.svg?raw";
import { dropTarget, el, icon, pageElement, t } from "../../base/index.ts";
import type { ComposerParts } from "../parts.ts";

/** Files can be dropped anywhere in the window, unless a dialog lies above it. What is dragged within the page is left alone. */
export function bindDrop({ page, form, input, intake }: ComposerParts): void {
  const overlay = pageElement("dropOverlay", HTMLElement);
  const card = el("div", "drop-card");
  card.append(
    icon(upload),
    el("strong", "", { "data-i18n": "drop.title", textContent: t("drop.title") }),
    el("span", "", { "data-i18n": "drop.types", textContent: t("drop.types") }),
  );
  overlay.replaceChildren(card);

  const show = (event: DragEvent | null) => {
    overlay.hidden = event === null;
    form.classList.toggle("drag-over", event?.target instanceof Node && form.contains(event.target));
  };
  const onFiles = (name: "dragenter" | "dragover" | "dragleave" | "drop", act: (event: DragEvent) => void) =>
    document.addEventListener(name, (event) => {
      if (event.dataTransfer?.types.includes("Files")) act(event);
    });
  onFiles("dragenter", (event) => {
    // Without this a file that is let go just as it reaches another element is not dropped at all.
    event.preventDefault();
    if (dropTarget().isPage) show(event);
  });
  onFiles("dragover", (event) => {
    // Without this the browser would open the file in the place of the page.
    event.preventDefault();
    const { isPage, take } = dropTarget();
    if (event.dataTransfer && !isPage && !take) event.dataTransfer.dropEffect = "none";
  });
  onFiles("dragleave", (event) => {
    // Into nothing: out of the window, or the drag was given up.
    if (!event.relatedTarget) show(null);
  });
  onFiles("drop", (event) => {
    event.preventDefault();
    show(null);
    const files = [...(event.dataTransfer?.files ?? [])];
    const { isPage, take } = dropTarget();
    if (!isPage) return take?.(files);
    input.focus();
    void intake.hold((sessionId) => {
      const attach = (kept: readonly File[]) => intake.attachFiles(sessionId, kept);
      return page.routeDrop?.(files, attach) ?? attach(files);
    });
  });
}
