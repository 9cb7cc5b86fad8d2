import { hasScheduledTaskNegation } from "../../tasks/index.ts";
import { RHYTHMS } from "./rhythms.ts";
import { withLatinDigits } from "./vocabulary.ts";

const MAX_LENGTH = 1200;
const REMINDER = /^(?:提醒我|remind\s+me\b|ذك[ّ]?رني)/i;

/**
 * Whether a message begins with a rhythm or asks to be reminded, as "Every Friday at five, …" does. A model then says
 * whether a schedule is wanted. In any other words the agent understands the wish, and has a tool for it.
 */
export function looksLikeScheduledTaskIntent(message: string, files: readonly unknown[] = []): boolean {
  const text = withLatinDigits(message.trim());
  if (files.length > 0 || text.length > MAX_LENGTH) return false;
  const opensWithRhythm = () => RHYTHMS.some(({ pattern }) => pattern.exec(text)?.index === 0);
  return (REMINDER.test(text) || opensWithRhythm()) && !hasScheduledTaskNegation(text);
}
