import { fieldsOf, listOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { longTaskDbPath } from "../../config/index.ts";
import {
  childrenOf,
  findJobsAtWork,
  jobFiles,
  jobsDirBeside,
  matchesProcessIdentity,
  processInside,
  readJobRecord,
  wayInto,
} from "../../process-jobs/index.ts";

/**
 * The words that start a program in the network of the confined jobs that have outlived the application, or its engine: the commands
 * find their servers there. Empty when there are none.
 */
export function wayToRunningJobs(): readonly string[] {
  try {
    const jobs = findJobsAtWork(longTaskDbPath());
    return jobs.map(({ id }) => wayToJob(id)).findLast((way) => way.length > 0) ?? [];
  } catch (error) {
    getLogger("confinement").warn("the servers of earlier jobs are out of reach: %s", errorMessage(error));
    return [];
  }
}

function wayToJob(id: string): readonly string[] {
  const { specPath, startMarkerPath } = jobFiles(jobsDirBeside(longTaskDbPath()), id);
  const enter = listOf(fieldsOf(readJobRecord(specPath)?.launch).enterNetwork).map(String);
  const launcher = readJobRecord(startMarkerPath);
  // A job that the user has let out may be in any network.
  if (enter.length === 0 || !launcher || !matchesProcessIdentity(launcher)) return [];
  try {
    const [inside] = childrenOf(Number(launcher.pid)).flatMap((child) => processInside(child) ?? []);
    return inside ? wayInto(inside, enter) : [];
  } catch {
    // It has just ended.
    return [];
  }
}
