import { readTaskPrompt } from "../../../shared/conversation/index.ts";
import { fieldsOf, type LooseRecord, parseJson, textOf } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import {
  type BindingRow,
  BindingRows,
  CHARACTER_BINDING_SCHEMA_VERSION,
  CHARACTER_COMPATIBILITY_PROFILE,
  RevisionRows,
  revisionOnTrial,
  type SessionAuthority,
  SessionPreviewRows,
} from "../library/index.ts";
import { type MessageEnvelope, readEnvelope, rowOfMessage } from "../messages/index.ts";
import { fallbackSnapshot, projectCharacterCardSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import { fitsBytes, MAX_CHARACTER_BINDING_BYTES } from "./bounded-json.ts";
import { latestAnswer } from "./latest-speaker.ts";
import { hydrateTurnInput, rowOf } from "./rows.ts";
import type { TurnInput } from "./turn-input.ts";

/**
 * The character that a turn admitted now speaks as: that of `characterId`, else the previewed one, else the bound one. With no
 * word on who speaks, that of a scheduled task gets the reply for which it waits, and the request again that it has had before.
 * Null for a conversation that never had any of these; the fallback snapshot when its rows give the turn no character.
 */
export function currentConversationSnapshot(
  db: Db,
  sessionId: string,
  ownerScope: string,
  characterId?: string,
  repeatedTurnId?: string | null,
): TurnBinding | null {
  const at = { sessionId, ownerScope };
  const snapshot = presentSnapshot(db, sessionId, ownerScope);
  if (characterId === undefined) {
    const repeated = repeatedTurnId && rowOf(db, { ...at, turnId: repeatedTurnId });
    if (repeated) return guestOf(db, at, hydrateTurnInput(repeated)) ?? snapshot;
    const guest = latestGuest(db, at);
    return guest?.wantsReply ? guest.spoke : snapshot;
  }
  if (!characterId) return snapshot;
  const characters = new RevisionRows(db, "character");
  const wanted = characters.entity(ownerScope, characterId);
  const present = characters.head(ownerScope, snapshot?.characterRevisionId ?? "");
  if (!wanted || present?.entity_id === wanted.id) return snapshot;
  return projectCharacterCardSnapshot({
    // Where no character is chosen, the snapshot has none.
    bindingVersion: new BindingRows(db).read(sessionId)?.binding_version ?? 0,
    previewVersion: 0,
    characterRevisionId: wanted.current_revision_id,
    compatibilityProfile: CHARACTER_COMPATIBILITY_PROFILE,
  });
}

/** The character of a scheduled task that has given the latest answer, though the user has chosen somebody else. */
export interface Guest {
  readonly spoke: TurnBinding;
  readonly answer: MessageEnvelope;
  /** The reply to this answer is for the guest, and what comes after it for whom the user has chosen. */
  readonly wantsReply: boolean;
}

export function latestGuest(db: Db, at: SessionAuthority): Guest | null {
  const latest = at.ownerScope ? latestAnswer(db, at.sessionId) : undefined;
  const spoke = latest && guestOf(db, at, latest.turn);
  const row = spoke && rowOfMessage(db, latest.messageId);
  if (!row) return null;
  const answer = readEnvelope(db, row);
  // The model says so a moment after the answer. Until then only a reminder or a failure is known to want none.
  const wantsReply =
    answer.meta?.wantsReply ?? !(answer.failed || readTaskPrompt(latest.turn.userText)?.reminds);
  return { spoke, answer, wantsReply };
}

/** Null where the turn's character was the conversation's own, or the user has chosen since. */
function guestOf(
  db: Db,
  { sessionId, ownerScope }: SessionAuthority,
  { metadata, createdAt }: Pick<TurnInput, "metadata" | "createdAt">,
): TurnBinding | null {
  const spoke = metadata.characterWorlds;
  if (!spoke?.characterRevisionId) return null;
  // Those of a trial have its version, and a task's character has none.
  const spokeOnTrial = "previewVersion" in spoke && spoke.previewVersion > 0;
  const isOnTrial = new SessionPreviewRows(db).read({ sessionId, ownerScope })?.character;
  const row = new BindingRows(db).read(sessionId);
  const hasChosenSince =
    spoke.bindingVersion !== Math.max(1, row?.binding_version ?? 0) || (row?.updated_at ?? 0) > createdAt;
  if (spokeOnTrial || isOnTrial || hasChosenSince) return null;
  const characters = new RevisionRows(db, "character");
  const entityOf = (id: string | null | undefined) => characters.head(ownerScope, id ?? "")?.entity_id;
  const speaker = entityOf(spoke.characterRevisionId);
  return speaker && speaker !== entityOf(row?.character_revision_id) ? spoke : null;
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
