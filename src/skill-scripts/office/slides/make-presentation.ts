/*
 * Turns a JSON description into a slide deck, or hands the call to `changeSlides` when the input
 * is itself a .pptx. The direction, fonts and sizes for the deck are settled first and go down
 * through `addSlide` to `addContents`, which divides the room on a slide among its things.
 * PptxGenJS writes the deck to memory, and the result is opened again as an `OfficePackage` to
 * mend what is in its parts. With a template, the mended slides are then taken into the template's
 * package, and that one is saved. Text that doesn't fit gives a warning, while the slide is still
 * drawn.
 */
import { readFile } from "node:fs/promises";
import PptxGenJS from "pptxgenjs";
import { formulasIn } from "../../../shared/formulas/index.ts";
import { type Direction, directionOf, directionWithin } from "../../../shared/text-direction/index.ts";
import { ACCENT, CJK_FONT, COLOURS, hasChinese, hasReversedLetter, LATIN_FONT } from "../look.ts";
import {
  extensionOf,
  officeCommand,
  readJson,
  refusal,
  shownNumbersQuoted,
  writeChanged,
  writeMade,
} from "../office-call.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { fitInto, isForDarkGround, loadPicture, type Picture, toldChanges } from "../picture.ts";
import { numbersWithBlanks } from "../templates/numbers-turned.ts";
import { paragraphsIn, textOfParagraph, textPartsOf } from "../templates/paragraphs.ts";
import { keepNumbers } from "../templates/turned-text.ts";
import { NO_FOOTER } from "../text/manuscript.ts";
import { standOnSide } from "./alignment.ts";
import { changeSlides } from "./change-slides.ts";
import { mendChartTables } from "./chart-tables.ts";
import {
  addBullets,
  addBulletsInColumns,
  addChart,
  addColumns,
  addFigures,
  addPictures,
  addTable,
  arrangePictures,
  countedLevel,
  GAP,
  heightOf,
  LEAST_IN_COLUMN,
  LIGHTER,
  pointsFor,
  roomAboveList,
  roomAboveWords,
  sizeOfBullets,
  titlesIn,
  typeOf,
} from "./contents.ts";
import {
  type Box,
  type CaptionPoints,
  type DeckLook,
  deckSchema,
  type Frame,
  type SlidePlan,
} from "./deck.ts";
import { readDeckForm, slideNames, wordsKept } from "./form.ts";
import { defineLayouts, LOGO, LOGO_GROUND, layoutName, usualFrame } from "./layouts.ts";
import { settleNotes } from "./notes.ts";
import { orderSlides } from "./order-of-slides.ts";

/**
 * No slash may follow the folder, so the .rels files in the `_rels` folder below it don't match.
 */
const LAYOUTS = /^ppt\/slideLayouts\/[\w-]+\.xml$/;
const NOTES = /^ppt\/notesSlides\/[\w-]+\.xml$/;
/**
 * In inches, like the boxes here. It holds when something stands below the figures; alone, they
 * get the whole room less `GAP`.
 */
const FIGURES_HEIGHT = 1.7;
/** In points. */
const [USUAL_TEXT, MOST_TEXT] = [22, 28];
/** What the last row of a large room can read, and what is large enough for any. */
const [SEEN_FROM_AFAR, MOST_FOR_ROOM] = [28, 44];
/** Of the width, beside a table, chart or picture. A high picture leaves more. */
const BULLETS_SHARE = 0.34;
/** Beside a picture, where their letters would be too small for the room. */
const LARGER_SHARE = 0.5;

