import { parseUrl } from "../../shared/addresses/index.ts";
import { clamp } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { hideAddressSecrets } from "./address-secrets.ts";
import { formatBytes } from "./byte-sizes.ts";
import type { WorkProgress } from "./types.ts";
import { inferWorkProgressLine } from "./work-progress-lines.ts";

/** Skills and jobs write it before one JSON object to say how far they are. */
export const PROGRESS_MARKER = "[tovix-progress]";

/** The object that a marker line carries, or null. */
export function parseWorkProgressLine(line: string): WorkProgress | null {
  const start = line.indexOf(PROGRESS_MARKER);
  if (start < 0) return null;
  try {
    const value: unknown = JSON.parse(line.slice(start + PROGRESS_MARKER.length));
    return isPlainRecord(value) ? withoutSecrets(value) : null;
  } catch {
    return null;
  }
}

function withoutSecrets(progress: WorkProgress): WorkProgress {
  return Object.fromEntries(
    Object.entries(progress).map(([name, value]) => [
      name,
      typeof value === "string" ? hideAddressSecrets(value) : value,
    ]),
  );
}

/** What the last line that speaks of progress says. Progress bars are redrawn with a lone carriage return. */
export function latestWorkProgress(output: string, { infers = true } = {}): WorkProgress | null {
  const lines = output.split(/\r\n|\n|\r/);
  for (let index = lines.length - 1; index >= 0; index -= 1) {
    const line = lines[index] ?? "";
    const progress = parseWorkProgressLine(line) ?? (infers ? inferWorkProgressLine(line) : null);
    if (progress) return progress;
  }
  return null;
}

/** The members that are shown, each with the other names under which skills write it. */
const NAMES = {
  detail: ["detail", "message"],
  label: ["label", "title", "name"],
  current: ["current", "done", "pageIndex", "pages"],
  total: ["total", "max", "maxPages"],
  percent: ["percent", "value"],
  writtenBytes: ["writtenBytes", "currentBytes", "bytesDone"],
  totalBytes: ["totalBytes", "bytesTotal"],
  speed: ["speedBytesPerSecond", "bytesPerSecond"],
  eta: ["eta"],
  queued: ["queued"],
  status: ["status", "event"],
  path: ["path", "url", "fromUrl"],
} as const;

function readMember(progress: WorkProgress, member: keyof typeof NAMES): string | number | null {
  for (const name of NAMES[member]) {
    const value = progress[name];
    if (typeof value === "number" ? Number.isFinite(value) : typeof value === "string" && value.trim())
      return value as string | number;
  }
  return null;
}

/** One line for the process panel: "Download: 42% · 1.0 MB / 2.5 MB". */
export function formatWorkProgressDetail(progress: WorkProgress): string {
  const text = (member: keyof typeof NAMES) => String(readMember(progress, member) ?? "").trim();
  const number = (member: keyof typeof NAMES) => {
    const value = Number(readMember(progress, member) ?? Number.NaN);
    return Number.isNaN(value) ? null : value;
  };
  const detail = text("detail");
  if (detail) return detail;

  const [written, total] = [formatBytes(number("writtenBytes")), formatBytes(number("totalBytes"))];
  const [current, count] = [text("current"), text("total")];
  const speed = formatBytes(number("speed"));
  const [eta, queued] = [text("eta"), text("queued")];
  const signals = [
    written && total && `${written} / ${total}`,
    (current || count) && `${current || "?"}/${count || "?"}`,
    speed && `${speed}/s`,
    eta && `ETA ${eta}`,
    queued && `queued ${queued}`,
    text("status"),
    compactPathLike(text("path")),
  ].filter(Boolean);
  const percent = number("percent");
  // A bare 0 % says nothing that the label doesn't.
  const isTelling = percent !== null && (percent > 0 || signals.length > 0);
  const pieces = isTelling ? [`${Math.round(clamp(percent, 0, 100))}%`, ...signals] : signals;
  const label = text("label") || "work";
  return pieces.length ? `${label}: ${pieces.join(" · ")}` : label;
}

/** An address without its host, or a path, in at most `limit` characters: the end tells the most. */
export function compactPathLike(location: string, limit = 72): string {
  const trimmed = location.trim();
  const address = parseUrl(trimmed);
  const text = address ? `${address.pathname || "/"}${address.search}` : trimmed;
  return text.length > limit ? `...${text.slice(3 - limit)}` : text;
}
