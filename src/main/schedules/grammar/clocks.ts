import { timeOf, timesOf } from "../../../shared/calendar/index.ts";
import type { TimeOfDay } from "../../../shared/records/index.ts";
import {
  ARABIC_NUMBER,
  ARABIC_PART,
  CHINESE_NUMBER,
  CHINESE_PART,
  ENGLISH_NUMBER,
  ENGLISH_PART,
  numberOf,
  partOfDay,
  pattern,
  type Span,
} from "./vocabulary.ts";

/** Times of day that stand together, as in "at 8, 12 and 18". */
export interface ClockList extends Span {
  readonly times: readonly TimeOfDay[];
  /** By "at" or a part of the day. Any other time may belong to the task, as in "the 10am meeting". */
  readonly isIntroduced: boolean;
  /** Counts only beside a rhythm: a part of the day without its hour, or a number as in "look at two files". */
  readonly isVague: boolean;
}

interface Clock extends Span {
  readonly hour: number;
  readonly minute: number;
  readonly part: string | undefined;
  /** Written as on a digital clock, which shows three in the afternoon as 15. */
  readonly isDigital: boolean;
  readonly isIntroduced: boolean;
  readonly isVague: boolean;
}

const ENGLISH_HALF = `[ap]\\.?m\\b\\.?|(?:in\\s+the|at)\\s+(?:${ENGLISH_PART})\\b`;
const FREE = "(?<![\\w.:/\\\\-])";

/**
 * Without "分" a Chinese minute takes two digits or "十": in "9点一起" and "9点3个" the number is none. A number alone
 * is an hour only after "at" and before the end of a phrase: "look at two files" names none.
 */
const CLOCKS = [
  `(?<part>${CHINESE_PART})?\\s*(?<hour>${CHINESE_NUMBER})\\s*[点时](?![间候建意要原以])(?:整(?!理)|钟)?(?:\\s*(?<minute>半|[一三]刻|(?:${CHINESE_NUMBER})(?=\\s*分)|[0-5]\\d(?!\\d)|[二三四五]?十五?)(?:\\s*分)?)?`,
  `(?<part>${CHINESE_PART}|${ARABIC_PART}|\\b(?:${ENGLISH_PART})\\b)?\\s*(?<at>\\bat\\s+|(?:في\\s+)?الساعة\\s*)?(?<![\\w.:/-])(?<hour>\\d{1,2})(?<colon>[:：])(?<minute>[0-5]\\d)(?![\\d:])(?:\\s*(?<half>${ENGLISH_HALF}|${ARABIC_PART}))?`,
  `(?:\\b(?<part>${ENGLISH_PART})s?\\s+)?(?<at>\\bat\\s+)?${FREE}(?<hour>${ENGLISH_NUMBER})(?:\\.(?<minute>[0-5]\\d))?(?:\\s*o['’]clock)?\\s*(?<half>${ENGLISH_HALF})`,
  `(?:\\b(?<part>${ENGLISH_PART})s?\\s+)?(?<at>\\bat\\s+)(?<hour>${ENGLISH_NUMBER})(?:\\.(?<minute>[0-5]\\d))?(?![\\w:%/]|\\.\\d)(?:\\s*o['’]clock|(?=\\s*(?:$|[,.;!?]|(?:every|each|on|to|and|in)\\b))|(?<bare>))`,
  `(?:\\b(?<part>${ENGLISH_PART})s?\\s+)?(?<at>\\bat\\s+)?\\b(?<fraction>half|(?:a\\s+)?quarter)\\s+(?<side>past|to)\\s+(?<hour>${ENGLISH_NUMBER})\\b(?:\\s*(?<half>${ENGLISH_HALF}))?`,
  `(?<part>${ARABIC_PART})?\\s*(?<at>(?:في\\s+)?الساعة\\s*)(?<hour>${ARABIC_NUMBER})(?:\\s*و\\s*(?<minute>النصف|نصف|الربع|ربع))?(?:\\s*(?<half>${ARABIC_PART}))?`,
  `(?<![\\d:])(?<hour>\\d{1,2})\\s*(?<half>${ARABIC_PART})`,
  `(?<at>\\bat\\s+|\\bin\\s+the\\s+)?(?<vague>(?:${CHINESE_PART})(?<![早晚])|[早晚](?![上晨中点餐饭班报会安])|${ARABIC_PART}|\\b(?:${ENGLISH_PART})s?\\b)`,
].map((source) => pattern(source, "g"));

const MINUTES: Readonly<Record<string, number>> = {
  半: 30,
  一刻: 15,
  三刻: 45,
  النصف: 30,
  نصف: 30,
  الربع: 15,
  ربع: 15,
};

