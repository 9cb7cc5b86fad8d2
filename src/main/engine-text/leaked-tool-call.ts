import { withoutCode } from "./without-code.ts";

/** Models write their calls with one of these between the brackets. */
const BAR = "[｜|▁]";

const NAME = "(?:[a-z]+:)?(?:tool_calls?|function_calls?|invoke|function)";
/** "List<Function>" is a type and "<function name" a word: a call names its tool, or stands between tags of its own. */
const OPENING =
  "<(?:tool_calls?|(?:[a-z]+:)?function_calls?|(?:[a-z]+:)?invoke +name=[^<>\\n]*|function=[^<>\\n]*)(?:>|$)";

const CALLS: readonly RegExp[] = [
  new RegExp(`${BAR}{1,3}\\s*DSML\\s*${BAR}{1,3}`, "i"),
  new RegExp(`<\\s*${BAR}{1,3}[^<>]{0,48}\\b(?:tool_calls?|invoke|parameter|function)\\b`, "i"),
  // Where a sentence only speaks of such a tag, the sentence goes on behind it.
  new RegExp(`(?:^|>)[ \\t]*${OPENING}|${OPENING}\\s*(?:[<{[]|$)`, "im"),
  new RegExp(`^[ \\t]*</${NAME}>|</${NAME}>\\s*(?![\\s\\S])`, "im"),
];

/** Behind a call stand its tags or its JSON. */
const STRAY_END = new RegExp(`(?<=[^\\s>}\\]])\\s*(?:</${NAME}>\\s*)+$`, "i");

const TAG = new RegExp(`</?${NAME}\\b`, "i");

/**
 * Local models also close a call that they never began, below a whole answer. An answer on such tags shows more of them, or
 * names one within a sentence.
 */
export function withoutStrayEnd(text: string): string {
  const answer = text.replace(STRAY_END, "");
  const isNamed = /^ /.test(text.slice(answer.length)) && !/[.!?]$/.test(answer);
  return isNamed || TAG.test(answer) ? text : answer;
}

/** Whether a model wrote its tool call as text in place of making it. Code that a text shows is no call. */
export function looksLikeLeakedToolCallText(text: string): boolean {
  if (!text.includes("<") && !/DSML/i.test(text)) return false;
  const said = withoutCode(text).replace(STRAY_END, "");
  return CALLS.some((call) => call.test(said));
}
