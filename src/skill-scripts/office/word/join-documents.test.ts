/*
 * Runs the command that binds several Word files into one, and checks the book it writes. A test
 * gets its own folder and helpers from desk(), fills the folder with files made from Markdown or
 * with the docx library, and runs commands there by name. What a command tells comes back as
 * parsed JSON. What it made is read as the XML inside the .docx, as the numbers worked out for its
 * lines, or, where LibreOffice is at hand, as the words on the pages of a PDF. Order matters
 * within a test: later steps read files that earlier ones wrote, and book.docx is often written
 * over.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, PageOrientation, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { commentDocument } from "./comments.ts";
import { joinDocuments } from "./join-documents.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Goes past nine, so that note numbers of two digits occur too. The expected lists are built from
 * it, and a change here needs no other.
 */
const NOTES = 12;
/**
 * Two chapters differ only in their name: both count their notes from 1, have a list of one item
 * and show the same p.png. So whatever a book must keep apart clashes when they are joined. The
 * number in a note is in italics, which lets a test see whether the format of the notes survives.
 */
const chapter = (name: string) => {
  const numbers = Array.from({ length: NOTES }, (_, index) => index + 1);
  const notes = numbers.map((number) => `[^${number}]: ${name} *${number}*`);
  const text = numbers.map((number) => `It is so.[^${number}]`).join(" ");
  return ["---\ntitle: none\n---", `# ${name}`, text, "1. First", "![Figure 1: Fish](p.png)", ...notes].join(
    "\n\n",
  );
};

/**
 * Gives a test its folder, held in the closure, so that file names need no path.
 */
function desk() {
  const cwd = scratchFolder();
  // The line is split at single spaces, so no file name or value in it may hold one, and an option
  // that is appended must bring its own space in front. The command has to print JSON, or the
  // parsing throws.
  const run = async (command: Command, line: string, env = {}) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" "), env })).stdout);
  const write = (name: string, content: string | Buffer) => writeFileSync(path.join(cwd, name), content);
  return {
    run,
    write,
    read: (name: string) => readFileSync(path.join(cwd, name)),
    // The picture is written first, since both Markdown files refer to it when they are made into
    // Word files.
    async chapters() {
      write("p.png", PNG);
      for (const name of ["Lakes", "Seas"]) {
        write(`${name}.md`, chapter(name));
        await run(makeWordDocument, `${name}.md ${name}.docx`);
      }
    },
  };
}

