/*
 * Decides whether one attachment travels to the model as a file part, and builds that part.
 * Path-only attachments are turned away first, those that bring their own uri and type are passed
 * on by reference, and the rest are read from disk. The last two routes share the same type check.
 * A null result is reported through `onSkip` with a reason, except where a local file is missing,
 * unreadable or not a regular file.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { dataUrl, pictureForModel } from "../../files/index.ts";
import { extensionOf, givenName, givenPath, locateAttachment } from "./attachment.ts";
import {
  ARCHIVE_REASON,
  formatAttachmentBytes,
  inspectPath,
  localIntelligenceReason,
  pathOnlyReason,
} from "./attachment-notes.ts";
import {
  filePartMimeAllowed,
  imageTypeOf,
  isInlineTextExtension,
  isPathOnlyDocument,
  isRasterImage,
  mimeOfExtension,
} from "./file-types.ts";
import { inlineByteLimit } from "./inline-limits.ts";
import type { AttachmentRecord, AttachmentSkip, FilePart, PromptServices } from "./types.ts";

export interface FilePartOptions {
  readonly maxInlineFileBytes?: number;
  readonly allowImageFileParts?: boolean;
  /**
   * Null or left out means an empty list, so nothing but allowed images can pass.
   */
  readonly allowedFilePartMimes?: readonly string[] | null;
  readonly onSkip: (skip: AttachmentSkip) => void;
  /** What the model must know of a part. */
  readonly onNote: (note: string) => void;
}

/** The attachment as a part that carries its bytes; null for what the model must not or cannot take so. */
export async function fileToPart(
  attachment: AttachmentRecord,
  options: FilePartOptions,
  services: PromptServices,
): Promise<FilePart | null> {
  const given = { path: givenPath(attachment), filename: givenName(attachment) };
  // Comes before the uri check, so a path-only attachment never becomes a part, even if it has a
  // uri.
  if (attachment.pathOnly) {
    const { livePath } = locateAttachment(attachment, services);
    options.onSkip({ ...given, reason: await pathOnlyReason(attachment, livePath) });
    return null;
  }
  if (attachment.uri && attachment.mime) {
    // Nothing is read from disk on this route, so the extension comes from the given path or name,
    // not from the live path.
    const extension = extensionOf(given.path, given.filename);
    const reason = refusal(attachment, extension, attachment.mime, options);
    if (reason) {
      options.onSkip({ ...given, reason });
      return null;
    }
    // An empty name spreads to nothing, which leaves `filename` out of the part.
    const name = attachment.name && { filename: attachment.name };
    return { type: "file", mime: attachment.mime, ...name, url: attachment.uri };
  }
  return localFilePart(attachment, options, services);
}

async function localFilePart(
  attachment: AttachmentRecord,
  options: FilePartOptions,
  services: PromptServices,
): Promise<FilePart | null> {
  const { livePath, extension } = locateAttachment(attachment, services);
  const found = await inspectPath(livePath);
  if (!found) return null;
  const filename = givenName(attachment) || path.basename(livePath);
  // Reports and returns null in one step, so that each check below can end the function with it.
  const skip = (reason: string, size?: number) => {
    options.onSkip({ path: livePath, filename, reason, ...(size !== undefined && { size }) });
    return null;
  };
  // Directories, archives and texts are sorted out before the type check, so each gets its own
  // reason instead of the general refusal. For ".svg" the reason is "svg_text_attachment".
  if (found.isDirectory()) return skip(localIntelligenceReason("directory"));
  if (services.isArchiveFilePath(livePath)) return skip(ARCHIVE_REASON);
  if (isInlineTextExtension(extension)) return skip(`${extension.slice(1)}_text_attachment`);
  const mime = attachment.mime || mimeOfExtension(extension);
  const reason = refusal(attachment, extension, mime, options);
  if (reason) return skip(reason);
  if (!found.isFile()) return null;
  const limit = inlineByteLimit(options.maxInlineFileBytes);
  // Checked before reading, so an oversized file is never loaded. A file of exactly the limit
  // passes.
  if (found.size > limit) return skip(`larger than inline limit ${formatAttachmentBytes(limit)}`, found.size);
  const bytes = await readFile(livePath).catch(() => null);
  if (!bytes) return null;
  // For images the bytes decide, not the name or stated type: a PNG called photo.jpg goes out as
  // image/png. An empty or unrecognized image gives null and is skipped.
  const type = mime.toLowerCase().startsWith("image/") ? imageTypeOf(bytes) : mime;
  if (!type) return skip("no readable image inside; use the source path with local tools", found.size);
  // When there is no converted picture, the original bytes go out under the detected type. The
  // type and bytes are taken together from one source, so they can't disagree.
  const smaller = type.startsWith("image/") ? await pictureForModel(bytes) : null;
  if (smaller?.note) options.onNote(`${filename}: ${smaller.note}`);
  const shown = smaller ?? { type, bytes };
  return { type: "file", mime: shown.type, filename, url: dataUrl(shown) };
}

/** Why a file of this type does not travel as it is; null when it may. */
function refusal(
  attachment: AttachmentRecord,
  extension: string,
  mime: string,
  options: FilePartOptions,
): string | null {
  // Documents are tested first, so listing their type as allowed doesn't let them through.
  if (isPathOnlyDocument(attachment, extension)) {
    return "document handled through Tovix document extraction/source path, not uploaded as a raw model file part";
  }
  // Only an explicit true lets raster images through; "image/png" in `allowedFilePartMimes` has no
  // effect without it.
  if (isRasterImage(attachment, extension, mime) && options.allowImageFileParts !== true) {
    return "image handled through Tovix vision extraction/source path, not uploaded as a raw model file part";
  }
  // Other types must be both listed and passable by the engine: "text/plain" passes once listed,
  // while "application/zip" is refused even then.
  return filePartMimeAllowed(mime, options)
    ? null
    : "not an explicitly safe inline type; use the source path with local tools";
}
