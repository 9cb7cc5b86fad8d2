import { normalizeScheduleSpec } from "../../../shared/calendar/index.ts";
import type { ScheduleSpec, TimeOfDay } from "../../../shared/records/index.ts";
import { hasScheduledTaskNegation } from "../../tasks/index.ts";
import { safeText } from "../texts.ts";
import { type ClockList, clockListsIn, hourRangeIn } from "./clocks.ts";
import { RHYTHMS, UNREAD_TIME } from "./rhythms.ts";
import {
  ARABIC_WEEKDAY,
  CHINESE_NUMBER,
  CHINESE_PART,
  ENGLISH_WEEKDAY,
  pattern,
  type Span,
  withLatinDigits,
} from "./vocabulary.ts";

const MAX_LENGTH = 2000;

type ScheduleRefusal = {
  readonly ok: false;
  readonly error: "SCHEDULE_NEGATED" | "SCHEDULE_NOT_FOUND" | "SCHEDULE_UNSUPPORTED" | "INVALID_SCHEDULE";
};
export type ScheduleParseResult = { readonly ok: true; readonly schedule: ScheduleSpec } | ScheduleRefusal;

/** Finds a schedule in a request in Chinese, English or Arabic. Where it names no time, that is nine o'clock. */
export function parseScheduleFromText(request: string, now = Date.now()): ScheduleParseResult {
  const read = readSchedule(request, now);
  return read.ok ? { ok: true, schedule: read.schedule } : read;
}

/**
 * Also answers what is left of the text without its schedule. One that is understood only in part is refused: a task
 * on the wrong days is worse than none.
 */
export function readSchedule(
  request: string,
  now = Date.now(),
): { ok: true; schedule: ScheduleSpec; rest: string } | ScheduleRefusal {
  const original = safeText(request, MAX_LENGTH);
  const text = withLatinDigits(original);
  if (hasScheduledTaskNegation(text)) return { ok: false, error: "SCHEDULE_NEGATED" };
  for (const rhythm of RHYTHMS) {
    const match = rhythm.pattern.exec(text);
    if (!match || IS_ATTRIBUTE.test(text.slice(match.index + match[0].length))) continue;
    const place = { start: match.index, end: match.index + match[0].trimEnd().length };
    const range = rhythm.takesHours ? hourRangeIn(text) : null;
    const found = range ? { times: [], spans: [range] } : timesBeside(text, place);
    const built = found && rhythm.build(match.groups ?? {}, { text, times: found.times, range, now });
    if (!built) return { ok: false, error: "SCHEDULE_UNSUPPORTED" };
    const rest = without(original, [place, ...found.spans]);
    if (UNREAD_TIME.test(withLatinDigits(rest.replace(MORE_OF_IT, ""))))
      return { ok: false, error: "SCHEDULE_UNSUPPORTED" };
    const schedule = normalizeScheduleSpec(built);
    return schedule ? { ok: true, schedule, rest } : { ok: false, error: "INVALID_SCHEDULE" };
  }
  return { ok: false, error: "SCHEDULE_NOT_FOUND" };
}

/** What else said when, as in "每天9点到18点每小时" and "hourly at half past". */
export const MORE_OF_IT =
  /^\s*(?:每天|每日|半点|every\s+day\b|كل\s+يوم(?!\p{L}))|\s*\bat\s+half\s+past(?!\s+\w)/giu;
const BESIDE = pattern("^[\\s,，]*(?:的|在|于|提醒我|叫我|remind\\s+me|at|in|on|by|في)?\\s*$");
/** As in "每周一的会议记录", the records of every Monday. */
const IS_ATTRIBUTE = pattern(`^的(?!\\s*(?:${CHINESE_PART}|(?:${CHINESE_NUMBER})\\s*[点时:：]))`);
/** A further time, as in "at 8 and 20" or "，晚上8点再提醒一次". */
const ONE_MORE = pattern("^\\s*(?:,|and|&)\\s*\\d{1,2}\\b");
const NEW_CLAUSE = pattern(
  `(?:[,，;；、和]|\\band|\\sو)\\s*(?:on\\s+|every\\s+|每天?)?(?:(?:(?:周|星期|礼拜)[一二三四五六日天]|(?:${ENGLISH_WEEKDAY})|(?:يوم\\s+)?(?:${ARABIC_WEEKDAY})))?\\s*$`,
);

interface Found {
  readonly times: readonly TimeOfDay[];
  readonly spans: readonly Span[];
}

/** The times that belong to the rhythm. Null when it can't be told which do. */
function timesBeside(text: string, rhythm: Span): Found | null {
  const lists = clockListsIn(text).filter(({ start, end }) => end <= rhythm.start || start >= rhythm.end);
  const chosen =
    lists.find(({ start }) => start >= rhythm.end && BESIDE.test(text.slice(rhythm.end, start))) ??
    lists.find(({ end }) => end <= rhythm.start && BESIDE.test(text.slice(end, rhythm.start)));
  if (!chosen) return timesElsewhere(lists);
  const isOneOfMore =
    ONE_MORE.test(text.slice(chosen.end)) ||
    lists.some((list) => list !== chosen && NEW_CLAUSE.test(text.slice(0, list.start)));
  return isOneOfMore || chosen.times.length === 0 ? null : { times: chosen.times, spans: [chosen] };
}

function timesElsewhere(lists: readonly ClockList[]): Found | null {
  const [introduced, another] = lists.filter(({ isIntroduced }) => isIntroduced);
  if (introduced) return another ? null : { times: introduced.times, spans: [introduced] };
  // It may be the task's own, so its words stay.
  const [only, ...others] = lists.filter(({ isVague }) => !isVague);
  return { times: only && others.length === 0 ? only.times : [], spans: [] };
}

const without = (text: string, spans: readonly Span[]): string =>
  [...spans]
    .sort((left, right) => right.start - left.start)
    .reduce((rest, { start, end }) => `${rest.slice(0, start)} ${rest.slice(end)}`, text);
