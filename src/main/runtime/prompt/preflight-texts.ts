/*
 * Builds the wording around attachments that are translated before sending: fallback paragraphs
 * for the model and notices for the page. The two context builders share fileList, and both kinds
 * of progress step end up as an EngineNotice. Error text from a translator passes redactSecrets in
 * failureDetail and progressNotice, whereas the context builders insert the detail they are given
 * as it is.
 */
import path from "node:path";
import type { EngineNotice } from "../../../shared/records/index.ts";
import { redactSecrets } from "../../base/index.ts";
import type { TranslationFailure, TranslationProgress } from "../../documents/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";
import { givenName, givenPath } from "./attachment.ts";
import type { AttachmentRecord } from "./types.ts";

/** Tells the model that the images were not read, so that it does not invent what they show. */
export function buildVisionFailureContext(files: readonly AttachmentRecord[], detail: string): string {
  return [
    "Image recognition fallback",
    `Recognition error: ${detail || "VISION_FAILED"}`,
    ...fileList("Attached image/vector file(s):", files),
    "The image recognition bridge did not produce text before sending. Do not claim visual details unless you can inspect the file through an available tool or the model can read the attachment directly. If the file is SVG or another text/vector artifact, read the file content directly. Keep the user's request moving instead of failing the turn.",
  ].join("\n");
}

/** Tells the model that the documents were not read, so that it does not invent what they say. */
export function buildDocumentFailureContext(files: readonly AttachmentRecord[], detail: string): string {
  return [
    "Document extraction fallback",
    `Extraction error: ${detail || "DOCUMENT_FAILED"}`,
    ...fileList("Attached file(s):", files),
    "The document content was not parsed before sending. Do not summarize, quote, or infer facts from the document based only on this metadata. Keep the user's request moving by retrying extraction with available tools/dependency packs, or explain that the file content could not be read yet.",
  ].join("\n");
}

function fileList(heading: string, files: readonly AttachmentRecord[]): string[] {
  // A file with neither name nor path yields no line. Names and paths are escaped, so that a line
  // break in one can't start a further entry.
  const lines = files.flatMap((file) => {
    const filePath = givenPath(file);
    const name = givenName(file) || path.basename(filePath);
    if (!name) return [];
    return `- ${escapeLocalPathText(name)}${filePath && ` (${escapeLocalPathText(filePath)})`}`;
  });
  // Without a single line the heading goes too, so the text never announces an empty list.
  return lines.length > 0 ? [heading, ...lines] : [];
}

/** What a failed translator says, without the keys that an answer of a service may repeat. */
export function failureDetail({ detail, reason }: TranslationFailure): string {
  // An empty detail falls through to the reason, and with neither the result is an empty string.
  return redactSecrets(detail || reason || "");
}

export function preflightNotice(
  code: string,
  level: "progress" | "info" | "warning",
  replacesCode?: string,
): EngineNotice {
  // Naming a replaced code also marks the notice as done, so a step still under way must not pass
  // it here.
  return { code, level, panel: true, replace: true, ...(replacesCode && { replacesCode, done: true }) };
}

/** One step of a translator, as a line and a bar in the page. */
export function progressNotice(domain: "image" | "document", event: TranslationProgress): EngineNotice {
  const { phase = "", processed = 0, total = 0, label = "", indexPolicy = "", scan } = event;
  if (scan) {
    const { pagesRead, pages } = scan;
    // The replaced code is added by hand, not as the third argument, which would set done while
    // pages are still being read.
    return {
      ...preflightNotice("scanReading", "progress"),
      replacesCode: "documentPreparing",
      params: { name: label, pagesRead, pages },
      progress: { domain, phase, label, done: pagesRead, total: pages },
    };
  }
  // Redacted once, before the error goes into both the visible line and the progress data.
  const error = redactSecrets(event.error ?? "").trim();
  const forDocuments = domain === "document";
  // Parts that don't apply are false or empty and are filtered out before joining. For an image
  // with label " a.png ", 1 of 3 and a token in the error, this gives "a.png 1/3 ·
  // token=[redacted]"; a total of 0 drops the count.
  const detail = [
    label.trim(),
    total > 0 && `${processed}/${total}`,
    forDocuments && indexPolicy && `· ${indexPolicy}`,
    error && `· ${error}`,
  ];
  return {
    code: "workProgress",
    level: "progress",
    panel: true,
    replace: true,
    replacesCode: forDocuments ? "documentPreparing" : "visionPreparing",
    detail: detail.filter(Boolean).join(" "),
    progress: { domain, phase, processed, total, label, ...(forDocuments && { indexPolicy }), error },
  };
}
