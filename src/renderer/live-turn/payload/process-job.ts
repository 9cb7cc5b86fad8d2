/*
 * Turns the result of a command that runs on in the background into labelled fields under a root
 * element. A guard first decides whether a payload counts as such a job. The renderer then writes
 * identity and state, progress, output files and the error in that order, and hands the whole
 * record to the generic renderer with the names of the keys it has dealt with.
 */
import type { LooseRecord } from "../../../shared/values/index.ts";
import { firstText, isPlainRecord, textOf } from "../../../shared/values/index.ts";
import { appendField, appendPlainText, appendScalar, renderGenericObject } from "./fields.ts";
import { renderGeneratedFiles } from "./media-view.ts";

const FIRST_KEYS = ["jobId", "status", "state", "phase", "heartbeatAt", "recoverable", "pid"];
const SIGNS_OF_A_JOB = ["status", "state", "phase", "heartbeatAt", "progress", "stdoutPath", "stderrPath"];
const SHOWN_KEYS = [...FIRST_KEYS, "progress", "outputFiles", "error"];

/**
 * Zero and false count as present, so `recoverable: false` still gets its line.
 */
const isThere = (value: unknown): boolean => value !== undefined && value !== null && value !== "";

/** Whether a result tells of a command that goes on in the background. */
export function isProcessJobPayload(payload: unknown): payload is LooseRecord {
  // An id alone proves nothing: `{ pid: 42 }` fails at the next line, `{ pid: 42, status:
  // "running" }` passes.
  if (!isPlainRecord(payload) || !(payload.jobId || payload.pid)) return false;
  return SIGNS_OF_A_JOB.some((key) => isThere(payload[key]));
}

export function formatProcessProgress(progress: unknown): string {
  if (!isPlainRecord(progress)) return String(progress);
  const current = Number(progress.current);
  const total = Number(progress.total);
  const label = firstText(progress.label, progress.phase, progress.domain);
  const counted = Number.isFinite(current) ? String(current) : "";
  // A total of zero or one that is not a number is dropped: label "Copy", current 3 and total 10
  // give "Copy · 3/10", with total 0 "Copy · 3".
  const pieces = [label, counted && total > 0 && Number.isFinite(total) ? `${counted}/${total}` : counted];
  return pieces.filter(Boolean).join(" · ") || JSON.stringify(progress);
}

function appendOutputFiles(root: HTMLElement, files: unknown, sessionId: string): void {
  if (!Array.isArray(files)) return;
  const paths = files.map((file: unknown) => textOf(isPlainRecord(file) ? file.path : file)).filter(Boolean);
  if (!paths.length) return;
  const list = renderGeneratedFiles([...new Set(paths)], sessionId);
  appendField(root, "list", "outputFiles", list).classList.add("assistant-process-output-files");
}

export function renderProcessJobPayload(root: HTMLElement, job: LooseRecord, sessionId: string): void {
  for (const key of FIRST_KEYS) if (isThere(job[key])) appendScalar(root, key, job[key]);
  if (isThere(job.progress)) appendScalar(root, "progress", formatProcessProgress(job.progress));
  appendOutputFiles(root, job.outputFiles, sessionId);
  if (isThere(job.error))
    appendPlainText(
      root,
      "error",
      typeof job.error === "string" ? job.error : JSON.stringify(job.error, null, 2),
    );
  renderGenericObject(root, job, SHOWN_KEYS);
}
