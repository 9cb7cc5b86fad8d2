import type { TurnFacts } from "../../shared/turn/index.ts";
import {
  type BUSY,
  changeHistory,
  type RewindResult,
  rewindConversation,
  withdrawConversation,
} from "./history/index.ts";
import type { TurnCore, TurnServices } from "./model/index.ts";
import { factsOf, isConversationFree } from "./model/index.ts";
import { createTurnOrchestrator, type TurnOrchestrator } from "./turn-orchestrator.ts";
import { turnParts } from "./turn-parts.ts";

/**
 * The turns of all conversations, as the page's channels, schedules, phones and outside programs use them. Whoever
 * only watches adds an observer to the event bus instead.
 */
export interface Turns
  extends Pick<
    TurnOrchestrator,
    // Messages
    | "sendUserMessage"
    | "interruptAndSend"
    | "echoUserMessage"
    | "completeLocalAssistantTurn"
    | "retryLastMessage"
    | "admitExternalCommand"
    // Answers to what a running turn asks
    | "respondPermission"
    | "respondUserQuestion"
    | "respondHook"
    // Stopping
    | "interrupt"
    | "cancelQueuedMessage"
    | "interruptScheduledRun"
    | "cancelQueuedScheduledRun"
    | "forgetConversation"
    | "handlePrincipalChange"
    // How a conversation stands
    | "snapshot"
    // For the composition root
    | "bindRunner"
    | "startRecoveredTurns"
    | "close"
  > {
  facts(sessionId: string): TurnFacts;
  /** A turn runs, ends or is about to start, or the history is being changed. */
  isAtWork(sessionId: string): boolean;
  /** The conversations that are at work or have messages waiting. Reads none of the others. */
  busyConversations(): string[];
  /** Removes the request that a turn answers, with all attempts at it and all that followed, also from the engine. */
  rewind(sessionId: string, turnId: string): Promise<RewindResult>;
  /** The conversation's one reservation: no turn runs beside `change`, and messages wait for its end. */
  changeHistory<Result>(sessionId: string, change: () => Promise<Result>): Promise<Result | typeof BUSY>;
  /** For a conversation that was archived: ends its turn, its queue, a silent retry that pauses, and its runner. */
  withdraw(sessionId: string): Promise<void>;
  /** For a conversation whose last turns were removed: its recent events would bring them back to the page. */
  forgetRecentEvents(sessionId: string): void;
  /** Makes an engine session the conversation's own. Refused when another conversation has it. */
  claimEngineSession: TurnCore["_claimAgentResumeId"];
}

/** Messages that waited at the last end of the application are put back, and wait for `startRecoveredTurns`. */
export function createTurns(services: TurnServices): Turns {
  const core = createTurnOrchestrator(services, turnParts);
  return {
    ...core,
    facts: (sessionId) => factsOf(core._state(sessionId)),
    isAtWork: (sessionId) => !isConversationFree(core._state(sessionId)),
    busyConversations: () =>
      [...core.states]
        .filter(([, state]) => !isConversationFree(state) || state.queue.length > 0)
        .map(([sessionId]) => sessionId),
    rewind: (sessionId, turnId) => rewindConversation(core, sessionId, turnId),
    changeHistory: (sessionId, change) => changeHistory(core, sessionId, change),
    withdraw: (sessionId) => withdrawConversation(core, sessionId),
    forgetRecentEvents: (sessionId) => services.eventBus.forgetRecent(sessionId),
    claimEngineSession: core._claimAgentResumeId,
  };
}
