/* Services that take an order as a task, and are then asked until it has ended. */
import { errorText, inLanguage, jsonHeaders, requestJson, textAt, textsAt } from "../base/index.ts";
import { UndeliveredOrder } from "./open-order.ts";
import { type AdapterContext, type MediaRequest, positiveOr, unusableAnswer } from "./provider.ts";

/** How a service says where a task stands. Paths are tried in order; a status that is not listed means "running". */
export interface TaskStatuses {
  readonly statusAt: readonly string[];
  /**
   * The status is brought into these letters before it is compared, so `succeeded` and `failed`
   * must be written in the same case or they will not match.
   */
  readonly letters: "upper" | "lower";
  readonly succeeded: readonly string[];
  readonly failed: readonly string[];
  /**
   * Where the service explains a failure. Without it, or when the text is empty, the error names
   * only the status.
   */
  readonly reasonAt?: readonly string[];
  /**
   * Takes the place of the usual pause for the kind of media, but the environment variable still
   * comes before it.
   */
  readonly intervalMs?: number;
  /**
   * Silences every progress line of `awaitTask`, the one about the submitted task included.
   */
  readonly isQuiet?: boolean;
}

export const DASHSCOPE_TASK_ID_AT = ["output.task_id", "task_id", "data.task_id"];

export const DASHSCOPE_STATUSES: TaskStatuses = {
  statusAt: ["output.task_status", "task_status", "status"],
  letters: "upper",
  succeeded: ["SUCCEEDED", "SUCCESS"],
  failed: ["FAILED", "CANCELED", "CANCELLED"],
  reasonAt: ["output.message", "message"],
};

export const KLING_STATUSES: TaskStatuses = {
  statusAt: ["data.task_status", "task_status"],
  letters: "lower",
  succeeded: ["succeed", "succeeded"],
  failed: ["failed"],
  reasonAt: ["data.task_status_msg", "message"],
};

/**
 * `waitMs` bounds the whole wait unless the request brings its own timeout, and `intervalMs` is
 * the pause between two questions.
 */
const PACE = {
  image: { waitMs: 240_000, intervalMs: 3000 },
  video: { waitMs: 900_000, intervalMs: 5000 },
};
const MIN_INTERVAL_MS = 50;
const OUTAGE_MS = 90_000;
const OUTAGE_PAUSE_MS = 10_000;

export interface Task {
  readonly id: string;
  readonly url: string;
  readonly key: string;
  readonly statuses: TaskStatuses;
  /** Throws for an answer that tells of a failure in another way than by its status. */
  check?(answer: unknown): unknown;
}

/** The answer that says that the task has succeeded. */
export async function awaitTask(
  task: Task,
  request: MediaRequest,
  context: AdapterContext,
): Promise<unknown> {
  const { statuses } = task;
  // Every kind other than "image" is given the slower pace of a video.
  const pace = PACE[context.kind === "image" ? "image" : "video"];
  const deadline = context.now() + positiveOr(request.timeout_ms, pace.waitMs);
  const logProgress = statuses.isQuiet ? () => undefined : context.logProgress;
  logProgress(`Task submitted: ${task.id}`, `任务已提交：${task.id}`);
  let lastStatus = "";
  // The deadline is looked at only before a question. One that has begun is finished, with its
  // retries, so the wait can end somewhat later than the deadline, and a success found then still
  // counts.
  while (context.now() < deadline) {
    const answer = await askAboutTask(task, context);
    const written = textAt(answer, ...statuses.statusAt);
    const status = statuses.letters === "upper" ? written.toUpperCase() : written.toLowerCase();
    if (status && status !== lastStatus) logProgress(`Task status: ${status}`, `任务状态：${status}`);
    // An answer without a status keeps the last one, so the same status is not logged again after
    // a gap.
    lastStatus = status || lastStatus;
    if (statuses.succeeded.includes(status)) return answer;
    // The task has ended here, so this is a plain error. A timeout or an outage throws
    // `UndeliveredOrder` instead, since the task may still finish.
    if (statuses.failed.includes(status)) {
      const reason = textAt(answer, ...(statuses.reasonAt ?? []));
      throw new Error(reason || inLanguage(context, `Task failed: ${status}`, `任务失败：${status}`));
    }
    await context.pause(pollIntervalMs(context, statuses.intervalMs ?? pace.intervalMs));
  }
  throw timedOut(task.id, context);
}