test("chapters become one book, each with its own notes, lists and pictures, and comments are told", async () => {
  const { run, write, read, chapters } = desk();
  await chapters();
  // Both chapters have an item "First", but only the second gets the comment, and as a new file,
  // Sea.docx. That one is joined in place of Seas.docx, and the comment must be told as left out.
  write("c.json", JSON.stringify([{ on: "First", text: "Really?" }]));
  await run(commentDocument, "Seas.docx c.json Sea.docx --author Li");
  const { commentsLeftOut } = await run(joinDocuments, "Lakes.docx Sea.docx book.docx");
  expect(commentsLeftOut.comments).toEqual(["Really?"]);
  const zip = await JSZip.loadAsync(read("book.docx"));
  const part = async (name: string) => (await zip.file(`word/${name}`)?.async("string")) ?? "";
  const [text, notes, links] = await Promise.all(
    ["document.xml", "footnotes.xml", "_rels/document.xml.rels"].map(part),
  );
  // Returns the first group of each match. The pattern needs the g flag, without which matchAll
  // throws.
  const all = (xml = "", pattern: RegExp) => Array.from(xml.matchAll(pattern), ([, found = ""]) => found);
  // The closing quote is part of the pattern, so that id 1 does not find note 10 or 12. The lazy
  // match ends at the note's own closing tag.
  const noteOf = (id: string) =>
    new RegExp(`<w:footnote [^>]*w:id="${id}".*?</w:footnote>`, "s").exec(notes ?? "")?.[0] ?? "";
  // Follows each reference, in the order of the text, to the note that it points to and strips the
  // tags, which leaves "Lakes 1" and so on. Ids may change when files are joined, so the test
  // compares where they lead and not the ids themselves.
  const named = all(text, /footnoteReference [^>]*w:id="(\d+)"/g).map((id) =>
    noteOf(id)
      .replace(/<[^>]+>/g, "")
      .trim(),
  );
  const ofChapter = (name: string) => Array.from({ length: NOTES }, (_, index) => `${name} ${index + 1}`);
  expect(named).toEqual([...ofChapter("Lakes"), ...ofChapter("Seas")]);
  // One italic number for each note: 24 for two chapters of 12.
  expect(notes?.match(/<w:i\/>/g)).toHaveLength(2 * NOTES);
  // Each chapter has one list. If both used the same numId, the item of the second chapter would
  // be counted as 2.
  expect(new Set(all(text, /numId w:val="(\d+)"/g)).size).toBe(2);
  // A picture is named in the text only by the id of a link, so its file is looked up in the
  // links. The target may be written as /word/media/…, word/media/… or media/…, and the pattern
  // cuts all three to the last form.
  const pictures = all(text, /r:embed="(\w+)"/g).map(
    (id) => new RegExp(`Id="${id}"[^>]*Target="/?(?:word/)?([^"]+)`).exec(links ?? "")?.[1],
  );
  expect(new Set(pictures).size).toBe(2);
  for (const name of pictures) expect(zip.file(`word/${name}`)).not.toBeNull();
  // "See Figure 1" stays true in each chapter when Word counts anew.
  expect(all(text, /SEQ Figure([^"]*)"/g).map((one) => one.includes("\\r 1"))).toEqual([false, true]);
});

// All three files use the id a3, but for a style of another name in each. Were the id kept as it
// is, two of the chapters would take on the look of the third.
test("each chapter keeps its own style, where three files call different ones alike", async () => {
  const { run, write, read } = desk();
  const names = ["Verse", "Letter", "Recipe"];
  for (const name of names) {
    const styles = { paragraphStyles: [{ id: "a3", name }] };
    const children = [new Paragraph({ style: "a3", text: name })];
    write(`${name}.docx`, await Packer.toBuffer(new Document({ styles, sections: [{ children }] })));
  }
  await run(joinDocuments, `${names.map((name) => `${name}.docx`).join(" ")} book.docx`);
  const zip = await JSZip.loadAsync(read("book.docx"));
  const [text = "", styles = ""] = await Promise.all(
    ["document", "styles"].map((name) => zip.file(`word/${name}.xml`)?.async("string")),
  );
  // Gives all names found under an id, not just the first. An id that is defined twice yields two
  // names and fails the comparison with a list of one.
  const namesOf = (id = "") =>
    Array.from(
      styles.matchAll(new RegExp(`w:styleId="${id}"[^>]*><w:name w:val="(\\w+)"`, "g")),
      ([, name]) => name,
    );
  const used = Array.from(text.matchAll(/<w:pStyle w:val="(\w+)"/g), ([, id]) => namesOf(id));
  expect(used).toEqual(names.map((name) => [name]));
});

test("the lists of each chapter begin anew also where they belong to a style, and numbered headings go on", async () => {
  const { run, write, read } = desk();
  const names = ["Lakes", "Seas", "Rivers"];
  for (const name of names) {
    const levels = [{ level: 0, format: "decimal", text: "%1.", start: 1 }] as const;
    // Headings and points look alike but are two lists, so that the one can go on through the book
    // while the other begins anew.
    const config = ["points", "chapters"].map((reference) => ({ reference, levels }));
    const line = (style: string, reference: string, text: string) =>
      new Paragraph({ style, numbering: { reference, level: 0 }, text });
    const points = ["First", "Second"].map((text) => line("ListNumber", "points", text));
    const children = [line("Heading1", "chapters", name), ...points];
    const made = new Document({ numbering: { config }, sections: [{ children }] });
    const zip = await JSZip.loadAsync(await Packer.toBuffer(made));
    const part = async (place: string) => (await zip.file(place)?.async("string")) ?? "";
    const [text, styles] = [await part("word/document.xml"), await part("word/styles.xml")];
    // The heading stands before the points in the children, so the first match is its list and the
    // second is that of the points. Another order there would swap the two styles.
    const [ofHeading = "", ofPoints = ""] = text.match(/<w:numPr>.*?<\/w:numPr>/g) ?? [];
    const style = (id: string, title: string, list: string) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${title}"/><w:pPr>${list}</w:pPr></w:style>`;
    const own = [style("ListNumber", "List Number", ofPoints), style("Heading1", "heading 1", ofHeading)];
    // The file already has a style with this id, and it must go before the test's own is added, or
    // the id would be defined twice.
    const others = styles.replace(/<w:style [^>]*w:styleId="Heading1".*?<\/w:style>/s, "");
    // Now no paragraph names a list itself. Its number can come only from its style, which is the
    // case to be tested.
    zip.file("word/document.xml", text.replace(/<w:numPr>.*?<\/w:numPr>/g, ""));
    zip.file("word/styles.xml", others.replace("</w:styles>", `${own.join("")}</w:styles>`));
    write(`${name}.docx`, await zip.generateAsync({ type: "nodebuffer" }));
  }
  await run(joinDocuments, `${names.map((name) => `${name}.docx`).join(" ")} book.docx`);
  // For the first two chapters the labels run 1. Lakes, 1. First, 2. Second, 2. Seas, 1. First, 2.
  // Second: the headings count on while the points start over.
  const numbers = await clauseNumbersIn(await OfficePackage.open(read("book.docx"), "book.docx"));
  expect([...numbers].map(([line, { label }]) => `${label.trim()} ${line.textContent}`)).toEqual(
    names.flatMap((name, index) => [`${index + 1}. ${name}`, "1. First", "2. Second"]),
  );
});

test("a book has one paper, and the chapters that had another are told, but a sheet to unfold stays", async () => {
  const { run, write, read } = desk();
  // Sizes are in twentieths of a point, 1440 to the inch: 12,240 by 15,840 is 8.5 by 11 inches.
  const letter = { width: 12_240, height: 15_840 };
  const sheet = { width: 16_838, height: 23_811 };
  // Four sections: upright, turned, the large sheet, and upright again. With the one section of
  // Lakes.docx in front, the book has five sizes to compare.
  const sizes = [letter, { ...letter, orientation: PageOrientation.LANDSCAPE }, sheet, letter];
  const sections = sizes.map((size) => ({
    properties: { page: { size } },
    children: [new Paragraph("Seas")],
  }));
  write("Seas.docx", await Packer.toBuffer(new Document({ sections })));
  write("Lakes.md", "---\npaper: A4\n---\nLakes");
  await run(makeWordDocument, "Lakes.md Lakes.docx");
  // Returns the paper that the book got, the files told as changed, and the size of each section
  // as "width,height". The option is appended directly to the line, hence the space at its start.
  const papersOf = async (line: string) => {
    const { paperChanged } = await run(joinDocuments, `Lakes.docx Seas.docx book.docx${line}`);
    const text = await (await JSZip.loadAsync(read("book.docx"))).file("word/document.xml")?.async("string");
    const sides = Array.from(text?.matchAll(/<w:pgSz w:w="(\d+)" w:h="(\d+)"/g) ?? [], ([, ...one]) =>
      one.join(),
    );
    const files = paperChanged.files.map((file: string) => path.basename(file));
    return [paperChanged.to, files, sides];
  };
  const [a4, a3] = ["11906,16838", "16838,23811"];
  // Without an option the paper of the first file counts, so only the second is told. Its turned
  // section becomes a turned A4, and the A3 sheet stays as it is.
  expect(await papersOf("")).toEqual(["21 × 29.7 cm", ["Seas.docx"], [a4, a4, "16838,11906", a3, a4]]);
  const a5 = "8390,11906";
  // A5 is the paper of neither file, so now the first one is told as well.
  expect(await papersOf(" --paper A5")).toEqual([
    "14.8 × 21 cm",
    ["Lakes.docx", "Seas.docx"],
    [a5, a5, "11906,8390", a3, a5],
  ]);
  // An orientation that is asked for also turns the third section upright, which the paper size
  // alone left turned. The A3 sheet still stays.
  const [, , upright] = await papersOf(" --paper A5 --orientation portrait");
  expect(upright).toEqual([a5, a5, a5, a3, a5]);
});

// The first pattern takes out only the size, the second all properties of the section, so that
// there is nothing left to turn or to give columns to.
test.each([/<w:pgSz[^>]*>/, /<w:sectPr.*<\/w:sectPr>/s])(
  "a document whose pages name no size is turned and gets columns like any other: without %s",
  async (left) => {
    const { run, write, read } = desk();
    const zip = await JSZip.loadAsync(
      await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph("Seas")] }] })),
    );
    const text = (await zip.file("word/document.xml")?.async("string")) ?? "";
    zip.file("word/document.xml", text.replace(left, ""));
    write("a.docx", await zip.generateAsync({ type: "nodebuffer" }));
    // With a single file before the target there is nothing to join, and only the options are
    // applied. The size expected for a file that names none is Letter, 21.6 × 27.9 cm.
    const { paper } = await run(joinDocuments, "a.docx b.docx --orientation landscape --columns 2");
    const made = await (await JSZip.loadAsync(read("b.docx"))).file("word/document.xml")?.async("string");
    expect(paper).toBe("21.6 × 27.9 cm");
    // Width and height have changed places, and the orientation is named too.
    expect(made).toMatch(/<w:pgSz w:w="15840" w:h="12240" w:orient="landscape"\/>.*<w:cols [^>]*w:num="2"/s);
  },
);

