import { stat } from "node:fs/promises";
import type { TurnRecord } from "../../../../shared/records/index.ts";
import { type MessageEnvelope, messageText, turnIdOf } from "../../../store/index.ts";
import { isSecondPass } from "../../recovery/replaced-answer.ts";
import { NEWLY_PRIVATE } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";

/** The answer that a second pass goes over. It stays where it is, whatever becomes of that pass. */
export function firstAnswerOf({ core, sessionId, state, type }: Ending): MessageEnvelope | null {
  const { recovery, sourceTurnId } = state.lastStartOptions ?? {};
  if (type !== "turn.completed" || !sourceTurnId || !isSecondPass(recovery?.kind)) return null;
  const isFirst = (message: MessageEnvelope) =>
    message.role === "assistant" && turnIdOf(message) === sourceTurnId;
  const find = () => core.transcriptStore.getCommittedMessages(sessionId).findLast(isFirst);
  return attempt("first answer not found: %s", find) ?? null;
}

/**
 * Whether the user learns anything from a second pass: it has changed a file, or its answer says something new. One
 * that only reports that all is well is not shown.
 */
export async function addsToFirstAnswer(
  { core, sessionId, state }: Ending,
  first: MessageEnvelope,
  answer: string,
  record: TurnRecord,
): Promise<boolean> {
  // The answer to what the user has added stands nowhere else.
  if (state.steerCount > 0) return true;
  const told = messageText(first);
  if (answer.split("\n").every((line) => told.includes(line.trim()))) return false;
  const looksAgain = state.lastStartOptions?.recovery?.kind === "evidence_verify_retry";
  const hasClosed = record.meta.notes?.some(({ code }) => code === NEWLY_PRIVATE);
  if (looksAgain || hasClosed || record.fileChanges.length > 0) return true;
  const paths = state.lastStartOptions?.expectedArtifactPaths ?? [];
  const changes = await Promise.all(paths.map((path) => stat(path).catch(() => null)));
  if (changes.some((file) => file && file.mtimeMs >= state.startedAt)) return true;
  const question = {
    texts: { first_answer: told, second_answer: answer },
    statements: [
      "The second answer tells the user of a fault, a change, a question or something to do that the first one does not tell of.",
    ],
  };
  // Without a verdict, a fault that it tells of would be lost.
  const [isNew = true] =
    (await core.services.evidence.askYesOrNo(sessionId, question, state.answerCheck.signal)) ?? [];
  return isNew;
}
