import { setImmediate as nextRound } from "node:timers/promises";
import type { Attachment } from "../../shared/records/index.ts";
import { firstUnits } from "../../shared/values/index.ts";
import { getLogger } from "../base/index.ts";
import { appendExtractedContext, escapeLocalPathText } from "../engine-text/index.ts";
import { EXTRACTABLE_EXTENSIONS, OFFICE_EXTENSIONS } from "./extensions.ts";
import type { ExtractedText, ExtractOptions } from "./extract-text.ts";
import { type FileKnowledge, failureNotice, largeDocumentNotice } from "./notices.ts";
import {
  buildDocumentQueryIndex,
  type DocumentText,
  formatDocumentQueryIndexForPrompt,
} from "./query-index.ts";
import { type Source, sourceOf } from "./sources.ts";
import type {
  DocumentTranslator,
  ExtractedDocuments,
  LivePathOf,
  TranslationOptions,
  TranslationProgress,
} from "./types.ts";

const LARGE_DOCUMENT_INDEX_BYTES = 20 * 1024 * 1024;
const MAX_CHARS_PER_FILE = 80_000;
const MAX_TOTAL_CHARS = 200_000;
const NO_ROOM =
  "The documents before it took all the room of this message, so nothing of its content is here. Read it from its source path before you say anything about it.";

export interface DocumentTranslatorServices extends FileKnowledge {
  readonly livePathOf: LivePathOf;
  extractFileText(filePath: string, options: Pick<ExtractOptions, "signal">): Promise<ExtractedText>;
}

const log = getLogger("document-translator");

export function createDocumentTranslator(services: DocumentTranslatorServices): DocumentTranslator {
  const extractable = (files: readonly Attachment[]) =>
    files
      .filter((file) => !file.isImage)
      .map((file) => sourceOf(file, services.livePathOf))
      .filter(({ bytes, extension }) => bytes !== null && EXTRACTABLE_EXTENSIONS.has(extension));
  return {
    hasDocumentInputFiles: (files) => extractable(files).length > 0,
    isExtractableDocumentFile: (file) => extractable([file]).length > 0,
    async extractDocuments(files, options) {
      const sources = extractable(files);
      return sources.length > 0 ? await extractAll(sources, services, options) : null;
    },
    buildEnrichedUserText: (text, context) =>
      appendExtractedContext(text, context, "Document extraction result"),
  };
}

/** One file after the other. A document that finds no room stays an ordinary attachment, and the model is told. */
async function extractAll(
  sources: readonly Source[],
  services: DocumentTranslatorServices,
  { onProgress, signal }: TranslationOptions,
): Promise<ExtractedDocuments | null> {
  const used: DocumentText[] = [];
  const sections: string[] = [];
  const failures: string[] = [];
  let processed = 0;
  let room = MAX_TOTAL_CHARS;
  const report = (phase: string, more?: TranslationProgress) =>
    onProgress({ phase, total: sources.length, processed, ...more });

  report("started");
  for (const source of sources) {
    if (room <= 0) break;
    const { label, path } = source;
    report("file-started", { label, path });
    // The page gets its progress first: starting a process holds the main loop for a moment.
    await nextRound();
    const isLarge = (source.bytes ?? 0) > LARGE_DOCUMENT_INDEX_BYTES;
    const notice = isLarge ? await largeDocumentNotice(source, services) : null;
    const read: ExtractedText = notice
      ? { ok: true, text: notice.text }
      : await services.extractFileText(path, { signal });
    if (signal?.aborted) return null;
    processed++;
    if (!read.ok) {
      log.warn("extract failed for %s: %s", label, read.error);
      report("file-failed", { label, path, error: read.error });
      const { text } = await failureNotice(source, services, read.error);
      failures.push(section("Document unavailable", source, text));
      continue;
    }
    report(notice ? "file-indexed" : "file-extracted", {
      label,
      path,
      indexPolicy: notice?.indexPolicy ?? "",
    });
    const placed = truncated(read.text, Math.min(MAX_CHARS_PER_FILE, room));
    room -= placed.length;
    sections.push(section("Document", source, placed));
    used.push({ label, path, text: truncated(read.text, MAX_CHARS_PER_FILE) });
  }
  // Plain texts travel as attachments of their own.
  for (const source of sources.slice(processed).filter(({ extension }) => OFFICE_EXTENSIONS.has(extension))) {
    report("file-failed", { label: source.label, path: source.path, error: "NO_ROOM" });
    failures.push(section("Document not read", source, NO_ROOM));
  }
  report("done");

  // Taking a text in, indexing it and building its prompt each get a round of the main loop.
  await nextRound();
  const documentIndex = used.length > 0 ? buildDocumentQueryIndex(used) : null;
  await nextRound();
  return {
    ok: true,
    text: [...sections, ...failures].join("\n\n"),
    documentIndex,
    documentIndexText: documentIndex ? formatDocumentQueryIndexForPrompt(documentIndex) : "",
    extractedPaths: used.map(({ path }) => path),
    keepOriginal: used.length === 0,
    degraded: failures.length > 0,
  };
}

function truncated(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text;
  return `${firstUnits(text, maxChars)}\n\n[Content truncated, original length: ${text.length} characters]`;
}

function section(title: string, { label, path }: Source, text: string): string {
  const head = [`[${title}: "${label}"]`, `Source file path: ${path}`].map(escapeLocalPathText);
  return [...head, "", text].join("\n");
}
