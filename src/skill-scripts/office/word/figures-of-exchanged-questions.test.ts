/*
 * Questions of a small Word paper are exchanged through makeWordDocument, and the tests check
 * which picture then stands beside which words. A paper is written as one string, with bars
 * between paragraphs and a picture's pixel width in brackets. desk builds it, rewrites each
 * drawing into the kind under test and returns a function that runs one exchange. That function
 * turns the new document back into the same notation, so that it can be compared with a plain
 * string. The command's JSON answer is checked for what was left out and which figures it names.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ImageRun, Packer, Paragraph, TextRun } from "docx";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { linksOf } from "../package-links.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * In the drawing units of Word, 360,000 to the centimetre, so 2.5 cm. The usual offset of 4 * SIDE
 * hangs a float 10 cm in from the column's left edge.
 */
const SIDE = 900_000;
/**
 * No width may occur twice, since the width read back from an image file is what tells one picture
 * from another.
 */
const WIDTHS = [11, 12, 13, 14, 15, 16, 17, 18, 21, 22];
const pictureOf = (width: number) =>
  sharp({ create: { width, height: 9, channels: 3, background: "red" } })
    .png()
    .toBuffer();

const WPS = "http://schemas.microsoft.com/office/word/2010/wordprocessingShape";
/**
 * The words have to come as whole w:p paragraphs, which is what a text box holds.
 */
const box = (words: string) =>
  `<wps:wsp xmlns:wps="${WPS}"><wps:txbx><w:txbxContent>${words}</w:txbxContent></wps:txbx></wps:wsp>`;
const anchored = (content: string, { from = "paragraph", left = 4 * SIDE } = {}) =>
  `<w:drawing><wp:anchor><wp:positionH relativeFrom="column"><wp:posOffset>${left}</wp:posOffset></wp:positionH>` +
  `<wp:positionV relativeFrom="${from}"><wp:posOffset>0</wp:posOffset></wp:positionV><wp:extent cx="${SIDE}" cy="${SIDE}"/>` +
  `<wp:wrapNone/><wp:docPr id="900" name="a"/>${content}</wp:anchor></w:drawing>`;
/**
 * Expects a single drawing in the string, as desk hands them over, because the match runs greedily
 * to the last closing tag.
 */
const graphicIn = (drawing: string) => /<a:graphic .*<\/a:graphic>/s.exec(drawing)?.[0] ?? "";
const PLAIN = (drawing: string) => drawing;
const FLOATING = (drawing: string) => anchored(graphicIn(drawing));

/** "[11]" in a line is the picture of that width, hung there `by` a drawing of some kind. */
async function desk(paper: string, by = PLAIN) {
  const cwd = scratchFolder();
  const pictures = new Map(
    await Promise.all(WIDTHS.map(async (one) => [one, await pictureOf(one)] as const)),
  );
  for (const [width, data] of pictures) writeFileSync(path.join(cwd, `${width}.png`), data);
  const children = paper.split("|").map((line) => {
    // Splitting by a pattern with a group keeps the group, so odd places hold widths: "A. [11] B."
    // gives "A. ", "11", " B.".
    const parts = line.split(/\[(\d+)\]/).map((part, index) => {
      if (index % 2 === 0) return new TextRun(part);
      const data = pictures.get(Number(part)) ?? "";
      return new ImageRun({ type: "png", data, transformation: { width: 90, height: 90 } });
    });
    return new Paragraph({ children: parts });
  });
  const bytes = await Packer.toBuffer(new Document({ sections: [{ children }] }));
  const form = await OfficePackage.open(bytes, "t.docx");
  const text = await form.text("word/document.xml");
  // The match is lazy, so `by` is called once for each drawing, in the order of the document. A
  // test that counts its calls relies on that order.
  form.write("word/document.xml", text.replace(/<w:drawing>.*?<\/w:drawing>/gs, by));
  writeFileSync(path.join(cwd, "t.docx"), await form.save());
  // May be called repeatedly: each call starts from the same t.docx, so that one exchange does not
  // build on another.
  return async (after: string, before: string, ...lines: string[]) => {
    // Blank lines make each line a paragraph of its own. Only digits become images, while
    // "[Picture]" goes through as written and asks for a picture of the old paper.
    const text = lines.join("\n\n").replace(/\[(\d+)\]/g, "![]($1.png)");
    writeFileSync(
      path.join(cwd, "a.md"),
      `---\ntitle: none\nafter: ${after}\nbefore: ${before}\n---\n${text}`,
    );
    const { stdout } = await runCommand(makeWordDocument, {
      cwd,
      args: ["a.md", "b.docx", "--template", "t.docx"],
    });
    const answer = JSON.parse(stdout);
    expect(answer).toMatchObject({ ok: true });
    const made = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    const links = elementsIn(await linksOf(made, "word/document.xml"), "Relationship");
    // Offsets are text between tags, so their digits would otherwise be left among the words once
    // the tags are gone.
    let xml = (await made.text("word/document.xml")).replace(/<wp:posOffset>-?\d+<\/wp:posOffset>/g, "");
    for (const link of links.filter((one) => /image$/.test(one.getAttribute("Type") ?? ""))) {
      const { width } = await sharp(await made.bytes(`word/${link.getAttribute("Target")}`)).metadata();
      // The quotes around the id keep rId1 from matching rId12. The width has to replace the tag
      // before the tags are stripped, or nothing would show where the picture stood.
      const shown = new RegExp(`<(?:a:blip|v:imagedata) [^>]*"${link.getAttribute("Id")}"[^>]*>`, "g");
      xml = xml.replace(shown, `[${width}]`);
    }
    // A bar is set only where one paragraph directly follows another. The last one in a text box
    // or in the body gets none, and "<w:pPr" does not count as a paragraph.
    const shown = xml.replace(/<\/w:p>(?=<w:p[ >])/g, "|").replace(/<[^>]+>/g, "");
    return { answer, shown };
  };
}

