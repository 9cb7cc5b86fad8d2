/*
 * Turns a Markdown manuscript into a PDF, or refuses it when it needs what only the Word command
 * sets. The command reads and completes the manuscript, hands it with a fresh drawing to the
 * typesetter, and writes the finished bytes. The typesetter walks the blocks once, from top to
 * bottom, and its methods share the drawing's current page, vertical position, font and size.
 * Measuring changes the font too, so each piece is given its own again just before it is written.
 * Room is asked for before a block is drawn, and the footers come last, when the number of pages
 * is known.
 */
import { NUMBER_IN_GROUPS } from "../../web/in-page/whole-numbers.ts";
import { COLOURS, coloursWith, hasChinese } from "../look.ts";
import { officeCommand, refusal, writeMade } from "../office-call.ts";
import { fitInto, type Picture } from "../picture.ts";
import { letterOf } from "../text/lettered-points.ts";
import {
  type Align,
  type Block,
  isRuled,
  isToWriteIn,
  leastRowHeight,
  linesOfManuscript,
  type Manuscript,
  NO_FOOTER,
  needsWord,
  type PictureBlock,
  picturesOnLine,
  plainText,
  readManuscript,
  roomOfPictures,
  type Span,
  type TableBlock,
  withEndnotes,
} from "../text/manuscript.ts";
import { titleScaleOf } from "../text/title-scale.ts";
import {
  BELOW_LIST_SHARE,
  CELL_PADDING_POINTS,
  footerSize,
  headingScale,
  listIndentOf,
  MAX_PICTURE_SHARE,
  TYPE_SCALE,
  WHOLE_TABLE_SHARE,
} from "../text/type-scale.ts";
import { signedWithoutTitle, withSignature } from "../word/end-of-letter.ts";
import { type Drawing, type FontName, finishDrawing, heightAboveBaseLine, startDrawing } from "./drawing.ts";

export const makePdf = officeCommand(["TEXT.md OUTPUT.pdf"], async (call) => {
  const source = call.input();
  const written = withSignature(signedWithoutTitle(await readManuscript(source, call.cwd)));
  const manuscript = withEndnotes(written);
  // Checked before the output is named or a page is begun, so a refusal leaves no file from this
  // command.
  if (needsWord(manuscript))
    throw refusal(
      "NEEDS_WORD",
      "Formulas, columns, pinyin above its characters, pictures in tables or lines, tables of three lines, a spacing of the lines, a table of contents, books and 公文 are set by make_docx. Convert its file with convert_document.",
    );
  const output = call.output(".pdf");
  const { title, author, page, text } = manuscript;
  // Pages stay in memory until the drawing is finished, since the footers go back to each of them.
  // The whole text is passed along for the choice of typefaces.
  const drawing = startDrawing(text, call.env, {
    size: [page.width, page.height],
    margin: page.margin,
    bufferPages: true,
    info: { Title: title, Author: author },
  });
  const pages = new Typesetter(drawing, manuscript).setAll();
  const content = await finishDrawing(drawing);
  // Counted on the manuscript as it was before its endnotes were worked in.
  const lines = linesOfManuscript(written);
  return { ...(await writeMade(output, content, { source, lines })), pages, ...manuscript.warning };
});

/**
 * What a block may ask of its text. What is left out gets its default in #text, such as a scale of
 * 1 and 8 points after it.
 */
interface Setting {
  readonly scale?: number;
  readonly colour?: string;
  readonly bold?: boolean;
  readonly indent?: number;
  readonly after?: number;
  readonly align?: Align | undefined;
}

/**
 * The same with everything worked out in points, as #line needs it for running text and table
 * cells alike.
 */
interface LineSetting extends Pick<Setting, "bold" | "align"> {
  readonly size: number;
  readonly colour: string;
  readonly left: number;
  readonly width: number;
  readonly lineGap?: number;
}

