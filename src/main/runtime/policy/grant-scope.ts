import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import type { GrantScope } from "../../../shared/records/index.ts";
import { readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { isFolderOrInside, isInsideFolder } from "../../base/index.ts";
import { placesClosedTo, readCall } from "./command-places.ts";
import { SHELL_TOOLS } from "./confirmed-actions.ts";
import { actionHostOf, hostsOf } from "./permission-policy.ts";
import { programsOnline } from "./shell/network-needs.ts";
import type { PermissionContext, RiskReason } from "./types.ts";

type Input = Readonly<Record<string, unknown>>;

/** What an "always" answer to a request covers: as much as the user can judge by its name, else this very call. */
export function grantScopeOf(
  toolName: string,
  input: Input,
  reason: RiskReason | undefined,
  context: PermissionContext,
): GrantScope {
  const tool = toolName.toLowerCase();
  const { cwd = "", home = homedir() } = context;
  const exact: GrantScope = { kind: "call", names: [digestOf(tool, input)] };
  const scope = (kind: GrantScope["kind"], names: readonly string[]): GrantScope =>
    names.length > 0 && names.every(Boolean) ? { kind, names: [...new Set(names)] } : exact;
  /** The home folder, or one around it, is too much to be given by the way. */
  const foldersOf = (files: readonly string[]) => {
    const folders = files.map((file) => folderOf(path.resolve(cwd, file)));
    if (folders.some((folder) => isFolderOrInside(folder, home))) return [];
    return folders.filter((folder) => !folders.some((other) => isInsideFolder(other, folder)));
  };

  if (reason === "opens_unnamed_address" || reason === "opens_local_page")
    return scope("site", hostsOf(input));
  if (reason === "acts_on_page") return scope("actions", [actionHostOf(tool, input)]);
  if (reason === "reads_outside") return scope("reading", foldersOf([readToolInput(input, "filePath")]));
  if (SHELL_TOOLS.includes(tool)) {
    const command = readCall(input, cwd, home);
    if (command && reason === "needs_network") return scope("program", programsOnline(command));
    if (command && reason === "changes_outside")
      return scope("folder", foldersOf(placesClosedTo(command, context)));
    return exact;
  }
  const written = writtenPaths(input);
  return written.length > 0 ? scope("folder", foldersOf(written)) : { kind: "tool", names: [tool] };
}

const folderOf = (file: string) =>
  statSync(file, { throwIfNoEntry: false })?.isDirectory() ? file : path.dirname(file);

/** What the call says of itself changes nothing about it. */
function digestOf(tool: string, { description: _words, ...input }: Input): string {
  return createHash("sha256")
    .update(JSON.stringify([tool, input]))
    .digest("hex");
}
