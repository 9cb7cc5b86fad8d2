/*
 * Draws small scans with made-up print, has names blackened on them and checks what is covered,
 * what stays readable and what the answer asks about. The larger tests go through blackenScan,
 * which runs the whole program with a script that answers as the recogniser would, then looks at
 * the pixels of the copy. Tests with several runs take the numbers of places from one answer and
 * hand them to the next run as decisions. The others call single functions with words in points
 * and with ink that inkWhere paints in pixels, two to the point.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument, type PDFPage } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { MAKINGS_LIST, makingsIn, showsBlackenedScan } from "../../../shared/blackened-files/index.ts";
import { SHOWN_DATA_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { decisions, placeAt } from "./decided-places.ts";
import { editPdf } from "./edit-pdf.ts";
import {
  figuresTooNarrow,
  figuresUnderBoxes,
  namesOnScans,
  partsBeside,
  placesOnScan,
} from "./names-on-scans.ts";
import type { ScannedWord } from "./scanned-words.ts";
import { folderOfPictures, openPdf } from "./shown-pages.ts";
import { type Ink, signsInInk } from "./signs-in-ink.ts";
import { unreadText } from "./unread-ink.ts";

/**
 * In points: the width and height of the cell in which a character stands. Strokes and boxes are
 * worked out from it.
 */
const SIZE = 12;

/** Each character has strokes of its own, as in print. */
function strokesOf(sign: string): [x: number, y: number, width: number, height: number][] {
  // The product stays below 2^53 for the characters used here, so it is exact, and the shift below
  // looks at its lowest 32 bits. The last 16 of them choose which cells of a grid of four by four
  // are filled, so the same sign has the same strokes in each run.
  const code = (sign.codePointAt(0) ?? 0) * 2_654_435_761;
  const cells = Array.from({ length: 16 }, (_, index) => index).filter((index) => (code >>> index) & 1);
  // The bar on top gives ink even to a sign for which no cell is chosen. Cells are 2.2 wide in
  // steps of 2.6, so light shows between them and no sign looks like a black box.
  return [
    [0, 0, 10, 1],
    ...cells.map((index) => [2.6 * (index % 4), 2.6 * Math.floor(index / 4), 2.2, 2.2] as const),
  ] as never;
}

/** Digits are narrower, as in most print. */
const widthOf = (sign: string) => (/\d/.test(sign) ? 0.55 * SIZE : SIZE);
/**
 * Adds up the widths of the signs before this one, since digits take 6.6 points and others 12. The
 * sixth sign after five digits begins at 33, not at 60.
 */
const leftOf = (text: string, index: number) =>
  [...text].slice(0, index).reduce((sum, sign) => sum + widthOf(sign), 0);

/**
 * One line of the scan. `read` is matched with `text` sign by sign, so a misreading must have its
 * signs at the same indexes as the print, and an empty one means that the line was not seen at
 * all.
 */
interface Line {
  readonly text: string;
  /** What the recogniser makes of it. */
  readonly read?: string;
  /** Its character that is said to reach over those behind it. */
  readonly wide?: string;
  /** Wrong signs too. */
  readonly isSure?: boolean;
  /**
   * In points from the left edge of the page to the first sign's cell.
   */
  readonly x: number;
  /**
   * In points from the top of the page down to the cell, unlike in PDF, where heights count from
   * the bottom.
   */
  readonly y: number;
}

/**
 * Turns the heights around, since PDF counts them from the bottom and a rectangle is placed by its
 * lower edge. The 0.6 centres the digits' strokes less exactly than those of wide signs, but keeps
 * them all inside their cells.
 */
function drawLine(page: PDFPage, { text, x, y }: Line): void {
  for (const [index, sign] of [...text].entries())
    for (const [left, top, width, height] of strokesOf(sign))
      page.drawRectangle({
        x: x + leftOf(text, index) + (left * widthOf(sign)) / SIZE + 0.6,
        y: page.getHeight() - y - top - height - 0.6,
        width: (width * widthOf(sign)) / SIZE,
        height,
      });
}

/**
 * Draws the lines on one page, runs the program in a folder of its own and gathers what the tests
 * compare. Each call starts anew, so a later run in a test knows of an earlier one only through
 * the numbers passed in `options`. Equal lines give equal places, which is why those numbers still
 * hold.
 */
