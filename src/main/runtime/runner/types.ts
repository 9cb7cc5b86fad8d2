import type {
  Attachment,
  PermissionRequest,
  TaskContract,
  UserQuestion,
} from "../../../shared/records/index.ts";
import type { MessageParams } from "../../../shared/values/index.ts";
import type { FormChange } from "../../../shared/web-systems/index.ts";
import type { RuntimeIdentityConfig } from "../../runtime-identity/index.ts";
import type { HostEffectOf, RuntimeDraft, RuntimeDraftOf } from "../events/index.ts";
import type { Judgement } from "../policy/index.ts";
import type { CharacterApplicationReceipt } from "../prompt/index.ts";
import type { EngineSessionView, PromptModel, SessionStatus } from "../view/index.ts";

/** The turn that a runner was made ready for. */
export interface PreparedTurn {
  readonly id: string;
  /** Nobody is there to answer a question. */
  readonly isUnattended: boolean;
  /** Its sender chose the permission mode, and not the conversation's settings. */
  readonly hasOwnMode: boolean;
  /** Lets its background jobs in. */
  readonly scopeToken?: string;
}

export interface RunnerSpawnOptions {
  readonly turn?: PreparedTurn;
  readonly agentCommand: string;
  /** Read at each permission request, so a change holds at once. "ask" when absent. */
  permissionMode?: string;
  readonly model?: PromptModel | null;
  readonly modelRouteAudit?: Readonly<Record<string, unknown>> | null;
  readonly modelConfigFingerprint?: string;
  readonly toolConfigFingerprint?: string;
  /** The engine's environment at this moment. Only a start needs it, and most messages meet an engine that runs. */
  readonly buildEnv?: () => Readonly<Record<string, string>>;
  /** Where the engine's commands look for programs and modules. */
  readonly searchPaths?: string;
  readonly opencodeConfig?: string;
  readonly guidance?: string;
  /** Our own folders to which the guide or a tool's result sends the agent. */
  readonly readableFolders?: readonly string[];
  readonly activeSkillIds?: readonly string[];
  /** Where the guide has the agent write the skills that it makes. */
  readonly skillInbox?: string;
  /** Configuration of the runtime identity tokens; none switches them off. */
  readonly runtimeIdentity?: RuntimeIdentityConfig | null;
  readonly refreshManagedModelConfig?: RefreshManagedModelConfig | null;
  readonly resumeSessionId?: string | null;
  readonly dataDir?: string;
  readonly agent?: string | null;
}

export type RefreshManagedModelConfig = (request: {
  readonly sessionId: string;
  readonly reason: "gateway_token_invalid";
  readonly error: string;
}) => Promise<unknown>;

/** One turn as the orchestrator hands it over. Members that the runner doesn't read are not named. */
export interface RunnerPayload {
  readonly text?: string;
  readonly files?: readonly Attachment[];
  /** All that the user attached, also those of which `text` holds the content. */
  readonly displayFiles?: readonly Attachment[];
  readonly model?: PromptModel | null;
  readonly allowImageFileParts?: boolean;
  readonly characterContext?: unknown;
  readonly trace?: { readonly characterContext?: unknown; readonly [more: string]: unknown };
  readonly taskContract?: TaskContract | null;
  readonly nonInteractive?: boolean;
  readonly isUnattended?: boolean;
  readonly requiredSuccessfulTools?: unknown;
  readonly turnId?: string;
  readonly taskRunId?: string;
  readonly agentId?: string;
  readonly attemptId?: string;
}

/** A prompt as it was sent; resends and replays start from it. */
export interface PromptPayload {
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly guidance: string;
  readonly model: PromptModel | null;
  readonly allowImageFileParts: boolean;
  readonly characterContext: unknown;
  readonly onCharacterApplication: (application: CharacterApplicationReceipt) => void;
  /** True once the attachments were replaced by a list of their paths. */
  readonly attachmentFallback?: boolean;
}

