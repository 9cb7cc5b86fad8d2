import { isLoopbackUrl } from "../../../shared/addresses/index.ts";
import type { EvidenceEvent, ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { firstUnits, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { checksRunBy, failedEndOf, hidesFailedCheck } from "./check-commands.ts";
import { extractPathCandidates } from "./paths.ts";
import { hasSucceeded, reportsFailure, toolResultText } from "./tool-outcome.ts";

const MAX_QUERY_CHARS = 2000;
const OUTSIDE_TOOL = /(?:^|[_.-])(?:finance|weather|sports|news|market|browser|http|api)(?:$|[_.-])/;
const OUTSIDE_URL = /^https?:\/\/(?!localhost\b|127\.|\[::1\])/i;
const RESEARCH_KINDS: readonly string[] = ["web_search", "web_fetch", "external_observation"];

/** Evidence from outside the workspace. */
export const isResearch = ({ kind }: { readonly kind: string }): boolean => RESEARCH_KINDS.includes(kind);

type Observation = Omit<EvidenceEvent, "tool" | "success" | "timestamp">;

export function normalizeToolEvidence(tool: ToolRecord): EvidenceEvent {
  const name = tool.name?.toLowerCase() || "unknown";
  const observation = observe(name, tool);
  const success = hasSucceeded(tool) && !failedUnnoticed(observation, tool);
  const failedEnd = observation.kind === "verification" ? failedEndOf(tool) : "";
  return { tool: name, success, timestamp: Date.now(), ...observation, ...(failedEnd && { failedEnd }) };
}

function failedUnnoticed(observation: Observation, tool: ToolRecord): boolean {
  const { kind, command = "" } = observation;
  if (kind === "verification") return hidesFailedCheck(command, toolResultText(tool.result));
  return (isResearch(observation) || kind === "knowledge_base") && reportsFailure(tool);
}

function observe(name: string, tool: ToolRecord): Observation {
  const { input = {} } = tool;
  const { evidenceKind: kind } = resolveToolSemantics(tool);
  const field = (...keys: string[]) => keys.map((key) => textOf(input[key]).trim()).find(Boolean) ?? "";
  const pathsInResult = () => extractPathCandidates(toolResultText(tool.result));
  const file = readToolInput(input, "filePath").trim();

  if (name === "bash") return observeCommand(readToolInput(input, "command").trim(), kind);
  if (kind === "web_search" || kind === "web_fetch") return { kind, query: field("query", "q", "url") };
  // Before the file kinds: by its last word alone, `news_search` would be a search for files.
  if (OUTSIDE_TOOL.test(name))
    return {
      kind: "external_observation",
      query: field("query", "q", "url", "ticker", "location", "endpoint"),
    };
  if (kind === "file_search" || name === "rg")
    return {
      kind: "file_search",
      query: field("pattern", "query", "glob", "path"),
      candidates: pathsInResult(),
    };
  if (kind === "file_read") return { kind, path: file, lines: normalizeLines(input) };
  if (kind === "file_write") return { kind, path: file || (pathsInResult()[0] ?? "") };
  if (kind === "knowledge_base") return { kind, query: field("query", "q") };
  return { kind: "tool_observation" };
}

function observeCommand(command: string, semanticKind: string): Observation {
  const query = firstUnits(command, MAX_QUERY_CHARS);
  if (semanticKind === "web_search" || semanticKind === "web_fetch")
    return { kind: semanticKind, query, command };
  if (checksRunBy(command).length > 0) return { kind: "verification", command };
  return downloads(command) ? { kind: "external_observation", query, command } : { kind: "command", command };
}

/** Our fetch script reads pages only: for an interface or a PDF the guide sends the agent to `curl`. */
const downloads = (command: string): boolean => transfersOf(command).length > 0;

const ADDRESS = /https?:\/\/[^\s"'\\]+/gi;
const OPEN_PAGE = /^- Page URL: (\S+)/m;

/** The browser's tools name the page that they leave open, if that is another one or they show it. Empty for all others. */
export const pageLeftBy = ({ name = "", result }: Pick<ToolRecord, "name" | "result">): string =>
  name.startsWith("playwright_") ? (OPEN_PAGE.exec(toolResultText(result))?.[1] ?? "") : "";

/**
 * Whether a call brought facts from outside, which an answer then has to prove. What a server of this machine shows is the
 * user's own work.
 */
export function bringsOutsideFacts(
  { name = "", result }: Pick<ToolRecord, "name" | "result">,
  { kind, query = "", command = "" }: Pick<EvidenceEvent, "kind" | "query" | "command">,
): boolean {
  if (!isResearch({ kind }) || onlyMovesFiles(command)) return false;
  // An error message that is looked up may name this machine.
  if (kind === "web_search") return true;
  const addresses = `${query}\n${command}\n${pageLeftBy({ name, result })}`.match(ADDRESS);
  return addresses ? !addresses.every(isLoopbackUrl) : !name.startsWith("playwright_");
}

/** Whether a command fetches files or sends some, and prints nothing that an answer could tell as a fact. */
function onlyMovesFiles(command: string): boolean {
  const transfers = transfersOf(command);
  return (
    transfers.length > 0 &&
    transfers.every(({ words: [program, ...rest], outputs }) => {
      const options = rest.join(" ");
      if (outputs.length > 0) return true;
      if (program === "wget") return !/(?:^| )-[a-zA-Z]*O ?-(?: |$)/.test(options);
      return /(?:^| )(?:-[a-zA-Z]*[OoTF]|--(?:output|remote-name|upload-file|form))/.test(options);
    })
  );
}

const transfersOf = (command: string) =>
  parseShellCommand(command)
    .pipelines.flat()
    .filter(
      ({ words: [program = "", ...rest] }) =>
        /^(?:curl|wget)$/.test(program) && rest.some((word) => OUTSIDE_URL.test(word)),
    );

function normalizeLines(input: LooseRecord): [number, number] | null {
  const start = Number(input.offset ?? input.start_line ?? input.startLine ?? input.line);
  const length = Number(input.limit ?? input.end_line ?? input.endLine);
  if (!(start > 0)) return null;
  return [start, length > 0 ? start + length : start];
}
