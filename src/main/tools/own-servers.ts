import { OWN_TOOL_PREFIXES, OWN_TOOL_SERVERS, ownToolOf, readToolInput } from "../../shared/turn/index.ts";

/** The key that a server of ours gets where the length of tool names is limited. */
export function shortServerKey(key: string): string {
  const server = Object.entries(OWN_TOOL_SERVERS).find(([own]) => own === key)?.[1];
  return server && "shortKey" in server ? server.shortKey : key;
}

/** Whether a tool's results are of our own making, and not what a web page, a mail or a stranger's server says. */
export function isToolOfOwnServer(name: string): boolean {
  const own = ownToolOf(name.toLowerCase());
  return own !== null && own.key !== "playwright" && own.key !== "mail";
}

/** The tools that only read, by the engine's names for them. */
export const READING_SERVER_TOOLS = OWN_TOOL_PREFIXES.flatMap((prefix) =>
  (ownToolOf(prefix)?.server.readingTools ?? []).map((tool) => prefix + tool),
);

export const isChangingServerTool = (name: string): boolean =>
  ownToolOf(name) !== null && !READING_SERVER_TOOLS.includes(name);

export function runsUnasked(name: string): boolean {
  const own = ownToolOf(name);
  return own?.server.unaskedTools?.includes(own.tool) ?? false;
}

/** The engine's own tools that read what they are given a path of. */
const ENGINE_READERS = ["read", "grep", "glob", "list", "lsp"];

export const FILE_NAMING_TOOL_PREFIXES = [
  ...ENGINE_READERS,
  ...OWN_TOOL_PREFIXES.filter((prefix) => ownToolOf(prefix)?.server.fileArgument),
];

/** The file that a call names, as it was given. */
export function fileNamedBy(tool: string, args: Readonly<Record<string, unknown>>) {
  if (ENGINE_READERS.includes(tool)) {
    const file = readToolInput(args, "filePath");
    return file ? { file, access: "read" as const } : null;
  }
  const argument = ownToolOf(tool)?.server.fileArgument;
  const file = argument && args[argument.name];
  return argument && typeof file === "string" && file ? { file, access: argument.access } : null;
}

/** The skills without which a conversation is not offered certain tools. */
export const TOOL_OPENING_SKILLS = {
  mail: "tovix-mail-assistant",
  browser: "tovix-browser-qa",
  runtimePacks: "tovix-runtime-packs",
} as const;
