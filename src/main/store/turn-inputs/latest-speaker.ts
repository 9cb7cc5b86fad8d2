import type { Db } from "../db/index.ts";
import { hydrateTurnInput, type TurnInputRow } from "./rows.ts";

/**
 * The character's revision that the conversation's latest answer was given as: null for the assistant itself, undefined
 * where there is no answer yet.
 */
export function speakerOfLatestAnswer(db: Db, sessionId: string): string | null | undefined {
  // The plus keeps the search on the conversation's own order: it ends at the first match.
  const row = db.get<TurnInputRow>(
    `SELECT input.* FROM messages AS answer JOIN turn_inputs AS input ON input.turn_id = answer.turn_id
     WHERE answer.session_id = ? AND +answer.role = 'assistant' ORDER BY answer.seq DESC LIMIT 1`,
    sessionId,
  );
  return row && (hydrateTurnInput(row).metadata.characterWorlds?.characterRevisionId ?? null);
}
