/*
 * Types the calls through which a turn has its document index stored, gets legal knowledge ready
 * and has its attachments merged for display; nothing here runs.
 */
import type { DocumentQueryRecord } from "../../../../shared/document-query/index.ts";
import type { Attachment } from "../../../../shared/records/index.ts";
import type { TurnFacts } from "../../../../shared/turn/index.ts";
import type { LegalKnowledgeReadiness } from "../../../legal-kb/index.ts";
import type { PackProgressEvent } from "../../../runtime-packs/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { TurnBinding } from "../../../store/index.ts";

export interface DocumentServices {
  /**
   * The input type leaves out `schemaVersion` and `createdAt`, so supplying them falls to the
   * implementation and not to the caller.
   */
  persistDocumentQueryIndex(input: Omit<DocumentQueryRecord, "schemaVersion" | "createdAt">): unknown;
  /**
   * `characterSnapshot` must be passed even without a binding, then as null.
   */
  prepareLegalKnowledgeForTurn(input: {
    readonly session: SessionRecord;
    readonly turn: TurnFacts;
    readonly characterSnapshot: TurnBinding | null;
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
