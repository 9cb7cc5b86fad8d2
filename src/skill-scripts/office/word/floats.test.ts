/*
 * Builds small Word files with a floating figure and a separate floating label under it, runs the
 * commands that join, print, make or change documents, and checks where both shapes end up. A
 * builder makes the old file with the docx library and then patches its XML, since the label goes
 * in as raw markup. Each test writes that file into a scratch folder, runs a command there and
 * opens the result again. The placing tests mostly share one reader, which turns the shapes of a
 * paragraph into a few rounded distances, so a correct place reads as zeros.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  HorizontalPositionAlign,
  HorizontalPositionRelativeFrom,
  ImageRun,
  Packer,
  Paragraph,
  TextRun,
  TextWrappingType,
  VerticalPositionRelativeFrom,
} from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { replaceText } from "../templates/replace-text.ts";
import { joinDocuments } from "./join-documents.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Word stores drawing positions in EMU, 914400 to the inch, while pages are measured in twips,
 * 1440 to the inch: 914400 / 1440 = 635. Lengths here are kept in twips and multiplied by this on
 * the way into a drawing.
 */
const UNITS = 635;
/**
 * Twips in a pixel at 96 to the inch, since docx takes picture sizes in pixels: a width of 2250
 * becomes 150.
 */
const PIXEL = 15;
const MARGIN = 1134;
/** Of the text on A4, and of a column of two on 8开 that lies across. */
const [WHOLE, COLUMN] = [11_906 - 2 * MARGIN, 8937];
const LABEL = 1200;
const [BLOCK, MIDDLE, TOP] = ["A. Up", "2. Which way?", 100];

/**
 * On a page of one column both begin at the same left edge, so the two differ once there are
 * several columns.
 */
type From = "column" | "margin";

interface Wanted {
  readonly width?: number;
  readonly from?: From;
  /** Set to the right side, wherever that is. */
  readonly isAligned?: boolean;
  /**
   * Writes the label as a VML shape in a pict element, which has no anchor for the reader below to
   * find.
   */
  readonly isOld?: boolean;
  readonly pages?: { readonly width: number; readonly height: number; readonly count: number };
  /** The line of the last answer, where null is a picture. */
  readonly answer?: readonly (string | null)[];
}

/**
 * Without a floating setting docx writes an inline element, so these pictures do not count among
 * the anchors that the tests look for.
 */
const pictureInLine = () =>
  new ImageRun({ type: "png", data: PNG, transformation: { width: 60, height: 40 } });

/** Below the middle of its figure, as programs write it today or as older ones did. */
function label(left: number, top: number, from: From, isOld: boolean): string {
  // The words sit in a paragraph of their own inside the box, so a search for paragraphs finds
  // them as well as the paragraph that holds the shape.
  const words = "<w:txbxContent><w:p><w:r><w:t>Figure of 2</w:t></w:r></w:p></w:txbxContent>";
  if (isOld) {
    // VML styles take points, so twips are divided by 20: a label 1200 wide becomes 60pt, and its
    // height of 15pt equals the 300 twips of the newer form.
    const style = `position:absolute;margin-left:${left / 20}pt;margin-top:${top / 20}pt;width:${LABEL / 20}pt;height:15pt`;
    return `<w:r><w:pict><v:shape xmlns:v="urn:schemas-microsoft-com:vml" style="${style}"><v:textbox>${words}</v:textbox></v:shape></w:pict></w:r>`;
  }
  const offset = (value: number) => `<wp:posOffset>${value * UNITS}</wp:posOffset>`;
  const size = `cx="${LABEL * UNITS}" cy="${300 * UNITS}"`;
  // The height is measured from the paragraph, so the label moves up and down with its question.
  // It wraps no text, and thus leaves the lines beside it as the figure alone would have them.
  return (
    `<w:r><w:drawing><wp:anchor distT="0" distB="0" distL="0" distR="0" simplePos="0" relativeHeight="9000000" behindDoc="0" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/>` +
    `<wp:positionH relativeFrom="${from}">${offset(left)}</wp:positionH><wp:positionV relativeFrom="paragraph">${offset(top)}</wp:positionV>` +
    `<wp:extent ${size}/><wp:wrapNone/><wp:docPr id="90" name="Label"/><wp:cNvGraphicFramePr/>` +
    `<a:graphic xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape">` +
    `<wps:wsp xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:cNvSpPr txBox="1"/><wps:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"/></wps:spPr>` +
    `<wps:txbx>${words}</wps:txbx><wps:bodyPr lIns="0" tIns="0" rIns="0" bIns="0"/></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r>`
  );
}

