/*
 * Turns the words for a repetition, such as "every other Friday" or "每周一到周五", into a raw schedule
 * object. RULES pairs each pattern with a builder; readSchedule takes the first rule that matches,
 * collects the clock times or the range of hours around the match, and hands them to the builder
 * along with the pattern's named groups. The builder answers null where no schedule can say what
 * was asked. UNREAD_TIME is then tried on the words left over, so that a half-understood request
 * is refused. The order of RULES matters: special wordings stand before general ones such as
 * "every day".
 */
import { computeNextRunAt, normalizeScheduleSpec } from "../../../shared/calendar/index.ts";
import type { ScheduleSpec, TimeOfDay } from "../../../shared/records/index.ts";
import type { HourRange } from "./clocks.ts";
import {
  ARABIC_NUMBER,
  ARABIC_PART,
  ARABIC_UNIT,
  ARABIC_WEEKDAY,
  CHINESE_NUMBER,
  CHINESE_PART,
  CHINESE_UNIT,
  ENGLISH_NUMBER,
  ENGLISH_PART,
  ENGLISH_UNIT,
  ENGLISH_WEEKDAY,
  NUMBER_WORDS,
  numberOf,
  pattern,
  unitOf,
  weekdayToNumber,
} from "./vocabulary.ts";

export interface RhythmRequest {
  /**
   * The whole request with Latin digits, not just the match, so that a builder can look for words
   * elsewhere in it.
   */
  readonly text: string;
  /** Empty when the request names none. */
  readonly times: readonly TimeOfDay[];
  /**
   * Null when the rule takes no hours or the text names none. A range whose own hours are null is
   * another case: it was named but does not fit in one day, and the builder must refuse it.
   */
  readonly range: HourRange | null;
  readonly now: number;
}

/**
 * The names are a contract between the patterns in RULES and the builders. A group that took no
 * part in the match is undefined.
 */
type Groups = Readonly<Record<string, string | undefined>>;
/** Null for what no schedule can say. */
type Build = (groups: Groups, request: RhythmRequest) => object | null;

export interface Rhythm {
  /**
   * What it matches is cut out of the prompt, so it must not reach into the words of the task.
   */
  readonly pattern: RegExp;
  /**
   * The object is not yet checked: readSchedule normalizes it. Null here gives
   * SCHEDULE_UNSUPPORTED, a failed normalization INVALID_SCHEDULE.
   */
  readonly build: Build;
  /** Runs within the hours that a request names. */
  readonly takesHours: true | undefined;
}

const NINE: TimeOfDay = { hour: 9, minute: 0 };
const WORKDAYS = [1, 2, 3, 4, 5];
/**
 * Sunday is 0, so a span of days over the weekend has to wrap around.
 */
const WEEKEND = [0, 6];
const DAYS_OF_WEEK = 7;

/**
 * The default is filled in here and not by the caller, because hourly and interval need to see
 * that no time was named.
 */
const timesOr = ({ times }: RhythmRequest) => (times.length > 0 ? times : [NINE]);

const onDays = (weekdays: readonly number[], request: RhythmRequest) => {
  const times = timesOr(request);
  const [weekday] = weekdays;
  return weekdays.length === 1 && times.length === 1
    ? { type: "weekly", weekday, ...times[0] }
    : { type: "weekdays_times", weekdays, times };
};

const daily: Build = (_groups, request) => {
  const times = timesOr(request);
  return times.length === 1 ? { type: "daily", ...times[0] } : { type: "daily_times", times };
};

const hourly: Build = (_groups, { text, range, times }) => {
  // A clock time contradicts a run in every hour, so "hourly at 8am" is refused.
  if (times.length > 0) return null;
  // Words for the half hour may stand before or after the rhythm, hence the search in the whole
  // text. MORE_OF_IT has to drop the same words, or the "half" left behind would count as unread
  // time.
  const minute = /半点|\bhalf\s+past\b/i.test(text) ? 30 : 0;
  if (!range) return { type: "hourly", minute };
  return range.hours && { type: "daily_window_interval", ...range.hours, minute };
};

const monthly: Build = ({ day }, request) => {
  const times = timesOr(request);
  // A month's last day is its 31st: shorter months run on the last that they have.
  const dayOfMonth = day && day !== "最后一" ? numberOf(day) : 31;
  return times.length === 1 ? { type: "monthly", dayOfMonth, ...times[0] } : null;
};

