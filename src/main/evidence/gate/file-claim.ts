import { sentencesOf } from "../text-forms.ts";
import { reportedFiles, statementsOf } from "./reported-files.ts";
import { SAYS } from "./words/index.ts";

export const FILE_NAME =
  /\S\.(?:docx?|xlsx?|pptx?|pdf|od[tsp]|rtf|csv|md|png|jpe?g|webp|gif|svg|mp[34]|wav)\b/i;
const NAMED_FILE = /[\w\p{L}-]\.[a-z]\w{0,4}\b/iu;

/** Whether an answer reports a file as made. "The fund generated a profit" does not, nor does a denial or a promise. */
export function claimsMadeFile(answer: string): boolean {
  if (reportedFiles(answer).some(({ name, isNew }) => isNew && FILE_NAME.test(name))) return true;
  const sentences = statementsOf(answer);
  // In between stands the text that was asked for, such as a letter: "I generated a report every week."
  return [sentences[0], sentences.at(-1)].some(
    (sentence = "") =>
      !FILE_NAME.test(sentence) &&
      SAYS.mediaOutput.occursIn(sentence) &&
      SAYS.file.occursIn(sentence) &&
      !SAYS.prose.occursIn(sentence) &&
      !SAYS.notDone.occursIn(sentence),
  );
}

/** Whether an answer reports a change to a file that it names, and does not bring the new text itself. */
export function claimsChangedFile(answer: string): boolean {
  if (answer.includes("```")) return false;
  return sentencesOf(answer).some(
    (sentence) =>
      SAYS.changed.occursIn(sentence) && NAMED_FILE.test(sentence) && !SAYS.notDone.occursIn(sentence),
  );
}