/** Questions on A4, the second with a labelled figure on its right. */
async function questions(wanted: Wanted = {}) {
  const { width = 2250, from = "column", isAligned, isOld = false, pages, answer = ["B. Right"] } = wanted;
  // The offset puts the figure's right edge at the end of the text on A4: 9638 - 2250 = 7388 twips
  // from the left. It stays the same when other pages are asked for, which is how a figure comes
  // to lie beyond a narrower column.
  const place = isAligned ? { align: HorizontalPositionAlign.RIGHT } : { offset: (WHOLE - width) * UNITS };
  const figure = new ImageRun({
    type: "png",
    data: PNG,
    transformation: { width: width / PIXEL, height: width / 2 / PIXEL },
    floating: {
      horizontalPosition: {
        relative:
          from === "column" ? HorizontalPositionRelativeFrom.COLUMN : HorizontalPositionRelativeFrom.MARGIN,
        ...place,
      },
      verticalPosition: { relative: VerticalPositionRelativeFrom.PARAGRAPH, offset: TOP * UNITS },
      wrap: { type: TextWrappingType.SQUARE },
    },
  });
  const lines = (...texts: string[]) => texts.map((text) => new Paragraph(text));
  const children = [
    ...lines("Test", "1. Why?", BLOCK),
    new Paragraph({ children: [new TextRun(MIDDLE), figure] }),
    ...lines("A. Left"),
    new Paragraph({ children: answer.map((one) => (one ? new TextRun(one) : pictureInLine())) }),
    ...lines("3. When?", "Answers"),
  ];
  const size = { width: pages?.width ?? 11_906, height: pages?.height ?? 16_838 };
  const page = { size, margin: { left: MARGIN, right: MARGIN } };
  const column = { count: pages?.count ?? 1, space: 720 };
  const bytes = await Packer.toBuffer(
    new Document({ sections: [{ properties: { page, column }, children }] }),
  );
  // The label is no part of what docx builds here, so the finished package is opened again and its
  // XML is patched as text.
  const file = await OfficePackage.open(bytes, "a.docx");
  const text = await file.text("word/document.xml");
  // Centres the label under the figure. With a width of 2250 the label starts at 9638 - 1725 =
  // 7913 and has its middle at 8513, as the figure has at 7388 + 1125. The figure is half as high
  // as wide, so its lower edge, and the label's top, is at 100 + 1125.
  const below = label(WHOLE - (width + LABEL) / 2, TOP + width / 2, from, isOld);
  // Some programs write a figure into the run of the words before it.
  const inOneRun = text.replace(`${MIDDLE}</w:t></w:r><w:r>`, `${MIDDLE}</w:t>`);
  // A replace that finds nothing gives the text back unchanged. This stops the tests from going on
  // without the shared run if docx writes its runs in another way.
  expect(inOneRun).not.toBe(text);
  // Replaces just the first match, which is the floating figure, as the pictures of the answer
  // come later. The $& puts the matched end tags back before the label.
  file.write("word/document.xml", inOneRun.replace("</w:drawing></w:r>", `$&${below}`));
  return file.save();
}

