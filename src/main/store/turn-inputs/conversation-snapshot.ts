import { isSilentAnswer } from "../../../shared/conversation/index.ts";
import { fieldsOf, type LooseRecord, parseJson, textOf } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import {
  type BindingRow,
  BindingRows,
  CHARACTER_BINDING_SCHEMA_VERSION,
  CHARACTER_COMPATIBILITY_PROFILE,
  RevisionRows,
  revisionOnTrial,
  SessionPreviewRows,
} from "../library/index.ts";
import { fallbackSnapshot, projectCharacterCardSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import { fitsBytes, MAX_CHARACTER_BINDING_BYTES } from "./bounded-json.ts";
import { latestAnswer } from "./latest-speaker.ts";

/**
 * The character that a turn admitted now speaks as: that of `characterId`, where the library still has it, else the
 * previewed one, else the bound one. With no word on who speaks, that of a scheduled task goes on who spoke last. Null for
 * a conversation that never had either of these; the fallback snapshot when its rows give the turn no character.
 */
export function currentConversationSnapshot(
  db: Db,
  sessionId: string,
  ownerScope: string,
  characterId?: string,
): TurnBinding | null {
  const snapshot = presentSnapshot(db, sessionId, ownerScope);
  if (characterId === undefined) return stillSpeaking(db, sessionId, ownerScope, snapshot) ?? snapshot;
  if (!characterId) return snapshot;
  const characters = new RevisionRows(db, "character");
  const wanted = characters.entity(ownerScope, characterId);
  const present = characters.head(ownerScope, snapshot?.characterRevisionId ?? "");
  if (!wanted || wanted.archived_at !== null || present?.entity_id === wanted.id) return snapshot;
  return projectCharacterCardSnapshot({
    bindingVersion: snapshot?.bindingVersion ?? 0,
    previewVersion: 0,
    characterRevisionId: wanted.current_revision_id,
    compatibilityProfile: CHARACTER_COMPATIBILITY_PROFILE,
  });
}

/**
 * Whoever has asked the user something in a scheduled task gets the reply, and the replies after it, until the user chooses
 * who answers. Null where nobody but the conversation's own character has spoken.
 */
function stillSpeaking(
  db: Db,
  sessionId: string,
  ownerScope: string,
  present: TurnBinding | null,
): TurnBinding | null {
  const latest = ownerScope ? latestAnswer(db, sessionId) : undefined;
  const spoke = latest?.turn.metadata.characterWorlds;
  if (!latest || !spoke?.characterRevisionId || isSilentAnswer(latest.text)) return null;
  // Those of a trial have its version, and a task's character has none.
  const spokeOnTrial = "previewVersion" in spoke && spoke.previewVersion > 0;
  const isOnTrial = new SessionPreviewRows(db).read({ sessionId, ownerScope })?.character;
  const row = new BindingRows(db).read(sessionId);
  const isBound = spoke.characterRevisionId === row?.character_revision_id;
  const hasChosenSince =
    spoke.bindingVersion !== Math.max(1, row?.binding_version ?? 0) ||
    (row?.updated_at ?? 0) > latest.turn.createdAt;
  if (spokeOnTrial || isOnTrial || isBound || hasChosenSince) return null;
  const characters = new RevisionRows(db, "character");
  const entityOf = (id: string | null | undefined) => characters.head(ownerScope, id ?? "")?.entity_id;
  const speaker = characters.entity(ownerScope, entityOf(spoke.characterRevisionId) ?? "");
  const isOther = speaker?.archived_at === null && speaker.id !== entityOf(present?.characterRevisionId);
  return isOther ? spoke : null;
}

function presentSnapshot(db: Db, sessionId: string, ownerScope: string): TurnBinding | null {
  if (!ownerScope) return null;
  const anyRow = new BindingRows(db).read(sessionId);
  const row = anyRow?.owner_scope === ownerScope ? anyRow : undefined;
  const preview = new SessionPreviewRows(db).read({ sessionId, ownerScope });
  if (!row && !preview) return anyRow ? fallbackSnapshot() : null;

  const entityOf = (id: string) => new RevisionRows(db, "character").head(ownerScope, id)?.entity_id;
  const envelope = row ? soundEnvelopeOf(row) : {};
  const boundId = row?.character_revision_id ?? null;
  if (!envelope || (boundId && !entityOf(boundId))) return fallbackSnapshot();

  const versions = {
    bindingVersion: row?.binding_version ?? 0,
    previewVersion: preview?.previewVersion ?? 0,
  };
  const tried = preview?.character;
  if (tried && entityOf(tried.revisionId) === tried.entityId)
    return projectCharacterCardSnapshot({
      ...versions,
      characterRevisionId: revisionOnTrial(db, ownerScope, tried),
      compatibilityProfile: CHARACTER_COMPATIBILITY_PROFILE,
    });
  return projectCharacterCardSnapshot({
    ...versions,
    characterRevisionId: boundId,
    compatibilityProfile: row?.compatibility_profile ?? null,
    greetingIndex: envelope.activeGreetingIndex,
    sceneId: textOf(envelope.sceneId),
    groupId: textOf(envelope.groupSceneId),
  });
}

/** Null unless the envelope and the columns say the same. */
function soundEnvelopeOf(row: BindingRow): LooseRecord | null {
  if (!fitsBytes(row.binding_json, MAX_CHARACTER_BINDING_BYTES)) return null;
  const envelope = fieldsOf(parseJson(row.binding_json));
  const expected = {
    schemaVersion: CHARACTER_BINDING_SCHEMA_VERSION,
    bindingVersion: row.binding_version,
    mode: row.mode,
    activeCharacterRevisionId: row.character_revision_id,
    activePersonaRevisionId: row.persona_revision_id,
    compatibilityProfile: row.compatibility_profile,
  };
  const agrees = Object.entries(expected).every(([key, value]) => (envelope[key] ?? null) === value);
  const pins = [row.character_revision_id, row.compatibility_profile];
  const fitsMode =
    row.mode === "character" ? pins.every(Boolean) : row.mode === "native" && !pins.some(Boolean);
  return agrees && fitsMode && row.binding_version >= 1 ? envelope : null;
}
