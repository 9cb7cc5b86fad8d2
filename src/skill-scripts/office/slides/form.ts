/* New slides in the user's own presentation: its master, layouts, typefaces and colours stay, its slides go. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { COLOURS } from "../look.ts";
import { refusal } from "../office-call.ts";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import {
  addLink,
  copyPart,
  copyProperties,
  declareType,
  dropLeftovers,
  dropPart,
  linksOf,
  linksPartOf,
  targetOf,
} from "../package-links.ts";
import { nearest, paragraphsIn, textOfParagraph } from "../templates/paragraphs.ts";
import { countedLevel, pointsFor, titlesIn } from "./contents.ts";
import type { Frame, SlidePlan } from "./deck.ts";
import { roomAboveCaption, typeOfLayout } from "./layouts.ts";
import { keepLegible } from "./legible-texts.ts";
import { colourIn, type Looks, lettersAlone, looksOn, sizeIn, wearLooks } from "./looks-by-hand.ts";
import { boxOf, EMU, isText, isTitle, linksTo, masterOf, placeholdersOf, themeOf } from "./parts-of-deck.ts";

export const DECK = "ppt/presentation.xml";
/**
 * Set again at the end of take, because a form that was saved as a template has another type for
 * this part.
 */
const DECK_TYPE = "application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml";
export const RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
/** Of a slide, as PowerPoint wants it. */
const LEAST_ID = 256;
/** Of a title whose template names no size. */
const USUAL_TITLE_POINTS = 44;
const LEAST_TITLE_POINTS = 24;
/** Of a text with what lies behind it. */
const LEAST_CONTRAST = 3;
/** Where the user's own slides have the colour there, such as gold on white. */
const LEAST_OF_OWN = 1.5;

interface Layout {
  readonly name: string;
  readonly type: string;
  readonly part: Document;
  /** From this application. Its slides say at which edge of its box a title stands: the library leaves that out of the layout. */
  readonly isOwn: boolean;
}

/**
 * What readDeckForm learns from the template. The measures serve to plan the slides, and take then
 * writes them into the same package that was read.
 */
interface DeckForm {
  readonly size: { readonly width: number; readonly height: number };
  readonly frame: Frame;
  /** It is one of our own presentations, in which pictures can fill a slide. */
  readonly hasPictureLayout: boolean;
  /** What its titles show, else its theme. */
  readonly accent: string | undefined;
  /** Of its texts. */
  readonly typeface: string;
  /** In points, where its slides say so themselves. */
  readonly textSize: number | undefined;
  /** Puts these slides in place of its own, or behind them, and answers their names. */
  take(
    made: OfficePackage,
    plans: readonly SlidePlan[],
    options: { footer: string | undefined; keepsSlides: boolean },
  ): Promise<string[]>;
}

/**
 * Chooses a layout for each kind of slide, then reads from the template's own slides what they set
 * by hand, and from layouts and master what they don't. All of it is gathered before take runs,
 * because take may remove those slides and still needs their looks.
 */
