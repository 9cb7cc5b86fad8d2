import type { ToolRecord } from "../../../../shared/records/index.ts";
import {
  buildToolPreviewLabel,
  type MediaPreviewLabels,
  upsertTimelineTool,
} from "../../../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord } from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { changingCalls } from "../../../workspace/index.ts";
import type { TurnState } from "../../model/index.ts";
import { type DraftContext, type DraftHandlers, enterPhase, failOpen } from "./draft.ts";

/** Names a call by its id or, while its input streams in, by its place in the message. */
type ToolReference = { readonly id?: string; readonly index?: number };

/** A tool's input as events carry it: with a line that says what the call is about. */
export function compactToolInput(
  input: unknown,
  name: string | undefined,
  mediaLabels: MediaPreviewLabels,
): LooseRecord {
  // `preview` is set after the spread and so replaces a field of that name in the input. Input
  // that is not a plain record becomes an empty one.
  return isPlainRecord(input) ? { ...input, preview: buildToolPreviewLabel(name, input, mediaLabels) } : {};
}

export function resolveToolId(state: TurnState, { id, index }: ToolReference): string | undefined {
  // The index is compared with undefined because 0 is a valid place. It resolves only after
  // `tool.started` has stored it.
  return id || (index === undefined ? undefined : state.blockIndexToToolId.get(index));
}

/** An end without a name can only mean the one call that runs. */
export function resolveToolDoneId(state: TurnState, reference: ToolReference): string | undefined {
  const named = resolveToolId(state, reference);
  if (named) return named;
  // With two calls running the end can't be matched, and `tool.done` then drops it without an
  // event.
  const running = [...state.tools.values()].filter(({ status }) => status === "running");
  return running.length === 1 ? running[0]?.id : undefined;
}

export const TOOL_HANDLERS: DraftHandlers = {
  "tool.started": (payload, context) => {
    const { core, sessionId, state, now, emit } = context;
    const { name, parentToolUseId = null } = payload;
    const { index }: ToolReference = payload;
    enterPhase(state, "tool_running");
    // A call without an id is numbered by the records known so far: with two in the map it becomes
    // `tool_3`.
    const id = payload.id || `tool_${state.tools.size + 1}`;
    // Later input pieces may carry nothing but the index, and would be dropped without this entry.
    // A new call at the same index takes the entry over.
    if (index !== undefined) state.blockIndexToToolId.set(index, id);
    const input = payload.input ?? {};
    const metadata = fieldsOf(payload.metadata);
    const title = payload.title || "";
    const tool = mergeTool(state, id, {
      name,
      input,
      metadata,
      title,
      status: "running",
      parentToolUseId,
      startedAt: now,
    });
    core.taskRunRuntime.markProgress(sessionId, "tool_running", `Running ${name || "tool"}`, { tool });
    // Must happen at the start, while the file still has its old content. A call without a name or
    // with empty input is not captured here.
    if (name && Object.keys(input).length > 0) rememberFile(context, id, name, input);
    upsertTimelineTool(state, { ...tool, name: name || "unknown" }, core.services.mediaPreviewLabels(), now);
    core.subagentRuntime.syncFromTool(sessionId, tool);
    emit("tool.started", {
      id,
      name: name || "unknown",
      input: compactToolInput(input, name, core.services.mediaPreviewLabels()),
      metadata,
      title,
      parentToolUseId,
    });
  },

  "tool.input.delta": (payload, { core, state, now, emit }) => {
    const id = resolveToolId(state, payload);
    if (!id) return;
    const { partialJson = "" } = payload;
    // The record gathers the whole text while the event carries just the new piece: after `{"a"`
    // and `:1}` the record holds `{"a":1}`.
    const tool = mergeTool(state, id, {
      partialJson: (state.tools.get(id)?.partialJson ?? "") + partialJson,
    });
    upsertTimelineTool(state, tool, core.services.mediaPreviewLabels(), now);
    emit("tool.input.delta", { id, partialJson });
  },

  "tool.input.done": (payload, { core, state, now, emit }) => {
    const id = resolveToolId(state, payload);
    if (!id) return;
    const labels = core.services.mediaPreviewLabels();
    // Without a final input the empty change leaves the record's earlier input in place.
    const tool = mergeTool(state, id, payload.input ? { input: payload.input } : {});
    upsertTimelineTool(state, tool, labels, now);
    emit("tool.input.done", { id, input: compactToolInput(tool.input, tool.name || "unknown", labels) });
  },

  "tool.done": (payload, context) => {
    const { core, sessionId, state, now, emit } = context;
    const id = resolveToolDoneId(state, payload);
    if (!id) return;
    const status = statusOf(payload);
    const startedAt = state.tools.get(id)?.startedAt;
    // Metadata, title and duration are added only when there is a value, because a key set to
    // undefined would wipe what the start had stored. Started at 1000 and ended at 1500 gives 500
    // ms; a clock that was set back gives 0, and a missing start gives no duration.
    const tool = mergeTool(state, id, {
      status,
      result: payload.result ?? payload.content ?? null,
      endedAt: now,
      ...(isPlainRecord(payload.metadata) && { metadata: payload.metadata }),
      ...(payload.title && { title: payload.title }),
      ...(startedAt && { durationMs: Math.max(0, now - startedAt) }),
    });
    learnFromTool(context, tool);
    core.taskRunRuntime.addEvidence(sessionId, tool);
    upsertTimelineTool(state, tool, core.services.mediaPreviewLabels(), now);
    core.subagentRuntime.syncFromTool(sessionId, tool);
    const { metadata = {}, title = "" } = tool;
    emit("tool.done", { id, status, result: tool.result, metadata, title });
    // Comes after the merge, so the calls handed to the workspace include this one with its end
    // and final status.
    recordChanges(context, id, status);
  },

  "todo.updated": (payload, { core, sessionId, state, now, emit }) => {
    enterPhase(state, "streaming");
    // The fallback id is the same for the whole session, so later lists without an id reuse it.
    // The card goes to the timeline alone and never enters `state.tools`.
    const id = payload.id || `todo_${sessionId}`;
    const { todos } = payload;
    upsertTimelineTool(
      state,
      { id, name: "todowrite", input: { todos }, status: "done", result: null, parentToolUseId: null },
      core.services.mediaPreviewLabels(),
      now,
    );
    core.taskRunRuntime.updatePlanFromTodos(sessionId, todos);
    emit("todo.updated", { id, todos });
  },

  "subagent.event": (payload, context) => {
    const { core, sessionId, state } = context;
    failOpen("evidence of a sub-agent not recorded: %s", () =>
      state.evidenceLedger?.recordSubagentActivity(payload.events),
    );
    core.subagentRuntime.applyEvent(sessionId, payload);
    // What a helper writes belongs to the turn that called it.
    for (const item of payload.events) {
      // A helper's calls are not merged into `state.tools`. "running" captures the file, and any
      // other status counts as the end and records the change.
      if (item.kind !== "tool") continue;
      if (item.status === "running") rememberFile(context, item.id, item.name, item.input);
      else recordChanges(context, item.id, item.status);
    }
  },
};

