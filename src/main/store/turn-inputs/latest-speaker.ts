import type { Db } from "../db/index.ts";
import { hydrateTurnInput, type TurnInputRow } from "./rows.ts";
import type { TurnInput } from "./turn-input.ts";

/**
 * The character's revision that the conversation's latest answer was given as: null for the assistant itself, undefined
 * where there is no answer yet.
 */
export function speakerOfLatestAnswer(db: Db, sessionId: string): string | null | undefined {
  const latest = latestAnswer(db, sessionId);
  return latest && (latest.turn.metadata.characterWorlds?.characterRevisionId ?? null);
}

/** The beginning of its text, and the turn that gave it. */
export function latestAnswer(
  db: Db,
  sessionId: string,
): { readonly text: string; readonly turn: TurnInput } | undefined {
  // The plus keeps the search on the conversation's own order: it ends at the first match.
  const row = db.get<TurnInputRow & { preview: string | null }>(
    `SELECT input.*, answer.preview FROM messages AS answer JOIN turn_inputs AS input ON input.turn_id = answer.turn_id
     WHERE answer.session_id = ? AND +answer.role = 'assistant' ORDER BY answer.seq DESC LIMIT 1`,
    sessionId,
  );
  return row && { text: row.preview ?? "", turn: hydrateTurnInput(row) };
}
