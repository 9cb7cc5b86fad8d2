/**
 * Shell commands and tools that need a decision before they run. The engine's configuration asks for them, and
 * the host answers by the conversation's permission mode: both read these lists. "*" stands for any characters.
 */

export const DESTRUCTIVE_BASH: readonly string[] = [
  "rm -rf*",
  "rm -fr*",
  "rm -r *",
  "sudo *",
  "git push*",
  "git reset --hard*",
  "git clean -f*",
  "git stash drop*",
  "git stash clear*",
  // Only where no other branch, tag or stash has the commits.
  "git branch -D*",
  "npm publish*",
  "pnpm publish*",
  "yarn publish*",
  "mkfs*",
  "dd *",
  "shutdown*",
  "reboot*",
  "curl * | sh*",
  "curl * | bash*",
  "wget * | sh*",
  "wget * | bash*",
];

const RISKY_PROGRAMS = new Set(DESTRUCTIVE_BASH.map((pattern) => /^\w+/.exec(pattern)?.[0]));

/** Whether a pattern is about this program: "mkfs.ext4" is one, "reboot-notes.sh" is not. */
export const isRiskyProgram = (program: string): boolean => RISKY_PROGRAMS.has(program.split(".")[0]);

/** What nothing brings back: the root or home folder wiped, raw writes to a disk. */
export const CATASTROPHIC_BASH: readonly string[] = [
  "rm -rf /*",
  "rm -fr /*",
  "rm -rf ~*",
  "rm -rf ~/*",
  "rm -rf $HOME*",
  "mkfs*",
  "dd *of=/dev*",
];

/** Tools of our tool servers that run a command like the shell does, by the engine's full name. */
export const COMMAND_TOOLS: readonly string[] = [
  "tovix_process_jobs_job_start",
  // The same tool under the short name for gateways that limit the length of names.
  "tovix_pj_job_start",
];

/** Every tool that runs a command. */
export const SHELL_TOOLS: readonly string[] = ["bash", ...COMMAND_TOOLS];

/** Not a tool: the question whether the model may see the passwords and keys in the result of one. */
export const SHOWS_SECRETS = "show_secrets";

/** Not a tool either: the question whether the conversation may have a copy of a private file. */
export const READS_PRIVATE = "read_private";
/** And whether it may know the names in a private folder. */
export const LISTS_PRIVATE = "list_private";
/** And whether it may know what the tasks of other conversations tell of private files. */
export const TELLS_TASKS = "tell_private_tasks";
/** And the same of a mail that another one has sent. */
export const TELLS_MAIL = "tell_private_mail";

/** Tools of our tool servers that send something to other people in the user's name. */
export const SENDING_TOOLS: readonly string[] = ["mail_send_mail"];
