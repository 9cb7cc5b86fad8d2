import TEXTS from "./lost-turn-texts.json" with { type: "json" };

/*
 * What is stored with, or in place of, the answer of a turn that never came to its own end. It is written in the
 * language that the user had then. The page says the same by its code, and so must know these words in each language.
 */

export type LostTurnCode = keyof typeof TEXTS;

/** Stands in place of an answer when nobody can tell whether the engine ran the turn. */
export const DISPATCH_OUTCOME_UNKNOWN_ASSISTANT = TEXTS.DISPATCH_OUTCOME_UNKNOWN["zh-CN"];

/** Stands in place of an answer when the turn never reached the engine. */
export const DISPATCH_BLOCKED_ASSISTANT = TEXTS.DISPATCH_BLOCKED["zh-CN"];

export const lostTurnNote = (code: LostTurnCode, locale: keyof (typeof TEXTS)[LostTurnCode]) => ({
  code,
  text: TEXTS[code][locale],
});

/** The note whose words stand in a stored answer; null when they don't. */
export function lostTurnNoteIn(
  stored: string,
  code: LostTurnCode,
): { code: LostTurnCode; text: string } | null {
  const text = Object.values(TEXTS[code]).find((words) => stored.includes(words));
  return text === undefined ? null : { code, text };
}
