import { TELL_ENDED_PROGRAMS, TELL_FAILED_STEPS } from "./failed-steps.ts";

/** How far a command gets that runs without the user's word, or with it. */
export type CommandReach =
  /** No network, and only the workspace and the temp folders can be changed. */
  | "confined"
  /** Everything but the disks themselves. */
  | "no_disks"
  | "free";

/** In milliseconds, for the programs that work with documents: they end before the shell tool ends them. */
export const CALL_TIME_VARIABLE = "TOVIX_CALL_TIME_MS";

/** How the host has a command started. */
export interface CommandLaunch {
  /** The program and arguments through which it is started; none when nothing holds it. */
  readonly through: readonly string[];
  /** Other programs' sockets, which `through` hides. Missing where it names nothing that others may remove just then. */
  readonly sockets?: readonly string[];
  /** The words that end a program with whoever started it; missing on older systems. Only beside `sockets`. */
  readonly endWithParent?: readonly string[];
  /** Those of these words that lead into the network of the confined commands. */
  readonly enterNetwork: readonly string[];
  /** The shell that runs command lines; empty where the engine and the jobs choose their own. */
  readonly shell: string;
  /** Of the variables that hold keys, it gets those whose names begin with one of these. */
  readonly keys: readonly string[];
  readonly variables: Readonly<Record<string, string>>;
  /** It may run a program of our skills. Only these find the password of a locked file in what was said. */
  readonly runsOwnProgram?: boolean;
  /** All that it prints comes from the web, so the addresses in there are not the assistant's own. */
  readonly printsOnlyWeb?: boolean;
  /** It prints the same when the model runs it again. */
  readonly onlyReads?: boolean;
  /** Its exit code 1 says "nothing found" or "not the same", and is no failure. */
  readonly answersByExitCode?: boolean;
  /** It reaches no network. */
  readonly isOffline?: boolean;
  /** Outside of the workspace it can change nothing but temp folders. */
  readonly staysInWorkspace?: boolean;
  /** Where other programs of this machine listen, which it neither sees nor reaches. */
  readonly unseenPorts?: readonly number[];
  /** Whatever it leaves running ends with it. */
  readonly endsAll?: boolean;
  /** What the model is told when the command fails, so that it can ask for more. */
  readonly note?: string;
  /** And what else where it had to do with something private. */
  readonly privateNote?: string;
}

/** Stands with the result of a command that reached no network, and so can have sent nothing. No command can write it. */
export const RAN_OFFLINE = "tovixRanOffline";
/** The same for one that could leave files nowhere but in the workspace. */
export const STAYED_IN_WORKSPACE = "tovixStayedInWorkspace";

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

/** Holds what the shell runs before the line, so that a list of what runs shows the line alone. */
const BEGIN_VARIABLE = "TOVIX_BEGIN";

/** A line that sets variables; empty for none. */
export function exportLine(variables: Readonly<Record<string, string>>): string {
  const set = Object.entries(variables).filter(([name]) => /^[a-z_]\w*$/i.test(name));
  return set.length ? `export ${set.map(([name, value]) => `${name}=${quoted(value)}`).join(" ")}` : "";
}

/** For a small shell with the arguments of this one: a line among them gets the beginning, which tells of its failed steps. */
const beginLine = (shell: string, begin: readonly string[]): string => `case $1 in -c | -[!-]*c)
  # Of a line that it can't read, the shell shows all that stands there.
  if ${quoted(shell)} -nc "$2" 2>/dev/null; then
    ${exportLine({ [BEGIN_VARIABLE]: [`unset ${BEGIN_VARIABLE}`, ...begin].join("\n") })}
    option=$1 line=$2
    shift 2
    # On the same line, so that the shell names the right ones in its complaints.
    set -- "$option" 'eval "$${BEGIN_VARIABLE}"; '"$line" "$@"
  fi
esac`;

const isBash = (shell: string) => /(?:^|\/)bash$/.test(shell);

/** The words that start the same program, and have it tell which steps of its line have failed where it is a shell that can. */
export const wordsTellingSteps = ([program = "", ...args]: readonly string[]): string[] =>
  isBash(program)
    ? ["/bin/sh", "-c", `${beginLine(program, [TELL_FAILED_STEPS])}\nexec "$0" "$@"`, program, ...args]
    : [program, ...args];

/** The text that the launcher evaluates; its own arguments go to the shell. */
export function launchScript(launch: CommandLaunch, names: readonly string[]): string {
  const withheld = withheldFrom(launch, names);
  const begin = [...(launch.endsAll ? [TELL_ENDED_PROGRAMS] : []), TELL_FAILED_STEPS];
  return [
    ...(withheld.length ? [`unset ${withheld.join(" ")}`] : []),
    exportLine(launch.variables),
    ...(isBash(launch.shell) ? [beginLine(launch.shell, begin)] : []),
    `exec ${startWords(launch, [launch.shell]).map(quoted).join(" ")} "$@"`,
  ].join("\n");
}

/** The words that start a program in the way that the host has decided on. */
export function startWords(launch: CommandLaunch, program: readonly string[]): string[] {
  const { through, sockets, endWithParent = [] } = launch;
  if (!sockets) return [...through, ...program];
  // `bwrap` ends with the shell that waits for it, and that shell has to end with whoever started it.
  const name = endWithParent.length > 0 ? "held" : "once";
  return [...endWithParent, "/bin/sh", "-c", confineScript(through, sockets), name, ...program];
}

/**
 * In place of each socket the program finds an empty file. One that vanishes just then, or any file of the temp folder,
 * keeps `bwrap` from starting anything, so it is tried again, after a moment: a server that starts anew is not done at once. Its
 * complaint is kept from the program's output; the program itself says first that it runs, and is never run again. Where
 * nothing could end the shell, it is tried once.
 */
function confineScript(through: readonly string[], sockets: readonly string[]): string {
  const [options, end] = [through.slice(0, -1), through.slice(-1)];
  const hide = (socket: string) =>
    `[ -S ${quoted(socket)} ] && set -- --ro-bind /dev/null ${quoted(socket)} "$@"`;
  return `confine() {
set -- ${end.map(quoted).join(" ")} "$@"
${sockets.map(hide).join("\n")}
exec ${options.map(quoted).join(" ")} "$@"
}
[ "$0" = held ] || confine "$@"
exec 7>&1 8>&2
for pause in 0 0.1 0.2 0.2 0; do
  said=$(confine /bin/sh -c 'echo runs >&2; exec 2>&8 8>&-; exec "$@"' sh "$@" 2>&1 >&7 7>&-)
  code=$?
  case $said in *runs) exit "$code" ;; esac
  [ "$code" = 1 ] || break
  sleep "$pause"
done
echo "$said" >&2
exit "$code"`;
}
