/*
 * Pins down how an SVG is readied for the drawing library and what the drawing command says of the
 * result. The first two tests write a file and look at the text that `drawableSvg` gives back,
 * without drawing it. The others run the whole command in a scratch folder and read the JSON that
 * it prints, since sizes and texts over an edge are known only from a picture.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { drawSvg } from "./draw-svg.ts";
import { loadPicture } from "./picture.ts";
import { drawableSvg } from "./svg-words.ts";

const svgOf = (content: string, size = 'width="300" height="150"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}</svg>`;

/**
 * U+202B opens a stretch that is read from the right, and U+202C closes it. U+200E keeps the plus
 * sign in front of its digits.
 */
const PHONE = "\u202bواتساب: \u200e+968\u00a09123\u00a04567\u202c";

// Only in the third row has a line several parts, so only there is `direction` set. The anchor
// "end" of the group then becomes "start", which is the same right end in a text read from the
// right. In the second row each `tspan` has its own `x` and is a line by itself.
test.each([
  [
    "a telephone number behind an Arabic word",
    '<text x="9">واتساب: +968 9123 4567</text>',
    `<text x="9">${PHONE}</text>`,
  ],
  [
    "the lines of one element",
    '<text><tspan x="9">واتساب: +968 9123 4567</tspan> <tspan x="9">20%</tspan></text>',
    `<text><tspan x="9">${PHONE}</tspan> <tspan x="9">20%</tspan></text>`,
  ],
  [
    "the parts of a line, which still ends where it did",
    '<g text-anchor="end"><text x="9">خصم <tspan>20%</tspan> الآن</text></g>',
    '<g text-anchor="end"><text x="9" text-anchor="end" direction="rtl" style="text-anchor:start">' +
      "\u202bخصم\u202c <tspan>\u202b20%\u202c</tspan> \u202bالآن\u202c</text></g>",
  ],
])("in a picture, %s keep their order", (_, written, drawn) => {
  const file = path.join(scratchFolder(), "a.svg");
  writeFileSync(file, svgOf(written));
  expect(String(drawableSvg(file))).toBe(svgOf(drawn));
});

test("texts of a picture have the letters of their own country, and short ones those of the texts around them", () => {
  const file = path.join(scratchFolder(), "a.svg");
  const languagesOf = (...texts: string[]) => {
    writeFileSync(file, svgOf(texts.map((text) => `<text>${text}</text>`).join("")));
    return Array.from(
      String(drawableSvg(file)).matchAll(/<t(?:ext|span)(?: xml:lang="(.*?)")?>/g),
      ([, said]) => said,
    );
  };
  expect(languagesOf("报价单：头像", "直角", "Price", "駅前の広場")).toEqual([
    "zh-CN",
    "zh-CN",
    undefined,
    "ja",
  ]);
  expect(languagesOf("가격 안내를 꼭 확인해 주세요: 價格", "歡迎光臨")).toEqual(["ko", "zh-TW"]);
  // The `tspan` is judged by its own words, while 直角 before it takes the language of all texts
  // together.
  expect(languagesOf("歡迎光臨，價目表", "直角<tspan>欢迎光临</tspan>")).toEqual(["zh-TW", "zh-TW", "zh-CN"]);
  expect(languagesOf("営業時間のご案内", "東京", "直角")).toEqual(["ja", "ja", "ja"]);
  writeFileSync(file, svgOf('<g xml:lang="ja"><text>直角</text></g>'));
  expect(String(drawableSvg(file))).toBe(svgOf('<g xml:lang="ja"><text>直角</text></g>'));
});

