import type { GlobalHealthResponse, PermissionRequest, QuestionRequest } from "@opencode-ai/sdk/v2/client";
import type { GateVerdict } from "../../../shared/engine-plugins/index.ts";
import type { EngineClient, LaunchTerms, SessionData, SessionParameters } from "./client-types.ts";

/** What makes one engine server. Conversations that ask for the same profile share its process. */
export interface ServeProfile {
  /** Path of the engine executable. */
  readonly serverCommand: string;
  /** Working folder of the process. Not part of the profile's identity: the first runner's folder stays. */
  readonly cwd: string;
  /** Path of the engine's own database file. The configuration file is written into its folder. */
  readonly dataDir: string;
  /** The complete environment of the process; nothing of the application's own is added. */
  readonly env: Readonly<Record<string, string | null | undefined>>;
  /** The engine's configuration document as text; empty for none. */
  readonly configContent: string;
  /** Which of the user's files in a folder were lost since then, in words for the model. No part of the identity either. */
  readonly describeLossSince?: ((folder: string, since: number) => Promise<string>) | undefined;
  /** Puts what this file of a folder held before where the model can read it. */
  readonly copyEarlier?:
    | ((folder: string, file: string) => Promise<Pick<GateVerdict, "allow" | "message">>)
    | undefined;
  readonly findSecrets?: FindSecrets | undefined;
  /** The private folders into which the user lets a conversation look, by their real paths. */
  readonly openedFolders?: ((sessionId: string) => readonly string[]) | undefined;
  /** All that the user has written in a conversation. */
  readonly userTextsOf?: ((sessionId: string) => readonly string[]) | undefined;
}

export interface ReadByCall {
  /** What the user would be asked. */
  readonly question: Readonly<Record<string, unknown>>;
  /** The call's arguments. */
  readonly source: string;
  readonly excerpt: string;
  /** What the user has asked for lately, the newest last. */
  readonly requests: readonly string[];
  /** Digests of what the marks stand for. None where the answer holds in this conversation alone. */
  readonly values: readonly string[];
}

/** Which marks of an excerpt stand for passwords and keys. "harmless" without a look at it, and null when nobody can tell. */
export type FindSecrets = (
  engineSessionId: string,
  read: ReadByCall,
  signal: AbortSignal,
) => Promise<readonly number[] | "harmless" | null>;

export interface EngineEvent {
  readonly type: string;
  readonly properties: Readonly<Record<string, unknown>>;
  /** Set by a session view on events of a sub-agent's session. */
  readonly __tovixSubagentSessionID?: string;
}

/** `directory` is the folder that the engine names for the event; empty when it names none. */
export type EngineEventHandler = (directory: string, event: EngineEvent) => void;

/** The engine process as far as others may look at it. */
export interface EngineProcess {
  readonly pid?: number | undefined;
  readonly exitCode: number | null;
  readonly signalCode: string | null;
  readonly killed: boolean;
}

export interface SharedServerEvents {
  /** The process is gone. Comes once; `code` is null when a signal ended it. */
  exit: [{ code: number | null }];
  /** The process could not be started or controlled. */
  error: [Error];
}

/** One engine process for all conversations of a profile. */
export interface SharedServer {
  /**
   * Until its first prompt has ended, for three minutes at most. It loads much on its one thread then, and on a slow
   * computer answers not even a probe: silence does not yet mean that it hangs.
   */
  readonly isWarming: boolean;
  readonly baseUrl: string;
  readonly host: string;
  readonly port: number;
  readonly process: EngineProcess | null;
  readonly terminated: boolean;
  /** Both give a release that counts once; the last release ends a server that is no longer current. */
  retainView(): () => void;
  retainWork(): () => void;
  /** Completes once the engine listens and its events arrive. All callers share one start. */
  ensureStarted(options?: { readonly timeoutMs?: number }): Promise<SharedServer>;
  /** The engine client for a folder. Only valid after a successful start. */
  clientFor(directory: string): EngineClient;
  onEvent(handler: EngineEventHandler): () => void;
  /** Delivers the events that wait for the next batch at once. */
  _flushEvents(): void;
  diagnostics(): SharedServerDiagnostics;
  terminate(): void;
  /**
   * For an engine that runs but no longer answers: ends it by force and tells "exit" to every view at once.
   * The next `getSharedServer` builds a fresh one.
   */
  replaceHung(reason: string): void;
  on<Name extends keyof SharedServerEvents>(
    event: Name,
    listener: (...args: SharedServerEvents[Name]) => void,
  ): unknown;
  off<Name extends keyof SharedServerEvents>(
    event: Name,
    listener: (...args: SharedServerEvents[Name]) => void,
  ): unknown;
}

export interface SharedServerDiagnostics {
  /** Empty until the engine listens. */
  readonly baseUrl: string;
  readonly activeViews: number;
  readonly activeWork: number;
  readonly queuedEvents: number;
  readonly eventStats: {
    readonly received: number;
    readonly delivered: number;
    readonly coalesced: number;
    readonly droppedStaleDelta: number;
    readonly lastReceivedAt: number;
    readonly lastDeliveredAt: number;
    readonly byType: Readonly<Record<string, number>>;
  };
  readonly recentEvents: readonly RecentEvent[];
}