/** How a turn ended. `notifyRunnerDone` carries it to the orchestrator. */
export interface RunnerDonePayload {
  /** The dispatch that this report is about. */
  readonly attemptId?: string;
  readonly code?: number | null;
  readonly output?: string;
  readonly interrupted?: boolean;
  readonly interruptedByUser?: boolean;
  readonly stalled?: boolean;
  readonly completedByIdleProbe?: boolean;
  readonly recoveredFromPromptAcceptance?: boolean;
  readonly recoveredFromStall?: boolean;
  readonly resultFromOfficialHistory?: boolean;
  readonly engineMessageId?: string | null;
  readonly requiredToolResults?: readonly unknown[];
  readonly error?: string;
  readonly failureCode?: string;
}

/** What is known of a failure besides its text. */
export interface RunnerFailureFacts {
  /** Without it the text is classified. */
  readonly code?: string;
  readonly category?: string;
  readonly retryable?: boolean;
  readonly params?: MessageParams;
  /** The engine has asked the model again and again already: nobody repeats the turn silently. */
  readonly retried?: boolean;
}

/** Receives the drafts of every turn and exactly one of the two ends. */
export interface RunnerOrchestrator {
  ingest(conversationId: string, drafts: readonly RuntimeDraft[]): void;
  notifyRunnerDone(conversationId: string, payload: RunnerDonePayload): void;
  notifyRunnerError(
    conversationId: string,
    message: string,
    attemptId?: string,
    facts?: RunnerFailureFacts,
  ): void;
  /** The turn's prompt goes to an engine session that holds nothing. Gives its text with the conversation's history. */
  textForEmptyEngineSession(conversationId: string, text: string): string;
  /** Whether the transcript still holds the request that the turn answered. */
  isTurnKept(conversationId: string, turnId: string): boolean;
}

export interface ActiveTool {
  readonly id: string;
  readonly name: string;
  readonly input: Readonly<Record<string, unknown>>;
  readonly title: string;
  readonly startedAt: number;
  readonly lastActivityAt: number;
}

/**
 * A permission request that waits for the user. `request` is the draft that raised it: it goes out again
 * when the answer could not be delivered to the engine.
 */
export interface PendingPermission {
  readonly rawRequestId: string;
  readonly sessionID: string;
  readonly request: RuntimeDraftOf<"permission.requested">;
  /** Where an attached file has changed since, or one that it was made from, the user has to look again. */
  readonly shownAt: number;
  /** How the files that the call writes stood then. */
  readonly files: ReadonlyMap<string, string>;
  readonly subject: PermissionSubject;
  readonly facts: CardFacts;
}

export interface PermissionSubject {
  /** The tool call that waits. */
  readonly callId?: string;
  /** The engine session of the sub-agent whose call it is. */
  readonly subagent?: string;
  readonly toolName: string;
  readonly input: Readonly<Record<string, unknown>>;
  /** What the call would change in a form of a learned system. */
  readonly changes?: readonly FormChange[];
  /** What the card says of a mail's recipients unless the model that looks at the mail knows better. */
  readonly raised?: CardFacts["misplaced"];
  readonly mistypedTo?: CardFacts["mistypedTo"];
  readonly readFromPicture?: CardFacts["readFromPicture"];
  /** These three, where the card could not wait for them. Null where they can't be found out. */
  readonly lateDoubts?: Promise<Pick<PermissionSubject, "raised" | "mistypedTo" | "readFromPicture"> | null>;
  readonly blackened?: CardFacts["blackened"];
  readonly outdated?: CardFacts["outdated"];
  readonly toldPrivate?: CardFacts["toldPrivate"];
  /** Whether a mail tells of private files, also those who may know. Other conversations can't read it then. */
  readonly tellsPrivate?: boolean;
  readonly knownMarks?: CardFacts["knownMarks"];
  /** When those mails in doubt were sent that a mail is hardly once more, and those that the user wants to go again. */
  readonly otherMatters?: readonly number[];
  /** How the files stood from which a mail was written, without those of which its card tells already. */
  readonly sources?: ReadonlyMap<string, string>;
  /** These files, where the card could not wait for them. Null where they can't all be found out. */
  readonly lateSources?: Promise<readonly string[] | null>;
  /** What else the conversation has read, the latest first. No card waits for it. Null where that can't be found out. */
  readonly earlierSources?: Promise<readonly string[] | null>;
  readonly changedSources?: CardFacts["changedSources"];
  /** What its attached files were made from. */
  readonly madeFrom?: readonly string[];
  /** When its attached files were looked at. */
  readonly lookedAt?: number;
}

