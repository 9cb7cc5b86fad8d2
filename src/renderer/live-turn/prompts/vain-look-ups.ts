import type { ToolRecord } from "../../../shared/records/index.ts";
import {
  hasFailedExitCode,
  isSubagentTool,
  ownToolOf,
  readToolInput,
  webLookUpIn,
} from "../../../shared/turn/index.ts";

const WEB_TOOL = /^web(?:search|fetch)$/i;
const ADDRESS = /https?:\/\//i;

/** Whether a turn has looked something up on the web, and none of its calls can have brought anything from there. */
export function lookedUpInVain(tools: readonly ToolRecord[]): boolean {
  const commandOf = ({ input }: ToolRecord) => readToolInput(input, "command");
  const isLookUp = (tool: ToolRecord) =>
    WEB_TOOL.test(tool.name ?? "") || webLookUpIn(commandOf(tool)) !== null;
  const mayBringFacts = (tool: ToolRecord) =>
    isLookUp(tool) ||
    isSubagentTool(tool) ||
    ADDRESS.test(commandOf(tool)) ||
    ownToolOf(tool.name ?? "")?.server.wording === "browser";
  const hasFailed = (tool: ToolRecord) => tool.status === "failed" || hasFailedExitCode(tool);
  return tools.some(isLookUp) && tools.filter(mayBringFacts).every(hasFailed);
}
