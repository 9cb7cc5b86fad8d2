/* A Markdown file with a head of settings, read into the blocks that the Word and the PDF writer both lay out. */
import { DOMParser } from "@xmldom/xmldom";
import { type Lexer, Marked, type MarkedToken, type Token, Tokenizer, type Tokens } from "marked";
import * as z from "zod";
import { addressAtStart } from "../../../shared/addresses/index.ts";
import { blankLineOf, readBlank } from "../../../shared/blanks/index.ts";
import { isPlainText } from "../../../shared/charsets/index.ts";
import { isCutLine, isDrawnLine } from "../../../shared/cut-lines/index.ts";
import {
  escapeFormulaPipes,
  formulaBlockStart,
  readFormula,
  readFormulaBlock,
} from "../../../shared/formulas/index.ts";
import { directionOfLines } from "../../../shared/text-direction/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { isSummand, isUnderlinedSum } from "../../../shared/written-sums/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { inkAlone } from "../ink-alone.ts";
import {
  accentSchema,
  answersIn,
  beginsAsForm,
  CJK_FONT,
  columnShares,
  isFigureColumn,
  lettersForNames,
  narrowedTable,
  textWidth,
  withMinus,
  withWordsWhole,
} from "../look.ts";
import { checked, readText, refusal } from "../office-call.ts";
import { inPoints, PAPERS, paperSchema, usualPaper } from "../paper.ts";
import { loadPicture, type Picture, toldChanges } from "../picture.ts";
import { captionIn, NAME_OF_FIGURE, SENTENCE_END } from "../word/captions.ts";
import { lookOfLines, lookOfTag } from "./colours.ts";
import { emphasis } from "./emphasis.ts";
import { type LetteredList, letteredPoints } from "./lettered-points.ts";
import { isShown, picturesAmongWords, withPicturesFitted } from "./pictures-among-words.ts";
import { CELL_PADDING_POINTS, listIndentOf, TYPE_SCALE, WRITTEN_ROW_POINTS } from "./type-scale.ts";

export interface Span {
  readonly text: string;
  /** The whole of a line to write on that the page is too narrow for. Another page may have room for more of it. */
  readonly wholeLine?: string;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly strike?: boolean;
  /** Smaller, and above or below the line. */
  readonly script?: "sup" | "sub";
  /** Six hexadecimal digits. */
  readonly colour?: string;
  readonly code?: boolean;
  /** How the text is read, such as its pinyin, in small letters above it. They have this many half points. */
  readonly reading?: { readonly text: string; readonly size: number };
  readonly link?: string;
  /** TeX. The text is then its source. */
  readonly formula?: { readonly tex: string; readonly isDisplayed: boolean };
  /** What the footnote says whose number the text is. */
  readonly footnote?: readonly Span[];
  /** Stands among the words of a table's cell. */
  readonly picture?: Picture;
  /** The text names a picture of an older document in this way, which stays there or goes. */
  readonly oldPicture?: "stays" | "goes";
  /** The text is a box to tick. */
  readonly isDone?: boolean;
}

export interface TableBlock {
  readonly kind: "table";
  /** The first is the header, if it has one. */
  readonly rows: readonly (readonly Span[])[][];
  /** Without one, and no grid, it only sets things side by side, such as two signatures, and shows no lines. */
  readonly hasHeader: boolean;
  /** Of rows that are all alike and have all their lines, such as boxes for the months, or the fields of a form. */
  readonly isGrid: boolean;
  /** Somebody is to write into its empty cells. */
  readonly isForm: boolean;
  readonly isCalendar: boolean;
  readonly columns: readonly {
    readonly share: number;
    readonly align: Align;
    /** Whether the text says so, as `:-:` does. */
    readonly isAligned: boolean;
    /** Beside that of the others, where the text says so. */
    readonly width: number | null;
  }[];
  /** Of its letters, as a multiple of the running text's. */
  readonly scale: number;
  /** On each side of a cell's text, in points. */
  readonly padding: number;
  /** In points, of each row below the header, where the text asks for that, as for fingerprints. */
  readonly rowHeight: number;
}

export interface ItemBlock {
  readonly kind: "item";
  readonly spans: readonly Span[];
  readonly level: number;
  /** Null in a list of bullets. */
  readonly number: number | null;
  /** How the list's first number is written where that is a letter, such as "(a)". */
  readonly first?: string;
  readonly isFirst: boolean;
  /** Whether its box is ticked. Null when it has none. */
  readonly isDone: boolean | null;
  readonly isQuoted?: boolean;
}

interface ParagraphBlock extends Aligned {
  readonly kind: "paragraph";
  readonly spans: readonly Span[];
  /** Of the list item that it goes on, such as the choices below a question. */
  readonly itemLevel?: number;
  /** Written in one paragraph with the picture above it. */
  readonly isOfPicture?: boolean;
  /** From words above that picture, such as the choices below a question. */
  readonly isGoingOn?: boolean;
}

export interface PictureBlock extends Aligned {
  readonly kind: "picture";
  readonly picture: Picture;
  /** On the line of the one before it, such as a stamp beside a signature. */
  readonly isBeside?: boolean;
  /** Of the list item that it stands below. */
  readonly itemLevel?: number;
  /** Its words alone. */
  readonly caption: string;
  readonly spans: readonly Span[];
}

export type Align = "left" | "center" | "right";

/** Where the text says so. */
interface Aligned {
  readonly align?: Align;
}

export type Block =
  | ({ readonly kind: "heading"; readonly level: number; readonly spans: readonly Span[] } & Aligned)
  | ParagraphBlock
  | ({ readonly kind: "quote" | "code"; readonly spans: readonly Span[] } & Aligned)
  | PictureBlock
  | { readonly kind: "rule" | "pageBreak" | "contents" }
  | ItemBlock
  | TableBlock;

const POINTS_PER_CM = 72 / 2.54;

/** As the footer, for a poster or a note: leaves out the page numbers too. */
export const NO_FOOTER = "none";
/** As the title of one chapter: its heading stays one. */
const NO_TITLE = "none";

/** A head is no Markdown, but a long title is often written in two lines. */
const headText = z.string().transform((text) => text.replace(/\s*<br\s*\/?>\s*/gi, "\n"));

const orientationSchema = z.enum(["portrait", "landscape"]);
const columnsSchema = z.coerce.number().int().min(1).max(3);
/** Of a finished document, whose pages stay as they are where nothing is named. */
export const pagesSchema = z.strictObject({
  orientation: orientationSchema.optional(),
  columns: columnsSchema.optional(),
});

const settingsSchema = z.strictObject({
  title: headText.default(""),
  subtitle: headText.default(""),
  author: headText.default(""),
  date: headText.default(""),
  footer: headText.optional(),
  paper: paperSchema.optional(),
  orientation: orientationSchema.default("portrait"),
  margin: z.coerce.number().min(1).max(5).optional(),
  size: z.coerce.number().min(8).max(72).optional(),
  columns: columnsSchema.default(1),
  /** Of the text, as a multiple of its letters' height. */
  lineSpacing: z.coerce.number().min(1).max(3).optional(),
  /** With a coloured header, the three lines of a paper, or all lines. Without a word on it, forms alone have all. */
  tables: z.enum(["coloured", "three-line", "ruled"]).optional(),
  /** 公文 is the form in which Chinese offices write to each other. */
  style: z.enum(["plain", "公文", "book"]).default("plain"),
  /** The heading of the table of contents. Without one there is none. It stands on top, unless the text has a place for it. */
  contents: z.string().default(""),
  /** For a short text in a template whose chapters begin pages. */
  newPages: z.enum(["none"]).optional(),
  redHead: z.string().default(""),
  number: z.string().default(""),
  /** Who has approved a letter to those above. */
  signer: z.string().default(""),
  after: z.string().default(""),
  before: z.string().default(""),
  accent: accentSchema,
  font: z.string().optional(),
  cjkFont: z.string().default(CJK_FONT),
  /** Of the title and what belongs to it. */
  titleAlign: z.enum(["left", "center", "right"]).optional(),
  /** Of the title and all headings. */
  headingFont: z.string().optional(),
  /** In points, of the title and the headings of each level. */
  headingSizes: z
    .string()
    .transform((sizes) => sizes.split(/[\s,]+/).map(Number))
    .pipe(z.array(z.number().min(5).max(72)))
    .default([]),
});

