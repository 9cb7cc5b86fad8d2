import type {
  Attachment,
  CapabilityContext,
  CapabilityReadiness,
  CompactionDecision,
  ContextMemoryTrace,
  ContextSnapshot,
  RecoveryContext,
  TaskContract,
} from "../../../shared/records/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { CompiledCharacterContext } from "../../character-worlds/index.ts";
import type { PromptModel } from "../../runtime/index.ts";
import type { ModelRouteTrace } from "./records.ts";
import type { TurnPolicy } from "./turn-policy.ts";

/** What shaped the engine text. It is stored with the answer. */
export type EnginePayloadTrace = {
  preflightTextChanged: boolean;
  customEngineText: boolean;
  rehydrated: boolean;
  shortFollowupContext: boolean;
  subagentIsolation: { enabled: true; reason: "coverage_policy" | "broad_research_task" } | null;
  dependencyAdvisory: {
    injected: boolean;
    requiredPackIds: string[];
    missingPackIds: string[];
    installingPackIds: string[];
  } | null;
  capabilityReadiness: CapabilityReadiness | null;
  capabilityContext: CapabilityContext | null;
  contextMemory: ContextMemoryTrace | null;
  taskContract: boolean;
  modelRoute: ModelRouteTrace | null;
  characterContext?: LooseRecord;
  contextSnapshot?: ContextSnapshot;
  recoveryContext?: RecoveryContext;
  preTurnCompaction?: CompactionDecision;
};

/** One turn as it goes to the runner, which reads the part that `RunnerPayload` names, and to the archive. */
export type EnginePayload = {
  /** The user's words; never sent to the engine. */
  rawText: string;
  /** The layered text that the engine receives. */
  text: string;
  turnId: string;
  taskRunId: string;
  files: Attachment[];
  displayFiles: Attachment[];
  allowImageFileParts: boolean;
  model: PromptModel | null;
  taskContract: TaskContract | null;
  turnPolicy: TurnPolicy;
  nonInteractive: boolean;
  /** Nobody is there to answer a question either. */
  isUnattended?: boolean;
  requiredSuccessfulTools: string[];
  trace: EnginePayloadTrace;
  /** Set by the dispatch; the runner's reports name it, so a late one can't end the next turn. */
  attemptId?: string;
  characterContext?: CompiledCharacterContext | null;
};
