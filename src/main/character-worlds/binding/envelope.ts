/*
 * Translates between a binding's database row, its form in memory and its JSON envelope. A row
 * becomes a CommittedBinding by way of committedBinding, which also builds each new version before
 * it is written; bindingEnvelope then gives the record to serialize, and withoutConfig narrows a
 * binding to what the channels carry. Nothing here touches the database.
 */
import type { CharacterBinding } from "../../../shared/channels/index.ts";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { type BindingRow, CHARACTER_BINDING_SCHEMA_VERSION } from "../../store/index.ts";
import { CHARACTER_COMPATIBILITY_PROFILE_VERSION } from "../limits/index.ts";
import { type ConversationConfig, configMode, projectCharacterCardConfig } from "./conversation-config.ts";

export type CommittedBinding = CharacterBinding & ConversationConfig;

export function withoutConfig({ books, sceneId, groupId, ...binding }: CommittedBinding): CharacterBinding {
  return binding;
}

export function committedBinding(
  sessionId: string,
  bindingVersion: number,
  config: ConversationConfig,
  compatibilityProfile: string | null,
): CommittedBinding {
  // The && yields null for a native binding whatever profile is passed in, so a profile stands
  // only beside a character.
  return {
    schemaVersion: CHARACTER_BINDING_SCHEMA_VERSION,
    sessionId,
    mode: configMode(config),
    bindingVersion,
    compatibilityProfile: config.characterRevisionId && compatibilityProfile,
    ...config,
  };
}

/** Leaves scene and group unread, so that an unsound one cannot keep the user from choosing anew. */
export function bindingOfRow(sessionId: string, row: BindingRow | undefined): CommittedBinding {
  // The revision comes from the column, and only the greeting from the JSON. Without a row both
  // are absent, which gives a native binding at version 0; a stored greeting of -1 becomes null.
  const config = projectCharacterCardConfig({
    characterRevisionId: row?.character_revision_id,
    greetingIndex: fieldsOf(parseJson(row?.binding_json)).activeGreetingIndex,
  });
  return committedBinding(sessionId, row?.binding_version ?? 0, config, row?.compatibility_profile || null);
}

/** The stored form of a binding. The admission of a turn holds it against the row's columns. */
export function bindingEnvelope(binding: CommittedBinding, updatedAt: string | null) {
  // Some names differ from those in memory: groupId, for one, is stored as groupSceneId, and
  // readers of the JSON must use that name.
  return {
    schemaVersion: CHARACTER_BINDING_SCHEMA_VERSION,
    bindingVersion: binding.bindingVersion,
    compatibilityProfileVersion: CHARACTER_COMPATIBILITY_PROFILE_VERSION,
    compatibilityProfile: binding.compatibilityProfile,
    mode: binding.mode,
    activeCharacterRevisionId: binding.characterRevisionId,
    activePersonaRevisionId: binding.personaRevisionId,
    activeGreetingIndex: binding.greetingIndex,
    worldBookBindings: binding.books,
    worldResolutionPolicy: { sourceMergeStrategy: "sorted_evenly" },
    sceneId: binding.sceneId,
    groupSceneId: binding.groupId,
    effectiveAfterTurnId: null,
    updatedAt,
  };
}
