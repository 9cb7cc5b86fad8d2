/* Formulas that a new wording or an answer brings along, written as in the text of a new document. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { Document as NewDocument, Packer, Paragraph, type ParagraphChild } from "docx";
import { type Formula, formulasIn } from "../../../shared/formulas/index.ts";
import { Refusal } from "../../base/index.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { besideIt } from "../templates/final-text.ts";
import {
  childOf,
  childrenOf,
  formulaAround,
  hasFormula,
  nearest,
  piecesOf,
} from "../templates/paragraphs.ts";
import { runWith, type Tracking } from "../templates/tracked-changes.ts";
import { settingsOf } from "../templates/turned-text.ts";
import { MAIN } from "./clause-numbers.ts";
import { wearInFormula } from "./dressed-paragraphs.ts";
import { equation, largeEquation, withoutTag } from "./equations.ts";
import { countNewFormulas } from "./new-formula-numbers.ts";
import { putNumber, setLikeOthers } from "./numbered-formulas.ts";

/** A letter that no text has, nor a font of icons, holds the place of each until the words stand there. */
const FIRST_PLACE = 0x10_8000;
const PLACE = /[\u{108000}-\u{10EFFF}]/u;
/** Of those with a number, as `NUMBERED_FORMULA` has them. */
const FIRST_NUMBERED = 0x10_a000;

/** Each of these letters in a run of its own. */
export function* runsWith(letters: RegExp, parts: readonly Document[]): Generator<[Element, string]> {
  for (const name of ["t", "delText"])
    for (const first of parts.flatMap((part) => elementsIn(part, name)))
      for (let piece: Element | undefined = first; piece; ) {
        const text: string = piece.textContent ?? "";
        const [letter] = letters.exec(text) ?? [];
        if (!letter) break;
        const end = text.indexOf(letter) + letter.length;
        const run = runWith(piece, text.indexOf(letter), end);
        piece = end < text.length ? elementsIn(run.nextSibling as Element, name)[0] : undefined;
        yield [run, letter];
      }
}

/** In JSON, a single backslash before "frac", "beta", "times" or "rho" makes another sign with their first letter. */
export const withBackslash = (sign: string) => JSON.stringify(sign).slice(1, -1);

interface Place {
  readonly place: string;
  readonly formula: ParagraphChild;
  /** Such as "(3)", or "". */
  readonly number: string;
}

export class NewFormulas {
  readonly #canBeSet: boolean;
  readonly #places = new Map<string, Place>();
  readonly #left = new Set<string>();

  /** Only a Word file can have equations. */
  constructor(canBeSet: boolean) {
    this.#canBeSet = canBeSet;
  }