export interface EngineRequest {
  readonly rawRequestId: string;
  /** Of a sub-agent. */
  readonly sessionID?: string;
  readonly subject: PermissionSubject;
}

export interface PendingQuestion {
  readonly questions: readonly UserQuestion[];
  readonly rawRequestId: string;
  readonly sessionID: string;
  readonly request: RuntimeDraft;
}

export interface PermissionDecision {
  readonly allow: boolean;
  readonly remember?: boolean;
  readonly message?: string;
  /** What the user wrote in place of pressing a button. It answers all that the turn asks. */
  readonly words?: string;
  /** Messages of theirs wait behind the turn. */
  readonly hasWritten?: boolean;
}

/** `answers` stands by position, or under a question's header or text. */
export interface QuestionResponse {
  readonly answers?: readonly unknown[] | Readonly<Record<string, unknown>> | null;
  readonly response?: string;
}

/** The current turn's answer as the engine's message history holds it. */
export interface HistoryAnswer {
  readonly output: string;
  readonly engineMessageId: string | null;
  readonly completed: boolean;
  readonly completedAt: number | null;
  readonly createdAt: number | null;
}

/*
 * The runner makes the three objects below anew for each turn, so nothing that one of them still waits for
 * can reach a later turn. The options are asked at every use.
 */

export interface HistoryRecoveryOptions {
  getServer(): EngineSessionView | null;
  /** Start of the turn, or of its latest replay; 0 once the turn has ended. */
  getTurnStartedAt(): number;
  getPendingPromptPayload(): PromptPayload | null;
  getSessionStatus(): Promise<SessionStatus>;
  getSyncTimeoutMs(): number;
  onSupplementalOutput(found: { readonly official: string; readonly missing: string }): void;
}

export interface HistoryRecovery {
  latestAssistant(options: { readonly requireCurrentPrompt: boolean }): Promise<HistoryAnswer | null>;
  recoverStalledFinal(): Promise<HistoryAnswer | null>;
  syncFinalOutput(payload: RunnerDonePayload): Promise<RunnerDonePayload>;
}

export interface SubagentRuntimeOptions {
  getServer(): EngineSessionView | null;
  /**
   * The host's verdict on a request, with permission mode, earlier "always" answers and unattended turns
   * already weighed. "ask" means: put it to the user.
   */
  decide(request: PermissionSubject): Judgement;
  factsForCard?(request: PermissionSubject): CardFacts;
  /** Relative paths of a request start here. */
  getFolder?(): string;
  /** Delivers an automatic answer, with one retry. False when it did not arrive: then put it to the user. */
  answerPermission(request: EngineRequest & { readonly judgement: Judgement }): Promise<boolean>;
  /**
   * Refuses what the sub-agent would do without knowing what the user has written since. Null where nothing can be so.
   */
  refuseUnasked?(request: EngineRequest): Promise<boolean> | null;
  /** Reads the mail that its card has to name. Null where there is nothing to read. */
  readMailNamed?(request: PermissionSubject): Promise<unknown> | null;
  /**
   * With what its card has to tell of a mail. Settles with null for one that was refused, since its model has to hear of something first.
   * Null for any other request.
   */
  lookAtMail?(request: EngineRequest): Promise<PermissionSubject | null> | null;
  /** Its card is on show. */
  onCard?(requestId: string): void;
  readonly pendingPermissions: Map<string, PendingPermission>;
  readonly pendingQuestions: Map<string, PendingQuestion>;
  ingest(drafts: readonly RuntimeDraft[]): void;
  onProgress(): void;
  /** Once for each sub-agent, as soon as its session is known. */
  onSubagent?(childSessionId: string): void;
  /** A sub-agent's request stays too large however often the engine shortens it. */
  onEndlessOverflow?(message: string): void;
  onRetry?(effect: HostEffectOf<"retry">): void;
  now?(): number;
}

