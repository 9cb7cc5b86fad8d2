import type { ProcessJob } from "../../../../shared/records/index.ts";
import type { MediaPreviewLabels } from "../../../../shared/turn/index.ts";
import type { LoopRounds } from "../../../base/index.ts";
import type { CapabilityServices } from "../../../capabilities/index.ts";
import type { CharacterDrafts } from "../../../character-worlds/drafts/index.ts";
import type { ContextServices } from "../../../context/index.ts";
import type { EvidenceServices } from "../../../evidence/index.ts";
import type { HookServices } from "../../../hooks/index.ts";
import type { ModelServices } from "../../../models/index.ts";
import type { ProjectManager } from "../../../projects/index.ts";
import type { RuntimePackServices } from "../../../runtime-packs/index.ts";
import type { SessionManager } from "../../../sessions/index.ts";
import type { SkillServices } from "../../../skills/index.ts";
import type { TaskServices } from "../../../tasks/index.ts";
import type { WorkspaceIndex } from "../../../workspace/index.ts";
import type { TurnRunnerPool } from "../runner.ts";
import type { TurnState } from "../turn-state.ts";
import type { AttachmentServices, DocumentServices } from "./capabilities.ts";
import type { EngineServices } from "./engine.ts";
import type { EventBus } from "./event-bus.ts";
import type {
  CharacterWorldsServices,
  ExternalCommandServices,
  MailServices,
  ScheduleServices,
  SupportServices,
  UsageServices,
} from "./neighbours.ts";
import type { WorkspaceServices } from "./workspace.ts";

export type * from "./capabilities.ts";
export type * from "./engine.ts";
export type * from "./event-bus.ts";
export type * from "./neighbours.ts";
export type * from "./workspace.ts";

/** Everything outside this area that a turn meets. The composition root fills it in, once. */
export interface TurnServices {
  readonly sessionManager: SessionManager;
  readonly projectManager: Pick<ProjectManager, "find" | "workingFolder">;
  readonly runnerPool: TurnRunnerPool;
  readonly eventBus: EventBus;
  /** Turns that start or end together do so one a round of the main loop. */
  readonly loopRounds: Pick<LoopRounds, "run" | "isFull" | "giveWay">;
  /** In the user's language; asked at each use, since the user may change it. */
  mediaPreviewLabels(): MediaPreviewLabels;
  readonly engine: EngineServices;
  readonly models: ModelServices;
  readonly tasks: TaskServices;
  readonly evidence: EvidenceServices;
  readonly context: ContextServices;
  readonly capabilities: CapabilityServices;
  readonly workspaceIndex: WorkspaceIndex;
  readonly runtimePacks: RuntimePackServices;
  readonly documents: DocumentServices;
  readonly attachments: AttachmentServices;
  readonly skills: SkillServices;
  readonly workspace: WorkspaceServices;
  readonly hooks: Pick<HookServices, "run">;
  readonly schedules: ScheduleServices;
  readonly characterDrafts: Pick<
    CharacterDrafts,
    "attachDraftReceipts" | "changedCardOf" | "isOwnCharacter" | "speakerChange"
  >;
  readonly characterWorlds: CharacterWorldsServices;
  readonly externalCommands: ExternalCommandServices;
  readonly mail: MailServices;
  readonly usage: UsageServices;
  readonly support: SupportServices;
  readonly processJobs: {
    /** The jobs that the turn started, that still work, and whose end nobody would be told. */
    findUnreportedWork(turn: Pick<TurnState, "sessionId" | "turnId" | "tools">): ProcessJob[];
    /** Those that jobs of any conversation still write. */
    findUnfinishedFiles(): string[];
  };
  /** Tests use it to break a dispatch at a named point; it may throw. */
  readonly turnDispatchFaultInjector?: (
    phase: string,
    facts: { sessionId: string; turnId: string | null; dispatchAttemptId: string | null },
  ) => void;
}
