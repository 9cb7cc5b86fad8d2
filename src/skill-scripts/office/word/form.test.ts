/*
 * Runs the command that turns Markdown into a Word document, mostly on tiny inputs, and checks
 * what comes out. A test lays its input files into a scratch folder, makes or builds a template
 * there, may alter the XML of that template by hand, and then makes a new text with it. The JSON
 * answer tells what was left out, renumbered or refused, and the parts of the written package tell
 * where things ended up. Many checks match XML as plain text, so they depend on how tags and
 * attributes are printed and in which order. Runs within a test share one folder and often write
 * to the same name, so each result has to be read before the next run replaces it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Bookmark,
  DeletedTextRun,
  Document,
  Footer,
  Header,
  ImageRun,
  LevelFormat,
  Packer,
  PageBreak,
  Paragraph,
  SimpleField,
  Table,
  TableCell,
  TableOfContents,
  TableRow,
  TextRun,
} from "docx";
import { estimatePageNumbers } from "docx/layout";
import JSZip from "jszip";
import sharp from "sharp";
import { expect, test } from "vitest";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { commentDocument } from "./comments.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * All helpers work in the one folder given here, and file names are relative to it. A test passes
 * its own folder when a second command has to work on the same files, as the one for citations and
 * comments does.
 */
function desk(files: Record<string, string | Uint8Array>, cwd = scratchFolder()) {
  // The inputs have to be on disk before a helper runs, as the command reads them by name. Text
  // and bytes go through the same call, so a Markdown source and a finished template can stand
  // side by side in one record.
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  // Opens the package anew for each call, so it sees what the latest run wrote. A part that
  // doesn't exist comes back as an empty string. A check that something is absent would then pass
  // as well, so it is worth pairing it with one that finds something.
  const part = async (file: string, name: string) =>
    (await (await JSZip.loadAsync(readFileSync(path.join(cwd, file)))).file(name)?.async("string")) ?? "";
  // The helpers are plain closures and don't use `this`, so a test can take out the ones it needs,
  // or collect the others in a rest object, and call them alone.
  return {
    part,
    // The line is cut at each single space, so no argument may hold one. A file such as "by
    // style.docx" has to be copied to a name without a space first.
    async make(line: string) {
      const { stdout } = await runCommand(makeWordDocument, { cwd, args: line.split(" ") });
      // A refusal is read in the same way as a success: it comes as JSON with `ok: false` and a
      // message, and the tests compare that instead of catching an error.
      return JSON.parse(stdout);
    },
    // Exchanges the main text alone and packs all other parts as they were, styles and relations
    // among them. Source and target may be the same file, since everything is read before the
    // write. With `String` as the change it is a plain copy.
    async change(file: string, to: string, by: (xml: string) => string) {
      const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, file)));
      zip.file("word/document.xml", by(await part(file, "word/document.xml")));
      writeFileSync(path.join(cwd, to), await zip.generateAsync({ type: "nodebuffer" }));
    },
    /** With the numbers that Word sets before them. */
    async numbered(file: string) {
      // The numbers are looked up by the paragraph element itself, not by its text. The paragraphs
      // must therefore come from the same opened package: elements of a second parse would be
      // other keys, and every label would be missing.
      const opened = await OfficePackage.open(readFileSync(path.join(cwd, file)), file);
      const numbers = await clauseNumbersIn(opened);
      const paragraphs = elementsIn(await opened.part("word/document.xml"), "p");
      // Paragraphs without text are dropped. A chapter that Word numbers becomes "第1章|绪论", while a
      // line without a number starts with the bar, as in "|3 月。". A number typed into the text
      // would stand behind the bar, so the two can be told apart.
      return paragraphs
        .filter(({ textContent }) => textContent)
        .map((one) => `${numbers.get(one)?.label ?? ""}|${one.textContent}`);
    },
    /** How wide the pictures are, in the order of the text. */
    async pictures(file: string) {
      // A drawing names its picture by a relation id, and the relations name the file, so both
      // parts are needed to get from a place in the text to the pixels there.
      const links = await part(file, "word/_rels/document.xml.rels");
      const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, file)));
      // One width per use, in reading order: a picture that is shown twice is counted twice, and a
      // file that stays in the package without a use is not counted.
      const ids = (await part(file, "word/document.xml")).matchAll(/r:embed="(\w+)"/g);
      return Promise.all(
        Array.from(ids, async ([, id]) => {
          // Needs `Id` to stand before `Target` in the tag, and a target relative to the folder
          // "word". The width in pixels serves as the name of a picture: the tests create theirs
          // 10, 20 or 30 wide, so [10, 20] says which picture stands where, whatever its file is
          // called.
          const [, name] = new RegExp(`Id="${id}"[^>]*Target="([^"]+)"`).exec(links) ?? [];
          return (await sharp(await zip.file(`word/${name}`)?.async("nodebuffer")).metadata()).width;
        }),
      );
    },
    /** Its paragraphs with their styles. */
    async lines(file: string) {
      // A table becomes a single line before the paragraphs are counted, as its cells hold
      // paragraphs of their own that would otherwise show up as lines. The match ends at the first
      // closing tag, so a table within a table would not be covered as a whole.
      const xml = (await part(file, "word/document.xml")).replace(
        /<w:tbl>.*?<\/w:tbl>/gs,
        "<w:p>TABLE</w:p>",
      );
      // Matches paragraphs whose tag has no attributes. One written as an empty element, `<w:p/>`,
      // has no closing tag and yields no line, whereas a paragraph with properties but no words
      // yields an empty one.
      return (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((one) => {
        // A paragraph that names no style counts as "Normal", and that name is left out of the
        // result: "New." is a plain line, and "Heading1: Start" is a styled one.
        const [, style = "Normal"] = /<w:pStyle w:val="(\w+)"/.exec(one) ?? [];
        // Drawings are replaced first, since their tags would vanish with the rest. The
        // instruction of a field goes together with its content, or "SEQ Figure" would be read as
        // words of a caption.
        const text = one
          .replace(/<w:drawing>.*?<\/w:drawing>/gs, "PICTURE")
          .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, "");
        return style === "Normal" ? text : `${style}: ${text}`;
      });
    },
  };
}

// Sets spacing, table look and accent in the head of one text, and looks for each in the XML: the
// first in the styles, the colours in text and styles together.
test("a thesis has its spacing, tables of three lines, formula numbers at the margin, and nothing coloured", async () => {
  const { part, make } = desk({
    "a.md":
      "---\ntitle: 湖\nlineSpacing: 1.5\ntables: three-line\naccent: 000000\n---\n# 水\n\n通量为\n\n" +
      "$$F=\\frac{V}{S} \\tag{3-1}$$\n\n| 湖 | 值 |\n|---|---|\n| 东 | 1 |\n\n> 注",
  });
  await make("a.md a.docx");
  const [text, styles] = [await part("a.docx", "word/document.xml"), await part("a.docx", "word/styles.xml")];
  // Word counts line spacing in 240ths of a line, so 1.5 lines are 1.5 × 240 = 360. It is looked
  // for in the defaults, where it holds for each style that sets none itself.
  expect(styles).toMatch(/<w:pPrDefault>.*?w:line="360"/s);
  // Each match fills just one of the three groups, so the groups are flattened and the empty ones
  // dropped before the set is compared. As it is a set, a single stray colour anywhere in the two
  // parts makes the test fail.
  const colours = (text + styles).matchAll(/<w:color w:val="(\w+)"|w:color="(\w+)"|w:fill="(\w+)"/g);
  const ofCode = "F3F5F8";
  expect(new Set([...colours].flatMap((one) => one.slice(1)).filter(Boolean))).toEqual(
    new Set(["000000", ofCode]),
  );
  // Counts horizontal lines that are really drawn. A border with another value than "single" is
  // not counted, so a table may switch its other borders off without changing the number.
  expect(text.match(/<w:(?:top|bottom) w:val="single"[^>]*w:sz="\d+"/g)).toHaveLength(4);
  // The formula line is found by its math element. The pattern then asks for an order: a right tab
  // stop, a tab, the formula, a second tab, and the number. The second tab is what carries the
  // number to the margin.
  const formula = text.match(/<w:p>.*?<\/w:p>/gs)?.find((one) => one.includes("oMath")) ?? "";
  expect(formula).toMatch(/<w:tab w:val="right".*<w:tab\/>.*<\/m:oMath>.*<w:tab\/>.*\(3-1\)/s);
});

/** As another program packs it. */
const pictureOf = (width: number) =>
  sharp({ create: { width, height: 9, channels: 3, background: "red" } })
    .png({ compressionLevel: 0 })
    .toBuffer();

/**
 * The caption of the table stands above it and those of the pictures stand below. A text put
 * between two of them can thus part a thing from its caption on either side, which the cases below
 * try one by one. Both figures use the same file, so their captions tell them apart.
 */
const REPORT = `# One

Text.

Table 1. Codes

| Code | Number |
|---|---|
| Isolation | 38 |

![Figure 1. Calls](a.png)

![Figure 2. Visits](a.png)

End.`;

// The expected lines are joined with a bar, as in "TABLE|New.|PICTURE". One case names
// "Isolation", a word within a cell: the new text has to come below the whole table then, and not
// into the cell.
test.each([
  ["after: Text\nbefore: Table 1", "Text.|New.|Caption: Table 1. Codes"],
  ["after: Table 1\nbefore: Figure 1", "TABLE|New.|PICTURE|Caption: Figure 1. Calls"],
  ["after: Isolation\nbefore: Figure 1", "TABLE|New.|PICTURE|Caption: Figure 1. Calls"],
  ["after: Figure 1\nbefore: Figure 2", "Figure 1. Calls|New.|PICTURE|Caption: Figure 2. Visits"],
  ["after: Figure 2\nbefore: End", "PICTURE|Caption: Figure 2. Visits|New.|End."],
])("a table and a picture keep their captions beside a new text with %j", async (place, around) => {
  const { make, lines } = desk({ "t.md": REPORT, "a.md": `---\n${place}\n---\nNew.`, "a.png": PNG });
  await make("t.md t.docx");
  expect(await make("a.md b.docx --template t.docx")).toMatchObject({ ok: true, leftOut: [] });
  const made = await lines("b.docx");
  expect(made.join("|")).toContain(around);
  // With the new line taken out, the result has to equal the template line by line. This catches a
  // caption that moved or got another number, which the look at the neighbours alone would miss.
  expect(made.filter((line) => line !== "New.")).toEqual(await lines("t.docx"));
});

// Two tables come in and one of them is the old one anew. NEW shares the column "Code" and the row
// 38 with it, OTHER shares nothing. With captions above, NEW has to come right below the old
// caption, and with captions below, right above it, where that caption has become Table 2 behind
// the fees.
test.each([
  [
    "above",
    "after: Table 1\nbefore: End",
    "NEW\n\nTable 2. Fees\n\nOTHER",
    "Table 1. Codes|NEW|Table 2. Fees|OTHER|",
  ],
  [
    "below",
    "after: Text\nbefore: Table 1",
    "OTHER\n\nTable 2. Fees\n\nNEW",
    "Text.|OTHER|Table 1. Fees|NEW|Table 2. Codes|",
  ],
])(
  "a table written anew goes where the old one was, also beside another one, with captions %s",
  async (side, place, text, lines) => {
    // The placeholders keep the cases short and appear again as cell words, so that each table can
    // be recognised later by the word that it holds.
    const tables = text
      .replace("NEW", "| Code | Use |\n|-|-|\n| 38 | NEW |")
      .replace("OTHER", "| Fee |\n|-|\n| OTHER |");
    // The old table holds neither NEW nor OTHER, and is therefore shown as OLD below. If it were
    // left in the document, that word would stand between the expected lines and break the match.
    const old = ["Table 1. Codes", "| Code |\n|-|\n| 38 |"];
    const { part, make } = desk({
      "t.md": ["Text.", ...(side === "above" ? old : old.toReversed()), "End."].join("\n\n"),
      "a.md": `---\n${place}\n---\n${tables}`,
    });
    await make("t.md t.docx");
    await make("a.md b.docx --template t.docx");
    // Unlike `lines`, this keeps what a table holds, as the question is which of the tables stands
    // where. Tables are reduced to one word first, then paragraph ends become bars, and the
    // remaining tags go last.
    const shown = (await part("b.docx", "word/document.xml"))
      .replace(/<w:tbl>.*?<\/w:tbl>/gs, (table) => `<w:p>${/NEW|OTHER/.exec(table)?.[0] ?? "OLD"}</w:p>`)
      .replace(/<\/w:p>/g, "|")
      .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/g, "");
    expect(shown).toContain(lines);
  },
);

// A caption above its table can seem to belong to the table before it. The template is given the
// worst case: no space above a caption and 200 below it.
test("a caption below another table stands nearer to its own, whatever space the form gives it", async () => {
  const { part, make, change } = desk({
    "t.md": "Table 1. Codes\n\n| Code |\n|-|\n| 38 |\n\nEnd.",
    "a.md": "Table 1. Sites\n\n| Site |\n|-|\n| East |\n\nTable 2. Crops\n\n| Crop |\n|-|\n| Rye |",
  });
  await make("t.md t.docx");
  const spacing = '<w:spacing w:before="0" w:after="200"/>';
  // Changes the first caption alone, as the pattern has no global flag: it goes from the style
  // name to the next spacing element and puts the other one there.
  await change("t.docx", "form.docx", (xml) =>
    xml.replace(/(<w:pStyle w:val="Caption"\/>.*?)<w:spacing[^>]*>/s, `$1${spacing}`),
  );
  await make("a.md b.docx --template form.docx");
  const captions =
    (await part("b.docx", "word/document.xml")).match(/<w:pStyle w:val="Caption"\/>.*?<\/w:pPr>/gs) ?? [];
  // The first caption has no table above it and need not be set apart, hence false. The second one
  // follows a table and needs more than the 200 that lie between it and its own table, or it would
  // stand as near to the wrong one.
  expect(captions.map((one) => Number(/w:before="(\d+)"/.exec(one)?.[1]) > 200)).toEqual([false, true]);
});

