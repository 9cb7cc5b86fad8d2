import type {
  RuntimeEvent,
  RuntimeEventPayload,
  RuntimeEventType,
} from "../../../../shared/runtime-events/index.ts";
import { errorMessage, getLogger } from "../../../base/index.ts";
import type { RuntimeDraftOf, RuntimeDraftType } from "../../../runtime/index.ts";
import { isActiveTurnPhase, type TurnCore, type TurnServices, type TurnState } from "../../model/index.ts";

/** What the router needs of the turn core. */
export interface RouterCore
  extends Pick<
    TurnCore,
    | "_state"
    | "_emit"
    | "_claimAgentResumeId"
    | "_handleRuntimeControl"
    | "taskRunRuntime"
    | "subagentRuntime"
    | "contextCompactionRuntime"
  > {
  readonly services: Pick<TurnServices, "evidence" | "tasks" | "usage" | "workspace" | "mediaPreviewLabels">;
}

/** One draft with the turn that it belongs to. */
export interface DraftContext {
  readonly core: RouterCore;
  readonly sessionId: string;
  readonly state: TurnState;
  readonly source: string;
  readonly now: number;
  emit<Type extends RuntimeEventType>(
    type: Type,
    payload: RuntimeEventPayload<Type>,
  ): RuntimeEvent | undefined;
}

/** How each type of draft changes the turn, and what the page is told of it. */
export type DraftHandlers = {
  readonly [Type in RuntimeDraftType]?: (
    payload: RuntimeDraftOf<Type>["payload"],
    context: DraftContext,
  ) => void;
};

export const log = getLogger("turn-runtime-event-router");

/** A late report may find its turn already ending, and must not bring it back to life. */
export function enterPhase(state: TurnState, phase: "streaming" | "tool_running" | "awaiting_user"): void {
  if (isActiveTurnPhase(state.phase)) state.phase = phase;
}

/** Side matters of a draft: one that fails is logged, and the draft still reaches the page. */
export function failOpen<Result>(warning: string, action: () => Result): Result | null {
  try {
    return action();
  } catch (error) {
    log.warn(warning, errorMessage(error));
    return null;
  }
}
