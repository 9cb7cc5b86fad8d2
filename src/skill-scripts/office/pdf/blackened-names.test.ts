import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { editPdf } from "./edit-pdf.ts";
import { figuresTooNarrow } from "./names-on-scans.ts";
import { openPdf } from "./shown-pages.ts";

const SIZE = 12;

/** Each character has strokes of its own, as in print. */
function strokesOf(sign: string): [x: number, y: number, width: number, height: number][] {
  const code = (sign.codePointAt(0) ?? 0) * 2_654_435_761;
  const cells = Array.from({ length: 16 }, (_, index) => index).filter((index) => (code >>> index) & 1);
  return [
    [0, 0, 10, 1],
    ...cells.map((index) => [2.6 * (index % 4), 2.6 * Math.floor(index / 4), 2.2, 2.2] as const),
  ] as never;
}

/** Digits are narrower, as in most print. */
const widthOf = (sign: string) => (/\d/.test(sign) ? 0.55 * SIZE : SIZE);
const leftOf = (text: string, index: number) =>
  [...text].slice(0, index).reduce((sum, sign) => sum + widthOf(sign), 0);

interface Line {
  readonly text: string;
  /** What the recogniser makes of it. */
  readonly read?: string;
  /** Its character that is said to reach over those behind it. */
  readonly wide?: string;
  readonly x: number;
  readonly y: number;
}

async function blackenScan(
  lines: readonly Line[],
  phrases: readonly string[],
  options: readonly string[] = [],
) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([600, 800]);
  for (const { text, x, y } of lines)
    for (const [index, sign] of [...text].entries())
      for (const [left, top, width, height] of strokesOf(sign))
        page.drawRectangle({
          x: x + leftOf(text, index) + (left * widthOf(sign)) / SIZE + 0.6,
          y: 800 - y - top - height - 0.6,
          width: (width * widthOf(sign)) / SIZE,
          height,
        });
  writeFileSync(at("scan.pdf"), await pdf.save());
  const words = lines.flatMap(({ text, read = text, wide, x, y }) =>
    [...read].map((sign, index) => {
      const left = x + leftOf(text, index) + 2;
      const width = sign === wide ? 5 * SIZE : widthOf(sign) - 3;
      const box = { left: 3 * left, right: 3 * (left + width), top: 3 * y, bottom: 3 * (y + SIZE) };
      return { text: sign, confidence: sign === text[index] ? 93 : 40, ...box };
    }),
  );
  // The second reading, of the black page, has no time.
  writeFileSync(
    at("reader.cjs"),
    `const fs = require("fs"), read = ${JSON.stringify(at("read"))};
    console.log(fs.existsSync(read) ? "null" : ${JSON.stringify(JSON.stringify(words))});
    fs.writeFileSync(read, "");`,
  );
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const { stdout } = await runCommand(editPdf, {
    cwd,
    args: ["blacken", "scan.pdf", ...phrases, "b.pdf", ...options],
    env,
  });
  const made = await openPdf(readFileSync(at("b.pdf")));
  const { context, scale } = await made.paint(await made.document.getPage(1), 2);
  await made.document.destroy();
  const isBlack = (x: number, y: number, width = SIZE - 2) => {
    const box = [x + 1, y + 1, width, SIZE - 2].map((one) => Math.round(one * scale));
    const { data } = context.getImageData(...(box as [number, number, number, number]));
    return data.filter((value, index) => index % 4 === 0 && value < 100).length / (data.length / 4) > 0.97;
  };
  const seen = lines.map(({ text, x, y }) =>
    [...text]
      .map((sign, index) => {
        const [left, width] = [x + leftOf(text, index), widthOf(sign)];
        return isBlack(left, y, width - 2) ? "■" : isBlack(left, y, width / 6) ? "▌" : sign;
      })
      .join(""),
  );
  return { answer: JSON.parse(stdout), seen };
}