/**
 * The caption lines of the figure are followed at once by those of the first table, with no text
 * between them, so the two can't be told apart by position alone. The pair of pictures in a table
 * has no caption of its own at first, and one case gives it one.
 */
const THESIS = `始。

![图1 湖](a.png)

Fig. 1 Lakes

表1 值
Table 1 Means

| 月 | 值 |
|---|---|
| 6 | 1 |

中。

| ![](a.png) | ![](a.png) |
|---|---|
| (a) 东 | (b) 西 |

表2 岸
Table 2 Shores

| 岸 | 值 |
|---|---|
| 东 | 2 |

末。`;

/**
 * The lines of each numbered thing, in the order in which they stand. The cases put them together
 * again, so an expected document shows at a glance what is missing or new.
 */
const [FIGURE_1, TABLE_1, TABLE_2] = [
  ["PICTURE", "图1 湖", "Fig. 1 Lakes"],
  ["表1 值", "Table 1 Means", "TABLE"],
  ["表2 岸", "Table 2 Shores", "TABLE"],
];

// Numbers have to follow in both languages. Without the first table, "表2 岸" and "Table 2 Shores"
// both turn into number 1. Where a pair gets a caption as Figure 2, the tables keep their numbers,
// as they are counted apart from figures.
test.each([
  ["the figure is taken out", "始", "表1", "", ["始。", ...TABLE_1, "中。", "TABLE", ...TABLE_2, "末。"]],
  [
    "the table is taken out",
    "Fig. 1",
    "中",
    "",
    ["始。", ...FIGURE_1, "中。", "TABLE", "表1 岸", "Table 1 Shores", "TABLE", "末。"],
  ],
  [
    "the figure is exchanged",
    "始",
    "Table 1",
    "![图1 海](a.png)\n\nFig. 1 Seas",
    ["始。", "PICTURE", "图1 海", "Fig. 1 Seas", ...TABLE_1, "中。", "TABLE", ...TABLE_2, "末。"],
  ],
  [
    "a pair gets a caption",
    "(b) 西",
    "表2",
    "图2 两岸\n\nFig. 2 Both",
    ["始。", ...FIGURE_1, ...TABLE_1, "中。", "TABLE", "图2 两岸", "Fig. 2 Both", ...TABLE_2, "末。"],
  ],
])(
  "a figure right above a table keeps apart from it with captions in two languages: %s",
  async (_, after, before, text, expected) => {
    const { make, lines } = desk({
      "t.md": THESIS,
      "new.md": `---\nafter: ${after}\nbefore: ${before}\n---\n${text}`,
      "a.png": PNG,
    });
    await make("t.md t.docx");
    expect(await make("new.md o.docx --template t.docx")).toMatchObject({ ok: true });
    // Takes the style name off the front of each line, so the cases compare words and order alone.
    // The pattern knows only Latin letters, digits and underscores before the colon, so a Chinese
    // caption stays whole.
    expect((await lines("o.docx")).map((line) => line.replace(/^\w+: /, ""))).toEqual(expected);
  },
);

// The same request meets two templates that look alike in print. In one the size of the text comes
// from its style, in the other it was set on the words. What can't be done is expected under
// `notSet`, and nothing else may be listed there.
test("what the head asks for wins over the template, and what cannot is told", async () => {
  // Repeated so that the template has one long paragraph beside its two short headings, and the
  // new document gets the same words as its own text.
  const text = "The parties met in May and agreed on the house, the car and the piano. ".repeat(4);
  // As many letterheads have it: headings are bold, and no larger than the text.
  const template = (size?: number) =>
    Packer.toBuffer(
      new Document({
        styles: { default: { document: { run: { size: 22 } }, heading1: { run: { size: 22, bold: true } } } },
        sections: [
          {
            children: [
              new Paragraph({ heading: "Heading1", text: "Old" }),
              new Paragraph({ children: [new TextRun({ text, ...(size && { size }) })] }),
              new Paragraph({ heading: "Heading1", text: "Part" }),
            ],
          },
        ],
      }),
    );
  // Sizes in the file are half points: 22 is 11 points, and 20, set by hand, is 10 points. The
  // head of the new text asks for 12 points, which is 24 in the XML.
  const { make, part, change } = desk({
    "by style.docx": await template(),
    "by hand.docx": await template(20),
    "new.md": `---\nsize: 12\nlineSpacing: 2\nmargin: 3\npaper: Letter\nfooter: Court\n---\n# Facts\n\n${text}\n\n# Law\n\n- One`,
    "part.md": "---\nafter: Part\nsize: 12\nlineSpacing: 1\nmargin: 3\n---\nNew words.",
  });
  // Gives the first nine letters of each paragraph with its size and line spacing. The nine
  // letters keep the long paragraph readable in the expectation, as "The parti".
  const looks = async (file: string) => {
    // The paragraph's own properties are cut away before the size is read, as they can hold a size
    // for the paragraph mark, which says nothing about the words.
    const xml = await part(file, "word/document.xml");
    return (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((one) => [
      one.replace(/<[^>]+>/g, "").slice(0, 9),
      /<w:sz w:val="(\d+)"/.exec(one.replace(/<w:pPr>.*?<\/w:pPr>/s, ""))?.[1],
      /<w:spacing[^>]* w:line="(\d+)"/.exec(one)?.[1],
    ]);
  };
  // Two sides are enough here: the top is the one that can stay behind the others when something
  // stands above the text, and the right one stands for what was set.
  const margins = async (file: string) =>
    /<w:pgMar w:top="(\d+)" w:right="(\d+)"/.exec(await part(file, "word/document.xml"))?.slice(1);
  // Over a text that somebody has set smaller, headings stay the larger ones.
  for (const [form, heading] of [
    ["by style", "24"],
    ["by hand", "26"],
  ]) {
    // Copied unchanged to a name without a space, as the command line is split at spaces. The copy
    // is used again below the loop, where it holds the template with the size set by hand.
    await change(`${form}.docx`, "t.docx", String);
    expect((await make("new.md o.docx --template t.docx")).notSet).toEqual({ footer: expect.any(String) });
    // Headings keep their size relative to the text. With both at 22, a text of 24 gives headings
    // of 24. With a heading of 22 over a text of 20, 24 × 22 / 20 is 26.4, and 26 is expected.
    // Double spacing is 2 × 240 = 480, and the headings get none.
    expect(await looks("o.docx")).toEqual([
      ["Facts", heading, undefined],
      ["The parti", "24", "480"],
      ["Law", heading, undefined],
      ["One", "24", "480"],
    ]);
    expect(await part("o.docx", "word/document.xml")).toContain('<w:pgSz w:w="12240" w:h="15840"');
    // Three centimetres are 3 / 2.54 × 1440 = 1700.8 twips, written as 1701.
    expect(await margins("o.docx")).toEqual(["1701", "1701"]);
  }
  // A logo above the text would stand in it.
  await change("t.docx", "logo.docx", (xml) => xml.replace("<w:r>", "<w:r><w:pict/></w:r><w:r>"));
  // The margin is named as not set, although part of it was: the top keeps its 1440 while the
  // right side goes to 1701.
  expect((await make("new.md l.docx --template logo.docx")).notSet).toHaveProperty("margin");
  expect(await margins("l.docx")).toEqual(["1440", "1701"]);
  // Its lines are as far apart as those around it.
  expect((await make("part.md p.docx --template t.docx")).notSet).toEqual({
    margin: expect.any(String),
    size: expect.stringContaining("the new text alone"),
  });
  // In an addition to a document, the size holds for the new words alone, and the answer says so.
  // Single spacing is 240 and is set without a remark, while the margin is refused, as it would
  // change pages that are already there.
  expect(await looks("p.docx")).toContainEqual(["New words", "24", "240"]);
});

// The three templates share one theme with a blue accent and differ in what their pages show.
// Heading1 has that blue in its style. Heading4 has no colour set here, so a page with it shows
// none.
test("a table takes the theme's colour where the pages of the template show it, and else has lines alone", async () => {
  const styles = { default: { heading1: { run: { color: "4F81BD" } } } };
  // An empty text gives a template whose paragraphs hold no words. Its pages then show no colour
  // at all, neither blue nor black, and the case expects the theme's colour to count.
  const made = async (heading: "Heading1" | "Heading4", text = "Report") => {
    const children = [new Paragraph({ heading, text }), new Paragraph(text && "All is well.")];
    const zip = await JSZip.loadAsync(
      await Packer.toBuffer(new Document({ styles, sections: [{ children }] })),
    );
    // The theme is put in by hand and reduced to the one accent, so the colour that the test looks
    // for can't come from another entry of a larger theme.
    zip.file(
      "word/theme/theme1.xml",
      '<a:theme xmlns:a="a"><a:accent1><a:srgbClr val="4F81BD"/></a:accent1></a:theme>',
    );
    return zip.generateAsync({ type: "nodebuffer" });
  };
  const { make, part } = desk({
    "blue.docx": await made("Heading1"),
    "empty.docx": await made("Heading4", ""),
    "black.docx": await made("Heading4"),
    "new.md": "# Fields\n\n| Group | Area |\n|---|---|\n| One | 5 |",
  });
  for (const [form, fills] of [
    ["blue", ["4F81BD", "4F81BD"]],
    ["empty", ["4F81BD", "4F81BD"]],
    ["black", []],
  ] as const) {
    expect(await make(`new.md o.docx --template ${form}.docx`)).toMatchObject({ ok: true });
    const xml = await part("o.docx", "word/document.xml");
    // Two fills are expected for two columns: the cells of the first row. An empty list means that
    // no cell of the table was filled, which is the look with lines alone.
    expect(Array.from(xml.matchAll(/w:fill="(\w+)"/g), ([, fill]) => fill)).toEqual(fills);
  }
});

// The letterhead has text of 22 and headings of 28 half points, and the notice asks for 17 points,
// which is 34. Both texts are the same but for their place, so the difference in the headings
// comes from what stays around them.
test("over the large text of a notice the headings of a letterhead are larger still, unless others stay around them", async () => {
  const styles = {
    default: {
      document: { run: { size: 22 } },
      heading1: { run: { size: 28 } },
      heading2: { run: { size: 24 } },
    },
  };
  const children = [
    new Paragraph({ heading: "Heading1", text: "Old" }),
    new Paragraph("Text"),
    new Paragraph({ heading: "Heading1", text: "Part" }),
  ];
  const { make, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ styles, sections: [{ children }] })),
    "whole.md": "---\nsize: 17\n---\n# Closed\n\nThe market is closed.\n\n# Open",
    "part.md": "---\nafter: Text\nbefore: Part\nsize: 17\n---\n# Closed\n\nThe market is closed.\n\n# Open",
  });
  // Both runs write to the same file, so the sizes are read right after each. A line is found by
  // the words right behind a tag, and its first size counts.
  const sizes = async (file: string) => {
    expect(await make(`${file}.md o.docx --template t.docx`)).toMatchObject({ ok: true });
    const lines = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    return ["Closed", "The market", "Open"].map(
      (words) => /<w:sz w:val="(\d+)"/.exec(lines.find((line) => line.includes(`>${words}`)) ?? "")?.[1],
    );
  };
  // For the whole document, 34 × 28 / 22 is 43.3, and 43 is expected. In a part, the old headings
  // stay in the document with their 28, so the new ones are as large as the text and do not grow
  // beyond it.
  expect(await sizes("whole")).toEqual(["43", "34", "43"]);
  expect(await sizes("part")).toEqual(["34", "34", "34"]);
});

// Two pictures stand in one row of a table, with their captions in the row below. The lines named
// in the head lie in different places, one in a cell and one under the table, and still mean the
// right-hand figure alone.
test("one of two figures side by side is exchanged where it stands, with the caption that it has there", async () => {
  const table = "|---|---|\n| 图1 东 | 图2 西 |\n\n表1 值\n\n| 月 | 值 |\n|---|---|\n| 6 | 1 |";
  const { make, part, pictures } = desk({
    "t.md": `始。\n\n| ![](a.png) | ![](a.png) |\n${table}`,
    "new.md": "---\nafter: 图1 东\nbefore: 表1\n---\n![图2 海](b.png)",
    ...{ "a.png": await pictureOf(10), "b.png": await pictureOf(20) },
  });
  await make("t.md t.docx");
  // The picture and its caption are named as left out, each by itself. The widths show that the
  // left one, 10, stayed where it was and that the right one is now 20.
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({ leftOut: ["[Picture]", "图2 西"] });
  expect(await pictures("o.docx")).toEqual([10, 20]);
  expect((await part("o.docx", "word/document.xml")).replace(/<[^>]+>/g, "")).toContain("图1 东图2 海表");
});

/**
 * Shared by the cases that name the lines right around the figure. The third case names lines
 * farther away, so that the heading and the text go with the figure.
 */
const FIGURE = "after: Text\nbefore: End\ntitle: none";