/**
 * The older markup has to name the same relationship, or it would no longer lead to the image
 * file.
 */
const idIn = (drawing: string) => /r:embed="(\w+)"/.exec(drawing)?.[1];
const OLD = "1. Sum?|A. One|2. Slope?[12]|A. Up|3. Speed?[13]|A. None";

test.each([
  ["beside it", FLOATING],
  ["in a text box", (drawing: string) => anchored(box(`<w:p><w:r>${drawing}</w:r></w:p>`))],
  [
    "with its name in a box",
    (drawing: string) => FLOATING(drawing) + anchored(box("<w:p><w:r><w:t>F</w:t></w:r></w:p>")),
  ],
  [
    "as older programs write it",
    (drawing: string) =>
      `<w:pict><v:shape xmlns:v="urn:schemas-microsoft-com:vml" style="position:absolute;margin-left:300pt;width:70pt;height:70pt"><v:imagedata r:id="${idIn(drawing)}"/></v:shape></w:pict>`,
  ],
])(
  "a question's figure %s goes with it, stays where the new text names it, and where its words stay",
  async (_, by) => {
    const make = await desk(OLD, by);
    const { answer, shown } = await make("A. One", "3. Speed", "2. Way?", "[21]", "A. Left");
    expect(shown).toMatch(/2\. Way\?\|?\[21\]\|A\. Left.*3\. Speed\?\[13\]/);
    expect(shown).not.toContain("[12]");
    expect(answer.leftOut).toContainEqual(expect.stringMatching(/^2\. Slope\? \[Picture\]/));
    expect(answer).not.toHaveProperty("figuresLeft");
    // Three ways to keep figure 12: a mark in the question's line, a mark in a line of its own, or
    // no mark but the old words "Slope?" under another number. The optional F is the name in the
    // box, which may stay with its figure.
    for (const lines of [["2. Which slope?[Picture]"], ["2. Which slope?", "[Picture]"], ["5. Slope?"]])
      expect((await make("A. One", "3. Speed", ...lines, "A. Left")).shown).toMatch(
        /lope\?\[12\]F?\|A\. Left/,
      );
  },
);

test("a logo in the title and a box in the margin stay, and what is pinned to the page is named where it may be a figure", async () => {
  const words = "<w:p><w:r><w:t>Seal</w:t></w:r></w:p>";
  // Each drawing brings its own box, 5 cm to the left of the column. Picture 12 goes with its
  // question, yet the box that came with it is still expected after "Way?".
  const inMargin = (drawing: string) => FLOATING(drawing) + anchored(box(words), { left: -2 * SIDE });
  const paper = "Test[11]|1. Sum?[12]|A. One|End";
  const kept = await (await desk(paper, inMargin))("", "End", "# Other", "1. Way?", "A. Left");
  expect(kept.shown).toMatch(/^Other\[11\](?:Seal)+\|Way\?Seal\|A\. Left\|End$/);
  expect(kept.answer).not.toHaveProperty("figuresLeft");
  const onPage = (drawing: string) => anchored(graphicIn(drawing), { from: "page" });
  const { answer } = await (await desk(paper, onPage))("Test", "End", "1. Way?", "A. Left");
  // The list must have exactly this one entry. The title's picture is pinned to the page as well,
  // but the title lies outside the exchanged stretch, and so only the second picture is named.
  expect(answer.figuresLeft).toMatchObject([{ stoodAfter: "1. Sum?", takenOutBy: { "[Picture 2]": "" } }]);
});

test("two figures beside a question stay with it where only its number is another one", async () => {
  const make = await desk("1. Sum?[11]|2. Slope?[12][13]|End", FLOATING);
  const { shown, answer } = await make("Sum", "End", "5. Why?", "6. Slope?");
  // Empty paragraphs are dropped before comparing, so this test says nothing about blank lines.
  expect(shown.split("|").filter(Boolean)).toEqual(["1. Sum?[11]", "Why?", "Slope?[12][13]", "End"]);
  expect(answer).not.toHaveProperty("figuresLeft");
});

/**
 * Only the height is changed, to 5 cm above the line: the offset from the left is 3,600,000, so
 * ">0<" does not match there.
 */
const UPWARD = (drawing: string) =>
  FLOATING(drawing).replace("<wp:posOffset>0<", `<wp:posOffset>${-2 * SIDE}<`);

