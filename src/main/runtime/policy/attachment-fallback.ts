/*
 * Replaces a prompt's attachments with a text that lists their local paths, so that the model can
 * open them with its tools. Each entry is read into one common shape, looked up on disk and
 * written as a few lines, which are then joined to the prompt's own text. The disk is read while
 * the text is built, so it tells how things stood at that moment.
 */
import path from "node:path";
import { ATTACHED_PLACE } from "../../../shared/engine-plugins/index.ts";
import type { Attachment } from "../../../shared/records/index.ts";
import { fieldsOf, type Stored } from "../../../shared/values/index.ts";
import { statOrNull } from "../../base/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";
import { findOpenFiles } from "../../files/index.ts";
import type { AttachmentPayload } from "./types.ts";

const MAX_LISTED = 20;

type ListedFile = Required<Pick<Attachment, "path" | "name" | "type">> &
  Stored<Pick<Attachment, "size" | "isImage">>;

/** Attachments come from the page, from the phone and from stored turns, each with names of its own. */
function readAttachment(file: unknown): ListedFile {
  const record = fieldsOf(file);
  // The first name that holds a non-empty string wins, so an empty `path` gives way to `filePath`.
  const first = (...names: string[]) =>
    String(names.map((name) => record[name]).find((value) => typeof value === "string" && value) ?? "");
  return {
    path: first("path", "filePath"),
    name: first("name", "filename"),
    type: first("type", "mime", "mimeType", "mediaType"),
    size: record.size,
    isImage: record.isImage,
  };
}

/** The prompt with its files named instead of sent: the upload may be what failed. */
export function buildAttachmentFallbackPromptPayload<Payload extends AttachmentPayload>(
  payload: Payload,
  reason: string,
  workspace: string,
  sessionId = "",
): Payload {
  // The flag set below marks a payload that was already converted; it comes back as it is, as does
  // one without files.
  if (payload.attachmentFallback) return payload;
  const manifest = buildAttachmentFallbackManifest(payload.files, { reason, workspace, sessionId });
  if (!manifest) return payload;
  const text = payload.text ? `${payload.text}\n\n${manifest}` : manifest;
  return { ...payload, text, files: [], attachmentFallback: true };
}

export function buildAttachmentFallbackManifest(
  files: readonly unknown[] = [],
  { reason = "", workspace = "", sessionId = "" } = {},
): string {
  if (!files.length) return "";
  const isOpen = findOpenFiles(workspace, sessionId);
  // Of 23 files, 20 are listed and 3 only counted; with 20 or fewer this is not above 0 and no
  // such line appears.
  const omitted = files.length - MAX_LISTED;
  return [
    "[Attachment fallback manifest]",
    "The model file-upload request failed before the assistant could start. Continue the task inside Tovix/CLI using these local source paths and available tools instead of failing the turn.",
    "Do not ask the user to re-upload unless a source path is missing or unreadable.",
    ...(reason ? [`Failure reason: ${escapeLocalPathText(reason)}`] : []),
    "",
    "Attached files:",
    ...files.slice(0, MAX_LISTED).map((file, index) => fileFallbackLine(readAttachment(file), index, isOpen)),
    ...(omitted > 0 ? ["", "", `${omitted} more attachment(s) omitted from this manifest.`] : []),
  ].join("\n");
}

function fileFallbackLine(file: ListedFile, index: number, isOpen: (file: string) => boolean): string {
  const status = file.path ? statOrNull(file.path) : null;
  const isFile = status?.isFile() ?? false;
  // Being there is not enough: the path must also be open to this workspace and session.
  const isReadable = (isFile || (status?.isDirectory() ?? false)) && isOpen(file.path);
  // A finite number that came with the attachment goes before the size on disk, which is used for
  // regular files only; a folder without a given size gets no size line.
  const size = Number.isFinite(file.size) ? Number(file.size) : isFile ? status?.size : undefined;
  const name = file.name || path.basename(file.path) || `attachment-${index + 1}`;
  // Lines that come out empty or false are dropped below. The size is compared with undefined, so
  // an empty file still shows "0 B".
  return [
    `- ${escapeLocalPathText(name)}`,
    `${ATTACHED_PLACE.source}${escapeLocalPathText(file.path) || "unavailable"}`,
    file.type && `  type: ${escapeLocalPathText(file.type)}`,
    typeof file.isImage === "boolean" && `  image: ${file.isImage ? "yes" : "no"}`,
    size !== undefined && `  size: ${formatBytes(size)}`,
    file.path && `  readable now: ${isReadable ? "yes" : "no"}`,
  ]
    .filter(Boolean)
    .join("\n");
}

/**
 * Steps of 1024: 1536 gives "1.5 KB", and 1048576 is the first to be shown in MB, as "1.0 MB".
 */
function formatBytes(bytes: number): string {
  if (bytes < 0) return "unknown";
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
