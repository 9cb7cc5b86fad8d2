/**
 * Appends a fixed section on process jobs to an agent's guide. The heading is both the section's
 * first line and the sign by which a later call sees that the section is there, so applying the
 * function twice gives the same text as once.
 */
const HEADING = "## Process Job Protocol";

/**
 * Each entry becomes one line, and the empty one sets the heading apart from the text. The heading
 * has to stay in this list: without it, every further call would append the section again. Tool
 * names and policy values are plain text here, so a rename elsewhere does not reach them.
 */
const PROTOCOL = [
  HEADING,
  "",
  "The agent runtime stays the engine of record. Process jobs are only the workbench's supervisor for long-lived external processes and measurable long-running local work; they replace neither normal tool execution nor your reasoning.",
  "Do not route short foreground commands through process jobs. Quick read, glob, grep, list, ls, find and search calls, small one-shot shell commands and ordinary verification commands stay on the normal foreground tool path.",
  "For long-running local services, development servers, watchers, or commands that you would otherwise detach (Start-Process, nohup, a trailing &, disown, a new terminal), prefer the `tovix_process_jobs` tools.",
  "Call `job_start` with an explicit `cwd` and, when possible, a health check (process, tcp, http or log), then verify the start-up with `job_status` and `job_logs` before you claim success. Use `job_stop` when the user asks to stop a managed job. When the user waits for a result, start the job with `replayPolicy` inspect: you then get a new turn after its end, in which you report the result. So tell the user that it runs and that you will report, and end your turn; do not wait for it. With never, which suits servers and watchers, nobody is told of the end.",
  'Skills may write one-line JSON progress markers to standard output or standard error: [tovix-progress] {"label":"...","current":1,"total":10,"domain":"..."}. Skills define no progress protocol of their own and need no special case in the host. Observe progress through `job_status` and `job_logs`.',
  "Do not claim that a background service has started unless `job_start` or `job_status` returns a pid together with a passing health signal or clear log evidence. Without a configured health check, say that only process liveness was verified.",
  "When the workbench's process jobs tool is unavailable or fails, fall back to normal foreground shell behaviour without blocking the task, and invent no job status from detached shell text.",
].join("\n");

/** Adds what the agent must know of jobs, unless the guide says it already. */
export function appendProcessJobProtocolGuidance(guide: string): string {
  const text = guide.trim();
  // A guide that mentions the heading anywhere comes back trimmed but otherwise unchanged. For a
  // blank guide the filter drops the empty text, so the result starts with the heading and not
  // with two line breaks.
  return text.includes(HEADING) ? text : [text, PROTOCOL].filter(Boolean).join("\n\n");
}
