/*
 * Reads the two logs of a job by byte position, so that a reader can go on where its last read
 * ended. `readRange` chooses the window and reads it, and `shownText` decodes it with a notice in
 * place of each withheld span it meets. A failed read gives empty text and the cause in `error`,
 * which `logTails` drops.
 */
import { closeSync, fstatSync, openSync, readSync, statSync } from "node:fs";
import { errorMessage } from "../base/index.ts";
import { latestWorkProgress, type WorkProgress } from "../tools/index.ts";
import { type LogMarks, readLogMarks } from "./log-marks.ts";

const DEFAULT_LOG_TAIL_BYTES = 65_536;
export const MAX_LOG_READ_BYTES = 1_000_000;

export interface JobLogs {
  readonly stdoutPath: string;
  readonly stderrPath: string;
}

export interface LogRead {
  readonly path: string;
  /**
   * May hold notices in place of bytes, so its length does not tell how far the read came;
   * `nextOffset` does.
   */
  readonly text: string;
  readonly offset: number;
  /** Where the next read goes on. */
  readonly nextOffset: number;
  readonly byteSize: number;
  /** A read of the tail left out the beginning. */
  readonly truncated: boolean;
  readonly error?: string;
}

const WITHHELD =
  "\n[Tovix: what the job wrote here is left out. Meanwhile something became private, and the job may have read it before. " +
  "The user can see it in the log. What you need of it, read again where it came from: all that is open can still be read.]\n";

interface LogBounds {
  readonly offset?: number | undefined;
  readonly tailBytes?: number | undefined;
  readonly maxBytes?: number;
  /** Also what may have become private, which the model doesn't get. */
  readonly isWhole?: boolean;
}

/** From `offset` on, or else the tail; at most `maxBytes` either way. */
export function readRange(
  path: string,
  { offset: wanted, tailBytes, maxBytes = MAX_LOG_READ_BYTES, isWhole = false }: LogBounds = {},
): LogRead {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(path, "r");
    const byteSize = fstatSync(descriptor).size;
    // Zero, NaN and a missing value mean the default; a negative number or a fraction below one
    // becomes a single byte.
    const tail = Math.min(maxBytes, Math.max(1, Math.trunc(tailBytes || DEFAULT_LOG_TAIL_BYTES)));
    // A log of 100,000 bytes read with the default tail starts at 34,464. An offset past the end
    // is moved back to the end and reads nothing.
    const offset = Math.min(byteSize, Math.max(0, wanted ?? byteSize - tail));
    // This memory is not cleared, so only the first `length` bytes, those really read, may be
    // decoded.
    const bytes = Buffer.allocUnsafe(Math.min(maxBytes, byteSize - offset));
    const length = readSync(descriptor, bytes, 0, bytes.length, offset);
    const truncated = wanted === undefined && offset > 0;
    return {
      path,
      text: shownText(bytes.subarray(0, length), offset, isWhole ? [] : readLogMarks(path).withheld),
      offset,
      nextOffset: offset + length,
      byteSize,
      truncated,
    };
  } catch (error) {
    return {
      path,
      text: "",
      offset: 0,
      nextOffset: 0,
      byteSize: 0,
      truncated: false,
      error: errorMessage(error),
    };
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/**
 * The spans count from the start of the log and are shifted to the window: at offset 100, a span
 * from 120 to 150 leaves out bytes 20 to 49. They have to come in ascending order, since the text
 * before each is added as it is met.
 */
function shownText(bytes: Buffer, offset: number, withheld: LogMarks["withheld"]): string {
  let text = "";
  let begin = 0;
  for (const [from, to] of withheld.map(([from, to]) => [from - offset, to - offset] as const)) {
    if (to <= begin || from >= bytes.length) continue;
    // A span that began before the window, or overlaps the one before, adds no text ahead of its
    // notice.
    text += bytes.toString("utf8", begin, Math.max(begin, from)) + WITHHELD;
    begin = to;
  }
  // A span may reach beyond the window, and `begin` with it.
  return text + bytes.toString("utf8", Math.min(begin, bytes.length));
}

/** Output first. A missing log reads as empty. */
export const logTails = ({ stdoutPath, stderrPath }: JobLogs, tailBytes?: number): string[] =>
  [stdoutPath, stderrPath].map((file) => readRange(file, { tailBytes }).text);

export const latestProgressIn = (logs: JobLogs): WorkProgress | null =>
  latestWorkProgress(logTails(logs).join("\n"));

/** 0 for a log that cannot be inspected. */
export function logSize(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    return 0;
  }
}
