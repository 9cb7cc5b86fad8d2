import path from "node:path";
import { fileURLToPath } from "node:url";
import { isFileUrl, isUrl } from "../../../shared/addresses/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { statOrNull } from "../../base/index.ts";
import { fileNamedBy } from "../../tools/index.ts";
import {
  filesNamedIn,
  LISTS_PRIVATE,
  leavesWorkspace,
  READS_PRIVATE,
  SHOWS_SECRETS,
} from "../policy/index.ts";

export interface GateQuestion {
  readonly permission: string;
  readonly metadata: Record<string, unknown>;
}

/**
 * What the engine's own `read` or `write` would ask about the file that a tool server is to open, so that one rule
 * holds for both. Null when there is nothing to ask.
 */
export function fileAccessQuestion(
  tool: string,
  args: Readonly<Record<string, unknown>>,
  directory: string,
): GateQuestion | null {
  const named = fileNamedBy(tool, args) ?? fileOpenedBy(args);
  if (!named) return null;
  const metadata = { filepath: path.resolve(directory, named.file) };
  if (named.access === "write") return { permission: "edit", metadata };
  return leavesWorkspace(metadata.filepath, directory)
    ? { permission: "external_directory", metadata }
    : null;
}

/** The user has said that it may be read, as the model has it. Null for any other call. */
export function privateFilesQuestion(paths: readonly string[]): GateQuestion | null {
  const [filePath, another] = paths;
  if (!filePath) return null;
  if (another) return { permission: READS_PRIVATE, metadata: { paths } };
  const isFolder = statOrNull(filePath)?.isDirectory();
  return { permission: isFolder ? LISTS_PRIVATE : READS_PRIVATE, metadata: { filePath } };
}

/** A page that is a file reads it, and shows it to the assistant. */
function fileOpenedBy({ url }: Readonly<Record<string, unknown>>) {
  return isFileUrl(url) ? { file: fileURLToPath(url), access: "read" as const } : null;
}

/** Opening a page only reads, but an address can be a script, which acts on the page that is open. */
export function scriptAddressQuestion({ url }: Readonly<Record<string, unknown>>): GateQuestion | null {
  const isScript = typeof url === "string" && isUrl(url) && new URL(url).protocol === "javascript:";
  return isScript ? { permission: "playwright_browser_evaluate", metadata: { url } } : null;
}

/** The call has run. Its result waits, and shows the values that are missing in these lines once the user agrees. */
export function secretsQuestion(
  args: Readonly<Record<string, unknown>>,
  lines: readonly string[],
  { subject = "", directory = "", asksNobody = false } = {},
): GateQuestion {
  const command = readToolInput(args, "command");
  const paths = command && directory ? filesNamedIn(args, directory) : [];
  const source = command
    ? { command, ...(paths.length > 0 && { paths }) }
    : { filePath: readToolInput(args, "filePath") || fileOpenedBy(args)?.file };
  return {
    permission: SHOWS_SECRETS,
    metadata: { ...source, subject, secrets: lines.join("\n"), ...(asksNobody && { asksNobody }) },
  };
}

/** Whoever makes up an address can write into it what nobody is to know. */
export function addressQuestion(tool: string, unnamedAddresses: readonly string[]): GateQuestion | null {
  const [url] = unnamedAddresses;
  return url ? { permission: tool, metadata: { url } } : null;
}
