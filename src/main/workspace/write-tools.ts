import { readToolInput } from "../../shared/turn/index.ts";

const FILE_WRITE_TOOLS = ["write", "edit", "multiedit"];

export function isFileWriteTool(toolName: string): boolean {
  return FILE_WRITE_TOOLS.includes(toolName.toLowerCase());
}

/** The file that a tool call will write, as the tool names it; empty when it writes none. */
export function extractFilePath(toolName: string, input: unknown): string {
  return isFileWriteTool(toolName) ? readToolInput(input, "filePath") : "";
}
