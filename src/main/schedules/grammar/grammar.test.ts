/*
 * Runs requests in Chinese, English and Arabic through the three functions that the grammar
 * exports. One table pairs each request with its schedule in words and with the prompt that
 * remains, another with the error that refuses it. The two remaining tests fix the first run of a
 * fortnightly schedule and the messages that raise the question of a schedule at all. Nothing is
 * mocked, so a change to a rhythm, a clock pattern or the cleaning of the prompt shows up here
 * together.
 */
import { expect, it } from "vitest";
import { describeSchedule } from "../../../shared/calendar/index.ts";
import { looksLikeScheduledTaskIntent, parseScheduleFromText, sanitizeScheduledTaskPrompt } from "./index.ts";

/**
 * A schedule becomes its description and a refusal its error code, so both tables can compare
 * plain strings. No time is passed, so these requests are read against the current clock.
 */
const read = (text: string) => {
  const parsed = parseScheduleFromText(text);
  return parsed.ok ? describeSchedule(parsed.schedule) : parsed.error;
};
const WORKDAYS = "Mon / Tue / Wed / Thu / Fri";

// Hours from 1 to 5 without a part of the day move to the afternoon: "at 3" is 15:00, while "at
// seven" stays 07:00. "每天9点" leaves no task once its schedule is cut out, so the whole request
// comes back as the prompt.
it.each([
  ["每天早上8点和晚上8点提醒我吃药", "Daily at 08:00 / 20:00", "提醒我吃药"],
  ["请帮我每天早上9点提醒我喝水", "Daily at 09:00", "提醒我喝水"],
  ["每天晚上十点半提醒我早点睡", "Daily at 22:30", "提醒我早点睡"],
  ["每天下午3点和5点提醒我", "Daily at 15:00 / 17:00", "提醒我"],
  ["每天晚上12点备份", "Daily at 00:00", "备份"],
  ["每天9点30和18点提醒我", "Daily at 09:30 / 18:00", "提醒我"],
  ["每天生成日报", "Daily at 09:00", "生成日报"],
  ["每周三下午3点提醒我开周会", "Wed at 15:00", "提醒我开周会"],
  ["每周一到周五早上9点提醒我打卡", `${WORKDAYS} at 09:00`, "提醒我打卡"],
  ["每周六到周一8点，创建一个定时任务：跑步", "Sun / Mon / Sat at 08:00", "跑步"],
  ["每隔2小时检查一下邮箱", "Every 2 hour(s)", "检查一下邮箱"],
  ["每天早上9点到晚上6点每小时提醒我喝水", "Daily 09:00-18:00 on the hour", "提醒我喝水"],
  ["下午2-5点每小时半点提醒我", "Daily 14:00-17:00 at 30 min past", "提醒我"],
  ["每天9点", "Daily at 09:00", "每天9点"],
  ["every monday at 9am send me a report", "Mon at 09:00", "send me a report"],
  ["Daily at 6:30pm update daily-log.md", "Daily at 18:30", "update daily-log.md"],
  ["every day at 7:15 check the news", "Daily at 07:15", "check the news"],
  ["Every weekday at 12am, sum up the new files", `${WORKDAYS} at 00:00`, "sum up the new files"],
  ["Every Friday at seven, sum up the new files", "Fri at 07:00", "sum up the new files"],
  ["every day at 18 check the mail", "Daily at 18:00", "check the mail"],
  ["every 15 minutes check the build", "Every 15 min", "check the build"],
  ["remind me hourly at half past", "Every hour at 30 min past", "remind me"],
  [
    "every Mon, Wed and Fri at 9 and 11 pm remind me to log",
    "Mon / Wed / Fri at 21:00 / 23:00",
    "remind me to log",
  ],
  ["every Monday at 9 sum up last Friday's sales", "Mon at 09:00", "sum up last Friday's sales"],
  ["every day at 8 o'clock in the evening remind me to read", "Daily at 20:00", "remind me to read"],
  ["every day at 3 remind me to rest", "Daily at 15:00", "remind me to rest"],
  ["every half hour check the mail", "Every 30 min", "check the mail"],
  ["every two hours from 9 to 5 check the mail", "Daily 09:00-17:00 on the hour", "check the mail"],
  ["on the last day of the month, make the invoice", "Monthly on day 31 at 09:00", "make the invoice"],
  ["工作日早上九点整理邮件", `${WORKDAYS} at 09:00`, "整理邮件"],
  ["每周一三五晚上提醒我锻炼", "Mon / Wed / Fri at 20:00", "提醒我锻炼"],
  ["每晚十点备份", "Daily at 22:00", "备份"],
  ["每个月15号提醒我交房租", "Monthly on day 15 at 09:00", "提醒我交房租"],
  ["كل يوم أحد وخميس الساعة الخامسة عصرا ذكرني بالتمرين", "Sun / Thu at 17:00", "ذكرني بالتمرين"],
  ["كل يوم الساعة ٨ صباحا ذكرني بالدواء", "Daily at 08:00", "ذكرني بالدواء"],
  ["كل ثلاث ساعات تحقق من البريد", "Every 3 hour(s)", "تحقق من البريد"],
  ["كل الجمعة الساعة 5 مساء راجع التقرير", "Fri at 17:00", "راجع التقرير"],
])("reads %s", (text, schedule, prompt) => {
  // Both results are compared at once: a pattern that matches too much can still give the right
  // schedule while it eats words of the task.
  expect([read(text), sanitizeScheduledTaskPrompt(text)]).toEqual([schedule, prompt]);
});

