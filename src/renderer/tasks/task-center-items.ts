/*
 * Works out which conversations the task center shows, in what order, and the one line that sums
 * them up. Runtime records and background jobs are merged into items, sorted by urgency and then
 * given their titles and workspace names. Nothing is stored between calls, so the caller has to
 * build the items again when its data changes. `summaryText` works on the finished items alone.
 */
import type { RunningJob } from "../../shared/channels/index.ts";
import { distinct, textOf } from "../../shared/values/index.ts";
import { type ProjectSummary, t } from "../base/index.ts";
import {
  endingAsText,
  hasPendingPrompts,
  liveTurnFromMessage,
  type RuntimeSession,
} from "../live-turn/index.ts";
import { findConversation } from "./find-conversation.ts";
import { runningJobsText } from "./running-jobs.ts";

/** The most urgent first. */
const STATUSES = ["failed", "waiting", "running", "stopping", "queued", "background", "done"] as const;
/**
 * Limits the joined names as a whole, so the last one may be cut off in the middle.
 */
const NAMES_CHARS = 80;
const ANSWER_CHARS = 400;

type TaskStatus = (typeof STATUSES)[number];

/** A conversation that needs the user's eye. */
export interface TaskCenterItem {
  readonly sessionId: string;
  readonly status: TaskStatus;
  readonly active: boolean;
  readonly sessionTitle: string;
  readonly projectLabel: string;
  readonly queueCount: number;
  /**
   * Counts the jobs under any status, not only for items in the background.
   */
  readonly jobCount: number;
  readonly details: string;
  /** The beginning of what the agent said last, with its marks. Only of a turn that has ended. */
  readonly answer: string;
}

export function buildTaskCenterItems(
  projects: readonly ProjectSummary[],
  activeSessionId: string | null,
  records: readonly RuntimeSession[],
  jobs: readonly RunningJob[] = [],
): TaskCenterItem[] {
  // Returning an empty array drops a record, a one-element array keeps it.
  const atWork = records.flatMap((record) => {
    const status = statusForRuntime(record);
    const startedAt = record.liveTurn?.startedAt ?? record._turnStartedAt;
    const { sessionId, queue } = record;
    // Deleted or archived since it ended: there is nothing left to open.
    const isGone = record.phase === "idle" && !findConversation(projects, sessionId);
    // Only idle conversations are dropped as gone. One that is still at work stays listed even if
    // it is not found, under the fallback title.
    if (!status || isGone) return [];
    const answer = status === "done" || status === "failed" ? latestAnswer(record) : "";
    const own = jobs.filter((job) => job.sessionId === sessionId);
    const running = own.length > 0 && `${runningJobsText(own.length)}: ${namesOf(own)}`;
    const details = [running, detailsText(record)].filter(Boolean).join(" · ");
    return [{ sessionId, status, startedAt, queueCount: queue.length, details, answer }];
  });
  // A job may belong to a conversation that has not been opened since the start.
  const others = distinct(jobs.map(({ sessionId }) => sessionId)).filter((sessionId) =>
    atWork.every((item) => item.sessionId !== sessionId),
  );
  // An idle record that was dropped above lands here as well if its conversation still has jobs.
  // These items share one status and the start time 0, so they tie and the stable sort keeps their
  // order.
  const inBackground = others.map((sessionId) => {
    const details = namesOf(jobs.filter((job) => job.sessionId === sessionId));
    return { sessionId, status: "background" as const, startedAt: 0, queueCount: 0, details, answer: "" };
  });
  // The position in `STATUSES` is the weight: failed (0) against running (2) gives -2, so failed
  // comes first. With equal weights the later start leads: starts of 100 and 200 give 200 - 100 =
  // 100, which puts the second one first.
  const weightOf = ({ status }: { status: TaskStatus }) => STATUSES.indexOf(status);
  return [...atWork, ...inBackground]
    .sort((one, other) => weightOf(one) - weightOf(other) || other.startedAt - one.startedAt)
    .map(({ sessionId, status, queueCount, details, answer }) => {
      const found = findConversation(projects, sessionId);
      return {
        sessionId,
        status,
        active: sessionId === activeSessionId,
        sessionTitle: found?.session.title || t("taskCenter.untitledSession"),
        projectLabel: found?.project.name || t("taskCenter.unknownWorkspace"),
        queueCount,
        jobCount: jobs.filter((job) => job.sessionId === sessionId).length,
        details,
        answer,
      };
    });
}

const namesOf = (jobs: readonly RunningJob[]): string =>
  jobs
    .map(({ name }) => name)
    .join(" · ")
    .slice(0, NAMES_CHARS);

/**
 * Names just the most urgent kind. With no failures, two waiting and three running, it speaks of
 * the two waiting only.
 */
export function summaryText(items: readonly TaskCenterItem[]): string {
  const having = (...statuses: TaskStatus[]) =>
    items.filter(({ status }) => statuses.includes(status)).length;
  // The order decides which count is shown. The queue line adds up queue entries, not
  // conversations: items with 2 and 1 entries give 3.
  const counts = [
    ["taskCenter.summaryFailed", having("failed")],
    ["taskCenter.summaryWaiting", having("waiting")],
    ["taskCenter.summaryRunning", having("running", "stopping")],
    ["taskCenter.summaryQueued", items.reduce((sum, { queueCount }) => sum + queueCount, 0)],
  ] as const;
  const urgent = counts.find(([, count]) => count > 0);
  if (urgent) return t(urgent[0], { count: urgent[1] });
  // Reached only when all the counts above are zero. Without jobs the items are counted as done,
  // which for an empty list is 0.
  const jobs = items.reduce((sum, { jobCount }) => sum + jobCount, 0);
  return jobs > 0 ? runningJobsText(jobs) : t("taskCenter.summaryDone", { count: items.length });
}

/**
 * Null means that the conversation needs no place in the list. When idle, `attention` goes before
 * a filled queue.
 */
function statusForRuntime(record: RuntimeSession): TaskStatus | null {
  const { phase, liveTurn, attention, queue } = record;
  if (phase === "idle") return attention ?? (queue.length > 0 ? "queued" : null);
  // Tested before the phase, so a turn that is stopping with prompts still open counts as waiting.
  if (liveTurn && hasPendingPrompts(liveTurn)) return "waiting";
  return phase === "stopping" ? "stopping" : "running";
}

/**
 * Gives "" when there is neither a queue nor an artifact, and the caller filters that out.
 */
function detailsText(record: RuntimeSession): string {
  const queued = record.queue.length;
  const artifacts = record.liveTurn?.artifacts.length ?? 0;
  return [
    queued > 0 && t("taskCenter.queueCount", { count: queued }),
    artifacts > 0 && t("taskCenter.artifactCount", { count: artifacts }),
  ]
    .filter(Boolean)
    .join(" · ");
}

function latestAnswer({ liveTurn, committedMessages }: RuntimeSession): string {
  // A function, so that the messages are searched only when there is no live turn. It skips
  // assistant messages without text, such as blank ones, and takes the newest that has some.
  const stored = () =>
    committedMessages.findLast(({ role, content }) => role === "assistant" && textOf(content).trim());
  const turn = liveTurn ?? liveTurnFromMessage(stored() ?? {});
  return endingAsText(turn).slice(0, ANSWER_CHARS);
}
