/*
 * Builds the character drafts from the sessions, service and identity areas. The database and the
 * owner scope are handed over as functions, so they are looked up when the drafts ask and not
 * during the wiring.
 */
import { CharacterDrafts } from "../../character-worlds/drafts/index.ts";
import { resolveCharacterOwnerScope } from "../../identity/index.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

export type CharacterDraftsArea = { readonly characterDrafts: CharacterDrafts };

export function wireCharacterDrafts({
  sessions,
  service,
  identity,
}: ServiceArea & SessionsArea): CharacterDraftsArea {
  const characterDrafts = new CharacterDrafts({
    database: () => sessions.stores().db,
    readRollout: service.getRemoteCharacterWorldsPolicySync,
    resolveOwnerScope: () => resolveCharacterOwnerScope(identity),
  });
  return { characterDrafts };
}
