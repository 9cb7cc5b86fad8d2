/*
 * Checks that whole chapters and sections of a Word document can change places, move or go when a
 * phrase names them by their heading, and that requests which can't be met are refused. Each test
 * calls `desk`, which builds `a.docx` from Markdown in a scratch folder and hands back helpers
 * bound to that folder. A test may first derive a variant of `a.docx` with `write`, then runs the
 * replacement with `change`, and reads the result from the raw document XML, by `lines` or by a
 * pattern of its own. The outcome is compared in document order, so a block in the wrong place
 * fails as surely as a missing one.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { rejectAll } from "../testing/rejected.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

const RIVERS = ["Rivers", "They run.", "Summary", "Rivers run."];
/**
 * One entry for each paragraph with content, as `lines` shows it: the formula without its markup,
 * and the drawing as the word PICTURE. "Summary" is second to last, so `slice(0, -2)` leaves the
 * chapter without that section.
 */
const LAKES = [
  "Lakes",
  "Depth",
  "By this formula:",
  "E=mc",
  "PICTURE",
  "Figure 1: Fish",
  "Summary",
  "Lakes rest.",
];
/**
 * "Summary" stands below both chapters on purpose: alone it is ambiguous, and only "# Lakes" above
 * it makes it certain.
 */
const TEXT = `---
title: none
---
# Rivers

They run.

## Summary

Rivers run.

# Lakes

## Depth

By this formula:

$$E=mc$$

![Figure 1: Fish](p.png)

## Summary

Lakes rest.

# End

See Figure 1.`;
const END = ["End", "See Figure 1."];

async function desk() {
  const cwd = scratchFolder();
  const run = async (command: Command, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args })).stdout);
  writeFileSync(path.join(cwd, "a.md"), TEXT);
  writeFileSync(path.join(cwd, "p.png"), PNG);
  await run(makeWordDocument, "a.md", "a.docx");
  const open = (name: string) => JSZip.loadAsync(readFileSync(path.join(cwd, name)));
  const xml = async (name: string) =>
    (await (await open(name)).file("word/document.xml")?.async("string")) ?? "";
  return {
    cwd,
    xml,
    // Overwrites `c.json` on each call, so calls on one desk must be awaited one after the other.
    change: (changes: Record<string, string>, from: string, to: string, ...options: string[]) => {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return run(replaceText, from, "c.json", to, ...options);
    },
    // Works on the text of the XML: drawings become a word, field instructions go with their
    // content, and of other elements only the tags go. Struck-out words therefore still show, and
    // paragraphs without any text are dropped.
    async lines(name: string) {
      const paragraphs = (await xml(name)).match(/<w:p[ >].*?<\/w:p>/gs) ?? [];
      return paragraphs
        .map((one) =>
          one
            .replace(/<w:drawing>.*?<\/w:drawing>/gs, "PICTURE")
            .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, ""),
        )
        .filter(Boolean);
    },
    // Starts from `a.docx` each time, so what an earlier call wrote does not carry over.
    async write(name: string, by: (text: string) => string) {
      const zip = await open("a.docx");
      zip.file("word/document.xml", by(await xml("a.docx")));
      writeFileSync(path.join(cwd, name), await zip.generateAsync({ type: "nodebuffer" }));
    },
  };
}

test.each([
  [
    "changes places with another",
    { "# Rivers": "# Lakes", "# Lakes": "# Rivers" },
    [...LAKES, ...RIVERS, ...END],
  ],
  ["moves", { "# Lakes": "", "# Rivers": "# Lakes\n# Rivers" }, [...LAKES, ...RIVERS, ...END]],
  ["moves behind another", { "# Rivers": "", "# Lakes": "# Lakes\n# Rivers" }, [...LAKES, ...RIVERS, ...END]],
  [
    "goes that is called as one elsewhere",
    { "# Lakes\n## Summary": "" },
    [...RIVERS, ...LAKES.slice(0, -2), ...END],
  ],
])("a whole part %s, with all that no phrase names", async (_, changes, expected) => {
  const { cwd, change, lines } = await desk();
  expect(await change(changes, "a.docx", "b.docx")).toMatchObject({ ok: true });
  expect(await lines("b.docx")).toEqual(expected);
  await change(changes, "a.docx", "b.docx", "--track", "Ann");
  // The tracked file holds the old and the new wording side by side, so it is compared only after
  // this second run without changes. Rejecting all must lead back to the lines of `a.docx`.
  await change({}, "b.docx", "c.docx", "--final");
  expect(await lines("c.docx")).toEqual(expected);
  await rejectAll(path.join(cwd, "b.docx"), path.join(cwd, "c.docx"));
  expect(await lines("c.docx")).toEqual(await lines("a.docx"));
});

