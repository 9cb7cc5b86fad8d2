import type { ModelOption } from "../../shared/channels/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { StoredCheckpoint } from "../store/index.ts";
import type { RuntimeEventBus, Turns } from "../turn/index.ts";

export interface ControlContext {
  readonly projects: ProjectManager;
  readonly sessions: SessionManager;
  readonly turns: Turns;
  readonly eventBus: Pick<RuntimeEventBus, "addObserver">;
  hasWindow(): boolean;
  /** Why the engine may not work in a folder until the user agrees. Null when it may. */
  refuseWorkspace(folder: string): string | null;
  /** Empty unless that turn runs now, and as a task. */
  taskRunIdOf(sessionId: string, turnId: string): string;
  /** The model of the settings. It serves every turn while there is none to choose from. */
  configuredModel(): string;
  listModels(): readonly ModelOption[];
  createRuntimeCheckpointForSession(
    sessionId: string,
    request: { readonly turnId?: string; readonly engineMessageId?: string; readonly eventSeq?: number },
  ): Promise<StoredCheckpoint>;
}

/** A request that is answered with this status and code. */
export class ControlRefusal extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
    this.code = code;
  }
}
