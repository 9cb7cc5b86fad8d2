/*
 * Brings the notices of the engine into a live turn. A notice is sanitized first, then it may set
 * the activity label, is offered to the timeline, and is kept in the turn's own list unless its
 * panel flag is false. Keeping is a step of its own, which can be called without the other two.
 */
import type { EngineNotice, TurnNotice } from "../../../shared/records/index.ts";
import type { RuntimeEventOf } from "../../../shared/runtime-events/index.ts";
import { activityFromEngineNotice, sanitizeNoticeForIngest } from "../../../shared/turn/index.ts";
import { keepLast } from "../../../shared/values/index.ts";
import { appendTimelineNotice, hasRunningTool, type LiveTurn, setActivityLabel } from "../model/index.ts";

const NOTICE_LIMIT = 20;

/** Notices come as events of several types, some of which may be without one. */
export type IncomingNotice = RuntimeEventOf<TurnNotice["type"]>;

export const isEngineNotice = (event: { readonly type: string }): event is IncomingNotice =>
  event.type.startsWith("engine.");

const sanitized = ({ payload }: IncomingNotice): EngineNotice | undefined =>
  payload.notice && sanitizeNoticeForIngest(payload.notice);

/** A hidden notice can still say what the turn is at. */
export function applyNotice(turn: LiveTurn, event: IncomingNotice): void {
  const notice = sanitized(event);
  const activity = activityFromEngineNotice(notice);
  // A running tool keeps the label that tells what it does.
  if (activity && !hasRunningTool(turn.tools)) setActivityLabel(turn, activity);
  appendTimelineNotice(turn, notice, event.ts);
  addNotice(turn, event, notice);
}

export function addNotice(turn: LiveTurn, event: IncomingNotice, notice = sanitized(event)): void {
  if (!notice || notice.panel === false) return;
  const kept: TurnNotice = { ...event, payload: { ...event.payload, notice } };
  // The new notice takes the index of the old one, so the list neither grows nor changes its
  // order. Without a match it is added like any other.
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

/**
 * The replaced code goes first, so a notice can find one whose code differs from its own.
 */
const noticeKey = ({ type, payload: { notice } }: TurnNotice): string =>
  notice.replacesCode || notice.code || type;
