import path from "node:path";
import { isInsideFolder } from "../base/index.ts";
import { agentConfigDir } from "../config/index.ts";
import { parseShellCommand, type ShellCall } from "./shell-command.ts";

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

/** These only print, wait, or pass on what they read, whatever their arguments are. */
const HARMLESS = new Set("cat cd cut echo findstr grep head jq printf sleep tail tr true wc".split(" "));

export interface ResearchCommand {
  /** What it brings in from the web through one of our research scripts. Empty when it runs none. */
  readonly evidenceKind: "web_search" | "web_fetch" | "";
  /** It runs our research scripts and can do nothing else. */
  readonly onlyResearches: boolean;
}

export function researchCommandOf(command: string): ResearchCommand {
  const { pipelines, complete } = parseShellCommand(command);
  const calls = pipelines.flat();
  const kinds = calls.map(researchKindOf);
  const evidenceKind = (["web_fetch", "web_search"] as const).find((kind) => kinds.includes(kind)) ?? "";
  const isHarmless = ({ words: [program = ""], outputs }: ShellCall, index: number) =>
    (kinds[index] || HARMLESS.has(program.toLowerCase())) && outputs.every((file) => file === "/dev/null");
  return { evidenceKind, onlyResearches: complete && evidenceKind !== "" && calls.every(isHarmless) };
}

function researchKindOf({ words: [program = "", script = "", ...rest] }: ShellCall) {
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
