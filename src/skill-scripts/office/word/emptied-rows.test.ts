/*
 * Builds a small Word table, runs the replacement or filling command on it and compares the rows
 * that are left. A row goes only when a change names it whole, with bars around its cells, and
 * puts nothing in its place. One that merely loses its words stays, and the answer then offers the
 * wording that would take it out. The tests feed that wording back to the command, so the advice
 * itself has to work. They start again from the untouched a.docx, except where a tracked copy is
 * accepted or rejected.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ImageRun, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { replaceText } from "../templates/replace-text.ts";
import { textIn } from "./clause-numbers.ts";

/** Each line is a row, with "|" between its cells, and "[]" for a picture. */
async function desk(rows: readonly string[]) {
  const cwd = scratchFolder();
  const picture = new ImageRun({
    ...{ type: "png", data: Buffer.from("PNG"), transformation: { width: 9, height: 9 } },
  });
  // A line break in the text starts a second paragraph in the same cell, so "12:10\n接孩子" is one
  // cell with two paragraphs.
  const cell = (text: string) =>
    new TableCell({
      children: text.split("\n").map((line) => new Paragraph(line === "[]" ? { children: [picture] } : line)),
    });
  const table = new Table({ rows: rows.map((row) => new TableRow({ children: row.split("|").map(cell) })) });
  const made = new Document({ sections: [{ children: [table, new Paragraph("End.")] }] });
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(made));
  let answer: Record<string, unknown> = {};
  // The line is split at its spaces into input, output and options, so "a.docx t.docx --track Ann"
  // writes t.docx and leaves a.docx as it was for the next call.
  const change = async (line: string, changes: Record<string, string>, program: Command = replaceText) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const [from = "", to = "", ...options] = line.split(" ");
    const { stdout } = await runCommand(program, { cwd, args: [from, "c.json", to, ...options] });
    answer = JSON.parse(stdout);
    expect(answer).toHaveProperty("ok", true);
    const file = await OfficePackage.open(readFileSync(path.join(cwd, to)), to);
    // The bars here stand between paragraphs, not cells: a cell with two paragraphs adds one more,
    // and a picture reads as empty text.
    return elementsIn(await file.part("word/document.xml"), "tr").map((row) =>
      elementsIn(row, "p")
        .map((one) => textIn("all accepted", one))
        .join("|"),
    );
  };
  // A function, since each run replaces the answer and a plain property would keep the empty one
  // from the start.
  return { change, lastAnswer: () => answer };
}

/**
 * The third row is empty from the start, and must outlast changes that don't name it.
 */
const LEASE = ["1. Renta|1. Rent", "Cien euros.|A hundred euros.", "|", "2. Ley|2. Law", "Ana Rey|"];

test("a row that is named whole goes, also in tracked changes once they are accepted", async () => {
  const { change } = await desk(LEASE);
  const left = ["|", "2. Ley|2. Law", "Ana Rey|"];
  const rent = { "| 1. Renta | 1. Rent |": "", "| Cien euros. | A hundred euros. |": "" };
  expect(await change("a.docx b.docx", rent)).toEqual(left);
  await change("a.docx t.docx --track Ann", rent);
  expect(await change("t.docx b.docx --accept Ann", {})).toEqual(left);
  // Tracking only marks the rows as deleted, so rejecting has to bring back both with their words.
  expect(await change("t.docx b.docx --reject Ann", {})).toEqual(LEASE);
});

test.each([
  ["cell by cell", { 刘丽华: "", "12:10": "", 王强: "", "9:30": "", 接孩子: "", 送书: "" }],
  ["with empty cells", { "| 刘丽华 | 12:10 接孩子 |": "| | |", "| 王强 | 9:30 送书 |": "|　|　|" }],
])(
  "a filled form that is made blank %s keeps its rows, and the model learns how they go",
  async (_, changes) => {
    const { change, lastAnswer } = await desk(["姓名|时间 事由", "刘丽华|12:10\n接孩子", "王强|9:30\n送书"]);
    const blank = await change("a.docx b.docx", changes);
    // Two emptied paragraphs in the second cell may still give "||", so a run of bars counts as
    // one.
    expect(blank.map((row) => row.replace(/\|+/, "|"))).toEqual(["姓名|时间 事由", "|", "|"]);
    // The advice ends in a JSON object of changes. Without one, JSON.parse fails on the empty
    // string, and so does the test.
    const [, named = ""] = /(\{.*\})$/.exec(String(lastAnswer().rowsLeftEmpty)) ?? [];
    expect(await change("a.docx b.docx", JSON.parse(named))).toEqual(["姓名|时间 事由"]);
    expect(lastAnswer()).toMatchObject({ rowsTakenOut: expect.stringContaining("went from tables: 2") });
  },
);

test("the box of a clause goes from a table with one column", async () => {
  const { change } = await desk(["1. Renta", "2. Fianza", "3. Ley"]);
  expect(await change("a.docx b.docx", { "| 2. Fianza |": "" })).toEqual(["1. Renta", "3. Ley"]);
});

test("a row with words in one cell goes when it is named whole, and otherwise the model learns how", async () => {
  const rows = ["Rule|Who", "Pets stay at home.|", "The exit|[]"];
  const { change, lastAnswer } = await desk(rows);
  const left = ["Rule|Who", "The exit|"];
  // The key has no bars, so it only empties the cell, and the row stays.
  expect(await change("a.docx b.docx", { "Pets stay at home.": "" })).toEqual(["Rule|Who", "|", "The exit|"]);
  const [, named = ""] = /(\{.*\})$/.exec(String(lastAnswer().rowsLeftEmpty)) ?? [];
  expect(await change("a.docx b.docx", JSON.parse(named))).toEqual(left);
  expect(lastAnswer()).not.toHaveProperty("rowsLeftEmpty");
  await change("a.docx t.docx --track Ann", JSON.parse(named));
  expect(lastAnswer()).not.toHaveProperty("rowsLeftEmpty");
  expect(await change("t.docx b.docx --accept Ann", {})).toEqual(left);
  // The picture's cell is named as an empty one. Its row loses its words but stays, since it holds
  // more than text.
  expect(await change("a.docx b.docx", { "| The exit | |": "" })).toEqual([
    "Rule|Who",
    "Pets stay at home.|",
    "|",
  ]);
  expect(lastAnswer()).toMatchObject({ rowsNotTakenOut: { rows: ["| The exit | |"] } });
  expect(lastAnswer()).not.toHaveProperty("rowsLeftEmpty");
});

test("a row stays where somebody may write into it again", async () => {
  const { change } = await desk([...LEASE, "{{name}}|{{town}}"]);
  // "Renta" is not found in "1. Rent", so only the first cell of that row changes.
  expect(await change("a.docx b.docx", { "Ana Rey": "", Renta: "" })).toEqual([
    ...["1. |1. Rent", "Cien euros.|A hundred euros.", "|", "2. Ley|2. Law", "|", "{{name}}|{{town}}"],
  ]);
  expect(await change("a.docx b.docx", { name: "", town: "" }, fillTemplate)).toEqual([...LEASE, "|"]);
});
