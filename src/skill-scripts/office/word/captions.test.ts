/*
 * Checks that captions, formulas and what refers to them keep right numbers when a Word document
 * is made from Markdown, gets a new part or has its phrases replaced. Each test puts its files
 * into a scratch folder with `desk`, runs the two commands there and looks at their JSON answers
 * or at the text of the documents. Later commands often read what earlier ones wrote, so their
 * order matters. In the lines that are read back, braces enclose what a field shows: "Table {2}"
 * is counted by Word, "Table 2" is typed.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Bookmark,
  Document,
  Math as Equation,
  ImageRun,
  LevelFormat,
  MathRun,
  Packer,
  Paragraph,
  type ParagraphChild,
  SimpleField,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * It begins with an empty line, so it can directly follow a caption in a template string and still
 * be a block of its own.
 */
const TABLE = "\n\n| Code | Number |\n|---|---|\n| Isolation | 38 |\n";
/**
 * A field made of several marks gets the same braces as a simple one. The mark between instruction
 * and result shows nothing.
 */
const CHARS = { begin: "{", separate: "", end: "}" };

/**
 * Writes the files into a new folder and answers helpers that are bound to it, so equal file names
 * in two tests, or in two desks of one test, don't meet.
 */
function desk(files: Record<string, string | Uint8Array>) {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  const xml = async (name: string) => {
    const file = await JSZip.loadAsync(readFileSync(path.join(cwd, name)));
    return (await file.file("word/document.xml")?.async("string")) ?? "";
  };
  return {
    async run(command: Command, line: string) {
      // The line is split at each single blank: no argument can contain one, and a double blank
      // would give an empty argument. That is why optional parts such as " --track Ann" bring
      // their own leading blank.
      const { stdout } = await runCommand(command, { cwd, args: line.split(" ") });
      return JSON.parse(stdout);
    },
    xml,
    // Changes only the main text of a document in place. The other parts of the package are
    // written back as they were.
    async put(name: string, change: (xml: string) => string) {
      const file = await JSZip.loadAsync(readFileSync(path.join(cwd, name)));
      file.file("word/document.xml", change(await xml(name)));
      writeFileSync(path.join(cwd, name), await file.generateAsync({ type: "uint8array" }));
    },
    async texts(name: string) {
      // Instructions of fields go first, as they would otherwise remain as words once the tags are
      // gone. Paragraphs in cells are included here, while empty ones, such as those with only a
      // picture, drop out.
      const paragraphs = (await xml(name)).replace(/<w:instrText.*?<\/w:instrText>/gs, "").split("</w:p>");
      return paragraphs
        .map((one) => one.replace(/<[^>]+>/g, ""))
        .filter(Boolean)
        .join("|");
    },
    /** Its paragraphs outside of tables with their styles, and what fields show in braces. */
    async lines(name: string) {
      // Tables are cut out before paragraphs are looked for, or their cells would appear as lines.
      // Only paragraphs whose tag has no attributes are found.
      const paragraphs =
        (await xml(name)).replace(/<w:tbl>.*?<\/w:tbl>/gs, "").match(/<w:p>.*?<\/w:p>/gs) ?? [];
      return paragraphs.map((one) => {
        const [, style = "Normal"] = /<w:pStyle w:val="(\w+)"/.exec(one) ?? [];
        // The marks of fields must become braces before the last step removes all remaining tags.
        // A picture leaves an empty text, so its paragraph reads "Normal: ".
        const text = one
          .replace(/<w:instrText.*?<\/w:instrText>/gs, "")
          .replace(/<w:fldChar w:fldCharType="(\w+)".*?\/>/g, (_, kind: keyof typeof CHARS) => CHARS[kind])
          .replace(/<(\/?)w:fldSimple.*?>/g, (_, end: string) => (end ? "}" : "{"))
          .replace(/<w:noBreakHyphen\/>/g, "-")
          .replace(/<[^>]+>/g, "");
        return `${style}: ${text}`;
      });
    },
  };
}

const text = (words: string) => new TextRun(words);
/**
 * The second argument is the result stored in the file. It may be out of date, which some tests
 * use on purpose.
 */
const field = (instruction: string, shown: string) => new SimpleField(instruction, shown);

/** Two chapters, each with a table, and a text that refers to the second. "~" is the hyphen that Word sets itself. */
async function chapters(numbers: ParagraphChild[][], reference: ParagraphChild): Promise<Uint8Array> {
  const heading = (words: string) => new Paragraph({ heading: "Heading1", children: [text(words)] });
  // The bookmark encloses "Table " and the number but not the name, so a REF field to "Reasons"
  // shows "Table 2" and nothing more.
  const captioned = (name: string, number: ParagraphChild[] = []) => [
    new Paragraph({
      style: "Caption",
      children: [new Bookmark({ id: name, children: [text("Table "), ...number] }), text(`: ${name}`)],
    }),
    new Table({ rows: [new TableRow({ children: [new TableCell({ children: [new Paragraph("x")] })] })] }),
  ];
  // The first paragraph is a list of tables whose stored result is just "List". "End." closes the
  // first chapter, and the tests use it to say where a new part goes.
  const children = [
    new Paragraph({ children: [field('TOC \\h \\c "Table"', "List")] }),
    ...[heading("Methods"), ...captioned("Districts", numbers[0]), new Paragraph("End.")],
    ...[heading("Results"), ...captioned("Reasons", numbers[1])],
    new Paragraph({ children: [text("As "), reference, text(" shows.")] }),
  ];
  // The number of a chapter comes from the numbering of its heading, not from typed words. A
  // STYLEREF field can thus show it, and it changes when a chapter is added.
  const levels = [{ level: 0, format: LevelFormat.DECIMAL, text: "第%1章" }];
  const made = await Packer.toBuffer(
    new Document({
      numbering: { config: [{ reference: "n", levels }] },
      styles: {
        default: { heading1: { paragraph: { numbering: { reference: "n", level: 0 } } } },
        paragraphStyles: [{ id: "Caption", name: "caption", run: { bold: true } }],
      },
      sections: [{ children }],
    }),
  );
  const file = await JSZip.loadAsync(made);
  const xml = await file.file("word/document.xml")?.async("string");
  // Closes the text, puts in the hyphen and opens a text again. This also reaches the stored
  // results of fields, as in "Table 2~1".
  file.file("word/document.xml", xml?.replaceAll("~", "</w:t><w:noBreakHyphen/><w:t>") ?? "");
  return file.generateAsync({ type: "uint8array" });
}

