/**
 * Where a conversation stands with its current turn. "starting" prepares the turn, "finalizing" stores its
 * outcome; between them the engine works, or waits for the user.
 */
export type TurnPhase =
  "idle" | "starting" | "running" | "streaming" | "tool_running" | "awaiting_user" | "finalizing";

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