async function blackenScan(
  lines: readonly Line[],
  phrases: readonly string[],
  options: readonly string[] = [],
) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const pdf = await PDFDocument.create();
  // No larger than its lines need, since each of its pixels takes time.
  const [width, height] = [
    Math.max(...lines.map(({ text, x }) => x + SIZE * text.length)) + 40,
    Math.max(...lines.map(({ y }) => y)) + 60,
  ];
  const page = pdf.addPage([width, height]);
  for (const line of lines) drawLine(page, line);
  writeFileSync(at("scan.pdf"), await pdf.save());
  // Makes the recogniser's answer, one box for each sign read. A line whose `read` is empty adds
  // no word, though its ink is on the page.
  const words = lines.flatMap(({ text, read = text, wide, isSure, x, y }) =>
    [...read].map((sign, index) => {
      // The place comes from the print and not from the reading. The box begins 2 points late and
      // is 3 narrower than the cell, so the program can't rely on boxes that fit the ink.
      const left = x + leftOf(text, index) + 2;
      const width = sign === wide ? 5 * SIZE : widthOf(sign) - 3;
      // The reader answers at three units to the point: a sign whose box begins at 102 points has
      // its left at 306.
      const box = { left: 3 * left, right: 3 * (left + width), top: 3 * y, bottom: 3 * (y + SIZE) };
      // A misread sign gets 40, as one the recogniser doubts, unless `isSure` has it be wrong with
      // the confidence of a right one.
      return { text: sign, confidence: isSure || sign === text[index] ? 93 : 40, ...box };
    }),
  );
  // The second reading, of the black page, has no time.
  writeFileSync(
    at("reader.cjs"),
    `const fs = require("fs"), read = ${JSON.stringify(at("read"))};
    console.log(fs.existsSync(read) ? "null" : ${JSON.stringify(JSON.stringify(words))});
    fs.writeFileSync(read, "");`,
  );
  // What the program shows to the user beside its answer goes to this path. It may never be
  // written, and toldBelow is then an empty text.
  const shown = at("shown");
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs"), [SHOWN_DATA_VARIABLE]: shown };
  const { stdout } = await runCommand(editPdf, {
    cwd,
    args: ["blacken", "scan.pdf", ...phrases, "b.pdf", ...options],
    env,
  });
  const answer = JSON.parse(stdout);
  // A finished run names `output`, an unfinished one `unfinishedCopy`. Reading whichever is there
  // lets a test look at the pixels of both kinds.
  const made = await openPdf(readFileSync(answer.output ?? answer.unfinishedCopy));
  const { context, scale } = await made.paint(await made.document.getPage(1), 2);
  await made.document.destroy();
  // Looks one point inside the cell, at the red value of each pixel, and wants more than 97
  // percent of them dark. The light between the strokes keeps plain print below that, and the
  // inset forgives soft edges.
  const isBlack = (x: number, y: number, width = SIZE - 2) => {
    const box = [x + 1, y + 1, width, SIZE - 2].map((one) => Math.round(one * scale));
    const { data } = context.getImageData(...(box as [number, number, number, number]));
    return data.filter((value, index) => index % 4 === 0 && value < 100).length / (data.length / 4) > 0.97;
  };
  // Writes each line as a viewer would see it. A sign of which only the left sixth is black
  // becomes a half block, so a comparison with the plain text also fails where the black of a name
  // runs into the sign behind it.
  const seen = lines.map(({ text, x, y }) =>
    [...text]
      .map((sign, index) => {
        const [left, width] = [x + leftOf(text, index), widthOf(sign)];
        return isBlack(left, y, width - 2) ? "■" : isBlack(left, y, width / 6) ? "▌" : sign;
      })
      .join(""),
  );
  // What is to be black may be read there until it is.
  const image = await sharp(answer.look[0]).raw().toBuffer({ resolveWithObject: true });
  // Looks in the picture offered for checking, not in the copy, for a pixel with much red and
  // green and little blue. The step of three relies on a picture without transparency.
  const isYellow = image.data.some(
    (value, at) =>
      at % 3 === 0 && value > 200 && (image.data[at + 1] ?? 0) > 150 && (image.data[at + 2] ?? 0) < 120,
  );
  // The bytes of the copy identify it twice below: the folder of its pictures is worked out from
  // them, and their hash is looked up in the list of makings. Both need the file exactly as the
  // program left it.
  const copy = readFileSync(answer.output ?? answer.unfinishedCopy);
  const folderOfPages = folderOfPictures(copy, cwd);
  const makings = makingsIn(readFileSync(at(path.join(".tovix-work", MAKINGS_LIST)), "utf8"));
  const isOnScan = showsBlackenedScan(createHash("sha256").update(copy).digest("hex"), makings);
  const toldBelow = existsSync(shown) ? JSON.parse(readFileSync(shown, "utf8")).blocks[0].text : "";
  return { answer, seen, isYellow, toldBelow, folderOfPages, isOnScan };
}

test("a name or an address that is misread on a scan is black all the same, and what may be one is named", async () => {
  // The lines go from a plain hit to harder cases: both signs wrong, another person with the same
  // surname, two of eight signs wrong, one of three, one of two, a box 60 points wide that lies
  // over the signs behind it, and a sum that follows the name directly.
  const { answer, seen } = await blackenScan(
    [
      { text: "原告孙浩与被告因合同", x: 100, y: 100 },
      { text: "男方签名孙浩年月日止", read: "男方签名等洗年月日止", x: 100, y: 130 },
      { text: "证人孙伟到庭作证说明", x: 100, y: 160 },
      { text: "现住临邛街道凤凰大道号内", read: "现住临芋街道风凰大道号内", x: 100, y: 190 },
      { text: "保证人何美玲签字盖章", read: "保证人何关玲签字盖章", x: 100, y: 220 },
      { text: "另有吴刚到场见证此事", read: "另有昊刚到场见证此事", x: 100, y: 250 },
      { text: "判令孙浩自担三成责任", wide: "浩", x: 100, y: 280 },
      { text: "判令他赔偿孙浩8500元", x: 100, y: 310 },
    ],
    ["孙浩", "临邛街道凤凰大道", "何美玲", "吴刚", "郑秀兰"],
  );
  // One wrong sign of three or two of eight still lead to a black, while one of two, or both,
  // leave the print open. The sum in the last line must keep its first digit.
  expect(seen).toEqual([
    "原告■■与被告因合同",
    "男方签名孙浩年月日止",
    "证人孙伟到庭作证说明",
    "现住■■■■■■■■号内",
    "保证人■■■签字盖章",
    "另有吴刚到场见证此事",
    "判令■■自担三成责任",
    "判令他赔偿■■8500元",
  ]);
  // The count of three comes from the first and the last two lines, where the name was read right.
  // Names that were blackened under a misreading are not missing either, so notFound holds just
  // the one that is only suspected and the one that stands nowhere.
  expect(answer).toMatchObject({ ok: true, blackened: { 孙浩: 3 }, notFound: ["吴刚", "郑秀兰"] });
  const named = (list: { text: string; like: string }[]) => list.map(({ text, like }) => `${text}: ${like}`);
  expect(named(answer.alsoBlack).sort()).toEqual(
    ["临芋街道风凰大道: 临邛街道凤凰大道", "何关玲: 何美玲"].sort(),
  );
  // An ordinary word may look the same, so its looks alone do not blacken it.
  expect(named(answer.notBlack).sort()).toEqual(["昊刚: 吴刚", "等洗: 孙浩"].sort());
});

