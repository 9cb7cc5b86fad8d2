import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

const WORK_FOLDER = ".tovix-work";

const digestOf = (content: Uint8Array): string => createHash("sha256").update(content).digest("hex");

/** Whether the file is missing, or still what a script of ours has written. Anything else may be the user's work. */
export const isAsMade = (file: string): boolean =>
  !existsSync(file) || digestOf(readFileSync(file)) === noted(file);

export function noteMade(file: string, content: Uint8Array): void {
  const note = noteOf(file);
  mkdirSync(path.dirname(note), { recursive: true });
  writeFileSync(note, digestOf(content));
}

function noted(file: string): string {
  const note = noteOf(file);
  return existsSync(note) ? readFileSync(note, "utf8") : "";
}

/** One small file for each, since scripts may run side by side. */
function noteOf(file: string): string {
  const folder = path.dirname(file);
  const workspace = workspaceAround(folder) ?? workspaceAround(process.cwd()) ?? folder;
  return path.join(workspace, WORK_FOLDER, "made", digestOf(Buffer.from(file)).slice(0, 32));
}

function workspaceAround(folder: string): string | null {
  if (existsSync(path.join(folder, WORK_FOLDER))) return folder;
  const parent = path.dirname(folder);
  return parent === folder ? null : workspaceAround(parent);
}
