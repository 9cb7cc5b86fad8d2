/*
 * Declares the calls with which the page decides who speaks in a conversation, and the shapes that
 * go to and fro. A drafted result is reached by its receipt: `getReceiptActions` hands out tokens,
 * and with one of them the page can view, try or adjust the draft. Library entries and bindings
 * need no token. Previews and bindings are counted by separate versions, and a request that
 * changes one sends the number it last saw, so answers have to be kept for the next call. Scenes,
 * shared by several characters, are read and changed apart from both.
 */
import type { LooseRecord } from "../../values/index.ts";
import { callPacked } from "../member.ts";
import type { IpcResult, Refusal } from "../result.ts";
import type { AuthoringKind } from "./authoring.ts";
import { only } from "./pack-fields.ts";

/** Who speaks in a conversation: the assistant itself, or a character. Each change raises `bindingVersion`. */
export interface CharacterBinding {
  sessionId: string;
  mode: "native" | "character";
  bindingVersion: number;
  /**
   * A revision, not a character: when the card is edited later, the binding stays with this one,
   * and `updates` in the answer of `getSessionCharacterBinding` names the newer.
   */
  characterRevisionId: string | null;
  personaRevisionId: string | null;
  schemaVersion: number;
  compatibilityProfile: string | null;
  greetingIndex: number | null;
}

/** The character's current revision, when the binding pins another. */
export interface BindingUpdateHints {
  character: { currentRevisionId: string };
}

export interface CharacterSwitchNotice {
  bindingVersion: number;
  mode: "native" | "character";
  characterName: string;
  createdAt: string;
}

export interface CharacterPreview {
  /**
   * Counted apart from `bindingVersion`: starting or leaving a preview is checked against this
   * number alone, activating it against both.
   */
  previewVersion: number;
  bindingVersion: number;
  /** Whether a character is tried; which one, the next two say. */
  character: boolean;
  characterId: string;
  characterName: string;
  persona: boolean;
  worldBookCount: number;
  /**
   * With the conversation's id and the two versions above, this fills a `PreviewActivation`. A
   * preview at `previewVersion` 3 and `bindingVersion` 7 is activated with 3 and 7 as the expected
   * ones.
   */
  activation: { receiptId: string; actionToken: string } | null;
}

/**
 * The type below is derived from this list, so a strategy added here is at once allowed in scenes
 * and scene changes. Without `as const` the type would be any string.
 */
export const REPLY_STRATEGIES = ["manual", "natural", "list_order", "pooled", "semantic"] as const;
export type ReplyStrategy = (typeof REPLY_STRATEGIES)[number];

/** The characters that share a conversation. */
export interface GroupScene {
  id: string;
  sessionId: string;
  /**
   * Revision ids, as in the other fields here that name characters. A newer revision of the same
   * card has another id, and does not match what is kept under the old one.
   */
  participantCharacterRevisionIds: readonly string[];
  activeSpeakerRevisionId: string | null;
  replyStrategy: ReplyStrategy;
  /** "join" gives the model every participant's card, "swap" a line for each of the others. */
  promptMode: "join" | "swap";
  allowMultipleSpeakers: boolean;
  /** Whether a mention may pick the active speaker again. */
  allowSelfResponses: boolean;
  mutedCharacterRevisionIds: readonly string[];
  lastSpeakerRevisionIds: readonly string[];
  activeGreetingIndexByRevisionId: Readonly<Record<string, number>>;
  scenarioOverride: string;
  sceneState: LooseRecord;
}

/**
 * Adds the names to show, since the scene itself holds nothing but ids. They are matched by
 * `revisionId`.
 */
export interface ShownScene extends GroupScene {
  participants: { revisionId: string; name: string }[];
}

/** Names a drafted result and the token, good for one action, that lets the page act on it. */
export interface ReceiptAction {
  sessionId: string;
  receiptId: string;
  /**
   * From `getReceiptActions`, which gives one under the name of each action. As it is good for one
   * action, a further one needs a fresh token.
   */
  actionToken: string;
}

/** Refused when the version that the page last saw is no longer the current one. */
export interface PreviewStart extends ReceiptAction {
  expectedPreviewVersion: number;
}

/**
 * Activating touches the preview and the binding, so both versions are checked, and the answer
 * brings both new numbers.
 */
export interface PreviewActivation extends PreviewStart {
  expectedBindingVersion: number;
}

/**
 * Names a stored revision directly, without receipt or token. Only the binding's version is
 * checked, as no preview takes part.
 */
export interface LibraryActivation {
  sessionId: string;
  kind: AuthoringKind;
  revisionId: string;
  action?: "activate" | "remove";
  scope?: string;
  mergeStrategy?: string;
  expectedBindingVersion: number;
}

/**
 * If the page sends 4 while the binding is at 5, the refusal carries `currentBinding` with 5, from
 * which the page can go on without reading again. That field may be null.
 */
export interface BindingChange {
  sessionId: string;
  expectedBindingVersion: number;
  mode: "native" | "character";
  characterRevisionId?: string | null;
  personaRevisionId?: string | null;
}