test("a new table between others takes the look and number of their captions, and what follows counts on", async () => {
  // The switch `\s 1` in `more` makes the count start again at each heading of the first level.
  const seq = (number: string, more = "") => field(`SEQ Table \\* ARABIC${more}`, number);
  const inChapter = (number: string) => [field("STYLEREF 1 \\s", number), text("~"), seq("1", " \\s 1")];
  // The same two chapters in three kinds: counted through the whole text, counted within each
  // chapter, and typed by hand. In the typed one, a single line names both tables in two ways.
  const { run, lines } = desk({
    "counted.docx": await chapters([[seq("1")], [seq("2")]], field("REF Reasons \\h", "Table 2")),
    "byChapter.docx": await chapters([inChapter("1"), inChapter("2")], field("REF Reasons", "Table 2~1")),
    "typed.docx": await chapters([[text("1")], [text("2")]], text("tables 1 and 2, Tab. 2")),
    "new.md": `---\nafter: End.\nbefore: Results\n---\nTable 2 has the codes:\n\n**Table 2. Codes**${TABLE}`,
    "chapter.md": `---\nafter: End.\nbefore: Results\n---\n# Theory\n\nTable: Terms${TABLE}`,
    "out.json": JSON.stringify({ "Table 1: Districts": "" }),
    "german.json": JSON.stringify({ "Table 1: Districts": "Tabelle 1: Bezirke" }),
  });
  const linesWith = async (name: string) => (await lines(name)).filter((line) => line.includes("Table"));

  const answer = await run(makeWordDocument, "new.md a.docx --template counted.docx");
  // The new caption says "Table 2", which the form already has. The new one keeps 2, "Reasons"
  // moves on to 3, and both references are fields that show the right number.
  expect(answer).toMatchObject({ ok: true, note: expect.stringContaining("tables") });
  expect(answer).not.toHaveProperty("newLinesToCheck");
  expect(await linesWith("a.docx")).toEqual([
    "Caption: Table {1}: Districts",
    "Normal: {Table 2} has the codes:",
    "Caption: Table {2}: Codes",
    "Caption: Table {3}: Reasons",
    "Normal: As {Table 3} shows.",
  ]);
  expect(await run(replaceText, "a.docx out.json b.docx")).not.toHaveProperty("linesToCheck");
  // With the first caption gone, each later number falls by one: 2 becomes 1 and 3 becomes 2, in
  // the captions as in the fields that refer to them.
  expect((await linesWith("b.docx")).slice(-4)).toEqual([
    "Normal: {Table 1} has the codes:",
    "Caption: Table {1}: Codes",
    "Caption: Table {2}: Reasons",
    "Normal: As {Table 2} shows.",
  ]);

  // A translated one still counts.
  await run(replaceText, "counted.docx german.json e.docx");
  expect(await linesWith("e.docx")).toContain("Caption: Table {2}: Reasons");

  await run(makeWordDocument, "chapter.md c.docx --template byChapter.docx");
  // The new part brings a heading, so "Results" turns from chapter 2 into 3, and its caption from
  // 2-1 into 3-1. "Table: Terms" had no number and gets that of its place.
  expect(await linesWith("c.docx")).toEqual([
    "Caption: Table {1}-{1}: Districts",
    "Caption: Table {2}-{1}: Terms",
    "Caption: Table {3}-{1}: Reasons",
    "Normal: As {Table 3-1} shows.",
  ]);

  // Nothing counts typed numbers, so the old "Table 2" stays beside the new one. The answer lists
  // the caption and the line that refers to it, also with the short form "Tab. 2".
  expect(await run(makeWordDocument, "new.md d.docx --template typed.docx")).toMatchObject({
    linesToCheck: ["Table 2: Reasons", "tables 1 and 2, Tab. 2 shows."],
  });
  expect(await linesWith("d.docx")).toContain("Caption: Table 2. Codes");
});

test("numbers that nobody has renewed for long are right once a table is added", async () => {
  const seq = (number: string) => [field("SEQ Table", number)];
  // The stored results say 2 and 3, where a count from the start gives 1 and 2. The new caption is
  // written to suit the old figures, with a 3 for the place before "Reasons".
  const { run, lines } = desk({
    "old.docx": await chapters([seq("2"), seq("3")], field("REF Reasons", "Table 3")),
    "new.md": `---\nafter: End.\nbefore: Results\n---\n**Table 3. Codes**${TABLE}`,
  });
  await run(makeWordDocument, "new.md a.docx --template old.docx");
  // A count that only added one to the stored results would give 2, 3 and 4. The right one begins
  // at 1, and "Reasons" is 3 again, this time correctly.
  expect((await lines("a.docx")).filter((line) => line.includes("{1}") || line.includes("Table"))).toEqual([
    "Caption: Table {1}: Districts",
    "Caption: Table {2}: Codes",
    "Caption: Table {3}: Reasons",
    "Normal: As {Table 3} shows.",
  ]);
});

test("Word goes on counting a caption, whatever number a new wording gives it", async () => {
  const byChapter = (chapter: string) => [
    field("STYLEREF 1 \\s", chapter),
    text("-"),
    field("SEQ Table \\s 1", "1"),
  ];
  // `gone.json` takes out the first figure and also rewrites the later numbers by hand, 2 to 1 and
  // 3 to 2. They must not be lowered a second time by the count. `wrong.json` gives a caption a
  // number that doesn't fit its place.
  const { run, lines } = desk({
    "a.md": `图1和图3见下。${["甲", "乙", "丙"].map((name, at) => `\n\n![图${at + 1} ${name}](p.png)\n\n文。`).join("")}`,
    "b.docx": await chapters([byChapter("1"), byChapter("2")], field("REF Reasons \\h", "Table 2-1")),
    "p.png": PNG,
    "gone.json": JSON.stringify({ "[Picture]\n图1 甲": "", 图1和: "", 图2: "图1", 图3: "图2" }),
    "wrong.json": JSON.stringify({ "图2 乙": "Figure 7: Bee, 9 m" }),
    "none.json": "{}",
    "other.json": JSON.stringify({ "Table 2-1": "Tabelle 2-1", Reasons: "Gründe" }),
  });
  await run(makeWordDocument, "a.md a.docx");
  const captions = async (name: string) =>
    (await lines(name)).filter((line) => line.includes("{")).map((line) => line.replace(/^\w+: /, ""));
  // Each change is made directly and as a tracked one. The second call changes no phrase: it only
  // settles the tracked changes with `--final`, so both ways have to end in the same text.
  for (const track of ["", " --track Ann"]) {
    expect(await run(replaceText, `a.docx gone.json c.docx${track}`)).not.toHaveProperty("referencesToCheck");
    await run(replaceText, "c.docx none.json d.docx --final");
    expect(await captions("d.docx")).toEqual(["图{1} 乙", "图{2} 丙"]);
    await run(replaceText, `b.docx other.json c.docx${track}`);
    await run(replaceText, "c.docx none.json d.docx --final");
    // The word of the label is translated in the caption and in the field that refers to it, while
    // chapter and count remain fields.
    expect((await captions("d.docx")).slice(-2)).toEqual([
      "Tabelle {2}-{1}: Gründe",
      "As {Tabelle 2-1} shows.",
    ]);
  }
  // The second figure stays 2 in spite of the 7 in the new wording, and the answer tells so.
  // Brackets in its key show which number is meant.
  expect(await run(replaceText, "a.docx wrong.json c.docx")).toMatchObject({
    referencesToCheck: { "Figure [2]: Bee,": expect.stringContaining("as 2, not as 7") },
  });
  // The 9 of "9 m" belongs to the words, so it is kept as it was given.
  expect(await captions("c.docx")).toEqual(["图{1} 甲", "Figure {2}: Bee, 9 m", "图{3} 丙"]);
});

