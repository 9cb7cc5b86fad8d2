/*
 * Checks how text put into Word tables, letters and slides runs and is aligned when Arabic and
 * English meet. The tests build a document in a scratch folder, write the answers beside it as
 * JSON, run the real commands and open the saved result again. For Word files, `sidesIn` turns
 * that result into a map from text to settings, which the tests compare with the lines they care
 * about.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  AlignmentType,
  Document,
  type IParagraphOptions,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makePresentation } from "../slides/make-presentation.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { fillTemplate } from "./fill-template.ts";
import { paragraphsIn, textOfParagraph } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/**
 * Both settings are needed: `bidirectional` turns the paragraph, `rightToLeft` the run in it.
 */
const arabic = (text: string) =>
  new Paragraph({ bidirectional: true, children: [new TextRun({ text, rightToLeft: true })] });

/**
 * An inner list becomes a row, and a paragraph in it becomes a cell of its own.
 */
const formOf = (rows: readonly (readonly Paragraph[])[]) =>
  new Document({
    sections: [
      {
        children: [
          new Table({
            rows: rows.map(
              (cells) => new TableRow({ children: cells.map((one) => new TableCell({ children: [one] })) }),
            ),
          }),
        ],
      },
    ],
  });

/** For each line whether it runs from the right, and its alignment, as Word takes them. */
async function sidesIn(file: string): Promise<Record<string, string>> {
  const part = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
  // Undefined without the setting. An element without `w:val` counts as "1", since in Word its
  // mere presence switches it on.
  const settingOf = (paragraph: Parameters<typeof elementsIn>[0], name: string) => {
    const [setting] = elementsIn(paragraph, name);
    return setting && (setting.getAttribute("w:val") ?? "1");
  };
  // Signs of direction and no-break spaces are taken out of the keys, so a text is found under its
  // plain spelling whatever the commands put around its numbers. The value is "" with neither
  // setting, and "rtl end" with both. Of two lines with the same text, the later one counts.
  return Object.fromEntries(
    paragraphsIn(part).map((one) => [
      textOfParagraph(one)
        .replace(/[\u200e\u200f]/g, "")
        .replaceAll("\u00a0", " "),
      [settingOf(one, "bidi") === "1" && "rtl", settingOf(one, "jc")].filter(Boolean).join(" "),
    ]),
  );
}

/**
 * A number in front and a bracket at the end: both change places when such a line runs from the
 * wrong side.
 */
const MIXED = "4 سبورات (ضروري)";

test.each<[string, IParagraphOptions]>([
  ["without a direction", {}],
  ["as some programs write it", { alignment: AlignmentType.START }],
])("answers in an Arabic form run and stand as its labels do, whoever fills it in: %s", async (_, place) => {
  const cwd = scratchFolder();
  const labels = ["الاسم", "الجوال", "الاحتياجات"];
  const answers = ["Lina Khan", "050 123 4567", MIXED];
  const like = (text: string) =>
    new Paragraph({ ...place, bidirectional: true, children: [new TextRun({ text, rightToLeft: true })] });
  // The empty answer cell has the alignment of the label but not its `bidirectional`, so the
  // direction has to come from the answer.
  const form = formOf(labels.map((label) => [like(label), new Paragraph(place)]));
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(form));
  const given = Object.fromEntries(labels.map((label, index) => [label, answers[index]]));
  // For `replaceText`, the key is a whole row with an empty cell and the value is the same row
  // filled in.
  const rows = labels.map((label, index) => [`| ${label} |  |`, `| ${label} | ${answers[index]} |`]);
  writeFileSync(path.join(cwd, "fill.json"), JSON.stringify(given));
  writeFileSync(path.join(cwd, "replace.json"), JSON.stringify(Object.fromEntries(rows)));
  await runCommand(fillTemplate, { cwd, args: ["a.docx", "fill.json", "filled.docx"] });
  await runCommand(replaceText, { cwd, args: ["a.docx", "replace.json", "replaced.docx"] });
  // The name and the number keep their own order and are merely moved to the right. The mixed
  // answer is reversed and needs no alignment, as a reversed line starts on the right.
  for (const name of ["filled.docx", "replaced.docx"])
    expect(await sidesIn(path.join(cwd, name))).toMatchObject({
      "Lina Khan": "right",
      "050 123 4567": "right",
      [MIXED]: "rtl",
    });
});

