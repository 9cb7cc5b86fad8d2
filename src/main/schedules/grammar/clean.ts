import { promptOf } from "../texts.ts";
import {
  ARABIC_CLOCK,
  ARABIC_INTERVAL,
  ARABIC_PERIOD,
  ARABIC_WEEKDAY,
  CHINESE_DAILY,
  CHINESE_HOUR_RANGE,
  CHINESE_HOURLY,
  CHINESE_NUMERALS,
  CHINESE_TIME,
  CHINESE_WEEKDAY,
  CHINESE_WEEKDAY_RANGE,
  ENGLISH_BARE_HOUR,
  ENGLISH_UNIT,
  ENGLISH_WEEKDAY,
  pattern,
} from "./vocabulary.ts";

/** A file name, a number or an address keeps its words and marks, as in "daily-report.md". */
const alone = (source: string) => `(?<![\\w./\\\\-])(?:${source})(?![\\w/\\\\-]|\\.\\w)`;

const SCHEDULE_WORDS = [
  "以后|请?帮我",
  CHINESE_WEEKDAY_RANGE,
  `${CHINESE_DAILY}|${CHINESE_HOURLY}|每个?工作日|每(?:周|星期)${CHINESE_WEEKDAY}?`,
  `每隔\\s*[\\d${CHINESE_NUMERALS}]+\\s*(?:分钟|小时|天)`,
  alone(`every\\s+(?:\\d+\\s*(?:${ENGLISH_UNIT})|hour|day|weekday|${ENGLISH_WEEKDAY})|hourly|daily`),
  alone("(?:at\\s+)?\\d{1,2}(?::\\d\\d)?\\s*[ap]m|at\\s+\\d{1,2}:\\d\\d"),
  alone(ENGLISH_BARE_HOUR),
  `كل\\s+(?:(?:يوم\\s+)?(?:${ARABIC_WEEKDAY})|ساعة|يوم)|${ARABIC_INTERVAL}`,
  `الساعة\\s*${ARABIC_CLOCK}\\s*(?:${ARABIC_PERIOD})?|${ARABIC_CLOCK}\\s*(?:${ARABIC_PERIOD})`,
  // Without the hour's sign at its end, "3-5" may be pages or a date.
  `${CHINESE_HOUR_RANGE}(?<=[点时])`,
  `(?:${CHINESE_TIME})(?:[和、](?:${CHINESE_TIME}))*`,
].map((source) => pattern(source, "g"));

const CREATION_PHRASES = [
  /^(?:好的|可以|请|麻烦|帮我|为我|给我|我来|让我)?\s*(?:创建|建立|新增|设置|安排|配置|生成)(?:一个|一条|的|\s)*(?:定时|自动|计划|任务|提醒)(?:定时|自动|计划|任务|提醒|的|\s)*/,
  /^(?:定时|自动|计划)?任务[:：\s]+/,
];

const tidy = (text: string) => text.replace(/^[，,。.:：\s]+|[，,。.\s]+$/g, "").replace(/ {2,}/g, " ");

/**
 * What is left of a request without its schedule. Only for a text from which the grammar has read that schedule:
 * in any other, "daily" and "9:30" are words of the task.
 */
export function sanitizeScheduledTaskPrompt(request: string): string {
  const text = promptOf(request);
  const stripped = tidy(SCHEDULE_WORDS.reduce((rest, words) => rest.replace(words, ""), text));
  return (
    tidy(CREATION_PHRASES.reduce((rest, phrase) => rest.replace(phrase, ""), stripped)) || stripped || text
  );
}
