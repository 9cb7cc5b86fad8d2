import type { LooseRecord } from "../../runtime-events/index.ts";
import { call } from "../member.ts";
import type { IpcResult, Refusal } from "../result.ts";
import type { CharacterEntity } from "./library.ts";
import { only } from "./pack-fields.ts";

/** One stored state of a library entry, with what the editor edits. */
export interface StoredRevision {
  revisionId?: string;
  canonical: LooseRecord;
  [field: string]: unknown;
}

export interface RevisionSummary {
  revisionId: string;
  revisionNumber: number;
  revisionHash: string;
  contentHash: string;
  sourceKind: string;
  displayName: string;
  /** Null for the first. */
  parentRevisionId: string | null;
  createdAt: string;
}

/** What the card says, as the editor holds it. */
interface NewEntry {
  canonical: LooseRecord;
}

/** Refused when somebody else has saved a newer revision than the one that was edited. */
interface Edit extends NewEntry {
  expectedBaseRevisionId: string;
}

/** Only character cards are edited; the channels of the other kinds refuse. */
type SwitchedOff = Refusal<"FEATURE_DISABLED" | "UNTRUSTED_SENDER" | "INVALID_INPUT">;
type Revision = { revision: StoredRevision; droppedExecutableKeys?: string[] };
type RevisionAnswer = IpcResult<{ revision: StoredRevision }>;
type HistoryAnswer = IpcResult<{ revisions: RevisionSummary[] }>;
type HistoryOptions = { limit?: number };

const packCharacterId = (characterId: string) => [{ characterId }];
const packRevisionId = (revisionId: string) => [{ revisionId }];

export const characterAuthoringMembers = {
  createCharacter: call<[entry: NewEntry], IpcResult<Revision & { entity: CharacterEntity }>>(
    "character:create",
    only("canonical"),
  ),
  updateCharacterRevision: call<[edit: Edit & { characterId: string }], IpcResult<Revision>>(
    "character:update-revision",
    only("characterId", "expectedBaseRevisionId", "canonical"),
  ),
  restoreCharacterRevision: call<
    [request: { characterId: string; revisionId: string; expectedBaseRevisionId: string }],
    RevisionAnswer
  >("character:restore-revision", only("characterId", "revisionId", "expectedBaseRevisionId")),
  duplicateCharacter: call<[characterId: string], IpcResult<Revision & { entity: CharacterEntity }>>(
    "character:duplicate",
    packCharacterId,
  ),
  archiveCharacter: call<[characterId: string], IpcResult<{ entity: CharacterEntity }>>(
    "character:archive",
    packCharacterId,
  ),
  getCharacterRevision: call<[revisionId: string], RevisionAnswer>("character:get-revision", packRevisionId),
  getCharacterHistory: call<[characterId: string, options?: HistoryOptions], HistoryAnswer>(
    "character:history",
    (characterId, options) => [{ characterId, limit: options?.limit }],
  ),

  createPersona: call<[entry: NewEntry], SwitchedOff>("persona:create", only("canonical")),
  updatePersonaRevision: call<[edit: Edit & { personaId: string }], SwitchedOff>(
    "persona:update-revision",
    only("personaId", "expectedBaseRevisionId", "canonical"),
  ),
  archivePersona: call<[personaId: string], SwitchedOff>("persona:archive", (personaId) => [{ personaId }]),
  getPersonaRevision: call<[revisionId: string], RevisionAnswer>("persona:get-revision", packRevisionId),
  getPersonaHistory: call<[personaId: string, options?: HistoryOptions], HistoryAnswer>(
    "persona:history",
    (personaId, options) => [{ personaId, limit: options?.limit }],
  ),

  createWorldBook: call<[entry: NewEntry], SwitchedOff>("world-book:create", only("canonical")),
  updateWorldBookRevision: call<[edit: Edit & { worldBookId: string }], SwitchedOff>(
    "world-book:update-revision",
    only("worldBookId", "expectedBaseRevisionId", "canonical"),
  ),
  archiveWorldBook: call<[worldBookId: string], SwitchedOff>("world-book:archive", (worldBookId) => [
    { worldBookId },
  ]),
  getWorldBookHistory: call<[worldBookId: string, options?: HistoryOptions], HistoryAnswer>(
    "world-book:history",
    (worldBookId, options) => [{ worldBookId, limit: options?.limit }],
  ),
  getWorldBookAuthoringRevision: call<[revisionId: string], RevisionAnswer>(
    "world-book:get-authoring-revision",
    packRevisionId,
  ),
};
