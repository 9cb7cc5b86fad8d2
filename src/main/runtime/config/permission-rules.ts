import { LEARNED_TOOL_PREFIX, OWN_TOOL_PREFIXES } from "../../../shared/turn/index.ts";
import type { PermissionModeId } from "../../preferences/index.ts";
import { READING_SERVER_TOOLS } from "../../tools/index.ts";
import {
  CATASTROPHIC_BASH,
  COMMAND_TOOLS,
  DESTRUCTIVE_BASH,
  SENDING_TOOLS,
} from "../policy/confirmed-actions.ts";
import type { McpServerMap } from "./types.ts";

type Verdict = "allow" | "deny" | "ask";

/** By tool, or by tool and pattern; of several patterns that match, the engine takes the last. */
export type PermissionRules = Record<string, Verdict | Record<string, Verdict>>;

const READING_TOOLS = ["read", "grep", "glob", "list", "lsp", "webfetch", "websearch"];

/** It runs the model's code in the browser server's own process, where no rule about files or commands reaches. */
const NEVER_OFFERED = ["playwright_browser_run_code_unsafe"];

const SERVED_PREFIXES = [...OWN_TOOL_PREFIXES, LEARNED_TOOL_PREFIX];

const rulesFor = (names: readonly string[], verdict: Verdict): Record<string, Verdict> =>
  Object.fromEntries(names.map((name) => [name, verdict]));

/**
 * Reading and research run; every change is asked about, and the host answers. There is no rule for `task`: with
 * one, the engine would let sub-agents start sub-agents.
 */
export function baseSharedPermission(servers: McpServerMap = {}): PermissionRules {
  const learnedReads = Object.values(servers).flatMap((server) => server?.readingTools ?? []);
  // Before each request to the model the engine compiles every rule anew for every tool, so none is there for nothing.
  const ownReads = READING_SERVER_TOOLS.filter((tool) =>
    Object.keys(servers).some((key) => tool.startsWith(`${key}_`)),
  );
  return {
    ...rulesFor(READING_TOOLS, "allow"),
    ...rulesFor(["edit", "write", "bash", "external_directory"], "ask"),
    // The engine asks by itself for none of the tool servers' tools.
    ...rulesFor(
      SERVED_PREFIXES.map((prefix) => `${prefix}*`),
      "ask",
    ),
    ...rulesFor([...ownReads, ...learnedReads], "allow"),
    ...rulesFor([...COMMAND_TOOLS, ...SENDING_TOOLS], "ask"),
  };
}

/** The rules of an engine that serves one conversation alone. Skills reach it in other ways than its own tool. */
export function translatePermission(
  mode: PermissionModeId | undefined,
  disallowedTools?: readonly string[],
): PermissionRules {
  return denyTools(rulesOfMode(mode), disallowedTools);
}

function rulesOfMode(mode: PermissionModeId | undefined): PermissionRules {
  const reading = rulesFor(READING_TOOLS, "allow");
  if (mode === "full") {
    return { "*": "allow", skill: "deny", bash: { "*": "allow", ...rulesFor(CATASTROPHIC_BASH, "ask") } };
  }
  if (mode === "plan") return { ...reading, ...rulesFor(["skill", "edit", "bash", "task"], "deny") };
  return {
    ...reading,
    skill: "deny",
    // Paths are relative to the workspace.
    edit: { "*": "allow", "../*": "ask" },
    external_directory: "ask",
    bash: { "*": "allow", ...rulesFor(DESTRUCTIVE_BASH, "ask") },
  };
}

/** The engine has one rule for all tools that change a file, and reads none under their own names. */
const EDITING_TOOLS = ["write", "patch", "apply_patch", "multiedit"];

/** The engine names its own tools like we do, in lower case. */
function ruleNamesOf(tools: readonly string[]): string[] {
  return tools
    .map((tool) => String(tool).toLowerCase())
    .flatMap((name) => (EDITING_TOOLS.includes(name) ? [name, "edit"] : [name]));
}

/** Also denies the tools that no conversation gets. Without the shell there is no other way to run a command. */
export function denyTools(rules: PermissionRules, tools: readonly string[] = []): PermissionRules {
  const names = ruleNamesOf([...NEVER_OFFERED, ...tools]);
  const denied = rulesFor(names.includes("bash") ? [...names, ...COMMAND_TOOLS] : names, "deny");
  // The last rule that matches counts, so a denial must not keep the place of the rule that it replaces.
  const others = Object.entries(rules).filter(([name]) => !(name in denied));
  return { ...Object.fromEntries(others), ...denied };
}

/** Denies every other tool. What the rules ask about is still asked about. */
export function allowOnly(rules: PermissionRules, tools: readonly string[] | undefined): PermissionRules {
  if (!tools) return rules;
  const isServed = (name: string) => SERVED_PREFIXES.some((prefix) => name.startsWith(prefix));
  const kept = ruleNamesOf([...tools, "external_directory"])
    // A pattern would stand for tools whose own rules it does not know.
    .filter((name) => !/[*?]/.test(name))
    .map((name) => [name, rules[name] ?? (isServed(name) ? "ask" : "allow")] as const);
  return { "*": "deny", ...Object.fromEntries(kept) };
}
