import { createHash, randomUUID } from "node:crypto";
import { createReadStream, constants as fsConstants, type Stats } from "node:fs";
import { access, copyFile, mkdir, open, rm, stat } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import type { StagedFile } from "../../shared/channels/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import {
  decodeText,
  errorCode,
  errorMessage,
  getLogger,
  looksLikeText,
  numberedName,
  realPathOf,
  safeAttachmentName,
  sha256Hex,
  withExtension,
} from "../base/index.ts";
import { noteCopy } from "../config/index.ts";
import { ARCHIVE_SUFFIXES, detectArchiveFormat, isSemanticZipContainerPath } from "./archive-format.ts";
import { ALL_SUPPORTED, extensionOf, isImageExtension } from "./file-kinds.ts";
import { imageExtensionFromBuffer, imageExtensionFromFile, readFirstBytes } from "./first-bytes.ts";
import { COPY_INTO_STAGING_MAX_BYTES, MAX_PATHLESS_BUFFER_BYTES } from "./limits.ts";
import { findPrivateOriginal } from "./private-contents.ts";
import { findPrivatePlaces } from "./private-places.ts";

const SAMPLE_BYTES = 4096;

export type StagingFailure = "FILE_NOT_FOUND" | "UNSUPPORTED_PATH" | "FILE_TOO_LARGE";

/** What staging refuses, with the code as its message and as its `code`. */
export class StagingError extends Error {
  readonly code: StagingFailure;

  constructor(code: StagingFailure) {
    super(code);
    this.code = code;
  }
}

/**
 * Makes attachments of what the user picks, drops and pastes. Small files that a model can read are copied into
 * the staging folder, so that the message carries what was attached; everything else stays where it lies. Nothing
 * here deletes: `emptyStagingFolder` does.
 */
export class FileStagingManager {
  readonly #folder: string;
  readonly #jpegOf: (filePath: string) => Promise<Buffer | null>;

  /** `jpegOf` gives pictures that neither the page nor a model can read in a form that they can, and null for all else. */
  constructor(folder: string, jpegOf: (filePath: string) => Promise<Buffer | null> = async () => null) {
    this.#folder = folder;
    this.#jpegOf = jpegOf;
  }

  getStagingDir(): string {
    return this.#folder;
  }

  async stageFromPath(sourcePath: string, displayName = ""): Promise<StagedFile> {
    const stats = await statOf(sourcePath);
    const isDirectory = stats.isDirectory();
    if (!isDirectory && !stats.isFile()) throw new StagingError("UNSUPPORTED_PATH");

    const requestedName = safeAttachmentName(displayName);
    const jpeg = isDirectory ? null : await this.#jpegOf(sourcePath);
    if (jpeg) {
      const photo = await this.stageFromBuffer(jpeg, `${path.parse(requestedName || sourcePath).name}.jpg`);
      noteCopy(photo.path, [sourcePath]);
      return { ...photo, isPrivate: this.#isPrivate(sourcePath) };
    }
    const extension =
      extensionOf(sourcePath) ||
      extensionOf(requestedName) ||
      (isDirectory ? "" : imageExtensionFromFile(sourcePath));
    const archive =
      isDirectory || isSemanticZipContainerPath(sourcePath) ? "" : detectArchiveFormat(sourcePath);
    const isSupported = !isDirectory && !archive && ALL_SUPPORTED.has(extension);
    const isImage = isSupported && isImageExtension(extension);

    const name = withExtension(requestedName || path.basename(sourcePath), extension);
    const staged = isSupported && stats.size <= COPY_INTO_STAGING_MAX_BYTES;
    const copy = staged ? await this.#copy(sourcePath, name, extension) : null;
    return {
      id: randomUUID(),
      name,
      path: copy ?? sourcePath,
      sourcePath,
      type: isDirectory ? "directory" : archive || extension.slice(1) || "file",
      extension: archiveSuffixOf(sourcePath) || extension,
      kind: kindOf({ isDirectory, archive, isImage, isKnown: isSupported || isText(sourcePath) }),
      size: isDirectory ? 0 : stats.size,
      mtimeMs: stats.mtimeMs,
      contentHash: copy && (await hashFile(copy)),
      staged,
      pathOnly: !isSupported,
      readable: await isReadable(sourcePath),
      isDirectory,
      isImage,
      isPrivate: this.#isPrivate(sourcePath),
    };
  }

  #isPrivate(file: string): boolean {
    return findPrivatePlaces(this.#folder).places.some((place) => isPathIn(place, realPathOf(file)));
  }

  /** For data without a file of its own, such as a copied picture. */
  async stageFromBuffer(bytes: Uint8Array, name = ""): Promise<StagedFile> {
    const requestedName = safeAttachmentName(name);
    const extension =
      extensionOf(requestedName) || imageExtensionFromBuffer(bytes) || (requestedName ? "" : ".png");
    if (bytes.byteLength > MAX_PATHLESS_BUFFER_BYTES) throw new StagingError("FILE_TOO_LARGE");
    // Whatever way it takes to the message, other conversations must not read it.
    const original = await findPrivateOriginal(bytes);
    const own = original ? await this.stageFromPath(original, requestedName) : null;
    if (own?.staged) return own;

    const fullName = withExtension(requestedName || "pasted-image", extension);
    const stagedPath = await this.#place(fullName, extension, (target) => writeNewFile(target, bytes));
    const contentHash = `sha256:${sha256Hex(bytes)}`;
    if (!ALL_SUPPORTED.has(extension)) {
      // Without a source, since this is all there is of it.
      const { sourcePath: _, ...file } = await this.stageFromPath(stagedPath, fullName);
      return { ...file, contentHash };
    }
    const { size, mtimeMs } = await stat(stagedPath);
    return {
      id: randomUUID(),
      name: fullName,
      path: stagedPath,
      type: extension.slice(1),
      size,
      mtimeMs,
      contentHash,
      isImage: isImageExtension(extension),
    };
  }

  async #copy(sourcePath: string, name: string, extension: string): Promise<string> {
    const mode = fsConstants.COPYFILE_EXCL | fsConstants.COPYFILE_FICLONE;
    const copy = await this.#place(name, extension, (target) => copyFile(sourcePath, target, mode));
    noteCopy(copy, [sourcePath]);
    return copy;
  }