test("a finished document gets the size and spacing that a court wants, wherever its text has them from, and what was set apart is told", async () => {
  const { run, write, read } = desk();
  const text = "The lift has been out of order since March, and nobody came.";
  // Half a point above the text, a heading would be smaller than it then.
  const heading = new Paragraph({ children: [new TextRun({ text: "Lift", size: 23 })] });
  // Differs from the text in both respects, and on purpose: 9 points, as the library counts sizes
  // in half points, and single spacing, as 240 stands for one line. It has to keep both and be
  // told for both.
  const quotation = new Paragraph({
    spacing: { line: 240 },
    children: [new TextRun({ text: "Soon", size: 18 })],
  });
  const rows = [new TableRow({ children: [new TableCell({ children: [new Paragraph("Rent")] })] })];
  // The 11 points of the text come from the defaults of the file, from the run itself, or from
  // nowhere, in which case Word falls back on 10 points.
  for (const [from, ofStyle, ofText] of [
    ["style", 22, undefined],
    ["hand", undefined, 22],
    ["nowhere", undefined, undefined],
  ] as const) {
    const document = new Document({
      styles: { default: { document: { run: { size: ofStyle }, paragraph: { spacing: { line: 276 } } } } },
      sections: [
        {
          children: [
            heading,
            new Paragraph({ children: [new TextRun({ text, size: ofText })] }),
            quotation,
            new Table({ rows }),
          ],
        },
      ],
    });
    write("a.docx", await Packer.toBuffer(document));
    const { otherSizes, otherLineSpacings } = await run(
      joinDocuments,
      "a.docx b.docx --size 12 --lineSpacing 1.5",
    );
    // The table cell names no size. Where the text has its 11 points by hand, the cell is left at
    // 10 and told as different; in the other two cases it has the same size as the text. The
    // case's name stands on both sides only so that a failure shows it.
    expect({ from, otherSizes, otherLineSpacings }).toEqual({
      ...{ from, otherLineSpacings: { 1: "Soon" } },
      otherSizes: from === "hand" ? { 9: "Soon", 10: "Rent" } : { 9: "Soon" },
    });
    const zip = await JSZip.loadAsync(read("b.docx"));
    const [xml = "", styles = ""] = await Promise.all(
      ["document", "styles"].map((name) => zip.file(`word/${name}.xml`)?.async("string")),
    );
    // The paragraphs come in the order heading, text, quotation, cell. Undefined means that a
    // paragraph names no spacing of its own and takes that of the file.
    const lines = (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((one) => /w:line="(\d+)"/.exec(one)?.[1]);
    // What is added later has it from the whole file, and the table keeps its own.
    expect(lines).toEqual([undefined, undefined, "240", "276"]);
    // One and a half lines are 1.5 × 240 = 360.
    expect(styles).toMatch(/<w:pPrDefault>.*?w:line="360"/);
  }
});

test("a title page in the look of a chapter is none, and its lists have all chapters' headings and figures", async () => {
  const { run, write, read } = desk();
  write("p.png", PNG);
  for (const name of ["Lakes", "Seas"]) {
    write(
      `${name}.md`,
      `---\ntitle: none\n---\n# ${name}\n\n## Fish of ${name}\n\n![Figure 1: ${name}](p.png)`,
    );
    await run(makeWordDocument, `${name}.md ${name}.docx`);
  }
  write("t.md", "---\ntitle: Waters\ncontents: Contents\n---\n");
  expect((await run(makeWordDocument, "t.md t.docx --template Lakes.docx")).contents).toBeUndefined();
  const textIn = async (name: string) => {
    const zip = await JSZip.loadAsync(read(name));
    return { zip, text: (await zip.file("word/document.xml")?.async("string")) ?? "" };
  };
  const { zip, text } = await textIn("t.docx");
  // A field that lists the captions counted as "Figure". Its text "New" stands in for entries that
  // are yet to be filled in.
  const list =
    '<w:p><w:fldSimple w:instr="TOC \\h \\c &quot;Figure&quot;"><w:r><w:t>New</w:t></w:r></w:fldSimple></w:p>';
  // The lookahead finds the last section properties of the text, so the list goes to the end of
  // the body's last section, and $& puts the matched tag back behind it.
  zip.file("word/document.xml", text.replace(/<w:sectPr(?!.*<w:sectPr)/s, `${list}$&`));
  write("t.docx", await zip.generateAsync({ type: "nodebuffer" }));
  expect((await run(joinDocuments, "t.docx Lakes.docx Seas.docx book.docx")).note).toContain("Word offers");
  const { text: book } = await textIn("book.docx");
  // An entry is cut at its first tab, so that the page number behind it plays no part.
  const lines = [...book.matchAll(/<w:hyperlink w:anchor="_Toc.*?<w:tab\/>/gs)].map(([line]) =>
    line.replace(/<[^>]+>/g, ""),
  );
  const headings = ["Lakes", "Fish of Lakes", "Seas", "Fish of Seas"];
  // "Waters" is not among the entries, as the title page is no chapter. Both figures are still
  // number 1, each in its own chapter.
  expect(lines).toEqual([...headings, "Figure 1: Lakes", "Figure 1: Seas"]);
  // The title page is still a section of its own.
  expect(book.match(/<w:sectPr/g)).toHaveLength(3);
});

// The first column only completes the name of the test. The second is appended to the command
// line, and the third must match the text of the changed book.
test.each([
  ["fills them", "", /<w:hyperlink w:anchor="_Toc[^>]*>.*?January.*?February/s],
  ["has Word fill them, where others see each change", " --track Li", /w:dirty="true"/],
])(
  "a book without headings says that its contents are empty, and whoever makes some %s",
  async (_, option, filled) => {
    const { run, write, read } = desk();
    // Plain paragraphs without a heading style, so that the contents find nothing to list.
    for (const name of ["January", "February"])
      write(
        `${name}.docx`,
        await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph(name)] }] })),
      );
    write("t.md", "---\ntitle: Reports\nstyle: book\ncontents: Contents\n---\n");
    await run(makeWordDocument, "t.md t.docx");
    const { contents } = await run(joinDocuments, "t.docx January.docx February.docx book.docx");
    expect(contents).toContain("no line is a heading");
    const book = await JSZip.loadAsync(read("book.docx"));
    const text = (await book.file("word/document.xml")?.async("string")) ?? "";
    // Where LibreOffice has counted the pages of the first file, Word is not told to.
    book.file("word/document.xml", text.replace(/ w:dirty="true"/g, ""));
    // With the marks gone from this file, one that is found in new.docx later must have been set
    // by the replacement.
    write("book.docx", await book.generateAsync({ type: "nodebuffer" }));
    // The "# " in the new text makes the line a heading, which gives the contents their first
    // entries.
    write("c.json", JSON.stringify({ January: "# January", February: "# February" }));
    expect((await run(replaceText, `book.docx c.json new.docx${option}`)).note).toContain("Word offers");
    const changed = await JSZip.loadAsync(read("new.docx"));
    expect(await changed.file("word/document.xml")?.async("string")).toMatch(filled);
  },
);

