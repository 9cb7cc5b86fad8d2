import type { Attachment } from "../../../shared/records/index.ts";
import type { CompactingRunner } from "../../context/index.ts";
import type {
  HistoryConversationPage,
  PermissionDecision,
  QuestionResponse,
  RunnerDonePayload,
  RunnerFailureFacts,
  RuntimeDraft,
} from "../../runtime/index.ts";
import type { EnginePayload } from "./engine-payload.ts";

/** What a runner says of a finished turn. Other runners than ours may say more. */
export type RunnerDone = RunnerDonePayload & {
  /** The dispatch that this report is about; a report about another one than the current is ignored. */
  readonly attemptId?: string;
  readonly userInterrupted?: boolean;
  readonly engineInterrupted?: boolean;
  readonly durationMs?: number;
  readonly totalCostUsd?: number;
  readonly resultFromCli?: boolean;
  readonly source?: string;
  readonly exitCode?: number | null;
  readonly message?: string;
  readonly errorMessage?: string;
  readonly errorText?: string;
  readonly resultSubtype?: string;
};

/** The orchestrator as runners see it. */
export interface RunnerReports {
  ingest(sessionId: string, drafts: readonly RuntimeDraft[]): void;
  notifyRunnerDone(sessionId: string, payload: RunnerDone): void;
  notifyRunnerError(sessionId: string, message: string, attemptId?: string, facts?: RunnerFailureFacts): void;
  textForEmptyEngineSession(sessionId: string, text: string): string;
  isTurnKept(sessionId: string, turnId: string): boolean;
}

/** What goes into a running turn. */
interface AddedMessage {
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly allowImageFileParts: boolean;
  /** What the user has written. A message of the host has none. */
  readonly words?: string;
}

/** The engine driver of one conversation, as the turn core uses it. */
export interface TurnRunner extends CompactingRunner {
  readonly sessionId: string;
  readonly agentResumeId?: string | null;
  readonly lastSpawnError?: string | null;
  bindOrchestrator(orchestrator: RunnerReports): void;
  on(event: string, listener: (...values: never[]) => void): unknown;
  /** True when the runner took the turn: it will report exactly one end. */
  sendUserMessage(payload: EnginePayload): boolean;
  /** Takes a message of the user at once, though its files are still being read. */
  steer(input: AddedMessage | Promise<AddedMessage | null>): Promise<boolean>;
  interrupt(): unknown;
  /** Reports at once the end of a turn that the engine has said it is done with. False while there is none. */
  finishWithoutDelay(): boolean;
  /** Also while an abort still settles. */
  isBusy(): boolean;
  isAlive(): boolean;
  respondPermission(requestId: string, decision: PermissionDecision): boolean;
  respondUserQuestion(requestId: string, answer: QuestionResponse): boolean;
  respondHook(requestId: string, decision: unknown): boolean;
  /** Holds at least `busy` and `modelRoute`. */
  diagnostics(): Readonly<Record<string, unknown>>;
  /** Since its engine first said something. */
  hasClockGoneBack(): boolean;
  /** The newest messages as the engine itself keeps them. */
  getConversationPage(options: {
    readonly limit?: number;
    readonly before?: string | null;
  }): Promise<Pick<HistoryConversationPage, "conversation" | "nextBefore">>;
  /** Takes the engine's history back to before a message. False while a turn runs. */
  revert(engineMessageId: string): Promise<boolean>;
  unrevert(): Promise<boolean>;
  recycleIdleEngine?(reason: string): boolean;
}

export interface TurnRunnerPool {
  get(sessionId: string): TurnRunner | null;
  /** Ends the runner; the next start makes a fresh one. */
  terminateSession(sessionId: string): unknown;
}
