import type { ConversationMessage, SubagentRecord } from "../../../shared/records/index.ts";
import type { RuntimeSession } from "../../live-turn/index.ts";

/* How the turn that runs now, or ran last, stands beside the committed messages. */

type Session = Pick<RuntimeSession, "committedMessages" | "liveTurn">;

/**
 * Changes whenever a conversation looks different. Elapsed time is no part of it: clocks are brought up to date
 * without drawing the turn again.
 */
export function runtimeVisualSig(session: RuntimeSession): string {
  const { phase, liveTurn, committedMessages, switchNotices, queue } = session;
  const around = [committedMessages.length, switchNotices.at(-1)?.bindingVersion];
  if (!liveTurn) return ["idle", phase, ...around].join("|");
  return [
    liveTurn.turnId,
    liveTurn.phase,
    liveTurn.final?.type ?? "",
    liveTurn.assistantText.length,
    liveTurn.thinkingText.length,
    liveTurn.activityLabel,
    liveTurn.timeline.length,
    // A notice that tells how far the work is takes the place of the one before it.
    liveTurn.timeline.findLast(({ kind }) => kind === "notice")?.ts,
    [...liveTurn.tools.values()].map(({ id, status }) => `${id}:${status}`).join(","),
    [...liveTurn.subagents.values()].map(subagentSig).join(","),
    // One may take another's place between two looks, and an open card may have to say more.
    ...[liveTurn.permissions, liveTurn.questions, liveTurn.hooks].map((waiting) =>
      [...waiting.keys()].join(),
    ),
    ...[...liveTurn.permissions.values()].map(({ renewedAt }) => renewedAt),
    queue.length,
    ...around,
  ].join("|");
}

function subagentSig(subagent: SubagentRecord): string {
  const { sessionId, status, phase, phaseDetail, currentToolId, tools = [], textPreview, stats } = subagent;
  const tool = tools.find(({ id }) => id === currentToolId) ?? tools.at(-1);
  return [
    sessionId,
    status,
    phase,
    phaseDetail,
    tool?.id,
    tool?.status,
    tool?.name,
    textPreview?.length ?? 0,
    stats?.runningTools,
    stats?.doneTools,
    stats?.nestedTasks,
  ].join(":");
}

const STREAMING_PHASES = new Set<string>(["starting", "streaming", "tool_running"]);

export const shouldThrottleLiveRender = ({
  liveTurn,
  phase,
}: Pick<RuntimeSession, "liveTurn" | "phase">): boolean =>
  liveTurn !== null && !liveTurn.final && STREAMING_PHASES.has(phase);

/** Whether new content takes the view along. */
export function shouldFollowLiveRender({
  preserveScroll = false,
  activeSession = false,
  userScrollDetached = true,
  nearBottom = false,
}: {
  preserveScroll?: boolean;
  activeSession?: boolean;
  userScrollDetached?: boolean;
  nearBottom?: boolean;
}): boolean {
  return !preserveScroll && activeSession && !userScrollDetached && nearBottom;
}

/** A message's own turn, else that of its record. */
export const turnIdOf = ({ turnId, record }: ConversationMessage): string => turnId || record?.turnId || "";

const isAnswerOf = (message: ConversationMessage, turnId: string): boolean =>
  message.role === "assistant" && turnIdOf(message) === turnId;

export const hasScheduledDraft = ({ meta }: ConversationMessage): boolean => Boolean(meta?.scheduledDraft);

export const hasCommittedScheduledDraftTurn = (
  { committedMessages }: Pick<Session, "committedMessages">,
  turnId: string,
): boolean =>
  turnId !== "" &&
  committedMessages.some(
    (message) => message.role === "assistant" && message.turnId === turnId && hasScheduledDraft(message),
  );

export const hasCommittedAssistantTurn = (
  { committedMessages }: Pick<Session, "committedMessages">,
  turnId: string,
): boolean => turnId !== "" && committedMessages.some((message) => isAnswerOf(message, turnId));

export type LiveTurnRenderMode = "none" | "render" | "remove-duplicate";

/** An answer is shown once: live until its turn has ended, committed from then on. */
export function liveTurnRenderMode(session: Session): LiveTurnRenderMode {
  const { liveTurn } = session;
  if (!liveTurn?.turnId) return "none";
  const { turnId, final } = liveTurn;
  const isCommitted =
    (final !== null && hasCommittedAssistantTurn(session, turnId)) ||
    hasCommittedScheduledDraftTurn(session, turnId);
  return isCommitted ? "remove-duplicate" : "render";
}

/** What is stored of a running answer is not drawn beside it. */
export function shouldSkipCommittedAssistantForLiveTurn(
  { liveTurn }: Pick<Session, "liveTurn">,
  message: ConversationMessage,
): boolean {
  if (!liveTurn?.turnId || liveTurn.final || hasScheduledDraft(message)) return false;
  return isAnswerOf(message, liveTurn.turnId);
}

/** The running turn, whose article stays below all messages; "" when none runs. */
export function liveInsertAnchorTurnId({
  liveTurn,
  turnId,
}: Pick<RuntimeSession, "liveTurn" | "turnId">): string {
  return liveTurn?.turnId && !liveTurn.final && liveTurn.turnId === turnId ? liveTurn.turnId : "";
}

export const shouldUpdateConversationMinimap = (state: {
  activeSession: boolean;
  panelConnected: boolean;
  panelActive: boolean;
  samePanel: boolean;
}): boolean => state.activeSession && state.panelConnected && state.panelActive && state.samePanel;
