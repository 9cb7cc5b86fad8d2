/**
 * The shell runs this before a command line. At the end it tells which steps have failed on the way: a shell answers with the
 * exit code of the last one alone, and a commit that a hook has refused without a word would pass for done.
 *
 * The codes within a pipe are forgotten with the next step, so they are noted before each step, in functions and brackets too.
 * While the shell starts the parts of a pipe, they still are those of an earlier one. It then holds the new one open at its first
 * free places: with both ends before the first part, with one before the last. Brackets can tell of theirs only through a file.
 *
 * For the line all stays as it was: `$?`, `PIPESTATUS`, and `$_` as in "mkdir out && cd $_". What its `set -x` shows has nothing of
 * this, and no failure in here ends it after `set -e`.
 */
export const TELL_FAILED_STEPS = `tovix_failed=() tovix_codes= tovix_parts=() tovix_next= tovix_job= tovix_shell=0
tovix_file=\${TMPDIR:-/tmp}/.tovix-$$-$RANDOM$RANDOM tovix_free=()
for tovix_place in /dev/fd/{3..9}; do [ -e "$tovix_place" ] || tovix_free+=("$tovix_place"); done
tovix_in=\${tovix_free[0]} tovix_out=\${tovix_free[1]}
tovix_step() {
  [ "$tovix_next" != trap ] || tovix_keep_end
  if [[ ! $tovix_next || $tovix_in -ef $tovix_out || ! ( -p $tovix_in || -p $tovix_out ) ]]; then
    tovix_ended "$@"
    tovix_codes=$* tovix_parts=()
  fi
  tovix_next=
  case $BASH_COMMAND in
    # Functions would take over these of the line.
    trap*RETURN* | trap*DEBUG*) tovix_follow= ;;
    trap*) if [ "$BASH_SUBSHELL" = 0 ]; then tovix_next=trap; else tovix_shell=$BASH_SUBSHELL; fi ;;
  esac
  [[ -p $tovix_in || -p $tovix_out ]] || return
  [[ ! -p $tovix_in || ! -p $tovix_out ]] || tovix_next=part
  [ "\${#tovix_parts[@]}" != 0 ] || tovix_job=\${!-}
  # The first line of a step says which one it was.
  tovix_parts+=("\${BASH_COMMAND%%$'\\n'*}")
  [ "$BASH_SUBSHELL" = "$tovix_shell" ] || tovix_watch_end
}
tovix_ended() {
  local name count=\${#tovix_parts[@]}
  # Without parts it was one of brackets alone, or has been told. One in the background leaves no codes.
  if [ "$count" = 0 ]; then [ "$*" != "$tovix_codes" ]; else [ "$tovix_job" = "\${!-}" ]; fi || return
  [ "$count" = $# ] || tovix_parts=() count=$#
  while [ $# -gt 1 ]; do
    name=\${tovix_parts[count - $#]-}
    # Whoever writes into a pipe that wants no more is ended with 141.
    case $1 in 0 | 141) ;; *) echo "[exit code $1\${name:+:} \${name:-before a pipe}]" >>"$tovix_file" ;; esac
    shift
  done
}
# Brackets end with a step only where they have a trap for it. In the background, where an interrupt is ignored, it would keep
# their last program from taking the place of the shell, and "kill $!" from reaching it.
tovix_watch_end() {
  local key ignored
  tovix_shell=$BASH_SUBSHELL
  while read -r key ignored && [ "$key" != SigIgn: ]; do :; done </proc/self/status
  [[ $ignored != *[014589cd] ]] || trap '{ :; } 2>/dev/null' EXIT
}
tovix_end='{ tovix_tell "$?" >&9 || :; } 9>&2 2>/dev/null'
# After a trap that the line has set for its end.
tovix_keep_end() {
  local own
  eval "own=($(trap -p EXIT))"
  case \${own[2]-} in *tovix_tell*) ;; *) trap "\${own[2]-}"$'\\n'"$tovix_end" EXIT ;; esac
}
tovix_tell() {
  trap - DEBUG
  local step count=\${#tovix_failed[@]}
  # The code of the last one stands with the result already.
  [ "$count" = 0 ] || case \${tovix_failed[count - 1]} in "[exit code $1:"*) unset "tovix_failed[count - 1]" ;; esac
  if [ -e "$tovix_file" ]; then
    # A pipe in a loop is named once.
    while read -r step; do
      case \${tovix_failed[*]-} in *"$step"*) ;; *) tovix_failed+=("$step") ;; esac
    done <"$tovix_file"
    # The line may have changed where programs are found.
    command -p rm -f "$tovix_file"
  fi
  count=\${#tovix_failed[@]}
  # What was printed before may lack its line end.
  [ "$count" = 0 ] || printf '%s\\n' '' "\${tovix_failed[@]:0:5}"
  [ "$count" -le 5 ] || echo "[$((count - 5)) more steps failed]"
  ! declare -F tovix_left >/dev/null || tovix_left
}
trap '{ tovix_failed+=("[exit code $?: \${BASH_COMMAND%%$'"'\\n'"'*}]"); } 2>/dev/null' ERR
trap "$tovix_end" EXIT
# A function with a pipe ends with a step of its own.
tovix_follow='set -T; trap "{ :; } 2>/dev/null" RETURN'
tovix_look='set +T; tovix_step "\${tovix_now[@]}" || :; eval "$tovix_follow"'
trap '{ tovix_last=$_ tovix_now=("\${PIPESTATUS[@]}")
[[ ! $tovix_next\${tovix_now[1]-} && ! -p $tovix_in && $BASH_COMMAND != trap* ]] || eval "$tovix_look"
: "$tovix_last"; } 2>/dev/null' DEBUG
set -T`;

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