export async function readDeckForm(form: OfficePackage): Promise<DeckForm> {
  const deck = await form.part(DECK);
  const [size] = elementsIn(deck, "sldSz");
  // From the format's units to inches: 12192000 becomes 13.33, at 914400 to the inch.
  const [width, height] = ["cx", "cy"].map((name) => Number(size?.getAttribute(name)) / EMU) as [
    number,
    number,
  ];
  const layouts: Layout[] = [];
  for (const name of await layoutNames(form)) {
    const part = await form.part(name);
    const [shown] = elementsIn(part, "cSld");
    const ownType = typeOfLayout(shown?.getAttribute("name") ?? "");
    // The declared type wins, and the one told by the layout's name fills in. The layout counts as
    // own only where the name leads to the type in use.
    const type = part.documentElement?.getAttribute("type") || ownType || "";
    layouts.push({ name, part, type, isOwn: type === ownType });
  }
  // Cover, section, text and bare are chosen from these alone, since every slide of a plan has a
  // title.
  const withTitle = layouts.filter(({ part }) => placeholdersOf(part).some(isTitle));
  // The order of the types is the order of preference: with "obj", "tx", a layout of type "tx" is
  // taken only where none is "obj".
  const find = (...types: string[]) =>
    types.flatMap((type) => withTitle.filter((one) => one.type === type))[0];
  // Many programs name no types. Then the presentation's own slides show what each layout is for.
  const slides = await slidesWithLayouts(form);
  // Slides whose layout has no title are passed over. The first that remains is kept apart, as it
  // is likely to be the cover and would distort the count of the others.
  const [first, ...others] = slides.flatMap(
    ({ layout }) => withTitle.find(({ name }) => name === layout) ?? [],
  );
  const timesUsed = (layout: Layout | undefined) => others.filter((one) => one === layout).length;
  // The layout that most of the other slides have. For A, B, B it is B; in a tie the one met first
  // stays. With no other slides, the last layout with a title serves.
  const usual = others.reduce(
    (most, one) => (timesUsed(one) > timesUsed(most) ? one : most),
    others[0] ?? withTitle.at(-1),
  );
  const hasSubtitle = ({ part }: Layout) => placeholdersOf(part).some(({ type }) => type === "subTitle");
  const opening = find("title") ?? first ?? withTitle.find(hasSubtitle) ?? withTitle[0];
  // Several kinds may end up with the same layout, for instance where a template has just one with
  // a title.
  const [cover, section, text, bare] = [
    opening,
    find("secHead") ?? opening,
    find("obj", "tx") ?? usual,
    find("titleOnly", "obj", "tx") ?? usual,
  ];
  // Taken from own presentations alone. Elsewhere picture slides use the bare layout.
  const picture = layouts.find(({ type, isOwn }) => isOwn && type === "picTx");
  if (!cover || !section || !text || !bare)
    throw refusal(
      "NO_LAYOUT",
      'The template has no layout with a title. Make the slides without it, or copy one of its own with "copyOf".',
    );

  // A cover or section that shares its layout with ordinary slides isn't another kind, so its
  // slides count for the usual looks. The entry for the picture may be undefined here, hence the
  // `?.` below.
  const ofOtherKinds = [cover, section, picture].filter((one) => one !== text && one !== bare);
  const isUsual = ({ layout }: (typeof slides)[number], index: number) =>
    !ofOtherKinds.some((one) => one?.name === layout) &&
    // The first one is a cover where no other has its layout.
    (index > 0 || slides.length < 2 || slides.slice(1).some((one) => one.layout === layout));
  const looks = looksOn(slides.filter(isUsual).map(({ part }) => part));
  // Uses the documents already read, so it still answers after take has dropped the slides from
  // the package.
  const slidesOn = (layout: Layout) => slides.flatMap((one) => (one.layout === layout.name ? one.part : []));
  const isNewKind = (layout: Layout) => ofOtherKinds.includes(layout) && !slidesOn(layout).length;
  // Ordinary layouts share the usual looks, and other kinds take those of their own slides. Where
  // the template has no slide of such a kind, only the letters are borrowed, since places on
  // ordinary slides say nothing about it.
  const looksFor = (layout: Layout): Looks => {
    if (!ofOtherKinds.includes(layout)) return looks;
    return isNewKind(layout) ? lettersAlone(looks) : looksOn(slidesOn(layout));
  };
  const master = await masterOf(form, text.name);
  // A placeholder without a box in the layout inherits that of the master, so the master is asked
  // second.
  const boxFor = (layout: Layout, isWanted: (one: { type: string }) => boolean) =>
    boxOf(placeholdersOf(layout.part).find(isWanted)?.shape) ??
    boxOf(placeholdersOf(master.part).find(isWanted)?.shape);
  // A place set by hand on the slides comes first, then the layout's, then an invented one. On a
  // slide of 13.33 × 7.5 inches the invented title is 12.33 wide and ends at 1.4, so the body
  // starts at 1.55 and is 5.25 high.
  const title = boxOf(looks.title.place) ?? boxFor(bare, isTitle) ?? { x: 0.5, y: 0.4, w: width - 1, h: 1 };
  const top = title.y + title.h + 0.15;
  const body = boxOf(looks.texts[0].place) ??
    boxFor(text, isText) ?? { x: title.x, y: top, w: title.w, h: height - top - 0.7 };
  const titlePointsOf = (layout: Layout): Frame["titlePoints"] => {
    const styles = [layout.part, master.part].flatMap((part) =>
      placeholdersOf(part)
        .filter(isTitle)
        .map(({ shape }) => shape),
    );
    // Sizes are in hundredths of a point, so 4400 is 44. A level without a size yields 0 and is
    // skipped. The layout comes before the master's placeholder, and that before the master's
    // title style.
    const [usual = USUAL_TITLE_POINTS] = [...styles, ...elementsIn(master.part, "titleStyle")]
      .flatMap((style) => elementsIn(style, "lvl1pPr"))
      .flatMap((level) => elementsIn(level, "defRPr"))
      .flatMap((run) => Number(run.getAttribute("sz")) / 100 || []);
    const own = sizeIn(looksFor(layout).title) ?? usual;
    // A title that is usually 20 points has 20 as its least too, so the least is never above the
    // usual.
    return { usual: own, least: Math.min(own, LEAST_TITLE_POINTS) };
  };
  // The source takes its strip from the foot of the body. A body from 1.55 with a height of 5.25
  // is cut to end at 6.5, and the source runs from 6.52 to 6.8.
  const frame = {
    title,
    titlePoints: titlePointsOf(bare),
    body: { ...body, h: body.h - 0.3 },
    source: { x: body.x, y: body.y + body.h - 0.28, w: body.w, h: 0.28 },
    pictures: roomAboveCaption((picture && boxFor(picture, isTitle)) ?? body),
  };
  // What every new text of the template is written in.
  const [textStyle] = elementsIn(master.part, "bodyStyle").flatMap((one) => elementsIn(one, "lvl1pPr"));
  // A colour set by hand on the slides goes before the one in the master's style for body text.
  const textColour = colourIn(looks.texts[0]) ?? (textStyle && elementsIn(textStyle, "solidFill")[0]);
  const theme = await themeOf(form, master.name);
  const [accent] = elementsIn(theme, "accent1").flatMap((one) => elementsIn(one, "srgbClr"));
  const [typeface] = elementsIn(theme, "minorFont").flatMap((one) => elementsIn(one, "latin"));
  const layoutOf = { cover, section, picture: picture ?? bare, content: bare };
  return {
    size: { width, height },
    frame,
    hasPictureLayout: picture !== undefined,
    accent:
      shownColour(
        [...slides, ...layouts, master].map(({ part }) => part),
        width,
      ) ?? accent?.getAttribute("val")?.toUpperCase(),
    typeface: typeface?.getAttribute("typeface") ?? "",
    textSize: sizeIn(looks.texts[0]),
    // For each plan, copies the slide that `made` has at the same position, fits it to its layout,
    // turns its colours into the theme's, puts on the looks of the template's slides and enters it
    // in the deck. So `made` has to hold its slides in the order of the plans, numbered from 1.
    async take(made, plans, { footer, keepsSlides }) {
      // Has to come before the copying, because it removes everything under ppt/slides.
      if (!keepsSlides) await dropSlides(form);
      const copier = new PartCopier(form, made);
      /** Undefined where the layout's own size has room for them all. */
      const smallerTitles = (kind: SlidePlan["layout"]) => {
        const layout = layoutOf[kind];
        const sizes = titlePointsOf(layout);
        const box = boxOf(looksFor(layout).title.place) ?? boxFor(layout, isTitle) ?? title;
        // One size for all titles of a kind, so that they match. If the layout has 44 and the
        // titles fit at 36, each slide of that kind gets 36.
        const points = pointsFor(titlesIn(plans, kind), sizes, box);
        return points < sizes.usual ? points : undefined;
      };
      const titlePoints = {
        cover: smallerTitles("cover"),
        section: smallerTitles("section"),
        picture: smallerTitles("picture"),
        content: smallerTitles("content"),
      };
      const names: string[] = [];
      for (const [index, plan] of plans.entries()) {
        const list = plan.layout === "content" && !hasExhibit(plan) ? plan.bullets : undefined;
        // Only a list for which countedLevel answers below zero goes into the text placeholder.
        // Otherwise the slide has the bare layout, and its text stays in the box that it was made
        // with.
        const isList = list !== undefined && countedLevel(list) < 0;
        const layout = isList ? text : layoutOf[plan.layout];
        const name = await copier.copySlide(`ppt/slides/slide${index + 1}.xml`, layout.name);
        const slide = await form.part(name);
        dress(slide, layout, { isList, footer, keepsSize: sizeIn(looks.texts[0]) !== undefined });
        // A chart is a part of its own, so its colours wouldn't be found in the slide.
        const parts = [
          slide,
          ...(await Promise.all((await linksTo(form, name, "chart")).map((one) => form.part(one)))),
        ];
        for (const colour of parts.flatMap((part) => elementsIn(part, "srgbClr")))
          useThemeColour(colour, accent?.getAttribute("val") ?? "", textColour);
        // Checked twice. Here the theme's colours have to reach the stricter contrast. After
        // wearLooks the lower one applies, or the check would undo colours that the template's own
        // slides show. A kind that the template never shows is held to the stricter one both
        // times.
        await keepLegible(form, name, LEAST_CONTRAST);
        wearLooks(slide, looksFor(layout), plan.source);
        const points = titlePoints[plan.layout];
        // After wearLooks, so that a size from the looks doesn't replace the smaller one.
        if (points) setTitleSize(slide, points);
        await keepLegible(form, name, isNewKind(layout) ? LEAST_CONTRAST : LEAST_OF_OWN);
        await listSlide(form, name);
        names.push(name);
      }
      // Once, after all slides: the copy of the notes master exists only when a slide with notes
      // has been copied.
      await copier.registerNotes();
      // A presentation that keeps its slides keeps its own properties as well.
      if (!keepsSlides) await copyProperties(form, made);
      await declareType(form, DECK, DECK_TYPE);
      await dropLeftovers(form);
      return names;
    },
  };
}

