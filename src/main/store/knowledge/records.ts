/** Where a chunk stands and how it begins: all that a query tells of it. */
export interface ChunkPlace {
  /** Unique in the database, not only in its index. */
  readonly chunkId: string;
  /** Absolute, or relative to the workspace's real path. */
  readonly sourcePath: string;
  readonly sourceType: string;
  readonly rangeType: string;
  readonly rangeStart: number;
  readonly rangeEnd: number;
  readonly coverage: string;
  readonly confidence: string;
  readonly excerpt: string;
}

export interface KnowledgeChunk extends ChunkPlace {
  readonly text: string;
  readonly tokens: readonly string[];
  readonly indexPolicy?: string;
  readonly requiredPacks?: readonly string[];
  readonly recommendedActions?: readonly string[];
}

export interface IndexMatch extends ChunkPlace {
  /** Higher is better. */
  readonly score: number;
}

/** A file as it was when it was indexed. */
export interface SourceStamp {
  /** Whole milliseconds. */
  readonly mtimeMs: number;
  readonly size: number;
  /** Empty for a file that is known by its metadata alone. */
  readonly contentHash: string;
}

export interface IndexSummary {
  readonly indexId: string;
  readonly createdAt: string;
  readonly sourcePath: string;
  readonly coverage: string;
  readonly filesSeen: number;
  readonly filesIndexed: number;
  readonly filesSkipped: number;
  readonly skipped: readonly { readonly sourcePath: string; readonly reason: string }[];
}

export interface FileEvidenceIndex extends IndexSummary {
  readonly chunks: readonly KnowledgeChunk[];
  readonly stamps: readonly (readonly [sourcePath: string, stamp: SourceStamp])[];
}

export interface KnowledgeWorkspace {
  readonly workspaceKey: string;
  /** The real path. */
  readonly workspacePath: string;
  readonly dbPath: string;
}
