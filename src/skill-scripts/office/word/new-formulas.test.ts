/*
 * Builds small Word files and a workbook in scratch folders, runs the fill, replace and make
 * commands on them, and compares what the written files hold. Data goes in through one data.json
 * that `run` writes just before the command starts. Results come back through two readers:
 * `linesOf` parses a part and brackets its equations, while `layoutOf` flattens the raw XML into
 * one string where tabs, tables and paragraph ends can be seen. Later steps of a test read files
 * that earlier ones wrote, so their order counts.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  Math as Equation,
  Header,
  MathRun,
  Packer,
  Paragraph,
  SimpleField,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * The size counts half points, so 40 is a text of 20 points and stands as "40" in `w:sz`.
 */
const line = (text: string, size?: number) => new Paragraph({ children: [new TextRun({ text, size })] });

/**
 * Has a place to fill in the header, in a large line and in a table cell, so that one run must
 * reach two parts of the file. The "$x$" is plain text of the form itself and has to stay so.
 */
const lessonPlan = () =>
  Packer.toBuffer(
    new Document({
      sections: [
        {
          headers: { default: new Header({ children: [line("Lesson {{number}}")] }) },
          children: [
            line("Goal: {{goal}}", 40),
            new Table({
              rows: [new TableRow({ children: [new TableCell({ children: [line("{{task}}")] })] })],
            }),
            line("Price: $x$ each. Solve the old task."),
          ],
        },
      ],
    }),
  );

/**
 * Overwrites data.json on every call, so `args` has to name that file wherever the command reads
 * data.
 */
async function run(cwd: string, command: Command, args: string[], data: object) {
  writeFileSync(path.join(cwd, "data.json"), JSON.stringify(data));
  const { stdout } = await runCommand(command, { cwd, args });
  return JSON.parse(stdout);
}

/** The lines of a part, with its equations in brackets. */
async function linesOf(file: string, part = "word/document.xml") {
  // Only the parsed copy changes here, not the file. Setting the text flattens an equation, so a
  // fraction of 1 and 2 reads "[12]" and a squared x reads "[x2]".
  const document = await (await OfficePackage.open(readFileSync(file), file)).part(part);
  for (const one of elementsIn(document, "oMath")) one.textContent = `[${one.textContent}]`;
  return elementsIn(document, "p").map(({ textContent }) => textContent);
}

test("formulas in answers and in new wordings become equations, and what cannot is told", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  writeFileSync(at("plan.docx"), await lessonPlan());
  // The "\f" in `goal` is a form feed in this string and is still one after JSON; `partFrom` turns
  // it back into a backslash and "f" before it looks for formulas. In `task`, the prices must not
  // pair up as a formula, and the last formula lacks a closing brace, so it cannot be set.
  const filled = await run(cwd, fillTemplate, ["plan.docx", "data.json", "a.docx"], {
    number: "$n$",
    // As JSON has it when a backslash was forgotten.
    goal: "add $\frac{1}{2}$ and $x^2$.",
    task: "It costs $5 or $6.\n\n\\(a_1\\), $\\frac{1$",
  });
  expect(filled).toMatchObject({ ok: true, formulasLeftAsText: ["$\\frac{1$"] });
  const goal = "Goal: add [12] and [x2].";
  const task = ["It costs $5 or $6.", "[a1], $\\frac{1$"];
  // Joined, so that the lines must follow each other directly: the blank line in the answer starts
  // a new paragraph and leaves no empty one.
  expect((await linesOf(at("a.docx"))).join("\n")).toContain([goal, ...task].join("\n"));
  expect(await linesOf(at("a.docx"), "word/header1.xml")).toEqual(["Lesson [n]"]);
  const xml = await (await OfficePackage.open(readFileSync(at("a.docx")), "")).text("word/document.xml");
  // As large as the words beside it.
  expect(xml).toMatch(/<m:num><m:r><w:rPr>.*?<w:sz w:val="40"\/>.*?<m:t/);

  // The first old wording has "$x$" too, so that stays text and only "$y^2$" becomes an equation.
  // The second puts a displayed formula into the middle of a sentence.
  const wordings = { "Price: $x$ each.": "Price: $x$ or $y^2$ each.", "the old task": "$$\\sqrt{2}$$" };
  for (const tracked of [[], ["--track", "Li"]]) {
    const answer = await run(cwd, replaceText, ["a.docx", "data.json", "b.docx", ...tracked], wordings);
    expect(answer).not.toHaveProperty("formulasLeftAsText");
    // With tracking, the deleted words remain in the paragraph beside the new ones, so only the
    // order of the two equations is checked there.
    const text = (await linesOf(at("b.docx"))).at(-1);
    if (tracked.length) expect(text).toMatch(/\[y2\].*\[2\]/);
    else expect(text).toBe("Price: $x$ or [y2] each. Solve [2].");
  }
});

