import type { ScheduledRequest } from "../../../shared/conversation/index.ts";
import { t } from "../../base/index.ts";
import { spanInWords } from "./times.ts";

/** A run may have waited behind another turn, or until Tovix was opened again. */
const LATE_MS = 5 * 60_000;

/** When a run was due that comes late, up to the last time for which it stands. Empty for one that is on time. */
export function lateInWords({ dueAt = "", missed = [] }: ScheduledRequest, startedAt: number): string {
  // "2026-12-25T15:00:00+01:00, Friday"
  const times = [dueAt, ...missed].map((time) => Date.parse(time.replace(/,.*/, "")));
  const [first = Number.NaN, ...others] = times.filter((time) => !Number.isNaN(time));
  if (!(startedAt - first > LATE_MS)) return "";
  const [from, to] = [first, others.at(-1) ?? first].map((time) => new Date(time).toISOString());
  return t("message.scheduledLate", { time: spanInWords(from, to) });
}
