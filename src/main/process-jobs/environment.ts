import { ENGINE_MARK_VARIABLE } from "../../shared/engine-plugins/index.ts";

/** With the engine's mark, a job would be ended as a leftover once that engine is gone. */
const WITHHELD = ["TOVIX_PROCESS_JOBS_SCOPE_SECRET", ENGINE_MARK_VARIABLE];

/** What a job gets of the environment that the engine gave its tool server: what a shell command gets, and `extra`. */
export function jobEnvironment(extra: Readonly<Record<string, string>> = {}): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith("OPENCODE_"));
  return Object.fromEntries(
    [...inherited, ...Object.entries(extra)].filter(([name]) => !WITHHELD.includes(name)),
  );
}
