import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { type MessageEnvelope, terminalOf, turnIdOf } from "../../store/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import type { SendOptions, TurnCore } from "../model/index.ts";
import { CLOSES_FILES } from "./left-open.ts";

type AnswerCore = Pick<TurnCore, "services" | "_emit">;

/**
 * For the user, who has the latest request answered anew: all that stands of answers to it, also of earlier tries and
 * of turns that went on with it. The card of a schedule that the user has refused is none.
 */
export const answersToRequest = (core: AnswerCore, sessionId: string, turnId: string | null): string[] =>
  attemptsAtRequest(core, sessionId, turnId)
    .filter(({ meta }) => !meta?.superseded)
    .map(({ id }) => id);

/** Also those that were replaced already: what they have changed may stand. */
export function attemptsAtRequest(
  { services: { sessionManager } }: Pick<AnswerCore, "services">,
  sessionId: string,
  turnId: string | null,
): MessageEnvelope[] {
  const requestOf = (id: string | null) => id && sessionManager.turns.firstAttemptOf(id);
  const conversation = sessionManager.getConversation(sessionId);
  const asked = conversation.findLastIndex(({ role, meta }) => role === "user" && meta?.steer !== true);
  return conversation
    .slice(asked + 1)
    .filter(({ role, meta }) => role === "assistant" && !meta?.scheduledDraft)
    .filter((answer) => requestOf(turnIdOf(answer)) === requestOf(turnId));
}

/**
 * The user may want one of these back. Failures that the application replaces by itself lack the mark, though they are
 * replaced together with them.
 */
export function markAskedAgain(
  { services }: AnswerCore,
  sessionId: string,
  messageIds: readonly string[],
): void {
  const { sessionManager } = services;
  try {
    for (const id of messageIds)
      sessionManager.updateMessageMeta(sessionId, id, (meta, answer) =>
        isMereEnd(answer) ? null : { ...meta, askedAgain: true },
      );
  } catch (error) {
    getLogger("turn-recovery").warn("a replaced answer will not be offered: %s", errorMessage(error));
  }
}

/** For the answer that takes their place: the turns of those that the user can still read there. */
export function earlierTurnsOf(
  { services }: Pick<AnswerCore, "services">,
  sessionId: string,
  { replacedMessageIds = [] }: SendOptions,
): string[] {
  if (replacedMessageIds.length === 0) return [];
  return services.sessionManager
    .getConversation(sessionId)
    .filter(({ id, meta }) => meta?.askedAgain && replacedMessageIds.includes(id))
    .flatMap((answer) => [...(answer.meta?.earlierTurns ?? []), turnIdOf(answer) ?? ""]);
}

/** For a turn that is repeated as it was. What it went on with stays. */
export const answersOf = (core: AnswerCore, sessionId: string, turnId: string): string[] =>
  answersIn(core, sessionId, turnId).map(({ id }) => id);

/** For a turn that goes on with that one: what it has said and changed stays, and only the word of its failure goes. */
export const mereEndsOf = (core: AnswerCore, sessionId: string, turnId: string): string[] =>
  answersIn(core, sessionId, turnId)
    .filter(isMereEnd)
    .map(({ id }) => id);

const answersIn = ({ services }: AnswerCore, sessionId: string, turnId: string): MessageEnvelope[] =>
  services.sessionManager
    .getConversation(sessionId)
    .filter((message) => message.role === "assistant" && turnIdOf(message) === turnId);

/**
 * A turn that was stopped before its first word has stored no answer, and the page shows its end from its events. An
 * empty one lets that end be replaced like any other.
 */
export function storeWordlessEnd(sessionManager: SessionManager, sessionId: string): void {
  const newest = sessionManager.getLastMessage(sessionId);
  const turnId = newest?.role === "user" && turnIdOf(newest);
  if (turnId && sessionManager.turns.getTurnInputByTurnId(sessionId, turnId)?.terminalType)
    sessionManager.pushMessageTo(sessionId, "assistant", "", null, { turnId });
}

/**
 * Hides what a repetition replaces. As long as the new answer is not there, that is only an end that has nothing to
 * show: the repetition may be stopped or fail. Answers are marked rather than removed, since the engine keeps a copy
 * that would show in their place.
 */
export function replaceAnswers(
  { services: { sessionManager }, _emit }: AnswerCore,
  sessionId: string,
  turnId: string,
  { replacedMessageIds = [] }: SendOptions,
  isAnswered: boolean,
): void {
  if (replacedMessageIds.length === 0) return;
  for (const answer of sessionManager.getConversation(sessionId)) {
    if (!replacedMessageIds.includes(answer.id) || answer.meta?.superseded) continue;
    if (!isAnswered && !isMereEnd(answer)) continue;
    const replaced = { superseded: true, supersededByTurnId: turnId };
    sessionManager.updateMessageMeta(sessionId, answer.id, (meta) => ({ ...meta, ...replaced }));
    const supersedes = turnIdOf(answer);
    if (supersedes) _emit(sessionId, "assistant.supersedes", { supersedes }, { turnId: supersedes });
  }
}

/** Tells why there is no answer, and shows neither words of the assistant nor anything that it has changed. */
function isMereEnd(message: MessageEnvelope): boolean {
  const { timeline = [], tools = [], meta } = message.record ?? {};
  const isGarbled = meta?.failure?.errorCode === "MALFORMED_TOOL_CALL_TEXT";
  const hasWords = !isGarbled && timeline.some(({ kind }) => kind === "text");
  const terminal = terminalOf(message);
  const isEnd = terminal ? terminal !== "turn.completed" : message.content === "";
  return isEnd && !hasWords && isSideEffectFreeToolRun(tools);
}

/** These go over an answer and add to it. */
export const isSecondPass = (kind = ""): boolean =>
  ["evidence_verify_retry", "document_verify_retry", CLOSES_FILES].includes(kind);
