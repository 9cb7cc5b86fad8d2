/**
 * The shell runs this before a command line. At the end it tells which steps have failed on the way: a shell answers with the
 * exit code of the last one alone, and a commit that a hook has refused without a word would pass for done.
 */
export const TELL_FAILED_STEPS = [
  "tovix_failed=()",
  // The first line of a step says which one it was. A shell that shows its steps, as after `set -x`, would show these too.
  `trap '{ tovix_failed+=("[exit code $?: \${BASH_COMMAND%%$'"'\\n'"'*}]"); } 2>/dev/null' ERR`,
  `trap '{ tovix_tell "$?" "\${PIPESTATUS[@]}" >&3; } 3>&2 2>/dev/null' EXIT`,
  [
    `tovix_tell() { local count=\${#tovix_failed[@]}`,
    // The code of the last one stands with the result already.
    `[ "$count" = 0 ] || case \${tovix_failed[count - 1]} in "[exit code $1:"*) count=$((count - 1)) ;; esac`,
    `[ "$count" = 0 ] || printf '%s\\n' "\${tovix_failed[@]:0:$((count < 5 ? count : 5))}"`,
    `[ "$count" -le 5 ] || echo "[$((count - 5)) more steps failed]"`,
    `printf %s "\${tovix_noted-}"; shift; tovix_pipe "$@"`,
    `declare -F tovix_left >/dev/null && tovix_left`,
    `}`,
  ].join("; "),
  [
    `tovix_pipe() { [ "\${#tovix_piped[@]}" = $# ] || tovix_piped=()`,
    // Whoever writes into a pipe that wants no more is ended with 141.
    `while [ $# -gt 1 ]; do case $1 in 0 | 141) ;; *) echo "[exit code $1\${tovix_piped:+:} \${tovix_piped:-before a pipe}]" ;; esac`,
    `shift; tovix_piped=("\${tovix_piped[@]:1}"); done`,
    `}`,
  ].join("; "),
].join("; ");

/**
 * For a line that goes on behind a pipe: the shell forgets its exit codes with the next step, so they are noted before each.
 * While a pipe begins, those of the one before still stand there: they are new where they have changed, or where all steps of a
 * pipe that the host has read have begun since. Only these are named, since the shell tells nothing of steps in brackets. At the end
 * `$_` is what it was, as in "mkdir out && cd $_".
 */
export const NOTE_PIPES = `tovix_noted= tovix_next= tovix_step= tovix_codes= tovix_steps=()
tovix_note() {
  tovix_last=$1
  shift
  local codes="\${*:2}" count=$(($# - 1)) names= step told
  # Our other traps come here too, with the step before them. The pipe at the end is told there, and stays in tovix_next.
  [ "$1 $codes" != "$tovix_step $tovix_codes" ] || return 0
  tovix_noted+=$tovix_next tovix_next=
  if [ "$count" -gt 1 ]; then
    local tovix_piped=("\${tovix_steps[@]: -count}")
    for step in "\${tovix_piped[@]-}"; do names+="|\${step%% *}"; done
    case " $tovix_pipes " in *" \${names:1} "*) ;; *) tovix_piped=() ;; esac
    if [ "\${#tovix_piped[@]}" != 0 ] || [ "$codes" != "$tovix_codes" ]; then
      told=$(tovix_pipe "\${@:2}")
      tovix_next=\${told:+$told$'\\n'} tovix_steps=()
    fi
  fi
  tovix_codes=$codes tovix_step=$1
  tovix_steps+=("\${1%%$'\\n'*}")
}
trap '{ tovix_note "$_" "$BASH_COMMAND" "\${PIPESTATUS[@]}"; } 2>/dev/null; : "$tovix_last"' DEBUG`;

/**
 * For a command with which all ends that it has started: a server that it has left running has answered until then, and would
 * pass for one that stays. What is about to end by itself gets a moment for that.
 */
export const TELL_ENDED_PROGRAMS = `tovix_programs() {
  local file word words own= part=
  left=()
  while IFS= read -r -d '' word; do own+="$word "; done <"/proc/$$/cmdline"
  for file in /proc/[0-9]*/cmdline; do
    words=
    case $file in /proc/1/*|/proc/$$/*) continue ;; esac
    while IFS= read -r -d '' word; do words+="$word "; done <"$file"
    if [ "$words" = "$own" ]; then part='a part of its line'; elif [ "$words" ]; then left+=("\${words:0:80}"); fi
  done
  [ \${#left[@]} -gt 0 ] || [ -z "$part" ] || left=("$part")
}
tovix_left() {
  local left
  tovix_programs
  [ \${#left[@]} = 0 ] || { sleep 0.1; tovix_programs; }
  [ \${#left[@]} = 0 ] || {
    printf '%s\\n' '[Tovix: these were still running, and have ended with the command:' "\${left[@]:0:5}"
    echo 'What is to go on, such as a server, has to be started with the tool job_start.]'
  }
}`;

/**
 * How a step begins that ends with 1 when it has found nothing or a difference, and with another code when it fails. npm fails
 * with 1 too, and says so.
 */
const ASKS = /(?:[efz]?grep|rg|pgrep|diff|cmp|test|\[\[?|git (?:diff|grep)|npm outdated)(?= |$)/;
export const asksByExitCode = (step: string): boolean => new RegExp(`^${ASKS.source}`).test(step);

/** The line of a failed step in what a command has printed. */
export const FAILED_STEP = new RegExp(`^\\[exit code (?!1: ${ASKS.source})\\d+(?::| before a pipe\\])`, "m");
