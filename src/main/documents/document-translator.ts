import { setImmediate as nextRound } from "node:timers/promises";
import type { Attachment, UnreadSource } from "../../shared/records/index.ts";
import { PLAIN_TEXT_EXTENSIONS } from "../../shared/text-files/index.ts";
import { firstUnits, foldLongLines } from "../../shared/values/index.ts";
import { beginningOf, getLogger, sharesOf } from "../base/index.ts";
import { appendExtractedContext, escapeLocalPathText } from "../engine-text/index.ts";
import { documentFormatOf } from "./document-format.ts";
import { EXTRACTABLE_EXTENSIONS } from "./extensions.ts";
import type { ExtractedText, ExtractOptions } from "./extract-text.ts";
import { type FileKnowledge, failureNotice, largeDocumentNotice } from "./notices.ts";
import {
  buildDocumentQueryIndex,
  type DocumentText,
  formatDocumentQueryIndexForPrompt,
} from "./query-index.ts";
import { saveDocumentText } from "./saved-text.ts";
import { type Source, sourceOf } from "./sources.ts";
import { tableOutline } from "./table-outline.ts";
import type {
  DocumentTranslator,
  ExtractedDocuments,
  LivePathOf,
  TranslationOptions,
  TranslationProgress,
} from "./types.ts";

/** Of a plain text, which the file tools read in pieces where it lies. */
const LARGE_TEXT_BYTES = 20 * 1024 * 1024;
/** Pictures make most of a large document, and its text is read in another process. */
const LARGE_DOCUMENT_BYTES = 100 * 1024 * 1024;
/** The index keeps an excerpt of each passage, and is written at once. Beyond this the saved text is searched. */
const MAX_INDEXED_CHARS = 1_000_000;
/** In the words of our own reader, which are those of the library that it reads with. */
const LOCKED = /password/i;

export interface DocumentTranslatorServices extends FileKnowledge {
  readonly livePathOf: LivePathOf;
  extractFileText(filePath: string, options: Omit<ExtractOptions, "env">): Promise<ExtractedText>;
}

const log = getLogger("document-translator");