/** What a finished document can get as well. */
export const lookSchema = settingsSchema.pick({ size: true, lineSpacing: true });

/** Not only in some of its names. */
export const isMostlyChinese = (text: string) => textWidth(text) > 1.25 * text.length;

/** What the head of a book may leave out. Chinese characters fill their line, and need more room between them. */
const ofBook = (text: string) => ({
  ...{ accent: "000000", font: "Times New Roman", cjkFont: "宋体" },
  lineSpacing: isMostlyChinese(text) ? "1.5" : "1.2",
});

export interface Manuscript extends z.infer<typeof settingsSchema> {
  readonly size: number;
  /** The settings that its head names. */
  readonly named: ReadonlySet<string>;
  readonly blocks: readonly Block[];
  /** All its words as they are shown, to tell their script. */
  readonly text: string;
  /** Author and date. */
  readonly byline: string;
  /** Where author and date stand at the end of a letter: at a margin, or the one in the middle above the other. */
  readonly signedOn?: Align;
  /** Whether the document that it comes into names who gets a copy between lines of its own, at the foot of the page. */
  readonly hasImprint?: boolean;
  /** The number of the first footnote. */
  readonly firstNote: number;
  /** Title and subtitle with their pinyin, which no other place of the document can show. */
  readonly headSpans: Readonly<Record<"title" | "subtitle", readonly Span[]>>;
  /** Whether its only first-level heading was taken for the title. */
  readonly isTitleFromHeading: boolean;
  /** For the answer of whoever writes the document: the HTML tags that stand in it as they are written. */
  readonly warning: {
    readonly tagsShownAsText?: readonly string[];
    readonly picturesShownAsText?: readonly string[];
    readonly picturesChanged?: readonly string[];
    readonly notSet?: Readonly<Record<string, string>>;
    readonly signature?: string;
  };
  /** In points, as the page is held. */
  readonly page: { readonly width: number; readonly height: number; readonly margin: number };
}

/** In points, between two columns. */
export const COLUMN_GAP = 24;

/** In points, of a line of text. */
export const textWidthOf = ({ page, columns }: Pick<Manuscript, "page" | "columns">) =>
  (page.width - 2 * page.margin + COLUMN_GAP) / columns - COLUMN_GAP;

const PICTURE =
  /^!\[((?:[^[\]\n]|\[[^[\]\n]*\])*)\]\( *((?:[^()<>"\n]|\([^()<>"\n]*\))+?\.\w+)(?: +"[^"\n]*")? *\)/;