// The full name in the first line is black and adds nothing to partsLeft. The second line holds
// its last two signs alone: they stay readable and are counted once, because they may also be an
// ordinary word.
test("a Chinese given name that stands alone is told as a part that is left", async () => {
  const { answer, seen } = await blackenScan(
    [
      { text: "被告陈大伟到庭参加诉讼", x: 100, y: 100 },
      { text: "附言写明还大伟的钱", x: 100, y: 130 },
    ],
    ["陈大伟"],
  );
  expect(seen).toEqual(["被告■■■到庭参加诉讼", "附言写明还大伟的钱"]);
  expect(answer.partsLeft).toEqual({ 大伟: 1 });
});

test("what may be a name is open in a copy that looks unfinished, until each place is decided by its number", async () => {
  // The same two signs are a name in the first and third line and an ordinary word in the second,
  // which only a reader of the sentence can tell. In the third line a sum touches the name.
  const lines = [
    { text: "原告高明要求归还74000元", x: 100, y: 100 },
    { text: "被告的算法并不高明", x: 100, y: 130 },
    { text: "应向高明73500元计息", x: 100, y: 160 },
    { text: "另有吴刚到场见证", read: "另有昊刚到场见证", x: 100, y: 190 },
  ];
  const first = await blackenScan(lines, ["高明", "吴刚"]);
  // Before anything is decided, an exact reading is covered even where it is an ordinary word, and
  // a doubtful one is left open.
  expect(first.seen).toEqual([
    "原告■■要求归还74000元",
    "被告的算法并不■■",
    "应向■■73500元计息",
    "另有吴刚到场见证",
  ]);
  expect(first.answer).toMatchObject({ unfinished: expect.any(String), notBlack: [{ text: "昊刚" }] });
  expect(first.isYellow).toBe(true);
  expect(first.answer).not.toHaveProperty("output");
  expect(first.toldBelow).toBe("");
  // An entry begins with its number, then a space, and shows the place in brackets within its
  // line. Searching by the words around it finds the ordinary word among the three equal hits.
  const word = first.answer.black.find((one: string) => one.includes("并不[高明]")).split(" ")[0];
  // `all` also takes the doubtful name in the last line, and the number given to `--open` must win
  // over it for the one place. Page 1 is said to be checked, without which the copy would not be
  // told apart from one nobody looked at.
  const second = await blackenScan(
    lines,
    ["高明", "吴刚"],
    ["--black", "all", "--open", word, "--checked", "1"],
  );
  expect(second.seen).toEqual([
    "原告■■要求归还74000元",
    "被告的算法并不高明",
    "应向■■73500元计息",
    "另有■■到场见证",
  ]);
  expect(second.answer).not.toHaveProperty("unfinished");
  // No recogniser can promise it, so the user is asked to look, whatever the model says.
  expect(second.toldBelow).toMatch(/b\.pdf.*签名/);
  expect(second.answer).not.toHaveProperty("tellUser");
  // Compares with the folder that belongs to the final copy's own bytes, so pictures of the
  // earlier, unfinished copy would not pass.
  expect(second.answer.look[0]).toBe(path.join(second.folderOfPages, "page-1.jpg"));
  expect(second.isOnScan).toBe(true);
  expect(second.isYellow).toBe(false);
});

test("a copy stays unfinished while a name was found nowhere, a line was not read or a number hits nothing", async () => {
  // The second line has ink but no reading, and the name that is searched in vain stands in it.
  // The number passed to the first run points below the last line, where nothing is.
  const lines = [
    { text: "原告高明要求归还欠款", x: 100, y: 100 },
    { text: "一、龚巍应支付利息", read: "", x: 100, y: 130 },
    { text: "被告对此没有异议", x: 100, y: 160 },
  ];
  const first = await blackenScan(lines, ["高明", "龚巍"], ["--black", "1-300-500"]);
  // The unread strip is numbered by page, left and top, with some points of leeway since it is
  // measured from ink. It is shown as an empty square after the line above it, so that one can
  // find it.
  expect(first.answer).toMatchObject({
    unfinished: expect.any(String),
    notFound: ["龚巍"],
    notRead: [
      { number: expect.stringMatching(/^1-(99|10\d)-1[23]\d$/), within: "原告高明要求归还欠款 / [□]" },
    ],
    numbersNotFound: ["1-300-500"],
  });
  const [line] = first.answer.notRead;
  // The number of an unread line covers its whole width, here nine signs. That settles notRead,
  // yet this run says neither that the name is absent nor that the page was checked, and the copy
  // stays unfinished.
  const second = await blackenScan(lines, ["高明", "龚巍"], ["--black", line.number]);
  expect(second.seen[1]).toBe("■".repeat(9));
  expect(second.answer).toMatchObject({ unfinished: expect.any(String) });
  expect(second.answer).not.toHaveProperty("notRead");
  // Leaving the line open is as good an answer as blackening it. Together with the absent name and
  // the checked page, no question is left.
  const third = await blackenScan(
    lines,
    ["高明", "龚巍"],
    ["--open", line.number, "--absent", "龚巍", "--checked", "1"],
  );
  expect(third.answer).not.toHaveProperty("unfinished");
});

