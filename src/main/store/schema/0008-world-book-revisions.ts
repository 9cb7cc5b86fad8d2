/*
 * Applies the shared provenance step to the revisions of world books.
 */
import type { Db } from "../db/index.ts";
import { addRevisionProvenance } from "./revision-tables.ts";

export function migrateWorldBookSchema(db: Db): void {
  addRevisionProvenance(db, "world_book");
}