  /** `create` fails for a name that is taken, so two attachments at the same time never share one. */
  async #place(name: string, extension: string, create: (target: string) => Promise<void>): Promise<string> {
    await mkdir(this.#folder, { recursive: true });
    for (let number = 0; ; number += 1) {
      const target = path.join(this.#folder, numberedName(name, extension, number));
      try {
        await create(target);
        return target;
      } catch (error) {
        if (errorCode(error) !== "EEXIST") throw error;
      }
    }
  }
}

/** Endings such as that of a Dockerfile say nothing. A folder has no bytes to read. */
const isText = (sourcePath: string): boolean =>
  looksLikeText(decodeText(readFirstBytes(sourcePath, SAMPLE_BYTES)));

async function statOf(sourcePath: string): Promise<Stats> {
  try {
    return await stat(sourcePath);
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(errorCode(error))) throw new StagingError("FILE_NOT_FOUND");
    throw error;
  }
}

function kindOf(facts: {
  isDirectory: boolean;
  archive: string;
  isImage: boolean;
  isKnown: boolean;
}): StagedFile["kind"] {
  if (facts.isDirectory) return "directory";
  if (facts.archive) return "archive";
  if (facts.isImage) return "image";
  return facts.isKnown ? "file" : "binary";
}

/** Shorter than the list by which archives are known: the other suffixes are extensions of their own. */
const STAGED_ARCHIVE_SUFFIXES = ARCHIVE_SUFFIXES.slice(0, ARCHIVE_SUFFIXES.indexOf(".jar"));

function archiveSuffixOf(sourcePath: string): string {
  const name = sourcePath.toLowerCase();
  return STAGED_ARCHIVE_SUFFIXES.find((suffix) => name.endsWith(suffix)) ?? "";
}

async function isReadable(sourcePath: string): Promise<boolean> {
  return access(sourcePath, fsConstants.R_OK).then(
    () => true,
    () => false,
  );
}

async function hashFile(filePath: string): Promise<string | null> {
  const hash = createHash("sha256");
  try {
    await pipeline(createReadStream(filePath), hash);
    return `sha256:${hash.digest("hex")}`;
  } catch (error) {
    getLogger("files").warn("no digest of %s: %s", filePath, errorMessage(error));
    return null;
  }
}

async function writeNewFile(target: string, bytes: Uint8Array): Promise<void> {
  const file = await open(target, "wx");
  try {
    await file.writeFile(bytes);
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}
