/* Colours that suit the ground of our own slides may vanish on the user's. How far a text is from what lies behind it can be measured. */
import type { Document, Element } from "@xmldom/xmldom";
import { contrastOf } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest, paragraphsIn } from "../templates/paragraphs.ts";
import { stylesOfShape } from "./alignment.ts";
import type { Box } from "./deck.ts";
import { boxOf, linksTo, masterOf, themeOf } from "./parts-of-deck.ts";

/** A colour, or MANY. Null lets all through. */
type Ground = string | null;
/**
 * Gives six hex digits without a leading sign, or undefined where the colour can't be told: a name
 * that the theme lacks, another way of writing colours, or too much transparency.
 */
type ColourOf = (fill: Element | undefined) => string | undefined;

const FILLS = ["noFill", "solidFill", "gradFill", "blipFill", "pattFill", "grpFill"];
const PAPER = "FFFFFF";
/** Those of a picture or a gradient, and what can't be known. */
const MANY = "many";

/** The colours of a theme, by the names that a master has for them. */
async function coloursOf(file: OfficePackage, master: { name: string; part: Document }): Promise<ColourOf> {
  const theme = await themeOf(file, master.name);
  // A master's clrMap turns names such as tx1 into names of the theme, such as dk1. A name that it
  // doesn't map is looked up in the theme as it stands.
  const [names] = elementsIn(master.part, "clrMap");
  // The val of a sysClr is the name of a system colour, so its hex digits have to come from
  // lastClr.
  const writtenIn = (colour: Element | undefined) =>
    colour?.localName === "sysClr" ? colour.getAttribute("lastClr") : colour?.getAttribute("val");
  return (fill) => {
    const colour = fill && childrenOf(fill)[0];
    const value = writtenIn(colour);
    if (!colour || !value) return undefined;
    const isNamed = colour.localName === "schemeClr";
    const [own] = isNamed ? elementsIn(theme, names?.getAttribute(value) || value) : [];
    const plain = isNamed ? writtenIn(own && childrenOf(own)[0]) : value;
    return plain && /^[\da-f]{6}$/i.test(plain) ? shaded(plain, childrenOf(colour)) : undefined;
  };
}

/** Close enough to tell light from dark. */
function shaded(colour: string, changes: readonly Element[]): string | undefined {
  // Shares are written in thousandths of a percent, so 75000 is 0.75. An absent change gives the
  // value that alters nothing.
  const share = (name: string, usual: number) => {
    const value = changes.find(({ localName }) => localName === name)?.getAttribute("val");
    return value ? Number(value) / 100_000 : usual;
  };
  // Through a colour this transparent, what lies behind shows, and the digits alone would mislead.
  if (share("alpha", 1) < 0.8) return undefined;
  const [darker, tint] = [share("lumMod", 1) * share("shade", 1), share("tint", 1)];
  // Black with a lumMod of 75000 and a lumOff of 25000 becomes 0 * 0.75 + 255 * 0.25 = 63.75,
  // rounded to 64, which is 404040. A tint of 0.4 on black adds 255 * 0.6 = 153, which is 999999.
  const lighter = share("lumOff", 0) + 1 - tint;
  return (colour.match(/../g) ?? [])
    .map((pair) => Number.parseInt(pair, 16) * darker * tint + 255 * lighter)
    .map((shade) => Math.round(Math.min(255, shade)).toString(16).padStart(2, "0"))
    .join("");
}

/**
 * Undefined means that no fill is stated here, so callers may look elsewhere, while null is a
 * stated noFill. A solid fill whose colour can't be told counts as MANY.
 */
function groundIn(look: Element | undefined, colourOf: ColourOf): Ground | undefined {
  const fill = look && childrenOf(look).find(({ localName }) => FILLS.includes(localName ?? ""));
  if (!fill) return undefined;
  if (fill.localName === "noFill") return null;
  return (fill.localName === "solidFill" && colourOf(fill)) || MANY;
}

/**
 * A fill of the shape's own wins over the one from its style, even if it is noFill. An idx of 0 in
 * the style means no fill. Pictures, groups and frames count as MANY without a closer look.
 */
function groundOf(shape: Element, colourOf: ColourOf): Ground {
  if (shape.localName !== "sp") return MANY;
  const own = groundIn(childOf(shape, "spPr"), colourOf);
  const [style] = elementsIn(shape, "fillRef");
  const ofStyle = Number(style?.getAttribute("idx")) ? (colourOf(style) ?? MANY) : null;
  return own === undefined ? ofStyle : own;
}

/** Other forms leave parts of their box free. */
const fillsItsBox = (shape: Element) =>
  elementsIn(shape, "prstGeom").some((one) => /^(?:r|roundR)ect$/.test(one.getAttribute("prst") ?? ""));

/**
 * Tests just the middle of the other box, so a shape that touches a text's edge doesn't count as
 * its ground.
 */
const covers = (one: Box, other: Box) => {
  const [x, y] = [other.x + other.w / 2, other.y + other.h / 2];
  return one.x <= x && x <= one.x + one.w && one.y <= y && y <= one.y + one.h;
};

/**
 * Belongs to one slide, since both the names of colours and the shapes further down depend on its
 * layout and master.
 */
interface Grounds {
  readonly colourOf: ColourOf;
  behind(shape: Element, box: Box | null): Ground;
}

