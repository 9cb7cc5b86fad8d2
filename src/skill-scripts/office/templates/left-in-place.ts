/*
 * No phrase holds a table, a picture, a formula or a text box, but each belongs to the clause or heading above it. Whatever the
 * change was, one that stands below another clause afterwards is told.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { isStanding, nameOf } from "../word/changed-figures.ts";
import { clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { wordsBehindNumber } from "../word/clause-rows.ts";
import { headingLevels } from "../word/contents.ts";
import { hasText, linesIn, textOf } from "../word/pictures.ts";
import { rankOf } from "./models-of-lines.ts";
import { movedBlocks } from "./moved-blocks.ts";
import { childrenOf, hasFormula, hasOtherThanText, nearest, piecesOf } from "./paragraphs.ts";

interface Left {
  readonly left: readonly string[];
  /** The clause or heading that it belongs to now. */
  readonly nowBelow: string;
}

const LONGEST = 60;

const isThing = (block: Element) =>
  block.localName === "tbl" || (block.localName === "p" && (hasFormula(block) || hasOtherThanText(block)));

function namedBy(block: Element): string {
  const lines = block.localName === "tbl" ? linesIn(block) : elementsIn(block, "p");
  const words = lines.filter(hasText).map(textOf).join(" | ").slice(0, LONGEST);
  if (block.localName === "tbl") return `[Table] ${words}`.trim();
  return nameOf(block) || (words && `[Text box] ${words}`);
}

const wordsBesideFormulas = (paragraph: Element) =>
  piecesOf(paragraph)
    .filter((piece) => !nearest(piece, ["oMath"]))
    .map(({ textContent }) => textContent)
    .join("")
    .trim();

interface Reading {
  readonly blocks: readonly Element[];
  readonly places: ReadonlyMap<Element, number>;
  readonly shownIn: (block: Element | undefined) => string;
  /** Whether it begins a clause or a chapter. */
  readonly isClause: (paragraph: Element) => boolean;
  /** Its paragraphs with words, from the nearest on. */
  readonly linesAbove: (block: Element) => Iterable<Element>;
}

function keeping<T>(read: (block: Element) => T): (block: Element) => T {
  const known = new Map<Element, T>();
  return (block) => {
    const own = known.has(block) ? (known.get(block) as T) : read(block);
    known.set(block, own);
    return own;
  };
}

/** Also those in a control. */
const blocksIn = (parent: Element): Element[] =>
  childrenOf(parent).flatMap((one) =>
    one.localName === "sdt" || one.localName === "sdtContent" ? blocksIn(one) : one,
  );

async function readText(file: OfficePackage): Promise<Reading> {
  const blocks = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body").flatMap(blocksIn) : [];
  const places = new Map(blocks.map((block, place) => [block, place]));
  const hasThings = blocks.some(isThing);
  const levelOf = hasThings ? await headingLevels(file) : () => null;
  const clauses = hasThings ? await clauseNumbersIn(file) : new Map();
  const shown = keeping((one) => (one.localName === "p" ? wordsBesideFormulas(one) : ""));
  return {
    ...{ blocks, places },
    shownIn: (block) => (block && places.has(block) ? shown(block) : ""),
    // "(3.1)" stands beside a formula as well.
    isClause: keeping((one) => levelOf(one) !== null || (!hasFormula(one) && rankOf(one, clauses) !== "")),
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
  const wordsIn = keeping((one) => wordsBehindNumber(now.shownIn(one)));
  const isSame = (one: Element, owner: Element) => wordsIn(one) === wordsBefore.get(owner);
  // Two clauses may have changed places by their words alone.
  const hasMoved = keeping(
    (owner) =>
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
      // Its heading alone was taken out.
      if (between.has(line) && !hasFormula(line) && !isStill && !hasMoved(owner)) return false;
      if (!between.has(line) && now.isClause(line))
        return !isSame(line, owner) && (!isStill || isBeforeClause(thing));
    }
    return true;
  };
}

/** In the order of the text, those below one clause together. */
function named(left: ReadonlySet<Element>, { places, linesAbove, isClause, shownIn }: Reading): Left[] {
  const groups = new Map<Element | undefined, string[]>();
  const inOrder = [...left].sort((one, other) => (places.get(one) ?? 0) - (places.get(other) ?? 0));
  for (const block of inOrder) {
    const lines = [...linesAbove(block)].filter((one) => !left.has(one));
    const clause = lines.find(isClause) ?? lines[0];
    groups.set(clause, [...(groups.get(clause) ?? []), namedBy(block)].filter(Boolean));
  }
  return Array.from(groups, ([clause, names]) => ({
    left: names,
    nowBelow: shownIn(clause).slice(0, LONGEST),
  })).filter((one) => one.left.length);
}

/**
 * To be called before a change of the `file`. Its answer after that names what stayed while its clause went, or got another one
 * above it, with `others` that were left between clauses.
 */
export async function watchOwners(
  file: OfficePackage,
): Promise<(others: readonly Element[]) => Promise<Left[]>> {
  const before = await readText(file);
  const things = before.blocks.filter((one) => isThing(one) && isStanding(one));
  const owned = things.flatMap((one) => ownerOf(one, before));
  const words = new Map(
    (owned.length ? before.blocks : []).map((one) => [one, wordsBehindNumber(before.shownIn(one))]),
  );
  return async (others) => {
    if (!owned.length && !others.length) return [];
    const now = await readText(file);
    const isBelowAnother = comparedWith(words, now);
    const stayed = owned.filter(({ thing }) => isStanding(thing) && !movedBlocks.has(thing));
    const left = [...others.filter(isStanding), ...stayed.filter(isBelowAnother).map(({ thing }) => thing)];
    return named(new Set(left), now);
  };
}
