/*
 * Parts of one text by several hands, such as a test by three teachers, run on as if one had written them: on the same pages, in one
 * look, and, where that is asked for, with questions that count on.
 */
import type { Element } from "@xmldom/xmldom";
import { distinct, escapeRegExp, withPlainDigits } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { numberIn } from "../templates/clauses.ts";
import { ORDER } from "../templates/looks.ts";
import { letterOf } from "../templates/models-of-lines.ts";
import { nearest, replaceInParagraph, setText } from "../templates/paragraphs.ts";
import { bodyOf, childOf, childrenOf, MAIN, piecesOf, styleOf, textOf } from "./blocks.ts";
import { appendOnPagesOf, countCaptionsOn, setStyle, wearStylesOf } from "./brought-chapter.ts";
import { type ClauseNumbers, clauseNumbersIn } from "./clause-numbers.ts";
import { kindOfNumber } from "./clause-rows.ts";
import { longestRun } from "./dressed-paragraphs.ts";
import { arabicOf, writtenLike } from "./typed-numbers.ts";

const DASH = String.raw`\p{Pd}(?=\s|\p{sc=Arabic})`;
/** "3．", "3. ", "3、" or "٣- ", and no "3.5 kg". */
const NUMBER = new RegExp(String.raw`^\s*()(\p{Nd}{1,3})\s*([.．、)）](?!\p{Nd})|${DASH})(\s*)`, "u");
/** "س3)", "Question 3:" or "السؤال (3):". Captions and chapters begin alike, so only a row of such lines is one of questions. */
const NAMED_NUMBER = new RegExp(
  String.raw`^\s*((?:[\p{L}\p{M}]{1,4}|(?:[\p{L}\p{M}]+[.\s]+){1,2})?\p{Ps}?)(\p{Nd}{1,3})\s*(\p{Pe}?[.．、:：/](?!\p{Nd})|\p{Pe}|${DASH})(\s*)`,
  "u",
);

interface Question {
  readonly line: Element;
  readonly number: number;
  /** The whole of what stands before its text, and the parts of that. */
  readonly written: string;
  readonly lead: string;
  readonly digits: string;
  readonly mark: string;
  readonly gap: string;
  /** Null where the number is typed. */
  readonly counted: { readonly list: string; readonly level: number } | null;
}

const lineOf = (line: Element, numbers: ClauseNumbers): string =>
  `${numbers.get(line)?.label.trim() ?? ""}${textOf(line)}`;

/** Numbers in a table or a text box are answers or examples. */
function numberedIn(blocks: readonly Element[], numbers: ClauseNumbers): Question[] {
  return blocks.flatMap((line) => {
    const counted = numbers.get(line) ?? null;
    const text = line.localName === "p" ? (counted?.label.trim() ?? textOf(line)) : "";
    const [written = "", lead = "", digits = "", mark = "", gap = ""] =
      NUMBER.exec(text) ?? NAMED_NUMBER.exec(text) ?? [];
    return digits ? [{ line, number: arabicOf(digits), written, lead, digits, mark, gap, counted }] : [];
  });
}

/** Those numbered as `like`, or else the longest row: others are answers, chapters or captions. Behind a word, it counts from one. */
function questionsIn(blocks: readonly Element[], numbers: ClauseNumbers, like = ""): Question[] {
  const all = numberedIn(blocks, numbers);
  const rowOf = (lead: string) => all.filter((one) => one.lead.trim() === lead);
  const same = like ? rowOf(like) : [];
  if (same.length) return same;
  const leads = distinct(all.map(({ lead }) => lead.trim())).filter(Boolean);
  const named = leads
    .map(rowOf)
    .filter((row) => row.length > 1 && row.every(({ number }, place) => number === place + 1));
  return named.reduce((longest, row) => (row.length > longest.length ? row : longest), rowOf(""));
}

const TYPEFACE = ["rFonts"];
const FACE = [...TYPEFACE, "sz", "szCs"];
const FACE_OF_HEADING = [...FACE, "b", "bCs"];

/** A mere hint at the script of its letters is no look. */
const faceOf = (run: Element | undefined, names: readonly string[]): Element[] =>
  childrenOf(childOf(run, "rPr") ?? elementLike(run as Element, "rPr")).filter(
    ({ localName, attributes }) =>
      names.includes(localName ?? "") &&
      (localName !== "rFonts" || [...attributes].some(({ name }) => !/^(?:w:hint|xmlns.*)$/.test(name))),
  );

