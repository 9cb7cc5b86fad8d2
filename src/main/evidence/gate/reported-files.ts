import { withoutPercentCodes } from "../../base/index.ts";
import { sentencesOf } from "../text-forms.ts";
import { SAYS } from "./words/index.ts";

export interface ReportedFile {
  readonly name: string;
  /** Said outright, where the answer begins or ends. What stands in between may be the text that was asked for. */
  readonly isFirm: boolean;
}

const ENDING =
  "\\.(?:docx?|xlsx?|pptx?|pdf|od[tsp]|rtf|txt|[ct]sv|md|markdown|html?|json|ya?ml|xml|png|jpe?g|webp|gif|svg|mp[34]|wav|zip|ics|vcf|epub|srt|py|css|sql)(?![\\w-]|\\.\\w)";
const FILE_ENDING = new RegExp(ENDING, "i");
/** Only a name between marks may hold blanks. */
const NAME = new RegExp(
  `[\`"“‘'«「《*(\\[]([^\`"“”«»「」《》*()\\[\\]\\n]{1,120}${ENDING})|([^\\s\`"“”‘’'«»「」《》*()\\[\\],，、;；:：]{1,120}${ENDING})`,
  "giu",
);
const QUOTATION = /"[^"\n]{0,300}"|“[^”\n]{0,300}”|«[^»\n]{0,300}»|「[^」\n]{0,300}」/g;
/** Code, quoted lines, and addresses of pages. */
const NOT_SAID = /^ *(`{3,}|~{3,})[\s\S]*?(?:^ *\1|(?![\s\S]))|^ *>.*$|\b[a-z][a-z+.-]{0,20}:\/\/[^\s)]+/gim;
const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** The files that an answer says it has written or changed. Offers, plans, questions and denials name none. */
export function reportedFiles(answer: string): ReportedFile[] {
  if (!FILE_ENDING.test(answer)) return [];
  const said = answer
    .replace(DIRECTION_MARKS, "")
    .replace(NOT_SAID, " ")
    .replace(QUOTATION, (quoted) => (SAYS.savedFile.occursIn(quoted) ? " " : quoted));
  const sentences = sentencesOf(said).filter((sentence) => sentence.trim());
  const frame = [sentences[0], sentences.at(-1)];
  const reported = sentences.flatMap((sentence) => filesIn(sentence, frame.includes(sentence)));
  return reported.length > 0 && SAYS.leftUndone.occursIn(said) ? [] : reported;
}

function filesIn(sentence: string, isInFrame: boolean): ReportedFile[] {
  if (!FILE_ENDING.test(sentence)) return [];
  const verb = [SAYS.savedFile, SAYS.changed, SAYS.mediaOutput, SAYS.delivered]
    .map((words) => words.firstIn(sentence))
    .find(Boolean);
  if (!verb || SAYS.notDone.occursIn(sentence)) return [];
  const isFirm = isInFrame && SAYS.savedFile.occursIn(sentence);
  const behind = namesIn(sentence.slice(verb.end));
  const names = behind.length > 0 ? behind : namesIn(sentence.slice(0, verb.start)).slice(-1);
  return names.map((name) => ({ name, isFirm }));
}

const namesIn = (text: string): string[] =>
  [...text.matchAll(NAME)].map(([, marked, plain = ""]) => {
    const name = (marked ?? plain).trim().replace(/\\(?=[_*~-])/g, "");
    return withoutPercentCodes(name) ?? name;
  });