/** Of the figure in this paragraph: how far its column goes on beside it, and how far its label stands from its middle. */
async function standing(file: string, column: number, words = MIDDLE) {
  const opened = await OfficePackage.open(readFileSync(file), file);
  // The words of a question come before its shapes, so the text of the paragraph still begins with
  // them although it also holds offsets and the label's words.
  const paragraph = elementsIn(await opened.part("word/document.xml"), "p").find(({ textContent }) =>
    textContent?.startsWith(words),
  );
  // A missing element gives NaN here, which then fails the comparison instead of passing as zero.
  const numberIn = (text: string | null | undefined) => Number(text) / UNITS;
  const shapes = (paragraph ? elementsIn(paragraph, "anchor") : []).map((one) => {
    const [place] = elementsIn(one, "positionH");
    const width = numberIn(elementsIn(one, "extent")[0]?.getAttribute("cx"));
    // The text of the position is either an offset or the word of an alignment. An aligned shape
    // has no number, so its left edge is worked out from the column's width.
    const isAligned = place?.textContent === "right";
    return {
      width,
      middle: (isAligned ? column - width : numberIn(place?.textContent)) + width / 2,
      from: place?.getAttribute("relativeFrom"),
    };
  });
  // Finds an older label in the paragraph's markup. The slice drops the 12 characters of
  // "margin-left:", and points times 20 give twips again.
  const [style] = /margin-left:[^"]*/.exec(String(paragraph)) ?? [];
  const old = style && { width: LABEL, middle: Number.parseFloat(style.slice(12)) * 20 + LABEL / 2 };
  // The older label steps in only where there is no second anchor.
  const [figure, below = old] = shapes;
  if (!figure || !below) return null;
  return {
    width: Math.round(figure.width),
    beside: Math.round(Math.abs(column - figure.middle - figure.width / 2)),
    apart: Math.round(Math.abs(below.middle - figure.middle) / 10),
    from: figure.from,
  };
}

const SHEET = ["--paper", "8开"];
const TURNED = [...SHEET, "--orientation", "landscape", "--columns", "2"];
/**
 * A4 on its side. With the same margins and a gap of 720, a column is (16838 - 2268 - 720) / 2 =
 * 6925 wide, so a figure at 7388 starts beyond the first one.
 */
const BY_HAND = { width: 16_838, height: 11_906, count: 2 };

// The last entry overrides what the rows expect in common. The wide figure must shrink: two
// columns on A4 are (9638 - 720) / 2 = 4459 wide, less than its 4800. Rows with pages set by hand
// pass the paper alone and still expect the same column, so the turned page and its columns must
// outlast the change.
test.each<[string, Wanted, readonly string[], number, object?]>([
  ["measured from the column", {}, TURNED, COLUMN],
  ["measured from the margin", { from: "margin" }, TURNED, COLUMN],
  ["set to the right margin", { from: "margin", isAligned: true }, TURNED, COLUMN],
  ["with a label of an older program", { isOld: true }, TURNED, COLUMN],
  ["in columns that were set by hand", { pages: BY_HAND }, SHEET, COLUMN],
  [
    "at the margin, in columns that were set by hand",
    { from: "margin", isAligned: true, pages: BY_HAND },
    SHEET,
    COLUMN,
  ],
  // The text beside it keeps some room.
  ["wider than its new column", { width: 4800 }, ["--columns", "2"], 4459, { width: 2675 }],
])("a figure %s stays beside its question, with its label", async (_, wanted, args, column, others = {}) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await questions(wanted));
  const { stdout } = await runCommand(joinDocuments, { cwd, args: ["a.docx", "b.docx", ...args] });
  expect(JSON.parse(stdout)).not.toHaveProperty("offThePaper");
  const now = await standing(path.join(cwd, "b.docx"), column);
  // The figure must be measured from the column in the end, even where it began at the margin,
  // because the page's margin does not tell one column from another.
  expect(now).toEqual({ width: 2250, beside: 0, apart: 0, from: "column", ...others });
});

test.skipIf(lacksPrograms("soffice"))(
  "a print tells which figures lie over the next column, and takes no label below one for cut off (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const print = async (wanted?: Wanted) => {
      writeFileSync(path.join(cwd, "a.docx"), await questions(wanted));
      // Names the print after the length of its settings, so the rounds do not write to one file.
      // Without settings the name is "undefined.pdf".
      const args = ["a.docx", `${JSON.stringify(wanted)?.length}.pdf`];
      return JSON.parse((await runCommand(convertDocument, { cwd, args, env: process.env })).stdout);
    };
    const whole = await print();
    for (const name of ["cutOff", "offThePaper"]) expect(whole).not.toHaveProperty(name);
    // Both ways of placing leave the first column: one figure starts at 7388, the other ends at
    // the right margin of the page. The list must hold exactly one block, that of the question.
    for (const wanted of [{}, { from: "margin", isAligned: true } as const])
      expect(await print({ ...wanted, pages: BY_HAND })).toMatchObject({
        offThePaper: { blocks: [expect.stringContaining(MIDDLE)] },
      });
  },
);

const NEW_QUESTION = ["3. When?", "Answers", "4. How?\n\n![Figure](p.png)\n\nA. So\n\nB. Or so"] as const;
const BELOW_HEADING = "# More\n\n![Figure](p.png)\n\n4. How?\n\nA. So";

