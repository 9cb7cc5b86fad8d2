/*
 * Stores the group scene of a conversation and the alternative answers given for its turns. The
 * scene is written whole and read back whole: lists and maps travel as JSON text and booleans as
 * numbers, so the writing and reading methods must convert the same fields. Variants are only
 * added and listed. Both tables are searched by the owner and session of a SessionAuthority.
 */
import type { GroupScene } from "../../../shared/channels/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import { OF_SESSION, type SessionAuthority, sessionValues } from "./session-authority.ts";

/**
 * The scene as the query returns it: lists and maps are still JSON text, and the two flags are
 * numbers.
 */
type SceneRow = Pick<GroupScene, "id" | "replyStrategy" | "promptMode"> &
  Record<"participants" | "muted" | "lastSpeakers" | "greetings" | "scenario" | "state", string | null> & {
    readonly speaker: string | null;
    readonly allowsMultiple: number;
    readonly allowsSelf: number;
  };

/** Another answer that was given for a turn. */
export interface ResponseVariant {
  readonly id: string;
  readonly variantId: string;
  readonly text: string;
  readonly bindingSnapshot: LooseRecord;
  /**
   * Not read from the table: insertVariant writes a fixed 0, and variants fills in false for each
   * row.
   */
  readonly sideEffecting: false;
}

/** Group scenes and response variants. A read throws when stored JSON does not parse. */
export class SceneRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** The one that was written last. */
  scene(at: SessionAuthority): GroupScene | null {
    // The times are ISO strings in UTC, which sort as text in order of time. Two writes in the
    // same millisecond are told apart by rowid, where the later insert normally has the higher
    // number.
    const row = this.#db.get<SceneRow>(
      `SELECT id, participant_character_revision_ids AS participants, active_speaker_revision_id AS speaker,
         reply_strategy AS replyStrategy, prompt_mode AS promptMode, allow_multiple_speakers AS allowsMultiple,
         allow_self_responses AS allowsSelf, muted_character_revision_ids AS muted,
         last_speaker_revision_ids AS lastSpeakers, active_greeting_index_by_revision_id AS greetings,
         scenario_override AS scenario, scene_state AS state
       FROM group_scenes WHERE ${OF_SESSION} ORDER BY updated_at DESC, rowid DESC LIMIT 1`,
      ...sessionValues(at),
    );
    if (!row) return null;
    // JSON.parse throws on an empty string, so NULL and empty text are both replaced by an empty
    // list or object first. Text that is present but malformed still throws.
    return {
      id: row.id,
      sessionId: at.sessionId,
      participantCharacterRevisionIds: JSON.parse(row.participants || "[]"),
      activeSpeakerRevisionId: row.speaker || null,
      replyStrategy: row.replyStrategy,
      promptMode: row.promptMode,
      allowMultipleSpeakers: Boolean(row.allowsMultiple),
      allowSelfResponses: Boolean(row.allowsSelf),
      mutedCharacterRevisionIds: JSON.parse(row.muted || "[]"),
      lastSpeakerRevisionIds: JSON.parse(row.lastSpeakers || "[]"),
      activeGreetingIndexByRevisionId: JSON.parse(row.greetings || "{}"),
      scenarioOverride: row.scenario ?? "",
      sceneState: JSON.parse(row.state || "{}"),
    };
  }

  /** An ISO time; empty without a scene. */
  sceneUpdatedAt(at: SessionAuthority): string {
    const sql = `SELECT MAX(updated_at) AS time FROM group_scenes WHERE ${OF_SESSION}`;
    // MAX over no rows gives one row holding null, so the fallback covers that null as well as an
    // absent row.
    return this.#db.get<{ time: string | null }>(sql, ...sessionValues(at))?.time ?? "";
  }

  replaceScene(at: SessionAuthority, scene: GroupScene): void {
    // The order here must match the five JSON columns that follow the owner and session in the
    // INSERT; a swap would go unnoticed by the type checker, as all five are strings by then.
    const asJson = [
      scene.participantCharacterRevisionIds,
      scene.mutedCharacterRevisionIds,
      scene.lastSpeakerRevisionIds,
      scene.activeGreetingIndexByRevisionId,
      scene.sceneState,
    ].map((value) => JSON.stringify(value));
    // On a conflict with a unique key, SQLite deletes the old row and inserts a new one. A column
    // missing from this list would thus fall back to its default instead of keeping its value.
    this.#db.run(
      `INSERT OR REPLACE INTO group_scenes (owner_scope, session_id, participant_character_revision_ids,
         muted_character_revision_ids, last_speaker_revision_ids, active_greeting_index_by_revision_id, scene_state,
         id, active_speaker_revision_id, reply_strategy, prompt_mode, allow_multiple_speakers, allow_self_responses,
         scenario_override, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[...sessionValues(at), ...asJson],
      ...[scene.id, scene.activeSpeakerRevisionId, scene.replyStrategy, scene.promptMode],
      ...[Number(scene.allowMultipleSpeakers), Number(scene.allowSelfResponses)],
      ...[scene.scenarioOverride, new Date().toISOString()],
    );
  }

  /**
   * A plain insert, unlike replaceScene: a clash with a unique key throws and leaves the earlier
   * variant as it was.
   */
  insertVariant(at: SessionAuthority, turnId: string, variant: ResponseVariant): void {
    this.#db.run(
      `INSERT INTO group_response_variants (owner_scope, session_id, turn_id, id, variant_id, text,
         binding_snapshot_json, side_effecting, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?)`,
      ...[...sessionValues(at), turnId, variant.id, variant.variantId, variant.text],
      ...[JSON.stringify(variant.bindingSnapshot), new Date().toISOString()],
    );
  }

  /** The oldest first. */
  variants(at: SessionAuthority, turnId: string): ResponseVariant[] {
    return this.#db
      .all<Record<"id" | "variantId" | "text" | "json", string>>(
        `SELECT id, variant_id AS variantId, text, binding_snapshot_json AS json FROM group_response_variants
         WHERE ${OF_SESSION} AND turn_id = ? ORDER BY created_at, rowid`,
        ...[...sessionValues(at), turnId],
      )
      .map(({ json, ...row }) => ({ ...row, bindingSnapshot: JSON.parse(json), sideEffecting: false }));
  }
}
