/*
 * Checks how findSources tells that a file was made of something that has changed since. The PDFs
 * of the table have no note of their making, so they are held against documents of the same name
 * by time and words. The last test runs the office commands, whose notes lead from a Word file to
 * its source by digest.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import type { Command } from "../../skill-scripts/base/index.ts";
import { runCommand } from "../../skill-scripts/base/testing/index.ts";
import { replaceText } from "../../skill-scripts/office/templates/replace-text.ts";
import { commentDocument } from "../../skill-scripts/office/word/comments.ts";
import { makeWordDocument } from "../../skill-scripts/office/word/make-document.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { findSources, readPagesWith } from "./index.ts";

const ASKS = "The club asks for 4,500 € for a new court.";
const HELP = "Members will help with the groundwork.";
const HOURS = "The light goes out at 9 pm.";
const LETTER = [ASKS, HELP, HOURS].join("\n");
const PRINTED = `${LETTER}\nApplication 1 / 1`;
/**
 * compareWords drops the digits of a printed line before it looks for it in the document, so this
 * footer matches “Application 1 / 1”.
 */
const FOOTER = "\nApplication /";

// The files of a row go from oldest to newest, and a row without a source expects nothing
// outdated. In the first row the document has no new word but lacks the line about help, so it
// isn't the same, and with 0 new words it counts as reworded. In the list of recipients each word
// is new, and twice their number is not below their number, so it is taken for something else.
it.each<{ what: string; files: readonly (readonly [name: string, text: string])[]; source?: string }>([
  {
    what: "from which a sentence was taken since",
    files: [
      ["a.pdf", PRINTED],
      ["a.docx", `${ASKS}\n${HOURS}${FOOTER}`],
    ],
    source: "a.docx",
  },
  {
    what: "in which only a figure is another one, in a folder beside it",
    files: [
      ["pdf/a.pdf", PRINTED],
      ["letters/a.docx", LETTER.replace("9", "8") + FOOTER],
    ],
    source: "a.docx",
  },
  {
    what: "that was corrected among drafts",
    files: [
      ["a.docx", "{{sum}}"],
      [".tovix-work/1/a.pdf", PRINTED],
      [".tovix-work/1/a.docx", ASKS + FOOTER],
    ],
    source: "a.docx",
  },
  {
    what: "that can't be compared with a scan",
    files: [
      ["a.pdf", ""],
      ["a.docx", LETTER],
    ],
    source: "a.docx",
  },
  {
    what: "that was only saved again",
    files: [
      ["a.pdf", PRINTED],
      ["a.docx", LETTER + FOOTER],
    ],
  },
  {
    what: "that is older",
    files: [
      ["a.docx", `${ASKS}\n${HOURS}`],
      ["a.pdf", PRINTED],
    ],
  },
  {
    what: "that is the list of its recipients",
    files: [
      ["a.pdf", PRINTED],
      ["a.xlsx", "Ann\nBo\nCy\nDi"],
    ],
  },
  {
    what: "that is the next month's",
    files: [
      ["May/a.docx", LETTER + FOOTER],
      ["May/a.pdf", PRINTED],
      ["June/a.docx", LETTER.replace("9", "8")],
    ],
  },
  {
    what: "that is another letter",
    files: [
      ["a.pdf", PRINTED],
      ["b.docx", `${ASKS}\n${HOURS}`],
    ],
  },
])("whoever made a PDF, it is held against a document $what", async ({ files, source }) => {
  const workspace = path.join(dataFolderForTest(), "work");
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  for (const [index, [name, text]] of files.entries()) {
    const file = path.join(workspace, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
    // One second apart, since only a document with a later time than the PDF can make it outdated,
    // and files written in a row may share a time.
    utimesSync(file, 1000 + index, 1000 + index);
  }
  const [pdf = ""] = files.flatMap(([name]) => (name.endsWith(".pdf") ? path.join(workspace, name) : []));
  expect((await findSources([pdf], workspace)).outdated).toEqual(source ? [{ name: "a.pdf", source }] : []);
});

it("a clean version lacks new words of the marked one, and nothing where only a comment was taken out", async () => {
  const cwd = folderForTest();
  // Splits at each space, so no name or value in these lines may contain one.
  const run = (command: Command, line: string) => runCommand(command, { cwd, args: line.split(" ") });
  const at = (name: string) => path.join(cwd, name);
  const write = (name: string, value: unknown) => writeFileSync(at(name), JSON.stringify(value));
  writeFileSync(at("a.md"), HELP);
  write("new.json", [{ on: "groundwork", text: "Really?" }]);
  write("out.json", [{ comment: 0, removed: true }]);
  write("none.json", {});
  write("words.json", { groundwork: "roof" });
  await run(makeWordDocument, "a.md marked.docx");
  await run(commentDocument, "marked.docx new.json marked.docx --author Ann");
  await run(replaceText, "marked.docx none.json clean.docx --final");
  const outdated = async () => (await findSources([at("clean.docx")], cwd)).outdated;
  // This gives marked.docx another digest, but withOtherComments finds the way back to the state
  // that clean.docx was made of.
  await run(commentDocument, "marked.docx out.json marked.docx");
  expect(await outdated()).toEqual([]);
  // From new words no such way leads back, so the source counts as changed.
  await run(replaceText, "marked.docx words.json marked.docx");
  expect(await outdated()).toEqual([{ name: "clean.docx", source: "marked.docx" }]);
});
