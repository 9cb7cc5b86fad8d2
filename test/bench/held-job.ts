import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Step } from "./gateway.ts";

/** A job that ends when the test says so, or when its workspace is removed. */
export function createHeldJob(workspace: string, jobId: string) {
  const [runs, end] = [`${jobId}.runs`, `${jobId}.end`];
  const command = `echo >> ${runs}; until [ -s ${end} ] || [ ! -e ${runs} ]; do sleep 0.1; done; exit $(cat ${end})`;
  const start: Step[] = [
    { tool: "tovix_process_jobs_job_start", input: { jobId, command, replayPolicy: "inspect" } },
  ];
  return {
    /** What the model does to start it. */
    start,
    end: (exitCode: number) => writeFileSync(path.join(workspace, end), String(exitCode)),
    /** How often its command was run. */
    runs: () => readFileSync(path.join(workspace, runs)).length,
  };
}
