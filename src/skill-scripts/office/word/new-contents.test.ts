/*
 * Checks that a Word table of contents or list of figures gets real lines, and that pages, footers
 * and headers fit the numbers those lines name. The tests build a small report with docx, write it
 * to a scratch folder with a Markdown or JSON input where one is needed, run a command there, then
 * unzip the result and look at its XML. What the command prints as JSON is checked too, since that
 * is how gaps such as typed captions or missing page numbers are reported. The first test replaces
 * LibreOffice with a script, while the second needs the real program because its page numbers come
 * from layout.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  Footer,
  Header,
  HeadingLevel,
  NumberFormat,
  Packer,
  PageNumber,
  Paragraph,
  SimpleField,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { replaceText } from "../templates/replace-text.ts";
import { fieldsIn } from "./fields.ts";
import { makeWordDocument } from "./make-document.ts";

test.skipIf(process.platform === "win32")(
  "a table of contents and a list of figures that nobody has filled have their lines in a PDF, and those that Word would leave out are named",
  async () => {
    // The number sits in a SEQ field, which is what makes a caption counted. The plain paragraphs
    // "表1 均值" and "Figure 3 Years" further down have typed numbers, so they end up in the list and
    // also among those that Word leaves out.
    const caption = (label: string, number: string, text: string) =>
      new Paragraph({
        children: [new TextRun(`${label} `), new SimpleField(`SEQ ${label}`, number), new TextRun(text)],
      });
    // Three fields hold only a placeholder and get filled. The fourth has words beside it in its
    // paragraph, so it stays as it is and is only compared with the captions: "Figure 3 Years" is
    // missing there and typed, hence reported. "Detail" is level 3, outside the range 1-2, and no
    // list asks for "Table", so neither may appear. "Figure 3 shows them." is a sentence that must
    // not be taken for a caption.
    const document = new Document({
      sections: [
        {
          children: [
            ...['TOC \\o "1-2"', 'TOC \\h \\z \\c "Figure"', 'TOC \\c "表"'].map(
              (field) => new Paragraph({ children: [new SimpleField(field, "Update this")] }),
            ),
            new Paragraph({
              children: [
                new SimpleField('TOC \\c "Figure"', "Figure 1 Lakes & rivers"),
                new TextRun(" on page 1"),
              ],
            }),
            new Paragraph({ text: "Scope", heading: HeadingLevel.HEADING_1 }),
            caption("Figure", "1", " Lakes & rivers"),
            caption("Table", "1", " Means"),
            new Paragraph({ text: "Site", heading: HeadingLevel.HEADING_2 }),
            new Paragraph({ text: "Detail", heading: HeadingLevel.HEADING_3 }),
            caption("Figure", "2", " Months"),
            new Paragraph("表1 均值"),
            new Table({ rows: [new TableRow({ children: [new TableCell({ children: [] })] })] }),
            new Paragraph("Figure 3 Years"),
            new Paragraph("Figure 3 shows them."),
          ],
        },
      ],
    });
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(document));
    // Stands in for LibreOffice: it copies its seventh argument, the input, into the folder given
    // as the sixth. The resulting "PDF" is therefore still a Word package, which lets the test
    // unzip it and see exactly what would have been printed. It is a shell script, hence the skip
    // on Windows.
    writeFileSync(path.join(cwd, "soffice"), '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.pdf"', {
      mode: 0o755,
    });
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: cwd };
    const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env });
    expect(JSON.parse(stdout)).toMatchObject({
      note: expect.stringContaining("in the PDF only"),
      notListedByWord: {
        captions: ["Figure 3 Years", "表1 均值"],
        note: expect.stringContaining("Word leaves them out"),
      },
      captionsNotListed: { captions: ["Figure 3 Years"], note: expect.stringContaining("lacks these") },
    });
    const printed = await JSZip.loadAsync(readFileSync(path.join(cwd, "a.pdf")));
    const xml = (await printed.file("word/document.xml")?.async("string")) ?? "";
    // The lookahead keeps a match inside one paragraph, and the class after "w:p" keeps "w:pPr"
    // from counting as a start. The captured word is the bookmark that the line's page reference
    // points to.
    const lines = [...xml.matchAll(/<w:p[ >](?:(?!<\/w:p>).)*PAGEREF (\w+)(?:(?!<\/w:p>).)*/gs)];
    // Text from the named bookmark to the end of its paragraph. The match begins in the middle of
    // a tag, so the second alternative drops the rest of that tag.
    const headingAt = (place: string | undefined) =>
      new RegExp(`w:name="${place}"(?:(?!</w:p>).)*`, "s").exec(xml)?.[0].replace(/<[^>]+>|^[^>]*>/g, "");
    const shown = lines.map(([line]) => line.replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, ""));
    expect(shown).toEqual([
      "Scope1",
      "Site1",
      "Figure 1 Lakes &amp; rivers1",
      "Figure 2 Months1",
      "Figure 3 Years1",
      "表1 均值1",
    ]);
    // Proves that every link leads to the very paragraph whose words it shows, not just that a
    // bookmark exists.
    expect(lines.map(([, place]) => `${headingAt(place)}1`)).toEqual(shown);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a table of contents put into somebody's report has the pages that are printed there, also after a change (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // The page break before each chapter makes the expected page numbers follow from the order of
    // chapters alone.
    const chapter = (text: string) =>
      new Paragraph({ text, heading: HeadingLevel.HEADING_1, pageBreakBefore: true });
    // The second section starts again at 1, so "Lakes" must be listed with 1 although two pages
    // come before it. Counting sheets would give 3.
    const pageNumbers = { start: 1, formatType: NumberFormat.DECIMAL };
    const report = new Document({
      sections: [
        { children: [new Paragraph("Report"), chapter("Summary")] },
        { properties: { page: { pageNumbers } }, children: ["Lakes", "Seas"].map(chapter) },
      ],
    });
    writeFileSync(path.join(cwd, "own.docx"), await Packer.toBuffer(report));
    writeFileSync(path.join(cwd, "a.md"), "---\ncontents: Contents\nafter: Report\nbefore: Summary\n---\n");
    const args = ["a.md", "b.docx", "--template", "own.docx"];
    expect(JSON.parse((await runCommand(makeWordDocument, { cwd, args })).stdout)).toMatchObject({
      note: expect.stringContaining("Word offers to renew it"),
      pageNumbers: expect.stringContaining("Tell the user"),
    });
    const lines = async (name: string) => {
      const made = await JSZip.loadAsync(readFileSync(path.join(cwd, name)));
      const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
      // Without removing the field codes first, they would stay in the text of each link once its
      // tags are gone.
      const links = xml
        .replace(/<w:instrText.*?<\/w:instrText>/gs, "")
        .match(/<w:hyperlink.*?<\/w:hyperlink>/gs);
      return links?.map((line) => line.replace(/<[^>]+>/g, ""));
    };
    expect(await lines("b.docx")).toEqual(["Summary2", "Lakes1", "Seas2"]);
    // The line break turns one heading into two, each on a page of its own. "Rivers" takes page 1,
    // and "Lakes" and "Seas" move on to 2 and 3, which shows that the saved pages are renewed by a
    // later command as well.
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ Lakes: "Rivers\nLakes" }));
    await runCommand(replaceText, { cwd, args: ["b.docx", "c.json", "d.docx"] });
    expect(await lines("d.docx")).toEqual(["Summary2", "Rivers1", "Lakes2", "Seas3"]);
  },
  60_000,
);

