const JOB_TOOLS = ["job_start", "job_status", "job_logs", "job_stop", "job_list"] as const;

export type JobTool = (typeof JOB_TOOLS)[number];

/** Which tool of background jobs the engine means by a name, under the server's long key or its short one. */
export const jobToolOf = (name: string): JobTool | undefined =>
  JOB_TOOLS.find((tool) => name === `tovix_process_jobs_${tool}` || name === `tovix_pj_${tool}`);
