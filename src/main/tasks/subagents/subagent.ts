/*
 * Folds the events of one sub-agent and the reports of its call into a running state, and renders
 * that state as a record on demand. `takeCall` and `takeEvent` change the state in the order they
 * are called, and both may set the status; `snapshot` only reads, and derives the counts and the
 * phase anew each time. Long texts are cut on the way in, so neither memory nor a snapshot grows
 * with a sub-agent's output or the files it writes.
 */
import type { SubagentEventItem, SubagentRecord, ToolRecord } from "../../../shared/records/index.ts";
import { isSubagentTool, readToolInput } from "../../../shared/turn/index.ts";
import { firstText, isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";
import { resultText, subagentTitle } from "./subagent-tool.ts";

type ChildEvent<Kind> = Extract<SubagentEventItem, { kind: Kind }>;
/**
 * What is left after taking out the other kinds are the requests that wait for the user;
 * `#takeRequest` uses their kind as the key into `#pending`.
 */
type RequestEvent = Exclude<SubagentEventItem, ChildEvent<"tool" | "text" | "thinking" | "usage" | "error">>;
type PendingRequest = {
  requestId: string;
  rawRequestId: string;
  toolName?: string;
  status: string;
  ts: number;
};

/**
 * Limits the list in a snapshot to the newest tools; the counts in `stats` still cover all of
 * them.
 */
const SHOWN_TOOLS = 20;
/**
 * Serves three limits: the tail kept of streamed text, the head kept of a tool's result, and the
 * budget for all texts of one input or metadata record.
 */
const TEXT_CHARS = 8000;
const WHOLE_TEXT_CHARS = 300;
const TEXT_PREVIEW_CHARS = 600;
const THINKING_PREVIEW_CHARS = 300;

/**
 * Keys are lower case, because the name is lowered before the lookup.
 */
const TOOL_PHASES: ReadonlyMap<string, string> = new Map([
  ...["read", "grep", "glob", "list", "ls"].map((name) => [name, "searching"] as const),
  ...["edit", "write", "patch", "apply_patch", "multiedit"].map((name) => [name, "editing"] as const),
  ["bash", "running_command"],
  ["task", "delegating"],
]);

/** What one sub-agent has done so far, by the events of its engine session and by the call that started it. */
export class Subagent {
  readonly #sessionId: string;
  readonly #startedAt = Date.now();
  readonly #tools = new Map<string, ToolRecord>();
  readonly #pending = {
    permission: new Map<string, PendingRequest>(),
    question: new Map<string, PendingRequest>(),
  };
  #call = { parentToolId: "", label: "general", description: "", metadata: {} as LooseRecord };
  #status: "running" | "done" | "failed" = "running";
  #updatedAt = this.#startedAt;
  #currentToolId = "";
  #text = "";
  #thinking = "";
  #lastError: SubagentRecord["lastError"];

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  takeCall(tool: ToolRecord): void {
    const { id, input, metadata, status } = tool;
    // The call is reported more than once, and a later report may know less. The label falls back
    // to the former one, and metadata is merged with newer keys winning.
    this.#call = {
      parentToolId: id,
      label: firstText(input?.subagent_type, input?.subagentType, this.#call.label),
      description: subagentTitle(tool) || this.#call.description,
      metadata: { ...this.#call.metadata, ...metadata },
    };
    // The call's own state replaces whatever the events had set; a missing status counts as
    // running.
    this.#status = status === "failed" ? "failed" : isDone(tool) ? "done" : "running";
    this.#updatedAt = Date.now();
  }

  takeEvent(event: SubagentEventItem): void {
    this.#updatedAt = event.ts;
    switch (event.kind) {
      case "text":
        // Cuts from the front, so the latest words survive.
        this.#text = (this.#text + event.text).slice(-TEXT_CHARS);
        break;
      case "thinking":
        this.#thinking = (this.#thinking + event.text).slice(-THINKING_PREVIEW_CHARS);
        break;
      case "tool":
        this.#takeTool(event);
        break;
      case "permission":
      case "question":
        this.#takeRequest(event);
        break;
      case "error":
        // Usage events have no case here: they only move `#updatedAt`.
        this.#status = "failed";
        this.#lastError = { message: event.message.slice(0, 500), ts: event.ts };
    }
  }

  snapshot(): SubagentRecord {
    const tools = [...this.#tools.values()];
    const current = this.#currentTool(tools);
    const pendingPermissions = [...this.#pending.permission.values()];
    const pendingQuestions = [...this.#pending.question.values()];
    const stats = {
      totalTools: tools.length,
      runningTools: tools.filter(isRunning).length,
      doneTools: tools.filter(isDone).length,
      failedTools: tools.filter(({ status }) => status === "failed").length,
      nestedTasks: tools.filter(isSubagentTool).length,
      pendingPrompts: pendingPermissions.length + pendingQuestions.length,
    };
    return {
      sessionId: this.#sessionId,
      ...this.#call,
      status: this.#status,
      startedAt: this.#startedAt,
      updatedAt: this.#updatedAt,
      currentToolId: this.#currentToolId,
      tools: tools.slice(-SHOWN_TOOLS),
      textPreview: this.#text.slice(-TEXT_PREVIEW_CHARS),
      thinkingPreview: this.#thinking,
      textFull: this.#text,
      pendingPermissions,
      pendingQuestions,
      phase: this.#phase(current, stats),
      phaseDetail: current ? subagentPhaseDetail(current) : "",
      stats,
      ...(this.#lastError && { lastError: this.#lastError }),
    };
  }

  #takeTool(event: ChildEvent<"tool">): void {
    // With two tools known, an event without an id is filed as "tool_3".
    const id = event.id || `tool_${this.#tools.size + 1}`;
    const known = this.#tools.get(id) ?? { id, name: "unknown", result: null, startedAt: event.ts };
    // A start brings name and input, an end brings the result. Each sets only its own fields, so
    // the spread below keeps the name and input of the start when the end arrives.
    const reported =
      event.status === "running"
        ? { name: event.name || known.name, input: withShortTexts(event.input) }
        : { result: resultText(event.result).slice(0, TEXT_CHARS) };
    const { status, metadata, title } = event;
    // Setting a known id again keeps its place in the map, so the tools stay in the order they
    // were first seen.
    this.#tools.set(id, { ...known, ...reported, status, metadata: withShortTexts(metadata), title });
    this.#currentToolId = id;
    // "done" is told by the call alone, and a straggling tool event must not turn it back to
    // "running".
    if (status === "failed") this.#status = "failed";
    else if (this.#status !== "done") this.#status = "running";
  }

  #takeRequest({ kind, ...request }: RequestEvent): void {
    // Any status but "requested" settles the request. One without an id is not kept, as no answer
    // could remove it.
    const id = request.requestId || request.rawRequestId;
    if (id && request.status === "requested") this.#pending[kind].set(id, request);
    else this.#pending[kind].delete(id);
  }

  #currentTool(tools: readonly ToolRecord[]): ToolRecord | undefined {
    // Prefers the tool last heard of while it runs, then the newest one still running, then the
    // last one even though it has ended. With 1 and 2 running, the end of 2 brings 1 back.
    const latest = this.#tools.get(this.#currentToolId);
    return latest && isRunning(latest) ? latest : (tools.findLast(isRunning) ?? latest);
  }

  #phase(current: ToolRecord | undefined, stats: { failedTools: number; pendingPrompts: number }): string {
    // The order of these checks is the rule: a single failed tool outweighs everything, and an
    // open prompt outweighs a running tool, since that tool may be waiting for the answer.
    if (this.#status === "failed" || stats.failedTools > 0) return "failed";
    if (this.#status === "done") return "done";
    if (stats.pendingPrompts > 0) return "awaiting_user";
    if (current && isRunning(current)) return subagentToolPhase(current);
    if (this.#text.trim()) return "summarizing";
    // Between two steps the model thinks, whether it shows its thoughts or not.
    return this.#thinking.trim() || current ? "planning" : "starting";
  }
}

const isRunning = ({ status }: ToolRecord): boolean => status === "running";
const isDone = ({ status }: ToolRecord): boolean => status === "done" || status === "completed";

function subagentToolPhase(tool: ToolRecord): string {
  const name = tool.name?.toLowerCase() ?? "";
  // "WebFetch" is not in the map but contains "web", so it counts as "researching".
  return TOOL_PHASES.get(name) ?? (name.includes("web") ? "researching" : "using_tool");
}

function subagentPhaseDetail({ input = {}, title, name }: ToolRecord): string {
  const { pattern, query, command, description, prompt } = input;
  const subject = firstText(readToolInput(input, "filePath"), pattern, query, command, description, prompt);
  return firstText(subject, title, name).trim().slice(0, 180);
}

/**
 * A written file stands whole in a call's input, a command's output once more in its metadata, and an edit's there as a
 * patch for each file. All texts of a record share one budget, which leaves paths and titles whole.
 */
function withShortTexts(record: LooseRecord): LooseRecord {
  let left = TEXT_CHARS;
  const shorten = (value: unknown): unknown => {
    if (typeof value === "string") {
      // Texts of 5000, 5000 and 1000 characters come out as 5000, 3000 and 300. The budget may
      // fall below zero; the floor of 300 then still applies to each text.
      const text = value.slice(0, Math.max(left, WHOLE_TEXT_CHARS));
      left -= text.length;
      return text;
    }
    if (Array.isArray(value)) return value.map(shorten);
    return isPlainRecord(value) ? shortenRecord(value) : value;
  };
  const shortenRecord = (fields: LooseRecord): LooseRecord =>
    Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, shorten(value)]));
  return shortenRecord(record);
}
