import type { ToolRecord } from "../../../../shared/records/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { isToolOfOwnServer } from "../../../tools/index.ts";

/**
 * The blocks that a tool declared in its result. The engine hands results on as text; of our own servers that text
 * is read. Anyone else's may be a web page or a mail that poses as a result of ours.
 */
export function declaredBlocks({ name = "", result }: ToolRecord): readonly unknown[] {
  return blocksOf(result) ?? (isToolOfOwnServer(name) ? blocksOf(parsed(textOf(result))) : null) ?? [];
}

function blocksOf(value: unknown): readonly unknown[] | null {
  if (!isPlainRecord(value)) return null;
  return [value.blocks, value.resultBlocks].find(Array.isArray) ?? null;
}

/** Of a long text the page gets a shortened copy beside the whole. */
function textOf(result: unknown): string {
  if (!isPlainRecord(result)) return typeof result === "string" ? result : "";
  return (
    ([result.fullText, result.content].find((text) => typeof text === "string") as string | undefined) ?? ""
  );
}

function parsed(text: string): unknown {
  if (!text.trimStart().startsWith("{")) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
