import type { StagedInput } from "../../documents/index.ts";
import type { CharacterApplicationReceipt, PromptServices } from "../prompt/index.ts";
import type {
  EngineProcess,
  PageResult,
  PermissionReply,
  ServeProfile,
  SharedServer,
  SummaryBody,
  UsageReporter,
} from "../server/index.ts";

/** What the engine says of a session; "unknown" also stands for a status that could not be read. */
export type SessionStatus = "idle" | "busy" | "unknown";

export interface PromptModel {
  readonly providerID: string;
  readonly modelID: string;
  readonly [more: string]: unknown;
}

/** A prompt for the view. Without `model` the view keeps the model of the running turn. */
export interface ViewPrompt {
  readonly text: string;
  /** Goes into the engine's history with the prompt. */
  readonly turnId?: string;
  /** Of a message that the user adds to the running turn. */
  readonly addedId?: string;
  readonly files?: readonly unknown[];
  readonly guidance?: string;
  readonly model?: PromptModel | null;
  readonly allowImageFileParts?: boolean;
  readonly allowedFilePartMimes?: readonly string[];
  readonly characterContext?: unknown;
  /** Learns what became of the character context. A failure in here never blocks the prompt. */
  readonly onCharacterApplication?: (application: CharacterApplicationReceipt) => void;
  /**
   * Asked once the body is built, right before it goes to the engine. False leaves the prompt unsent:
   * `sendPrompt` then fails with "prompt withdrawn".
   */
  readonly isWanted?: () => boolean;
}

export interface EngineSessionViewOptions extends ServeProfile {
  /** The application's conversation id; token usage is accounted to it. */
  readonly ownerSessionId: string;
  /** True while a turn runs: usage is sent between turns only. */
  readonly isChatActive: () => boolean;
  /** For prompts of a turn that names no model. */
  readonly model: PromptModel | null;
  readonly agent: string | null;
  readonly resumeSessionID: string | null;
}

/** What a view needs of others. The composition root fills it in once for all views. */
export interface EngineSessionViewServices {
  getSharedServer(profile: ServeProfile): SharedServer;
  readonly usage: UsageReporter;
  readonly prompt: PromptServices;
  /** MIME types that the active model preset takes as raw file parts. */
  activePresetFilePartMimes(): readonly string[];
  /** Saves a very long text into a file of the workspace and answers a shorter one that names the file. */
  stageLargeInputText(input: {
    readonly text: string;
    readonly cwd: string;
    readonly grade?: string;
    readonly sessionId?: string;
  }): StagedInput | Promise<StagedInput>;
}

export interface ViewEvents {
  /** An `EngineEvent` of this session, its folder or one of its sub-agents. */
  event: [event: unknown];
  /** The engine process is gone; the view is spent. Not sent to a view that was terminated before. */
  exit: [exit: { readonly code: number | null }];
  /** The engine process could not be started or controlled. */
  error: [error: Error];
}

/**
 * One conversation's view of the shared engine: its calls go to the conversation's folder and engine session,
 * and of the events it passes on only what belongs there. A view is started once. The engine session lives in
 * the engine's database, so that the next view resumes it.
 */
export interface EngineSessionView {
  readonly sessionID: string | null;
  readonly wasResumed: boolean;
  readonly process: EngineProcess | null;
  readonly baseUrl: string;
  /** The text part of the last prompt as it was sent; with it the prompt is found again in the history. */
  readonly lastPromptText: string;
  start(options?: { readonly timeoutMs?: number }): Promise<{ readonly host: string; readonly port: number }>;
  /**
   * Resumes the engine session, or makes a new one when there is none to resume or the engine says that it
   * no longer exists. Any other failure is passed on: the engine session is still there.
   */
  createSession(): Promise<string>;
  subscribe(): void;
  allowChildSession(sessionID: string): boolean;
  /** Completes once the engine has taken the prompt; the turn then runs on events. */
  sendPrompt(prompt: ViewPrompt): Promise<void>;
  respondPermission(
    requestId: string,
    decision: PermissionReply,
    options?: { readonly sessionID?: string; readonly conversation?: string },
  ): Promise<unknown>;
  respondQuestion(requestId: string, answers: readonly (readonly string[])[]): Promise<unknown>;
  revert(messageId: string): Promise<unknown>;
  /** Undoes the latest `revert` only: what an earlier one took back stays so. */
  unrevert(): Promise<unknown>;
  /** The first message that was taken back. The engine keeps those until the next prompt. */
  revertPoint(): Promise<string | null>;
  fork(messageId: string): Promise<unknown>;
  /** For good, and completes when all that the engine has told before has been passed on. */
  removeMessage(messageId: string): Promise<void>;
  checkHealth(): Promise<boolean>;
  getSessionStatus(): Promise<SessionStatus>;
  isSessionIdle(): Promise<boolean>;
  messages(options?: MessagesRequest): Promise<PageResult>;
  /** `timeoutMs` bounds the wait alone; the engine goes on and the shared server stays up for it. */
  summarize(body: SummaryBody, options?: { readonly timeoutMs?: number }): Promise<unknown>;
  /** False when the engine could not be told to stop. */
  abort(): Promise<boolean>;
  /** Leaves the shared engine; its process goes on for the other conversations. */
  terminate(): void;
  /**
   * Ends the shared engine process itself, for one that no longer answers. Every view on it gets "exit", and
   * the next start brings up a fresh process.
   */
  endSharedServer(reason: string): void;
  diagnostics(): Readonly<Record<string, unknown>>;
  on<Name extends keyof ViewEvents>(
    event: Name,
    listener: (...args: ViewEvents[Name]) => void,
  ): EngineSessionView;
  removeAllListeners(event?: keyof ViewEvents): EngineSessionView;
}

export interface MessagesRequest {
  readonly limit?: number;
  readonly before?: string;
  /** Also the messages that were taken back. */
  readonly withReverted?: boolean;
  /** The session of a sub-agent, whose messages are meant. */
  readonly subagent?: string;
}
