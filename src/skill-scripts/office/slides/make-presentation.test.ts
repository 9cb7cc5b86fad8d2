import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "./make-presentation.ts";

/** Null for a deck that is refused. */
async function madeFrom(json: string): Promise<JSZip | null> {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "d.json"), json);
  const { stdout } = await runCommand(makePresentation, { cwd, args: ["d.json", "d.pptx"] });
  return JSON.parse(stdout).ok ? JSZip.loadAsync(readFileSync(path.join(cwd, "d.pptx"))) : null;
}

async function chartIn(slide: object): Promise<string | null> {
  const deck = await madeFrom(JSON.stringify({ slides: [slide], accent: "1F4E79" }));
  return deck && ((await deck.file(/charts\/chart\d+\.xml$/)[0]?.async("string")) ?? "");
}

test("a number stands in a table as it is written, and is one in a chart", async () => {
  const deck = await madeFrom(`{ "textSize": 20.00, "slides": [
    { "title": "A", "table": [["Mean", "SD"], [3.62, 0.77], [12.0, 0.90]] },
    { "title": "B", "chart": { "type": "bar", "labels": ["x", "y"], "series": [{ "name": "s", "values": [0.90, null] }] } }
  ] }`);
  const slide = (await deck?.file("ppt/slides/slide1.xml")?.async("string")) ?? "";
  expect(slide.match(/(?<=<a:t>)[\d.]+\.?\d+(?=<)/g)).toEqual(["3.62", "0.77", "12", "0.90"]);
  const chart = await deck?.file(/charts\/chart\d+\.xml$/)[0]?.async("string");
  expect(chart).toContain("<c:v>0.9</c:v>");
});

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
  const usual = { labels: ["Others", "Ours"], series: [{ name: "2026", values: [1, 2] }] };
  const drawn = await chartIn({ title: "Lead", chart: { ...usual, ...chart, colours: { Ours: "#c00000" } } });
  const ofPoints =
    drawn?.match(/<c:dPt>.*?<\/c:dPt>/gs) ?? (drawn ? [drawn.slice(drawn.indexOf("<c:ser>"))] : undefined);
  expect(ofPoints?.map((point) => /<a:solidFill>\s*<a:srgbClr val="(\w+)"/.exec(point)?.[1])).toEqual(
    expected,
  );
});

const SALES = [11659, 7996, 2472, 1808, 1009, 460, 447, 107];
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
  const hidden = type === "column" && areShown ? "1" : "0";
  expect(/<c:valAx>.*?<c:delete val="(\d)"/s.exec(drawn ?? "")?.[1]).toBe(hidden);
});

test("no line runs through its own figures", async () => {
  const series = [{ name: "Cost", values: [11.2, 9.7, 11.9] }];
  const drawn = await chartIn({ title: "A", chart: { type: "line", labels: ["Jan", "Feb", "Mar"], series } });
  expect(drawn).toMatch(/<c:dLbls><c:numFmt [^>]*><c:spPr><a:solidFill>/);
});
