import { closeSync, ftruncateSync, openSync, readSync, statSync, writeSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { logSize } from "./job-logs.ts";
import { moveLogMarks } from "./log-marks.ts";

const MIB = 1024 * 1024;
const DEFAULT_MAX_LOG_BYTES = 32 * MIB;
const DEFAULT_RETAIN_LOG_BYTES = 4 * MIB;
const LOGS_PER_BATCH = 100;
const LOG_NAME = /\.std(?:out|err)\.log$/;

export interface FoundLog {
  readonly file: string;
  readonly size: number;
  readonly mtimeMs: number;
}

/** Cuts the beginning off a log that is too long. In place, since the job has the file open and appends to it. */
export function enforceLogQuota(
  file: string,
  { maxBytes = DEFAULT_MAX_LOG_BYTES, retainBytes = DEFAULT_RETAIN_LOG_BYTES } = {},
): { rotated: boolean; byteSize: number; droppedBytes?: number } {
  const size = logSize(file);
  if (size <= maxBytes) return { rotated: false, byteSize: size };
  const tail = Buffer.allocUnsafe(Math.min(retainBytes, maxBytes));
  const droppedBytes = size - tail.length;
  const descriptor = openSync(file, "r+");
  try {
    const byteSize = readSync(descriptor, tail, 0, tail.length, droppedBytes);
    // The launcher and the supervisor both do this, and the other was faster.
    if (byteSize < tail.length) return { rotated: false, byteSize: logSize(file) };
    writeSync(descriptor, tail, 0, byteSize, 0);
    ftruncateSync(descriptor, byteSize);
    moveLogMarks(file, droppedBytes);
    return { rotated: true, byteSize, droppedBytes };
  } finally {
    closeSync(descriptor);
  }
}

/** Cuts the logs that were written longest ago to their tails, until all logs of the folder together fit. */
export async function enforceGlobalLogQuota(
  folder: string,
  { maxBytes = 512 * MIB, retainBytes = 64 * 1024 } = {},
): Promise<{ byteSize: number; trimmedFiles: number }> {
  const logs = await listLogs(folder);
  let byteSize = logs.reduce((sum, { size }) => sum + size, 0);
  let trimmedFiles = 0;
  for (const { file } of logs.sort((one, other) => one.mtimeMs - other.mtimeMs)) {
    if (byteSize <= maxBytes) break;
    const { droppedBytes } = enforceLogQuota(file, { maxBytes: retainBytes, retainBytes });
    if (!droppedBytes) continue;
    byteSize -= droppedBytes;
    trimmedFiles += 1;
  }
  return { byteSize, trimmedFiles };
}

/** There may be ten thousand. Small synchronous batches cost far less than a background call for each. */
export async function listLogs(folder: string): Promise<FoundLog[]> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => LOG_NAME.test(name));
  const logs: FoundLog[] = [];
  for (const [index, name] of names.entries()) {
    if (index % LOGS_PER_BATCH === 0) await nextRound();
    const file = path.join(folder, name);
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats) logs.push({ file, size: stats.size, mtimeMs: stats.mtimeMs });
  }
  return logs;
}