/** Days that follow each other count by their first run, so that they keep its weekday and its time. */
function everyFewDays(every: number, weekday: number, { times, now }: RhythmRequest): object | null {
  // With neither a weekday nor a time there is nothing to count from, so no start is set. The
  // weekday is -1 for none, as 0 is Sunday.
  if (weekday < 0 && times.length === 0) return { type: "interval", every, unit: "day" };
  const time = times[0] ?? NINE;
  const first: ScheduleSpec | null = normalizeScheduleSpec(
    weekday < 0 ? { type: "daily", ...time } : { type: "weekly", weekday, ...time },
  );
  // The start fixes a single time of day, so two times can't share one interval.
  return first && times.length <= 1
    ? { type: "interval", every, unit: "day", start: computeNextRunAt(first, now) }
    : null;
}

const interval: Build = ({ gap, count = "1", unit: single, dual, day }, request) => {
  // An Arabic dual such as "أسبوعين" holds the number and the unit in one word, so no count is
  // matched beside it.
  const unit = unitOf(dual ?? single);
  const isHalf = /^(?:半|half|نصف)/i.test(count);
  // "每隔一周" leaves one week out and so means every second week, but "每隔一小时" stays at one hour.
  // Other numbers are taken as written: "每隔2小时" is every 2 hours.
  const isEveryOther = /^(?:other|second)$/i.test(count) || (gap && count === "一" && unit !== "hour");
  // Only an ordinal's ending is dropped: "3rd" becomes "3", while a word such as "three" reaches
  // numberOf whole.
  const every =
    dual || isEveryOther
      ? 2
      : numberOf(count.replace(/[a-z]+$/i, (word) => (/^(?:st|nd|rd|th)$/i.test(word) ? "" : word)));
  if (isHalf) return unit === "hour" ? { type: "interval", every: 30, unit: "minute" } : null;
  // A window of hours goes with a count of hours only: "every 15 minutes from 9 to 5" is refused.
  if (request.range && unit !== "hour") return null;
  // Weeks become days, as "every 2 weeks on Friday" gives 14 days counted from the next Friday.
  if (unit === "week") return everyFewDays(every * DAYS_OF_WEEK, day ? weekdayToNumber(day) : -1, request);
  // One day is the plain daily schedule, which can hold several times; an interval can't.
  if (unit === "day") return every === 1 ? daily({}, request) : everyFewDays(every, -1, request);
  // A first run at a named time is more than an interval of hours can say.
  if (request.times.length > 0) return null;
  if (!request.range) return { type: "interval", every, unit };
  return request.range.hours && { type: "daily_window_interval", ...request.range.hours, every };
};

const everyOtherWeekday: Build = ({ day }, request) =>
  everyFewDays(2 * DAYS_OF_WEEK, weekdayToNumber(day), request);

const WEEKDAY_IN = pattern(`${ENGLISH_WEEKDAY}|${ARABIC_WEEKDAY}|[一二三四五六日天1-7]`, "g");
const IS_RANGE = /[到至~～–-]|\b(?:to|through|thru)\b|إلى|الى|حتى/i;

const weekdays: Build = ({ days = "" }, request) => {
  const named = (days.match(WEEKDAY_IN) ?? []).map(weekdayToNumber);
  const [first = 0, last = 0] = named;
  // A list may name a day twice, and the set keeps it once.
  if (!IS_RANGE.test(days)) return onDays([...new Set(named)], request);
  // Adding 7 keeps the remainder from going negative. Saturday to Monday is (1 - 6 + 7) % 7 + 1 =
  // 3 days: 6, 0 and 1.
  const length = ((last - first + 7) % 7) + 1;
  const range = Array.from({ length }, (_, day) => (first + day) % 7);
  // A span mixed with further days, as in "Monday to Wednesday and Friday", names three days and
  // is refused.
  return named.length === 2 ? onDays(range, request) : null;
};

