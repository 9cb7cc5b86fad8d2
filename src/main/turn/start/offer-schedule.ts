import path from "node:path";
import { namesIn } from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import type { TurnStarted, UserCommitted } from "../model/index.ts";
import { endWithOwnAnswer } from "./own-answer.ts";
import { isInCharacter } from "./plan-turn.ts";
import { mustBeCurrent, noticeSink, StartEnded, type StartingTurn } from "./starting-turn.ts";

const ANSWER = "I understand this as an automated task. Please confirm to create it.";
const NOTICE = { code: "readingSchedule", level: "progress" } as const;

/** Ends the turn with a card when its message asks for a schedule. Null for a message that the engine answers. */
export async function offerSchedule(
  turn: StartingTurn,
  userCommitted: UserCommitted | null,
): Promise<TurnStarted | null> {
  const { core, session, state, options, rawText: text, turnId } = turn;
  // In a scene "Remind me when he comes" is part of the play. The character has a tool for what is meant beyond it.
  if (!options.mayAskForSchedule || isInCharacter(turn) || opensWithFile(turn)) return null;
  const { id: sessionId, projectId } = session;
  const { signal } = state.ended;
  // The question takes seconds: the page offers Stop from this notice on.
  const show = noticeSink(turn);
  show({ ...NOTICE, panel: true });
  const scheduledDraft = await core.services.schedules.cardFor({ text, sessionId, projectId, signal });
  mustBeCurrent(turn);
  show({ ...NOTICE, panel: true, done: true, replace: true, replacesCode: NOTICE.code });
  if (!scheduledDraft) return null;
  // The task may need any file that the user keeps private, and nobody could open that to it when it is due. The assistant asks for that first.
  const keepsPrivate = turn.project !== null && findPrivatePlaces(turn.project.path).lists.length > 0;
  if (keepsPrivate && !scheduledDraft.draft.reminds) return null;
  const failure = endWithOwnAnswer(core, session, { assistant: ANSWER, scheduledDraft, isUnprompted: false });
  if (failure) throw new StartEnded(failure);
  return { ok: true, turnId, userCommitted, scheduledDraft: true };
}

/**
 * "每天营业额" may be a workbook, not a rhythm, and an answer should not wait for a question about that. The assistant has a
 * tool for a schedule that is meant all the same.
 */
function opensWithFile({ rawText, project }: StartingTurn): boolean {
  if (!project?.path) return false;
  const text = rawText.trim().toLowerCase();
  return namesIn(project.path).some((file) => {
    const name = path.parse(file).name.toLowerCase();
    // A file "e" does not stand in "every". Chinese has no spaces between words.
    return text.startsWith(name) && !/^[^\P{L}\p{sc=Han}]/u.test(text.slice(name.length));
  });
}
