/* LibreOffice counts some clauses otherwise than Word does. This mends it in a copy that is printed. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { numberIn } from "../templates/clauses.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { liftRemoval } from "../templates/tracked-changes.ts";
import { settingsOf } from "../templates/turned-text.ts";
import { type ClauseNumbers, clauseNumbersIn, GONE, MAIN } from "./clause-numbers.ts";
import { fieldsIn } from "./fields.ts";
import { listsIn, NUMBERING, settingOf } from "./numbering-texts.ts";

const ADDED = ["ins", "moveTo"];
const TEXT_CHANGED = /<w:(?:ins|del|moveFrom|moveTo)\b/;
const TRACKED = /^(?:ins|del|moveFrom|moveTo|\w+Change)$/;
/** In which LibreOffice shows the changes of the first author, the second one and so on. */
const COLORS = ["C69200", "0646A2", "579D1C", "692B9D", "C5000B", "008080", "8C8400", "35556B", "D17600"];

const PICTURES = ["drawing", "pict", "object"];
const PICTURE_STRUCK_OUT =
  "A picture is struck out in a clause that Word counts. LibreOffice counts on without that clause, here and in the pictures: compare the numbers with the Word file, or convert a copy in which the changes are accepted.";

/** Answers what may still be wrong. */
export async function printNumbers(file: OfficePackage): Promise<string> {
  if (!file.has(NUMBERING)) return "";
  const isChanged = TEXT_CHANGED.test(await file.text(MAIN));
  const mayBeInDigits = (await file.text(NUMBERING)).includes("isLgl");
  if (!isChanged && !mayBeInDigits) return "";
  // What is struck out as a whole keeps its old number, with a line through it.
  const clauses = new Map([
    ...(isChanged ? await clauseNumbersIn(file, "all rejected") : []),
    ...(await clauseNumbersIn(file)),
  ]);
  const { joined, hasPicture } = drawChanges(await file.part(MAIN), clauses);
  const numbering = await file.part(NUMBERING);
  const listOf = listsIn(numbering);
  const addList = listAdder(numbering);
  for (const [paragraph, { label, level, list: id, path }] of clauses) {
    if (!mayBeInDigits && !joined.has(paragraph)) continue;
    const { list, levelAt } = listOf(id);
    const own = levelAt(level);
    if (!list || !own || !path.length) continue;
    const above = Array.from({ length: level }, (_, index) => settingOf(levelAt(index), "numFmt"));
    // It does not know that a level may show all its numbers in digits, and prints clause 1.1 below 第一条 as 一.1.
    const isInDigits = childOf(own, "isLgl") && above.some((format) => !format.startsWith("decimal"));
    if (!joined.has(paragraph) && !isInDigits) continue;
    const printed = own.cloneNode(true) as Element;
    childOf(printed, "lvlText")?.setAttribute("w:val", label);
    const fresh = addList(printed, joined.has(paragraph) ? null : list);
    const numberOf = settingsOf(settingsOf(paragraph, "pPr"), "numPr");
    remove(...childrenOf(numberOf).filter(({ localName }) => localName !== "ins"));
    for (const [name, value] of Object.entries({ numId: fresh, ilvl: level }))
      settingsOf(numberOf, name).setAttribute("w:val", String(value));
  }
  for (const paragraph of joined) if (!clauses.has(paragraph)) numberIn(paragraph, { list: "0", level: 0 });
  return hasPicture ? PICTURE_STRUCK_OUT : "";
}