// The first list of a case holds the widths of what comes in, and the second what has to be named
// as gone. The other figure, 10 pixels wide as well, is added to the widths in the test, since it
// stays in each case.
test.each([
  ["exchanged", FIGURE, "![Figure 1. New](b.png)", [20], ["[Picture]", "Figure 1. Old"]],
  ["taken out", FIGURE, "", [], ["[Picture]", "Figure 1. Old"]],
  [
    "taken out with its chapter",
    "after: Start\nbefore: Last",
    "",
    [],
    ["One", "Text.", "[Picture]", "Figure 1. Old", "End."],
  ],
])(
  "a figure that is %s leaves no picture behind, also where it floats",
  async (_, place, text, widths, gone) => {
    // `change` is left in the rest object under `files`, while the other helpers are taken out by
    // name.
    const { make, pictures, part, ...files } = desk({
      "t.md":
        "Start.\n\n# One\n\nText.\n\n![Figure 1. Old](a.png)\n\nEnd.\n\n# Last\n\nIn Figure 1.\n\n![Figure 2. Other](a.png)",
      "new.md": `---\n${place}\n---\n${text}`,
      "a.png": await pictureOf(10),
      "b.png": await pictureOf(20),
    });
    await make("t.md t.docx");
    // Turns each drawing from one that stands in its line into one that floats, without giving it
    // a position. The same expectations run on both forms, as a floating picture has to be found
    // and removed like the other.
    await files.change("t.docx", "f.docx", (xml) => xml.replaceAll("wp:inline", "wp:anchor"));
    for (const form of ["t.docx", "f.docx"]) {
      const answer = await make(`new.md o.docx --template ${form}`);
      // "In Figure 1." is to be checked when the old figure is gone and nothing took its place,
      // since the number then belongs to another picture. After an exchange the reference is still
      // right, and the answer has no such list at all.
      expect(answer.leftOut).toEqual(gone);
      // The other one is Figure 1 then, which the text doesn't mean.
      expect(answer.linesToCheck).toEqual(text ? undefined : ["In Figure 1."]);
      expect(await pictures("o.docx")).toEqual([...widths, 10]);
    }
  },
);

/** Two pictures above one caption, with a note over the first, and a pair in a table. The text refers to both figures. */
async function figures(): Promise<Uint8Array> {
  // The pictures are 10, 11, 12 and 13 pixels wide but are all shown at 100 × 50. The pixels tell
  // them apart, and the equal size lets a test see whether a new picture takes the size of the one
  // it replaces.
  const image = async (width: number) =>
    new ImageRun({
      type: "png",
      data: await pictureOf(width),
      transformation: { width: 100, height: 50 },
    });
  // The bookmark goes round the label and the number, and the references point to it by name. If
  // the caption were written anew without it, they would lead nowhere. The struck-out run is a
  // tracked change, which must not come back as plain text.
  const caption = (number: string, name: string) =>
    new Paragraph({
      style: "Caption",
      children: [
        new Bookmark({
          id: `Ref${number}`,
          children: [new TextRun("Figure "), new SimpleField("SEQ Figure", number)],
        }),
        new TextRun(`: ${name}`),
        new DeletedTextRun({ text: "STRUCK", id: 1, author: "Ann", date: "2026-01-01T00:00:00Z" }),
      ],
    });
  // The field carries both the name of the bookmark and the text that it showed last, so a reader
  // sees "Figure 1" before the field is updated.
  const reference = (number: string) => new SimpleField(`REF Ref${number} \\h`, `Figure ${number}`);
  const row = (...cells: (ImageRun | TextRun)[]) =>
    new TableRow({
      children: cells.map((one) => new TableCell({ children: [new Paragraph({ children: [one] })] })),
    });
  // The order of things counts for the cases: two pictures above the first caption, "Middle.",
  // then a table with a pair and its labels, the second caption, and "End." Each case names two of
  // these as the lines around the change.
  const made = new Document({
    styles: { paragraphStyles: [{ id: "Caption", name: "caption" }] },
    sections: [
      {
        children: [
          new Paragraph({ children: [new TextRun("See "), reference("1"), reference("2")] }),
          new Paragraph({ children: [await image(10), new TextRun("NOTE")] }),
          new Paragraph({ children: [await image(11)] }),
          ...[caption("1", "Old"), new Paragraph("Middle.")],
          new Table({
            rows: [
              row(await image(12), await image(13)),
              row(new TextRun("(a) Left"), new TextRun("(b) Right")),
            ],
          }),
          ...[caption("2", "Pair"), new Paragraph("End.")],
        ],
      },
    ],
  });
  const file = await JSZip.loadAsync(await Packer.toBuffer(made));
  const xml = (await file.file("word/document.xml")?.async("string")) ?? "";
  // The two halves of a text box, put round the note below. The box brings a paragraph of its own
  // within the paragraph of the first picture, so a search for the nearest closing tag stops
  // inside the box.
  const [box, end] = [
    "<w:pict><v:textbox><w:txbxContent><w:p><w:r>",
    "</w:r></w:p></w:txbxContent></v:textbox></w:pict>",
  ];
  const note = /<w:t[^>]*>NOTE<\/w:t>/;
  // `$&` puts the matched words between the halves, so "NOTE" is kept and stands inside the box.
  // The main text must be exchanged before the package is written.
  file.file("word/document.xml", xml.replace(note, `${box}$&${end}`));
  return file.generateAsync({ type: "uint8array" });
}

// In each case the widths tell what happened: the old ones are 10 to 13 and the new one is 20, so
// [10, 20, 12, 13] means that the second picture was exchanged. "[Picture]" in a new text keeps an
// old one in its place, and "[No picture]" takes one out. The expected caption is the source of a
// pattern, which is why its brackets are escaped.
test.each([
  [
    "See",
    "Middle",
    "![Figure 1: New](n.png)",
    [20, 12, 13],
    "Figure 1: New",
    ["[Picture]", "[Picture]", "Figure 1: Old"],
  ],
  [
    "See",
    "Middle",
    "Again.\n\n[Picture]\n\n![Figure 1: New](n.png)",
    [10, 20, 12, 13],
    "Figure 1: New",
    ["[Picture]", "Figure 1: Old"],
  ],
  ["See", "Figure 1: Old", "![](n.png)\n\n[Picture]", [20, 11, 12, 13], "Figure 1: Old", ["[Picture]"]],
  [
    "See",
    "Figure 1: Old",
    "![](n.png) ![](n.png)",
    [20, 20, 12, 13],
    "Figure 1: Old",
    ["[Picture]", "[Picture]"],
  ],
  ["See", "Figure 1: Old", "[Picture]\n\n[Picture]\n\n![](n.png)", [10, 11, 20, 12, 13], "Figure 1: Old", []],
  ["See", "Figure 1: Old", "[Picture]\n\nFigure 1: New\n\n[Picture]", [10, 11, 12, 13], "Figure 1: New", []],
  ["Middle", "(a) Left", "![Left](n.png)", [10, 11, 20, 13], "Figure 2: Pair", ["[Picture]"]],
  ["Middle", "(b) Right", "![](n.png)", [10, 11, 12, 20], "Figure 2: Pair", ["[Picture]"]],
  // The text above a picture stays, though no line there is named.
  ["", "Figure 1: Old", "[Picture]\n\n![](n.png)", [10, 20, 12, 13], "Figure 1: Old", ["[Picture]"]],
  ["", "Figure 2: Pair", "![](n.png)\n\n[Picture]", [10, 11, 20, 13], "Figure 2: Pair", ["[Picture]"]],
  // As the table is read, both pictures stand above those words.
  ["Middle", "(a) Left", "[Picture]\n\n![](n.png)", [10, 11, 12, 20], "Figure 2: Pair", ["[Picture]"]],
  [
    "See",
    "Figure 1: Old",
    "Again.\n\n[Picture]\n\n![](n.png)",
    [10, 20, 12, 13],
    "Figure 1: Old",
    ["[Picture]"],
  ],
  [
    "Middle",
    "Figure 2: Pair",
    "Again.\n\n![](n.png)\n\n[Picture]",
    [10, 11, 20, 13],
    "Again.*Figure 2: Pair",
    ["[Picture]"],
  ],
  [
    "Middle",
    "End",
    "[Picture]\n\n![Figure 2: New](n.png)",
    [10, 11, 12, 20],
    "Figure 2: New",
    ["[Picture]", "Figure 2: Pair"],
  ],
  // With the lines around a whole figure, too, its caption stays.
  ["See", "Middle", "[Picture] ![](n.png)", [10, 20, 12, 13], "Figure 1: Old", ["[Picture]"]],
  ["See", "Figure 1: Old", "![](n.png) [Picture]", [20, 11, 12, 13], "Figure 1: Old", ["[Picture]"]],
  // As the extracted text shows them, with a description, in a table, or above a line on their parts.
  [
    "See",
    "Middle",
    "[Picture: A lake]  ![](n.png)\n\n(a) One (b) Two\n\nFigure 1: Old",
    [10, 20, 12, 13],
    "\\(b\\) TwoFigure 1: Old",
    ["[Picture]"],
  ],
  [
    "Middle",
    "End",
    "| [Picture] |\n|---|\n| (b) Right |\n\nFigure 2: Pair",
    [10, 11, 13],
    "Middle.\\(b\\) RightFigure 2: Pair",
    ["[Picture] | (a) Left"],
  ],
  [
    "Middle",
    "Figure 2: Pair",
    "| ![](n.png) | [Picture] |\n|---|---|\n| (a) New | (b) Right |",
    [10, 11, 20, 13],
    "Middle.\\(a\\) New\\(b\\) RightFigure 2: Pair",
    ["[Picture] | (a) Left"],
  ],
  ["See", "Middle", "[Picture] [No picture]", [10, 12, 13], "Figure 1: Old", ["[Picture]"]],
  ["Middle", "(a) Left", "[No picture]", [10, 11, 13], "Middle.\\(b\\) Right", ["[Picture]", "(a) Left"]],
  ["(b) Right", "End", "Figure 2: New", [10, 11, 12, 13], "RightFigure 2: New", ["Figure 2: Pair"]],
])(
  "between %j and %j, %j takes the place of a picture, and references go on leading there",
  async (after, before, text, widths, caption, gone) => {
    const { make, pictures, part } = desk({
      "t.docx": await figures(),
      "new.md": `---\nafter: ${after}\nbefore: ${before}\n---\n${text}`,
      "n.png": await pictureOf(20),
    });
    // True for the case that puts a new caption between two pictures that both stay. Nothing is
    // lost there, so there is one figure more, and the numbers behind it move on by one.
    const isOneMore = text.includes("Figure 1: New") && !gone.length;
    // Compares the whole answer, so a key that isn't expected fails the test too, such as a hint
    // on references to check. `numbersChanged` has to be there in the one case with an added
    // figure and nowhere else.
    expect(await make("new.md o.docx --template t.docx")).toEqual({
      ...{ ok: true, output: expect.any(String), words: expect.any(Number), leftOut: gone },
      // The old captions have some.
      notTracked: expect.any(String),
      ...(isOneMore && { numbersChanged: { "Figure 1 – Figure 2": "Figure 2 – Figure 3" } }),
    });
    expect(await pictures("o.docx")).toEqual(widths);
    const xml = await part("o.docx", "word/document.xml");
    // Each bookmark has to be there once and in its old order, even where the caption around it
    // was replaced. A missing one would break a reference, and a second one with the same name
    // would leave it unclear where it leads.
    expect(xml.match(/w:name="Ref\d"/g)).toEqual(['w:name="Ref1"', 'w:name="Ref2"']);
    // The note in the box belongs to the first picture's paragraph and has to outlive each of the
    // cases, also those in which that picture itself is exchanged.
    expect(xml.replace(/<[^>]+>/g, "")).toMatch(new RegExp(`NOTE.*${caption}`));
    // All are as wide as the old ones.
    expect(new Set(xml.match(/<wp:extent cx="\d+"/g)).size).toBe(1);
    // A copied drawing would bring its old id with it, so the ids are compared with the set of
    // them: equal counts mean that none appears twice.
    const ids = xml.match(/<wp:docPr id="\d+"/g) ?? [];
    expect(new Set(ids).size).toBe(ids.length);
  },
);

// Without a `before`, the whole text below "See" is written anew. The first caption is the same as
// before and the second has new words, and both have to keep a counting field.
test("a new text keeps old captions with their references, but not what was struck out, or their pages", async () => {
  const { make, change, part } = desk({
    "old.docx": await figures(),
    "new.md":
      "---\nafter: See\n---\nAgain.\n\n![Figure 1: Old](n.png)\n\n<!-- pagebreak -->\n\nFigure 2: New\n\n| A | B |\n|---|---|\n| 1 | 2 |",
    "n.png": PNG,
  });
  // A page break and the end of a section, set on an old caption. They belong to the place where
  // it stood and must not come along when its label is used again.
  const turned = '<w:pageBreakBefore/><w:sectPr><w:pgSz w:w="16838" w:h="11906"/></w:sectPr>';
  await change("old.docx", "t.docx", (xml) => xml.replace('<w:pStyle w:val="Caption"/>', `$&${turned}`));
  expect(await make("new.md o.docx --template t.docx")).not.toHaveProperty("referencesToCheck");
  const xml = await part("o.docx", "word/document.xml");
  expect(xml).not.toMatch(/STRUCK|NOTE/);
  // The order is what counts. The one page break lies between the two captions, where the new text
  // asks for it, and the one section end comes last, as that of the document itself. If the old
  // caption had brought its own along, there would be two of each.
  expect(xml.match(/SEQ Figure|pageBreakBefore|<w:sectPr/g)).toEqual([
    ...["SEQ Figure", "pageBreakBefore", "SEQ Figure", "<w:sectPr"],
  ]);
});

