import type { DocumentQueryRecord } from "../../../../shared/document-query/index.ts";
import type { Attachment, CharacterWorldsSnapshot } from "../../../../shared/records/index.ts";
import type { TurnFacts } from "../../../../shared/turn/index.ts";
import type { PackProgressEvent } from "../../../runtime-packs/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";

export type LegalKnowledgeReadiness = {
  readonly required: boolean;
  readonly ready: boolean;
  readonly error?: string;
  readonly previousPath?: string;
  readonly [field: string]: unknown;
};

export interface DocumentServices {
  persistDocumentQueryIndex(input: Omit<DocumentQueryRecord, "schemaVersion" | "createdAt">): unknown;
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