const CHINESE_WEEK = "(?:周|星期|礼拜)";
const CHINESE_DAY = "[一二三四五六日天1-7]";
/** What must follow days that could also belong to the task, as in "周一到周五的数据". */
const TIME_FOLLOWS = `(?=\\s*(?:的)?(?:每天)?\\s*(?:${CHINESE_PART}|(?:${CHINESE_NUMBER})\\s*[点时:：]))`;
/** "每周一次" is once a week, and "每周五天" five days of it. */
const CHINESE_DAYS = `${CHINESE_DAY}(?![次天程])(?:[一二三四五六日]{1,5}(?=\\s*(?:的|各|都|[,，、\\s]|提醒|${CHINESE_PART}|\\d|[一二三四五六七八九十]{1,3}[点时]))|(?:\\s*(?:[、,，和及与跟到至~～-]|以及)\\s*(?:每?${CHINESE_WEEK}${CHINESE_DAY}|${CHINESE_DAY}(?![点时:：\\d十])))+)?`;
/**
 * The boundary keeps a short name from matching inside a longer word, as "mon" would in "every
 * monkey".
 */
const ENGLISH_DAY = `(?:${ENGLISH_WEEKDAY})\\b`;
const ENGLISH_JOIN =
  "(?:\\s*,\\s*(?:and\\s+)?|\\s*(?:&|-|–)\\s*|\\s+(?:and|to|through|thru)\\s+)(?:every\\s+|on\\s+)?";
/**
 * Without "every", the plural is what marks a repetition: "on Mondays" recurs, "on Monday" is a
 * single day.
 */
const PLURAL_DAY = `(?:${ENGLISH_WEEKDAY})s\\b`;
const ARABIC_DAYS = `(?:${ARABIC_WEEKDAY})(?:\\s*(?:و|،|إلى|الى|حتى)\\s*(?:كل\\s+)?(?:يوم\\s+)?(?:${ARABIC_WEEKDAY}))*(?!\\p{Script=Arabic})`;
const ORDINAL_DAY = "(?<day>\\d{1,2})(?:st|nd|rd|th)?\\b";

/** The first that occurs in a request counts. */
const RULES: readonly (readonly [source: string, build: Build, takesHours?: true])[] = [
  ["每个?(?:整点|小时|钟头)|\\b(?:every|each)\\s+hour\\b|\\bhourly\\b|كل\\s+ساعة(?!\\p{L})", hourly, true],
  ["每?隔天", (_groups, request) => everyFewDays(2, -1, request)],
  [`每?隔${CHINESE_WEEK}(?:的?${CHINESE_WEEK}?(?<day>${CHINESE_DAY})(?!次))?`, everyOtherWeekday],
  [
    `每(?<gap>隔)?\\s*(?<count>半|\\d+|[一二两三四五六七八九十]{1,3})\\s*个?\\s*(?<unit>${CHINESE_UNIT})(?:的?${CHINESE_WEEK}(?<day>${CHINESE_DAY}))?`,
    interval,
    true,
  ],
  [
    `\\bevery\\s+(?<count>other|second|half(?:\\s+an)?|\\d+(?:st|nd|rd|th)?|${ENGLISH_NUMBER})\\s*(?<unit>${ENGLISH_UNIT})\\b(?:,?\\s+on\\s+(?<day>${ENGLISH_WEEKDAY})s?\\b)?`,
    interval,
    true,
  ],
  [`\\bevery\\s+(?:other|second)\\s+(?<day>${ENGLISH_WEEKDAY})\\b`, everyOtherWeekday],
  [
    `كل\\s*(?:(?<count>\\d+|نصف|${ARABIC_NUMBER})\\s*(?<unit>${ARABIC_UNIT})|(?<dual>ساعتين|يومين|دقيقتين|أسبوعين|اسبوعين))(?!\\p{L})(?:\\s*(?:في\\s+)?(?:يوم\\s+)(?<day>${ARABIC_WEEKDAY}))?`,
    interval,
    true,
  ],
  [`每(?:个|逢)?${CHINESE_WEEK}(?<days>${CHINESE_DAYS})`, weekdays],
  [
    `${CHINESE_WEEK}(?<days>${CHINESE_DAY}[到至~～-]${CHINESE_WEEK}?${CHINESE_DAY})(?:的?每天)?${TIME_FOLLOWS}`,
    weekdays,
  ],
  [`\\b(?:every|each|weekly\\s+on)\\s+(?<days>${ENGLISH_DAY}(?:${ENGLISH_JOIN}${ENGLISH_DAY})*)`, weekdays],
  [
    `(?:\\bon\\s+|^(?=[a-z,\\s]+s\\s+at\\b))(?<days>${PLURAL_DAY}(?:${ENGLISH_JOIN}${PLURAL_DAY})*)`,
    weekdays,
  ],
  [`كل\\s+(?:يوم\\s+)(?<days>${ARABIC_DAYS})`, weekdays],
  // Without "يوم" or a time, "كل أحد" is everybody.
  [`كل\\s+(?!أحد(?!\\s+الساعة)|احد(?!\\s+الساعة))(?<days>${ARABIC_DAYS})`, weekdays],
  [
    `每个?工作日|工作日${TIME_FOLLOWS}|\\b(?:every|each|on)\\s+(?:weekday|workday|(?:working|business)\\s+day)s?\\b`,
    (_groups, request) => onDays(WORKDAYS, request),
  ],
  ["每个?周末|\\b(?:every|each|on)\\s+weekends?\\b", (_groups, request) => onDays(WEEKEND, request)],
  [`每个?月的?(?<day>\\d{1,2}|[一二三十]{1,3}|最后一)[日号天]`, monthly],
  [`\\b(?:(?:every|each)\\s+month|monthly)\\s+on\\s+(?:the\\s+)?(?:${ORDINAL_DAY}|last\\s+day\\b)`, monthly],
  [`\\bon\\s+the\\s+(?:${ORDINAL_DAY}|last\\s+day)\\s+of\\s+(?:(?:every|each)\\s+|the\\s+)month\\b`, monthly],
  ["(?:في\\s+)?(?:آخر|اخر)\\s+يوم\\s+(?:من|في)\\s+(?:كل\\s+شهر|الشهر)", monthly],
  [
    `每一?天|每日|天天|每(?=[早晚])|\\b(?:every|each)\\s+(?:day\\b|(?=(?:${ENGLISH_PART})\\b))|\\bdaily\\b|كل\\s+يوم(?!\\p{L})|يومي[اًا]+|كل\\s+(?=${ARABIC_PART})`,
    daily,
  ],
];