/** The task is paid for and may still finish: so an outage is sat out, and a failure names the task. */
export async function askAboutTask({ id, url, key, check }: Task, context: AdapterContext): Promise<unknown> {
  // The limit is set once per question and shared by its retries. If each try fails at once, they
  // come 10 seconds apart, and the one at 90 seconds gives up.
  const giveUpAt = context.now() + OUTAGE_MS;
  const ask = (): Promise<unknown> =>
    requestJson(context, { url, headers: jsonHeaders(key) }).catch(async (error) => {
      if (context.now() >= giveUpAt) throw new UndeliveredOrder(`${errorText(error)}\ntask_id=${id}`);
      await context.pause(OUTAGE_PAUSE_MS);
      return ask();
    });
  const answer = await ask();
  // This runs after the retries, so a failure that the service reports in its answer is thrown at
  // once and not asked about again.
  check?.(answer);
  return answer;
}

function pollIntervalMs({ env }: AdapterContext, fallback: number): number {
  // With a fallback of 5000, a setting of "2000" gives 2000, "10" is raised to 50, and "abc" is no
  // number and gives 5000.
  const configured = Number(env.TOVIX_MEDIA_POLL_INTERVAL_MS || fallback);
  return Math.max(MIN_INTERVAL_MS, Number.isFinite(configured) ? configured : fallback);
}

export function timedOut(taskId: string, context: AdapterContext): Error {
  const [english, chinese] = context.kind === "image" ? ["Image", "图片"] : ["Video", "视频"];
  return new UndeliveredOrder(
    inLanguage(
      context,
      `${english} generation timed out, task_id=${taskId}`,
      `${chinese}生成超时，task_id=${taskId}`,
    ),
  );
}

export function taskIdOf(
  answer: unknown,
  paths: readonly string[],
  context: AdapterContext,
  whenMissing: readonly [english: string, chinese: string],
): string {
  // An empty text counts as missing. Without an id there is nothing to ask about, so the whole
  // answer is handed to the error.
  const id = textAt(answer, ...paths);
  if (!id) throw unusableAnswer(context, answer, ...whenMissing);
  return id;
}

/** Each once. Throws when the finished task names none. */
export function requireUrls(found: readonly string[], answer: unknown, context: AdapterContext): string[] {
  if (found.length) return [...new Set(found)];
  const [english, chinese] = context.kind === "image" ? ["Image", "图片"] : ["Video", "视频"];
  throw unusableAnswer(
    context,
    answer,
    `${english} task finished but no ${context.kind} URL was returned.`,
    `${chinese}任务完成，但没有找到${chinese} URL。`,
  );
}

/** Kling's tasks are the same for pictures and for clips. */
export async function awaitKlingTask(
  { url, key, created }: { url: string; key: string; created: unknown },
  request: MediaRequest,
  context: AdapterContext,
) {
  const missing = ["Kling did not return a task_id.", "可灵未返回 task_id。"] as const;
  const id = taskIdOf(created, ["data.task_id", "task_id"], context, missing);
  // The id is encoded because it becomes one segment of the path. The address it is added to is
  // the one the task was created at.
  const task = { id, key, url: `${url}/${encodeURIComponent(id)}`, statuses: KLING_STATUSES };
  const answer = await awaitTask(task, request, context);
  // The kind becomes a plural member name: "video" gives `task_result.videos.*.url`. It is looked
  // up under `data` and at the top of the answer.
  const list = `task_result.${context.kind}s.*.url`;
  return { taskId: id, urls: requireUrls(textsAt(answer, `data.${list}`, list), answer, context) };
}