/** Of the room beside a text or a picture, the part that stands before it. */
const BEFORE = { left: 0, center: 0.5, right: 1 } as const;

/** Of a quotation's text. */
const ASIDE_INDENT = 14;
/** For its caption. */
const PICTURE_ROOM = 30;
const SCRIPT_SCALE = 0.65;
/** Below the base line, in parts of the text's size. */
const SUBSCRIPT_DROP = 0.15;

/**
 * One typeface for each piece, and the first mark that applies wins: code before bold, bold before
 * italic. Words that are both bold and italic are therefore set in bold.
 */
const fontOf = ({ code, bold, italic }: Omit<Span, "text">): FontName =>
  (code && "code") || (bold && "bold") || (italic && "italic") || "regular";

/** Sets a manuscript from the top of the first page down. */
class Typesetter {
  readonly #drawing: Drawing;
  readonly #manuscript: Manuscript;
  readonly #colours: ReturnType<typeof coloursWith>;
  readonly #left: number;
  readonly #width: number;
  /** A Chinese typeface brings wide lines of its own. */
  readonly #lineGap: number;

  constructor(drawing: Drawing, manuscript: Manuscript) {
    this.#drawing = drawing;
    this.#manuscript = manuscript;
    this.#colours = coloursWith(manuscript.accent);
    this.#left = manuscript.page.margin;
    this.#width = manuscript.page.width - 2 * manuscript.page.margin;
    // For a text size of 10, this is 1.5 points between lines with Chinese in the text and 3
    // without.
    this.#lineGap = manuscript.size * (hasChinese(manuscript.text) ? 0.15 : 0.3);
  }

