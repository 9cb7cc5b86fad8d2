import type { Attachment } from "../../../shared/records/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { type MessageEnvelope, messageText, turnIdOf } from "../../store/index.ts";
import {
  type AccessLimits,
  accessLimits,
  queueDispatchOptions,
  type SendOptions,
  type TurnCore,
  type TurnState,
} from "../model/index.ts";

/** What a turn was asked, ready to be sent once more. */
export interface RepeatedRequest {
  readonly turnId: string | null;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly options: SendOptions;
}

type RequestCore = Pick<TurnCore, "services" | "_state">;

/** The request that the conversation's newest message answers, or is. Null in a conversation without one. */
export function lastRequest(core: RequestCore, sessionId: string): RepeatedRequest | null {
  const { sessionManager } = core.services;
  const last = sessionManager.getLastMessage(sessionId);
  const turnId = last && turnIdOf(last);
  const { recovery, sourceTurnId } = (turnId && startOptionsOf(core._state(sessionId), turnId)) || {};
  // A continuation that the system asked for itself repeats as what the user asked for.
  const request = turnId && requestOfTurn(core, sessionId, (recovery && sourceTurnId) || turnId);
  if (request) return request;
  const message = sessionManager.getLastUserMessage(sessionId);
  return message && fromMessage(message);
}

/**
 * Taken from the turn's own row of the ledger: the newest stored message may be another turn's, or words that
 * joined this turn while it ran. Those come behind the request.
 */
export function requestOfTurn(
  { services: { sessionManager }, _state }: RequestCore,
  sessionId: string,
  turnId: string,
): RepeatedRequest | null {
  const said = messagesOfUser(sessionManager, sessionId, turnId);
  const opening = said.find((message) => !isSteer(message));
  const row = sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
  if (!row) return opening ? fromMessage(opening) : null;

  const given = startOptionsOf(_state(sessionId), turnId);
  const waited = row.metadata.queueRecovery?.options as SendOptions | undefined;
  const options = given ?? {
    ...queueDispatchOptions({ ...(row.metadata.authoring as SendOptions), ...waited }),
    ...accessLimits({ ...waited, ...(row.metadata as AccessLimits) }),
  };
  const steers = said.filter(isSteer);
  const withSteers = (text: string) => [text, ...steers.map(messageText)].filter(Boolean).join("\n\n");
  return {
    turnId,
    text: withSteers(row.userText).trim(),
    files: [row.files, ...steers.map(({ files }) => files ?? [])].flat() as Attachment[],
    options: {
      ...sameLimits(options),
      engineText: options.engineText ? withSteers(options.engineText) : null,
      // A start that broke off early never wrote the message down.
      recordUser: opening === undefined && given !== null && given.recordUser !== false,
      spawnEngine: true,
      sourceTurnId: turnId,
      repeatedTurnId: turnId,
      sourceTaskCore: row.taskCore ?? options.sourceTaskCore ?? null,
    },
  };
}

/**
 * The limits and demands under which the turn ran. The run of a scheduled task is not among them: it is admitted
 * once, and has ended with its first turn.
 */
export function sameLimits(options: SendOptions): SendOptions {
  return {
    ...accessLimits(options),
    nonInteractive: options.nonInteractive === true,
    requiredSuccessfulTools: options.requiredSuccessfulTools ?? [],
    expectedArtifactPaths: options.expectedArtifactPaths ?? [],
    documentDeliveryRecovery: options.documentDeliveryRecovery === true,
    modelSelection: options.modelSelection ?? null,
    scheduledTaskId: options.scheduledTaskId ?? null,
    scheduledTaskTitle: options.scheduledTaskTitle ?? null,
  };
}

/** Null for a turn before the last, or of an earlier start of the application. */
function startOptionsOf({ lastTurnId, lastStartOptions }: TurnState, turnId: string): SendOptions | null {
  return lastTurnId === turnId ? lastStartOptions : null;
}

function messagesOfUser(sessions: SessionManager, sessionId: string, turnId: string): MessageEnvelope[] {
  return sessions
    .getConversation(sessionId)
    .filter((message) => message.role === "user" && turnIdOf(message) === turnId);
}

const isSteer = ({ meta }: MessageEnvelope): boolean => meta?.steer === true;

/** For messages that are older than the ledger. */
function fromMessage(message: MessageEnvelope): RepeatedRequest {
  const turnId = turnIdOf(message);
  return {
    turnId,
    text: messageText(message).trim(),
    files: (message.files ?? []) as Attachment[],
    options: { recordUser: false, spawnEngine: true, sourceTurnId: turnId, repeatedTurnId: turnId },
  };
}
