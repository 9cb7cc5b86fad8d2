/* Many people dress each slide by hand, over layouts that know nothing of it. What most of their slides have, new ones get too. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { isMostlyToWriteIn } from "../look.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { childOf, childrenOf, piecesOf, textOfParagraph } from "../templates/paragraphs.ts";
import { boxOf, isText, isTitle, placeholdersOf } from "./parts-of-deck.ts";

/**
 * The children still belong to the old deck's document. They are cloned when a new element takes
 * them.
 */
interface Settings {
  readonly attributes: readonly (readonly [name: string, value: string])[];
  readonly children: readonly Element[];
}

type Names = Record<"attributes" | "children", readonly string[]>;

/** Of titles, or of one level of the lists. */
interface TextLook {
  /** The settings of a shape that stands there. */
  readonly place: Element | undefined;
  /**
   * From bodyPr: the insets and the anchor.
   */
  readonly edges: Settings;
  readonly paragraph: Settings;
  readonly letters: Settings;
}

const EDGES: Names = { attributes: ["lIns", "tIns", "rIns", "bIns", "anchor"], children: [] };
/**
 * buClr has to stay first, since wearMarks leaves it out by its position.
 */
const MARKS = ["buClr", "buSzPct", "buSzPts", "buFont", "buNone", "buChar"];
const PARAGRAPH: Names = {
  attributes: ["marL", "indent", "algn"],
  children: ["lnSpc", "spcBef", "spcAft", ...MARKS],
};
const LETTERS: Names = {
  attributes: ["sz", "b", "i", "u", "cap"],
  children: ["solidFill", "latin", "ea", "cs"],
};
/** In which PowerPoint wants what a text is set with. Others, such as links, stand behind these. */
const ORDER = ["ln", "lnSpc", "spcBef", "spcAft", ...MARKS, "solidFill", "effectLst", "latin", "ea", "cs"];
/** In inches, between a picture and its caption. */
const MOST_ABOVE_CAPTION = 0.35;

/** What more than half of them have. */
function agreed<Value>(all: readonly Value[], nameOf: (one: Value) => string): Value | undefined {
  // Needs strictly more than half: 2 of 4 give undefined, 3 of 4 give the first that has the
  // value. An empty list gives undefined too.
  const times = new Map<string, number>();
  for (const name of all.map(nameOf)) times.set(name, (times.get(name) ?? 0) + 1);
  return all.find((one) => 2 * (times.get(nameOf(one)) ?? 0) > all.length);
}

/**
 * Each setting is voted on separately, so the result may be a mixture that no single slide has. A
 * format without the setting votes for the empty name. If that wins, the setting is left out and
 * new slides keep their own.
 */
function commonSettings(formats: readonly (Element | null | undefined)[], names: Names): Settings {
  return {
    attributes: names.attributes.flatMap((name) => {
      const value = agreed(
        formats.map((one) => one?.getAttribute(name) ?? ""),
        (one) => one,
      );
      return value ? [[name, value] as const] : [];
    }),
    children: names.children.flatMap((name) => {
      const own = formats.map((one) => one && childOf(one, name));
      return agreed(own, (one) => one?.toString() ?? "") ?? [];
    }),
  };
}

/** By the longest piece of its text, since single words may stand out. */
function lettersOf(paragraph: Element): Element | undefined {
  // Of pieces with the same length the first counts, as sorting is stable. A paragraph without
  // pieces gives undefined, which still votes in commonSettings.
  const [longest] = piecesOf(paragraph).sort(
    (one, other) => (other.textContent?.length ?? 0) - (one.textContent?.length ?? 0),
  );
  return longest && childOf(longest.parentNode as Element, "rPr");
}

const writtenIn = (shape: Element) => elementsIn(shape, "p").filter((one) => textOfParagraph(one).trim());

const NOTHING: Settings = { attributes: [], children: [] };
const NONE: TextLook = { place: undefined, edges: NOTHING, paragraph: NOTHING, letters: NOTHING };

/**
 * Shapes that are in no placeholder, which is how texts drawn by hand appear.
 */
const freeShapesOn = (slide: Document) =>
  elementsIn(slide, "sp").filter((shape) => !elementsIn(shape, "ph").length);

