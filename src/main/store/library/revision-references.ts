/*
 * Tells which sorts of rows still name a revision of a library entity. Each library kind has its
 * own set of named probes, a table with a join condition. The search joins the kind's revisions to
 * each probed table within one owner and returns the names of the probes that matched. A probe
 * stops at its first match, so the answer says where references exist, not how many.
 */
import type { Db } from "../db/index.ts";
import type { LibraryKind } from "./revision-rows.ts";

type Probe = readonly [table: string, condition: string];

const equals = (table: string, column: string): Probe => [table, `${column} = revision.id`];
/** May find a reference that is none, which only keeps data. */
const mentions = (table: string, column: string): Probe => [table, `instr(${column}, revision.id) > 0`];

const turn_snapshot = mentions("turn_inputs", "metadata_json");
const scene_checkpoint = mentions("character_scene_checkpoints", "checkpoint_json");

/**
 * The keys are what callers get back. Each set is written in alphabetical order, which makes the
 * result sorted.
 */
const PROBES: Readonly<Record<LibraryKind, Readonly<Record<string, Probe>>>> = {
  character: {
    scene_checkpoint,
    session_binding: equals("character_session_bindings", "character_revision_id"),
    turn_snapshot,
  },
  persona: {
    scene_checkpoint,
    session_binding: equals("character_session_bindings", "persona_revision_id"),
    turn_snapshot,
  },
  world_book: {
    character_pin: equals("character_revisions", "character_book_revision_id"),
    session_binding: mentions("character_session_bindings", "binding_json"),
    turn_snapshot,
    world_book_checkpoint: equals("world_book_checkpoints", "world_book_revision_id"),
  },
};

export function findReferences(db: Db, kind: LibraryKind, owner: string, entityId: string): string[] {
  const hits = ([table, condition]: Probe) =>
    db.get(
      `SELECT 1 FROM ${kind}_revisions AS revision JOIN ${table} AS holder
         ON holder.owner_scope = revision.owner_scope AND ${condition}
       WHERE revision.owner_scope = ? AND revision.entity_id = ? LIMIT 1`,
      owner,
      entityId,
    );
  return Object.entries(PROBES[kind]).flatMap(([name, probe]) => (hits(probe) ? [name] : []));
}
