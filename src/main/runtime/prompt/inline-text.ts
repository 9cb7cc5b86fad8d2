/*
 * Turns one attached text file into a fenced block for the prompt, or reports why its content
 * stays out. The checks that need no content, on path, extension and size, come first, and the
 * bytes are read after all of them pass. A null after onSkip means that the reason is already
 * noted, while a bare null leaves the caller free to try another way.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { firstUnits } from "../../../shared/values/index.ts";
import { decodeText, isPlainText } from "../../base/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";
import { givenName, locateAttachment } from "./attachment.ts";
import { ARCHIVE_REASON, formatAttachmentBytes, inspectPath, pathOnlyReason } from "./attachment-notes.ts";
import { fenceLanguage, isInlineTextExtension } from "./file-types.ts";
import { DEFAULT_MAX_TEXT_ATTACHMENT_CHARS, inlineByteLimit } from "./inline-limits.ts";
import type { AttachmentRecord, AttachmentSkip, PromptServices } from "./types.ts";

export interface InlineTextOptions {
  readonly maxInlineFileBytes?: number;
  readonly maxTextAttachmentChars?: number;
  readonly onSkip: (skip: AttachmentSkip) => void;
}

/** The attachment as fenced text for the prompt; null for what is no text file or can't be read. */
export async function fileToTextAttachment(
  attachment: AttachmentRecord,
  options: InlineTextOptions,
  services: PromptServices,
): Promise<string | null> {
  const { livePath, extension } = locateAttachment(attachment, services);
  const found = await inspectPath(livePath);
  if (!found) return null;
  const filename = givenName(attachment) || path.basename(livePath);
  // Returns null so that a refusal can report and end the method in one statement.
  const skip = (reason: string, size?: number) => {
    options.onSkip({ path: livePath, filename, reason, ...(size !== undefined && { size }) });
    return null;
  };
  if (attachment.pathOnly) return skip(await pathOnlyReason(attachment, livePath));
  if (services.isArchiveFilePath(livePath)) return skip(ARCHIVE_REASON);
  if (!isInlineTextExtension(extension) || !found.isFile()) return null;
  const limit = inlineByteLimit(options.maxInlineFileBytes);
  // A file of exactly the limit still passes: 7 bytes against a limit of 3 are refused, 3 against
  // 3 are not.
  if (found.size > limit) {
    return skip(`larger than text inline limit ${formatAttachmentBytes(limit)}`, found.size);
  }
  // A failed read is a bare null, but an empty file gives an empty buffer, which is truthy and
  // goes on.
  const bytes = await readFile(livePath).catch(() => null);
  if (!bytes) return null;
  const content = decodeText(bytes);
  if (!isPlainText(content))
    return skip("no plain text inside; use the source path with local tools", found.size);
  const text = shortened(content, options.maxTextAttachmentChars ?? DEFAULT_MAX_TEXT_ATTACHMENT_CHARS);
  const fence = fenceAround(text);
  return [
    `[Attached ${extension.slice(1).toUpperCase()}: ${escapeLocalPathText(filename)}]`,
    `Source path: ${escapeLocalPathText(livePath)}`,
    "",
    fence + fenceLanguage(extension),
    text,
    fence,
  ].join("\n");
}

function shortened(content: string, limit: number): string {
  if (content.length <= limit) return content;
  // The note comes on top of the limit, so the result is longer than the limit itself.
  return `${firstUnits(content, limit)}\n\n[Attachment text truncated, original length: ${content.length} characters]`;
}

/** Longer than any run of backticks in the text, which would end the block early. */
function fenceAround(text: string): string {
  // Starting from 2 gives a plain text the usual fence of 3; runs of 3 and 4 inside give 5.
  const longest = (text.match(/`{3,}/g) ?? []).reduce((length, run) => Math.max(length, run.length), 2);
  return "`".repeat(longest + 1);
}
