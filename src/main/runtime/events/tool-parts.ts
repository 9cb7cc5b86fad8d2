/*
 * Turns the engine's reports on tool calls into drafts for the turn. Message parts, separate tool
 * events and permission requests come in through three functions that share the mark kept per call
 * id in `state.tools`: none, then started, then done. `announce` and `close` set the mark without
 * looking at it, so their callers check it first. A call whose end is the first thing heard of it
 * gets its start and its close from the same report.
 */
import { refusalIn } from "../../../shared/engine-plugins/index.ts";
import { isFileWritingTool } from "../../../shared/turn/index.ts";
import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import {
  progressAtEnd,
  progressFromInput,
  progressFromOutput,
  progressFromRunningOutput,
} from "./progress-notices.ts";
import { draft, NOTHING, type Reduction } from "./reduction.ts";
import { fallbackDrafts, fallbackText, findMistakenGuide, type GuideCatalogue } from "./skill-fallback.ts";
import { contentText, stringifyToolOutput } from "./texts.ts";
import type { HostEffectOf, OpencodeRuntimeState, RuntimeDraft } from "./types.ts";

/* Each tool call is announced once and closed once, however often the engine repeats itself. */

type Properties = Readonly<Record<string, unknown>>;

/** The engine gives a call of an unknown tool, or with broken arguments, to this tool, which always succeeds. */
export const INVALID_CALL_TOOL = "invalid";

interface ToolCall {
  readonly id: string;
  readonly name: string;
  readonly input: Record<string, unknown>;
  readonly metadata: Record<string, unknown>;
  readonly title: string;
}

/** A tool part of a message: the engine sends it whole at every change. */
export function reduceToolPart(
  part: Properties,
  state: OpencodeRuntimeState,
  findGuide: GuideCatalogue,
): Reduction {
  const id = firstText(part.callID, part.id);
  const mark = state.tools.get(id);
  if (!id || mark === "done") return NOTHING;

  const progressed = fieldsOf(part.state);
  const call: ToolCall = {
    id,
    name: firstText(part.tool) || "unknown",
    input: fieldsOf(progressed.input),
    metadata: { ...fieldsOf(progressed.metadata ?? part.metadata) },
    title: firstText(progressed.title, part.title),
  };
  const output = stringifyToolOutput(progressed);
  if (progressed.status === "completed" || progressed.status === "error") {
    // The start has to be made before `close` runs: `announce` sets the mark to started, and would
    // reopen a call that is already done.
    const drafts = mark ? [] : [announce(call, state)];
    const closing = close(call, output, progressed.status === "error", state, findGuide);
    drafts.push(...progressAtEnd(call, closing.output, state), ...closing.drafts);
    if (closing.output) state.toolOutputs.set(id, closing.output);
    return { drafts, progress: true };
  }

  // With an empty input the call stays unmarked, so that a later part can announce it with its
  // arguments; if none ever come, it is announced when it ends.
  if (!mark) {
    // The model is still writing the input.
    if (Object.keys(call.input).length === 0) return NOTHING;
    return { drafts: announcePart(call, output, state), progress: true };
  }
  // A part repeats the whole output: after "a", another "a" gives nothing, while "ab" is stored
  // and reported.
  if (!output || output === state.toolOutputs.get(id)) return NOTHING;
  state.toolOutputs.set(id, output);
  return { drafts: progressFromRunningOutput(call, output, state), progress: true };
}

/** Events of their own for tool calls, which newer engines send in place of parts. */
export function reduceToolEvent(
  type: string,
  properties: Properties,
  state: OpencodeRuntimeState,
  findGuide: GuideCatalogue,
): Reduction {
  const id = firstText(properties.callID, properties.id);
  if (!id) return NOTHING;
  const mark = state.tools.get(id);
  const metadata = fieldsOf(properties.metadata ?? fieldsOf(properties.provider).metadata);
  const call: ToolCall = {
    id,
    name: firstText(properties.tool, properties.name) || "unknown",
    input: fieldsOf(properties.input),
    metadata: { ...metadata },
    title: firstText(properties.title, metadata.title),
  };
  const isFailure = type === "session.next.tool.failed";
  // Every other type is taken as a sign that the call is under way: it announces an unmarked call,
  // and counts as progress even after the close.
  if (!isFailure && type !== "session.next.tool.success") {
    return { drafts: mark ? [] : [announce(call, state)], progress: true };
  }
  if (mark === "done") return NOTHING;
  const announced = mark ? [] : [announce(call, state)];
  const closing = close(call, contentText(properties), isFailure, state, findGuide);
  return { drafts: [...announced, ...closing.drafts], progress: true };
}

/**
 * A request for permission may overtake the report of its call. What the call's file holds must be read before the
 * answer, or the change is never seen.
 */
export function announceWriting(
  { callId, toolName, input }: HostEffectOf<"permission">,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  // The mark set here keeps the later part or event of the same call from announcing it a second
  // time.
  if (!callId || state.tools.has(callId) || !isFileWritingTool(toolName)) return [];
  return [announce({ id: callId, name: toolName, input, metadata: {}, title: "" }, state)];
}

function announce(call: ToolCall, state: OpencodeRuntimeState): RuntimeDraft {
  state.tools.set(call.id, "started");
  return draft("tool.started", { ...call, parentToolUseId: null });
}

/**
 * The output is stored with the start, so that the next part with the same output gives nothing.
 * The input is asked for progress only where the output yields none.
 */
function announcePart(call: ToolCall, output: string, state: OpencodeRuntimeState): RuntimeDraft[] {
  if (output) state.toolOutputs.set(call.id, output);
  const started = announce(call, state);
  const told = progressFromOutput(call, output, state);
  return [started, ...(told.length ? told : progressFromInput(call.id, call.input, state))];
}

/**
 * Marks the call as done and builds its `tool.done`. The returned output includes the guide's
 * text, so that what `reduceToolPart` stores is what the draft holds.
 */
function close(
  call: ToolCall,
  output: string,
  hasFailed: boolean,
  state: OpencodeRuntimeState,
  findGuide: GuideCatalogue,
): { output: string; drafts: RuntimeDraft[] } {
  state.tools.set(call.id, "done");
  // A call of the invalid tool is an error even when reported as a success; only errors are
  // searched for a mistaken guide or a refusal.
  const isError = hasFailed || call.name === INVALID_CALL_TOOL;
  const guide = isError ? findMistakenGuide(call.name, call.input, output, findGuide) : null;
  const content = guide ? [output, fallbackText(guide)].filter(Boolean).join("\n\n") : output;
  const { id, title } = call;
  const refusal = isError ? refusalIn(output) : null;
  const metadata = refusal ? { ...call.metadata, ...refusal } : call.metadata;
  const done = draft("tool.done", { id, isError, content, metadata, title });
  return { output: content, drafts: guide ? [done, ...fallbackDrafts(guide)] : [done] };
}