export function createDocumentTranslator(services: DocumentTranslatorServices): DocumentTranslator {
  const extractable = (files: readonly Attachment[]) =>
    files
      .filter((file) => !file.isImage && !(file.source && file.pathOnly))
      .map((file) => sourceOf(file, services.livePathOf))
      .filter(({ bytes, extension, path }) => bytes !== null && isDocument(path, extension));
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

/** Pictures are seen or recognised elsewhere, but a scan that was saved as TIFF is a document. */
function isDocument(filePath: string, extension: string): boolean {
  const format = documentFormatOf(filePath);
  return format
    ? format !== "picture"
    : EXTRACTABLE_EXTENSIONS.has(extension) || PLAIN_TEXT_EXTENSIONS.has(extension);
}

interface ReadDocument {
  readonly source: Source;
  readonly text: string;
  /** Where the whole text stands; empty when it could not be saved. */
  readonly savedPath: string;
  readonly unread: string;
}

/** One file after the other. */
async function extractAll(
  sources: readonly Source[],
  services: DocumentTranslatorServices,
  { onProgress, signal, userText, sessionId = "" }: TranslationOptions,
): Promise<ExtractedDocuments | null> {
  const documents: ReadDocument[] = [];
  const notices: string[] = [];
  const failures: string[] = [];
  const extractedPaths: string[] = [];
  const unread: UnreadSource[] = [];
  let processed = 0;
  const report = (phase: string, more?: TranslationProgress) =>
    onProgress({ phase, total: sources.length, processed, ...more });

  report("started");
  for (const source of sources) {
    const { label, path } = source;
    report("file-started", { label, path });
    // The page gets its progress first: starting a process holds the main loop for a moment.
    await nextRound();
    if ((source.bytes ?? 0) > (documentFormatOf(path) ? LARGE_DOCUMENT_BYTES : LARGE_TEXT_BYTES)) {
      const { text, indexPolicy } = await largeDocumentNotice(source, services);
      if (signal?.aborted) return null;
      processed++;
      report("file-indexed", { label, path, indexPolicy });
      notices.push(section("Document", source, text));
      unread.push({ name: label });
      extractedPaths.push(path);
      continue;
    }
    const read = await services.extractFileText(path, {
      signal,
      told: userText,
      onScanProgress: (scan) => report("scan-reading", { label, path, scan }),
    });
    if (signal?.aborted) return null;
    processed++;
    if (!read.ok) {
      // It only looked like a document, and goes on as the attachment that it is.
      if (read.error.includes("UNSUPPORTED:")) continue;
      log.warn("extract failed for %s: %s", label, read.error);
      report("file-failed", { label, path, error: read.error });
      unread.push({ name: label, isLocked: LOCKED.test(read.error) });
      const { text } = await failureNotice(source, services, read.error);
      failures.push(section("Document unavailable", source, text));
      continue;
    }
    const { text, unread: uncertain = "" } = read;
    if (uncertain) report("file-unsure", { label, path, error: uncertain });
    else {
      report("file-extracted", { label, path, indexPolicy: "" });
      extractedPaths.push(path);
    }
    documents.push({
      source,
      text,
      unread: uncertain,
      savedPath: saveDocumentText(source, foldLongLines(text), sessionId),
    });
  }
  report("done");

  // Taking a text in, indexing it and building its prompt each get a round of the main loop.
  await nextRound();
  const shown = shownOf(documents);
  await nextRound();
  const documentIndex = shown.length > 0 ? buildDocumentQueryIndex(shown.map(indexedText)) : null;
  await nextRound();
  return {
    ok: true,
    text: [...shown.map(documentSection), ...notices, ...failures].join("\n\n"),
    documentIndex,
    documentIndexText: documentIndex ? formatDocumentQueryIndexForPrompt(documentIndex) : "",
    extractedPaths,
    keepOriginal: extractedPaths.length === 0,
    degraded: failures.length > 0 || documents.some((document) => document.unread),
    unread: [...unread, ...shown.flatMap(partNotShown)],
  };
}

interface ShownDocument extends ReadDocument {
  /** What the prompt holds of the text. */
  readonly shown: string;
  /** What that has before its first gap. */
  readonly beginning: string;
  readonly isOutline: boolean;
}

function shownOf(documents: readonly ReadDocument[]): ShownDocument[] {
  const sizesOf = (texts: readonly string[]) => texts.map((text) => Buffer.byteLength(text));
  const sizes = sizesOf(documents.map(({ text }) => text));
  const shares = sharesOf(sizes);
  const outlines = documents.map(({ text }, position) =>
    shares[position] === sizes[position] ? null : tableOutline(text),
  );
  // What an outline leaves of its share goes to the other documents.
  const room = sharesOf(sizesOf(documents.map(({ text }, position) => outlines[position]?.text ?? text)));
  return documents.map((document, position) => {
    const outline = outlines[position];
    const shown = beginningOf(outline?.text ?? document.text, room[position] ?? 0);
    return { ...document, shown, beginning: outline?.beginning ?? shown, isOutline: Boolean(outline) };
  });
}

const indexedText = ({ source, text, savedPath, isOutline }: ShownDocument): DocumentText => ({
  label: source.label,
  path: source.path,
  textPath: savedPath,
  text: isOutline ? text : firstUnits(text, MAX_INDEXED_CHARS),
  isTable: isOutline,
});

function partNotShown({ source, text, unread, savedPath, beginning }: ShownDocument): UnreadSource[] {
  if (unread) return [{ name: source.label }];
  if (beginning.length === text.length) return [];
  const [, lastPage] = [...beginning.matchAll(/^## Page (\d+)/gm)].at(-1) ?? [];
  return [
    {
      name: source.label,
      charsRead: beginning.length,
      ...(lastPage && { lastPage: Number(lastPage) }),
      ...(savedPath && { textPath: savedPath, nextLine: lineAfter(beginning, text) }),
    },
  ];
}

function documentSection(document: ShownDocument): string {
  const { source, text, savedPath, unread, shown, beginning } = document;
  const isWhole = beginning.length === text.length;
  const facts = [
    savedPath && `Whole text: ${savedPath}`,
    unread &&
      `Not read with certainty: ${unread}. Look at the file itself for that, or tell the user what could not be read.`,
    !isWhole && shareNote(document),
  ];
  const end = isWhole ? "" : `\n\n[Content truncated, original length: ${text.length} characters]`;
  return section("Document", source, shown + end, facts.filter(Boolean) as string[]);
}

/** The line of the saved text at which the part that is not shown begins. */
const lineAfter = (shown: string, text: string): number =>
  foldLongLines(shown).split("\n").length + (text[shown.length] === "\n" ? 1 : 0);

/** A model that takes the beginning for the whole answers "it does not say". */
function shareNote({ source, text, savedPath, beginning, isOutline }: ShownDocument): string {
  const place = savedPath || source.path;
  const percent = Math.max(1, Math.floor((100 * beginning.length) / text.length));
  const parts = isOutline
    ? [
        "Shown here: only how this table is built, with the first and the last rows of each long part.",
        `You have not seen the rows between them, which stand in ${place} at the lines named there.`,
        "Count, add up, compare, filter and look up with a program that reads the source file whole, not by what is shown.",
        "For a summary, a review or a translation of what the rows say, read them there to the end.",
      ]
    : [
        `Shown here: only the first ${percent}% of the text.`,
        `You have not seen the rest, which goes on at line ${lineAfter(beginning, text)} of ${place}.`,
        "Search that file for what the request is about, in the document's language and with several words for it (grep, or index_path and query_index of tovix_file_intelligence), and read the lines around each hit, before you answer and before you say that the document does not mention something.",
        "For a summary, a review or a translation of the whole, read on there to its end.",
        "Count and add up with a program that reads the source file whole.",
        /^## Page \d/m.test(text) ? 'The page of a hit is named by the last line "## Page …" above it.' : "",
      ];
  return parts.join(" ").trim();
}

function section(
  title: string,
  { label, path }: Source,
  text: string,
  facts: readonly string[] = [],
): string {
  const head = [`[${title}: "${label}"]`, `Source file path: ${path}`, ...facts].map(escapeLocalPathText);
  return [...head, "", text].join("\n");
}