test("texts that run over the edge of a picture or of their box are named, and no others", async () => {
  const overIn = async (content: string, size?: string) => {
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.svg"), svgOf(content, size));
    const { stdout } = await runCommand(drawSvg, { cwd, args: ["a.svg", "a.png"], env: {} });
    const { textsCut, textsOverShape } = JSON.parse(stdout);
    return [textsCut?.texts ?? [], textsOverShape?.texts ?? []];
  };
  const ground = '<rect width="100%" height="100%" fill="#fff"/>';
  // The check gives each shape a fill of its own, so a box with `fill="none"` counts too. It
  // reaches from 20 to 110, and its text begins at 25.
  const box = '<g transform="translate(20 20)"><rect width="90" height="30" fill="none" stroke="#000"/>';
  const fitting = `${ground}${box}<text x="5" y="20" font-size="14">Fits</text></g>
    <path d="M0 0 L300 150" stroke="#000"/><text x="150" y="80" text-anchor="middle">Across a line</text>`;
  expect(await overIn(fitting)).toEqual([[], []]);
  // The first text leaves the white ground and the picture at once, but one that is cut isn't
  // listed again as over its shape.
  expect(
    await overIn(`${fitting}<text x="270" y="140">Over the edge</text>
      ${box}<text x="5" y="20" font-size="14">Longer than its box</text></g>`),
  ).toEqual([["Over the edge"], ["Longer than its box"]]);
  const lines = ["Short", "A much longer line of a long picture"].map(
    (line, index) => `<text x="20" y="${6900 + 40 * index}" font-size="24">${line}</text>`,
  );
  expect(await overIn(`${ground}${lines.join("")}`, 'viewBox="0 0 300 7000"')).toEqual([
    ["A much longer line of a long picture"],
    [],
  ]);
});

test("an SVG becomes a picture of the size that it names, or a sharper one, with the logo beside it", async () => {
  const cwd = scratchFolder();
  mkdirSync(path.join(cwd, "my logo"));
  const red = sharp({ create: { width: 3, height: 2, channels: 3, background: "red" } });
  writeFileSync(path.join(cwd, "my logo", "a.png"), await red.png().toBuffer());
  const logo = '<image href="my%20logo/a.png" width="300" height="150" preserveAspectRatio="none"/>';
  const draw = async (svg: string, name = "a.svg", ...more: string[]) => {
    writeFileSync(path.join(cwd, name), svg);
    return JSON.parse((await runCommand(drawSvg, { cwd, args: [name, "a.png", ...more], env: {} })).stdout);
  };
  const shownWidth = async (name: string) =>
    Math.round((await loadPicture(name, path.join(cwd, name), cwd)).width);
  expect(await draw(svgOf("", 'width="1080" height="1920"'))).toMatchObject({ width: 1080, height: 1920 });
  // An A3 page at 300 dots an inch.
  const paper = 'width="420mm" height="297mm" viewBox="0 0 1680 1188"';
  // 420 mm / 25.4 * 300 = 4960.6 pixels, and 297 mm make 3507.9.
  expect(await draw(svgOf("", paper), "plan.svg")).toMatchObject({ width: 4961, height: 3508 });
  // A column of a journal, which is as wide in a document, whichever file that takes.
  const figure = svgOf("", 'width="85mm" height="60mm" viewBox="0 0 85 60"');
  for (const [dpi, width] of [
    ["300", 1004],
    ["600", 2008],
  ] as const) {
    expect(await draw(figure, "b.svg", "--dpi", dpi)).toMatchObject({ width });
    expect((await sharp(path.join(cwd, "a.png")).metadata()).density).toBe(Number(dpi));
    // The density in the PNG undoes the finer drawing: 1004 / 300 * 96 and 2008 / 600 * 96 are
    // both 321.3, as are 85 mm at 96 dots an inch.
    expect([await shownWidth("a.png"), await shownWidth("b.svg")]).toEqual([321, 321]);
  }
  expect(await draw(svgOf(""), "a.svg", "--dpi", "600")).toMatchObject({
    ok: false,
    message: expect.stringContaining('width="85mm"'),
  });
  // The Arabic text makes `drawableSvg` return a buffer, which has no folder, so the logo must go
  // in as data, with "%20" decoded to find it.
  expect(await draw(svgOf(`${logo}<text>محل سالم</text>`))).toMatchObject({ width: 800, height: 400 });
  expect((await sharp(readFileSync(path.join(cwd, "a.png"))).stats()).isOpaque).toBe(true);
  expect(await draw("<svg><text>محل</svg>")).toMatchObject({
    ok: false,
    message: expect.stringContaining("cannot be drawn"),
  });
});
