import { readToolInput } from "../../../shared/turn/index.ts";
import type { PermissionSubject } from "./types.ts";

/**
 * The user's "always" answers of one conversation. The engine would keep them for the whole folder, past the
 * permission mode of other conversations, so it never learns of them.
 */
export class PermissionGrants {
  readonly #granted = new Set<string>();

  remember(subject: PermissionSubject): void {
    this.#granted.add(grantKey(subject));
  }

  covers(subject: PermissionSubject): boolean {
    return this.#granted.has(grantKey(subject));
  }
}

const FILE_TOOLS = new Set(["edit", "write", "patch", "external_directory"]);

/** Commands and paths are granted as they stand, other tools as a whole. */
function grantKey({ toolName, input }: PermissionSubject): string {
  const tool = toolName.toLowerCase();
  if (tool === "bash") return JSON.stringify([tool, readToolInput(input, "command") || input]);
  if (FILE_TOOLS.has(tool)) return JSON.stringify([tool, readToolInput(input, "filePath") || input]);
  return tool;
}
