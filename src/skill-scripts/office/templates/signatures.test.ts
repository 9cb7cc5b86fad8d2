/*
 * Checks what becomes of pictures, empty lines and clause numbers when a letter or a contract is
 * filled in or reworded. `desk` builds a small a.docx in a scratch folder and returns helpers
 * bound to it: `run` sends changes through a command that makes b.docx and gives back its parsed
 * answer, while `lines` and `open` read b.docx, so they need a run before them. The tests write
 * a.docx once, so that several runs on one desk start from the same text. Results are compared as
 * plain strings, one for a paragraph, in which a picture shows as "[Picture]".
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ImageRun, type IParagraphStylePropertiesOptions, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { sharp } from "../picture.ts";
import { clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { picturesIn } from "../word/pictures.ts";
import { fillTemplate } from "./fill-template.ts";
import { linesOfParagraph } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/** On grey paper that is darker on one side, and lies on a table. The writing is 400 wide and 160 high, with a dot, and a speck lies below. */
const PHOTO = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="450" viewBox="0 0 1200 900">
  <linearGradient id="light"><stop stop-color="#ccc8c0"/><stop offset="1" stop-color="#98948c"/></linearGradient>
  <rect width="1200" height="900" fill="url(#light)"/><path d="M0 0H1200V160L0 90Z" fill="#402010"/>
  <path d="M406 594L500 506L600 594L700 506L794 594" fill="none" stroke="#202860" stroke-width="12" stroke-linecap="round"/>
  <circle cx="500" cy="446" r="6" fill="#202860"/><circle cx="200" cy="800" r="5" fill="#202860"/>
