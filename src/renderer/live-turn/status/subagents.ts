/*
 * Puts into words what a sub-agent is, what it is doing and how a group of them stands. The
 * functions are pure: they read the call that started the sub-agent and the sub-agent's own
 * record, either of which may be incomplete, and leave out what is unknown or zero. Prompts that
 * wait for the user come before the phase, and the phase comes before the status of the call.
 */
import type { SubagentRecord, ToolEntry, ToolRecord } from "../../../shared/records/index.ts";
import { recordOf, textOf } from "../../../shared/values/index.ts";
import { t } from "../../base/index.ts";

/** The call that started a sub-agent, with what is known of the sub-agent itself. */
export type SubagentEntry = Partial<Pick<ToolEntry, "input" | "title" | "status" | "metadata">> & {
  readonly subagent?: SubagentRecord | null;
};

const SEPARATOR = " · ";

/**
 * A blank description counts as none; then come the title, the prompt and at last a general name.
 */
export function subagentDescriptionForView({ input, title }: SubagentEntry): string {
  return textOf(input?.description).trim() || title || textOf(input?.prompt) || t("tool.subagentTask");
}

export function subagentLabelForView({ input }: SubagentEntry): string {
  const type = (textOf(input?.subagent_type) || textOf(input?.subagentType)).trim();
  // Only the first letter is changed, so "code-review" becomes "Code-review".
  return type ? type.charAt(0).toUpperCase() + type.slice(1) : t("tool.subagent");
}

export function subagentMetadataLineForView({ metadata = {}, subagent }: SubagentEntry): string {
  // A reported count wins even when it is 0, and the known tools are counted only if none is
  // reported. A value that is no number becomes NaN, which fails the test below and drops the
  // part.
  const calls = Number(
    metadata.toolcalls ?? metadata.toolCalls ?? metadata.calls ?? subagent?.tools?.length ?? 0,
  );
  const waiting = pendingPromptsOf(subagent);
  const chosen = recordOf(metadata.model);
  // The model may be a record holding an id or just a plain string.
  const model = textOf(chosen?.modelID) || textOf(chosen?.modelId) || textOf(metadata.model);
  return [
    calls > 0 && t("subagent.toolCalls", { count: calls }),
    waiting > 0 && t("subagent.waitingForUser", { count: waiting }),
    model && t("subagent.model", { model }),
  ]
    .filter(Boolean)
    .join(SEPARATOR);
}

export function subagentPhaseLabelForView(
  subagent: SubagentRecord | null | undefined,
  fallbackStatus = "",
): string {
  // For a key without a text, t gives back the key itself, and the comparison below uses this to
  // spot an unknown or missing phase.
  const key = `subagent.phase.${subagent?.phase ?? ""}`;
  const phase = t(key);
  // One failed step makes the phase "failed" for good, also when the sub-agent goes on and succeeds.
  const hasGoneOn = subagent?.phase === "failed" && ["running", "done", "completed"].includes(fallbackStatus);
  if (phase !== key && !hasGoneOn) return phase;
  if (fallbackStatus === "running") return t("subagent.status.running");
  if (fallbackStatus === "failed") return t("subagent.status.failed");
  return t(isDone(fallbackStatus) ? "subagent.status.done" : "subagent.status.pending");
}

const isDone = (status = ""): boolean => status === "done" || status === "completed";

export function subagentStatusTextForView({ status, subagent }: SubagentEntry): string {
  if (pendingPromptsOf(subagent) > 0) return t("subagent.status.awaitingUser");
  return subagentPhaseLabelForView(subagent, status);
}

/**
 * Without a current tool that is in the list, the last one stands in; an empty list gives null.
 */
export function subagentCurrentToolForView({ subagent }: SubagentEntry): ToolRecord | null {
  const tools = subagent?.tools ?? [];
  return tools.find(({ id }) => id === subagent?.currentToolId) ?? tools.at(-1) ?? null;
}

/** The panel stands open while there is something to watch. */
export const subagentPanelOpenForView = (entries: readonly SubagentEntry[], sealed: boolean): boolean =>
  !sealed && entries.some(({ status }) => status === "running" || status === "failed");

/** A crash also leaves some that never began. */
export function subagentPanelSummaryForView(entries: readonly SubagentEntry[]): string {
  const total = entries.length;
  const countOf = (wanted: string) => entries.filter(({ status }) => status === wanted).length;
  const [failed, running] = [countOf("failed"), countOf("running")];
  // Finished calls come under two status words, so countOf with a single word would miss some.
  const done = entries.filter(({ status }) => isDone(status)).length;
  // The most pressing news wins: with one failed, one running and one done, the line says that 1
  // of 3 failed.
  if (failed > 0) return t("subagent.summaryFailed", { failed, total });
  return running > 0
    ? t("subagent.summaryRunning", { running, total })
    : t("subagent.summaryDone", { done, total });
}

export function subagentTranscriptTextForView(subagent: SubagentRecord | null | undefined): string {
  const text = (subagent?.textFull ?? "").trim();
  // Empty text is returned as it is, so no heading stands above nothing.
  return text && `${t("subagent.transcriptOutput")}\n${text}`;
}

export function subagentStatsLineForView({ subagent }: SubagentEntry): string {
  // The names are also the ends of the text keys, so a new one needs its own text.
  return (["runningTools", "doneTools", "nestedTasks"] as const)
    .map((name) => ({ name, count: subagent?.stats?.[name] ?? 0 }))
    .filter(({ count }) => count > 0)
    .map(({ name, count }) => t(`subagent.stats.${name}`, { count }))
    .join(SEPARATOR);
}

/**
 * Permissions and questions both hold the sub-agent up until the user answers, so they are added
 * together.
 */
const pendingPromptsOf = (subagent: SubagentRecord | null | undefined): number =>
  (subagent?.pendingPermissions?.length ?? 0) + (subagent?.pendingQuestions?.length ?? 0);
