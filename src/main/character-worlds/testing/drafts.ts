/*
 * Puts the saving side and the receipt side of drafts over the same stores, so a receipt can refer
 * to what was just saved. `draftInTurn` runs the whole path: it saves a draft, reports it as
 * evidence of a completed turn and picks the receipt from the resulting blocks.
 */
import type { TurnRecord } from "../../../shared/records/index.ts";
import { type DraftRequest, openDraftLibrary, type SavedDraft, saveDraft } from "../authoring/index.ts";
import { CharacterDrafts } from "../drafts/index.ts";
import { testStores } from "./library.ts";

export const OWNER = "ann";
const EMPTY_RECORD: Pick<TurnRecord, "resultBlocks" | "meta"> = { resultBlocks: [], meta: {} };

/** What the runner reports of a call that answered `result`. */
export const evidenceOf = (result: SavedDraft, callId = result.revisionId) => ({
  name: "tovix_character_draft",
  callId,
  input: { kind: "character" },
  result,
});

/** A library in memory, as the tool broker and the main process see it. */
export function draftLibrary(readRollout: () => unknown = () => ({ enabled: true })) {
  const stores = testStores();
  const library = openDraftLibrary(stores);
  const characterDrafts = new CharacterDrafts({
    database: () => stores.db,
    readRollout,
    resolveOwnerScope: () => OWNER,
  });
  // Every call uses the same default name, hence `allowSameName`; `request` comes last and can
  // override each default.
  const save = (request: Partial<DraftRequest> = {}) =>
    saveDraft(library, OWNER, {
      action: "create",
      kind: "character",
      canonical: { name: "Eve" },
      allowSameName: true,
      ...request,
    });
  const completeTurn = (sessionId: string, evidence: readonly unknown[]) =>
    characterDrafts.attachDraftReceipts({ record: EMPTY_RECORD, sessionId, turnId: "t", evidence });
  const draftInTurn = (sessionId: string, canonical: object = { name: "Eve" }) => {
    const saved = save({ canonical });
    // The record starts without blocks, and the last one after completion is read for its receipt.
    const receiptId = String(completeTurn(sessionId, [evidenceOf(saved)]).resultBlocks.at(-1)?.receiptId);
    return { ...saved, receiptId, at: { sessionId, ownerScope: OWNER } };
  };
  return { stores, library, characterDrafts, save, completeTurn, draftInTurn };
}
