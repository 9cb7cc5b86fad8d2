import path from "node:path";
import type { ToolRecord } from "../../../../shared/records/index.ts";
import { readToolInput, runsSkillScript } from "../../../../shared/turn/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { isToolOfOwnServer, parseShellCommand } from "../../../tools/index.ts";

/**
 * The blocks that a tool declared in its result. The engine hands results on as text; of our own servers and the
 * script that shows a block, that text is read. Anyone else's may be a web page or a mail that poses as a result of
 * ours.
 */
export function declaredBlocks({ name = "", input, result }: ToolRecord): readonly unknown[] {
  const isOurs =
    isToolOfOwnServer(name) || (name === "bash" && onlyShowsBlock(readToolInput(input, "command")));
  return blocksOf(result) ?? (isOurs ? blocksOf(parsed(textOf(result))) : null) ?? [];
}

/** Whether the script wrote all of the output. Another command beside it could print a stranger's text. */
function onlyShowsBlock(command: string): boolean {
  const { pipelines } = parseShellCommand(command);
  const [words] =
    pipelines.length === 1 && pipelines[0]?.length === 1 ? [pipelines[0][0]?.words ?? []] : [[]];
  return runsSkillScript(command) && path.basename(words[1] ?? "") === "show_data.cjs";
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
