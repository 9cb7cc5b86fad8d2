import { fieldsOf } from "../values/index.ts";

/** The engine reports a shell command as completed whatever became of it; only its exit code tells. */
export function hasFailedExitCode(tool: { readonly metadata?: unknown; readonly result?: unknown }): boolean {
  return [tool.metadata, tool.result]
    .map(fieldsOf)
    .some(({ exit, exitCode }) => exit === null || Number(exit ?? exitCode ?? 0) !== 0);
}
