import { BorderStyle, type ILevelsOptions, type IStylesOptions, LevelFormat, LevelSuffix } from "docx";
import { COLOURS, coloursWith, hasChinese, LATIN_FONT } from "../look.ts";
import { type Manuscript, tableScale } from "../text/manuscript.ts";
import { titleScaleOf } from "../text/title-scale.ts";
import { footerSize, headingScale, listIndentOf, TYPE_SCALE } from "../text/type-scale.ts";

/** Word measures in twentieths of a point. */
export const twips = (points: number) => Math.round(points * 20);

export const lineOf = (color: string, size = 4, space = 0) => ({
  style: BorderStyle.SINGLE,
  color,
  size,
  space,
});

export const quoteBar = (accent: string) => lineOf(accent, 18, 10);

/** In points. */
export const QUOTE_INDENT = 12;
/** In points. A table has no space of its own. */
export const TABLE_GAP_POINTS = 10;

export const CODE_FONT = "Courier New";

/** The style of a Chinese paragraph, which begins two characters in. */
export const INDENTED = "BodyTextFirstIndent";

/** A heading of this level, in points. */
export const spaceAbove = (level: number) => (level === 1 ? 18 : 12);

/** All formatting stands in styles, so that the user can change the document's look in one place. */
export function stylesOf(manuscript: Manuscript): IStylesOptions {
  const { font = LATIN_FONT, cjkFont, size, accent, text, lineSpacing, tables } = manuscript;
  const { headingFont = "", headingSizes } = manuscript;
  const colours = coloursWith(accent);
  const halfPoints = (scale: number) => Math.round(size * scale * 2);
  const spacing = (before: number, after: number) => ({ before: twips(before), after: twips(after) });
  const lines = (multiple: number) => ({ line: 240 * multiple, lineRule: "auto" }) as const;
  const isChinese = hasChinese(text);
  // Who asks for a spacing of the lines means all of them, where the indent parts the paragraphs.
  const below = lineSpacing && isChinese ? 0 : 7;
  // A Chinese typeface leaves Latin letters their own. 黑体 is heavy by itself.
  const ofHeadings = hasChinese(headingFont)
    ? { font: { eastAsia: headingFont }, bold: false }
    : { font: headingFont || undefined, bold: true };
  // None is larger than those above it.
  const headingSize = (level: number, usual: number) =>
    Math.round(2 * (headingSizes[level] ?? Math.min(size * usual, ...headingSizes)));
  const heading = (level: number) => ({
    run: {
      ...ofHeadings,
      size: headingSize(level, headingScale(level)),
      color: level < 3 ? accent : colours.text,
    },
    paragraph: { spacing: spacing(spaceAbove(level), 6), keepNext: true, outlineLevel: level - 1 },
  });
  const style = (id: string, name: string) => ({ id, name, basedOn: "Normal", quickFormat: true });
  const small = halfPoints(TYPE_SCALE.small);
  return {
    default: {
      document: {
        run: {
          font: { ascii: font, hAnsi: font, cs: font, eastAsia: cjkFont },
          size: halfPoints(1),
          color: colours.text,
          language: isChinese ? { value: "en-US", eastAsia: "zh-CN" } : undefined,
        },
        paragraph: { spacing: { ...spacing(0, below), ...lines(lineSpacing ?? 1.2) } },
      },
      title: {
        run: { ...ofHeadings, size: headingSize(0, titleScaleOf(manuscript)), color: accent },
        paragraph: { spacing: { ...spacing(0, 6), ...lines(1) }, keepNext: true },
      },
      ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((level) => [`heading${level}`, heading(level)])),
      listParagraph: { paragraph: { spacing: spacing(0, 4) } },
      hyperlink: { run: { color: accent, underline: {} } },
    },
    paragraphStyles: [
      { id: "Normal", name: "Normal", quickFormat: true },
      {
        ...style(INDENTED, "Body Text First Indent"),
        paragraph: { indent: { firstLineChars: 200, firstLine: twips(2 * size) } },
      },
      {
        ...style("Subtitle", "Subtitle"),
        run: { size: halfPoints(TYPE_SCALE.subtitle), color: colours.quiet },
      },
      {
        ...style("Byline", "Byline"),
        run: { size: small, color: colours.quiet },
        paragraph: { spacing: spacing(0, 14), border: { bottom: lineOf(accent, 8, 8) } },
      },
      {
        ...style("ContentsHeading", "TOC Heading"),
        run: { ...ofHeadings, size: headingSize(1, 1.22), color: accent },
        paragraph: { spacing: spacing(10, 6), keepNext: true },
      },
      {
        ...style("Quote", "Quote"),
        run: { color: colours.quiet },
        paragraph: {
          indent: { left: twips(QUOTE_INDENT) },
          spacing: spacing(8, 8),
          border: { left: quoteBar(accent) },
        },
      },
      {
        ...style("Code", "Code"),
        run: { size: small, font: CODE_FONT },
        paragraph: { shading: { fill: COLOURS.shade }, spacing: { ...spacing(4, 10), ...lines(1) } },
      },
      {
        ...style("Caption", "caption"),
        run: { size: small, color: colours.quiet },
        paragraph: { alignment: "center", spacing: spacing(0, 12) },
      },
      {
        ...style("TableText", "Table Text"),
        run: { size: halfPoints(tableScale(manuscript)) },
        paragraph: { spacing: { after: 0, ...lines(1) } },
      },
      ...(tables === "three-line"
        ? []
        : [
            {
              ...style("TableHeader", "Table Header"),
              basedOn: "TableText",
              run: { bold: true, color: COLOURS.paper },
            },
          ]),
      // Of its own, since a document keeps the styles that it has, and the other one's letters are white.
      { ...style("RuledHeader", "Ruled Header"), basedOn: "TableText", run: { bold: true } },
      { ...style("Footer", "footer"), run: { size: Math.round(footerSize(size) * 2), color: colours.quiet } },
    ],
  };
}

export const listIndent = (level: number, textSize: number) => ({
  left: twips(listIndentOf(textSize) * (level + 1)),
  hanging: twips(listIndentOf(textSize) - 4),
});

/** For a list whose entries have letters, the first of them `first`, such as "(a)". */
export const withLetters =
  (first: string) =>
  (one: ILevelsOptions): ILevelsOptions => ({
    ...one,
    format: first.includes("i") ? LevelFormat.LOWER_ROMAN : LevelFormat.LOWER_LETTER,
    text: first.replace(/[ai]/, `%${one.level + 1}`),
    suffix: LevelSuffix.TAB,
  });

/** The levels of a list of bullets, or of one whose numbers begin at `start`. */
export function listLevels(start: number | null, textSize: number): ILevelsOptions[] {
  return Array.from({ length: 9 }, (_, level) => ({
    level,
    ...(start === null
      ? { format: LevelFormat.BULLET, text: level % 2 ? "–" : "•" }
      : { format: LevelFormat.DECIMAL, text: `%${level + 1}.`, start }),
    style: {
      paragraph: { indent: listIndent(level, textSize) },
    },
  }));
}
