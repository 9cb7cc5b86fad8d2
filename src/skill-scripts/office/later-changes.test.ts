/*
 * Runs the office commands one after another in a scratch folder and checks what a later one says
 * about edits made since. Making a file from a text leaves a note of its sentences below
 * `.tovix-work/made`, and the next file made is compared with those notes and with what the noted
 * files hold now. `changedSince` then tells what the new file would lose or bring back, and
 * `textToCorrect` names the source that still has the old words. The order of writes, renames and
 * deletions within a test is therefore what it tests.
 */
import {
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../base/index.ts";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { editPdf } from "./pdf/edit-pdf.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { setCells } from "./sheets/set-cells.ts";
import { replaceText } from "./templates/replace-text.ts";
import { commentDocument } from "./word/comments.ts";
import { makeWordDocument } from "./word/make-document.ts";

function desk() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // Some tests write their text in here, and writeFileSync makes no folders.
  mkdirSync(at(".tovix-work"));
  const write = (name: string, content: unknown) =>
    writeFileSync(at(name), typeof content === "string" ? content : JSON.stringify(content));
  // The line is parted at each space, so no file name or option in it may have one itself.
  const run = async (command: Command, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  const change = (file: string, changes: Record<string, string>, output = file) => {
    write("c.json", changes);
    return run(replaceText, `${file} c.json ${output}`);
  };
  return { at, write, run, change };
}

const QUOTE = "“I cry every day.”";
const STORY = `---
title: The canteen
---
Zhou runs a **canteen**. ${QUOTE} Today 200 people eat there.[^1]

## Costs

| Item | Share |
|---|---|
| Rent | 20 % |
| Wages | 40 % |

She will open another one.

[^1]: By her books.
`;

test("a quote that was taken out of the Word file comes back in no PDF without a word", async () => {
  const { at, write, run, change } = desk();
  write(".tovix-work/a.md", STORY);
  await run(makeWordDocument, ".tovix-work/a.md a.docx");
  expect(await run(makePdf, ".tovix-work/a.md a.pdf")).toEqual({ ok: true, output: at("a.pdf"), pages: 1 });
  const corrected = await change("a.docx", { [QUOTE]: "", "20 %": "30 %" });
  expect(corrected.textToCorrect).toContain(at(".tovix-work/a.md"));
  // A table row is one part, so a single changed cell brings back the whole row. The no-break
  // space makes no difference of its own, since marks are taken without white space.
  expect(await run(makePdf, ".tovix-work/a.md large.pdf")).toMatchObject({
    ok: true,
    changedSince: {
      note: expect.stringContaining("correct your text"),
      files: { [at("a.docx")]: { back: [QUOTE, "Rent | 20 %"], lost: ["Rent | 30\u00a0%"] } },
    },
  });
  // The text is corrected in words of its own, and has more than the document.
  write(".tovix-work/a.md", `${STORY.replace(QUOTE, "").replace("20 %", "a third")}\nIt has no name yet.\n`);
  // In the file, "Rent | 30 %" stands in the place of "Rent | 20 %". The text no longer has that
  // row, so lostParts takes the place as corrected and reports nothing.
  expect(await run(makePdf, ".tovix-work/a.md large.pdf")).not.toHaveProperty("changedSince");
  // The text was written anew, so its digest isn't the noted one, and untouchedSourceOf finds no
  // source to name.
  expect(await change("a.docx", { another: "a second" })).not.toHaveProperty("textToCorrect");
});

test("a change is to be made in no text that lacks its words, such as that of a part put into a file", async () => {
  const { write, run, change } = desk();
  write("a.md", STORY);
  await run(makeWordDocument, "a.md a.docx");
  write("b.md", "---\nafter: She will open another one.\n---\nIt has **no name** yet.");
  await run(makeWordDocument, "b.md b.docx --template a.docx");
  // Zhou came from the template, and b.md, from which this file was made, doesn't have the name.
  expect(await change("b.docx", { Zhou: "She" })).not.toHaveProperty("textToCorrect");
  // Phrases are compared by letters and digits alone: "**no name** yet" and "no name yet" both
  // become "nonameyet".
  expect((await change("b.docx", { "no name yet": "a name" })).textToCorrect).toContain("b.md");
});

test("a search in the notes finds no name of a letter or draft, which may be a patient's", async () => {
  const { at, write, run } = desk();
  write(".tovix-work/ليلى-Mansour.md", STORY);
  await run(makeWordDocument, ".tovix-work/ليلى-Mansour.md ليلى-Mansour.docx");
  await run(makePdf, ".tovix-work/ليلى-Mansour.md ليلى-Mansour.pdf");
  await run(editPdf, "merge ليلى-Mansour.pdf ليلى-Mansour.pdf both.pdf");
  const notes = readdirSync(at(".tovix-work/made"), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFileSync(path.join(parentPath, name), "utf8"));
  // Without this, an empty folder would pass the next check as well.
  expect(notes.length).toBeGreaterThan(2);
  expect(notes.join("\n")).not.toMatch(/ليلى|Mansour/);
});

test("what the user has written in Word is named when a moved and longer text becomes another document", async () => {
  const { at, write, run } = desk();
  write("a.md", STORY);
  await run(makeWordDocument, "a.md a.docx");
  write("q.json", [{ on: "Wages", text: "Is that right?" }]);
  await run(commentDocument, "a.docx q.json a.docx --author Bo");
  const zip = await JSZip.loadAsync(readFileSync(at("a.docx")));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  const typed = "<w:p><w:r><w:t>It is closed on Mondays.</w:t></w:r></w:p>";
  // The lookahead lets the match begin only at the last plain paragraph start before "She will",
  // and `$&` puts the matched text back behind the new paragraph.
  zip.file("word/document.xml", xml.replace(/<w:p>(?:(?!<w:p>).)*She will/s, `${typed}$&`));
  writeFileSync(at("a.docx"), await zip.generateAsync({ type: "nodebuffer" }));
  // The comparison needs only the marks in the note, so it has to work without the source.
  rmSync(at("a.md"));
  write("b.md", `${STORY}\n## Menu\n\nNoodles. Rice. Soup.\n`);
  // The new sentence stands between two parts that were neighbours before, the row of wages and
  // "She will open another one." The new text has both, so the sentence counts as lost. The
  // comment isn't listed, because comments are left out when the file is read.
  expect((await run(makeWordDocument, "b.md b.docx")).changedSince.files).toEqual({
    [at("a.docx")]: { lost: ["It is closed on Mondays."], back: [] },
  });
});

test("a corrected copy counts for its original, also after it was moved", async () => {
  const { at, write, run, change } = desk();
  write("a.md", STORY);
  await run(makeWordDocument, "a.md .tovix-work/draft.docx");
  // No note has this new name, so the origin must be found by the digest of the content. The same
  // holds for c.docx below.
  renameSync(at(".tovix-work/draft.docx"), at("a.docx"));
  await change("a.docx", { another: "a second" }, "b.docx");
  renameSync(at("b.docx"), at("c.docx"));
  await change("c.docx", { [QUOTE]: "" });
  const { files } = (await run(makeWordDocument, "a.md new.docx")).changedSince;
  // The draft and b.docx have notes too, but no longer exist under those names.
  expect(files).toEqual({
    [at("c.docx")]: { lost: ["She will open a second one."], back: [QUOTE, "She will open another one."] },
  });
});

test("a file that takes the name of a deleted one is no longer said to come from that one's text", async () => {
  const { at, write, run, change } = desk();
  write("a.md", STORY);
  await run(makeWordDocument, "a.md a.docx");
  await run(makeWordDocument, "a.md older.docx");
  // As if it were the user's.
  rmSync(at(".tovix-work/made/origins"), { recursive: true });
  // This leaves a note for a.docx that outlasts the file, which is deleted next.
  await run(makeWordDocument, "a.md a.docx");
  rmSync(at("a.docx"));
  expect(await change("older.docx", { another: "a second" }, "a.docx")).toMatchObject({ ok: true });
  // Had passOriginOn left the old note in place, it would still name a.md, which is untouched and
  // has "Zhou".
  expect(await change("a.docx", { Zhou: "She" })).not.toHaveProperty("textToCorrect");
});

test("a copy without the names is no news for a picture or a chapter that is put into the original", async () => {
  const { at, write, run, change } = desk();
  write("a.md", `By Lin\n\n${STORY}`);
  await run(makeWordDocument, "a.md a.docx");
  await change("a.docx", { "By Lin": "By", Zhou: "She" }, "blind.docx");
  write("b.md", "---\nafter: She will open another one.\n---\nIt has no name yet.");
  // The names missing from blind.docx still stand in the form, a.docx, so they aren't told as
  // back. What blind.docx has instead is missing from the form already, so it isn't told as lost.
  expect(await run(makeWordDocument, "b.md a.docx --template a.docx")).not.toHaveProperty("changedSince");
  // The text itself is older than what stands in the file.
  await change("a.docx", { [QUOTE]: "", another: "a second" });
  // Here the form itself was corrected. It no longer has the quote, so the form can't excuse its
  // return.
  expect((await run(makeWordDocument, "a.md b.docx --template a.docx")).changedSince.files).toEqual({
    [at("a.docx")]: { lost: ["She will open a second one."], back: [QUOTE, "She will open another one."] },
  });
});

test("a workbook tells what was changed in the one made from its data before", async () => {
  const { at, write, run } = desk();
  const rows = [
    ["Rent", 5],
    ["Power", 7],
    ["Water", 2],
  ];
  write("w.json", { sheets: [{ name: "S", columns: [{ header: "Item" }, { header: "Sum" }], rows }] });
  await run(makeWorkbook, "w.json w.xlsx");
  write("c.json", { "S!B2": 6, "S!D1": { chart: "column", of: "A1:B4", title: "Sums" } });
  await run(setCells, "w.xlsx c.json");
  // The chart put in at D1 isn't listed, since partsOf skips charts.
  expect((await run(makeWorkbook, "w.json v2.xlsx")).changedSince.files).toEqual({
    [at("w.xlsx")]: { lost: ["Rent | 6"], back: ["Rent | 5"] },
  });
});

test("neither another letter or quiz of the same kind nor another text of that name is taken for a version", async () => {
  const { at, write, run, change } = desk();
  const letter = (name: string, sum: string) =>
    `Dear ${name},\n\nYour offer is below.\n\nThe price is ${sum}.\n\nIt holds for a month.\n\nBest regards`;
  write("a.md", letter("Ms Ito", "400 €"));
  await run(makeWordDocument, "a.md ito.docx");
  await change("ito.docx", { "400 €": "380 €", "Ms Ito": "Dr Ito" });
  write("a.md", letter("Mr Bo", "900 €"));
  // The letters share three of five sentences, enough to be related (3 * 3 >= 5). Still there is
  // no news: where the first letter was changed, the new one has neither its old words nor its new
  // ones.
  expect(await run(makeWordDocument, "a.md bo.docx")).toEqual({ ok: true, output: at("bo.docx"), words: 19 });
  const quiz = (...questions: string[]) =>
    ["Physics", ...questions.map((one, index) => `## Question ${index + 1}\n\n${one}`)].join("\n\n");
  write("q.md", quiz("What is dew?", "Why is the sky blue?", "What is a lens?"));
  await run(makeWordDocument, "q.md monday.docx");
  await change("monday.docx", { Physics: "Physics\nMonday, room 4" });
  write("q.md", quiz("Who was Newton?", "How fast is light?", "Where is north?"));
  // The numbered titles are left out of the count, so only "Physics" is shared by four parts each,
  // and 1 * 3 < 4. With them it would be 4 * 3 >= 7, and "Monday, room 4" would be told as lost.
  expect(await run(makeWordDocument, "q.md friday.docx")).not.toHaveProperty("changedSince");
  write("b.md", "Milk\n\nBread\n\nEggs");
  await run(makeWordDocument, "b.md list.docx");
  // The note for bo.docx still has the marks of the letter, while the file now holds the shopping
  // list. It shares no part with them, so laterChanges passes over it instead of telling the whole
  // letter as back.
  copyFileSync(at("list.docx"), at("bo.docx"));
  expect(await run(makePdf, "a.md bo.pdf")).not.toHaveProperty("changedSince");
});
