/*
 * Reduces the drafts of a sub-agent's session to the short items that its parent turn lists, and
 * builds the request ids they carry. A draft type without a matching item gives null, which the
 * caller skips. Nothing is stored here.
 */
import type { SubagentEventItem } from "../../../shared/records/index.ts";
import type { RuntimeDraft } from "../events/index.ts";

/** The id under which runner and page know a sub-agent's request. It names the child, so ids never collide. */
export function childRequestId(childSessionId: string, rawRequestId: string): string {
  // Child `ses_child` with raw id `per 1` gives `subagent:ses_child:per_1`. The raw id can't be
  // read back from that, so callers keep it beside this one for their replies.
  const safe = (id: string) => id.replace(/[^A-Za-z0-9_.:-]/g, "_");
  return `subagent:${safe(childSessionId)}:${safe(rawRequestId)}`;
}

export function mapSubagentDraft(
  childSessionId: string,
  draft: RuntimeDraft,
  ts: number,
): SubagentEventItem | null {
  switch (draft.type) {
    case "tool.started": {
      const { id, name, input, metadata, title } = draft.payload;
      return { ts, kind: "tool", id, name, status: "running", input, metadata, title };
    }
    case "tool.done": {
      const { id, isError, result, content, metadata, title } = draft.payload;
      const status = isError ? "failed" : "done";
      return { ts, kind: "tool", id, status, result: result ?? content ?? null, metadata, title };
    }
    case "assistant.delta":
      return { ts, kind: "text", text: draft.payload.text };
    case "assistant.thinking.delta":
      return { ts, kind: "thinking", text: draft.payload.text };
    case "usage.updated":
      return { ts, kind: "usage", usage: draft.payload.usage };
    case "permission.resolved":
    case "user_question.resolved": {
      // A missing raw id is passed on as it is, not turned into a bare prefix; closeRequest then
      // finds no id and closes nothing.
      const rawRequestId = draft.payload.requestId;
      return {
        ts,
        kind: draft.type === "permission.resolved" ? "permission" : "question",
        status: "resolved",
        requestId: rawRequestId && childRequestId(childSessionId, rawRequestId),
        rawRequestId,
      };
    }
    default:
      return null;
  }
}
