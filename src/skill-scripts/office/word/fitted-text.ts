/* The measures that tables and pictures of a new text take from the document that it comes into. */
import type { Element } from "@xmldom/xmldom";
import { directionOfLines, directionWithin } from "../../../shared/text-direction/index.ts";
import { ACCENT, COLOURS, isDark } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { inPoints } from "../paper.ts";
import { fitInto, type Picture } from "../picture.ts";
import { type Align, fittedToPage, isMostlyChinese, type Manuscript } from "../text/manuscript.ts";
import { basesIn, bodyOf, childOf, childrenOf, MAIN, styleOf, textOf, usualStyle, valOf } from "./blocks.ts";
import { captionIn, captionWordsOf, isPicture, styleNamed } from "./captions.ts";
import { alignmentsIn } from "./dressed-paragraphs.ts";
import { widthOf } from "./exchanged-pictures.ts";
import { captionsIn } from "./figure-units.ts";
import { shareOfColumn } from "./fitted-blocks.ts";
import { mainSection, sectionIn } from "./kept-sections.ts";
import { commonLook } from "./look-of-text.ts";
import { withPlainMarks } from "./old-pictures.ts";
import { setPaper } from "./one-paper.ts";
import { linesIn } from "./pictures.ts";
import { picturesWithin } from "./pictures-within.ts";
import { neighboursIn, placeIn } from "./place-of-text.ts";
import { twips } from "./styles.ts";
import { usualLook } from "./usual-look.ts";

const TWIPS = 20;

/** Tables and pictures get the width of the page that they come to, which may lie across or have columns. */
function sectionFor(body: Element, manuscript: Manuscript): Element | undefined {
  const { after, before } = manuscript;
  if (!(after || before) || picturesWithin(body, manuscript)) return mainSection(body);
  const { place, replaced } = placeIn(body, { after, before });
  const all = childrenOf(body);
  const section = place && !replaced.some(sectionIn) && all.slice(all.indexOf(place)).find(sectionIn);
  return section ? sectionIn(section) : mainSection(body);
}

const FOOTER_STAYS = "the template's own stays";
const HEADINGS_STAY = "headings keep the template's look";
const PAGE_STAYS = "the text goes onto the document's pages";
const NEW_TEXT_ALONE = "the new text alone has it";
const FOR_ALL = `${NEW_TEXT_ALONE}. For a whole document, give it to the old file first, with join_docx.cjs, and leave it out here`;
/** Beside words that look otherwise. */
const ALONE = { size: FOR_ALL, lineSpacing: FOR_ALL, font: NEW_TEXT_ALONE, cjkFont: NEW_TEXT_ALONE };
const HEIGHT_STAYS =
  "set on the left and right alone, since something floats above or below the text, such as a logo";

/** With what stands above and below each of them. */
const pagesIn = (form: OfficePackage) =>
  Promise.all(form.names(/^word\/(?:document|header\d*|footer\d*)\.xml$/).map((name) => form.part(name)));

/** Sets the pages that the head asks for. Answers what of the head does not hold, by its names. */
async function setPages(form: OfficePackage, manuscript: Manuscript): Promise<Record<string, string>> {
  const { named, after, before, page, paper } = manuscript;
  const ofHeadings = ["accent", "headingFont", "headingSizes"].filter((name) => named.has(name));
  const notSet = {
    ...(named.has("footer") && { footer: FOOTER_STAYS }),
    ...Object.fromEntries(ofHeadings.map((name) => [name, HEADINGS_STAY])),
  };
  if (after || before) {
    const asked = ["margin", "paper"].filter((name) => named.has(name));
    const looks = (["size", "lineSpacing", "font", "cjkFont"] as const).filter((name) => named.has(name));
    const around = looks.length > 0 ? await usualLook(form) : null;
    const alone = looks.filter((name) => String(manuscript[name]) !== around?.[name]);
    return {
      ...notSet,
      ...Object.fromEntries(asked.map((name) => [name, PAGE_STAYS])),
      ...Object.fromEntries(alone.map((name) => [name, ALONE[name]])),
    };
  }
  const parts = await pagesIn(form);
  const isFloating = parts.some((part) => ["anchor", "pict"].some((name) => elementsIn(part, name).length));
  const margin = String(twips(page.margin));
  let isHeightKept = false;
  for (const section of elementsIn(await form.part(MAIN), "sectPr")) {
    const [size, margins] = [childOf(section, "pgSz"), childOf(section, "pgMar")];
    if (paper && size) setPaper(size, inPoints(paper).map(twips));
    if (!margins || !named.has("margin")) continue;
    for (const side of ["left", "right"]) margins.setAttribute(`w:${side}`, margin);
    for (const side of ["top", "bottom"])
      if (!isFloating) margins.setAttribute(`w:${side}`, margin);
      else isHeightKept ||= margins.getAttribute(`w:${side}`) !== margin;
  }
  return { ...notSet, ...(isHeightKept && { margin: HEIGHT_STAYS }) };
}

