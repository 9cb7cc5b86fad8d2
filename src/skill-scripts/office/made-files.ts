import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { WORK_FOLDER, workspaceAround } from "../base/index.ts";

const digestOf = (content: Uint8Array): string => createHash("sha256").update(content).digest("hex");

/** Whether the file is missing, or as a script of ours has once written it. Anything else may be the user's work. */
export const isAsMade = (file: string): boolean =>
  !existsSync(file) || noted(file).includes(digestOf(readFileSync(file)));

export function noteMade(file: string, content: Uint8Array): void {
  const note = noteOf(file);
  mkdirSync(path.dirname(note), { recursive: true });
  writeFileSync(note, [...noted(file), digestOf(content)].join("\n"));
}

/** All that it has been, since the user may take the last change back. */
function noted(file: string): string[] {
  const note = noteOf(file);
  return existsSync(note) ? readFileSync(note, "utf8").split("\n") : [];
}

/** One small file for each, since scripts may run side by side. */
function noteOf(file: string): string {
  const folder = path.dirname(file);
  const workspace = workspaceAround(folder) ?? workspaceAround(process.cwd()) ?? folder;
  return path.join(workspace, WORK_FOLDER, "made", digestOf(Buffer.from(file)).slice(0, 32));
}
