import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { TimelineTarget, ToolRecord } from "../../../shared/records/index.ts";
import type { RuntimeEventPayload, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import {
  appendTimelineText,
  closeStreamingBlocks,
  type MediaPreviewLabels,
  restartToolClock,
  upsertTimelineThinking,
  upsertTimelineTool,
} from "../../../shared/turn/index.ts";
import { parseJson, recordOf, recordsOf, type Stored, textOf } from "../../../shared/values/index.ts";
import type { StoredRuntimeEvent } from "../../store/index.ts";

/** The store keeps what a call has answered as the text of its JSON, where no question finds its answer. */
function asReported(result: unknown): unknown {
  const report = typeof result === "string" ? recordOf(parseJson(result)) : null;
  return report && "content" in report ? report : result;
}

interface Steps extends TimelineTarget {
  readonly tools: Map<string, ToolRecord>;
  /** The call behind each card that is open. */
  readonly asked: Map<string, string>;
  /** The commands that ran without network. */
  readonly offline: Set<string>;
  readonly labels: MediaPreviewLabels;
}

type Replay = {
  readonly [Type in RuntimeEventType]?: (
    steps: Steps,
    payload: Stored<RuntimeEventPayload<Type>>,
    ts: number,
  ) => void;
};

const REPLAY = {
  "assistant.delta": (steps, { text }, ts) => appendTimelineText(steps, textOf(text), ts),
  "assistant.unchecked": (steps, { text }, ts) => appendTimelineText(steps, textOf(text), ts),
  "assistant.thinking.delta": (steps, { text }, ts) => upsertTimelineThinking(steps, textOf(text), ts),
  "tool.started": (steps, payload, ts) =>
    putTool(steps, { ...(payload as ToolRecord), status: "running", startedAt: ts }, ts),
  "tool.done": (steps, { id, status, result, metadata }, ts) => {
    const startedAt = steps.tools.get(textOf(id))?.startedAt;
    const end = {
      id,
      status,
      result: asReported(result),
      metadata,
      endedAt: ts,
      ...(startedAt && { durationMs: ts - startedAt }),
    };
    putTool(steps, end as ToolRecord, ts);
  },
  "permission.requested": ({ asked }, { requestId, callId }) =>
    void asked.set(textOf(requestId), textOf(callId)),
  "permission.resolved": (steps, { requestId, offlineCall }, ts) => {
    const { asked, offline, tools } = steps;
    const callId = asked.get(textOf(requestId));
    restartToolClock(steps, callId, ts);
    const tool = tools.get(callId ?? "");
    // What others have saved while the card was open is not the call's work.
    if (tool?.status === "running") tools.set(tool.id, { ...tool, startedAt: ts });
    asked.delete(textOf(requestId));
    offline.add(textOf(offlineCall));
  },
  "todo.updated": (steps, { id, todos }, ts) =>
    putTool(
      steps,
      { id: textOf(id), name: "todowrite", input: { todos: recordsOf(todos) }, status: "done" },
      ts,
    ),
} satisfies Replay;

/** The events that tell what a turn did and said. */
export const STEP_EVENT_TYPES = Object.keys(REPLAY) as (keyof typeof REPLAY)[];

/**
 * What the page had shown of a turn that never came to its end. The user is asked to check how far it came, and these
 * steps are all there is to go by.
 */
export function stepsSoFar(events: readonly StoredRuntimeEvent[], labels: MediaPreviewLabels) {
  const known = { tools: new Map(), asked: new Map(), offline: new Set<string>() };
  const steps: Steps = { timeline: [], activityLabel: null, ...known, labels };
  for (const { type, payload, ts } of events) (REPLAY as Replay)[type]?.(steps, payload, ts);
  // A call that nobody has allowed never ran.
  const notAllowed = new Set(steps.asked.values());
  for (const { id, status, startedAt, metadata } of steps.tools.values()) {
    if (status !== "running") continue;
    const fate = {
      ...(notAllowed.has(id) && { refused: true, userAnswer: "none" }),
      ...(steps.offline.has(id) && { [RAN_OFFLINE]: true }),
    };
    putTool(steps, { id, status: "failed", metadata: { ...metadata, ...fate } }, startedAt ?? 0);
  }
  closeStreamingBlocks(steps);
  return { timeline: steps.timeline, tools: [...steps.tools.values()] };
}

function putTool(steps: Steps, change: ToolRecord, ts: number): void {
  const tool = { ...steps.tools.get(change.id), ...change };
  steps.tools.set(tool.id, tool);
  upsertTimelineTool(steps, tool, steps.labels, ts);
}
