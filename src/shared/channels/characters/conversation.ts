import type { LooseRecord } from "../../values/index.ts";
import { callPacked } from "../member.ts";
import type { IpcResult } from "../result.ts";
import { only } from "./pack-fields.ts";

/** Who speaks in a conversation: the assistant itself, or a character. Each change raises `bindingVersion`. */
export interface CharacterBinding {
  sessionId: string;
  mode: "native" | "character";
  bindingVersion: number;
  characterRevisionId: string | null;
  personaRevisionId: string | null;
  [field: string]: unknown;
}

export interface CharacterSwitchNotice {
  bindingVersion: number;
  mode: "native" | "character";
  characterName: string;
  createdAt: string;
}

export interface CharacterPreview {
  previewVersion: number;
  bindingVersion: number;
  character: boolean;
  persona: boolean;
  worldBookCount: number;
  activation: { receiptId: string; actionToken: string } | null;
}

export interface GroupScene {
  participants: { revisionId: string; name: string }[];
  [field: string]: unknown;
}

/** Names a drafted result and the token, good for one action, that lets the page act on it. */
export interface ReceiptAction {
  sessionId: string;
  receiptId: string;
  actionToken: string;
}

/** Refused when the version that the page last saw is no longer the current one. */
export interface PreviewStart extends ReceiptAction {
  expectedPreviewVersion: number;
}

export interface PreviewActivation extends PreviewStart {
  expectedBindingVersion: number;
}

export interface LibraryActivation {
  sessionId: string;
  kind: "character" | "persona" | "worldBook";
  revisionId: string;
  action?: "activate" | "remove";
  scope?: string;
  mergeStrategy?: string;
  expectedBindingVersion: number;
}

export interface BindingChange {
  sessionId: string;
  expectedBindingVersion: number;
  mode: "native" | "character";
  characterRevisionId?: string | null;
  personaRevisionId?: string | null;
}

export interface SceneChange {
  sessionId: string;
  participantCharacterRevisionIds?: readonly string[];
  replyStrategy?: "manual" | "natural" | "list_order" | "pooled" | "semantic";
  promptMode?: "join" | "swap";
  activeSpeakerRevisionId?: string | null;
}

const packSession = (sessionId: string) => [{ sessionId }] as const;

export const characterConversationMembers = {
  /** One fresh token for each action. */
  getReceiptActions: callPacked<
    [sessionId: string, receiptId: string],
    IpcResult<{ actions: Record<"preview" | "activate" | "adjust" | "view", string> }>
  >("character-worlds:receipt-actions").as((sessionId, receiptId) => [{ sessionId, receiptId }]),
  getReceiptView: callPacked<
    [sessionId: string, receiptId: string, actionToken: string],
    IpcResult<{ kind: string; entityId: string; revisionId: string }>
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
    IpcResult<{ binding: CharacterBinding; characterName: string; updates: LooseRecord | null }>
  >("session-character:get-binding").as(packSession),
  setSessionCharacterBinding: callPacked<[request: BindingChange], IpcResult<{ binding: CharacterBinding }>>(
    "session-character:set-binding",
  ).as(only("sessionId", "expectedBindingVersion", "mode", "characterRevisionId", "personaRevisionId")),
  getSessionCharacterEvents: callPacked<
    [sessionId: string, options?: { afterVersion?: number; limit?: number }],
    IpcResult<{ events: LooseRecord[]; notices: CharacterSwitchNotice[] }>
  >("session-character:get-events").as((sessionId, options) => [
    { sessionId, afterVersion: options?.afterVersion, limit: options?.limit },
  ]),

  getScene: callPacked<[sessionId: string], IpcResult<{ scene: GroupScene | null }>>("scene:get").as(
    packSession,
  ),
  getSceneMemory: callPacked<
    [sessionId: string, characterRevisionId?: string],
    IpcResult<{ memory: { kind: string; text: string }[] }>
  >("scene:memory").as((sessionId, characterRevisionId) => [{ sessionId, characterRevisionId }]),
  updateScene: callPacked<[request: SceneChange], IpcResult<{ scene: GroupScene }>>("scene:update").as(
    only(
      "sessionId",
      "participantCharacterRevisionIds",
      "replyStrategy",
      "promptMode",
      "activeSpeakerRevisionId",
    ),
  ),
};