/**
 * First puts a line of words behind the paragraph with the note. Then it removes the border
 * between the second picture and the first caption, so that both share a paragraph. Each
 * replacement changes the first match alone, so the second figure stays as it was.
 */
const besidePicture = (xml: string) =>
  xml
    .replace("</w:pict></w:r></w:p>", "$&<w:p><w:r><w:t>Words.</w:t></w:r></w:p>")
    .replace('</w:p><w:p><w:pPr><w:pStyle w:val="Caption"/></w:pPr>', "");

// The whole document is written anew in each case, so no old picture may stay. The caption is
// placed so that it can't be handled as a paragraph of its own: in the paragraph of its picture,
// or inside a box that floats.
test.each([
  ["beside its picture", besidePicture, /^Again\.Figure 1: New$/],
  [
    "beside its floating picture",
    (xml: string) =>
      besidePicture(xml).replace(/(NOTE.*?)wp:inline(.*?)wp:inline/s, "$1wp:anchor$2wp:anchor"),
    /^Again\.Figure 1: New$/,
  ],
  [
    "in a floating box",
    (xml: string) =>
      xml.replace(
        /<w:p><w:pPr><w:pStyle w:val="Caption".*?<\/w:p>/s,
        "<w:p><w:r><w:drawing><wp:anchor><w:txbxContent>$&</w:txbxContent></wp:anchor></w:drawing></w:r></w:p>",
      ),
    /^Again\.Figure 1: New.*Figure 2: Old/,
  ],
])("a new figure stands there once, and whole, where the old caption stood %s", async (_, by, text) => {
  const { make, change, part, pictures } = desk({
    "old.docx": await figures(),
    "new.md": "Again.\n\n![Figure 1: New](n.png)",
    "n.png": await pictureOf(20),
  });
  await change("old.docx", "t.docx", by);
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({ ok: true });
  // One picture proves two things: the new one didn't come twice, once with the text and once at
  // the old caption, and none of the four old ones was left.
  expect(await pictures("o.docx")).toEqual([20]);
  // The first two patterns cover the text from start to end, so nothing else may remain. The third
  // allows more: the box with the old caption stays there, and its number has moved on to 2.
  expect((await part("o.docx", "word/document.xml")).replace(/<[^>]+>/g, "")).toMatch(text);
});

// Each case would lose or double something without a word if it were carried out. The expected
// piece of the message is the part that tells how to write it instead, so the tests hold on to the
// advice and not to the full wording.
test.each([
  ["Middle", "Figure 2: Pair", "![](n.png)", '"[Picture]" for one that stays'],
  ["See", "Figure 1: Old", "![](n.png)\n\nWords below.", 'right above "Figure 1: Old" would stay'],
  ["See", "Figure 1: Old", "", 'name "Middle." as "before"'],
  ["See", "Figure 1: Old", "[Picture] [Picture]", "leaves everything as it is"],
  ["Middle", "(b) Right", "![](old.png)", "very same"],
  ["Middle", "Figure 2: Pair", "![](n.png) ![](old.png)", "in their places: 2"],
  ["", "End", "![Figure 3: New](n.png)", 'all text above "End" would go'],
  ["See", "", "![](n.png)", 'all text below "See" would go'],
  ["See", "Middle", "| [Picture] | A |\n|---|---|\n| B | C |", "still to be placed: 2, in the new text: 1"],
  ["See", "Middle", "[No picture] [No picture]", "without a picture"],
  ["(a) Left", "(b) Right", "", 'taken out by "[No picture]"'],
])("between %j and %j, %j is refused with the way to say what is meant", async (after, before, text, way) => {
  // "old.png" is made with the same width as the picture in the right-hand cell, and so gives the
  // same picture again. The case that exchanges that one with it has to be told that nothing would
  // change.
  const { make } = desk({
    "t.docx": await figures(),
    "new.md": `---\nafter: ${after}\nbefore: ${before}\n---\n${text}`,
    "n.png": PNG,
    "old.png": await pictureOf(13),
  });
  const answer = await make("new.md o.docx --template t.docx");
  expect(answer).toMatchObject({ ok: false, message: expect.stringContaining(way) });
});

// The last value of a case is the position of the picture, counted from 0. The pictures are 10 to
// 13 pixels wide, so position 3 belongs to the one that is 13 wide, and the file with the same
// picture can be made from it.
test.each([
  ["on a line", "See", "Figure 1: Old", "[Picture]\n\n{}", 1],
  ["in a table", "Middle", "(b) Right", "{}", 3],
  ["with its caption", "See", "Middle", "{}\n\nFigure 1: Old", 1],
])(
  "a picture %s gets the width that the text gives, also where it is the same one",
  async (_, after, before, text, place) => {
    // Each place is tried twice: with another picture at one centimetre, and with the very same
    // one at seven millimetres. Without a width the latter would be refused, as nothing would
    // change; here the new size is the change.
    for (const [name, width] of [
      ["n.png", "1cm"],
      [`${10 + place}.png`, "7mm"],
    ] as const) {
      const { make, part } = desk({
        "t.docx": await figures(),
        "new.md": `---\nafter: ${after}\nbefore: ${before}\n---\n${text.replace("{}", `<img src="${name}" width="${width}">`)}`,
        [name]: name === "n.png" ? PNG : await pictureOf(10 + place),
      });
      expect(await make("new.md o.docx --template t.docx")).toMatchObject({ ok: true });
      const xml = await part("o.docx", "word/document.xml");
      // A millimetre is 36,000 of the units in which Word measures drawings, so one centimetre
      // comes out as 10. It is rounded, as the written size need not be a whole number of
      // millimetres.
      const widths = Array.from(xml.matchAll(/<wp:extent cx="(\d+)"/g), ([, cx]) =>
        Math.round(Number(cx) / 36_000),
      );
      expect(widths).toContain(width === "1cm" ? 10 : 7);
      expect(xml).not.toContain("sized");
    }
  },
);

// The row is named with bars, as a table looks in extracted text, although no paragraph of the
// document holds that string. The text has to come below the table, and empty paragraphs around it
// don't count.
test("a new text comes below the table whose last row is named as the extracted text has it", async () => {
  const { make, lines } = desk({
    "t.md": "Sites\n\n| Site | n |\n|---|---|\n| Hedge base | 23 |\n\nEnd",
    "new.md": "---\nafter: '| Hedge base | 23 |'\nbefore: End\n---\nBelow it.",
  });
  await make("t.md t.docx");
  await make("new.md o.docx --template t.docx");
  expect((await lines("o.docx")).filter(Boolean)).toEqual(["Sites", "TABLE", "Below it.", "End"]);
});

// A table has no space below it by itself, so the line that follows would stick to it. That line
// belongs to the user and is changed in this one respect, and only if it has no space yet.
test("the user's own line is set off from a new table above it, and not where it has space already", async () => {
  const { make, change, part } = desk({
    "t.md": "Text.\n\nYours",
    "new.md": "---\nafter: Text\nbefore: Yours\n---\n| A | B |\n|---|---|\n| 1 | 2 |",
  });
  await make("t.md t.docx");
  const spaced = '<w:spacing w:before="60"/></w:pPr>';
  // Finds the end of the paragraph properties that belong to "Yours". The lookahead forbids
  // another paragraph start on the way there, or the space would be given to a line further up.
  await change("t.docx", "spaced.docx", (xml) => xml.replace(/<\/w:pPr>(?=(?:(?!<w:p>).)*Yours)/s, spaced));
  for (const [form, space] of [
    ["t.docx", "200"],
    ["spaced.docx", "60"],
  ]) {
    // 200 twips are 10 points, given where the line had nothing. The 60 that was set before stays
    // as it is, small as it may be.
    expect(await make(`new.md made.docx --template ${form}`)).toMatchObject({ ok: true });
    const line = (await part("made.docx", "word/document.xml")).split("<w:p>").at(-1);
    expect(/w:before="(\d+)".*Yours/s.exec(line ?? "")?.[1]).toBe(space);
  }
});

// With a `before` and no `after`, all text from the start down to the named line is replaced. Both
// old lines have to be named as left out, so the loss shows in the answer.
test("a letter with a picture takes the place of all text above the line that is named", async () => {
  const { make, lines } = desk({
    "t.md": "Old.\n\nOlder.\n\nEnd.",
    "new.md": "---\nbefore: End\n---\nWords.\n\n![](n.png)",
    "n.png": PNG,
  });
  await make("t.md t.docx");
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({ leftOut: ["Old.", "Older."] });
  expect(await lines("o.docx")).toEqual(["Words.", "PICTURE", "End."]);
});

// There is no caption to tell that the picture is meant, and the new text has a sentence as well.
// Still the old photo has to go, as the new picture comes between the same two lines.
test("a photo without a caption is exchanged with a sentence above it, and a logo above the room for a letter stays", async () => {
  const { make, change, lines, pictures } = desk({
    "t.md": "Start.\n\n![](old.png)\n\nEnd.",
    "new.md": "---\nafter: Start\nbefore: End\n---\nWords.\n\n![](n.png)",
    "old.png": await pictureOf(10),
    "n.png": await pictureOf(20),
  });
  await make("t.md t.docx");
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({ leftOut: ["[Picture]"] });
  expect(await lines("o.docx")).toEqual(["Start.", "Words.", "PICTURE", "End."]);
  expect(await pictures("o.docx")).toEqual([20]);
  // The pattern reaches back to the start of the paragraph with "End." and puts two empty ones
  // before it. These are room to write in, so the new text fills them, and the picture above
  // counts as a logo: nothing is left out, and both pictures stay.
  await change("t.docx", "room.docx", (xml) => xml.replace(/<w:p>(?:(?!<w:p>).)*End\./s, "<w:p/><w:p/>$&"));
  expect(await make("new.md o.docx --template room.docx")).toMatchObject({ leftOut: [] });
  expect(await pictures("o.docx")).toEqual([10, 20]);
});

// "Delays, May" is a plain line below the chart and no numbered caption. Putting a new chart with
// its own words between the outer lines would leave the old chart standing, so it is refused and
// not half done.
test("a chart with words below it doesn't stay beside its new one, also with an empty line above", async () => {
  const { make, change, lines, pictures } = desk({
    "t.md": "Start.\n\n![](old.png)\n\nDelays, May\n\nEnd.",
    "both.md": "---\nafter: Start\nbefore: End\n---\n![Delays, June](n.png)",
    "alone.md": "---\nafter: Start\nbefore: Delays, May\n---\n![](n.png)",
    "old.png": await pictureOf(10),
    "n.png": await pictureOf(20),
  });
  await make("t.md t.docx");
  // Puts an empty paragraph right before the one with the drawing. With it, the place looks like
  // room for new text, and the refusal must not depend on that.
  await change("t.docx", "e.docx", (xml) => xml.replace(/<w:p>(?:(?!<w:p>).)*<w:drawing>/s, "<w:p/>$&"));
  for (const form of ["t.docx", "e.docx"]) {
    expect(await make(`both.md o.docx --template ${form}`)).toMatchObject({
      error: "OLD_PICTURE_STAYS",
      message: expect.stringContaining('"![](new.png)" alone'),
    });
    // As it says.
    expect(await make(`alone.md o.docx --template ${form}`)).toMatchObject({ leftOut: ["[Picture]"] });
    // The second text follows the advice of the refusal: the picture alone, with the words below
    // it named as the border. The old chart is gone then, and its words are still there.
    expect(await pictures("o.docx")).toEqual([20]);
  }
  expect(await lines("o.docx")).toContain("Delays, May");
});

test.each([
  [
    "a line with formulas",
    "Voltage $U$ over current $\\frac{Q}{t}$.",
    "Voltage $U$ over current $\\frac{Q}{t}$",
  ],
  ["the row of a table", "| U | I |\n|---|---|\n| 5 | 1 |\n| 3 | 2 |", '"| 3 | 2 |"'],
])("a picture below %s is exchanged, named as the extracted text shows it", async (_, above, after) => {
  // Formulas and table rows are no plain words in the document, yet the place is named by them.
  // The names are written as in Markdown, dollar signs and bars included, and have to be matched
  // with what the XML holds.
  const { make, pictures } = desk({
    "t.md": `${above}\n\n![](old.png)\n\nFigure 1. Curve\n\nEnd.`,
    "new.md": `---\nafter: ${after}\nbefore: Figure 1\n---\n![](n.png)`,
    "old.png": await pictureOf(10),
    "n.png": await pictureOf(20),
  });
  await make("t.md t.docx");
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({ leftOut: ["[Picture]"] });
  expect(await pictures("o.docx")).toEqual([20]);
});

// A placeholder in square brackets stands for something in an old document. With a template it is
// refused if it has no place to go. Without one there is nothing that it could mean, so the
// document is made, and the answer names the line.
test.each(["[Table]", "Table 1. Codes\n[Table 1]", "[Picture 2]"])(
  "what names an old table or picture does not come into a document as words: %j",
  async (text) => {
    const { make } = desk({
      "t.md": "Start.\n\n| a |\n|---|\n| 1 |\n\nEnd.",
      "new.md": `---\nafter: Start\nbefore: End\n---\n${text}`,
      "alone.md": text,
    });
    await make("t.md t.docx");
    expect(await make("new.md o.docx --template t.docx")).toMatchObject({ error: "PICTURE_WITHOUT_PLACE" });
    // Takes the last line of the text: in the case with a caption, the caption is fine and the
    // placeholder below it is what has to be named.
    expect(await make("alone.md o.docx")).toMatchObject({ picturesShownAsText: [text.split("\n").at(-1)] });
  },
);