const keyOf = (face: readonly Element[]): string => face.join("").replace(/ w:hint="\w+"/g, "");

/** What stands out in its line keeps its own look, such as a symbol in another typeface. */
function wearFace(line: Element, model: Element, names: readonly string[]): void {
  const [own, other] = [longestRun(line), longestRun(model)];
  if (!own || !other) return;
  const [usual, fresh] = [keyOf(faceOf(own, names)), faceOf(other, names)];
  if (usual === keyOf(fresh)) return;
  for (const run of childrenOf(line).filter(({ nodeName }) => nodeName === "w:r")) {
    const old = faceOf(run, names);
    if (keyOf(old) !== usual) continue;
    const format = childOf(run, "rPr") ?? run.insertBefore(elementLike(run, "rPr"), run.firstChild);
    remove(...old, ...childrenOf(format as Element).filter(({ localName }) => localName === "rFonts"));
    const all = [...childrenOf(format as Element), ...fresh.map((one) => one.cloneNode(true) as Element)];
    const placeOf = ({ localName }: Element) => ORDER.w?.indexOf(localName ?? "") ?? 0;
    for (const one of all.sort((a, b) => placeOf(a) - placeOf(b))) format.appendChild(one);
  }
}

/** Headings, questions and answers look as those of the first part, and running text as most of its text does. */
function dressLikeFirst(
  first: readonly Element[],
  lines: readonly Element[],
  { numbers, questions }: { numbers: ClauseNumbers; questions: ReadonlySet<Element> },
): void {
  const rankOf = (line: Element) => {
    const text = lineOf(line, numbers);
    if (questions.has(line)) return "question";
    return letterOf(text) ? "answer" : kindOfNumber(text);
  };
  const models = new Map(first.toReversed().map((line) => [rankOf(line), line]));
  const faceOfLine = (line: Element, names = FACE) => keyOf(faceOf(longestRun(line) ?? line, names));
  const usualIn = (all: readonly Element[]) => {
    const letters = new Map<string, number>();
    for (const line of all)
      letters.set(faceOfLine(line), (letters.get(faceOfLine(line)) ?? 0) + textOf(line).length);
    const [usual] = [...letters].sort(([, one], [, other]) => other - one);
    return all.find((line) => faceOfLine(line) === usual?.[0]);
  };
  const [usual, theirs] = [usualIn(first), usualIn(lines)];
  // What is larger than the text around it stays so.
  const asUsual = [FACE, TYPEFACE].map((names) => ({ names, face: theirs && faceOfLine(theirs, names) }));
  for (const line of lines) {
    // What begins with a number in a table is no question.
    const rank = nearest(line, ["tbl"]) ? "" : rankOf(line);
    const model = rank ? models.get(rank) : undefined;
    const isHeading = rank !== "question" && rank !== "answer";
    // A style may also number its lines.
    if (model && numbers.has(line) === numbers.has(model)) setStyle(line, styleOf(model));
    if (model) wearFace(line, model, isHeading ? FACE_OF_HEADING : FACE);
    const same = asUsual.find(({ names, face }) => faceOfLine(line, names) === face);
    if (!model && usual && same) wearFace(line, usual, same.names);
  }
}

async function startAt(
  book: OfficePackage,
  { list, level }: NonNullable<Question["counted"]>,
  start: number,
) {
  const own = elementsIn(await book.part("word/numbering.xml"), "num").find(
    (one) => one.getAttribute("w:numId") === list,
  );
  if (!own) return;
  const isOfLevel = (one: Element) => one.getAttribute("w:ilvl") === String(level);
  const override = elementsIn(own, "lvlOverride").find(isOfLevel) ?? elementLike(own, "lvlOverride");
  override.setAttribute("w:ilvl", String(level));
  own.appendChild(override);
  remove(...childrenOf(override).filter(({ localName }) => localName === "startOverride"));
  const begin = elementLike(own, "startOverride");
  begin.setAttribute("w:val", String(start));
  override.insertBefore(begin, override.firstChild);
}

interface CountedOn {
  /** Old to new. */
  readonly numbersChanged: Readonly<Record<string, string>>;
  readonly numberedTwice?: unknown;
}

