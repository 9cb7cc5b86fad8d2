import type { MessageParams } from "../../shared/values/index.ts";
import { getLogger } from "./logger.ts";

/** What is wrong with stored data. The page has a sentence for each. */
export type StartupProblemCode =
  | "FILE_DAMAGED"
  | "HOOK_NOT_VALID"
  | "FILE_UNREADABLE"
  | "FILE_RESTORED"
  | "FILE_NOT_MIGRATED"
  | "DATABASE_DAMAGED"
  | "DATABASE_REPAIRED"
  | "DATABASE_PARTLY_LOST"
  | "DATABASE_LOST"
  | "DATABASE_MISSING"
  | "ENGINE_DATABASE_LOST"
  | "MESSAGE_DAMAGED"
  | "CONVERSATIONS_WITHOUT_WORKSPACE"
  | "CONVERSATIONS_FOUND_AGAIN"
  | "NOT_SAVED_YET"
  | "SCHEDULED_RUN_CUT_OFF"
  | "REMINDER_CUT_OFF";

export interface StartupProblem {
  code: StartupProblemCode;
  params?: MessageParams;
  file: string;
  /** For the log and for support; the user reads the sentence of the code. */
  reason: string;
}

const problems = new Map<string, StartupProblem>();
const listeners = new Set<() => void>();

const keyOf = ({ code, file }: Pick<StartupProblem, "code" | "file">) => `${code} ${file}`;

/** Tells the user of damaged or unusable data, whenever it is found. One code counts once for each file. */
export function reportStartupProblem(problem: StartupProblem): void {
  if (problems.has(keyOf(problem))) return;
  problems.set(keyOf(problem), { ...problem });
  getLogger("startup").warn("%s %s: %s", problem.code, problem.file, problem.reason);
  for (const listener of listeners) listener();
}

/** Takes back a problem that has passed. */
export function resolveStartupProblem(problem: Pick<StartupProblem, "code" | "file">): void {
  if (!problems.delete(keyOf(problem))) return;
  for (const listener of listeners) listener();
}

export function startupProblems(): StartupProblem[] {
  return [...problems.values()].map((problem) => ({ ...problem }));
}

/** Fires when a problem comes or goes. Gives the way to stop listening. */
export function onStartupProblem(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