test("a name or an address that is misread on a scan is black all the same, and what may be one is named", async () => {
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
  expect(seen).toEqual([
    "原告■■与被告因合同",
    "男方签名■■年月日止",
    "证人孙伟到庭作证说明",
    "现住■■■■■■■■号内",
    "保证人■■■签字盖章",
    "另有吴刚到场见证此事",
    "判令■■自担三成责任",
    "判令他赔偿■■8500元",
  ]);
  expect(answer).toMatchObject({ ok: true, blackened: { 孙浩: 4 }, notFound: ["吴刚", "郑秀兰"] });
  const named = (list: { text: string; like: string }[]) => list.map(({ text, like }) => `${text}: ${like}`);
  expect(named(answer.alsoBlack).sort()).toEqual(
    ["临芋街道风凰大道: 临邛街道凤凰大道", "何关玲: 何美玲", "等洗: 孙浩"].sort(),
  );
  expect(named(answer.notBlack)).toEqual(["昊刚: 吴刚"]);
});

test("what may be a name is open in a copy that looks unfinished, until each place is decided by its number", async () => {
  const lines = [
    { text: "原告高明要求归还74000元", x: 100, y: 100 },
    { text: "被告的算法并不高明", x: 100, y: 130 },
    { text: "应向高明73500元计息", x: 100, y: 160 },
    { text: "另有吴刚到场见证", read: "另有昊刚到场见证", x: 100, y: 190 },
  ];
  const first = await blackenScan(lines, ["高明", "吴刚"]);
  expect(first.seen).toEqual([
    "原告■■要求归还74000元",
    "被告的算法并不■■",
    "应向■■73500元计息",
    "另有吴刚到场见证",
  ]);
  expect(first.answer).toMatchObject({ unfinished: expect.any(String), notBlack: [{ text: "昊刚" }] });
  expect(first.answer).not.toHaveProperty("output");
  const word = first.answer.black.find((one: string) => one.includes("并不[高明]")).split(" ")[0];
  const second = await blackenScan(lines, ["高明", "吴刚"], ["--black", "all", "--open", word]);
  expect(second.seen).toEqual([
    "原告■■要求归还74000元",
    "被告的算法并不高明",
    "应向■■73500元计息",
    "另有■■到场见证",
  ]);
  expect(second.answer).not.toHaveProperty("unfinished");
});

test("a copy stays unfinished while a name was found nowhere, a line was not read or a number hits nothing", async () => {
  const lines = [
    { text: "原告高明要求归还欠款", x: 100, y: 100 },
    { text: "一、龚巍应支付利息", read: "", x: 100, y: 130 },
    { text: "被告对此没有异议", x: 100, y: 160 },
  ];
  const first = await blackenScan(lines, ["高明", "龚巍"], ["--black", "1-300-500"]);
  expect(first.answer).toMatchObject({
    unfinished: expect.any(String),
    notFound: ["龚巍"],
    notRead: [{ number: expect.stringMatching(/^1-(99|10\d)-1[23]\d$/) }],
    numbersNotFound: ["1-300-500"],
  });
  const [line] = first.answer.notRead;
  const second = await blackenScan(lines, ["高明", "龚巍"], ["--black", line.number]);
  expect(second.seen[1]).toBe("■".repeat(9));
  expect(second.answer).toMatchObject({ unfinished: expect.any(String) });
  expect(second.answer).not.toHaveProperty("notRead");
  const third = await blackenScan(lines, ["高明", "龚巍"], ["--open", line.number, "--absent", "龚巍"]);
  expect(third.answer).not.toHaveProperty("unfinished");
});

test("a figure that lacks the ink of its first digits, since they were taken for the name beside it, is told", () => {
  const signAt = (text: string, x: number, width: number) => {
    const box = { x, width, y: 0, height: 12 };
    return { text, confidence: 90, ...box };
  };
  const name = [signAt("常", 0, 12), signAt("青", 12, 12)];
  const cut = [20, 32].map((width) => {
    const words = [...name, signAt("8,000", 24, width)];
    return figuresTooNarrow([{ page: 1, phrase: "常青", place: name, words }]).length;
  });
  expect(cut).toEqual([1, 0]);
});

test("a name that goes on at the head of the next column is black", async () => {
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
    page.drawText("Page", { x: 140, y: 20, size: 9 });
  }
  writeFileSync(path.join(cwd, "a.pdf"), await pdf.save());
  const { stdout } = await runCommand(editPdf, { cwd, args: ["blacken", "a.pdf", "Ann Lee", "b.pdf"] });
  expect(JSON.parse(stdout)).toMatchObject({ blackened: { "Ann Lee": 1 } });
  expect(JSON.parse(stdout)).not.toHaveProperty("partsLeft");
});