</svg>`;

/** "[Picture]" in a line is one, and Word counts what begins with "# ". */
async function desk(lines: readonly string[], paragraph: IParagraphStylePropertiesOptions = {}) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const picture = () => new ImageRun({ type: "png", data: PNG, transformation: { width: 90, height: 30 } });
  // The brackets in the pattern make `split` keep "[Picture]" as a part of its own, between the
  // words before and behind it. "[Picture: a map]" doesn't match and stays plain text.
  const partsOf = (line: string) =>
    line.split(/(\[Picture\])/).map((part) => (part === "[Picture]" ? picture() : new TextRun(part)));
  // A "\n" is a line break within one paragraph here, not a new paragraph. A line that also holds
  // "[Picture]" goes through `partsOf` instead, which makes no breaks.
  const textOf = (line: string) =>
    line.split("\n").map((text, index) => new TextRun({ text, break: index ? 1 : 0 }));
  const children = lines.map((line) => {
    const text = line.replace(/^# /, "");
    // The text differs from the line only where "# " was cut off, so that tells which paragraphs
    // are clauses.
    const numbering = text === line ? undefined : { reference: "clauses", level: 0 };
    return new Paragraph({ numbering, children: line.includes("[Picture]") ? partsOf(text) : textOf(text) });
  });
  const levels = [{ level: 0, format: "decimal", text: "%1." }] as const;
  const styles = { default: { document: { paragraph } } };
  const numbering = { config: [{ reference: "clauses", levels }] };
  writeFileSync(
    at("a.docx"),
    await Packer.toBuffer(new Document({ numbering, styles, sections: [{ children }] })),
  );
  const open = () => OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  return {
    at,
    open,
    async run(command: Command, changes: unknown, ...options: string[]) {
      writeFileSync(at("c.json"), JSON.stringify(changes));
      const { stdout } = await runCommand(command, { cwd, args: ["a.docx", "c.json", "b.docx", ...options] });
      return JSON.parse(stdout);
    },
    // Pictures are counted and put behind the words, wherever they stand in the paragraph. So
    // "Signed: [Picture]   Date" reads as "Signed:    Date[Picture]".
    lines: async () =>
      elementsIn(await (await open()).part(MAIN), "p").map(
        (one) => linesOfParagraph(one) + "[Picture]".repeat(picturesIn(one).length),
      ),
  };
}

/**
 * The path is relative to the scratch folder, so photo.png has to be written there before the
 * command runs.
 */
const SIGNED = '<img src="photo.png" width="4cm" ink>';
const GREETING = "Yours [sincerely/faithfully],";

// With two empty lines both go, and of five one is left, as the picture needs only some of the
// room. Where the placeholder has a line of its own, or the picture lacks `ink`, the empty lines
// stay.
test.each([
  [
    "below the greeting",
    [GREETING, "", "", "Ann"],
    { [GREETING]: `Yours,\n${SIGNED}` },
    ["Yours,\n[Picture]", "Ann"],
  ],
  ["above the name", ["Yours,", "", "", "Ann"], { Ann: `${SIGNED}\nAnn` }, ["Yours,", "[Picture]", "Ann"]],
  [
    "in a paragraph with both",
    [`${GREETING}\n\n\nAnn`],
    { [GREETING]: `Yours,\n${SIGNED}` },
    ["Yours,\n\nAnn[Picture]"],
  ],
  [
    "in more room than it needs",
    [GREETING, "", "", "", "", "", "Ann"],
    { [GREETING]: `Yours,\n${SIGNED}` },
    ["Yours,\n[Picture]", "", "Ann"],
  ],
  [
    "in a place of its own",
    ["Yours,", "", "[sign]", "", "Ann"],
    { "[sign]": SIGNED },
    ["Yours,", "", "[Picture]", "", "Ann"],
  ],
  [
    "which is a photo",
    ["See [what]:", "", "Ann"],
    { "See [what]:": 'See:\n<img src="photo.png" width="4cm">' },
    ["See:\n[Picture]", "", "Ann"],
  ],
])(
  "a signature takes the place of the empty lines that a letter leaves for it: %s",
  async (_, letter, data, expected) => {
    const { at, run, lines } = await desk(["[To]", ...letter]);
    writeFileSync(at("photo.png"), await sharp()(Buffer.from(PHOTO)).png().toBuffer());
    // The same values are given as one object and as a list with one object in it, and both must
    // lead to the same letter.
    for (const given of [{ ...data, "[To]": "Bo" }, [{ ...data, "[To]": "Bo" }]]) {
      expect(await run(fillTemplate, given)).toMatchObject({ ok: true });
      // The first paragraph is the filled "[To]", which is skipped. What follows the expected
      // lines isn't compared.
      expect((await lines()).slice(1, 1 + expected.length)).toEqual(expected);
    }
  },
);

test("a photographed signature is ink on nothing, as wide as it is told, and a photo without any is refused", async () => {
  const { at, run, open } = await desk(["[sign]", "Ann"]);
  writeFileSync(at("photo.png"), await sharp()(Buffer.from(PHOTO)).png().toBuffer());
  await run(fillTemplate, { "[sign]": SIGNED });
  const file = await open();
  const [extent] = elementsIn(await file.part(MAIN), "extent");
  // Word measures in EMU, of which 360,000 make a centimetre.
  const [width, height] = ["cx", "cy"].map((side) => Number(extent?.getAttribute(side)) / 360_000);
  expect(width).toBeCloseTo(4, 1);
  // The writing is 400 by 160, so 4 cm of width give 1.6 cm of height. Without the dot it would be
  // about 1 cm high, and with the speck about 2.4 cm, so this also shows that the one is kept and
  // the other left out.
  expect(height).toBeCloseTo(1.6, 1);
  const [name = ""] = file.names(/^word\/media\//);
  // Channel 3 is alpha: 0 where the paper was, 255 where the ink covers fully.
  const cover = await sharp()(await file.bytes(name))
    .extractChannel(3)
    .raw()
    .toBuffer();
  expect(cover[0]).toBe(0);
  // The share of fully opaque pixels. Too few would mean that strokes were lost, too many that
  // paper or table was taken for ink.
  const written = cover.filter((one) => one === 255).length / cover.length;
  expect(written).toBeGreaterThan(0.05);
  expect(written).toBeLessThan(0.25);

  // The pattern removes the strokes and both circles, each up to the end of its line. The paper
  // and the dark table stay, so the table's edge mustn't pass for ink either.
  writeFileSync(
    at("photo.png"),
    await sharp()(Buffer.from(PHOTO.replace(/<path d="M406.*|<circle.*/g, "")))
      .png()
      .toBuffer(),
  );
  expect(await run(fillTemplate, { "[sign]": SIGNED })).toMatchObject({ ok: false, error: "NO_INK" });
});

const LAST = "The Tenant shall not assign it.";
const ROOM = "____________";

// The last value is how many of the added lines are clauses: the first `counted` of them get a
// number, and the rest must be named in the answer. With 1 of four, "The Tenant pays." is numbered
// and the three lines to sign on are not.
test.each([
  [
    "with a new clause",
    LAST,
    ["The Tenant pays.", `Signed for Wharf Ltd. ${ROOM}`, "Director", `Date ${ROOM}`],
    1,
  ],
  ["in Chinese", "本合同一式两份。", [`甲方（盖章）：${ROOM}`, `乙方（盖章）：${ROOM}`], 0],
  ["in a form that has such entries", `Name: ${ROOM}`, [`Phone: ${ROOM}`], 1],
  ["as a clause with a blank", LAST, [`The rent is ${ROOM} a year.`], 1],
])("lines to sign on below the last clause have no number: %s", async (_, last, added, counted) => {
  const { run, open } = await desk(["Lease", "# The term is a year.", `# ${last}`]);
  for (const options of [[], ["--track", "Ann"]]) {
    // The old clause stays as the first line of its own wording, so the change only adds lines
    // below it.
    const answer = await run(replaceText, { [last]: [last, ...added].join("\n") }, ...options);
    expect(Object.keys(answer.newLinesLookLike ?? {})).toEqual(expect.arrayContaining(added.slice(counted)));
    const numbers = await clauseNumbersIn(await open());
    // The keys are the numbered paragraphs in their order. The first two are the clauses that were
    // there before, and "Lease" has no number.
    expect([...numbers.keys()].map(linesOfParagraph).slice(2)).toEqual(added.slice(0, counted));
  }
});

