/*
 * Checks that figures floating beside questions keep off each other once a Word document is
 * changed. Each test builds a small paper in its own scratch folder, runs one or two commands on
 * it and looks at the last document written. Some measure the distance between lines in a PDF
 * drawn by LibreOffice and are skipped without that program; the others read the main part's XML.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  HorizontalPositionRelativeFrom,
  ImageRun,
  Packer,
  Paragraph,
  TextWrappingType,
  VerticalPositionRelativeFrom,
} from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";
import { joinDocuments } from "./join-documents.ts";
import { makeWordDocument } from "./make-document.ts";

const UNITS = 12_700;
/** Of a figure, in points. */
const SIDE = 66;

const RIGHT = 350;

/** Each line is a paragraph. One with "@" has a figure beside it, so far from the left. */
async function paper(lines: readonly string[], left = RIGHT) {
  const cwd = scratchFolder();
  // The image takes pixels of 0.75 points, so 66 points become 88 pixels. The vertical offset of 0
  // puts its top level with its paragraph, so distances between lines stand for distances between
  // figures.
  const figure = () =>
    new ImageRun({
      ...{ type: "png", data: PNG, transformation: { width: SIDE / 0.75, height: SIDE / 0.75 } },
      floating: {
        horizontalPosition: { relative: HorizontalPositionRelativeFrom.COLUMN, offset: left * UNITS },
        verticalPosition: { relative: VerticalPositionRelativeFrom.PARAGRAPH, offset: 0 },
        wrap: { type: TextWrappingType.SQUARE },
      },
    });
  const children = lines.map((line) => {
    const paragraph = new Paragraph(line.replace("@", ""));
    if (line.includes("@")) paragraph.addChildElement(figure());
    return paragraph;
  });
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  writeFileSync(path.join(cwd, "p.png"), PNG);
  const run = async (command: typeof replaceText, ...args: string[]) => {
    const { stdout } = await runCommand(command, { cwd, args, env: process.env });
    expect(JSON.parse(stdout)).toMatchObject({ ok: true });
  };
  return {
    run,
    write: (name: string, text: string) => writeFileSync(path.join(cwd, name), text),
    async text(name: string) {
      const file = await OfficePackage.open(readFileSync(path.join(cwd, name)), name);
      return file.part("word/document.xml");
    },
    /** How far each of these lines stands below the one before it, in points. */
    async steps(name: string, ...shown: string[]) {
      await run(convertDocument, name, `${name}.pdf`);
      const { document } = await openPdf(readFileSync(path.join(cwd, `${name}.pdf`)));
      const { items } = await (await document.getPage(1)).getTextContent();
      await document.destroy();
      const heights = shown.map((line) => {
        const item = items.find((one) => "str" in one && one.str.startsWith(line));
        // PDF heights grow upwards from the foot of the page. A line that isn't found becomes NaN,
        // which meets neither bound in the test and so fails it.
        return item && "str" in item ? Number(item.transform[5]) : Number.NaN;
      });
      return heights.slice(1).map((height, index) => (heights[index] ?? 0) - height);
    },
  };
}

/**
 * Six lines lead from the top of one figure to the top of the next. Without question 2 and its
 * answers three are left, too few at usual letter sizes to reach past 66 points.
 */
const QUESTIONS = [
  "Test",
  "1. Why?@",
  "A. Up",
  "2. What?",
  "A. None",
  "B. All",
  "",
  "3. When?@",
  "A. Now",
  "End",
];
/** Each "@" is a figure. */
const newText = (...lines: string[]) =>
  `---\ntitle: none\nafter: B. All\nbefore: 3. When?\n---\n${lines.join("\n\n").replaceAll("@", "![](p.png)")}`;
const GONE = JSON.stringify({ "2. What?\nA. None\nB. All": "" });

type Paper = Awaited<ReturnType<typeof paper>>;

