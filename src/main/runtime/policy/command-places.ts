import path from "node:path";
import { tempFolders } from "../confinement/index.ts";
import { commandLineOf } from "./command-line.ts";
import { UNKNOWN } from "./shell/expansion.ts";
import { type CommandReading, readCommand } from "./shell/read-command.ts";
import { STREAMS } from "./shell/risks.ts";
import type { PermissionContext } from "./types.ts";
import { leavesWorkspace } from "./workspace-bounds.ts";

type Input = Readonly<Record<string, unknown>>;

/** Null when there is none to be read. */
export function readCall(input: Input, cwd: string, home: string): CommandReading | null {
  const command = commandLineOf(input);
  if (!command) return null;
  const given = input.workdir ?? input.cwd;
  const folder =
    typeof given === "string" && (cwd || path.isAbsolute(given)) ? path.resolve(cwd, given) : cwd;
  const reading = readCommand(command, { folder, home });
  return reading.isUnreadable ? null : { ...reading, touched: [folder, ...reading.touched].filter(Boolean) };
}

/** A path that the command makes up as it runs may lie anywhere; a made-up name in a known folder stays in it. */
export function changesOutside(
  { touched }: CommandReading,
  { cwd = "", openFolders = [] }: PermissionContext,
): boolean {
  if (!cwd) return false;
  return [...new Set(touched)].some(
    (file) => file.startsWith(UNKNOWN) || (!STREAMS.test(file) && isOutsideOf([cwd, ...openFolders], file)),
  );
}

/** Where a confined command would write in vain. */
export function placesClosedTo(
  { touched, entered }: CommandReading,
  { cwd = "", openFolders = [] }: PermissionContext,
): string[] {
  const written = touched.filter((file) => !entered.includes(file) && !file.startsWith(UNKNOWN));
  return cwd === "" ? [] : written.filter((file) => !isOpen(file, cwd) && isOutsideOf(openFolders, file));
}

const isOutsideOf = (folders: readonly string[], file: string) =>
  folders.every((folder) => leavesWorkspace(file, folder));

/** The temp folders are open, but for what others keep there: a workspace in one of them has neighbours. */
function isOpen(file: string, cwd: string): boolean {
  if (STREAMS.test(file) || !leavesWorkspace(file, cwd)) return true;
  return tempFolders().some((folder) => {
    const entryOf = (place: string) => path.relative(folder, place).split(path.sep)[0];
    return !leavesWorkspace(file, folder) && entryOf(file) !== entryOf(cwd);
  });
}
