/** The types that end a turn. Exactly one of them stands in each turn's event stream. */
export const TERMINAL_EVENT_TYPES = [
  "turn.completed",
  "turn.failed",
  "turn.interrupted",
  "turn.stalled",
] as const;

/** A dispatch that ended in doubt, or never reached the engine. A terminal event may still follow. */
export const DISPATCH_OUTCOME_EVENT_TYPES = [
  "turn.dispatch_outcome_unknown",
  "turn.dispatch_blocked",
] as const;

export type TerminalEventType = (typeof TERMINAL_EVENT_TYPES)[number];
export type DispatchOutcomeEventType = (typeof DISPATCH_OUTCOME_EVENT_TYPES)[number];

/** Every way in which a turn can be over. */
export type TurnEndType = TerminalEventType | DispatchOutcomeEventType;