/** Runners that follow the engine's own words say "completed", "error" and the like. */
const statusOf = ({ status, isError }: { readonly status?: string; readonly isError: boolean }): string =>
  status || (isError ? "failed" : "done");

function mergeTool(state: TurnState, id: string, change: Partial<ToolRecord>): ToolRecord {
  // Changes the stored record in place, so whoever already holds it sees the new values too. An
  // unknown id gets a new record, which lets input or an end arrive without a start.
  const tool = Object.assign(state.tools.get(id) ?? { id }, change);
  state.tools.set(id, tool);
  return tool;
}

function rememberFile({ core, sessionId }: DraftContext, id: string, name: string, input: LooseRecord): void {
  const { workspace } = core.services;
  failOpen("file not remembered before its change: %s", () =>
    workspace.captureBeforeSnapshot(sessionId, id, name, input),
  );
}

function recordChanges({ core, sessionId, state }: DraftContext, id: string, status: string): void {
  // The workspace gets the changing calls of the whole turn, not just the one that ended.
  const calls = changingCalls(state.tools.values());
  const hasFailed = ["failed", "error"].includes(status);
  core.services.workspace.emitDiffForTool(sessionId, id, state.turnId, { calls, hasFailed });
}

/** What a tool found out may raise what the answer has to prove. */
function learnFromTool({ core, state }: DraftContext, tool: ToolRecord): void {
  const evidenceEvent = failOpen(
    "tool evidence not recorded: %s",
    () => state.evidenceLedger?.recordTool(tool) ?? null,
  );
  // A contract still pending can be refined as well. It becomes the turn's contract only when the
  // refinement reports an activated external fact; a failed refinement gives null and changes
  // nothing.
  const taskContract = state.taskContract ?? state.pendingTaskContract;
  if (!taskContract) return;
  const refinement = failOpen("runtime task contract refinement failed open: %s", () =>
    core.services.tasks.applyToolTurnContractRefinement(state.sessionId, taskContract, {
      tool,
      evidenceEvent,
    }),
  );
  if (refinement?.externalFactActivated) state.taskContract = taskContract;
}
