import type { Document, Element } from "@xmldom/xmldom";
import { directionOfFirstWord } from "../../../shared/text-direction/index.ts";
import { numberAsCode, withPlainDigits } from "../../../shared/values/index.ts";
import { COLOURS, hasReversedLetter, hidesBlack, isDark } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import {
  DAY_MS,
  DAY_SECONDS,
  dayIn,
  FIRST_DAY,
  momentIn,
  shownDay,
  showsDays,
  showsTime,
  timeNumber,
} from "./times.ts";

export const DAY_AND_TIME = "yyyy-mm-dd hh:mm";

/** The names under which a caller asks for the usual ones. Any other is an Excel format by itself. */
export const NUMBER_FORMATS: Readonly<Record<string, string>> = {
  text: "@",
  integer: "#,##0",
  year: "0",
  decimal: "#,##0.00",
  percent: "0.0%",
  date: "yyyy-mm-dd",
  datetime: DAY_AND_TIME,
};

const BUILT_IN_NUMBERS = new Map([
  ["1", "0"],
  ["2", "0.00"],
  ["3", "#,##0"],
  ["4", "#,##0.00"],
  ["9", "0%"],
  ["10", "0.00%"],
]);
const BUILT_IN_TIMES = new Map([18, 19, 20, 21, 45, 46, 47].map((id) => [id, "h:mm"])).set(22, "yyyy h:mm");

/** 27 to 36 and 50 to 58 are dates in Chinese, Japanese and Korean editions. */
const isBuiltInDate = (id: number) =>
  (id >= 14 && id <= 17) || (id >= 27 && id <= 36) || (id >= 50 && id <= 58);
const FIRST_OWN_FORMAT = 164;

/** They have the currency of whoever opens the file, and no code. */
const isBuiltInMoney = (id: number) => (id >= 5 && id <= 8) || id === 42 || id === 44;