// The captions are typed and hold no counting fields, so a new number has to be found from the
// text "图A-2". The figure comes in with that number, and the old one has to move on to A-3.
test("a figure among those of an annex with typed captions moves their numbers on, and is as wide as they are", async () => {
  const figure = async (caption: string) => [
    new Paragraph({
      children: [new ImageRun({ type: "png", data: PNG, transformation: { width: 100, height: 50 } })],
    }),
    new Paragraph(caption),
  ];
  const annex = new Document({
    sections: [
      {
        children: [
          ...[new Paragraph("附录A"), ...(await figure("图A-1 岸")), new Paragraph("见图A-2。")],
          ...(await figure("图A-2 湖")),
        ],
      },
    ],
  });
  const { make, lines, part } = desk({
    "t.docx": await Packer.toBuffer(annex),
    "new.md": "---\nafter: 图A-1\nbefore: 见图\ncolumns: 2\n---\n![图A-2 海](n.png)",
    "n.png": await pictureOf(900),
  });
  // The sentence that mentions A-2 is not rewritten but named, since it may mean either figure
  // now. Two columns can't be set for a part of a document, and the answer says so instead of
  // leaving it out silently.
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({
    ...{ ok: true, leftOut: [], columns: expect.stringContaining("Not set") },
    linesToCheck: ["见图A-2。"],
  });
  expect((await lines("o.docx")).filter((line) => line.includes("图"))).toEqual([
    ...["图A-1 岸", "图A-2 海", "见图A-2。", "图A-3 湖"],
  ]);
  const widths = (await part("o.docx", "word/document.xml")).match(/<wp:extent cx="\d+"/g);
  // The new picture is 900 pixels wide, far larger than the others, yet all three have one and the
  // same width on the page. The count guards against a set of one that came from a single picture.
  expect([widths?.length, new Set(widths).size]).toEqual([3, 1]);
});

// A source comes in as number 2, and the old 2 has to become 3. The answer names that pair, so
// that references in the text can be followed up.
test("one more source names those behind it, also in a thesis with numbered chapters", async () => {
  const { make } = desk({
    "t.docx": await oldThesis(),
    "new.md": "---\nafter: Kim, H.\nbefore: Ott, K.\ntitle: none\n---\n[2] Lee, A. Seas.",
  });
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({
    numbersToRenew: { "[2]": "[3]" },
  });
});

// Three runs build on each other: entries are added to the sources, then a section with a
// quotation, then a line below that section. Each takes the former result as its template, so the
// order can't be changed.
test("what is added to a chapter takes the document's own styles, and leaves its author and age", async () => {
  const words =
    "Bread was dear, and those who sold it were known to all who had to buy it from them. ".repeat(3);
  const styled = (style: string, text: string) => new Paragraph({ style, text });
  // "Extract" and "Entry" are names that no program knows, so their use must be learned from the
  // document: an indented quotation, and an entry with a hanging first line.
  const chapter = new Document({
    title: "Bread",
    creator: "C. Whitlow",
    styles: {
      paragraphStyles: [
        { id: "Extract", name: "Extract", paragraph: { indent: { left: 700 } } },
        { id: "Entry", name: "Entry", paragraph: { indent: { left: 700, hanging: 700 } } },
      ],
    },
    sections: [
      {
        children: [
          new Paragraph({ heading: "Heading1", text: "Magistrates" }),
          new Paragraph(words),
          styled("Extract", "I cannot fire upon my own tenants."),
          new Paragraph("So he wrote."),
          new Paragraph({ heading: "Heading1", text: "Sources" }),
          styled("Entry", "Carvajal, J. Pan y plaza. Madrid."),
          styled("Entry", "Vautrin, G. Le pain. Paris."),
        ],
      },
    ],
  });
  const { make, lines, part } = desk({
    "t.docx": await Packer.toBuffer(chapter),
    "entry.md":
      "---\nafter: Carvajal\nbefore: Vautrin\n---\nIto, H. *Bread* (2021). Rome.\n\nOtt, K. *Brot* (2020). Ulm.",
    "again.md": "---\nafter: He wrote again\nbefore: Sources\ntitle: none\n---\nNothing came.",
    "section.md":
      "---\nafter: So he wrote\nbefore: Sources\n---\n# Outlook\n\nHe wrote again:\n\n> They ask for bread.",
  });
  await make("entry.md a.docx --template t.docx");
  await make("section.md b.docx --template a.docx");
  // The first three lines are left out, as they never change. The quotation, a plain blockquote in
  // the Markdown, comes out as "Extract", and the two new sources as "Entry", like their
  // neighbours.
  expect((await lines("b.docx")).slice(3)).toEqual([
    "So he wrote.",
    "Heading1: Outlook",
    "He wrote again:",
    "Extract: They ask for bread.",
    "Heading1: Sources",
    "Entry: Carvajal, J. Pan y plaza. Madrid.",
    "Entry: Ito, H. Bread (2021). Rome.",
    "Entry: Ott, K. Brot (2020). Ulm.",
    "Entry: Vautrin, G. Le pain. Paris.",
  ]);
  await make("again.md c.docx --template b.docx");
  // Compares the whole part with title, author and dates. After three runs it must still be the
  // same text, so no run may put in its own name or a new time.
  expect(await part("c.docx", "docProps/core.xml")).toBe(await part("t.docx", "docProps/core.xml"));
});

/**
 * A look set on the paragraphs themselves and not in a style: one and a half lines, 1.5 × 240 =
 * 360, and a first line set in by 480 twips. New text can get it only by copying from its
 * neighbours.
 */
const SET_BY_HAND = { spacing: { line: 360 }, indent: { firstLine: 480 } };
// The few words "(To come)" hold the place of a text. Where they look unlike the rest, the new
// text must not take their look but that of the long paragraph, and a heading that is merely bold
// must not be taken for such a text.
test.each([
  { what: "that look like it", isHeading: true, place: SET_BY_HAND },
  { what: "in a look of their own", isHeading: true, place: { spacing: { before: 90 } } },
  { what: "below a heading made by hand", isHeading: false, place: SET_BY_HAND },
  { what: "in grey, as all others are", isHeading: true, place: SET_BY_HAND, color: "999999" },
])(
  "a text in place of a few words $what looks like the text around it",
  async ({ isHeading, place, color }) => {
    const heading = (text: string) =>
      new Paragraph(
        isHeading ? { heading: "Heading1", text } : { children: [new TextRun({ text, bold: true })] },
      );
    const line = (text: string, look: object) =>
      new Paragraph({ ...look, children: [new TextRun({ text, ...(color && { color }) })] });
    const children = [
      ...[heading("Need"), line("Pupils have too much to do at home. ".repeat(6), SET_BY_HAND)],
      ...[heading("Survey"), line("(To come)", place)],
      ...[heading("Work"), line("Two classes try it.", SET_BY_HAND)],
    ];
    const { make, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "new.md": "---\nafter: Survey\nbefore: Work\n---\nWe asked 163 pupils.\n\nMost need half an hour.",
    });
    expect(await make("new.md o.docx --template t.docx")).toMatchObject({ leftOut: ["(To come)"] });
    const lines = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    // The first three paragraphs are "Need", its text and "Survey", so the two new ones are the
    // fourth and fifth. Both are checked, as a look could easily be given to the first alone.
    for (const one of lines.slice(3, 5)) {
      expect(one).toMatch(/w:line="360".*w:firstLine="480".*(?:pupils|hour)\./s);
      // In the case with grey lines, even the colour of all other text is not taken over: the new
      // words stay without one.
      expect(one).not.toContain("w:color");
    }
  },
);

/** A cover with the contents, then numbered chapters with a head and page numbers of their own, and the thanks with others. */
async function oldThesis(): Promise<Buffer> {
  // Used by more than one test. The numbers of the chapters come from the heading styles, so they
  // are found nowhere in the words. The three sections differ in head and page numbers, and a run
  // that drops a section end would mix these up.
  const heading = (level: 1 | 2, text: string) => new Paragraph({ heading: `Heading${level}`, text });
  const numbering = (level: number) => ({ paragraph: { numbering: { reference: "n", level } } });
  const levels = ["Chapter %1", "%1.%2"].map((text, level) => ({ level, text, format: LevelFormat.DECIMAL }));
  return Packer.toBuffer(
    new Document({
      pageNumbers: estimatePageNumbers,
      numbering: { config: [{ reference: "n", levels }] },
      styles: { default: { heading1: numbering(0), heading2: numbering(1) } },
      sections: [
        {
          children: [
            ...[new Paragraph("Lakes of Wuhan"), new Paragraph("Keywords: lake")],
            new TableOfContents("Contents", { hyperlink: true, headingStyleRange: "1-3" }),
          ],
        },
        {
          properties: { page: { pageNumbers: { start: 1 } } },
          headers: { default: new Header({ children: [new Paragraph("Thesis")] }) },
          children: [
            ...[
              heading(1, "Start"),
              heading(2, "Background"),
              new Paragraph("The lake is shallow. ".repeat(12)),
            ],
            ...[heading(1, "Results"), new Paragraph("It rose.")],
            ...["[1] Kim, H. Lakes.", "[2] Ott, K. Rivers."].map((text) => new Paragraph(text)),
          ],
        },
        {
          properties: { page: { pageNumbers: { formatType: "upperRoman" } } },
          children: [new Paragraph("Thanks")],
        },
      ],
    }),
  );
}

// Replaces all between the keywords and the thanks, contents and chapters included, while the
// cover and the last section stay. The shorter texts then try one chapter alone and one more
// chapter between others.
test("a thesis in the form of an older one has its headings, numbered contents, references and sections", async () => {
  const { make, lines, part } = desk({
    "old.docx": await oldThesis(),
    "new.md":
      "---\nafter: Keywords\nbefore: Thanks\ncontents: Contents\n---\n# Start\n\n## Background\n\nNew.\n\n## Gaps\n\nNone.\n\n# Sources\n\n" +
      "\\[1\\] Kim, H. Lakes.\n\n\\[2\\] Ito, M. Seas.",
    "chapter.md": "---\ntitle: none\n---\n# Start\n\n## Background\n\nNew.",
    "titled.md": "# Start\n\n## Background\n\nNew.",
    "added.md": "---\nafter: The lake\nbefore: Results\n---\n# Gaps\n\nNone.",
  });
  await make("new.md a.docx --template old.docx");
  // A line of the contents is written without tabs here, so "Chapter 1 Start1" is the number that
  // Word sets, the heading, and page 1. These numbers have to be worked out and written down, as
  // the headings themselves hold none.
  expect((await lines("a.docx")).filter((line) => line.trim())).toEqual([
    ...["Lakes of Wuhan", "Keywords: lake", "ContentsHeading: Contents"],
    ...["TOC1: Chapter 1 Start1", "TOC2: 1.1 Background1", "TOC2: 1.2 Gaps1", "TOC1: Chapter 2 Sources1"],
    ...["Heading1: Start", "Heading2: Background", "New.", "Heading2: Gaps", "None.", "Heading1: Sources"],
    ...["[1] Kim, H. Lakes.", "[2] Ito, M. Seas.", "Thanks"],
  ]);
  const text = await part("a.docx", "word/document.xml");
  // A section's properties stand at its end, so the pattern reads: the cover ends, the chapters
  // follow and end with the numbering that starts at 1, then the thanks end with Roman numbers.
  // Each keeps its own pages, though the text of the middle one is new.
  expect(text.match(/<w:sectPr|w:start="1"|upperRoman|>(?:Start|Thanks)</g)).toEqual([
    ...["<w:sectPr", ">Start<", "<w:sectPr", 'w:start="1"', ">Thanks<", "<w:sectPr", "upperRoman"],
  ]);
  expect(text.match(/<w:ind [^>]*w:hanging/g)).toBeNull();

  // With "title: none" the answer has no word on a title. Without it, the same chapter gets a
  // remark that tells how to write that.
  expect(await make("chapter.md b.docx --template old.docx")).not.toHaveProperty("title");
  expect(await lines("b.docx")).toEqual(["Heading1: Start", "Heading2: Background", "New."]);
  expect(await make("titled.md c.docx --template old.docx")).toMatchObject({
    title: expect.stringContaining('"title: none"'),
  });
  await make("added.md d.docx --template old.docx");
  // A chapter added within a section must neither open a new one nor swallow an old one, so the
  // count stays at three.
  expect((await part("d.docx", "word/document.xml")).match(/<w:sectPr/g)).toHaveLength(3);
});

