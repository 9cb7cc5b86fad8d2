import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Header, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { replaceText } from "../templates/replace-text.ts";

const line = (text: string, size?: number) => new Paragraph({ children: [new TextRun({ text, size })] });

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

async function run(cwd: string, command: Command, args: string[], data: object) {
  writeFileSync(path.join(cwd, "data.json"), JSON.stringify(data));
  const { stdout } = await runCommand(command, { cwd, args });
  return JSON.parse(stdout);
}

/** The lines of a part, with its equations in brackets. */
async function linesOf(file: string, part = "word/document.xml") {
  const document = await (await OfficePackage.open(readFileSync(file), file)).part(part);
  for (const one of elementsIn(document, "oMath")) one.textContent = `[${one.textContent}]`;
  return elementsIn(document, "p").map(({ textContent }) => textContent);
}

test("formulas in answers and in new wordings become equations, and what cannot is told", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  writeFileSync(at("plan.docx"), await lessonPlan());
  const filled = await run(cwd, fillTemplate, ["plan.docx", "data.json", "a.docx"], {
    number: "$n$",
    // As JSON has it when a backslash was forgotten.
    goal: "add $\frac{1}{2}$ and $x^2$.",
    task: "It costs $5 or $6.\n\n\\(a_1\\), $\\frac{1$",
  });
  expect(filled).toMatchObject({ ok: true, formulasLeftAsText: ["$\\frac{1$"] });
  const goal = "Goal: add [12] and [x2].";
  const task = ["It costs $5 or $6.", "[a1], $\\frac{1$"];
  expect((await linesOf(at("a.docx"))).join("\n")).toContain([goal, ...task].join("\n"));
  expect(await linesOf(at("a.docx"), "word/header1.xml")).toEqual(["Lesson [n]"]);
  const xml = await (await OfficePackage.open(readFileSync(at("a.docx")), "")).text("word/document.xml");
  // As large as the words beside it.
  expect(xml).toMatch(/<m:num><m:r><w:rPr>.*?<w:sz w:val="40"\/>.*?<m:t/);

  const wordings = { "Price: $x$ each.": "Price: $x$ or $y^2$ each.", "the old task": "$$\\sqrt{2}$$" };
  for (const tracked of [[], ["--track", "Li"]]) {
    const answer = await run(cwd, replaceText, ["a.docx", "data.json", "b.docx", ...tracked], wordings);
    expect(answer).not.toHaveProperty("formulasLeftAsText");
    const text = (await linesOf(at("b.docx"))).at(-1);
    if (tracked.length) expect(text).toMatch(/\[y2\].*\[2\]/);
    else expect(text).toBe("Price: $x$ or [y2] each. Solve [2].");
  }
});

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
