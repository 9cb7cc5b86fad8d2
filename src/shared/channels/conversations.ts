import type { ConversationMessage } from "../records/index.ts";
import type { PermissionOverview } from "./engine-settings.ts";
import { call, callPacked, inOrder, plain, value } from "./member.ts";
import type { IpcResult, Refusal } from "./result.ts";

/** A conversation as the tree lists it. */
export interface SessionSummary {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  messageCount: number;
  /** "cut_off" when its turn ended with the application and nobody has opened it since. */
  status: string;
  skillCustomized: boolean;
  permissionModeId: string | null;
  permissionCustomized: boolean;
}

export interface ConversationPageOptions {
  /** The `nextBefore` of the newer page; without it the newest page is read. */
  before?: number | null;
  limit?: number;
  /** Answer from what is stored unless the engine runs already. */
  preferLocal?: boolean;
  /** Never ask the engine: it would put the read before the prompt that it is working on. */
  storedOnly?: boolean;
  /** False for reads in passing: starting the engine takes seconds. */
  allowEngineSpawn?: boolean;
}

/** One stretch of a conversation, oldest message first. */
export interface ConversationPage {
  sessionId: string;
  projectId: string;
  conversation: ConversationMessage[];
  total: number;
  hasMore: boolean;
  before: number | null;
  nextBefore: number | null;
  source?: string;
  /** A later read may bring what only the engine knows. */
  officialRefreshRecommended?: boolean;
  warning?: string;
  detail?: string;
}

export type ConversationAnswer = IpcResult<ConversationPage, "SESSION_ID_REQUIRED" | "NOT_FOUND">;

/** A place where something was said. */
export interface SaidHit {
  sessionId: string;
  turnId: string;
  createdAt: number;
  /** The words around it. */
  line: string;
}

/** A conversation's permission mode, and whether it is its own or the global one. */
export interface SessionPermission extends Pick<PermissionOverview, "modes"> {
  sessionId: string;
  /** Null when the conversation follows the global mode. */
  modeId: string | null;
  effectiveModeId: string;
  inherited: boolean;
  globalModeId: string;
  /** The user has allowed something for as long as the conversation lasts. */
  hasGrants: boolean;
}

export const conversationMembers = {
  listSessions: value<{ sessions: SessionSummary[]; activeSessionId: string | null }>("session:list"),
  /** Without a workspace the active one gets the conversation. */
  createSession: call<
    [title?: string | null, projectId?: string | null],
    IpcResult<{ session: { id: string; title: string; projectId: string } }, "NO_PROJECT">
  >("session:create", inOrder),
  switchSession: call<
    [sessionId: string],
    IpcResult<
      { sessionId: string; projectId: string; runnerActive: boolean; runnerWarmupPending: boolean },
      "NOT_FOUND"
    >
  >("session:switch", plain),
  getSessionConversation: callPacked<
    [sessionId: string, options?: ConversationPageOptions & { sessionId?: string }],
    ConversationAnswer
  >("session:get-conversation").as((sessionId, options) => [{ sessionId, ...options }]),
  /** What the answers of these turns were, in whose place another one stands. */
  getEarlierAnswers: call<
    [sessionId: string, turnIds: readonly string[]],
    IpcResult<{ answers: ConversationMessage[] }>
  >("session:get-earlier-answers", inOrder),
  /**
   * Finds what was said, the latest first: one place of each conversation, or all of the one that is named. A later
   * search ends an earlier one.
   */
  searchSaid: call<[text: string, sessionId?: string], { hits: SaidHit[] }>("session:search-said", inOrder),
  /** Whether it has read what the user keeps private, so that its words are to stand nowhere else. */
  knowsPrivate: call<[sessionId: string], IpcResult<{ knowsPrivate: boolean }, "NOT_FOUND">>(
    "session:knows-private",
    plain,
  ),
  renameSession: call<[sessionId: string, title: string], IpcResult<object, "INVALID" | "NOT_FOUND">>(
    "session:rename",
    inOrder,
  ),
  deleteSession: call<[sessionId: string], IpcResult<object, "NOT_FOUND">>("session:delete", plain),
  archiveSession: call<[sessionId: string], IpcResult<object, "NOT_FOUND">>("session:archive", plain),
  /** Removes a turn and all that came after it, in the engine and in what is stored. */
  rewindSession: callPacked<
    [sessionId: string, turnId: string, engineMessageId?: string | null],
    IpcResult<
      { sessionId: string; turnId: string; removed: number; conversation: ConversationMessage[] },
      "SESSION_ID_REQUIRED" | "NOT_FOUND" | "BUSY" | "REWIND_ENGINE_FAILED"
    >
  >("session:rewind").as((sessionId, turnId, engineMessageId = null) => [
    { sessionId, turnId, engineMessageId },
  ]),
  getSessionPermission: call<
    [sessionId: string],
    IpcResult<SessionPermission, "SESSION_ID_REQUIRED" | "NOT_FOUND">
  >("session:get-permission", plain),
  /** "inherit", an empty text or null let the conversation follow the global mode. */
  setSessionPermission: callPacked<
    [sessionId: string, modeId: string | null],
    IpcResult<SessionPermission, "SESSION_ID_REQUIRED" | "NOT_FOUND" | "BUSY">
  >("session:set-permission").as((sessionId, modeId) => [{ sessionId, modeId }]),
  /** Takes back what the user has allowed for the whole conversation, also while a turn runs. */
  withdrawPermissions: call<
    [sessionId: string],
    IpcResult<SessionPermission, "SESSION_ID_REQUIRED" | "NOT_FOUND">
  >("session:withdraw-permissions", plain),

  /** The slash commands of the conversation's workspace. */
  listCommands: call<
    [sessionId: string],
    | { ok: true; commands: { name: string; description: string; argHint: string }[] }
    | (Refusal<"SESSION_ID_REQUIRED"> & { commands: [] })
  >("commands:list", plain),
  /** Null for a text that is no command: it is sent as it is. */
  expandCommand: callPacked<
    [sessionId: string, input: string],
    | { ok: true; expanded: { name: string; prompt: string } | null }
    | (Refusal<"SESSION_ID_REQUIRED"> & { expanded: null })
  >("commands:expand").as((sessionId, input) => [{ sessionId, input }]),
};