test.each([
  ["its heading", "</w:pPr>", "<w:pageBreakBefore/>"],
  ["a line above it", "<w:p>", '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'],
])("the second of two parts begins a page also when they change places: by %s", async (_, next, added) => {
  const { change, xml, write } = await desk();
  await write("p.docx", (text) => {
    // Searches backwards from the heading "Lakes". With `</w:pPr>` the addition lands inside the
    // heading's own properties; with `<w:p>` it becomes a paragraph in front of the heading.
    const place = text.lastIndexOf(next, text.indexOf(">Lakes<"));
    return text.slice(0, place) + added + text.slice(place);
  });
  // The lookarounds accept a word only where it fills a text element, so "Rivers run." is not
  // taken for the heading "Rivers".
  const pages = async (name: string) =>
    (await xml(name)).match(/pageBreakBefore|w:type="page"|(?<=>)(?:Rivers|Lakes|End)(?=<)/g);
  await change({ "# Rivers": "# Lakes", "# Lakes": "# Rivers" }, "p.docx", "b.docx");
  const mark = added.match(/pageBreakBefore|w:type="page"/)?.[0];
  // The break stays between the two parts: it stood before Lakes, and now stands before Rivers,
  // which has become the second.
  expect(await pages("b.docx")).toEqual(["Lakes", mark, "Rivers", "End"]);
});

test("a part takes its pages along that lie across, and leaves the first page its number", async () => {
  const { change, xml, write } = await desk();
  await write("s.docx", (text) => {
    const [section = ""] = /<w:sectPr>.*<\/w:sectPr>/s.exec(text) ?? [];
    const across = section.replace(/<w:pgSz[^>]*>/, '<w:pgSz w:w="16838" w:h="11906" w:orient="landscape"/>');
    // In WordprocessingML, section properties inside a paragraph end the section there. An empty
    // paragraph above the words thus closes the pages that lead up to them.
    const endAbove = (words: string, end: string) => {
      const place = text.lastIndexOf("<w:p>", text.indexOf(words));
      return [place, `<w:p><w:pPr>${end}</w:pPr></w:p>`] as const;
    };
    const counted = section.replace(/<w:pgNumType[^>]*>/, '<w:pgNumType w:start="1"/>');
    // Both places are measured in the untouched text and filled in by a single expression, so the
    // first insertion can't shift the second. Three sections result: up to "Depth", then one
    // across up to the second "Summary", then the rest.
    const [[from, first], [to, second]] = [endAbove("By this", counted), endAbove("Lakes rest.", across)];
    return text.slice(0, from) + first + text.slice(from, to) + second + text.slice(to);
  });
  const pages = async (name: string) =>
    [
      ...(await xml(name)).matchAll(
        /(Rivers run|Depth|By this|Lakes rest|See)|w:orient="(\w+)"|w:(start)="1"/g,
      ),
    ].map(([, ...found]) => found.find(Boolean));
  const moved = [
    "Depth",
    "portrait",
    "start",
    "By this",
    "landscape",
    "Lakes rest",
    "Rivers run",
    "See",
    "portrait",
  ];
  await change({ "# Lakes": "", "# Rivers": "# Lakes\n# Rivers" }, "s.docx", "b.docx");
  expect(await pages("b.docx")).toEqual(moved);
  await change({ "# Lakes": "" }, "s.docx", "b.docx");
  // The start number was held by the section end within Lakes, which is gone. The section that
  // remains has to take it over.
  expect(await pages("b.docx")).toEqual(["Rivers run", "See", "portrait", "start"]);
  expect(await change({ "# Lakes": "" }, "s.docx", "b.docx", "--track", "Ann")).toMatchObject({
    error: "PAGES_NOT_TRACKED",
  });
});

