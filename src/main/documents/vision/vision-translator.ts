/*
 * Turns the pictures among a message's attachments into text sections that can be added to the
 * engine's text. Attachments are resolved to sources and filtered by extension, then the readable
 * ones go to the vision model one after another, all with the same prompt and configuration. A
 * picture that fails leaves a placeholder section and does not stop the rest. The result is null
 * when there is nothing to do or the caller aborted, a refusal when the key is missing or every
 * picture failed, and otherwise the joined sections with their counts.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";
import {
  appendExtractedContext,
  escapeLocalPathText,
  extractUserOriginalRequest,
  hasLayeredEngineText,
} from "../../engine-text/index.ts";
import { type Source, sourceOf } from "../sources.ts";
import type { LivePathOf, VisionTranslator } from "../types.ts";
import { buildVisionPrompt } from "./prompt.ts";
import { getVisionConfig, type SettingOf } from "./settings.ts";
import { type Fetch, translateImage } from "./vision-api.ts";

const VISION_EXTENSIONS = [".jpg", ".jpeg", ".png", ".gif", ".webp", ".bmp"];
const MAX_FAILURE_CHARS = 240;

export interface VisionServices {
  readonly livePathOf: LivePathOf;
  readonly settingOf: SettingOf;
  /** Empty without one. */
  mediaKey?(): string;
  readonly fetch: Fetch;
}

const log = getLogger("vision-translator");

const unreadSection = ({ label }: Source) => `[Image: ${escapeLocalPathText(label)}]`;

export function createVisionTranslator({
  livePathOf,
  settingOf,
  mediaKey,
  fetch,
}: VisionServices): VisionTranslator {
  const imagesAmong = (files: readonly Attachment[]) =>
    files
      .map((file) => sourceOf(file, livePathOf))
      .filter(({ extension }) => VISION_EXTENSIONS.includes(extension));

  const translateImages: VisionTranslator["translateImages"] = async (
    files,
    { userText, onProgress, signal },
  ) => {
    const images = imagesAmong(files);
    const readable = images.filter(({ bytes }) => bytes !== null);
    // Comes before the key is looked up, so a message without a readable picture never yields
    // NO_KEY.
    if (readable.length === 0) return null;
    const config = getVisionConfig(settingOf, mediaKey?.());
    if (!config.apiKey) return { ok: false, reason: "NO_KEY" };
    // The other layers would be taken for the question, and their words would choose the mode.
    const question = hasLayeredEngineText(userText) ? extractUserOriginalRequest(userText) : userText;
    const prompt = buildVisionPrompt(
      question,
      readable.map(({ label }) => label),
    );
    // Unreadable pictures count as failed from the start, and their placeholders precede all other
    // sections, whatever the order of the files.
    const failed = images.filter(({ bytes }) => bytes === null);
    const sections = failed.map(unreadSection);
    let firstFailure = "";
    for (const [position, image] of readable.entries()) {
      const { label } = image;
      const finished = { label, total: readable.length, processed: position + 1 };
      // `processed` has to follow the spread to override it: the second of three pictures starts
      // at 1 and ends at 2.
      onProgress({ ...finished, phase: "image-started", processed: position });
      try {
        const reply = await translateImage(fetch, config, image.path, prompt, signal);
        sections.push(`[Image recognition result: "${escapeLocalPathText(label)}"]\n${reply}`);
        onProgress({ ...finished, phase: "image-recognized" });
      } catch (failure) {
        // An abort drops the sections gathered so far and is not reported as a failed picture.
        if (signal?.aborted) return null;
        // A service may repeat the key that it refuses.
        const reason = redactSecrets(errorMessage(failure).replaceAll(config.apiKey, "[redacted]"));
        // The cut comes after the redaction; the other way round, a key that straddles the limit
        // would lose its end, no longer match, and stay partly readable.
        const error = reason.slice(0, MAX_FAILURE_CHARS) || "VISION_FAILED";
        log.warn("Vision translation failed for %s: %s", label, error);
        firstFailure ||= error;
        failed.push(image);
        sections.push(unreadSection(image));
        onProgress({ ...finished, phase: "image-failed", error });
      }
    }
    // At least one picture was readable here, so at least one request failed and `firstFailure` is
    // not empty.
    if (failed.length === images.length) {
      const detail = `Image recognition service is temporarily unavailable. Cause: ${firstFailure}. Please try again later.`;
      return { ok: false, reason: "API_FAILED", detail };
    }
    return {
      ok: true,
      text: sections.join("\n\n"),
      keepOriginal: failed.length > 0,
      sourceCount: images.length,
      recognizedCount: images.length - failed.length,
      failedCount: failed.length,
      failedFiles: failed.map(({ file }) => file),
    };
  };

  return {
    hasVisionInputFiles: (files) => imagesAmong(files).length > 0,
    translateImages,
    buildEnrichedUserText: (text, context) =>
      appendExtractedContext(text, context, "Image recognition result"),
  };
}