test.skipIf(lacksPrograms("soffice")).each<[string, (desk: Paper) => Promise<void>, string[]]>([
  [
    "two new ones come in between",
    async ({ write, run }) => {
      write("n.md", newText("How?", "@", "A. So", "Who?", "@", "A. Ann"));
      await run(makeWordDocument, "n.md", "b.docx", "--template", "a.docx");
    },
    ["1. Why", "How", "Who", "3. When"],
  ],
  [
    "the question between them goes",
    async ({ write, run }) => {
      write("c.json", GONE);
      await run(replaceText, "a.docx", "c.json", "b.docx");
    },
    ["1. Why", "3. When"],
  ],
  [
    "it goes in tracked changes, which are accepted",
    async ({ write, run }) => {
      write("c.json", GONE);
      write("none.json", "{}");
      await run(replaceText, "a.docx", "c.json", "t.docx", "--track", "Ann");
      // An empty list of replacements changes no words, so this run only accepts what the run
      // before it tracked.
      await run(replaceText, "t.docx", "none.json", "b.docx", "--accept", "Ann");
    },
    ["1. Why", "3. When"],
  ],
  [
    "letters get smaller",
    ({ run }) => run(joinDocuments, "a.docx", "b.docx", "--size", "8"),
    ["1. Why", "3. When"],
  ],
])("figures beside questions lie on no other one when %s (needs LibreOffice)", async (_, change, shown) => {
  const desk = await paper(QUESTIONS);
  await change(desk);
  for (const step of await desk.steps("b.docx", ...shown)) {
    // The lower bound of 65 lets figures touch but not overlap, with a point for rounding. The
    // upper one of 116 catches room that is far too large.
    expect(step).toBeGreaterThanOrEqual(SIDE - 1);
    expect(step).toBeLessThan(SIDE + 50);
  }
});

// Three short lines are much lower than 66 points, so the figures overlap by more than the 180
// twips (9 points) that may pass as shared margins, and such a pair is left alone. The paper has
// no breaks of its own, so one found here would have been added.
test("figures that lay on each other before do so after a change too", async () => {
  const desk = await paper(["Test", "1. Why?@", "A. Up", "B. Down", "2. When?@", "End"]);
  desk.write("c.json", JSON.stringify({ "A. Up\nB. Down": "A. Up" }));
  await desk.run(replaceText, "a.docx", "c.json", "b.docx");
  expect(elementsIn(await desk.text("b.docx"), "br")).toHaveLength(0);
});

const STEP = SIDE + 10;
/**
 * Left and top of each figure in turn: 198, 274 and 350 across, at height 0. Two figures take the
 * last two places, since the row ends at the right.
 */
const ROW = [RIGHT - 2 * STEP, 0, RIGHT - STEP, 0, RIGHT, 0];

test.each([
  ["right", RIGHT, ["@", "@", "A. So"], ROW.slice(2)],
  ["left, also when one is written below the answers", 0, ["@", "A. So", "@"], [0, 0, STEP, 0]],
  [
    "right, and below where a row has no room for all",
    RIGHT,
    ["@", "@", "@", "@", "@"],
    [...ROW, RIGHT - STEP, STEP, RIGHT, STEP],
  ],
])("the figures of a new question stand beside each other on the %s", async (_, left, lines, places) => {
  const desk = await paper(QUESTIONS, left);
  desk.write("n.md", newText("How?", ...lines));
  await desk.run(makeWordDocument, "n.md", "b.docx", "--template", "a.docx");
  // Figures are looked for in the question's own paragraph, also one written after an answer.
  // Without that paragraph the list is empty and matches no case.
  const line = elementsIn(await desk.text("b.docx"), "p").find((one) => one.textContent?.includes("How"));
  const offsets = line ? elementsIn(line, "posOffset").map((one) => Number(one.textContent) / UNITS) : [];
  expect(offsets.map(Math.round)).toEqual(places);
});
