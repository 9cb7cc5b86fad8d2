import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { errorMessage, lastUnits } from "../../shared/values/index.ts";
import { getLogger } from "../base/index.ts";
import type { EvidenceServices } from "../evidence/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { messageText } from "../store/index.ts";

const WANTS_REPLY =
  "With `answer` its writer waits for words of the reader: it asks them a question, sets them a riddle or an exercise, or leaves it to them how " +
  "a story goes on. (False where it tells, reports or reminds, also when it ends with a question to which nobody has to reply, as " +
  '"Time for your walk, isn\'t it?" or "Anything else?")';
/** What somebody asks stands at the end. */
const MOST_CHARS = 4000;
/** Without a verdict the reply goes to whoever has spoken. */
const JUDGING_MS = 60_000;

interface ReplyServices {
  readonly sessions: Pick<SessionManager, "updateMessageMeta"> & {
    readonly turns: Pick<SessionManager["turns"], "latestGuest">;
  };
  readonly evidence: Pick<EvidenceServices, "askYesOrNo">;
  /** Who answers next may be another one by now. */
  tellSpeaker(sessionId: string): void;
}

/**
 * An observer of the event bus. Where the character of a scheduled task has spoken in a conversation that is somebody else's, the
 * model says whether the user's next message is a reply to it.
 */
export function createReplyObserver({ sessions, evidence, tellSpeaker }: ReplyServices) {
  const judge = async (sessionId: string) => {
    const answer = sessions.turns.latestGuest(sessionId)?.answer;
    if (!answer || answer.meta?.wantsReply !== undefined) return;
    const texts = { answer: lastUnits(messageText(answer), MOST_CHARS) };
    const question = { texts, statements: [WANTS_REPLY] };
    const [wantsReply] = (await evidence.askYesOrNo(sessionId, question, undefined, JUDGING_MS)) ?? [];
    if (wantsReply === undefined) return;
    sessions.updateMessageMeta(sessionId, answer.id, (meta) => ({ ...meta, wantsReply }));
    tellSpeaker(sessionId);
  };
  return (sessionId: string, events: readonly RuntimeEvent[]): void => {
    // By then the answer is stored.
    if (!events.some(({ type }) => type === "turn.completed")) return;
    judge(sessionId).catch((error: unknown) =>
      getLogger("scheduled-tasks").warn("not known who gets the reply: %s", errorMessage(error)),
    );
  };
}
