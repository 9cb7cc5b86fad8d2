import path from "node:path";
import type { ToolRecord } from "../../../../shared/records/index.ts";
import { readToolInput } from "../../../../shared/turn/index.ts";
import { parseJsonObject } from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { isToolOfOwnServer, parseShellCommand } from "../../../tools/index.ts";

/**
 * The blocks that a tool declared in its result. The engine hands results on as text; of our own servers and the
 * script that shows a block, that text is read; the shell may have put a warning before it. Anyone else's may be a web page or a mail that poses as a result of
 * ours.
 */
export function declaredBlocks({ name = "", input, result }: ToolRecord): readonly unknown[] {
  const isOurs =
    isToolOfOwnServer(name) || (name === "bash" && onlyShowsBlock(readToolInput(input, "command")));
  return blocksOf(result) ?? (isOurs ? blocksOf(parseJsonObject(textOf(result))) : null) ?? [];
}

const SHOWING_SCRIPT = /[/\\]tovix-config[/\\]skills[/\\][\w-]+[/\\]scripts[/\\]show_data\.cjs$/;

/** Whether the script wrote all of the output. Another command beside it could print a stranger's text. */
function onlyShowsBlock(command: string): boolean {
  const { pipelines, complete } = parseShellCommand(command);
  const calls = pipelines.flat().filter(({ words }) => words[0] !== "cd");
  const [program = "", script = ""] = calls[0]?.words ?? [];
  return (
    complete && calls.length === 1 && /^node\b/.test(path.basename(program)) && SHOWING_SCRIPT.test(script)
  );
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
