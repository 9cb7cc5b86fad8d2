/*
 * Finds where a text on a slide inherits its look from, and uses that to move texts to the side on
 * which a language begins. `stylesOfShape` builds the chain of elements, `inheritedAlignment`
 * takes the first alignment that the chain names for a level, and `standOnSide` writes the outcome
 * into the paragraphs of one slide.
 */
import type { Element } from "@xmldom/xmldom";
import type { Direction } from "../../../shared/text-direction/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { isText, isTitle, linksTo, masterOf, placeholdersOf } from "./parts-of-deck.ts";

/** What a text in `shape` gets its place and look from, the nearest first: the shape, the slide's layout and its master. */
export async function stylesOfShape(file: OfficePackage, slide: string, shape: Element): Promise<Element[]> {
  const [place] = elementsIn(shape, "ph");
  const styles = [shape];
  // A shape that is no placeholder inherits nothing here, so its chain is the shape alone.
  const [layout] = place ? await linksTo(file, slide, "slideLayout") : [];
  if (place && layout) {
    const { part: master } = await masterOf(file, layout);
    const [type, index] = [place.getAttribute("type") || "obj", place.getAttribute("idx")];
    // A title matches only titles. Others match by index or by type, so one shape may find
    // several.
    const isHere = (one: { type: string; index: string | null }) =>
      isTitle({ type }) ? isTitle(one) : !isTitle(one) && (one.index === index || one.type === type);
    // The layout must come before the master, since the first hit in the chain wins.
    for (const part of [await file.part(layout), master])
      styles.push(
        ...placeholdersOf(part)
          .filter(isHere)
          .map((one) => one.shape),
      );
    styles.push(...elementsIn(master, isTitle({ type }) ? "titleStyle" : "bodyStyle"));
  }
  return styles;
}

export async function inheritedAlignment(
  file: OfficePackage,
  slide: string,
  { shape, level }: { readonly shape: Element; readonly level: number },
): Promise<string> {
  const styles = await stylesOfShape(file, slide, shape);
  // Levels count from 0 in `lvl` but from 1 in these names: level 0 reads `lvl1pPr`.
  const levels = styles.flatMap((style) => elementsIn(style, `lvl${level + 1}pPr`));
  return levels.map((one) => one.getAttribute("algn")).find(Boolean) ?? "l";
}

/** The texts of a template begin on the side of its own language. Those in the middle suit any. */
export async function standOnSide(file: OfficePackage, slide: string, direction: Direction): Promise<void> {
  const [own, other] = direction === "rtl" ? ["r", "l"] : ["l", "r"];
  const places = placeholdersOf(await file.part(slide)).filter((one) => isTitle(one) || isText(one));
  for (const { shape } of places)
    for (const paragraph of elementsIn(shape, "pPr")) {
      // Without the attribute this is 0, the outermost level.
      const level = Number(paragraph.getAttribute("lvl"));
      const given = await inheritedAlignment(file, slide, { shape, level });
      if (given === other) paragraph.setAttribute("algn", own);
      if (!paragraph.hasAttribute("rtl")) paragraph.setAttribute("rtl", "0");
    }
}
