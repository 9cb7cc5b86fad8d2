/* Which weekday a date has can be computed. A letter that names another one leaves its reader with two days. */

interface WrongWeekday {
  /** As the text has it, such as "Friday, 9 January". */
  readonly written: string;
  /** The date, as "YYYY-MM-DD". */
  readonly day: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;
/** A date without a year is one that lies so near. Where two do, either may be meant. */
const MOST_DAYS = { ago: 150, ahead: 275 };
/** Before that, many countries had another calendar. */
const FIRST_YEAR = 1900;

/** Arabic as `withPlainLetters` has it. */
const WEEKDAYS = [
  ["Sunday", "Sun", "الاحد"],
  ["Monday", "Mon", "الاثنين"],
  ["Tuesday", "Tues", "Tue", "الثلاثاء"],
  ["Wednesday", "Weds", "Wed", "الاربعاء"],
  ["Thursday", "Thurs", "Thur", "Thu", "الخميس"],
  ["Friday", "Fri", "الجمعة"],
  ["Saturday", "Sat", "السبت"],
];
const CHINESE_WEEKDAYS = ["日天", "一", "二", "三", "四", "五", "六"];
/** Arabic ones by the names of Egypt, Syria, Algeria and Morocco. */
const MONTHS = [
  ["January", "Jan", "يناير", "كانون الثاني", "جانفي"],
  ["February", "Feb", "فبراير", "شباط", "فيفري"],
  ["March", "Mar", "مارس", "اذار"],
  ["April", "Apr", "ابريل", "نيسان", "افريل"],
  ["May", "مايو", "ايار", "ماي"],
  ["June", "Jun", "يونيو", "حزيران", "جوان"],
  ["July", "Jul", "يوليو", "تموز", "جويلية", "يوليوز"],
  ["August", "Aug", "اغسطس", "اب", "اوت", "غشت"],
  ["September", "Sept", "Sep", "سبتمبر", "ايلول", "شتنبر"],
  ["October", "Oct", "اكتوبر", "تشرين الاول"],
  ["November", "Nov", "نوفمبر", "تشرين الثاني", "نونبر"],
  ["December", "Dec", "ديسمبر", "كانون الاول", "دجنبر"],
];

const choiceOf = (names: readonly (readonly string[])[]) =>
  names
    .flat()
    .sort((one, other) => other.length - one.length)
    .join("|");

const NAME = choiceOf(WEEKDAYS);
const MONTH = `(?<month>${choiceOf(MONTHS)})(?!\\p{L})\\.?`;
const DATE = "(?<date>\\d{1,2})(?:st|nd|rd|th)?";
const YEAR = "(?:,?\\s+(?<year>\\d{4}))?(?!\\d)";
const IN_FIGURES = "(?<year>\\d{4})[-/.](?<month>\\d{1,2})[-/.](?<date>\\d{1,2})(?!\\d)";
const DATES = [
  `${DATE}\\s+(?:(?:of|من)\\s+)?${MONTH}${YEAR}`,
  `${MONTH}\\s+${DATE}(?!\\d)${YEAR}`,
  IN_FIGURES,
];
/** Only in Arabic is it clear which one is the month. */
const ARABIC_DATE = "(?<date>\\d{1,2})/(?<month>\\d{1,2})/(?<year>\\d{4})(?!\\d)";

/** In "Monday to Friday, 4 January to 5 March", the date is not that of the second one. */
const WEEKDAY = `(?<![\\p{L}\\d])(?=${NAME})(?<!(?:${NAME})[\\s.,،]*(?:[\\p{L}&/–—-]+\\s*)?)(?<weekday>${NAME})(?!\\p{L})(?:(?<!day)\\.)?`;
const BETWEEN =
  "(?:[^\\S\\n]+(?:morning|afternoon|evening|night|القادم|المقبل))?(?:[,،]\\s*|[^\\S\\n]+|\\s*\\()(?:the\\s+|الموافق\\s+)?";

const CHINESE_DATES = [
  "(?:(?<year>\\d{4})\\s*年\\s*)?(?<![\\d.])(?<month>\\d{1,2})\\s*月\\s*(?<date>\\d{1,2})\\s*[日号號]",
  IN_FIGURES,
];
const CHINESE_NAME = "(?:星期|礼拜|禮拜|[周週])";
const CHINESE_WEEKDAY = `${CHINESE_NAME}(?<weekday>[${CHINESE_WEEKDAYS.join("")}])`;

const PATTERNS = [
  ...DATES.flatMap((date) => [`${WEEKDAY}${BETWEEN}${date}`, `${date}\\s*\\((?<weekday>${NAME})\\)`]),
  `${WEEKDAY}${BETWEEN}${ARABIC_DATE}`,
  ...CHINESE_DATES.flatMap((date) => [
    // "周一至周五" and "周六、日" have a date for each.
    `${date}[^\\S\\n]*[（(]?${CHINESE_WEEKDAY}(?![${CHINESE_WEEKDAYS.join("")}至到、和及~–—-])`,
    `(?<!${CHINESE_NAME}[^\\d\\n]{1,2})${CHINESE_WEEKDAY}[^\\S\\n]*[（(]?${date}`,
  ]),
].map((source) => new RegExp(source, "giu"));

/** As long as before. Arabic has digits of its own and several ways to write some letters, and signs without a width may stand anywhere. */
const withPlainLetters = (text: string): string =>
  text
    .replace(/[أإآ]/g, "ا")
    .replace(/[٠-٩]/g, (digit) => String(digit.charCodeAt(0) - 0x660))
    .replace(/[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, " ");

const placeIn = (names: readonly (readonly string[])[], name: string): number =>
  names.findIndex((all) => all.some((one) => one.toLowerCase() === name.toLowerCase()));

/** The dates in an English, Chinese or Arabic text beside which another weekday stands than they have. */
export function findWrongWeekdays(text: string, now = Date.now()): WrongWeekday[] {
  const plain = withPlainLetters(text);
  const found = PATTERNS.flatMap((pattern) => [...plain.matchAll(pattern)]).sort(
    (one, other) => one.index - other.index,
  );
  let end = 0;
  return found.flatMap(({ 0: match, index, groups = {} }) => {
    // Of "1月8日 周五 1月9日 周六" each weekday belongs to one date.
    if (index < end) return [];
    end = index + match.length;
    const { weekday = "", month = "", date, year } = groups;
    // "Sat" and "may" are other words without a capital.
    if ([weekday, month].some((name) => /^[a-z]/.test(name))) return [];
    const named = Math.max(
      placeIn(WEEKDAYS, weekday),
      CHINESE_WEEKDAYS.findIndex((signs) => signs.includes(weekday)),
    );
    const monthAt = /^\d/.test(month) ? Number(month) - 1 : placeIn(MONTHS, month);
    const days = daysMeant({ year: Number(year), month: monthAt, date: Number(date) }, now);
    const day = days.at(-1);
    if (!day || days.some((one) => one.getUTCDay() === named)) return [];
    const written = text.slice(index, end).replace(/[\s()（）]+/g, " ");
    return { written: written.trim(), day: day.toISOString().slice(0, 10) };
  });
}

/** For a model, which is often wrong when it has to find out a weekday itself. */
export function tellWrongWeekday({ written, day }: WrongWeekday): string {
  const weekday = new Date(day).toLocaleDateString("en-US", { weekday: "long", timeZone: "UTC" });
  return `${JSON.stringify(written)}, but ${day} is a ${weekday}`;
}

/** None for what is no date. Without a year it is not a number. */
function daysMeant(
  { year, month, date }: Readonly<Record<"year" | "month" | "date", number>>,
  now: number,
): Date[] {
  const thisYear = new Date(now).getUTCFullYear();
  const years = year ? [year] : [thisYear - 1, thisYear, thisYear + 1];
  return years
    .map((one) => new Date(Date.UTC(one, month, date)))
    .filter((day) => {
      const daysAhead = (day.getTime() - now) / DAY_MS;
      const isNear = daysAhead > -MOST_DAYS.ago && daysAhead < MOST_DAYS.ahead;
      return day.getUTCMonth() === month && day.getUTCDate() === date && (year ? year >= FIRST_YEAR : isNear);
    });
}