/** Adds a list with that `level`, which counts on with those `like` it, or stands for itself. */
function listAdder(numbering: Document): (level: Element, like: Element | null) => number {
  const [kinds, lists] = [elementsIn(numbering, "abstractNum"), elementsIn(numbering, "num")];
  const freeIn = (all: readonly Element[], name: string) =>
    Math.max(...all.map((one) => Number(one.getAttribute(name)))) + 1;
  let [kindId, listId] = [freeIn(kinds, "w:abstractNumId"), freeIn(lists, "w:numId")];
  const [first, behind] = [lists[0] ?? null, lists.at(-1)?.nextSibling ?? null];
  return (level, like) => {
    const list = elementLike(level, "num");
    list.setAttribute("w:numId", String(listId));
    const kind = list.appendChild(elementLike(level, "abstractNumId")) as Element;
    if (like) {
      kind.setAttribute("w:val", settingOf(like, "abstractNumId"));
      const override = list.appendChild(elementLike(level, "lvlOverride")) as Element;
      override.setAttribute("w:ilvl", level.getAttribute("w:ilvl") ?? "");
      override.appendChild(level);
    } else {
      kind.setAttribute("w:val", String(kindId));
      const own = elementLike(level, "abstractNum");
      own.setAttribute("w:abstractNumId", String(kindId));
      own.appendChild(level);
      first?.parentNode?.insertBefore(own, first);
      kindId += 1;
    }
    first?.parentNode?.insertBefore(list, behind);
    listId += 1;
    return listId - 1;
  };
}

/**
 * It counts on without a clause in which words are struck out, and shows an old number beside the new one where paragraphs have
 * come or gone. So a line is drawn through these words, and no end of a paragraph is marked any more. `joined` are those whose
 * end was struck out, which Word does not count.
 */
function drawChanges(
  text: Document,
  clauses: ClauseNumbers,
): { joined: ReadonlySet<Element>; hasPicture: boolean } {
  const marks = elementsIn(text, "*").filter(({ localName }) => TRACKED.test(localName ?? ""));
  const authors = [...new Set(marks.map((mark) => mark.getAttribute("w:author")))];
  const paragraphs = elementsIn(text, "p");
  const joined = new Set<Element>();
  let hasPicture = false;
  for (const [index, paragraph] of marks.length ? paragraphs.entries() : []) {
    const next = paragraphs[index + 1];
    if (![paragraph, next].some((one) => one && clauses.get(one)?.path.length)) continue;
    const end = childOf(childOf(paragraph, "pPr") ?? paragraph, "rPr");
    remove(...ADDED.flatMap((name) => (end && childOf(end, name)) ?? []));
    for (const mark of GONE.flatMap((name) => elementsIn(paragraph, name))) {
      const color = COLORS[authors.indexOf(mark.getAttribute("w:author")) % COLORS.length] ?? "";
      if (end && mark.parentNode === end) {
        joined.add(paragraph);
        strikeThrough(end, color);
        remove(mark);
      } else if (PICTURES.some((name) => elementsIn(mark, name).length > 0)) hasPicture = true;
      else if (!nearest(mark, ["oMath"])) drawLine(mark, color);
    }
  }
  return { joined, hasPicture };
}

function strikeThrough(look: Element, color: string): void {
  remove(...childrenOf(look).filter(({ localName }) => localName === "strike" || localName === "color"));
  for (const [name, value] of Object.entries({ strike: "1", color }))
    (look.appendChild(elementLike(look, name)) as Element).setAttribute("w:val", value);
}

/** Beside it a sign without a width is added as a tracked change, for which the line keeps its bar in the margin. */
function drawLine(mark: Element, color: string): void {
  for (const { code, instruction } of fieldsIn(mark)) if (!instruction) remove(...code);
  for (const run of elementsIn(mark, "r"))
    if (!nearest(run, ["oMath"])) strikeThrough(settingsOf(run, "rPr"), color);
  if (!nearest(mark, ADDED)) {
    const added = elementLike(mark, "ins");
    for (const { name, value } of [...mark.attributes]) added.setAttribute(name, value);
    added.appendChild(elementLike(mark, "r")).appendChild(elementLike(mark, "t", "\u200b"));
    mark.parentNode?.insertBefore(added, mark);
    mark.parentNode?.insertBefore(added.cloneNode(true), mark.nextSibling);
  }
  liftRemoval(mark);
}
