import { OPEN_DATA } from "../data-folder/index.ts";
import { fieldsOf, isPlainRecord, listOf, recordsOf, textOf } from "../values/index.ts";

/** The folder of the stored records, inside the user-data folder. */
export const DOCUMENT_QUERY_FOLDER = OPEN_DATA.documents;

export type IndexedDocument = {
  readonly id: string;
  readonly label: string;
  readonly path: string;
  /** The file that holds the document's whole extracted text. */
  readonly textPath?: string;
  readonly charLength: number;
};

/** Points into a document's extracted text; `charEnd` is exclusive. */
export type DocumentChunk = {
  readonly documentId: string;
  readonly chunkId: string;
  readonly label: string;
  readonly charStart: number;
  readonly charEnd: number;
  readonly heading: string;
  readonly excerpt: string;
};

export type DocumentQueryIndex = {
  readonly schemaVersion: number;
  readonly documents: readonly IndexedDocument[];
  readonly chunks: readonly DocumentChunk[];
};

/** The index of one turn's documents, as the main process stores it and the query script reads it. */
export type DocumentQueryRecord = {
  readonly schemaVersion: number;
  readonly sessionId: string;
  readonly turnId: string;
  readonly createdAt: string;
  readonly extractedPaths: readonly string[];
  readonly index: DocumentQueryIndex;
};

/** An id as the name of a file or folder. */
export function safeSegment(value: string | null | undefined): string {
  const segment = (value ?? "")
    .replace(/[^\w.-]+/g, "_")
    .replace(/^_+|_+$/g, "")
    .slice(0, 160);
  return /^\.{0,2}$/.test(segment) ? "unknown" : segment;
}

/** Takes a stored record or a bare index. Null when it has neither documents nor chunks. */
export function normalizeDocumentQueryRecord(stored: unknown): DocumentQueryRecord | null {
  const record = fieldsOf(stored);
  const index = isPlainRecord(record.index) ? record.index : record;
  const documents = recordsOf(index.documents).map((document) => ({
    id: textOf(document.id),
    label: textOf(document.label),
    path: textOf(document.path),
    ...(textOf(document.textPath) && { textPath: textOf(document.textPath) }),
    charLength: Number(document.charLength) || 0,
  }));
  const chunks = recordsOf(index.chunks).map((chunk) => ({
    documentId: textOf(chunk.documentId),
    chunkId: textOf(chunk.chunkId),
    label: textOf(chunk.label),
    charStart: Number(chunk.charStart) || 0,
    charEnd: Number(chunk.charEnd) || 0,
    heading: textOf(chunk.heading),
    excerpt: textOf(chunk.excerpt),
  }));
  if (documents.length + chunks.length === 0) return null;
  return {
    schemaVersion: Number(record.schemaVersion) || 1,
    sessionId: textOf(record.sessionId),
    turnId: textOf(record.turnId),
    createdAt: textOf(record.createdAt),
    extractedPaths: listOf(record.extractedPaths).map(String),
    index: { schemaVersion: Number(index.schemaVersion) || 1, documents, chunks },
  };
}
