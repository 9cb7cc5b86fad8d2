/* The program of a worker thread: it does one job, answers, and ends. What it throws is the thread's error. */

import { parentPort, workerData } from "node:worker_threads";
import { autoIndexChangedFiles, reconcileWorkspaceIndex, retrieveWorkspaceContext } from "./auto-index.ts";
import { indexPath } from "./evidence-index.ts";

const JOBS = { autoIndexChangedFiles, reconcileWorkspaceIndex, retrieveWorkspaceContext, indexPath };

export type IndexJobs = typeof JOBS;

const { job, input } = workerData as { job: keyof IndexJobs; input: never };
parentPort?.postMessage(await JOBS[job](input));