test("a picture moves with the caption below it, and is named where that goes alone", async () => {
  // `move.json` names only the caption: its old line becomes empty, and the same words stand
  // before "Start.". `out.json` takes the caption out without a new place.
  const { run, lines } = desk({
    "a.md": "Start.\n\n![Figure 1: Calls](p.png)\n\nMiddle.\n\n![Figure 2: Duties](p.png)\n\nEnd.",
    "p.png": PNG,
    "move.json": JSON.stringify({ "Figure 2: Duties": "", "Start.": "Figure 2: Duties\nStart." }),
    "out.json": JSON.stringify({ "Figure 2: Duties": "" }),
    "none.json": "{}",
  });
  await run(makeWordDocument, "a.md a.docx");
  // The empty strings are the paragraphs of the pictures. Each stands above its own caption,
  // although no phrase named the picture. The figures count by their new order, so "Duties" is 1.
  const moved = ["", "Figure {1}: Duties", "Start.", "", "Figure {2}: Calls", "Middle.", "End."];
  const texts = async (name: string) => (await lines(name)).map((line) => line.replace(/^\w+: /, ""));
  expect(await run(replaceText, "a.docx move.json b.docx")).not.toHaveProperty("figuresTakenOut");
  expect(await texts("b.docx")).toEqual(moved);
  await run(replaceText, "a.docx move.json b.docx --track Ann");
  await run(replaceText, "b.docx none.json c.docx --final");
  expect(await texts("c.docx")).toEqual(moved);
  const { figuresTakenOut } = await run(replaceText, "a.docx out.json d.docx");
  // The caption appears nowhere else, so the answer names it together with the text before and
  // after its place.
  expect(figuresTakenOut).toEqual([
    { gone: ["Figure 2: Duties"], after: "Middle. [Picture]", before: "End." },
  ]);
});

test("typed captions of a pair count on in the cells below their pictures", async () => {
  // The pictures stand in the first row and their captions in the second, each in its own column.
  // A caption here is thus not a neighbour of its picture in the main text.
  const pair = "| ![](p.png) | ![](p.png) |\n|---|---|\n| 图5-2 左 | 图5-3 右 |";
  const { run, texts } = desk({
    "a.md": `![](p.png)\n\n图5-1 湖\n\n始。\n\n${pair}\n\n见图5-3。`,
    "new.md": "---\nafter: 图5-1 湖\nbefore: 始。\n---\n![图5-2 新](p.png)",
    "p.png": PNG,
  });
  await run(makeWordDocument, "a.md a.docx");
  // The new 5-2 pushes the typed 5-2 and 5-3 on to 5-3 and 5-4. The sentence may mean the old or
  // the new figure, so it is listed and not rewritten.
  expect(await run(makeWordDocument, "new.md b.docx --template a.docx")).toMatchObject({
    numbersChanged: { "图 5-2 – 图 5-3": "图 5-3 – 图 5-4" },
    linesToCheck: ["见图5-3。"],
  });
  // `texts` is used because `lines` leaves out tables, and with them these two captions.
  expect(await texts("b.docx")).toMatch(/图5-2 新\|始。\|图5-3 左\|图5-4 右\|见图5-3。/);
});

test("a chapter moves with its table, which counts anew with the references to it", async () => {
  const seq = (number: string) => [field("SEQ Table", number)];
  // The lines of the second chapter as they are before the move. The content of its table, "x", is
  // not among them, nor is the table mentioned in any other way.
  const moved = ["Results", "Table 2: Reasons", "As Table 2 shows."];
  const changes = Object.fromEntries(moved.map((words) => [words, ""]));
  // Both documents count their captions. They differ in the reference alone, which is a field in
  // the first and typed in the second.
  const { run, texts } = desk({
    "a.docx": await chapters([seq("1"), seq("2")], field("REF Reasons \\h", "Table 2")),
    "typed.docx": await chapters([seq("1"), seq("2")], text("Table 2")),
    "c.json": JSON.stringify({ ...changes, Methods: [...moved, "Methods"].join("\n") }),
    "cell.json": '{"x":"y"}',
    "none.json": "{}",
  });
  // "x" follows "Table 1: Reasons", so the table went along with its caption. The field in the
  // sentence now shows 1 as well, since it follows its bookmark.
  const order = "List|Results|Table 1: Reasons|x|As Table 1 shows.|Methods|Table 2: Districts|x|End.";
  await run(replaceText, "a.docx c.json b.docx");
  expect(await texts("b.docx")).toBe(order);
  // Chapter 2 is now 1 as well, but "Table 2" does not mean it.
  expect((await run(replaceText, "typed.docx c.json b.docx")).linesToCheck).toEqual(["As Table 2 shows."]);
  await run(replaceText, "a.docx c.json c.docx --track Ann");
  await run(replaceText, "c.docx none.json d.docx --final");
  expect(await texts("d.docx")).toBe(order);
  // It would tear the table from its chapter.
  await run(replaceText, "a.docx cell.json e.docx --track Bo");
  // Bo's tracked change from "x" to "y" stands inside the tables, one of which the chapter would
  // have to take along. The whole call is refused, so no part of the move is carried out.
  expect(await run(replaceText, "e.docx c.json f.docx --track Ann")).toMatchObject({
    error: "CHANGES_IN_TABLE",
    message: expect.stringContaining("Nothing was written"),
  });
});

test("a typed caption among those that Word counts is counted too once its number is another", async () => {
  const chapters = ["Codes", "Days", "Weeks"].map(
    (name, index) => `# ${name}\n\nTable ${index + 1}. ${name}${TABLE}`,
  );
  const made = desk({ "a.md": `---\ntitle: none\n---\n${chapters.join("\n")}\n# End\n\nSee Table 3.` });
  const { output } = await made.run(makeWordDocument, "a.md a.docx");
  const zip = await JSZip.loadAsync(readFileSync(output));
  // Takes the field away from the third number alone and leaves its text. The document then has
  // two counted captions and a typed one, as when somebody has added a caption by hand.
  const typed = (await made.xml("a.docx")).replace(
    /<w:fldSimple [^>]*>(.*?)<\/w:fldSimple>/gs,
    (field, shown) => (shown.includes(">3<") ? shown : field),
  );
  zip.file("word/document.xml", typed);
  // A second desk holds the altered document. The change swaps two headings marked with "#", and
  // the expected captions show that the chapters below them change places too.
  const { run, lines } = desk({
    "a.docx": await zip.generateAsync({ type: "uint8array" }),
    "c.json": JSON.stringify({ "# Codes": "# Weeks", "# Weeks": "# Codes" }),
    "none.json": "{}",
  });
  // Makes sure that the preparation worked: without braces, the 3 is typed.
  expect(await lines("a.docx")).toContain("Caption: Table 3. Weeks");
  for (const option of ["", " --track Ann"]) {
    const answer = await run(replaceText, `a.docx c.json b.docx${option}`);
    if (option) await run(replaceText, "b.docx none.json b.docx --accept Ann");
    // "Weeks" was typed as 3 and comes first now. Its number has to change, so it becomes a field
    // like the others and shows 1.
    expect((await lines("b.docx")).filter((line) => line.startsWith("Caption"))).toEqual([
      "Caption: Table {1}. Weeks",
      "Caption: Table {2}. Days",
      "Caption: Table {3}. Codes",
    ]);
    const { captionsOutOfOrder, clausesOutOfOrder, linesToCheck } = answer;
    // `toEqual` takes undefined for absent. This therefore also demands that neither of the two
    // lists of things out of order is in the answer.
    expect({ captionsOutOfOrder, clausesOutOfOrder, linesToCheck }).toEqual({
      linesToCheck: ["See Table 3."],
    });
  }
});

