import type { LooseRecord } from "../../values/index.ts";
import { callPacked } from "../member.ts";
import type { IpcResult, Refusal } from "../result.ts";
import type { CharacterEntity } from "./library.ts";
import { only } from "./pack-fields.ts";

/** A character card as it is stored. Further top-level keys that its author gave are kept beside these. */
export type CharacterCard = {
  readonly schemaVersion: number;
  readonly name: string;
  readonly description: string;
  readonly personality: string;
  readonly scenario: string;
  readonly firstMessage: string;
  readonly alternateGreetings: readonly string[];
  readonly exampleDialogue: string;
  readonly creatorNotes: string;
  readonly systemPrompt: string;
  readonly postHistoryInstructions: string;
  readonly tags: readonly string[];
  readonly creator: string;
  readonly characterVersion: string;
};

/** One stored state of a library entry, with what the editor edits. */
export type StoredRevision<Canonical = object> = {
  readonly schemaVersion: number;
  readonly id: string;
  readonly parentRevisionId: string | null;
  readonly revisionNumber: number;
  readonly contentHash: string;
  readonly revisionHash: string;
  /** `kind` is "created", "edited", "imported", "official" or "agent_draft". */
  readonly source: {
    readonly kind: string;
    readonly format: string;
    readonly container: string;
    readonly [member: string]: unknown;
  };
  readonly canonical: Canonical;
  readonly createdAt: string;
};

export type StoredCharacterRevision = StoredRevision<CharacterCard> & {
  readonly characterId: string;
  readonly displayName: string;
  /** The book that the imported card carried. Edits keep it. */
  readonly characterBookRevisionId: string | null;
};

/** The kinds of library entries. Only characters can be written and used; the others stay readable. */
export type AuthoringKind = "character" | "persona" | "worldBook";

/** A result block of a turn in which the agent saved a draft. The page learns its ids only with a token. */
export type CharacterWorldsReceiptBlock = {
  readonly id: string;
  readonly type: "character_worlds_receipt";
  readonly schemaVersion: 1;
  readonly receiptId: string;
  readonly kind: AuthoringKind;
  readonly displayName: string;
  /** In English, and the same for every draft of a kind. */
  readonly summary: string;
  readonly revisionNumber: number;
  readonly state: "draft";
  readonly provenance: "agent_draft";
};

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

/** A scheduled task whose own words still tell what a revision has replaced. */
export interface OutdatedTask {
  taskId: string;
  sessionId: string;
  title: string;
  /** Copied from the task. */
  words: string;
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
type SwitchedOff = Refusal<"FEATURE_DISABLED" | "INVALID_INPUT">;
type Revision = { revision: StoredCharacterRevision; droppedExecutableKeys?: string[] };
type CardFacts = {
  /** The address of the picture that the card came in. */
  portrait: string | null;
  /** The character has only the card's beginning in mind, and looks up the rest. */
  isLong: boolean;
};
type RevisionAnswer = IpcResult<{ revision: StoredRevision }>;
type HistoryAnswer = IpcResult<{ revisions: RevisionSummary[] }>;
type HistoryOptions = { limit?: number };

const packCharacterId = (characterId: string) => [{ characterId }] as const;
const packRevisionId = (revisionId: string) => [{ revisionId }] as const;

export const characterAuthoringMembers = {
  createCharacter: callPacked<[entry: NewEntry], IpcResult<Revision & { entity: CharacterEntity }>>(
    "character:create",
  ).as(only("canonical")),
  updateCharacterRevision: callPacked<[edit: Edit & { characterId: string }], IpcResult<Revision>>(
    "character:update-revision",
  ).as(only("characterId", "expectedBaseRevisionId", "canonical")),
  restoreCharacterRevision: callPacked<
    [request: { characterId: string; revisionId: string; expectedBaseRevisionId: string }],
    IpcResult<Revision>
  >("character:restore-revision").as(only("characterId", "revisionId", "expectedBaseRevisionId")),
  duplicateCharacter: callPacked<[characterId: string], IpcResult<Revision & { entity: CharacterEntity }>>(
    "character:duplicate",
  ).as(packCharacterId),
  unarchiveCharacter: callPacked<[characterId: string], IpcResult<{ entity: CharacterEntity }>>(
    "character:unarchive",
  ).as(packCharacterId),
  archiveCharacter: callPacked<[characterId: string], IpcResult<{ entity: CharacterEntity }>>(
    "character:archive",
  ).as(packCharacterId),
  getCharacterRevision: callPacked<[revisionId: string], IpcResult<Revision & CardFacts>>(
    "character:get-revision",
  ).as(packRevisionId),
  getCharacterHistory: callPacked<[characterId: string, options?: HistoryOptions], HistoryAnswer>(
    "character:history",
  ).as((characterId, options) => [{ characterId, limit: options?.limit }]),
  /** Where the character goes on to answer as another revision than this one. */
  listConversationsBehind: callPacked<[revisionId: string], IpcResult<{ sessionIds: string[] }>>(
    "character:conversations-behind",
  ).as(packRevisionId),
  /** Asks the model of the conversation, or the usual one. `NOT_CHECKED` when it did not say. */
  findOutdatedTasks: callPacked<
    [revisionId: string, sessionId: string | null],
    IpcResult<{ tasks: OutdatedTask[] }, "NOT_CHECKED">
  >("character:outdated-tasks").as((revisionId, sessionId) => [{ revisionId, sessionId }]),

  createPersona: callPacked<[entry: NewEntry], SwitchedOff>("persona:create").as(only("canonical")),
  updatePersonaRevision: callPacked<[edit: Edit & { personaId: string }], SwitchedOff>(
    "persona:update-revision",
  ).as(only("personaId", "expectedBaseRevisionId", "canonical")),
  archivePersona: callPacked<[personaId: string], SwitchedOff>("persona:archive").as((personaId) => [
    { personaId },
  ]),
  getPersonaRevision: callPacked<[revisionId: string], RevisionAnswer>("persona:get-revision").as(
    packRevisionId,
  ),
  getPersonaHistory: callPacked<[personaId: string, options?: HistoryOptions], HistoryAnswer>(
    "persona:history",
  ).as((personaId, options) => [{ personaId, limit: options?.limit }]),

  createWorldBook: callPacked<[entry: NewEntry], SwitchedOff>("world-book:create").as(only("canonical")),
  updateWorldBookRevision: callPacked<[edit: Edit & { worldBookId: string }], SwitchedOff>(
    "world-book:update-revision",
  ).as(only("worldBookId", "expectedBaseRevisionId", "canonical")),
  archiveWorldBook: callPacked<[worldBookId: string], SwitchedOff>("world-book:archive").as((worldBookId) => [
    { worldBookId },
  ]),
  getWorldBookHistory: callPacked<[worldBookId: string, options?: HistoryOptions], HistoryAnswer>(
    "world-book:history",
  ).as((worldBookId, options) => [{ worldBookId, limit: options?.limit }]),
  getWorldBookAuthoringRevision: callPacked<[revisionId: string], RevisionAnswer>(
    "world-book:get-authoring-revision",
  ).as(packRevisionId),
};
