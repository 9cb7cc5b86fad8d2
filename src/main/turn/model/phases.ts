import type { TurnPhase } from "../../../shared/records/index.ts";

/** The engine has the turn: it can be steered, and stopped as a scheduled run. */
export const ACTIVE_TURN_PHASES: ReadonlySet<TurnPhase> = new Set<TurnPhase>([
  "running",
  "streaming",
  "tool_running",
  "awaiting_user",
]);

export function isActiveTurnPhase(phase: TurnPhase): boolean {
  return ACTIVE_TURN_PHASES.has(phase);
}
