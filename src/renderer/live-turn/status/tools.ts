import type { ToolEntry } from "../../../shared/records/index.ts";
import { clamp, type LooseRecord, numberOf, recordOf } from "../../../shared/values/index.ts";
import { t } from "../../base/index.ts";

const TIMED: ReadonlySet<string> = new Set([
  ...["done", "ended", "failed", "unconfirmed", "partial", "replied", "running", "sent"],
]);
/** The others are told as done. */
const TOLD: ReadonlySet<string> = new Set([
  ...["failed", "unconfirmed", "partial", "replied", "running", "waiting", "checking", "allowed"],
  ...[
    "refused",
    "unanswered",
    "answered",
    "notTaken",
    "outdated",
    "staged",
    "private",
    "ruledOut",
    "stopped",
    "sent",
    "notSent",
  ],
]);
const SHORTEST_SHOWN_MS = 100;

type ToolState = {
  readonly name?: string;
  readonly status?: string;
  readonly metadata?: LooseRecord | undefined;
};

/** The status of a tool row in a word. */
export function buildToolStatusLabel(tool: ToolState | string): string {
  const { name = "", status = "", metadata = {} } = typeof tool === "string" ? { status: tool } : tool;
  if (status === "ended" && metadata.exit) return t("tool.status.ended", { code: String(metadata.exit) });
  if (metadata.failedStep) return t("tool.status.stepEnded", { code: String(metadata.failedStep) });
  if (TOLD.has(status)) return t(`tool.status.${status}`);
  return t(name.toLowerCase() === "bash" ? "tool.status.commandDone" : "tool.status.done");
}

/** What stands after the status: how long the call took, or has taken so far. */
export function buildToolDurationSuffix(
  { status, startTs, ts }: Partial<Pick<ToolEntry, "status" | "startTs" | "ts">>,
  now = Date.now(),
): string {
  const end = status === "running" ? now : ts;
  if (!status || !TIMED.has(status) || typeof startTs !== "number" || typeof end !== "number") return "";
  const span = end - startTs;
  return span >= SHORTEST_SHOWN_MS ? ` · ${t("tool.seconds", { seconds: (span / 1000).toFixed(1) })}` : "";
}

/** How far a progress record says the work is, from 0 to 100; null when it doesn't say. */
export function progressPercent(progress: unknown): number | null {
  const record = recordOf(progress);
  if (!record) return null;
  const explicit = finite(record.percent ?? record.value);
  const current = finite(record.current ?? record.done ?? record.writtenBytes ?? record.currentBytes);
  const total = finite(record.total ?? record.max ?? record.totalBytes);
  const range = current !== null && total !== null && total > 0 ? (current / total) * 100 : null;
  // Without amounts, a 0 only says that nothing is known yet.
  if (explicit !== null) return explicit <= 0 && range === null ? null : clamp(explicit, 0, 100);
  return range === null ? null : clamp(range, 0, 100);
}

const finite = (value: unknown): number | null =>
  numberOf(typeof value === "string" && value.trim() ? Number(value) : value);
