import { TERMINAL_EVENT_TYPES, type TerminalEventType } from "../../../shared/records/index.ts";
import {
  BETWEEN_TURNS_EVENT_TYPES,
  RUNTIME_CONTRACT,
  type RuntimeEventType,
} from "../../../shared/runtime-events/index.ts";

/** The types that end a turn. */
export const TERMINAL_TYPES: ReadonlySet<string> = new Set(TERMINAL_EVENT_TYPES);

export const isTerminalType = (type: string): type is TerminalEventType => TERMINAL_TYPES.has(type);

/**
 * What the turn core may say without a running turn. The contract allows more types to have no turn: those
 * have emitters of their own, and let out here they would only be stray events.
 */
export const TURN_OPTIONAL_TYPES: ReadonlySet<string> = new Set(BETWEEN_TURNS_EVENT_TYPES);

/** What may still be said of a turn that has ended. */
export const POST_TERMINAL_ALLOWED: ReadonlySet<RuntimeEventType> = new Set<RuntimeEventType>([
  "queue.updated",
  "user.committed",
  "turn.started",
  "engine.notice",
  "engine.warning",
  "engine.stderr",
  "context.compactionDecision",
  "memory.proposal",
  "workspace.version.changed",
  "resume.updated",
  "resume.invalid",
  "prompt_suggestions.updated",
  "assistant.supersedes",
  "assistant.checked",
]);

/** Every type of the contract, and those of them that may stand without a turn. */
export const KNOWN_TYPES: ReadonlySet<unknown> = new Set(RUNTIME_CONTRACT.eventTypes);
export const TURNLESS_TYPES: ReadonlySet<unknown> = new Set(RUNTIME_CONTRACT.turnOptionalEventTypes);
