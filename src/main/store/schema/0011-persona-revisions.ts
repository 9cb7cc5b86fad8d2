/*
 * Applies the shared provenance step to the revisions of personas.
 */
import type { Db } from "../db/index.ts";
import { addRevisionProvenance } from "./revision-tables.ts";

export function migratePersonaSchema(db: Db): void {
  addRevisionProvenance(db, "persona");
}
