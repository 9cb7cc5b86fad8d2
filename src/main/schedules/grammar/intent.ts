import { hasScheduledTaskNegation } from "../../tasks/index.ts";
import { vocabulariesOf } from "../../words/index.ts";
import { clockListsIn } from "./clocks.ts";
import intentWords from "./intent-words.json";
import { RHYTHMS } from "./rhythms.ts";
import { withLatinDigits } from "./vocabulary.ts";

const MAX_LENGTH = 1200;
const WORDS = vocabulariesOf(intentWords);
const WEEKDAY_RANGE = /周[一二三四五六日天][到至~～-]周[一二三四五六日天]/;
const CHINESE = /\p{Script=Han}/u;
const OWN_HABIT = /^(?:I (?!want|need|would)|我每)/i;

const namesTime = (text: string): boolean => clockListsIn(text).some(({ isVague }) => !isVague);

/** As in a request for a page that shows daily figures. With a time of day it is a wish for them at that time. */
const looksLikeScheduleContentDescription = (text: string): boolean =>
  WORDS.periodic.occursIn(text) &&
  WORDS.content.occursIn(text) &&
  !WORDS.creation.occursIn(text) &&
  !namesTime(text);

/** Whether a message is worth asking the model about. By its words alone, since every message passes here. */
export function looksLikeScheduledTaskIntent(message: string, files: readonly unknown[] = []): boolean {
  const text = withLatinDigits(message.trim());
  if (files.length > 0 || text.length > MAX_LENGTH) return false;
  const hasRhythm = RHYTHMS.some(({ pattern }) => pattern.test(text));
  const recurs = hasRhythm || WORDS.recurring.occursIn(text) || WEEKDAY_RANGE.test(text);
  const asks =
    WORDS.explicit.occursIn(text) ||
    (hasRhythm && !CHINESE.test(text) && !onlySpeaksOfSchedule(text)) ||
    (recurs && (WORDS.taskVerb.occursIn(text) || namesTime(text)));
  return asks && !hasScheduledTaskNegation(text) && !looksLikeScheduleContentDescription(text);
}

/**
 * "What is my hourly rate?", "I run every day" and a notice of a weekly meeting hold a schedule for the grammar, which
 * cannot tell that nobody wants one.
 */
export function onlySpeaksOfSchedule(text: string): boolean {
  if (WORDS.reminder.occursIn(text)) return false;
  const isQuestionOrHabit = /[?？؟]$/.test(text) || OWN_HABIT.test(text);
  return WORDS.talk.occursIn(text) || (isQuestionOrHabit && !WORDS.asksForIt.occursIn(text));
}