/**
 * The manuscript with the template's page, text size and colour, from which tables and pictures take their measures. Those that its
 * head names hold.
 */
export async function fittedTo(form: OfficePackage, manuscript: Manuscript): Promise<Manuscript> {
  const notSet = await setPages(form, manuscript);
  const section = sectionFor(bodyOf(await form.part(MAIN)), manuscript);
  const [size, margin] = [childOf(section, "pgSz"), childOf(section, "pgMar")];
  const points = (element: Element | undefined, name: string, usual: number) =>
    Number(element?.getAttribute(`w:${name}`) || usual * TWIPS) / TWIPS;
  const sides = [points(size, "w", manuscript.page.width), points(size, "h", manuscript.page.height)];
  const [width = 0, height = 0] =
    manuscript.orientation === "landscape" ? sides.sort((one, other) => other - one) : sides;
  const margins = points(margin, "left", 72) + points(margin, "right", 72);
  const share = section && manuscript.orientation !== "landscape" ? shareOfColumn(section) : 1;
  // As if each column were a page.
  const page = { width: margins + share * (width - margins), height, margin: margins / 2 };
  const styles = await form.part("word/styles.xml");
  const normal = usualStyle(styles);
  const sizes = [normal, elementsIn(styles, "rPrDefault")[0]].flatMap((one) =>
    one ? elementsIn(one, "sz") : [],
  );
  // Many set the size of their text by hand, and leave the style as it came.
  const typed = childOf(
    commonLook(childrenOf(bodyOf(await form.part(MAIN))), new Map(), new Set())?.run,
    "sz",
  );
  const letters = manuscript.named.has("size") ? manuscript.size : Number(valOf(typed ?? sizes[0])) / 2 || 10;
  const { side, most } = await lookOfPictures(form, manuscript);
  // A signature or a table of pictures has no letters that tell how it runs.
  const text = /\p{L}/u.test(manuscript.text)
    ? manuscript.text
    : linesIn(bodyOf(await form.part(MAIN)))
        .map(textOf)
        .join("\n");
  const ofText = await sideOfText(form, manuscript, text);
  const blocks = manuscript.blocks
    .map(withPlainMarks)
    .map((block) =>
      block.kind === "picture"
        ? { ...block, align: block.align ?? ofText ?? side, picture: notWiderThan(most, block.picture) }
        : block,
    );
  const { picturesShownAsText: _, ...warning } = manuscript.warning;
  const colour = await shownThemeColour(form);
  return {
    ...manuscript,
    // Here they name pictures of the document.
    warning: { ...warning, ...(Object.keys(notSet).length > 0 && { notSet }) },
    blocks: fittedToPage(blocks, { ...manuscript, size: letters, page, columns: 1 }),
    page,
    // The form's page has its own.
    columns: 1,
    size: letters,
    text,
    // Our own blue belongs to nobody's letterhead.
    accent: manuscript.accent === ACCENT ? (colour ?? COLOURS.text) : manuscript.accent,
    // On black pages a table has lines, and no ground.
    tables: manuscript.tables ?? (colour || manuscript.accent !== ACCENT ? undefined : "ruled"),
  };
}

const OF_THEME = /^(?:accent\d|text2|dark2|tx2|dk2)$/;
/** What a letterhead without any text will show. */
const HEADINGS = /^(?:title|heading [1-3])$/i;