  /** Answers the number of pages. */
  setAll(): number {
    const { title, subtitle, headSpans, byline, accent, blocks, titleAlign: align } = this.#manuscript;
    this.#drawing.addPage();
    if (title) {
      // Only a title with a colour of its own is set from its spans. Otherwise its plain text is
      // used, without the marks inside it.
      const isColoured = headSpans.title.some(({ colour }) => colour);
      this.#text(isColoured ? headSpans.title : [{ text: title }], {
        scale: titleScaleOf(this.#manuscript),
        colour: accent,
        bold: true,
        after: 4,
        align,
      });
      // An empty subtitle or byline takes no room, as #text returns before it moves down.
      this.#text([{ text: subtitle }], {
        scale: TYPE_SCALE.subtitle,
        colour: this.#colours.quiet,
        after: 4,
        align,
      });
      this.#text([{ text: byline }], {
        scale: TYPE_SCALE.small,
        colour: this.#colours.quiet,
        after: 4,
        align,
      });
      this.#rule(accent, 1);
      this.#drawing.y += 14;
    }
    blocks.forEach((block, index) => {
      // The first picture of a line draws all that stand beside it, so those are passed over when
      // their turn comes.
      if (block.kind !== "picture") this.#block(block, blocks[index + 1]);
      else if (!block.isBeside) {
        const line = picturesOnLine(blocks, index);
        // What comes before and after the whole line of pictures. If both are missing or page
        // breaks, the pictures have the page to themselves and may fill it down to their caption.
        const around = [blocks[index - 1], blocks[index + line.length]];
        const isAlone = around.every((one) => !one || one.kind === "pageBreak");
        this.#pictures(line, isAlone ? this.#roomAboveCaption(block.spans) : 0);
      }
    });
    return this.#footers();
  }

  #block(block: Exclude<Block, PictureBlock>, next: Block | undefined): void {
    const drawing = this.#drawing;
    const { accent, size } = this.#manuscript;
    // Zero unless a picture or a small table follows. Only then does a paragraph or an item move
    // to a new page together with it.
    const below = this.#heightKeptWhole(next);
    if (below && (block.kind === "paragraph" || block.kind === "item"))
      this.#makeRoomAbove(below, block.spans);
    if (block.kind === "heading") {
      // A heading must not stand alone at the foot of a page. With a text size of 11 it asks for
      // 99 points, and for the height of a following picture or small table besides.
      this.#makeRoom(size * 9 + below);
      // At the top of a page the space above a heading is left out.
      if (drawing.y > this.#manuscript.page.margin) drawing.y += block.level === 1 ? 10 : 5;
      drawing.outline.addItem(plainText(block.spans));
      const colour = block.level < 3 ? accent : this.#colours.text;
      const { align } = block;
      this.#text(block.spans, { scale: headingScale(block.level), colour, bold: true, after: 5, align });
    } else if (block.kind === "item") {
      // Asked for before the position is noted. If the mark itself were to begin a new page, the
      // position kept for the words would belong to the old one.
      this.#makeRoom(size * 3);
      const inset = block.isQuoted ? ASIDE_INDENT : 0;
      // An item of level 0 has its words one step in, one of level 1 two steps. The mark hangs in
      // the step before them.
      const [top, indent] = [drawing.y, listIndentOf(size) * (block.level + 1) + inset];
      const bullet = block.level % 2 ? "–" : "•";
      const markIndent = indent - listIndentOf(size) + 4;
      const colour = block.isQuoted ? this.#colours.quiet : this.#colours.text;
      const { number, first = "" } = block;
      // Without a number there is a bullet. With one, a letter is tried first, and the number with
      // a full stop serves when that gives an empty text.
      const mark = number === null ? bullet : letterOf(first, number) || `${number}.`;
      if (block.isDone !== null) this.#box(block.isDone, this.#left + markIndent);
      else this.#text([{ text: mark }], { indent: markIndent, colour });
      // The mark has moved the position down, so it goes back up for the words to begin on the
      // same line.
      drawing.y = top;
      // An empty item gets a space, since #text writes nothing for empty spans and the next item
      // would move up beside the mark.
      const write = () =>
        this.#text(block.spans.length ? block.spans : [{ text: " " }], { indent, colour, after: 0 });
      if (block.isQuoted) this.#withBar(accent, write);
      else write();
      drawing.y += next?.kind === "item" ? 3 : Math.max(8, size * BELOW_LIST_SHARE);
    } else if (block.kind === "paragraph") {
      // A paragraph within an item lines up with that item's words. Outside of lists the level is
      // -1, which makes the indent 0.
      const { align, itemLevel = -1 } = block;
      this.#text(block.spans, { align, indent: listIndentOf(size) * (itemLevel + 1) });
    } else if (block.kind === "quote" || block.kind === "code")
      this.#aside(block.spans, block.kind === "quote" ? accent : COLOURS.line);
    else if (block.kind === "table") this.#table(block);
    else if (block.kind === "pageBreak") drawing.addPage();
    else {
      this.#rule(COLOURS.line);
      drawing.y += 12;
    }
  }

  #text(
    spans: readonly Span[],
    { scale = 1, colour = this.#colours.text, bold, indent = 0, after = 8, align }: Setting,
  ): void {
    const drawing = this.#drawing;
    // Nothing to write also means no space after it.
    if (!plainText(spans)) return;
    // Room for one line only. A longer text is carried on to the next page by the library.
    this.#makeRoom(this.#manuscript.size * scale * 1.6);
    const size = this.#manuscript.size * scale;
    const place = { left: this.#left + indent, width: this.#width - indent, lineGap: this.#lineGap };
    // The library loses a line's end between two pieces of continued text, so each line is a text of its own.
    for (const line of linesOf(spans)) {
      // Spaces inside numbers are made unbreakable before the line is measured and set, with the
      // size and weight it will have.
      const whole = line.map((span) => this.#withNumbersWhole(span, { ...place, size, bold }));
      this.#line(whole, { ...place, size, colour, bold, align });
    }
    drawing.y += after;
  }

  /** One that is wider than its line would break within a group. */
  #withNumbersWhole(span: Span, { width, size, bold }: Pick<LineSetting, "width" | "size" | "bold">): Span {
    // A number that fits into the line gets no-break spaces and moves to the next line as a whole.
    // A wider one keeps its plain spaces, so that it can still break between its groups.
    const text = span.text.replace(NUMBER_IN_GROUPS, (number) =>
      this.#widthOf([{ ...span, text: number }], size, bold) > width
        ? number
        : number.replaceAll(" ", "\u00a0"),
    );
    return { ...span, text };
  }

  #line(line: readonly Span[], { size, colour, bold, align, left, width, lineGap = 0 }: LineSetting): void {
    const drawing = this.#drawing;
    // The library aligns each piece of a line by itself, so one that does not fit begins on the left.
    const isPieced = align && line.length > 1;
    // A line of one piece is left to the library to align. One of several pieces is measured here,
    // and gets its place from the room that is left.
    const room = isPieced ? width - this.#widthOf(line, size, bold) : 0;
    // With a width of 400 and pieces of 300 in all, a centred line begins 50 points in. Pieces
    // wider than the line give a negative room, which counts as 0.
    const before = Math.max(0, room) * BEFORE[align ?? "left"];
    drawing.x = left + before;
    // A colour of the piece's own comes before that of a link, and that before the colour of the
    // line.
    line.forEach(({ text, link, strike, script, colour: own, ...marks }, index) => {
      drawing
        .font(fontOf({ bold, ...marks }))
        .fontSize(script ? size * SCRIPT_SCALE : size)
        .fillColor(`#${own ?? (link ? this.#manuscript.accent : colour)}`)
        .text(text, {
          width: width - before,
          lineGap,
          align: isPieced ? "left" : align,
          link: link ?? null,
          underline: Boolean(link),
          strike: Boolean(strike),
          // All pieces hang from the top of the line, so a smaller one stands high unless it is let down.
          baseline: script === "sub" ? -heightAboveBaseLine(drawing, size) - size * SUBSCRIPT_DROP : "top",
          continued: index < line.length - 1,
        });
    });
  }

  /**
   * Leaves the drawing with the font and size of the last piece measured, so a caller must set
   * both before it writes.
   */
  #widthOf(line: readonly Span[], size: number, bold = false): number {
    const widths = line.map(({ text, script, ...marks }) =>
      this.#drawing
        .font(fontOf({ bold, ...marks }))
        .fontSize(script ? size * SCRIPT_SCALE : size)
        .widthOfString(text),
    );
    // A hair more, or the last word would go to a line of its own.
    return widths.reduce((sum, width) => sum + width, 1);
  }

  /** Indented, behind a bar. */
  #aside(spans: readonly Span[], colour: string): void {
    // Done before #withBar notes where the bar begins, so that a short rest of the page is not
    // used for the first line.
    this.#makeRoom(this.#manuscript.size * 5);
    this.#withBar(colour, () =>
      this.#text(spans, { indent: ASIDE_INDENT, colour: this.#colours.quiet, after: 0 }),
    );
    this.#drawing.y += 10;
  }

  #withBar(colour: string, write: () => void): void {
    const drawing = this.#drawing;
    // Noted before the words are written, since these move the position and may begin a page.
    const { page, y } = drawing;
    write();
    // A height noted on an earlier page means nothing on this one, so there the bar begins at the
    // margin.
    const top = drawing.page === page ? y : this.#manuscript.page.margin;
    drawing.rect(this.#left, top - 2, 2.5, drawing.y - top).fill(`#${colour}`);
  }

  /** Drawn, since the typefaces of every reader have no such character. It stands on the base line of its words. */
  #box(isTicked: boolean, left: number): void {
    const { size } = this.#manuscript;
    const side = size * 0.75;
    // From the top of the line down to the base line, then up by one side, which puts the lower
    // edge on the base line.
    const top = this.#drawing.y + heightAboveBaseLine(this.#drawing.font("regular"), size) - side;
    // Takes parts of the side, counted from the upper left corner. With a text size of 12 the side
    // is 9, so 0.5 across is 4.5 points.
    const at = (across: number, down: number) => [left + across * side, top + down * side] as const;
    this.#drawing.lineWidth(0.7).rect(...at(0, 0), side, side);
    if (isTicked)
      this.#drawing
        .moveTo(...at(0.2, 0.5))
        .lineTo(...at(0.42, 0.75))
        .lineTo(...at(0.8, 0.25));
    // Box and tick are one path until here, so a single stroke draws both.
    this.#drawing.stroke(`#${this.#colours.text}`);
  }

  /** Of a picture, or a table that is small enough to stand on one page. */
  #heightKeptWhole(block: Block | undefined): number {
    if (block?.kind === "picture") return this.#sizeOf(block.picture).height;
    const height = block?.kind === "table" ? heightOf(this.#rowsOf(block)) : 0;
    // A table above the limit counts as 0, which tells callers that it may be split over pages.
    return height <= WHOLE_TABLE_SHARE * this.#manuscript.page.height ? height : 0;
  }

  /** The text may speak of the picture or the table that follows it. */
  #makeRoomAbove(below: number, spans: readonly Span[]): void {
    const { size, page } = this.#manuscript;
    const drawing = this.#drawing.font("regular").fontSize(size);
    const text = drawing.heightOfString(plainText(spans), { width: this.#width, lineGap: this.#lineGap });
    const height = text + size + below + PICTURE_ROOM;
    // When text and block together exceed a whole page, a new page would not help, so the text
    // stays where it is.
    if (height < page.height - 2 * page.margin) this.#makeRoom(height);
  }

  /** To the foot of the page. */
  #roomAboveCaption(spans: readonly Span[]): number {
    const { size, page } = this.#manuscript;
    const drawing = this.#drawing.font("regular").fontSize(size * TYPE_SCALE.small);
    const caption = drawing.heightOfString(plainText(spans), { width: this.#width, lineGap: this.#lineGap });
    // The caption keeps at least the room that #pictures asks for below a picture. Without this, a
    // picture of full height would be moved to a further page.
    return page.height - page.margin - drawing.y - Math.max(PICTURE_ROOM, caption + 12) - 1;
  }

  #sizeOf(picture: Picture, width = this.#width, most = 0) {
    const { page } = this.#manuscript;
    // The width is at most three quarters of the picture's own number, so 400 gives up to 300
    // points, or less in a narrow line. The height limit is a share of the page, raised by `most`
    // for a picture alone on its page. A picture with a size of its own may take almost the full
    // height.
    return fitInto(
      picture,
      Math.min(picture.width * 0.75, width),
      picture.isSized ? page.height - 2 * page.margin - 40 : Math.max(most, page.height * MAX_PICTURE_SHARE),
    );
  }

  /** Beside each other, as far as there is room. What is alone on its page is as high as that allows. */
  #pictures(line: readonly PictureBlock[], most: number): void {
    const { size } = this.#manuscript;
    // The first picture gives the caption and the alignment for the whole line.
    const { spans = [], align = "center" } = line[0] ?? {};
    const { indent, mostOf } = roomOfPictures(line, this.#manuscript);
    const room = this.#width - indent;
    // Starting at minus one gap leaves gaps only between pictures: two of 100 with a text size of
    // 10 make 210, not 220.
    const widthOf = (row: readonly { readonly width: number }[]) =>
      row.reduce((sum, { width }) => sum + width + size, -size);
    const rows: { data: Buffer; width: number; height: number }[][] = [];
    for (const { picture } of line) {
      const one = { data: picture.data, ...this.#sizeOf(picture, mostOf(picture), most) };
      const row = rows.at(-1);
      // One point of tolerance keeps rounding from breaking a row that just fits. The first
      // picture of a row is placed whatever its width.
      if (row && widthOf([...row, one]) <= room + 1) row.push(one);
      else rows.push([one]);
    }
    for (const row of rows) {
      const height = Math.max(...row.map((one) => one.height));
      this.#makeRoom(height + PICTURE_ROOM);
      // All pictures of a row stand on this line, so lower ones begin further down.
      const foot = this.#drawing.y + height;
      let left = this.#left + (align === "left" ? indent : 0) + (room - widthOf(row)) * BEFORE[align];
      for (const { data, ...box } of row) {
        this.#drawing.image(data, left, foot - box.height, box);
        left += box.width + size;
      }
      this.#drawing.y = foot + 8;
    }
    this.#text(spans, {
      scale: TYPE_SCALE.small,
      colour: this.#colours.quiet,
      align,
      after: 12,
    });
  }

  /**
   * Measures each row without drawing it, and finds where each cell begins. Both the choice of a
   * page and the drawing rest on these heights.
   */
  #rowsOf(table: TableBlock) {
    const { rows, hasHeader, columns, scale, padding: across } = table;
    const hasAllLines = isRuled(table, this.#manuscript);
    const drawing = this.#drawing;
    const { size } = this.#manuscript;
    return rows.map((row, index) => {
      const isHeader = hasHeader && index === 0;
      const isWrittenIn = hasAllLines && !isHeader && row.some(isToWriteIn);
      let left = this.#left;
      const cells = columns.map(({ share, align }, column) => {
        const spans = row[column] ?? [];
        // The width of the words, without the padding at both sides: a quarter of 400 points with
        // a padding of 5 leaves 90.
        const [text, options] = [plainText(spans), { width: share * this.#width - 2 * across, align }];
        // A header is set from its plain text in bold, so links and colours inside it do not show.
        const lines = isHeader ? [[{ text, bold: true }]] : linesOf(spans);
        // Words in bold take the most room.
        const font = fontOf({ bold: lines.flat().some(({ bold }) => bold) });
        drawing.font(font).fontSize(size * scale);
        // A cell without text is measured with a space and so still has the height of a line.
        const height = drawing.heightOfString(text || " ", options);
        // The typeface's own room between lines is measured below the last one too, and would push the words up.
        const lettersHeight = height - drawing.currentLineHeight(true) + drawing.currentLineHeight();
        // Moved on to the next cell here, which is why the cell's own place below takes the share
        // off again.
        left += share * this.#width;
        return { lines, options, height, lettersHeight, left: left - share * this.#width + across };
      });
      return {
        cells,
        isHeader,
        height: Math.max(
          leastRowHeight(table, index, isWrittenIn),
          Math.max(...cells.map(({ height }) => height)) + 2 * CELL_PADDING_POINTS.down,
        ),
      };
    });
  }

  /** The header stands again on each further page. */
  #table(table: TableBlock): void {
    const { hasHeader, isForm, scale, padding: across } = table;
    const hasAllLines = isRuled(table, this.#manuscript);
    const drawing = this.#drawing;
    const { accent, size } = this.#manuscript;
    const measured = this.#rowsOf(table);
    const isCentred = hasHeader || (hasAllLines && isForm);
    // Draws one row at the current position, with the fill first so that the words lie on top of
    // it.
    const draw = ({ cells, isHeader, height }: (typeof measured)[number]) => {
      const { y: top, page } = drawing;
      const isFilled = isHeader && !hasAllLines;
      if (isFilled) drawing.rect(this.#left, top, this.#width, height).fill(`#${accent}`);
      const colour = isFilled ? COLOURS.paper : this.#colours.text;
      for (const { lines, left, options, lettersHeight } of cells) {
        // Each cell starts again from the top of the row. In a centred row of 30 points, letters
        // of 14 begin 8 points down.
        drawing.y = top + (isCentred ? (height - lettersHeight) / 2 : CELL_PADDING_POINTS.down);
        // No gap between lines is passed, since the row was measured without one.
        for (const line of lines) this.#line(line, { ...options, size: size * scale, colour, left });
      }
      // The next row begins below the tallest cell, not below the last one written. If the words
      // ran on to another page, the position there is kept.
      if (drawing.page === page) drawing.y = top + height;
      if (hasAllLines) {
        for (const cell of cells)
          drawing.rect(cell.left - across, top, cell.options.width + 2 * across, height);
        drawing.lineWidth(0.5).stroke(`#${this.#colours.text}`);
      } else if (hasHeader) this.#rule(COLOURS.line);
    };
    // A small table is kept whole. For a taller one the height is 0, and its first three rows stay
    // together instead.
    this.#makeRoom(this.#heightKeptWhole(table) || heightOf(measured.slice(0, 3)));
    for (const row of measured) {
      // The call that makes room must come first in this condition, as it is needed for each row,
      // whether or not a header has to be repeated.
      if (this.#makeRoom(row.height) && measured[0]?.isHeader && !row.isHeader) draw(measured[0]);
      draw(row);
    }
    drawing.y += 12;
  }

  /**
   * Leaves the position as it was, so callers add the space below the line themselves.
   */
  #rule(colour: string, thickness = 0.5): void {
    const { y } = this.#drawing;
    this.#drawing
      .moveTo(this.#left, y)
      .lineTo(this.#left + this.#width, y)
      .lineWidth(thickness)
      .stroke(`#${colour}`);
  }

  /** True when that took a new page. */
  #makeRoom(height: number): boolean {
    const { height: pageHeight, margin } = this.#manuscript.page;
    // On a page 842 high with a margin of 50, the limit is 792: from 700, a block of 90 stays and
    // one of 100 moves. At the top of a page nothing moves, or a block taller than a page would
    // leave an empty one behind.
    const isFull = this.#drawing.y > margin && this.#drawing.y + height > pageHeight - margin;
    if (isFull) this.#drawing.addPage();
    return isFull;
  }

  #footers(): number {
    const drawing = this.#drawing;
    const { title, footer = title, size, page } = this.#manuscript;
    // Counts right only after all blocks are set and while the pages are still held in memory.
    const { count } = drawing.bufferedPageRange();
    if (footer === NO_FOOTER) return count;
    // Inside the lower margin: with a height of 842 and a margin of 60, the footer begins at 803.
    const top = page.height - page.margin * 0.65;
    for (let index = 0; index < count; index++) {
      drawing.switchToPage(index);
      // With a height of its own, text below the margin starts no new page.
      const box = { height: size * 1.5, ellipsis: true };
      drawing.font("regular").fontSize(footerSize(size)).fillColor(`#${this.#colours.quiet}`);
      // Line breaks become spaces to keep the footer on one line, and 85 percent of the width
      // leaves the right end to the page number.
      drawing.text(footer.replaceAll("\n", " "), this.#left, top, { ...box, width: this.#width * 0.85 });
      drawing.text(`${index + 1} / ${count}`, this.#left, top, {
        ...box,
        width: this.#width,
        align: "right",
      });
    }
    return count;
  }
}

const heightOf = (rows: readonly { readonly height: number }[]) =>
  rows.reduce((sum, { height }) => sum + height, 0);

/**
 * Cuts spans at their line breaks, and each part keeps the marks of its span. A bold "a\nb"
 * becomes two lines with one bold piece each.
 */
function linesOf(spans: readonly Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const span of spans)
    span.text.split("\n").forEach((text, index) => {
      if (index) lines.push([]);
      // An empty part adds no piece. A line left without any gets a space at the end, as does one
      // that ends in raised or lowered text.
      if (text) lines.at(-1)?.push({ ...span, text });
    });
  // The last piece gives the line its height.
  return lines.map((line) => (line.length && !line.at(-1)?.script ? line : [...line, { text: " " }]));
}
