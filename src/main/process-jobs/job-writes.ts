import { readFileSync } from "node:fs";
import { childrenOf } from "./job-network.ts";

const WRITTEN = /^wchar: (\d+)$/m;

/**
 * How many bytes the processes below a job's launcher have written so far, to files and elsewhere. What has ended is counted with
 * its parent. Infinite where the system does not tell.
 */
export function bytesWrittenBelow(launcher: number | null): number {
  const writtenBy = (pid: number): number => {
    const [, written = "Infinity"] = WRITTEN.exec(readFileSync(`/proc/${pid}/io`, "utf8")) ?? [];
    return Number(written) + sumOfChildren(pid);
  };
  const sumOfChildren = (pid: number) => childrenOf(pid).reduce((sum, child) => sum + writtenBy(child), 0);
  try {
    return launcher ? sumOfChildren(launcher) : Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}