export const makePresentation = officeCommand(
  ["DECK.json OUTPUT.pptx [--template FILE.pptx]", "FILE.pptx CHANGES.json [OUTPUT.pptx]"],
  async (call) => {
    const source = call.input();
    if (extensionOf(source) === ".pptx") return changeSlides(call, source);
    const {
      slides: given,
      accent: givenAccent,
      author,
      font,
      title: givenTitle,
      footer,
      textSize,
      language,
      behind,
    } = await readJson(source, deckSchema, shownNumbersQuoted);
    const template = call.template(".pptx", ".potx");
    // The bytes as read are kept beside the opened package, because `own` is changed further down
    // and `writeChanged` is given the former content.
    const former = template ? { file: template, content: await readFile(template) } : null;
    const own = former && (await OfficePackage.open(former.content, former.file));
    const form = own && (await readDeckForm(own));
    const there = own ? await slideNames(own) : [];
    // With "behind", the template is no pattern but the deck that goes on: its slides stay, and
    // the output is named after it.
    const goesOn = behind !== undefined && former;
    // As many as there are slides is still allowed and puts the new ones at the end: in a deck of
    // 5, "behind": 5 appends.
    if (behind !== undefined && !(former && behind <= there.length))
      throw refusal(
        "NO_SUCH_SLIDE",
        `Nothing was written. "behind" names a slide of the --template, ${former ? `which has ${there.length}` : "and there is none"}.`,
      );
    const output = goesOn ? call.outputOf(goesOn.file, ".pptx") : call.output(".pptx");
    // Without a template, picture slides keep their layout, since `defineLayouts` makes it.
    const slides = form && !form.hasPictureLayout ? given.map(withUsualLayout) : given;
    const title = givenTitle ?? slides[0]?.title ?? "";
    // Without a cover it speaks of its own slide only.
    const usualFooter = slides[0]?.layout === "cover" ? title : givenTitle;
    const footerText = footer === NO_FOOTER ? "" : (footer ?? usualFooter ?? "");
    const accent = givenAccent ?? form?.accent ?? ACCENT;
    const isForRoom = textSize !== undefined && textSize >= SEEN_FROM_AFAR;
    const mayGrow = isForRoom && !form?.textSize;
    // The upper limit for any text. With nothing given it is 28; with 24 given it is 24; with 32
    // given and no size in the template it is 44, so that short lists can grow in a large room. A
    // template's own size stops that growth.
    const most = mayGrow ? Math.max(textSize, MOST_FOR_ROOM) : (textSize ?? form?.textSize ?? MOST_TEXT);
    const caption = captionPointsFor(textSize);
    const frame = form?.frame ?? usualFrame(most, caption);
    const titlePoints = pointsFor(titlesIn(slides), frame.titlePoints, frame.title);
    // Stops at 28 even when more is asked for. A larger size goes into `largest` instead, which
    // never falls below the given one. Without a given size, `largest` can be lower than `points`
    // if the titles are small, so users of both have to take the lesser.
    const points = Math.min(textSize ?? form?.textSize ?? USUAL_TEXT, SEEN_FROM_AFAR);
    // Long titles have smaller letters, and what stands below them weighs less.
    const largest = Math.max(textSize ?? 0, Math.min(most, Math.round(titlePoints * LIGHTER)));
    // The whole plan as one string, so that a Chinese word in a table or in the notes counts too.
    // `JSON.stringify` leaves such letters unescaped.
    const isChinese = hasChinese(JSON.stringify(slides));
    const direction = directionOf([title, ...slides.map((slide) => slide.title)].join("\n"));
    const rtlMode = direction === "rtl";
    const fontFace = font ?? (isChinese ? CJK_FONT : LATIN_FONT);
    // The template's typeface goes before the given font here, because its slides will be shown in
    // that one.
    const mayBeWide = ![LATIN_FONT, CJK_FONT].includes(form?.typeface ?? fontFace);
    const lookFrom = (side: Direction): DeckLook => {
      // A given language wins, then Chinese, then the side. A right-to-left slide in a deck that
      // has Chinese anywhere therefore gets zh-CN.
      const lang = language ?? ((isChinese && "zh-CN") || (side === "rtl" && "ar-SA") || "en-US");
      return { accent, points, largest, type: { fontFace, rtlMode: side === "rtl", lang }, mayBeWide };
    };
    // In the order of `slides`. Drawing and `standOnSide` both look sides up by this index.
    const sides = slides.map((plan) => directionOfSlide(plan, direction));

    const deck = new PptxGenJS();
    const theme = { headFontFace: fontFace, bodyFontFace: fontFace };
    Object.assign(deck, {
      layout: "LAYOUT_WIDE",
      title,
      subject: title,
      author,
      company: "",
      theme,
      rtlMode,
    });
    // The slides are drawn at the template's size, because the boxes in its frame are measured on
    // it. The layout has to be defined before it is named: the library throws on a name it doesn't
    // know.
    if (form) {
      deck.defineLayout({ name: "template", ...form.size });
      deck.layout = "template";
    }
    // `addSlide` asks for a layout by the slide's direction, so each direction in use needs its
    // set before the first slide is drawn. The Set keeps one from being defined twice.
    for (const side of new Set([direction, ...sides]))
      defineLayouts(deck, { ...lookFrom(side), largest: most }, footerText, slides, caption);
    const warnings: string[] = [];
    const hasRoomForLogo = !form || form.hasPictureLayout;
    // Pictures go before a logo. A logo that the template has no room for is left out here, and
    // the loop below warns of it.
    const namesOf = ({ image, logo }: (typeof slides)[number]) =>
      image ?? (logo && hasRoomForLogo ? [logo] : []);
    // `Promise.all` keeps the order, so place n in a slide's list belongs to name n. A picture
    // that fails to load ends the call before anything is written.
    const picturesOf = await Promise.all(
      slides.map((plan) => Promise.all(namesOf(plan).map((name) => loadPicture(name, source, call.cwd)))),
    );
    const named = slides.flatMap((plan, index) =>
      (picturesOf[index] ?? []).map((picture, place) => [namesOf(plan)[place] ?? "", picture] as const),
    );
    for (const [index, plan] of slides.entries()) {
      if (plan.logo && !hasRoomForLogo)
        warnings.push(
          `Slide ${index + 1} is without its logo: the template decides what stands on a cover. Leave "logo" out.`,
        );
      if (!(await addSlide(deck, plan, picturesOf[index] ?? [], lookFrom(sides[index] ?? direction), frame)))
        warnings.push(`Slide ${index + 1} is too full: shorten its text, or split it.`);
      // Notes are blanked first, as they aren't shown on the slide. Only the first formula is
      // told, so a slide gets one such warning at most.
      const formula = wordsIn({ ...plan, notes: "" }).flatMap((text) => [...formulasIn(text, () => true)])[0];
      if (formula)
        warnings.push(
          `Slide ${index + 1} shows ${formula[1].raw} as it is written: use plain signs, as in F = G·Mm/r², or a picture.`,
        );
    }
    const written = (await deck.write({ outputType: "nodebuffer" })) as Buffer;
    const made = await OfficePackage.open(written, output);
    await mendChartTables(
      made,
      slides.flatMap(({ chart }) => chart ?? []),
    );
    const layouts = await Promise.all(made.names(LAYOUTS).map((name) => made.part(name)));
    // The library leaves out the direction of what stands below all slides.
    for (const one of rtlMode ? layouts.flatMap(paragraphsIn) : [])
      if (hasReversedLetter(textOfParagraph(one))) elementsIn(one, "pPr")[0]?.setAttribute("rtl", "1");
    for (const name of made.names(NOTES)) settleNotes(await made.part(name));
    // Has to follow the loop that marks the layouts' paragraphs, because the mark is read here to
    // choose the side for the numbers. A paragraph without it counts as left to right.
    for (const part of [...layouts, ...(await textPartsOf(made))])
      for (const one of paragraphsIn(part))
        keepNumbers(one, elementsIn(one, "pPr")[0]?.getAttribute("rtl") === "1" ? "rtl" : "ltr");
    // The template copies its parts as they were opened, so without these changes.
    const mended = form && (await OfficePackage.open(await made.save({ isPacked: false }), output));
    const taken = mended
      ? await form.take(mended, slides, { footer, keepsSlides: behind !== undefined })
      : [];
    // The new names go in after the first `behind` slides: with 5 there, "behind": 2 and 3 new
    // ones, the order is 2 old, 3 new, 3 old. Every old name stays in the list, since
    // `orderSlides` takes out what isn't listed.
    if (own && behind !== undefined)
      await orderSlides(own, there.toSpliced(behind, 0, ...taken), new Set(taken));
    // Relies on `taken` having the order of `slides`, so that `index` finds the right side.
    for (const [index, name] of taken.entries())
      if (own) await standOnSide(own, name, sides[index] ?? direction);
    // Asked only when the template served as a pattern. In a deck that goes on, the words there
    // belong to its own slides.
    const keptFromTemplate = own && !goesOn ? await wordsKept(own, taken) : [];
    const content = await (own ?? made).save();
    return {
      ...(goesOn
        ? await writeChanged(output, content, goesOn)
        : await writeMade(output, content, { source })),
      slides: slides.length,
      ...toldChanges(named),
      ...(keptFromTemplate.length > 0 && { keptFromTemplate }),
      ...(await numbersWithBlanks(slides.flatMap(wordsIn))),
      warnings,
    };
  },
);