/** As the extracted text names one, with its description. */
const OLD_PICTURE =
  /^\[(?:(No picture)|Picture(?:: (?:[^[\]\n]|\[[^[\]\n]*\])+)?)\](?!\(|\[(?!(?:No p|P)icture))/;

/** A line that names an old table, or a picture by its number, as `replace_text.cjs` reads them. In a new text it is words. */
export const NAME_ALONE = /^[^\S\n]*\[(?:Table(?: \d+)?|Picture \d+)\][^\S\n]*$/m;

/** The last two stand around whole lines where they have one of their own. */
const ALIGNED = /^<(p|div|center|h[1-6]|(?:span|font)(?=\s[^>]*>[ \t]*\n))\b([^>]*)>(.*?)<\/\1>[ \t]*\n*/is;
const ALIGNMENT = /(?:\balign\s*=\s*["']?|text-align\s*:\s*)(left|center|right)/i;
const IMAGE_TAG = /^<img\b((?:[^>"']|"[^"]*"|'[^']*')*)>/i;

const tagAttribute = (attributes: string, name: string) => {
  const [, , text = ""] = new RegExp(`(?<![\\w-])${name}\\s*=\\s*(["'])(.*?)\\1`, "i").exec(attributes) ?? [];
  return decodeXml(text);
};

/** To Markdown, a date such as "2. Januar" begins a list. One with fewer points becomes lines, which go on with those above. */
function withLines(tokens: readonly Token[], fewestPoints: number, lexer: Lexer): Token[] {
  const lines: Token[] = [];
  for (const token of tokens as readonly MarkedToken[])
    if (token.type === "list" && token.items.length < fewestPoints) {
      const above = lines.at(-1)?.type === "paragraph" ? lines.pop()?.raw : "";
      const raw = `${above}${token.raw}`;
      lines.push({ type: "paragraph", raw, text: raw, tokens: lexer.inlineTokens(raw.trim()) });
    } else lines.push(token);
  return lines;
}

const markdown = new Marked(emphasis, {
  // "False" leaves it to the parser.
  tokenizer: {
    list: (source) => (isSummand(source) || isDrawnLine(source) ? undefined : false),
    lheading: (source) => (isUnderlinedSum(source) ? undefined : false),
    url(source) {
      return Tokenizer.prototype.url.call(this, addressAtStart(source) ?? source);
    },
  },
  extensions: [
    letteredPoints,
    {
      name: "aligned",
      level: "block",
      start: (source) => /^<(?:(?:p|div|center|h[1-6])\b|(?:span|font)\s[^>]*>[ \t]*$)/im.exec(source)?.index,
      tokenizer(source) {
        const [raw, tag = "", attributes = "", inner = ""] = ALIGNED.exec(source) ?? [];
        const align = /^center$/i.test(tag) ? "center" : ALIGNMENT.exec(attributes)?.[1]?.toLowerCase();
        if (!raw || (STYLED_TAGS.includes(tag.toLowerCase()) && !lookOfTag(`<${tag}${attributes}>`)))
          return undefined;
        const look = lookOfTag(`<${tag}${attributes}>`) ?? lookOfLines(attributes);
        // Lines that are set in would read as code.
        const [, indent = ""] = /^\n*([ \t]*)/.exec(inner) ?? [];
        const text = inner
          .replaceAll(`\n${indent}`, "\n")
          // The line ends there already.
          .replace(/(?<=\S)<br\s*\/?>[ \t]*\n/gi, "\n")
          .trim();
        const marks = /^h/i.test(tag) ? `${"#".repeat(Number(tag[1]))} ` : "";
        // An empty line, as room for a seal.
        const shown = text || (/[\u00a0\u3000]/.test(inner) ? "&nbsp;" : "");
        // A paragraph holds no list, and a few lines hold none of a single point.
        const fewestPoints = /^p$/i.test(tag) ? Number.POSITIVE_INFINITY : /\n\s*\n/.test(text) ? 1 : 2;
        const tokens = withLines(this.lexer.blockTokens(marks + shown, []), fewestPoints, this.lexer);
        return { type: "aligned", raw, align, look, tokens };
      },
    },
    {
      name: "pictureLine",
      level: "block",
      tokenizer(source) {
        const raw = /^<img\b[^\n]*>[ \t]*(?:\n+|$)/i.exec(source)?.[0];
        if (!raw) return undefined;
        // To a "paragraph" the parser would add the next one, in place of the one above.
        return { type: "pictureLine", raw, tokens: this.lexer.inlineTokens(raw.trim()) };
      },
    },
    {
      name: "pictureTag",
      level: "inline",
      start: (source) => source.search(/<img\b/i),
      tokenizer(source) {
        const [raw, attributes = ""] = IMAGE_TAG.exec(source) ?? [];
        const [href, text = "", width] = ["src", "alt", "width"].map((name) =>
          tagAttribute(attributes, name),
        );
        const tokens = this.lexer.inlineTokens(text);
        const isInk = /\sink\b/i.test(attributes.replace(/"[^"]*"|'[^']*'/g, ""));
        return raw && href ? { type: "image", raw, href, text, tokens, width, isInk } : undefined;
      },
    },
    {
      // With the line end behind it, it is one.
      name: "lineEnd",
      level: "inline",
      start: (source) => source.search(/<br\b/i),
      tokenizer(source) {
        const [raw] = /^<br\s*\/?>(?:[ \t]*\n)?/i.exec(source) ?? [];
        return raw ? { type: "br", raw } : undefined;
      },
    },
    {
      name: "ruby",
      level: "inline",
      start: (source) => source.search(/<ruby\b/i),
      tokenizer(source) {
        const [raw, inner = ""] = /^<ruby\b[^<>]*>(.*?)<\/ruby\s*>/is.exec(source) ?? [];
        const text = inner.replace(/<rp>.*?<\/rp>|<\/?rb>/gis, "");
        const parts = text.split(/<rt>(.*?)<\/rt>/is);
        return raw && parts.length > 1 ? { type: "ruby", raw, text, parts } : undefined;
      },
    },
    {
      name: "footnote",
      level: "block",
      start: (source) => /^\[\^[^\]\s]+\]:/m.exec(source)?.index,
      tokenizer(source) {
        const [mark, label] = /^\[\^([^\]\s]+)\]:[ \t]*/.exec(source) ?? [];
        if (!mark || !label) return undefined;
        // It goes on as far as a paragraph would, and holds no picture.
        const paragraph = this.lexer.tokenizer.rules.block.paragraph.exec(source.slice(mark.length));
        const [text = ""] = paragraph?.[0].split(/\n(?=\[\^|!\[|<img\b)/i) ?? [];
        return { type: "footnote", raw: mark + text, label, note: this.lexer.inlineTokens(text) };
      },
    },
    {
      name: "footnoteMark",
      level: "inline",
      start: (source) => source.indexOf("[^"),
      tokenizer(source) {
        const [raw, label] = /^\[\^([^\]\s]+)\]/.exec(source) ?? [];
        return raw && label ? { type: "footnoteMark", raw, label, text: raw } : undefined;
      },
    },
    {
      // Files have names with spaces, at which markdown would end the address of a picture.
      name: "spacedPicture",
      level: "inline",
      start: (source) => source.indexOf("!["),
      tokenizer(source) {
        const [raw, text = "", href] = PICTURE.exec(source) ?? [];
        const tokens = this.lexer.inlineTokens(text);
        return raw && href?.includes(" ") ? { type: "image", raw, text, tokens, href } : undefined;
      },
    },
    {
      name: "oldPicture",
      level: "inline",
      start: (source) => source.search(/\[(?:No p|P)icture\b/),
      tokenizer(source) {
        const [raw, gone] = OLD_PICTURE.exec(source) ?? [];
        return raw ? { type: "oldPicture", raw, text: raw, oldPicture: gone ? "goes" : "stays" } : undefined;
      },
    },
    {
      name: "formulaBlock",
      level: "block",
      start: formulaBlockStart,
      tokenizer: (source) => formulaToken("formulaBlock", readFormulaBlock(source)),
    },
    {
      name: "formula",
      level: "inline",
      start: (source) => source.search(/\$|\\[([]/),
      tokenizer(source, tokens) {
        const before = tokens.at(-1)?.raw.at(-1) ?? "";
        return formulaToken("formula", readFormula(source, before));
      },
    },
    {
      name: "blank",
      level: "inline",
      tokenizer(source, tokens) {
        const raw = readBlank(source, tokens.at(-1)?.raw.at(-1) ?? "");
        return raw ? { type: "text", raw, text: raw } : undefined;
      },
    },
  ],
});

function formulaToken(type: string, formula: ReturnType<typeof readFormula>) {
  return formula && { type, raw: formula.raw, text: formula.text, isDisplayed: formula.isDisplayed };
}

function formulaOf(token: Token): Span | null {
  if (!/^formula/.test(token.type)) return null;
  const { raw, text, isDisplayed } = token as Tokens.Generic;
  return { text: raw, formula: { tex: text, isDisplayed } };
}

export const plainText = (spans: readonly Span[]) => spans.map(({ text }) => text).join("");

/** Where a text stands in a document that it is put into. */
export type Place = Pick<Manuscript, "after" | "before">;

const NO_TEXT = (file: string) =>
  `${file} is no plain text, so nothing was written. The first file that is named holds the text of the new document. ` +
  "A Word file is changed with replace_text.cjs, and make_docx.cjs takes one behind --template, for the look of the new one.";

const NO_HEADING_OF_CONTENTS =
  'Nothing was written: "<!-- contents -->" needs a heading right above it, or one in the head, such as "contents: Contents".';

/** `isPart` tells whether the text is part of a document with headings of its own. It keeps its levels there. */
export async function readManuscript(
  file: string,
  cwd: string,
  isPart?: (place: Place) => Promise<boolean>,
): Promise<Manuscript> {
  const text = await readText(file);
  if (!isPlainText(text)) throw refusal("INVALID_INPUT", NO_TEXT(file));
  return manuscriptOf(text.replaceAll("\r\n", "\n"), file, cwd, isPart);
}

/** Of its size, with room for the indent of a list. */
const UNDERSCORE_WIDTH = 0.6;

/** A row to fill in, `| Name | | Class | |`, is a table also without the line of dashes below it. "|x| = |y|" is none. */
const withDashes = (text: string): string => {
  const [row = "", ...others] = text.trimEnd().split("\n");
  if (![row, ...others].every((line) => /^\| .* \|$/.test(line.trim()))) return text;
  return [row, row.trim().slice(1).replace(/[^|]+/g, "---"), ...others].join("\n");
};

/** Lines that are set in below one go on with it, whether or not "|" or ">" announces them. */
const SETTING = /^(\w+):[ \t]*(["']?)(.*?)\2[ \t]*((?:\n[ \t]+\S.*)*)$/gm;

const settingOf = ([, name = "", , first = "", others = ""]: RegExpExecArray): [string, string] => {
  const lines = [others && /^[|>][-+]?$/.test(first) ? "" : first, ...others.split("\n")];
  return [
    name,
    lines
      .map((line) => line.trim())
      .filter(Boolean)
      .join("\n"),
  ];
};

/** `file` is where it comes from. */
export async function manuscriptOf(
  text: string,
  file: string,
  cwd: string,
  isPart: (place: Place) => Promise<boolean> = async () => false,
): Promise<Manuscript> {
  const [head = "", lines = ""] = /^---\n(.*?)\n---(?:\n|$)/s.exec(text) ?? [];
  const given = Object.fromEntries(Array.from(lines.matchAll(SETTING), settingOf));
  const settings = checked(
    {
      ...(given.style === "book" && ofBook(text.slice(head.length))),
      ...(given.style === "公文" && { accent: "000000" }),
      ...given,
    },
    settingsSchema,
    file,
  );
  const isOfficial = settings.style === "公文";
  const [short, long] = inPoints(settings.paper ?? PAPERS[isOfficial ? "A4" : usualPaper()]);
  // On a small paper, such as a label, half of the width is left for the text.
  const usualMargin = Math.min(isOfficial ? 2.7 : 2.4, short / POINTS_PER_CM / 4);
  const { size = isOfficial ? 16 : 10.5, margin = usualMargin } = settings;
  const [width, height] = settings.orientation === "portrait" ? [short, long] : [long, short];
  const page = { width, height, margin: margin * POINTS_PER_CM };
  const tokens = markdown.lexer(text.slice(head.length));
  const headSpans = {
    title: withReadings(settings.title, size * TYPE_SCALE.title),
    subtitle: withReadings(settings.subtitle, size * TYPE_SCALE.subtitle),
  };
  settings.title = plainText(headSpans.title);
  settings.subtitle = plainText(headSpans.subtitle);
  markdown.walkTokens(tokens, (token) => {
    if (token.type === "pictureLine") Object.assign(token, { type: "paragraph" });
    if (token.type === "ruby") Object.assign(token, { size: Math.round(size) });
    const blank = token.type === "hr" && blankLineOf(token.raw);
    if (blank)
      Object.assign(token, { type: "paragraph", tokens: [{ type: "text", raw: blank, text: blank }] });
    const rowOf = { table: escapeFormulaPipes, paragraph: withDashes }[token.type];
    const row = rowOf?.(token.raw) ?? token.raw;
    if (row !== token.raw) Object.assign(token, markdown.lexer(row)[0]);
  });
  const firstNote = numberFootnotes(tokens);
  const pictures: [name: string, picture: Picture][] = [];
  // Asked for at once, wherever they stand, since one look at all photos tells how their words lie.
  const loaded = new Map<string, Promise<Picture>>();
  markdown.walkTokens(tokens, (token) => {
    const { type, href = "" } = token as Tokens.Generic;
    if (type === "image" && !loaded.has(href)) loaded.set(href, loadPicture(href, file, cwd));
  });
  // Whoever shows one that can't be read learns it there.
  await Promise.allSettled(loaded.values());
  const read = await blocksOf(tokens, async (name, isInk) => {
    const whole = await (loaded.get(name) ?? loadPicture(name, file, cwd));
    const picture = isInk ? await inkAlone(whole, name) : whole;
    pictures.push([name, picture]);
    return picture;
  });
  const blocks = fittedToPage(
    read.map((block) => withoutFalseHeader(block, settings)),
    { ...settings, size, page },
  );
  const place = blocks.findIndex(({ kind }) => kind === "contents");
  const above = blocks[place - 1];
  // Among the headings of the text, that of the contents would list itself.
  if (above?.kind === "heading" && ["", plainText(above.spans)].includes(settings.contents)) {
    settings.contents = plainText(above.spans);
    blocks.splice(place - 1, 1);
  }
  if (place >= 0 && !settings.contents) throw refusal("INVALID_INPUT", NO_HEADING_OF_CONTENTS);

  // A document that begins with its only first-level heading has its title there.
  const levels = () => blocks.flatMap((block) => (block.kind === "heading" ? block.level : []));
  const hasNoTitle = settings.title === NO_TITLE;
  const keepsLevels = hasNoTitle || !levels().length || (await isPart(settings));
  if (hasNoTitle) settings.title = "";
  const [first] = blocks;
  const isTitle =
    !keepsLevels &&
    first?.kind === "heading" &&
    first.level === 1 &&
    levels().lastIndexOf(1) === 0 &&
    footnotesIn([first]).length === 0;
  const isTitleFromHeading = isTitle && [plainText(first.spans), ""].includes(settings.title);
  if (isTitleFromHeading) {
    settings.title = plainText(first.spans);
    headSpans.title = first.spans.map(({ text, colour, reading }) => ({
      text,
      ...(colour && { colour }),
      ...(reading && { reading: { ...reading, size: Math.round(size * TYPE_SCALE.title) } }),
    }));
    settings.titleAlign ??= first.align;
    blocks.shift();
  }
  const byline = [settings.author, settings.date].filter(Boolean).join("  ·  ");
  const raise = keepsLevels ? 0 : Math.min(...levels()) - 1;
  const words = [
    ...[settings.title, settings.subtitle, byline, settings.footer],
    ...[...blocks.map(wordsOf), ...footnotesIn(blocks).map(plainText)],
  ].join("\n\n");
  return {
    ...settings,
    warning: {
      ...warningOf(tokens),
      ...toldChanges(pictures),
    },
    size,
    named: new Set(Object.keys(given)),
    blocks: withLinesBelowPictures(withPicturesInText(blocks, settings, words)).map((block) =>
      block.kind === "heading" ? { ...block, level: block.level - raise } : block,
    ),
    text: words,
    byline,
    firstNote,
    headSpans,
    isTitleFromHeading,
    page,
  };
}

/**
 * A picture without a caption stands where the text around it does, as a signature above its name. In the middle are figures, also
 * with a caption that is a line of text, what has no text beside it, and the pictures of a Chinese text, unless a line beside them is
 * on the right.
 */
function withPicturesInText(
  blocks: readonly Block[],
  { title, titleAlign, style }: Pick<Manuscript, "title" | "titleAlign" | "style">,
  text: string,
): readonly Block[] {
  if (style !== "plain") return blocks;
  const start = isMostlyChinese(text) ? "center" : directionOfLines(text) === "rtl" ? "right" : "left";
  const isOther = ({ kind }: Block) => kind !== "picture";
  const sideOf = (block: Block | undefined) => (block && "align" in block ? block.align : undefined);
  return blocks.map((block, index) => {
    if (block.kind !== "picture" || block.caption || block.align) return block;
    const above = blocks.slice(0, index).findLast(isOther);
    const below = blocks.slice(index + 1).find(isOther);
    const isAlone = [above, below].every((one) => !one || one.kind === "pageBreak");
    const words = below?.kind === "paragraph" ? plainText(below.spans) : "";
    if ((isAlone && (above || !title)) || captionIn(words)?.[2]) return block;
    const ofName = words && !isCutLine(words) ? sideOf(below) : undefined;
    return { ...block, align: ofName ?? (above ? sideOf(above) : titleAlign) ?? start };
  });
}

/** What a picture in the middle shows is told in the middle, too: a caption, or words right below it that are no sentence. */
function withLinesBelowPictures(blocks: readonly Block[]): readonly Block[] {
  return blocks.map((block, index) => {
    const above = blocks[index - 1];
    if (block.kind !== "paragraph" || block.align || above?.kind !== "picture") return block;
    if (above.caption || (above.align ?? "center") !== "center") return block;
    const words = plainText(block.spans);
    const isOfText = block.isGoingOn || block.itemLevel !== undefined;
    const [, label = "", number] = captionIn(words) ?? [];
    const isCaption =
      number && (!isOfText || NAME_OF_FIGURE.test(label)) && blocks[index + 1]?.kind !== "table";
    return isCaption || (block.isOfPicture && !isOfText && !SENTENCE_END.test(words))
      ? { ...block, align: "center" }
      : block;
  });
}

/** A line of the head is no Markdown: only its pinyin is read. */
function withReadings(line: string, size: number): Span[] {
  return line.split(/(<ruby\b.*?<\/ruby\s*>)/i).flatMap((text, index) => {
    if (index % 2 === 0) return text ? [{ text }] : [];
    const tokens = markdown.Lexer.lexInline(text, markdown.defaults);
    for (const token of tokens) Object.assign(token, { size: Math.round(size) });
    return spansOf(tokens);
  });
}

function warningOf(tokens: Token[]): Manuscript["warning"] {
  const [tags, pictures]: [string[], string[]] = [[], []];
  markdown.walkTokens(tokens, (token) => {
    if (token.type === "html") tags.push(...(plainText(spansOf([token])).match(/<[a-z][^<>]*>/gi) ?? []));
    if (token.type === "oldPicture") pictures.push(token.raw);
    const [name] = token.type === "paragraph" ? (NAME_ALONE.exec(token.raw) ?? []) : [];
    if (name) pictures.push(name.trim());
  });
  return {
    ...(tags.length > 0 && { tagsShownAsText: distinct(tags) }),
    ...(pictures.length > 0 && { picturesShownAsText: distinct(pictures) }),
  };
}

/** More is a year. */
const MOST_NOTES = 999;

/**
 * Gives each mark its number, in the order of the text, and its note. What has no counterpart stays text. Answers the first
 * number: that of a single page from a longer text may be 38.
 */
function numberFootnotes(tokens: Token[]): number {
  const marks: Tokens.Generic[] = [];
  const notes: Tokens.Generic[] = [];
  markdown.walkTokens(tokens, (token) => {
    if (token.type === "footnoteMark") marks.push(token);
    if (token.type === "footnote") notes.push(token);
  });
  const noteOf = (mark: Tokens.Generic) => notes.find(({ label }) => label === mark.label);
  const used = new Set(marks.map(noteOf));
  const noted = marks.filter(noteOf);
  const written = Number(noted[0]?.label);
  const isInOrder = noted.every(({ label }, index) => label === String(written + index));
  const first = isInOrder && written > 0 && written <= MOST_NOTES ? written : 1;
  for (const [index, mark] of noted.entries())
    Object.assign(mark, { text: String(first + index), footnote: spansOf(noteOf(mark)?.note) });
  for (const note of notes) if (!used.has(note)) Object.assign(note, { type: "text", text: note.raw.trim() });
  return first;
}

const footnotesIn = (blocks: readonly Block[]) =>
  blocks.flatMap(spansIn).flatMap(({ footnote }) => (footnote ? [footnote] : []));

/** For a document that cannot hold footnotes: they stand at the end of the text. */
export function withEndnotes(manuscript: Manuscript): Manuscript {
  const notes = footnotesIn(manuscript.blocks);
  if (!notes.length) return manuscript;
  const marksOnly = (spans: readonly Span[]) => spans.map(({ footnote: _, ...span }) => span);
  const blocks = manuscript.blocks.map((block): Block => {
    if (block.kind === "table") return { ...block, rows: block.rows.map((row) => row.map(marksOnly)) };
    return "spans" in block ? { ...block, spans: marksOnly(block.spans) } : block;
  });
  const atEnd = notes.map((spans, index): Block => {
    const number: Span = { text: String(manuscript.firstNote + index), script: "sup" };
    return { kind: "paragraph", spans: [number, { text: " " }, ...spans] };
  });
  return { ...manuscript, blocks: [...blocks, { kind: "rule" }, ...atEnd] };
}

function spansIn(block: Block): readonly Span[] {
  if (block.kind === "table") return block.rows.flat(2);
  return "spans" in block ? block.spans : [];
}

export const wordsOf = (block: Block) =>
  block.kind === "table" ? block.rows.flat().map(plainText).join("\n") : plainText(spansIn(block));

/** Each paragraph and each row of a table, as `linesOfFile` reads them in a document. */
export function linesOfManuscript({ title, subtitle, byline, blocks }: Manuscript): string[] {
  const lineOf = (spans: readonly Span[]) =>
    plainText(spans.filter(({ footnote }) => !footnote)).replaceAll("\n", "");
  const rowsIn = (block: Block) =>
    block.kind === "table" ? block.rows.map((row) => row.map(lineOf).join(" | ")) : [lineOf(spansIn(block))];
  const head = [title, subtitle, byline].map((text) => lineOf([{ text }]));
  return [...head, ...blocks.flatMap(rowsIn), ...footnotesIn(blocks).map(lineOf)];
}

/** What only the Word writer can set. */
export const needsWord = ({ blocks, headSpans, style, contents, columns, tables, ...others }: Manuscript) =>
  style !== "plain" ||
  columns > 1 ||
  contents !== "" ||
  others.lineSpacing !== undefined ||
  others.headingFont !== undefined ||
  others.headingSizes.length > 0 ||
  tables === "three-line" ||
  [...headSpans.title, ...headSpans.subtitle].some(({ reading }) => reading) ||
  blocks.some((block) =>
    spansIn(block).some(({ formula, picture, reading }) => formula || picture || reading),
  );

/** A paper sets its tables in smaller letters. */
export const tableScale = ({ tables }: Pick<Manuscript, "tables">): number =>
  tables === "three-line" ? TYPE_SCALE.small : 1;

/** Whether all lines of its cells are drawn. */
export const isRuled = (
  { hasHeader, isGrid, isForm }: TableBlock,
  { tables, style }: Pick<Manuscript, "tables" | "style">,
) => isGrid || (hasHeader && (style === "公文" || (tables ? tables === "ruled" : isForm)));

/**
 * The blocks that stay on the page of the next one for a picture: the text above it, with the question that this belongs to, or
 * the picture itself above its name. A text right below a table may be the note on that.
 */
export function blocksKeptAtPictures(blocks: readonly Block[]): ReadonlySet<Block> {
  const found = new Set<Block>();
  for (const [index, picture] of blocks.entries()) {
    if (picture.kind !== "picture") continue;
    if (namesPictureAbove(blocks, index + 1)) found.add(picture);
    for (let place = index - 1; place >= 0; place -= 1) {
      const block = blocks[place];
      if (block?.kind !== "paragraph" && block?.kind !== "item") break;
      if (block.kind === "paragraph" && blocks[place - 1]?.kind === "table") break;
      if (namesPictureAbove(blocks, place)) break;
      found.add(block);
      if (block.kind === "item" || block.itemLevel === undefined) break;
    }
  }
  return found;
}

/** Among pictures and texts on one side, the first tells whether the texts stand below their pictures. */
function namesPictureAbove(blocks: readonly Block[], place: number): boolean {
  const [picture, text] = blocks.slice(place - 1, place + 1);
  if (text?.kind !== "paragraph" || picture?.kind !== "picture" || picture.caption) return false;
  if (text.isOfPicture || captionIn(plainText(text.spans))?.[2]) return true;
  const isAmongThem = (block: Block) =>
    block.kind === "picture" || (block.kind === "paragraph" && block.align === text.align);
  const above = blocks.slice(0, place);
  return above[above.findLastIndex((block) => !isAmongThem(block)) + 1]?.kind === "picture";
}

type LoadPicture = (name: string, isInk?: boolean) => Promise<Picture>;

const CAN_BE_ALIGNED = ["heading", "paragraph", "quote", "picture"];

/** What has a colour of its own keeps it. */
function withLook(block: Block, look: Omit<Span, "text">): Block {
  const dressed = (spans: readonly Span[]) => spans.map((span) => ({ ...look, ...span }));
  if (block.kind === "table") return { ...block, rows: block.rows.map((row) => row.map(dressed)) };
  return "spans" in block ? { ...block, spans: dressed(block.spans) } : block;
}

/** In pixels, of which an inch has 96. */
const UNITS = { px: 1, pt: 96 / 72, cm: 96 / 2.54, mm: 96 / 25.4, in: 96 };

async function pictureOf({ href, width = "", isInk }: Tokens.Generic, load: LoadPicture): Promise<Picture> {
  const picture = await load(href, isInk);
  const [, number, unit = "px"] = /^([\d.]+)\s*(px|pt|cm|mm|in)?$/i.exec(width.trim()) ?? [];
  const wanted = Number(number) * UNITS[unit.toLowerCase() as keyof typeof UNITS];
  if (!(wanted > 0)) return picture;
  return { ...picture, width: wanted, height: (picture.height * wanted) / picture.width, isSized: true };
}

async function blocksOf(tokens: readonly Token[], load: LoadPicture, listLevel = 0): Promise<Block[]> {
  const lists = (tokens as readonly MarkedToken[]).map(async (token, index): Promise<Block[]> => {
    const formula = formulaOf(token);
    if (formula) return [{ kind: "paragraph", spans: [formula] }];
    const { type, align, look, tokens: inner = [] } = token as Tokens.Generic;
    if (type === "aligned")
      return (await blocksOf(inner, load))
        .map((block) => withLook(block, look))
        .map((block) =>
          !align || "align" in block || !CAN_BE_ALIGNED.includes(block.kind) ? block : { ...block, align },
        );
    switch (token.type) {
      case "heading":
        return [{ kind: "heading", level: token.depth, spans: spansOf(token.tokens) }];
      case "paragraph":
      case "text": {
        const read = await paragraphOf(token.tokens ?? [token], load);
        const blocks = isRightBelowPicture(tokens, index) ? read.map(ofPicture) : read;
        return isBelowItem(tokens, index) ? blocks.map((block) => goingOn(block, listLevel)) : blocks;
      }
      case "blockquote":
        return (await blocksOf(token.tokens, load)).map((block) => {
          // "1. The authors write …" reads as an entry of a list.
          if (block.kind === "item") return { ...block, isQuoted: true };
          return block.kind === "paragraph" ? { ...block, kind: "quote" } : block;
        });
      case "code":
        return [{ kind: "code", spans: [{ text: token.text, code: true }] }];
      case "list":
        return itemsOf(token, load, listLevel + Number(isLetteredBelowItem(tokens, index)));
      case "table":
        return [await tableOf(token, load, commentsAbove(tokens, index))];
      case "hr":
        return [{ kind: "rule" }];
      case "html":
        if (/^\s*<!--\s*pagebreak\s*-->\s*$/i.test(token.text)) return [{ kind: "pageBreak" }];
        if (/^\s*<!--\s*contents\s*-->\s*$/i.test(token.text)) return [{ kind: "contents" }];
        return paragraphOf([{ ...token, text: token.text.trim() }], load);
      default:
        return [];
    }
  });
  return (await Promise.all(lists)).flat();
}

/** One with a size has a line of its own, also where the words go on without an empty line. */
const isRightBelowPicture = (tokens: readonly Token[], index: number): boolean =>
  /^<img\b[^\n]*\n$/i.test(tokens[index - 1]?.raw ?? "");

const ofPicture = (block: Block, place: number): Block =>
  block.kind === "paragraph" && place === 0 ? { ...block, isOfPicture: true } : block;

const isSetIn = ({ type, raw }: Token) => type === "paragraph" && /^ {2,3}\S/.test(raw);

/** Below "10." a text belongs to the item from four spaces on. Whoever gives it three, as below "9.", means the same. */
function isBelowItem(tokens: readonly Token[], index: number): boolean {
  const [token, before] = [tokens[index], tokens.slice(0, index)];
  if (!token || !isSetIn(token)) return false;
  return before.findLast((each) => each.type !== "space" && !isSetIn(each))?.type === "list";
}

/** Also where nobody has set them in, "(a)" and "(b)" belong to the number right above them. */
function isLetteredBelowItem(tokens: readonly Token[], index: number): boolean {
  const above: LetteredList | Token | undefined = tokens
    .slice(0, index)
    .findLast(({ type }) => type !== "space");
  return "first" in (tokens[index] ?? {}) && above?.type === "list" && !("first" in above);
}

const goingOn = (block: Block, itemLevel: number): Block =>
  block.kind === "paragraph" || block.kind === "picture" ? { itemLevel, ...block } : block;

/** Pictures on a line of their own stand between the lines around it, in their order. Of others, some follow the text. */
async function paragraphOf(tokens: readonly Token[], load: LoadPicture): Promise<Block[]> {
  const parts: Token[][] = [[]];
  for (let from = 0; from < tokens.length; ) {
    const isOfLine = (token: Token) => isShown(token) || /^[ \t]+$/.test(token.raw);
    const end = tokens.findIndex((token, index) => index >= from && !isOfLine(token));
    const line = tokens.slice(from, end < 0 ? undefined : end);
    const to = from + Math.max(1, line.length);
    const [before, after] = [tokens[from - 1], tokens[to]];
    const begins = !before || before.type === "br" || /\n\s*$/.test(before.raw);
    const ends = !after || after.type === "br" || /^\s*\n/.test(after.raw);
    if (line.some(isShown) && begins && ends) parts.push(line, []);
    else parts.at(-1)?.push(...tokens.slice(from, to));
    from = to;
  }
  const blocks: Block[] = [];
  const [beginsInWords = false, endsInWords = false] = [parts[0], parts.at(-1)].map((part) =>
    part?.some(({ raw }) => raw.trim()),
  );
  for (const [index, part] of parts.entries()) {
    const isLine = index % 2 === 1;
    // The line ends beside a picture belong to neither text.
    const inWords = isLine ? new Set() : picturesAmongWords(part);
    for (const token of part)
      if (inWords.has(token)) Object.assign(token, { picture: await pictureOf(token, load) });
    const words = isLine ? [] : part.filter((token) => token.type !== "image" || inWords.has(token));
    const spans = spansOf(words).map((span, place, { length }) => {
      const text = index > 0 && place === 0 ? span.text.replace(/^\n/, "") : span.text;
      const isEnd = index < parts.length - 1 && place === length - 1;
      return { ...span, text: isEnd ? text.replace(/\n$/, "") : text };
    });
    // Lines of `<br>` alone leave room, such as for an answer by hand.
    if (/[^ \t]/.test(plainText(spans)))
      blocks.push({
        ...{ kind: "paragraph", spans },
        ...(index > 0 && endsInWords && { isOfPicture: true, isGoingOn: beginsInWords }),
      });
    let before: PictureBlock | null = null;
    for (const token of part as readonly MarkedToken[])
      if (token.type === "image" && !inWords.has(token)) {
        const spans = spansOf(token.tokens);
        const caption = plainText(spans);
        const isBeside: boolean = isLine && before?.caption === "" && !caption;
        const picture = await pictureOf(token, load);
        const block: PictureBlock = { kind: "picture", picture, caption, spans, isBeside };
        blocks.push(block);
        before = block;
      } else if (isLine && isShown(token)) {
        before = null;
        blocks.push({ kind: "paragraph", spans: spansOf([token]) });
      }
  }
  return blocks;
}

/** As in "- □ Tomatoes". One of several is a choice, and one in a sum is to be filled in. */
const TYPED_BOX = /^([□☐☑])\s+(?=[\p{L}\p{N}][^□☐☑]*$)/u;

async function itemsOf(list: LetteredList, load: LoadPicture, level: number): Promise<Block[]> {
  const blocks: Block[] = [];
  for (const [index, item] of list.items.entries()) {
    const inner = await blocksOf(item.tokens, load, level + 1);
    // Its number stands beside words, also where a picture comes first.
    const first = inner.find(({ kind }) => kind !== "picture");
    const words = first?.kind === "paragraph" ? first.spans : [];
    const number = list.ordered ? Number(list.start || 1) + index : null;
    const [start = "", box] = (!item.task && TYPED_BOX.exec(plainText(words))) || [];
    blocks.push(
      {
        kind: "item",
        spans: words.map((span, place) => (place ? span : { ...span, text: span.text.slice(start.length) })),
        level,
        number,
        ...(list.first && { first: list.first }),
        isFirst: index === 0,
        isDone: item.task || box ? item.checked === true || box === "☑" : null,
      },
      ...inner.filter((block) => !words.length || block !== first).map((block) => goingOn(block, level)),
    );
  }
  return blocks;
}

interface TableComments {
  readonly widths: readonly number[];
  readonly isGrid: boolean;
  readonly isForm: boolean;
  readonly rowHeight: number;
}

/** `<!-- widths: 1 2 2 -->`, `<!-- rows: 1.5 cm -->`, `<!-- grid -->` and `<!-- form -->` stand above their table. */
function commentsAbove(tokens: readonly Token[], index: number): TableComments {
  const start = tokens.findLastIndex(({ type }, at) => at < index && type !== "space" && type !== "html") + 1;
  const comments = tokens.slice(start, index).map(({ raw }) => raw);
  const [, widths = ""] = /<!--\s*widths:([\d.,\s]+)-->/i.exec(comments.join("")) ?? [];
  return {
    widths: widths.split(/[,\s]+/).flatMap((width) => Number(width) || []),
    isGrid: /<!--\s*grid\s*-->/i.test(comments.join("")),
    isForm: /<!--\s*form\s*-->/i.test(comments.join("")),
    rowHeight:
      Number(/<!--\s*rows:\s*([\d.]+)\s*(?:cm)?\s*-->/i.exec(comments.join(""))?.[1] ?? 0) * POINTS_PER_CM,
  };
}

async function tableOf(
  { header, rows: body, align }: Tokens.Table,
  load: LoadPicture,
  { widths, isGrid, isForm, rowHeight }: TableComments,
): Promise<TableBlock> {
  if (widths.length && widths.length !== header.length)
    throw refusal(
      "INVALID_INPUT",
      `Nothing was written: "widths" has ${widths.length} numbers, and the table below it ${header.length} columns.`,
    );
  for (const token of [header, ...body].flat().flatMap(({ tokens }) => tokens))
    if (token.type === "image") Object.assign(token, { picture: await pictureOf(token, load) });
  const isFirstFilled = header.some(({ text }) => text.trim()) || !body.length;
  const rows = (isFirstFilled ? [header, ...body] : body).map((row) =>
    row.map((cell) => spansOf(cell.tokens)),
  );
  const hasHeader = isFirstFilled && !isGrid && (!isForm || isHeadOfForm(rows[0]));
  const texts = rows.map((row) => row.map(plainText));
  const isCalendar = isCalendarOf(texts);
  const columns = align.map((given, index) => {
    const isFigures =
      hasHeader && !isCalendar && isFigureColumn(texts.slice(1).map((row) => row[index] ?? ""));
    return {
      share: 0,
      // The first column names the rows, of which a single one needs no name.
      align: given ?? (isFigures && (index > 0 || body.length === 1) ? "right" : "left"),
      isAligned: Boolean(given),
      width: widths[index] ?? (isGrid ? 1 : null),
    };
  });
  return {
    kind: "table",
    rows,
    hasHeader,
    isGrid: isGrid || (isForm && !hasHeader),
    isForm: !isGrid && (isForm || isFormOf(rows)),
    isCalendar,
    columns,
    scale: 1,
    padding: 0,
    rowHeight,
  };
}

/** Its rows are alike, unless the first is in bold, or has nothing above the names of the others. */
function isHeadOfForm([corner = [], ...others]: TableBlock["rows"][number] = []): boolean {
  if (others.some(isToWriteIn)) return false;
  return isToWriteIn(corner) || [corner, ...others].flat().every(({ bold }) => bold);
}

/** Where only its empty cells say that it is a form, the head's `tables` may say otherwise. */
function withoutFalseHeader(block: Block, settings: Pick<Manuscript, "tables" | "style">): Block {
  const isField =
    block.kind === "table" &&
    block.hasHeader &&
    isRuled(block, settings) &&
    beginsAsForm(textsToWriteIn(block.rows));
  return isField ? { ...block, hasHeader: false, isGrid: true } : block;
}

/** Also one with an underscored line. */
export const isToWriteIn = (cell: readonly Span[]) =>
  !cell.some(({ picture }) => picture) && !/[^\s_]/.test(plainText(cell));

/** In points. Its texts may need more. A row that stands alone is headed by none. */
export const leastRowHeight = (
  { rowHeight, hasHeader, rows }: TableBlock,
  row: number,
  isWrittenIn: boolean,
): number =>
  rowHeight && !(hasHeader && row === 0 && rows.length > 1)
    ? rowHeight
    : isWrittenIn
      ? WRITTEN_ROW_POINTS
      : 0;

const DAY = /^(\d{1,2})[.日]?(?!\S)/;

/** Its fields begin with days, which are no amounts: in some rows five of them count on, and each time others. */
function isCalendarOf(rows: readonly (readonly string[])[]): boolean {
  const firstDays = rows.map((row) => {
    const days = row.map((text) => Number(DAY.exec(text.trim())?.[1]));
    return days.find((first, at) => [1, 2, 3, 4].every((step) => days[at + step] === first + step));
  });
  return new Set(firstDays.filter(Boolean)).size > 2;
}

const textsToWriteIn = (rows: TableBlock["rows"]) =>
  rows.map((row) => row.map((cell) => (isToWriteIn(cell) ? plainText(cell) : "filled")));

/** A table without a word below its header or beside its rows' names tells nothing. */
function isFormOf(rows: TableBlock["rows"]): boolean {
  const answers = answersIn(rows);
  return beginsAsForm(textsToWriteIn(rows)) || (answers.length > 0 && answers.every(isToWriteIn));
}

const FRACTION = /\\[dt]?frac\s*\{([^{}]*)\}\s*\{([^{}]*)\}/g;
/** Of its letters' size. Signs such as "+" have room on both sides. */
const FORMULA_LETTER_WIDTH = 0.6;

/** About as many as it shows side by side. */
function lettersAcross(tex: string): number {
  const plain = tex
    .replace(/\\(?:left|right|displaystyle|,|;|!|quad)/g, "")
    .replace(/[_^]\{([^{}]*)\}/g, "$1");
  const flat = plain.replace(FRACTION, (_, above: string, below: string) =>
    lettersAcross(above) > lettersAcross(below) ? above : below,
  );
  if (flat !== tex) return lettersAcross(flat);
  return flat
    .replace(/\\[a-z]+/gi, "x")
    .replace(/[{}\s]/g, "")
    .replace(/[=+<>-]/g, "$&  ").length;
}

/** Of a photo without a size. Smaller, it shows no damage or face. */
const PICTURE_POINTS = 5 * POINTS_PER_CM;

/** All on the line that begins with the picture at this place. */
export function picturesOnLine(blocks: readonly Block[], place: number): PictureBlock[] {
  const next = blocks.findIndex((one, index) => index > place && !(one.kind === "picture" && one.isBeside));
  return blocks.slice(place, next < 0 ? undefined : next).filter((one) => one.kind === "picture");
}

/**
 * In points. They are set in as the list item that they belong to, and share the line. Where they would be too small for that, they
 * go on below.
 */
export function roomOfPictures(
  [first, ...others]: readonly PictureBlock[],
  manuscript: Pick<Manuscript, "page" | "columns" | "size">,
): { indent: number; mostOf: (picture: Picture) => number } {
  const { align = "center", itemLevel = -1, caption } = first ?? {};
  const indent = align === "center" || caption ? 0 : listIndentOf(manuscript.size) * (itemLevel + 1);
  const width = textWidthOf(manuscript) - indent;
  const shared = (width - others.length * manuscript.size) / (others.length + 1);
  const most = Math.min(width, Math.max(shared, PICTURE_POINTS));
  return { indent, mostOf: ({ isSized }) => (isSized ? width : most) };
}

/** What a line cannot break: a picture, and a formula, which LibreOffice cuts off at the column's end. */
function unbrokenPoints({ picture, formula }: Span, size: number): number {
  if (picture) {
    const points = picture.width / UNITS.pt;
    return picture.isSized ? points : Math.min(points, PICTURE_POINTS);
  }
  return formula ? lettersAcross(formula.tex) * FORMULA_LETTER_WIDTH * size : 0;
}

interface TableToFit {
  readonly texts: readonly (readonly string[])[];
  readonly room: Parameters<typeof narrowedTable>[1];
  /** Of each column for what cannot break, as a part of the width. */
  readonly needs: readonly number[];
  /** A photo can be smaller, and a formula can't. */
  readonly canGiveWay: boolean;
}

/** What such columns get together. */
const [MOST_GIVEN, LEAST_GIVEN] = [0.8, 0.5];

/**
 * What cannot break gets its room first. The other columns share the rest like a table of their own, so that a photo parts no
 * date beside it. Where their letters would be small for that, the photo is.
 */
function fittedColumns(
  table: TableToFit,
  isGiven: readonly boolean[] = [],
  most = MOST_GIVEN,
): Pick<TableBlock, "scale" | "padding"> & { readonly shares: readonly number[] } {
  const { texts, room, needs, canGiveWay } = table;
  const ofGiven = needs.reduce((sum, need, column) => sum + (isGiven[column] ? need : 0), 0);
  const others = texts.map((row) => row.filter((_, column) => !isGiven[column]));
  const hasOthers = Boolean(others[0]?.length);
  const taken = Math.min(ofGiven, hasOthers ? most : 1);
  const left = { ...room, width: room.width * (1 - taken) };
  const fit = hasOthers ? narrowedTable(others, left) : null;
  const { scale, padding } = fit ?? { scale: 1, padding: room.padding };
  if (taken > LEAST_GIVEN && canGiveWay && scale < 1)
    return fittedColumns(table, isGiven, Math.max(LEAST_GIVEN, 1 - (1 - taken) / scale));
  const ofOthers = columnShares(others, { ...left, letters: room.letters * scale, padding });
  const shares = needs.map((need, column) =>
    isGiven[column] ? (need * taken) / ofGiven : (ofOthers.shift() ?? 0) * (1 - taken),
  );
  const isShort = shares.map((share, column) => isGiven[column] || (needs[column] ?? 0) > share);
  // One that had just enough may have lost room to its neighbour.
  if (isShort.some((short, column) => short && !isGiven[column])) return fittedColumns(table, isShort, most);
  return { shares, scale, padding };
}

const AS_WIDE_AS_A_PICTURE = "x".repeat(8);
/** Its name doesn't tell how long the text will be. */
const PLACE_TO_FILL = /\{\{[^{}]*\}\}/g;
const USUAL_ENTRY = "1,000.00";

/** All with the same header, or else with the same first word or any time there, such as those of the days in a diary. */
function kindOf({ rows, hasHeader }: TableBlock): string {
  const [first = []] = rows.map((row) => row.map(plainText));
  const start = hasHeader ? "" : first[0]?.replace(/\d+/g, "0");
  return JSON.stringify([hasHeader, first.length, start || first]);
}

function withFittedLine(block: Block, acrossPage: number): Block {
  if (!("spans" in block)) return block;
  const [span, ...others] = block.spans;
  const wholeLine = span?.wholeLine ?? span?.text ?? "";
  const text = wholeLine.slice(0, acrossPage);
  const isLine = /^[_ ]+$/.test(wholeLine) && !others.length;
  return isLine && text !== span?.text ? { ...block, spans: [{ ...span, text, wholeLine }] } : block;
}

/** What all tables of one kind have in common. These are the rows of all of them. */
function fitOfKind(
  { hasHeader, columns }: TableBlock,
  rows: TableBlock["rows"],
  { size, width, tables }: Pick<Manuscript, "size" | "tables"> & { readonly width: number },
) {
  const textsWith = (place: string) =>
    rows.map((row) =>
      row.map((spans) =>
        spans.some(({ picture, oldPicture }) => picture || oldPicture)
          ? AS_WIDE_AS_A_PICTURE
          : plainText(spans).replace(PLACE_TO_FILL, place),
      ),
    );
  const texts = textsWith(USUAL_ENTRY);
  const padding = CELL_PADDING_POINTS.across;
  const usual = hasHeader ? tableScale({ tables }) : 1;
  const largest = { letters: size * usual, width, padding };
  const room = { ...largest, letters: lettersForNames(texts, largest) };
  const needs = columns.map((_, column) => {
    const spans = rows.flatMap((row) => row[column] ?? []);
    const widest = Math.max(0, ...spans.map((span) => unbrokenPoints(span, size)));
    return widest && (widest + 2 * room.padding + 1) / width;
  });
  const canGiveWay = !rows.flat(2).some(({ formula }) => formula);
  const { shares, ...fit } = fittedColumns({ texts, room, needs, canGiveWay });
  const scale = usual * (room.letters / largest.letters) * fit.scale;
  return {
    texts: textsWith(""),
    shares,
    scale,
    room: { ...room, letters: size * scale, padding: fit.padding },
  };
}

/**
 * Lines to write on end with the page's text, and tables have their columns' parts of the width, which depend on how many letters
 * fit across the page. Those of one kind have the same.
 */
export const fittedToPage = (
  blocks: readonly Block[],
  { size, page, columns, tables }: Pick<Manuscript, "size" | "page" | "columns" | "tables">,
): Block[] => {
  const width = textWidthOf({ page, columns });
  const acrossPage = Math.floor(width / (UNDERSCORE_WIDTH * size));
  const rowsOfKinds = new Map<string, TableBlock["rows"]>();
  for (const block of blocks)
    if (block.kind === "table")
      rowsOfKinds.set(kindOf(block), [...(rowsOfKinds.get(kindOf(block)) ?? []), ...block.rows]);
  const fits = new Map<string, ReturnType<typeof fitOfKind>>();
  return blocks.map((block) => {
    if (block.kind !== "table") {
      const line = withFittedLine(block, acrossPage);
      return "spans" in line ? { ...line, spans: withPicturesFitted(line.spans, width, size) } : line;
    }
    const kind = kindOf(block);
    const fit = fits.get(kind) ?? fitOfKind(block, rowsOfKinds.get(kind) ?? [], { size, width, tables });
    fits.set(kind, fit);
    const { texts, shares, scale, room } = fit;
    const whole = block.columns.reduce((sum, column) => sum + (column.width ?? 0), 0);
    const given = block.columns.map((column) => (column.width ?? 0) / whole);
    const set = whole ? withWordsWhole(given, texts, room) : shares;
    return {
      ...block,
      scale,
      padding: room.padding,
      columns: block.columns.map((column, index) => ({
        ...column,
        share: set[index] ?? 0,
      })),
    };
  });
};

const html = new DOMParser({ onError: () => undefined });

/** With the characters that it names as HTML does, such as `&nbsp;`. */
const shownText = (text: string): string =>
  text.replace(/&#?\w{2,32};/g, (name) => {
    const known = decodeXml(name);
    if (known !== name || name.startsWith("&#")) return known;
    return html.parseFromString(`<p>${name}</p>`, "text/html").documentElement?.textContent ?? name;
  });

/** What a tag makes of the words up to its end. */
const TAG_MARKS = new Map<string, Omit<Span, "text">>([
  ["sup", { script: "sup" }],
  ["sub", { script: "sub" }],
  ["b", { bold: true }],
  ["strong", { bold: true }],
  ["i", { italic: true }],
  ["em", { italic: true }],
  ["s", { strike: true }],
  ["del", { strike: true }],
]);
/** They have a look only where they name one. */
const STYLED_TAGS = ["span", "font"];

/** Undefined for what stays text. An end needs no look: the words behind it are as those before its start. */
function tagOf(
  token: MarkedToken,
): { readonly name: string; readonly look?: Omit<Span, "text"> } | undefined {
  const [tag = "", end, written = ""] =
    (token.type === "html" && /^<(\/?)(\w+)(?:\s[^<>]*)?>$/.exec(token.text)) || [];
  const name = written.toLowerCase();
  if (end) return TAG_MARKS.has(name) || STYLED_TAGS.includes(name) ? { name } : undefined;
  const look = (tag.length === name.length + 2 && TAG_MARKS.get(name)) || lookOfTag(tag);
  return look ? { name, look } : undefined;
}

function spansOf(tokens: readonly Token[], outerMarks: Omit<Span, "text"> = {}): Span[] {
  let marks = outerMarks;
  const open: { readonly name: string; readonly before: Omit<Span, "text"> }[] = [];
  return (tokens as readonly MarkedToken[]).flatMap((token): Span[] => {
    const tag = tagOf(token);
    if (tag?.look) {
      open.push({ name: tag.name, before: marks });
      marks = { ...marks, ...tag.look };
    } else if (tag) {
      const start = open.findLastIndex(({ name }) => name === tag.name);
      marks = open.splice(start < 0 ? open.length : start)[0]?.before ?? marks;
    }
    if (tag) return [];
    const shown = (text: string) => (marks.script ? withMinus(text) : text);
    const formula = formulaOf(token);
    if (formula) return [{ ...formula, ...(marks.colour && { colour: marks.colour }) }];
    const { footnote, picture, oldPicture, text, parts, size } = token as Tokens.Generic;
    if (parts)
      return (parts as string[]).map(shownText).flatMap((part, index, { [index + 1]: above = "" }) => {
        if (index % 2 || !part) return [];
        return [{ ...marks, text: part, ...(above && { reading: { text: above, size } }) }];
      });
    if (footnote) return [{ text, script: "sup", footnote }];
    if (picture) return [{ text: "", picture }];
    if (oldPicture) return [{ text, oldPicture }];
    switch (token.type) {
      case "strong":
        return spansOf(token.tokens, { ...marks, bold: true });
      case "em":
        return spansOf(token.tokens, { ...marks, italic: true });
      case "del":
        return spansOf(token.tokens, { ...marks, strike: true });
      case "link":
        return spansOf(token.tokens, { ...marks, link: token.href });
      case "codespan":
        return [{ ...marks, code: true, text: token.text }];
      case "br":
        return [{ text: "\n" }];
      case "html":
        return [{ ...marks, text: token.text.replace(/<br\s*\/?>/gi, "\n").replace(/<!--.*?-->\n?/gs, "") }];
      default:
        return [{ ...marks, text: "text" in token ? shown(shownText(token.text)) : "" }];
    }
  });
}