/**
 * The last two lines have the form of an imprint: who gets a copy, then "区图书馆办公室" as the printer
 * with "2027年1月2日印发" as the day.
 */
const OFFICIAL = [
  "---\ntitle: 区图书馆关于做好春节期间各分馆开放工作的通知\nauthor: 区图书馆\ndate: 2027年1月2日\nstyle: 公文\n---",
  ...["各分馆：", "现将有关事项通知如下。", "# 一、时间", "照常开放。", "# 二、安全", "检查门窗。"],
  ...["抄送：区文化局。", "区图书馆办公室 2027年1月2日印发"],
].join("\n\n");
/**
 * Adds to the front matter one chapter for each name, with numbers typed into the text: "1 Plants"
 * with "Table 1-1.", then "2 Money" with "Table 2-1.".
 */
const REPORT = ["Plants", "Money"].reduce(
  (text, name, index) =>
    `${text}\n\n# ${index + 1} ${name}\n\nAll is well.\n\nTable ${index + 1}-1. ${name}\n\n| Kind | Count |\n|---|---|\n| Rose | 3 |`,
  "---\ntitle: Garden club\n---",
);

test.skipIf(lacksPrograms("soffice"))(
  "a paper with a title looks in a book as it does alone, and its title is its entry in the contents (needs LibreOffice)",
  async () => {
    const { run, write, read } = desk();
    // Sets the look on the text itself and uses no style, as in a paper typed by hand. Only size
    // and place then tell a title: 16 points and centred, above text of 12.
    const byHand = (text: string, size: number, alignment?: "center") =>
      new Paragraph({ alignment, children: [new TextRun({ text, size })] });
    const children = [byHand("Minutes of May", 32, "center"), byHand("We met.", 24), new Paragraph("Ann")];
    write("Minutes.docx", await Packer.toBuffer(new Document({ sections: [{ children }] })));
    // The same notice goes in twice, so its title and headings must be listed twice too.
    for (const [name, text] of Object.entries({ Notice: OFFICIAL, Again: OFFICIAL, Report: REPORT })) {
      write(`${name}.md`, text);
      await run(makeWordDocument, `${name}.md ${name}.docx`);
    }
    write("t.md", "---\ntitle: Papers\nstyle: book\npaper: A4\ncontents: Contents\n---\n");
    await run(makeWordDocument, "t.md t.docx");
    const papers = ["Notice", "Again", "Report", "Minutes"];
    const files = papers.map((name) => `${name}.docx`).join(" ");
    await run(joinDocuments, `t.docx ${files} book.docx`);
    // Some have the papers together before they think of contents.
    await run(joinDocuments, `${files} all.docx`);
    // The papers are already one file here, and the result must still have the same pages and
    // contents as the book made in one go.
    await run(joinDocuments, "t.docx all.docx later.docx");
    /** Each word with its place and size, but for what counts the pages. */
    const pagesOf = async (name: string) => {
      await run(convertDocument, `${name}.docx ${name}.pdf`, process.env);
      const { document } = await openPdf(read(`${name}.pdf`));
      // The transform ends in height, x and y, which are rounded so that tiny shifts do not count.
      // Text at 60 points or less from the foot of the page is left out, because page numbers
      // differ between a paper alone and the book.
      const pages = Array.from({ length: document.numPages }, async (_, index) => {
        const { items } = await (await document.getPage(index + 1)).getTextContent();
        return items.flatMap((item) =>
          "str" in item && item.str.trim() && item.transform[5] > 60
            ? `${item.str} ${item.transform.slice(3).map(Math.round).join(" ")}`
            : [],
        );
      });
      return Promise.all(pages);
    };
    const alone = await Promise.all(papers.map(pagesOf));
    const notice = ["区图书馆关于做好春节期间各分馆开放工作的通知", "一、时间", "二、安全"];
    const listed = [...notice, ...notice, "Garden club", "Plants", "Money", "Minutes of May"];
    for (const name of ["book", "later"]) {
      // The first page is the title page and the second the contents. What follows must equal the
      // pages of the single papers, one after another.
      const [, contents = [], ...bound] = await pagesOf(name);
      expect(bound).toEqual(alone.flat());
      // Digits, dots, hyphens and spaces are dropped, and with them page numbers, leaders and
      // typed chapter numbers, so "1 Plants" is compared as "Plants".
      expect(contents.join("").replace(/[ .\d-]/g, "")).toBe(
        `Contents${listed.join("").replaceAll(" ", "")}`,
      );
    }
  },
);