// The template has a break between the same two lines already. Whether the new text brings one at
// its start, its end or both, a page has to end before and after it, with no empty page between.
test.each(["first", "last", "first and last"])(
  "a page break %s in a new text stands between pages, once",
  async (place) => {
    const pageBreak = "<!-- pagebreak -->\n\n";
    const [first, last] = ["first", "last"].map((one) => (place.includes(one) ? pageBreak : ""));
    const { make, part } = desk({
      "new.md": `---\nafter: Summary\nbefore: Contents\n---\n${first}Abstract\n\nA lake.\n\n${last}`,
      "old.docx": await Packer.toBuffer(
        new Document({
          sections: [
            {
              children: [
                ...[
                  new Paragraph("Summary"),
                  new Paragraph({ children: [new PageBreak()] }),
                  new Paragraph("Contents"),
                ],
              ],
            },
          ],
        }),
      ),
    });
    await make("new.md a.docx --template old.docx");
    const text = await part("a.docx", "word/document.xml");
    const found = text.match(
      /<w:pageBreakBefore\/>|<w:br w:type="page"\/>|>(?:Summary|Abstract|A lake\.|Contents)</g,
    );
    // A break can be written as a property of a paragraph or as a character in a line, and both
    // print alike, so both count as BREAK. All three cases expect the same order.
    expect(found?.map((one) => (one.startsWith("<") ? "BREAK" : one.slice(1, -1)))).toEqual([
      ...["Summary", "BREAK", "Abstract", "A lake.", "BREAK", "Contents"],
    ]);
  },
);

// The new picture goes below the last question and above the break, or it would move to the page
// with the answers. In one case the break shares a paragraph with the words, which has to be
// parted for it.
test.each([
  ["in a line of its own", [new Paragraph("2. Why?"), new Paragraph({ children: [new PageBreak()] })]],
  ["behind the words", [new Paragraph({ children: [new TextRun("2. Why?"), new PageBreak()] })]],
  [
    "between empty lines",
    [
      new Paragraph("2. Why?"),
      new Paragraph(""),
      new Paragraph({ children: [new PageBreak()] }),
      new Paragraph(""),
    ],
  ],
])("a picture below the last line of a page stands on that page, which ends %s", async (_, last) => {
  // The list of a case is set between the two fixed lines, so the line before the break is the one
  // that the new text names as `after`.
  const children = [new Paragraph("1. Who?"), ...last, new Paragraph("Answers")];
  const { make, part } = desk({
    "old.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "new.md": "---\nafter: Why?\nbefore: Answers\n---\n![](a.png)",
    "a.png": PNG,
  });
  expect(await make("new.md a.docx --template old.docx")).toMatchObject({ leftOut: [] });
  const text = await part("a.docx", "word/document.xml");
  expect(text.match(/Why\?|<w:drawing>|w:type="page"|Answers/g)).toEqual([
    ...["Why?", "<w:drawing>", 'w:type="page"', "Answers"],
  ]);
});

// The old document gets a line in the style "Byline" below its title. The new question is to go
// between the title and the first one, and that line belongs to the title, so it has to come
// first.
test("the line below a title stays above what is added as the first question", async () => {
  const { make, part } = desk({
    "old.md": "---\ntitle: Quiz\n---\n\n1. Name a metal.\n2. Name a gas.",
    "new.md": "---\ntitle: none\nafter: Quiz\nbefore: Name a metal.\n---\n\n1. Name a salt.",
  });
  await make("old.md old.docx");
  await make("new.md new.docx --template old.docx");
  expect(await part("new.docx", "word/document.xml")).toMatch(/Quiz<.*"Byline".*Name a salt.*Name a metal/s);
});

// The new text holds no words at all. It must not be taken as a request to empty the place, and
// the break is a property of the lower paragraph instead of an extra line.
test("a page break alone goes between two paragraphs, which both stay", async () => {
  const { make, lines, part } = desk({
    "new.md": "---\nafter: It ends\nbefore: Signatures\n---\n<!-- pagebreak -->",
    "old.docx": await Packer.toBuffer(
      new Document({
        sections: [{ children: ["It ends in May.", "Signatures"].map((one) => new Paragraph(one)) }],
      }),
    ),
  });
  expect(await make("new.md a.docx --template old.docx")).toMatchObject({ ok: true, leftOut: [] });
  expect(await lines("a.docx")).toEqual(["It ends in May.", "Signatures"]);
  // Splits the text at the break: one name has to be found before it and the other behind it. A
  // second break between them would leave the second piece without "Signatures".
  const [above = "", below = ""] = (await part("a.docx", "word/document.xml")).split("<w:pageBreakBefore/>");
  expect([above.includes("May"), below.includes("Signatures")]).toEqual([true, true]);
});

// A new figure follows the figures that the document has. The logo of a letterhead is not one of
// these, though it is a picture, so its right-hand side must not be taken over.
test("a picture and its caption stand below each other in the user's own document, where its others are", async () => {
  const styles = { paragraphStyles: [{ id: "Legende", name: "caption", basedOn: "Normal" }] };
  const image = () => new ImageRun({ type: "png", data: PNG, transformation: { width: 50, height: 50 } });
  const documentOf = (...children: Paragraph[]) =>
    Packer.toBuffer(new Document({ styles, sections: [{ children }] }));
  const { part, make } = desk({
    "letterhead.docx": await documentOf(
      new Paragraph({ alignment: "right", children: [image()] }),
      new Paragraph("Tel: 0341 555"),
    ),
    "grown.docx": await documentOf(
      new Paragraph({ children: [image()] }),
      new Paragraph({ style: "Legende", text: "Old garden" }),
      new Paragraph("Old text"),
    ),
    "paper.docx": await documentOf(
      new Paragraph({ children: [image()] }),
      new Paragraph("Figure 1. Old garden"),
      new Paragraph("Old text"),
    ),
    "a.md": "![Our garden](a.png)",
    "b.md": "---\nafter: Old garden\n---\n![Our garden](a.png)",
    "c.md": "---\nafter: Old text\n---\n![Figure 2. Our garden](a.png)",
    "a.png": PNG,
  });
  // Reads the last two paragraphs, the picture and its caption. A missing side stays undefined,
  // which differs from "left": the caption typed as plain text has none, and so has the new one in
  // that case.
  const sides = async (line: string) => {
    await make(line);
    const xml = await part("out.docx", "word/document.xml");
    return (xml.match(/<w:p>.*?<\/w:p>/gs) ?? [])
      .map((one) => /<w:jc w:val="(\w+)"/.exec(one)?.[1])
      .slice(-2);
  };
  expect(await sides("a.md out.docx --template letterhead.docx")).toEqual(["center", "center"]);
  expect(await sides("b.md out.docx --template grown.docx")).toEqual(["left", "left"]);
  expect(await sides("c.md out.docx --template paper.docx")).toEqual(["left", undefined]);
});

