import { escapeRegExp } from "../../../shared/values/index.ts";
import { withoutPercentCodes } from "../../base/index.ts";
import { isQuestion, sentencesOf } from "../text-forms.ts";
import { SAYS } from "./words/index.ts";

export interface ReportedFile {
  readonly name: string;
  /** Not said of a file that was only changed. */
  readonly isNew: boolean;
}

const ENDING =
  "\\.(?:docx?|xlsx?|pptx?|pdf|od[tsp]|rtf|txt|[ct]sv|md|markdown|html?|json|ya?ml|xml|png|jpe?g|webp|gif|svg|mp[34]|wav|zip|ics|vcf|epub|srt|py|css|sql)(?![\\w-]|\\.\\w)";
const FILE_ENDING = new RegExp(ENDING, "i");
/** Only a name between marks may hold blanks. */
const NAME = new RegExp(
  `(?:[\`"“‘«「《*(\\[]|(?<![a-z])')([^\`"“”«»「」《》*()\\[\\]\\n]{1,120}${ENDING})|([^\\s\`"“”‘’'«»「」《》*()\\[\\],，、;；:：]{1,120}${ENDING})`,
  "giu",
);
/** Stands before what a file was made from, or instead of. */
const SOURCE =
  /(?:(?:^|[^a-z])(?:from|of|with|for|about|on|than|using)(?: (?:the|this|that|these|those|your|my|attached|files?|documents?|pdfs?|in|to|as))*|[^a-z](?:from|of)(?: [a-z]+){1,4} \(|从|根据|用)[^\p{L}\p{N}]*$/iu;
const BETWEEN_LISTED = /^[^\p{L}\p{N}，]*(?:and|和|及|以及|و)?[^\p{L}\p{N}，]*$/iu;
const QUOTATION = /"[^"\n]{0,300}"|“[^”\n]{0,300}”|«[^»\n]{0,300}»|「[^」\n]{0,300}」/g;
/** Code, quoted lines, tables, and addresses of pages. */
const NOT_SAID =
  /^ *(`{3,}|~{3,})[\s\S]*?(?:^ *\1|(?![\s\S]))|^ *[>|].*$|\b(?:[a-z][a-z+.-]{0,20}:\/\/|www\.)[^\s)]+/gim;
/** "I have saved it here:" and the file in the next line are one sentence. */
const BEFORE_LISTED_FILE = new RegExp(
  `([:：][*_]*)\\s*\\n[^\\p{L}\\p{N}\\n]*(?:1[.)][^\\p{L}\\p{N}\\n]*)?(?=\\S*${ENDING}[^\\p{L}\\p{N}\\n]*$)`,
  "gimu",
);
const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
/** A longer sentence says more than "Sure!" or "Let me know if you need anything else". */
const MAX_COURTESY_CHARS = 120;

export const namesFile = (text: string): boolean => FILE_ENDING.test(text);

/** Put behind a name whose own ending doesn't show that it is a file's. */
const SHOWN_ENDING = ".txt";

/**
 * The files that an answer says it has written or changed. Offers, plans, questions and denials name none. `tried` are
 * names of files that the turn tried to write: "sum.js" is one of them, where "Node.js" is none.
 */
export function reportedFiles(answer: string, tried: readonly string[] = []): ReportedFile[] {
  const unusual = tried.filter((name) => name && !namesFile(name));
  if (unusual.length === 0) return filesReportedBy(answer);
  const names = unusual.map(escapeRegExp).join("|");
  const shown = answer.replace(
    new RegExp(`(?<![a-z\\d_.-])(?:${names})(?![a-z\\d_-]|\\.\\w)`, "gi"),
    `$&${SHOWN_ENDING}`,
  );
  return filesReportedBy(shown).map((file) => {
    const name = file.name.slice(0, -SHOWN_ENDING.length);
    return unusual.some((one) => name.toLowerCase().endsWith(one.toLowerCase())) ? { ...file, name } : file;
  });
}

function filesReportedBy(answer: string): ReportedFile[] {
  return namesFile(answer) ? statementsOf(answer).flatMap(filesIn) : [];
}

/** The sentences in which an answer speaks for itself. */
export const statementsOf = (answer: string): string[] =>
  spokenSentencesOf(answer).filter((sentence) => !isCourtesy(sentence));

export function spokenSentencesOf(answer: string): string[] {
  const said = answer
    .replace(DIRECTION_MARKS, "")
    .replace(NOT_SAID, " ")
    .replace(QUOTATION, (quoted) => (SAYS.savedFile.occursIn(quoted) ? " " : quoted))
    .replace(BEFORE_LISTED_FILE, "$1 ");
  return sentencesOf(said).filter((sentence) => sentence.trim());
}

const isCourtesy = (sentence: string): boolean =>
  sentence.length <= MAX_COURTESY_CHARS && !namesFile(sentence) && SAYS.courtesy.occursIn(sentence);

function filesIn(sentence: string): ReportedFile[] {
  if (!namesFile(sentence)) return [];
  const verb = [SAYS.savedFile, SAYS.changed, SAYS.delivered]
    .map((words) => words.firstIn(sentence))
    .find(Boolean);
  if (!verb) return [];
  const before = sentence.slice(0, verb.end);
  const [behind = ""] = sentence.slice(verb.end).split(/[;；]/);
  const isNamedBehind = namesFile(behind);
  // "I have changed it" is of no file that was named before, and "notes.md has been changed" is.
  const isOfAgent = /^(?:i|we)\b/i.test(sentence.slice(verb.start));
  const files = isNamedBehind ? listedNames(behind) : isOfAgent ? [] : namesIn(before).slice(-1);
  // "With no changes" behind the last name denies nothing.
  const report = before + (isNamedBehind ? behind.slice(0, files.at(-1)?.end) : "");
  const isDenied = SAYS.notDone.occursIn(report) || SAYS.onlyPlanned.occursIn(before) || isQuestion(sentence);
  const isNew = SAYS.mediaOutput.occursIn(sentence) || SAYS.delivered.occursIn(sentence);
  return isDenied ? [] : files.map(({ name }) => ({ name, isNew }));
}

/** The first files that are named as results, in one list. */
function listedNames(text: string): NamedFile[] {
  const results: NamedFile[] = [];
  let end = 0;
  for (const file of namesIn(text)) {
    const before = text.slice(end, file.start);
    if (results.length > 0 && !BETWEEN_LISTED.test(before)) break;
    if (results.length > 0 || !SOURCE.test(before)) results.push(file);
    end = file.end;
  }
  return results;
}

interface NamedFile {
  readonly name: string;
  readonly start: number;
  readonly end: number;
}

const namesIn = (text: string): NamedFile[] =>
  [...text.matchAll(NAME)].map(({ 0: found, 1: marked, 2: plain = "", index }) => {
    const name = (marked ?? plain).trim().replace(/\\(?=[_*~-])/g, "");
    return {
      name: withoutPercentCodes(name) ?? name,
      start: index + (marked ? 1 : 0),
      end: index + found.length,
    };
  });