// The picture hangs in the line before the exchanged stretch, in a line of its own within it, or
// in the line after it but reaching up. stoodAfter has to give the words by which it can be found.
test.each([
  ["above it", "A. One[12]|2. Slope?|A. Up|End", "A. One", FLOATING],
  ["of its own below it", "A. One|2. Slope?|A. Up|[12]|End", "A. Up", FLOATING],
  ["below it, and stands beside it", "A. One|2. Slope?|A. Up|End[12]", "End", UPWARD],
])("a figure is named that hangs in a line %s", async (_, paper, stoodAfter, by) => {
  const { answer } = await (await desk(`1. Sum?|${paper}`, by))("A. One", "End", "2. Way?", "A. Left");
  expect(answer.figuresLeft).toMatchObject([{ stoodAfter, takenOutBy: { "[Picture 1]": "" } }]);
});

const CHOICES = "A. [Picture] B. [21] C. [Picture] D. [Picture]";

test.each([
  ["the second", "A. [11] B. [12] C. [13] D. [14]", CHOICES],
  ["the last", "A.[11]B.[12]C.[13]D.[14]", "A.[Picture]B.[Picture]C.[Picture]D.[21]"],
  ["two at once", "A. [11] B. [12] C. [13] D. [14]", "A. [21] B. [Picture] C. [22] D. [Picture]"],
  ["one beside words", "A. Up [11] B. On [12] C. Off [13]", "A. Up [Picture] B. In [21] C. Off [Picture]"],
  [
    "one of two in a line",
    "A. [11] B. [12]|C. [13] D. [14]",
    "A. [Picture] B. [Picture]|C. [21] D. [Picture]",
  ],
  ["one in a line of its own", "A. [11]|B. [12]|C. [13]", "A. [Picture]|B. [21]|C. [Picture]"],
  ["one above the letters", "[11][12][13][14]|A B C D", "[Picture][21][Picture][Picture]|A B C D"],
])("of graphs to choose from, %s is exchanged and the others keep their letters", async (_, old, text) => {
  const widths = old.match(/\[\d+\]/g) ?? [];
  // Counts new pictures too, so that a mark takes the old picture of the same place. With CHOICES
  // and the old 11 to 14, the marks become 11, 21, 13 and 14; 12 is the one that goes.
  let place = 0;
  const expected = text.replace(/\[(?:Picture|\d+)\]/g, (mark) => {
    place += 1;
    return mark === "[Picture]" ? (widths[place - 1] ?? "") : mark;
  });
  const { shown } = await (await desk(`1. Which?|${old}|End`))("Which", "End", ...text.split("|"));
  expect(shown).toBe(`1. Which?|${expected}|End`);
});

test("a figure follows its words where answers change places, and where a question has another number and sum", async () => {
  // The answers swap letters, so going by place would give "Down" picture 12. Going by words gives
  // it 13, and the question keeps 11 although 5 m became 8 m.
  const make = await desk("1. Why?|2. It flies 5 m. Which way?[11]|A. Up [12] B. Down [13]|End");
  const { shown } = await make(
    "Why",
    "End",
    "7. It flies 8 m. Which way?[Picture]",
    "A. Down [Picture] B. Up [Picture]",
  );
  expect(shown).toBe("1. Why?|It flies 8 m. Which way?[11]|A. Down [13] B. Up [12]|End");
});

test("of graphs that float above their letters, the one above its letter is exchanged, whichever was drawn first", async () => {
  let drawn = 0;
  // The first drawn stands furthest right: offsets are 3, 2 and 1 times SIDE for 11, 12 and 13. So
  // 13 is above A and is the one that 21 replaces, while 11 belongs to C.
  const turned = (drawing: string) => {
    drawn += 1;
    return anchored(graphicIn(drawing), { left: (4 - drawn) * SIDE });
  };
  const make = await desk("1. Which?|A. B. C.[11][12][13]|End", turned);
  const { shown } = await make("Which", "End", "A. [21] B. [Picture] C. [Picture]");
  expect(shown).toBe("1. Which?|A. [21] B. [12] C. [11]|End");
});

test("graphs to choose from go with their question when that gets another place, and when another one goes", async () => {
  const make = await desk("Test|1. Speed?|A. [11] B. [12]|2. Way?|A. [13] B. [14]|End");
  // Both questions change places and one graph changes as well: "Way?" comes first with its own 13
  // and the new 21, and "Speed?" takes 11 and 12 along.
  const turned = await make(
    "Test",
    "End",
    "1. Way?",
    "A. [Picture] B. [21]",
    "2. Speed?",
    "A. [Picture] B. [Picture]",
  );
  expect(turned.shown).toBe("Test|Way?|A. [13] B. [21]|Speed?|A. [11] B. [12]|End");
  // The new first question has no graphs, so 11 and 12 must go without shifting the marks of
  // "Way?", whose B still means 14.
  const { shown } = await make("Test", "End", "1. Why?", "2. Way?", "A. [21] B. [Picture]");
  expect(shown).toBe("Test|Why?|Way?|A. [21] B. [14]|End");
});
