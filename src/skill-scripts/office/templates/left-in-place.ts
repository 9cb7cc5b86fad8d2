/*
 * What stands below a clause or heading belongs to it: its other paragraphs, and the tables, pictures, formulas and text boxes that no
 * phrase holds. Whatever the change was, what stands below another clause afterwards is told.
 */
import type { Element } from "@xmldom/xmldom";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { isStanding, nameOf } from "../word/changed-figures.ts";
import { clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { kindOfNumber, wordsBehindNumber } from "../word/clause-rows.ts";
import { headingLevels } from "../word/contents.ts";
import { hasText, linesIn, textOf } from "../word/pictures.ts";
import { isCountedWithClauses, isFormulaAlone, letterOf, rankOf } from "./models-of-lines.ts";
import { movedBlocks } from "./moved-blocks.ts";
import {
  childrenOf,
  hasFormula,
  hasOtherThanText,
  textOfParagraph,
  wordsBesideFormulas,
} from "./paragraphs.ts";

interface Left {
  readonly left: readonly string[];
  /** The clause or heading that it belongs to now. */
  readonly nowBelow: string;
}

const LONGEST = 60;
const MOST_NAMED = 12;
const HEADING = "heading";
const PICTURE = "[Picture]";

const isThing = (block: Element) =>
  block.localName === "tbl" ||
  (block.localName === "p" && (hasFormula(block) || (hasOtherThanText(block) && !hasText(block))));

function namedBy(block: Element): string {
  if (!isThing(block)) return textOf(block).slice(0, LONGEST);
  if (block.localName !== "tbl") return nameOf(block);
  const words = linesIn(block).filter(hasText).map(textOf).join(" | ").slice(0, LONGEST);
  return `[Table] ${words}`.trim();
}

interface Reading {
  readonly blocks: readonly Element[];
  readonly places: ReadonlyMap<Element, number>;
  /** Questions that are nothing but a formula or a picture. */
  readonly withoutWords: ReadonlySet<Element>;
  readonly shownIn: (block: Element | undefined) => string;
  /** Whether it begins a clause or a chapter. */
  readonly isClause: (paragraph: Element) => boolean;
  /** What it has in common with the clauses or headings that count on from it. */
  readonly kindOf: (paragraph: Element) => string;
  /** Its paragraphs with words, from the nearest on. */
  readonly linesAbove: (block: Element) => Iterable<Element>;
}

export function keeping<Key, T>(read: (block: Key) => T): (block: Key) => T {
  const known = new Map<Key, T>();
  return (block) => {
    const own = known.has(block) ? (known.get(block) as T) : read(block);
    known.set(block, own);
    return own;
  };
}

/** Also those in a control. */
export const blocksIn = (parent: Element): Element[] =>
  childrenOf(parent).flatMap((one) =>
    one.localName === "sdt" || one.localName === "sdtContent" ? blocksIn(one) : one,
  );

const NUMBER = /^\s*(\p{N}{1,3})[.．、]/u;
const BEFORE_DIGIT = new RegExp(`${NUMBER.source}(?=\\p{N})`, "u");
const numberOf = (line = "") => Number(withPlainDigits(NUMBER.exec(line)?.[1] ?? ""));

/**
 * "7．2 kg" begins a seventh question where a sixth stands above it or an eighth below, and means 7.2 kg elsewhere. Answers such
 * lines with a blank behind their numbers.
 */
function withNumbersApart(lines: readonly (readonly [Element, string])[]): Map<Element, string> {
  const numbered = lines.filter(([, line]) => numberOf(line));
  const numberAt = (place: number) => numberOf(numbered[place]?.[1]);
  return new Map(
    numbered.flatMap(([one, line], place) => {
      const [above, number, below] = [numberAt(place - 1), numberAt(place), numberAt(place + 1)];
      const isCounted = (above > 0 && above === number - 1) || below === number + 1;
      const isAnother = above === number || below === number;
      const apart = line.replace(BEFORE_DIGIT, "$& ");
      return isCounted && !isAnother && apart !== line ? [[one, apart] as const] : [];
    }),
  );
}

async function readText(file: OfficePackage, before?: Reading): Promise<Reading> {
  const blocks = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body").flatMap(blocksIn) : [];
  const places = new Map(blocks.map((block, place) => [block, place]));
  const levelOf = await headingLevels(file);
  const clauses = await clauseNumbersIn(file);
  // Where words stood beside a picture, it was a part of them and is no question now.
  const mayBeWithoutWords = (one: Element) => !before || before.withoutWords.has(one);
  const withoutWords = new Set(
    blocks.filter((one) => mayBeWithoutWords(one) && isCountedWithClauses(one, clauses)),
  );
  const written = keeping((one: Element) => {
    if (one.localName !== "p") return "";
    return withoutWords.has(one) ? textOfParagraph(one) || PICTURE : wordsBesideFormulas(one);
  });
  const apart = withNumbersApart(blocks.map((one) => [one, written(one)]));
  const shown = (one: Element) => apart.get(one) ?? written(one);
  const kindOf = keeping((one: Element) => {
    if (levelOf(one) !== null) return HEADING;
    return apart.has(one) ? kindOfNumber(shown(one)) : rankOf(one, clauses);
  });
  return {
    ...{ blocks, places, kindOf, withoutWords },
    shownIn: (block) => (block && places.has(block) ? shown(block) : ""),
    // "(3.1)" stands beside a formula as well, but with no words.
    isClause: keeping(
      (one: Element) =>
        kindOf(one) === HEADING || (kindOf(one) !== "" && (!isFormulaAlone(one) || withoutWords.has(one))),
    ),
    *linesAbove(block) {
      for (let place = places.get(block) ?? -1; place >= 0; place -= 1) {
        const one = blocks[place];
        if (one && shown(one)) yield one;
      }
    },
  };
}

interface Owned {
  readonly thing: Element;
  /** Where no clause is known, the line right above. */
  readonly owner: Element;
  /** The lines between them. */
  readonly between: ReadonlySet<Element>;
}

function ownerOf(thing: Element, { linesAbove, isClause }: Reading): Owned[] {
  const between = new Set<Element>();
  for (const line of linesAbove(thing)) {
    if (isClause(line)) return [{ thing, owner: line, between }];
    between.add(line);
  }
  const [line] = between;
  return line ? [{ thing, owner: line, between: new Set() }] : [];
}

/** Tells which of them has another clause above it than before, whose words are given. */
function comparedWith(wordsBefore: ReadonlyMap<Element, string>, now: Reading): (one: Owned) => boolean {
  const wordsIn = keeping((one: Element) => wordsBehindNumber(now.shownIn(one)));
  const isSame = (one: Element, owner: Element) => wordsIn(one) === wordsBefore.get(owner);
  // Two clauses may have changed places by their words alone.
  const hasMoved = keeping(
    (owner: Element) =>
      movedBlocks.has(owner) ||
      (Boolean(wordsBefore.get(owner)) &&
        !isSame(owner, owner) &&
        now.blocks.some((one) => isSame(one, owner) && wordsBefore.get(one) !== wordsIn(one))),
  );
  const placeOf = (block: Element) => now.places.get(block) ?? 0;
  // Behind the last clause stand the signatures.
  const isBeforeClause = (thing: Element) => {
    const next = now.blocks.slice(placeOf(thing) + 1).find((one) => now.shownIn(one));
    return next !== undefined && now.isClause(next);
  };
  return ({ thing, owner, between }) => {
    const isStill = now.shownIn(owner) !== "" && placeOf(owner) <= placeOf(thing);
    for (const line of now.linesAbove(thing)) {
      if (line === owner) return hasMoved(owner);
      if (!between.has(line) && now.isClause(line))
        return !isSame(line, owner) && (!isStill || isBeforeClause(thing));
    }
    return true;
  };
}

interface Line {
  readonly owner: Element;
  readonly kind: string;
  readonly shown: string;
}

/**
 * The paragraphs that are known to belong to a clause or heading, since the next of its kind follows. Below the last of them may
 * stand what belongs to all, or the signatures.
 */
function ownedLines({ blocks, isClause, kindOf, shownIn }: Reading): Map<Element, Line> {
  const owned = new Map<Element, Line>();
  /** A chapter, its clause and the point of that. */
  const above: Element[] = [];
  let waiting: { readonly line: Element; readonly depth: number }[] = [];
  for (const block of blocks) {
    if (!shownIn(block)) continue;
    if (!isClause(block)) {
      if (!isThing(block)) waiting.push({ line: block, depth: above.length });
      continue;
    }
    const kind = kindOf(block);
    const level = kind === HEADING ? 0 : above.findIndex((one) => kindOf(one) === kind);
    const owner = above[level];
    if (owner) {
      for (const { line, depth } of waiting)
        if (depth > level) owned.set(line, { owner, kind: kindOf(owner), shown: shownIn(line) });
      waiting = waiting.filter(({ depth }) => depth <= level);
      above.length = level;
    }
    // The answers to a question go with it, too, and what stands below them is none of theirs.
    if (letterOf(shownIn(block))) waiting.push({ line: block, depth: above.length });
    else above.push(block);
  }
  return owned;
}

/** Those that have another clause or heading above them now, with that. */
function linesBelowAnother(
  lines: ReadonlyMap<Element, Line>,
  wordsBefore: ReadonlyMap<Element, string>,
  kindsBefore: ReadonlyMap<Element, string>,
  { blocks, places, isClause, kindOf, shownIn }: Reading,
): Map<Element, Element | undefined> {
  const latest = new Map<string, Element>();
  // A clause that has become a heading for Word begins what it began before.
  const rankIn = (one: Element) => (kindOf(one) === HEADING && kindsBefore.get(one)) || kindOf(one);
  const placeOf = (one: Element | undefined) => (one && places.get(one)) ?? -1;
  const found = new Map<Element, Element | undefined>();
  for (const block of blocks) {
    const line = lines.get(block);
    if (shownIn(block) && isClause(block)) latest.set(rankIn(block), block);
    // Whoever wrote it anew or moved it knows where it stands.
    if (line && !movedBlocks.has(block) && shownIn(block) === line.shown) {
      const [heading, clause] = [latest.get(HEADING), latest.get(line.kind)];
      const above = placeOf(heading) > placeOf(clause) ? heading : clause;
      if (above !== line.owner && wordsBehindNumber(shownIn(above)) !== wordsBefore.get(line.owner))
        found.set(block, above);
    }
  }
  return found;
}

/** In the order of the text, those below one clause together. */
function named(
  left: ReadonlySet<Element>,
  clauses: ReadonlyMap<Element, Element | undefined>,
  { places, linesAbove, isClause, shownIn }: Reading,
): Left[] {
  const groups = new Map<Element | undefined, string[]>();
  const inOrder = [...left].sort((one, other) => (places.get(one) ?? 0) - (places.get(other) ?? 0));
  for (const block of inOrder) {
    const lines = [...linesAbove(block)].filter((one) => !left.has(one));
    const clause = clauses.get(block) ?? lines.find(isClause) ?? lines[0];
    groups.set(clause, [...(groups.get(clause) ?? []), namedBy(block)].filter(Boolean));
  }
  return Array.from(groups, ([clause, names]) => ({
    left: shortList(names, MOST_NAMED),
    nowBelow: shownIn(clause).slice(0, LONGEST),
  })).filter((one) => one.left.length);
}

/**
 * To be called before a change of the `file`. Its answer after that names what stayed while its clause went, or got another one
 * above it, with `others` that were left between clauses, and without those that are `named` elsewhere.
 */
export async function watchOwners(
  file: OfficePackage,
): Promise<(others: readonly Element[], named: ReadonlySet<Element>) => Promise<Left[]>> {
  const before = await readText(file);
  const things = before.blocks.filter((one) => isThing(one) && isStanding(one));
  const owned = things.flatMap((one) => ownerOf(one, before));
  const linesBefore = ownedLines(before);
  const isOwning = owned.length + linesBefore.size > 0;
  const words = new Map(
    (isOwning ? before.blocks : []).map((one) => [one, wordsBehindNumber(before.shownIn(one))]),
  );
  const kinds = new Map((linesBefore.size ? before.blocks : []).map((one) => [one, before.kindOf(one)]));
  return async (others, namedElsewhere) => {
    if (!isOwning && !others.length) return [];
    const now = await readText(file, before);
    const isBelowAnother = comparedWith(words, now);
    const stayed = owned.filter(({ thing }) => isStanding(thing) && !movedBlocks.has(thing));
    const lines = linesBelowAnother(linesBefore, words, kinds, now);
    const left = [
      ...others.filter((one) => isStanding(one) && !movedBlocks.has(one)),
      ...stayed.filter(isBelowAnother).map(({ thing }) => thing),
      ...lines.keys(),
    ];
    return named(new Set(left.filter((one) => !namedElsewhere.has(one))), lines, now);
  };
}