/** Null where there is nothing to count on. */
async function countQuestionsOn(
  book: OfficePackage,
  first: readonly Element[],
  blocks: readonly Element[],
): Promise<CountedOn | null> {
  const numbers = await clauseNumbersIn(book);
  // A key with only some answers may stand behind the last question.
  const model = questionsIn(first, numbers)
    .sort((one, other) => one.number - other.number)
    .at(-1);
  const questions = questionsIn(blocks, numbers, model?.lead.trim());
  if (!model || !questions.length) return null;
  const isQuestion = new Set(questions.map(({ line }) => line));
  // A list that also counts the answers begins them anew at each question, and a number can be typed only beside words.
  const staying = new Set(
    blocks.flatMap((line) => {
      const canLeave = isQuestion.has(line) && (model.counted || piecesOf(line).length);
      return canLeave ? [] : (numbers.get(line)?.list ?? []);
    }),
  );
  const begun = new Set<string>();
  for (const { line, number, written, gap, counted } of questions) {
    const now = number + model.number;
    const [piece] = piecesOf(line);
    if (counted && staying.has(counted.list)) {
      if (!begun.has(counted.list)) await startAt(book, counted, now);
      begun.add(counted.list);
      continue;
    }
    const typed = model.counted ? "" : `${model.lead}${writtenLike(model.digits, now)}${model.mark}`;
    if (counted && piece) setText(piece, `${typed}${model.gap}${piece.textContent}`);
    else
      replaceInParagraph(
        line,
        new RegExp(`^${escapeRegExp(written)}`, "gu"),
        () => typed && `${typed}${gap}`,
      );
    if (counted || model.counted) numberIn(line, model.counted ?? { list: "0", level: 0 });
  }
  const twice = questions.filter(({ number }, place) =>
    questions.slice(0, place).some((one) => one.number === number),
  );
  return {
    numbersChanged: Object.fromEntries(questions.map(({ number }) => [number, `${number + model.number}`])),
    ...(twice.length > 0 && { numberedTwice: shortList(twice.map(({ line }) => textOf(line))) }),
  };
}

const QUESTIONS =
  "Of each part that came: the old and new numbers of its questions, and the lines that may name one by its old number. Correct those that do, each with its whole line as the phrase. In numberedTwice are lines whose number the part has before: right in a key with the answers, and yours to correct where a section began anew.";

const NO_QUESTIONS =
  'None: no two of these files have rows of lines that begin with numbers such as "1.", "1、" or "Q1)", so all numbers are as they were.';

/** Each of the `files` behind the text of the `book`, in their order. */
export async function runOnParts(
  book: OfficePackage,
  files: readonly OfficePackage[],
  isCounting: boolean,
): Promise<object> {
  const body = bodyOf(await book.part(MAIN));
  const first = childrenOf(body).filter(({ localName }) => localName === "p");
  const parts: object[] = [];
  for (const [index, file] of files.entries()) {
    const above = childrenOf(body);
    const blocks = await appendOnPagesOf(book, file, undefined, index + 1);
    await wearStylesOf(book, { own: above, blocks, all: blocks, lower: 0 });
    countCaptionsOn(above, blocks);
    const counted = isCounting ? await countQuestionsOn(book, above, blocks) : null;
    const lines = blocks.flatMap((block) => (block.localName === "tbl" ? elementsIn(block, "p") : block));
    const numbers = await clauseNumbersIn(book);
    const models = questionsIn(first, numbers);
    const own = questionsIn(blocks, numbers, models[0]?.lead.trim());
    dressLikeFirst(first, lines, {
      numbers,
      questions: new Set([...models, ...own].map(({ line }) => line)),
    });
    if (!counted) continue;
    const isNamed = new RegExp(
      `\\p{L}\\s?(?:${Object.keys(counted.numbersChanged).join("|")})(?![\\p{Nd}.])`,
      "u",
    );
    const labels = new Map(own.map(({ line, written }) => [line, written]));
    const linesToCheck = lines
      .map((line) => textOf(line).replace(labels.get(line) ?? "", ""))
      .filter((text) => isNamed.test(withPlainDigits(text)));
    parts.push({
      ...counted,
      ...(linesToCheck.length > 0 && { linesToCheck: shortList(linesToCheck) }),
    });
  }
  if (!isCounting) return {};
  return { questionsCounted: parts.length ? { note: QUESTIONS, parts } : NO_QUESTIONS };
}
