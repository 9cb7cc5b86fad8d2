import type { Attachment } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { hostsOf, SHELL_TOOLS } from "../policy/index.ts";
import type { PermissionSubject } from "./types.ts";

/**
 * The user's "always" answers of one conversation. The engine would keep them for the whole folder, past the
 * permission mode of other conversations, so it never learns of them.
 */
export class PermissionGrants {
  readonly #granted = new Set<string>();
  readonly #allowedCommands = new Set<string>();
  readonly #attachedPaths = new Set<string>();
  readonly #openHosts = new Set<string>();

  /** Of the addresses that the user has let the assistant open. */
  get openHosts(): string[] {
    return [...this.#openHosts];
  }

  get attachedPaths(): string[] {
    return [...this.#attachedPaths];
  }

  /** Both the user's original and the staged copy: the prompt names whichever can be read. */
  allowReading(attachments: readonly Attachment[]): void {
    for (const file of attachments.flatMap(({ path, sourcePath }) => [path, sourcePath]))
      if (file) this.#attachedPaths.add(file);
  }

  /** After the card for a command the engine asks for the outside folders that it names: that is answered too. */
  allowCall(subject: PermissionSubject): void {
    for (const host of hostsOf(subject.input)) this.#openHosts.add(host);
    if (subject.toolName === "bash" && subject.callId) this.#allowedCommands.add(callKey(subject));
  }

  remember(subject: PermissionSubject): void {
    this.#granted.add(grantKey(subject));
  }

  covers(subject: PermissionSubject): boolean {
    if (subject.toolName === "external_directory" && this.#allowedCommands.has(callKey(subject))) return true;
    return this.#granted.has(grantKey(subject));
  }
}

const callKey = ({ callId, input }: PermissionSubject) =>
  JSON.stringify([callId, readToolInput(input, "command")]);

const FILE_TOOLS = new Set(["edit", "write", "patch", "external_directory"]);

/** Commands and paths are granted as they stand, web addresses by their hosts, other tools as a whole. */
function grantKey({ toolName, input }: PermissionSubject): string {
  const tool = toolName.toLowerCase();
  if (SHELL_TOOLS.includes(tool)) {
    const { args, workdir, cwd, env, shell, stdoutPath, stderrPath } = input;
    const how = [args, workdir, cwd, env, shell, stdoutPath, stderrPath];
    return JSON.stringify([tool, readToolInput(input, "command") || input, ...how]);
  }
  if (FILE_TOOLS.has(tool)) return JSON.stringify([tool, readToolInput(input, "filePath") || input]);
  const hosts = hostsOf(input);
  return hosts.length ? JSON.stringify([tool, ...hosts]) : tool;
}