/** Null where the layout gives the names of colours another meaning. */
async function groundsOn(file: OfficePackage, name: string): Promise<Grounds | null> {
  const slide = await file.part(name);
  const [layoutName = ""] = await linksTo(file, name, "slideLayout");
  const [layout, master] = [await file.part(layoutName), await masterOf(file, layoutName)];
  if (elementsIn(layout, "overrideClrMapping").length) return null;
  const colourOf = await coloursOf(file, master);
  const shapesIn = (part: Document) =>
    elementsIn(part, "*").filter(
      (one) => ["sp", "pic", "grpSp"].includes(one.localName ?? "") && !nearest(one, ["grpSp"]),
    );
  const showsBelow = (part: Document) => part.documentElement?.getAttribute("showMasterSp") !== "0";
  const below = showsBelow(layout) ? [master.part, layout] : [layout];
  // Placeholders of a layout or master are not drawn on the slide. The others are, the master's
  // below the layout's, and `behind` relies on that order to find the topmost.
  const ofLayout = below.flatMap(shapesIn).filter((shape) => !elementsIn(shape, "ph").length);
  const own = shapesIn(slide);
  // The first background found counts: the slide's own, then that of the layout, then that of the
  // master.
  const [settings] = [slide, layout, master.part]
    .flatMap((part) => elementsIn(part, "bg"))
    .flatMap(childrenOf);
  const isPlain = settings?.localName !== "bgRef" || settings.getAttribute("idx") === "1001";
  // A bgRef holds its colour directly and has no fill for groundIn to find, so colourOf reads it.
  // With another idx than 1001 its look is taken as unknown.
  const paper = groundIn(settings, colourOf) ?? (isPlain ? (colourOf(settings) ?? PAPER) : MANY);
  return {
    colourOf,
    behind(shape, box) {
      // Later shapes lie on top, so just those before this one can be its ground. One that is not
      // in the list, such as a shape within a group, is compared with all of them.
      const place = own.indexOf(shape);
      const lower = [...ofLayout, ...own.slice(0, place < 0 ? own.length : place)].filter((one) => {
        const other = boxOf(one);
        return box && other && covers(other, box);
      });
      // Transparent shapes give null and are passed over. MANY is not, so a picture hides whatever
      // lies below it.
      const highest = lower.findLast((one) => groundOf(one, colourOf));
      if (!highest) return paper;
      return fillsItsBox(highest) ? groundOf(highest, colourOf) : MANY;
    },
  };
}

/**
 * Names a colour of the theme instead of fixing its digits, so the text follows when the user
 * changes the theme.
 */
function themeColour(like: Element, value: string): Element {
  const fill = elementLike(like, "solidFill");
  const colour = elementLike(like, "schemeClr");
  colour.setAttribute("val", value);
  fill.appendChild(colour);
  return fill;
}

/** Gives each text with less than the `least` contrast the theme's colour for texts, or that for their ground. */
export async function keepLegible(file: OfficePackage, name: string, least: number): Promise<void> {
  const grounds = await groundsOn(file, name);
  if (!grounds) return;
  const { colourOf, behind } = grounds;
  // `usual` is the fill that holds where the letters have none of their own. With an unknown
  // colour or ground the letters stay as they are, since no contrast can be measured.
  const mend = (letters: Element, usual: Element | undefined, ground: Ground) => {
    const old = childOf(letters, "solidFill");
    const colour = colourOf(old ?? usual);
    if (!ground || ground === MANY || !colour || contrastOf(colour, ground) >= least) return;
    const [text, paper] = [themeColour(letters, "tx1"), themeColour(letters, "bg1")];
    const contrastWith = (fill: Element) => contrastOf(colourOf(fill) ?? PAPER, ground);
    const best = contrastWith(text) >= contrastWith(paper) ? text : paper;
    // The new fill takes the place of the old one before that goes, which keeps the order of the
    // children.
    letters.insertBefore(best, old ?? letters.firstChild);
    if (old) remove(old);
  };

  const slide = await file.part(name);
  for (const shape of elementsIn(slide, "sp")) {
    const styles = await stylesOfShape(file, name, shape);
    const box = styles.map((one) => boxOf(one)).find(Boolean) ?? null;
    const ground = groundOf(shape, colourOf) ?? behind(shape, box);
    for (const paragraph of paragraphsIn(shape)) {
      // The lvl attribute counts from 0 and the names of the styles from 1: lvl="1" is set by
      // lvl2pPr.
      const level = Number(childOf(paragraph, "pPr")?.getAttribute("lvl") ?? 0) + 1;
      const [inherited] = styles
        .flatMap((style) => elementsIn(style, `lvl${level}pPr`))
        .flatMap((one) => elementsIn(one, "defRPr"))
        .flatMap((one) => childrenOf(one).filter(({ localName }) => FILLS.includes(localName ?? "")));
      for (const letters of elementsIn(paragraph, "rPr"))
        mend(letters, inherited ?? themeColour(letters, "tx1"), ground);
    }
  }
  for (const frame of elementsIn(slide, "graphicFrame")) {
    const ground = behind(frame, boxOf(frame));
    // The style of a table may colour its cells.
    const ofCells = elementsIn(frame, "tableStyleId").length ? MANY : ground;
    // No usual colour is passed for cells, nor for charts below, so letters without a solidFill of
    // their own are left alone there.
    for (const cell of elementsIn(frame, "tc"))
      for (const letters of elementsIn(cell, "rPr"))
        mend(letters, undefined, groundIn(childOf(cell, "tcPr"), colourOf) ?? ofCells);
    const charts = elementsIn(frame, "chart").length ? await linksTo(file, name, "chart") : [];
    for (const chart of await Promise.all(charts.map((one) => file.part(one))))
      for (const letters of ["defRPr", "rPr"].flatMap((kind) => elementsIn(chart, kind))) {
        // Labels of data may have a fill of their own, which then counts instead of what lies
        // behind the chart.
        const labels = nearest(letters, ["dLbls"]);
        mend(letters, undefined, (labels && groundIn(childOf(labels, "spPr"), colourOf)) ?? ground);
      }
  }
}