/** In a large room, the last row is to read all of it. */
const captionPointsFor = (textSize = USUAL_TEXT): CaptionPoints =>
  textSize < SEEN_FROM_AFAR
    ? { title: textSize - 2, details: textSize - 8 }
    : { title: Math.round(textSize * 1.25), details: textSize };

/** The template of somebody else has its own things where a picture would fill the slide. */
const withUsualLayout = ({ subtitle, ...plan }: SlidePlan): SlidePlan =>
  plan.layout === "picture" ? { ...plan, layout: "content", source: subtitle } : { subtitle, ...plan };

/**
 * Goes down through lists and objects. Numbers, booleans and null have no entries and give
 * nothing: { a: "x", b: [1, "y"] } becomes "x", "y".
 */
const wordsIn = (value: unknown): string[] =>
  typeof value === "string" ? [value] : Object.values(value ?? {}).flatMap(wordsIn);

/** By all its words at once: a title or a table's cell alone may be a name of the other language. */
function directionOfSlide(
  { title, subtitle, bullets, lines, figures, columns, table, chart }: SlidePlan,
  around: Direction,
): Direction {
  // Chosen field by field, so that layout names, picture files, the source and the notes have no
  // weight. A chart's numbers don't either.
  const words = wordsIn([
    ...[title, subtitle, bullets, lines, figures, columns, table],
    ...[chart?.title, chart?.labels],
  ]);
  // Only a right-to-left deck with a reversed letter on this slide weighs the words by themselves.
  // Otherwise the deck's side is taken into account.
  return around === "rtl" && words.some(hasReversedLetter)
    ? directionOf(words.join("\n"))
    : directionWithin(around, words.join(" "));
}