test("a name that is never read is asked about by its unclear signs, and a number frees no name beside it", async () => {
  const lines = [
    { text: "经查明龚巍千今年借款", read: "经查明阐疯于今年借款", x: 100, y: 100 },
    { text: "被告高明没有异议", x: 100, y: 130 },
  ];
  // `--absent` does not silence questions about unclear signs. Three doubtful signs in a row hold
  // two places for a name of two signs, and both are asked about.
  const first = await blackenScan(lines, ["龚巍", "高明"], ["--absent", "龚巍"]);
  const asked: { number: string; text: string }[] = first.answer.notBlack;
  expect(asked.map(({ text }) => text)).toEqual(["阐疯", "疯于"]);
  const [name = "", other = ""] = asked.map(({ number }) => number);
  // The two places share their middle sign. It is in the one to be black and in the one to be
  // open, and it must end up black, or half of the name would show.
  const second = await blackenScan(
    lines,
    ["龚巍", "高明"],
    ["--black", name, "--open", `${other},1`, "--checked", "1"],
  );
  expect(second.seen[0]).toBe("经查明■■千今年借款");
  expect(second.answer).toMatchObject({ blackened: { 龚巍: 1 } });
  expect(second.answer).not.toHaveProperty("unfinished");
});

test("what is left beside a black name is not asked about as a longer one, and no answer to that opens the name", async () => {
  // The second name has three signs, as many as the misread first name and the sign behind it
  // together. That sign is doubtful too, so the three could be mistaken for a misreading of the
  // longer name.
  const lines = [
    { text: "原告佟磊要求归还", x: 100, y: 100 },
    { text: "查明佟磊出资属实", read: "查明终磊凸资属实", x: 100, y: 130 },
  ];
  const names = ["佟磊", "蔺芊芊"];
  const first = await blackenScan(lines, names, ["--absent", "蔺芊芊"]);
  expect(first.seen[1]).toBe("查明■■出资属实");
  expect(first.answer).not.toHaveProperty("notBlack");
  // A number is made of page, x, y and the count of signs. This takes the point of the blackened
  // name but asks for three signs instead of two, which is what a question about the longer name
  // would have been called.
  const [x = 0, y = 0] = first.answer.alsoBlack[0].number.split("-").slice(1).map(Number);
  // So an earlier run asked about the same signs, that had not recognised the name.
  const { seen } = await blackenScan(lines, names, ["--open", `1-${x}-${y}-3`, "--absent", "蔺芊芊"]);
  expect(seen[1]).toBe("查明■■出资属实");
});

test("a name that is confirmed under a wrong reading is asked about wherever it was read so again", async () => {
  // Both lines have the same wrong reading, but only the first with low confidence. The second
  // gives no reason for doubt by itself.
  const lines = [
    { text: "经查明龚巍今年借款", read: "经查明阐疯今年借款", x: 100, y: 100 },
    { text: "今年龚巍诉称如下", read: "今年阐疯诉称如下", x: 100, y: 130, isSure: true },
    { text: "被告高明没有异议", x: 100, y: 160 },
  ];
  // Repeats all decisions on each run, because a run starts from the scan again, and joins the
  // numbers with commas.
  const decide = (black: readonly string[]) =>
    blackenScan(lines, ["龚巍", "高明"], ["--absent", "龚巍", "--checked", "1", "--black", black.join()]);
  const first = await blackenScan(lines, ["龚巍", "高明"]);
  const [{ number }] = first.answer.notBlack;
  // Only the doubtful line is asked about at first. The sure misreading becomes suspect once the
  // same signs are confirmed as the name elsewhere.
  expect(first.answer.notBlack).toHaveLength(1);
  const second = await decide([number]);
  // Confirming the first place raises a new question about the second, so the copy goes back to
  // unfinished though all earlier ones were answered.
  expect(second.answer).toMatchObject({
    unfinished: expect.any(String),
    notBlack: [{ within: expect.stringContaining("今年[阐疯]诉称") }],
  });
  const third = await decide([number, second.answer.notBlack[0].number]);
  expect(third.seen).toEqual(["经查明■■今年借款", "今年■■诉称如下", "被告■■没有异议"]);
  expect(third.answer).not.toHaveProperty("unfinished");
});

test("a name that is open by the answer to a question about another name is told", () => {
  // The signs begin at 100 and 112, so the two together are what the number 1-100-100-2 points to.
  const words = [..."佟磊"].map((text, index) => {
    const box = { x: 100 + 12 * index, y: 100, width: 12, height: 12 };
    return { text, confidence: 93, ...box };
  });
  const placeOf = (phrase: string) => ({ page: 1, phrase, place: words, words });
  // Both cases open the same number over the same signs. With no doubtful place, the number was
  // meant for the name itself and nothing is told. With one for another name at that point, it may
  // have answered that question, and the opened name is reported.
  const told = [[], [placeOf("蔺芊?")]].map((unsure) => {
    const { decide, uncovered } = decisions([], ["1-100-100-2"]);
    decide({ found: [placeOf("佟磊")], unsure });
    return uncovered().length;
  });
  expect(told).toEqual([0, 1]);
});

test("a name that was left open stays so where a later reading places it elsewhere, and what only that finds is asked about", () => {
  // Steps of 12 put the third sign 24 points after the start: at 124 for a line from 100, at 164
  // for one from 140. The later readings are moved by 40 so that place alone can't show that two
  // hits are the same.
  const read = (text: string, x: number) => {
    const words = [...text].map((sign, index) => {
      const box = { x: x + 12 * index, y: 100, width: 12, height: 12 };
      return { text: sign, confidence: 93, ...box };
    });
    return placesOnScan(1, words, ["黄海"]);
  };
  // Decides on the first reading, then offers the later ones, and returns how many places are to
  // be black and how many are asked about. Each call has its own decisions, since they are
  // remembered.
  const answer = (toOpen: string, ...later: string[]) => {
    const { onScans, decide, askAbout, asked } = decisions([], [toOpen]);
    decide({ found: read("判员黄海涛独任", 100), unsure: [] });
    for (const text of later) askAbout(read(text, 140));
    return [onScans.length, asked().length];
  };
  // With the same words around it, a moved hit counts as the one left open, even if marks and
  // empty squares were read between. Other words make it a new question. If the number is that of
  // the later hit, the first one at 124 stays black and the later one is settled.
  expect({
    "the same": answer("1-124-100-2", "判员黄海涛独任", "判员:□黄海□独任"),
    another: answer("1-124-100-2", "原告黄海借款"),
    "the later one's number": answer("1-164-100-2", "原告黄海借款"),
  }).toEqual({ "the same": [0, 0], another: [0, 1], "the later one's number": [1, 0] });
});

