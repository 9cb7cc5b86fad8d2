import path from "node:path";
import { isInsideFolder } from "../base/index.ts";
import { agentConfigDir } from "../config/index.ts";
import { parseShellCommand } from "./shell-command.ts";

/** Commands that change files, repositories or other people's systems. */
export const DANGEROUS_SHELL_RE = new RegExp(
  `(?:^|\\s)(?:${[
    /rm\s+-[^\n;|&]*[rf]/,
    /git\s+(?:commit|push|tag|reset|checkout|clean)/,
    /(?:npm|pnpm|yarn)\s+publish/,
    /curl[^\n;|&]*(?:-X\s*|--request\s+)(?:POST|PUT|PATCH|DELETE)/,
    /kubectl\s+(?:delete|apply|replace|patch)/,
    /docker\s+(?:push|rmi?)/,
    /(?:mv|cp)\s/,
  ]
    .map(({ source }) => source)
    .join("|")})`,
  "i",
);

const SCRIPTS: ReadonlyMap<string, "web_search" | "web_fetch"> = new Map([
  ["websearch.cjs", "web_search"],
  ["webfetch.cjs", "web_fetch"],
]);

/** These only pass on what they read, whatever their arguments are. */
const FILTERS = new Set(["cat", "cut", "findstr", "grep", "head", "jq", "tail", "tr", "wc"]);

const DOES_MORE =
  /&&|\|\||[;>`\r\n]|\$\(|\b(?:(?:set|add)-content|out-file|(?:remove|move|copy)-item|start-process)\b/i;

/**
 * What a shell command brings in from the web: it runs one of our research scripts and can do nothing else.
 * Empty for every other command.
 */
export function commandExternalEvidenceKind(command: string): "web_search" | "web_fetch" | "" {
  if (DOES_MORE.test(command)) return "";
  const { pipelines, complete } = parseShellCommand(command);
  const calls = (pipelines[0] ?? []).map((call) => call.words);
  // The scripts take their request on standard input.
  const [run, ...filters] = calls.slice(/^(?:echo|printf)$/.test(calls[0]?.[0] ?? "") ? 1 : 0);
  if (!complete || pipelines.length !== 1 || !run || filters.length > 1) return "";
  if (!filters.every(([program = ""]) => FILTERS.has(program.toLowerCase()))) return "";

  const [program = "", script = "", ...rest] = run;
  if (!/(?:^|[/\\])node(?:\.exe|\.cmd)?$/i.test(program) || rest.some(isResearchScript)) return "";
  return isOurs(script) ? (SCRIPTS.get(baseName(script)) ?? "") : "";
}

const baseName = (file: string) => (file.split(/[/\\]/).at(-1) ?? "").toLowerCase();
const isResearchScript = (word: string) => /[/\\]web(?:search|fetch)\.cjs\b/i.test(word);

/** Anyone can name a script like ours; only the installed skills are. */
function isOurs(script: string): boolean {
  if (!path.isAbsolute(script)) return false;
  try {
    return isInsideFolder(path.join(agentConfigDir(), "skills"), script);
  } catch {
    // Without a user-data folder there are no installed skills either.
    return false;
  }
}
