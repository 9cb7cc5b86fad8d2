/* Pieces of a text file, each labelled with how much of the file it covers. */

import { decodeText } from "../../base/index.ts";
import {
  confidenceIn,
  countLines,
  extractLineRange,
  isBinary,
  MAX_READ_BYTES,
  readPrefix,
} from "./bounded-reads.ts";
import { type FileIntelligenceFailure, failure } from "./failure.ts";
import { DEFAULT_MAX_TEXT_BYTES, type FileInspection, inspectPath } from "./inspect.ts";

const DEFAULT_MAX_SAMPLE_LINES = 40;

export interface SampleRequest {
  readonly path: string;
  readonly strategy?: "head" | "middle" | "tail";
  readonly lines?: number;
}

/**
 * Lines count from 1, and both ends belong to the range.
 */
export interface ExtractRequest {
  readonly path: string;
  readonly range?: { readonly start: number; readonly end: number };
}

/** A folder answers its inspection. */
export async function samplePath({
  path,
  strategy = "head",
  lines = DEFAULT_MAX_SAMPLE_LINES,
}: SampleRequest) {
  const file = await inspectPath({ path });
  if (!file.ok || file.kind === "directory") return file;
  const refusal = await refuseNonText(file);
  if (refusal) return refusal;
  // Only the middle and the end of a large file are worth counting all its lines.
  const estimated = strategy === "head" && file.byteSize > MAX_READ_BYTES;
  const totalLines = estimated ? (file.lineCount ?? 0) : await countLines(file.sourcePath);
  // Of 100 lines with 40 wanted, 60 are spare: the middle starts at 31 and the tail at 61. A file
  // shorter than the sample has none to spare and starts at 1.
  const spare = Math.max(0, totalLines - lines);
  const start = 1 + { head: 0, middle: Math.floor(spare / 2), tail: spare }[strategy];
  // The end is inclusive, hence the minus one: 40 lines from 31 end at 70.
  const { text, lastLine, truncated } = await extractLineRange(file.sourcePath, start, start + lines - 1);
  return {
    ...(await answerAbout(file, "sampled")),
    rangeType: "lines",
    rangeStart: start,
    rangeEnd: lastLine,
    totalLines,
    ...(estimated && { estimated }),
    ...(truncated && { truncated }),
    text,
    warning: "Sampled evidence is not full-file coverage.",
  };
}

/** Without a range the whole file, unless it is too large for one answer. */
export async function extractPath({ path, range }: ExtractRequest) {
  const file = await inspectPath({ path });
  if (!file.ok) return file;
  const { sourcePath, kind, byteSize } = file;
  if (file.kind === "directory") return failure("RANGE_REQUIRED", { sourcePath, kind });
  const refusal = await refuseNonText(file);
  if (refusal) return refusal;
  if (range) return extractLines(file, range.start, Math.max(range.start, range.end));
  if (byteSize > MAX_READ_BYTES) {
    const message = "Large inputs require an explicit range.";
    return failure("RANGE_REQUIRED", { sourcePath, kind, byteSize, message });
  }
  // The size was checked above, so this prefix is the whole file.
  const text = decodeText(await readPrefix(sourcePath, MAX_READ_BYTES));
  return { ...(await answerAbout(file, "full")), rangeType: "file", rangeStart: 1, rangeEnd: 1, text };
}

async function extractLines(file: FileInspection, start: number, end: number) {
  const { text, lastLine, truncated } = await extractLineRange(file.sourcePath, start, end);
  // Above 256 KiB the lines are not counted to the end, and the answer tells just how far it read.
  // In a smaller file of 10 lines, asking for 50 to 60 gives an empty text with 50 as its end and
  // 10 as the total.
  const extent =
    file.byteSize > DEFAULT_MAX_TEXT_BYTES
      ? { rangeEnd: lastLine, totalLinesSeen: lastLine }
      : { rangeEnd: Math.max(start, lastLine), totalLines: await countLines(file.sourcePath) };
  return {
    ...(await answerAbout(file, "partial")),
    rangeType: "lines",
    rangeStart: start,
    ...extent,
    ...(truncated && { truncated }),
    text,
  };
}

/** The inspection has seen only the file's beginning. */
async function refuseNonText(file: FileInspection): Promise<FileIntelligenceFailure | null> {
  const { sourcePath, kind, byteSize } = file;
  if (kind !== "text") return failure("UNSUPPORTED_BINARY", { sourcePath, kind, byteSize });
  // Looks again for a zero character, now through all of a file up to 1 MiB. A larger one is
  // accepted on what the inspection saw.
  if (byteSize > MAX_READ_BYTES || !isBinary(await readPrefix(sourcePath, MAX_READ_BYTES))) return null;
  return failure("UNSUPPORTED_BINARY", { sourcePath, kind: "binary" });
}

async function answerAbout(
  { sourcePath, sourceType }: FileInspection,
  coverage: "sampled" | "partial" | "full",
) {
  // Judged by the first 256 KiB of the file, not by the piece that is returned.
  const confidence = confidenceIn(await readPrefix(sourcePath, DEFAULT_MAX_TEXT_BYTES));
  return { ok: true, sourcePath, sourceType, coverage, confidence } as const;
}
