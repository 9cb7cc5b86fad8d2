import { isFileWritingTool, writtenFiles } from "../../../shared/turn/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  parseJson,
  textOf,
} from "../../../shared/values/index.ts";
import type { GeneratedMediaBlock } from "../view/types.ts";
import { isPlaceholderGeneratedPath, parseGeneratedMedia } from "./generated-media.ts";

export { parseGeneratedMedia };

/** A tool call as far as its views read it. */
export interface ToolCallRecord {
  readonly name?: string;
  readonly input?: LooseRecord | null;
  /** The input as far as it has streamed in. */
  readonly partialJson?: string;
  readonly result?: unknown;
}

/** What an input or a result holds once it was read, in the order in which it was written. */
export type ToolPayload = LooseRecord | readonly unknown[];

export interface PlainToolResult {
  content: string;
  truncated: boolean;
  /** Only of a truncated result. */
  fullText: string;
}

/** Where the output of a tool stands, markup of generated media included. */
const GENERATED_MEDIA_TEXT_KEYS = ["content", "stdout", "output", "result", "text", "message"] as const;

const GENERATED_FILE_EXTS =
  /\.(?:docx|xlsx|pptx|pdf|csv|md|txt|rtf|png|jpe?g|webp|gif|svg|mp4|webm|mov|m4v|mkv|mp3|wav|m4a|aac|ogg|flac|html?|json|zip)$/i;

const isObject = (value: unknown): value is ToolPayload => typeof value === "object" && value !== null;

/** Null as long as nothing of the input is known. */
export function parseToolInput({ input, partialJson }: ToolCallRecord): ToolPayload | null {
  if (input && Object.keys(input).length > 0) {
    const { preview: _, ...payload } = input;
    return payload;
  }
  if (!partialJson) return null;
  const value = parseJson(partialJson);
  if (value === undefined) return { __partialJson: partialJson };
  return isObject(value) ? value : { value };
}

/** Whether `parseToolInput` has anything to read. Rows ask at every draw, so nothing is parsed for it. */
export const toolInputHasRenderableDetail = ({ input, partialJson }: ToolCallRecord): boolean =>
  Boolean(partialJson) || Object.keys(input ?? {}).length > 0;

export function parseToolResult(result: unknown): ToolPayload | null {
  if (!result) return null;
  if (typeof result === "string") {
    const value = parseJson(result);
    return isObject(value) ? value : { content: result };
  }
  if (!isObject(result)) return null;
  if (!isPlainRecord(result) || typeof result.content !== "string") return result;
  const { content, truncated, fullText } = result;
  const value = parseJson(content);
  if (value === undefined) return { content, truncated, fullText };
  return isObject(value) ? value : result;
}

/** A result as plain text. */
export function normalizeToolResult(result: unknown): PlainToolResult | null {
  if (!result) return null;
  const payload = parseToolResult(result);
  const outer = fieldsOf(result);
  if (isPlainRecord(payload) && typeof payload.content === "string")
    return {
      content: payload.content,
      truncated: Boolean(payload.truncated ?? outer.truncated),
      fullText: textOf(payload.fullText) || textOf(outer.fullText),
    };
  if (typeof result === "string") return { content: result, truncated: false, fullText: "" };
  return {
    content: typeof outer.content === "string" ? outer.content : JSON.stringify(result, null, 2),
    truncated: Boolean(outer.truncated),
    fullText: textOf(outer.fullText),
  };
}

/** The media that a call declared in its output. One file may be declared twice. */
export function generatedMediaFromPayload(payload: unknown): GeneratedMediaBlock[] {
  if (typeof payload === "string") return parseGeneratedMedia(payload);
  if (!isPlainRecord(payload)) return [];
  return GENERATED_MEDIA_TEXT_KEYS.flatMap((key) => parseGeneratedMedia(textOf(payload[key])));
}

function looksLikeGeneratedFilePath(path: string): boolean {
  return /[\\/]/.test(path) && GENERATED_FILE_EXTS.test(path) && !isPlaceholderGeneratedPath(path);
}

/** The files that a script named in its JSON result, such as `{ ok, output }` or `{ ok, images }`. */
export function generatedFilesFromPayload(payload: unknown): { path: string }[] {
  if (!isPlainRecord(payload) || payload.ok === false) return [];
  const candidates = [payload.output, ...listOf(payload.images), ...listOf(payload.outputs)];
  const paths = candidates.map((item) => textOf(isPlainRecord(item) ? item.path : item).trim());
  return [...new Set(paths.filter(looksLikeGeneratedFilePath))].map((path) => ({ path }));
}

/** The first file that a call writes, by which its row is found; "" for a call that writes none. */
export function toolFilePath({ name = "", input }: ToolCallRecord): string {
  return isFileWritingTool(name) ? (writtenFiles(input)[0]?.path ?? "") : "";
}