test("the contents list a paper by its title, whatever stands above and below that, and what they list is told", async () => {
  const { run, write } = desk();
  type Line = readonly [text: string, size: number, alignment?: "center"];
  const table = () =>
    new Table({ rows: [new TableRow({ children: [new TableCell({ children: [new Paragraph("3")] })] })] });
  const text: Line = ["We met at nine.", 24];
  // Each key is the title that the contents should show, and its lines are the paper. The largest
  // line wins over a smaller one above or below it, so "Library" at 32 points is taken before
  // "Minutes of June" at 26. The last paper has two lines alike and thus no title; its key is what
  // String(null) gives.
  const papers: Record<string, readonly (Line | "table")[]> = {
    "Stock of May": [["Stock of May", 40, "center"], "table"],
    "Plain stock": [["Plain stock", 24], "table"],
    "Annexed stock": [["Annex 1", 32], ["Annexed stock", 44, "center"], "table", ["Counted by Li", 24]],
    "Minutes of May": [["Library", 24, "center"], ["Minutes of May", 32, "center"], text],
    "Yearly report": [["Yearly report", 44, "center"], ["for the town", 32, "center"], text],
    Library: [["Library", 64, "center"], ["Minutes of June", 52, "center"], text],
    null: [text, text],
  };
  // Files are named by their index, since the titles have spaces, at which a command line would be
  // split.
  const names = Object.keys(papers).map((_, index) => `${index}.docx`);
  for (const [index, lines] of Object.values(papers).entries()) {
    const children = lines.map((line) => {
      if (line === "table") return table();
      const [words, size, alignment] = line;
      return new Paragraph({ alignment, children: [new TextRun({ text: words, size })] });
    });
    write(names[index] ?? "", await Packer.toBuffer(new Document({ sections: [{ children }] })));
  }
  write("t.md", "---\ntitle: Papers\nstyle: book\ncontents: Contents\n---\n");
  await run(makeWordDocument, "t.md t.docx");
  const listed = async (files: readonly string[]) => {
    const { firstInContents } = await run(joinDocuments, `t.docx ${files.join(" ")} book.docx`);
    // The note gives this line as its example also when the book holds no such paper, as in the
    // second call below.
    expect(firstInContents.note).toContain('"# Minutes of May"');
    return firstInContents.titles.map(({ title }: { title: string | null }) => String(title));
  };
  expect(await listed(names)).toEqual(Object.keys(papers));
  // What the note advises where the office is larger than the title.
  write("c.json", JSON.stringify({ "Minutes of June": "# Minutes of June" }));
  // 5.docx is the paper with the large "Library". Once its second line is a real heading, that is
  // listed and size no longer decides.
  await run(replaceText, "5.docx c.json June.docx");
  expect(await listed(["June.docx"])).toEqual(["Minutes of June"]);
});

