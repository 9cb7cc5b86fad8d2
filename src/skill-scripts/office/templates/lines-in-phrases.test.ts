/*
 * Runs whole forms through the real commands: each case is written as Markdown, made into a Word
 * document, filled with its data and read back as plain lines. The cases cover phrases to be
 * changed that overlap a label, or a line to write on, which the same data also fills in.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { fillTemplate } from "./fill-template.ts";
import { paragraphsIn, textOfParagraph } from "./paragraphs.ts";

/** The lines of the filled form, or the code of the refusal. */
async function fill(form: string, data: object): Promise<string[] | string> {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), form);
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify(data));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  // Data may also be a list: the first case has two entries, and the lines of both come back from
  // the one b.docx.
  const { stdout } = await runCommand(fillTemplate, { cwd, args: ["a.docx", "d.json", "b.docx"] });
  const answer = JSON.parse(stdout);
  // A refusal comes back as a bare string, so a case can expect a code where others expect lines.
  if (!answer.ok) return answer.error;
  const file = path.join(cwd, "b.docx");
  const text = await (await OfficePackage.open(readFileSync(file), file)).part("word/document.xml");
  // Empty paragraphs are dropped, so the unanswered cell beside "Class" adds no entry.
  return paragraphsIn(text).map(textOfParagraph).filter(Boolean);
}

// In the last two cases the new wording has no underscores left. With "" as the answer, "☑ Other:
// chess" may replace the line; with "chess" as well as "☑ Other: music", one answer would be lost,
// so the filling is refused.
test.each([
  {
    what: "a word of the label, for one of many",
    form: "أنا ولي أمر الطالب: ________ أوافق",
    data: [{ "أنا ولي أمر الطالب": "فهد" }, { "أنا ولي أمر الطالب": "نورة", الطالب: "الطالبة" }],
    lines: ["أنا ولي أمر الطالب: فهد أوافق", "أنا ولي أمر الطالبة: نورة أوافق"],
  },
  {
    what: "a word of the label beside an empty cell",
    form: "| Name of son | |\n|---|---|\n| Class | |",
    data: { "Name of son": "Mia", son: "daughter", Class: "" },
    lines: ["Name of daughter", "Mia", "Class"],
  },
  {
    what: "a box with the line behind it, which gets its answer",
    form: "用途 □ 上课 □ 其他______",
    data: { "用途 □ 上课 □ 其他": "校庆", "□ 其他______": "☑ 其他______" },
    lines: ["用途 □ 上课 ☑ 其他校庆"],
  },
  {
    what: "a box with a line that stays empty",
    form: "Use □ Class □ Other______ or none",
    data: { "Use □ Class □ Other": "", "□ Other______": "☑ Other______" },
    lines: ["Use □ Class ☑ Other______ or none"],
  },
  {
    what: "a line that the phrase fills in itself",
    form: "Use □ Class □ Other______",
    data: { "Use □ Class □ Other": "", "□ Other______": "☑ Other: chess" },
    lines: ["Use □ Class ☑ Other: chess"],
  },
  {
    what: "no line that has two answers",
    form: "Use □ Class □ Other______",
    data: { "Use □ Class □ Other": "chess", "□ Other______": "☑ Other: music" },
    lines: "TEXT_NOT_FOUND",
  },
])("beside the places of a form, a phrase changes $what", async ({ form, data, lines }) => {
  expect(await fill(form, data)).toEqual(lines);
});
