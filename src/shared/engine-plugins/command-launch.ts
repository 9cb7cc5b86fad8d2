/** How far a command gets that runs without the user's word, or with it. */
export type CommandReach =
  /** No network, and only the workspace and the temp folders can be changed. */
  | "confined"
  /** Everything but the disks themselves. */
  | "no_disks"
  | "free";

/** How the host has a command started. */
export interface CommandLaunch {
  /** The program and arguments through which it is started; none when nothing holds it. */
  readonly through: readonly string[];
  /** Other programs' sockets, which `through` hides. One that is gone by then would keep the command from starting. */
  readonly sockets?: readonly string[];
  /** Those of these words that lead into the network of the confined commands. */
  readonly enterNetwork: readonly string[];
  /** The shell that runs command lines; empty where the engine and the jobs choose their own. */
  readonly shell: string;
  /** Of the variables that hold keys, it gets those whose names begin with one of these. */
  readonly keys: readonly string[];
  readonly variables: Readonly<Record<string, string>>;
  /** All that it prints comes from the web, so the addresses in there are not the assistant's own. */
  readonly printsOnlyWeb?: boolean;
  /** Its exit code 1 says "nothing found" or "not the same", and is no failure. */
  readonly answersByExitCode?: boolean;
  /** What the model is told when the command fails, so that it can ask for more. */
  readonly note?: string;
}

/** The environment variable in which the launcher of the engine's shell finds what it is to do. */
export const LAUNCH_VARIABLE = "TOVIX_COMMAND_LAUNCH";

/** The member of a background job's arguments that holds its `CommandLaunch` as JSON. */
export const LAUNCH_ARGUMENT = "launch";

/** Set before a command to a folder, this asks the user to let it change files there. */
export const ASK_VARIABLE = "TOVIX_ASK";
/** Written before a command, this asks the user to let it run with network and disk. */
export const MORE_REACH = `${ASK_VARIABLE}=1`;

/** All that the engine's environment holds beyond the system's own comes from the application. */
const KEY_NAME = /KEY$|KEY_ID$|TOKEN$|SECRET$|PASSWORD$|CREDENTIALS?$/i;

/** The variables that a command does not get. */
export function withheldFrom({ keys }: CommandLaunch, names: readonly string[]): string[] {
  return names.filter(
    (name) =>
      /^\w+$/.test(name) &&
      (name.startsWith("OPENCODE_") || KEY_NAME.test(name)) &&
      !keys.some((start) => name.startsWith(start)),
  );
}

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

/** A line that sets variables; empty for none. */
export function exportLine(variables: Readonly<Record<string, string>>): string {
  const set = Object.entries(variables).filter(([name]) => /^[a-z_]\w*$/i.test(name));
  return set.length ? `export ${set.map(([name, value]) => `${name}=${quoted(value)}`).join(" ")}` : "";
}

/** Words for `bwrap`, in place of which the command finds an empty file. */
export const hiding = (socket: string): string[] => ["--ro-bind", "/dev/null", socket];

/** The text that the launcher evaluates; its own arguments go to the shell. */
export function launchScript(launch: CommandLaunch, names: readonly string[]): string {
  const withheld = withheldFrom(launch, names);
  const { through, shell, sockets = [] } = launch;
  const prepare = [...(withheld.length ? [`unset ${withheld.join(" ")}`] : []), exportLine(launch.variables)];
  if (sockets.length === 0)
    return [...prepare, `exec ${[...through, shell].map(quoted).join(" ")} "$@"`].join("\n");
  // The words for the sockets stand before the last of `through`, which ends the options.
  const [options, end] = [through.slice(0, -1), through.slice(-1)];
  return [
    ...prepare,
    `set -- ${[...end, shell].map(quoted).join(" ")} "$@"`,
    ...sockets.map(
      (socket) => `[ -S ${quoted(socket)} ] && set -- ${hiding(socket).map(quoted).join(" ")} "$@"`,
    ),
    `set -- ${options.map(quoted).join(" ")} --json-status-fd 8 "$@"`,
    // The command ends with the engine, also through a shell that waits for it. Older programs cannot see to that.
    'setpriv --pdeathsig KILL true 2>/dev/null && status=$(mktemp -u) && mkfifo -m 600 "$status" &&',
    `exec setpriv --pdeathsig KILL /bin/sh -c ${quoted(START_TWICE)} "$status" "$@"`,
    'exec "$@" 8>/dev/null',
  ].join("\n");
}

/**
 * A socket that vanishes just before it is hidden keeps `bwrap` from starting the command. It then ends with 1, and
 * reports no exit code of the command, which is started once more without that socket. Whatever has run is never run
 * again, also on a full disk: the report comes through a pipe.
 */
const START_TWICE = `exec 8<>"$0"
rm -f "$0"
"$@"
code=$?
echo ended >&8
ran=
while read -r line <&8 && [ "$line" != ended ]; do
  case $line in *exit-code*) ran=1 ;; esac
done
if [ -n "$ran" ] || [ "$code" != 1 ]; then exit "$code"; fi
echo "The command is started again." >&2
left=$#
while [ "$left" -gt 0 ]; do
  if [ "$1 $2" = "${hiding("").join(" ").trim()}" ] && [ ! -e "$3" ]; then
    shift 3
    left=$((left - 3))
  else
    set -- "$@" "$1"
    shift
    left=$((left - 1))
  fi
done
exec "$@"`;
