import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { cancelOpenTasks, type GraphStore } from "../graph/index.ts";
import type { TaskLifecycles } from "./task-lifecycles.ts";

/**
 * A turn that the application died over never reaches the finalizer; an event tells of it after the restart. Without
 * this its task would run, or wait for the user, for ever.
 */
export function closeTaskOfLostTurn(
  {
    stores,
    lifecycles,
    graphs,
  }: { stores: SessionManager["tasks"]; lifecycles: TaskLifecycles; graphs: GraphStore },
  { type, sessionId, turnId }: RuntimeEvent,
): void {
  const outcomeUnknown = type === "turn.dispatch_outcome_unknown";
  if (!turnId || !(outcomeUnknown || type === "turn.dispatch_blocked")) return;
  const lifecycle = stores.getTaskLifecycle(sessionId, turnId);
  if (!lifecycle) return;
  const { status, graphId } = lifecycle;
  if (status === "waiting_user") lifecycles.transitionTaskLifecycle(lifecycle, "running");
  lifecycles.endTaskLifecycle(lifecycle, "turn.failed", { outcomeUnknown });
  if (graphId) cancelOpenTasks(graphs, { graphId, sessionId }, type);
}
