import PptxGenJS from "pptxgenjs";
import { CJK_FONT, COLOURS, hasChinese, isRightToLeft, LATIN_FONT } from "../look.ts";
import { officeCommand, readJson, writeOutput } from "../office-call.ts";
import { loadPicture, type Picture } from "../picture.ts";
import {
  addBullets,
  addChart,
  addColumns,
  addFigures,
  addPicture,
  addTable,
  GAP,
  heightOf,
  typeOf,
} from "./contents.ts";
import { type Box, type DeckLook, deckSchema, type SlidePlan } from "./deck.ts";
import { BODY, defineLayouts, SOURCE, TITLE, TITLE_POINTS } from "./layouts.ts";

const FIGURES_HEIGHT = 1.7;
/** Of the width, beside a table, chart or picture. */
const BULLETS_SHARE = 0.34;

export const makePresentation = officeCommand(["DECK.json OUTPUT.pptx"], async (call) => {
  const source = call.input();
  const {
    slides,
    accent,
    author,
    font,
    title = slides[0]?.title ?? "",
    footer = title,
  } = await readJson(source, deckSchema);
  const output = call.output(".pptx");
  const [isChinese, rtlMode] = [hasChinese(JSON.stringify(slides)), isRightToLeft(title)];
  const fontFace = font ?? (isChinese ? CJK_FONT : LATIN_FONT);
  const look = {
    accent,
    type: { fontFace, rtlMode, lang: (isChinese && "zh-CN") || (rtlMode && "ar-SA") || "en-US" },
  };

  const deck = new PptxGenJS();
  const theme = { headFontFace: fontFace, bodyFontFace: fontFace };
  Object.assign(deck, { layout: "LAYOUT_WIDE", title, subject: title, author, company: "", theme, rtlMode });
  defineLayouts(deck, look, footer);
  const warnings: string[] = [];
  for (const [index, plan] of slides.entries()) {
    const picture = plan.image ? await loadPicture(plan.image, source, call.cwd) : null;
    if (!addSlide(deck, plan, picture, look))
      warnings.push(`Slide ${index + 1} is too full: shorten its text, or split it.`);
  }
  const content = (await deck.write({ outputType: "nodebuffer", compression: true })) as Buffer;
  return { ...(await writeOutput(output, content)), slides: slides.length, warnings };
});

/** False when something on it will not fit. */
function addSlide(deck: PptxGenJS, plan: SlidePlan, picture: Picture | null, look: DeckLook): boolean {
  const { layout, title, subtitle = " ", source, notes } = plan;
  const slide = deck.addSlide({ masterName: layout });
  slide.addText(title, { placeholder: "title", ...typeOf(look, title) });
  if (notes) slide.addNotes(notes);
  if (layout !== "content") {
    slide.addText(subtitle, { placeholder: "body", ...typeOf(look, subtitle) });
    return true;
  }
  if (source)
    slide.addText(source, {
      ...SOURCE,
      ...typeOf(look, source),
      fontSize: 11,
      color: COLOURS.quiet,
      margin: 0,
    });
  return addContents(slide, plan, picture, look) && heightOf(title, TITLE_POINTS, TITLE.w) <= TITLE.h;
}

/** Figures stand on top. Below them, bullets stand beside a table, chart or picture. */
function addContents(
  slide: PptxGenJS.Slide,
  plan: SlidePlan,
  picture: Picture | null,
  look: DeckLook,
): boolean {
  const { figures, bullets, columns, table, chart, title } = plan;
  const hasExhibit = Boolean(table ?? chart ?? picture);
  const fitting: boolean[] = [];
  let room: Box = BODY;
  if (figures) {
    const isAlone = !hasExhibit && !bullets && !columns;
    fitting.push(
      addFigures(
        slide,
        figures,
        { ...room, ...(isAlone ? { y: 2.5, h: 2.6 } : { h: FIGURES_HEIGHT }) },
        look,
      ),
    );
    room = { ...room, y: room.y + FIGURES_HEIGHT + GAP * 1.5, h: room.h - FIGURES_HEIGHT - GAP * 1.5 };
  }
  if (bullets && hasExhibit) {
    const w = room.w * BULLETS_SHARE;
    fitting.push(
      addBullets(
        slide,
        bullets,
        { x: room.x + room.w - w, y: room.y + 0.1, w, h: room.h - 0.1 },
        look,
        [20, 18, 16],
      ),
    );
    room = { ...room, w: room.w - w - GAP * 1.5 };
  } else if (bullets) fitting.push(addBullets(slide, bullets, room, look));
  if (columns) fitting.push(addColumns(slide, columns, room, look));
  if (table) fitting.push(addTable(slide, table, room, look));
  if (chart) addChart(slide, chart, room, look);
  if (picture) addPicture(slide, picture, room, title);
  return fitting.every(Boolean);
}
