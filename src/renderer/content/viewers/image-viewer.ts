import close from "lucide-static/icons/x.svg?raw";
import { el, openLayer, t } from "../../base/index.ts";
import { iconButton } from "./block-fields.ts";

const REMOVAL_MS = 300;

/** Shows one picture over the whole window. A click shows it as large as it is: the letters of a wide one are small. */
export function openImageViewer(source: string, description = ""): void {
  const dismiss = () => {
    if (!layer.isOpen) return;
    layer.close();
    viewer.classList.remove("is-shown");
    viewer.addEventListener("transitionend", () => viewer.remove());
    setTimeout(() => viewer.remove(), REMOVAL_MS);
  };
  const image = el("img", "image-viewer-picture", {
    alt: description,
    tabindex: 0,
    onClick: () => image.classList.toggle("is-own-size"),
    onKeydown: (event: KeyboardEvent) => event.key === "Enter" && image.click(),
  });
  image.src = source;
  const closeButton = iconButton(close, t("common.close"), dismiss);
  closeButton.classList.add("image-viewer-close");
  const viewer = el("div", "image-viewer", {
    role: "dialog",
    "aria-modal": "true",
    "aria-label": description || t("markdown.image"),
    onClick: ({ target }) => target === viewer && dismiss(),
  });
  const frame = el("div", "image-viewer-frame");
  frame.append(image);
  viewer.append(frame, closeButton);
  document.body.append(viewer);
  const layer = openLayer({ element: viewer, modal: true, onDismiss: dismiss });
  closeButton.focus({ preventScroll: true });
  // Reading a size lets the viewer begin unseen, also in a hidden window, which gets no animation frames.
  viewer.getBoundingClientRect();
  viewer.classList.add("is-shown");
}
