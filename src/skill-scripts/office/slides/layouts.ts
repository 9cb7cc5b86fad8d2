import type PptxGenJS from "pptxgenjs";
import { COLOURS } from "../look.ts";
import { heightOf, pointsFor, titlesIn } from "./contents.ts";
import type { Box, CaptionPoints, DeckLook, Frame, SlidePlan } from "./deck.ts";

const [MARGIN, WIDTH] = [0.7, 11.93];

const TITLE: Box = { x: MARGIN, y: 0.45, w: WIDTH, h: 1 };

/** On a cover and between sections. */
const LARGE_TITLE: Box = { x: 1, y: 1.7, w: 11.33, h: 2 };

const SUBTITLE: Box = { x: 1, y: 4.25, w: 11.33, h: 1.5 };

/** Across the foot of a cover: most logos are made for paper, and its colour would hide them. */
export const LOGO_GROUND: Box = { x: 0, y: 6.1, w: 13.333, h: 1.4 };
export const LOGO: Box = { x: 1, y: 6.35, w: 11.33, h: 0.9 };

const TITLE_POINTS = 28;

const END_OF_CAPTION = 7.38;
const [LEAST_CAPTION_HEIGHT, LEAST_DETAILS_HEIGHT] = [0.42, 0.3];
const ABOVE_CAPTION = 0.06;
const LEAST_CAPTION_POINTS = 12;

/** Each has one line, and the pictures what these leave. */
function captionBoxes({ title, details }: CaptionPoints): { readonly title: Box; readonly details: Box } {
  const high = Math.max(LEAST_CAPTION_HEIGHT, heightOf("", title, WIDTH));
  const low = Math.max(LEAST_DETAILS_HEIGHT, heightOf("", details, WIDTH));
  const line = { x: MARGIN, w: WIDTH };
  return {
    title: { ...line, y: END_OF_CAPTION - low - high, h: high },
    details: { ...line, y: END_OF_CAPTION - low, h: low },
  };
}

export const roomAboveCaption = ({ y }: Box): Box => ({ x: 0, y: 0, w: 13.333, h: y - ABOVE_CAPTION });

/** Where things stand on a slide. Above large text, a title is larger too where it has the room. */
export const usualFrame = (points: number, caption: CaptionPoints): Frame => ({
  title: TITLE,
  titlePoints: { usual: Math.max(TITLE_POINTS, Math.round(points * 1.28)), least: TITLE_POINTS },
  body: { x: MARGIN, y: 1.7, w: WIDTH, h: 4.85 },
  source: { x: MARGIN, y: 6.6, w: WIDTH, h: 0.3 },
  pictures: roomAboveCaption(captionBoxes(caption).title),
});

/** A deck in two languages has each layout twice. */
export const layoutName = (deck: PptxGenJS, layout: SlidePlan["layout"], { type }: DeckLook): string =>
  type.rtlMode === deck.rtlMode ? layout : `${layout} (${type.rtlMode ? "right to left" : "left to right"})`;

/** What an office program calls the layouts that have these names here. The library gives them no type. */
const TYPES: Readonly<Record<SlidePlan["layout"], string>> = {
  cover: "title",
  section: "secHead",
  picture: "picTx",
  content: "tx",
};

export const typeOfLayout = (name: string): string | undefined =>
  Object.entries(TYPES).find(([own]) => name === own || name.startsWith(`${own} (`))?.[1];

/** Titles are placeholders of real layouts, so that the outline view has them and the user can restyle all at once. */
export function defineLayouts(
  deck: PptxGenJS,
  look: DeckLook,
  footer: string,
  slides: readonly SlidePlan[],
  captionPoints: CaptionPoints,
): void {
  const { accent, type, largest: points } = look;
  const titles = usualFrame(points, captionPoints).titlePoints;
  const titlePoints = pointsFor(titlesIn(slides), titles, TITLE);
  const subtitles = slides.map(({ subtitle = "" }) => subtitle);
  const subtitlePoints = pointsFor(subtitles, { usual: Math.max(20, points), least: 20 }, SUBTITLE);
  const align = type.rtlMode ? "right" : "left";
  const placeholder = (name: "title" | "body", options: Box & PptxGenJS.TextPropsOptions) => ({
    placeholder: {
      options: { name, type: name, align, margin: 0, ...options } as PptxGenJS.PlaceholderProps,
      text: "",
    },
  });
  const opening = (
    name: "cover" | "section",
    background: string,
    [strong, quiet]: [string, string],
    least: number,
  ) =>
    deck.defineSlideMaster({
      title: layoutName(deck, name, look),
      background: { color: background },
      objects: [
        placeholder("title", {
          ...LARGE_TITLE,
          fontSize: pointsFor(
            titlesIn(slides, name),
            { usual: Math.max(least, titles.usual), least: TITLE_POINTS },
            LARGE_TITLE,
          ),
          bold: true,
          color: strong,
          valign: "bottom",
        }),
        { rect: { x: type.rtlMode ? 11.33 : 1, y: 3.95, w: 1, h: 0.05, fill: { color: strong } } },
        placeholder("body", { ...SUBTITLE, fontSize: subtitlePoints, color: quiet, valign: "top" }),
      ],
    });
  opening("cover", accent, [COLOURS.paper, COLOURS.shade], 42);
  opening("section", COLOURS.shade, [accent, COLOURS.quiet], 36);

  const foot = { y: 6.95, h: 0.3, fontSize: 10, color: COLOURS.quiet, margin: 0, ...type };
  deck.defineSlideMaster({
    title: layoutName(deck, "content", look),
    background: { color: COLOURS.paper },
    objects: [
      { rect: { x: 0, y: 0, w: "100%", h: 0.12, fill: { color: accent } } },
      placeholder("title", { ...TITLE, fontSize: titlePoints, bold: true, color: accent, valign: "middle" }),
      ...(footer ? [{ text: { text: footer, options: { ...foot, x: MARGIN, w: 10 } } }] : []),
    ],
    ...(slides.length > 1 && {
      slideNumber: { ...foot, x: MARGIN + WIDTH - 1, w: 1, align: "right", valign: "middle" },
    }),
  });

  // Below the middle of the pictures, however narrow these are.
  const caption = (name: "title" | "body", texts: string[], box: Box, usual: number) =>
    placeholder(name, {
      ...box,
      align: "center",
      fontSize: pointsFor(texts, { usual, least: LEAST_CAPTION_POINTS }, box),
      bold: name === "title",
      color: name === "title" ? accent : COLOURS.quiet,
      valign: "middle",
    });
  const boxes = captionBoxes(captionPoints);
  const details = slides.map(({ layout, subtitle = "" }) => (layout === "picture" ? subtitle : ""));
  deck.defineSlideMaster({
    title: layoutName(deck, "picture", look),
    background: { color: COLOURS.paper },
    objects: [
      caption("title", titlesIn(slides, "picture"), boxes.title, captionPoints.title),
      caption("body", details, boxes.details, captionPoints.details),
    ],
  });
}
