/**
 * Our own tool servers by their key in the engine's settings, each with the short key that gateways need which limit
 * the length of tool names: the engine begins the names of a server's tools with its key.
 */
export const SHORT_SERVER_KEYS: Readonly<Record<string, string>> = {
  tovix_tool_broker: "tovix_tb",
  tovix_file_intelligence: "tovix_fi",
  tovix_process_jobs: "tovix_pj",
};

const PREFIXES = Object.entries(SHORT_SERVER_KEYS)
  .flat()
  .map((key) => `${key}_`);

/** Whether a tool's results come from a server of ours, and not from anybody's whom the user has added. */
export const isToolOfOwnServer = (name: string): boolean =>
  PREFIXES.some((prefix) => name.toLowerCase().startsWith(prefix));

/**
 * The tools that only read, by their server's key. Every other tool of these servers changes something and falls
 * under the permission mode: a tool that was forgotten here is asked about.
 */
export const READ_ONLY_TOOLS: Readonly<Record<string, readonly string[]>> = {
  tovix_tool_broker: [
    "tovix_intent_contract_commit",
    "tovix_legal_search",
    "tovix_capability_list",
    "tovix_capability_status",
    "runtime_pack_list",
  ],
  tovix_file_intelligence: [
    "inspect_file",
    "sample_file",
    "extract_file_range",
    "list_archive",
    "read_archive_entry",
    "index_path",
    "query_index",
  ],
  tovix_process_jobs: ["job_status", "job_logs", "job_list"],
  // Looking at pages is research. Clicking, typing and scripts act on a site in the user's name.
  playwright: [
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
};

const keysOf = (server: string) => [server, SHORT_SERVER_KEYS[server] ?? []].flat();

/** How the engine's names for the tools of these servers begin. */
export const SERVER_TOOL_PREFIXES = Object.keys(READ_ONLY_TOOLS)
  .flatMap(keysOf)
  .map((key) => `${key}_`);

/** The tools that only read, by the engine's names for them. */
export const READING_SERVER_TOOLS = Object.entries(READ_ONLY_TOOLS).flatMap(([server, tools]) =>
  keysOf(server).flatMap((key) => tools.map((tool) => `${key}_${tool}`)),
);

export const isChangingServerTool = (name: string): boolean =>
  SERVER_TOOL_PREFIXES.some((prefix) => name.startsWith(prefix)) && !READING_SERVER_TOOLS.includes(name);

/** The argument in which the tools of a server name a file, and what they do with it. */
const FILE_ARGUMENTS = [
  { server: "tovix_file_intelligence", argument: "path", access: "read" },
  { server: "playwright", argument: "filename", access: "write" },
] as const;

const FILE_ARGUMENTS_BY_PREFIX = FILE_ARGUMENTS.flatMap((row) =>
  keysOf(row.server).map((key) => ({ ...row, prefix: `${key}_` })),
);

export const FILE_NAMING_TOOL_PREFIXES = FILE_ARGUMENTS_BY_PREFIX.map(({ prefix }) => prefix);

/** The file that a call of a tool server's tool names, as it was given. */
export function fileNamedBy(tool: string, args: Readonly<Record<string, unknown>>) {
  const row = FILE_ARGUMENTS_BY_PREFIX.find(({ prefix }) => tool.startsWith(prefix));
  const file = row && args[row.argument];
  return row && typeof file === "string" && file ? { file, access: row.access } : null;
}

/** The skills without which a conversation is not offered certain tools. */
export const TOOL_OPENING_SKILLS = {
  mail: "tovix-mail-assistant",
  browser: "tovix-browser-qa",
  runtimePacks: "tovix-runtime-packs",
} as const;
