import { type JobLogs, logSize, readRange } from "../../process-jobs/index.ts";
import type { LogsInput } from "./inputs.ts";

export const logSizes = ({ stdoutPath, stderrPath }: JobLogs) => ({
  stdoutBytes: logSize(stdoutPath),
  stderrBytes: logSize(stderrPath),
});

export const logReads = ({ stdoutPath, stderrPath }: JobLogs, input: LogsInput) => ({
  stdout: readRange(stdoutPath, { offset: input.stdoutOffset, tailBytes: input.tailBytes }),
  stderr: readRange(stderrPath, { offset: input.stderrOffset, tailBytes: input.tailBytes }),
});
