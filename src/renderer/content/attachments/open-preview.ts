import type { Attachment } from "../../../shared/records/index.ts";
import { client } from "../../base/index.ts";
import { isKeptPrivate, openLocalFile } from "../local-files.ts";
import { openImageViewer, openPdfViewer } from "../viewers/index.ts";
import {
  attachmentMediaPath,
  attachmentPreviewKind,
  attachmentPreviewPath,
  fileLabel,
} from "./preview-kind.ts";

const thumbnailOf = ({ thumbnail }: Attachment) => (typeof thumbnail === "string" && thumbnail) || null;

/** For a small picture of an attachment; null when the page can load none. */
export const attachmentImageSource = async (file: Attachment): Promise<string | null> =>
  (await isKeptPrivate(attachmentMediaPath(file))) ? null : (thumbnailOf(file) ?? (await wholePicture(file)));

async function wholePicture(file: Attachment): Promise<string | null> {
  const path = attachmentMediaPath(file);
  if (!path) return null;
  // A file that was not copied may lie where the page cannot load from.
  const status = await client.localMediaStatus(path).catch(() => null);
  return status?.ok ? status.url : null;
}

export function readAttachedPdf(file: Attachment): void {
  void openPdfViewer({ path: attachmentMediaPath(file), title: fileLabel(file), bytes: file.size });
}

/** Shows an attachment in the fitting viewer, or in the system's program for it. */
export async function openAttachmentPreview(file: Attachment, sessionId = ""): Promise<void> {
  const kind = attachmentPreviewKind(file);
  const media = attachmentMediaPath(file);
  if (await isKeptPrivate(media)) return void (await openLocalFile(media, sessionId));
  if (kind === "pdf" && attachmentMediaPath(file)) return readAttachedPdf(file);
  const image = kind === "image" ? ((await wholePicture(file)) ?? thumbnailOf(file)) : null;
  if (image) return openImageViewer(image, fileLabel(file));
  const path = attachmentPreviewPath(file);
  if (path) await openLocalFile(path, sessionId);
}