  /** The text with a letter for each formula. What the old wording has too is meant as it stands there. */
  partFrom(given: string, old = ""): string {
    // No text has these two.
    const text = given.replace(/[\b\f](?=[a-z])/g, withBackslash);
    let [rest, end] = ["", 0];
    for (const [index, formula] of formulasIn(text, () => true)) {
      const { raw } = formula;
      rest += text.slice(end, index) + (old.includes(raw) ? raw : (this.#placeOf(formula) ?? raw));
      end = index + raw.length;
    }
    return rest + text.slice(end);
  }

  partFromAll(changes: Readonly<Record<string, string>>): Record<string, string> {
    return Object.fromEntries(Object.entries(changes).map(([old, text]) => [old, this.partFrom(text, old)]));
  }

  /** Null for one that stays text. */
  #placeOf({ raw, text, isDisplayed }: Formula): string | null {
    const known = this.#places.get(raw);
    if (known) return known.place;
    const { tex, tag } = (isDisplayed && withoutTag(text)) || { tex: text, tag: "" };
    const formula = this.#canBeSet && equationIfValid(tex, isDisplayed);
    if (!formula) {
      this.#left.add(raw);
      return null;
    }
    const place = String.fromCodePoint((tag ? FIRST_NUMBERED : FIRST_PLACE) + this.#places.size);
    this.#places.set(raw, { place, formula, number: tag });
    return place;
  }

  /** In paragraphs such as those of a chart, which hold words alone. */
  leaveIn(paragraphs: readonly Element[]): void {
    for (const piece of paragraphs.flatMap(piecesOf))
      for (const [raw, { place }] of this.#places) {
        if (!piece.textContent?.includes(place)) continue;
        piece.textContent = piece.textContent.replaceAll(place, () => raw);
        this.#left.add(raw);
      }
  }

  /** To be called when the wordings stand in the file. */
  async put(parts: readonly Document[], tracking: Tracking | null = null): Promise<void> {
    if (!this.#places.size) return;
    const places = [...this.#places.values()];
    const children = places.map(({ formula }) => new Paragraph({ children: [formula] }));
    const made = await Packer.toBuffer(new NewDocument({ sections: [{ children }] }));
    const equations = elementsIn(await (await OfficePackage.open(made, "")).part(MAIN), "oMath");
    const numbers: (() => Element | null)[] = [];
    for (const [run, letter] of runsWith(PLACE, parts)) {
      const index = places.findIndex(({ place }) => place === letter);
      const formula = equations[index];
      const paragraph = nearest(run, ["p"]);
      if (!formula || !paragraph) continue;
      const { number = "" } = places[index] ?? {};
      const look = childOf(run, "rPr");
      const last = putInPlace(run, formula);
      keepBelowText(paragraph);
      if (number)
        numbers.push(() => putNumber(last, { number, look, isAlone: isFormula(paragraph) }, tracking));
    }
    const numbered = numbers.flatMap((put) => put() ?? []);
    for (const part of parts) {
      const fresh = numbered.filter(({ ownerDocument }) => ownerDocument === part);
      countNewFormulas(part, { fresh, replaced: [] });
      setLikeOthers(part, fresh, tracking);
    }
  }

  /** For the answer of the program. */
  get leftAsText(): { readonly formulasLeftAsText?: readonly string[] } {
    return this.#left.size ? { formulasLeftAsText: [...this.#left] } : {};
  }
}

function equationIfValid(written: string, isDisplayed: boolean): ParagraphChild | null {
  const tex = written.replace(/[\t\r](?=[a-z])/g, withBackslash);
  try {
    return isDisplayed ? largeEquation(tex) : equation(tex, false);
  } catch (error) {
    if (error instanceof Refusal) return null;
    throw error;
  }
}

/** The answer is what stands there last. */
function putInPlace(run: Element, formula: Element): Element {
  const fresh = run.ownerDocument?.importNode(formula as Node, true) as Element;
  const around = nearest(run, ["oMath"]);
  const format = childOf(run, "rPr");
  if (!around && format) wearInFormula(fresh, childrenOf(format));
  for (const one of around ? childrenOf(fresh) : [fresh]) run.parentNode?.insertBefore(one, run);
  remove(run);
  return around ?? fresh;
}

const isFormula = (block: Element | null): block is Element =>
  block?.localName === "p" &&
  hasFormula(block) &&
  !piecesOf(block).some((piece) => piece.textContent?.trim() && !formulaAround(piece));

const isTracked = (paragraph: Element) => elementsIn(paragraph, "ins").length > 0;

/** A formula on a line of its own stays on the page of the question or sentence above it, and takes nothing else along. */
function keepBelowText(paragraph: Element): void {
  if (!isFormula(paragraph)) return;
  const [above, below] = [besideIt(paragraph, "previousSibling"), besideIt(paragraph, "nextSibling")];
  // It has the look of a line that may stand above another formula.
  if (!isFormula(below)) remove(...elementsIn(paragraph, "keepNext"));
  // Who refuses the new lines has the old one as it was.
  if (above?.localName !== "p" || isFormula(above) || (isTracked(paragraph) && !isTracked(above))) return;
  const settings = settingsOf(above, "pPr");
  if (childOf(settings, "keepNext")) return;
  const next = childrenOf(settings).find(({ localName }) => localName !== "pStyle");
  settings.insertBefore(elementLike(settings, "keepNext"), next ?? null);
}
