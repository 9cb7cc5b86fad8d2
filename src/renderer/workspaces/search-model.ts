import { forFinding, holds } from "../../shared/values/index.ts";
import type { ProjectSummary } from "../base/index.ts";

/** What the order of conversations rests on. */
export interface Dated {
  createdAt?: unknown;
  updatedAt?: unknown;
}

type RelativeUnit = "second" | "minute" | "hour" | "day" | "month" | "year";

/** A distance in time as `Intl.RelativeTimeFormat` takes it: negative for the past. */
export interface RelativeTime {
  value: number;
  unit: RelativeUnit;
}

export interface WorkspaceTargets<Workspace extends ProjectSummary = ProjectSummary> {
  workspaces: Workspace[];
  sessions: { project: Workspace; session: Workspace["sessions"][number] }[];
}

const DEFAULT_RECENT_LIMIT = 3;
const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const MONTH_MS = 30 * DAY_MS;
const YEAR_MS = 365 * DAY_MS;

const ISO_WITH_TIMEZONE_PATTERN =
  /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?(?:Z|[+-](\d{2}):(\d{2}))$/i;

function daysInMonth(year: number, month: number): number {
  const isLeap = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0;
  if (month === 2) return isLeap ? 29 : 28;
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}

/** The pattern alone would let through days and hours that do not exist, which dates silently move on. */
function isValidIsoMatch(match: RegExpExecArray): boolean {
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, offsetHour = 0, offsetMinute = 0] =
    match.slice(1).map((digits) => Number(digits ?? 0));
  const isDay = month >= 1 && month <= 12 && day >= 1 && day <= daysInMonth(year, month);
  const isTime = hour <= 23 && minute <= 59 && second <= 59;
  return isDay && isTime && offsetHour <= 23 && offsetMinute <= 59;
}

/** Milliseconds since the epoch, or null for what is no exact point in time. */
export function timestampValue(value: unknown): number | null {
  let time = Number.NaN;
  if (value instanceof Date) time = value.getTime();
  else if (typeof value === "number") time = value;
  else if (typeof value === "string") {
    const text = value.trim();
    const match = ISO_WITH_TIMEZONE_PATTERN.exec(text);
    if (match && isValidIsoMatch(match)) time = Date.parse(text.toUpperCase());
  }
  return Number.isFinite(time) ? time : null;
}

const sessionTime = (session: Dated): number | null =>
  timestampValue(session.updatedAt) ?? timestampValue(session.createdAt);

interface Timed {
  time: number | null;
}

/** Equal times keep the order in which they were listed, since sorting is stable. */
const newestFirst = (a: Timed, b: Timed): number =>
  a.time === null || b.time === null ? Number(a.time === null) - Number(b.time === null) : b.time - a.time;

/** The latest first. What has no readable time stays at the end in its given order. */
export function sortSessionsByRecency<Session extends Dated>(
  sessions: readonly Session[] | null | undefined,
): Session[] {
  return (sessions ?? [])
    .map((item) => ({ item, time: sessionTime(item) }))
    .sort(newestFirst)
    .map(({ item }) => item);
}

export function recentSessions<Session extends Dated>(
  project: { sessions?: readonly Session[] } | null | undefined,
  limit: number = DEFAULT_RECENT_LIMIT,
): Session[] {
  const count = Number.isFinite(limit) ? Math.max(0, Math.floor(limit)) : DEFAULT_RECENT_LIMIT;
  return sortSessionsByRecency(project?.sessions).slice(0, count);
}

export function latestSession<Session extends Dated>(
  project: { sessions?: readonly Session[] } | null | undefined,
): Session | null {
  return recentSessions(project, 1)[0] ?? null;
}

/** Smallest first; `capacity` of one unit make one of the next. */
const UNITS: readonly { unit: RelativeUnit; ms: number; below: number; capacity: number }[] = [
  { unit: "minute", ms: MINUTE_MS, below: HOUR_MS, capacity: 60 },
  { unit: "hour", ms: HOUR_MS, below: DAY_MS, capacity: 24 },
  { unit: "day", ms: DAY_MS, below: MONTH_MS, capacity: 30 },
  { unit: "month", ms: MONTH_MS, below: YEAR_MS, capacity: 12 },
  { unit: "year", ms: YEAR_MS, below: Number.POSITIVE_INFINITY, capacity: Number.POSITIVE_INFINITY },
];

/** Rounded to the nearest unit, and never "60 minutes" or "24 hours": those are one of the next unit. */
export function relativeTimeValue(value: unknown, now: number = Date.now()): RelativeTime | null {
  const time = timestampValue(value);
  if (time === null || !Number.isFinite(now)) return null;
  const distance = Math.abs(time - now);
  if (distance < MINUTE_MS) return { value: 0, unit: "second" };
  const sign = time < now ? -1 : 1;
  const tier = UNITS.findIndex(({ below }) => distance < below);
  const { unit, ms, capacity } = UNITS[tier] ?? { unit: "year", ms: YEAR_MS, capacity: Infinity };
  const magnitude = Math.round(distance / ms);
  const next = UNITS[tier + 1];
  return magnitude >= capacity && next ? { value: sign, unit: next.unit } : { value: sign * magnitude, unit };
}

export function sessionRelativeValue(session: Dated, now: number = Date.now()): RelativeTime | null {
  return relativeTimeValue(session.updatedAt, now) ?? relativeTimeValue(session.createdAt, now);
}

/** Workspaces by name and path in their order, and conversations by title, the latest first. */
export function searchWorkspaceTargets<Workspace extends ProjectSummary>(
  projects: readonly Workspace[] | null | undefined,
  query: string | null | undefined,
): WorkspaceTargets<Workspace> {
  const needle = forFinding((query ?? "").trim());
  if (!needle) return { workspaces: [], sessions: [] };
  const has = (text: string) => holds(forFinding(text), needle);
  const all = projects ?? [];
  const sessions = all.flatMap((project) =>
    (project.sessions ?? [])
      .filter((session) => has(session.title ?? ""))
      .map((session) => ({ item: { project, session }, time: sessionTime(session) })),
  );
  return {
    workspaces: all.filter(({ name, path }) => has(`${name ?? ""} ${path ?? ""}`)),
    sessions: sessions.sort(newestFirst).map(({ item }) => item),
  };
}
