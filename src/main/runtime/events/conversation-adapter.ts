/*
 * Turns the engine's stored messages into the items that a conversation lists. A page goes message
 * by message through adaptOpencodeMessageItem; what comes back null or without an id is left out,
 * and neighbouring assistant messages are joined last. An assistant item also carries a turn
 * record, built from the same parts as its text, while a user item may carry the turn id that was
 * stored in its prompt. Raw messages are untyped, so their fields are read through the shared
 * value helpers and no shape is assumed. Nothing is kept between calls.
 */
import { refusalIn } from "../../../shared/engine-plugins/index.ts";
import type { Attachment, ToolRecord } from "../../../shared/records/index.ts";
import { fieldsOf, firstText, listOf } from "../../../shared/values/index.ts";
import { coalesceAssistantMessageRuns } from "./message-runs.ts";
import { turnOfPrompt } from "./prompt-turn.ts";
import { errorText } from "./texts.ts";
import { INVALID_CALL_TOOL } from "./tool-parts.ts";
import type {
  HistoryConversationItem,
  HistoryConversationPage,
  HistoryPageInput,
  HistoryTurnRecord,
} from "./types.ts";
import { usageCounts } from "./usage.ts";

type Fields = Readonly<Record<string, unknown>>;

/** One page of the engine's message history, as the conversation lists it. */
export function adaptOpencodeMessagesPage(page: HistoryPageInput): HistoryConversationPage {
  // An `items` array wins even when it is empty; `data` is read only when `items` is no array.
  const messages = Array.isArray(page.items) ? page.items : listOf(page.data);
  const sessionId = page.sessionId ?? null;
  const items = messages.flatMap((message) => {
    const item = adaptOpencodeMessageItem(message, { sessionId });
    // Drops both the null of a context summary and an item whose id is empty.
    return item?.id ? [item] : [];
  });
  // With `||` an empty cursor counts as none: cursor "" and nextBefore "m9" give "m9". Without
  // either there is no further page.
  const cursor = page.cursor || page.nextBefore || null;
  // Without a whole number in `total`, the messages are counted before runs are joined, so three
  // assistant messages in a row count as 3 but are listed as 1. A page marked complete has no
  // more, even if it still names a cursor.
  return {
    ok: true,
    source: "opencode",
    sessionId,
    projectId: page.projectId ?? null,
    conversation: coalesceAssistantMessageRuns(items),
    total: Number.isInteger(page.total) ? Number(page.total) : items.length,
    hasMore: cursor !== null && page.complete !== true,
    before: page.before ?? null,
    nextBefore: cursor,
  };
}

/** Null for what the engine wrote to itself when it shortened the context. */
export function adaptOpencodeMessageItem(
  message: unknown,
  options: { readonly sessionId?: string | null; readonly turnId?: string } = {},
): HistoryConversationItem | null {
  const fields = fieldsOf(message);
  const info = fieldsOf(fields.info);
  const parts = partsOf(message);
  // `every` is true for an empty list, so without the length check a message that has no parts
  // would be dropped too.
  const asksForSummary = parts.length > 0 && parts.every((part) => part.type === "compaction");
  if (info.summary === true || asksForSummary) return null;
  const engineMessageId = firstText(info.id, fields.id);
  const isUser = info.role === "user";
  const created = epochOrNull(fieldsOf(info.time).created);
  // Files are looked for in all parts, not just in those that userParts leaves, so one marked
  // synthetic is still listed.
  const files = parts.filter((part) => part.type === "file").map(attachedFile);
  const content = joinedText(isUser ? userParts(parts) : parts, "text");
  // The caller's id comes first. An assistant message without one gets false, an unmarked prompt
  // "", and the spread below then adds no turnId.
  const turnId = options.turnId || (isUser && turnOfPrompt(parts));
  return {
    id: engineMessageId,
    role: isUser ? "user" : "assistant",
    content,
    timestamp: new Date(created ?? Date.now()).toISOString(),
    engineMessageId,
    source: "opencode",
    ...(turnId && { turnId }),
    ...(files.length > 0 && { files }),
    ...(!isUser && Boolean(info.error) && { failed: true }),
    ...(!isUser && { record: turnRecord(info, parts, { ...options, content, engineMessageId }) }),
  };
}

/** What the assistant said in one message, summaries included; "" for a message of the user. */
export function assistantTextFromOpenCodeMessageItem(message: unknown): string {
  // Unlike adaptOpencodeMessageItem this doesn't test for a summary, and it trims the text.
  if (fieldsOf(fieldsOf(message).info).role === "user") return "";
  return joinedText(partsOf(message), "text").trim();
}

