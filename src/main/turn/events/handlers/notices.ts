/*
 * Takes in what the engine reports beside the answer: notices, warnings, stderr, process events
 * and unknown protocol messages. Notices and warnings share one path, which updates activity,
 * liveness, timeline and the kept notices before the event goes out. Stderr and process events use
 * parts of that path, and unknown messages go into a short list of their own.
 */
import type { EngineNotice, EngineNoticePayload, TurnNotice } from "../../../../shared/records/index.ts";
import {
  activityFromEngineNotice,
  activityFromProcessPayload,
  appendTimelineNotice,
  setActivityLabel,
} from "../../../../shared/turn/index.ts";
import { keepLast } from "../../../../shared/values/index.ts";
import type { DraftContext, DraftHandlers } from "./draft.ts";

const PROTOCOL_UNKNOWN = 20;
const PROCESS_EVENTS = 200;

/** What the engine tells of itself. */
export const NOTICE_HANDLERS: DraftHandlers = {
  "engine.notice": (payload, context) => takeNotice("engine.notice", payload, context),
  "engine.warning": (payload, context) => takeNotice("engine.warning", payload, context),

  "engine.stderr": (payload, context) => {
    const message = (payload.text || payload.message || "").trim();
    const notice: EngineNotice = { code: "stderr", level: "warning", message, panel: true, done: false };
    // Goes straight to `keepNotice`, so stderr changes neither the activity label nor the timeline
    // nor the liveness of the task.
    keepNotice("engine.stderr", { notice }, context);
    context.emit("engine.stderr", payload);
  },

  "process.event": (payload, context) => {
    reportActivity(activityFromProcessPayload(payload), payload, context);
    keepLast(context.state.processEvents, payload, PROCESS_EVENTS);
    context.emit("process.event", payload);
  },

  "protocol.unknown": (payload, { state, now, emit }) => {
    const { kind, notice = null, event = null } = payload;
    keepLast(
      state.protocolUnknown,
      { kind: kind || "unknown_runtime_event", notice, event, ts: now },
      PROTOCOL_UNKNOWN,
    );
    emit("protocol.unknown", payload);
  },
};

function takeNotice(
  type: "engine.notice" | "engine.warning",
  payload: EngineNoticePayload,
  context: DraftContext,
): void {
  const { core, sessionId, state, now } = context;
  const { notice } = payload;
  // Such a notice is saved for the answer and sends no event. One note is kept per code, the
  // latest: with notes a and b, a new a gives b, a.
  if (notice.isBelowAnswer) {
    const { code, params } = notice;
    state.notesForAnswer = [...state.notesForAnswer.filter((note) => note.code !== code), { code, params }];
    return;
  }
  reportActivity(activityFromEngineNotice(notice), payload, context);
  core.taskRunRuntime.updateLivenessFromNotice(sessionId, notice, type);
  appendTimelineNotice(state, notice, now);
  keepNotice(type, payload, context);
  context.emit(type, payload);
}

function keepNotice(
  type: TurnNotice["type"],
  payload: EngineNoticePayload,
  { state, source, now }: DraftContext,
): void {
  // Without a turn id nothing is kept, yet the callers still emit their event.
  if (state.turnId) state.notices.push({ type, turnId: state.turnId, source, payload, ts: now });
}

function reportActivity(
  activity: string,
  { jobId }: { readonly jobId?: string },
  { core, sessionId, state }: DraftContext,
): void {
  // An empty activity leaves the last label standing and counts as no progress.
  if (!activity) return;
  setActivityLabel(state, activity);
  core.taskRunRuntime.markProgress(
    sessionId,
    "runtime_progress",
    activity,
    jobId ? { resumeState: { processJobId: jobId } } : {},
  );
}
