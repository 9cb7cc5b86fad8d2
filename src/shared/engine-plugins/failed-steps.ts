/**
 * Goes before a command line, on the same line, so that the shell names the right lines in its complaints. At the end it
 * tells which steps have failed on the way: a shell answers with the exit code of the last one alone, and a commit that a
 * hook has refused without a word would pass for done.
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
    `shift`,
    // Whoever writes into a pipe that wants no more is ended with 141.
    `while [ $# -gt 1 ]; do case $1 in 0 | 141) ;; *) echo "[exit code $1 before a pipe]" ;; esac; shift; done`,
    `}; `,
  ].join("; "),
].join("; ");

/** Such a line in what a command has printed. */
export const FAILED_STEP = /^\[exit code \d+(?::| before a pipe\])/m;
