import type { AttachmentRecord } from "./types.ts";

export interface TranslationProgress {
  readonly phase?: string;
  readonly label?: string;
  readonly path?: string;
  readonly processed?: number;
  readonly total?: number;
  readonly indexPolicy?: string;
  readonly error?: string;
}

export interface TranslationFailure {
  readonly ok: false;
  readonly reason?: string;
  readonly detail?: string;
}

export interface RecognizedImages {
  readonly ok: true;
  readonly text: string;
  readonly keepOriginal?: boolean;
  readonly sourceCount?: number;
  readonly recognizedCount?: number;
  readonly failedCount?: number;
  readonly failedFiles?: readonly AttachmentRecord[];
}

/** Reads images for a model that can't. */
export interface VisionTranslator {
  hasVisionInputFiles(files: readonly AttachmentRecord[]): boolean;
  /** Null when no image can be read. */
  translateImages(
    files: readonly AttachmentRecord[],
    options: {
      readonly userText: string;
      readonly onProgress: (progress: TranslationProgress) => void;
    },
  ): Promise<RecognizedImages | TranslationFailure | null>;
  buildEnrichedUserText(engineText: string, context: string): string;
}

export interface DocumentIndex {
  readonly documents?: readonly unknown[];
  readonly chunks?: readonly unknown[];
}

export interface ExtractedDocuments {
  readonly ok: true;
  readonly text: string;
  readonly documentIndex?: DocumentIndex | null;
  readonly documentIndexText?: string;
  readonly extractedPaths?: readonly string[];
  readonly keepOriginal?: boolean;
  readonly degraded?: boolean;
}

/** Reads documents on this machine. */
export interface DocumentTranslator {
  /** Null when no document is left to extract. */
  extractDocuments(
    files: readonly AttachmentRecord[],
    options: { readonly onProgress: (progress: TranslationProgress) => void },
  ): Promise<ExtractedDocuments | TranslationFailure | null>;
  hasDocumentInputFiles(files: readonly AttachmentRecord[]): boolean;
  isExtractableDocumentFile(file: AttachmentRecord): boolean;
  buildEnrichedUserText(engineText: string, context: string): string;
}

/** How much of the attached sources the turn has seen. The checks of the answer read it. */
export interface SourceContentEvidence {
  /** "image", "document", or what else a turn drew on. */
  readonly sourceType: string;
  readonly method: string;
  /** "available": the model looks at the images itself. */
  readonly status: "available" | "complete" | "partial" | "unavailable";
  readonly sourceCount: number;
  readonly observedCount: number;
  readonly failedCount: number;
  readonly extractedChars: number;
  readonly coverageLimited: boolean;
  readonly complete: boolean;
}

export interface DocumentEvidence extends SourceContentEvidence {
  readonly index: DocumentIndex | null;
  readonly documents: readonly unknown[];
  readonly chunks: readonly unknown[];
  readonly extractedPaths: readonly string[];
}

/** Always a success: what could not be read is said in the text, and the turn goes on. */
export interface PreflightResult<File extends AttachmentRecord> {
  readonly ok: true;
  readonly text: string;
  /** What still travels with the prompt. */
  readonly files: readonly File[];
}

export interface VisionPreflight<File extends AttachmentRecord> extends PreflightResult<File> {
  readonly visionEvidence?: SourceContentEvidence;
  readonly visionDegraded?: boolean;
}

export interface DocumentPreflight<File extends AttachmentRecord> extends PreflightResult<File> {
  readonly documentEvidence?: DocumentEvidence;
  readonly documentDegraded?: boolean;
}
