import type {
  Attachment,
  CapabilityReadiness,
  ContextMemoryTrace,
  EvidenceSummary,
  TaskContract,
  TaskCore,
} from "../../../shared/records/index.ts";
import { recordOf, type Stored } from "../../../shared/values/index.ts";
import type { CompiledCharacterContext } from "../../character-worlds/index.ts";
import type { TurnBinding } from "../../store/index.ts";

/** What a turn starts from. One that the application answers itself has only the first three. */
export interface CoreSources {
  readonly projectId: string;
  readonly files: readonly Attachment[];
  /** Null when it is not active. */
  readonly taskContract: TaskContract | null;
  readonly contextMemory?: ContextMemoryTrace;
  readonly documentEvidence?: EvidenceSummary | null;
  readonly characterSnapshot?: TurnBinding | null;
  readonly characterContext?: CompiledCharacterContext | null;
  readonly capabilityReadiness?: CapabilityReadiness | null;
  /** Of the turn that this one repeats or continues. */
  readonly sourceTaskCore?: Stored<TaskCore> | null;
}

/** Null for a core of another conversation or another owner. One of the time before owners has none, and passes. */
export function trustedSourceTaskCore(
  sessionId: string,
  ownerScope: string | null,
  source: unknown,
): Stored<TaskCore> | null {
  const core = recordOf(source);
  return core?.sessionId === sessionId && (!core.ownerScope || core.ownerScope === ownerScope) ? core : null;
}
