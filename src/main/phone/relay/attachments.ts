import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { fieldsOf, firstText, firstUnits, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, writeFileAtomic } from "../../base/index.ts";

const MAX_BYTES = 512 * 1024;
const DEFAULT_ATTACHMENT_TTL_MS = 24 * 60 * 60_000;
const MAX_NAME_LENGTH = 60;
const PREFIX = "mcmd_";

const EXT_BY_MIME = new Map([
  ["image/jpeg", "jpg"],
  ["image/jpg", "jpg"],
  ["image/png", "png"],
  ["image/webp", "webp"],
  ["image/gif", "gif"],
  ["application/pdf", "pdf"],
  ["text/plain", "txt"],
]);

export type WrittenFile = { readonly path: string; readonly name: string };

interface AttachmentFolder {
  readonly tmpDir: string;
  /** Keeps the files of one command apart from those of all others. A repetition has the same, and writes nothing. */
  readonly stamp: string;
  /** The paths that turns without an end name. These stay, however old they are. */
  pathsInUse(): ReadonlySet<string>;
}

const log = getLogger("mobile-pairing");

/** Writes what can be written: the phone learns of the rest from the number of files. */
export function materializeMobileAttachments(
  attachments: readonly unknown[],
  folder: AttachmentFolder,
): WrittenFile[] {
  try {
    mkdirSync(folder.tmpDir, { recursive: true });
    cleanupExpiredMobileAttachments(folder);
  } catch (error) {
    log.warn("old phone attachments stay for now: %s", errorMessage(error));
  }
  return attachments.flatMap((attachment, position) => {
    const decoded = decodeAttachment(attachment);
    if (!decoded) return [];
    const file = path.join(folder.tmpDir, `${PREFIX}${folder.stamp}_${position}_${decoded.name}`);
    try {
      if (!existsSync(file)) writeFileAtomic(file, decoded.buffer);
      return [{ path: file, name: decoded.name }];
    } catch (error) {
      log.warn("mobile attachment materialize failed: %s", errorMessage(error));
      return [];
    }
  });
}

function decodeAttachment(attachment: unknown): { buffer: Buffer; name: string } | null {
  const { name, mimeType, type, dataBase64, data } = fieldsOf(attachment);
  const ext = EXT_BY_MIME.get(firstText(mimeType, type).toLowerCase());
  if (!ext) return null;
  const buffer = Buffer.from(firstText(dataBase64, data).replace(/^data:[^,]*,/, ""), "base64");
  if (buffer.length === 0 || buffer.length > MAX_BYTES) return null;
  return { buffer, name: safeBaseName(textOf(name), ext) };
}

/** Holds no separator, and ends as its type says. Letters of every script stay: by them the user knows the file. */
function safeBaseName(name: string, ext: string): string {
  const stem = firstUnits(
    name.replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, "_").replace(/^[._]+/, ""),
    MAX_NAME_LENGTH,
  ).replace(/\.[^.]*$/, "");
  return `${stem || "attachment"}.${ext}`;
}

function cleanupExpiredMobileAttachments({ tmpDir, pathsInUse }: AttachmentFolder): void {
  const expired = readdirSync(tmpDir)
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => path.join(tmpDir, name))
    .filter((file) => {
      const stats = lstatSync(file, { throwIfNoEntry: false });
      return stats?.isFile() && Date.now() - stats.mtimeMs > DEFAULT_ATTACHMENT_TTL_MS;
    });
  if (expired.length === 0) return;
  const inUse = pathsInUse();
  for (const file of expired) if (!inUse.has(file)) rmSync(file, { force: true });
}