// The last two entries tell which paragraph must hold the new figure and which lines must follow
// its label. In the last row the figure goes up past an answer to the question, so that answer
// comes after it.
test.each([
  ["with a new question", ...NEW_QUESTION, "4. How?", ["A. So", "B. Or so", "Answers"]],
  ["below a heading", "3. When?", "Answers", BELOW_HEADING, "4. How?", ["A. So", "Answers"]],
  ["alone, below a question", "3. When?", "Answers", "![Figure](p.png)", "3. When?", ["Answers"]],
  ["alone, below the answers to one", BLOCK, MIDDLE, "![Figure](p.png)", "1. Why?", [BLOCK]],
])(
  "a figure that comes in %s stands on the right, as the others do, with its label in a box",
  async (...given) => {
    const [, after, before, text, home, below] = given;
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.docx"), await questions());
    writeFileSync(path.join(cwd, "p.png"), PNG);
    writeFileSync(
      path.join(cwd, "n.md"),
      `---\ntitle: none\nafter: ${after}\nbefore: ${before}\n---\n${text}`,
    );
    const args = ["n.md", "b.docx", "--template", "a.docx"];
    expect((await runCommand(makeWordDocument, { cwd, args })).status).toBe(0);
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    const lines = elementsIn(await file.part("word/document.xml"), "p").map(({ textContent }) => textContent);
    // Only the label's own paragraph reads exactly so, since the one that holds the box has the
    // question's words too. It comes right after that one in document order.
    const place = lines.indexOf("Figure");
    expect(lines.slice(place + 1, place + 1 + below.length)).toEqual(below);
    expect(lines.lastIndexOf("Figure")).toBe(place);
    expect(lines.filter((line) => line?.includes(MIDDLE))).toHaveLength(1);
    expect(await standing(path.join(cwd, "b.docx"), WHOLE, home)).toEqual({
      ...{ width: 2250, beside: 0, apart: 0, from: "column" },
    });
  },
);

test.each([
  ["beside its text, past graphs to choose from", ["A. ", null, "B. ", null], true],
  ["beside its text, past graphs above their letters", [null, null], true],
  ["in a line of its own, as the one above does", [null], false],
])("a new figure stands %s", async (_, answer, isBeside) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await questions({ answer }));
  writeFileSync(path.join(cwd, "p.png"), PNG);
  const text = "4. How?\n\n![](p.png)\n\nA. So";
  writeFileSync(path.join(cwd, "n.md"), `---\ntitle: none\nafter: 3. When?\nbefore: Answers\n---\n${text}`);
  await runCommand(makeWordDocument, { cwd, args: ["n.md", "b.docx", "--template", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
  const lines = elementsIn(await file.part("word/document.xml"), "p");
  const home = lines.find(({ textContent }) => textContent?.startsWith("4. How?"));
  // If the question is not found, the length check fails on undefined, also in the row that
  // expects no anchor.
  expect(home && elementsIn(home, "anchor")).toHaveLength(isBeside ? 1 : 0);
});

test("a second figure of a question lies on no other one", async () => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await questions());
  writeFileSync(path.join(cwd, "p.png"), PNG);
  writeFileSync(
    path.join(cwd, "n.md"),
    "---\ntitle: none\nafter: B. Right\nbefore: 3. When?\n---\n![](p.png)",
  );
  const args = ["n.md", "b.docx", "--template", "a.docx"];
  expect((await runCommand(makeWordDocument, { cwd, args })).status).toBe(0);
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
  // The old file has no inline picture with its usual answer, so the one found here is the new
  // figure, kept in the line because the right side is taken.
  expect(elementsIn(await file.part("word/document.xml"), "inline")).toHaveLength(1);
});

// The keys are old text, with a mark where a picture stands, and the values are what replaces it.
test.each<[string, Wanted, Record<string, string>]>([
  ["out of its line", {}, { [`${MIDDLE}[Picture]`]: MIDDLE }],
  ["by its number, with a label of an older program", { isOld: true }, { "[Picture 1]": "" }],
  ["with its question and the label's words", {}, { [`${MIDDLE}[Picture]\nFigure of 2`]: "" }],
])("a figure that goes %s takes its label along", async (_, wanted, changes) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await questions(wanted));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  writeFileSync(path.join(cwd, "none.json"), "{}");
  const change = async (...args: string[]) => {
    expect((await runCommand(replaceText, { cwd, args })).status).toBe(0);
    const file = await OfficePackage.open(readFileSync(path.join(cwd, args[2] ?? "")), "b.docx");
    return String(await file.part("word/document.xml"));
  };
  // Matches the label's words and either kind of shape, so an empty box left behind fails too.
  const left = /Figure of 2|<w:(?:drawing|pict)/;
  expect(await change("a.docx", "c.json", "b.docx")).not.toMatch(left);
  // A tracked change must come to the same end once it is accepted, which the next run does with
  // an empty list of changes.
  await change("a.docx", "c.json", "t.docx", "--track", "Ann");
  expect(await change("t.docx", "none.json", "d.docx", "--accept", "Ann")).not.toMatch(left);
});
