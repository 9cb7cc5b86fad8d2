/* Formulas that a phrase goes over. The extracted text shows them in TeX, and Word's file has no text for them. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { equationInField } from "../../../shared/equation-fields/index.ts";
import { markedEquation } from "../../../shared/equations/index.ts";
import { distinct, escapeRegExp } from "../../../shared/values/index.ts";
import { Refusal } from "../../base/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import {
  childOf,
  childrenOf,
  formulaAround,
  nearest,
  piecesOf,
  textOfParagraph,
} from "../templates/paragraphs.ts";
import { type ClauseNumbers, GONE, treeOf } from "./clause-numbers.ts";
import { formulaFieldsIn } from "./formula-fields.ts";
import { runsWith, withBackslash } from "./new-formulas.ts";

/** Behind the letters that hold the places of new formulas. */
const FIRST_LETTER = 0x10_f000;
const LETTER = /[\u{10F000}-\u{10FFFD}]/u;
const LETTERS = new RegExp(LETTER, "gu");

interface Shown {
  readonly paragraph: Element;
  readonly tex: string;
  /** Beside each other: an older file has several for one formula. */
  readonly elements: readonly Element[];
}

export class NamedFormulas {
  readonly #byLetter = new Map<string, Shown[]>();

  /**
   * Until `close`, a formula that a phrase names is a letter, in the changes and in the paragraphs that have the words around it
   * too. So it goes, stays and moves with these.
   */
  open(
    paragraphs: readonly Element[],
    changes: Readonly<Record<string, string>>,
    numbers: ClauseNumbers = new Map(),
  ): Record<string, string> {
    const keys = Object.keys(changes).join("\n");
    const shown = keys.includes("$") ? paragraphs.flatMap(formulasOf) : [];
    const named = distinct(shown.map(({ tex }) => tex))
      .map((tex) => ({ tex, written: asWritten(tex) }))
      .filter(({ written }) => new RegExp(written).test(keys));
    if (!named.length) return { ...changes };
    const letters = named.map((_, index) => String.fromCodePoint(FIRST_LETTER + index));
    for (const [index, { tex }] of named.entries())
      this.#byLetter.set(
        letters[index] ?? "",
        shown.filter((one) => one.tex === tex),
      );
    const any = new RegExp(named.map(({ written }) => `(${written})`).join("|"), "g");
    const withLetters = (text: string) =>
      text.replace(any, (_, ...found) => letters[found.findIndex((one) => one !== undefined)] ?? "");
    const opened = Object.entries(changes).map((one) => one.map(withLetters) as [string, string]);
    const lines = opened
      .flatMap(([phrase]) => phrase.split(/[\t\n|]/))
      .filter((line) => LETTER.test(line))
      .map(inEssence);
    for (const paragraph of new Set(shown.map((one) => one.paragraph))) {
      const own = [...this.#byLetter].flatMap(([letter, all]) =>
        all.flatMap((one) =>
          one.paragraph === paragraph ? { elements: one.elements, run: putLetter(letter, one.elements) } : [],
        ),
      );
      const text = inEssence(`${numbers.get(paragraph)?.label ?? ""}${textOfParagraph(paragraph)}`);
      if (!lines.some((line) => text.includes(line)))
        for (const { run, elements } of own) putBack(run, elements);
    }
    return Object.fromEntries(opened);
  }

  /** To be called when the wordings stand in the file. */
  close(parts: readonly Document[]): void {
    if (!this.#byLetter.size) return;
    for (const [run, letter] of runsWith(LETTER, parts)) {
      const all = this.#byLetter.get(letter) ?? [];
      // Another paragraph may have it in another size.
      const { elements = [] } = all.find((one) => one.paragraph === nearest(run, ["p"])) ?? all[0] ?? {};
      putBack(run, elements);
    }
    for (const line of parts.flatMap((part) => elementsIn(part, "oMathPara"))) keepToFormulas(line);
  }

  /** With the formulas in TeX, as whoever gave the phrases knows them. Also in why it was refused. */
  inAnswer(work: () => Promise<object>): Promise<object> {
    return answerWith(work, (answer) =>
      answer.replace(LETTERS, (letter) => withBackslash(this.#byLetter.get(letter)?.[0]?.tex ?? letter)),
    );
  }
}

/** Its answer, or why it was refused, with other words for some that its JSON has. */
export async function answerWith(
  work: () => Promise<object>,
  reword: (answer: string) => string,
): Promise<object> {
  const reworded = (answer: object): object => JSON.parse(reword(JSON.stringify(answer)));
  try {
    return reworded(await work());
  } catch (error) {
    throw error instanceof Refusal ? new Refusal(error.message, reworded(error.members)) : error;
  }
}

/** Of the `paragraphs`, those that begin with the formula that a phrase begins with. */
export function beginningLike(phrase: string, paragraphs: readonly Element[]): Element[] {
  if (!phrase.trimStart().startsWith("$")) return [];
  return paragraphs.filter((paragraph) => {
    const [formula] = formulasOf(paragraph);
    const first = formulaAround(piecesOf(paragraph).find((piece) => piece.textContent?.trim()));
    const isFirst =
      first !== null && formula?.elements.some((one) => one === first || one.parentNode === first);
    return isFirst && phrase.search(new RegExp(`^\\s*${asWritten(formula?.tex ?? "")}`)) === 0;
  });
}

const LEFT_ALONE =
  "Only a formula is left of each of these paragraphs. Where it was to go with its words, run it again from the old file with the whole phrase, and the formula in it as here.";

/** To be called before the wording changes, and its answer before the new formulas are put in. */
export function watchFormulasAlone(parts: readonly Document[]) {
  const alone = () =>
    distinct(
      parts.flatMap((part) => elementsIn(part, "oMath")).flatMap((one) => nearest(one, ["p"]) ?? []),
    ).filter((one) => piecesOf(one).every((piece) => formulaAround(piece) || !piece.textContent?.trim()));
  const before = new Set(alone());
  return () => {
    const formulas = alone()
      .filter((one) => !before.has(one))
      .map((one) =>
        formulasOf(one)
          .map(({ tex }) => tex)
          .join(" "),
      );
    return formulas.length ? { formulasLeftAlone: { note: LEFT_ALONE, formulas } } : {};
  };
}

/** As the extracted text has them. What somebody has struck out is no part of the wording. */
function formulasOf(paragraph: Element): Shown[] {
  if (paragraph.nodeName !== "w:p") return [];
  const isOwn = (one: Element) => nearest(one, ["p", ...GONE]) === paragraph;
  const equations = elementsIn(paragraph, "oMath").filter(isOwn);
  const fields = elementsIn(paragraph, "instrText").length ? formulaFieldsIn(paragraph) : [];
  return [
    ...equations.map((one) => ({ paragraph, elements: [one], tex: markedEquation(treeOf(one)) })),
    ...fields.flatMap(({ formula, content }) => {
      const tex = equationInField(`EQ ${formula}`);
      const runs = distinct(content.map((one) => one.parentNode as Element));
      return tex?.startsWith("$") && runs.every(isOwn) ? { paragraph, elements: runs, tex } : [];
    }),
  ];
}

/** For a regular expression. In JSON, a single backslash before "frac" makes another sign with its first letter. */
const asWritten = (tex: string): string =>
  escapeRegExp(tex)
    .replace(/\\\\([bfnrt])/g, "(?:$&|[\\$1])")
    .replace(/\\\|/g, "\\\\?$&")
    .replace(/\s+/g, "\\s+");

/** Without looks, signs and blanks. */
const inEssence = (text: string): string =>
  text
    .replace(/<\/?\w+>/g, "")
    .normalize("NFKC")
    .replace(/[^\p{L}\p{N}\p{Co}]/gu, "");

/** In a run that looks like the words beside it. */
function putLetter(letter: string, elements: readonly Element[]): Element {
  const [first] = elements as [Element];
  const paragraph = nearest(first, ["p"]) as Element;
  const run = elementLike(paragraph, "r");
  const beside = [first.previousSibling, first.nextSibling].find((one) => one?.localName === "r");
  const look = beside && childOf(beside as Element, "rPr");
  if (look) run.appendChild(look.cloneNode(true));
  run.appendChild(elementLike(paragraph, "t", letter));
  first.parentNode?.insertBefore(run, first);
  remove(...elements);
  return run;
}

/** What sets formulas on a line of their own can hold nothing else. */
function keepToFormulas(line: Element): void {
  const content = childrenOf(line).filter(({ localName }) => localName !== "oMathParaPr");
  if (content.length && content.every(({ localName }) => localName === "oMath")) return;
  for (const one of content) line.parentNode?.insertBefore(one, line);
  remove(line);
}

function putBack(run: Element, elements: readonly Element[]): void {
  for (const one of elements)
    run.parentNode?.insertBefore(run.ownerDocument?.importNode(one as Node, true) as Element, run);
  remove(run);
}
