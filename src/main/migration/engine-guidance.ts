import { existsSync } from "node:fs";
import { errorMessage } from "../base/index.ts";
import { opencodeDbPath } from "../config/index.ts";
import { type Db, openDatabase } from "../store/index.ts";
import { tell, warn } from "./report.ts";

/** The first heading of the guidance that earlier versions pasted into conversations. */
const OPENCODE_INJECTED_GUIDANCE_MARKERS: readonly string[] = ["# 青岚全局说明"];

/** Today's prompts name their turn under this key. Where one quotes the heading, the user has written it. */
const PROMPT_OF_A_TURN = '%"tovixTurnId"%';

/**
 * Takes that guidance out of the engine's own database, where it would speak to the model for ever, and the
 * messages that are left with nothing. Gives the number of parts taken out. Each marker costs a look at every
 * part that the engine ever stored.
 */
export function scrubInjectedOpencodeGuidanceParts(
  file: string = opencodeDbPath(),
  markers: readonly string[] = OPENCODE_INJECTED_GUIDANCE_MARKERS,
): number {
  if (!file || !existsSync(file)) return 0;
  let db: Db | undefined;
  try {
    db = openDatabase(file);
    const scrubbed = hasTables(db) ? scrub(db, markers) : 0;
    if (scrubbed > 0) tell(`scrubbed ${scrubbed} injected OpenCode guidance part(s)`);
    return scrubbed;
  } catch (error) {
    warn(`failed to scrub injected OpenCode guidance: ${errorMessage(error)}`);
    return 0;
  } finally {
    closeQuietly(db);
  }
}

function hasTables(db: Db): boolean {
  const tables = "SELECT name FROM sqlite_master WHERE type = 'table' AND name IN ('part', 'message')";
  return db.all(tables).length === 2;
}

function scrub(db: Db, markers: readonly string[]): number {
  return db.transaction(() => {
    let scrubbed = 0;
    for (const marker of markers) {
      const guidance = "DELETE FROM part WHERE data LIKE ? AND data NOT LIKE ?";
      scrubbed += db.run(guidance, `%${marker}%`, PROMPT_OF_A_TURN).changes;
    }
    db.run("DELETE FROM message WHERE NOT EXISTS (SELECT 1 FROM part WHERE part.message_id = message.id)");
    return scrubbed;
  })();
}

function closeQuietly(db: Db | undefined): void {
  try {
    db?.close();
  } catch (error) {
    warn(`closing the engine's database: ${errorMessage(error)}`);
  }
}
