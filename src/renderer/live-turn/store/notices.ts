import type { LooseRecord, RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { activityFromEngineNotice, sanitizeNoticeForIngest } from "../../../shared/turn/index.ts";
import {
  appendTimelineNotice,
  hasRunningTool,
  keepLast,
  type LiveTurn,
  type NoticeEvent,
  recordOf,
  setActivityLabel,
  textOf,
} from "../model/index.ts";

const NOTICE_LIMIT = 20;

/** Only the type, time and payload matter: notices come as events of several types. */
export type IncomingNotice = Pick<RuntimeEvent, "type" | "ts"> & { readonly payload: object };

const noticeOf = (payload: LooseRecord): LooseRecord => recordOf(payload.notice) ?? payload;

const sanitized = ({ payload }: IncomingNotice): LooseRecord =>
  sanitizeNoticeForIngest(noticeOf(payload as LooseRecord));

/** A hidden notice can still say what the turn is at. */
export function applyNotice(turn: LiveTurn, event: IncomingNotice): void {
  const notice = sanitized(event);
  const activity = activityFromEngineNotice(notice);
  if (activity && !hasRunningTool(turn.tools)) setActivityLabel(turn, activity);
  appendTimelineNotice(turn, notice, event.ts);
  addNotice(turn, event, notice);
}

export function addNotice(turn: LiveTurn, event: IncomingNotice, notice = sanitized(event)): void {
  if (notice.panel === false || Object.keys(notice).length === 0) return;
  const kept: NoticeEvent = { ...event, payload: { ...event.payload, notice } };
  if (notice.replace || notice.replacesCode) {
    const key = noticeKey(kept);
    const index = turn.notices.findIndex((old) => noticeKey(old) === key);
    if (index >= 0) {
      turn.notices[index] = kept;
      return;
    }
  }
  keepLast(turn.notices, kept, NOTICE_LIMIT);
}

function noticeKey({ type, payload }: NoticeEvent): string {
  const { replacesCode, code } = noticeOf(payload);
  return textOf(replacesCode) || textOf(code) || type;
}
