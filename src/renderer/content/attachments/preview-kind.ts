import type { Attachment } from "../../../shared/records/index.ts";
import { t } from "../../base/index.ts";

export type AttachmentPreviewKind = "folder" | "image" | "pdf" | "text" | "office" | "file";

/** The main process reads the beginning of exactly these. */
const TEXT_EXTENSIONS = new Set(
  (
    "md markdown txt csv json yaml yml toml xml js ts jsx tsx py java go rs c cpp h hpp html htm css scss less " +
    "sql sh bash swift kt scala lua r m rb php vue svelte"
  ).split(" "),
);
const OFFICE_EXTENSIONS = new Set(["doc", "docx", "xls", "xlsx", "ppt", "pptx", "rtf"]);

function extensionFor({ extension, name, path }: Attachment): string {
  const given = (extension ?? "").trim().replace(/^\./, "");
  return (given || /\.([a-z\d]{1,12})$/i.exec(name || path || "")?.[1] || "").toLowerCase();
}

/** How an attachment is shown. */
export function attachmentPreviewKind(file: Attachment): AttachmentPreviewKind {
  if (file.isDirectory || file.kind === "directory") return "folder";
  if (file.isImage || file.kind === "image") return "image";
  const extension = extensionFor(file);
  if (extension === "pdf") return "pdf";
  if (TEXT_EXTENSIONS.has(extension)) return "text";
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