/** False when something on it will not fit. */
async function addSlide(
  deck: PptxGenJS,
  plan: SlidePlan,
  pictures: readonly Picture[],
  look: DeckLook,
  frame: Frame,
): Promise<boolean> {
  const { layout, title, subtitle = " ", source, notes } = plan;
  const slide = deck.addSlide({ masterName: layoutName(deck, layout, look) });
  slide.addText(title, { placeholder: "title", ...typeOf(look, title) });
  if (notes) slide.addNotes(notes);
  // These layouts have a body placeholder, which gets a space when there is no subtitle. They
  // answer true without any measuring.
  if (layout !== "content") {
    slide.addText(subtitle, { placeholder: "body", ...typeOf(look, subtitle) });
    const [logo] = layout === "cover" ? pictures : [];
    if (logo) await addLogo(slide, logo, look);
    else if (pictures.length > 0) addPictures(slide, pictures, frame.pictures, { altText: title, look });
    return true;
  }
  if (source)
    slide.addText(source, {
      ...frame.source,
      ...typeOf(look, source),
      fontSize: 11,
      color: COLOURS.quiet,
      margin: 0,
    });
  const { body, source: below, titlePoints, title: heading } = frame;
  const isPictureAlone = pictures.length > 0 && !(source ?? plan.bullets ?? plan.lines ?? plan.figures);
  // A picture alone has no source line below it, so it may use that space too. With the body at y
  // 1.5 and a source line at y 6.5 that is 0.3 high, the height becomes 5.3.
  const room = isPictureAlone ? { ...body, h: below.y + below.h - body.y } : body;
  // `addContents` has to stand first: it draws, and after a false on the left it would be skipped,
  // leaving the slide bare. The title is measured at its least size, the last to which it can
  // shrink.
  return (
    addContents(slide, plan, pictures, look, room) &&
    heightOf(title, titlePoints.least, heading.w) <= heading.h
  );
}

/** Below the beginning of the title. */
async function addLogo(slide: PptxGenJS.Slide, logo: Picture, look: DeckLook): Promise<void> {
  // Added before the logo, because later shapes lie on top of earlier ones.
  if (!(await isForDarkGround(logo)))
    slide.addShape("rect", { ...LOGO_GROUND, fill: { color: COLOURS.paper } });
  const { width: w } = fitInto(logo, LOGO.w, LOGO.h);
  // Right to left, the logo ends where its box ends: in a box at x 1 that is 3 wide, a logo 2 wide
  // starts at x 2.
  const x = look.type.rtlMode ? LOGO.x + LOGO.w - w : LOGO.x;
  addPictures(slide, [logo], { ...LOGO, x, w }, { altText: "Logo", look });
}

