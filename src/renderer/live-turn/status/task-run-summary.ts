import type { TaskRunSummary } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { createFold, writeFoldText } from "../process/fold.ts";

/** Of these the steps and the end of the turn tell as much. */
const SILENT_CHECKS: readonly string[] = ["not_required", "not_verified", "observed"];

/** The outcome of a task in one line; "" when it tells the user nothing that they do not see anyway. */
export function taskRunSummaryForView(run: TaskRunSummary | null | undefined): string {
  if (!run) return "";
  const evidence = run.evidence?.length ?? 0;
  const risks = run.risks?.filter(({ status }) => status !== "resolved").length ?? 0;
  const checks = run.verification?.status || "not_required";
  const outcome = outcomeOf(run);
  if (risks === 0 && SILENT_CHECKS.includes(checks) && outcome !== "failed_steps") return "";
  return [
    wordFor("task.outcome", outcome),
    evidence > 0 && t("task.summary.evidence", { count: evidence }),
    risks > 0 && t("task.summary.risks", { count: risks }),
    checks !== "not_required" && t("task.summary.checks", { status: wordFor("task.verification", checks) }),
  ]
    .filter(Boolean)
    .join(" · ");
}

function outcomeOf({ status, completionStatus, verification }: TaskRunSummary): string {
  if (status === "completed" && verification?.hasFailedSteps) return "failed_steps";
  return completionStatus || status || "completed";
}

/** A status that has no words yet stands as it is. */
function wordFor(group: string, status: string): string {
  const key = `${group}.${status}`;
  const word = t(key);
  return word === key ? status : word;
}

/** Shows, below the work of a finished turn, what came of its task. */
export function renderTaskRunSummary(host: HTMLElement | null, turn: LiveTurn, sealed: boolean): void {
  if (!host) return;
  const taskRun = turn.taskRun ?? turn.final?.payload.record?.meta?.taskRun;
  const summary = sealed ? taskRunSummaryForView(taskRun) : "";
  host.hidden = !summary;
  if (!summary) {
    host.replaceChildren();
    return;
  }
  const known = host.querySelector(":scope > .assistant-taskrun-summary");
  const details = known ?? buildDetails();
  if (!known) host.replaceChildren(details);
  writeFoldText(details, t("task.summary.title"));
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