test("formulas move with their section, which no phrase holds, and what stays behind is named", async () => {
  const section = ["小波", "按下式计算。", "周期为九年。"];
  // Empties each line at its old place and puts all of them before the heading "突变". Only lines
  // that are passed in are mentioned, so formulas never are.
  const move = (lines: readonly string[]) =>
    JSON.stringify({
      ...Object.fromEntries(lines.map((line) => [line, ""])),
      突变: [...lines, "突变"].join("\n"),
    });
  const { run, texts } = desk({
    "a.md":
      "## 突变\n\n一九九〇年。\n\n## 小波\n\n按下式计算。\n\n$$W=ab$$\n\n式中，$W$为系数。\n\n周期为九年。\n\n$$E=mc$$\n\n## 小结\n\n完。",
    "c.json": move(section),
    "forgotten.json": move(["小波", "周期为九年。"]),
    "none.json": "{}",
  });
  await run(makeWordDocument, "a.md a.docx");
  const before = await texts("a.docx");
  const moved = "小波|按下式计算。|W=ab|式中，W为系数。|周期为九年。|E=mc";
  // The expected text is derived from the real one: the block is cut out, then set before the
  // first "突变" that remains, which is the heading.
  const after = before.replace(`${moved}|`, "").replace("突变", `${moved}|突变`);
  expect(await run(replaceText, "a.docx c.json b.docx")).not.toHaveProperty("leftInOldPlace");
  expect(await texts("b.docx")).toBe(after);
  await run(replaceText, "a.docx c.json b.docx --track Ann");
  await run(replaceText, "b.docx none.json c.docx --accept Ann");
  expect(await texts("c.docx")).toBe(after);
  await run(replaceText, "b.docx none.json c.docx --reject Ann");
  // Rejecting the tracked move has to give back the former text completely, formulas included.
  expect(await texts("c.docx")).toBe(before);
  // Here two lines of the section are not mentioned. They stay behind with both formulas, and
  // `nowBelow` gives the heading under which they have come to stand.
  expect(await run(replaceText, "a.docx forgotten.json b.docx")).toMatchObject({
    leftInOldPlace: [{ left: ["按下式计算。", "W=ab", "式中，W为系数。", "E=mc"], nowBelow: "突变" }],
  });
});

test("a list of tables shows a new one, and what the next is called now", async () => {
  // With an instruction, the opening mark also brings the instruction and the mark that separates
  // it from the result. The closing mark comes alone.
  const mark = (kind: string, instruction = "") =>
    `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>${instruction && `<w:r><w:instrText>${instruction}</w:instrText></w:r><w:r><w:fldChar w:fldCharType="separate"/></w:r>`}`;
  const words = (content: string) => `<w:r>${content}</w:r>`;
  const line = (name: string, number: number) =>
    `${words(`<w:t>Table ${number}: ${name}</w:t>`)}${words("<w:tab/>")}${mark("begin", `PAGEREF ${name}`)}${words("<w:t>1</w:t>")}${mark("end")}`;
  // One TOC field spans both paragraphs: it opens in the first and closes in the last. A new entry
  // has to go between them without breaking that pair, and each entry has its own PAGEREF field
  // inside.
  const list = `<w:p>${mark("begin", 'TOC \\h \\c "Table"')}${line("Districts", 1)}</w:p><w:p>${line("Reasons", 2)}${mark("end")}</w:p>`;
  const seq = (number: string) => [field("SEQ Table", number)];
  const file = await JSZip.loadAsync(await chapters([seq("1"), seq("2")], text("this")));
  const xml = (await file.file("word/document.xml")?.async("string")) ?? "";
  // The lookahead keeps the match within one paragraph. Without it, the match could begin at an
  // earlier paragraph and swallow what lies between.
  file.file("word/document.xml", xml.replace(/<w:p>(?:(?!<w:p>).)*TOC .*?<\/w:p>/s, list));
  const { run, lines } = desk({
    "a.docx": await file.generateAsync({ type: "uint8array" }),
    "new.md": `---\nafter: End.\nbefore: Results\n---\n**Table 2. Codes**${TABLE}`,
  });
  await run(makeWordDocument, "new.md b.docx --template a.docx");
  // The outer brace opens in the first line and closes in the third, so the new line is inside the
  // list. The inner {1} is the page, not a number of a table.
  expect((await lines("b.docx")).slice(0, 3)).toEqual([
    "Normal: {Table 1: Districts{1}",
    "Normal: Table 2: Codes{1}",
    "Normal: Table 3: Reasons{1}}",
  ]);
});

test("captions of a new document are counted by Word where that leaves their numbers as they are", async () => {
  // Lines above a table that look alike but differ in kind: a caption in bold, a room with a
  // number, a full sentence, a caption in Chinese and a bare "Table 2".
  const { run, lines } = desk({
    "a.md": `**Table 1.** Codes${TABLE}\nRoom 12: desks${TABLE}\nTable 2 lists all.${TABLE}\n![Figure 1: Calls](p.png)\n\n表 1 各区${TABLE}\nTable 2${TABLE}`,
    "p.png": PNG,
  });
  // Only the model knows whether these lines are captions.
  expect(await run(makeWordDocument, "a.md a.docx")).toMatchObject({
    captions: ["Table 1. Codes", "表 1 各区"],
  });
  // "Table 2 lists all." is a sentence and takes no number, so the bare line at the end is the
  // second table. "表" forms a row of its own and starts at 1.
  expect(await lines("a.docx")).toEqual([
    // The text refers to these tables, and so they look like captions.
    "Caption: Table {1}. Codes",
    "Normal: Room 12: desks",
    "Normal: Table 2 lists all.",
    "Normal: ",
    "Caption: Figure {1}: Calls",
    expect.stringContaining("表 {1} 各区"),
    "Caption: Table {2}",
  ]);
});

test("choices, answers and measured values below pictures keep their figures when others come, go or change places", async () => {
  // Puts each line right below a picture, where a caption would stand.
  const question = (name: string, line: string) => `${name}\n\n![](p.png)\n\n${line}`;
  // "A. 1 Ω" has a word, a number and more text, just as "Table 1. Codes" has. Counting it would
  // change the value of an answer.
  const choices = ["A. 1 Ω　　B. 2 Ω", "A. 2 A　　B. 4 A"];
  const lines = [...choices, "Day 1: Seed", "Day 2: Leaf", "Time 1 s", "答案 1 Ω", "R1 = 2 Ω"];
  const { run, put, xml, texts } = desk({
    "a.md": lines.map((line, at) => question(`Text ${"abcdefg"[at]}.`, line)).join("\n\n"),
    "new.md": `---\ntitle: none\nbefore: Text a.\n---\n${question("New.", "A. 6 A　　B. 3 A")}`,
    "gone.json": JSON.stringify({ [`Text a.\n[Picture]\n${choices[0]}`]: "", "[Picture]\nDay 1: Seed": "" }),
    "p.png": PNG,
  });
  await run(makeWordDocument, "a.md a.docx");
  expect(await xml("a.docx")).not.toContain("SEQ");
  // So earlier versions made them.
  await put("a.docx", (text) =>
    text.replace(
      />A\. (\d)( [^<]*)<\/w:t><\/w:r>/g,
      '>A. </w:t></w:r><w:fldSimple w:instr=" SEQ A \\* ARABIC "><w:r><w:t>$1</w:t></w:r></w:fldSimple><w:r><w:t xml:space="preserve">$2</w:t></w:r>',
    ),
  );
  // Makes sure that both lines of choices have got a field, as the rest of the test depends on it.
  expect((await xml("a.docx")).match(/SEQ A/g)).toHaveLength(2);
  await run(makeWordDocument, "new.md b.docx --template a.docx");
  // The new question stands before the others and has a line beginning with "A." too. If these
  // counted as one row, "A. 1 Ω" would have moved on.
  for (const line of ["A. 6 A　　B. 3 A", ...lines]) expect(await texts("b.docx")).toContain(line);
  const answer = await run(replaceText, "a.docx gone.json c.docx");
  expect(answer).not.toHaveProperty("numbersToRenew");
  // Leaves out the two lines that were removed. The wide blank in the pattern matters: it matches
  // the first choices but not "答案 1 Ω", which must still be there.
  for (const line of lines.filter((one) => !/1 Ω　|Seed/.test(one)))
    expect(await texts("c.docx")).toContain(line);
});

