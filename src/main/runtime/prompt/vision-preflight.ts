/*
 * Settles what becomes of attached images before a prompt is sent. A model that sees gets them
 * untouched; for another, a translator's words are merged into the user's text, and the files are
 * dropped or kept depending on how that went. One extension test decides which files are counted,
 * dropped and reported as unread. Notices go out while the work proceeds, and the evidence in the
 * answer says how many images were really observed. An answer without success still gives an `ok`
 * result, marked as degraded.
 */
import path from "node:path";
import type { EngineNotice } from "../../../shared/records/index.ts";
import type { RecognizedImages, VisionTranslator } from "../../documents/index.ts";
import { givenName, givenPath } from "./attachment.ts";
import { RASTER_IMAGE_EXTENSIONS } from "./file-types.ts";
import {
  buildVisionFailureContext,
  failureDetail,
  preflightNotice,
  progressNotice,
} from "./preflight-texts.ts";
import type { SourceContentEvidence, VisionPreflight } from "./preflight-types.ts";
import { sourceContentEvidence } from "./source-evidence.ts";
import type { AttachmentRecord } from "./types.ts";

export interface VisionPreflightOptions {
  readonly translator: VisionTranslator;
  /** The turn's model reads images itself. */
  readonly nativeVision?: boolean;
  readonly emitNotice: (notice: EngineNotice) => void;
  readonly signal?: AbortSignal;
}

/** By its path alone where it has one: that is what the translator goes by. */
export function isVisionRasterFile(file: AttachmentRecord): boolean {
  // Lower case is needed because the set is looked up exactly: "/a/Photo.PNG" is tested as ".png".
  return RASTER_IMAGE_EXTENSIONS.has(path.extname(givenPath(file) || givenName(file)).toLowerCase());
}

export function withoutVisionFiles<File extends AttachmentRecord>(files: readonly File[]): File[] {
  return files.filter((file) => !isVisionRasterFile(file));
}

/**
 * Turns attached images into text for a model that can't see them. The caller looks whether its turn is still
 * the current one before it uses the result; a failure that the translator throws is the caller's too.
 */
export async function runVisionPreflight<File extends AttachmentRecord>(
  text: string,
  files: readonly File[],
  options: VisionPreflightOptions,
): Promise<VisionPreflight<File>> {
  const { translator, emitNotice, signal } = options;
  const imageCount = files.filter(isVisionRasterFile).length;
  if (options.nativeVision) {
    // Nothing here has looked at the images, so no observed count is given, and with the status
    // "available" the record is never complete.
    const seen = { sourceType: "image", method: "native_model_input", status: "available" } as const;
    const visionEvidence = sourceContentEvidence({ ...seen, sourceCount: imageCount });
    return { ok: true, text, files, ...(imageCount > 0 && { visionEvidence }) };
  }
  // With nothing to translate, the text stays as it is and no notice goes out. Raster files are
  // still taken out, since the model can't read them.
  if (!translator.hasVisionInputFiles(files)) return { ok: true, text, files: withoutVisionFiles(files) };

  emitNotice(preflightNotice("visionPreparing", "progress"));
  const answer = await translator.translateImages(files, {
    userText: text,
    signal,
    onProgress: (event) => emitNotice(progressNotice("image", event)),
  });
  // Covers both no answer at all and a refusal; the detail below tells the two apart.
  if (!answer?.ok) {
    emitNotice(preflightNotice("visionSkipped", "warning", "visionPreparing"));
    const detail = answer
      ? failureDetail(answer)
      : "No readable local image file was available to the vision bridge.";
    // The turn goes on with all its files and a text about the failure. Without a status the
    // evidence falls back to "unavailable", and every image counts as failed and unread.
    return {
      ok: true,
      text: translator.buildEnrichedUserText(text, buildVisionFailureContext(files, detail)),
      files,
      visionEvidence: sourceContentEvidence({
        sourceType: "image",
        method: "vision_bridge",
        sourceCount: imageCount,
        failedCount: imageCount,
        unread: files.filter(isVisionRasterFile).map(unreadImage),
      }),
      visionDegraded: true,
    };
  }
  emitNotice(
    preflightNotice(answer.isTextOnly ? "visionTextOnly" : "visionReady", "info", "visionPreparing"),
  );
  const failedFiles = answer.failedFiles ?? [];
  // Empty pieces are left out, so that no stray blank lines get into the prompt.
  const context = [answer.text, failedImagesContext(failedFiles)].filter(Boolean).join("\n\n");
  // One failed image is enough to keep all files, the recognized ones included.
  return {
    ok: true,
    text: translator.buildEnrichedUserText(text, context),
    files: answer.keepOriginal || failedFiles.length > 0 ? files : withoutVisionFiles(files),
    visionEvidence: recognitionEvidence(answer, imageCount),
  };
}

const unreadImage = (file: AttachmentRecord) => ({ name: givenName(file) });

function failedImagesContext(failedFiles: readonly AttachmentRecord[]): string {
  if (failedFiles.length === 0) return "";
  const detail = `${failedFiles.length} attached image(s) could not be recognized by the vision bridge.`;
  return buildVisionFailureContext(failedFiles, detail);
}

function recognitionEvidence(answer: RecognizedImages, imageCount: number): SourceContentEvidence {
  // A count of 0 also falls back to the number of attached images.
  const sourceCount = answer.sourceCount || imageCount;
  // Without a recognized count it is derived: 3 sources with 1 failed give 2 observed, hence
  // "partial".
  const observedCount = answer.recognizedCount ?? Math.max(0, sourceCount - (answer.failedCount ?? 0));
  // An answer that is text only is never complete; even 3 observed of 3 stay "partial".
  const everyImage = !answer.isTextOnly && sourceCount > 0 && observedCount >= sourceCount;
  // Where more was observed than there were sources, the derived failures are negative, and
  // `sourceContentEvidence` raises them to 0.
  return sourceContentEvidence({
    sourceType: "image",
    method: "vision_bridge",
    status: everyImage ? "complete" : observedCount > 0 ? "partial" : "unavailable",
    sourceCount,
    observedCount,
    failedCount: answer.failedCount || sourceCount - observedCount,
    unread: (answer.failedFiles ?? []).map(unreadImage),
    extractedChars: answer.text.length,
  });
}