test("a number means the sign that begins there, though a mark before it reaches over the same point", () => {
  // The boxes are 12 wide in steps of 8, so the mark reaches from 100 to 112 and covers the point
  // 108, where the first sign of the name begins. Taking the first box that holds the point would
  // give the mark and half of the name.
  const words = [..."“王芳"].map((text, index) => {
    const box = { x: 100 + 8 * index, y: 100, width: 12, height: 12 };
    return { text, confidence: 93, ...box };
  });
  const { phrase, place } = placeAt("1-108-100-2", [[1, words]], ["王芳", "欧阳春雨"]) ?? {};
  expect([phrase, place?.map(({ text }) => text).join("")]).toEqual(["王芳", "王芳"]);
});

test("a short name or sum that was read elsewhere is asked about where its print can't tell", () => {
  // Signs are 12 wide, so a step of 12 lets them touch, and one of 26 leaves 14 points between
  // them, as in a signature.
  const line = (text: string, y: number, step: number) =>
    [...text].map((sign, index) => {
      const box = { x: 100 + step * index, y, width: 12, height: 12 };
      return { text: sign, confidence: 90, ...box };
    });
  const figure = (text: string, y: number) => ({ text, confidence: 91, x: 300, y, width: 35, height: 12 });
  const asked = (...words: ScannedWord[]) =>
    namesOnScans(new Map([[1, words]]), ["丁一", "17,500"]).unsure.map(({ phrase }) => phrase);
  // The name and the sum are each read clearly once, and every case adds one doubtful thing to
  // that.
  const read = [...line("丁一", 100, 12), figure("17,500", 100)];
  // The same wrong sign is asked about when the two stand apart, but close together they are taken
  // for another word. An unread figure as wide as the sum is asked about, a clearly read different
  // one is not.
  expect({
    "signed with a gap": asked(...read, ...line("本一", 200, 26)),
    "another word": asked(...read, ...line("本一", 200, 12)),
    "an unread sum": asked(...read, figure("[?]", 200)),
    "another sum": asked(...read, figure("86,300", 200)),
  }).toEqual({
    "signed with a gap": ["丁一"],
    "another word": [],
    "an unread sum": ["17,500"],
    "another sum": [],
  });
});

test("the first or last sign of a signature is black with it where it was left out, and not one of the next line", () => {
  const line = (text: string, x: number, y: number) =>
    [...text].map((sign, index) => {
      const box = { x: x + 24 * index, y, width: 12, height: 12 };
      return { text: sign, confidence: 90, ...box };
    });
  // The third argument is a piece of ink at the height of the signature that no word accounts for.
  // The result is the left edge of each sign in a place, which shows whether the missing one came
  // from that ink.
  const blackAt = (x: number, ...words: ScannedWord[]) =>
    namesOnScans(
      new Map([[1, words]]),
      ["孙小兰"],
      [{ page: 1, x, y: 123, width: 14, height: 14 }],
    ).found.map(({ place }) => place.map((sign) => sign.x));
  // Both neighbouring lines have a sign at x 60, right above and below the one missing at 59. They
  // are 24 points away in height, and taking either would black out another line and leave the
  // signature's own sign open.
  const [above, below] = [line("一样", 60, 100), line("债权人", 60, 148)];
  expect([
    blackAt(347, ...above, ...line("孙小", 300, 124), ...below),
    blackAt(59, ...above, ...line("小兰", 84, 124), ...below),
  ]).toEqual([[[300, 324, 347]], [[59, 84, 108]]]);
});

test("a sign of strokes that don't touch is told as not read, and two lines that stand near stay two", () => {
  // Paints one character's width, 24 pixels, in each given band of rows and counts what is
  // reported when no word was read.
  const told = (...tops: [top: number, height: number][]) =>
    unreadText(
      [],
      inkWhere(
        200,
        200,
        (x, y) =>
          x >= 60 && x < 84 && x % 6 < 4 && tops.some(([top, height]) => y >= top && y < top + height),
      ),
    ).length;
  // Distance alone can't decide: the two strokes of one sign are 12 pixels apart and belong
  // together, while the two full lines are only 8 apart and must stay two. A single thin stroke is
  // not taken for writing.
  expect({
    三: told([60, 2], [69, 2], [78, 2]),
    二: told([62, 2], [76, 2]),
    "one stroke": told([60, 2]),
    "two lines": told([60, 20], [88, 20]),
  }).toEqual({ 三: 1, 二: 1, "one stroke": 0, "two lines": 2 });
});

