import { cutWithMark, distinct } from "../../../shared/values/index.ts";
import { ourWords } from "./markdown.ts";
import { textIn } from "./office-text.ts";
import {
  attribute,
  CHANGES,
  child,
  isChange,
  outermost,
  seenChildren,
  TOLD_CHANGE,
  type XmlElement,
} from "./xml.ts";

const MOST_WORDS = 80;
const CHANGED_CELLS = new Map([
  ["cellIns", "cell inserted"],
  ["cellDel", "cell deleted"],
  ["cellMerge", "cells merged or split"],
]);

/**
 * Marks the tracked changes that hold no words, at the end of their paragraph: parted and joined paragraphs, rows, cells and
 * formats. Without a mark, a file with only these would look finished.
 */
export function withWordlessChangesTold(root: XmlElement): XmlElement {
  const marks: [paragraph: XmlElement | undefined, mark: XmlElement][] = [];
  const tell = (paragraph: XmlElement | undefined, change: XmlElement, what: string, words = "") => {
    const author = attribute(change, "author");
    const text = ourWords(`[${what}${author && ` by ${author}`}${words && `: ${words}`}]`);
    marks.push([paragraph, { name: TOLD_CHANGE, attributes: { author }, children: [], text }]);
  };

  const lookInto = (container: XmlElement) => {
    const blocks = outermost(container, "p", "tbl");
    for (const [paragraph, change] of changedEnds(blocks, container.name === "tc"))
      tell(paragraph, change, `paragraph break ${CHANGES.get(change.name)}`);
    for (const block of blocks)
      if (block.name === "tbl") lookIntoTable(block);
      else {
        for (const { change, words } of changedFormats(block)) tell(block, change, "format changed", words);
        for (const box of outermost(block, "txbxContent")) lookInto(box);
      }
  };
  const lookIntoTable = (table: XmlElement) => {
    const rows = outermost(table, "tr");
    const cells = rows.flatMap((row) => outermost(row, "tc"));
    const formats = [table, ...rows, ...cells].flatMap(({ children }) =>
      children.filter(({ name }) => /^(?:tbl|tr|tc)(?:Pr|PrEx|Grid)$/.test(name)),
    );
    for (const change of byAuthor(formats.flatMap(formatChangesOf)))
      tell(outermost(table, "p")[0], change, "format of the table changed");
    for (const row of rows)
      for (const change of child(row, "trPr")?.children.filter(isChange) ?? [])
        tell(outermost(row, "p")[0], change, `row ${CHANGES.get(change.name)}`);
    for (const cell of cells) {
      for (const change of child(cell, "tcPr")?.children ?? []) {
        const what = CHANGED_CELLS.get(change.name);
        if (what) tell(outermost(cell, "p")[0], change, what);
      }
      lookInto(cell);
    }
  };

  lookInto(root);
  for (const change of formatChangesOf(child(root, "sectPr")))
    tell(outermost(root, "p").at(-1), change, "format of the pages changed");
  for (const [paragraph, mark] of marks) paragraph?.children.push(mark);
  return root;
}

/** All that are still open, in the order of the text, with and without words. */
export const changesIn = (element: XmlElement): XmlElement[] =>
  seenChildren(element).flatMap((one) => [
    ...((isChange(one) || one.name === TOLD_CHANGE) && textIn(one) ? [one] : []),
    // Somebody may have deleted what another has inserted.
    ...changesIn(one),
  ]);

const formatChangesOf = (format: XmlElement | undefined): XmlElement[] =>
  format?.children.filter(({ name }) => name.endsWith("Change")) ?? [];

const byAuthor = (changes: readonly XmlElement[]): XmlElement[] => [
  ...new Map(changes.map((change) => [attribute(change, "author"), change])).values(),
];

/** Those that part or join words. Whoever writes or deletes a whole paragraph changes one end with it, its own or the one before. */
function changedEnds(blocks: readonly XmlElement[], isCell: boolean) {
  const found: [paragraph: XmlElement, change: XmlElement][] = [];
  for (const kind of CHANGES.keys()) {
    let isNextWhole = false;
    for (const [index, block] of [...blocks.entries()].reverse()) {
      const end = child(block, "pPr", "rPr", kind);
      const words = outermost(block, kind, "r").filter((one) => textIn(one).trim());
      const isWhole = words.length > 0 && words.every(({ name }) => name === kind);
      // The end of a cell stays with it.
      if (!end || (isCell && index === blocks.length - 1)) isNextWhole = isWhole;
      else if (isNextWhole) isNextWhole = isWhole;
      else if (!isWhole) found.push([block, end]);
    }
  }
  return found;
}

/** One for each author, with the words where it isn't the whole paragraph. */
function changedFormats(paragraph: XmlElement): { change: XmlElement; words: string }[] {
  const format = child(paragraph, "pPr");
  const ofWhole = [format, format && child(format, "rPr"), format && child(format, "sectPr")].flatMap(
    formatChangesOf,
  );
  const runs = outermost(paragraph, "r").map((run) => ({
    text: textIn(run),
    changes: formatChangesOf(child(run, "rPr")),
  }));
  return byAuthor([...ofWhole, ...runs.flatMap(({ changes }) => changes)]).map((change) => {
    const isTheirs = (one: XmlElement) => attribute(one, "author") === attribute(change, "author");
    const isWhole = ofWhole.some(isTheirs) || runs.every(({ changes }) => changes.some(isTheirs));
    const texts = runs.map(({ text, changes }) => (changes.some(isTheirs) ? text : "\n")).join("");
    const words = distinct(texts.split("\n").map((text) => text.trim())).filter(Boolean);
    return { change, words: isWhole ? "" : cutWithMark(words.join("; "), MOST_WORDS) };
  });
}
