import { randomUUID } from "node:crypto";
import type { AuthoringKind, CharacterWorldsReceiptBlock } from "../../../shared/channels/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../../shared/turn/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import {
  type Db,
  type LibraryKind,
  type ReceiptRow,
  ReceiptRows,
  RevisionRows,
  type SessionAuthority,
} from "../../store/index.ts";

/** The kind of source of a revision that the agent wrote. */
export const AGENT_DRAFT_SOURCE_KIND = "agent_draft";
const MAX_NAME_LENGTH = 160;

const KINDS: Readonly<Record<AuthoringKind, { table: LibraryKind; summary: string }>> = {
  character: { table: "character", summary: "Character draft created" },
  persona: { table: "persona", summary: "Persona draft created" },
  worldBook: { table: "world_book", summary: "World book draft created" },
};

export const isAuthoringKind = (value: unknown): value is AuthoringKind =>
  typeof value === "string" && Object.hasOwn(KINDS, value);

export type CharacterWorldsReceipt = ReceiptRow;

/** What a receipt shows without a token. */
type SafePayload = Omit<CharacterWorldsReceiptBlock, "id" | "type" | "schemaVersion" | "receiptId">;

/** The receipts of the drafts that turns have saved. It reads no card's content, so it needs no loaded library. */
export class CharacterWorldsReceiptStore {
  readonly #db: Db;
  readonly #rows: ReceiptRows;

  constructor(db: Db) {
    this.#db = db;
    this.#rows = new ReceiptRows(db);
  }

  /**
   * Writes the receipt of one call of the draft tool, once. Null unless the library proves what the call answered:
   * the revision is there, belongs to that entity, has that number, and was written by the agent.
   */
  create(at: SessionAuthority, turnId: string, evidence: unknown): CharacterWorldsReceiptBlock | null {
    const { name, callId, input, result } = fieldsOf(evidence);
    const { kind } = fieldsOf(input);
    const { ok, entityId, revisionId, revisionNumber } = fieldsOf(result);
    const toolCallId = textOf(callId);
    if (name !== CHARACTER_DRAFT_TOOL || !isAuthoringKind(kind) || ok !== true || !toolCallId) return null;
    const head = this.#revisions(kind).head(at.ownerScope, textOf(revisionId));
    if (head?.source_kind !== AGENT_DRAFT_SOURCE_KIND) return null;
    if (head.entity_id !== entityId || head.revision_number !== revisionNumber) return null;
    const safe: SafePayload = {
      kind,
      displayName: head.display_name.slice(0, MAX_NAME_LENGTH),
      summary: KINDS[kind].summary,
      revisionNumber: head.revision_number,
      state: "draft",
      provenance: AGENT_DRAFT_SOURCE_KIND,
    };
    const stored = this.#rows.insert({
      ...at,
      ...{ id: randomUUID(), turnId, toolCallId, kind, entityId: head.entity_id, revisionId: head.id },
      safeJson: JSON.stringify(safe),
      createdAt: Date.now(),
    });
    return stored ? receiptBlock(stored) : null;
  }

  /** Only in its own conversation. */
  get(at: SessionAuthority, receiptId: string): CharacterWorldsReceipt | null {
    const receipt = this.getOfOwner(at.ownerScope, receiptId);
    return receipt?.sessionId === at.sessionId ? receipt : null;
  }

  getOfOwner(ownerScope: string, receiptId: string): CharacterWorldsReceipt | null {
    return this.#rows.byId(ownerScope, receiptId) ?? null;
  }

  getLatestByRevision(at: SessionAuthority, revisionId: string): CharacterWorldsReceipt | null {
    return this.#rows.latestOfRevision(at.ownerScope, at.sessionId, revisionId) ?? null;
  }

  /** The receipt's own revision, until somebody changes the entry. */
  currentRevisionIdOf({ kind, ownerScope, entityId }: CharacterWorldsReceipt): string | null {
    return this.#revisions(kind).entity(ownerScope, entityId)?.current_revision_id ?? null;
  }

  #revisions(kind: AuthoringKind): RevisionRows {
    return new RevisionRows(this.#db, KINDS[kind].table);
  }
}

function receiptBlock({ id, safeJson }: CharacterWorldsReceipt): CharacterWorldsReceiptBlock {
  return {
    id: `character-worlds-receipt:${id}`,
    type: "character_worlds_receipt",
    schemaVersion: 1,
    receiptId: id,
    ...(JSON.parse(safeJson) as SafePayload),
  };
}