test("a figure that a box covers in part is told, and one that it covers whole or only touches is not", () => {
  const figure = { text: "1,920", confidence: 93, x: 100, y: 100, width: 30, height: 12 };
  // The figure reaches from 100 to 130. A box up to 104 hides 4 points of it and one from 104
  // leaves 4 showing, so both are told. One up to 101 merely touches it, and one from 98 to 129
  // leaves a single point, which counts as whole.
  const isTold = (x: number, width: number) =>
    figuresUnderBoxes([{ page: 1, x, y: 98, width, height: 16 }], new Map([[1, [figure]]])).length > 0;
  expect([isTold(60, 44), isTold(104, 40), isTold(60, 41), isTold(98, 31)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test("a copy that there was no time to check has no final name until the next run has checked it alone", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const pdf = await PDFDocument.create();
  const line = { text: "原告高明要求", x: 100, y: 100 };
  drawLine(pdf.addPage([240, 160]), line);
  const words = [...line.text].map((text, index) => {
    const x = line.x + index * SIZE;
    return { text, confidence: 93, left: 3 * x, right: 3 * (x + SIZE), top: 300, bottom: 336 };
  });
  writeFileSync(at("scan.pdf"), await pdf.save());
  // What a reader would find on the copy once the name is black: the other four signs.
  const left = words.filter(({ text }) => !"高明".includes(text));
  // The answers in the order in which the reader is called: the scan, then no answer for the
  // check, then a clean check. The script picks one by the length of its log, so a fourth call
  // would get a text that is no list of words.
  const readings = [words, null, left, "too often"].map((reading) => JSON.stringify(reading));
  writeFileSync(
    at("reader.cjs"),
    `const fs = require("fs"), log = ${JSON.stringify(at("log"))};
    fs.appendFileSync(log, "+");
    console.log(${JSON.stringify(readings)}[fs.readFileSync(log, "utf8").length - 1]);`,
  );
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const args = ["blacken", "scan.pdf", "高明", "b.pdf"];
  const run = async () => JSON.parse((await runCommand(editPdf, { cwd, args, env })).stdout);
  // The first run uses up two answers. As the check got none, page 1 is reported and the copy is
  // kept in the work folder instead of under the asked name.
  const { unfinishedCopy, notChecked } = await run();
  expect(notChecked).toEqual([1]);
  // Where no conversation lists it as a change.
  expect(path.relative(cwd, unfinishedCopy)).toMatch(/^\.tovix-work.+未完成\.pdf$/);
  expect([unfinishedCopy, at("b.pdf")].map((file) => existsSync(file))).toEqual([true, false]);
  // The second run makes just the missing check, with the third answer. The last one must give the
  // same result without calling the reader again.
  for (const _ of ["checks it", "has nothing left to read"])
    expect(await run()).toMatchObject({ output: at("b.pdf"), blackened: { 高明: 1 } });
  expect(existsSync(unfinishedCopy)).toBe(false);
});

/**
 * Paints a picture of one bit per pixel, lowest bit first, with rows that follow on each other
 * without padding. In a picture 200 wide, the pixel at 60, 2 is number 460: bit 4 of byte 57. With
 * a scale of 2, a word at 50 points lies on pixel 100.
 */
function inkWhere(width: number, height: number, isDark: (x: number, y: number) => boolean): Ink {
  const data = new Uint8Array(Math.ceil((width * height) / 8));
  for (let at = 0; at < width * height; at += 1)
    if (isDark(at % width, Math.floor(at / width))) data[at >> 3] = (data[at >> 3] ?? 0) | (1 << (at & 7));
  return { data, width, height, scale: 2 };
}

test("a number is black with its first and last digit, which may be taken for marks beside it", () => {
  // In pixels: two characters, and eight digits that are lower.
  const [start, digits, end] = [40, 88, 192];
  // The two characters take 24 pixels each, from 40 to 88, and the eight digits 13 each, from 88
  // to 192. Digits begin 5 pixels lower, which is how their ink differs from that of the
  // characters before them.
  const ink = inkWhere(400, 60, (x, y) => {
    if (x < start || x >= end || y >= 42) return false;
    return x < digits ? (x - start) % 24 < 22 && y >= 18 : (x - digits) % 13 < 10 && y >= 23;
  });
  const wordAt = (text: string, from: number, to: number) => {
    const box = { x: from / 2, width: (to - from) / 2, y: 9, height: 12 };
    return { text, confidence: 93, ...box };
  };
  // The number's text is complete, but its box lacks 12 pixels at each end, where marks were read
  // on top of the first and last digit. Blackening that box would leave two digits open.
  const read = [
    wordAt("甲", start, 64),
    wordAt("乙", 64, digits),
    wordAt("“", digits, digits + 12),
    wordAt("34010419", digits + 12, end - 12),
    wordAt("”", end - 12, end),
  ];
  const { x = 0, width = 0 } = signsInInk(read, ink).find(({ text }) => text.startsWith("3")) ?? {};
  expect(2 * x).toBeLessThanOrEqual(digits);
  // The last digit's ink ends at 189, three pixels before its cell does.
  expect(2 * (x + width)).toBeGreaterThanOrEqual(end - 3);
  // What stands before it may have been read as a part of it, and would be black too.
  const joined = signsInInk([wordAt("甲", start, 64), wordAt("H34010419", 64, end)], ink);
  expect(2 * (joined.find(({ text }) => text.startsWith("3"))?.x ?? 0)).toBeGreaterThan(digits - 4);
});

test("a name's signs stay on their own ink where the recogniser saw one too many or left out those behind them", () => {
  // In pixels: rows of characters that are 24 wide, the second one with a cell beside it.
  const ink = inkWhere(700, 160, (x, y) => {
    // Characters are 21 pixels of ink in steps of 24. The third call paints six of them in the
    // second row, of which the reading below has only three.
    const isRow = (top: number, from: number, count: number) =>
      y >= top && y < top + 22 && x >= from && x < from + 24 * count && (x - from) % 24 < 21;
    return isRow(20, 40, 10) || isRow(100, 40, 5) || isRow(100, 400, 6);
  });
  const row = (text: string, left: number, y: number) =>
    [...text].map((sign, index) => ({
      text: sign,
      confidence: sign === "上" ? 0 : 93,
      x: (left + 24 * index) / 2 + 2,
      y,
      width: 10,
      height: 11,
    }));
  // Each sign is 2 points further off than the one before, as if the recogniser had spread three
  // signs over the ink of more.
  const cell = row("高峰验", 400, 50).map((word, index) => ({ ...word, x: word.x + 2 * index }));
  const read = [...row("甲方向阳上自愿免除它", 40, 10), ...row("二月三日前", 40, 50), ...cell];
  const laid = signsInInk(read, ink);
  // Rounds to steps of 6 points, half a character, so small shifts pass and a sign laid on its
  // neighbour's ink does not.
  const leftOfSign = (sign: string) => Math.round((laid.find(({ text }) => text === sign)?.x ?? 0) / 6);
  expect(["向", "阳", "高", "峰", "验"].map(leftOfSign)).toEqual(
    [44, 56, 200, 212, 224].map((x) => Math.round(x / 6)),
  );

  // 丁　一, with a sign seen in the gap.
  const signature = inkWhere(300, 60, (x, y) => {
    // The first sign has a bar and a stem, the second only a bar, and between pixels 62 and 84
    // there is nothing. The middle word of the reading lies mostly over that space, so three words
    // must come down to two.
    const isBar = (from: number, top: number) => x >= from && x < from + 22 && y >= top && y < top + 3;
    return isBar(40, 20) || isBar(84, 31) || (x >= 50 && x < 53 && y >= 20 && y < 42);
  });
  const seen = [
    { text: "了", confidence: 86, x: 21, width: 5 },
    { text: "本", confidence: 95, x: 26, width: 18 },
    { text: "一", confidence: 88, x: 44, width: 9 },
  ].map((word) => ({ ...word, y: 10, height: 11 }));
  expect(signsInInk(seen, signature)).toHaveLength(2);
});

test("a sign or digits that stay open beside their black are told", () => {
  const wordAt = (text: string, x: number, width = 12 * text.length): ScannedWord => ({
    text,
    confidence: 93,
    x,
    y: 10,
    width,
    height: 12,
  });
  // `again` is what a second reading of the copy finds, and `others` are words of the first
  // reading that stand near the place.
  const leftBeside = (phrase: string, place: ScannedWord[], again: ScannedWord, ...others: ScannedWord[]) =>
    partsBeside([{ page: 1, phrase, place, words: [...place, ...others] }], new Map([[1, [again]]])).map(
      ({ text }) => text,
    );
  // The sign begins at 125, just behind a black that ends at 124, so it is probably the name's own
  // sign that was missed.
  expect(leftBeside("向阳", [wordAt("向", 100), wordAt("阳", 112)], wordAt("阳", 125))).toEqual(["阳"]);
  expect(
    leftBeside("610303198409223513", [wordAt("610303198409223513", 112, 90)], wordAt("61", 100, 11)),
  ).toEqual(["61"]);
  // A digit is seen right behind the number, but the first reading has a full stop over the same
  // spot. It is taken for that mark and not for a digit left open.
  const number = [wordAt("13509163482", 112, 60)];
  expect(leftBeside("13509163482", number, wordAt("6", 173, 5), wordAt("。", 172, 6))).toEqual([]);
});

test("seals are told as not read wherever they stand, since a signature may be below, and the frame of a table is not", () => {
  type Shape = (x: number, y: number) => boolean;
  const ringAt =
    (left: number, top: number): Shape =>
    (x, y) =>
      Math.abs(Math.hypot(x - left, y - top) - 110) < 4;
  const frame: Shape = (x, y) => {
    // As on a page that lies askew.
    const [beside, above] = [Math.abs(x - 300 + 0.02 * y), Math.abs(y - 300 - 0.02 * x)];
    // A border four pixels thick around 560 by 220. The slant of 0.02 shifts a side by some 11
    // pixels over its length, so its lines are not straight rows or columns of pixels.
    return Math.max(beside - 280, above - 110) <= 0 && Math.max(beside - 276, above - 106) > 0;
  };
  // Gives no words at all, so everything that is reported comes from the shape of the ink. Widths
  // are in tens of points, which leaves room for a margin around the ink.
  const widths = (...shapes: Shape[]) =>
    unreadText(
      [],
      inkWhere(600, 600, (x, y) => shapes.some((has) => has(x, y))),
    ).map(({ width }) => Math.round(width / 10));
  // A ring is about 228 pixels wide, or 114 points, and is told as 12 with its margin. Two that
  // touch span 428 pixels and are told as one piece of 22. Lines through or beside a ring may
  // widen it a little but must not hide it, and lines without a ring give nothing.
  expect({
    whole: widths(ringAt(300, 300)),
    "cut by the edge": widths(ringAt(300, 560)),
    "two that touch": widths(ringAt(200, 300), ringAt(400, 310)),
    "on a frame": widths(ringAt(300, 400), frame),
    "over a table": widths(ringAt(300, 300), (x, y) => x > 20 && x < 580 && y % 34 < 3),
    frame: widths(frame),
    "a copy's dark edge": widths((x, y) => x < 16 + 6 * Math.sin(y / 9) || y > 580),
    "a line in a small frame": widths((x, y) => {
      // The frame is 120 pixels wide and the writing in it 80. The result of 4 is that of the
      // writing, 40 points, so the frame itself is left out.
      const [beside, above] = [Math.abs(x - 300), Math.abs(y - 300)];
      return (
        (Math.max(beside - 60, above - 40) <= 0 && Math.max(beside - 57, above - 37) > 0) ||
        (beside < 40 && above < 10 && x % 8 < 3)
      );
    }),
    "boxes to tick": widths(
      (x, y) => y > 300 && y < 320 && x % 80 < 20 && !(y > 302 && y < 318 && x % 80 > 1 && x % 80 < 18),
    ),
  }).toEqual({
    whole: [12],
    "cut by the edge": [12],
    "two that touch": [22],
    "on a frame": [13],
    "over a table": [13],
    frame: [],
    "a copy's dark edge": [],
    "a line in a small frame": [4],
    "boxes to tick": [],
  });
});

test("what was read badly below a seal or with the lines around it is told as not read, and so is a sign taken for a mark", () => {
  // Ten characters of 24 pixels, from 50 to 170 in points. Six signs read at 12 points each
  // explain the ink up to 122, and the last four are what the cases below are about.
  const ink = inkWhere(
    600,
    200,
    (x, y) => y >= 102 && y < 122 && x >= 100 && x < 340 && (x - 100) % 24 < 21 && x % 6 < 4,
  );
  const signAt = (text: string, index: number, more: Partial<ScannedWord> = {}) => {
    const box = { x: 50 + 12 * index, y: 50, width: 12, height: 12 };
    return { text, confidence: 93, ...box, ...more };
  };
  const others = [..."原告要求归还"].map((text, index) => signAt(text, index));
  const toldWith = (...words: ScannedWord[]) => unreadText([...others, ...words], ink).length;
  // One box over all four remaining characters is accepted when it is sure and as high as its
  // line. With no confidence, or 40 high among signs of 12, it explains nothing and the ink is
  // told.
  expect([
    toldWith(signAt("闫", 6, { width: 48 })),
    toldWith(signAt("问", 6, { width: 48, confidence: 0 })),
    toldWith(signAt("隐", 6, { width: 48, y: 30, height: 40 })),
  ]).toEqual([0, 1, 1]);
  // Above a page's text, the same height is that of a heading.
  const below = others.map((word) => ({ ...word, y: 80 }));
  const toldOf = (...heading: string[]) => {
    const width = 120 / heading.length;
    const words = heading.map((text, index) =>
      signAt(text, 0, { x: 50 + width * index, y: 41, width, height: 30 }),
    );
    return unreadText([...below, ...words], ink).length;
  };
  // All three headings cover the same 120 by 30 points. Four signs or a word of letters can fill
  // that width, but a single Chinese sign can't be four times as wide as it is high.
  expect([toldOf(..."租赁合同"), toldOf("Invoice"), toldOf("隐")]).toEqual([0, 0, 1]);
  // The mark's box lies on the ink of a full character, so the sign must not keep being called a
  // mark, or a name would lose its first sign unnoticed.
  const marked = signsInInk(
    [...others, signAt(":", 6), ...[..."金哲山"].map((text, index) => signAt(text, 7 + index))],
    ink,
  );
  expect(marked.some(({ text }) => text === ":")).toBe(false);
});

test("ink as long as a telephone number is asked about, unless a good part of it was read and fits", () => {
  // Returns how often the number is black, asked about and told as not read. The ink is 142 pixels
  // long with a stroke every 13, which makes eleven digits, as many as the number has.
  const stateOf = (text: string, confidence: number) => {
    const words = [{ text, confidence, x: 100, y: 100, width: 73, height: 12 }];
    const { found, unsure } = namesOnScans(new Map([[1, words]]), ["13904518826"]);
    const ink = inkWhere(600, 300, (x, y) => y >= 202 && y < 222 && x >= 202 && x < 344 && x % 13 < 8);
    return [found, unsure, unreadText(words, ink)].map(({ length }) => length);
  };
  // One wrong digit still makes it black, though the low confidence has the ink told as well.
  // Unread ink of the right length is a question about the number if something was surely seen
  // there, and otherwise just an unread place.
  expect([stateOf("13904578826", 60), stateOf("[?]", 92), stateOf("[?]", 0)]).toEqual([
    [1, 0, 1],
    [0, 1, 0],
    [0, 0, 1],
  ]);
});

test("a figure that lacks the ink of its first digits, since they were taken for the name beside it, is told", () => {
  const signAt = (text: string, x: number, width: number) => {
    const box = { x, width, y: 0, height: 12 };
    return { text, confidence: 90, ...box };
  };
  const name = [signAt("常", 0, 12), signAt("青", 12, 12)];
  // The figure has five characters and begins where the name ends. At 20 points wide each has 4,
  // too little beside signs 12 high, so some of its ink must lie under the name. At 32 each has
  // 6.4, which is plausible.
  const cut = [20, 32].map((width) => {
    const words = [...name, signAt("8,000", 24, width)];
    return figuresTooNarrow([{ page: 1, phrase: "常青", place: name, words }]).length;
  });
  expect(cut).toEqual([1, 0]);
});

test("a name that goes on at the head of the next column is black", async () => {
  // The name's first sign ends the left column at 60, and its second begins the column at 300. The
  // short line at 480 stands higher than that head and must not be taken for it.
  const { answer, seen } = await blackenScan(
    [
      { text: "本院查明车辆", x: 60, y: 300 },
      { text: "现已登记于刘", x: 60, y: 320 },
      { text: "第四期", x: 480, y: 80 },
      { text: "鸣名下由他人", x: 300, y: 100 },
      { text: "鸣谢各方人士", x: 300, y: 120 },
    ],
    ["刘鸣"],
  );
  // Only the sign at the head of the column belongs to the name. The next line begins with the
  // same sign in an ordinary word and stays open.
  expect(seen).toEqual(["本院查明车辆", "现已登记于■", "第四期", "■名下由他人", "鸣谢各方人士"]);
  expect(answer).not.toHaveProperty("notFound");
});

test("a name that goes on at the head of the next page is black, whatever stands at the foot", async () => {
  const cwd = scratchFolder();
  const pdf = await PDFDocument.create();
  for (const lines of [
    ["It was agreed that", "the keys go to Ann"],
    ["Lee, who signed.", "Done."],
  ]) {
    const page = pdf.addPage([300, 300]);
    for (const [index, line] of lines.entries())
      page.drawText(line, { x: 40, y: 250 - 16 * index, size: 12 });
    // Stands below the last line of each page, so the two halves of the name are not next to each
    // other in the order of the text.
    page.drawText("Page", { x: 140, y: 20, size: 9 });
  }
  writeFileSync(path.join(cwd, "a.pdf"), await pdf.save());
  const { stdout } = await runCommand(editPdf, { cwd, args: ["blacken", "a.pdf", "Ann Lee", "b.pdf"] });
  // The two halves count as one name, and neither may be reported as a part that is left.
  expect(JSON.parse(stdout)).toMatchObject({ blackened: { "Ann Lee": 1 } });
  expect(JSON.parse(stdout)).not.toHaveProperty("partsLeft");
});
