/*
 * Checks that a table of contents, and an index, keep up with the text when a Word file is made or
 * its wording replaced. The tests write Markdown into a scratch folder, run the commands, and read
 * styles, lines and field marks from the saved file. Page numbers are compared with a real PDF
 * where LibreOffice is there; elsewhere the tests look for the mark that has Word renew the field
 * and for the note to the user.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

const MAIN = "word/document.xml";

/**
 * Sets up a folder with a.md, which asks for a table of contents, and gives the helpers that share
 * it. Commands get an empty environment unless a test passes one.
 */
function desk(text: string) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), `---\ncontents: Contents\n---\n${text}`);
  const open = (name: string) => OfficePackage.open(readFileSync(path.join(cwd, name)), name);
  return {
    cwd,
    open,
    run: async (command: Command, line: string, env = {}) =>
      JSON.parse((await runCommand(command, { cwd, args: line.split(" "), env })).stdout),
    /** Each with the name of its style. */
    async lines(name: string) {
      const shown = elementsIn(await (await open(name)).part(MAIN), "p").map((paragraph) => {
        const [style] = elementsIn(paragraph, "pStyle").map((one) => one.getAttribute("w:val"));
        // A tab counts only inside a run. The same element in the format of a paragraph sets a tab
        // stop and is no character.
        const texts = elementsIn(paragraph, "*").map(({ localName, parentNode, textContent }) =>
          localName === "t" ? textContent : localName === "tab" && parentNode?.localName === "r" ? "\t" : "",
        );
        return `${style ?? ""} ${texts.join("")}`;
      });
      return shown.filter((line) => /^(?:TOC|Heading)/.test(line));
    },
  };
}

test.skipIf(lacksPrograms("soffice"))(
  "a new table of contents has the pages on which its chapters stand (needs LibreOffice)",
  async () => {
    // Each table has 15 rows with its head, so nine chapters make 135 rows. They cannot stand on
    // one page, and the page numbers have to differ.
    const table = `| Year | What |\n|---|---|\n${"| 1801 | A bridge |\n".repeat(14)}`;
    const chapters = Array.from({ length: 9 }, (_, index) => `# Part ${index + 1}\n\nStone.\n\n${table}`);
    const { cwd, run, lines } = desk(chapters.join("\n"));
    // The environment of the process is passed on, and no note may come back: the pages are known
    // and Word need not count them.
    expect(await run(makeWordDocument, "a.md a.docx", process.env)).not.toHaveProperty("note");
    await run(convertDocument, "a.docx a.pdf", process.env);
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const found: string[] = [];
    for (let page = 1; page <= document.numPages; page += 1) {
      // The words "Part 1" stand in the contents as well as over the chapter. The height above 12
      // picks the larger type of the heading.
      const { items } = await (await document.getPage(page)).getTextContent();
      for (const item of items)
        if ("str" in item && /^Part \d$/.test(item.str.trim()) && item.height > 12)
          found.push(`TOC1 ${item.str.trim()}\t${page}`);
    }
    expect(found).toHaveLength(9);
    // The contents stand before the chapters, so the first nine lines are theirs, in the order in
    // which the PDF gave the headings.
    expect((await lines("a.docx")).slice(0, 9)).toEqual(found);
  },
);

test("where nobody can tell the pages of a new text, Word is to count them, and the user is told", async () => {
  const { run, open } = desk("# Land\n\nGreen.");
  const answer = await run(makeWordDocument, "a.md a.docx");
  expect(answer).toMatchObject({ note: expect.stringContaining("tell the user to agree") });
  const marks = elementsIn(await (await open("a.docx")).part(MAIN), "fldChar");
  // The first field mark of the text begins the table of contents, and w:dirty on it asks Word to
  // renew the field.
  expect(marks[0]?.getAttribute("w:dirty")).toBe("true");
});

