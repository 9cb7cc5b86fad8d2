import * as z from "zod";
import { directionOf, withArrowsTurned } from "../../../shared/text-direction/index.ts";
import { colourSchema } from "../look.ts";
import { withoutQuotes } from "../office-call.ts";
import { hasLineToBegin, lineFields, NO_LINE_TO_BEGIN } from "../scatter-lines.ts";

const words = z.union([z.string(), z.number()]).transform(String);
const number = z.preprocess(withoutQuotes, z.number());
/** Office programs end a line at any other hyphen. */
const UNBROKEN_HYPHEN = "\u2011";
const HYPHEN_OF_HOURS = /(?<=\p{Nd}:\p{Nd}\p{Nd})-(?=\p{Nd})/gu;
const inOrder = (text: string) =>
  withArrowsTurned([text], directionOf(text)).join("").replace(HYPHEN_OF_HOURS, UNBROKEN_HYPHEN);
const line = words.transform(inOrder);

/** A list inside the list is the next level. */
const bulletsSchema = z.array(z.union([line, z.array(line)])).min(1);

/** In a series, `null` leaves a gap, as where a forecast begins or a measurement is missing. */
export const chartSchema = z
  .strictObject({
    type: z.enum(["column", "bar", "line", "pie", "scatter"]),
    title: z.string().optional(),
    labels: z.array(words).min(1),
    series: z.array(z.strictObject({ name: z.string(), values: z.array(number.nullable()) })).min(1),
    format: z.string().optional(),
    /** Of the axis of the values. */
    min: number.optional(),
    max: number.optional(),
    /** By the names of series, or by labels where there is one series. */
    colours: z.record(z.string(), colourSchema).default({}),
    /** The names of both axes of a scatter chart, whose labels are the figures along the first. */
    axes: z.tuple([z.string(), z.string()]).optional(),
    ...lineFields,
  })
  .refine(({ type, ...lines }) => hasLineToBegin(type, lines), NO_LINE_TO_BEGIN)
  .refine(({ type, axes }) => !axes || type === "scatter", '"axes" names those of a scatter chart')
  .refine(
    ({ type, labels }) =>
      type !== "scatter" || labels.every((label) => label.trim() && Number.isFinite(Number(label))),
    "the labels of a scatter chart are numbers, which say where each point stands",
  )
  .refine(
    ({ labels, series }) => series.every(({ values }) => values.length === labels.length),
    "each series needs one value for each label",
  )
  .refine(({ type, series }) => type !== "pie" || series.length === 1, "a pie shows one series")
  .refine(
    ({ type, labels, series, colours }) =>
      Object.keys(colours).every(
        (name) =>
          series.some((one) => one.name === name) ||
          (!["line", "scatter"].includes(type) && series.length === 1 && labels.includes(name)),
      ),
    "colours are for series by their names, or for bars and slices of a single series by their labels",
  );

const slideSchema = z
  .strictObject({
    layout: z.enum(["cover", "section", "picture", "content"]).default("content"),
    title: z.string().min(1).transform(inOrder),
    subtitle: line.optional(),
    bullets: bulletsSchema.optional(),
    /** Without bullets, and centred: verses, a quotation or a question. */
    lines: z.array(line).min(1).optional(),
    figures: z
      .array(z.strictObject({ value: line, label: line }))
      .min(1)
      .max(4)
      .optional(),
    columns: z
      .array(z.strictObject({ heading: line, bullets: bulletsSchema }))
      .min(2)
      .max(4)
      .optional(),
    table: z.array(z.array(line).min(1)).min(2).optional(),
    chart: chartSchema.optional(),
    /** Several share the room. */
    image: z.union([z.string().transform((file) => [file]), z.array(z.string()).min(1)]).optional(),
    /** Of a cover. */
    logo: z.string().optional(),
    source: z.string().optional(),
    notes: z.string().optional(),
  })
  .refine(
    ({ columns, table, chart, image, bullets, lines }) =>
      [columns, table, chart, image].filter(Boolean).length < 2 &&
      [columns, bullets, lines].filter(Boolean).length < 2,
    "a slide takes one of table, chart and image, with or without bullets or lines, or else columns",
  )
  .refine(
    ({ layout, title, subtitle, notes, logo, ...content }) =>
      (layout === "cover" || !logo) &&
      (layout === "content"
        ? !subtitle
        : Object.keys(content).join() === (layout === "picture" ? "image" : "")),
    'a cover or section has only title, subtitle and notes, a cover its "logo" too, a "picture" slide its "image" too, and only they have a subtitle',
  );

export const deckSchema = z.strictObject({
  title: z.string().optional(),
  author: z.string().default(""),
  footer: z.string().optional(),
  accent: colourSchema.optional(),
  font: z.string().optional(),
  textSize: number.pipe(z.number().min(16)).optional(),
  /** By which its spelling is checked. */
  language: z
    .string()
    .regex(/^[a-z]{2,3}(?:-[A-Z][a-z]{3})?-[A-Z]{2}$/, "expected one such as de-DE")
    .optional(),
  /** The number of one of the template's own slides, which then stay. 0 is the place before them. */
  behind: z.int().min(0).optional(),
  slides: z.array(slideSchema).min(1),
});

export type SlidePlan = z.infer<typeof slideSchema>;
export type Bullets = z.infer<typeof bulletsSchema>;
export type Chart = z.infer<typeof chartSchema>;

export interface DeckLook {
  readonly accent: string;
  /** Of its text, usually. A slide with much of it gets less. */
  readonly points: number;
  /** Of a text that has the room for it. */
  readonly largest: number;
  /** What each text of a slide is set with. */
  readonly type: { readonly fontFace: string; readonly lang: string; readonly rtlMode: boolean };
  /** Its letters may be wider than usual: the computer that shows it has typefaces that this one lacks. */
  readonly mayBeWide: boolean;
}

/** In inches. */
export interface Box {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

export interface Frame {
  readonly title: Box;
  /** Long titles are set smaller, down to the least. */
  readonly titlePoints: { readonly usual: number; readonly least: number };
  readonly body: Box;
  readonly source: Box;
  /** Of a slide that its pictures fill, down to their caption. */
  readonly pictures: Box;
}

/** Below the pictures that fill a slide, in points. */
export interface CaptionPoints {
  readonly title: number;
  readonly details: number;
}
