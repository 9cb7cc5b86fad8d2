import type { CodedMessage } from "../values/index.ts";
import type { Attachment } from "./attachment.ts";
import type { TaskRunSummary } from "./tasks.ts";
import type { SubagentRecord } from "./tools.ts";
import type { TurnRecord } from "./turn-record.ts";
import type { HookRequest, PermissionRequest, QuestionRequest } from "./user-requests.ts";

/**
 * Where a conversation stands with its current turn. "starting" prepares the turn, "finalizing" stores its
 * outcome; between them the engine works, or waits for the user.
 */
export type TurnPhase =
  "idle" | "starting" | "running" | "streaming" | "tool_running" | "awaiting_user" | "finalizing";

/** A message that waits behind the running turn, as the page shows it. */
export type QueuedMessage = {
  readonly id: string;
  /** The turn that it begins. */
  readonly turnId: string;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly origin: string;
  readonly visibility: string;
  readonly composerVisible: boolean;
  /** Why it cannot start, although no turn runs. */
  readonly obstacle?: CodedMessage;
};

/** A turn that was handed to the engine and whose end nobody knows. It is never sent again by itself. */
export type OutcomeUnknownTurn = {
  readonly turnId: string;
  readonly status: string;
  readonly delivery: string;
  readonly userText: string;
  readonly dispatchAttemptId: string | null;
  readonly dispatchStartedAt: number | null;
  readonly acceptedAt: number | null;
  readonly queueItemId: string | null;
  readonly scheduledTaskId: string | null;
  readonly scheduledTaskRunId: string | null;
  readonly commandId: string | null;
  readonly reason: string;
  readonly assistant: string;
  readonly errorCode: "DISPATCH_OUTCOME_UNKNOWN";
  readonly automaticReplay: false;
  readonly manualRecoveryRequired: true;
};

/** The running turn so far, for a page that has missed more of its events than are still held. */
export type TurnSoFar = Pick<
  TurnRecord,
  | "turnId"
  | "startedAt"
  | "assistantText"
  | "thinkingText"
  | "contentBlocks"
  | "timeline"
  | "protocolUnknown"
  | "processEvents"
  | "notices"
  | "activityLabel"
  | "usage"
  | "tools"
> & {
  phase: TurnPhase;
  taskRun: TaskRunSummary | null;
  subagents: SubagentRecord[];
  permissions: PermissionRequest[];
  questions: QuestionRequest[];
  hooks: HookRequest[];
};
