import type { TimelineEntry } from "../../../shared/records/index.ts";
import { getLocale, t } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { hasPendingPrompts, isOutcomeUnknown } from "../model/index.ts";
import { formatTokenCount, summarizeTurnUsage } from "./usage.ts";

const SEPARATOR = " · ";

/** What kind of work a running tool is, by its name in lower case. */
const TOOL_STATUS_KEY: ReadonlyMap<string, string> = new Map(
  Object.entries({
    bash: ["bash"],
    read: ["read"],
    edit: ["write", "edit", "multiedit", "patch", "apply_patch", "notebookedit"],
    search: ["glob", "grep", "list", "ls"],
    web: ["webfetch", "websearch"],
    task: ["task"],
  }).flatMap(([kind, names]) => names.map((name) => [name, `turn.status.tool.${kind}`] as const)),
);

/** The status line of a turn; "" when there is nothing to say. */
export function buildStatusText(
  turn: LiveTurn,
  { failed = false, sealed = false }: { failed?: boolean; sealed?: boolean } = {},
  now = Date.now(),
): string {
  if (turn.final) {
    const { type } = turn.final;
    if (isOutcomeUnknown(turn)) return t("turn.status.outcomeUnknown");
    // No step was left half done.
    if (type === "turn.dispatch_outcome_unknown") return t("turn.status.brokenOff");
    if (failed || type === "turn.failed") return t("turn.status.failed");
    if (type === "turn.interrupted") return t("turn.status.interrupted");
    if (type === "turn.stalled") return t("turn.status.stalled");
    return sealed ? buildStatusFooterText(turn) : "";
  }
  if (turn.phase === "stopping") return t("turn.status.stopping");
  // A call may be told as started after its card has come.
  if (turn.phase === "awaiting_user" || hasPendingPrompts(turn)) return t("turn.status.awaitingUser");
  return buildLiveStatusText(turn, now);
}

/** What the agent is doing, for how long, at what cost so far, and how to stop it. */
export function buildLiveStatusText(turn: LiveTurn, now = Date.now()): string {
  const activity = resolveLiveStatusActivity(turn);
  const seconds = liveElapsedSeconds(turn, now);
  if (seconds < 1) return activity;
  const total = usageOf(turn)?.total ?? 0;
  return [
    ...(seconds < IN_MINUTES_FROM
      ? [t("turn.status.live", { seconds, activity })]
      : [activity, inMinutes(seconds)]),
    total > 0 && t("turn.footer.tokens", { count: formatTokenCount(total) }),
    t("turn.status.escHint"),
  ]
    .filter(Boolean)
    .join(SEPARATOR);
}

/** The kind of work only: a command that is still being written would make the line flicker. */
export function resolveLiveStatusActivity({ phase, thinkingText, tools, timeline }: LiveTurn): string {
  if (phase === "paused") return t("turn.status.paused");
  if (phase === "finalizing") return t("turn.status.checking");
  for (const tool of tools.values()) {
    if (tool.status !== "running") continue;
    return t(TOOL_STATUS_KEY.get((tool.name ?? "").toLowerCase()) ?? "turn.status.tool.generic");
  }
  if (thinkingText.trim()) return t("turn.status.thinking");
  if (phase === "starting")
    return t(timeline.some(isReading) ? "turn.status.tool.read" : "turn.status.starting");
  return t(phase === "streaming" ? "turn.status.waiting" : "turn.status.working");
}

/** Attachments are read before the model is asked, which may take minutes. */
const isReading = (entry: TimelineEntry): boolean =>
  entry.kind === "notice" &&
  entry.level === "progress" &&
  ["document", "image"].includes(`${entry.progress?.domain}`);

export function liveElapsedSeconds({ startedAt, updatedAt }: LiveTurn, now = Date.now()): number {
  return Math.max(0, Math.floor((now - (startedAt || updatedAt || now)) / 1000));
}

/** How long a finished turn took and what it used. */
export function buildStatusFooterText(turn: LiveTurn): string {
  const end = turn.final?.payload;
  const duration = Number(turn.durationMs ?? end?.durationMs ?? end?.record?.durationMs ?? 0);
  const seconds = Math.max(1, Math.round(duration / 1000));
  const took =
    seconds < IN_MINUTES_FROM
      ? t("turn.footer.duration", { seconds })
      : t("turn.footer.longDuration", { time: inMinutes(seconds) });
  return [Number.isFinite(duration) && duration > 0 && took, usageText(turn)].filter(Boolean).join(SEPARATOR);
}

/** A turn that waited overnight for an answer took hours, which nobody reads in seconds. */
const IN_MINUTES_FROM = 600;

function inMinutes(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  return [[Math.floor(minutes / 60), "hour"] as const, [minutes % 60, "minute"] as const]
    .filter(([count]) => count > 0)
    .map(([count, unit]) => count.toLocaleString(getLocale(), { style: "unit", unit, unitDisplay: "short" }))
    .join(" ");
}

function usageText(turn: LiveTurn): string {
  const usage = usageOf(turn);
  if (!usage) return "";
  const [input, output] = [formatTokenCount(usage.input), formatTokenCount(usage.output)];
  if (input && output) return t("turn.footer.tokensDetail", { input, output });
  return t("turn.footer.tokens", { count: formatTokenCount(usage.total) });
}

function usageOf({ final, usage }: LiveTurn) {
  return summarizeTurnUsage(usage ?? final?.payload.record?.usage);
}
