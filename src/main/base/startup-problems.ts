import { getLogger } from "./logger.ts";

export interface StartupProblem {
  file: string;
  reason: string;
}

const problems: StartupProblem[] = [];
const listeners = new Set<() => void>();

/** Notes a damaged or unusable file, so that the start-up health report can tell the user of it. */
export function reportStartupProblem(problem: StartupProblem): void {
  if (problems.some((known) => known.file === problem.file && known.reason === problem.reason)) return;
  problems.push({ file: problem.file, reason: problem.reason });
  getLogger("startup").warn("%s: %s", problem.file, problem.reason);
  for (const listener of listeners) listener();
}

export function startupProblems(): StartupProblem[] {
  return problems.map((problem) => ({ ...problem }));
}

/** Some stores read their files only when a conversation is opened. Gives the way to stop listening. */
export function onStartupProblem(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