function setTitleSize(slide: Document, points: number): void {
  const runs = placeholdersOf(slide)
    .filter(isTitle)
    .flatMap(({ shape }) => elementsIn(shape, "rPr"));
  // In hundredths of a point and whole, so 28.5 becomes 2850.
  for (const run of runs) run.setAttribute("sz", `${Math.round(points * 100)}`);
}

const hasExhibit = ({ figures, columns, table, chart, image }: SlidePlan) =>
  Boolean(figures ?? columns ?? table ?? chart ?? image);

/** Those of the master that most slides have, in its order. Some programs give the cover a master of its own. */
async function layoutNames(form: OfficePackage): Promise<string[]> {
  const [first = ""] = await linksTo(form, DECK, "slideMaster");
  const used = await Promise.all(
    (await layoutsInUse(form)).map((layout) => linksTo(form, layout, "slideMaster")),
  );
  const timesUsed = (master: string) => used.filter(([own]) => own === master).length;
  // Each slide has one vote, through its layout. With a cover on master A and five slides on B, B
  // wins. In a tie, or without slides, the deck's first master stays.
  const master = used.flat().reduce((most, one) => (timesUsed(one) > timesUsed(most) ? one : most), first);
  return linksTo(form, master, "slideLayout");
}

/** In their order. */
export async function slideNames(form: OfficePackage): Promise<string[]> {
  // The order is that of the list in the deck. The numbers in the file names needn't follow it. An
  // entry whose link is missing is left out.
  const links = elementsIn(await linksOf(form, DECK), "Relationship");
  return elementsIn(await form.part(DECK), "sldId").flatMap((slide) => {
    const link = links.find((one) => one.getAttribute("Id") === slide.getAttribute("r:id"));
    return link ? [targetOf(DECK, link)] : [];
  });
}