// Each row gives a name, an option for the command, the typed numbers and what the answer says of
// them. The row 2, 1 falls; 4, 5 only starts late; 1, 1 starts again in its second chapter.
test.each([
  ["chapters that changed places", "", [2, 1], "2, 1"],
  ["the same below a letterhead", " --template form.docx", [2, 1], "2, 1"],
  ["a part of a longer text", "", [4, 5], undefined],
  ["chapters that count anew", "", [1, 1], undefined],
])(
  "typed numbers of figures that Word can't count are told where they are in disorder: %s",
  async (_, form, counts, told) => {
    // Every figure gets a heading of its own, so a number that repeats can belong to a new
    // chapter. A count by Word would give 1 and 2, which is none of these rows.
    const figures = counts.map((count) => `# Part\n\n![Figure ${count}. Calls](p.png)`).join("\n\n");
    const { run } = desk({ "form.md": "Text", "a.md": figures, "p.png": PNG });
    await run(makeWordDocument, "form.md form.docx");
    const { captionsOutOfOrder } = await run(makeWordDocument, `a.md a.docx${form}`);
    // Without a list in the answer, the optional access gives undefined, which is what the quiet
    // cases expect.
    expect(captionsOutOfOrder?.Figure).toBe(told);
  },
);

test("a heading beside a table stays one, whatever the text calls it, and so does the mark of an annex", async () => {
  // The first sentence refers to the tasks and annexes as a text refers to its tables, and tables
  // stand next to them. Neither is enough to make a heading or the mark of an annex a caption.
  const { run, lines } = desk({
    "a.md": `---\ntitle: none\n---\nDo Task 1, then Task 2. See 附件1 and 附件2.\n\n# Task 1 Speed${TABLE}\n# Task 2 Mass${TABLE}\n<!-- pagebreak -->\n\n附件1${TABLE}\n<!-- pagebreak -->\n\nTask 2\n\nEnd.`,
    "form.md": "Text",
    "b.md": `---\ntitle: none\n---\n# Task 1 Speed${TABLE}\nTask 2 Mass${TABLE}\nSee Task 2.`,
  });
  expect(await run(makeWordDocument, "a.md a.docx")).not.toHaveProperty("captions");
  expect(await lines("a.docx")).toEqual([
    expect.stringContaining("Do Task 1"),
    ...["Heading1: Task 1 Speed", "Heading1: Task 2 Mass", "Normal: 附件1"],
    // The table above it stands on another page.
    "Normal: Task 2",
    "Normal: End.",
  ]);
  await run(makeWordDocument, "form.md form.docx");
  // Characters 5 to 11 of the call are the name of the document it writes, "b.docx" or "c.docx".
  for (const call of ["b.md b.docx", "b.md c.docx --template form.docx"]) {
    // "Task 2 Mass" differs from "Task 1 Speed" only in that it is no heading. That makes it a
    // caption, with and without a form.
    expect(await run(makeWordDocument, call)).toMatchObject({ captions: ["Task 2 Mass"] });
    expect((await lines(call.slice(5, 11))).join("|")).toMatch(/Heading1: Task 1 Speed\|Caption: Task/);
  }
});

test("tables that are numbered by chapter are counted so, in one chapter alone and in a text that grows too", async () => {
  // A chapter with a reference to its first table, two captions and a closing line that serves as
  // a place for new parts.
  const chapter = (number: number, name: string) =>
    `# 第${number}章 ${name}\n\n结果见表${number}-1。\n\n表${number}-1 ${name}一${TABLE}\n表${number}-2 ${name}二${TABLE}\n${name}完。\n`;
  const { run, lines } = desk({
    "all.md": `---\ntitle: 湖\n---\n${chapter(1, "水")}\n${chapter(2, "泥")}\n# 附录\n\n表A-1 原文${TABLE}`,
    "one.md": `${chapter(3, "鱼").replace("表3-2", "## 讨论\n\n表3-2")}`,
    "new.md": `---\nafter: 泥完。\nbefore: 附录\n---\n表2-3 新${TABLE}`,
    "first.md": `---\nafter: 结果见表2-1。\nbefore: 表2-1 泥一\n---\n表2-1 新${TABLE}`,
  });
  const captions = async (name: string) => (await lines(name)).filter((line) => line.startsWith("Caption"));
  await run(makeWordDocument, "all.md all.docx");
  // Only the number behind the hyphen is in braces: the chapter stays typed, and the count begins
  // again with each chapter. The letter of the annex is treated like a chapter.
  const ofWater = ["Caption: 表1-{1} 水一", "Caption: 表1-{2} 水二"];
  const ofAnnex = "Caption: 表A-{1} 原文";
  expect(await captions("all.docx")).toEqual([
    ...[...ofWater, "Caption: 表2-{1} 泥一", "Caption: 表2-{2} 泥二", ofAnnex],
  ]);
  await run(makeWordDocument, "one.md one.docx");
  expect(await captions("one.docx")).toEqual(["Caption: 表3-{1} 鱼一", "Caption: 表3-{2} 鱼二"]);
  await run(makeWordDocument, "new.md new.docx --template all.docx");
  // The third table of chapter 2 stands right before the annex, whose own row still begins at 1.
  expect((await captions("new.docx")).slice(-3)).toEqual([
    ...["Caption: 表2-{2} 泥二", "Caption: 表2-{3} 新", ofAnnex],
  ]);
  // The new table takes 2-1 and the old ones move on to 2-2 and 2-3. The sentence still says 2-1,
  // which now is another table, so it is shown.
  expect(await run(makeWordDocument, "first.md first.docx --template all.docx")).toMatchObject({
    linesToCheck: ["结果见表2-1。"],
  });
  expect(await captions("first.docx")).toEqual([
    ...[...ofWater, "Caption: 表2-{1} 新"],
    ...["Caption: 表2-{2} 泥一", "Caption: 表2-{3} 泥二", ofAnnex],
  ]);
});

