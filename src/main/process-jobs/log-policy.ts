import { closeSync, ftruncateSync, openSync, readSync, writeSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { logSize } from "./job-logs.ts";

const MIB = 1024 * 1024;
const DEFAULT_MAX_LOG_BYTES = 32 * MIB;
const DEFAULT_RETAIN_LOG_BYTES = 4 * MIB;
const LOG_NAME = /\.std(?:out|err)\.log$/;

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
    writeSync(descriptor, tail, 0, byteSize, 0);
    ftruncateSync(descriptor, byteSize);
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

/** One after another: there may be ten thousand. A folder or a file that is gone counts for nothing. */
async function listLogs(folder: string) {
  const logs: { file: string; size: number; mtimeMs: number }[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    if (!LOG_NAME.test(name)) continue;
    const file = path.join(folder, name);
    const stats = await stat(file).catch(() => null);
    if (stats) logs.push({ file, size: stats.size, mtimeMs: stats.mtimeMs });
  }
  return logs;
}
