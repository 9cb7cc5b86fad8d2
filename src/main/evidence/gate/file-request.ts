import { WORDS } from "../external-facts/words/index.ts";
import { sentencesOf } from "../text-forms.ts";
import { namesFile } from "./reported-files.ts";
import { SAYS } from "./words/index.ts";

const isAboutFile = (text: string): boolean =>
  namesFile(text) || SAYS.file.occursIn(text) || SAYS.asksForFile.occursIn(text);

/** Whether the answer may tell of files that nobody made: the user asks about one, or wants words that speak of one. */
export const wantsWords = (userText: string): boolean =>
  [WORDS.drafting, WORDS.rewording, WORDS.creative].some((words) => words.occursIn(userText)) ||
  sentencesOf(userText).some((sentence) => SAYS.asksAboutFile.occursIn(sentence) && isAboutFile(sentence));
