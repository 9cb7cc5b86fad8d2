import type { Attachment, CharacterWorldsSnapshot } from "../../../../shared/records/index.ts";
import type { TurnFacts } from "../../../../shared/turn/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";

export type PackProgressEvent = {
  readonly phase?: string;
  readonly id?: string;
  readonly detail?: string;
  readonly writtenBytes?: number;
  readonly totalBytes?: number;
};

/** The index of a workspace's files. */
export interface WorkspaceIndexServices {
  retrieveWorkspaceContext(input: {
    readonly workspacePath: string;
    readonly query: string;
  }): { readonly text: string; readonly [field: string]: unknown } | null;
  autoIndexChangedFiles(input: {
    readonly workspacePath: string;
    readonly changes: readonly unknown[];
  }): unknown;
  reconcileWorkspaceIndex(input: { readonly workspacePath: string }): Promise<unknown>;
}

export interface RuntimePackServices {
  installedRuntimePackIds(): ReadonlySet<string>;
  installingRuntimePackIds(): ReadonlySet<string>;
  preflightRuntimePacks(input: { readonly text: string; readonly files: readonly Attachment[] }): {
    readonly requiredPackIds?: readonly string[];
    readonly missingPackIds?: readonly string[];
    readonly installingPackIds?: readonly string[];
  } | null;
  buildRuntimePackAdvisory(preflight: LooseRecord): string;
  prepare(input: {
    readonly turnId: string;
    readonly requiredPackIds: readonly string[];
    onProgress(event: PackProgressEvent): void;
  }): Promise<{
    readonly ok: boolean;
    readonly readyPackIds?: readonly string[];
    readonly failedPackIds?: readonly string[];
    readonly unavailablePackIds?: readonly string[];
    readonly refreshRequired?: boolean;
  }>;
  publishRuntimePackProgress(record: LooseRecord): void;
}

export type LegalKnowledgeReadiness = {
  readonly required: boolean;
  readonly ready: boolean;
  readonly error?: string;
  readonly previousPath?: string;
  readonly [field: string]: unknown;
};

export interface DocumentServices {
  persistDocumentQueryIndex(input: {
    readonly sessionId: string;
    readonly turnId: string;
    readonly index: unknown;
    readonly extractedPaths: readonly string[];
  }): unknown;
  prepareLegalKnowledgeForTurn(input: {
    readonly session: SessionRecord;
    readonly turn: TurnFacts;
    readonly characterSnapshot: CharacterWorldsSnapshot | null;
    onProgress(event: PackProgressEvent): void;
  }): Promise<LegalKnowledgeReadiness>;
}

export interface AttachmentServices {
  /** The files as the page shows them: what `displayFiles` says of one wins over what its file says. */
  mergeDisplayFileMetadata(
    files: readonly Attachment[],
    displayFiles?: readonly Attachment[] | null,
  ): Attachment[];
}
