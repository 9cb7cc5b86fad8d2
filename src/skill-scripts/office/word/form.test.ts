import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph } from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makeWordDocument } from "./make-document.ts";

function desk(files: Record<string, string | Uint8Array>) {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  const part = async (file: string, name: string) =>
    (await (await JSZip.loadAsync(readFileSync(path.join(cwd, file)))).file(name)?.async("string")) ?? "";
  return {
    part,
    async make(line: string) {
      const { stdout } = await runCommand(makeWordDocument, { cwd, args: line.split(" ") });
      return JSON.parse(stdout);
    },
    /** Its paragraphs with their styles. */
    async lines(file: string) {
      const xml = (await part(file, "word/document.xml")).replace(
        /<w:tbl>.*?<\/w:tbl>/gs,
        "<w:p>TABLE</w:p>",
      );
      return (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((one) => {
        const [, style = "Normal"] = /<w:pStyle w:val="(\w+)"/.exec(one) ?? [];
        const text = one
          .replace(/<w:drawing>.*?<\/w:drawing>/gs, "PICTURE")
          .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, "");
        return style === "Normal" ? text : `${style}: ${text}`;
      });
    },
  };
}

test("a thesis has its spacing, tables of three lines, formula numbers at the margin, and nothing coloured", async () => {
  const { part, make } = desk({
    "a.md":
      "---\ntitle: 湖\nlineSpacing: 1.5\ntables: three-line\naccent: 000000\n---\n# 水\n\n通量为\n\n" +
      "$$F=\\frac{V}{S} \\tag{3-1}$$\n\n| 湖 | 值 |\n|---|---|\n| 东 | 1 |\n\n> 注",
  });
  await make("a.md a.docx");
  const [text, styles] = [await part("a.docx", "word/document.xml"), await part("a.docx", "word/styles.xml")];
  expect(styles).toMatch(/<w:pPrDefault>.*?w:line="360"/s);
  const colours = (text + styles).matchAll(/<w:color w:val="(\w+)"|w:color="(\w+)"|w:fill="(\w+)"/g);
  const ofCode = "F3F5F8";
  expect(new Set([...colours].flatMap((one) => one.slice(1)).filter(Boolean))).toEqual(
    new Set(["000000", ofCode]),
  );
  expect(text.match(/<w:(?:top|bottom) w:val="single"[^>]*w:sz="\d+"/g)).toHaveLength(4);
  const formula = text.match(/<w:p>.*?<\/w:p>/gs)?.find((one) => one.includes("oMath")) ?? "";
  expect(formula).toMatch(/<w:tab w:val="right".*<w:tab\/>.*<\/m:oMath>.*<w:tab\/>.*\(3-1\)/s);
});

const REPORT = `# One

Text.

Table 1. Codes

| Code | Number |
|---|---|
| Isolation | 38 |

![Figure 1. Calls](a.png)

![Figure 2. Visits](a.png)

End.`;

test.each([
  ["after: Text\nbefore: Table 1", "Text.|New.|Table 1. Codes"],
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
  expect(made.filter((line) => line !== "New.")).toEqual(await lines("t.docx"));
});

test("what is added to a chapter takes the document's own styles, and leaves its author and age", async () => {
  const words =
    "Bread was dear, and those who sold it were known to all who had to buy it from them. ".repeat(3);
  const styled = (style: string, text: string) => new Paragraph({ style, text });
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
    "section.md":
      "---\nafter: So he wrote\nbefore: Sources\n---\n# Outlook\n\nHe wrote again:\n\n> They ask for bread.",
  });
  await make("entry.md a.docx --template t.docx");
  await make("section.md b.docx --template a.docx");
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
  expect(await part("b.docx", "docProps/core.xml")).toBe(await part("t.docx", "docProps/core.xml"));
});