/** That of each slide. */
async function layoutsInUse(form: OfficePackage): Promise<string[]> {
  // A layout is repeated for each slide that has it, and layoutNames relies on that for its count.
  const layouts = await Promise.all(
    (await slideNames(form)).map((name) => linksTo(form, name, "slideLayout")),
  );
  return layouts.flat();
}

/**
 * `layout` is undefined for a slide that links to none.
 */
const slidesWithLayouts = async (form: OfficePackage) =>
  Promise.all(
    (await slideNames(form)).map(async (name) => {
      const [layout] = await linksTo(form, name, "slideLayout");
      return { part: await form.part(name), layout };
    }),
  );

/**
 * Many companies set their colour by hand, over a theme that still has the office program's. It shows in titles, and in
 * what goes over half of a slide. Undefined where these have the theme's accent, or no colour.
 */
function shownColour(parts: readonly Document[], width: number): string | undefined {
  // Titles in slides, layouts and master, title styles, backgrounds, and shapes wider than half
  // the slide: over 6.67 inches where it is 13.33 wide.
  const places = parts.flatMap((part) => [
    ...placeholdersOf(part)
      .filter(isTitle)
      .flatMap(({ shape }) => ["spPr", "txBody"].flatMap((name) => elementsIn(shape, name))),
    ...elementsIn(part, "titleStyle"),
    ...elementsIn(part, "bg"),
    ...elementsIn(part, "spPr").filter((look) => (boxOf(look)?.w ?? 0) > width / 2),
  ]);
  const times = new Map<string, number>();
  // The places overlap, as a wide title is found both as title and as wide shape. The set counts
  // each colour element once.
  for (const colour of new Set(
    places.flatMap((place) => ["srgbClr", "schemeClr"].flatMap((name) => elementsIn(place, name))),
  )) {
    const value = colour.getAttribute("val") ?? "";
    // The theme's accent competes as well, under its scheme name. Other scheme colours, greys and
    // light colours don't count.
    if (value === "accent1" || (colour.localName === "srgbClr" && isStrong(value)))
      times.set(value, (times.get(value) ?? 0) + 1);
  }
  const [most] = [...times].sort(([, one], [, other]) => other - one);
  // Where the accent of the theme wins, the caller reads its value from the theme.
  return most && most[0] !== "accent1" ? most[0].toUpperCase() : undefined;
}

