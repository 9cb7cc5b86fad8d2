import path from "node:path";
import { SOURCE_CODE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { excerptsFor } from "../claims/excerpts.ts";
import { type Page, Passages } from "../claims/passages.ts";
import { withoutLinks } from "../claims/source-urls.ts";
import { isNumberIn, readingsOf, termsOf, withWesternNumbers } from "../claims/terms.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { fileNameOf } from "../ledger/paths.ts";
import { sentencesOf } from "../text-forms.ts";
import type { AnswerRequest } from "./answer-request.ts";

const MAX_DOCUMENTS = 5;
const MAX_ASKED = 8;
/** For all of them. Scanned pages take minutes, and the user waits. */
const READ_LIMIT_MS = 15_000;
/** Of two digits or more, and no part of a word: "3 sheets" and "Q4" are not told as results. */
const FIGURE = /(?<![\p{L}\d.,:])\d(?:[\d.,:'\u00a0\u202f]*\d)+(?!\p{Script=Latin}{3})/gu;
const TIME_OF_DAY = /\b\d{1,2}:\d\d\b/;
const DECIMAL = /^\d+\.\d+$/;
/** As a workbook stores what a formula gives, and shows it rounded. */
const UNROUNDED = /\.\d{6,}$/;
/** Blocks of code, names of files and commits. What a program has printed is told as its output. */
const NO_FIGURES = /```[\s\S]*?(?:```|$)|\S+\.[a-z]\w{1,4}\b|\b(?=\d*[a-f])[a-f\d]{7,40}\b/gi;
/** In characters. The sums of a longer text would take too long. */
const MAX_SUMMED = 200_000;
const PLAIN_NUMBER = /^\s*-?[\d,]+(?:\.\d+)?\s*$/;

/** The text of a file; null when it cannot be read. Never rejects. */
export type ReadDocument = (path: string, stop: AbortSignal) => Promise<string | null>;

/** Nobody tells the figures of a program: those in the answer are of tests, tickets and ports. */
const isSourceCode = (file: string) => SOURCE_CODE_EXTENSIONS.has(path.extname(file).toLowerCase());

interface Figure {
  readonly written: string;
  readonly sentence: string;
}

/**
 * The figures of an answer in place of which the documents that its turn has made hold others. The model is asked only
 * about those that stand in none of them, and only when there are any.
 */
export async function figuresUnlikeDocuments(
  { assistant, userText, artifacts }: AnswerRequest,
  readDocument: ReadDocument,
  askYesOrNo: AskYesOrNo,
): Promise<string[]> {
  const documents = artifacts
    .filter(({ kind = "file", isMoved, path: file }) => kind === "file" && !isMoved && !isSourceCode(file))
    .slice(0, MAX_DOCUMENTS);
  const namesHold = holds(documents.flatMap(({ path }) => termsOf(path)));
  // A number in a document's name is told as its name.
  const figures = figuresOf(assistant).filter((figure) => !namesHold(figure));
  if (documents.length === 0 || figures.length === 0) return [];

  const readUntil = AbortSignal.timeout(READ_LIMIT_MS);
  const pages: Page[] = [];
  for (const { path } of documents) {
    const text = await readDocument(path, readUntil);
    if (text) pages.push({ address: fileNameOf(path), text, isSnippet: false });
  }
  const passages = await Passages.of(pages);
  const sums = pages.flatMap(({ text }) => columnSums(text));
  const terms = [...passages.all.flatMap((passage) => [...passage.terms]), ...sums];
  const documentsHold = holds(terms);
  // A workbook stores 30.8% as 0.308.
  const shown = terms
    .filter((term) => DECIMAL.test(term))
    .flatMap((term) => [100 * Number(term), ...(UNROUNDED.test(term) ? [Number(term)] : [])]);
  // "The meeting is at 9:00" tells nothing of a table without times.
  const haveTimes = pages.some(({ text }) => TIME_OF_DAY.test(text));
  const unknown = figures
    .filter((figure) => !documentsHold(figure) && !isRoundedFrom(shown, figure))
    .filter(({ written }) => haveTimes || !TIME_OF_DAY.test(written))
    .slice(0, MAX_ASKED);
  if (unknown.length === 0 || pages.length === 0) return [];

  const excerpts = await excerptsFor(assistant, userText, passages);
  const texts = {
    user_request: userText,
    documents: excerpts.map(({ address, text }) => `${address}\n${text}`).join("\n\n"),
    answer: assistant,
  };
  const rulings = await askYesOrNo({ texts, statements: unknown.map(isContradicted) });
  return distinct(unknown.filter((_, index) => rulings?.[index]).map(({ written }) => written));
}

const holds = (terms: readonly string[]) => {
  const known = new Set(terms);
  return ({ written }: Figure) => isNumberIn(known, written);
};

function isRoundedFrom(numbers: readonly number[], { written }: Figure): boolean {
  return readingsOf(written).some((reading) => {
    const figure = Number(termsOf(reading).join(" "));
    const half = 0.5 / 10 ** (/\.(\d+)$/.exec(reading)?.[1]?.length ?? 0);
    return numbers.some((number) => Math.abs(number - figure) <= half);
  });
}

/** Whoever has a table filled in is told what it comes to, which mostly stands nowhere in it. */
function columnSums(text: string): string[] {
  const sums: string[] = [];
  let columns: number[] = [];
  for (const line of [...text.slice(0, MAX_SUMMED).split("\n"), ""]) {
    if (!line.startsWith("|")) {
      sums.push(...columns.flatMap((sum) => termsOf(sum.toFixed(2))));
      columns = [];
      continue;
    }
    for (const [index, cell] of line.split("|").entries())
      if (PLAIN_NUMBER.test(cell)) columns[index] = (columns[index] ?? 0) + Number(cell.replaceAll(",", ""));
  }
  return sums;
}

const isContradicted = ({ written, sentence }: Figure): string =>
  `The answer tells ${written} as a figure of the documents (${JSON.stringify(sentence)}), and for that very thing they hold another figure. (False for what follows from their figures, for rounding and other units, and for what the answer tells of an earlier version, of a source or of its own work.)`;

function figuresOf(answer: string): Figure[] {
  const said = withWesternNumbers(withoutLinks(answer).replace(NO_FIGURES, " "));
  return sentencesOf(said).flatMap((sentence) =>
    (sentence.match(FIGURE) ?? []).map((written) => ({ written, sentence: sentence.trim() })),
  );
}