test.each([
  ["two change places", { "# Rivers": "# Lakes", "# Lakes": "# Rivers" }, "(1)Lakes|Rivers|End"],
  ["the first and the last do", { "# Rivers": "# End", "# End": "# Rivers" }, "(1)End|Lakes|Rivers"],
  ["the last moves up", { "# End": "", "# Rivers": "# End\n# Rivers" }, "(1)End|Rivers|Lakes"],
  ["the last goes", { "# End": "" }, "(1)Rivers|Lakes"],
  [
    "parts of two chapters do",
    { "# Rivers\n## Summary": "# Lakes\n## Depth", "# Lakes\n## Depth": "# Rivers\n## Summary" },
    "(1)Rivers|Lakes|End",
  ],
])(
  "each chapter keeps pages of its own, and the first page its number, when %s",
  async (_, changes, expected) => {
    const { change, xml, write } = await desk();
    await write("s.docx", (text) => {
      const [section = ""] = /<w:sectPr>.*<\/w:sectPr>/s.exec(text) ?? [];
      const first = section.replace(/<w:pgNumType[^>]*>/, '<w:pgNumType w:start="1"/>');
      const endAbove = (all: string, words: string, end: string) => {
        const place = all.lastIndexOf("<w:p>", all.indexOf(`>${words}<`));
        return `${all.slice(0, place)}<w:p><w:pPr>${end}</w:pPr></w:p>${all.slice(place)}`;
      };
      // "Lakes" is done first and ends the section of Rivers, the one that starts at 1. The
      // section above "End" has the properties of the document's last one.
      return endAbove(endAbove(text, "Lakes", first), "End", section);
    });
    await change(changes, "s.docx", "b.docx");
    // Each piece ends where a section ends. What follows the last one is no section and is
    // dropped.
    const sections = (await xml("b.docx")).split("</w:sectPr>").slice(0, -1);
    const shown = sections.map((one) => {
      const [, start] = /w:start="(\d)"/.exec(one) ?? [];
      // Headings that share a section would be joined by "+", so "(1)Lakes|Rivers|End" proves
      // three separate sections with the start number on the first.
      return (start ? `(${start})` : "") + (one.match(/(?<=>)(?:Rivers|Lakes|End)(?=<)/g) ?? []).join("+");
    });
    expect(shown.join("|")).toBe(expected);
  },
);

test.each([
  [{ "## Summary": "" }, { error: "PART_NOT_CERTAIN", headings: ["## Summary", "## Summary"] }],
  [{ "# Lakes": "# Seas" }, { error: "PARTS_ALONE", line: "# Seas" }],
  [
    { "# Lakes": "", "## Depth": "" },
    { error: "PART_WITHIN_PART", phrase: "## Depth" },
  ],
  [
    { "# Rivers": "# Lakes\n# Rivers", "# Lakes": "# Lakes" },
    { error: "PART_TWICE", phrase: "# Lakes" },
  ],
])("nothing is written for %j, and it is told why", async (changes, expected) => {
  const { change } = await desk();
  expect(await change(changes, "a.docx", "b.docx")).toMatchObject({
    ...expected,
    message: expect.stringContaining("Nothing was written"),
  });
});

test("paragraphs move with what somebody has added to them, and others with the same words stay", async () => {
  const { change, lines, write } = await desk();
  const added = '<w:ins w:id="9" w:author="Li"><w:r><w:t> It is new.</w:t></w:r></w:ins>';
  await write("i.docx", (text) => text.replace(/(They run\.<\/w:t><\/w:r>)/, `$1${added}`));
  // These phrases have no "#", so each paragraph is named by its words alone. "Summary" also
  // stands below Lakes, and that one must stay where it is.
  const gone = Object.fromEntries(RIVERS.map((line) => [line, ""]));
  await change({ ...gone, End: [...RIVERS, "End"].join("\n") }, "i.docx", "b.docx");
  expect(await lines("b.docx")).toEqual([
    ...LAKES,
    "Rivers",
    "They run. It is new.",
    ...RIVERS.slice(2),
    ...END,
  ]);
  // A caption that is alone and typed may be that of something else.
  await write("t.docx", (text) => text.replace(/<\/?w:fldSimple[^>]*>/g, ""));
  const caption = { "Figure 1: Fish": "", End: "Figure 1: Fish\nEnd" };
  expect(await change(caption, "t.docx", "b.docx")).toMatchObject({
    figuresLeft: [{ stoodBefore: "Figure 1: Fish", takenOutBy: { "[Picture 1]": "" } }],
  });
});
