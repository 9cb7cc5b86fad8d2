import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import type { PromptModel } from "../../runtime/view/index.ts";
import type { FileRecord, ModelRouteTrace, TaskContract } from "./records.ts";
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
  capabilityReadiness: LooseRecord | null;
  capabilityContext: LooseRecord | null;
  contextMemory: LooseRecord | null;
  taskContract: boolean;
  modelRoute: ModelRouteTrace | null;
  characterContext?: LooseRecord;
  contextSnapshot?: LooseRecord;
  recoveryContext?: LooseRecord;
  preTurnCompaction?: LooseRecord;
};

/** One turn as the runner gets it. */
export type EnginePayload = {
  /** The user's words; never sent to the engine. */
  rawText: string;
  /** The layered text that the engine receives. */
  text: string;
  turnId: string;
  taskRunId: string;
  files: FileRecord[];
  displayFiles: FileRecord[];
  allowImageFileParts: boolean;
  model: PromptModel | null;
  taskContract: TaskContract | null;
  turnPolicy: TurnPolicy;
  nonInteractive: boolean;
  requiredSuccessfulTools: string[];
  trace: EnginePayloadTrace;
  /** Set by the dispatch; the runner's reports name it, so a late one can't end the next turn. */
  attemptId?: string;
  characterContext?: LooseRecord | null;
};
