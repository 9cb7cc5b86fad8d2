/*
 * Runs the presentation command on small decks written as JSON and checks the XML in the zip that
 * comes out. One helper writes the input files, runs the command and opens the result, which may
 * go in again as the template of a further deck; the others build on it to return a chart's XML or
 * the letter sizes of given texts. Most checks are regular expressions over the markup, so they
 * rest on the order of its elements. Sizes there are in hundredths of a point and lengths in EMU,
 * 914,400 to the inch.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "./make-presentation.ts";

/** Null for a deck that is refused. */
async function madeFrom(
  json: string,
  template?: JSZip | null,
  files: Readonly<Record<string, string>> = {},
): Promise<JSZip | null> {
  const cwd = scratchFolder();
  // The plan is spread last, so it wins over an extra file that is also called d.json.
  for (const [name, content] of Object.entries({ ...files, "d.json": json }))
    writeFileSync(path.join(cwd, name), content);
  // The template is an open zip in memory, written out anew for each call. A test can therefore
  // pass on a deck it got from an earlier call, also after changing entries in it.
  if (template) writeFileSync(path.join(cwd, "t.pptx"), await template.generateAsync({ type: "uint8array" }));
  const form = template ? ["--template", "t.pptx"] : [];
  const { stdout } = await runCommand(makePresentation, { cwd, args: ["d.json", "d.pptx", ...form] });
  // The command reports on stdout as JSON, and the deck is read back only if that says ok. Refusal
  // is thus seen in the report and not in a missing file.
  return JSON.parse(stdout).ok ? JSZip.loadAsync(readFileSync(path.join(cwd, "d.pptx"))) : null;
}

/**
 * Null means that the deck was refused, an empty string that it was made without a chart. Tests of
 * refusal rely on this difference. The accent is fixed here because the test of colours expects it
 * back.
 */
async function chartIn(slide: object): Promise<string | null> {
  const deck = await madeFrom(JSON.stringify({ slides: [slide], accent: "1F4E79" }));
  return deck && ((await deck.file(/charts\/chart\d+\.xml$/)[0]?.async("string")) ?? "");
}

// The plan is typed as text because JSON.stringify would lose what is tested: 0.90 would already
// arrive as 0.9. In the table 0.90 keeps its last zero while 12.0 becomes 12; the chart's XML must
// hold the plain number 0.9.
test("a number stands in a table as it is written, and is one in a chart", async () => {
  const deck = await madeFrom(`{ "textSize": 20.00, "slides": [
    { "title": "A", "table": [["Mean", "SD"], [3.62, 0.77], [12.0, 0.90]] },
    { "title": "B", "chart": { "type": "bar", "labels": ["x", "y"], "series": [{ "name": "s", "values": [0.90, null] }] } }
  ] }`);
  const slide = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
  // The pattern takes texts made of digits and points, at least two characters long, so the title
  // and the column heads drop out. What is left comes in the order of the rows.
  expect(slide.match(/(?<=<a:t>)[\d.]+\.?\d+(?=<)/g)).toEqual(["3.62", "0.77", "12", "0.90"]);
  const chart = await deck?.file(/charts\/chart\d+\.xml$/)[0]?.async("string");
  expect(chart).toContain("<c:v>0.9</c:v>");
});

test("a footer is left out as in a Word file", async () => {
  // Gives the texts that stand in the layouts, not on the slides. The pattern asks for at least
  // one character, so empty texts don't count, and match gives null when there are none, which is
  // what "none" as a footer must lead to.
  const textsWith = async (footer: string) => {
    const deck = await madeFrom(JSON.stringify({ footer, slides: [{ title: "A", bullets: ["B"] }] }));
    const layouts = deck?.file(/slideLayouts\/slideLayout\d+\.xml$/) ?? [];
    return (await Promise.all(layouts.map((file) => file.async("string")))).join().match(/<a:t>.+?<\/a:t>/g);
  };
  expect([await textsWith("Ours"), await textsWith("none")]).toEqual([["<a:t>Ours</a:t>"], null]);
});

// Each expected list has one colour for each part that is looked at. For a bar or a slice these
// are its two points, the first in the accent and the second in its own colour. Undefined stands
// for no chart XML at all: a line whose only series is "2026" has nothing called "Ours" that could
// take the colour.
test.each([
  { what: "a bar", chart: { type: "column" }, expected: ["1F4E79", "C00000"] },
  { what: "a slice", chart: { type: "pie" }, expected: ["1F4E79", "C00000"] },
  {
    what: "a series",
    chart: { type: "line", series: [{ name: "Ours", values: [1, 2] }] },
    expected: ["C00000"],
  },
  { what: "no point of a line", chart: { type: "line" }, expected: undefined },
])("$what has a colour of its own", async ({ chart, expected }) => {
  // The case is spread over these defaults, so a series that it names replaces the usual one as a
  // whole. The label "Ours" stays in the line chart of that case too, but there the series has the
  // colour.
  const usual = { labels: ["Others", "Ours"], series: [{ name: "2026", values: [1, 2] }] };
  const drawn = await chartIn({ title: "Lead", chart: { ...usual, ...chart, colours: { Ours: "#c00000" } } });
  // Bars and slices with colours of their own have dPt elements. Without any, the text from the
  // first series on is taken as one piece, so that the first fill found in it is that of the
  // series. A refused deck gives undefined.
  const ofPoints =
    drawn?.match(/<c:dPt>.*?<\/c:dPt>/gs) ?? (drawn ? [drawn.slice(drawn.indexOf("<c:ser>"))] : undefined);
  // The colour was given as "#c00000" and is expected without its sign and in capitals.
  expect(ofPoints?.map((point) => /<a:solidFill>\s*<a:srgbClr val="(\w+)"/.exec(point)?.[1])).toEqual(
    expected,
  );
});

