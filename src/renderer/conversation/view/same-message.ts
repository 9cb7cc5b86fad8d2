import type { ConversationMessage } from "../../../shared/records/index.ts";
import { isPlainRecord } from "../../../shared/values/index.ts";
import { isQuietRuns } from "./quiet-runs.ts";

/** What of a message's marks can be seen. */
const SHOWN_MARKS = ["scheduledDraft", "characterSwitch", "outcomeUnknown", "steer"] as const;

/** Whether two copies of a message look the same. Each loaded page brings new copies of what is on screen. */
export function looksSame(one: ConversationMessage, other: ConversationMessage): boolean {
  if (one === other) return true;
  return (
    (one.content || "") === (other.content || "") &&
    Boolean(one.failed) === Boolean(other.failed) &&
    isSame(one.files ?? [], other.files ?? []) &&
    SHOWN_MARKS.every((mark) => isSame(one.meta?.[mark] || null, other.meta?.[mark] || null)) &&
    isSame(one.record ?? null, other.record ?? null) &&
    isSame(isQuietRuns(one) && one.quiet, isQuietRuns(other) && other.quiet)
  );
}

function isSame(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, index) => isSame(item, other[index]));
  if (!isPlainRecord(one) || !isPlainRecord(other)) return false;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && isSame(one[name], other[name]))
  );
}
