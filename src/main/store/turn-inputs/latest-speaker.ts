import { SILENT_ANSWERS } from "../../../shared/conversation/index.ts";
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

/** The last that somebody had to tell, and its turn. A card that the application puts up is nobody's answer. */
export function latestAnswer(
  db: Db,
  sessionId: string,
): { readonly messageId: string; readonly turn: TurnInput } | undefined {
  const silent = SILENT_ANSWERS.map((answer) => `'${answer}'`).join();
  // The plus keeps the search on the conversation's own order: it ends at the first match.
  const row = db.get<TurnInputRow & { messageId: string }>(
    `SELECT input.*, answer.id AS messageId FROM messages AS answer JOIN turn_inputs AS input ON input.turn_id = answer.turn_id
     WHERE answer.session_id = ? AND +answer.role = 'assistant'
       AND trim(coalesce(answer.preview, ''), char(9, 10, 13, 32)) NOT IN (${silent})
       AND instr(input.metadata_json, '"localAssistant":true') = 0
     ORDER BY answer.seq DESC LIMIT 1`,
    sessionId,
  );
  return row && { messageId: row.messageId, turn: hydrateTurnInput(row) };
}
