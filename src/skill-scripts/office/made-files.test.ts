/*
 * Checks when the office commands may write over a document that already exists, and what they
 * report when they do. Each test gets its own scratch folder from desk(), makes a document from a
 * text source, alters the document or what is known about it, and runs a command on the same name
 * again. A refusal comes back as JSON with an error code, and its undone part lists the lines that
 * would be lost and those that would come back. The steps within a test depend on their order,
 * because a refusal counts as having told the caller: repeating a command refused with
 * UNDOES_CHANGES or ANOTHERS_WORK goes through, while CHANGED_SINCE is refused again.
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
import ExcelJS from "exceljs";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Command } from "../base/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../base/testing/index.ts";
import { convertDocument } from "./convert-document.ts";
import { lockOf, noteWritten } from "./made-files.ts";
import { editPdf } from "./pdf/edit-pdf.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { recalculate } from "./sheets/recalculate.ts";
import { setCells } from "./sheets/set-cells.ts";
import { makePresentation } from "./slides/make-presentation.ts";
import { replaceText } from "./templates/replace-text.ts";
import { commentDocument } from "./word/comments.ts";
import { makeWordDocument } from "./word/make-document.ts";

/**
 * Strings are written as they are and anything else as JSON, so one map can hold both Markdown
 * sources and replacement lists. Names may contain a subfolder only if that folder exists, since
 * write() creates none.
 */
function desk(files: Record<string, unknown>) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const write = (name: string, content: unknown) =>
    writeFileSync(at(name), typeof content === "string" ? content : JSON.stringify(content));
  for (const [name, content] of Object.entries(files)) write(name, content);
  mkdirSync(at(".tovix-work"));
  // The line is cut at single spaces, so no file name or argument in it may contain one. Refusals
  // are parsed from stdout just like successes, so a command that printed no JSON would fail the
  // test here.
  const run = async (command: Command, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  return { at, run, write };
}

/**
 * A table row is reported as its cells joined by a bar, so TABLE("5") yields the line "Roof | 5"
 * that the undone lists below expect.
 */
const TABLE = (sum: string) => `| Work | Sum |\n|---|---|\n| Roof | ${sum} |\n| Door | 7 |`;
const STORY = (day: string, more = "") =>
  `# Baths\n\nAsbestos was found on ${day}.\n\n${TABLE("5")}\n${more}`;

test("a document that was only moved or renamed can be made anew there, and a copy is the user's", async () => {
  const { at, run, write } = desk({ "a.md": STORY("2 May") });
  await run(makeWordDocument, "a.md a.docx");
  copyFileSync(at("a.docx"), at("copy.docx"));
  // The copy has the same bytes as a.docx, which still stands beside it, so equal content is not
  // enough for a file to count as made by the command.
  expect(await run(makeWordDocument, "a.md copy.docx")).toMatchObject({ error: "CHANGED_SINCE" });
  // A version that was brought back is a new file, and the copy gets the number of the one before it.
  await run(makeWordDocument, "a.md c.docx");
  copyFileSync(at("c.docx"), at("version.docx"));
  // Renaming over c.docx frees the inode of the file first made there, and a file system may hand
  // that number to the next new file, copy2.docx. The copy must still be refused, so the number
  // alone can't prove which file it is.
  renameSync(at("version.docx"), at("c.docx"));
  copyFileSync(at("c.docx"), at("copy2.docx"));
  expect(await run(makeWordDocument, "a.md copy2.docx")).toMatchObject({ error: "CHANGED_SINCE" });
  mkdirSync(at("school"));
  // The rename keeps the file itself, so what is known of a.docx has to be found under the new
  // folder and name. If it were not, the making below would answer CHANGED_SINCE instead of
  // UNDOES_CHANGES.
  renameSync(at("a.docx"), at("school/b.docx"));
  write("c.json", { "2 May": "12 May" });
  await run(replaceText, "school/b.docx c.json school/b.docx");
  // What was corrected there counts too.
  expect(await run(makeWordDocument, "a.md school/b.docx")).toMatchObject({ error: "UNDOES_CHANGES" });
  // The text now holds the corrected date, so making the document again takes nothing away and
  // passes without a question.
  write("a.md", STORY("12 May"));
  expect(await run(makeWordDocument, "a.md school/b.docx")).toMatchObject({ ok: true });
  // It may take the place of another one.
  write("c.json", { "12 May": "13 May" });
  await run(replaceText, "school/b.docx c.json d.docx");
  renameSync(at("d.docx"), at("school/b.docx"));
  write("a.md", STORY("13 May"));
  expect(await run(makeWordDocument, "a.md school/b.docx")).toMatchObject({ ok: true });
});

