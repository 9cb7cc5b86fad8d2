/*
 * Writes a checked run input as arguments for the runner, and reads such arguments back into an
 * unattended run. Both directions take option names from one table, so they have to change
 * together. The permission mode is not among the arguments: it comes from the environment. Misuse
 * is thrown, for the caller to show.
 */
import path from "node:path";
import { parseArgs } from "node:util";
import type { UnattendedRun } from "../../shared/control/index.ts";
import type { CheckedInput } from "../run-input.ts";

export const PERMISSION_MODE_VARIABLE = "TOVIX_HEADLESS_PERMISSION_MODE";

export const USAGE = `Usage: tovix-headless [options] [--] <prompt>

  --stream-json            write every event as a line of JSON; without it, the answer alone
  --cwd <folder>           the workspace of a new conversation
  --session <id>           go on in this conversation (also: --resume <id>)
  --fork                   go on in a copy of it
  --model <name>
  --command <name>         run this command of the composer, with the prompt as its arguments
  --timeout <ms>
  --max-turns <number>     how often the model may be called
  --allowed-tools <a,b>
  --denied-tools <a,b>

${PERMISSION_MODE_VARIABLE} is plan, ask (the default) or full. Nobody answers cards: one ends the run.`;

const TEXT = { type: "string" } as const;
const FLAG = { type: "boolean" } as const;
const OPTIONS = {
  "stream-json": FLAG,
  help: FLAG,
  cwd: TEXT,
  session: TEXT,
  resume: TEXT,
  fork: FLAG,
  model: TEXT,
  command: TEXT,
  timeout: TEXT,
  "max-turns": TEXT,
  "allowed-tools": TEXT,
  "denied-tools": TEXT,
};

export function argumentsOf(input: CheckedInput): string[] {
  // Leaves out a value that is undefined, empty or 0. The reader turns a missing count into 0
  // again, so a limit of 0 survives the trip.
  const option = (name: keyof typeof OPTIONS, value: string | number | undefined) =>
    value ? [`--${name}`, String(value)] : [];
  // The prompt stands last, because nothing after `--` is read as an option. Without that mark, a
  // prompt such as "--fork" would set the flag.
  return [
    "--stream-json",
    ...option("cwd", input.workspaceIsDefault ? undefined : input.workspace),
    ...option("session", input.sessionId),
    ...option("resume", input.resume),
    ...(input.fork ? ["--fork"] : []),
    ...option("model", input.model),
    ...option("command", input.command),
    ...option("timeout", input.timeoutMs),
    ...option("max-turns", input.maxTurns),
    ...option("allowed-tools", input.allowedTools?.join(",")),
    ...option("denied-tools", input.deniedTools?.join(",")),
    ...(input.prompt.startsWith("-") ? ["--"] : []),
    ...(input.prompt ? [input.prompt] : []),
  ];
}

export interface CommandLine {
  readonly run: UnattendedRun;
  readonly streamsJson: boolean;
  readonly wantsHelp: boolean;
}

/** Throws with a sentence that says what is wrong. */
export function readCommandLine(args: string[], env: NodeJS.ProcessEnv): CommandLine {
  const { values, positionals } = parseArgs({ args, options: OPTIONS, allowPositionals: true });
  // Nine digits at most: 999999999 still fits the 32-bit delay of a Node timer. An absent option
  // gives 0, while "1.5", "1e3" and an empty text are refused.
  const count = (name: "timeout" | "max-turns") => {
    const value = values[name];
    if (value !== undefined && !/^\d{1,9}$/.test(value)) throw new Error(`--${name} takes a whole number.`);
    return Number(value ?? 0);
  };
  // Without `--cwd` the workspace is the current folder, marked as a default that nobody chose.
  // Unquoted words become one prompt, and `--session` wins over `--resume`.
  const run: UnattendedRun = {
    workspace: path.resolve(values.cwd ?? ""),
    ...(!values.cwd && { workspaceIsDefault: true }),
    prompt: positionals.join(" ").trim(),
    sessionId: values.session || values.resume,
    fork: values.fork,
    model: values.model,
    command: values.command,
    permissionMode: env[PERMISSION_MODE_VARIABLE],
    timeoutMs: count("timeout"),
    maxTurns: count("max-turns"),
    allowedTools: values["allowed-tools"]?.split(","),
    deniedTools: values["denied-tools"]?.split(","),
  };
  const wantsHelp = values.help === true;
  // A command or a conversation is enough without a prompt, and a call for help needs none of
  // them.
  if (!wantsHelp && !run.prompt && !run.command && !run.sessionId) throw new Error("A prompt is missing.");
  return { run, streamsJson: values["stream-json"] === true, wantsHelp };
}