/** Each Word file has a theme with colours, also where nothing on its pages wears them. */
async function shownThemeColour(form: OfficePackage): Promise<string | undefined> {
  const colour = await themeColour(form);
  if (!colour) return undefined;
  const pages = await pagesIn(form);
  const styles = await form.part("word/styles.xml");
  const isEmpty = !bodyOf(await form.part(MAIN)).textContent?.trim();
  const worn = pages
    .flatMap((page) => ["pStyle", "rStyle", "tblStyle"].flatMap((name) => elementsIn(page, name)))
    .map(valOf);
  const headings = elementsIn(styles, "style")
    .filter((style) => isEmpty && HEADINGS.test(valOf(childOf(style, "name"))))
    .map((style) => style.getAttribute("w:styleId") ?? "");
  const shown = new Set([...new Set([...worn, ...headings])].flatMap(basesIn(styles)));
  const isShown = [...pages, ...shown].some((part) =>
    elementsIn(part, "*").some((one) =>
      [...one.attributes].some(({ value }) => OF_THEME.test(value) || value.toUpperCase() === colour),
    ),
  );
  return isShown ? colour : undefined;
}

/** The first of the theme's colours on which white letters can be read. */
async function themeColour(form: OfficePackage): Promise<string | undefined> {
  const [name] = form.names(/^word\/theme\/theme\d*\.xml$/);
  if (!name) return undefined;
  const theme = await form.part(name);
  return ["accent1", "dk2", "accent2"]
    .flatMap((colour) => elementsIn(theme, colour).flatMap((one) => elementsIn(one, "srgbClr")))
    .map((one) => (one.getAttribute("val") ?? "").toUpperCase())
    .find(isDark);
}

const SIDES: Readonly<Record<string, Align>> = { center: "center", right: "right", end: "right" };

/** Unless the text gives its width. */
const notWiderThan = (most: number, picture: Picture): Picture =>
  most && most < picture.width && !picture.isSized
    ? { ...picture, ...fitInto(picture, most, Number.POSITIVE_INFINITY) }
    : picture;

/** Where the line stands beside which pictures come alone, such as a signature. */
async function sideOfText(
  form: OfficePackage,
  manuscript: Manuscript,
  text: string,
): Promise<Align | undefined> {
  const { after, before, title, blocks } = manuscript;
  const isBare = blocks.every((block) => block.kind === "picture" && !block.caption);
  if (!(after || before) || title || !blocks.length || !isBare) return undefined;
  const body = bodyOf(await form.part(MAIN));
  if (picturesWithin(body, manuscript)) return undefined;
  const lines = linesIn(body);
  const [above, below] = neighboursIn(body, lines, { after, before });
  const line = lines[above] ?? lines[below];
  if (!line) return undefined;
  const alignment = (await alignmentsIn(form))(line);
  const side = SIDES[alignment];
  if (side === "center" || isMostlyChinese(text)) return side;
  if (directionWithin(directionOfLines(text), textOf(line)) === "ltr") return side ?? "left";
  return alignment === "end" ? "left" : "right";
}

/**
 * Where the document has its own pictures, such as at the margin, and how wide most are. A logo has no caption. The only one of a
 * figure is told by those that come.
 */
async function lookOfPictures(
  form: OfficePackage,
  { blocks: added }: Manuscript,
): Promise<{ side: Align | undefined; most: number }> {
  const alignmentOf = await alignmentsIn(form);
  const caption = await styleNamed(form, "caption");
  const blocks = childrenOf(bodyOf(await form.part(MAIN)));
  const captions = captionsIn(blocks);
  const labels = added.map((block) => (block.kind === "picture" ? captionIn(block.caption)?.[1] : undefined));
  const isCaption = (block: Element | undefined) =>
    block !== undefined &&
    (captions.has(block) ||
      (caption && styleOf(block) === caption) ||
      labels.includes(captionWordsOf(block)?.label ?? ""));
  const pictures = blocks.filter((block, index) => isPicture(block) && isCaption(blocks[index + 1]));
  const sides = new Set(pictures.map((one) => SIDES[alignmentOf(one)] ?? "left"));
  const isReversed = pictures.some((one) => elementsIn(one, "bidi").length);
  const widths = pictures.map(widthOf).sort((one, other) => one - other);
  return {
    side: sides.size === 1 && !isReversed ? [...sides][0] : undefined,
    most: widths[Math.floor(widths.length / 2)] ?? 0,
  };
}
