import {
  type CommandLaunch,
  ENGINE_MARK_VARIABLE,
  exportLine,
  startWords,
  withheldFrom,
  wordsTellingSteps,
} from "../../shared/engine-plugins/index.ts";
import type { LaunchSpec } from "./job-files.ts";

/** With the engine's mark, a job would be ended as a leftover once that engine is gone. */
const WITHHELD = ["TOVIX_PROCESS_JOBS_SCOPE_SECRET", ENGINE_MARK_VARIABLE];

/** What a job gets of the environment that the engine gave its tool server: what a shell command gets, and `extra`. */
export function jobEnvironment(
  extra: Readonly<Record<string, string>> = {},
  launch?: CommandLaunch,
): NodeJS.ProcessEnv {
  const withheld = launch ? withheldFrom(launch, Object.keys(process.env)) : [];
  const inherited = Object.entries(process.env).filter(
    ([name]) => !name.startsWith("OPENCODE_") && !withheld.includes(name),
  );
  const given = [...Object.entries(extra), ...Object.entries(launch?.variables ?? {})];
  return Object.fromEntries([...inherited, ...given].filter(([name]) => !WITHHELD.includes(name)));
}

type Start = Pick<LaunchSpec, "command" | "args" | "shell">;

/** Holds the variables that the agent has given a confined job, as a line that sets them. */
const GIVEN_VARIABLES = "TOVIX_JOB_VARIABLES";
const SET_AND_RUN = `eval "$${GIVEN_VARIABLES}"; unset ${GIVEN_VARIABLES}; exec "$@"`;

/** How a process is started that runs a job's command in the way that the host has allowed. */
export function startOf(
  { command, args, shell, env = {}, launch }: Start & Pick<LaunchSpec, "env" | "launch">,
  own: Readonly<Record<string, string>> = {},
): Start & { readonly env: NodeJS.ProcessEnv } {
  const direct = { command, args, shell, env: jobEnvironment({ ...env, ...own }, launch) };
  if (!launch?.shell) return direct;
  const line = [command, ...args];
  const words = wordsTellingSteps(
    shell ? [typeof shell === "string" ? shell : launch.shell, "-c", line.join(" ")] : line,
  );
  if (launch.through.length === 0)
    return { ...direct, command: words[0] ?? command, args: words.slice(1), shell: false };
  const [program = "", ...rest] = startWords(launch, ["/bin/sh", "-c", SET_AND_RUN, "sh", ...words]);
  return {
    command: program,
    args: rest,
    shell: false,
    // Set any earlier, some of them would have the programs that confine the job load its code.
    env: jobEnvironment({ ...own, [GIVEN_VARIABLES]: exportLine(env) }, launch),
  };
}
