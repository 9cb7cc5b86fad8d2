import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "./make-presentation.ts";

test.each([
  { what: "a bar", chart: { type: "column" }, expected: ["1F4E79", "C00000"] },
  { what: "a slice", chart: { type: "pie" }, expected: ["1F4E79", "C00000"] },
  {
    what: "a series",
    chart: { type: "line", series: [{ name: "Ours", values: [1, 2] }] },
    expected: ["C00000"],
  },
  { what: "no point of a line", chart: { type: "line" }, expected: null },
])("$what has a colour of its own", async ({ chart, expected }) => {
  const cwd = scratchFolder();
  const usual = { labels: ["Others", "Ours"], series: [{ name: "2026", values: [1, 2] }] };
  const slides = [{ title: "Lead", chart: { ...usual, ...chart, colours: { Ours: "#c00000" } } }];
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify({ slides, accent: "1F4E79" }));
  const { stdout } = await runCommand(makePresentation, { cwd, args: ["d.json", "d.pptx"] });
  expect(JSON.parse(stdout).ok).toBe(expected !== null);
  if (!expected) return;
  const deck = await JSZip.loadAsync(readFileSync(path.join(cwd, "d.pptx")));
  const drawn = (await deck.file(/charts\/chart\d+\.xml$/)[0]?.async("string")) ?? "";
  const ofPoints = drawn.match(/<c:dPt>.*?<\/c:dPt>/gs) ?? [drawn.slice(drawn.indexOf("<c:ser>"))];
  expect(ofPoints.map((point) => /<a:solidFill>\s*<a:srgbClr val="(\w+)"/.exec(point)?.[1])).toEqual(
    expected,
  );
});