// Neither the line with two pictures nor the table holds a letter by which its direction could be
// told, so that has to come from the Arabic lines around it.
test("a signature and a stamp have no letters, and run as the letter that they come into", async () => {
  const place = "---\nafter: إدارة المدرسة\nbefore: نرجو\n---\n";
  const { part, make } = desk({
    "t.md": "شاكرين لكم تعاونكم،\n\nإدارة المدرسة\n\nنرجو التوقيع أدناه.",
    "line.md": `${place}![](a.png) ![](a.png)`,
    "table.md": `${place}| | |\n|---|---|\n| ![](a.png) | ![](a.png) |`,
    "a.png": PNG,
  });
  await make("t.md t.docx");
  await make("line.md line.docx --template t.docx");
  const lines = (await part("line.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
  const shown = lines.filter((one) => one.includes("<w:drawing>"));
  // One match in the list means that both pictures stand in a single paragraph, side by side, and
  // at the right. For the table, the mark for right-to-left columns does the same.
  expect(shown).toEqual([expect.stringMatching(/<w:jc w:val="right".*<w:drawing>.*<w:drawing>/s)]);
  await make("table.md table.docx --template t.docx");
  expect(await part("table.docx", "word/document.xml")).toContain("<w:bidiVisual/>");
});

// Three documents are made one on the other, each with a picture of its own. If an added picture
// took the file name or relation id of an earlier one, two places would show the same picture, and
// the widths would no longer be 10, 20, 30.
test("each figure keeps its picture when chapters with others are added", async () => {
  const { make, pictures } = desk({
    "a.md": "# 水\n\n![湖](a.png)\n\n末。\n\n# 泥",
    "b.md": "---\nafter: 末。\nbefore: 泥\n---\n![河](b.png)",
    "c.md": "---\nafter: 泥\n---\n![海](c.png)",
    ...{ "a.png": await pictureOf(10), "b.png": await pictureOf(20), "c.png": await pictureOf(30) },
  });
  await make("a.md a.docx");
  await make("b.md b.docx --template a.docx");
  await make("c.md c.docx --template b.docx");
  expect(await pictures("c.docx")).toEqual([10, 20, 30]);
});

// The Markdown writes the numbers as words, and the document sets them by itself. The typed ones
// have to go where Word counts, or a chapter would read "第1章 第1章 绪论".
test("where Word numbers chapters and references, a new text has each number once, and an annex none", async () => {
  // The chapter with the references uses the same heading style with its numbering switched off.
  // It is the example for an annex, which must not be counted as a further chapter.
  const chapter = (text: string, isNumbered = true) =>
    new Paragraph({ heading: "Heading1", text, ...(!isNumbered && { numbering: false }) });
  const entry = (text: string) => new Paragraph({ text, numbering: { reference: "r", level: 0 } });
  const level = { level: 0, format: LevelFormat.DECIMAL };
  const old = new Document({
    numbering: {
      config: [
        { reference: "n", levels: [{ ...level, text: "第%1章" }] },
        { reference: "r", levels: [{ ...level, text: "[%1]" }] },
      ],
    },
    styles: { default: { heading1: { paragraph: { numbering: { reference: "n", level: 0 } } } } },
    sections: [
      {
        children: [
          ...[chapter("绪论"), new Paragraph("水[1]，泥[1, 2]。"), chapter("参考文献", false)],
          ...[entry("Kim H. Lakes"), entry("Ott K. Rivers")],
        ],
      },
    ],
  });
  const table = "\n\n| 湖 | 值 |\n|---|---|\n| 东 | 1 |";
  const { make, numbered, part } = desk({
    "old.docx": await Packer.toBuffer(old),
    "new.md":
      "# 第1章 绪论\n\n3 月。\n\n# 第2章 鱼\n\n# 参考文献\n\n[1] Kim H. Lakes\n\n[2] Ito M. Seas\n\n# 附录A 数据",
    "entry.md": "---\nafter: Kim\nbefore: Ott\n---\n[3] Ito M. Seas",
    "annex.md": `---\nafter: Ott\ntitle: none\norientation: landscape\n---\n# 附录A 数据\n\n表A-1 值${table}`,
  });
  await make("new.md a.docx --template old.docx");
  // The numbers stand before the bar, so they are Word's own. In "3 月。" the figure belongs to the
  // words and must survive, and the annex has no number before its bar.
  expect(await numbered("a.docx")).toEqual([
    ...[
      "第1章|绪论",
      "|3 月。",
      "第2章|鱼",
      "|参考文献",
      "[1]|Kim H. Lakes",
      "[2]|Ito M. Seas",
      "|附录A 数据",
    ],
  ]);
  // The entry is typed as [3] but stands between the old two, so Word counts it as [2] and the
  // last one becomes [3]. The sentence that cites them by typed numbers is therefore one to check.
  expect((await make("entry.md b.docx --template old.docx")).linesToCheck).toEqual(["水[1]，泥[1, 2]。"]);
  expect((await numbered("b.docx")).slice(3)).toEqual([
    ...["[1]|Kim H. Lakes", "[2]|Ito M. Seas", "[3]|Ott K. Rivers"],
  ]);
  await make("annex.md c.docx --template old.docx");
  expect((await numbered("c.docx")).slice(5, 7)).toEqual(["|附录A 数据", "|表A-1 值"]);
  // Page sizes stand at the end of their section. The first one has to be upright and comes before
  // the annex, and the second, behind it, lies across, so the turn begins with the annex and not
  // earlier.
  const pages = (await part("c.docx", "word/document.xml")).match(/附录A|<w:pgSz [^>]*>/g);
  expect(pages).toEqual([
    expect.not.stringContaining("landscape"),
    "附录A",
    expect.stringContaining("landscape"),
  ]);
});

// The old title has no heading style, just bold letters of 32 half points in the middle. The new
// chapter has to take over that look for its title, and none of it for the text below.
test("a new chapter alone has its title where the old one's was set by hand", async () => {
  const old = new Document({
    sections: [
      {
        children: [
          new Paragraph({
            alignment: "center",
            children: [new TextRun({ text: "第二十章", bold: true, size: 32 })],
          }),
          new Paragraph("雨。"),
        ],
      },
    ],
  });
  const { make, part } = desk({
    "old.docx": await Packer.toBuffer(old),
    "a.md": "---\ntitle: none\n---\n# 第二十一章\n\n雾。",
  });
  await make("a.md a.docx --template old.docx");
  const [title = "", text = ""] =
    (await part("a.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
  expect([title, text].map((one) => /<w:jc w:val="(\w+)"/.exec(one)?.[1])).toEqual(["center", undefined]);
  expect(title).toContain('<w:sz w:val="32"/>');
});

/**
 * The two tables differ in a single cell, so the new one is plainly the old one anew, and the
 * number 38 shows afterwards whether anything of the old one is left.
 */
const [OLD_TABLE, NEW_TABLE] = [38, 40].map(
  (count) => `| Code | Number |\n|---|---|\n| Isolation | ${count} |`,
);

test.each([
  ["its caption above", `Table 1. Codes\n\n${OLD_TABLE}`, ["Table 1. Codes", "TABLE"]],
  ["its caption below", `${OLD_TABLE}\n\nTable 1. Codes`, ["TABLE", "Table 1. Codes"]],
  [
    "one caption above two",
    `Table 1. Codes\n\n${OLD_TABLE}\n\nContinued.\n\n${OLD_TABLE}`,
    ["Table 1. Codes", "TABLE"],
  ],
  ["a picture in its place", "Table 1. Codes\n\n![](a.png)", ["Table 1. Codes", "TABLE"]],
])("a table that is written anew takes the place of the old one, with %s", async (_, old, expected) => {
  // The two lines named in the head depend on the side of the caption: the place lies between the
  // caption and the text on the other side of the table.
  const isBelow = expected[0] === "TABLE";
  const { make, lines, part } = desk({
    "t.md": `Text.\n\n${old}\n\nIn pieces.\n\nAs Table 1 shows.`,
    "new.md": `---\nafter: ${isBelow ? "Text" : "Table 1. Codes"}\nbefore: ${isBelow ? "Table 1. Codes" : "In pieces"}\n---\n${NEW_TABLE}`,
    "a.png": PNG,
  });
  await make("t.md t.docx");
  // Something old has to be named as left out in each case, whether it was one table, two with a
  // word between them, or a picture.
  expect((await make("new.md o.docx --template t.docx")).leftOut).not.toEqual([]);
  const made = (await lines("o.docx")).map((line) => line.replace(/^\w+: /, "")).filter(Boolean);
  // The caption stays as it was, on its side, and the sentence that refers to it too. In the case
  // with two tables, "Continued." has to go with them, as one new table replaces both.
  expect(made).toEqual(["Text.", ...expected, "In pieces.", "As Table 1 shows."]);
  expect(await part("o.docx", "word/document.xml")).not.toContain(">38<");
});

// The document is turned into one with two kinds of pages: upright ones down to "More.", and pages
// that lie across for the second table.
test("a table on a page that lies across is as wide as that, and its note looks like the others", async () => {
  const { make, part, change, lines } = desk({
    "t.md": `Text.\n\nTable 1. Codes\n\n${OLD_TABLE}\n\nNote: in pieces.\n\nMore.\n\nTable 2. Rates\n\n${OLD_TABLE}\n\nEnd.`,
    "new.md": `---\nafter: Table 2\nbefore: End\n---\n| Day | Rate |\n|---|---|\n| Monday | 4 |\n\nNote: in euros.\n\nMore: soon.`,
  });
  await make("t.md t.docx");
  const upright = '<w:p><w:pPr><w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr></w:pPr></w:p>';
  // Cuts the XML into whole paragraphs and single pieces between them, so that joining them gives
  // the same text again. Thus one paragraph can be changed by the words it holds. The old note
  // gets the style "Quote", and the page size at the end of the document is turned.
  await change("t.docx", "f.docx", (xml) =>
    (xml.match(/<w:p>.*?<\/w:p>|.[^<]*/gs) ?? [])
      .map((one) => (one.includes("Note:") ? one.replace('"Normal"', '"Quote"') : one))
      .map((one) => (one.includes(">More.<") ? one + upright : one))
      .join("")
      .replace(/(<w:pgSz )w:w="11906" w:h="16838" w:orient="portrait"/, '$1w:w="16838" w:h="11906"'),
  );
  await make("new.md o.docx --template f.docx");
  // The new note takes the style of the old one, as both begin with "Note:". "More: soon." has a
  // colon too, but is no note and stays plain.
  expect((await lines("o.docx")).slice(-5)).toEqual([
    "Caption: Table 2. Rates",
    "TABLE",
    "Quote: Note: in euros.",
    "More: soon.",
    "End.",
  ]);
  // Skips the first table, which stands on the upright pages. The new one is wider than a whole
  // upright sheet, 11906, which is possible only if the width of its own page was used.
  const [, width] = [
    ...(await part("o.docx", "word/document.xml")).matchAll(/<w:tblW [^>]*w:w="(\d+)"/g),
  ].map((one) => Number(one[1]));
  expect(width).toBeGreaterThan(11906);
});

// In the short form of the cases, "|" parts paragraphs and "§" marks one that ends a section.
// "Storms.|§||" is thus a line, an empty paragraph with the section end, and two empty ones.
test.each([
  ["a figure stands on the pages of the line above", "![](n.png)", "Storms.|§", "Storms. PICTURE § Maps"],
  ["also where that line ends them", "![](n.png)", "Storms.§", "Storms. PICTURE § Maps"],
  ["and with empty lines around the end", "![](n.png)", "Storms.|§||", "Storms. PICTURE § Maps"],
  ["a chapter does so when the next pages lie across", "# Gaps", "Storms.|§", "Storms. Gaps § Maps"],
  ["and stands with the next chapter when they don't", "# Gaps", "Storms.|§ upright", "Storms. § Gaps Maps"],
])("where pages end between two lines, %s", async (_, text, above, expected) => {
  const { make, change, part } = desk({
    "t.md": "---\ntitle: none\n---\nStorms.\n\n# Maps\n\nWide.",
    "new.md": `---\nafter: Storms\nbefore: Maps\ntitle: none\n---\n${text}`,
    "n.png": PNG,
  });
  await make("t.md t.docx");
  const end = '<w:pPr><w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr></w:pPr>';
  const lines = above.replace(" upright", "").split("|");
  // A line that holds the mark differs from its words, and gets the section end in its properties.
  // A line can have both, as in "Storms.§", where the text itself ends the pages.
  const paragraphs = lines.map((line) => {
    const words = line.replace("§", "");
    return `<w:p>${line === words ? "" : end}${words && `<w:r><w:t>${words}</w:t></w:r>`}</w:p>`;
  });
  // Replaces the paragraph with "Storms." by those built above, then turns the last pages, unless
  // the case says "upright". Only the kind of the next pages decides where a new chapter goes: on
  // the old side if they lie across, else with the next chapter.
  await change("t.docx", "f.docx", (xml) =>
    xml
      .replace(/<w:p>(?:(?!<\/w:p>).)*Storms.*?<\/w:p>/s, paragraphs.join(""))
      .replace(/w:w="11906" w:h="16838" w:orient="portrait"/, (size) =>
        above.includes("upright") ? size : 'w:w="16838" w:h="11906"',
      ),
  );
  await make("new.md o.docx --template f.docx");
  const made = await part("o.docx", "word/document.xml");
  const seen = made.match(/<w:drawing>|<w:sectPr|(?<=>)(?:Storms\.|Gaps|Maps)(?=<)/g) ?? [];
  const names: Record<string, string> = { "<w:drawing>": "PICTURE", "<w:sectPr": "§" };
  // The section mark at the very end is that of the document as a whole. It is the same in all
  // cases and is added here instead of in each of them.
  expect(seen.map((one) => names[one] ?? one).join(" ")).toBe(`${expected} §`);
});

// "Summary" is there as a plain line already. The new text has the same word as a heading, and it
// must replace that line, not stand beside it.
test("a plain line becomes a heading where the document has others", async () => {
  const { make, lines } = desk({
    "t.md": "---\ntitle: none\n---\n# Lakes\n\nThe lake is deep.\n\nSummary\n\nIt has fish.\n\n# End",
    "new.md": "---\nafter: The lake\nbefore: It has\ntitle: none\n---\n## Summary",
  });
  await make("t.md t.docx");
  await make("new.md o.docx --template t.docx");
  // The expected lines are derived from the template with that one line changed, so any other
  // difference, such as a lost or doubled paragraph, fails as well.
  expect(await lines("o.docx")).toEqual(
    (await lines("t.docx")).map((line) => (line.endsWith("Summary") ? "Heading2: Summary" : line)),
  );
});

// The sides are given once per column, and widths where they can be taken over. With one column
// more, the old widths no longer fit, so that case leaves them open. An explicit left side in the
// Markdown wins over the middle of the old table.
test.each([
  ["with the same columns", "| Plot | Flux |\n|---|---|\n| A | 1.7 |", "center center", "4000 3000"],
  ["with one more", "| Plot | Years | Flux |\n|---|---|---|\n| A | 3 | 1.7 |", "center center center", null],
  ["whose text says more", "| Plot | Flux |\n|:--|---|\n| A | 1.7 |", "left center", "4000 3000"],
])("the columns of a table %s stand as those of the old one did", async (_, table, sides, widths) => {
  const cell = (text: string, size: number) =>
    new TableCell({
      width: { size, type: "dxa" },
      children: [new Paragraph({ text, alignment: "center" })],
    });
  const rows = [
    ["Plot", "Flux"],
    ["A", "1.5"],
  ].map(([plot = "", flux = ""]) => new TableRow({ children: [cell(plot, 4000), cell(flux, 3000)] }));
  // As some programs leave the grid when somebody changes the columns.
  const old = new Table({ columnWidths: [3500, 3500], rows });
  const heading = (text: string) => new Paragraph({ heading: "Heading1", text });
  // Of another chapter.
  const other = new Table({
    columnWidths: [900, 900],
    rows: [new TableRow({ children: [cell("Plot", 900), cell("Flux", 900)] })],
  });
  // The table of the other chapter has the same head, "Plot" and "Flux", but narrow columns of
  // 900. It would be the wrong model, as the one that is replaced stands below "Above".
  const children = [heading("Before"), other, heading("Above"), old, new Paragraph("Below.")];
  const { make, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "new.md": `---\nafter: Above\nbefore: Below\n---\n${table}`,
  });
  await make("new.md o.docx --template t.docx");
  const xml = (await part("o.docx", "word/document.xml")).split("Above")[1] ?? "";
  const valuesOf = (pattern: RegExp) => Array.from(xml.matchAll(pattern), ([, value]) => value).join(" ");
  // Each side is listed once for the head and once for the row below it, hence the same list
  // twice.
  expect(valuesOf(/<w:jc w:val="(\w+)"/g)).toBe(`${sides} ${sides}`);
  if (widths) expect(valuesOf(/<w:gridCol w:w="(\d+)"/g)).toBe(widths);
});

/** Citations are written as `{A:(Ito, 2020)}`, and what a comment stands at as `<5>`. */
const citedIn = (xml: string) =>
  xml
    .replace(/<w:fldSimple w:instr="CITE (\w)">(.*?)<\/w:fldSimple>/gs, "{$1:$2}")
    .replace(/<w:commentRangeStart .*?>/g, "&lt;")
    .replace(/<w:commentRangeEnd .*?>/g, "&gt;")
    .replace(/<\/w:p>/g, "|")
    .replace(/<[^>]+>/g, "")
    .replace(/&lt;/g, "<")
    .replace(/&gt;/g, ">");

// Both pictures have 3000 × 200 pixels. One is a single colour and packs very small, the other is
// noise, which hardly packs at all, so the weight of the file is the one thing that differs.
test("a large picture keeps its pixels when its file is light, and is named when it loses some", async () => {
  const create = { width: 3000, height: 200, channels: 3, background: "red" } as const;
  const noise = { type: "gaussian", mean: 128, sigma: 60 } as const;
  const { make, pictures } = desk({
    "chart.png": await sharp({ create }).png().toBuffer(),
    "photo.png": await sharp({ create: { ...create, noise } })
      .png()
      .toBuffer(),
    "a.md": "![](chart.png)\n\n![](photo.png)",
  });
  const { picturesChanged } = await make("a.md a.docx");
  expect(await pictures("a.docx")).toEqual([3000, 2400]);
  // 2400 of 3000 is four fifths, and the height goes with it, from 200 to 160. The chart is not
  // named, as it lost nothing.
  expect(picturesChanged).toEqual(["photo.png: 2400 × 160 pixels, of 3000 × 200"]);
});

// The new text numbers its notes afresh: its first note is the old second one. So the notes have
// to be compared by their words, and the one named as gone is the old first one.
test("footnotes and a control around a cell are named when a new text lacks them", async () => {
  const { make, change, part } = desk({
    "t.md":
      "Above.\n\nLakes.[^1] Seas.[^2]\n\n| Lake | Depth |\n|---|---|\n| Ohrid | 5 |\n\nBelow.\n\n[^1]: Ito, 5.\n\n[^2]: Kim, 7.",
    "new.md":
      "---\nafter: Above\nbefore: Below\n---\nSeas.[^1]\n\n| Lake | Depth |\n|---|---|\n| Ohrid | 6 |\n\n[^1]: Kim, 7.",
  });
  await make("t.md t.docx");
  // Puts a content control round the whole cell, as programs for citations do, and not round the
  // words in it. It is written back to the same file.
  await change("t.docx", "t.docx", (xml) =>
    xml.replace(
      /<w:tc>(?:(?!<w:tc>).)*Ohrid.*?<\/w:tc>/s,
      '<w:sdt><w:sdtPr><w:tag w:val="CITE"/></w:sdtPr><w:sdtContent>$&</w:sdtContent></w:sdt>',
    ),
  );
  // Makes sure that the control is really there. If the pattern had matched nothing, the check for
  // its loss below would fail for a reason that is hard to see.
  expect(await part("t.docx", "word/document.xml")).toContain("</w:sdt>");
  const { notesTakenOut, fieldsLost } = await make("new.md o.docx --template t.docx");
  // The square brackets in "[Ohrid]" show which words the lost control held. The cell itself is
  // still in the new table, so it is the control that is named and not the text.
  expect([notesTakenOut, fieldsLost.words]).toEqual([["Ito, 5."], ["[Ohrid]"]]);
});

// Each case has two citations, A and B, and a comment on one word. Where the words come back, in
// another order or beside a new column, both have to stand at them again. In the last case "(Ito
// 2020)" lacks its comma, so field A is lost and has to be named.
test.each([
  {
    what: "a table gets a column, and its rows another order",
    old: "| Lake | Depth | Source |\n|---|---|---|\n| Ohrid | 5 | (Ito, 2020) |\n| Prespa | 5 | (Kim, 2021) |",
    on: "Prespa",
    fresh:
      "| Lake | Years | Depth | Source |\n|---|---|---|---|\n| Prespa | 5 | 5 | (Kim, 2021)[^1] |\n| Ohrid | 2 | 5 | (Ito, 2020) |\n\n[^1]: Summer.",
    made: "Lake|Years|Depth|Source|<Prespa>|5|5|{B:(Kim, 2021)}|Ohrid|2|5|{A:(Ito, 2020)}|",
    told: {},
  },
  {
    what: "a paragraph stays, and one is reworded",
    old: "Fish live **deep** (Ito, 2020) there.\n\nCrabs do not (Kim, 2021).",
    on: "deep",
    fresh: "Nor do crabs (Kim, 2021).\n\nFish live deep (Ito, 2020) there.",
    made: "Nor do crabs {B:(Kim, 2021)}.|Fish live <deep> {A:(Ito, 2020)} there.|",
    told: {},
  },
  {
    what: "their words are others now",
    old: "Fish live deep (Ito, 2020).\n\nCrabs do not (Kim, 2021).",
    on: "deep",
    fresh: "Fish live low (Ito 2020), and crabs do not (Kim, 2021).",
    made: "Fish live low (Ito 2020), and crabs do not {B:(Kim, 2021)}.|",
    told: {
      fieldsLost: expect.objectContaining({ words: ["deep [(Ito, 2020)]."] }),
      commentsTakenOut: ["Really?"],
    },
  },
])(
  "citations and comments stay with their words, or are named, when $what",
  async ({ old, on, fresh, made, told }) => {
    // The folder is made here and handed on, as the command that adds the comment has to find the
    // same files.
    const cwd = scratchFolder();
    const { make, change, part } = desk(
      {
        "t.md": `Above.\n\n${old}\n\nBelow.`,
        "new.md": `---\nafter: Above\nbefore: Below\n---\n${fresh}`,
        "c.json": JSON.stringify([{ on, text: "Really?" }]),
      },
      cwd,
    );
    await make("t.md t.docx");
    // Closes the run in the middle of a sentence, sets the citation as a field, and opens a new
    // run for the rest. The letter comes from the position in the list: the first citation is A,
    // the second B. Spaces at the start of the new run would be lost without the attribute.
    await change("t.docx", "t.docx", (xml) =>
      ["(Ito, 2020)", "(Kim, 2021)"].reduce(
        (text, words, index) =>
          text.replace(
            words,
            `</w:t></w:r><w:fldSimple w:instr="CITE ${"AB"[index]}"><w:r><w:t>${words}</w:t></w:r></w:fldSimple><w:r><w:t xml:space="preserve">`,
          ),
        xml,
      ),
    );
    // The comment is added after the fields, since the step before replaces words in the XML as
    // plain text and relies on finding them whole.
    await runCommand(commentDocument, { cwd, args: "t.docx c.json t.docx --author Bo".split(" ") });
    const { fieldsLost, commentsTakenOut } = await make("new.md o.docx --template t.docx");
    expect(citedIn(await part("o.docx", "word/document.xml"))).toBe(`Above.|${made}Below.|`);
    // A key that is undefined counts as missing in this comparison, so an empty `told` demands
    // that neither a lost field nor a lost comment is named.
    expect({ fieldsLost, commentsTakenOut }).toEqual(told);
    // The text of a comment lies in a part of its own. It has to be there if the comment was kept,
    // and gone if it was named as taken out.
    expect((await part("o.docx", "word/comments.xml")).includes("Really?")).toBe(
      !("commentsTakenOut" in told),
    );
  },
);

// The heading style of the template begins a new page each time, which would spread three short
// chapters over three pages. The first run follows it and tells how to avoid that, and the second
// one does.
test("the chapters of a memo stand on one page when it says so, in a template where each begins one", async () => {
  const paragraph = { keepNext: true, pageBreakBefore: true };
  const form = new Document({
    styles: { default: { heading1: { paragraph } } },
    sections: [{ children: [new Paragraph("[Text]")] }],
  });
  // Begins within the head, before its closing line, so one more setting can be put in front of it
  // and the rest stays the same for both files.
  const memo =
    "title: Memo\n---\n## News\n\nA pump.\n\n<!-- pagebreak -->\n\n## Values\n\n43 ppm.\n\n## End\n\nBye.";
  const { make, part } = desk({
    "t.docx": await Packer.toBuffer(form),
    "a.md": `---\n${memo}`,
    "b.md": `---\nnewPages: none\n${memo}`,
  });
  expect(await make("a.md a.docx --template t.docx")).toMatchObject({
    newPages: expect.stringContaining('write "newPages: none" in the head'),
  });
  expect(await make("b.md b.docx --template t.docx")).not.toHaveProperty("newPages");
  const breaks = (await part("b.docx", "word/document.xml")).match(/<w:pageBreakBefore[^>]*>/g);
  // The first and last heading switch the break of their style off. The middle one has a break
  // that the text itself asks for, and keeps it: the setting is about breaks that come from the
  // template.
  expect(breaks).toEqual([
    '<w:pageBreakBefore w:val="0"/>',
    "<w:pageBreakBefore/>",
    '<w:pageBreakBefore w:val="0"/>',
  ]);
});

// The heading of the contents can come from the text, from the head, or from both, and the result
// has to be the same, with the heading once. A template is tried as well.
test("the contents stand where the text has a place for them, such as behind a cover", async () => {
  const book = (head: string, heading: string) =>
    `---\ntitle: Soups\n${head}---\nFor Anna.\n\n<!-- pagebreak -->\n\n${heading}<!-- contents -->\n\n# Leek\n\nCut it.`;
  const { make, lines, part } = desk({
    "a.md": book("", "# What is where\n\n"),
    "b.md": book("contents: What is where\n", ""),
    "both.md": book("contents: What is where\n", "# What is where\n\n"),
    "c.md": book("", ""),
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph("[Text]")] }] })),
  });
  for (const line of ["a.md a.docx", "b.md a.docx", "both.md a.docx", "a.md a.docx --template t.docx"]) {
    await make(line);
    // Takes off the style name and the page number at the end of a line of the contents. "Leek"
    // then appears twice, once in the contents and once as the chapter itself.
    const words = (await lines("a.docx")).map((one) => one.replace(/^.*?: |\d*$/g, ""));
    expect(words.filter(Boolean)).toEqual([
      ...["Soups", "For Anna.", "What is where", "Leek", "Leek", "Cut it."],
    ]);
    // The break must be in the same paragraph as the heading of the contents: the pattern may not
    // pass the end of a paragraph on its way.
    expect(await part("a.docx", "word/document.xml")).toMatch(
      /<w:pageBreakBefore\/>(?:(?!<\/w:p>).)*What is where/,
    );
  }
  // A place for the contents without a heading, in neither of the two ways, is refused with a
  // message and not filled with a heading of the program's own.
  expect(await make("c.md c.docx")).toMatchObject({ message: expect.stringContaining("needs a heading") });
});