test("a second table of an annex whose captions are typed goes on after the first, not after the chapters", async () => {
  // The first caption counts within its chapter, the second is fully typed. The new table comes
  // after the second, so that one is its model.
  const { run, lines } = desk({
    "form.docx": await chapters(
      [[text("1-"), field("SEQ Table \\s 1", "1")], [text("A-1")]],
      text("this table"),
    ),
    "new.md": `---\nafter: x\nbefore: As this table\n---\nTable A-2: More${TABLE}`,
  });
  await run(makeWordDocument, "new.md a.docx --template form.docx");
  // "A-2" has no braces: the new caption is typed like "A-1" and does not go on from the counted
  // row of the chapter.
  expect((await lines("a.docx")).filter((line) => line.startsWith("Caption"))).toEqual([
    ...["Caption: Table 1-{1}: Districts", "Caption: Table A-1: Reasons", "Caption: Table A-2: More"],
  ]);
});

test("the tables of a supplement have captions, and count apart from those of the text", async () => {
  // "S1" has a letter in its number. `new.md` adds a table before "Table 1", and `more.md` then
  // adds one at the end to the result of that.
  const { run, lines } = desk({
    "all.md": `---\ntitle: none\n---\nSee Table 1 and Table S1.\n\nTable 1. Men${TABLE}\nTable S1. Age${TABLE}\nEnd.`,
    "new.md": `---\nafter: See Table\nbefore: Table 1.\n---\nTable 1. Women${TABLE}`,
    "more.md": `---\nafter: End.\n---\nTable S2. Region${TABLE}`,
  });
  await run(makeWordDocument, "all.md a.docx");
  await run(makeWordDocument, "new.md b.docx --template a.docx");
  await run(makeWordDocument, "more.md c.docx --template b.docx");
  // Only the plain row has moved: "Men" is 2 now. The supplement keeps its typed S1, and S2 is
  // added as typed.
  expect((await lines("c.docx")).filter((line) => line.startsWith("Caption"))).toEqual([
    ...["Caption: Table {1}. Women", "Caption: Table {2}. Men"],
    ...["Caption: Table S1. Age", "Caption: Table S2. Region"],
  ]);
});

test("captions and formulas that are typed with the number of a chapter follow it, and the text is shown", async () => {
  // The text writes the same number with wide brackets, a dot, a hyphen or a longer dash. Some of
  // these numbers belong to a cited work or to a sample, which no pattern can tell from a
  // reference to its own figure.
  const { run, lines } = desk({
    "form.docx": await chapters([[text("1")], [text("2")]], text("Table 2")),
    "text.md":
      `# 绪论\n\n由式（2-1）得，见图2.1和2-2。\n\n文献[3]的图2-1不同。\n\nAs Kim [3] says, Fig. 2-1 differs.\n\n样品（2-1）已测。\n\n# 方法\n\n按式（2-1）计算，见Fig.2–1：\n\n$$F=V \\tag{2-1}$$\n\n` +
      "![图 2-1 流程](p.png)\n\n![图 2-2 结果](p.png)\n\n![Fig. 2-1 Flow](p.png)\n\n完。",
    "new.md": "---\nafter: 样品\nbefore: 方法\n---\n# 理论\n\n按式（2-1）计算：\n\n$$L=Q \\tag{2-1}$$",
    "second.md": "---\nafter: 方法\nbefore: 按式（2-1）计算\n---\n$$G=V \\tag{2-1}$$",
    "p.png": PNG,
  });
  await run(makeWordDocument, "text.md a.docx --template form.docx");
  const answer = await run(makeWordDocument, "new.md b.docx --template a.docx");
  expect(answer).not.toHaveProperty("newLinesToCheck");
  // A chapter comes in before "方法", so its formula and figures change from 2 to 3. The sentences
  // are listed and not rewritten, those that cite other works included.
  expect(answer).toMatchObject({
    numbersChanged: { "(2-1)": "(3-1)", "图 2-1 – 图 2-2": "图 3-1 – 图 3-2" },
    linesToCheck: [
      "由式（2-1）得，见图2.1和2-2。",
      "文献[3]的图2-1不同。",
      "says, Fig. 2-1 differs.",
      "样品（2-1）已测。",
      "按式（2-1）计算，见Fig.2–1：",
    ],
  });
  expect(await lines("b.docx")).toEqual(
    expect.arrayContaining([
      ...["Normal: F=V(3-1)", "Caption: 图 3-{1} 流程", "Caption: 图 3-{2} 结果", "Normal: L=Q(2-1)"],
    ]),
  );
  // Another formula in the same chapter.
  await run(makeWordDocument, "second.md c.docx --template a.docx");
  // This formula comes into the chapter itself, before the old one. The chapter stays 2 and the
  // old formula goes from 2-1 to 2-2.
  expect(await lines("c.docx")).toEqual(expect.arrayContaining(["Normal: G=V(2-1)", "Normal: F=V(2-2)"]));
});

test("a caption in two languages has one number, in a new text and where another comes before it", async () => {
  // One paragraph with both languages, parted by a line break. `more` can add a field to the
  // second line; without it, that number is typed.
  const line = (number: string, name: string, second: string, ...more: ParagraphChild[]) =>
    new Paragraph({
      children: [
        text("表 "),
        field("SEQ 表", number),
        text(` ${name}`),
        new TextRun({ text: second, break: 1 }),
        ...more,
      ],
    });
  const table = () => new Table({ rows: [new TableRow({ children: [new TableCell({ children: [] })] })] });
  // The second table is wrong from the start: its counted number is 2, but the typed one in the
  // other language says 9.
  const inOneParagraph = new Document({
    sections: [
      {
        children: [
          ...[new Paragraph("始。"), line("1", "湖", "Table 1 Lakes"), table(), new Paragraph("末。")],
          ...[line("2", "河", "Table 9 Rivers"), table()],
        ],
      },
    ],
  });
  const counted = line("1", "湖", "Table ", field("SEQ Table", "1"), text(" Lakes"));
  const bothCounted = new Document({
    sections: [{ children: [counted, table(), new Paragraph("中。"), new Paragraph("末。")] }],
  });
  const { run, lines } = desk({
    "both.docx": await Packer.toBuffer(bothCounted),
    "last.md": `---\nafter: 中。\nbefore: 末。\n---\n表2 海\n\nTable 2 Seas${TABLE}`,
    "form.docx": await chapters([[text("1")], [text("2")]], text("Table 2")),
    "text.md": `# 绪论\n\n始。\n\n# 方法\n\n见图2-1。\n\n![图2-1 湖](p.png)\n\nFig. 2-1 Lake\n\n表2-1 值\nTable 2-1 Means${TABLE}`,
    "new.md": "---\nafter: 始。\nbefore: 方法\n---\n# 理论\n\n![图2-1 岸<br>Fig. 2-1 Shore](p.png)",
    "one.docx": await Packer.toBuffer(inOneParagraph),
    "more.md": `---\nafter: 始。\nbefore: 湖\n---\n表1 海\nTable 1 Seas${TABLE}`,
    "p.png": PNG,
  });
  await run(makeWordDocument, "text.md a.docx --template form.docx");
  expect(await run(makeWordDocument, "new.md b.docx --template a.docx")).not.toHaveProperty(
    "referencesToCheck",
  );
  // The old figure goes from 2-1 to 3-1 in both languages at once. "Table 3-1" is typed, like the
  // tables in the form, and yet has followed its chapter.
  expect((await lines("b.docx")).filter((one) => one.startsWith("Caption"))).toEqual([
    ...[
      "Caption: 图2-{1} 岸",
      "Caption: Fig. 2-{1} Shore",
      "Caption: 图3-{1} 湖",
      "Caption: Fig. 3-{1} Lake",
    ],
    ...["Caption: 表3-{1} 值", "Caption: Table 3-1 Means"],
  ]);
  // Where the second one is typed, it follows, or is named when it was wrong before.
  expect((await run(makeWordDocument, "more.md c.docx --template one.docx")).referencesToCheck).toEqual({
    "Table [9] Rivers": "Table 3",
  });
  // The typed "Table 1 Lakes" agreed with the field beside it and so went to 2 with it. The 9
  // didn't agree, so it is only reported, with the 3 that its field shows now.
  expect((await lines("c.docx")).slice(1, 3)).toEqual([
    ...["Normal: 表 {1} 海Table 1 Seas", "Normal: 表 {2} 湖Table 2 Lakes"],
  ]);
  await run(makeWordDocument, "last.md d.docx --template both.docx");
  // The new caption came as two paragraphs. It is set as the document has it: one paragraph, with
  // a field in each language.
  expect((await lines("d.docx")).filter((one) => one.includes("表"))).toEqual([
    ...["Normal: 表 {1} 湖Table {1} Lakes", "Normal: 表 {2} 海Table {2} Seas"],
  ]);
});