test("a correction in a document is not lost when that is made again from its text", async () => {
  const { at, run, write } = desk({
    "a.md": STORY("2 May"),
    "c.json": { "2 May": "12 May", "5": "7" },
    "q.json": [{ on: "Asbestos", text: "Who says so?" }],
  });
  const make = () => run(makeWordDocument, "a.md a.docx");
  await make();
  write("a.md", STORY("2 May", "\nIt closed."));
  // The count is 1 for the heading, 6 for the sentence, 6 for the table cells and 2 for "It
  // closed.", which gives 15. Being an exact match, this also proves that no undone part is
  // reported for a change that came from the text alone.
  expect(await make()).toEqual({ ok: true, output: at("a.docx"), words: 15 });
  await run(replaceText, "a.docx c.json a.docx");
  await run(commentDocument, "a.docx q.json a.docx --author Bo");
  const corrected = readFileSync(at("a.docx"));
  write("a.md", STORY("2 May", "\nIt closed. It opens in June."));
  // Only the corrections made in the file are listed. The paragraph "It closed." also disappears
  // and a longer one replaces it, but that change comes from the text, so it is in neither list.
  const undone = {
    lost: ["Who says so?", "Asbestos was found on 12 May.", "Roof | 7"],
    back: ["Asbestos was found on 2 May.", "Roof | 5"],
  };
  const refused = await make();
  expect(refused).toMatchObject({ error: "UNDOES_CHANGES", message: expect.stringContaining("your text") });
  // Both sides are sorted, so the order of lines within a list is free. The lists themselves are
  // compared by position, so lost has to come before back in the answer.
  expect(Object.values(refused.undone).map((lines) => (lines as string[]).toSorted())).toEqual(
    Object.values(undone).map((lines) => lines.toSorted()),
  );
  // A refusal must leave the document byte for byte as it was.
  expect(readFileSync(at("a.docx"))).toEqual(corrected);
  // What the text has now is in the document, and the comment goes knowingly.
  write("a.md", STORY("12 May", "\nIt closed. It opens in June.").replace("5", "7"));
  expect(await make()).toEqual({
    ok: true,
    output: at("a.docx"),
    words: expect.any(Number),
    undone: { lost: ["Who says so?"], back: [] },
  });
  expect(await make()).toEqual({ ok: true, output: at("a.docx"), words: expect.any(Number) });
});

test("an earlier version that was put back is not replaced unsaid by what its text has had since", async () => {
  const { at, run, write } = desk({});
  const make = (text: string) => {
    write("a.md", text);
    return run(makeWordDocument, "a.md a.docx");
  };
  await make("Pay in three parts.\n\n3 January");
  // The copy has to be taken before the second making, so that it holds "three parts" while the
  // latest text on record says "four parts".
  copyFileSync(at("a.docx"), at("earlier.docx"));
  await make("Pay in four parts.\n\n3 January");
  renameSync(at("earlier.docx"), at("a.docx"));
  // The date is in neither list: "3 January" stands in the file and in the text used last, so
  // turning it into 4 January is the text's own change. The number of parts differs between those
  // two, so it is reported.
  expect(await make("Pay in four parts.\n\n4 January")).toMatchObject({
    error: "UNDOES_CHANGES",
    undone: { lost: ["Pay in three parts."], back: ["Pay in four parts."] },
  });
  const made = { ok: true, output: at("a.docx"), words: 6 };
  // The text agrees with the restored file about the three parts, so nothing is undone. This
  // making brings file and record together again, which is why "two parts" passes on the next
  // line.
  expect(await make("Pay in three parts.\n\n4 January")).toEqual(made);
  expect(await make("Pay in two parts.\n\n4 January")).toEqual(made);
});

