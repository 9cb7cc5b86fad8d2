import type { TaskRunSummary } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { createFold, writeFoldText } from "../process/fold.ts";
import { counted } from "../process/model/summary.ts";

/**
 * What came of a task that its answer and its steps don't tell, and that the user can do something about; else nothing. What
 * an answer gets wrong stands in a note of its own.
 */
export function taskRunSummaryForView(run: TaskRunSummary | null | undefined): string[] {
  const { reason, failure } = run?.verification ?? {};
  if (reason !== "missing_test_or_build_evidence" || failure?.isOld) return [];
  if (!failure) return [t("task.summary.title"), t("task.summary.untested")];
  const title = failure.tests ? counted("task.summary.failedTests", failure.tests) : t("task.summary.failed");
  return [title, t("task.summary.failedHint")];
}

/** Shows, below the work of a finished turn, what came of its task. */
export function renderTaskRunSummary(host: HTMLElement | null, turn: LiveTurn, sealed: boolean): void {
  if (!host) return;
  const taskRun = turn.taskRun ?? turn.final?.payload.record?.meta?.taskRun;
  const [title = "", summary = ""] = sealed ? taskRunSummaryForView(taskRun) : [];
  host.hidden = !summary;
  if (!summary) {
    host.replaceChildren();
    return;
  }
  const known = host.querySelector(":scope > .assistant-taskrun-summary");
  const details = known ?? buildDetails();
  if (!known) host.replaceChildren(details);
  writeFoldText(details, title);
  write(details, ".assistant-taskrun-summary-body", summary);
}

function buildDetails(): HTMLElement {
  return createFold("assistant-taskrun-summary", {
    text: "",
    body: el("div", "assistant-taskrun-summary-body"),
  });
}

function write(root: Element, selector: string, text: string): void {
  const element = root.querySelector(selector);
  if (element && element.textContent !== text) element.textContent = text;
}
