import type { DocumentQueryIndex } from "../../../shared/document-query/index.ts";
import type { UnreadSource } from "../../../shared/records/index.ts";
import type { AttachmentRecord } from "./types.ts";

/** How much of the attached sources the turn has seen. The checks of the answer read it. */
export type SourceContentEvidence = {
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
  readonly unread: readonly UnreadSource[];
  readonly complete: boolean;
};

export type DocumentEvidence = SourceContentEvidence & {
  readonly index: DocumentQueryIndex | null;
  readonly documents: DocumentQueryIndex["documents"];
  readonly chunks: DocumentQueryIndex["chunks"];
  readonly extractedPaths: readonly string[];
};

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
