/*
 * Wraps a vision translator so that its failure can still yield something about the pictures. A
 * single picture is read on this machine; several are only listed with their paths and a command
 * for reading them, because reading all would take too long. Successful and null answers pass
 * through unchanged, and where nothing is gained the original failure goes back, at most with a
 * longer detail.
 */
import { escapeLocalPathText } from "../engine-text/index.ts";
import { documentFormatOf } from "./document-format.ts";
import type { ExtractedText, ExtractOptions } from "./extract-text.ts";
import { sourceOf } from "./sources.ts";
import type { LivePathOf, TranslationOptions, VisionTranslator } from "./types.ts";

const WHAT_IT_IS =
  "Nobody has looked at this picture. The characters on it were recognised on this machine, and all else that it shows is not known.";

const NO_SERVICE = "No service that describes pictures is set up.";
const NO_TEXT =
  "No text was recognised on this machine either: the picture may show none, or be too small or blurred to read.";

/** A minute for nine photos, which may only have to become smaller: the model knows what is asked. */
const TEXT_IF_NEEDED =
  'Nobody has looked at these pictures, and what they show is not known. Where the request needs the text on them, read it with `node "$TOVIX_EXTRACT_SCRIPT" --text PATH…`, which takes about ten seconds for each.';

interface Services {
  readonly livePathOf: LivePathOf;
  extractFileText(filePath: string, options: Pick<ExtractOptions, "signal">): Promise<ExtractedText>;
}

/** When no service can describe the pictures, a photographed bill or page still gives its text. */
export function withRecognisedText(vision: VisionTranslator, services: Services): VisionTranslator {
  // The spread copies own properties only, so the translator's other methods must be on the object
  // itself and not inherited from a class.
  return {
    ...vision,
    async translateImages(files, options) {
      const answer = await vision.translateImages(files, options);
      if (!answer || answer.ok) return answer;
      // The format is judged by the path that is read, not by the attachment's name.
      const pictures = files
        .map((file) => sourceOf(file, services.livePathOf))
        .filter(({ path }) => documentFormatOf(path) === "picture");
      const text = await textOf(pictures, options, services);
      // Checked before the empty text, since a reading that was broken off says nothing about
      // whether the picture holds text.
      if (options.signal?.aborted) return answer;
      if (!text) return { ...answer, detail: `${answer.detail ?? NO_SERVICE} ${NO_TEXT}` };
      // The pictures stay, for tools and models that can look at them.
      const counts = { sourceCount: pictures.length, recognizedCount: pictures.length, failedCount: 0 };
      // isTextOnly tells the caller that this success rests on no look at the pictures.
      return { ok: true, isTextOnly: true, text, keepOriginal: true, ...counts };
    },
  };
}

/**
 * Answers an empty string when there is no picture or the reading failed; the caller takes both as
 * no text.
 */
async function textOf(
  pictures: readonly ReturnType<typeof sourceOf>[],
  { onProgress, signal }: TranslationOptions,
  { extractFileText }: Services,
): Promise<string> {
  const [picture, ...more] = pictures;
  if (!picture) return "";
  if (more.length > 0) {
    const places = pictures.map(({ label, path }) => escapeLocalPathText(`- "${label}": ${path}`));
    return ["[Attached pictures]", ...places, TEXT_IF_NEEDED].join("\n");
  }
  const { label, path } = picture;
  onProgress({ phase: "image-started", label, total: 1, processed: 0 });
  const read = await extractFileText(path, { signal });
  if (!read.ok) return "";
  // Only the head, which holds the label and path, is escaped here. The recognised text follows as
  // it was read.
  const head = [`[Text on the picture "${label}"]`, `Source file path: ${path}`].map(escapeLocalPathText);
  return [...head, WHAT_IT_IS, "", read.text].join("\n");
}