test("a sentence that was changed in the file itself can be changed once more by way of a copy", async () => {
  const { at, run } = desk({
    "a.md": "We ban anchors. Fish come back.",
    "ban.json": { "ban anchors": "banned anchors" },
    "fish.json": { "Fish come": "All fish come" },
    "ours.json": { "We banned anchors": "Our bay has banned anchors" },
    "back.json": { "come back": "came back" },
    "all.json": { "All fish": "Most fish" },
  });
  // The order matters here: old.docx is taken while the text still says "We ban anchors", and
  // b.docx only after a.docx says "We banned anchors".
  await run(makeWordDocument, "a.md a.docx");
  await run(replaceText, "a.docx fish.json old.docx");
  await run(replaceText, "a.docx ban.json a.docx");
  await run(replaceText, "a.docx fish.json b.docx");
  await run(replaceText, "b.docx ours.json b.docx");
  // b.docx comes from a.docx with its correction, so "Our bay has banned anchors. All fish came
  // back." builds on that change and may replace it, although the sentence "We banned anchors."
  // itself disappears.
  expect(await run(replaceText, "b.docx back.json a.docx")).toMatchObject({ ok: true, output: at("a.docx") });
  // The text is without those changes, and so is a copy from before them.
  const undoing = { error: "UNDOES_CHANGES" };
  expect(await run(makeWordDocument, "a.md a.docx")).toMatchObject(undoing);
  await run(replaceText, "a.docx all.json a.docx");
  // old.docx would bring back "We ban anchors.", from before both later wordings of that sentence,
  // so here the same kind of replacement is refused.
  expect(await run(replaceText, "old.docx back.json a.docx")).toMatchObject(undoing);
});

test("two conversations that give their documents one name hear of each other before one is replaced", async () => {
  const { at, write } = desk({ "a.md": "By May." });
  // Both conversations share the folder and the source a.md, which is rewritten before each run.
  // Only the session ID in the environment tells them apart.
  const makeFor = async (conversation: string, text: string) => {
    write("a.md", text);
    const env = { TOVIX_SESSION_ID: conversation };
    const { stdout } = await runCommand(makeWordDocument, { cwd: at(""), env, args: ["a.md", "v2.docx"] });
    return JSON.parse(stdout);
  };
  expect(await makeFor("one", "By May.")).toMatchObject({ ok: true });
  const first = readFileSync(at("v2.docx"));
  const refused = { error: "ANOTHERS_WORK", message: expect.stringContaining("Name another file") };
  expect(await makeFor("two", "By June.")).toMatchObject(refused);
  expect(readFileSync(at("v2.docx"))).toEqual(first);
  // The owner may replace its own file at once. That makes a new version the other conversation
  // has not heard of, so its earlier refusal no longer counts: it is refused once more below, and
  // only the repeat directly after that goes through.
  expect(await makeFor("one", "By May, at noon.")).toMatchObject({ ok: true });
  expect(await makeFor("two", "By June.")).toMatchObject(refused);
  expect(await makeFor("two", "By June.")).toMatchObject({ ok: true });
  // The file now belongs to conversation two, so the first one has to be told in its turn.
  expect(await makeFor("one", "By July.")).toMatchObject(refused);
});

test.skipIf(lacksPrograms("soffice"))(
  "the PDF of a letter is made anew at once, whichever conversation has made it",
  async () => {
    const { at, run } = desk({ "a.md": "By May.", "b.md": "Other", "c.json": { May: "June" } });
    for (const name of ["a", "b"]) await run(makeWordDocument, `${name}.md ${name}.docx`);
    const convertFor = async (conversation: string, source: string) => {
      const env = { ...process.env, TOVIX_SESSION_ID: conversation };
      const { stdout } = await runCommand(convertDocument, { cwd: at(""), env, args: [source, "a.pdf"] });
      return JSON.parse(stdout);
    };
    expect(await convertFor("one", "a.docx")).toMatchObject({ ok: true });
    // The letter changes between the two conversions, so the second PDF differs from the first. It
    // still passes because it comes from the same source, whereas b.docx under the same PDF name
    // is refused.
    await run(replaceText, "a.docx c.json a.docx");
    expect(await convertFor("two", "a.docx")).toMatchObject({ ok: true });
    expect(await convertFor("three", "b.docx")).toMatchObject({ error: "ANOTHERS_WORK" });
  },
);

