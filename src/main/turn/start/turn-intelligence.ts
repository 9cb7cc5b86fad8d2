import type { Attachment, TaskContract } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionMemorySummary } from "../../context/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { MessageEnvelope } from "../../store/index.ts";
import { PLAIN_TALK } from "../../tasks/index.ts";
import { buildTurnPolicy, type TurnPolicy, type TurnServices } from "../model/index.ts";

/** What a turn is about, and how thorough it must be. */
export interface TurnIntelligence {
  readonly taskContract: TaskContract;
  readonly turnPolicy: TurnPolicy;
  readonly committedMessages: readonly MessageEnvelope[];
  readonly sessionSummary: SessionMemorySummary | null;
  readonly continuitySource: "conversation" | "summary" | "current_turn" | "baseline";
  /** Plain talk with a character of the user's own. */
  readonly isScene?: boolean;
  readonly error?: string;
}

export interface TurnQuestion {
  readonly session: SessionRecord;
  readonly project: ProjectRecord | null;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly turnId: string;
  /** Of the task core that the turn repeats or continues, as it was stored. */
  readonly previousIntentContract: unknown;
  /** The user talks with a character of their own, whose world has its own facts. */
  readonly isInCharacter: boolean;
}

type History = Pick<TurnIntelligence, "committedMessages" | "sessionSummary">;

const log = getLogger("turn-orchestrator");

/** Never throws: without an answer the turn goes on with a contract that demands nothing. */
export function resolveTurnIntelligence(
  services: Pick<TurnServices, "sessionManager" | "context" | "tasks">,
  question: TurnQuestion,
): TurnIntelligence {
  const { session, project, text, files, turnId } = question;
  const history = readHistory(services, session.id);
  const { committedMessages, sessionSummary } = history;
  const lastIntentContract = sessionSummary?.lastIntentContract ?? null;
  try {
    const asked = services.tasks.buildTaskContract({
      text,
      files,
      projectPath: project?.path ?? "",
      messages: committedMessages.filter((message) => message.turnId !== turnId),
      previousIntentContract: question.previousIntentContract ?? lastIntentContract,
    });
    // "Is the captain still alive?" is a question to the ferryman, not to the web.
    const isTalk = question.isInCharacter && asked.taskType === "external_fact";
    const taskContract = isTalk ? PLAIN_TALK : asked;
    return {
      ...history,
      taskContract,
      isScene: question.isInCharacter && !taskContract.active,
      turnPolicy: buildTurnPolicy({ text: isTalk ? "" : text, taskContract }),
      continuitySource: committedMessages.length
        ? "conversation"
        : lastIntentContract
          ? "summary"
          : "current_turn",
    };
  } catch (error) {
    log.warn("task contract failed open to baseline: %s", errorMessage(error));
    return {
      ...history,
      taskContract: PLAIN_TALK,
      turnPolicy: buildTurnPolicy({ text }),
      continuitySource: "baseline",
      error: errorMessage(error),
    };
  }
}

/** What a request refers back to stands close before it, and a send must not cost more the longer people talk. */
const RECENT_MESSAGES = 60;

export function readHistory(
  { sessionManager, context }: Pick<TurnServices, "sessionManager" | "context">,
  sessionId: string,
): History {
  try {
    return {
      committedMessages: sessionManager
        .getConversationPage(sessionId, { limit: RECENT_MESSAGES, isReadOnly: true })
        .conversation.filter(({ meta }) => meta?.superseded !== true),
      sessionSummary: context.readSessionSummary(sessionId),
    };
  } catch (error) {
    log.warn("intent continuity failed open: %s", errorMessage(error));
    return { committedMessages: [], sessionSummary: null };
  }
}
