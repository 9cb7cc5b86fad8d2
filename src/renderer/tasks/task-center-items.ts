import { oneLine, textOf } from "../../shared/values/index.ts";
import { type ProjectSummary, t } from "../base/index.ts";
import {
  endingAsText,
  hasPendingPrompts,
  liveTurnFromMessage,
  type RuntimeSession,
} from "../live-turn/index.ts";
import { findConversation } from "./find-conversation.ts";

/** The most urgent first. */
const STATUSES = ["failed", "waiting", "running", "stopping", "queued", "done"] as const;
const SNIPPET_CHARS = 80;

type TaskStatus = (typeof STATUSES)[number];

/** A conversation that needs the user's eye. */
export interface TaskCenterItem {
  readonly sessionId: string;
  readonly status: TaskStatus;
  readonly active: boolean;
  readonly sessionTitle: string;
  readonly projectLabel: string;
  readonly queueCount: number;
  readonly details: string;
}

export function buildTaskCenterItems(
  projects: readonly ProjectSummary[],
  activeSessionId: string | null,
  records: readonly RuntimeSession[],
): TaskCenterItem[] {
  const listed = records.flatMap((record) => {
    const status = statusForRuntime(record);
    const startedAt = record.liveTurn?.startedAt ?? record._turnStartedAt;
    return status ? [{ record, status, startedAt, weight: STATUSES.indexOf(status) }] : [];
  });
  listed.sort((one, other) => one.weight - other.weight || other.startedAt - one.startedAt);
  return listed.map(({ record, status }) => {
    const { sessionId, queue } = record;
    const found = findConversation(projects, sessionId);
    return {
      sessionId,
      status,
      active: sessionId === activeSessionId,
      sessionTitle: found?.session.title || t("taskCenter.untitledSession"),
      projectLabel: (found && folderLabel(found.project)) || t("taskCenter.unknownWorkspace"),
      queueCount: queue.length,
      details: detailsText(record, status),
    };
  });
}

export function summaryText(items: readonly TaskCenterItem[]): string {
  const having = (...statuses: TaskStatus[]) =>
    items.filter(({ status }) => statuses.includes(status)).length;
  const counts = [
    ["taskCenter.summaryFailed", having("failed")],
    ["taskCenter.summaryWaiting", having("waiting")],
    ["taskCenter.summaryRunning", having("running", "stopping")],
    ["taskCenter.summaryQueued", items.reduce((sum, { queueCount }) => sum + queueCount, 0)],
  ] as const;
  const [key, count] = counts.find(([, count]) => count > 0) ?? ["taskCenter.summaryDone", items.length];
  return t(key, { count });
}

function statusForRuntime(record: RuntimeSession): TaskStatus | null {
  const { phase, liveTurn, taskLifecycle, attention, queue } = record;
  // The lifecycle is that of the last snapshot, and a newer turn may have begun since.
  const latestTurnId = record.turnId ?? liveTurn?.turnId ?? taskLifecycle?.turnId;
  if (taskLifecycle?.status === "outcome_unknown" && taskLifecycle.turnId === latestTurnId) return "failed";
  if (phase === "idle") return attention ?? (queue.length > 0 ? "queued" : null);
  if (liveTurn && hasPendingPrompts(liveTurn)) return "waiting";
  return phase === "stopping" ? "stopping" : "running";
}

const folderLabel = ({ path, name }: ProjectSummary): string =>
  path.split(/[\\/]/).findLast(Boolean) || path || name;

function detailsText(record: RuntimeSession, status: TaskStatus): string {
  const queued = record.queue.length;
  const artifacts = record.liveTurn?.artifacts.length ?? 0;
  return [
    queued > 0 && t("taskCenter.queueCount", { count: queued }),
    artifacts > 0 && t("taskCenter.artifactCount", { count: artifacts }),
    (status === "done" || status === "failed") && latestAssistantSnippet(record).slice(0, SNIPPET_CHARS),
  ]
    .filter(Boolean)
    .join(" · ");
}

function latestAssistantSnippet({ liveTurn, committedMessages }: RuntimeSession): string {
  const stored = () =>
    committedMessages.findLast(({ role, content }) => role === "assistant" && textOf(content).trim());
  const turn = liveTurn ?? liveTurnFromMessage(stored() ?? {});
  return oneLine(endingAsText(turn));
}