test("a file in another workspace can be changed where only its own folder may be written", async () => {
  const { at, run, write } = desk({ "a.md": "By May.", "june.json": { May: "June" } });
  vi.spyOn(process, "cwd").mockReturnValue(at(""));
  // The hook also runs when the test fails, so the replaced process.cwd can't leak into the tests
  // that follow.
  onTestFinished(() => void vi.restoreAllMocks());
  mkdirSync(at("theirs/contracts"), { recursive: true });
  // A plain file takes the name of the notes folder, so nothing can be created beneath it,
  // whatever rights the user running the tests has. The last check still finds the correction, so
  // the record must not depend on that folder.
  write("theirs/.tovix-work", "takes no notes");
  const file = "theirs/contracts/a.docx";
  await run(makeWordDocument, `a.md ${file}`);
  expect(await run(replaceText, `${file} june.json ${file}`)).toMatchObject({ ok: true, output: at(file) });
  expect(await run(makeWordDocument, `a.md ${file}`)).toMatchObject({ undone: { lost: ["By June."] } });
});

test("a damaged note on how a document was made costs one question, and the document can be made again", async () => {
  const { at, run, write } = desk({ "a.md": "By May." });
  await run(makeWordDocument, "a.md a.docx");
  const notes = at(".tovix-work/made");
  const [note = ""] = readdirSync(notes).filter((name) => name.endsWith(".json"));
  // The JSON breaks off in the middle of a string, so parsing it fails. If no note had been found,
  // the empty default name would point at the folder itself and this write would throw.
  writeFileSync(path.join(notes, note), '{"made":["');
  write("a.md", "By June.");
  // Without a readable record, nothing shows that "By May." came from the text, so it counts as
  // lost. The list back stays empty because no earlier text is known that could return.
  expect(await run(makeWordDocument, "a.md a.docx")).toMatchObject({
    error: "UNDOES_CHANGES",
    undone: { lost: ["By May."], back: [] },
  });
  expect(await run(makeWordDocument, "a.md a.docx")).toMatchObject({ ok: true });
  // The making that went through has left a sound record again, so a plain change of the text
  // costs no question.
  write("a.md", "By July.");
  expect(await run(makeWordDocument, "a.md a.docx")).toEqual({ ok: true, output: at("a.docx"), words: 2 });
});

/**
 * Row 1 holds the headers and Rent is always the first data row, so its amount is in cell B2,
 * which the tests below change or colour.
 */
const SHEET = (...rows: unknown[][]) => ({
  sheets: [
    {
      name: "S",
      columns: [{ header: "Item" }, { header: "Sum", total: "sum" }],
      rows: [["Rent", 5], ...rows],
    },
  ],
});

test.each<{
  what: string;
  make: [Command, string];
  change: [Command, string];
  files: Record<string, unknown>;
  undone: object;
}>([
  {
    what: "a workbook with a changed cell",
    make: [makeWorkbook, "text.json made.xlsx"],
    change: [setCells, "made.xlsx change.json"],
    files: { "text.json": SHEET(["Power", 7]), "change.json": { "S!B2": 6 } },
    undone: { lost: ["Rent | 6"], back: ["Rent | 5"] },
  },
  {
    what: "slides with another wording",
    make: [makePresentation, "text.json made.pptx"],
    change: [replaceText, "made.pptx change.json made.pptx"],
    files: {
      "text.json": { slides: [{ title: "Rent rises", bullets: ["By May"] }] },
      "change.json": { May: "June" },
    },
    undone: { lost: ["By June"], back: ["By May"] },
  },
])("nor are those in $what", async ({ make, change, files, undone }) => {
  const { run } = desk(files);
  await run(...make);
  // Making twice from an unchanged source comes first, to show that the lists further down result
  // from the change and not from the repetition.
  expect(await run(...make)).not.toHaveProperty("undone");
  await run(...change);
  expect(await run(...make)).toMatchObject({ ok: false, undone });
  // The same command passes the second time, yet it still has to say what it has undone.
  expect(await run(...make)).toMatchObject({ ok: true, undone });
});

