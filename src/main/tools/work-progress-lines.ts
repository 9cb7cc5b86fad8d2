import { clamp } from "../../shared/values/index.ts";
import { parseBytes } from "./byte-sizes.ts";
import type { WorkProgress } from "./types.ts";

const SIZE = String.raw`\d+(?:\.\d+)?(?:[KMGT]i?B|B)`;
const SIZE_PAIR = new RegExp(`(${SIZE})/(${SIZE})`, "i");
/** No tool draws a longer progress bar; what is longer is data. */
const LONGEST_LINE = 4000;
const DOWNLOAD = { domain: "download", phase: "downloading", label: "Download" } as const;

/** Progress as transfer tools print it, or as any line with a percentage and a word about transfers. */
export function inferWorkProgressLine(line: string): WorkProgress | null {
  if (line.length > LONGEST_LINE) return null;
  return (
    inferAria2ProgressLine(line) ??
    inferCurlProgressLine(line) ??
    inferWgetProgressLine(line) ??
    inferGenericProgressLine(line)
  );
}

/** `[#2089b0 400.0KiB/33.2MiB(1%) CN:1 DL:115.7KiB ETA:4m51s]` */
function inferAria2ProgressLine(line: string): WorkProgress | null {
  if (!line.includes("[#") || !/\b[DU]L:/i.test(line)) return null;
  const percent = /\((\d+(?:\.\d+)?)%\)/.exec(line)?.[1];
  const sizes = SIZE_PAIR.exec(line);
  if (percent === undefined && !sizes) return null;
  return {
    source: "aria2",
    ...DOWNLOAD,
    percent: percent === undefined ? null : clamp(Number(percent), 0, 100),
    writtenBytes: parseBytes(sizes?.[1]),
    totalBytes: parseBytes(sizes?.[2]),
    speedBytesPerSecond: parseBytes(/\bDL:([\d.]+[a-z]*)/i.exec(line)?.[1]),
    eta: /\bETA:([^\s\]]+)/i.exec(line)?.[1] ?? "",
  };
}

const AMOUNT = /^\d+(?:\.\d+)?[a-z]?$/i;
const TIME = /^\d+:\d{2}(?::\d{2})?$/;

/** The meter's columns: % of all, total, % received, received, % sent, sent, speeds, times, current speed. */
function inferCurlProgressLine(line: string): WorkProgress | null {
  const trimmed = line.trim();
  if (!trimmed || trimmed.startsWith("% Total") || trimmed.startsWith("Dload")) return null;
  const fields = trimmed.split(/\s+/, 20);
  const [amounts, times] = [fields.slice(0, 8), fields.slice(8)];
  if (!amounts.every((field) => AMOUNT.test(field)) || !times.some((field) => TIME.test(field))) return null;
  const percent = [fields[2], fields[0]].map(Number).find((value) => !Number.isNaN(value));
  const writtenBytes = parseBytes(fields[3]) || null;
  if (percent === undefined && writtenBytes === null) return null;
  return {
    source: "curl",
    ...DOWNLOAD,
    percent: percent === undefined ? null : clamp(percent, 0, 100),
    writtenBytes,
    totalBytes: parseBytes(fields[1]) || null,
    speedBytesPerSecond: parseBytes(fields.at(-1)) || null,
  };
}

function firstPercent(line: string): number | null {
  const percent = /(\d{1,3}(?:\.\d+)?)%/.exec(line)?.[1];
  return percent === undefined ? null : clamp(Number(percent), 0, 100);
}

/** `50K .......... .......... 12% 1.2M 3s`: without the size, dots are those of a test runner. */
function inferWgetProgressLine(line: string): WorkProgress | null {
  const percent = firstPercent(line);
  if (percent === null || !/wget|^\s*\d+[KMG]\s+\.{5}|\[[=> .]*\]|\b[KMG]i?B\/s\b|\bETA\b/i.test(line))
    return null;
  const speed = /(\d+(?:\.\d+)?[KMGT]?i?B?)\/s/i.exec(line)?.[1];
  return { source: "wget", ...DOWNLOAD, percent, speedBytesPerSecond: parseBytes(speed) };
}

const TRANSFER_WORD =
  /download|upload|transfer|install|extract|verify|curl|wget|rsync|rclone|scp|[mk]i?b\/s|\beta\b/i;

function inferGenericProgressLine(line: string): WorkProgress | null {
  const percent = firstPercent(line);
  if (percent === null || !TRANSFER_WORD.test(line)) return null;
  return /upload/i.test(line)
    ? { source: "generic", domain: "upload", phase: "uploading", label: "Upload", percent }
    : { source: "generic", domain: "work", phase: "running", label: "Progress", percent };
}