/**
 * Keeps the order of RULES, on which the choice of a rhythm rests. The patterns are shared between
 * calls, so a "g" flag here would make exec resume from the last match and miss rhythms.
 */
export const RHYTHMS: readonly Rhythm[] = RULES.map(([source, build, takesHours]) => ({
  pattern: pattern(source, "u"),
  build,
  takesHours,
}));

/**
 * Words of time and number. Where one stands in what a schedule has left of its request, it may belong to the schedule,
 * as in "three times a day" and "every Monday until June".
 */
export const UNREAD_TIME = pattern(
  [
    "农历|阴历|\\blunar\\b|\\d|[二两三四五六七八九十](?!分)|除了|为止|从明天|从下|最后一|早中?晚|[单双]周|周末|节假日|工作日(?![历志])|每[^天日]{0,3}(?:小时|周|星期|礼拜|月|季|年)",
    `(?<![上下本这])${CHINESE_WEEK}${CHINESE_DAY}`,
    `\\b(?:${NUMBER_WORDS.english}|first|second|third|fourth|last|once|twice|half|quarter|o['’]clock)\\b(?!\\s+(?:week|month|year|(?:${ENGLISH_WEEKDAY})\\b))`,
    "\\b(?:except|excluding|apart\\s+from|but\\s+not|until|till|starting|beginning|from\\s+(?:next|tomorrow|now)|weekdays?|weekends?|workdays?|holidays?)\\b",
    `\\b(?:every|each)\\s+(?:\\w+\\s+)?(?:${ENGLISH_UNIT}|${ENGLISH_WEEKDAY}|month|quarter|year)s?\\b|\\b(?:on|and)\\s+(?:${ENGLISH_WEEKDAY})s?\\b`,
    `(?<!\\p{L})(?:${NUMBER_WORDS.arabic}|مرتين|مرات|عدا|باستثناء|إلا|حتى|بدء[اًا]+|العطل|الربع|ربع|ثلث|(?:يوم|أيام)\\s+(?:ال)?عمل|^\\s*عمل|نهاية\\s+الأسبوع)(?!\\p{L})`,
  ].join("|"),
  "u",
);
