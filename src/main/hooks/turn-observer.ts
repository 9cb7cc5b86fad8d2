/*
 * Translates events of the bus into hook events and passes them to `observe`, so the bus does not
 * wait for a hook. `started` holds the turns that have begun and not yet ended, which lets an
 * admission be told before the end even when no start was seen.
 */
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import type { HookServices } from "./services.ts";

/** An observer of the event bus that tells the hooks of turns and agents. `deliveryOf` asks the ledger. */
export function createTurnObserver(
  hooks: Pick<HookServices, "observe">,
  deliveryOf: (sessionId: string, turnId: string) => string,
): (sessionId: string, events: readonly RuntimeEvent[]) => void {
  const started = new Set<string>();

  function tellAdmitted({ sessionId, ownerScope }: RuntimeEvent, turnId: string): void {
    const delivery = deliveryOf(sessionId, turnId);
    hooks.observe("turn.admitted", { sessionId, turnId, principalId: ownerScope ?? "", delivery });
  }

  function tell(event: RuntimeEvent): void {
    const { sessionId } = event;
    const turnId = event.turnId ?? "";
    switch (event.type) {
      case "turn.started":
        // A repeated start of a turn that is still running is not told again.
        if (!started.has(turnId)) tellAdmitted(event, turnId);
        started.add(turnId);
        break;
      case "turn.completed":
      case "turn.failed":
      case "turn.interrupted":
      case "turn.stalled":
        // A turn can end while it is still being prepared.
        if (!started.delete(turnId)) tellAdmitted(event, turnId);
        // Interrupted and stalled turns reach the hooks as "turn.failed", and `terminalType` keeps
        // the difference.
        hooks.observe(event.type === "turn.completed" ? event.type : "turn.failed", {
          sessionId,
          turnId,
          taskRunId: event.taskId ?? "",
          terminalType: event.type,
          assistant: event.payload.assistant ?? "",
        });
        break;
      case "agent.spawned":
      case "agent.started":
      case "agent.completed":
        // The ids come last, so members of the same name in the payload can't replace them.
        hooks.observe(event.type, { ...event.payload, sessionId, turnId });
    }
  }

  return (_sessionId, events) => events.forEach(tell);
}
