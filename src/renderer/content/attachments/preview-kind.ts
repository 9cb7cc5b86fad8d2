/*
 * Sorts an attachment into a kind and derives its paths and label; the two path getters read the
 * same fields in opposite order, and both give an empty string when neither field is set.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { TEXT_FILE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import { t } from "../../base/index.ts";

export type AttachmentPreviewKind = "folder" | "image" | "pdf" | "text" | "office" | "file";

const OFFICE_EXTENSIONS = new Set(["doc", "docx", "xls", "xlsx", "ppt", "pptx", "rtf"]);

function extensionFor({ extension, name, path }: Attachment): string {
  const given = (extension ?? "").trim().replace(/^\./, "");
  // A given extension wins; otherwise the name "Plan.v2.DOCX" yields "docx". The path is searched
  // only when the name is empty.
  return (given || /\.([a-z\d]{1,12})$/i.exec(name || path || "")?.[1] || "").toLowerCase();
}

/** How an attachment is shown. */
export function attachmentPreviewKind(file: Attachment): AttachmentPreviewKind {
  // The flags are asked before the extension, so a folder named "old.pdf" is still a folder.
  if (file.isDirectory || file.kind === "directory") return "folder";
  if (file.isImage || file.kind === "image") return "image";
  const extension = extensionFor(file);
  if (extension === "pdf") return "pdf";
  if (TEXT_FILE_EXTENSIONS.has(`.${extension}`)) return "text";
  return OFFICE_EXTENSIONS.has(extension) ? "office" : "file";
}

/** The user's own file, to open and to reveal. */
export const attachmentPreviewPath = ({ sourcePath, path }: Attachment): string =>
  (sourcePath || path || "").trim();

/** The copy that the page may load. */
export const attachmentMediaPath = ({ sourcePath, path }: Attachment): string =>
  (path || sourcePath || "").trim();

export const fileLabel = ({ name, sourcePath, path }: Attachment): string =>
  (name || sourcePath || path || t("artifact.untitled")).trim();
