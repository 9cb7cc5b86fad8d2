import type { CharacterImportPreview, CharacterPreview } from "../../../shared/channels/index.ts";
import type { CharacterApplicationPayload } from "../../../shared/runtime-events/index.ts";
import type { ImportFailure } from "../import-failure.ts";

/** One that the control can offer. */
export interface ControlCharacter {
  readonly id: string;
  readonly displayName: string;
  /** Empty until an official character is installed. */
  readonly currentRevisionId: string;
  /** Empty for one of the user's own. */
  readonly officialId: string;
  readonly tagline: string;
  readonly categoryId: string;
  /** An official character's installed copy is older, or in another language: choosing it renews the copy. */
  readonly updateAvailable: boolean;
  /** Why it cannot answer here; empty for one that can. */
  readonly unavailable: string;
}

/** What the user sees of a card before importing it. */
export interface ImportPreviewSummary
  extends Pick<CharacterImportPreview, "previewToken" | "format" | "container"> {
  readonly name: string;
  readonly level: string;
  readonly supportedCount: number;
  readonly inertCount: number;
  /** Null for a card without a world book. */
  readonly bookEntryCount: number | null;
  readonly isLong: boolean;
  readonly duplicateKind: "exact" | "namesake" | "canonical" | null;
  readonly warnings: readonly string[];
}

/** The trial of a character that the agent drafted. */
export interface CharacterPreviewState
  extends Pick<
    CharacterPreview,
    "previewVersion" | "bindingVersion" | "character" | "characterId" | "characterName" | "activation"
  > {
  readonly loading: boolean;
  /** The code of the last action, when it failed. */
  readonly conflict: string | null;
}

/** What became of the role in the conversation's latest turn. */
export interface CharacterApplicationReceipt
  extends Pick<CharacterApplicationPayload, "status" | "revisionId" | "reason"> {
  readonly isRunning: boolean;
}

export type Notice = ImportFailure | "binding_fallback" | "conflict" | "other_owner";

/** Who speaks in a conversation. */
export interface Role {
  /** Null for the assistant itself. */
  readonly characterRevisionId: string | null;
  /** An official character has its name before it is installed, and so before it has a revision. */
  readonly characterName: string;
}

/** `available` and `characters` outlast a change of conversation; all else belongs to the one on screen. */
export interface CharacterControlState extends Role {
  readonly sessionId: string | null;
  /** Rises with each change of conversation, so that what was asked before it can be dropped. */
  readonly loadSeq: number;
  readonly available: boolean;
  readonly characters: readonly ControlCharacter[];
  /** The version that the next change expects. */
  readonly bindingVersion: number;
  /** The pinned character's current revision, when that is not the pinned one. */
  readonly newerRevisionId: string | null;
  /** A change of the binding is under way. */
  readonly selecting: boolean;
  /** What comes back when the choice that is shown already is refused. */
  readonly roleBeforeSelection: Role | null;
  readonly application: CharacterApplicationReceipt | null;
  readonly notice: Notice | null;
  readonly importPreview: ImportPreviewSummary | null;
  readonly importCommitting: boolean;
  readonly preview: CharacterPreviewState;
}

export const initialCharacterControlState: CharacterControlState = {
  sessionId: null,
  loadSeq: 0,
  available: true,
  characters: [],
  characterRevisionId: null,
  characterName: "",
  application: null,
  bindingVersion: 0,
  newerRevisionId: null,
  selecting: false,
  roleBeforeSelection: null,
  notice: null,
  importPreview: null,
  importCommitting: false,
  preview: {
    previewVersion: 0,
    bindingVersion: 0,
    character: false,
    characterId: "",
    characterName: "",
    activation: null,
    loading: false,
    conflict: null,
  },
};

/** Without the feature the assistant speaks, whatever is pinned. */
export function effectiveCharacterMode(state: CharacterControlState): "native" | "character" {
  return state.available && state.characterRevisionId ? "character" : "native";
}

/**
 * What the latest turn says about the role on the banner. "next": a turn runs that has another role, since it was
 * sent before the choice, or repeats one that was. Null when it says nothing.
 */
export function roleStanding(state: CharacterControlState): "applied" | "bypassed" | "next" | null {
  const { application, characterRevisionId, preview } = state;
  if (!application) return null;
  const { status, revisionId = null, isRunning } = application;
  // The page does not know a draft's revision, only that it is not the pinned one.
  const isOfShown = preview.character
    ? revisionId !== null && revisionId !== characterRevisionId
    : revisionId === characterRevisionId;
  if (status === "bypassed" && (isOfShown || !revisionId)) return status;
  if (isOfShown) return status === "applied" ? status : null;
  return isRunning ? "next" : null;
}

/** The revision that the conversation could move on to. */
export function effectiveBindingUpdates(state: CharacterControlState): string | null {
  return state.available ? state.newerRevisionId : null;
}

/** The same, unless a draft on trial answers in the character's place. */
export const offeredUpdate = (state: CharacterControlState): string | null =>
  state.preview.character ? null : effectiveBindingUpdates(state);

/** The entry of the character that speaks, also when it was edited since it was pinned. */
export function pinnedCharacter(state: CharacterControlState): ControlCharacter | undefined {
  if (effectiveCharacterMode(state) === "native") return undefined;
  const revisionId = state.newerRevisionId ?? state.characterRevisionId;
  return state.characters.find(({ currentRevisionId }) => currentRevisionId === revisionId);
}