/** What stands beside a figure, such as "€" or "kg". */
const UNIT = /\[\$([^\]-]+)[^\]]*\]|"([^"]*\p{L}[^"]*)"|(\p{Sc})/u;

/** What a cell's figure is, by its number format. */
export interface Figure {
  /** Beside those that formats tell: a quotient of like amounts, a number within a formula, and words. */
  readonly kind: "number" | "share" | "amount" | "day" | "time" | "ratio" | "typed" | "text";
  /** Of an amount. */
  readonly unit?: string;
  /** As many decimals are shown. Without it, all that there are. */
  readonly places?: number;
  /** One that shows it. */
  readonly style?: string;
  /** Of one that is typed. */
  readonly value?: number;
}

const placesIn = (code: string) => /\.([0#?]+)/.exec(code)?.[1]?.length ?? 0;
/** Thousands and fractions are shorter than the number itself. */
const IN_OTHER_UNITS = /[#0],+(?![#0?,])|\/|E[+-]/;
/** Less is what programs leave behind when they reckon, such as 0.30000000000000004. */
const LEAST_ROUNDED = 1e-9;
/** Whether a cell of that number format shows fewer decimals than the number has. */
export function isRoundedIn(format: string, value: number): boolean {
  const [code = ""] = format.split(";");
  if (!/[0#?]/.test(code) || showsDays(code) || showsTime(code) || IN_OTHER_UNITS.test(code)) return false;
  const shown = code.includes("%") ? 100 * value : value;
  const rest = Math.abs(shown - Number(shown.toFixed(placesIn(code))));
  return rest > LEAST_ROUNDED * Math.max(1, Math.abs(shown));
}

/** Not for a colour of a theme, which is not known here. */
const isLight = (colour: string) => /^[\da-f]{6}$/i.test(colour) && !isDark(colour);

/** Of its letters' size. */
const HEIGHT_OF_LINE = 1.2;
const USUAL_POINTS = 11;

/** How a workbook's cells look. Each cell names one of these styles by its number. */
export class CellStyles {
  readonly #epoch: number;
  readonly #firstDay: number;
  readonly #cellStyles: Element | undefined;
  readonly #styles: Element[];
  /** The number format of each style, where it is not built in. */
  readonly #formats: string[];
  readonly #ownFormats: Element[];
  readonly #fonts: Element[];
  readonly #made = new Map<string, string>();
  /** The numbers of new ones, by their colours. */
  readonly #fills = new Map<string, string>();
  /** By fill and font. */
  readonly #paints = new Map<string, string>();
  /** By the fill's number. */
  readonly #fillColours = new Map<string, string>();
  /** By style. */
  readonly #looksBesideLines = new Map<string, string>();
  #hasMarks: boolean | undefined;

  private constructor(book: Document, styles: Document | null) {
    const [properties] = elementsIn(book, "workbookPr");
    // Days are counted from 1900, or from 1904 in workbooks of old Macs. The year 1900 has a day too many.
    const isFrom1904 = /^(?:1|true)$/.test(properties?.getAttribute("date1904") ?? "");
    this.#epoch = isFrom1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30);
    this.#firstDay = isFrom1904 ? this.#epoch : FIRST_DAY;
    this.#ownFormats = styles ? elementsIn(styles, "numFmt") : [];
    const [fonts] = styles ? elementsIn(styles, "fonts") : [];
    this.#fonts = fonts ? elementsIn(fonts, "font") : [];
    const codes = new Map(
      this.#ownFormats.map((one) => [one.getAttribute("numFmtId"), one.getAttribute("formatCode") ?? ""]),
    );
    this.#cellStyles = styles ? elementsIn(styles, "cellXfs")[0] : undefined;
    this.#styles = this.#cellStyles ? elementsIn(this.#cellStyles, "xf") : [];
    this.#formats = this.#styles.map((one) => {
      const id = one.getAttribute("numFmtId");
      return codes.get(id) ?? BUILT_IN_TIMES.get(Number(id)) ?? (isBuiltInDate(Number(id)) ? "yyyy" : "");
    });
  }

  static async of(workbook: OfficePackage): Promise<CellStyles> {
    const styles = workbook.has("xl/styles.xml") ? await workbook.part("xl/styles.xml") : null;
    return new CellStyles(await workbook.part("xl/workbook.xml"), styles);
  }

  /**
   * The number that a cell of that style shows as this text, such as a date 2026-11-30 or a code 0012. As a text, a code
   * would not be found among the others. Null for another text or style.
   */
  shownNumber(text: string, style: string | undefined): number | null {
    const format = this.#formats[Number(style ?? 0)] ?? "";
    const moment = showsDays(format) ? momentIn(text) : null;
    if (moment && !this.isTooEarly(moment.day))
      return (Date.parse(moment.day) - this.#epoch) / DAY_MS + moment.time;
    if (showsTime(format)) return timeNumber(text);
    const plain = withPlainDigits(text);
    const code = Number(plain.replace(/\D/g, ""));
    return plain && numberAsCode(code, format) === plain ? code : null;
  }

  isTooEarly = (text: string): boolean => Date.parse(dayIn(text) ?? "") < this.#firstDay;

  /** As other days look in that style. */
  earlyDay = (day: string, style: string | undefined): string =>
    shownDay(day, this.#formats[Number(style ?? 0)] ?? "") ?? day;

  /** Of a number, as "1775-05-03". */
  dayOf = (value: string): string =>
    new Date(this.#epoch + Math.floor(Number(value)) * DAY_MS).toISOString().slice(0, 10);

  /** Of a number, as "2027-04-09" or "2027-04-09 14:30". */
  momentOf = (value: string): string =>
    new Date(this.#epoch + Math.round(Number(value) * DAY_SECONDS) * 1000)
      .toISOString()
      .slice(0, 16)
      .replace("T", " ")
      .replace(" 00:00", "");

  isOfDays = (style: string | undefined): boolean => showsDays(this.#formats[Number(style ?? 0)] ?? "");

  /** Those that show a date or a time. */
  ofMoments = (): ReadonlySet<string> =>
    new Set(
      this.#formats.flatMap((format, style) => (showsDays(format) || showsTime(format) ? String(style) : [])),
    );

  /** Those in which Excel shows "########" for a number below zero. Where days are counted from 1904, there are none. */
  hidingNegatives = (): ReadonlySet<string> =>
    this.#epoch < FIRST_DAY ? this.ofMoments() : new Set<string>();

  /** Or shows a long text whole in another way. */
  wraps(style: string | undefined): boolean {
    const one = this.#styles[Number(style ?? 0)];
    const [alignment] = one ? elementsIn(one, "alignment") : [];
    return ["wrapText", "shrinkToFit"].some((name) =>
      /^(?:1|true)$/.test(alignment?.getAttribute(name) ?? ""),
    );
  }

  /** In points. */
  heightOfLine(style: string | undefined): number {
    const font = this.#fonts[Number(this.#styles[Number(style ?? 0)]?.getAttribute("fontId"))];
    const [size] = font ? elementsIn(font, "sz") : [];
    return HEIGHT_OF_LINE * Number(size?.getAttribute("val") ?? USUAL_POINTS);
  }

  /** Of its letters, as a part of the usual one, by whose digits columns are measured. */
  sizeOf = (style: string | undefined): number => this.heightOfLine(style) / this.heightOfLine("0");

  /** In a locked sheet, only cells that somebody has set free are there to be changed. */
  isLocked(style: string | undefined): boolean {
    const one = this.#styles[Number(style ?? 0)];
    const [protection] = one ? elementsIn(one, "protection") : [];
    return !/^(?:0|false)$/.test(protection?.getAttribute("locked") ?? "");
  }

  /** Such a figure never shows as "###". */
  fitsNarrowColumn(style: string | undefined): boolean {
    const one = this.#styles[Number(style ?? 0)];
    const [alignment] = one ? elementsIn(one, "alignment") : [];
    return ["shrinkToFit", "textRotation"].some(
      (name) => !/^(?:0|false)?$/.test(alignment?.getAttribute(name) ?? ""),
    );
  }

  typeface(style: string | undefined): string | null {
    const font = this.#fonts[Number(this.#styles[Number(style ?? 0)]?.getAttribute("fontId"))];
    const [name] = font ? elementsIn(font, "name") : [];
    return name?.getAttribute("val") ?? null;
  }

  isBold(style: string | undefined): boolean {
    const font = this.#fonts[Number(this.#styles[Number(style ?? 0)]?.getAttribute("fontId"))];
    const [bold] = font ? elementsIn(font, "b") : [];
    return bold !== undefined && !/^(?:0|false)$/.test(bold.getAttribute("val") ?? "");
  }

  /** The same for cells that show their figures alike, whatever their colour and borders. */
  kindOf(style: string | undefined): string {
    const one = this.#styles[Number(style ?? 0)];
    return `${one?.getAttribute("numFmtId")} ${one?.getAttribute("fontId")}`;
  }

  /** As Excel writes it. */
  numberFormat(style: string | undefined): string {
    const id = this.#styles[Number(style ?? 0)]?.getAttribute("numFmtId") ?? "";
    const own = this.#ownFormats.find((one) => one.getAttribute("numFmtId") === id);
    return own?.getAttribute("formatCode") ?? BUILT_IN_NUMBERS.get(id) ?? "General";
  }

  /** What a cell shows for a number. Empty where that adapts to the column, as without a number format. */
  shownText(value: number, style: string | undefined): string {
    const { kind, unit = "", places } = this.figureOf(style);
    const code = this.numberFormat(style);
    if (kind === "day") {
      const ofDay = code === "General" ? "yyyy-mm-dd" : code;
      return shownDay(this.dayOf(String(value)), ofDay) ?? ofDay.replace(/\[[^\]]*\]|;.*|["\\]/g, "");
    }
    if (places === undefined || IN_OTHER_UNITS.test(code)) return "";
    const figure = (kind === "share" ? 100 * value : value).toFixed(places);
    const grouped = code.includes(",") ? figure.replace(/\B(?<!\..*)(?=(?:\d{3})+(?!\d))/g, ",") : figure;
    return grouped + unit + (kind === "share" ? "%" : "");
  }

  figureOf(style = "0"): Figure {
    const format = this.#formats[Number(style)] ?? "";
    if (showsDays(format)) return { kind: "day", style };
    if (showsTime(format)) return { kind: "time", style };
    const [code = ""] = this.numberFormat(style).split(";");
    if (code.includes("%")) return { kind: "share", style };
    const isMoney = isBuiltInMoney(Number(this.#styles[Number(style)]?.getAttribute("numFmtId")));
    const [, sign, words, plainSign] = UNIT.exec(code) ?? [];
    const unit = (sign ?? words ?? plainSign ?? (isMoney ? "¤" : "")).trim();
    const places = /[0#?]/.test(code) ? placesIn(code) : undefined;
    const figure = { style, ...(places !== undefined && { places }) };
    return unit ? { kind: "amount", unit, ...figure } : { kind: "number", ...figure };
  }

  /** LibreOffice saves the plain format as one of the workbook's own. */
  #isPlain = (style: string | undefined): boolean =>
    this.#styles[Number(style ?? 0)]?.getAttribute("numFmtId") === "0" ||
    this.#formats[Number(style ?? 0)] === "General";

  /** Plain, or with marks between thousands where other figures have them. */
  ofCounts(): string | undefined {
    this.#hasMarks ??= this.#styles.some((_, style) => this.numberFormat(String(style)).includes("#,##0"));
    return this.#hasMarks ? this.withFormat("0", "#,##0", "3") : "0";
  }

  takesDays = (style: string | undefined): boolean => this.#isPlain(style) || this.isOfDays(style);

  /** As when a person types a date or a time into a cell without a number format. */
  styleFor(text: string, style: string | undefined): string | undefined {
    if (!this.#isPlain(style) || this.isTooEarly(text)) return style;
    if (dayIn(text) === text) return this.#asDay(style);
    if (momentIn(text)) return this.withFormat(style, DAY_AND_TIME);
    const time = timeNumber(text);
    return time === null ? style : this.withFormat(style, time < 1 ? "h:mm" : "[h]:mm");
  }

  /** As the workbook's other days look. */
  #asDay(style: string | undefined): string | undefined {
    const known = this.#formats.findIndex((format) => showsDays(format) && !showsTime(format));
    const id = this.#styles[known]?.getAttribute("numFmtId");
    return this.withFormat(style, this.#formats[known] ?? "yyyy-mm-dd", id);
  }

  /** The style that looks like the given one, but for its number format. */
  withFormat(
    style: string | undefined,
    code: string,
    id: string | null | undefined = undefined,
  ): string | undefined {
    return this.#variant(style, code, (copy) => {
      copy.setAttribute("numFmtId", id ?? this.#formatNumber(code));
      copy.setAttribute("applyNumberFormat", "1");
      return code;
    });
  }

  /** The style that looks like the first one, but shows its figures as the second one does. */
  withFormatOf(style: string | undefined, other = "0"): string | undefined {
    const id = this.#styles[Number(other)]?.getAttribute("numFmtId") ?? "0";
    return this.#variant(style, `figures as ${id}`, (copy) => {
      copy.setAttribute("numFmtId", id);
      copy.setAttribute("applyNumberFormat", "1");
      return this.#formats[Number(other)] ?? "";
    });
  }

  /** The same for cells with the same colours and typeface. */
  coloursOf(style: string | undefined): string {
    const one = this.#styles[Number(style ?? 0)];
    return `${one?.getAttribute("fillId") ?? 0} ${one?.getAttribute("fontId") ?? 0}`;
  }

  /** The style that looks like the first one, but in the colours and the typeface of the second one. */
  withColoursOf(style: string | undefined, other: string | undefined): string | undefined {
    const colours = this.coloursOf(other);
    if (this.coloursOf(style) === colours) return style;
    return this.#variant(style, `colours ${colours}`, (copy) => {
      const [fill = "0", font = "0"] = colours.split(" ");
      copy.setAttribute("fillId", fill);
      copy.setAttribute("applyFill", "1");
      copy.setAttribute("fontId", font);
      copy.setAttribute("applyFont", "1");
      return this.#formats[Number(style ?? 0)] ?? "";
    });
  }

  /** The same for cells that differ in their lines alone. */
  lookBesideLines(style = "0"): string {
    const known = this.#looksBesideLines.get(style);
    if (known !== undefined) return known;
    const one = this.#styles[Number(style)];
    const parts = ["alignment", "protection"].map((name) => String((one && elementsIn(one, name)[0]) ?? ""));
    const look = [one?.getAttribute("numFmtId") ?? 0, this.coloursOf(style), ...parts].join(" ");
    this.#looksBesideLines.set(style, look);
    return look;
  }

  /** The style that looks like the first one, but has the lines of the second one, where it has any. */
  withLinesOf(style: string | undefined, other: string): string | undefined {
    const linesOf = (one = "0") => this.#styles[Number(one)]?.getAttribute("borderId") ?? "0";
    const id = linesOf(other);
    if (id === linesOf(style)) return style;
    const [list] = this.#cellStyles ? elementsIn(this.#cellStyles.parentNode as Element, "borders") : [];
    const lines = list && elementsIn(list, "border")[Number(id)];
    if (!/\sstyle="(?!none")/.test(String(lines ?? ""))) return style;
    return this.#variant(style, `lines ${id}`, (copy) => {
      copy.setAttribute("borderId", id);
      copy.setAttribute("applyBorder", "1");
      return this.#formats[Number(style ?? 0)] ?? "";
    });
  }

  /** Of a cell and the next one. */
  hasLineBetween(one: string | undefined, next: string | undefined): boolean {
    const [list] = this.#cellStyles ? elementsIn(this.#cellStyles.parentNode as Element, "borders") : [];
    const borders = list ? elementsIn(list, "border") : [];
    return [one, next].some((style, index) => {
      const border = borders[Number(this.#styles[Number(style ?? 0)]?.getAttribute("borderId"))];
      const [line] = border ? elementsIn(border, index ? "left" : "right") : [];
      return !["", "none"].includes(line?.getAttribute("style") ?? "");
    });
  }

  /** The colours of its ground and its text. Empty for the plain ones. */
  paintOf(style: string | undefined): string {
    const colours = this.coloursOf(style);
    const known = this.#paints.get(colours);
    if (known !== undefined) return known;
    const [fill = "0", font = "0"] = colours.split(" ");
    const [own, plain] = [font, "0"].map((one) => {
      const element = this.#fonts[Number(one)];
      return String((element && elementsIn(element, "color")[0]) ?? "");
    });
    const paint = (fill === "0" ? "" : fill) + (own === plain ? "" : own);
    this.#paints.set(colours, paint);
    return paint;
  }

  /** The style that looks like the given one, but in plain colours: without its dark ground, a white text would be lost. */
  unpainted(style: string | undefined): string | undefined {
    if (!this.paintOf(style)) return style;
    return this.#variant(style, "unpainted", (copy) => {
      copy.setAttribute("fillId", "0");
      this.#setLetters(copy, null);
      return this.#formats[Number(style ?? 0)] ?? "";
    });
  }

  /** In that colour, or in the usual one. */
  #setLetters(copy: Element, colour: string | null): void {
    const font = this.#fonts[Number(copy.getAttribute("fontId"))];
    const list = font?.parentNode as Element | undefined;
    if (!font || !list || (!colour && !elementsIn(font, "color").length)) return;
    const other = font.cloneNode(true) as Element;
    for (const one of elementsIn(other, "color")) other.removeChild(one);
    if (colour) {
      const own = elementLike(other, "color");
      own.setAttribute("rgb", `FF${colour}`);
      other.appendChild(own);
    }
    list.appendChild(other);
    copy.setAttribute("fontId", String(this.#fonts.push(other) - 1));
    list.setAttribute("count", String(this.#fonts.length));
  }

  /** The style whose colours most of these have. Of several, the plain one, or else the last. */
  usualColours(styles: readonly (string | undefined)[]): string {
    const byColours = new Map<string, { readonly first: string; count: number }>();
    for (const style of styles) {
      const colours = this.coloursOf(style);
      const alike = byColours.get(colours) ?? { first: style ?? "0", count: 0 };
      alike.count += 1;
      byColours.set(colours, alike);
    }
    const most = Math.max(...[...byColours.values()].map(({ count }) => count));
    const usual = [...byColours].filter(([, { count }]) => count === most);
    const [, found] = usual.find(([colours]) => colours === this.coloursOf("0")) ?? usual.at(-1) ?? [];
    return found?.first ?? "0";
  }

  /** The style that looks like the given one, but sets a long text in several lines. */
  wrapping(style: string | undefined): string | undefined {
    return this.wraps(style) ? style : this.#aligned(style, "wrapText", "1");
  }

  /** The style that looks like the given one, but reads a text from the right unless it says itself how. */
  fromRight(style: string | undefined): string | undefined {
    const { order } = this.#sideOf(style);
    // LibreOffice takes no heed of what the first style says.
    return order === 1 || (order && Number(style ?? 0)) ? style : this.#aligned(style, "readingOrder", "2");
  }

  /** The same for a text without Arabic letters, which LibreOffice draws from the left whatever its style says. */
  figuresFromRight = (style: string | undefined): string | undefined =>
    this.#sideOf(style).order === 1 ? style : this.withFormat(style, '"\u202b"@"\u202c"');

  /** The same with each text read from the left, where it also begins. */
  fromLeft = (style: string | undefined): string | undefined => this.#read(style, 1, "left");

  /** For a sheet from the right, where the texts around it begin there. */
  fromLeftOnRight = (style: string | undefined): string | undefined => this.#read(style, 1, "right");

  /** Also where the style was made for another text. */
  fromRightAnyway = (style: string | undefined): string | undefined => this.#read(style, 2, "right");

  notFromLeft = (style: string | undefined): string | undefined =>
    this.#sideOf(style).order === 1 ? this.fromRightAnyway(style) : style;

  notFromRight = (style: string | undefined): string | undefined =>
    this.#sideOf(style).order === 2 ? this.fromLeftOnRight(style) : style;

  #read(style: string | undefined, wanted: 1 | 2, side: "left" | "right"): string | undefined {
    const { horizontal, order } = this.#sideOf(style);
    const read = order === wanted ? style : this.#aligned(style, "readingOrder", `${wanted}`);
    return horizontal ? read : this.#aligned(read, "horizontal", side);
  }

  /** From there, a long text runs on over the cells beside it. */
  beginsOnRight(style: string | undefined, text: string): boolean {
    const { horizontal, order } = this.#sideOf(style);
    if (horizontal) return horizontal === "right";
    return order ? order === 2 : directionOfFirstWord(text) === "rtl";
  }

  #sideOf(style: string | undefined) {
    const one = this.#styles[Number(style ?? 0)];
    const [alignment] = one ? elementsIn(one, "alignment") : [];
    const horizontal = alignment?.getAttribute("horizontal") ?? "";
    return {
      horizontal: horizontal === "general" ? "" : horizontal,
      order: Number(alignment?.getAttribute("readingOrder")),
      indent: alignment?.getAttribute("indent") ?? "0",
    };
  }

  /** LibreOffice would set an Arabic unit before its figure. Answers whether there are any. */
  readUnitsFromRight(): boolean {
    const styles = this.#styles.filter((_, index) => hasReversedLetter(this.#formats[index] ?? ""));
    for (const one of styles) {
      const alignment = elementsIn(one, "alignment")[0] ?? elementLike(one, "alignment");
      if (!Number(alignment.getAttribute("readingOrder"))) alignment.setAttribute("readingOrder", "2");
      if (!alignment.parentNode) one.insertBefore(alignment, one.firstChild);
      one.setAttribute("applyAlignment", "1");
    }
    return styles.length > 0;
  }

  /**
   * Where two cells on the right differ only in their number format, LibreOffice sets the second one against its line. So each
   * format gets a black of its own, which nobody can tell from the others. Answers whether any was needed.
   */
  keepFiguresOffLines(): boolean {
    const indented = this.#styles.filter((one) => {
      const [alignment] = elementsIn(one, "alignment");
      return alignment?.getAttribute("horizontal") === "right" && Number(alignment.getAttribute("indent"));
    });
    const formats = [...new Set(indented.map((one) => one.getAttribute("numFmtId")))];
    const made = new Map<string, string>();
    for (const one of indented) {
      const shade = formats.indexOf(one.getAttribute("numFmtId"));
      const key = `${one.getAttribute("fontId")} ${shade}`;
      const font = this.#fonts[Number(one.getAttribute("fontId"))];
      const [colour] = font ? elementsIn(font, "color") : [];
      const isBlack =
        !colour || colour.getAttribute("theme") === "1" || /^FF0{6}$/.test(colour.getAttribute("rgb") ?? "");
      if (!shade || !font || !isBlack) continue;
      if (!made.has(key)) {
        const copy = font.cloneNode(true) as Element;
        for (const own of elementsIn(copy, "color")) copy.removeChild(own);
        const black = elementLike(copy, "color");
        black.setAttribute("rgb", `FF${shade.toString(16).padStart(6, "0")}`);
        copy.appendChild(black);
        font.parentNode?.appendChild(copy);
        made.set(key, String(this.#fonts.push(copy) - 1));
      }
      one.setAttribute("fontId", made.get(key) ?? "");
    }
    return made.size > 0;
  }

  /** The style that looks like the first one, but begins on the side of the second one, unless it stands in the middle. */
  onSideOf(style: string | undefined, other: string | undefined): string | undefined {
    const [own, side] = [style, other].map((one) => this.#sideOf(one));
    if (!side?.horizontal || ["center", side.horizontal].includes(own?.horizontal ?? "")) return style;
    return this.#aligned(this.#aligned(style, "horizontal", side.horizontal), "indent", side.indent);
  }

  /** As in `0 "Pieces"`. */
  hasUnit = (style: string | undefined): boolean =>
    /"[^"]*\p{L}/u.test(this.#formats[Number(style ?? 0)] ?? "");

  #aligned(style: string | undefined, name: string, value: string): string | undefined {
    return this.#variant(style, `${name} ${value}`, (copy) => {
      const alignment = elementsIn(copy, "alignment")[0] ?? elementLike(copy, "alignment");
      alignment.setAttribute(name, value);
      if (!alignment.parentNode) copy.insertBefore(alignment, copy.firstChild);
      copy.setAttribute("applyAlignment", "1");
      return this.#formats[Number(style ?? 0)] ?? "";
    });
  }

  /** The style that looks like the given one of a figure, and begins on the left, as words do. */
  forWords(style: string | undefined): string | undefined {
    if (this.#sideOf(style).horizontal !== "right") return style;
    return this.#aligned(this.#aligned(style, "horizontal", "left"), "indent", "1");
  }

  /** The style for words right behind a figure, which would touch it. */
  apartFromFigure(style: string | undefined): string | undefined {
    const { horizontal, indent } = this.#sideOf(style);
    if (!["", "left"].includes(horizontal) || Number(indent)) return style;
    return this.#aligned(this.#aligned(style, "horizontal", "left"), "indent", "1");
  }

  /** The style of a heading that does not stand below the button of a filter, which covers its right end. */
  besideButton(style: string | undefined): string | undefined {
    return this.#sideOf(style).horizontal === "right" ? this.#aligned(style, "indent", "2") : style;
  }

  /**
   * The style that looks like the given one on another background, such as "FFFF00". Null for none. Letters that would vanish
   * there change too: white ones without their red get the usual colour, and black ones on a dark red get white.
   */
  filled(style: string | undefined, colour: string | null): string | undefined {
    return this.#variant(style, `on ${colour}`, (copy) => {
      const former = this.fillOf(style);
      if (former && !isLight(former) && isLight(colour ?? COLOURS.paper) && this.#hasLightLetters(style))
        this.#setLetters(copy, null);
      else if (colour && this.#takesLightLetters(colour) && !this.#hasLightLetters(style))
        this.#setLetters(copy, COLOURS.paper);
      copy.setAttribute("fillId", colour ? this.#fillNumber(colour) : "0");
      copy.setAttribute("applyFill", "1");
      return this.#formats[Number(style ?? 0)] ?? "";
    });
  }

  /** As other cells of that colour have them, such as the days off of a plan. */
  #takesLightLetters(colour: string): boolean {
    const isAlike = (_: Element, style: number) =>
      this.fillOf(`${style}`) === colour.toUpperCase() && this.#hasLightLetters(`${style}`);
    return hidesBlack(colour) || (isDark(colour) && this.#styles.some(isAlike));
  }

  #hasLightLetters(style: string | undefined): boolean {
    const font = this.#fonts[Number(this.#styles[Number(style ?? 0)]?.getAttribute("fontId"))];
    const [colour] = font ? elementsIn(font, "color") : [];
    // Excel writes the white of its palette as the first colour of the theme.
    return colour?.getAttribute("theme") === "0" || isLight(colour?.getAttribute("rgb")?.slice(-6) ?? "");
  }

  /** The colour of a cell. Empty where it has none. */
  fillOf(style: string | undefined): string {
    const [number = "0"] = this.coloursOf(style).split(" ");
    const known = this.#fillColours.get(number);
    if (known !== undefined) return known;
    const [list] = elementsIn(this.#cellStyles?.parentNode as Element, "fills");
    const fill = list && elementsIn(list, "fill")[Number(number)];
    const [pattern, front] = ["patternFill", "fgColor"].map((name) => fill && elementsIn(fill, name)[0]);
    const isSolid = pattern?.getAttribute("patternType") === "solid";
    const colour = isSolid ? (front?.getAttribute("rgb")?.slice(-6) ?? "a colour of its theme") : "";
    this.#fillColours.set(number, colour);
    return colour;
  }

  #fillNumber(colour: string): string {
    const [list] = elementsIn(this.#cellStyles?.parentNode as Element, "fills");
    if (!list) return "0";
    const known = this.#fills.get(colour);
    if (known) return known;
    const fill = elementLike(list, "fill");
    const pattern = elementLike(list, "patternFill");
    pattern.setAttribute("patternType", "solid");
    const front = elementLike(list, "fgColor");
    front.setAttribute("rgb", `FF${colour.toUpperCase()}`);
    pattern.appendChild(front);
    fill.appendChild(pattern);
    list.appendChild(fill);
    const count = elementsIn(list, "fill").length;
    list.setAttribute("count", String(count));
    this.#fills.set(colour, String(count - 1));
    return String(count - 1);
  }

  /** `change` answers the number format. */
  #variant(style: string | undefined, name: string, change: (copy: Element) => string): string | undefined {
    const key = `${style} ${name}`;
    const known = this.#made.get(key);
    const original = this.#styles[Number(style ?? 0)];
    if (known || !original || !this.#cellStyles) return known ?? style;
    const copy = original.cloneNode(true) as Element;
    const format = change(copy);
    this.#cellStyles.appendChild(copy);
    const made = String(this.#styles.push(copy) - 1);
    this.#formats.push(format);
    this.#cellStyles.setAttribute("count", String(this.#styles.length));
    this.#made.set(key, made);
    return made;
  }

  #formatNumber(code: string): string {
    const known = this.#ownFormats.find((one) => one.getAttribute("formatCode") === code);
    if (known) return known.getAttribute("numFmtId") ?? "0";
    const root = this.#cellStyles?.parentNode as Element;
    let [list] = elementsIn(root, "numFmts");
    if (!list) {
      list = elementLike(root, "numFmts");
      root.insertBefore(list, root.firstChild);
    }
    const numbers = this.#ownFormats.map((one) => Number(one.getAttribute("numFmtId")));
    const id = String(Math.max(FIRST_OWN_FORMAT - 1, ...numbers) + 1);
    const format = elementLike(root, "numFmt");
    format.setAttribute("numFmtId", id);
    format.setAttribute("formatCode", code);
    list.appendChild(format);
    this.#ownFormats.push(format);
    list.setAttribute("count", String(elementsIn(list, "numFmt").length));
    return id;
  }
}
