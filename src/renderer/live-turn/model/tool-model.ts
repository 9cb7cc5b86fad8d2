import type { ToolEntry } from "../../../shared/records/index.ts";
import {
  isFileWritingTool,
  isLearnedSystemTool,
  isScheduleCardTool,
  MEDIA_PREVIEW_LABELS,
  type MediaPreviewLabels,
  normalizeTodoStatus,
  ownToolOf,
  toolPreview as sharedToolPreview,
  type TodoStatus,
} from "../../../shared/turn/index.ts";
import { type LooseRecord, parseJson, recordOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { getLocale } from "../../base/index.ts";

export type ToolCategory = "read" | "write" | "search" | "command" | "web" | "agent" | "other";

const CATEGORIES: Readonly<Record<string, ToolCategory>> = {
  read: "read",
  grep: "search",
  glob: "search",
  bash: "command",
  websearch: "web",
  webfetch: "web",
  task: "agent",
};

export function classifyToolCategory(name = ""): ToolCategory {
  const key = name.toLowerCase();
  if (isFileWritingTool(key)) return "write";
  return (Object.hasOwn(CATEGORIES, key) && CATEGORIES[key]) || "other";
}

export const isFileWriteCategory = ({ name }: { readonly name?: string }): boolean =>
  classifyToolCategory(name) === "write";

export const isTodoTool = (name = ""): boolean => name.toLowerCase() === "todowrite";

export interface TodoItem {
  content: string;
  status: TodoStatus;
}

interface ToolCall {
  readonly name?: string;
  readonly input?: LooseRecord | null;
  readonly partialJson?: string;
}

/** The plan that a to-do call carries. An item with an unknown status still belongs to it, and waits. */
export function parseTodoEntries({ input, partialJson = "" }: ToolCall): TodoItem[] {
  const given = Array.isArray(input?.todos) || !partialJson ? input : recordOf(parseJson(partialJson));
  return recordsOf(given?.todos).flatMap((item) => {
    const content = (textOf(item.content) || textOf(item.activeForm)).trim();
    return content ? [{ content, status: normalizeTodoStatus(item.status) }] : [];
  });
}

/** How calls that make media are called, in the page's language. */
export const mediaPreviewLabels = (): MediaPreviewLabels => MEDIA_PREVIEW_LABELS[getLocale()];

/** What a call is about, in one short line. */
export const toolPreview = (tool: ToolCall): string => sharedToolPreview(tool, mediaPreviewLabels());

/** What a tool's row is drawn from. */
export type RenderTool = Required<
  Pick<ToolEntry, "id" | "name" | "input" | "partialJson" | "status" | "result" | "metadata" | "title">
>;

export function toolEntryToRenderTool(
  entry: Partial<RenderTool> & Pick<RenderTool, "id" | "name">,
): RenderTool {
  return {
    id: entry.id,
    name: entry.name,
    input: entry.input ?? {},
    partialJson: entry.partialJson ?? "",
    status: entry.status || "done",
    result: entry.result ?? null,
    metadata: entry.metadata ?? {},
    title: entry.title ?? "",
  };
}

export function toolRowPreview(
  entry: Parameters<typeof toolEntryToRenderTool>[0] & Partial<Pick<ToolEntry, "preview">>,
): string {
  const { name, input, result, ...tool } = toolEntryToRenderTool(entry);
  // Only the main process knows what a learned system calls it, and has stored that with the step.
  const stored = isLearnedSystemTool(name) && entry.preview ? { preview: entry.preview } : null;
  return toolPreview({ ...tool, name, input: { ...subjectIn(name, result), ...input, ...stored } });
}

/** A mail is asked for by its number, and a task by its id: the user knows them by what only the answer names. */
function subjectIn(name: string, result: unknown): LooseRecord | null {
  const ofTask = isScheduleCardTool(name);
  if (!ofTask && ownToolOf(name)?.tool !== "read_mail") return null;
  const answer = recordOf(result);
  const read = recordOf(parseJson(textOf(answer?.fullText) || textOf(answer?.content)));
  if (ofTask) return recordOf(read?.task);
  const subject = textOf(recordOf(read?.message)?.subject) || textOf(read?.subject);
  return subject ? { subject } : null;
}
