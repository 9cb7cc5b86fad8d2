import { hasScheduledTaskNegation } from "../../tasks/index.ts";
import { clockListsIn } from "./clocks.ts";
import { RHYTHMS } from "./rhythms.ts";
import { withLatinDigits } from "./vocabulary.ts";

const MAX_LENGTH = 1200;
const REMINDER = /^(?:提醒我|remind\s+me\b|ذك[ّ]?رني)/i;

/** In Chinese "每天" opens "每天检查邮箱" and "每天多少" alike. Only a time of day or one of these raises the question. */
const CHINESE = /^\p{sc=Han}/u;
const CHINESE_TASK = /提醒|检查|巡检|汇报|发送|总结|整理|同步|抓取|运行|执行|生成|更新|通知|叫我/;

/**
 * Whether a message begins with a rhythm or asks to be reminded, as "Every Friday at five, …" does. A model then says
 * whether a schedule is wanted. In any other words the agent understands the wish, and has a tool for it.
 */
export function looksLikeScheduledTaskIntent(message: string, files: readonly unknown[] = []): boolean {
  const text = withLatinDigits(message.trim());
  if (files.length > 0 || text.length > MAX_LENGTH) return false;
  const opensWithRhythm = () => RHYTHMS.some(({ pattern }) => pattern.exec(text)?.index === 0);
  const namesTask = () => !CHINESE.test(text) || CHINESE_TASK.test(text) || clockListsIn(text).length > 0;
  return (REMINDER.test(text) || (opensWithRhythm() && namesTask())) && !hasScheduledTaskNegation(text);
}