test("what is added to a paper in a book looks as that paper does", async () => {
  const { run, write, read } = desk();
  for (const [name, text] of Object.entries({ Notice: OFFICIAL, Report: REPORT })) {
    write(`${name}.md`, text);
    await run(makeWordDocument, `${name}.md ${name}.docx`);
  }
  write("t.md", "---\ntitle: Papers\ncontents: Contents\n---\n");
  await run(makeWordDocument, "t.md t.docx");
  // The outcome must not depend on which paper comes first and so sets the look of the book, nor
  // on a title page in front.
  for (const papers of [
    "Notice.docx Report.docx",
    "Report.docx Notice.docx",
    "t.docx Notice.docx Report.docx",
  ]) {
    await run(joinDocuments, `${papers} book.docx`);
    // The new lines go between the last sentence of the notice and its signature, so the notice is
    // the paper whose look they should take.
    write("new.md", "---\nafter: 检查门窗。\nbefore: 区图书馆\n---\n# 三、卫生\n\n打扫院子。");
    await run(makeWordDocument, "new.md new.docx --template book.docx");
    const text = await (await OfficePackage.open(read("new.docx"), "new.docx")).part("word/document.xml");
    // Looks for the last paragraph with exactly these words and gives the id of its style.
    const styleOf = (words: string) => {
      const line = elementsIn(text, "p").findLast(({ textContent }) => textContent === words);
      return line && elementsIn(line, "pStyle")[0]?.getAttribute("w:val");
    };
    expect(styleOf("三、卫生")).toBe(styleOf("二、安全"));
    expect(styleOf("打扫院子。")).toBe(styleOf("检查门窗。"));
  }
});

