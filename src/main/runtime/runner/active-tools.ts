import { isReplaySafeTool, isTodoTool } from "../../tools/index.ts";
import type { RuntimeDraft } from "../events/index.ts";
import { type RawTool, rawToolFromEvent } from "./engine-events.ts";
import type { Turn } from "./turn.ts";

const ENDED = new Set(["completed", "error", "failed", "done"]);
const FAILED = new Set(["error", "failed"]);
const RUNNING = new Set(["running", "pending", ""]);

/** Follows a call by the raw event, since some calls never show up in a draft. */
export function noteRawToolActivity(turn: Turn, event: unknown): void {
  const tool = rawToolFromEvent(event);
  if (!tool) return;
  if (ENDED.has(tool.status)) {
    const { name, input } = { ...turn.activeTools.get(tool.id), ...tool };
    turn.activeTools.delete(tool.id);
    // The engine may tell of an end again.
    if (!turn.endedCalls.has(tool.id)) turn.workedUntil = Date.now();
    turn.endedCalls.set(tool.id, { name, input, ...(FAILED.has(tool.status) && { hasFailed: true }) });
  } else if (RUNNING.has(tool.status)) startOrTouchActiveTool(turn, tool);
}

/** Keeps which tools run, and whether one ran that must not run twice. */
export function noteToolDraft(turn: Turn, draft: RuntimeDraft): void {
  if (draft.type === "tool.started") {
    const { id, name, input, title } = draft.payload;
    startOrTouchActiveTool(turn, { id, name, input: input ?? {}, title: title ?? "" });
    // A tick on the to-do list often follows the answer.
    if (!isTodoTool(name)) turn.owesWords = true;
    const isSafe = isReplaySafeTool(name);
    if (id) turn.toolReplaySafe.set(id, isSafe);
    if (!isSafe) turn.sawUnsafeToolActivity = true;
  } else if (draft.type === "tool.done") {
    const { id, name } = draft.payload;
    turn.activeTools.delete(id);
    const isSafe = turn.toolReplaySafe.get(id) ?? isReplaySafeTool(name ?? "");
    if (!isSafe) turn.sawUnsafeToolActivity = true;
  }
}

function startOrTouchActiveTool(turn: Turn, tool: Omit<RawTool, "status">): void {
  if (!tool.id) return;
  const known = turn.activeTools.get(tool.id);
  const now = Date.now();
  turn.activeTools.set(tool.id, {
    id: tool.id,
    name: tool.name || known?.name || "Tool",
    input: Object.keys(tool.input).length > 0 ? tool.input : (known?.input ?? {}),
    title: tool.title || known?.title || "",
    startedAt: known?.startedAt ?? now,
    lastActivityAt: now,
  });
}