function clockOf({ index, 0: found, groups = {} }: RegExpExecArray): Clock {
  const { part, at, hour, minute = "0", colon, half, fraction, side, vague, bare } = groups;
  const named = half?.replace(/^(?:in\s+the|at)\s+/i, "") ?? part ?? vague;
  const past = fraction ? (/half/i.test(fraction) ? 30 : 15) : (MINUTES[minute] ?? numberOf(minute));
  const isBefore = side?.toLowerCase() === "to";
  return {
    start: index + found.length - found.trimStart().length,
    end: index + found.trimEnd().length,
    hour: vague ? (partOfDay(vague.replace(/s$/i, ""))?.usualHour ?? 9) : numberOf(hour) - Number(isBefore),
    minute: isBefore ? 60 - past : past,
    part: named,
    isDigital: Boolean(colon),
    isIntroduced: Boolean(at ?? part) && bare === undefined,
    isVague: Boolean(vague) || bare !== undefined,
  };
}

/** Nobody who says "at three" wants to be woken for it. */
const LATEST_BARE_AFTERNOON = 5;

function hourOf(hour: number, part: string | undefined, isDigital: boolean): number {
  const inHalf = (isLate: boolean) => (hour > 12 ? hour : (hour % 12) + (isLate ? 12 : 0));
  switch (partOfDay(part)?.half) {
    case "am":
      return inHalf(false);
    case "noon":
      return hour < 11 ? hour + 12 : hour;
    case "pm":
      return inHalf(true);
    case "night":
      return inHalf(hour >= 5 && hour !== 12);
    default:
      return !isDigital && hour > 0 && hour <= LATEST_BARE_AFTERNOON ? hour + 12 : hour;
  }
}

/** A part of the day holds until the next one is named, and the times of a list go on from one to the next. */
function timesOfList(clocks: readonly Clock[]): TimeOfDay[] {
  let part: string | undefined;
  let before = -1;
  return timesOf(
    clocks.map((clock, index) => {
      const next = clocks[index + 1];
      // As in "at 9 and 11 pm".
      const shared = index === 0 && next && clock.hour < next.hour ? next.part : undefined;
      const isOwn = Boolean(clock.part);
      part = clock.part ?? part ?? (/^[ap]/i.test(shared ?? "") ? shared : undefined);
      const hour = hourOf(clock.hour, part, clock.isDigital);
      const later = !isOwn && hour < before && hour < 12 ? hour + 12 : hour;
      before = later;
      return timeOf({ hour: later === 24 ? 0 : later, minute: clock.minute });
    }),
  );
}

const BETWEEN_TIMES = /^\s*(?:[,，、&和及与跟و]|以及|还有|and|,\s*and)?\s*$/i;

/** All times that a request names, in its order. */
export function clockListsIn(text: string): ClockList[] {
  const found = CLOCKS.flatMap((clock) => [...text.matchAll(clock)].map(clockOf)).sort(
    (left, right) => left.start - right.start || right.end - left.end,
  );
  const lists: Clock[][] = [];
  let end = 0;
  for (const clock of found) {
    if (clock.start < end) continue;
    const current = lists.at(-1);
    if (current && BETWEEN_TIMES.test(text.slice(end, clock.start))) current.push(clock);
    else lists.push([clock]);
    end = clock.end;
  }
  return lists.flatMap((clocks) => {
    const [first] = clocks;
    const last = clocks.at(-1);
    if (!first || !last) return [];
    return {
      start: first.start,
      end: last.end,
      times: timesOfList(clocks),
      isIntroduced: first.isIntroduced,
      isVague: clocks.every(({ isVague }) => isVague),
    };
  });
}

const HOUR_RANGES = [
  `从?(?<fromPart>${CHINESE_PART})?\\s*(?<from>${CHINESE_NUMBER})\\s*[点时]?\\s*[到至—~～-]\\s*(?<toPart>${CHINESE_PART})?\\s*(?<to>${CHINESE_NUMBER})\\s*[点时]`,
  `\\b(?:from|between)\\s+(?<from>\\d{1,2})(?::00)?\\s*(?<fromPart>[ap]m)?\\s*(?:to|until|till|and|-|–)\\s*(?<to>\\d{1,2})(?::00)?(?!:)\\s*(?<toPart>[ap]m)?\\b`,
  `من\\s+(?:الساعة\\s*)?(?<from>\\d{1,2})\\s*(?<fromPart>${ARABIC_PART})?\\s*(?:إلى|الى|حتى)\\s*(?:الساعة\\s*)?(?<to>\\d{1,2})\\s*(?<toPart>${ARABIC_PART})?`,
].map((source) => pattern(source));

export interface HourRange extends Span {
  /** Null for a range that is none of one day, as from ten at night to six. */
  readonly hours: { readonly startHour: number; readonly endHour: number } | null;
}

/** The first range of hours, as in "下午2-5点". */
export function hourRangeIn(text: string): HourRange | null {
  const match = HOUR_RANGES.map((range) => range.exec(text)).find(Boolean);
  if (!match) return null;
  const { from, to, fromPart, toPart } = match.groups ?? {};
  const startHour = hourOf(numberOf(from), fromPart, true);
  const end = hourOf(numberOf(to), toPart ?? fromPart, true);
  const isNextHalf = !toPart && end <= startHour && end < 12;
  // A window that lasts until midnight has its last run in the hour before.
  const endHour = end % 24 === 0 ? 23 : end + (isNextHalf ? 12 : 0);
  const hours = startHour <= endHour && endHour <= 23 ? { startHour, endHour } : null;
  return { start: match.index, end: match.index + match[0].length, hours };
}