/** No grey, and dark enough for white letters. */
function isStrong(colour: string): boolean {
  // For 1F4E79 the parts are 31, 78 and 121: they lie 90 apart, and the weighted sum is 68.2, so
  // it is strong. FFC000 comes to 191.7 and is too light.
  const [red = 0, green = 0, blue = 0] = (colour.match(/../g) ?? []).map((part) => Number.parseInt(part, 16));
  const isGrey = Math.max(red, green, blue) - Math.min(red, green, blue) < 40;
  return !isGrey && 0.3 * red + 0.6 * green + 0.1 * blue < 150;
}

/** What the layouts and masters write on these slides, such as the name of who spoke before. */
export async function wordsKept(form: OfficePackage, slides: readonly string[]): Promise<string[]> {
  const parts = new Set<Document>();
  for (const layout of (await Promise.all(slides.map((name) => linksTo(form, name, "slideLayout")))).flat()) {
    const part = await form.part(layout);
    parts.add(part);
    // With showMasterSp at 0 the layout hides the shapes of its master, so their words don't
    // appear on the slide.
    if (part.documentElement?.getAttribute("showMasterSp") !== "0")
      parts.add((await masterOf(form, layout)).part);
  }
  // The text of a placeholder only shows what to write there.
  const isShown = (line: Element) => !elementsIn(nearest(line, ["sp"]) ?? line, "ph").length;
  const lines = [...parts].flatMap(paragraphsIn).filter(isShown).map(textOfParagraph);
  // Lines without a letter, such as a lone number or dash, are no words. Repeated lines are
  // answered once.
  return distinct(lines.map((line) => line.trim()).filter((line) => /\p{L}/u.test(line)));
}

