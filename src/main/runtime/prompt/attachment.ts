import path from "node:path";
import { listOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { AttachmentRecord, PromptServices } from "./types.ts";

const TEXT_FIELDS = [
  "path",
  "filePath",
  "sourcePath",
  "name",
  "filename",
  "kind",
  "uri",
  "mime",
  "type",
  "mimeType",
  "mediaType",
  "source",
] as const;

/** Reads the attachments of a turn; members that aren't what they should be count as missing. */
export function readAttachments(files: unknown): AttachmentRecord[] {
  return listOf(files)
    .filter(isPlainRecord)
    .map((file) => ({
      ...Object.fromEntries(
        TEXT_FIELDS.filter((key) => typeof file[key] === "string").map((key) => [key, file[key]]),
      ),
      pathOnly: file.pathOnly === true,
      ...(typeof file.isImage === "boolean" && { isImage: file.isImage }),
    }));
}

export function givenName(attachment: AttachmentRecord): string {
  return attachment.name || attachment.filename || "";
}

export function givenPath(attachment: AttachmentRecord): string {
  return attachment.path || attachment.filePath || "";
}

/** With its dot, in lower case: of the file as it is read, else of the name that it is shown by. */
export function extensionOf(filePath: string, name: string): string {
  return (path.extname(filePath) || path.extname(name)).toLowerCase();
}

export interface LocatedAttachment {
  readonly attachment: AttachmentRecord;
  /** Where the content is read from; "" without a path. */
  readonly livePath: string;
  readonly extension: string;
}

export function locateAttachment(attachment: AttachmentRecord, services: PromptServices): LocatedAttachment {
  const livePath = services.resolveLiveFilePath(attachment);
  return { attachment, livePath, extension: extensionOf(livePath, givenName(attachment)) };
}