function lookOf(shapes: readonly Element[], paragraphs: readonly Element[]): TextLook {
  const ofShapes = (name: string) => shapes.flatMap((shape) => elementsIn(shape, name).slice(0, 1));
  // Places agree only if their xfrm is written identically. Shapes without one vote as well, and
  // if they win, the place below is undefined and new shapes stay where their layout has them.
  const place = agreed(ofShapes("spPr"), (one) => elementsIn(one, "xfrm").join());
  return {
    place: place && elementsIn(place, "xfrm").length ? place : undefined,
    edges: commonSettings(ofShapes("bodyPr"), EDGES),
    paragraph: commonSettings(
      paragraphs.map((one) => childOf(one, "pPr")),
      PARAGRAPH,
    ),
    letters: commonSettings(paragraphs.map(lettersOf), LETTERS),
  };
}

/**
 * In hundredths of a point, and 0 where no run states a size.
 */
const largestIn = (shape: Element) =>
  Math.max(0, ...elementsIn(shape, "rPr").map((one) => Number(one.getAttribute("sz"))));

/** Without a place for it, that is the text on top, in the largest letters. */
function titleOn(slide: Document): Element | undefined {
  const place = placeholdersOf(slide).find(isTitle);
  // A title placeholder without words ends the search: the slide then counts as having no title,
  // and no free text is taken for one.
  if (place) return writtenIn(place.shape).length ? place.shape : undefined;
  const texts = freeShapesOn(slide).filter((one) => writtenIn(one).length && boxOf(one));
  const [top, ...others] = texts.sort((one, other) => (boxOf(one)?.y ?? 0) - (boxOf(other)?.y ?? 0));
  // The topmost text must be strictly larger than each of the others, so two of equal size leave
  // the slide without a title. A single text passes.
  return top && others.every((one) => largestIn(one) < largestIn(top)) ? top : undefined;
}

/**
 * Gives each title one vote, by its first written paragraph, so that a title of several lines
 * doesn't weigh more.
 */
function titleLook(slides: readonly Document[]): TextLook {
  const titles = slides.flatMap((slide) => titleOn(slide) ?? []);
  return lookOf(
    titles,
    titles.flatMap((shape) => writtenIn(shape).slice(0, 1)),
  );
}

const isMarked = (paragraph: Element) => elementsIn(paragraph, "buChar").length > 0;

/** Beside a picture or a table, a list has only the room that these leave. */
const isAlone = (slide: Document) => !["pic", "graphicFrame"].some((name) => elementsIn(slide, name).length);

/** What stands on the slide itself, beside its title. */
function freeTextsOn(slide: Document): Element[] {
  const title = titleOn(slide);
  // Letters on a solid ground are coloured to suit that ground, so such boxes have no say in how
  // plain text looks.
  const hasGround = (shape: Element) => elementsIn(shape, "spPr").some((one) => childOf(one, "solidFill"));
  return freeShapesOn(slide).filter((shape) => shape !== title && !hasGround(shape));
}

/** Lists that stand in no place of a layout have the size that fits there. Undefined where no slide has that level. */
function textLook(slides: readonly Document[], level: number): TextLook | undefined {
  const isOfLevel = (one: Element) => Number(childOf(one, "pPr")?.getAttribute("lvl") ?? 0) === level;
  const placedOn = (slide: Document) => placeholdersOf(slide).find(isText)?.shape ?? [];
  const linesIn = (shapes: readonly Element[]) => shapes.flatMap(writtenIn).filter(isOfLevel);
  // Lines in placeholders are weighed against lines drawn by hand: with 1 placed, 0 marked and 4
  // unmarked lines, the placeholders win. At a tie the free lines do.
  const [placed, free] = [linesIn(slides.flatMap(placedOn)), linesIn(slides.flatMap(freeTextsOn))];
  const marked = free.filter(isMarked);
  // Letters and paragraphs are learned from all the placed lines, but place and edges just from
  // slides where the list stands alone.
  if (placed.length > marked.length) return lookOf(slides.filter(isAlone).flatMap(placedOn), placed);
  // Passing no shapes leaves out place and edges. Lines with bullets are preferred, and without
  // any, the letters of plain texts serve while their indents and alignment are dropped.
  const { letters, paragraph } = lookOf([], marked.length ? marked : free);
  const look = { ...NONE, letters: withoutSize(letters), paragraph: marked.length ? paragraph : NOTHING };
  return free.length ? look : undefined;
}

