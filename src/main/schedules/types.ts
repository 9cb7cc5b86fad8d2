import type { TaskHome } from "../../shared/records/index.ts";
import type { EvidenceServices } from "../evidence/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { ReminderCard } from "../store/index.ts";
import type { Turns } from "../turn/index.ts";

export interface SchedulerContext {
  readonly sessions: Pick<SessionManager, "findById"> & {
    readonly turns: Pick<
      SessionManager["turns"],
      "findTurnInputByScheduledRun" | "getTurnInputByTurnId" | "firstAttemptOf" | "characterOf"
    >;
  };
  readonly projects: Pick<ProjectManager, "find">;
  readonly evidence: Pick<EvidenceServices, "askYesOrNo">;
  /** Asked at each use: the turns are built after the scheduler, to which they report. */
  turns(): Pick<
    Turns,
    | "sendUserMessage"
    | "cancelQueuedMessage"
    | "interruptScheduledRun"
    | "isAtWork"
    | "isOpenTurn"
    | "successorOf"
  >;
  /** The time has come that a reminder's card offers. */
  confirmReminders(card: ReminderCard): void;
  /** Null when it is not known who is signed in. Then nothing is listed, made or run. */
  resolvePrincipal(): string | null;
  now(): number;
}

/** A field that is given must be the task's own. */
export interface Scope {
  readonly sessionId?: string;
  readonly projectId?: string;
}

export interface NewTask {
  readonly sessionId: string;
  readonly projectId: string;
  readonly prompt?: unknown;
  readonly title?: unknown;
  readonly reminds?: unknown;
  /** Without a valid one, the grammar reads `scheduleText`, else the prompt. */
  readonly schedule?: unknown;
  readonly scheduleText?: unknown;
  readonly enabled?: unknown;
  /** Asked for in good time: one that was missed since runs now. */
  readonly isOverdue?: boolean;
  /** Requests with one id make one task. */
  readonly id?: string;
  /** That of the card which offered it. Whoever answered there does the task. */
  readonly turnId?: string;
  /** That of the task from which it goes on. */
  readonly home?: TaskHome | undefined;
}

export interface TaskChanges {
  /** Where the change is made. A task whose own conversation is gone then runs there. */
  readonly sessionId?: unknown;
  readonly projectId?: unknown;
  /** Who does it from now on. */
  readonly characterId?: unknown;
  readonly title?: unknown;
  readonly prompt?: unknown;
  readonly reminds?: unknown;
  readonly schedule?: unknown;
  /** As of a new task. */
  readonly isOverdue?: boolean;
}