// Each row has the old heading, the words put in its place, and the headings expected afterwards.
// In some rows a sentence stands between the two, or the old heading changes its name as well.
test.each([
  ["2 People", "2 Flood\n3 People", ["2 Flood", "3 People"]],
  ["2 People", "2 Flood\nIt rose.\n3 Peoples", ["2 Flood", "3 Peoples"]],
  ["第二章　人", "第二章　大水\n第三章　人", ["第二章　大水", "第三章　人"]],
  ["第二章　人", "第二章　大水\n水来了。\n第三章　人物", ["第二章　大水", "第三章　人物"]],
])("a chapter that is put before %s has a line of its own in the contents: %j", async (old, words, now) => {
  // The old heading stands in three places: in the contents, over its chapter, and in a sentence
  // that refers to it.
  const { cwd, run, lines, open } = desk(`# 1 Land\n\nGreen.\n\n# ${old}\n\nThey came. See ${old}.`);
  await run(makeWordDocument, "a.md a.docx");
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ [old]: words }));
  // Both rounds start from the same a.docx, so the tracked one does not build on the plain one.
  for (const options of ["", " --track Ann"]) {
    expect(await run(replaceText, `a.docx c.json b.docx${options}`)).toMatchObject({ ok: true });
    const all = ["1 Land", ...now];
    // A new line takes over the page of the line beside it for now, so all show page 1.
    expect(await lines("b.docx")).toEqual([
      ...all.map((line) => `TOC1 ${line}\t1`),
      ...all.map((line) => `Heading1 ${line}`),
    ]);
    // A sentence that names the chapter has no room for another one.
    expect((await (await open("b.docx")).part(MAIN)).documentElement?.textContent).toContain(`See ${old}.`);
  }
});

test("a table of contents whose lines have no links follows its headings too", async () => {
  const { cwd, run, lines, open } = desk("# 1 Land\n\nGreen.\n\n# 2 People\n\nThey came.");
  await run(makeWordDocument, "a.md a.docx");
  const file = await open("a.docx");
  // Spans a whole PAGEREF field from its first mark to its last and catches the text run with the
  // page, which alone is put back.
  const linked = /<w:fldChar [^>]*><w:instrText[^>]*>PAGEREF.*?(<w:t [^>]*>1<\/w:t>)<w:fldChar [^>]*>/g;
  const text = (await file.text(MAIN)).replace(/<\/?w:hyperlink[^>]*>/g, "").replace(linked, "$1");
  // Makes sure that the pattern matched. Otherwise the test would go on with lines that still name
  // their headings by a field.
  expect(text).not.toContain("PAGEREF");
  file.write(MAIN, text);
  writeFileSync(path.join(cwd, "b.docx"), await file.save());
  writeFileSync(
    path.join(cwd, "c.json"),
    JSON.stringify({ "1 Land": "1 Sea", "2 People": "2 Flood\n3 People" }),
  );
  const { note } = await run(replaceText, "b.docx c.json d.docx");
  expect(note).toContain("tell the user to agree");
  const all = ["1 Sea", "2 Flood", "3 People"];
  expect(await lines("d.docx")).toEqual([
    ...all.map((line) => `TOC1 ${line}\t1`),
    ...all.map((line) => `Heading1 ${line}`),
  ]);
});

test.skipIf(lacksPrograms("soffice"))(
  "an index is renewed once the text has changed, and a PDF tells that it may be old (needs LibreOffice)",
  async () => {
    const { cwd, run, open } = desk("# Land\n\nHarris came.\n\nINDEX");
    await run(makeWordDocument, "a.md a.docx");
    const file = await open("a.docx");
    // The second argument is what stands between the code and the end of the field. An XE entry
    // shows nothing and so has neither a result nor the mark before one.
    const field = (code: string, shown: string) =>
      `<w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText xml:space="preserve"> ${code} </w:instrText></w:r>${shown}<w:r><w:fldChar w:fldCharType="end"/></w:r>`;
    const shown = '<w:r><w:fldChar w:fldCharType="separate"/></w:r><w:r><w:t>Harris, 3</w:t></w:r>';
    const text = (await file.text(MAIN))
      .replace(/(?=<w:r><w:t[^>]*>Harris came)/, field('XE "Harris"', ""))
      .replace(/<w:r><w:t[^>]*>INDEX<\/w:t><\/w:r>/, field("INDEX \\c 2", shown));
    file.write(MAIN, text);
    writeFileSync(path.join(cwd, "b.docx"), await file.save());
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "Harris came.": "Harris came late." }));
    // No heading changes here. The altered sentence alone is enough for the index to need
    // renewing.
    const answer = await run(replaceText, "b.docx c.json d.docx");
    expect(answer).toMatchObject({ note: expect.stringContaining("an index") });
    // The mark has to sit on the field that holds INDEX, right before its code, and not just
    // somewhere in the text.
    expect(await (await open("d.docx")).text(MAIN)).toMatch(
      /w:dirty="true"\/><\/w:r><w:r><w:instrText[^>]*> INDEX/,
    );
    // The conversion has to tell that the PDF shows the page numbers of the index as they were
    // saved.
    const { pagesToCheck } = await run(convertDocument, "d.docx d.pdf", process.env);
    expect(pagesToCheck).toContain("The index has the page numbers that were saved");
  },
);