async function dropSlides(form: OfficePackage): Promise<void> {
  const deck = await form.part(DECK);
  // The end of the pattern matters: links to slideMaster and slideLayout have to stay.
  const isSlide = (link: Element) => /\/slide$/.test(link.getAttribute("Type") ?? "");
  remove(...elementsIn(await linksOf(form, DECK), "Relationship").filter(isSlide));
  // Named sections and shows list the slides too.
  remove(...["sldId", "sectionLst", "custShowLst"].flatMap((name) => elementsIn(deck, name)));
  // The order counts: an extLst is empty only once its empty ext elements are gone.
  remove(...elementsIn(deck, "ext").filter((one) => !one.hasChildNodes()));
  remove(...elementsIn(deck, "extLst").filter((one) => !one.hasChildNodes()));
  const gone = form.names(/^ppt\/(?:slides|notesSlides|comments)\//);
  // The links and lists that name these parts are already gone from the deck.
  for (const name of gone) await dropPart(form, name);
}

/** Behind the others. */
export async function listSlide(form: OfficePackage, name: string): Promise<void> {
  const deck = await form.part(DECK);
  const [root] = elementsIn(deck, "presentation");
  if (!root) return;
  let [list] = elementsIn(deck, "sldIdLst");
  if (!list) {
    list = elementLike(root, "sldIdLst");
    const masters = ["handoutMasterIdLst", "notesMasterIdLst", "sldMasterIdLst"].flatMap((one) =>
      elementsIn(deck, one),
    );
    // The format has the slides after the lists of masters. Those are looked up from last to
    // first, so the first one found is the one to follow.
    root.insertBefore(list, masters[0]?.nextSibling ?? root.firstChild);
  }
  const ids = new Set(elementsIn(list, "sldId").map((one) => Number(one.getAttribute("id"))));
  // Not the one after the last: a slide may have the highest that PowerPoint takes.
  let free = LEAST_ID;
  // With 256, 257 and 2147483647 taken, the new slide gets 258.
  while (ids.has(free)) free += 1;
  const entry = elementLike(list, "sldId");
  entry.setAttribute("id", String(free));
  const id = await addLink(form, DECK, { type: `${RELATIONSHIPS}/slide`, target: `/${name}` });
  entry.setAttributeNS(RELATIONSHIPS, "r:id", id);
  list.appendChild(entry);
}

/** Copies a part with all that it needs. */
export class PartCopier {
  /**
   * From the name of a part in `made` to its name in the form. An entry set beforehand makes links
   * lead to a part that the form already has, and keeps the other from being copied.
   */
  readonly #copies = new Map<string, string>();
  readonly #form: OfficePackage;
  readonly #made: OfficePackage;
  #hasNewNotesMaster = false;

  constructor(form: OfficePackage, made: OfficePackage) {
    this.#form = form;
    this.#made = made;
  }

  async copySlide(name: string, layout: string): Promise<string> {
    // The copy stops at the layout and links to the form's instead, so neither the library's
    // layout nor its master comes along. It is set again for each slide, as the same layout of
    // `made` can stand for different ones of the form.
    for (const own of await linksTo(this.#made, name, "slideLayout")) this.#copies.set(own, layout);
    await this.#keepNotesMaster();
    return this.#copy(name);
  }

  /** Gives the notes of the slide `name` to `own`, which the form has without any. Answers their part. */
  async copyNotes(name: string, own: string): Promise<string> {
    const [notes = ""] = await linksTo(this.#made, name, "notesSlide");
    // Notes link back to their slide. With this entry the link leads to `own`, and the slide of
    // `made` isn't copied along.
    this.#copies.set(name, own);
    await this.#keepNotesMaster();
    const copy = await this.#copy(notes);
    // The copied notes bring only their own links, so the one from the slide to them is added
    // here.
    await addLink(this.#form, own, { type: `${RELATIONSHIPS}/notesSlide`, target: `/${copy}` });
    await this.registerNotes();
    return copy;
  }

  async #keepNotesMaster(): Promise<void> {
    const [notes] = await linksTo(this.#form, DECK, "notesMaster");
    this.#hasNewNotesMaster ||= !notes;
    // If the form has a master for notes, the copied notes link to that one and no second comes in
    // with them.
    for (const own of await linksTo(this.#made, DECK, "notesMaster")) if (notes) this.#copies.set(own, notes);
  }

  /**
   * Follows the links of a part and copies what they lead to, each part once.
   */
  async #copy(name: string): Promise<string> {
    const known = this.#copies.get(name);
    if (known) return known;
    const copy = await copyPart(this.#form, name, { from: this.#made });
    // Noted before its links are followed. A slide and its notes link to each other, and without
    // the entry the copying would never end.
    this.#copies.set(name, copy);
    if (!this.#made.has(linksPartOf(name))) return copy;
    const links = elementsIn(await linksOf(this.#made, name), "Relationship");
    const [root] = elementsIn(await linksOf(this.#form, copy), "Relationships");
    for (const link of links) {
      // The link belongs to another document and has to be imported before it can be appended
      // here.
      const own = root?.ownerDocument?.importNode(link as Node, true) as Element | undefined;
      if (!root || !own) continue;
      // External targets, such as web addresses, stay as they are. The others become full paths
      // from the root of the package, which hold wherever the copy lies.
      if (link.getAttribute("TargetMode") !== "External")
        own.setAttribute("Target", `/${await this.#copy(targetOf(name, link))}`);
      root.appendChild(own);
    }
    return copy;
  }

  /** A presentation without notes has no master for them. */
  async registerNotes(): Promise<void> {
    const [own] = await linksTo(this.#made, DECK, "notesMaster");
    const copy = own && this.#copies.get(own);
    const deck = await this.#form.part(DECK);
    const [masters] = elementsIn(deck, "sldMasterIdLst");
    // If no slide brought notes, the master was never copied and there is nothing to enter.
    if (!this.#hasNewNotesMaster || !copy || !masters) return;
    const list = elementLike(masters, "notesMasterIdLst");
    const entry = elementLike(masters, "notesMasterId");
    const id = await addLink(this.#form, DECK, { type: `${RELATIONSHIPS}/notesMaster`, target: `/${copy}` });
    entry.setAttributeNS(RELATIONSHIPS, "r:id", id);
    list.appendChild(entry);
    // The format wants this list straight after that of the slide masters.
    masters.parentNode?.insertBefore(list, masters.nextSibling);
  }
}

/** Takes away what the slide says of its looks, so that the layout says it. */
function dress(
  slide: Document,
  layout: Layout,
  {
    isList,
    footer,
    keepsSize,
  }: { readonly isList: boolean; readonly footer: string | undefined; readonly keepsSize: boolean },
): void {
  const places = placeholdersOf(layout.part);
  // Every placeholder of the new slide goes to one of these two: a title to the layout's title,
  // any other to its text.
  const [title, text] = [places.find(isTitle), places.find(isText)];
  // The layout has the number's place, and may have none.
  for (const { shape, type } of placeholdersOf(slide))
    if (type === "sldNum") remove(shape);
    else fillPlace(shape, type === "title" ? title : text, { keepsEdge: layout.isOwn });
  // The library writes the bullets into an ordinary text box. The first shape without a
  // placeholder is taken for it.
  const [list] = isList ? elementsIn(slide, "sp").filter((shape) => !elementsIn(shape, "ph").length) : [];
  if (list && text) fillPlace(list, text, { keepsSize });
  // Typefaces named in the slide would hide those of the theme.
  remove(...["latin", "ea", "cs", "sym"].flatMap((name) => elementsIn(slide, name)));
  for (const place of places) {
    // Covers get neither number nor footer. On other layouts the footer needs words, and the
    // number only a place for it.
    const isWanted = layout.type !== "title" && (place.type === "sldNum" || (place.type === "ftr" && footer));
    if (!isWanted) continue;
    const copy = slide.importNode(place.shape as Node, true) as Element;
    // Without a place of its own, the copy follows that of the layout.
    for (const shape of elementsIn(copy, "spPr")) clear(shape);
    if (place.type === "ftr") setWords(copy, footer ?? "");
    elementsIn(slide, "spTree")[0]?.appendChild(copy);
  }
  // In our own presentations, the layout has the words themselves.
  for (const shape of layout.isOwn && footer ? elementsIn(layout.part, "sp").filter(isOwnFooter) : [])
    for (const [index, words] of elementsIn(shape, "t").entries())
      words.textContent = index ? "" : (footer ?? "");
}

/** The library calls it "Text 2". What the user has put there has another name. */
const isOwnFooter = (shape: Element) =>
  !elementsIn(shape, "ph").length &&
  /^Text \d+$/.test(elementsIn(shape, "cNvPr")[0]?.getAttribute("name") ?? "");

/**
 * Keeps the first paragraph and puts a single run with the new words into it. A shape without
 * paragraphs stays without words.
 */
function setWords(shape: Element, text: string): void {
  const [paragraph, ...others] = elementsIn(shape, "p");
  remove(...others);
  if (!paragraph) return;
  clear(paragraph);
  const run = elementLike(paragraph, "r");
  run.appendChild(elementLike(paragraph, "t", text));
  paragraph.appendChild(run);
}

/**
 * What a paragraph says of its bullets and spacing. Left in, it would override the list style of
 * the layout.
 */
const OF_THE_LIST = [
  "buFont",
  "buChar",
  "buSzPct",
  "buSzPts",
  "buClr",
  "buNone",
  "buAutoNum",
  "spcAft",
  "spcBef",
  "lnSpc",
];

/** `place` is the layout's. Without one, the text keeps the place that it has. */
function fillPlace(
  shape: Element,
  place: { type: string; index: string | null } | undefined,
  { keepsEdge = false, keepsSize = false } = {},
): void {
  const [properties] = elementsIn(shape, "nvPr");
  // Goes even where no place follows, so the shape then stands as an ordinary text box with its
  // own position.
  remove(...elementsIn(shape, "ph"));
  if (!place || !properties) return;
  const own = elementLike(properties, "ph");
  // "obj" is what the format assumes for a placeholder without a type.
  if (place.type !== "obj") own.setAttribute("type", place.type);
  if (place.index) own.setAttribute("idx", place.index);
  // The format has ph before the other children of nvPr.
  properties.insertBefore(own, properties.firstChild);
  // A position in the shape itself would go before that of the layout.
  for (const look of elementsIn(shape, "spPr")) clear(look);
  for (const body of keepsEdge ? [] : elementsIn(shape, "bodyPr")) {
    // Over a copy, because the list of attributes shrinks as they are removed.
    for (const { name } of [...body.attributes]) body.removeAttribute(name);
    clear(body);
  }
  for (const paragraph of elementsIn(shape, "pPr")) {
    for (const name of ["marL", "indent", "algn"]) paragraph.removeAttribute(name);
    remove(...OF_THE_LIST.flatMap((name) => elementsIn(paragraph, name)));
  }
  for (const run of ["rPr", "endParaRPr"].flatMap((name) => elementsIn(shape, name))) {
    // The size stays only for a list in a template whose slides set their text size by hand.
    // Otherwise the layout decides it.
    for (const name of keepsSize ? ["b"] : ["sz", "b"]) run.removeAttribute(name);
    remove(...elementsIn(run, "solidFill"));
  }
}

/** Text and background of the theme, which may be light on dark. */
function useThemeColour(colour: Element, accent: string, textColour: Element | undefined): void {
  const value = colour.getAttribute("val")?.toUpperCase();
  const fill = colour.parentNode;
  // The entire fill is replaced here, because `textColour` is a fill too. It is imported anew each
  // time, since a node can stand in only one place.
  if (textColour && fill?.parentNode && (value === COLOURS.text || value === COLOURS.quiet)) {
    const own = colour.ownerDocument?.importNode(textColour as Node, true);
    if (own) fill.parentNode.replaceChild(own, fill);
    return;
  }
  // Brightness is in thousandths of a percent: 85000 turns a white background into a grey of 217
  // out of 255, and 95000 into a lighter one. On a dark background the result is a darker shade of
  // that.
  const names: Readonly<Record<string, [name: string, brightness?: string]>> = {
    [COLOURS.text]: ["tx1"],
    [COLOURS.quiet]: ["tx1"],
    [COLOURS.line]: ["bg1", "85000"],
    [COLOURS.shade]: ["bg1", "95000"],
    [accent.toUpperCase()]: ["accent1"],
  };
  const [name, brightness] = names[value ?? ""] ?? [];
  // A colour that isn't in the table, such as one chosen for a single series, stays as it is.
  if (!name) return;
  const own = elementLike(colour, "schemeClr");
  own.setAttribute("val", name);
  if (brightness) {
    const mode = elementLike(colour, "lumMod");
    mode.setAttribute("val", brightness);
    own.appendChild(mode);
  }
  colour.parentNode?.replaceChild(own, colour);
}