// Equations need a Word file, so even a valid formula goes back to its written form here and is
// listed in the answer.
test("a workbook keeps formulas as text, and the answer says so", async () => {
  const cwd = scratchFolder();
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("A").getCell("A1").value = "Task: {{task}}";
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  const answer = await run(cwd, fillTemplate, ["a.xlsx", "data.json", "b.xlsx"], { task: "$\\frac{1}{2}$" });
  expect(answer).toMatchObject({ ok: true, formulasLeftAsText: ["$\\frac{1}{2}$"] });
  await workbook.xlsx.readFile(path.join(cwd, "b.xlsx"));
  expect(workbook.getWorksheet("A")?.getCell("A1").text).toBe("Task: $\\frac{1}{2}$");
});

const formula = () => new Equation({ children: [new MathRun("a=1")] });
const tab = () => new TextRun({ children: [new Tab()] });
/**
 * The number is a SEQ field with "1" as its stored result, which makes this a formula that Word
 * counts. The one in `cells` has a typed "(1)" instead.
 */
const numbered = [formula(), tab(), new TextRun("("), new SimpleField("SEQ Equation", "1"), new TextRun(")")];
const cells = [[formula()], [new TextRun("(1)")]].map(
  (children) => new TableCell({ children: [new Paragraph({ children })] }),
);

/** Its lines with "→" for tabs, and a table in brackets. */
async function layoutOf(file: string): Promise<string> {
  // The order matters: tabs, tables and paragraph ends become signs before the last step strips
  // all other tags. Tab stops have attributes, so the first pattern passes them by and they vanish
  // with the rest.
  const xml = await (await OfficePackage.open(readFileSync(file), file)).text("word/document.xml");
  return xml
    .replace(/<w:tab\/>/g, "→")
    .replace(/<(\/?)w:tbl>/g, (_, end) => (end ? "]" : "["))
    .replace(/<\/w:p>/g, "|")
    .replace(/<[^>]+>/g, "");
}

// `shown` is the layout of `other`, `fresh` that of the new formula, and `stops` lists the tab
// stops of the whole result. Without a model, the centre stop lies at half of the right one, 9026
// / 2 = 4513. Behind a model with a stop at 8000, the new line has the same, hence twice.
test.each([
  {
    where: "in the middle among no others",
    other: new Paragraph("[1] Ito, Rain."),
    shown: "[1] Ito, Rain.|",
    fresh: "→m=2→(2)|",
    stops: ["center 4513", "right 9026"],
  },
  {
    where: "as one behind a tab that Word counts",
    other: new Paragraph({ tabStops: [{ type: "right", position: 8000 }], children: numbered }),
    shown: "a=1→(1)|",
    fresh: "m=2→(2)|",
    stops: ["right 8000", "right 8000"],
  },
  {
    where: "as one in a table",
    other: new Table({ rows: [new TableRow({ children: cells })] }),
    shown: "[a=1|(1)|]",
    fresh: "[m=2|(2)|]",
    stops: [],
  },
])("a numbered formula that comes into a text stands $where", async ({ other, shown, fresh, stops }) => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const children = [
    other,
    new Paragraph("The mass is known. Cores were dry."),
    new Paragraph("[2] Kim, Snow."),
  ];
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  const before = `${shown}The mass is known. Cores were dry.|[2] Kim, Snow.|`;
  expect(await layoutOf(at("a.docx"))).toBe(before);

  // The line breaks part the sentence into three paragraphs, with the formula in the middle one;
  // its tag becomes the number "(2)".
  const change = { "is known.": "follows from\n$$m=2 \\tag{2}$$\nwith wet peat." };
  const parted = `${shown}The mass follows from|${fresh}with wet peat. Cores were dry.|[2] Kim, Snow.|`;
  // The sources "[1]" and "[2]" have nothing to do with it.
  expect(await run(cwd, replaceText, ["a.docx", "data.json", "b.docx"], change)).not.toHaveProperty(
    "numbersChanged",
  );
  expect(await layoutOf(at("b.docx"))).toBe(parted);
  const xml = await (await OfficePackage.open(readFileSync(at("b.docx")), "")).text("word/document.xml");
  // Only tab stops have a side and a position; the tab signs within the text do not match.
  const found = xml.matchAll(/<w:tab w:val="(\w+)" w:pos="(\d+)"/g);
  expect(Array.from(found, ([, side, place]) => `${side} ${place}`)).toEqual(stops);

  // Accepting the tracked change must give the same layout as the direct one, and rejecting it the
  // layout from before, with the parted paragraph whole again. The empty data adds no further
  // wordings.
  await run(cwd, replaceText, ["a.docx", "data.json", "t.docx", "--track", "Li"], change);
  await run(cwd, replaceText, ["t.docx", "data.json", "c.docx", "--accept", "Li"], {});
  expect(await layoutOf(at("c.docx"))).toBe(parted);
  await run(cwd, replaceText, ["t.docx", "data.json", "c.docx", "--reject", "Li"], {});
  expect(await layoutOf(at("c.docx"))).toBe(before);

  // The same formula brought by a manuscript, placed between the two paragraphs that its head
  // names, must get the same layout as one from a wording.
  writeFileSync(at("more.md"), "---\nafter: The mass\nbefore: Kim\n---\n$$m=2 \\tag{2}$$\n\nSo it is.");
  await run(cwd, makeWordDocument, ["more.md", "d.docx", "--template", "a.docx"], {});
  expect(await layoutOf(at("d.docx"))).toContain(`Cores were dry.|${fresh}So it is.|`);
});