// The English wording goes through everyOtherWeekday, the other two through interval, which turns
// two weeks into 14 days. All must agree on the first Friday.
it.each([
  "Every other Friday at 3, send me the sales summary",
  "每隔一周的周五下午三点整理销售数据",
  "كل أسبوعين يوم الجمعة الساعة 3 لخص المبيعات",
])("counts the weeks of %s from its first Friday", (text) => {
  // Without a zone this is local time, as is the expected start, so the test holds in any time
  // zone. The clock is fixed because the start depends on it.
  const monday = Date.parse("2026-12-21T10:00");
  const start = "2026-12-25T15:00:00";
  expect(parseScheduleFromText(text, monday)).toMatchObject({ schedule: { every: 14, unit: "day", start } });
});

// SCHEDULE_UNSUPPORTED means that a rhythm was found but not all of it could be said, as when
// "except Sunday" stays behind. INVALID_SCHEDULE means that it was understood but its values were
// turned down, as with 0 minutes. "每周一次" and "把每周一的会议记录" hold a weekday's name and yet are no
// rhythm, so they count as not found.
it.each([
  ["every day except Sunday at 9am check the mail", "SCHEDULE_UNSUPPORTED"],
  ["every Monday at 9 and Thursday at 10 remind me", "SCHEDULE_UNSUPPORTED"],
  ["every hour on weekdays check the mail", "SCHEDULE_UNSUPPORTED"],
  ["每天三次提醒我吃药", "SCHEDULE_UNSUPPORTED"],
  ["每月1号和15号提醒我发工资", "SCHEDULE_UNSUPPORTED"],
  ["农历每月15日提醒我吃素", "SCHEDULE_UNSUPPORTED"],
  ["每天9点到18点提醒我喝水", "SCHEDULE_UNSUPPORTED"],
  ["every day between 9 and 5 remind me to drink", "SCHEDULE_UNSUPPORTED"],
  ["every hour at quarter past check the mail", "SCHEDULE_UNSUPPORTED"],
  ["every day at 17h check the mail", "SCHEDULE_UNSUPPORTED"],
  ["every 2 hours starting at 8am check the mail", "SCHEDULE_UNSUPPORTED"],
  ["ثلاث مرات كل يوم ذكرني بالدواء", "SCHEDULE_UNSUPPORTED"],
  ["每天早上8点提醒我吃药，晚上8点再提醒一次", "SCHEDULE_UNSUPPORTED"],
  ["晚上10点到早上6点每小时检查服务器", "SCHEDULE_UNSUPPORTED"],
  ["كل يوم ما عدا الجمعة الساعة 9 صباحا لخص بريدي", "SCHEDULE_UNSUPPORTED"],
  ["每周一次整理桌面", "SCHEDULE_NOT_FOUND"],
  ["把每周一的会议记录整理成表格", "SCHEDULE_NOT_FOUND"],
  ["不要创建定时任务，只帮我写一个每天的计划", "SCHEDULE_NEGATED"],
  ["don't schedule anything, just explain cron", "SCHEDULE_NEGATED"],
  ["明天下午三点提醒我开会", "SCHEDULE_NOT_FOUND"],
  ["every 0 minutes ping", "INVALID_SCHEDULE"],
  ["每100000分钟提醒我", "INVALID_SCHEDULE"],
])("refuses %s", (text, error) => expect(read(text)).toBe(error));

it("has the model asked only about a message that opens with a rhythm or a reminder", () => {
  const asked = (text: string, files: readonly unknown[] = []) => looksLikeScheduledTaskIntent(text, files);
  const wishes = [
    "Every weekday at nine, sum up the new files",
    "Remind me tomorrow at 9 to pay the rent",
    "每天检查邮箱",
    "每周五下午5点给我一份销售表",
    "提醒我明天交房租",
    "كل صباح لخص الأخبار",
    "ذكّرني غداً بالدفع",
  ];
  // Comparing the messages that fail, not a count of them, makes a broken case name itself.
  expect(wishes.filter((text) => !asked(text))).toEqual([]);
  // The courier's "每天" does not open its message, and "每天多少" opens one without a time or a word
  // for a task. The last text has 1201 characters, one more than the limit.
  const others = [
    "Write the weekly report",
    "Compare the daily sales of croissants and bread in November",
    "Write a blog post about waking up every day at 5am",
    "快递每天下午4点来取件 写个贴店门口的提示",
    "每天多少给我弄个excel",
    "اكتب جدول المبيعات",
    "Remind me daily, but do not schedule anything",
    `每天${"字".repeat(1199)}`,
  ];
  expect(others.filter((text) => asked(text))).toEqual([]);
  // The same words without a file would be asked about, so the attachment alone decides here.
  expect(asked("remind me daily", [{}])).toBe(false);
});
