/*
 * Runs the real command in scratch folders and reads the XML of the decks that come out. A test
 * makes a deck, in most cases edits its parts as a user might have done by hand, and passes it
 * back as the template for a second deck. What counts is how the words of the new slide are set
 * there: their letters, their place or their colour. Decks are zips in memory between the two
 * runs.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "./make-presentation.ts";

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="9" height="9"/></svg>';
const TABLE = [
  ["Lake", "Depth"],
  ["Como", "410"],
];

/**
 * With a template, the deck from an earlier call is written out as t.pptx, with whatever `change`
 * did to it.
 */
async function made(slides: readonly object[], template?: JSZip): Promise<JSZip> {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "p.svg"), PICTURE);
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify({ slides }));
  if (template) writeFileSync(path.join(cwd, "t.pptx"), await template.generateAsync({ type: "uint8array" }));
  const form = template ? ["--template", "t.pptx"] : [];
  await runCommand(makePresentation, { cwd, args: ["d.json", "d.pptx", ...form] });
  return JSZip.loadAsync(readFileSync(path.join(cwd, "d.pptx")));
}

const read = async (deck: JSZip, pattern: RegExp) =>
  Promise.all(deck.file(pattern).map((part) => part.async("string")));

/** Changes the parts whose name fits, all but the first `kept` of them. */
async function change(deck: JSZip, pattern: RegExp, by: (xml: string) => string, kept = 0): Promise<void> {
  for (const { name } of deck.file(pattern).slice(kept))
    deck.file(name, by((await deck.file(name)?.async("string")) ?? ""));
}

const SLIDES = /slides\/slide\d+\.xml$/;
const LAYOUTS = /slideLayouts\/slideLayout\d+\.xml$/;

test.each([
  { what: "title", slide: { bullets: ["b"] }, words: "Lakes" },
  { what: "list", slide: { bullets: ["Deep ones"] }, words: "Deep ones" },
  { what: "list beside a picture", slide: { bullets: ["Deep ones"], image: "p.svg" }, words: "Deep ones" },
  { what: "table", slide: { table: TABLE }, words: "Como" },
  { what: "caption", slide: { image: "p.svg", source: "By Ito" }, words: "By Ito" },
])(
  "a new $what has the letters that most slides were given by hand, and no others",
  async ({ slide, words }) => {
    const plan = { title: "Lakes", ...slide };
    // The lookahead keeps a match within a single run, so that runs with other words stay as they
    // were. The red replaces a fill that the run already has.
    const dress = (xml: string) =>
      xml.replace(/<a:r>(?:(?!<a:r>).)*?<\/a:r>/gs, (run) =>
        run.includes(`<a:t>${words}<`)
          ? run
              .replace(
                /<a:solidFill>.*?<\/a:solidFill>/s,
                '<a:solidFill><a:srgbClr val="8A1C1C"/></a:solidFill>',
              )
              .replace("<a:rPr ", '<a:rPr i="1" ')
          : run,
      );
    // `kept` of the three old slides stay undressed. With 1 kept, two of three agree, which is
    // more than half. With 2 kept, one of three is too few.
    const lettersAfter = async (kept: number) => {
      const old = await made([plan, plan, plan]);
      await change(old, SLIDES, dress, kept);
      const [xml = ""] = await read(await made([plan], old), SLIDES);
      const [run = ""] = new RegExp(`<a:r>(?:(?!<a:r>).)*<a:t>${words}<`, "s").exec(xml) ?? [];
      return { isSlanted: / i="1"/.test(run), isRed: run.includes("8A1C1C") };
    };
    expect(await lettersAfter(1)).toEqual({ isSlanted: true, isRed: true });
    expect(await lettersAfter(2)).toEqual({ isSlanted: false, isRed: false });
  },
);

test("the caption of a picture that fills its slide stays below it, among slides with titles on top", async () => {
  const old = await made([{ title: "Lakes", bullets: ["Deep"] }]);
  const [slide = ""] = await read(
    await made([{ layout: "picture", title: "Como", image: "p.svg" }], old),
    SLIDES,
  );
  // Without an offset of its own the title stands where its layout puts it. The place of the old
  // title would have moved it to the top.
  expect(/type="title".*?<p:txBody>/s.exec(slide)?.[0]).not.toContain("<a:off");
});

test.each([
  { what: "a cover's subtitle", slide: { layout: "cover", subtitle: "Ito" }, ground: "F4F1E6", words: "Ito" },
  { what: "a list", slide: { bullets: ["Deep ones"] }, ground: "1C2430", words: "Deep ones" },
  { what: "a table", slide: { table: TABLE }, ground: "1C2430", words: "Como" },
  {
    what: "a chart's title",
    slide: {
      chart: { type: "bar", title: "Depths", labels: ["Como"], series: [{ name: "m", values: [410] }] },
    },
    ground: "1C2430",
    words: "Depths",
  },
])("$what can be read on the ground of the user's slides", async ({ slide, ground, words }) => {
  const plan = { title: "Lakes", ...slide };
  const old = await made([plan]);
  await change(old, LAYOUTS, (xml) =>
    xml.replace(/(<p:bg>.*?srgbClr val=")\w+/s, (_, start: string) => start + ground),
  );
  // With the old shapes gone, no letters can be learned from them, and the colours have to be
  // mended against the new ground alone.
  await change(old, SLIDES, (xml) =>
    xml.replace(/<p:sp>.*<\/p:sp>|<p:graphicFrame>.*<\/p:graphicFrame>/gs, ""),
  );
  // The words of a chart stand in a part of their own, so both kinds of parts are searched as one
  // text.
  const parts = await read(await made([plan], old), /(?:slides\/slide|charts\/chart)\d+\.xml$/);
  const [run] = new RegExp(`<a:r>(?:(?!<a:r>).)*<a:t>${words}<`, "s").exec(parts.join("")) ?? [];
  // The dark ground asks for the theme's bg1 and the light one for its tx1, by name and not as
  // fixed digits.
  expect(run).toContain(`<a:schemeClr val="${ground === "1C2430" ? "bg1" : "tx1"}"/>`);
});