export interface RecentEvent {
  readonly direction: "received" | "delivered";
  readonly ts: number;
  readonly directory: string;
  readonly type: string;
  readonly sessionID: string;
  readonly messageID: string;
  readonly partID: string;
}

export interface PermissionReply extends LaunchTerms {
  readonly reply: "once" | "always" | "reject";
  readonly message?: string;
}

export interface SummaryBody {
  readonly providerID?: string;
  readonly modelID?: string;
  readonly auto?: boolean;
}

/** A page of the engine's message history; the next page's cursor is the header "x-next-cursor". */
export interface PageResult {
  readonly data: readonly unknown[];
  readonly response: Response | undefined;
}

/** The engine's operations for one conversation folder, each bounded in time. */
export interface OpencodeSdkSession {
  get(sessionID: string): Promise<SessionData<"get"> | undefined>;
  create(parameters?: SessionParameters<"create">): Promise<SessionData<"create"> | undefined>;
  /** Completes when the engine has taken the prompt; the turn then runs on events. */
  promptAsync(sessionID: string, body: Omit<SessionParameters<"promptAsync">, "sessionID">): Promise<void>;
  summarize(sessionID: string, body: SummaryBody): Promise<SessionData<"summarize"> | undefined>;
  /** Session id → record with its `type`. A session without an entry is idle. */
  status(): Promise<SessionData<"status"> | undefined>;
  messages(
    sessionID: string,
    options?: { readonly limit?: number; readonly before?: string },
  ): Promise<PageResult>;
  abort(sessionID: string): Promise<SessionData<"abort"> | undefined>;
  revert(sessionID: string, messageID: string): Promise<SessionData<"revert"> | undefined>;
  unrevert(sessionID: string): Promise<SessionData<"unrevert"> | undefined>;
  fork(sessionID: string, messageID: string): Promise<SessionData<"fork"> | undefined>;
  /** For good. The engine refuses it while the session is at work. */
  removeMessage(sessionID: string, messageID: string): Promise<SessionData<"deleteMessage"> | undefined>;
  respondPermission(
    sessionID: string,
    permissionID: string,
    decision: PermissionReply,
  ): Promise<boolean | undefined>;
  respondQuestion(requestID: string, answers: readonly (readonly string[])[]): Promise<boolean | undefined>;
  /** Both list the open requests of all sessions of the folder. */
  waitingPermissions(): Promise<PermissionRequest[] | undefined>;
  waitingQuestions(): Promise<QuestionRequest[] | undefined>;
  health(): Promise<GlobalHealthResponse | undefined>;
}

export type SdkOperation = keyof OpencodeSdkSession;

export interface UsageTotals {
  readonly input_tokens: number;
  readonly output_tokens: number;
  readonly cache_read_input_tokens: number;
  readonly cache_creation_input_tokens: number;
}

export interface UsageModel {
  readonly providerID: string;
  readonly modelID: string;
}

/** Where token usage goes; `conversationId` is the application's, not the engine's. */
export interface UsageReporter {
  recordModelUsage(conversationId: string, usage: UsageTotals, model: UsageModel): unknown;
  flush(conversationId: string): Promise<unknown>;
}

/** What a work tracker reads of the session view that it belongs to, at every use. */
export interface TrackedView {
  readonly sessionID: string | null;
  readonly dataDir: string;
  readonly cwd: string;
  /** The tracker adds the sub-agents' sessions that it learns of. */
  readonly childSessions: Set<string>;
  readonly terminated: boolean;
  readonly sharedServer: SharedServer | null;
  /** Detaches the view. Called when a terminated view's last work is done. */
  finishTermination(): void;
}

export interface SessionWorkOptions {
  readonly view: TrackedView;
  /** The application's conversation id; without one nothing is accounted. */
  readonly ownerSessionId: string | null;
  readonly usage: UsageReporter;
  /** Usage is sent between turns only. */
  readonly isChatActive?: () => boolean;
}

/** Keeps the shared server alive while engine work of one conversation runs, and counts its tokens. */
export interface OpencodeSessionWork {
  discover(directory: string, event: EngineEvent): void;
  observe(event: EngineEvent, sessionID: string | null, messageID?: string | null): void;
  /** True when the session is now a known child whose usage belongs to this conversation. */
  rememberChild(sessionID: string): boolean;
  request<Result>(operation: () => Promise<Result>): Promise<Result>;
  flush(): void;
  cancelSession(): void;
  engineEnded(): void;
  diagnostics(): SessionWorkDiagnostics;
  hasWork(): boolean;
  /** False when another conversation owns the view's engine session. */
  bind(): boolean;
  messageSession(messageID: string): string | undefined;
}

export interface SessionWorkDiagnostics {
  readonly ended: boolean;
  readonly leases: number;
  readonly requests: number;
  readonly usageMessages: number;
  readonly usageParts: number;
  readonly pendingTokenParts: number;
}