test("a workbook that the user saves while it is made anew stays, also where they only coloured a cell", async () => {
  const { at, run } = desk({ "w.json": SHEET(["Power", 7]) });
  const make = () => run(makeWorkbook, "w.json w.xlsx");
  await make();
  const opened = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  const lock = lockOf(at("w.xlsx"));
  // Creating the lock file by hand holds back the making at the point where it would put its
  // result in place. That leaves a gap in which the user's save can happen.
  writeFileSync(lock, "");
  // This must not be awaited yet, as the lock is removed only further down. The .part file polled
  // for next shows that the new workbook is being written beside the old one.
  const again = make();
  await expect.poll(() => readdirSync(at("")).some((name) => name.endsWith(".part"))).toBe(true);
  const paid = opened.getWorksheet("S")?.getCell("B2");
  // A fill changes no line of text, so comparing the lines of both versions would find nothing to
  // report. The save has to be noticed in another way.
  if (paid) paid.fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } };
  await opened.xlsx.writeFile(at("w.xlsx"));
  const saved = readFileSync(at("w.xlsx"));
  rmSync(lock);
  const refused = { error: "CHANGED_SINCE", message: expect.stringContaining("Name another file") };
  expect(await again).toMatchObject(refused);
  // Unlike a refusal that lists undone lines, this one does not lapse when the command is
  // repeated.
  expect(await make()).toMatchObject(refused);
  expect(readFileSync(at("w.xlsx"))).toEqual(saved);
});

test("a chart that was drawn last costs no question, and the pages of a PDF that were moved to its name do", async () => {
  const { at, run } = desk({
    "w.json": SHEET(["Power", 7]),
    "chart.json": { "S!D1": { chart: "column", of: "A1:B3", title: "Sums" } },
    "a.md": "# Plan\n\n<!-- pagebreak -->\n\nSecret",
  });
  // The first round expects no undone part, since toEqual treats an undefined property as absent.
  // The second round runs after the chart was added: the workbook is made at once, but the answer
  // names the chart that went.
  for (const undone of [undefined, { lost: ["[chart] Sums"], back: [] }]) {
    expect(await run(makeWorkbook, "w.json w.xlsx")).toEqual({ ok: true, output: at("w.xlsx"), undone });
    await run(setCells, "w.xlsx chart.json");
  }
  await run(makePdf, "a.md a.pdf");
  // The page break puts "Secret" on page 2, and only page 1 is kept. Making the PDF again would
  // bring the removed page back, so it has to ask first.
  await run(editPdf, "pages a.pdf 1 b.pdf");
  renameSync(at("b.pdf"), at("a.pdf"));
  // The guard of the running application notes what the assistant's own commands do to such a file.
  noteWritten(at("a.pdf"), readFileSync(at("a.pdf")));
  expect(await run(makePdf, "a.md a.pdf")).toMatchObject({ error: "UNDOES_CHANGES" });
  expect(await run(makePdf, "a.md a.pdf")).toMatchObject({ ok: true });
});

test("a workbook with times can be made again after its formulas were computed, since nobody has changed it", async () => {
  const workbook = (last: string) => ({
    sheets: [
      {
        name: "S",
        columns: [{ header: "At", format: "datetime" }],
        rows: Array.from({ length: 40 }, (_, minute) => [`2026-09-14 06:${minute + 10}`]).concat([[last]]),
      },
    ],
  });
  const { at, run, write } = desk({
    "a.json": workbook("2026-09-15 07:00"),
    "c.json": { "S!B2": "late" },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  const made = readFileSync(at("a.xlsx"));
  await run(recalculate, "a.xlsx");
  // This makes sure that computing the formulas really rewrote the file; otherwise the making
  // below would prove nothing.
  expect(readFileSync(at("a.xlsx"))).not.toEqual(made);
  write("a.json", workbook("2026-09-15 08:00"));
  expect(await run(makeWorkbook, "a.json a.xlsx")).toEqual({ ok: true, output: at("a.xlsx") });
  // Whoever computes the formulas behind each making has been told of a change that goes, too.
  await run(setCells, "a.xlsx c.json a.xlsx");
  expect(await run(makeWorkbook, "a.json a.xlsx")).toMatchObject({ error: "UNDOES_CHANGES" });
  const refused = readFileSync(at("a.xlsx"));
  await run(recalculate, "a.xlsx");
  expect(readFileSync(at("a.xlsx"))).not.toEqual(refused);
  // The file's bytes have changed since the refusal, but its content has not, so the earlier
  // warning still counts. The empty object only requires that an undone part is present, whatever
  // it lists.
  expect(await run(makeWorkbook, "a.json a.xlsx")).toMatchObject({ ok: true, undone: {} });
});
