import type { LooseRecord } from "../values/index.ts";
import { CHARACTER_DRAFT_TOOL, CHARACTER_READ_TOOL } from "./character-draft-tool.ts";

interface OwnToolServer {
  /** The file of the build that runs it. The browser's is a stand-in for a package's own server. */
  readonly script: string;
  /** A second key, for gateways that limit the length of tool names: the engine begins them with their server's key. */
  readonly shortKey?: string;
  /** All others change something, and fall under the permission mode: a tool that was forgotten here is asked about. */
  readonly readingTools: readonly string[];
  /**
   * These only add something, as a file of a new name or a draft that nobody uses before the user takes it up, or end
   * what the conversation itself has started.
   */
  readonly unaskedTools?: readonly string[];
  /** The argument in which its tools name a file, and what they do with it. */
  readonly fileArgument?: { readonly name: string; readonly access: "read" | "write" };
  /** These may change files that they do not name. What is saved while any other one runs is the user's. */
  readonly writingTools?: readonly string[];
  /** What the page calls a call: by words for each tool, for each kind of step in the browser, or by one label for all. */
  readonly wording: "each tool" | "browser" | "largeFile";
}

/** The workbench's own tool servers, by their key in the engine's settings. Those of learned web systems are made. */
export const OWN_TOOL_SERVERS = {
  playwright: {
    script: "browser",
    // Looking at pages is research. Clicking, typing and scripts act on a site in the user's name.
    readingTools: [
      "browser_navigate",
      "browser_navigate_back",
      "browser_tabs",
      "browser_close",
      "browser_resize",
      "browser_emulate_media",
      "browser_hover",
      "browser_wait_for",
      "browser_find",
      "browser_snapshot",
      "browser_take_screenshot",
      "browser_console_messages",
      "browser_network_request",
      "browser_network_requests",
    ],
    fileArgument: { name: "filename", access: "write" },
    wording: "browser",
  },
  tovix_tool_broker: {
    script: "broker",
    shortKey: "tovix_tb",
    readingTools: [
      "tovix_intent_contract_commit",
      "tovix_legal_search",
      "tovix_schedule_list",
      CHARACTER_READ_TOOL,
      // These two only ask the user.
      "tovix_schedule_card",
      "tovix_remember",
      "tovix_capability_list",
      "tovix_capability_status",
      "runtime_pack_list",
    ],
    unaskedTools: [CHARACTER_DRAFT_TOOL, "tovix_learn_web_system"],
    wording: "each tool",
  },
  tovix_file_intelligence: {
    script: "file-intelligence",
    shortKey: "tovix_fi",
    readingTools: [
      "inspect_file",
      "sample_file",
      "extract_file_range",
      "list_archive",
      "read_archive_entry",
      "index_path",
      "query_index",
    ],
    fileArgument: { name: "path", access: "read" },
    wording: "largeFile",
  },
  tovix_process_jobs: {
    script: "process-jobs",
    shortKey: "tovix_pj",
    readingTools: ["job_status", "job_logs", "job_list"],
    unaskedTools: ["job_stop"],
    writingTools: ["job_start", "job_stop"],
    wording: "each tool",
  },
  mail: {
    script: "mail",
    readingTools: ["list_mail_accounts", "search_mail", "read_mail"],
    unaskedTools: ["save_attachment"],
    writingTools: ["save_attachment"],
    wording: "each tool",
  },
} as const satisfies Record<string, OwnToolServer>;

export type OwnServerKey = keyof typeof OWN_TOOL_SERVERS;

const ROWS = Object.entries<OwnToolServer>(OWN_TOOL_SERVERS).flatMap(([key, server]) =>
  [key, server.shortKey ?? []]
    .flat()
    .map((name) => ({ key: key as OwnServerKey, server, prefix: `${name}_` })),
);

/** How the engine's names for the tools of these servers begin. */
export const OWN_TOOL_PREFIXES: readonly string[] = ROWS.map(({ prefix }) => prefix);

/** What a call is to bring although other conversations tell of private files there. The user has to allow that. */
export function wantsPrivateWords(name: string, input: LooseRecord): "tasks" | "mail" | null {
  const tool = input.withPrivate === true && ownToolOf(name)?.tool;
  if (tool === "tovix_schedule_list") return "tasks";
  return tool === "read_mail" ? "mail" : null;
}

/** The server of a tool, and the server's own name for it. Null for a tool of the engine's, or of a stranger's server. */
export function ownToolOf(name: string) {
  const row = ROWS.find(({ prefix }) => name.startsWith(prefix));
  return row ? { ...row, tool: name.slice(row.prefix.length) } : null;
}

export function isOwnReadingTool(name: string): boolean {
  const own = ownToolOf(name);
  return own?.server.readingTools.includes(own.tool) === true;
}