/** They stand right below their pictures. */
function captionLook(slides: readonly Document[]): TextLook {
  const captions = slides.flatMap((slide) => {
    const pictures = elementsIn(slide, "pic").flatMap((one) => boxOf(one) ?? []);
    return freeShapesOn(slide).filter((shape) => {
      const box = boxOf(shape);
      if (!box || !writtenIn(shape).length) return false;
      const middle = box.x + box.w / 2;
      // The caption's middle must lie within the width of the picture, and its top near the
      // picture's foot, on either side of it. For a picture at y 1 with a height of 4, a caption
      // at 5.2 or at 4.8 counts.
      return pictures.some(
        ({ x, y, w, h }) => x < middle && middle < x + w && Math.abs(box.y - y - h) < MOST_ABOVE_CAPTION,
      );
    });
  });
  return lookOf(captions, captions.flatMap(writtenIn));
}

/** What new slides of one kind get. */
export interface Looks {
  readonly title: TextLook;
  /** By level. */
  readonly texts: readonly [first: TextLook, second: TextLook];
  readonly caption: TextLook;
  /**
   * A whole table of an old slide, whose cells wearTable copies from. Undefined if there is none,
   * or no look that more than half share.
   */
  readonly table: Element | undefined;
}

export function looksOn(slides: readonly Document[]): Looks {
  // The first level comes first, because the second is derived from it where no slide has one.
  const first = textLook(slides, 0) ?? NONE;
  return {
    title: titleLook(slides),
    texts: [first, textLook(slides, 1) ?? belowIt(first)],
    caption: captionLook(slides),
    table: usualTable(slides),
  };
}

/** Where the words of the first level begin, unless its slides leave that to their layout. */
function belowIt(first: TextLook): TextLook {
  const [, edge] = first.paragraph.attributes.find(([name]) => name === "marL") ?? [];
  const others = first.paragraph.attributes.filter(([name]) => name !== "marL");
  // A marL of 342900 becomes 685800. The indent stays, as it is measured from marL. Without an
  // agreed marL none of the first level's paragraph settings are passed on.
  const paragraph = edge
    ? { ...first.paragraph, attributes: [...others, ["marL", String(2 * Number(edge))] as const] }
    : NOTHING;
  return { ...first, paragraph };
}

/** For slides of a kind that is not there yet, which have places of their own. */
export function lettersAlone(looks: Looks): Looks {
  const bare = ({ letters }: TextLook): TextLook => ({
    ...NONE,
    letters: withoutSize(letters),
  });
  const [first, second] = looks.texts;
  // The looks of captions and tables go through unchanged.
  return { ...looks, title: bare(looks.title), texts: [bare(first), bare(second)] };
}

export const colourIn = ({ letters }: TextLook): Element | undefined =>
  letters.children.find(({ localName }) => localName === "solidFill");

/**
 * In points, from hundredths: an sz of 2400 is 24. Undefined where the slides don't agree on a
 * size or where it was taken out.
 */
export const sizeIn = ({ letters }: TextLook): number | undefined => {
  const [, size] = letters.attributes.find(([name]) => name === "sz") ?? [];
  return size ? Number(size) / 100 : undefined;
};

function take(own: Element, { attributes, children }: Settings): void {
  for (const [name, value] of attributes) own.setAttribute(name, value);
  if (!children.length) return;
  const names = children.map(({ localName }) => localName);
  // Children of the same name go first, or the element would hold two of them.
  remove(...childrenOf(own).filter(({ localName }) => names.includes(localName)));
  // A node can't simply move between documents, and the old slide has to keep its own, so a deep
  // copy is made.
  for (const one of children)
    own.appendChild((own.ownerDocument as Document).importNode(one as Node, true) as Element);
  // The place in ORDER, or ORDER.length for a name that isn't there: ln gives 0 + 1 - 1 = 0, while
  // hlinkClick gives -1 + 1 = 0 and so falls back to the end.
  const placeOf = ({ localName }: Element) => (ORDER.indexOf(localName ?? "") + 1 || ORDER.length + 1) - 1;
  // Appending a child that is already there moves it, so going through them in sorted order puts
  // them in order. Those of unknown name keep their sequence at the end.
  for (const one of childrenOf(own).sort((first, second) => placeOf(first) - placeOf(second)))
    own.appendChild(one);
}

/**
 * A newly made format goes in front, where pPr has to stand in a paragraph and rPr in a run.
 */