// The second value is null and the third is 0, so that a missing value can be told from a zero:
// the first must go, the second must stay, even though it lies below the axis minimum of 0.5.
test("measured values stand where their numbers say, with a line fitted to them", async () => {
  const chart = {
    type: "scatter",
    labels: [0.1, 0.2, 0.5],
    series: [{ name: "U", values: [1.37, null, 0] }],
    axes: ["I / A", "U / V"],
    line: "linear",
    lineFrom: 0,
    min: 0.5,
    max: 1.5,
  };
  const drawn = await chartIn({ title: "Cell", chart });
  // In the markup an axis has its limits before its title. Limits that stand between the two
  // titles therefore belong to the second axis, the one of the values, and not to the first.
  expect(drawn).toMatch(/I \/ A.*<c:max val="1\.5"\/><c:min val="0\.5"\/>.*U \/ V/s);
  // The line is to begin at 0 and the first measured point is at 0.1, so it reaches back by 0.1.
  // The schema fixes the order in a series, which is why the fitted line has to come before the
  // values.
  expect(drawn).toMatch(/<c:trendline>.*<c:backward val="0\.1"\/>.*<\/c:trendline><c:xVal>/s);
  // Reads the numbers of both coordinates. The point without a value has to vanish from both
  // lists, 0.2 along with its null, or the later points would be paired wrongly.
  const [along, up] = ["xVal", "yVal"].map((name) =>
    new RegExp(`<c:${name}>.*</c:${name}>`, "s").exec(drawn ?? "")?.[0].match(/(?<=<c:v>)[^<]*/g),
  );
  expect([along, up]).toEqual([
    ["0.1", "0.5"],
    ["1.37", "0"],
  ]);
  // Words can't be places on an axis, so the same chart with words as labels is refused.
  expect(await chartIn({ title: "Cell", chart: { ...chart, labels: ["a", "b", "c"] } })).toBeNull();
});