/** The binding was changed since the page read it. */
type BindingConflict = Refusal<"CHARACTER_BINDING_CONFLICT"> & { currentBinding: CharacterBinding | null };

/**
 * Of a scene only these four settings can be sent. Muted characters, the scenario and the
 * greetings are in `GroupScene`, but have no place here.
 */
export interface SceneChange {
  sessionId: string;
  participantCharacterRevisionIds?: readonly string[];
  replyStrategy?: ReplyStrategy;
  promptMode?: "join" | "swap";
  /**
   * Null is the value of a scene without an active speaker, and is not the same as leaving the
   * field out.
   */
  activeSpeakerRevisionId?: string | null;
}

/**
 * Turns the one argument into the list that is sent: "s1" becomes `[{ sessionId: "s1" }]`. `as
 * const` keeps it a tuple of exactly one.
 */
const packSession = (sessionId: string) => [{ sessionId }] as const;

/**
 * Methods with separate arguments build their object by hand; those with a request object list its
 * fields for `only`. These lists repeat the fields of the request types, so a field added to a
 * type must be added there too. Options left out are sent as undefined:
 * `getSessionCharacterEvents("s1")` gives neither `afterVersion` nor `limit` a default.
 */
export const characterConversationMembers = {
  /** One fresh token for each action. */
  getReceiptActions: callPacked<
    [sessionId: string, receiptId: string],
    IpcResult<{ actions: Record<"preview" | "activate" | "adjust" | "view", string> }>
  >("character-worlds:receipt-actions").as((sessionId, receiptId) => [{ sessionId, receiptId }]),
  getReceiptView: callPacked<
    [sessionId: string, receiptId: string, actionToken: string],
    IpcResult<{ kind: AuthoringKind; entityId: string; revisionId: string }>
  >("character-worlds:receipt-view").as((sessionId, receiptId, actionToken) => [
    { sessionId, receiptId, actionToken },
  ]),
  getPreview: callPacked<[sessionId: string], IpcResult<{ preview: CharacterPreview }>>(
    "character-worlds:preview-get",
  ).as(packSession),
  startPreview: callPacked<[request: PreviewStart], IpcResult<{ previewVersion: number }>>(
    "character-worlds:preview-start",
  ).as(only("sessionId", "receiptId", "actionToken", "expectedPreviewVersion")),
  exitPreview: callPacked<
    [sessionId: string, expectedPreviewVersion: number],
    IpcResult<{ previewVersion: number }>
  >("character-worlds:preview-exit").as((sessionId, expectedPreviewVersion) => [
    { sessionId, expectedPreviewVersion },
  ]),
  activatePreview: callPacked<
    [request: PreviewActivation],
    IpcResult<{ previewVersion: number; bindingVersion: number }>
  >("character-worlds:preview-activate").as(
    only("sessionId", "receiptId", "actionToken", "expectedPreviewVersion", "expectedBindingVersion"),
  ),
  activateLibraryItem: callPacked<[request: LibraryActivation], IpcResult<{ binding: CharacterBinding }>>(
    "character-worlds:library-activate",
  ).as(only("sessionId", "kind", "revisionId", "action", "scope", "mergeStrategy", "expectedBindingVersion")),
  /** The handle goes with the next message, which then revises the drafted result. */
  adjustTarget: callPacked<[request: ReceiptAction], IpcResult<{ authoringContextHandle: string }>>(
    "character-worlds:adjust-target",
  ).as(only("sessionId", "receiptId", "actionToken")),

  getSessionCharacterBinding: callPacked<
    [sessionId: string],
    IpcResult<{ binding: CharacterBinding; characterName: string; updates: BindingUpdateHints | null }>
  >("session-character:get-binding").as(packSession),
  setSessionCharacterBinding: callPacked<
    [request: BindingChange],
    IpcResult<{ binding: CharacterBinding }> | BindingConflict
  >("session-character:set-binding").as(
    only("sessionId", "expectedBindingVersion", "mode", "characterRevisionId", "personaRevisionId"),
  ),
  getSessionCharacterEvents: callPacked<
    [sessionId: string, options?: { afterVersion?: number; limit?: number }],
    IpcResult<{ events: LooseRecord[]; notices: CharacterSwitchNotice[] }>
  >("session-character:get-events").as((sessionId, options) => [
    { sessionId, afterVersion: options?.afterVersion, limit: options?.limit },
  ]),

  getScene: callPacked<[sessionId: string], IpcResult<{ scene: ShownScene | null }>>("scene:get").as(
    packSession,
  ),
  getSceneMemory: callPacked<
    [sessionId: string, characterRevisionId?: string],
    IpcResult<{ memory: { kind: string; text: string }[] }>
  >("scene:memory").as((sessionId, characterRevisionId) => [{ sessionId, characterRevisionId }]),
  updateScene: callPacked<[request: SceneChange], IpcResult<{ scene: ShownScene }>>("scene:update").as(
    only(
      "sessionId",
      "participantCharacterRevisionIds",
      "replyStrategy",
      "promptMode",
      "activeSpeakerRevisionId",
    ),
  ),
};