function turnRecord(
  info: Fields,
  parts: readonly Fields[],
  known: {
    readonly sessionId?: string | null;
    readonly turnId?: string;
    /**
     * The item's own text, handed over so that item and record can't differ.
     */
    readonly content: string;
    /**
     * May be empty; the record then holds null, but its meta keeps the empty text.
     */
    readonly engineMessageId: string;
  },
): HistoryTurnRecord {
  const failed = Boolean(info.error);
  const terminal = failed ? "turn.failed" : "turn.completed";
  const time = fieldsOf(info.time);
  const startedAt = epochOrNull(time.created);
  // The duration needs both times and never goes below zero: created 5000 and completed 4000 give
  // 0, and a missing end gives null.
  const endedAt = epochOrNull(time.completed);
  // toolOf answers with a list, so a part without an id vanishes here.
  const tools = parts.filter((part) => part.type === "tool").flatMap(toolOf);
  return {
    turnId: known.turnId ?? null,
    sessionId: known.sessionId || firstText(info.sessionID) || null,
    user: null,
    activityLabel: null,
    terminal,
    assistantText: known.content,
    thinkingText: joinedText(parts, "reasoning"),
    tools,
    contentBlocks: [],
    protocolUnknown: [],
    fileChanges: [],
    artifacts: [],
    resultBlocks: [],
    timeline: [],
    processEvents: [],
    notices: [],
    durationMs: startedAt === null || endedAt === null ? null : Math.max(0, endedAt - startedAt),
    startedAt,
    endedAt,
    totalCostUsd: Number.isFinite(info.cost) ? Number(info.cost) : null,
    engineMessageId: known.engineMessageId || null,
    usage: info.tokens ? usageCounts(info.tokens) : null,
    meta: {
      terminal,
      failed,
      interrupted: false,
      stalled: false,
      resultFromCli: false,
      toolsSummary: { count: tools.length },
      opencode: {
        messageId: known.engineMessageId,
        providerID: firstText(info.providerID),
        modelID: firstText(info.modelID),
        agent: firstText(info.agent),
        finish: firstText(info.finish),
      },
    },
  };
}

function toolOf(part: Fields): ToolRecord[] {
  // The call's id comes before the part's own. A part with neither can't be told from others and
  // is left out.
  const id = firstText(part.callID, part.id);
  if (!id) return [];
  const state = fieldsOf(part.state);
  const metadata = fieldsOf(state.metadata);
  // The engine reports such a call as completed, yet it is shown as failed. In any other state it
  // keeps its status.
  const isInvalid = state.status === "completed" && part.tool === INVALID_CALL_TOOL;
  const engineStatus = isInvalid ? "error" : firstText(state.status);
  const isError = engineStatus === "error";
  const isOver = isError || engineStatus === "completed";
  const call = {
    id,
    name: firstText(part.tool) || "unknown",
    status: engineStatus === "completed" ? "done" : engineStatus,
    input: fieldsOf(state.input),
    title: firstText(state.title, part.title),
  };
  // A call still pending or running has no result yet.
  if (!isOver) return [call];
  // The error's text is the last resort, and only for a failed call: output that was stored goes
  // first.
  const content = firstText(state.output, metadata.output, isError && errorText(state.error));
  const result = { content, truncated: Boolean(metadata.truncated) };
  if (!isError) return [{ ...call, result }];
  // Only failed calls are searched for a refusal, so a successful output that merely quotes one
  // isn't marked.
  const refusal = refusalIn(content);
  return [{ ...call, result, isError, ...(refusal && { metadata: refusal }) }];
}

function attachedFile(part: Fields): Attachment {
  const source = fieldsOf(part.source);
  const sourcePath = firstText(source.path);
  const uri = firstText(part.url);
  const mime = firstText(part.mime);
  // Without a filename the last piece of the path serves, split at both kinds of slash:
  // "docs\a.txt" gives "a.txt". An empty path, or one that ends in a slash, gives "file".
  return {
    name: firstText(part.filename, sourcePath.split(/[/\\]/).at(-1)) || "file",
    ...(source.type === "file" && sourcePath && { path: sourcePath }),
    ...(uri && { uri }),
    ...(mime && { mime }),
  };
}

function partsOf(message: unknown): Fields[] {
  return listOf(fieldsOf(message).parts).map(fieldsOf);
}

/**
 * To a message with files the engine adds texts of its own, such as the files' content. A message that holds
 * nothing else is a prompt of the engine: the conversation tells it by its text.
 */
function userParts(parts: readonly Fields[]): readonly Fields[] {
  // If the user sent only a file, that part alone is their own, so the message's text stays empty.
  const own = parts.filter((part) => !part.synthetic);
  return own.length ? own : parts;
}

function joinedText(parts: readonly Fields[], type: "text" | "reasoning"): string {
  // Pieces are joined with nothing between them, so spaces and line breaks must already be in the
  // texts.
  return parts
    .filter((part) => part.type === type && !part.ignored)
    .map((part) => firstText(part.text))
    .join("");
}

/** A time that a date can hold. */
function epochOrNull(value: unknown): number | null {
  // A number outside the range of Date would make toISOString throw in adaptOpencodeMessageItem.
  // NaN, infinite values and numbers written as text give null as well.
  return typeof value === "number" && !Number.isNaN(new Date(value).getTime()) ? value : null;
}