test.each([
  ["are empty at the foot", "", "stand at the foot now", 1],
  ["have other words there", "Lake Office", "none shows its number", 0],
  ["have them already", PageNumber.CURRENT, undefined, 1],
])(
  "pages that new contents name show their numbers, or the agent hears of it: they %s",
  async (_, foot, told, count) => {
    const cwd = scratchFolder();
    const footer = new Footer({
      children: [new Paragraph({ children: [new TextRun({ children: [foot] })] })],
    });
    const children = ["Report", "Summary"].map((text) => new Paragraph({ text, heading: "Heading1" }));
    const report = new Document({ sections: [{ footers: { default: footer }, children }] });
    writeFileSync(path.join(cwd, "own.docx"), await Packer.toBuffer(report));
    writeFileSync(path.join(cwd, "a.md"), "---\ncontents: Contents\nafter: Report\nbefore: Summary\n---\n");
    const args = ["a.md", "b.docx", "--template", "own.docx"];
    const { pageNumbers } = JSON.parse((await runCommand(makeWordDocument, { cwd, args })).stdout);
    // For a footer that already has the number, `told` is undefined, so the answer must carry no
    // message.
    expect(pageNumbers).toEqual(told && expect.stringContaining(told));
    const made = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    const links = elementsIn(await made.part("word/_rels/document.xml.rels"), "Relationship");
    const [reference] = elementsIn(await made.part("word/document.xml"), "footerReference");
    // The footer's file name isn't fixed, so it is found by way of the relationship whose Id the
    // section refers to.
    const link = links.find((one) => one.getAttribute("Id") === reference?.getAttribute("r:id"));
    const shown = await made.part(`word/${link?.getAttribute("Target")}`);
    // One PAGE field where numbers were added or present already, and none beside foreign words: a
    // second one would mean that an existing number was doubled.
    expect(fieldsIn(shown).map(({ instruction }) => instruction.trim())).toEqual(Array(count).fill("PAGE"));
  },
);

