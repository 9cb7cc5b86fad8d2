import type { Attachment, ConversationMessage } from "../../../shared/records/index.ts";
import { cutWithMark, shorten, textOf } from "../../../shared/values/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";

const MESSAGE_CHARS = 700;
const MAX_FILES_OF_A_MESSAGE = 5;
/** The last request and its answer are what a follow-up is about: the summary gives way before they do. */
const LAST_EXCHANGE = 2;

export function messageText({ role, content, text, record }: ConversationMessage): string {
  const archived = role === "user" ? record?.user?.text : record?.assistantText;
  return [content, text, archived].map((value) => textOf(value).trim()).find(Boolean) ?? "";
}

/** Whether the turn of an answer ended in any other way than by completing. */
export function isUnfinished({ failed, record }: ConversationMessage): boolean {
  return failed === true || (record?.terminal ?? "turn.completed") !== "turn.completed";
}

/** A question about an earlier file needs its place, which only the lost history held. */
export function attachedFiles(files: readonly Attachment[] | null | undefined): string {
  const places = (files ?? []).flatMap(({ sourcePath, path, name }) => sourcePath || path || name || []);
  const shown = places.slice(0, MAX_FILES_OF_A_MESSAGE).map(escapeLocalPathText);
  const more = places.length - shown.length;
  return shown.length > 0 ? `(attached: ${shown.join(", ")}${more > 0 ? `, and ${more} more` : ""})` : "";
}

/** One line for each message that says something. A photo alone does, and so does a long text that was pasted. */
export function historyLines(messages: readonly ConversationMessage[], unfinishedMark: string): string[] {
  return messages.flatMap((message) => {
    const text = [shorten(messageText(message), MESSAGE_CHARS), attachedFiles(message.files)]
      .filter(Boolean)
      .join(" ");
    const speaker = { user: "User", assistant: "Assistant" }[message.role ?? ""] ?? "Message";
    return text ? `- ${speaker}${isUnfinished(message) ? ` ${unfinishedMark}` : ""}: ${text}` : [];
  });
}

export interface HistoryBlock {
  readonly opening: readonly string[];
  readonly summary: { readonly title: string; readonly text: string };
  readonly history: { readonly title: string; readonly lines: readonly string[] };
  readonly closing: readonly string[];
}

const titled = (title: string, text: string): string[] => (text ? ["", title, text] : []);

/** Empty when there is nothing to tell. A block that is too long loses its oldest lines, never its newest. */
export function writeHistoryBlock(
  { opening, summary, history, closing }: HistoryBlock,
  maxChars: number,
): string {
  if (!summary.text && history.lines.length === 0) return "";
  const write = (summaryText: string, lines: readonly string[]) =>
    [
      ...opening,
      ...titled(summary.title, summaryText),
      ...titled(history.title, lines.join("\n")),
      ...closing,
    ].join("\n");
  let { lines } = history;
  while (lines.length > LAST_EXCHANGE && write(summary.text, lines).length > maxChars) lines = lines.slice(1);
  const excess = Math.max(0, write(summary.text, lines).length - maxChars);
  const room = summary.text.length - excess;
  return cutWithMark(write(room > 0 ? cutWithMark(summary.text, room) : "", lines), maxChars);
}
