import type { Attachment } from "../../shared/records/index.ts";
import { escapeLocalPathText } from "../engine-text/index.ts";
import { documentFormatOf } from "./document-format.ts";
import type { ExtractedText, ExtractOptions } from "./extract-text.ts";
import { sourceOf } from "./sources.ts";
import type { LivePathOf, TranslationOptions, VisionTranslator } from "./types.ts";

const WHAT_IT_IS =
  "Nobody has looked at this picture. The characters on it were recognised on this machine, and all else that it shows is not known.";

const NO_TEXT =
  "No text was recognised with certainty. What may be written on it is not known: ask for it, or for a clearer photo.";

interface Services {
  readonly livePathOf: LivePathOf;
  extractFileText(filePath: string, options: Pick<ExtractOptions, "signal">): Promise<ExtractedText>;
}

/** When no service can describe the pictures, a photographed bill or page still gives its text. */
export function withRecognisedText(vision: VisionTranslator, services: Services): VisionTranslator {
  return {
    ...vision,
    async translateImages(files, options) {
      const answer = await vision.translateImages(files, options);
      if (!answer || answer.ok) return answer;
      const sections = await recognise(files, options, services);
      if (sections.length === 0 || options.signal?.aborted) return answer;
      // The pictures stay, for tools and models that can look at them.
      const counts = { sourceCount: sections.length, recognizedCount: sections.length, failedCount: 0 };
      return { ok: true, isTextOnly: true, text: sections.join("\n\n"), keepOriginal: true, ...counts };
    },
  };
}

async function recognise(
  files: readonly Attachment[],
  { onProgress, signal }: TranslationOptions,
  { livePathOf, extractFileText }: Services,
): Promise<string[]> {
  const pictures = files
    .map((file) => sourceOf(file, livePathOf))
    .filter(({ path }) => documentFormatOf(path) === "picture");
  const sections: string[] = [];
  let hasText = false;
  for (const [processed, { label, path }] of pictures.entries()) {
    onProgress({ phase: "image-started", label, total: pictures.length, processed });
    const read = await extractFileText(path, { signal });
    if (signal?.aborted) return [];
    hasText ||= read.ok;
    const head = [`[Text on the picture "${label}"]`, `Source file path: ${path}`].map(escapeLocalPathText);
    sections.push([...head, WHAT_IT_IS, "", read.ok ? read.text : NO_TEXT].join("\n"));
  }
  return hasText ? sections : [];
}
