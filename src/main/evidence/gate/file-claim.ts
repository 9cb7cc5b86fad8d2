import { sentencesOf } from "../text-forms.ts";
import { SAYS } from "./words/index.ts";

const FILE_NAME = /\S\.(?:docx?|xlsx?|pptx?|pdf|od[tsp]|rtf|csv|md|png|jpe?g|webp|gif|svg|mp[34]|wav)\b/i;

/** Whether an answer reports a file as made. "The fund generated a profit" does not, nor does a denial or a promise. */
export function claimsMadeFile(answer: string): boolean {
  const sentences = sentencesOf(answer.trim());
  // In between stands the text that was asked for, such as a letter: "I generated a report every week."
  const frame = [sentences[0], sentences.at(-1)];
  const speaksOfFile = (sentence: string) =>
    FILE_NAME.test(sentence) ||
    (frame.includes(sentence) && SAYS.file.occursIn(sentence) && !SAYS.prose.occursIn(sentence));
  return sentences.some(
    (sentence) =>
      SAYS.mediaOutput.occursIn(sentence) && !SAYS.notDone.occursIn(sentence) && speaksOfFile(sentence),
  );
}
