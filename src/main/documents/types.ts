import type { DocumentQueryIndex } from "../../shared/document-query/index.ts";
import type { Attachment, UnreadSource } from "../../shared/records/index.ts";
import type { ScanProgress } from "./scan-progress.ts";

export interface TranslationProgress {
  readonly phase?: string;
  readonly label?: string;
  readonly path?: string;
  readonly processed?: number;
  readonly total?: number;
  readonly indexPolicy?: string;
  readonly scan?: ScanProgress;
  readonly error?: string;
}

export interface TranslationOptions {
  readonly onProgress: (progress: TranslationProgress) => void;
  /** The message that the files came with. */
  readonly userText?: string;
  /** Ends the reading. The answer then says nothing about the files. */
  readonly signal?: AbortSignal | undefined;
  /** The conversation for which the documents' whole texts are kept. */
  readonly sessionId?: string | undefined;
}

export interface TranslationFailure {
  readonly ok: false;
  readonly reason?: string;
  readonly detail?: string;
}

export interface RecognizedImages {
  readonly ok: true;
  readonly text: string;
  /** Some image was not recognised, so all go on to the engine. */
  readonly keepOriginal?: boolean;
  /** Nobody has seen the images: only the words in them were read. */
  readonly isTextOnly?: boolean;
  readonly sourceCount?: number;
  readonly recognizedCount?: number;
  readonly failedCount?: number;
  readonly failedFiles?: readonly Attachment[];
}

/** Reads images for a model that can't. */
export interface VisionTranslator {
  hasVisionInputFiles(files: readonly Attachment[]): boolean;
  /** Null when no image can be read. */
  translateImages(
    files: readonly Attachment[],
    options: TranslationOptions & { readonly userText: string },
  ): Promise<RecognizedImages | TranslationFailure | null>;
  buildEnrichedUserText(engineText: string, context: string): string;
}

export interface ExtractedDocuments {
  /** What of the documents is not in `text`. */
  readonly unread?: readonly UnreadSource[];
  readonly ok: true;
  /** A section for each document, also for those that failed. */
  readonly text: string;
  readonly documentIndex?: DocumentQueryIndex | null;
  readonly documentIndexText?: string;
  /** Of the documents whose text is in `text`. */
  readonly extractedPaths?: readonly string[];
  /** Every document failed. */
  readonly keepOriginal?: boolean;
  /** Some document failed. */
  readonly degraded?: boolean;
}

/** Reads documents on this machine. */
export interface DocumentTranslator {
  /** Null when no document is left to extract. */
  extractDocuments(
    files: readonly Attachment[],
    options: TranslationOptions,
  ): Promise<ExtractedDocuments | TranslationFailure | null>;
  hasDocumentInputFiles(files: readonly Attachment[]): boolean;
  isExtractableDocumentFile(file: Attachment): boolean;
  buildEnrichedUserText(engineText: string, context: string): string;
}

/** Where an attachment is read from: the user's own file while it is there, else the staged copy. */
export type LivePathOf = (file: Attachment) => string;
