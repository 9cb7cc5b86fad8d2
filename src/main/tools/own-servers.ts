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