test("a sentence that leads to the lines to sign on has no number below their own heading, and is named elsewhere", async () => {
  const { run, open } = await desk(["# The term is a year.", `# ${LAST}`]);
  const sentence = "Both have signed on the dates below.";
  // Only the heading differs between the two: without it the sentence counts as one more clause,
  // below it as none. The answer names the sentence in both cases, so a reader can decide.
  for (const [heading, counted] of [
    ["", [sentence]],
    ["## Signatures\n", []],
  ] as const) {
    const lines = `${LAST}\n${heading}${sentence}\nDate ${ROOM}`;
    const { newLinesLookLike } = await run(replaceText, { [LAST]: lines });
    expect(Object.keys(newLinesLookLike).sort()).toEqual([sentence, `Date ${ROOM}`]);
    const numbers = await clauseNumbersIn(await open());
    expect([...numbers.keys()].map(linesOfParagraph).slice(2)).toEqual(counted);
  }
});

test("a new line below the last clause that may be none is named", async () => {
  const { run } = await desk(["# The term is a year.", `# ${LAST}`]);
  const answer = await run(replaceText, { [LAST]: `${LAST}\nSigned for Wharf Ltd` });
  // The value is the clause below which the line was added. Without a blank to fill in, the words
  // alone don't settle whether it is a clause.
  expect(answer.newLinesLookLike).toEqual({ "Signed for Wharf Ltd": LAST });
});

const FORM = ["Costs", "Signed: [Picture]   Date: 1 May", "End"];

// The phrase may have a description in the brackets, or one blank where the file has three. In the
// last case the file's own blanks stay, although the wording has only one.
test.each([
  ["with its line", { "Signed: [Picture]   Date: 1 May": "Signed:   Date:" }, "Signed:   Date:"],
  ["with a part of it", { "Signed: [Picture: my signature]": "Signed:" }, "Signed:    Date: 1 May"],
  ["alone", { "[Picture]": "" }, "Signed:    Date: 1 May"],
  ["which stays", { "[Picture] Date: 1 May": "[Picture] Date: 2 May" }, "Signed:    Date: 2 May[Picture]"],
])("a signature within a line goes as the extracted text shows it: %s", async (_, changes, expected) => {
  const { run, lines } = await desk(FORM);
  expect(await run(replaceText, changes)).toMatchObject({ ok: true });
  expect(await lines()).toEqual(["Costs", expected, "End"]);
});

// With two pictures "[Picture]" alone could mean either, so the change is refused and the answer
// numbers them. The words around one settle it: "Checked: [Picture]" removes the second and leaves
// the first.
test("of several signatures each is shown with its number, and the words of a template are no picture", async () => {
  const several = await desk([...FORM, "Checked: [Picture]"]);
  expect(await several.run(replaceText, { "[Picture]": "" })).toMatchObject({
    error: "PICTURE_NOT_CERTAIN",
    inQuestion: [{ name: "[Picture 1]" }, { name: "[Picture 2]", after: "Checked: [Picture 2]" }],
  });
  expect(await several.run(replaceText, { "Checked: [Picture]": "Checked:" })).toMatchObject({ ok: true });
  expect((await several.lines()).slice(1)).toEqual(["Signed:    Date: 1 May[Picture]", "End", "Checked: "]);

  // "[Picture: a map]" is typed text here, beside one real picture. The words must go and the
  // picture must stay.
  const template = await desk([...FORM, "Map: [Picture: a map]"]);
  expect(await template.run(replaceText, { "[Picture: a map]": "" })).toMatchObject({ ok: true });
  expect((await template.lines()).slice(1)).toEqual(["Signed:    Date: 1 May[Picture]", "End", "Map: "]);
});

// `contextualSpacing` drops the gap between paragraphs of one style, so the 200 set after each
// doesn't show and the lines stand close.
test.each([
  ["named with the line above it", "Partner\nWharf Ltd", {}],
  ["in lines that stand close", "Wharf Ltd", { spacing: { after: 200 }, contextualSpacing: true }],
])("empty lines stay below the name of a firm: %s", async (_, phrase, look) => {
  const { run, lines } = await desk(["Ann", "Partner", "Wharf Ltd"], look);
  await run(replaceText, { [phrase]: `${phrase}\n\nEnc: invoice\n\ncc: Bo` });
  // Joined by "\n", an empty paragraph shows as an empty line, so one that was lost or added would
  // change the string.
  expect((await lines()).join("\n")).toBe("Ann\nPartner\nWharf Ltd\n\nEnc: invoice\n\ncc: Bo");
});
