/*
 * Checks the space between the paragraphs of a letter made from Markdown with an older letter as
 * its template. A shared helper writes both inputs into a scratch folder, runs the command there
 * and reads back one number for each paragraph of the result. The tests drop the last number,
 * since nothing follows that paragraph, and compare the rest with the room that empty lines or
 * paragraph spacing made in the old letter.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, type IParagraphOptions, type ISpacingProperties, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "./make-document.ts";

interface Way {
  readonly defaults?: ISpacingProperties;
  readonly each?: IParagraphOptions;
}

const TIGHT = { defaults: { after: 200 }, each: { style: "NoSpacing" } };

/** The space below each line of a new letter, in twentieths of a point. */
async function gapsOf(old: string, fresh: string, { defaults, each }: Way): Promise<number[]> {
  const cwd = scratchFolder();
  // Each line becomes a paragraph of its own, so "\n\n" leaves one empty paragraph between two
  // texts and "\n\n\n\n" leaves three.
  const children = old.split("\n").map((text) => new Paragraph({ ...each, text }));
  // Size 20 is in half points, so an empty line is 20 * 10 * 1.2 = 240 high at single spacing. The
  // expected numbers rest on this.
  const document = new Document({
    styles: {
      default: { document: { run: { size: 20 }, paragraph: { spacing: defaults } } },
      paragraphStyles: [{ id: "NoSpacing", name: "No Spacing", paragraph: { spacing: { after: 0 } } }],
    },
    sections: [{ children }],
  });
  writeFileSync(path.join(cwd, "old.docx"), await Packer.toBuffer(document));
  writeFileSync(path.join(cwd, "a.md"), fresh);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  return elementsIn(await file.part("word/document.xml"), "p").map((line) => {
    // A value on the paragraph itself wins over its style, and the style over the defaults. Space
    // above a paragraph is not counted.
    const own = elementsIn(line, "spacing")[0]?.getAttribute("w:after");
    const isTight = elementsIn(line, "pStyle").some((one) => one.getAttribute("w:val") === "NoSpacing");
    return Number(own ?? (isTight ? 0 : (defaults?.after ?? 0)));
  });
}

const OLD =
  "Mrs Lacey\nRowan House\n\n1 July\n\nDear Mrs Lacey\n\nThe space is yours.\n\nPlease sign.\n\nYours";
/**
 * The address is one paragraph with a break, so there are seven paragraphs and six gaps.
 */
const NEW =
  "Dr Pike<br>Flat 3\n\n2 January\n\nDear Dr Pike\n\nIt is free now.\n\nIt costs £25.\n\nYours\n\nAnn Marsh";

const TYPED_TIGHT = { defaults: { after: 200 }, each: { spacing: { before: 0, after: 0 } } };

// Three empty lines above the name make 3 * 240 = 720. With a default space of 200, one empty line
// makes 240 + 200, and the paragraph above adds its own 200, which gives 640.
test.each<[string, string, Way, number, number]>([
  ["by empty lines in a style without space", `${OLD}\n\n\n\nAnn Lee`, TIGHT, 240, 720],
  ["by empty lines between paragraphs without space", `${OLD}\n\n\n\nAnn Lee`, TYPED_TIGHT, 240, 720],
  ["by space and empty lines", `${OLD}\n\nAnn Lee`, { defaults: { after: 200 } }, 640, 640],
  ["by the usual space", `${OLD.replaceAll("\n\n", "\n")}\nAnn Lee`, { defaults: { after: 200 } }, 200, 200],
  ["as usual, since those run together", `${OLD.replaceAll("\n\n", "\n")}\nAnn Lee`, TIGHT, 200, 200],
])(
  "the paragraphs of a new letter stand apart as the old ones do: %s",
  async (_, old, way, usual, aboveName) => {
    expect((await gapsOf(old, NEW, way)).slice(0, -1)).toEqual([
      usual,
      usual,
      usual,
      usual,
      usual,
      aboveName,
    ]);
  },
);

test("Chinese paragraphs stand apart where the old ones do, and nowhere else", async () => {
  const old = ["各住户：", "车位自八月起使用。", "请在附表上签字。", "谢谢配合。"];
  const fresh = "各商户：\n\n门口的车位已空出。\n\n请尽快告知。\n\n每月二十五元。";
  // Without gaps in the old text these stay at 0, where the English letter above gets 200.
  expect((await gapsOf(old.join("\n"), fresh, TIGHT)).slice(0, -1)).toEqual([0, 0, 0]);
  expect((await gapsOf(old.join("\n\n"), fresh, TIGHT)).slice(0, -1)).toEqual([240, 240, 240]);
});

const FAR = "\u3000".repeat(24);

// No spacing is set here, so each gap comes from empty lines alone.
test.each([
  [
    "on the right, as below an official paper",
    `各分馆：\n请检查各处门窗。\n\n${FAR}区图书馆\n${FAR}2026年9月2日\n（电话：12345。）`,
    "---\ntitle: none\nauthor: 区文化馆\ndate: 2027年1月2日\n---\n各分馆：\n\n请检查水电。\n\n附件：名单",
    [0, 0, 240, 0],
  ],
  [
    "below other words than before",
    `${OLD} faithfully\n\n\n\nAnn Lee`,
    "Dear Dr Pike\n\nIt is free now.\n\nKind regards\n\nTom Ray",
    [240, 240, 720],
  ],
  [
    "below a date on the right",
    `${FAR}2 May 2026\n\n${OLD} faithfully\n\n\n\nAnn Lee`,
    '<p align="right">2 June 2026</p>\n\nDear Dr Pike\n\nIt is free now.\n\nKind regards\n\nTom Ray',
    [240, 240, 240, 720],
  ],
])("a signature has the room of the old one: %s", async (_, old, fresh, gaps) => {
  expect((await gapsOf(old, fresh, {})).slice(0, -1)).toEqual(gaps);
});

test.each([
  ["请批示。\n\n附件：预算", "妥否，请批复。\n\n附　件：1．名单"],
  ["Please sign.\n\nEnclosures: a map", "It costs £25.\n\nEnclosures: two forms"],
])("what is enclosed stands as far below the text as before: %j", async (below, fresh) => {
  // Only the enclosure has an empty line above it, so 240 can't come from the commonest gap, which
  // is 0.
  const old = `Dear all\nThe space is yours.\nIt is free.\n${below}`;
  expect((await gapsOf(old, `Dear all\n\nIt is free now.\n\n${fresh}`, TIGHT)).at(-2)).toBe(240);
});