test("a figure that a new wording names stays as typed, since it may be that of another work, and is shown", async () => {
  // The first change writes "Table 2" twice as plain words, beside a field that shows the same.
  // The second removes table 1 with its caption, so that "Reasons" becomes 1.
  const { run, texts } = desk({
    "a.docx": await chapters(
      [[field("SEQ Table", "1")], [field("SEQ Table", "2")]],
      field("REF Reasons \\h", "Table 2"),
    ),
    "new.json": '{ "End.": "Kim has Table 2 too.", "As ": "Table 2 of Kim agrees here, as " }',
    "gone.json": '{ "Table 1: Districts\\n[Table]": "" }',
  });
  await run(replaceText, "a.docx new.json b.docx");
  const answer = await run(replaceText, "b.docx gone.json c.docx");
  // Only the field turned to "Table 1". Both typed mentions keep their 2 and are shown, the second
  // within marks, since its line also holds the field.
  expect(answer.linesToCheck).toEqual(["Kim has Table 2 too.", "⟦Table 2 of Kim agrees⟧ here, as Table 1"]);
  expect(await texts("c.docx")).toMatch(
    /Kim has Table 2 too\..*Table 2 of Kim agrees here, as Table 1 shows\./,
  );
});

test("captions count that stand below their pictures in the same paragraph, in two languages", async () => {
  const image = () => new ImageRun({ type: "png", data: PNG, transformation: { width: 90, height: 60 } });
  // Picture and both lines are one paragraph, parted by breaks. A caption here doesn't begin its
  // paragraph alone, and its second language shares the number.
  const figures = ["湖", "河", "海"].flatMap((name, index) => [
    new Paragraph({
      children: [
        image(),
        new TextRun({ text: `图3-${index + 1} ${name}`, break: 1 }),
        new TextRun({ text: `Fig. 3-${index + 1} Water`, break: 1 }),
      ],
    }),
    new Paragraph(`${name}很深。`),
  ]);
  const { run, texts } = desk({
    "a.docx": await Packer.toBuffer(new Document({ sections: [{ children: figures }] })),
    "new.md": "---\ntitle: none\nafter: 湖很深。\nbefore: 图3-2 河\n---\n![图3-2 泉](p.png)",
    "gone.json": '{ "[Picture 1]": "", "图3-1 湖\\nFig. 3-1 Water": "" }',
    "p.png": PNG,
  });
  expect(await run(makeWordDocument, "new.md b.docx --template a.docx")).toMatchObject({
    numbersChanged: { "图 3-2 – 图 3-3": "图 3-3 – 图 3-4" },
  });
  // The texts run together where a break was, as the tags are simply removed. Both languages moved
  // on by one behind the new figure, which has one language only.
  expect(await texts("b.docx")).toBe(
    "图3-1 湖Fig. 3-1 Water|湖很深。|图3-2 泉|图3-3 河Fig. 3-3 Water|河很深。|图3-4 海Fig. 3-4 Water|海很深。",
  );
  await run(replaceText, "a.docx gone.json c.docx");
  // The phrases named the first picture and its two lines. The other figures fall by one, each in
  // both languages.
  expect(await texts("c.docx")).toBe(
    "湖很深。|图3-1 河Fig. 3-1 Water|河很深。|图3-2 海Fig. 3-2 Water|海很深。",
  );
});

test("sections that are typed with the number of a chapter are to follow it when two chapters change places", async () => {
  const heading = (words: string) => new Paragraph({ heading: "Heading1", children: [text(words)] });
  // The sections are plain paragraphs with typed numbers, so neither a style nor a field ties them
  // to their chapter.
  const children = [
    ...[heading("第1章 湖"), new Paragraph("1.1 岸"), new Paragraph("1.2 水"), new Paragraph("见2.1节。")],
    ...[heading("第2章 河"), new Paragraph("2.1 源"), new Paragraph("2.2 口")],
  ];
  // The new wording already gives the chapters their new numbers, 1 for "河" and 2 for "湖", but
  // leaves the sections as they were.
  const { run } = desk({
    "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "c.json": JSON.stringify({
      "第2章 河": "",
      "2.1 源": "",
      "2.2 口": "",
      "第1章 湖": "第1章 河\n2.1 源\n2.2 口\n第2章 湖",
    }),
  });
  // Section 2.1 now stands in chapter 1, so the answer tells which row should become which. The
  // reference is listed too, as 2.1 will mean another section.
  expect(await run(replaceText, "a.docx c.json b.docx")).toMatchObject({
    numbersToRenew: { "2.1 – 2.2": "1.1 – 1.2", "1.1 – 1.2": "2.1 – 2.2" },
    linesToCheck: ["见2.1节。"],
  });
});

test("a new table has the lines of the document's other data, not of its cover", async () => {
  // The kind of border serves as a mark by which the result shows which table was the model.
  const table = (border: "none" | "double") => {
    const side = { style: border, size: 4 };
    const borders = { top: side, bottom: side, left: side, right: side };
    return new Table({
      borders,
      rows: [new TableRow({ children: [new TableCell({ children: [new Paragraph("x")] })] })],
    });
  };
  const heading = (words: string) => new Paragraph({ heading: "Heading1", text: words });
  // Two tables without lines stand nearer to the new one than the table with double lines does.
  // That one has a caption, like the new table.
  const children = [
    ...[table("none"), heading("Methods"), new Paragraph("Start."), new Paragraph("Stop."), table("none")],
    ...[heading("Results"), new Paragraph("Table 1. Codes"), table("double"), new Paragraph("End.")],
  ];
  const { run, xml } = desk({
    "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "new.md": `---\nafter: Start.\nbefore: Stop.\n---\nTable 1. Means${TABLE}`,
  });
  await run(makeWordDocument, "new.md b.docx --template a.docx");
  const tables = (await xml("b.docx")).match(/<w:tbl>.*?<\/w:tbl>/gs) ?? [];
  // The second entry is the new table. It is "double", and the old ones are unchanged.
  expect(tables.map((one) => /<w:top w:val="(\w+)"/.exec(one)?.[1])).toEqual([
    ...["none", "double", "none", "double"],
  ]);
});