// Tells apart what an earlier run wrote and what was added to it by hand. Words of the former may
// be replaced without notice, and words of the latter must be named when they go.
test("what the user has added to a part is named when that is made anew, and rewriting alone is not", async () => {
  // A long sentence in which the mean alone differs, so an earlier and a later version are nearly
  // the same and can be recognised as one text rewritten.
  const result = (mean: string) =>
    `第三题共回收有效问卷五千份，剔除缺失值以后得到的均值为 ${mean}，标准差较小，说明各组受访者对该题的看法相当接近，也与前两题的结果互相印证，因此可以把三道题合并成一个量表来使用。`;
  const place = "---\nafter: 始。\nbefore: 二\n---\n";
  const { make, change, ...files } = desk({
    "t.md": "# 一\n\n始。\n\n# 二\n\n中。\n\n# 三\n\n末。",
    "old.md": `${place}${result("3.4")}\n\n表 1 原分\n\n| 题 | 值 |\n|---|---|\n| 三 | 3.4 |`,
    "other.md": "---\nafter: 一\nbefore: 始。\n---\n表 1 样本\n\n| 组 | 人 |\n|---|---|\n| 甲 | 9 |",
    "new.md": `${place}${result("2.6")}\n\n表 2 反向分\n\n| 题 | 值 |\n|---|---|\n| 三 | 2.6 |`,
    "kept.md": `${place}${result("2.6")}导师要求保留这一句。`,
  });
  await make("t.md t.docx");
  await make("old.md a.docx --template t.docx");
  expect(await make("new.md b.docx --template a.docx")).not.toHaveProperty("usersWords");
  // Adds a sentence within the paragraph that the command had made, and doesn't go through the
  // command. It therefore has to be found as a part of a paragraph, not as a whole one.
  await change("a.docx", "hers.docx", (xml) => xml.replace("来使用。", "$&导师要求保留这一句。"));
  // Her sentence does not become the assistant's when another part is written, nor its caption hers by a new number.
  await make("other.md c.docx --template hers.docx");
  // The table added further up is now number 1, so the old caption moves on to 2. That changes
  // words which the assistant wrote, and must not make them look like the user's.
  expect((await files.lines("c.docx")).join()).toMatch(/表 2 +原分/);
  // The added sentence is named under `usersWords` alone, and not a second time in the list of
  // what was left out.
  expect(await make("new.md d.docx --template c.docx")).toMatchObject({
    leftOut: expect.not.arrayContaining([expect.stringContaining("导师")]),
    usersWords: { note: expect.stringContaining("may be the user's own"), gone: ["导师要求保留这一句。"] },
  });
  // Here the new text repeats the sentence, so nothing of the user's is gone and the answer has no
  // such entry.
  expect(await make("kept.md e.docx --template c.docx")).not.toHaveProperty("usersWords");
  expect((await files.lines("e.docx")).join()).toContain("导师");
});

// The only table of the template stands in another chapter, and the new one takes the place of a
// line of words. It still has to look like that table, unless the head of the new text names a
// look.
test("a new table looks like those of the document, also in the place of words, unless its text asks for a look", async () => {
  const table = (name: string) => `| ${name} | 值 |\n|---|---|\n| 东 | 1 |`;
  const place = "after: 始。\nbefore: 二";
  const { make, part } = desk({
    "t.md": `---\ntables: ruled\n---\n# 一\n\n始。\n\n旧。\n\n# 二\n\n${table("湖")}\n\n末。`,
    "like.md": `---\n${place}\n---\n新。\n\n${table("河")}`,
    "coloured.md": `---\n${place}\ntables: coloured\n---\n新。\n\n${table("河")}`,
    "ruled.md": `---\n${place}\ntables: ruled\n---\n新。\n\n${table("河")}`,
  });
  // Looks at the first table, which is the new one, as its chapter comes before that of the old
  // one. White and "auto" don't count as a colour.
  const isColoured = async (file: string) => {
    const [first = ""] = /<w:tbl>.*?<\/w:tbl>/s.exec(await part(file, "word/document.xml")) ?? [];
    return /w:fill="(?!auto|FFFFFF)\w+"/.test(first);
  };
  await make("t.md t.docx");
  await make("like.md like.docx --template t.docx");
  await make("coloured.md coloured.docx --template t.docx");
  // Takes the coloured document as its template, so it has to run after that was made. It shows
  // that a look asked for also wins over a table with colour.
  await make("ruled.md ruled.docx --template coloured.docx");
  expect(await Promise.all(["like.docx", "coloured.docx", "ruled.docx"].map(isColoured))).toEqual([
    false,
    true,
    false,
  ]);
});

// The foot of the page comes from the template and stays, so a number of an old file would go out
// with the new text unnoticed. The same words stand in two footers, for the first page and the
// others, and have to be named once.
test("what an old document still says at the foot of each page and in its boxes is named, once", async () => {
  const foot = (text: string) => new Footer({ children: [new Paragraph(text)] });
  const footers = { default: foot("File no. 2023-090"), first: foot("File no. 2023-090") };
  const old = new Document({ sections: [{ footers, children: [new Paragraph("Lease of Ann Lee")] }] });
  const { make } = desk({ "t.docx": await Packer.toBuffer(old), "new.md": "Lease of Bo Kim" });
  expect(await make("new.md o.docx --template t.docx")).toMatchObject({
    leftOut: ["Lease of Ann Lee"],
    keptFromTemplate: ["File no. 2023-090"],
  });
});

// Space between letters would tear apart Arabic writing, where letters are joined. The form sets
// such a space for its titles, and it has to be taken back for an Arabic one.
test("a title whose letters stand apart in the form keeps Arabic words joined", async () => {
  const form = new Document({
    styles: { default: { title: { run: { characterSpacing: 5 } } } },
    sections: [{ children: [new Paragraph({ heading: "Title", text: "Old" }), new Paragraph("Text.")] }],
  });
  const titles = { "ar.md": "فاتورة أتعاب", "en.md": "Invoice" };
  const files = Object.entries(titles).map(([name, title]) => [name, `---\ntitle: ${title}\n---\nA.`]);
  const { make, part } = desk({ ...Object.fromEntries(files), "f.docx": await Packer.toBuffer(form) });
  const isJoined = async (name: string) => {
    await make(`${name}.md ${name}.docx --template f.docx`);
    // A spacing of 0 set on the words overrides that of the style. It is expected for the Arabic
    // title and absent for the English one, which keeps the look of the form.
    return (await part(`${name}.docx`, "word/document.xml")).includes('<w:spacing w:val="0"/>');
  };
  expect([await isJoined("ar"), await isJoined("en")]).toEqual([true, false]);
});