test("thousands of measured values on a slide are dots so small that their scatter shows, and no figure of an axis stands among them", async () => {
  // The labels run from 0 to 2999 and the values from -2 to 4. With values below zero the axes
  // cross inside the plot, where figures next to an axis would stand among the dots.
  const labels = Array.from({ length: 3000 }, (_, index) => index);
  const series = [{ name: "Delay", values: labels.map((label) => (label % 7) - 2) }];
  const drawn = await chartIn({ title: "Trips", chart: { type: "scatter", labels, series } });
  // Sets are compared since the size may occur many times; one differing size would fail. 2 is the
  // smallest marker size that the format allows.
  expect(new Set(drawn?.match(/(?<=<c:size val=")\d+/g))).toEqual(new Set(["2"]));
  // "low" puts the figures at the low edge of the plot instead of next to the axis line. Two
  // matches are expected, one for each axis.
  expect(drawn?.match(/(?<=<c:tickLblPos val=")\w+/g)).toEqual(["low", "low"]);
});

test.each([
  ["to fill in", ["", ""], true],
  ["of results", [1.37, 1.28], false],
])("a table %s has lines between its cells only where somebody writes", async (_, cells, hasLines) => {
  // The cases differ in the two cells beside "U / V": empty ones make the table a form, numbers
  // make it a report. All else is equal, so the lines can only depend on these cells.
  const table = [
    ["Try", 1, 2],
    ["U / V", ...cells],
  ];
  const deck = await madeFrom(JSON.stringify({ slides: [{ title: "Cell", table }] }));
  const slide = await deck?.file("ppt/slides/slide1.xml")?.async("string");
  // Looks for a left border with a solid fill in any cell. A border element without a fill, which
  // draws nothing, doesn't count.
  expect(/<a:lnL [^>]*><a:solidFill>/.test(slide ?? "")).toBe(hasLines);
});

/**
 * Falls from five digits to three, so the longest values need wide bars to stand above, while the
 * last points of two similar lines lie very close together.
 */
const SALES = [11659, 7996, 2472, 1808, 1009, 460, 447, 107];
// Bullets beside the chart take room from it and so make its bars narrow. That hides 11659 but not
// 9, whose text is short. For lines the distance counts: with a growth of 2 they run at 9 and 18,
// with 1.02 the last points are 107 and 109.
test.each([
  { what: "wide bars", values: SALES, growth: 1.3, areShown: true },
  { what: "narrow bars", values: SALES, growth: 1.3, bullets: ["One"], areShown: false },
  {
    what: "narrow bars with short values",
    values: [9, 5, 3, 2],
    growth: 2,
    bullets: ["One"],
    areShown: true,
  },
  { what: "lines apart", values: [9, 8, 9, 7], growth: 2, type: "line", areShown: true },
  { what: "lines that nearly meet", values: SALES, growth: 1.02, type: "line", areShown: false },
])("the values of $what stand there only if each can be read", async (given) => {
  const { values, growth, type = "column", bullets, areShown } = given;
  // Makes two series from the same values, the second multiplied by the growth and rounded, so 107
  // at 1.3 becomes 139.
  const series = [1, growth].map((factor) => ({
    name: `${factor}`,
    values: values.map((value) => Math.round(value * factor)),
  }));
  const drawn = await chartIn({
    title: "Sales",
    bullets,
    chart: { type, labels: values.map((_, index) => `P${index}`), series },
  });
  expect(/<c:showVal val="(\d)"/.exec(drawn ?? "")?.[1]).toBe(areShown ? "1" : "0");
  // Columns that carry their values need no axis of values, so it is deleted. A line chart keeps
  // its axis even where the values are shown, and so do columns without them.
  const hidden = type === "column" && areShown ? "1" : "0";
  expect(/<c:valAx>.*?<c:delete val="(\d)"/s.exec(drawn ?? "")?.[1]).toBe(hidden);
});

test.each([
  { count: 12, series: 1 },
  { count: 17, series: 1 },
  { count: 14, series: 2 },
])("$count bars below each other with $series values each have room for all their names", async (given) => {
  // The names have six or seven characters. What limits their size here is the height that each
  // bar gets, not their length.
  const labels = Array.from({ length: given.count }, (_, index) => `Line ${index}`);
  const series = Array.from({ length: given.series }, (_, year) => ({
    name: `${year}`,
    values: labels.map((_, index) => 70 + index),
  }));
  const drawn = await chartIn({ title: "On time", chart: { type: "bar", labels, series } });
  const size = Number(/<c:catAx>.*?<a:defRPr sz="(\d+)"/s.exec(drawn ?? "")?.[1]) / 100;
  // The chart is about 290 points high, less its legend and the axis of its values.
  const height = 290 - (given.series > 1 ? 70 : 0);
  expect(size).toBeGreaterThanOrEqual(10);
  // A line of text is reckoned as 1.36 times its letter size. With 17 bars each has 290 / 17,
  // about 17 points, so letters must stay below 12.5; with 14 bars and a legend it is 220 / 14,
  // about 15.7, which allows 11.5. The check before it keeps the names from simply shrinking to
  // fit.
  expect(size * 1.36).toBeLessThan(height / given.count);
});

/** Of the letters in which each of these texts stands. */
async function sizesIn(deck: object, texts: readonly string[], template?: JSZip | null): Promise<number[]> {
  const made = await madeFrom(JSON.stringify(deck), template);
  const slides = await Promise.all(
    (made?.file(/slides\/slide\d+\.xml$/) ?? []).map((one) => one.async("string")),
  );
  return texts.map((text) => {
    // No new run may begin between the size and the text, so the size found is that of the text's
    // own run. The text goes into the pattern as it is, and callers have to escape signs such as
    // "+". A text that isn't found gives NaN, which fails the comparisons made with it.
    const [, size] = new RegExp(`sz="(\\d+)"(?:(?!<a:r>).)*<a:t>${text}<`, "s").exec(slides.join("")) ?? [];
    return Number(size) / 100;
  });
}

test.each([
  { what: "a usual deck", textSize: undefined, label: "全年收入" },
  { what: "a deck for a room", textSize: 32, label: "全年收入" },
  { what: "a deck for a room with labels of two lines", textSize: 28, label: "到馆人次，同比+8.6%" },
])("in $what, key figures are larger than the list below them, and that than their labels", async (given) => {
  const { textSize, label } = given;
  // Four figures share the width of the slide, which makes each narrow. The longest of them is the
  // one measured below, against a single list item and the label.
  const figures = ["21.4 万", "136 场", "3120 个", "31.8 万册"].map((value) => ({ value, label }));
  const slides = [{ title: "Year", figures, bullets: ["九月最好"] }];
  const [figure = 0, list = 0, ofLabel = 0] = await sizesIn({ textSize, slides }, [
    "31.8 万册",
    "九月最好",
    label.replace("+", "\\+"),
  ]);
  expect(figure).toBeGreaterThan(list);
  expect(list).toBeGreaterThan(ofLabel);
});

// The figure is checked for being larger than 150 points and only in the usual deck. Table and
// list go together: 28 points by default, 44 in a deck set at 28, and 16 in one set at 16, where
// the wish for small letters holds although there is room to grow.
test("what stands alone on a slide grows with its room: a number fills it, a small table is as large as a short list", async () => {
  const table = [
    ["", "Now"],
    ["Fine", "£40"],
  ];
  const slides = [
    { title: "On time", figures: [{ value: "85", label: "of 100 buses" }] },
    { title: "Fines", table },
    { title: "List", bullets: ["Short"] },
  ];
  const texts = ["85", "Fine", "Short"];
  expect(await sizesIn({ slides }, texts)).toEqual([expect.toSatisfy((size) => size > 150), 28, 28]);
  expect((await sizesIn({ slides, textSize: 28 }, texts)).slice(1)).toEqual([44, 44]);
  expect((await sizesIn({ slides, textSize: 16 }, texts)).slice(1)).toEqual([16, 16]);
});

test("no row of an Arabic table is higher for a line that its texts don't need", async () => {
  const table = [
    ["الجهة", "الهاتف", "المكان"],
    ["السكرتارية", "011-4567890", "غرفة 1-4"],
    ["الإرشاد الطلابي", "011-4567802", "غرفة 1-2"],
  ];
  const deck = await madeFrom(JSON.stringify({ slides: [{ title: "تواصلوا معنا", table }], textSize: 28 }));
  const slide = await deck?.file("ppt/slides/slide1.xml")?.async("string");
  // Takes the heights of the rows in order. Each is compared with the first, so a single row
  // reckoned to need a second line would show. If no rows were found, the two lists would differ
  // in length and the test would fail.
  const heights = Array.from(slide?.matchAll(/<a:tr h="(\d+)"/g) ?? [], ([, height]) => height);
  expect(heights).toEqual(table.map(() => heights[0]));
});

test.each([
  { beside: "words", head: ["操作", "Φ的变化", "指针偏转"], row: ["N极插入", "增大", ""], letters: 28 },
  { beside: "figures", head: ["电压U/V", "电流I/A", "电阻R/Ω"], row: ["0.5", "0.13", ""], letters: 28 },
])("an empty column beside $beside leaves these their room and their large letters", async (one) => {
  // Below the head are three equal rows whose last cell is empty, as in a sheet that pupils fill
  // in.
  const table = [one.head, ...Array.from({ length: 3 }, () => one.row)];
  const deck = await madeFrom(JSON.stringify({ slides: [{ title: "分组实验", table }], textSize: 28 }));
  const slide = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
  const widths = Array.from(slide.matchAll(/<a:gridCol w="(\d+)"/g), ([, width]) => Number(width));
  // The widest column must stay below twice the narrowest. This works both ways: the empty column
  // may neither take the room of the others nor shrink until nothing can be written in it.
  expect(Math.max(...widths)).toBeLessThan(2 * Math.min(...widths));
  // Covers the title as well as the cells, and the smallest size counts. It may not fall below the
  // deck's own text size of 28.
  const sizes = Array.from(slide.matchAll(/<a:rPr [^>]*sz="(\d+)"/g), ([, size]) => Number(size) / 100);
  expect(Math.min(...sizes)).toBeGreaterThanOrEqual(one.letters);
});

test("Arabic words in a chart have the typeface of their slide", async () => {
  const chart = { type: "bar", labels: ["الرابع أ"], series: [{ name: "الغياب", values: [4] }] };
  const deck = await madeFrom(JSON.stringify({ font: "Tahoma", slides: [{ title: "الغياب", chart }] }));
  const xml = (await deck?.file(/charts\/chart\d+\.xml$/)[0]?.async("string")) ?? "";
  // Counts how often the typeface is named for one kind of script. Arabic uses the one for complex
  // scripts ("cs"), so a place that names only the Latin one would show its words in some other
  // typeface. More than one place is demanded, so that equal counts of zero can't pass.
  const named = (script: string) => xml.split(`<a:${script} typeface="Tahoma"/>`).length - 1;
  expect(named("latin")).toBeGreaterThan(1);
  expect(named("cs")).toBe(named("latin"));
});

test("a range of days stays on its line, with the gaps that programs set beside its dash", async () => {
  const figures = [{ value: "2月5日—12日", label: "放假" }];
  // The sum below comes to about 7.54 times the letter size. To stay under 11.6 inches, or 835
  // points, the size may be at most about 110 points.
  const [size = 0] = await sizesIn({ slides: [{ title: "春节", figures }] }, ["2月5日—12日"]);
  // Four characters with the dash, four digits in bold and five gaps.
  expect((size * (4 + 4 * 0.572 + 5 * 0.25)) / 72).toBeLessThan(11.6);
});

test("key figures stay on their line in a wide typeface, which the user's computer may have and this one lacks", async () => {
  const figures = ["39.4 l", "+18%"].map((value) => ({ value, label: "in town" }));
  const deck = { slides: [{ title: "Fuel", figures }] };
  const company = await madeFrom(JSON.stringify({ ...deck, font: "Verdana" }));
  // The first size is the usual one, from a deck without a font of its own. The second names the
  // wide typeface in the plan, the third gets it from a template only. Both ways must lead to
  // letters that fit.
  const sizes = await Promise.all([
    sizesIn(deck, ["39.4 l"], await madeFrom(JSON.stringify(deck))),
    sizesIn({ ...deck, font: "Verdana" }, ["39.4 l"]),
    sizesIn(deck, ["39.4 l"], company),
  ]);
  const [usual = 0, ...wide] = sizes.flat();
  /** Of "+18%" in bold Verdana, by the size of its letters. */
  const width = 0.867 + 2 * 0.711 + 1.272;
  const room = 5.5 * 72;
  // Shows that the test can fail: the width comes to 3.561 times the size and the room is 396
  // points, so sizes up to 111 fit, and the usual size lies above that. The wide ones must lie
  // below it but over 90, so that they aren't shrunk more than needed.
  expect(usual * width).toBeGreaterThan(room);
  for (const size of wide) expect([size > 90, size * width < room]).toEqual([true, true]);
});

test.each([
  ["a dark logo on a light ground", "#123", true],
  ["a white logo on the cover itself", "#fff", false],
])("a cover shows %s, also in a deck made after it", async (_, fill, hasGround) => {
  const files = {
    "logo.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="100"><circle cx="50" cy="50" r="40" fill="${fill}"/></svg>`,
  };
  // The slide's own keys come last, so a case can set the layout while title and logo stay.
  const plan = (slide: object) => JSON.stringify({ slides: [{ title: "Soil", logo: "logo.svg", ...slide }] });
  const deck = await madeFrom(plan({ layout: "cover" }), null, files);
  // The second round uses the deck just made as its template. Exactly one picture is expected
  // there too, so the logo may be neither lost nor doubled. A fill directly behind the shape's
  // outline is the ground that a dark logo needs.
  for (const made of [deck, await madeFrom(plan({ layout: "cover" }), deck, files)]) {
    const slide = (await made?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
    expect(slide.match(/<p:pic>/g)).toHaveLength(1);
    expect(/<\/a:prstGeom><a:solidFill>/.test(slide)).toBe(hasGround);
  }
  // The logo belongs to a cover; the same plan with a section is refused.
  expect(await madeFrom(plan({ layout: "section" }), null, files)).toBeNull();
});

test("a picture fills a slide of its own above its caption, several share the room without covering each other, and a usual slide has its title", async () => {
  const drawing = (width: number, height: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="9" height="9"/></svg>`;
  const files = { "wide.svg": drawing(400, 300), "tall.svg": drawing(300, 400) };
  // Returns for each picture its left, top, width and height in inches. The searches take the
  // first match, and since the offset comes before the extent, a plain "y" finds the offset. The
  // longer "off x" and "ext cx" keep the two horizontal values apart.
  const placesIn = async (slide: object, template?: JSZip | null, textSize?: number) => {
    const deck = await madeFrom(JSON.stringify({ slides: [slide], textSize }), template, files);
    const xml = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
    const pictures = (xml.match(/<p:pic>.*?<\/p:pic>/gs) ?? []).map((one) =>
      ["off x", "y", "ext cx", "cy"].map(
        (name) => Number(new RegExp(`${name}="(\\d+)"`).exec(one)?.[1]) / 914_400,
      ),
    );
    return { deck, pictures: pictures as [number, number, number, number][] };
  };
  const work = { layout: "picture", title: "Tea", subtitle: "2026", image: "wide.svg" };
  const { deck: portfolio, pictures: alone } = await placesIn(work);
  // A picture of 4 to 3 that is 6.6 inches high is 8.8 wide. On a slide of 13.33 inches this
  // leaves 2.27 on either side, so it stands in the middle and begins at the upper edge.
  expect(alone).toEqual([[expect.closeTo(2.27), 0, expect.closeTo(8.8), expect.closeTo(6.6)]]);
  // Also where it is added to such a presentation later, but never over what a company's own slides show there.
  expect((await placesIn(work, portfolio)).pictures).toEqual(alone);
  // For a hall, the caption is as large as other texts, and the picture leaves it the room.
  const hall = await placesIn(work, null, 28);
  const layouts = await Promise.all(
    (hall.deck?.file(/slideLayouts\/slideLayout\d+\.xml$/) ?? []).map((one) => one.async("string")),
  );
  const caption = layouts.find((xml) => xml.includes('name="picture"')) ?? "";
  const sizes = [...caption.matchAll(/<a:lvl1pPr.*?sz="(\d+)"/gs)].map(([, size]) => Number(size) / 100);
  expect(sizes).toEqual([35, 28]);
  // Below the middle of a picture that is narrower than the slide.
  expect(caption.match(/<a:lvl1pPr[^>]* algn="ctr"/g)).toHaveLength(2);
  // Offsets of zero are dropped, since they don't tell where the caption is; the first one left is
  // taken as its upper edge. The picture has to end above it and still be more than 6 inches high.
  const [top = 0] = [...caption.matchAll(/<a:off x="\d+" y="(\d+)"/g)]
    .map(([, y]) => Number(y) / 914_400)
    .filter(Boolean);
  const [[, y = 0, , height = 0] = []] = hall.pictures;
  expect([y + height <= top, height > 6]).toEqual([true, true]);
  expect((await placesIn(work, hall.deck)).pictures).toEqual(hall.pictures);
  // Renaming the layout makes the deck look like one from elsewhere that lacks ours. This changes
  // the open zip itself, so it has to come after the checks that use the portfolio as it was made.
  for (const { name } of portfolio?.file(/slideLayouts\/slideLayout\d+\.xml$/) ?? []) {
    const layout = (await portfolio?.file(name)?.async("string")) ?? "";
    portfolio?.file(name, layout.replace('name="picture"', 'name="Photo"'));
  }
  expect((await placesIn(work, portfolio)).pictures[0]?.[1]).toBeGreaterThan(1);

  const { pictures: usual } = await placesIn({ title: "Tea sells", image: "wide.svg" });
  expect(usual[0]?.[1]).toBeGreaterThan(1.5);
  const shared = { ...work, image: ["wide.svg", "tall.svg", "wide.svg", "tall.svg"] };
  const { pictures } = await placesIn(shared);
  expect(pictures).toHaveLength(4);
  for (const [index, [x, y, w, h]] of pictures.entries()) {
    expect([x >= 0, y >= 0, x + w < 13.34, y + h < 6.61, w * h > 7.5]).not.toContain(false);
    // Compares each pair once. Two pictures are apart if the later one begins to the right of the
    // earlier or below it, which takes for granted that they are laid out in reading order.
    for (const [left, top] of pictures.slice(index + 1)) expect(left >= x + w || top >= y + h).toBe(true);
  }
});

/**
 * Its 32 characters would be 1408 points wide in letters of 44, more than the 960 points of a
 * slide, so it has to break. That is fine for a sentence, which may therefore have large letters.
 */
const SENTENCE = "磁铁穿过铝管时下落得比在空气中慢得多，穿过塑料管时却几乎没有差别";
// The deck asks for 28 points, and the cases tell how far a text may grow beyond. What can break
// grows most. What should stay on one line is held back by its length: the 21 full-width
// characters in the row of answers take 756 points at a size of 36, but 924 at 44. A row that
// can't fit at any size breaks anyway and loses nothing by large letters.
test.each([
  { what: "a sentence in Chinese", slide: { bullets: [SENTENCE] }, text: SENTENCE, size: 44 },
  // The lines of answers stand closer for that.
  ...[
    { what: "a question with four answers", question: "高压锅做饭熟得快，是因为锅里", size: 44 },
    { what: "a long one", question: "冬天从外面走进暖和的教室，眼镜上会起一层雾，这是什么现象？", size: 36 },
  ].map(({ what, question, size }) => {
    // With the question these make five lines, so the height of the slide limits the size as well.
    // A question that itself needs more lines ends at 36 instead of 44.
    const answers = ["A. 气压高", "B. 气压低", "C. 火力更大", "D. 水更多"];
    return { what, slide: { bullets: [question, ...answers] }, text: question, size };
  }),
  {
    what: "a row of answers, which stays one,",
    slide: {
      bullets: ["下列说法正确的是（　　）", "A．速度越大惯性越大　　B．静止的物体没有惯性", "C．对　　D．错"],
    },
    text: "A．速度越大惯性越大　　B．静止的物体没有惯性",
    size: 36,
  },
  {
    what: "one that is too long in any size",
    slide: { bullets: [`A．${SENTENCE}　　B．${SENTENCE}`] },
    text: `A．${SENTENCE}　　B．${SENTENCE}`,
    size: 44,
  },
  {
    what: "one in a column",
    slide: { columns: ["甲", "乙"].map((heading) => ({ heading, bullets: [SENTENCE] })) },
    text: SENTENCE,
    size: 40,
  },
  {
    what: "a short line of Chinese, which stays one,",
    slide: { columns: ["甲", "乙"].map((heading) => ({ heading, bullets: ["提前完成全年销售目标"] })) },
    text: "提前完成全年销售目标",
    size: 32,
  },
  {
    what: "an address behind Chinese, which doesn't break,",
    slide: { bullets: ["详见https://www.example.org/reports/2026/traffic-study"] },
    text: "详见https://www.example.org/reports/2026/traffic-study",
    size: 28,
  },
])("in a deck for a room, $what has $size points", async ({ slide, text, size }) => {
  const slides = [{ title: "思考", ...slide }];
  expect(await sizesIn({ textSize: 28, slides }, [text])).toEqual([size]);
});

// Answers are known by marks that run on: A and B, ① and ②, أ and ب, each on its own line or
// several on a line with wide gaps. Look-alikes must keep their dots: 1.5 and 2.5 are amounts, B
// and K don't follow each other, and "A. Smith and B. Jones" is one phrase.
test.each([
  { list: ["How fast?", "A. 5 m/s", "B. 6 m/s"], isCounted: true },
  { list: ["下列说法正确的是（　　）", "A．0.5 V", "B．2.0 V"], isCounted: true },
  { list: ["求合力（　　）", "A．0　　B．3 N", "C．6 N　　D．12 N"], isCounted: true },
  { list: ["求合力（　　）", "A．0　　B．3 N　　C．6 N　　D．12 N"], isCounted: true },
  { list: ["①对", "②错"], isCounted: true },
  { list: ["أ) نعم", "ب) لا"], isCounted: true },
  { list: ["1.5 kg of flour", "2.5 kg of sugar"], isCounted: false },
  { list: ["B. Jones leads", "K. Lee writes"], isCounted: false },
  { list: ["The plan", "A. Smith and B. Jones"], isCounted: false },
])(
  "the answers to a question have no dots, and begin below each other: $list",
  async ({ list, isCounted }) => {
    const side = /[أ-ي]/.test(list.join()) ? "r" : "l";
    const bullets = { slides: [{ title: list[0], bullets: list }] };
    const template = await madeFrom(JSON.stringify(bullets));
    // As in the presentations of others, its slides have a place for lists, which brings dots along.
    for (const { name } of template?.file(/slideLayouts\/slideLayout\d+\.xml$/) ?? []) {
      const layout = (await template?.file(name)?.async("string")) ?? "";
      // The order matters: "content" has to give up its name before "picture" takes it. The other
      // way round, the former picture layout would become "plain" as well and no layout would be
      // called "content".
      const named = layout
        .replace('name="content"', 'name="plain"')
        .replace('name="picture"', 'name="content"');
      template?.file(name, named);
    }
    // Finds the paragraph of the second entry by its last four characters, because its mark may be
    // set apart from the text. It has dots unless its own properties switch them off, which
    // matters where the layout would bring them.
    const looksIn = async (deck: JSZip | null) => {
      const slide = (await deck?.file(/slides\/slide\d+\.xml$/)[0]?.async("string")) ?? "";
      const line =
        slide.match(/<a:p>.*?<\/a:p>/gs)?.find((one) => one.includes(`${list[1]?.slice(-4)}`)) ?? "";
      return { hasDots: !line.includes("<a:buNone/>"), side: / algn="(\w+)"/.exec(line)?.[1] };
    };
    // The side is compared only for answers. For other lists it may be left to the layout, so it
    // isn't expected on the paragraph.
    const expected = { hasDots: !isCounted, ...(isCounted && { side }) };
    expect(await looksIn(await madeFrom(JSON.stringify(bullets)))).toMatchObject(expected);
    expect(await looksIn(await madeFrom(JSON.stringify(bullets), template))).toMatchObject(expected);
    // The same texts given as lines instead of bullets are centred, except for answers, which
    // would then no longer begin below each other.
    const lines = await looksIn(
      await madeFrom(JSON.stringify({ slides: [{ title: list[0], lines: list }] })),
    );
    expect(lines.side).toBe(isCounted ? side : "ctr");
  },
);

// "least" is a lower limit for the letters of the answers. Beside a figure they may become smaller
// than the deck's own size, 28 where 36 is asked for, but two answers a line save enough height
// for 36 in a deck of 28.
test.each([
  {
    what: "one in letters of 36 points",
    textSize: 36,
    question: "电源电动势3 V，内阻1 Ω，与5 Ω的电阻组成闭合电路，路端电压为（　　）",
    answers: ["A．0.5 V", "B．2.0 V", "C．2.5 V", "D．3.0 V"],
    least: 28,
  },
  {
    what: "a long one",
    question: "质量为 2 kg 的物体沿水平面运动，v-t 图像如图。第 2 s 到第 5 s 内物体所受的合力为（　　）",
    answers: ["A．0", "B．3 N", "C．6 N", "D．12 N"],
    least: 28,
  },
  {
    what: "one with two answers a line",
    question: "2 kg 的物体沿水平面运动，2 s～5 s 内所受的合力为（　　）",
    answers: ["A．0　　B．3 N", "C．6 N　　D．12 N"],
    least: 36,
  },
])(
  "a question for a large room stays legible beside its figure, which gives it room: $what",
  async ({ textSize = 28, question, answers, least }) => {
    const slide = { title: "第2题", bullets: [question, ...answers], image: "a.svg" };
    const files = { "a.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="360" height="240"/>' };
    const deck = await madeFrom(JSON.stringify({ textSize, slides: [slide] }), null, files);
    const xml = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
    expect(Number(/sz="(\d+)"(?:(?!<a:r>).)*<a:t>A．/s.exec(xml)?.[1]) / 100).toBeGreaterThanOrEqual(least);
    // The figure is half as wide again as it is high, so more than 5 inches of width means more
    // than 3.3 of height. Together with the check before, neither words nor figure may win at the
    // other's cost.
    expect(Number(/<p:pic>.*?<a:ext cx="(\d+)"/s.exec(xml)?.[1]) / 914_400).toBeGreaterThan(5);
  },
);

test("where all is to be read from afar, a list is no larger than a long title above it", async () => {
  const title =
    "Vanadium makes nickel iron electrodes twice as active, and they stay so for a hundred hours of work";
  const deck = await madeFrom(JSON.stringify({ textSize: 28, slides: [{ title, bullets: ["Yes"] }] }));
  const sizeIn = async (name: string, pattern: RegExp) =>
    Number(pattern.exec((await deck?.file(name)?.async("string")) ?? "")?.[1]);
  // Both sizes are left in hundredths of a point, as they are only compared with each other. The
  // list has its size on the slide, the title in its layout, which is found through the slide's
  // relationships because its number isn't known.
  const ofList = await sizeIn("ppt/slides/slide1.xml", /sz="(\d+)"(?:(?!<a:r>).)*<a:t>Yes/s);
  const links = (await deck?.file("ppt/slides/_rels/slide1.xml.rels")?.async("string")) ?? "";
  const layout = `ppt/slideLayouts/${/slideLayout\d+\.xml/.exec(links)?.[0]}`;
  expect(ofList).toBeLessThanOrEqual(await sizeIn(layout, /type="title".*?sz="(\d+)"/s));
});

// A line holds 11.93 inches, or 859 points, which is 30 characters of 28 points. With 31 a single
// one would be left over, so the letters shrink to at most 27.7. 29 fit as they are, and 45 leave
// 15 for the second line, so neither needs smaller letters.
test.each([
  { title: "街".repeat(31), isSmaller: true },
  { title: "街".repeat(29), isSmaller: false },
  { title: "街".repeat(45), isSmaller: false },
])("a title of $title.length characters has no last line with a single one", async ({ title, isSmaller }) => {
  const deck = await madeFrom(JSON.stringify({ slides: [{ title, bullets: ["一"] }] }));
  const links = (await deck?.file("ppt/slides/_rels/slide1.xml.rels")?.async("string")) ?? "";
  const layout = await deck
    ?.file(`ppt/slideLayouts/${/slideLayout\d+\.xml/.exec(links)?.[0]}`)
    ?.async("string");
  const size = Number(/type="title".*?sz="(\d+)"/s.exec(layout ?? "")?.[1]) / 100;
  // So that 31 of them stand in one line.
  expect([size < 28, size * title.length <= 11.93 * 72]).toEqual([isSmaller, title.length < 32]);
});

test("no line runs through its own figures", async () => {
  const series = [{ name: "Cost", values: [11.2, 9.7, 11.9] }];
  const drawn = await chartIn({ title: "A", chart: { type: "line", labels: ["Jan", "Feb", "Mar"], series } });
  // The labels have a solid ground of their own, which covers the line where it passes behind the
  // figures.
  expect(drawn).toMatch(/<c:dLbls><c:numFmt [^>]*><c:spPr><a:solidFill>/);
});

test("each slide of a deck in two languages runs in its own direction", async () => {
  const table = [
    ["Item", "Cost"],
    ["Pumps", "4,000"],
  ];
  // Either slide has words of the other script in its list, the English one an Arabic name and the
  // Arabic one an address. The direction must follow the slide as a whole and not any such word.
  const tanks = { title: "Water", bullets: ["Tanks: 9 of 14 (عين سارة is late)"], table };
  const thanks = { title: "شكرًا لكم", bullets: ["للتواصل: ann@example.test"] };
  const sidesIn = async (slides: object[]) => {
    const deck = await madeFrom(JSON.stringify({ slides }));
    return Promise.all(
      slides.map(async (_, index) => {
        const read = async (name: string) => (await deck?.file(name)?.async("string")) ?? "";
        const slide = await read(`ppt/slides/slide${index + 1}.xml`);
        const links = await read(`ppt/slides/_rels/slide${index + 1}.xml.rels`);
        const layout = await read(`ppt/slideLayouts/${/slideLayout\d+\.xml/.exec(links)?.[0]}`);
        // The title's side comes from the layout, the list's from the paragraph on the slide. A
        // table is turned if "Cost" comes before "Item" in the markup; on slides without a table
        // both searches give -1, so it counts as not turned.
        return {
          title: /type="title".*?<a:lvl1pPr[^>]* algn="(\w)"/s.exec(layout)?.[1],
          bullet: /<a:pPr[^>]* algn="(\w)"[^>]*>(?:(?!<a:p>).)*(?:Tanks|للتواصل|سطر)/s.exec(slide)?.[1],
          isTurned: slide.indexOf("Cost") < slide.indexOf("Item"),
        };
      }),
    );
  };
  const [left, right] = ["l", "r"].map((side) => ({ title: side, bullet: side, isTurned: false }));
  expect(await sidesIn([tanks, { ...tanks, title: "Water points" }, thanks])).toEqual([left, left, right]);
  const arabic = { title: "مشروع المياه في القرى", bullets: ["سطر عن Excel"] };
  // Here Arabic slides are in the majority, and the last has a title in Latin letters alone. Its
  // list still makes it run from the right, while the English slide between keeps its own side and
  // the order of its columns.
  expect(await sidesIn([arabic, tanks, { ...arabic, title: "Excel" }])).toEqual([right, left, right]);
});

test("in a template of the other language, titles and lists stand on the slide's own side", async () => {
  const arabic = { title: "مشروع المياه", bullets: ["سطر"] };
  const english = { title: "Water points", bullets: ["Tanks: 9 of 14 (عين سارة is late)"] };
  // Both ways are tried: the first slide sets the language of the template, the second is the one
  // that differs from it.
  for (const [first, second] of [
    [arabic, english],
    [english, arabic],
  ]) {
    const template = await madeFrom(JSON.stringify({ slides: [first] }));
    const deck = await madeFrom(JSON.stringify({ slides: [first, second] }), template);
    const slides = await Promise.all(
      (deck?.file(/slides\/slide\d+\.xml$/) ?? []).map((one) => one.async("string")),
    );
    // The slide is found by its title, and the first paragraph on it is taken as that title. Side
    // and direction are read here and not in the layout, since the layout may have been made for
    // the other language.
    const title = slides.find((slide) => slide.includes(`${second?.title}`))?.match(/<a:pPr[^>]*>/)?.[0];
    expect(title).toContain(second === arabic ? 'algn="r"' : 'algn="l"');
    expect(title).toContain(`rtl="${second === arabic ? 1 : 0}"`);
  }
});

test("new slides for one of our own presentations look like its others, and their titles end above the text below", async () => {
  const question = "Which estate did 98 percent of the people belong to, and who belonged to the other two? ";
  const section = (title: string) => ({ layout: "section", title, subtitle: "Think first" });
  const deckOf = (...slides: object[]) => JSON.stringify({ slides });
  const usual = [{ layout: "cover", title: "Quiz" }, section("One"), { title: "A", bullets: ["b"] }];
  const own = await madeFrom(deckOf(...usual));
  const looksOf = async (json: string, template?: JSZip | null) => {
    const made = await madeFrom(json, template);
    const read = async (name: string) => (await made?.file(name)?.async("string")) ?? "";
    const links = await read("ppt/slides/_rels/slide1.xml.rels");
    const layout = await read(`ppt/slideLayouts/${/slideLayout\d+\.xml/.exec(links)?.[0]}`);
    const [title = ""] = /<p:sp>.*?<\/p:sp>/s.exec(await read("ppt/slides/slide1.xml")) ?? [];
    // A size on the title's own run goes before that of the layout, as it does when the slide is
    // shown. The layout is asked only if the run has none.
    const [, size] =
      /<a:rPr[^>]* sz="(\d+)"/.exec(title) ?? /type="title".*?<a:defRPr[^>]* sz="(\d+)"/s.exec(layout) ?? [];
    const [, edge] = /<a:bodyPr[^>]* anchor="(\w+)"/.exec(title) ?? [];
    return { layout: /<p:cSld name="(\w+)"/.exec(layout)?.[1], size: Number(size) / 100, edge };
  };
  // A short title has 36 points and one of two long questions 28. Both are expected with and
  // without the template, whose own section has a short title, so the long one must not take over
  // its size. The edge "b" ties a title to the bottom of its box: more lines grow upwards, away
  // from the text below.
  for (const [title, size] of [
    ["Two", 36],
    [question.repeat(2), 28],
  ] as const) {
    const expected = { layout: "section", size, edge: "b" };
    expect(await looksOf(deckOf(section(title)))).toEqual(expected);
    expect(await looksOf(deckOf(section(title)), own)).toEqual(expected);
  }
});

test("a wide table stands above its list in whole words, and a narrow one beside it", async () => {
  const list = ["Off by 1.8%"];
  const wide = [
    ["", "碰前 v（m/s）", "碰后 v（m/s）", "碰前 p（kg·m/s）", "碰后 p（kg·m/s）"],
    ["滑块A（200 g）", "0.420", "0.165", "0.0840", "0.0330"],
    ["滑块B（300 g）", "0", "0.165", "0", "0.0495"],
  ];
  // Keeps the first two of the five columns, so the same rows give a table that leaves room beside
  // it.
  const narrow = wide.map((row) => row.slice(0, 2));
  const deck = await madeFrom(
    JSON.stringify({ slides: [wide, narrow].map((table) => ({ title: "Data", table, bullets: list })) }),
  );
  const placesOn = async (number: number) => {
    const slide = (await deck?.file(`ppt/slides/slide${number}.xml`)?.async("string")) ?? "";
    // Adds up the heights of the rows or the widths of the columns. Added to the table's offset,
    // this gives its lower or right edge, against which the place of the list is checked.
    const sum = (pattern: RegExp) =>
      Array.from(slide.matchAll(pattern)).reduce((all, [, value]) => all + Number(value), 0);
    const [, x, y] = /<a:off x="(\d+)" y="(\d+)"\/>(?:(?!<a:off).)*Off by/s.exec(slide) ?? [];
    const [, left, top] = /<p:graphicFrame>.*?<a:off x="(\d+)" y="(\d+)"/s.exec(slide) ?? [];
    return {
      isBelow: Number(y) > Number(top) + sum(/<a:tr h="(\d+)"/g),
      isBeside: Number(x) > Number(left) + sum(/<a:gridCol w="(\d+)"/g),
      size: Number(/sz="(\d+)"[^>]*>(?:(?!<a:r>).)*0\.420/s.exec(slide)?.[1]) / 100,
    };
  };
  const usual = expect.toSatisfy((size) => size >= 20);
  expect(await placesOn(1)).toEqual({ isBelow: true, isBeside: false, size: usual });
  expect(await placesOn(2)).toEqual({ isBelow: false, isBeside: true, size: usual });
});

/**
 * The inner array is a point below the one before it. Flattened, the list has five texts.
 */
const STEPS = ["Open the switch", "Read the meter", ["Twice"], "Note each value", "Close the switch"];
// The shape is the ratio of width to height, and "least" the width in inches that the picture must
// exceed. Flat pictures have their words below. An upright one has them beside it, and so has the
// figure of a question, although it is flat.
test.each([
  { what: "a circuit with two points", shape: [5, 2], bullets: ["It glows", "0.2 A flow"], least: 9 },
  { what: "a timeline with five points", shape: [4, 1], bullets: STEPS, least: 9 },
  { what: "a timeline for a large room", shape: [4, 1], bullets: STEPS, textSize: 28, least: 9 },
  { what: "one in an Arabic deck", shape: [4, 1], bullets: ["يضيء المصباح", "التيار ثابت"], least: 9 },
  { what: "an upright picture with five points", shape: [2, 3], bullets: STEPS, isBeside: true, least: 3.2 },
  {
    what: "the figure of a question",
    shape: [5, 2],
    bullets: ["Which?", "A. 1", "B. 2", "C. 3"],
    isBeside: true,
    least: 7,
  },
])("$what is as large as its words leave it, which keep their size", async (given) => {
  const { shape: [width, height] = [], bullets, textSize, isBeside = false, least } = given;
  const files = {
    "a.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="${width}00" height="${height}00"/>`,
  };
  const slides = [{ title: bullets[0], image: "a.svg", bullets }];
  const deck = await madeFrom(JSON.stringify({ slides, textSize }), null, files);
  const xml = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
  const boxOf = (shape: string) =>
    ["off x", "y", "ext cx", "cy"].map(
      (name) => Number(new RegExp(`${name}="(\\d+)"`).exec(shape)?.[1]) / 914_400,
    );
  const [x = 0, y = 0, w = 0, h = 0] = boxOf(/<p:pic>.*?<\/p:pic>/s.exec(xml)?.[0] ?? "");
  // Lists are the text shapes that aren't placeholders, which leaves out the title. There may be
  // more than one, as points can be spread over several boxes.
  const lists = (xml.match(/<p:sp>.*?<\/p:sp>/gs) ?? []).filter((one) => !one.includes("<p:ph"));
  expect(w).toBeGreaterThan(least);
  const places = lists.map(boxOf).map(([left = 0, top = 0]) => (isBeside ? left >= x + w : top >= y + h));
  // Comparing sets means that all boxes must lie on the expected side, and also that there is at
  // least one: with none the set would be empty and the test would fail.
  expect(new Set(places)).toEqual(new Set([true]));
  const sizes = lists.map((list) => Number(/ sz="(\d+)"/.exec(list)?.[1]) / 100);
  expect(new Set(sizes).size).toBe(1);
  // Boxes share one size, and it may not drop below the deck's own, or 22 where none is given, so
  // a large picture can't be bought with small letters.
  expect(sizes[0]).toBeGreaterThanOrEqual(textSize ?? 22);
  // Across all boxes the texts must be complete and in their order, the inner point included.
  expect(lists.join("").match(/(?<=<a:t>)[^<]+/g)).toEqual(bullets.flat());
});