test("Arabic answers keep their order in an English form, whose side only a sentence leaves", async () => {
  const cwd = scratchFolder();
  const sentence = "يرجى التواصل مع ولي الأمر قبل الساعة 9 (مهم)";
  const form = formOf([
    [new Paragraph("Name"), new Paragraph("{{name}}")],
    [new Paragraph("Needs"), new Paragraph("{{needs}}")],
    [new Paragraph("Remarks"), new Paragraph("{{remarks}}")],
    [new Paragraph("Phone"), new Paragraph("{{phone}}"), arabic("الجوال")],
  ]);
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(form));
  const data = { name: "Lina Khan", needs: MIXED, remarks: sentence, phone: "050 123 4567" };
  writeFileSync(path.join(cwd, "data.json"), JSON.stringify(data));
  await runCommand(fillTemplate, { cwd, args: ["a.docx", "data.json", "b.docx"] });
  // In a reversed paragraph "end" is the left side, so the short answer stays under the English
  // ones while the sentence goes to the right.
  expect(await sidesIn(path.join(cwd, "b.docx"))).toMatchObject({
    "Lina Khan": "",
    "050 123 4567": "",
    [MIXED]: "rtl end",
    [sentence]: "rtl",
  });
});

test("a new template with places alone in its lines, cells and points is filled from the right", async () => {
  const cwd = scratchFolder();
  const run = (command: typeof fillTemplate, ...args: string[]) => runCommand(command, { cwd, args });
  const write = (name: string, text: string) => writeFileSync(path.join(cwd, name), text);
  const table = "| الاسم | ملاحظة |\n|---|---|\n| {{items.name}} | {{items.note}} |";
  // The left side is chosen here on purpose, so the signature has to keep it: reversed, it comes
  // out as "rtl end".
  const signed = '<p align="left">{{signed}}</p>';
  write("a.md", `السلام عليكم ورحمة الله وبركاته،\n\n${table}\n\n{{closing}}\n\n${signed}`);
  const items = [{ name: "Adam Haddad", note: MIXED }];
  const [closing, signature] = ["انتهى الكشف، العدد 2 (طالبان)", "د. منى (المديرة)"];
  write("data.json", JSON.stringify({ items, closing, signed: signature }));
  await run(makeWordDocument, "a.md", "a.docx");
  await run(fillTemplate, "a.docx", "data.json", "b.docx");
  expect(await sidesIn(path.join(cwd, "b.docx"))).toMatchObject({
    "Adam Haddad": "right",
    [MIXED]: "rtl",
    [closing]: "rtl",
    [signature]: "rtl end",
  });

  // The title is a place alone, so the Arabic has to come from its new words. On a slide, the
  // direction is an attribute of `pPr` and not an element in it.
  write(
    "deck.json",
    JSON.stringify({ slides: [{ title: "{{title}}", bullets: ["نشكركم على حضوركم اليوم"] }] }),
  );
  write("title.json", JSON.stringify({ title: MIXED }));
  await run(makePresentation, "deck.json", "a.pptx");
  await run(fillTemplate, "a.pptx", "title.json", "b.pptx");
  const deck = await OfficePackage.open(readFileSync(path.join(cwd, "b.pptx")), "b.pptx");
  const [title] = paragraphsIn(await deck.part("ppt/slides/slide1.xml"));
  expect(title && elementsIn(title, "pPr")[0]?.getAttribute("rtl")).toBe("1");
});