test("a new table has the lines of the facts before it, not of the photos beside each other", async () => {
  const table = (style: "none" | "double", cells: readonly ParagraphChild[]) => {
    const side = { style, size: 4 };
    const borders = { top: side, bottom: side, left: side, right: side };
    const row = cells.map((cell) => new TableCell({ children: [new Paragraph({ children: [cell] })] }));
    return new Table({ borders, rows: [new TableRow({ children: row })] });
  };
  const photo = () => new ImageRun({ type: "png", data: PNG, transformation: { width: 20, height: 20 } });
  // The row of photos comes right after the place of the new table, while the facts stand further
  // up. A choice by distance alone would take the photos as the model.
  const children = [
    ...[new Paragraph("Start."), table("double", [new TextRun("Rooms"), new TextRun("3")])],
    ...[new Paragraph("It is light."), new Paragraph("The flat."), new Paragraph("End.")],
    ...[table("none", [photo(), photo()])],
  ];
  const { run, xml } = desk({
    "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "new.md": `---\nafter: The flat.\nbefore: End.\n---\nAt a glance${TABLE}`,
  });
  await run(makeWordDocument, "new.md b.docx --template a.docx");
  const tables = (await xml("b.docx")).match(/<w:tbl>.*?<\/w:tbl>/gs) ?? [];
  // The new table is the second one, with the double lines of the facts.
  expect(tables.map((one) => /<w:top w:val="(\w+)"/.exec(one)?.[1])).toEqual(["double", "double", "none"]);
});

test("a picture that comes without a number goes on among the numbered ones, counted or typed as they are", async () => {
  // "As Figure 2 shows." is typed between the two figures, and serves as the end of the place for
  // the new picture.
  const old = "Rain.\n\n![Figure 1. Depth](a.png)\n\nAs Figure 2 shows.\n\n![Figure 2. Width](a.png)";
  const { run, lines, put } = desk({
    ...{ "a.png": PNG, "old.md": old, "new.md": "Dear Ann\n\n![Loss](a.png)" },
    "added.md": "---\nafter: Figure 1. Depth\nbefore: As Figure\n---\n![Loss](a.png)",
    "chinese.md": "---\nafter: 图一 Depth\nbefore: As Figure\n---\n![Loss](a.png)",
  });
  const captions = async (name: string) =>
    (await lines(name)).flatMap((line) => (line.startsWith("Caption: ") ? line.slice(9) : []));
  await run(makeWordDocument, "old.md old.docx");
  await run(makeWordDocument, "added.md b.docx --template old.docx");
  // "Loss" had no number. It gets 2 as a field because its neighbours are counted, and "Width"
  // moves on to 3.
  expect(await captions("b.docx")).toEqual(["Figure {1}. Depth", "Figure {2}. Loss", "Figure {3}. Width"]);
  // Another text in the same form is no part of its row.
  await run(makeWordDocument, "new.md c.docx --template old.docx");
  expect(await captions("c.docx")).toEqual(["Loss"]);

  // Removes the tags of the fields but leaves what they show, so the same document now has typed
  // numbers.
  await put("old.docx", (xml) => xml.replace(/<\/?w:fldSimple.*?>/g, ""));
  const { numbersChanged, linesToCheck } = await run(makeWordDocument, "added.md b.docx --template old.docx");
  // The new caption gets a typed 2, and the old 2 stays as it is. The answer therefore tells that
  // it should be 3 and lists its line.
  expect(await captions("b.docx")).toEqual(["Figure 1. Depth", "Figure 2. Loss", "Figure 2. Width"]);
  expect(numbersChanged).toEqual({ "Figure 2": "Figure 3" });
  expect(linesToCheck).toContain("Figure 2. Width");

  // Label, number and the rest stand in separate pieces of text, so each pattern includes the edge
  // of a tag. The result is a caption such as "图一 Depth", with a Chinese numeral and no blank
  // before it.
  const signs = { "Figure <": "图<", ">1<": ">一<", ">2<": ">二<", ">. ": "> " };
  await put("old.docx", (xml) =>
    Object.entries(signs).reduce((text, [from, to]) => text.replaceAll(from, to), xml),
  );
  await run(makeWordDocument, "chinese.md b.docx --template old.docx");
  // The number that was added is written as its neighbours write theirs: "二", not "2".
  expect(await captions("b.docx")).toEqual(["图一 Depth", "图二 Loss", "图二 Width"]);
});

test("where Word counts the formulas, it counts a new one too, and what names it or the old one leads there", async () => {
  const tab = () => new TextRun({ children: [new Tab()] });
  // The bookmark encloses the brackets as well as the count, so a REF field to it shows "(2)".
  const formula = (name: string, number: string) =>
    new Paragraph({
      children: [
        ...[tab(), new Equation({ children: [new MathRun(name)] }), tab()],
        new Bookmark({ id: `_eq${name}`, children: [text("("), field("SEQ Equation", number), text(")")] }),
      ],
    });
  // The second paragraph holds a small formula without a number within a sentence. It must be
  // skipped when the formulas are counted.
  const children = [
    ...[new Paragraph("Start."), formula("a", "1")],
    new Paragraph({
      children: [
        text("with "),
        new Equation({ children: [new MathRun("P")] }),
        text(" the load. It follows from"),
      ],
    }),
    ...[
      formula("b", "2"),
      new Paragraph({ children: [text("By "), field("REF _eqb \\h", "(2)"), text(".")] }),
    ],
  ];
  const { run, lines } = desk({
    "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "part.json": JSON.stringify({ "load. It": "load.\nIt" }),
    "new.md":
      "---\nafter: with $P$ the load\nbefore: It follows\n---\n$$c=1 \\tag{2}$$\n\nSee (2): (1) sun, (2) rain.",
    "other.md": "---\nafter: It follows\nbefore: By (3)\n---\n$$d=1 \\tag{3}$$",
  });
  // Divides that paragraph in two, so that there is a place between "the load." and "It follows"
  // for the new formula.
  await run(replaceText, "a.docx part.json b.docx");
  expect(await run(makeWordDocument, "new.md c.docx --template b.docx")).toMatchObject({
    numbersChanged: { "(2)": "(3)" },
  });
  // Formula b stands between the two phrases that bound the place, so d takes its place and its
  // number. The reference that led to b has to lead to d.
  const other = await run(makeWordDocument, "other.md d.docx --template c.docx");
  expect(other).not.toHaveProperty("referencesToCheck");
  // Of the three numbers in "See (2): (1) sun, (2) rain." only the first refers to a formula and
  // becomes a field. The others count items of a list and stay typed.
  expect(await lines("d.docx")).toEqual(
    [
      ...[
        "Start.",
        "a({1})",
        "with P the load.",
        "c=1({2})",
        "See {(2)}: (1) sun, (2) rain.",
        "It follows from",
      ],
      ...["d=1({3})", "By {(3)}."],
    ].map((line) => `Normal: ${line}`),
  );
});

test("a date below the table for two signatures is no caption, though the text has it too", async () => {
  // "January 2027" is a word with a number, it stands next to a table, and the text names it as
  // well. All this fits a caption too, yet the line must stay plain text.
  const { run, lines } = desk({
    "a.md": "The trip is in January 2027.\n\n| | |\n|---|---|\n| Ann Lee | Tom Ray |\n\nJanuary 2027\n\nEnd.",
  });
  await run(makeWordDocument, "a.md a.docx");
  expect((await lines("a.docx")).join("|")).not.toContain("Caption");
});
