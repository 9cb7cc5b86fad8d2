import read from "lucide-static/icons/book-open.svg?raw";
import open from "lucide-static/icons/external-link.svg?raw";
import archive from "lucide-static/icons/file.svg?raw";
import office from "lucide-static/icons/file-spreadsheet.svg?raw";
import text from "lucide-static/icons/file-text.svg?raw";
import folder from "lucide-static/icons/folder.svg?raw";
import reveal from "lucide-static/icons/folder-output.svg?raw";
import image from "lucide-static/icons/image.svg?raw";
import type { DisplayFile } from "../../../shared/channels/index.ts";
import { isPlainRecord } from "../../../shared/values/index.ts";
import { client, el, formatFileSize, icon, t } from "../../base/index.ts";
import { openLocalFile, revealLocalFileInFolder } from "../local-files.ts";
import { attachmentImageSource, openAttachmentPreview, readAttachedPdf } from "./open-preview.ts";
import {
  type AttachmentPreviewKind,
  attachmentMediaPath,
  attachmentPreviewKind,
  attachmentPreviewPath,
  fileLabel,
} from "./preview-kind.ts";

const EXCERPT_BYTES = 24 * 1024;
const ICONS: Record<AttachmentPreviewKind, string> = {
  folder,
  image,
  pdf: text,
  text,
  office,
  file: archive,
};

/** Appends a card for each attachment of a message. */
export function renderAttachmentPreviews(
  container: Element | null,
  files: readonly unknown[],
  options: { sessionId?: string } = {},
): void {
  // They come out of a stored message.
  const shown = files.filter(isPlainRecord) as DisplayFile[];
  if (!container || !shown.length) return;
  const grid = el("div", "runtime-attachment-grid");
  grid.append(...shown.map((file) => createCard(file, options.sessionId ?? "")));
  container.append(grid);
}

function createCard(file: DisplayFile, sessionId: string): HTMLElement {
  const kind = attachmentPreviewKind(file);
  const label = fileLabel(file);
  const card = el("section", `runtime-attachment-card is-${kind}`, { "aria-label": label });
  const header = el("header", "runtime-attachment-header");
  const size = file.size ? formatFileSize(file.size) : "";
  header.append(
    icon(ICONS[kind]),
    el("strong", "", { textContent: label, title: label, dir: "auto" }),
    el("span", "", { textContent: size, dir: "ltr" }),
    createActions(file, kind, sessionId),
  );
  card.append(header);
  if (kind === "image") void addPicture(card, file, sessionId);
  if (kind === "text") void addExcerpt(card, file);
  return card;
}

function createActions(file: DisplayFile, kind: AttachmentPreviewKind, sessionId: string): HTMLElement {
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
  if (kind === "pdf" && attachmentMediaPath(file))
    add(read, t("renderer.pdfOpenViewer"), true, () => readAttachedPdf(file));
  add(open, t("file.open"), path !== "", () => void openLocalFile(path, sessionId));
  add(reveal, t("file.reveal"), path !== "", () => void revealLocalFileInFolder(path, sessionId));
  return actions;
}

async function addPicture(card: HTMLElement, file: DisplayFile, sessionId: string): Promise<void> {
  const source = await attachmentImageSource(file);
  if (!source) return;
  const label = fileLabel(file);
  const button = el("button", "runtime-attachment-picture", {
    type: "button",
    "aria-label": label,
    onClick: () => void openAttachmentPreview(file, sessionId),
  });
  const picture = el("img", "runtime-attachment-image", { alt: label, loading: "lazy" });
  picture.src = source;
  button.append(picture);
  card.append(button);
}

async function addExcerpt(card: HTMLElement, file: DisplayFile): Promise<void> {
  const path = attachmentMediaPath(file);
  if (!path) return;
  const excerpt = el("pre", "runtime-attachment-text", {
    textContent: t("file.textPreviewLoading"),
    dir: "auto",
  });
  card.append(excerpt);
  const answer = await client.readTextFile(path, { maxBytes: EXCERPT_BYTES }).catch(() => null);
  if (!answer?.ok) excerpt.textContent = t("file.textPreviewFailed");
  else excerpt.textContent = answer.truncated ? `${answer.text}\n\n…` : answer.text;
}
