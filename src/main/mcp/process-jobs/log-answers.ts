import { type JobLogs, logSize, readRange } from "../../process-jobs/index.ts";
import type { LogsInput } from "./inputs.ts";

/** The guard against large outputs cuts an answer of 32,000 characters in the middle, and the rest is no JSON. */
const MAX_LOG_CHARS = 24_000;

export const logSizes = ({ stdoutPath, stderrPath }: JobLogs) => ({
  stdoutBytes: logSize(stdoutPath),
  stderrBytes: logSize(stderrPath),
});

/** As much of what was asked for as one answer holds. */
export function logReads({ stdoutPath, stderrPath }: JobLogs, input: LogsInput) {
  const { stdoutOffset, stderrOffset, tailBytes = MAX_LOG_CHARS } = input;
  for (let maxBytes = MAX_LOG_CHARS; ; maxBytes = Math.floor(maxBytes / 2)) {
    const bounds = { maxBytes, tailBytes: Math.min(tailBytes, maxBytes) };
    const reads = {
      stdout: readRange(stdoutPath, { ...bounds, offset: stdoutOffset }),
      stderr: readRange(stderrPath, { ...bounds, offset: stderrOffset }),
    };
    // Quotes and control characters need more room than they take in the log.
    if (maxBytes < 100 || JSON.stringify([reads.stdout.text, reads.stderr.text]).length <= MAX_LOG_CHARS)
      return reads;
  }
}