const formatIn = (element: Element, name: string): Element =>
  childOf(element, name) ?? (element.insertBefore(elementLike(element, name), element.firstChild) as Element);

/** What begins on the left on one slide begins on the right where that is the start of a line. */
function wearParagraph(paragraph: Element, { paragraph: settings }: TextLook): void {
  const format = formatIn(paragraph, "pPr");
  take(format, settings);
  // Any agreed alignment but ctr is replaced by the start of the line for this paragraph's own
  // direction, even a justified one. An r learned from right-to-left slides becomes l in a
  // left-to-right paragraph.
  if (settings.attributes.some(([name, value]) => name === "algn" && value !== "ctr"))
    format.setAttribute("algn", format.getAttribute("rtl") === "1" ? "r" : "l");
}

function wearLetters(paragraph: Element, letters: Settings): void {
  for (const run of elementsIn(paragraph, "r")) take(formatIn(run, "rPr"), letters);
}

/** The size is one that fits the text. */
const withoutSize = ({ attributes, children }: Settings): Settings => ({
  attributes: attributes.filter(([name]) => name !== "sz"),
  children,
});

/**
 * Leaves just the typefaces: latin, ea and cs.
 */
const facesAlone = ({ children }: Settings): Settings => ({
  attributes: [],
  children: children.filter(({ localName }) => localName !== "solidFill"),
});

/** In the colour of its words, which may stand on a ground of their own. */
function wearMarks(paragraph: Element, { paragraph: { children } }: TextLook): void {
  const marks = children.filter(({ localName }) => MARKS.slice(1).includes(localName ?? ""));
  const format = formatIn(paragraph, "pPr");
  // Everything about the old mark goes, since buNone and buChar exclude each other and take would
  // replace just those of the same name. An old buClr goes with them. Without agreed marks the
  // paragraph keeps its own.
  if (marks.length) remove(...MARKS.flatMap((name) => elementsIn(format, name)));
  take(format, { attributes: [], children: marks });
}

function wearPlace(shape: Element, { place, edges }: TextLook): void {
  const [box] = place ? elementsIn(place, "xfrm") : [];
  // Without an agreed place the shape's own xfrm stays, though the edges below are still taken
  // over.
  for (const own of box ? elementsIn(shape, "spPr") : []) {
    remove(...elementsIn(own, "xfrm"));
    // The xfrm has to stand first in spPr, before the form and the fill.
    own.insertBefore(own.ownerDocument?.importNode(box as Node, true) as Element, own.firstChild);
  }
  for (const own of elementsIn(shape, "bodyPr")) take(own, edges);
}

/** `source` is the line below the contents. */
export function wearLooks(slide: Document, looks: Looks, source: string | undefined): void {
  const places = placeholdersOf(slide);
  for (const { shape } of places.filter(isTitle)) {
    // A title takes the agreed size along with the rest, unlike the lists below, whose size is
    // left as it was fitted.
    wearPlace(shape, looks.title);
    for (const paragraph of elementsIn(shape, "p")) {
      wearParagraph(paragraph, looks.title);
      wearLetters(paragraph, looks.title.letters);
    }
  }
  const [first, second] = looks.texts;
  const lookFor = (paragraph: Element) =>
    Number(childOf(paragraph, "pPr")?.getAttribute("lvl") ?? 0) ? second : first;
  for (const { shape } of places.filter(isText)) {
    wearPlace(shape, first);
    for (const paragraph of elementsIn(shape, "p")) {
      const look = lookFor(paragraph);
      wearParagraph(paragraph, look);
      wearLetters(paragraph, withoutSize(look.letters));
    }
  }
  for (const shape of freeShapesOn(slide)) {
    const paragraphs = elementsIn(shape, "p");
    // Captions are recognised by their words, as nothing else marks them. An undefined source
    // matches no shape.
    const isCaption = paragraphs.map(textOfParagraph).join("\n") === source;
    for (const paragraph of paragraphs) {
      const { letters } = lookFor(paragraph);
      // Plain free texts take just the typefaces, while lines with bullets take colour and
      // emphasis too.
      wearLetters(paragraph, isMarked(paragraph) ? withoutSize(letters) : facesAlone(letters));
      if (isMarked(paragraph)) wearMarks(paragraph, lookFor(paragraph));
      // Comes last, so that the caption's own letters, with their size, win over those set just
      // above.
      if (isCaption) wearLetters(paragraph, looks.caption.letters);
    }
  }
  for (const table of looks.table ? elementsIn(slide, "tbl") : []) wearTable(table, looks.table as Element);
}

