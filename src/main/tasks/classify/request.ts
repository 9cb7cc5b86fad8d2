import path from "node:path";
import type { Attachment } from "../../../shared/records/index.ts";
import { REQUEST_WORDS } from "./words/index.ts";

/** One message of the user, as the classifiers read it. */
export interface TaskRequest {
  readonly text: string;
  readonly files: readonly Attachment[];
  /** Whether the workspace holds a software project, or the task before was about software. Asked only in doubt. */
  readonly isAmidSoftware?: () => boolean;
  /** What is to be worked on was pasted into the message, and is left out of `text`. */
  readonly holdsItsSource?: boolean;
}

/** An instruction, a colon or a line break, and then more than a link. */
const INSTRUCTION_BEFORE_PASTE = /^(.{1,200}?)(?::\s|：|\n)\s*(?!https?:\/\/\S+$)\S[\s\S]{9}/;

/** The words of a text that is to be translated or summarized say nothing about the task. */
export function withoutPastedSource(request: TaskRequest): TaskRequest {
  const instruction = INSTRUCTION_BEFORE_PASTE.exec(request.text)?.[1] ?? "";
  if (!REQUEST_WORDS.rework.occursIn(instruction)) return request;
  return { ...request, text: instruction, holdsItsSource: true };
}

/** With its dot, in lower case. */
export const extensionOf = (file: Attachment): string =>
  path.extname(file.name || file.path || "").toLowerCase();

/** The names whose condition holds, in the order in which they are written. */
export const namesThatHold = (conditions: Readonly<Record<string, boolean>>): string[] =>
  Object.keys(conditions).filter((name) => conditions[name]);