test.skipIf(lacksPrograms("soffice"))(
  "a PDF counts the notes of each chapter from one, and shows no number twice (needs LibreOffice)",
  async () => {
    const { run, read, chapters } = desk();
    await chapters();
    await run(joinDocuments, "Lakes.docx Seas.docx book.docx");
    await run(convertDocument, "book.docx book.pdf", process.env);
    const { document } = await openPdf(read("book.pdf"));
    // Line ends are kept as breaks, and the pattern below allows for them inside the sentence.
    const pages = Array.from({ length: document.numPages }, async (_, index) => {
      const { items } = await (await document.getPage(index + 1)).getTextContent();
      return items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
    });
    const numbers = (await Promise.all(pages)).map((page) =>
      Array.from(page.matchAll(/It\s+is\s+so\.\s*(\d+)/g), ([, number]) => Number(number)),
    );
    const each = Array.from({ length: NOTES }, (_, index) => index + 1);
    // One list for each page: both chapters fit on a page of their own, and each counts its notes
    // from 1 to 12.
    expect(numbers).toEqual([each, each]);
  },
);

test("a list that goes on in another one of its kind, as LibreOffice writes it, does so in a book", async () => {
  const { run, write, read } = desk();
  write("a.md", "---\ntitle: none\n---\n1. One\n2. Two");
  await run(makeWordDocument, "a.md a.docx");
  const zip = await JSZip.loadAsync(read("a.docx"));
  const part = async (name: string) => (await zip.file(name)?.async("string")) ?? "";
  const [text, lists] = [await part("word/document.xml"), await part("word/numbering.xml")];
  const [, id = ""] = /<w:numId w:val="(\d+)"/.exec(text) ?? [];
  const [, kind = ""] =
    new RegExp(`w:numId="${id}".*?<w:abstractNumId w:val="(\\d+)"`, "s").exec(lists) ?? [];
  // Only the last item moves to list 99. The text is cut just before it, because a replacement in
  // the whole text would hit the first item instead.
  const at = text.lastIndexOf(`<w:numId w:val="${id}"`);
  zip.file("word/document.xml", text.slice(0, at) + text.slice(at).replace(`w:val="${id}"`, 'w:val="99"'));
  // A second list of the same kind that names no start of its own, so its item goes on as 2 after
  // the 1 of the first list.
  const other = `<w:num w:numId="99"><w:abstractNumId w:val="${kind}"/></w:num>`;
  zip.file("word/numbering.xml", lists.replace("</w:numbering>", `${other}</w:numbering>`));
  write("b.docx", await zip.generateAsync({ type: "nodebuffer" }));
  await run(joinDocuments, "a.docx b.docx book.docx");
  const numbers = await clauseNumbersIn(await OfficePackage.open(read("book.docx"), "book.docx"));
  // The second file begins again at 1, yet its two lists still count as one. Had each list been
  // restarted by itself, the last label would be 1.
  expect([...numbers.values()].map(({ label }) => label)).toEqual(["1.", "2.", "1.", "2."]);
});
