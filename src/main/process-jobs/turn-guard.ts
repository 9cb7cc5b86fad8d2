import type { ProcessJob } from "../../shared/records/index.ts";
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  listOf,
  parseJson,
  recordOf,
  recordsOf,
} from "../../shared/values/index.ts";

const LISTED_OUTPUT_FILES = 10;

/**
 * The jobs that keep a turn from being complete: by their latest report they still run, and files or measurable work
 * are still to come. A server or a watcher is not among them.
 */
export function findBlockingRunningProcessJobs(
  tools: readonly { readonly result?: unknown }[],
): ProcessJob[] {
  const blocking = new Map<string, ProcessJob>();
  for (const job of tools.flatMap(({ result }) => reportsIn(result)).map(jobOf)) {
    const isAtWork = job.outputFiles.length > 0 || isIncomplete(job.progress ?? {});
    if (job.status.toLowerCase() === "running" && isAtWork) blocking.set(job.jobId, job);
    else blocking.delete(job.jobId);
  }
  return [...blocking.values()];
}

/** Stored with the answer. The page shows a sentence of its own in its place. */
export function runningProcessJobNotice(jobs: readonly ProcessJob[]): string {
  const progress = jobs[0]?.progress ?? {};
  const count = countOf(progress.current ?? progress.done, progress.total);
  return [
    `后台任务 ${jobs[0]?.jobId || "unknown"}`,
    jobs.length > 1 ? ` 等 ${jobs.length} 个后台任务` : "",
    " 仍在运行",
    count ? `（${count.current}/${count.total}）` : "",
    "，本轮不能标记为已完成。请继续检查 job_status/job_logs，等任务退出或产物完成后再给最终结果。",
  ].join("");
}

function reportsIn(result: unknown): LooseRecord[] {
  const { content } = fieldsOf(result);
  const parts = recordsOf(content).filter(({ type }) => type === "text");
  const texts = [result, content, ...parts.map(({ text }) => text)];
  // Most results are long texts of other tools, which need not be parsed.
  const parsed = texts.filter((text) => typeof text === "string" && text.includes('"jobId"')).map(parseJson);
  return recordsOf([result, ...parsed]).filter(({ jobId }) => jobId);
}

function jobOf(report: LooseRecord): ProcessJob {
  const progress = recordOf(report.progress);
  return {
    jobId: String(report.jobId),
    status: firstText(report.state, report.status),
    phase: firstText(report.phase, progress?.phase, progress?.label),
    progress,
    outputFiles: listOf(report.outputFiles).filter(Boolean).slice(0, LISTED_OUTPUT_FILES).map(String),
  };
}

function isIncomplete(progress: LooseRecord): boolean {
  const count = countOf(
    progress.current ?? progress.done ?? progress.writtenBytes ?? progress.currentBytes,
    progress.total ?? progress.max ?? progress.totalBytes,
  );
  if (count) return count.current < count.total;
  return Boolean(progress.label || progress.phase || progress.domain || progress.status);
}

/** Null unless both read as numbers, and there is something to count to. */
function countOf(reached: unknown, goal: unknown): { current: number; total: number } | null {
  const [current, total] = [Number(reached ?? Number.NaN), Number(goal)];
  return Number.isFinite(current) && Number.isFinite(total) && total > 0 ? { current, total } : null;
}