export interface SubagentRuntime {
  handleEvent(childSessionId: string, event: unknown): void;
  registerFromDrafts(drafts: readonly RuntimeDraft[]): void;
  hasKnownSubagents(): boolean;
  reset(): void;
}

export interface LivenessConfig {
  readonly responseTimeoutMs: number;
  readonly activeToolLeaseMs: number;
  readonly progressNoticeMs: number;
  readonly turnWatchdogMs: number;
  readonly healthProbeMs: number;
  readonly healthMaxFails: number;
}

export interface TurnLivenessOptions {
  readonly sessionId: string;
  readonly activeTools: Map<string, ActiveTool>;
  getState(): {
    readonly busy: boolean;
    readonly turnSettled: boolean;
    readonly collectedOutput: string;
    readonly pendingUserInput: boolean;
    /** The engine pauses before it asks the model again, and the user has been told why. */
    readonly awaitsRetry?: boolean;
  };
  getConfig(): LivenessConfig;
  getServer(): EngineSessionView | null;
  hasKnownSubagents(): boolean;
  ingest(drafts: readonly RuntimeDraft[]): void;
  recoverStalledFinal(): Promise<HistoryAnswer | null>;
  /**
   * Stops what the engine still does for this turn. The runner stays busy until that is over, so a forced end
   * calls it, without waiting, before it completes the turn.
   */
  endEngineWork(): void;
  completeTurn(payload: RunnerDonePayload): void;
  /** The engine no longer answers; the runner fails the turn and has the hung engine process replaced. */
  onServerError(error: Error): void;
  now?(): number;
  setTimeout?(action: () => void, delayMs: number): NodeJS.Timeout;
  clearTimeout?(timer: NodeJS.Timeout): void;
}

export interface TurnLiveness {
  armResponseTimer(): void;
  clearResponseTimer(): void;
  armProgressNoticeTimer(reset?: boolean | { readonly reset?: boolean }): void;
  clearProgressNoticeTimer(): void;
  armTurnWatchdog(): void;
  clearTurnWatchdog(): void;
  armHealthProbe(): void;
  clearHealthProbe(): void;
  resetProgressNotice(): void;
  diagnostics(): { readonly response: boolean; readonly progressNotice: boolean; readonly health: boolean };
}

export type CardFacts = Pick<
  PermissionRequest,
  | "decisionReason"
  | "webWrite"
  | "changedCard"
  | "changedSources"
  | "mailFrom"
  | "readFromPicture"
  | "mailsBefore"
  | "mailAnswered"
  | "noAddress"
  | "onlyNamed"
  | "namesakes"
  | "movedFrom"
  | "mistypedTo"
  | "isAskedAgain"
  | "filesRenewed"
  | "blackened"
  | "outdated"
  | "toldPrivate"
  | "knownMarks"
  | "misplaced"
  | "renewedFiles"
  | "renewedAt"
  | "always"
  | "keptSkill"
  | "changes"
  | "opened"
  | "closedByTovix"
  | "deletes"
  | "removedOutside"
  | "atRiskOutside"
  | "endsJobs"
  | "alsoDoes"
  | "deletesOnServers"
  | "lostOnServers"
  | "withoutVersion"
  | "largeFiles"
  | "publishes"
  | "publishesUnclear"
  | "publishesSecret"
  | "publishesUnfinished"
  | "publishesConflicts"
>;
