/*
 * A chapter or a section that goes or moves as a whole is named by its heading, as the extracted text shows it:
 * "## 3.4 Summary" stands for that heading and all below it, up to the next one of its level.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { clauseNumbersIn, isStruckOut, MAIN } from "../word/clause-numbers.ts";
import { headingLevels } from "../word/contents.ts";
import { bare } from "../word/pictures.ts";
import { watchPages } from "../word/turned-pages.ts";
import { mendBookmarks, removeEmptied, takeBookmarksBefore } from "./clauses.ts";
import { moveBlock, strikeBlock } from "./moved-blocks.ts";
import { isPageEnd, watchPageStarts } from "./new-pages.ts";
import { childrenOf, textOfParagraph } from "./paragraphs.ts";
import type { Tracking } from "./tracked-changes.ts";

/**
 * Needs white space behind the "#" signs: "## 3.4 Summary" gives "##" and "3.4 Summary", while
 * "#Summary" is no heading.
 */
const HEADING = /^(#+)\s+(.*\S)\s*$/;

const notCertain = (phrase: string, headings: readonly string[]) =>
  refusal(
    "PART_NOT_CERTAIN",
    'Nothing was written. Several headings are called so. Name the one that is meant with its number, or below the heading that it belongs to: { "# Lakes\\n## Summary": "" }.',
    { phrase, headings },
  );

const notFound = (phrase: string, headings: readonly string[]) =>
  refusal("PART_NOT_FOUND", "Nothing was written. The file has these headings, and none that is called so.", {
    phrase,
    headings,
  });

const otherText = (phrase: string, line: string) =>
  refusal(
    "PARTS_ALONE",
    'Nothing was written. A phrase that begins with "#" stands for a whole chapter or section, and in its place come such parts alone, each a phrase of its own: ' +
      '{ "# 3 Lakes": "# 4 Seas\\n# 3 Lakes", "# 4 Seas": "" } moves one. The words of a heading are changed without "#", in a run of their own. ' +
      'A new section comes in above a heading by its words alone, without a number that Word counts: { "Lakes": "# Seas\\nThey are deep.\\nLakes" }.',
    { phrase, line },
  );

const twice = (phrase: string) =>
  refusal("PART_TWICE", "Nothing was written. This part would stand there twice.", { phrase });

const within = (phrase: string, outer: string) =>
  refusal(
    "PART_WITHIN_PART",
    "Nothing was written. The first of these is a part of the other one, which goes or moves itself. Change them in two runs.",
    { phrase, outer },
  );

const pagesStay = (phrase: string) =>
  refusal(
    "PAGES_NOT_TRACKED",
    "Nothing was written. This part has pages of its own, which can't go or move in tracked changes. Leave --track out, and tell the user.",
    { phrase },
  );

export interface Heading {
  readonly paragraph: Element;
  readonly level: number;
  /**
   * The heading with its number and without it, both passed through `bare`, so that a phrase may
   * use either. Without a number the two are the same.
   */
  readonly names: readonly string[];
  /** As in the extracted text. */
  readonly shown: string;
  /**
   * The closest earlier heading of a higher rank, or undefined where there is none.
   */
  readonly above: Heading | undefined;
}

/**
 * Lists the headings in document order, which `blocksOf` relies on. Only direct children of the
 * body count, so a heading within a table is left out, as are struck-out and empty ones.
 */
export async function headingsIn(file: OfficePackage, body: Element): Promise<Heading[]> {
  const [levelOf, numbers] = [await headingLevels(file), await clauseNumbersIn(file)];
  const headings: Heading[] = [];
  for (const paragraph of childrenOf(body).filter((one) => one.localName === "p" && !isStruckOut(one))) {
    const [level, text] = [levelOf(paragraph), textOfParagraph(paragraph).trim()];
    if (level === null || !text) continue;
    const whole = `${numbers.get(paragraph)?.label ?? ""} ${text}`.trim();
    // Takes the last earlier heading with a smaller level. In "# Lakes", "## Depth", "## Summary",
    // the one above Summary is Lakes, since Depth has the same level.
    const above = headings.findLast((one) => one.level < level);
    const shown = `${"#".repeat(level)} ${whole}`;
    headings.push({ paragraph, level, names: [whole, text].map(bare), shown, above });
  }
  return headings;
}

/** Those called so, the last line by its own name, and those before it by the headings above. */
function named(phrase: string, headings: readonly Heading[]): Heading[] {
  const lines = phrase
    .trim()
    .split("\n")
    .map((line) => HEADING.exec(line));
  // Compares the last line with the heading itself and each line before it with the next heading
  // above. For "# Lakes\n## Summary" it checks Summary at 1, Lakes at 0, and ends with true at -1,
  // where no line is left.
  const isCalled = (one: Heading | undefined, count: number): boolean => {
    const name = lines[count]?.[2];
    if (!name) return true;
    return Boolean(one?.names.includes(bare(name))) && isCalled(one?.above, count - 1);
  };
  // Must come before the search: a line that is no heading has no name, and `isCalled` would take
  // that for the end of the phrase and accept it.
  if (!lines.every(Boolean)) return [];
  const all = headings.filter((one) => isCalled(one, lines.length - 1));
  // The number of "#" signs decides between headings with the same name, but does not exclude: if
  // none has that level, those of other levels count.
  const ofLevel = all.filter(({ level }) => level === lines.at(-1)?.[1]?.length);
  return ofLevel.length ? ofLevel : all;
}

export function blocksOf(
  { paragraph, level }: Heading,
  body: Element,
  headings: readonly Heading[],
): Element[] {
  const next = headings.slice(headings.findIndex((one) => one.paragraph === paragraph) + 1);
  // Deeper headings belong to the part. "# Lakes" runs past "## Depth" and "## Summary" up to "#
  // End"; with no such heading it runs to the end of the body.
  const end = next.find((one) => one.level <= level)?.paragraph;
  // The body's own section properties close the document and must not move or go with the last
  // chapter.
  const blocks = childrenOf(body).filter(({ localName }) => localName !== "sectPr");
  return blocks.slice(blocks.indexOf(paragraph), end && blocks.indexOf(end));
}

/** The one that is called so, with its number or without, or below the heading that it belongs to. */
export function headingNamed(name: string, headings: readonly Heading[]): Heading {
  const phrase = name
    .split("\n")
    .map((line) => (HEADING.test(line) ? line : `# ${line}`))
    .join("\n");
  const whole = named(phrase, headings);
  // Whoever leaves out a typed number means the words behind it.
  const behind = headings.filter(({ names }) => names.some((one) => one.endsWith(bare(name))));
  // Headings that merely end with the name are considered only when none is called exactly so.
  const [heading, ...others] = whole.length ? whole : behind;
  const shown = (some: readonly Heading[]) => some.map((one) => one.shown);
  if (heading && !others.length) return heading;
  throw heading ? notCertain(name, shown([heading, ...others])) : notFound(name, shown(headings));
}

interface Part {
  readonly phrase: string;
  readonly blocks: readonly Element[];
  /** The phrases of those that stand in its place then. */
  readonly fresh: readonly string[];
}

/** The phrases that the new wording names, one after the other. */
function partsNamed(phrase: string, wording: string, phrases: readonly string[]): string[] {
  const lines = (text: string) => text.trim().split("\n").map(bare);
  // A phrase of several lines must be tried before a shorter one that it begins with. If "# Lakes"
  // were taken first from "# Lakes\n## Summary", the second line would be left over and refused.
  const longestFirst = phrases.toSorted((one, other) => lines(other).length - lines(one).length);
  const found: string[] = [];
  let rest = wording.split("\n").filter((line) => line.trim());
  while (rest.length) {
    const next = longestFirst.find((one) =>
      lines(one).every((line, index) => line === bare(rest[index] ?? "")),
    );
    if (next === undefined) throw otherText(phrase, rest[0] ?? "");
    found.push(next);
    // Each match takes at least one line away, so the loop ends. An empty wording never enters it
    // and gives no parts, which means that the part goes.
    rest = rest.slice(lines(next).length);
  }
  return found;
}

interface Put {
  /** The phrases that are left. */
  readonly changes: Record<string, string>;
  readonly places: ReadonlyMap<string, string[]>;
}

/** With `tracking`, each is struck out in its old place until somebody accepts that. */
export async function putParts(
  file: OfficePackage,
  phrases: Readonly<Record<string, string>>,
  tracking: Tracking | null,
): Promise<Put> {
  const [body] = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  // The first line alone decides whether a phrase is meant as a part; `named` then looks at the
  // rest.
  const asked = Object.keys(phrases).filter((phrase) => HEADING.test(phrase.split("\n")[0] ?? ""));
  if (!body || !asked.length) return { changes: { ...phrases }, places: new Map() };
  const headings = await headingsIn(file, body);
  // Several matches are refused, but a phrase without any match is just left out here and stays
  // among the `changes` handed back.
  const meant = asked.flatMap((phrase) => {
    const [heading, ...others] = named(phrase, headings);
    if (heading && others.length)
      throw notCertain(
        phrase,
        [heading, ...others].map(({ shown }) => shown),
      );
    return heading ? [{ phrase, blocks: blocksOf(heading, body, headings) }] : [];
  });
  if (!meant.length) return { changes: { ...phrases }, places: new Map() };
  for (const { paragraph } of headings) takeBookmarksBefore(paragraph);
  const known = meant.map(({ phrase }) => phrase);
  const parts = meant.map(({ phrase, blocks }): Part => {
    const fresh = partsNamed(phrase, phrases[phrase] ?? "", known);
    // Between two that change places, a page still ends.
    const isExchanged = fresh.length === 1 && fresh[0] !== phrase;
    // Paragraphs at the end that only end a page are cut off from a part that another one
    // replaces, so they stay in place while the contents change around them.
    const length = isExchanged ? blocks.findLastIndex((block) => !isPageEnd(block)) + 1 : blocks.length;
    return { phrase, blocks: blocks.slice(0, length), fresh };
  });
  // Has to come before the first block moves, since a refusal must not leave the body half
  // changed.
  check(parts, tracking);
  // A part whose own wording names it stays where it is, and others are placed around it. The rest
  // move or go.
  const moving = parts.filter(({ phrase, fresh }) => !fresh.includes(phrase));
  const blocks = moving.flatMap((one) => one.blocks);
  const hasSections = !tracking && elementsIn(body, "sectPr").length > 1;
  // Must look at the pages before anything moves; the function that it returns is called once all
  // blocks are in place.
  const keepPages = hasSections ? watchPages(body, blocks) : null;
  // Two empty comments hold the place of each part. Neighbouring blocks can't serve for that: when
  // Rivers and Lakes change places, the node behind Rivers is the heading of Lakes, which moves
  // itself.
  const marks = new Map(
    parts.map(({ phrase, blocks: [first, ...others] }) => {
      const next = (others.at(-1) ?? first)?.nextSibling ?? null;
      const mark = () => (body.ownerDocument as Document).createComment("");
      return [phrase, [body.insertBefore(mark(), first ?? null), body.insertBefore(mark(), next)]] as const;
    }),
  );
  const coming = new Set(parts.flatMap(({ fresh }) => fresh));
  const firstLines = parts.flatMap((one) => one.blocks[0] ?? []);
  const isAnyGone = parts.some(({ phrase }) => !coming.has(phrase));
  const keepPageStarts = isAnyGone || tracking ? null : watchPageStarts(firstLines);
  for (const { phrase, fresh } of parts) {
    const [above, below] = marks.get(phrase) ?? [];
    for (const [index, name] of fresh.entries()) {
      // Names behind the part's own go below it, all others above. For "# Rivers" with "# Lakes\n#
      // Rivers", Lakes has index 0 and Rivers 1, so Lakes goes above. A part that is not in its
      // own wording has index -1, hence the second condition.
      const next = index > fresh.indexOf(phrase) && fresh.includes(phrase) ? below : above;
      // Undefined for a part that stays, so its blocks are not touched.
      const part = moving.find((one) => one.phrase === name);
      for (const block of part?.blocks ?? [])
        if (tracking) moveBlock(block, { parent: body, next: next ?? null }, tracking);
        else body.insertBefore(block, next ?? null);
    }
  }
  // Only parts that no wording names are struck here; those named elsewhere have been moved by the
  // loop above.
  for (const { phrase, blocks: gone } of parts)
    if (!coming.has(phrase)) for (const block of gone.toReversed()) strike(block, tracking);
  // The marks have to be out of the body before page starts, pages and bookmarks are put in order.
  for (const mark of [...marks.values()].flat()) body.removeChild(mark);
  keepPageStarts?.();
  keepPages?.();
  if (body.ownerDocument) mendBookmarks(body.ownerDocument);
  // Phrases dealt with here are taken out, so that what is left can be handled as ordinary
  // wording.
  return {
    changes: Object.fromEntries(Object.entries(phrases).filter(([phrase]) => !known.includes(phrase))),
    places: new Map(known.map((phrase) => [phrase, [phrase]])),
  };
}

function strike(block: Element, tracking: Tracking | null): void {
  if (!tracking) remove(block);
  else if (block.localName === "p" && textOfParagraph(block).trim()) removeEmptied(block, false, tracking);
  else strikeBlock(block, tracking);
}

function check(parts: readonly Part[], tracking: Tracking | null): void {
  const coming = parts.flatMap(({ fresh }) => fresh);
  for (const { phrase, blocks, fresh } of parts) {
    // Counted over all wordings: "# Rivers": "# Lakes\n# Rivers" together with "# Lakes": "#
    // Lakes" names Lakes twice, though its blocks exist once.
    if (coming.filter((one) => one === phrase).length > 1) throw twice(phrase);
    if (fresh.includes(phrase)) continue;
    // Finds another part whose heading lies among these blocks, as "## Depth" does within "#
    // Lakes". Two phrases for the same heading are caught as well.
    const inner = parts.find((one) => one.phrase !== phrase && blocks.includes(one.blocks[0] as Element));
    if (inner) throw within(inner.phrase, phrase);
    if (tracking && blocks.some((one) => elementsIn(one, "sectPr").length)) throw pagesStay(phrase);
  }
}