/** Figures stand on top. Below them, bullets stand beside a table, chart or picture. */
function addContents(
  slide: PptxGenJS.Slide,
  plan: SlidePlan,
  pictures: readonly Picture[],
  look: DeckLook,
  body: Box,
): boolean {
  const { figures, columns, table, chart, title } = plan;
  const list = plan.bullets ?? plan.lines;
  const hasExhibit = Boolean(table ?? chart) || pictures.length > 0;
  // Gathers the answers instead of stopping at the first false, so that a slide which is too full
  // still shows everything.
  const fitting: boolean[] = [];
  let [room, below] = [body, look];
  if (figures) {
    const isAlone = !hasExhibit && !list && !columns;
    const points = addFigures(slide, figures, { ...room, h: isAlone ? room.h - GAP : FIGURES_HEIGHT }, look);
    fitting.push(points !== undefined);
    if (points) below = { ...look, largest: Math.min(look.largest, Math.round(points * LIGHTER)) };
    // What follows gets only the rest. If `GAP` were 0.2, the room would start 2 inches lower and
    // be 2 inches less high.
    room = { ...room, y: room.y + FIGURES_HEIGHT + GAP * 1.5, h: room.h - FIGURES_HEIGHT - GAP * 1.5 };
  }
  const hasMarks = !plan.lines;
  if (list && hasExhibit) {
    // The list gets its share plus whatever width the pictures leave unused. In a room 12 wide
    // with a `GAP` of 0.2, a share of 0.34 gives 4.08 and leaves 7.62; pictures that fill only 5
    // of it give the list 6.7. Beside a table or chart it stays 4.08.
    const widthFor = (share: number) => {
      const least = room.w * share;
      const most = room.w - least - GAP * 1.5;
      return (
        least + most - (pictures.length > 0 ? arrangePictures(pictures, { w: most, h: room.h }).w : most)
      );
    };
    const usual = widthFor(BULLETS_SHARE);
    // No size that fits counts as 0, which makes the list small below and so gives it the larger
    // share beside a picture.
    const points = sizeOfBullets(list, { w: usual, h: room.h - 0.1 }, below, LEAST_IN_COLUMN) ?? 0;
    const least = Math.min(below.points, below.largest);
    // What the last row can just read is small beside the other slides.
    const isSmall = points < least || (points === least && below.points >= SEEN_FROM_AFAR);
    const w = isSmall && pictures.length > 0 ? widthFor(LARGER_SHARE) : usual;
    const beside = { ...room, w: room.w - w - GAP * 1.5 };
    const rooms = { whole: room, beside };
    // A question stands above its answers, and verses below each other.
    const mayPart = hasMarks && countedLevel(list) < 0;
    // A table is tried first, then pictures. When neither gives an arrangement, or there is only a
    // chart, the list stands beside.
    const above =
      (table && roomAboveList(table, list, rooms, below)) ||
      (pictures.length > 0 && roomAboveWords(pictures, list, { ...rooms, mayPart }, below));
    // This `look` hides the outer one inside the block only. The 0.1 taken off on top is the same
    // that was taken off when measuring.
    const [place, look] = above
      ? [above.below, { ...below, largest: above.points }]
      : [{ x: room.x + room.w - w, y: room.y + 0.1, w, h: room.h - 0.1 }, below];
    // Hides the plan's `columns` up to the end of this block; the check after it means the plan's
    // again.
    const columns = above ? above.columns : 1;
    fitting.push(
      addBulletsInColumns(slide, list, place, look, { columns, least: LEAST_IN_COLUMN, hasMarks }),
    );
    room = above ? above.room : beside;
  } else if (list) fitting.push(addBullets(slide, list, room, below, { hasMarks }));
  if (columns) fitting.push(addColumns(slide, columns, room, below));
  if (table) fitting.push(addTable(slide, table, room, below));
  if (chart) fitting.push(addChart(slide, chart, room, below));
  if (pictures.length > 0) addPictures(slide, pictures, room, { altText: title, look });
  // True for an empty list too, so a slide with nothing but a title fits.
  return fitting.every(Boolean);
}