test.each([
  ["of a report without numbers", "", "", true],
  ["of one that has them already", PageNumber.CURRENT, "", true],
  ["that is meant to have none", "", "footer: none\n", false],
  ["of a new text", null, "", true],
])(
  "a cover before new contents shows no page number, and the other pages do: %s",
  async (_, foot, head, isNumbered) => {
    const cwd = scratchFolder();
    // A null `foot` stands for a text made without a template. It then needs its own title and,
    // further down, its own heading, as there is no report to insert into or to take headings
    // from.
    const place = foot === null ? "title: Report\n" : "after: Report\nbefore: Summary\n";
    const text = "Lake School\n\n<!-- pagebreak -->\n\n<!-- contents -->\n\n<!-- pagebreak -->\n";
    const end = foot === null ? "\n# Summary\n\nDeep.\n" : "";
    writeFileSync(path.join(cwd, "a.md"), `---\ncontents: Contents\n${place}${head}---\n\n${text}${end}`);
    const line = new Paragraph({ children: [new TextRun({ children: [foot ?? ""] })] });
    const children = [
      new Paragraph({ text: "Report", heading: "Title" }),
      new Paragraph({ text: "Summary", heading: "Heading1" }),
    ];
    const report = new Document({
      sections: [{ footers: { default: new Footer({ children: [line] }) }, children }],
    });
    writeFileSync(path.join(cwd, "own.docx"), await Packer.toBuffer(report));
    const args = ["a.md", "b.docx", ...(foot === null ? [] : ["--template", "own.docx"])];
    const { ok, pageNumbers = "" } = JSON.parse((await runCommand(makeWordDocument, { cwd, args })).stdout);
    // The message must mention "footer: none" just in the case that asks for no numbers. The
    // default of "" covers answers without a message.
    expect([ok, pageNumbers.includes("footer: none")]).toEqual([true, !isNumbered]);
    const made = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    const [section] = elementsIn(await made.part("word/document.xml"), "sectPr");
    const references = section ? elementsIn(section, "footerReference") : [];
    // With `titlePg` set in the first section and no reference of type "first", Word shows an
    // empty header and footer on the first page. That is how the cover loses its number.
    expect(references.map((one) => one.getAttribute("w:type"))).not.toContain("first");
    // If no section were found, the left side would be undefined and the check would fail rather
    // than pass unnoticed.
    expect(section && elementsIn(section, "titlePg").length).toBe(isNumbered ? 1 : 0);
  },
);

test.each(["header", "footer"])(
  "a cover before new contents loses the page number in the %s, and keeps the words across from it",
  async (numbered) => {
    const cwd = scratchFolder();
    // Puts the page number in the part under test and plain words in the opposite one, so both
    // cases run through the same code.
    const lineOf = (part: string) =>
      new Paragraph({
        children: [new TextRun({ children: [part === numbered ? PageNumber.CURRENT : "Secret"] })],
      });
    const report = new Document({
      sections: [
        {
          headers: { default: new Header({ children: [lineOf("header")] }) },
          footers: { default: new Footer({ children: [lineOf("footer")] }) },
          children: ["Report", "Summary"].map((text) => new Paragraph({ text, heading: "Heading1" })),
        },
      ],
    });
    writeFileSync(path.join(cwd, "own.docx"), await Packer.toBuffer(report));
    const contents = "School\n\n<!-- pagebreak -->\n\n<!-- contents -->\n\n<!-- pagebreak -->\n";
    writeFileSync(
      path.join(cwd, "a.md"),
      `---\ntitle: none\ncontents: Contents\nafter: Report\nbefore: Summary\n---\n${contents}`,
    );
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "b.docx", "--template", "own.docx"] });
    const made = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    const text = await made.text("word/document.xml");
    expect(text).toContain("<w:titlePg/>");
    // Exactly one first-page reference is expected, for the part with words. `titlePg` hides both
    // default parts on the cover, so the words need a first-page part of their own, while the
    // numbered part gets none and stays blank.
    expect(text.match(/\w+(?=Reference w:type="first")/g)).toEqual([
      numbered === "header" ? "footer" : "header",
    ]);
  },
);
