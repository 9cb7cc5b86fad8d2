/*
 * Builds the cards that stand for the attachments of a message. A card pairs a header button,
 * which opens the preview, with two smaller buttons that open or reveal the user's own file. The
 * kind of the file picks both the icon and the CSS class. Cards are built without waiting, so the
 * grid is already in the container when an image card later swaps its icon for the picture.
 */
import open from "lucide-static/icons/external-link.svg?raw";
import archive from "lucide-static/icons/file.svg?raw";
import office from "lucide-static/icons/file-spreadsheet.svg?raw";
import text from "lucide-static/icons/file-text.svg?raw";
import folder from "lucide-static/icons/folder.svg?raw";
import reveal from "lucide-static/icons/folder-output.svg?raw";
import image from "lucide-static/icons/image.svg?raw";
import type { Attachment } from "../../../shared/records/index.ts";
import { el, formatFileSize, icon, t } from "../../base/index.ts";
import { openLocalFile, revealLocalFileInFolder } from "../local-files.ts";
import { attachmentImageSource, openAttachmentPreview } from "./open-preview.ts";
import {
  type AttachmentPreviewKind,
  attachmentPreviewKind,
  attachmentPreviewPath,
  fileLabel,
} from "./preview-kind.ts";

const ICONS: Record<AttachmentPreviewKind, string> = {
  folder,
  image,
  pdf: text,
  text,
  office,
  file: archive,
};

/** Appends a chip for each attachment of a message. */
export function renderAttachmentPreviews(
  container: Element | null,
  files: readonly Attachment[],
  options: { sessionId?: string } = {},
): void {
  // Without files not even an empty grid is added. A repeated call appends a second grid, as
  // nothing is removed from the container here.
  if (!container || !files.length) return;
  const grid = el("div", "runtime-attachment-grid");
  grid.append(...files.map((file) => createCard(file, options.sessionId ?? "")));
  container.append(grid);
}

function createCard(file: Attachment, sessionId: string): HTMLElement {
  const kind = attachmentPreviewKind(file);
  const label = fileLabel(file);
  // This same element goes into the header and to showPicture, which replaces it where it stands.
  const sign = icon(ICONS[kind]);
  const header = el("button", "runtime-attachment-header", {
    type: "button",
    title: label,
    onClick: () => void openAttachmentPreview(file, sessionId),
  });
  // A size that is 0 or unknown leaves the last span empty.
  header.append(
    sign,
    el("strong", "", { fileName: label }),
    el("span", "", { textContent: file.size ? formatFileSize(file.size) : "", dir: "ltr" }),
  );
  if (kind === "image") void showPicture(sign, file);
  const card = el("div", `runtime-attachment-card is-${kind}`, { role: "group", "aria-label": label });
  card.append(header, createActions(file, sessionId));
  return card;
}

function createActions(file: Attachment, sessionId: string): HTMLElement {
  // An attachment with only a name gives "" here, so both buttons are drawn but disabled.
  const path = attachmentPreviewPath(file);
  const actions = el("div", "runtime-attachment-actions");
  const add = (drawing: string, label: string, isPossible: boolean, onClick: () => void) => {
    const button = el("button", "icon-btn runtime-attachment-action", {
      type: "button",
      title: label,
      "aria-label": label,
      onClick,
    });
    button.disabled = !isPossible;
    button.append(icon(drawing));
    actions.append(button);
  };
  add(open, t("file.open"), path !== "", () => void openLocalFile(path, sessionId));
  add(reveal, t("file.reveal"), path !== "", () => void revealLocalFileInFolder(path, sessionId));
  return actions;
}

/** A picture stands in the place of its sign, at about that size. */
async function showPicture(sign: Element, file: Attachment): Promise<void> {
  const source = await attachmentImageSource(file);
  // With no source, as for a file that is kept private, the icon stays.
  if (!source) return;
  const picture = el("img", "runtime-attachment-image", { alt: "", loading: "lazy" });
  picture.src = source;
  sign.replaceWith(picture);
}