const rowsOf = (table: Element) => elementsIn(table, "tr").map((row) => elementsIn(row, "tc"));

const lettersInCell = (cell: Element): Settings => {
  const [text] = elementsIn(cell, "p");
  // A cell without words still says in endParaRPr how they would look. As this is the only format
  // passed on, whatever it has counts as agreed.
  const letters = text && (lettersOf(text) ?? childOf(text, "endParaRPr"));
  return withoutSize(commonSettings([letters], LETTERS));
};

/** One that looks like most, with a row below its header. */
function usualTable(slides: readonly Document[]): Element | undefined {
  // Tables with a header alone can't show how their other rows look, and wearTable relies on a
  // second row.
  const tables = slides.flatMap((slide) => elementsIn(slide, "tbl")).filter((one) => rowsOf(one).length > 1);
  const lookOfCell = (cell: Element) => {
    const { attributes, children } = lettersInCell(cell);
    const [ground] = elementsIn(cell, "tcPr").map((one) => childOf(one, "solidFill"));
    return [ground, ...attributes, ...children].join();
  };
  // Tables are compared by style and by the first cell of the top two rows, not by words or size.
  const lookOfTable = (table: Element) =>
    [
      ...elementsIn(table, "tableStyleId").map(({ textContent }) => textContent),
      ...rowsOf(table)
        .slice(0, 2)
        .flatMap(([cell]) => (cell ? lookOfCell(cell) : [])),
    ].join();
  return agreed(tables, lookOfTable);
}

/** The style of the table, its lines and grounds, and the letters on them. Sizes are those that fit. */
function wearTable(table: Element, old: Element): void {
  const [settings, oldSettings] = [formatIn(table, "tblPr"), formatIn(old, "tblPr")];
  // The direction belongs to the language of the new table, so it outlives the change of settings.
  const isReversed = settings.getAttribute("rtl");
  const worn = settings.ownerDocument?.importNode(oldSettings as Node, true) as Element;
  if (isReversed) worn.setAttribute("rtl", isReversed);
  else worn.removeAttribute("rtl");
  table.replaceChild(worn, settings);
  const [rows, oldRows] = [rowsOf(table), rowsOf(old)];
  // A table that is mostly to be written in keeps the lines it has, whatever the old one had.
  const isToFill = isMostlyToWriteIn(
    rows.map((row) => row.map((cell) => elementsIn(cell, "p").map(textOfParagraph).join())),
  );
  for (const [index, row] of rows.entries()) {
    // Every other row may have a ground of its own.
    const like = index && oldRows.length > 2 ? 1 + ((index - 1) % 2) : Math.min(index, 1);
    for (const [column, cell] of row.entries()) {
      // The first column may look different, so the second stands for the rest. An old table with
      // one column falls back on its first cell. Rows follow the same idea: with three old rows,
      // new rows 1, 2 and 3 are like old rows 1, 2 and 1.
      const oldCell = oldRows[like]?.[Math.min(column, 1)] ?? oldRows[like]?.[0];
      if (oldCell) wearCell(cell, oldCell, isToFill);
    }
  }
}

function wearCell(cell: Element, old: Element, keepsLines: boolean): void {
  const [own, oldLook] = [childOf(cell, "tcPr"), childOf(old, "tcPr")];
  const isLine = ({ localName }: Element) => /^ln/.test(localName ?? "");
  if (own) {
    // Children go but attributes stay, so the cell keeps its own margins. Kept lines remain in
    // front of the ground that is appended, as the format wants.
    remove(...childrenOf(own).filter((one) => !(keepsLines && isLine(one))));
    for (const one of oldLook ? childrenOf(oldLook) : [])
      if (one.localName !== "extLst" && !(keepsLines && isLine(one)))
        own.appendChild(own.ownerDocument?.importNode(one as Node, true) as Element);
  }
  const letters = lettersInCell(old);
  for (const run of elementsIn(cell, "r")) {
    const format = formatIn(run, "rPr");
    // Taking over settings only adds or overwrites, so bold, italics and colour that the old cell
    // lacks would otherwise survive.
    for (const name of ["b", "i"]) format.removeAttribute(name);
    remove(...elementsIn(format, "solidFill"));
    take(format, letters);
  }
}
